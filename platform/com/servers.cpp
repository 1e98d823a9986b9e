// Loads libraries of classes on demand, and finds registered classes by their names.
#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/module.h"
#include "platform/com/servers.h"
#include "platform/core/settings.h"

#include <dlfcn.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <vector>

namespace vexa {
namespace {

using CanUnload = HRESULT (*)();

// Keeps one dlopen handle for each library until FreeUnusedServers closes it. `source` is created
// by loadServer and deleted along with the handle.
struct Server {
    void* library;
    ClassSource* source;  // only for foreign libraries, which have just DllGetClassObject
};
// Guards loadedServers(). It isn't recursive, so FreeUnusedServers lets go of it before it calls
// into libraries.
std::mutex lock;
std::vector<Server>& loadedServers() {
    // Never deleted, so the list outlasts the destructors of static objects at the end of the
    // process.
    static auto& all = *new std::vector<Server>;
    return all;
}

// The user's settings are searched before the machine's, so the user's value wins. The result is
// empty when neither has one.
std::string registeredValue(const std::string& key) {
    for (const SettingsScope scope : {SettingsScope::user, SettingsScope::machine}) {
        const auto tree = readSettings(scope);
        const SettingsKey* found = tree->find("Classes\\" + key);
        if (found && found->values.count("")) return found->values.find("")->second;
    }
    return {};
}

struct LoadedClass {
    Guid id;
    std::string program;
};

std::vector<LoadedClass> loadedClasses() {
    std::vector<LoadedClass> entries;
    check(ListClasses(
        [](void* data, const Guid& id, const char* program, const char* name) {
            // Copies the names into a string of its own: program "A" and name "B" become "A.B".
            static_cast<std::vector<LoadedClass>*>(data)->push_back({id, std::string(program) + "." + name});
        },
        &entries));
    return entries;
}

}  // namespace

void loadServer(const std::string& path) {
    // Loading runs the library's initializers, so it happens before the lock is taken. RTLD_NOW
    // makes missing symbols fail here instead of in a later call.
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) fail(E_FAIL, std::string("The library can't be loaded: ") + dlerror());
    std::lock_guard guard(lock);
    void* entry = dlsym(library, "DllGetClassObject");
    // dlopen returns the same handle for a library that is already open, so this also finds one
    // that was loaded by another path.
    const auto isThis = [&](const Server& one) { return one.library == library; };
    if (!entry || std::any_of(loadedServers().begin(), loadedServers().end(), isThis)) {
        dlclose(library);  // the library was loaded before: releases the second handle
        if (!entry) fail(E_FAIL, path + " holds no classes.");
        return;
    }
    ClassSource* source = nullptr;
    // A library that didn't attach itself while loading gets a source that only passes on
    // DllGetClassObject. It finds nothing by name and lists nothing, so CLSIDFromProgID knows its
    // classes from the settings alone.
    if (!isAttached(entry)) {
        source =
            new ClassSource{reinterpret_cast<decltype(ClassSource::find)>(entry),
                            [](std::string_view) -> IClassFactory* { return nullptr; }, [](ClassVisitor, void*) {}};
        attachServer(source);
    }
    loadedServers().push_back({library, source});
}

bool loadServerOf(const Guid& classId) {
    const std::string path = registeredValue("CLSID\\" + toText(classId) + "\\InprocServer32");
    if (path.empty()) return false;
    // A registered library that can't be loaded raises a failure; false means only that no path
    // was found.
    loadServer(path);
    return true;
}

void loadAllServers() {
    // A set, as many classes may name the same library, in either scope.
    std::set<std::string> paths;
    for (const SettingsScope scope : {SettingsScope::user, SettingsScope::machine}) {
        const auto tree = readSettings(scope);
        const SettingsKey* classes = tree->find("Classes\\CLSID");
        if (!classes) continue;
        for (const auto& [id, one] : classes->keys)
            if (const SettingsKey* library = one.find("InprocServer32"); library && library->values.count(""))
                paths.insert(library->values.find("")->second);
    }
    for (const std::string& path : paths) {
        try {
            loadServer(path);
        } catch (const Failure&) {}  // a library of another maker that no longer exists
    }
}

HRESULT LoadServer(const char* path) {
    if (!path) return E_POINTER;
    return guarded([&] { loadServer(path); });
}

HRESULT FreeUnusedServers() {
    return guarded([&] {
        // Runs before the libraries are asked, since a cached object would keep its library in
        // use, and again before each unloading.
        const auto letGo = [] {  // drops caches of this library that hold objects of others
            for (void (*const drop)() : thisModule.keepers)
                if (drop) drop();
        };
        letGo();
        std::unique_lock guard(lock);
        // Takes the whole list, so the work below needs no lock. Libraries loaded meanwhile go
        // into the new list, and those that stay are appended to it at the end.
        std::vector<Server> libraries = std::exchange(loadedServers(), {});
        guard.unlock();  // unloading destroys the thread's objects, which may create others
        std::erase_if(libraries, [&](const Server& server) {
            const auto canUnload = reinterpret_cast<CanUnload>(dlsym(server.library, "DllCanUnloadNow"));
            // A library that can't be asked stays loaded.
            if (!canUnload || canUnload() != S_OK) return false;
            letGo();
            // The source holds a function pointer into the library, so it must be detached before
            // dlclose takes the code away.
            if (server.source) detachServer(server.source);
            delete server.source;
            dlclose(server.library);
            return true;
        });
        guard.lock();
        loadedServers().insert(loadedServers().end(), libraries.begin(), libraries.end());
    });
}

// Also finds classes of loaded libraries that aren't registered.
HRESULT CLSIDFromProgID(const char16_t* progId, Guid* classId) {
    if (!progId || !classId) return E_POINTER;
    return guarded([&] {
        const std::string name = toUtf8(progId);
        // Loaded classes go before registered ones. "A.B" and "A.B.1" both match, whatever the
        // case of their ASCII letters.
        for (const LoadedClass& one : loadedClasses())
            if (equalNoCase(one.program, name) || equalNoCase(one.program + ".1", name)) return void(*classId = one.id);
        if (!parseGuid(registeredValue(name + "\\CLSID"), *classId))
            fail(CO_E_CLASSSTRING, "No class is registered as " + name + ".");
    });
}

HRESULT ProgIDFromCLSID(const Guid& classId, BSTR* progId) {
    if (!progId) return E_POINTER;
    return guarded([&] {
        // The name of a loaded class always gets ".1", a form that CLSIDFromProgID accepts; a
        // registered name is given as it stands.
        for (const LoadedClass& one : loadedClasses())
            if (one.id == classId) return give(progId, one.program + ".1");
        const std::string name = registeredValue("CLSID\\" + toText(classId) + "\\ProgID");
        if (name.empty()) fail(REGDB_E_CLASSNOTREG, "The class " + toText(classId) + " isn't registered.");
        return give(progId, name);
    });
}

}  // namespace vexa

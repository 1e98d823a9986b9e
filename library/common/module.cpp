// What the library shows to its host: six functions and a switch for the graphics driver.
#include "common/module.h"

#include "platform/com/attach.h"
#include "common/registration.h"

#include <dlfcn.h>

#include <filesystem>

#define VEXA_EXPORT extern "C" __attribute__((visibility("default")))

namespace vexa {
namespace {

const Attached attached;  // the platform finds our classes while we are loaded

// Asked while the library loads: the loader's answer may be relative to the folder that the process works in at that
// moment.
struct OwnFile {
    OwnFile() noexcept {
        try {
            Dl_info info{};
            if (!dladdr(this, &info) || !info.dli_fname) return;
            const std::string whole = std::filesystem::absolute(info.dli_fname).string();
            if (whole.size() < sizeof path) whole.copy(path, whole.size());
        } catch (...) {
            // Who needs the path is told that it isn't known.
        }
    }
    char path[4096] = "";  // no string: nothing here may have to end with the library
};
const OwnFile ownFile;

}  // namespace

std::string libraryPath() {
    if (!ownFile.path[0]) fail(E_FAIL, "The library can't find its own file.");
    return ownFile.path;
}
std::string libraryFolder() { return std::filesystem::path(libraryPath()).parent_path().string(); }

// Gives the factories of our own classes, and those of the platform's: a host needs property sets and arrays to call
// us.
VEXA_EXPORT HRESULT DllGetClassObject(const Guid& classId, const Guid& id, void** out) {
    if (!out) return E_POINTER;
    if (const HRESULT own = Attached::find(classId, id, out); own != CLASS_E_CLASSNOTAVAILABLE) return own;
    return guarded([&] {
        const Ref<IClassFactory> factory = loadedClass(classId);
        return factory ? factory->QueryInterface(id, out) : CLASS_E_CLASSNOTAVAILABLE;
    });
}

VEXA_EXPORT HRESULT DllCanUnloadNow() {
    for (const auto drop : thisModule.keepers)
        if (drop) drop();
    for (int32_t before = 0; before != thisModule.live;) {  // objects that go may have held others of the thread's
        before = thisModule.live;
        for (ClassEntry* entry : thisModule.classes)
            if (entry && entry->facts().perThread) entry->ReleaseThreadInstance();
    }
    return thisModule.live > 0 ? S_FALSE : S_OK;
}

// Registration has names of its own; a system that registers every library it meets changes nothing here.
VEXA_EXPORT HRESULT DllRegisterServer() { return S_OK; }
VEXA_EXPORT HRESULT DllUnregisterServer() { return S_OK; }
VEXA_EXPORT HRESULT vexaDllRegisterServer() { return registerClasses(); }
VEXA_EXPORT HRESULT vexaDllUnregisterServer() { return unregisterClasses(); }

VEXA_EXPORT uint32_t NvOptimusEnablementCuda;
uint32_t NvOptimusEnablementCuda = 1;  // machines with two graphics processors are to use the discrete one

}  // namespace vexa

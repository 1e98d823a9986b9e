// The exported functions of the library, and a switch for the graphics driver.
#include "common/module.h"

#include "platform/com/attach.h"
#include "common/registration.h"

#include <dlfcn.h>

#include <filesystem>

#define VEXA_EXPORT extern "C" __attribute__((visibility("default")))

namespace vexa {
namespace {

const Attached attached;  // lets the platform find the classes of this library while it is loaded

// The library's own path. It is determined while the library is loaded, because the loader's path may be relative to
// the folder in which the process works at that moment.
struct OwnFile {
    OwnFile() noexcept {
        try {
            Dl_info info{};
            if (!dladdr(this, &info) || !info.dli_fname) return;
            const std::string whole = std::filesystem::absolute(info.dli_fname).string();
            if (whole.size() < sizeof path) whole.copy(path, whole.size());
        } catch (...) {
            // `libraryPath` raises an error if the path is unknown.
        }
    }
    char path[4096] = "";  // an array, because a string would need a destructor when the library is unloaded
};
const OwnFile ownFile;

}  // namespace

std::string libraryPath() {
    if (!ownFile.path[0]) fail(E_FAIL, "The library can't find its own file.");
    return ownFile.path;
}
std::string libraryFolder() { return std::filesystem::path(libraryPath()).parent_path().string(); }

// Returns class factories of this library and of the platform. Hosts need classes of the platform, as property sets and
// arrays, to call this library.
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
    // The loop repeats, because released objects may have held other objects of the thread.
    for (int32_t before = 0; before != thisModule.liveCount;) {
        before = thisModule.liveCount;
        for (ClassEntry* entry : thisModule.classes)
            if (entry && entry->facts().perThread) entry->ReleaseThreadInstance();
    }
    return thisModule.liveCount > 0 ? S_FALSE : S_OK;
}

// Registration has separate names, so that a system that registers every library it finds doesn't change anything.
VEXA_EXPORT HRESULT DllRegisterServer() { return S_OK; }
VEXA_EXPORT HRESULT DllUnregisterServer() { return S_OK; }
VEXA_EXPORT HRESULT vexaDllRegisterServer() { return registerClasses(); }
VEXA_EXPORT HRESULT vexaDllUnregisterServer() { return unregisterClasses(); }

VEXA_EXPORT uint32_t NvOptimusEnablementCuda;
uint32_t NvOptimusEnablementCuda = 1;  // selects the discrete graphics processor on machines with two

}  // namespace vexa

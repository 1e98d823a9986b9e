// What the library shows to its host: six functions and a switch for the graphics driver.
#include "server/module.h"

#include "platform/com/attach.h"
#include "server/registration.h"

#include <dlfcn.h>

#include <filesystem>

#define VEXA_EXPORT extern "C" __attribute__((visibility("default")))

namespace vexa {
namespace {

const Attached attached;  // the platform finds our classes while we are loaded

}  // namespace

std::string libraryPath() {
    Dl_info info{};
    if (!dladdr(reinterpret_cast<const void*>(&libraryPath), &info) || !info.dli_fname) fail(E_FAIL, "The library can't find its own file.");
    return std::filesystem::absolute(info.dli_fname).string();
}
std::string libraryFolder() { return std::filesystem::path(libraryPath()).parent_path().string(); }

// Gives the factories of our own classes, and those of the platform's: a host needs property sets and arrays to call us.
VEXA_EXPORT HRESULT DllGetClassObject(const Guid& classId, const Guid& id, void** out) {
    if (!out) return E_POINTER;
    if (const HRESULT own = Attached::find(classId, id, out); own != CLASS_E_CLASSNOTAVAILABLE) return own;
    return guarded([&] {
        const Ref<IClassFactory> factory = loadedClass(classId);
        return factory ? factory->QueryInterface(id, out) : CLASS_E_CLASSNOTAVAILABLE;
    });
}

VEXA_EXPORT HRESULT DllCanUnloadNow() {
    for (ClassEntry* entry : thisModule.classes)
        if (entry && entry->facts().perThread) entry->ReleaseThreadInstance();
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

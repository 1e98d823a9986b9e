// A library of another maker, which knows only the interface headers. It exports its single class by DllGetClassObject.
#include <vexa/unknown.h>

namespace {

using namespace vexa;

// One static object is both the factory and what it makes. Its reference counts are constants that
// never reach zero, so releasing it deletes nothing.
struct Foreign final : IClassFactory {
    HRESULT QueryInterface(const Guid& id, void** out) override {
        const bool known = id == IUnknown::iid || id == IClassFactory::iid;
        *out = known ? this : nullptr;
        return known ? S_OK : E_NOINTERFACE;
    }
    ULONG AddRef() override { return 2; }
    ULONG Release() override { return 1; }
    // Answers with this same object, so only IUnknown and IClassFactory can be asked for.
    HRESULT CreateInstance(IUnknown*, const Guid& id, void** out) override { return QueryInterface(id, out); }
    HRESULT LockServer(BOOL) override { return S_OK; }
} foreign;

}  // namespace

extern "C" HRESULT DllGetClassObject(const Guid& classId, const Guid& id, void** out) {
    *out = nullptr;
    // A wrong class and a wrong interface give different errors, both with a null result.
    return classId == Guid{"F0E16000-0000-4000-8000-000000000001"} ? foreign.QueryInterface(id, out)
                                                                   : CLASS_E_CLASSNOTAVAILABLE;
}
extern "C" HRESULT DllCanUnloadNow() { return S_OK; }

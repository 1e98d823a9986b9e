// REGISTER_CLASS(T) in T's own .cpp makes T creatable by its class id. The entry is also the class factory.
//
// Static members by which T describes itself, beside `clsid` and `className`:
//   static constexpr bool perThread = true;      each thread gets one object of its own, the same at every creation
//   static constexpr bool freeThreaded = true;   registered as usable from every thread
//   static constexpr Guid category{...};         a component category that it belongs to
//   static constexpr auto typeName = "...";      its name in XML and JSON texts, where that isn't the class name
//
// There is no central list: every object file that is linked registers its classes. Link object files, not archives, as
// the linker drops members of an archive that nobody refers to.
#pragma once

#include "platform/com/object.h"
#include "platform/com/thread_exit.h"

#include <string_view>
#include <unordered_map>

#pragma GCC visibility push(hidden)
namespace vexa {

class ClassEntry final : public IClassFactory, public ISingleton {
public:
    struct Facts {
        Guid clsid;
        const char* name;
        ObjectBase* (*make)();
        bool perThread = false;
        bool freeThreaded = false;
        Guid category{};
        const char* typeName = nullptr;       // the name in XML and JSON
        IClassFactory* ownFactory = nullptr;  // for a class whose single object is its own factory
    };

    explicit ClassEntry(const Facts& facts) : facts_(facts) {
        auto& classes = thisModule.classes;
        size_t slot = facts.clsid.data1 % classes.size();
        while (classes[slot]) slot = (slot + 1) % classes.size();
        classes[slot] = this;
    }

    static ClassEntry* find(const Guid& clsid) {
        const auto& classes = thisModule.classes;
        size_t slot = clsid.data1 % classes.size();
        while (classes[slot] && classes[slot]->facts_.clsid != clsid) slot = (slot + 1) % classes.size();
        return classes[slot];
    }

    static IClassFactory* findType(std::string_view typeName) {
        for (ClassEntry* entry : thisModule.classes)
            if (entry && typeName == entry->facts_.typeName) return &entry->factory();
        return nullptr;
    }

    static void list(ClassVisitor visit, void* data) {
        for (ClassEntry* entry : thisModule.classes)
            if (entry) visit(data, entry->facts_.clsid, thisModule.programPrefix, entry->facts_.name);
    }

    const Facts& facts() const { return facts_; }
    IClassFactory& factory() { return facts_.ownFactory ? *facts_.ownFactory : *this; }

    HRESULT QueryInterface(const Guid& id, void** out) override {
        if (!out) return E_POINTER;
        if (id == IUnknown::iid || id == IClassFactory::iid) *out = static_cast<IClassFactory*>(this);
        else if (id == ISingleton::iid && facts_.perThread) *out = static_cast<ISingleton*>(this);
        else *out = nullptr;
        if (!*out) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    // The entry lives as long as the library, so references aren't counted: threads that create objects would contend
    // for the counter.
    ULONG AddRef() override { return 2; }
    ULONG Release() override { return 1; }

    HRESULT CreateInstance(IUnknown* outer, const Guid& id, void** out) override {
        return vexa::guarded(
            [&] { return facts_.perThread ? shareInstance(outer, id, out) : newInstance(outer, id, out); });
    }
    HRESULT LockServer(BOOL lock) override {
        thisModule.liveCount += lock ? 1 : -1;
        return S_OK;
    }
    HRESULT ReleaseThreadInstance() override {
        if (ThreadInstances* all = threadInstances)
            if (auto found = all->find(this);
                found != all->end() && found->second.object->references() == found->second.soleReferences)
                drop(*all, found);
        return S_OK;
    }

private:
    struct Instance {
        ObjectBase* object;
        uint32_t soleReferences;  // the object's reference count while only this table holds it
    };
    using ThreadInstances = std::unordered_map<const ClassEntry*, Instance>;

    HRESULT newInstance(IUnknown* outer, const Guid& id, void** out) {
        if (!out) return E_POINTER;
        if (outer && id != IUnknown::iid) return CLASS_E_NOAGGREGATION;
        ObjectBase* object = facts_.make();
        if (outer) {
            object->aggregate(outer);
            *out = object->innerObject();  // the object is created with one reference, which goes to the caller
            return S_OK;
        }
        const HRESULT result = object->innerObject()->QueryInterface(id, out);
        object->innerObject()->Release();
        return result;
    }

    HRESULT shareInstance(IUnknown* outer, const Guid& id, void** out) {
        if (!out) return E_POINTER;
        *out = nullptr;
        if (outer) return CLASS_E_NOAGGREGATION;
        if (threadInstances)
            if (auto found = threadInstances->find(this); found != threadInstances->end())
                return found->second.object->innerObject()->QueryInterface(id, out);

        ObjectBase* made = facts_.make();
        auto object = Ref<IUnknown>::attach(made->innerObject());
        const Instance instance{made, made->references()};
        const HRESULT result = object->QueryInterface(id, out);
        if (failed(result)) return result;
        if (!threadInstances) {
            threadInstances = new ThreadInstances;
            atThreadExit(&releaseAll, nullptr);
        }
        threadInstances->emplace(this, instance);
        object.detach();
        return result;
    }

    static void drop(ThreadInstances& all, ThreadInstances::iterator which) {
        IUnknown* object = which->second.object->innerObject();
        all.erase(which);
        if (all.empty()) {  // leaves no thread data of this library behind, so that it can be unloaded
            forgetThreadExit(&releaseAll, nullptr);
            delete std::exchange(threadInstances, nullptr);
        }
        object->Release();  // last, since the destructor may ask for other objects
    }
    static void releaseAll(void*) {
        while (threadInstances) drop(*threadInstances, threadInstances->begin());
    }

    // A plain pointer: a thread-local object with a destructor would keep the library loaded until its thread ends.
    static inline thread_local ThreadInstances* threadInstances = nullptr;

    Facts facts_;
};

template<class T> ClassEntry::Facts factsOf() {
    ClassEntry::Facts facts{.clsid = T::clsid, .name = T::className, .make = []() -> ObjectBase* { return new T; }};
    if constexpr (requires { T::perThread; }) facts.perThread = T::perThread;
    if constexpr (requires { T::freeThreaded; }) facts.freeThreaded = T::freeThreaded;
    if constexpr (requires { T::category; }) facts.category = T::category;
    if constexpr (requires { T::typeName; }) facts.typeName = T::typeName;
    else facts.typeName = T::className;
    return facts;
}

#define VEXA_JOIN2(a, b) a##b
#define VEXA_JOIN(a, b) VEXA_JOIN2(a, b)
#define REGISTER_CLASS(T) \
    static ::vexa::ClassEntry VEXA_JOIN(classEntry, __LINE__) { ::vexa::factsOf<T>() }

}  // namespace vexa
#pragma GCC visibility pop

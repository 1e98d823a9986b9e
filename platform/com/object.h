// The base template of all classes of the system.
//
//     class Sharpen final : public Object<Sharpen, ISharpen2, IPersistStream> {
//     public:
//         static constexpr Guid clsid{"..."};
//         static constexpr auto className = "Sharpen";
//         HRESULT put_Amount(double amount) override { return guarded([&] { amount_ = checked(amount); }); }
//     };
//     REGISTER_CLASS(Sharpen);              // in Sharpen's own .cpp; see class_entry.h
//
// The class implements its operations only: identity, reference counting, aggregation, error info and QueryInterface
// come from here. A class can add:
//   static bool hides(const Guid&)          interfaces that it inherits but must not answer
//   static constexpr bool raisesErrors      it offers error info, under its own program id
//   void lastRelease() override             work to do when the last reference goes, with the object still whole
//   void* answer(const Guid&) override      answers that depend on the object's state
// A part shared by several classes is a struct template over the leading interface, which lists the interfaces that it
// adds. Its errors name the class of the object that was called:
//   template<class Lead> struct BasicFilter : Lead { OBJECT_PART(Lead); ... };
//
// Reference counts are atomic, so a reference may be released on any thread; the objects themselves belong to one
// thread at a time.
#pragma once

#include "platform/com/error.h"
#include "platform/com/module.h"

#include <vexa/runtime.h>
#include <vexa/ref.h>

#include <atomic>
#include <type_traits>

// The symbols are hidden, so that each library has its own copy and counts its own objects for unloading.
#pragma GCC visibility push(hidden)

namespace vexa {

template<class...> struct Answers {};

#define OBJECT_PART(...)                                                     \
    using Interfaces = ::vexa::Answers<__VA_ARGS__>;                         \
    template<class... Work> HRESULT guarded(Work&&... work) const noexcept { \
        return ::vexa::guardedAs(this, std::forward<Work>(work)...);         \
    }                                                                        \
    static_assert(true)

template<class I> void* part(I* object, const Guid& id);

template<class P, class... Is> void* anyPart([[maybe_unused]] P* object, const Guid& id, Answers<Is...>) {
    void* found = nullptr;
    (void)(... || (found = part<Is>(object, id)));
    return found;
}

// Implements QueryInterface for all classes: the pointer under which `object` answers `id`, or null.
template<class I> void* part(I* object, const Guid& id) {
    if constexpr (requires { typename I::Interfaces; }) {
        return anyPart(object, id, typename I::Interfaces{});
    } else {
        if (id == I::iid) return object;
        if constexpr (requires { typename I::Base; }) {
            static_assert(I::Base::iid != I::iid, "an interface that extends another needs an id of its own");
            if constexpr (!std::is_same_v<typename I::Base, I>) return part<typename I::Base>(object, id);
        }
        return nullptr;
    }
}

// The id of a class's leading interface, which errors report.
inline Guid leadingId(Answers<>) { return {}; }
template<class First, class... More> Guid leadingId(Answers<First, More...>) {
    if constexpr (requires { typename First::Interfaces; }) return leadingId(typename First::Interfaces{});
    else return First::iid;
}

class ObjectBase : public IClassID, public ISupportErrorInfo {
public:
    // The object's own IUnknown, which an aggregating outer object holds.
    IUnknown* innerObject() { return &innerObject_; }
    // Called once by the factory, before the object is handed out.
    void aggregate(IUnknown* outer) { outerObject_ = outer; }
    uint32_t references() const { return references_; }
    virtual ErrorSource errorSource() const = 0;

    HRESULT get_ClassID(Guid* classId) final {
        if (!classId) return E_POINTER;
        *classId = thisClass();
        return S_OK;
    }
    HRESULT get_ProgID(BSTR* progId) final { return progId ? ProgIDFromCLSID(thisClass(), progId) : E_POINTER; }
    HRESULT InterfaceSupportsErrorInfo(const Guid&) final { return S_OK; }

protected:
    ObjectBase() { ++thisModule.liveCount; }
    virtual ~ObjectBase() { --thisModule.liveCount; }
    ObjectBase(const ObjectBase&) : ObjectBase() {}  // a copy has its own identity and reference count
    ObjectBase& operator=(const ObjectBase&) = delete;

    virtual void* answer(const Guid& id) = 0;  // the pointer isn't counted
    // Lets another object answer an interface in place of this one. The pointer is counted.
    virtual HRESULT answerOther(const Guid&, void**) { return E_NOINTERFACE; }
    virtual Guid thisClass() const = 0;
    virtual void lastRelease() {}
    // Overridden by classes that react to references from outside.
    virtual ULONG innerAddRef() { return ++references_; }
    virtual ULONG innerRelease() {
        const ULONG left = --references_;
        if (left == 0) {
            // References taken and released while the object dies must not destroy it again.
            references_ = 1u << 30;
            lastRelease();
            delete this;
        }
        return left;
    }

    // Like the free function `guarded`, but the error info names this class.
    template<class... Work> HRESULT guarded(Work&&... work) noexcept {
        return guardedFor([this] { return errorSource(); }, std::forward<Work>(work)...);
    }

    IUnknown* outerObject() const { return outerObject_; }
    bool isAggregated() const { return outerObject_ != &innerObject_; }

private:
    struct Inner final : IUnknown {
        explicit Inner(ObjectBase& owner) : owner(owner) {}
        HRESULT QueryInterface(const Guid& id, void** out) override { return owner.innerQuery(id, out); }
        ULONG AddRef() override { return owner.innerAddRef(); }
        ULONG Release() override { return owner.innerRelease(); }
        ObjectBase& owner;
    };

    HRESULT innerQuery(const Guid& id, void** out) noexcept {
        if (!out) return E_POINTER;
        *out = nullptr;
        if (id == IUnknown::iid) {
            *out = &innerObject_;
            innerObject_.AddRef();
            return S_OK;
        }
        if (id == IClassID::iid) *out = static_cast<IClassID*>(this);
        else if (id == ISupportErrorInfo::iid)
            *out = errorSource().helpFile ? static_cast<ISupportErrorInfo*>(this) : nullptr;
        else *out = answer(id);
        if (!*out) return answerOther(id, out);
        outerObject_->AddRef();
        return S_OK;
    }

    Inner innerObject_{*this};
    IUnknown* outerObject_ = &innerObject_;
    std::atomic<uint32_t> references_ = 1;
};

// Wraps an operation of a shared part, so that the error info names the object's class.
template<class Part, class... Work> HRESULT guardedAs(const Part* part, Work&&... work) noexcept {
    const auto source = [part] {
        const auto* object = dynamic_cast<const ObjectBase*>(part);
        return object ? object->errorSource() : ErrorSource{};
    };
    return guardedFor(source, std::forward<Work>(work)...);
}

// The id under which an object answers `implementation` with its own address. It contains an address in this library,
// since another loaded copy of the library has different classes with the same class ids.
inline Guid privateId(Guid classId) {
    const auto library = reinterpret_cast<uintptr_t>(&thisModule);
    for (size_t i = 0; i < sizeof library; ++i) classId.data4[i] ^= static_cast<uint8_t>(library >> 8 * i);
    return classId;
}

template<class Self, class... Parts> class Object : public ObjectBase, public Parts... {
public:
    HRESULT QueryInterface(const Guid& id, void** out) final { return outerObject()->QueryInterface(id, out); }
    ULONG AddRef() final { return isAggregated() ? outerObject()->AddRef() : innerAddRef(); }
    ULONG Release() final { return isAggregated() ? outerObject()->Release() : innerRelease(); }

protected:
    using ObjectBase::guarded;

    void* answer(const Guid& id) override {
        if constexpr (requires { Self::hides(id); })
            if (Self::hides(id)) return nullptr;
        if constexpr (requires { Self::clsid; })
            if (id.data1 == Self::clsid.data1 && id == privateId(Self::clsid)) return static_cast<Self*>(this);
        return anyPart(static_cast<Self*>(this), id, Answers<Parts...>{});
    }
    Guid thisClass() const override {
        if constexpr (requires { Self::clsid; }) return Self::clsid;
        else return {};
    }
    ErrorSource errorSource() const override {
        ErrorSource source{.interfaceId = leadingId(Answers<Parts...>{})};
        if constexpr (requires { Self::raisesErrors; }) {
            source.program = thisModule.programPrefix;
            source.className = Self::className;
            source.helpFile = "raster.hlp";
        }
        return source;
    }
};

// Creates an object of a class in the same library.
template<class T, class... Args> Ref<T> make(Args&&... args) {
    return Ref<T>::attach(new T(std::forward<Args>(args)...));
}

// The C++ object behind an interface when it is a T of this library, otherwise null. Classes of the system use it to
// call each other directly instead of getter by getter.
template<class T, class I> Ref<T> implementation(I* object) {
    Ref<T> behind;
    if (object) object->QueryInterface(privateId(T::clsid), reinterpret_cast<void**>(behind.out()));
    return behind;
}

}  // namespace vexa
#pragma GCC visibility pop

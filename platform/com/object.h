// The template that every class of the system stands on.
//
//     class Sharpen final : public Object<Sharpen, ISharpen2, IPersistStream> {
//     public:
//         static constexpr Guid clsid{"..."};
//         static constexpr auto className = "Sharpen";
//         HRESULT put_Amount(double amount) override { return guarded([&] { amount_ = checked(amount); }); }
//     };
//     REGISTER_CLASS(Sharpen);              // in Sharpen's own .cpp; see class_entry.h
//
// The class writes its operations and nothing else: identity, counting, aggregation, error info and the answers to
// QueryInterface come from here. What a class may add:
//   static bool hides(const Guid&)          interfaces that it inherits but must not answer
//   static constexpr bool raisesErrors      it offers error info, under its own program id
//   void lastRelease() override             work to do when the last reference goes, with the object still whole
//   void* answer(const Guid&) override      answers that depend on the object's state
// A part shared by several classes is a struct template over the leading interface that says which interfaces it
// brings; its errors tell of the object that was called, as the object's own do:
//   template<class Lead> struct BasicFilter : Lead { OBJECT_PART(Lead); ... };
//
// Counts are atomic, so a reference may be dropped on any thread; the objects themselves belong to one thread at a
// time.
#pragma once

#include "platform/com/error.h"
#include "platform/com/module.h"

#include <vexa/runtime.h>
#include <vexa/ref.h>

#include <atomic>
#include <type_traits>

// Each library has its own copy of all this: its objects count for its own unloading.
#pragma GCC visibility push(hidden)

namespace vexa {

template<class...> struct Answers {};

#define OBJECT_PART(...)                                               \
    using Interfaces = ::vexa::Answers<__VA_ARGS__>;                   \
    template<class Body> HRESULT guarded(Body&& body) const noexcept { \
        return ::vexa::guardedAs(this, std::forward<Body>(body));      \
    }                                                                  \
    static_assert(true)

template<class I> void* part(I* object, const Guid& id);

template<class P, class... Is> void* anyPart(P* object, const Guid& id, Answers<Is...>) {
    void* found = nullptr;
    (void)(... || (found = part<Is>(object, id)));
    return found;
}

// The pointer under which `object` answers `id`, or null. The whole of QueryInterface for all classes.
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

// The id of the interface that leads a class; errors tell it.
inline Guid leadingId(Answers<>) { return {}; }
template<class First, class... More> Guid leadingId(Answers<First, More...>) {
    if constexpr (requires { typename First::Interfaces; }) return leadingId(typename First::Interfaces{});
    else return First::iid;
}

class ObjectBase : public IClassID, public ISupportErrorInfo {
public:
    // The object's own unknown: its identity, and all that an aggregating object holds of it.
    IUnknown* inner() { return &inner_; }
    // Called once by the factory, before anybody else sees the object.
    void aggregate(IUnknown* outer) { outer_ = outer; }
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
    ObjectBase() { ++thisModule.live; }
    virtual ~ObjectBase() { --thisModule.live; }
    ObjectBase(const ObjectBase&) : ObjectBase() {}  // a copy has an identity and a count of its own
    ObjectBase& operator=(const ObjectBase&) = delete;

    virtual void* answer(const Guid& id) = 0;  // an uncounted pointer
    // What another object answers in place of this one; counted.
    virtual HRESULT answerOther(const Guid&, void**) { return E_NOINTERFACE; }
    virtual Guid thisClass() const = 0;
    virtual void lastRelease() {}
    // Overridden where outside references mean more than the object's life.
    virtual ULONG innerAddRef() { return ++references_; }
    virtual ULONG innerRelease() {
        const ULONG left = --references_;
        if (left == 0) {
            references_ = 1u << 30;  // references taken and dropped while the object ends must not end it again
            lastRelease();
            delete this;
        }
        return left;
    }

    // As the free `guarded`, and the error info names this class.
    template<class Body> HRESULT guarded(Body&& body) noexcept {
        return guardedFor([this] { return errorSource(); }, std::forward<Body>(body));
    }

    IUnknown* outer() const { return outer_; }
    bool aggregated() const { return outer_ != &inner_; }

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
            *out = &inner_;
            inner_.AddRef();
            return S_OK;
        }
        if (id == IClassID::iid) *out = static_cast<IClassID*>(this);
        else if (id == ISupportErrorInfo::iid)
            *out = errorSource().helpFile ? static_cast<ISupportErrorInfo*>(this) : nullptr;
        else *out = answer(id);
        if (!*out) return answerOther(id, out);
        outer_->AddRef();
        return S_OK;
    }

    Inner inner_{*this};
    IUnknown* outer_ = &inner_;
    std::atomic<uint32_t> references_ = 1;
};

// The body of an operation in a part of an object.
template<class Part, class Body> HRESULT guardedAs(const Part* part, Body&& body) noexcept {
    const auto source = [part] {
        const auto* object = dynamic_cast<const ObjectBase*>(part);
        return object ? object->errorSource() : ErrorSource{};
    };
    return guardedFor(source, std::forward<Body>(body));
}

// Under this id an object answers its own library with itself. Another copy of the library, loaded beside it, has other
// classes behind the same ids.
inline Guid privateId(Guid classId) {
    const auto library = reinterpret_cast<uintptr_t>(&thisModule);
    for (size_t i = 0; i < sizeof library; ++i) classId.data4[i] ^= static_cast<uint8_t>(library >> 8 * i);
    return classId;
}

template<class Self, class... Parts> class Object : public ObjectBase, public Parts... {
public:
    HRESULT QueryInterface(const Guid& id, void** out) final { return outer()->QueryInterface(id, out); }
    ULONG AddRef() final { return aggregated() ? outer()->AddRef() : innerAddRef(); }
    ULONG Release() final { return aggregated() ? outer()->Release() : innerRelease(); }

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

// A new object of a class of the same library.
template<class T, class... Args> Ref<T> make(Args&&... args) {
    return Ref<T>::attach(new T(std::forward<Args>(args)...));
}

// The object itself behind an interface, when it is a T of this library; else null. Our own classes talk to each other
// through this in plain C++ instead of asking getter by getter.
template<class T, class I> Ref<T> implementation(I* object) {
    Ref<T> behind;
    if (object) object->QueryInterface(privateId(T::clsid), reinterpret_cast<void**>(behind.out()));
    return behind;
}

}  // namespace vexa
#pragma GCC visibility pop

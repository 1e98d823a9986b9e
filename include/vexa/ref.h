// Ref<I> is a smart pointer that holds one counted reference to an object. `out()` serves out-arguments. `query<J>()`
// asks for another interface of the same object; the Ref is empty when the object has none. Calling an operation
// through an empty Ref raises std::logic_error, which names the interface.
#pragma once

#include <vexa/unknown.h>

#include <concepts>
#include <stdexcept>
#include <string>
#include <utility>

namespace vexa {

template<class I> class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    explicit Ref(I* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    Ref(const Ref& other) : Ref(other.object_) {}
    Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template<class D>
    requires std::convertible_to<D*, I*> Ref(const Ref<D>& other) : Ref(other.get()) {}
    template<class D>
    requires std::convertible_to<D*, I*> Ref(Ref<D>&& other)
    noexcept : object_(other.detach()) {}
    ~Ref() {
        if (object_) object_->Release();
    }
    Ref& operator=(Ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over a pointer whose reference has been counted already.
    static Ref attach(I* counted) {
        Ref ref;
        ref.object_ = counted;
        return ref;
    }
    I* detach() noexcept { return std::exchange(object_, nullptr); }

    I* get() const { return object_; }
    I* operator->() const { return object_ ? object_ : missing(); }
    I& operator*() const { return *operator->(); }
    explicit operator bool() const { return object_ != nullptr; }
    bool operator==(const Ref& other) const { return object_ == other.object_; }

    I** out() {
        *this = nullptr;
        return &object_;
    }

    template<class J> Ref<J> query() const {
        Ref<J> other;
        if (object_) object_->QueryInterface(J::iid, reinterpret_cast<void**>(other.out()));
        return other;
    }

private:
    [[noreturn, gnu::cold]] static I* missing() {
        const std::string here = __PRETTY_FUNCTION__;  // "... [with I = vexa::IRaster]"
        throw std::logic_error("There is no object, or it has no interface " +
                               here.substr(here.rfind(' ') + 1, here.rfind(']') - here.rfind(' ') - 1) + ".");
    }

    I* object_ = nullptr;
};

// Does query<J>() for a plain pointer, as interface operations receive it; null gives an empty Ref.
template<class J, class I> Ref<J> queryAs(I* object) {
    Ref<J> other;
    if (object) object->QueryInterface(J::iid, reinterpret_cast<void**>(other.out()));
    return other;
}

// Whether two interface pointers belong to one object. Only the pointers to IUnknown can be compared for this.
template<class A, class B> bool sameObject(A* a, B* b) { return queryAs<IUnknown>(a) == queryAs<IUnknown>(b); }

}  // namespace vexa

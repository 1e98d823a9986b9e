// A lazily created value for each thread:
//
//     static thread_local ThreadValue<Context> here;
//     here->handle ...
//
// The value can be used even while the thread ends: it is destroyed after all thread-local objects, and is created anew
// on later use. Values are destroyed in the reverse order of their creation. Only for the platform library, which is
// never unloaded; other libraries use classes with one object for each thread (class_entry.h).
#pragma once

#include "platform/com/thread_exit.h"

#include <utility>

namespace vexa {

template<class T> class ThreadValue {
public:
    T* operator->() { return &**this; }
    T& operator*() {
        if (!value_) {
            value_ = new T();
            afterThreadExit([](void* self) { delete std::exchange(static_cast<ThreadValue*>(self)->value_, nullptr); },
                            this);
        }
        return *value_;
    }
    T* ifMade() const { return value_; }

private:
    // A plain pointer: the order in which thread-local objects with destructors are destroyed is unknown.
    T* value_ = nullptr;
};

}  // namespace vexa

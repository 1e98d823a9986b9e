// A value of each thread, made when it is first used:
//
//     static thread_local ThreadValue<Context> here;
//     here->handle ...
//
// Whatever runs while the thread ends may use it: such values go after all thread-local objects, the last made first,
// and are made anew when somebody still asks. Only for the platform library, which is never unloaded; the others have
// classes with one object a thread (class_entry.h).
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
    T* value_ = nullptr;  // no destructor: thread-local objects of that kind go in an order that nobody can foresee
};

}  // namespace vexa

#include "platform/core/depth.h"

#include "platform/com/error.h"

#include <pthread.h>

#include <cstdint>

namespace vexa {
namespace {

constexpr int deepest = 256;
constexpr uintptr_t roomForWork = 192 << 10;  // at the deepest level files are still opened and texts copied

constinit thread_local int depth = 0;

struct Stack {
    uintptr_t end = 0, start = 0;  // the stack grows towards `end`
};

Stack stackOfThread() {
    Stack stack;
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return stack;
    void* end = nullptr;
    size_t size = 0;
    if (pthread_attr_getstack(&attributes, &end, &size) == 0) stack.end = reinterpret_cast<uintptr_t>(end);
    stack.start = stack.end + size;
    pthread_attr_destroy(&attributes);
    return stack;
}

bool hasStackLeft() {
    static thread_local const Stack stack = stackOfThread();
    const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    // A host may have switched to a stack of its own, as coroutines do.
    const bool isKnown = here >= stack.end && here < stack.start;
    return !isKnown || here - stack.end > roomForWork;
}

}  // namespace

DepthGuard::DepthGuard() {
    if (depth >= deepest || !hasStackLeft()) fail(E_FAIL, "The objects stand in one another too deeply.");
    ++depth;
}
DepthGuard::~DepthGuard() { --depth; }

}  // namespace vexa

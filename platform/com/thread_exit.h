// Calls functions when a thread ends. Libraries that can be unloaded use this instead of thread-local objects with
// destructors, which would keep the library loaded until the thread's end.
#pragma once

namespace vexa {

void atThreadExit(void (*work)(void*), void* data);  // for the calling thread; last registered, first called
void forgetThreadExit(void (*work)(void*), void* data);

// Called after all thread-local objects are destroyed. Not for the main thread: the process ends with
// it, and the work would never be done.
void afterThreadExit(void (*work)(void*), void* data);

}  // namespace vexa

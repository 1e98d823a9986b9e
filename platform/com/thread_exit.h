// Work to do when a thread ends, kept here for libraries that may be unloaded before that: their own thread-local
// objects with destructors would keep them loaded until the thread's end.
#pragma once

namespace vexa {

void atThreadExit(void (*work)(void*), void* data);  // on the calling thread; last come, first done
void forgetThreadExit(void (*work)(void*), void* data);

// After all thread-local objects have gone. Not for the main thread, with which the process ends.
void afterThreadExit(void (*work)(void*), void* data);

}  // namespace vexa

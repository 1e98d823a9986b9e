// How much memory this process and each of its jobs may use, in bytes: the machine's memory, or less where the process
// or its container has a limit.
#pragma once

#include <cstdint>

namespace vexa {

int64_t usableMemory();
int64_t freeMemory();  // the part of usableMemory that is free now
// The same for all processes together, without the limit of addresses (ulimit -v) that only this one has.
int64_t sharedFreeMemory();

// The memory that a job may use for its data; the rest of the data goes to files. All jobs of a process share half of
// the memory that was free when the first of them began. Each gets up to half of what the others have left of it, and
// gives it back at its end. A job that changes its data all over at once is many times slower when they are in files, and
// may take all that the others have left: for it, `leavesHalf` is false.
class MemoryShare {
public:
    explicit MemoryShare(int64_t wanted, bool leavesHalf = true);
    ~MemoryShare();
    MemoryShare(const MemoryShare&) = delete;

    int64_t bytes() const { return bytes_; }
    static int64_t nextSize();  // what a job would get now if it wanted as much as possible

private:
    int64_t bytes_;
};

// The memory that a thread needs while it works on a part of a job. All threads of the process share another quarter of
// the free memory: a thread that would exceed it waits, unless no other is at work. A thread must not hold two turns.
class MemoryTurn {
public:
    explicit MemoryTurn(int64_t bytes);
    ~MemoryTurn();
    MemoryTurn(const MemoryTurn&) = delete;

private:
    const int64_t bytes_;
};

}  // namespace vexa

// How much memory this process may use, in bytes, and each of its jobs: that of its machine, or less where it or its container has a
// limit.
#pragma once

#include <cstdint>

namespace vexa {

int64_t usableMemory();
int64_t freeMemory();  // of that, what nobody uses now

// What a job may keep in memory; the rest of it goes to files. All jobs of a process share half of what was free when the
// first of them began: each gets half of what the others have left of that, or less if it needs less, and gives it back at
// its end.
class MemoryShare {
public:
    explicit MemoryShare(int64_t wanted);
    ~MemoryShare();
    MemoryShare(const MemoryShare&) = delete;

    int64_t bytes() const { return bytes_; }
    static int64_t next();  // what a job gets now that wants all

private:
    int64_t bytes_;
};

// The memory that a thread needs for a part of a job, while it works on it. All threads of the process share another quarter:
// who would exceed that waits for his turn, unless nobody else works. Nobody takes two.
class MemoryTurn {
public:
    explicit MemoryTurn(int64_t bytes);
    ~MemoryTurn();
    MemoryTurn(const MemoryTurn&) = delete;

private:
    const int64_t bytes_;
};

}  // namespace vexa

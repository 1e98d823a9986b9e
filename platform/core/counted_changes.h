// While a thread answers a call of the host, it ignores changes by other threads. But the call may ask the host whether
// to go on, and the host may draw its map at that time. The map has to show all changes, so they count again until the
// host has answered.
#pragma once

#include <cstdint>

namespace vexa {

class CountedChanges {
public:
    static constexpr uint64_t all = UINT64_MAX;

    explicit CountedChanges(uint64_t until);  // counts changes up to this revision while the object lives
    ~CountedChanges();
    CountedChanges(const CountedChanges&) = delete;
    CountedChanges& operator=(const CountedChanges&) = delete;

    static uint64_t ofThisThread();

private:
    const uint64_t outerRevision_;
};

}  // namespace vexa

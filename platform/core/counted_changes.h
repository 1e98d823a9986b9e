// While a host's question is answered, what other threads change meanwhile doesn't count on this one. A host that is asked something
// itself, as whether to go on, may draw: there all counts again.
#pragma once

#include <cstdint>

namespace vexa {

class CountedChanges {
public:
    static constexpr uint64_t all = UINT64_MAX;

    explicit CountedChanges(uint64_t until);  // that number, for as long as this lives
    ~CountedChanges();
    CountedChanges(const CountedChanges&) = delete;
    CountedChanges& operator=(const CountedChanges&) = delete;

    static uint64_t ofThisThread();

private:
    const uint64_t before_;
};

}  // namespace vexa

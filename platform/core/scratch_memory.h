// Memory in a temporary file, for data that may be larger than the main memory: the system moves what isn't used to the
// disk. Random access is as fast as in other memory while the data fits.
#pragma once

#include <cstddef>
#include <span>

namespace vexa {

class ScratchMemory {
public:
    explicit ScratchMemory(size_t bytes);  // zeros; raises a failure when the disk has no room for them
    ~ScratchMemory();
    ScratchMemory(ScratchMemory&& other) noexcept;
    ScratchMemory& operator=(ScratchMemory&&) = delete;

    template<class T> std::span<T> as() const { return {static_cast<T*>(memory_), bytes_ / sizeof(T)}; }

private:
    void* memory_ = nullptr;
    size_t bytes_;
};

}  // namespace vexa

// An allocator for large tables with random access. It uses huge pages, which need fewer entries in the processor's
// address translation (TLB).
#pragma once

#include <sys/mman.h>

#include <cstdlib>
#include <new>

namespace vexa {

template<class T> struct LargePages {  // a standard allocator
    using value_type = T;
    LargePages() = default;
    template<class U> LargePages(const LargePages<U>&) {}
    bool operator==(const LargePages&) const = default;

    T* allocate(size_t count) {
        const size_t bytes = count * sizeof(T), page = bytes < large ? 64 : large;
        const size_t whole = (bytes + page - 1) / page * page;
        void* const memory = std::aligned_alloc(page, whole);
        if (!memory) throw std::bad_alloc();
        if (page == large) madvise(memory, whole, MADV_HUGEPAGE);
        return static_cast<T*>(memory);
    }
    void deallocate(T* memory, size_t) { std::free(memory); }

private:
    static constexpr size_t large = size_t{2} << 20;
};

}  // namespace vexa

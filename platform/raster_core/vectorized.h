// Loops over many pixels, as vector code for the processor that runs them:
//
//     vectorized([=] {
//         for (size_t i = 0; i < count; ++i) out[i] = stored<uint8_t>(in[i] * gain);
//     });
//
// The loop exists once for each generation of processors, and the loader picks one. All give the same results: nothing
// is fused or summed in another order. Take what the loop needs by value, [=]: bytes that are written through a pointer
// might else be the very variables that it reads, and the loop stays slow. What it calls has to be inline; keep what
// can fail outside.
#pragma once

#if defined(__GNUC__) && !defined(__clang__) && defined(__x86_64__) && defined(__gnu_linux__) && \
    !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define VEXA_VECTORIZED [[gnu::target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default"), gnu::flatten]]
#else
#define VEXA_VECTORIZED
#endif

#include <cstddef>

namespace vexa {
namespace {  // each file has its own, so that no two libraries share what the loader has chosen for one of them

// The copy stays in registers; one made by the caller would go through memory.
template<class Loop> VEXA_VECTORIZED void vectorized(const Loop& given) {
    Loop loop = given;
    loop();
}

// Some numbers in a register, that may lie anywhere in memory.
template<class Number, size_t bytes> struct VectorOf {
    typedef Number type __attribute__((vector_size(bytes), aligned(sizeof(Number)), may_alias));
};

// How wide vectors are that fill a register, for loops that are written in vectors.
inline size_t vectorBytes() {
#ifdef __x86_64__
    if (__builtin_cpu_supports("x86-64-v4")) return 64;
    if (__builtin_cpu_supports("x86-64-v3")) return 32;
#endif
    return 16;
}

}  // namespace
}  // namespace vexa

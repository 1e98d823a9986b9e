// Compiles loops over many pixels with the vector instructions of the processor that runs them:
//
//     vectorized([=] {
//         for (size_t i = 0; i < count; ++i) out[i] = pixelValue<uint8_t>(in[i] * gain);
//     });
//
// The loop is compiled for each generation of processors, and the dynamic loader chooses one (function
// multiversioning). All versions give the same results, as operations are neither fused nor reordered. Capture
// variables by value, [=]: otherwise the compiler must assume that writes through pointers change them, and can't
// vectorise the loop. Functions called by the loop must be inline; keep everything that can fail outside.
#pragma once

#if defined(__GNUC__) && !defined(__clang__) && defined(__x86_64__) && defined(__gnu_linux__) && \
    !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define VEXA_VECTORIZED [[gnu::target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default"), gnu::flatten]]
#else
#define VEXA_VECTORIZED
#endif

#include <cstddef>

namespace vexa {
namespace {  // a copy for each file, so that libraries don't share the loader's choice

// Copies the captured variables, so that the compiler can keep them in registers.
template<class Loop> VEXA_VECTORIZED void vectorized(const Loop& given) {
    Loop loop = given;
    loop();
}

// A vector of numbers that may have any alignment in memory.
template<class Number, size_t bytes> struct VectorOf {
    typedef Number type __attribute__((vector_size(bytes), aligned(sizeof(Number)), may_alias));
};

// The size of the processor's vector registers, for loops that use vector types explicitly.
inline size_t vectorBytes() {
#if defined(__x86_64__) && !defined(__clang__)
    if (__builtin_cpu_supports("x86-64-v4")) return 64;
    if (__builtin_cpu_supports("x86-64-v3")) return 32;
#endif
    return 16;
}

}  // namespace
}  // namespace vexa

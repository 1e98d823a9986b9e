// For functions whose loops are worth compiling twice: for every machine, and for those with vectors of 32
// bytes. Both give the same bits. The loops become vector code only in files that are compiled for it (see
// CMakeLists.txt).
#pragma once

// Sanitizers start too late for the choice between the two.
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && \
    !defined(__SANITIZE_THREAD__)
#define VEXA_VECTOR_SIZES __attribute__((target_clones("avx2", "default")))
#else
#define VEXA_VECTOR_SIZES
#endif

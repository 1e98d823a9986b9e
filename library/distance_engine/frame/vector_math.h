#pragma once
// Exponential and arc tangent without branches, so that loops over them become vector instructions. Results are
// identical on all machines, which the C library doesn't guarantee, with an error of about one unit in the last place.

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

// Compiles a function twice: for all processors, and for those with vectors of four doubles. (Sanitizers start too late
// for the selection between both.)
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && \
    !defined(__SANITIZE_THREAD__)
#define VEXA_WIDE_VECTORS __attribute__((target_clones("avx2", "default")))
#else
#define VEXA_WIDE_VECTORS
#endif

namespace vexa::fmm {

inline double exponential(double x) {
    // x = k ln 2 + r. Adding `shift` rounds to an integer, which then is in the lowest bits of the sum.
    constexpr double shift = 0x1.8p52, log2e = 1.4426950408889634;
    constexpr double ln2High = 0x1.62e42feep-1, ln2Low = 0x1.a39ef35793c76p-33;
    const double bounded = x < 709.782712893384 ? (x > -708 ? x : -708) : 709.782712893384;
    const double shifted = bounded * log2e + shift, k = shifted - shift;
    const double r = (bounded - k * ln2High) - k * ln2Low;
    // e^r = 1 + 2 p / (q - p), with p odd and q even in r. It is precise enough for |r| <= ln 2 / 2.
    const double z = r * r;
    const double p = r * ((1.26177193074810590878e-4 * z + 3.02994407707441961300e-2) * z + 1.0);
    const double q =
        ((3.00198505138664455042e-6 * z + 2.52448340349684104192e-3) * z + 2.27265548208155028766e-1) * z + 2.0;
    const double power = 1 + 2 * (p / (q - p));
    // Multiplies by 2^k in two steps, as 2^1024 isn't representable.
    const double half = std::bit_cast<double>((std::bit_cast<std::uint64_t>(shifted) + 1022) << 52);
    const double result = power * half * 2;
    return x > 709.782712893384 ? std::numeric_limits<double>::infinity() : result;
}

// The angle of the vector (x, y) in radians, -pi to pi, exact in the eight main directions. 0 for the zero vector.
inline double arcTangent(double y, double x) {
    constexpr double pi = 3.141592653589793, halfPi = 1.5707963267948966, quarterPi = 0.7853981633974483;
    const double ax = std::abs(x), ay = std::abs(y);
    const bool steep = ay > ax;
    const double low = steep ? ax : ay, high = steep ? ay : ax;
    // Above 22.5 degrees, the angle is computed relative to 45 degrees.
    const bool middle = low > 0.41421356237309503 * high;
    const double numerator = middle ? low - high : low, denominator = middle ? low + high : high;
    const double t = denominator > 0 ? numerator / denominator : 0, z = t * t;
    const double p =
        ((((-8.750608600031904e-1 * z - 1.6157537187333651e1) * z - 7.500855792314705e1) * z - 1.2288666844901361e2) *
             z -
         6.485021904942025e1) *
        z;
    const double q = ((((z + 2.4858464901423063e1) * z + 1.6502700983169885e2) * z + 4.3288106049129027e2) * z +
                      4.853903996359137e2) *
                         z +
                     1.945506571482614e2;
    const double small = t + t * (p / q);
    const double flat = middle ? quarterPi + small : small;
    const double upper = steep ? halfPi - flat : flat;
    const double angle = x < 0 ? pi - upper : upper;
    return y < 0 ? -angle : angle;
}

}  // namespace vexa::fmm

// Logarithms and powers of two for loops that run as vector code, right to six digits, and the same bits on all machines.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

namespace vexa {

inline float log2Of(float value) {  // of a normal number above 0
    const int32_t bits = std::bit_cast<int32_t>(value);
    // The exponent, and a fraction around 1: from 0.7 to 1.4.
    const int32_t above = (bits - 0x3F3504F3) >> 23;
    const float x = std::bit_cast<float>(bits - (above << 23)) - 1;
    const float z = x / (2 + x), zz = z * z;  // log(1 + x) = 2 artanh(z)
    const float series = z * (2.0F + zz * (0.6666667F + zz * (0.4F + zz * 0.2857143F)));
    return static_cast<float>(above) + series * 1.44269504F;
}

inline float exp2Of(float power) {
    const float inside = std::min(std::max(power, -126.0F), 126.0F);
    const int32_t whole = static_cast<int32_t>(inside + 126.5F) - 126;  // without a branch, which vectors don't take
    const float x = (inside - static_cast<float>(whole)) * 0.69314718F;
    const float series =
        1 + x * (1 + x * (0.5F + x * (0.16666667F + x * (0.041666667F + x * (0.0083333333F + x * 0.0013888889F)))));
    return std::bit_cast<float>(std::bit_cast<int32_t>(series) + (whole << 23));
}

}  // namespace vexa

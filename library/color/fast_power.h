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
    const float z = x / (2 + x), zz = z * z;  // log(1 + x) = 2 artanh(z), of which few terms do when they are fitted
    return static_cast<float>(above) + z * (2.8853904F + zz * (0.9615882F + zz * 0.5957868F));
}

inline float exp2Of(float power) {
    const float inside = std::min(std::max(power, -126.0F), 126.0F);
    const int32_t whole = static_cast<int32_t>(inside + 126.5F) - 126;  // without a branch, which vectors don't take
    const float x = inside - static_cast<float>(whole);
    const float series =
        1 + x * (0.69314697F + x * (0.2402212F + x * (0.05550713F + x * (0.00967554F + x * 0.00132765F))));
    return std::bit_cast<float>(std::bit_cast<int32_t>(series) + (whole << 23));
}

}  // namespace vexa

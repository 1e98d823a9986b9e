// The source pixels and weights that make a line of target pixels, along one side of the source; and a function that
// splits a line into runs.
#pragma once

#include "platform/raster_core/vectorized.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

namespace vexa {

// The properties of a kernel: how many pixels in a row it uses, and how many weights. A single weight is the fraction
// from the pixel centre before a position to the position; several weights come from the kernel's `table`.
struct Nearest {
    static constexpr int taps = 1, weights = 1;
};

struct Taps {
    std::vector<int32_t> firstPixels;  // the first source pixel for each position, moved inside of the source
    std::vector<uint8_t> areInside;    // whether all its source pixels are
    std::vector<double> weights;       // `Kernel::weights` numbers for each position

    template<class Kernel> void find(const Kernel& kernel, const double* positions, size_t count, int32_t size) {
        constexpr int taps = Kernel::taps;
        firstPixels.resize(count);
        areInside.resize(count);
        shares_.resize(count);
        vectorized([=, first = firstPixels.data(), inside = areInside.data(), shares = shares_.data()] {
            for (size_t i = 0; i < count; ++i) {
                double clampedPosition = positions[i] > 0 ? positions[i] : 0;
                clampedPosition = clampedPosition < size ? clampedPosition : 0;
                const auto pixel = static_cast<int32_t>(clampedPosition);
                const double fromCentre = clampedPosition - (pixel + 0.5);
                const int32_t left = fromCentre < 0 ? 1 : 0;
                const int32_t begin = taps == 1 ? pixel : pixel - left - (taps / 2 - 1);
                first[i] = std::max(std::min(begin, size - taps), 0);
                shares[i] = fromCentre + left;
                inside[i] = (clampedPosition == positions[i] ? 1 : 0) & (first[i] == begin ? 1 : 0);
            }
        });
        if constexpr (Kernel::weights == 1) {
            weights.swap(shares_);
        } else {
            weights.resize(count * Kernel::weights);
            vectorized([=, table = &kernel.table, shares = shares_.data(), weights = weights.data()] {
                for (size_t i = 0; i < count; ++i)
                    std::memcpy(weights + i * Kernel::weights, table->weightsAt(shares[i]),
                                Kernel::weights * sizeof(double));
            });
        }
    }

private:
    std::vector<double> shares_;  // the position between two pixel centres, from 0 to 1
};

inline std::vector<uint8_t> bothInside(const Taps& x, const Taps& y) {
    std::vector<uint8_t> both = x.areInside;
    vectorized([=, both = both.data(), y = y.areInside.data(), count = both.size()] {
        for (size_t i = 0; i < count; ++i) both[i] &= y[i];
    });
    return both;
}

// Calls run(index, length) for each run of set flags, and one(index) for each flag that isn't set.
template<class Run, class One> void splitRuns(const std::vector<uint8_t>& flags, Run run, One one) {
    const uint8_t *const begin = flags.data(), *const end = begin + flags.size();
    for (const uint8_t* at = begin; at < end;) {
        const void* found = std::memchr(at, 0, static_cast<size_t>(end - at));
        const auto* stop = found ? static_cast<const uint8_t*>(found) : end;
        if (stop > at) run(static_cast<size_t>(at - begin), static_cast<size_t>(stop - at));
        for (at = stop; at < end && !*at; ++at) one(static_cast<size_t>(at - begin));
    }
}

}  // namespace vexa

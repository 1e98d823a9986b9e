// NoData takes the values of its neighbours, so that windows may reach over it. Validity stays as it is.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <algorithm>
#include <vector>

namespace vexa {

// The first valid neighbour in this order gives the value.
inline constexpr int neighbours[8][2] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};

template<class T>
bool takeFromNeighbour(const PlaneView<T>& view, const BitMask& known, int32_t x, int32_t y) {
    for (const auto& [dx, dy] : neighbours) {
        const int32_t nx = x + dx, ny = y + dy;
        if (nx < 0 || ny < 0 || nx >= view.width || ny >= view.height || !known.isValid(view.index(nx, ny))) continue;
        view.at(x, y) = view.at(nx, ny);
        return true;
    }
    return false;
}

// The next column behind x that may have a neighbour with a value, when x has none.
inline int32_t nextCandidate(const BitMask& known, int32_t width, int32_t height, int32_t x, int32_t y) {
    auto next = static_cast<size_t>(width);
    for (int32_t row = std::max(y - 1, 0); row <= std::min(y + 1, height - 1); ++row) {
        const size_t start = static_cast<size_t>(row) * static_cast<size_t>(width);
        next = BitMask(known.data(), start + next).nextValid(start + static_cast<size_t>(x)) - start;
    }
    return std::max(x + 1, static_cast<int32_t>(next) - 1);
}

// Each pass lets values spread any distance to the right and down, and one pixel to the left and up.
template<class T>
void fillNoData(const PlaneView<T>& view, int32_t passes, bool singleRing) {
    if (passes < 1 || view.valid.allValid()) return;
    const int32_t width = view.width, height = view.height;
    if (singleRing) {
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                if (!view.isValid(x, y)) takeFromNeighbour(view, view.valid, x, y);
        return;
    }
    std::vector<uint8_t> bits(view.valid.data(), view.valid.data() + BitMask::bytesFor(view.size()));
    for (bool complete = false; !complete && passes > 0; --passes) {
        complete = true;
        for (int32_t y = 0; y < height; ++y) {
            const size_t start = view.index(0, y), end = start + static_cast<size_t>(width);
            const BitMask known(bits.data(), end);  // searches end with the row
            for (size_t i = known.nextInvalid(start); i < end; i = known.nextInvalid(i)) {
                if (i > start && known.isValid(i - 1)) {  // all up to the next value take the one on the left
                    const size_t stop = known.nextValid(i);
                    std::fill(view.pixels + i, view.pixels + stop, view.pixels[i - 1]);
                    known.fill(i, stop - i, true);
                    i = stop;
                } else if (const auto x = static_cast<int32_t>(i - start); takeFromNeighbour(view, known, x, y)) {
                    known.set(i);
                } else {
                    complete = false;
                    i = start + static_cast<size_t>(nextCandidate(known, width, height, x, y));
                }
            }
        }
    }
}

}  // namespace vexa

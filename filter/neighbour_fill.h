// NoData takes the values of its neighbours, so that windows may reach over it. Validity stays as it is.
//
// Values go a limited way, so that what a pixel gets doesn't depend on where the block begins in which it is read. It is
// far enough for a window that begins at its pixel as well as for one around it.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

namespace vexa {

// The first valid neighbour in this order gives the value.
inline constexpr int neighbours[8][2] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};

// `before` knows which of the pixels before this one have a value, `after` the others.
template<class T>
std::optional<T> fromNeighbour(const PlaneView<T>& view, const BitMask& before, const BitMask& after, int32_t x,
                               int32_t y) {
    for (const auto& [dx, dy] : neighbours) {
        const int32_t nx = x + dx, ny = y + dy;
        if (nx < 0 || ny < 0 || nx >= view.width || ny >= view.height) continue;
        const BitMask& known = dy < 0 || (dy == 0 && dx < 0) ? before : after;
        if (known.isValid(view.index(nx, ny))) return view.at(nx, ny);
    }
    return {};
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

inline int32_t fillPasses(int32_t longerSide) { return longerSide / 2; }
// How far around a pixel others decide about the value that it gets.
inline int32_t fillReach(int32_t longerSide) { return 2 * fillPasses(longerSide); }

// For windows with that longer side. Each pass lets values go two pixels to the right and down, and one to the left and
// up. With a single ring there is one pass, of one pixel.
template<class T>
void fillNoData(const PlaneView<T>& view, int32_t longerSide, bool singleRing) {
    int32_t passes = fillPasses(longerSide);
    if (passes < 1 || view.valid.allValid()) return;
    const size_t bytes = BitMask::bytesFor(view.size());
    std::vector<uint8_t> knownBits(view.valid.data(), view.valid.data() + bytes), nearBits = knownBits;
    const BitMask known(knownBits.data(), view.size()), near(nearBits.data(), view.size());
    // work(x, y, i) for pixels without a value that may have a neighbour with one in `sources`.
    const auto forEachCandidate = [&](const BitMask& sources, auto&& work) {
        for (int32_t y = 0; y < view.height; ++y) {
            const size_t start = view.index(0, y), end = start + static_cast<size_t>(view.width);
            for (size_t i = known.nextInvalid(start, end); i < end; i = known.nextInvalid(i, end)) {
                const auto x = static_cast<int32_t>(i - start);
                i = work(x, y, i) ? i + 1
                                  : start + static_cast<size_t>(nextCandidate(sources, view.width, view.height, x, y));
            }
        }
    };
    for (; passes > 0; --passes) {
        forEachCandidate(known, [&](int32_t x, int32_t y, size_t i) {
            const std::optional<T> value = fromNeighbour(view, known, known, x, y);
            if (value) view.pixels[i] = *value, near.set(i);
            return value.has_value();
        });
        if (singleRing) return;
        std::vector<std::pair<size_t, T>> taken;  // the values above are still needed
        forEachCandidate(near, [&](int32_t x, int32_t y, size_t i) {
            if (x > 0 && known.isValid(i - 1)) return true;  // has the value of the first neighbour already
            const std::optional<T> value = fromNeighbour(view, near, known, x, y);
            if (value) taken.emplace_back(i, *value);
            return value.has_value();
        });
        for (const auto& [i, value] : taken) view.pixels[i] = value, near.set(i);
        known.copy(0, near, 0, view.size());
    }
}

}  // namespace vexa

// A copy of a row of pixels, padded to a whole number of vector registers, as loops over the remaining pixels would
// take as long as all others. Callers process all `size` pixels and write the valid ones back:
//
//     PaddedRow row(view.width);
//     T* pixels = row.take(view, y);
//     ... row.give(view, y);
#pragma once

#include "color/corrected_value.h"
#include "platform/raster_core/plane_view.h"
#include "platform/raster_core/vectorized.h"

#include <vector>

namespace vexa {
namespace {  // each file has its own, as of `vectorized`

class PaddedRow {
public:
    explicit PaddedRow(int32_t width) : pixels_(static_cast<size_t>(paddedWidth(width))) {}
    static int32_t paddedWidth(int32_t width) { return (width + 63) / 64 * 64; }

    size_t size() const { return pixels_.size(); }
    template<class T> T* take(const PlaneView<T>& view, int32_t y) {
        T* own = reinterpret_cast<T*>(pixels_.data());
        std::copy_n(view.row(y), view.width, own);
        return own;
    }
    template<class T> void give(const PlaneView<T>& view, int32_t y) const {
        const T* own = reinterpret_cast<const T*>(pixels_.data());
        const size_t start = view.index(0, y);
        view.mask.forEachRun(true, start, start + static_cast<size_t>(view.width), [&](size_t from, size_t end) {
            std::copy(own + (from - start), own + (end - start), view.pixels + from);
        });
    }

private:
    std::vector<double> pixels_;  // used as storage for any pixel type
};

template<class Real, class T>
void convertRow(const std::vector<Real>& made, const CorrectedValue<T>& corrected, T* pixels) {
    vectorized([=, values = made.data(), count = made.size()] {
        for (size_t i = 0; i < count; ++i) pixels[i] = corrected(values[i]);
    });
}

}  // namespace
}  // namespace vexa

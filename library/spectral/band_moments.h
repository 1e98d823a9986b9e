// Mean and covariance of an image's bands, accumulated block by block. Only pixels that are valid, finite and not
// NoData in all bands are used.
//
// Within a block, values are taken relative to its first pixel, and the blocks' sums are then merged (Chan, Golub and
// LeVeque 1979). That keeps precision for large values with small differences, and needs one product per pixel and pair
// of bands.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

class BandMoments {
public:
    explicit BandMoments(std::vector<std::optional<double>> noData);  // of each band

    // Each band has a plane of the same size. `wanted` selects the pixels, and is reduced to the valid ones.
    void add(std::span<const Plane> planes, const BitMask& wanted);

    int64_t count() const { return count_; }
    const std::vector<double>& mean() const { return mean_; }
    std::vector<double> covariance() const;  // sample covariance, row by row

private:
    // Loads a piece of the planes into `rows_` and adds its products to the sums.
    void load(std::span<const Plane> planes, const BitMask& wanted, size_t first, size_t count);
    void mergeBlock();

    std::vector<std::optional<double>> noData_;
    size_t bands_, rowCount_;
    std::vector<double> rows_;  // a piece of the image: the pixels of each band, then a row with 1 for each valid pixel
    std::vector<double> sums_;  // dot products of all pairs of rows
    std::vector<double> start_;  // reference pixel of the current block; empty until one is found
    int64_t count_ = 0;
    std::vector<double> mean_, products_;
};

}  // namespace vexa

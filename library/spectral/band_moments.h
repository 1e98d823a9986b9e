// Mean and covariance of an image's bands, gathered block by block. A pixel counts when it is valid and finite in all
// bands and no band's NoData.
//
// Each block is measured from one of its own pixels, and its sums join the others' through the means: large values with
// small differences keep their digits, and a pixel costs one product for each pair of bands.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

class BandMoments {
public:
    explicit BandMoments(std::vector<std::optional<double>> noData);  // of each band

    // A plane a band, all of one size; `wanted` tells the pixels to look at, and is narrowed to the valid ones.
    void add(std::span<const Plane> planes, const BitMask& wanted);

    int64_t count() const { return count_; }
    const std::vector<double>& mean() const { return mean_; }
    std::vector<double> covariance() const;  // of a sample, row after row

private:
    // Returns how many of the piece's pixels count; their values stand in `rows_`.
    void load(std::span<const Plane> planes, const BitMask& wanted, size_t first, size_t count);
    void join();

    std::vector<std::optional<double>> noData_;
    size_t bands_, rowCount_;
    std::vector<double> rows_;   // a piece of the image: each band's pixels, then 1 for each that counts
    std::vector<double> sums_;   // of the products of all pairs of rows
    std::vector<double> start_;  // the pixel that the block is measured from; empty before there is one
    int64_t count_ = 0;
    std::vector<double> mean_, products_;
};

}  // namespace vexa

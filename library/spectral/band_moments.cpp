/*
 * Gathers the count, the means and the products of deviations of an image's bands, from which the
 * covariance follows. Each call of add is one block: load brings pieces of up to 256 pixels into
 * rows, subtracts the block's reference pixel and has addProducts add the rows' dot products to
 * the sums. mergeBlock then folds the sums into the totals so far and clears them. The row of ones
 * is multiplied like a band, so the pixel count and the band sums come out of the same products.
 */
#include "spectral/band_moments.h"

#include "platform/raster_core/mask_bytes.h"

#include <limits>

namespace vexa {
namespace {

// Products are summed in four lanes, whatever the processor, so that the results are identical on all machines.
using Lanes = VectorOf<double, 32>::type;
constexpr size_t lanes = 4, pieceSize = 256;
constexpr size_t tall = 4, wide = 3;  // block size whose sums fit into the registers

// Adds the dot products of all pairs of rows i <= j to sums[i][j].
void addProducts(const double* rows, size_t count, double* sums) {
    vectorized([=] {
        // `count` must be a multiple of both 4 and 3, because whole tiles are read and written
        // without a test at the edge. Rounding j down takes some pairs below the diagonal along,
        // as i = 4 starts at j = 3; mergeBlock doesn't read those.
        for (size_t i = 0; i < count; i += tall)
            for (size_t j = i / wide * wide; j < count; j += wide) {
                Lanes tile[tall][wide] = {};
                for (size_t p = 0; p < pieceSize; p += lanes) {
                    const auto at = [=](size_t row) -> const Lanes& {
                        return *reinterpret_cast<const Lanes*>(rows + row * pieceSize + p);
                    };
#pragma GCC unroll 4
                    for (size_t a = 0; a < tall; ++a)
#pragma GCC unroll 3
                        for (size_t b = 0; b < wide; ++b) tile[a][b] += at(i + a) * at(j + b);
                }
#pragma GCC unroll 4
                for (size_t a = 0; a < tall; ++a)
#pragma GCC unroll 3
                    for (size_t b = 0; b < wide; ++b) {
                        const Lanes sum = tile[a][b];
                        sums[(i + a) * count + j + b] += (sum[0] + sum[1]) + (sum[2] + sum[3]);
                    }
            }
    });
}

// Converts the pixels of one band to doubles. `counts` becomes 0 for NoData and non-finite values.
template<class T, class Stride>
void loadRow(const T* pixels, Stride stride, size_t count, std::optional<double> noData, double* row, double* counts) {
    // Without a NoData value this is not-a-number, whose comparisons are all false, so the test
    // below refuses no pixel for it.
    const double hole = noData.value_or(std::numeric_limits<double>::quiet_NaN());
    // The tolerance is relative, but at least 1e-6: a NoData value of -9999 gives 0.009999, and 0
    // gives 0.000001.
    const double near = std::max(std::abs(hole), 1.0) * 1e-6;
    vectorized([=] {
        for (size_t p = 0; p < count; ++p) {
            const double value = static_cast<double>(pixels[p * stride]);
            const bool has = std::abs(value) <= std::numeric_limits<double>::max() && !(std::abs(value - hole) <= near);
            row[p] = value;
            counts[p] = has ? counts[p] : 0;
        }
    });
}

}  // namespace

// The bands and the row of ones are rounded up to a multiple of 12, as addProducts needs: 4 bands
// give 12 rows, 12 bands give 24. The surplus rows stay 0.
BandMoments::BandMoments(std::vector<std::optional<double>> noData)
    : noData_(std::move(noData)),
      bands_(noData_.size()),
      rowCount_((bands_ + 1 + tall * wide - 1) / (tall * wide) * (tall * wide)),
      rows_(rowCount_ * pieceSize),
      sums_(rowCount_ * rowCount_),
      mean_(bands_),
      products_(bands_ * bands_) {}

void BandMoments::load(std::span<const Plane> planes, const BitMask& wanted, size_t first, size_t count) {
    double* counts = rows_.data() + bands_ * pieceSize;
    // A last piece may be shorter than 256 pixels. The zeros behind its end mark the pixels left
    // over there from the piece before as unusable.
    uint8_t valid[pieceSize] = {};
    maskToBytes(wanted, first, count, valid, 1);
    std::copy_n(valid, pieceSize, counts);
    for (size_t band = 0; band < bands_; ++band)
        visitPlane(planes[band], [&](auto view) {
            const auto from = [&](auto stride) {  // the real part of complex pixels
                loadRow(view.pixels + first * stride, stride, count, noData_[band], &rows_[band * pieceSize], counts);
            };
            if (view.elements == 1) from(std::integral_constant<size_t, 1>());
            else from(static_cast<size_t>(view.elements));
        });

    const size_t one = static_cast<size_t>(std::find(counts, counts + pieceSize, 1.0) - counts);
    if (one == pieceSize) return;
    // The reference is chosen once per block, because the sums of all its pieces must be relative
    // to the same pixel.
    if (start_.empty())
        for (size_t band = 0; band < bands_; ++band) start_.push_back(rows_[band * pieceSize + one]);
    for (size_t band = 0; band < bands_; ++band)
        vectorized([row = &rows_[band * pieceSize], start = start_[band], counts] {
            // Unusable pixels must become 0 in the bands, too: a not-a-number would spoil the sum
            // even when multiplied by 0.
            for (size_t p = 0; p < pieceSize; ++p) row[p] = counts[p] != 0 ? row[p] - start : 0;
        });
    addProducts(rows_.data(), rowCount_, sums_.data());
}

void BandMoments::add(std::span<const Plane> planes, const BitMask& wanted) {
    for (const Plane& plane : planes) wanted.keepCommon(plane.mask);
    for (size_t first = wanted.nextValid(0); first < wanted.size();) {
        const size_t count = std::min(pieceSize, wanted.size() - first);
        load(planes, wanted, first, count);
        first = wanted.nextValid(first + count);
    }
    // Without a usable pixel the block's count is 0, and mergeBlock would divide by it.
    if (!start_.empty()) mergeBlock();
}

// Example with one band: after the pixel 10, a block has 12 and 14. Relative to 12 their sum is 2
// and their sum of squares 4. The mean shifts by 12 + 2 / 2 - 10 = 3, the products grow by 4 - 2 *
// 2 / 2 + 3 * 3 * 2 / 3 = 8, and the mean becomes 10 + 3 * 2 / 3 = 12.
void BandMoments::mergeBlock() {
    const double* totals = &sums_[bands_];  // the last row consists of ones, so its products are the sums of the bands
    const double addedCount = sums_[bands_ * rowCount_ + bands_], oldCount = static_cast<double>(count_);
    const double totalCount = oldCount + addedCount;
    std::vector<double> meanShift(bands_);  // difference between the block's mean and the mean so far
    for (size_t i = 0; i < bands_; ++i) meanShift[i] = start_[i] + totals[i * rowCount_] / addedCount - mean_[i];
    for (size_t i = 0; i < bands_; ++i)
        for (size_t j = i; j < bands_; ++j)
            products_[i * bands_ + j] += sums_[i * rowCount_ + j] -
                                         totals[i * rowCount_] * totals[j * rowCount_] / addedCount +
                                         meanShift[i] * meanShift[j] * (oldCount / totalCount * addedCount);
    for (size_t i = 0; i < bands_; ++i) mean_[i] += meanShift[i] * (addedCount / totalCount);
    count_ += static_cast<int64_t>(addedCount);
    std::ranges::fill(sums_, 0);
    start_.clear();
}

// Needs at least two counted pixels, as it divides by the count less one. Only products with i <=
// j are kept, so the indices are swapped for the other half.
std::vector<double> BandMoments::covariance() const {
    std::vector<double> covariance(bands_ * bands_);
    for (size_t i = 0; i < bands_; ++i)
        for (size_t j = 0; j < bands_; ++j)
            covariance[i * bands_ + j] =
                products_[std::min(i, j) * bands_ + std::max(i, j)] / static_cast<double>(count_ - 1);
    return covariance;
}

}  // namespace vexa

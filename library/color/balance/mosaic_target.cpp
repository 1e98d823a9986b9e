#include "color/balance/mosaic_target.h"

#include "color/balance/grid_holes.h"
#include "color/survey.h"
#include "platform/core/least_squares.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vexa {
namespace {

constexpr double leastPixels = 25;

GridGeometry gridOver(const MosaicColors& mosaic, std::span<const ImageColors> images, bool isGrid) {
    const Box2& extent = mosaic.extent;
    const auto all = static_cast<double>(images.size());
    double cell = std::sqrt(extent.width() * extent.height() / all) / 2;
    if (isGrid) {  // as values change evenly from one cell to the next, half of the surroundings says as much
        cell = 0;
        for (const ImageColors& image : images) cell += surroundingsOf(image.extent, mosaic.cellSize) / 2 / all;
    }
    cell = std::max(cell, std::max(extent.width(), extent.height()) / 256);  // on both sides: they are about square
    const auto count = [&](double length) {
        return static_cast<int32_t>(std::clamp(std::round(length / cell), isGrid ? 1.0 : 4.0, 256.0));
    };
    return GridGeometry::divided(extent, count(extent.width()), count(extent.height()));
}

}  // namespace

std::vector<ValueRange> bandRanges(const MosaicColors& mosaic) {
    std::vector<ValueRange> ranges;
    for (const BandColors& band : mosaic.averages) ranges.push_back({band.minimum, band.maximum});
    return ranges;
}

CorrectionRow settingsRow(CorrectionRecord::Kind kind, const MosaicColors& mosaic, const ColorSettings& settings) {
    CorrectionSettings stored;
    stored.preStretch = settings.preStretch, stored.balanceMethod = settings.balance;
    stored.surfaceType = settings.surface, stored.gamma = settings.gamma;
    CorrectionRow row;
    row.record = CorrectionRecord::of(kind, stored, mosaic.type, mosaic.range, bandRanges(mosaic));
    return row;
}

MosaicTarget::MosaicTarget(const MosaicColors& mosaic, std::span<const ImageColors> images,
                           const ColorSettings& settings)
    : mosaic_(mosaic), settings_(settings) {
    cells_.grid = gridOver(mosaic, images, settings.surface == GridSurface);
    cells_.reference = mosaic.reference, cells_.bands = mosaic.bands();
    sums_.resize(static_cast<size_t>(cells_.grid.cellCount() * cells_.bands));
}

void MosaicTarget::add(const ImageMeasures& image) {
    const CellWindow& touched = image.touched;
    const auto count = static_cast<size_t>(grid().cellCount());
    const Moments* part = image.parts.data();
    for (size_t band = 0; !image.parts.empty() && band < static_cast<size_t>(cells_.bands); ++band)
        for (int64_t row = touched.row; row < touched.row + touched.rows; ++row)
            for (int64_t column = touched.column; column < touched.column + touched.columns; ++column)
                sums_[band * count + static_cast<size_t>(row * grid().columns + column)].merge(*part++);
}

CorrectionRow MosaicTarget::row() const {
    LocalSurface cells = cells_;
    const auto count = static_cast<size_t>(grid().cellCount());
    std::vector<double> x, y;
    for (int64_t row = 0; row < grid().rows; ++row)
        for (int64_t column = 0; column < grid().columns; ++column)
            x.push_back(grid().centreOf(column, row).x), y.push_back(grid().centreOf(column, row).y);
    for (const Moments& sum : sums_) {
        cells.means.push_back(sum.mean);
        cells.deviations.push_back(sum.weight > 0 ? std::sqrt(sum.squares / sum.weight) : 0);
    }
    for (int32_t band = 0; band < cells.bands; ++band) {
        std::vector<bool> known;
        for (size_t i = 0; i < count; ++i)
            known.push_back(sums_[static_cast<size_t>(band) * count + i].weight >= leastPixels);
        fillHoles(cells, band, std::move(known), mosaic_.averages[static_cast<size_t>(band)].mean);
    }
    if (settings_.surface == GridSurface) {
        CorrectionRow row = settingsRow(CorrectionRecord::grid, mosaic_, settings_);
        cells.means.insert(cells.means.end(), cells.deviations.begin(), cells.deviations.end());
        cells.means.resize(cells.means.size() + count, 1);  // all of them can be trusted
        cells.deviations.clear(), cells.bands = 2 * cells.bands + 1;
        row.planes = std::move(cells);
        return row;
    }
    CorrectionRow row = settingsRow(CorrectionRecord::polynomials, mosaic_, settings_);
    row.record->order = settings_.surface, row.record->entries = TargetSurface::termsOf(settings_.surface);
    for (const std::vector<double>& values : {cells.means, cells.deviations}) {
        const Eigen::Map<const Eigen::MatrixXd> columns(values.data(), static_cast<Eigen::Index>(count), cells.bands);
        const Eigen::MatrixXd terms = fitPolynomial(std::max(settings_.surface - 1, 0), x, y, columns);
        const auto* bytes = reinterpret_cast<const uint8_t*>(terms.data());  // column after column, a band each
        row.record->data.insert(row.record->data.end(), bytes,
                                bytes + terms.size() * static_cast<Eigen::Index>(sizeof(double)));
    }
    return row;
}

}  // namespace vexa

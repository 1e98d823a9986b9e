/*
 * Averages the measures of many images in the cells of a grid and turns the result into a
 * correction row that can be stored. The constructor fixes the grid, either a new one or that of a
 * stored target, so images have to be measured on `grid()` afterwards. `add` merges their moments
 * and `hold` marks cells to keep. `row` works on a copy: it fills cells with too few pixels, then
 * writes the grid itself or polynomials fitted to it. The last plane of a stored grid tells which
 * cells are settled, and `continueFrom` reads it when later images extend the target.
 */
#include "color/balance/mosaic_target.h"

#include "color/balance/grid_holes.h"
#include "color/target_surface.h"
#include "platform/core/least_squares.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vexa {
namespace {

// A cell with less weight than this counts as unknown and is filled from others. Settled cells of
// a stored target get exactly this weight, so they count as known.
constexpr double leastPixels = 25;

GridGeometry gridOver(const MosaicColors& mosaic, std::span<const ImageColors> images, const TargetGroup& group,
                      bool isGrid) {
    const Box2& extent = group.extent;
    const auto all = static_cast<double>(group.images.size());
    // For polynomials, about four cells for each image: 100 images on 10 km by 10 km give
    // sqrt(10^8 / 100) / 2 = 500 m, thus 20 by 20 cells. The lower limit keeps the number of cells
    // bounded.
    const double wished = isGrid ? wishedCell(mosaic, images, group.images)
                                 : std::sqrt(extent.width() * extent.height() / all) / 2,
                 cell = std::max(wished, leastCell(extent));
    // A polynomial gets at least 4 by 4 cells, so that its fit has 16 places even with a single
    // image.
    const auto count = [&](double length) {
        return static_cast<int32_t>(std::clamp(std::round(length / cell), isGrid ? 1.0 : 4.0, mostCellsOfNew));
    };
    // The cells divide the extent exactly, so they needn't be square: a length of 1000 with a
    // wished cell of 300 gives 3 cells of 333.
    return GridGeometry::divided(extent, count(extent.width()), count(extent.height()));
}

// The sum of the squares by which a target, as it is read from its row, misses the cells that it was fitted to.
double errorOf(const CorrectionRow& row, const LocalSurface& cells) {
    // Reads the surface back from the row instead of using the fit directly, so digits lost in the
    // evaluation count as errors too.
    const TargetSurface surface = targetOf(row, {})->surface;
    TargetRows rows(surface, cells.reference, MapCells(cells.grid), cells.reference);
    const auto columns = static_cast<size_t>(cells.grid.columns), count = static_cast<size_t>(cells.grid.cellCount());
    std::vector<float> means(columns), deviations(columns);
    double error = 0;
    for (int32_t line = 0; line < cells.grid.rows; ++line) {
        rows.start(line);
        for (int32_t band = 0; band < cells.bands; ++band) {
            rows.means(band, means);
            rows.deviations(band, deviations);
            // Values lie band by band, and row by row within a band.
            const size_t first = static_cast<size_t>(band) * count + static_cast<size_t>(line) * columns;
            for (size_t i = 0; i < columns; ++i) {
                const double mean = means[i] - cells.means[first + i],
                             deviation = deviations[i] - cells.deviations[first + i];
                error += mean * mean + deviation * deviation;
            }
        }
    }
    return error;
}

}  // namespace

std::vector<ValueRange> bandRanges(const MosaicColors& mosaic) {
    std::vector<ValueRange> ranges;
    for (const BandColors& band : mosaic.averages) ranges.push_back({band.minimum, band.maximum});
    return ranges;
}

// The row has no surface yet; `row` adds planes or coefficients.
CorrectionRow settingsRow(CorrectionRecord::Kind kind, const MosaicColors& mosaic, const ColorSettings& settings) {
    CorrectionSettings storedSettings;
    storedSettings.preStretch = settings.preStretch;
    storedSettings.balanceMethod = settings.balance;
    storedSettings.surfaceType = settings.surface;
    storedSettings.gamma = settings.gamma;
    CorrectionRow row;
    row.record = CorrectionRecord::of(kind, storedSettings, mosaic.type, mosaic.range, bandRanges(mosaic));
    return row;
}

// Mosaic and settings are kept as references and have to outlive this object.
MosaicTarget::MosaicTarget(const MosaicColors& mosaic, std::span<const ImageColors> images, const TargetGroup& group,
                           const ColorSettings& settings)
    : mosaic_(mosaic), settings_(settings) {
    cells_.grid = gridOver(mosaic, images, group, settings.surface == GridSurface);
    cells_.reference = mosaic.reference;
    cells_.bands = mosaic.bands();
    sums_.resize(static_cast<size_t>(cells_.grid.cellCount() * cells_.bands));
    // Replaces the new grid and its sums if the stored target can be extended; otherwise they
    // stay, and a new target begins.
    if (group.storedTarget) continueFrom(*group.storedTarget, group.extent);
}

void MosaicTarget::continueFrom(const CorrectionRow& storedTarget, const Box2& extent) {
    const TargetSurface oldSurface = targetOf(storedTarget, {})->surface;
    if (!canExtendTarget(oldSurface, mosaic_)) return;
    const GridGeometry& oldGrid = oldSurface.values.grid;
    Box2 all = oldGrid.extent();
    all.add(extent);
    // The window counts in cells of the old grid and has a negative column or row where the grid
    // grows to the left or top. From left = 1000 with cells of 100, column -3 gives 700. Thus old
    // cells keep their places and needn't be interpolated.
    const CellWindow newWindow = oldGrid.window(all);
    cells_.grid.left = oldGrid.left + static_cast<double>(newWindow.column) * oldGrid.cellWidth;
    cells_.grid.top = oldGrid.top - static_cast<double>(newWindow.row) * oldGrid.cellHeight;
    cells_.grid.cellWidth = oldGrid.cellWidth;
    cells_.grid.cellHeight = oldGrid.cellHeight;
    cells_.grid.columns = static_cast<int32_t>(newWindow.columns);
    cells_.grid.rows = static_cast<int32_t>(newWindow.rows);
    // From here on this also marks the target as a continued one, for `add` and `row`.
    storedRecord_ = storedTarget.record;

    const auto count = static_cast<size_t>(grid().cellCount()), oldCount = static_cast<size_t>(oldGrid.cellCount());
    sums_.assign(count * static_cast<size_t>(cells_.bands), {});
    isSettled_.assign(count, false);
    // The last plane, after all means and deviations, as `row` writes it.
    const std::span<const double> trusted =
        storedTarget.planes->of(storedTarget.planes->means, storedTarget.planes->bands - 1);
    for (size_t i = 0; i < oldCount; ++i) {
        if (!(trusted[i] > 0)) continue;
        // Old column 0 becomes column 3 if the new window begins at -3.
        const auto column = static_cast<int64_t>(i) % oldGrid.columns - newWindow.column,
                   row = static_cast<int64_t>(i) / oldGrid.columns - newWindow.row;
        const auto cell = static_cast<size_t>(row * grid().columns + column);
        isSettled_[cell] = true;
        for (size_t band = 0; band < static_cast<size_t>(cells_.bands); ++band) {
            const double mean = oldSurface.values.means[band * oldCount + i],
                         deviation = oldSurface.values.deviations[band * oldCount + i];
            // Rebuilds moments that give back the stored values: `row` takes sqrt(deviation² * 25
            // / 25). Cells that aren't settled keep empty sums, which new images can fill.
            sums_[band * count + cell] = {mean, mean, leastPixels, mean, deviation * deviation * leastPixels};
        }
    }
}

// The image has to be measured on this grid, with its parts in the order band, row, column of the
// touched window.
void MosaicTarget::add(const ImageMeasures& image) {
    const CellWindow& touched = image.touchedCells;
    const auto count = static_cast<size_t>(grid().cellCount());
    const Moments* part = image.parts.data();
    for (size_t band = 0; !image.parts.empty() && band < static_cast<size_t>(cells_.bands); ++band)
        for (int64_t row = touched.row; row < touched.row + touched.rows; ++row)
            for (int64_t column = touched.column; column < touched.column + touched.columns; ++column, ++part) {
                const auto cell = static_cast<size_t>(row * grid().columns + column);
                // Images adjusted earlier rely on these cells, so they don't change. The loop
                // still moves `part` on, which keeps the later parts with their cells.
                // `isSettled_` is empty without a stored target, so the record is tested first.
                if (storedRecord_ && isSettled_[cell]) continue;
                sums_[band * count + cell].merge(*part);
                tellsMore_ = tellsMore_ || (storedRecord_ && part->weight > 0);
            }
}

void MosaicTarget::hold(const CellWindow& cells) {
    // Keeps the marks of earlier calls.
    isKept_.resize(static_cast<size_t>(grid().cellCount()));
    for (int64_t row = cells.row; row < cells.row + cells.rows; ++row)
        for (int64_t column = cells.column; column < cells.column + cells.columns; ++column)
            isKept_[static_cast<size_t>(row * grid().columns + column)] = true;
}

CorrectionRow MosaicTarget::row() const {
    LocalSurface cells = cells_;
    const auto count = static_cast<size_t>(grid().cellCount());
    std::vector<double> x, y;
    for (int64_t row = 0; row < grid().rows; ++row)
        for (int64_t column = 0; column < grid().columns; ++column) {
            // Centres in the same order as the cells of a band, since the fit pairs them by index.
            x.push_back(grid().centreOf(column, row).x);
            y.push_back(grid().centreOf(column, row).y);
        }
    for (const Moments& sum : sums_) {
        cells.means.push_back(sum.mean);
        // A cell without pixels gets 0 instead of a division by zero; it is filled below.
        cells.deviations.push_back(sum.weight > 0 ? std::sqrt(sum.squares / sum.weight) : 0);
    }
    // Marks cells as settled. All others are filled by interpolation, and images that are added later may replace their
    // values.
    std::vector<double> isTrusted(isKept_.begin(), isKept_.end());
    // `isKept_` is empty if `hold` was never called, and its cells then begin as 0.
    isTrusted.resize(count);
    for (int32_t band = 0; band < cells.bands; ++band) {
        std::vector<bool> known;
        for (size_t i = 0; i < count; ++i) {
            // Decided for each band, but one known band settles the cell in all of them. The
            // filled values of its other bands are then kept as well when the target is continued.
            known.push_back(sums_[static_cast<size_t>(band) * count + i].weight >= leastPixels);
            if (known.back()) isTrusted[i] = 1;
        }
        fillHoles(cells, band, std::move(known), mosaic_.averages[static_cast<size_t>(band)].mean);
    }
    // Only grids can be continued, so a continued target stays one even if the settings now ask
    // for a polynomial.
    if (settings_.surface == GridSurface || storedRecord_) {
        CorrectionRow row = settingsRow(CorrectionRecord::grid, mosaic_, settings_);
        // Means, deviations, then the settled cells: 3 bands make 7 planes. `continueFrom` relies
        // on the last place.
        cells.means.insert(cells.means.end(), cells.deviations.begin(), cells.deviations.end());
        // Keeps the settings and ranges with which earlier images were adjusted.
        if (storedRecord_) row.record = storedRecord_;
        cells.means.insert(cells.means.end(), isTrusted.begin(), isTrusted.end());
        cells.deviations.clear();
        cells.bands = 2 * cells.bands + 1;
        row.planes = std::move(cells);
        return row;
    }
    const auto fittedRow = [&](int32_t type) {
        CorrectionRow row = settingsRow(CorrectionRecord::polynomials, mosaic_, settings_);
        // A constant is stored as a plane without a slope, which all readers know.
        row.record->order = std::max<int32_t>(type, FirstOrderSurface);
        row.record->entries = TargetSurface::termsOf(row.record->order);
        for (const std::vector<double>& values : {cells.means, cells.deviations}) {
            // One column for each band, which fits the order of the values without copying them.
            const Eigen::Map<const Eigen::MatrixXd> columns(values.data(), static_cast<Eigen::Index>(count),
                                                            cells.bands);
            // Starts from zero, so that the slopes of a constant stay zero below its single fitted
            // term.
            Eigen::MatrixXd terms = Eigen::MatrixXd::Zero(row.record->entries, cells.bands);
            terms.topRows(TargetSurface::termsOf(type)) = fitPolynomial(std::max(type - 1, 0), x, y, columns);
            // Column-major: all terms of a band, then the next band.
            const auto* bytes = reinterpret_cast<const uint8_t*>(terms.data());
            row.record->data.insert(row.record->data.end(), bytes,
                                    bytes + terms.size() * static_cast<Eigen::Index>(sizeof(double)));
        }
        return row;
    };
    // The coefficients count from the map's origin. In a small mosaic far away from there, those of a high degree have
    // too few digits, and a lower degree is nearer to the cells.
    CorrectionRow row = fittedRow(settings_.surface);
    double error = errorOf(row, cells);
    // In exact arithmetic a lower degree can't fit the same cells better, so a smaller error shows
    // that digits were lost. The search ends at the first degree that doesn't improve. The
    // comparison is negated so that it also ends if an error isn't a number.
    for (int32_t type = settings_.surface - 1; type >= FirstOrderSurface; --type) {
        CorrectionRow lower = fittedRow(type);
        const double lowerError = errorOf(lower, cells);
        if (!(lowerError < error)) break;
        row = std::move(lower);
        error = lowerError;
    }
    return row;
}

}  // namespace vexa

/*
 * Reads an image at the mosaic's cell size, optionally stretches its levels, and gathers two kinds
 * of statistics from the result. measureImage drives this: it clears masked pixels, then per band
 * applies the level map, averages around the centres of a coarse grid, and adds the same pixels up
 * per cell of the mosaic's grid. The stretch changes the planes in place, so it must precede both
 * measurements. Both rest on Sums, integer totals that yield mean and variance. Bands flagged in
 * tellsOpacity are neither stretched nor measured.
 */
#include "color/measure_image.h"

#include "color/balance/grid_holes.h"
#include "color/image_pixels.h"
#include "pixel/viewed_bands.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// bench/colors.py tells which mosaics a change of these constants makes worse.
constexpr double windowShare = 0.025;  // of an image's side
constexpr int32_t leastWindow = 9, leastPixels = 25;
constexpr int32_t windowsAround = 5;  // width of the averaging area, in windows
// Width of the averaging area, in cells of the target, that smooths as much as interpolation between these cells.
constexpr double cellsAround = 1.64;

int32_t wholeWindow(double window) { return std::max(static_cast<int32_t>(std::lround(window)), leastWindow); }
// A side of 1000 cells gives windows of 25 cells; a side of 200 would give 5 and is raised to 9.
int32_t windowOf(double side) { return wholeWindow(side * windowShare); }

// Sums of integers, which stay exact, as images have at most 16 bits per pixel.
struct Sums {
    int64_t count = 0, values = 0, squares = 0;
    void add(int64_t value) { ++count, values += value, squares += value * value; }
    // A sign of -1 takes `other` out again. Integer totals return exactly to their earlier state,
    // so a sliding window gathers no rounding error.
    void add(const Sums& other, int64_t sign) {
        count += sign * other.count;
        values += sign * other.values;
        squares += sign * other.squares;
    }
    double mean() const { return static_cast<double>(values) / static_cast<double>(count); }
    // Values 2 and 4 give 20 / 2 - 3 * 3 = 1. With nearly equal values rounding can end just below
    // zero, and the square root taken later would be NaN, hence the lower limit. The count must
    // not be zero.
    double spread() const {  // variance
        return std::max(static_cast<double>(squares) / static_cast<double>(count) - mean() * mean(), 0.0);
    }
};

// Sums of a window's columns, updated row by row while the window moves down: each row is added once and removed once.
template<class View> class ColumnSums {
public:
    ColumnSums(const View& view, const ValueRange& range)
        : view_(view),
          minimum_(static_cast<int64_t>(range.minimum)),
          maximum_(static_cast<int64_t>(range.maximum)),
          columns_(static_cast<size_t>(view.width)) {}
    // Neither argument may be lower than in the call before, because rows that have left never
    // come back. Rows enter before others leave, and begin_ stops at end_, so no row is removed
    // that wasn't added.
    void moveTo(int32_t begin, int32_t end) {
        for (; end_ < std::min(end, view_.height); ++end_) take(end_, 1);
        for (; begin_ < std::min(std::max(begin, 0), end_); ++begin_) take(begin_, -1);
        // Running totals from the left, with one entry more than there are columns: counts 3, 0, 2
        // become 0, 3, 3, 5. Any span of columns then costs one subtraction.
        sumsBefore_.assign(1, {});
        for (const Sums& column : columns_) {
            sumsBefore_.push_back(sumsBefore_.back());
            sumsBefore_.back().add(column, 1);
        }
    }
    // `end` is exclusive. Both ends are cut to the view, so a window across the edge counts just
    // the part inside.
    Sums sumsBetween(int32_t begin, int32_t end) const {
        const auto at = [&](int32_t x) { return static_cast<size_t>(std::clamp(x, 0, view_.width)); };
        Sums sums = sumsBefore_[at(end)];
        sums.add(sumsBefore_[at(begin)], -1);
        return sums;
    }

private:
    void take(int32_t y, int64_t sign) {
        const auto* pixels = view_.row(y);
        const size_t first = view_.index(0, y);
        // The mask numbers its pixels through the whole plane, while `pixels` and `columns_` start
        // at 0 in each row, hence the subtraction of `first`.
        view_.mask.forEachRun(true, first, first + columns_.size(), [&](size_t from, size_t end) {
            for (size_t x = from - first; x < end - first; ++x) {
                const auto value = static_cast<int64_t>(pixels[x]);
                if (value < minimum_ || value > maximum_) continue;
                columns_[x].count += sign;
                columns_[x].values += sign * value;
                columns_[x].squares += sign * value * value;
            }
        });
    }
    const View& view_;
    const int64_t minimum_, maximum_;  // range of the values that count
    std::vector<Sums> columns_, sumsBefore_;
    int32_t begin_ = 0, end_ = 0;
};

// Local means and deviations over a grid. Returns false if no cell has enough pixels.
template<class View>
bool measureAround(const View& view, int32_t band, int32_t width, int32_t height, double defaultMean,
                   const ValueRange& range, LocalSurface& local) {
    // Windows of 25 cells give a half of 63, so 127 cells are averaged in each direction. The
    // longer side serves both directions, which keeps the area square.
    const int32_t half = (windowsAround * std::max(width, height) + 1) / 2;
    const size_t firstCell = static_cast<size_t>(band) * static_cast<size_t>(local.grid.cellCount());
    std::vector<bool> knownCells;
    ColumnSums<View> sums(view, range);
    for (int32_t row = 0; row < local.grid.rows; ++row) {
        // Centres only move down, as moveTo requires. The last one may lie below the image; its
        // area then holds the rows that are left.
        const int32_t y = height / 2 + row * height;
        sums.moveTo(y - half, y + half + 1);
        for (int32_t column = 0; column < local.grid.columns; ++column) {
            const int32_t x = width / 2 + column * width;
            const Sums own = sums.sumsBetween(x - half, x + half + 1);
            // Skipped cells get an entry too, so knownCells.size() - 1 is the current cell's index
            // within the band. A cell needs at least 26 pixels.
            knownCells.push_back(own.count > leastPixels);
            if (!knownCells.back()) continue;
            local.means[firstCell + knownCells.size() - 1] = own.mean();
            local.deviations[firstCell + knownCells.size() - 1] = std::sqrt(own.spread());
        }
    }
    // Must be read before knownCells is moved into fillHoles.
    const bool isKnown = std::ranges::find(knownCells, true) != knownCells.end();
    fillHoles(local, band, std::move(knownCells), defaultMean);
    return isKnown;
}

template<class View>
void addToMosaic(const View& view, const GridGeometry& cells, const GridGeometry& grid, const ValueRange& range,
                 const CellWindow& touched, Moments* parts) {
    std::vector<Sums> sums(static_cast<size_t>(touched.columns * touched.rows));
    // Index within the touched cells. A centre outside of them counts in the nearest one: with
    // `from` 4 and `count` 3, a place of 7.1 gives 2.
    const auto placeOf = [](double at, int64_t from, int64_t count) {
        return static_cast<size_t>(std::clamp<int64_t>(static_cast<int64_t>(std::floor(at)) - from, 0, count - 1));
    };
    // The target column is looked up once per image column, and the target row once per image row.
    // This relies on both grids running along the same axes.
    std::vector<size_t> columns;
    for (int32_t x = 0; x < view.width; ++x)
        columns.push_back(placeOf(grid.cellsAt(cells.centreOf(x, 0)).x, touched.column, touched.columns));
    for (int32_t y = 0; y < view.height; ++y) {
        Sums* row = sums.data() + placeOf(grid.cellsAt(cells.centreOf(0, y)).y, touched.row, touched.rows) *
                                      static_cast<size_t>(touched.columns);
        const auto* pixels = view.row(y);
        const size_t first = view.index(0, y);
        view.mask.forEachRun(true, first, first + columns.size(), [&](size_t from, size_t end) {
            for (size_t x = from - first; x < end - first; ++x)
                if (pixels[x] >= range.minimum && pixels[x] <= range.maximum)
                    row[columns[x]].add(static_cast<int64_t>(pixels[x]));
        });
    }
    for (size_t i = 0; i < sums.size(); ++i)
        if (sums[i].count > 0) {
            // The last member is a sum of squared deviations, so the variance is multiplied by the
            // weight; colorsOf divides by it again. Sums keeps no extremes, so the range's limits
            // are passed instead.
            const auto weight = static_cast<double>(sums[i].count);
            parts[i].merge({range.minimum, range.maximum, weight, sums[i].mean(), sums[i].spread() * weight});
        }
}

// Invalidates the pixels that the mask excludes. Pixels beyond the mask's extent stay valid.
void leaveOut(const SourceBands& mask, const GridGeometry& cells, const SpatialReference& reference,
              std::span<const Plane> planes) {
    const SourceShape shape = mask.shape();
    // The mask may have another spatial reference, so its extent is converted before it is
    // expressed in cells. The intersection keeps the indices below inside the planes.
    const Box2 covered = MapWay(shape.reference, nullptr, reference).toMap(shape.grid.extent());
    const CellWindow part = cells.window(covered).intersection({0, 0, cells.columns, cells.rows});
    if (part.isEmpty()) return;
    // The mask is read onto the image's own cells, so one mask pixel matches one pixel in each
    // plane, whatever the mask's resolution.
    const OwnedPlane maskPlane(static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows), shape.type());
    ViewedBands({mask.source, mask.firstBand, 1},
                {.grid = cells, .reference = reference, .xform = {}, .transformations = {}})
        .read(1, asArea(part), {&maskPlane.plane(), 1});
    const auto width = static_cast<size_t>(part.columns);
    for (int64_t row = 0; row < part.rows; ++row) {
        // Both are starts of the same row: `first` in the small mask plane, `to` in the image's
        // planes. With 100 columns and a part at column 10, row 2, the first row starts at 0 and
        // at 210.
        const size_t first = static_cast<size_t>(row) * width,
                     to = static_cast<size_t>((part.row + row) * cells.columns + part.column);
        maskPlane.plane().mask.forEachRun(false, first, first + width, [&](size_t begin, size_t end) {
            for (const Plane& plane : planes)
                for (size_t i = begin - first; i < end - first; ++i) plane.mask.clear(to + i);
        });
    }
}

// Black pixels are excluded: corners of rotated photos, water in infrared, deep shadows. An image that is added later
// may be brighter than the mosaic's range.
ValueRange rangeThatCounts(const ImageColors& image, const MosaicColors& mosaic, bool isStretched) {
    ValueRange range = isStretched ? mosaic.range : ownRange(image, mosaic);
    if (mosaic.type == PT_U8 || mosaic.type == PT_U16) range.minimum = std::max(range.minimum, 1.0);
    return range;
}

// Takes in each valid pixel, also the black ones that rangeThatCounts excludes. A plane without
// valid pixels gives default colours instead of a division by zero.
BandColors colorsOf(const Plane& plane) {
    Moments all;
    visitPlane(plane,
               [&](auto view) { view.forEachValid([&](auto value) { all.add(static_cast<double>(value), 1); }); });
    if (!(all.weight > 0)) return {};
    return {all.minimum, all.maximum, all.mean, std::sqrt(all.squares / all.weight)};
}

// The middle point is halfway on both sides, so the three points lie on one line: stretching 50 to
// 150 onto 0 to 255 sends 100 to 127.5.
void stretchEvenly(LevelMap& map, int32_t band, double lowest, double highest, const ValueRange& to) {
    map.stretch(band, {lowest, (lowest + highest) / 2, highest},
                {to.minimum, (to.minimum + to.maximum) / 2, to.maximum});
}

// Stretches the levels inside of the mosaic's clipped range so that the image's mean meets the mean of all images. The
// ends of the image's range go to the ends of the mosaic's range.
void clipInto(LevelMap& map, int32_t band, const BandColors& ownColors, const MosaicColors& mosaic) {
    const auto place = static_cast<size_t>(band);
    const double clippedMinimum = mosaic.clippedBands[place].minimum,
                 clippedMaximum = mosaic.clippedBands[place].maximum, span = clippedMaximum - clippedMinimum + 1;
    // The limits keep the logarithm finite and below zero, even for a mean outside of the clipped
    // range. The quotient of two such logarithms is therefore defined and positive, and the power
    // curve rises with the level.
    const auto share = [&](double mean) { return std::log(std::clamp((mean - clippedMinimum) / span, 0.02, 0.98)); };
    const double power = std::clamp(share(mosaic.averages[place].mean) / (1.5 * share(ownColors.mean)), 0.2, 5.0);
    const ValueRange& targetRange = mosaic.range;
    for (int32_t entry = map.firstEntry; entry <= map.lastEntry; ++entry) {
        // Pixels may exceed the image's range: images of a group share an average range, and statistics may have been
        // sampled.
        const double level =
            std::clamp(map.valueOf(entry), ownColors.minimum, std::max(ownColors.minimum, ownColors.maximum));
        double made = level;
        // A straight line below the clipped range: with an image minimum of 10, a clipped minimum
        // of 20 and a target minimum of 0, level 15 becomes 10. The divisor is positive, as
        // `level` is at least ownColors.minimum and below clippedMinimum.
        if (level < clippedMinimum)
            made = targetRange.minimum + (level - ownColors.minimum) * (clippedMinimum - targetRange.minimum) /
                                             (clippedMinimum - ownColors.minimum);
        else if (level <= clippedMaximum)
            made = std::pow((level - clippedMinimum) / span, power) * span + clippedMinimum;
        else
            made = clippedMaximum + (level - clippedMaximum) * (targetRange.maximum - clippedMaximum) /
                                        (ownColors.maximum - clippedMaximum);
        map.set(band, map.valueOf(entry), std::floor(clampedTo(targetRange, made)));
    }
}

}  // namespace

ValueRange ownRange(const ImageColors& image, const MosaicColors& mosaic) {
    ValueRange range = mosaic.range;
    if (mosaic.type == PT_U8) return range;
    // One range serves all bands: 0 to 4000 and a band from 120 to 5200 give 0 to 5200. Opacity
    // bands must not widen it, as their values aren't brightness.
    for (size_t band = 0; band < image.bands.size(); ++band)
        if (!mosaic.tellsOpacity[band])
            range = {std::min(range.minimum, image.bands[band].minimum),
                     std::max(range.maximum, image.bands[band].maximum)};
    return range;
}

std::optional<LevelMap> preStretchOf(const ImageColors& image, const MosaicColors& mosaic,
                                     const ColorSettings& settings) {
    // The gamma setting has no effect in this case either.
    if (settings.preStretch == NoPreStretch) return {};
    LevelMap map(mosaic.type, mosaic.bands());
    for (int32_t band = 0; band < map.bands; ++band) {
        const BandColors& ownColors = image.bands[static_cast<size_t>(band)];
        if (mosaic.tellsOpacity[static_cast<size_t>(band)]) continue;
        // Two deviations on either side of the mean, but not beyond the image's own values: mean
        // 100, deviation 20, minimum 70 and maximum 230 give 70 to 140.
        const bool isByDeviation = settings.preStretch == StretchByDeviation;
        if (settings.preStretch == StretchByPercent) clipInto(map, band, ownColors, mosaic);
        else
            stretchEvenly(
                map, band,
                isByDeviation ? std::max(ownColors.minimum, std::round(ownColors.mean - 2 * ownColors.deviation))
                              : ownColors.minimum,
                isByDeviation ? std::min(ownColors.maximum, std::round(ownColors.mean + 2 * ownColors.deviation))
                              : ownColors.maximum,
                mosaic.range);
    }
    // clipInto already bends the levels with a power, so no gamma follows it.
    if (settings.gamma == 1 || settings.preStretch == StretchByPercent) return map;
    LevelMap bent(mosaic.type, mosaic.bands());
    bent.applyGamma(settings.gamma, mosaic.range, mosaic.range);
    return map.then(bent);
}

ImageMeasures measureImage(const SourceBands& pixels, const ImageColors& image, const MosaicColors& mosaic,
                           const GridGeometry& grid, const ColorSettings& settings, const SourceBands& mask,
                           const std::function<void()>& goesOn) {
    const GridGeometry cells = GridGeometry::fitted(image.extent, mosaic.cellSize, mosaic.cellSize);
    const OwnedPlanes owned = readOnto(cells, pixels, mosaic, goesOn);
    const std::span<const Plane> planes = owned;
    // Has to come before the loop over the bands, because the statistics there take valid pixels
    // only.
    if (mask.source) leaveOut(mask, cells, mosaic.reference, planes);

    ImageMeasures measures{.preStretch = preStretchOf(image, mosaic, settings),
                           .stretchedColors = {},
                           .localSurface = {},
                           .touchedCells = {},
                           .parts = {}};
    if (measures.preStretch) measures.stretchedColors.resize(planes.size());
    // The averaging area is as wide as the target's smoothing, so that both contain the same detail of the scene.
    const bool isByTarget = settings.surface == GridSurface && grid.columns > 0;
    // Target cells of 100 units over own cells of 1 give 1.64 * 100 / 5, rounded to 33, so five
    // windows span 165 cells.
    const auto across = [&](double target, double own) {
        return wholeWindow(cellsAround * target / own / windowsAround);
    };
    const int32_t width = isByTarget ? across(grid.cellWidth, cells.cellWidth) : windowOf(cells.columns),
                  height = isByTarget ? across(grid.cellHeight, cells.cellHeight) : windowOf(cells.rows);
    LocalSurface& localSurface = measures.localSurface;
    // The additional column and row cover what the division leaves over: 1000 cells in windows of
    // 33 make 30 + 1 columns.
    localSurface.grid = {cells.left,
                         cells.top,
                         width * cells.cellWidth,
                         height * cells.cellHeight,
                         cells.columns / width + 1,
                         cells.rows / height + 1};
    localSurface.reference = mosaic.reference;
    localSurface.bands = mosaic.bands();
    localSurface.means.resize(static_cast<size_t>(localSurface.grid.cellCount() * localSurface.bands));
    localSurface.deviations = localSurface.means;
    measures.touchedCells = grid.window(cells.extent()).intersection({0, 0, grid.columns, grid.rows});
    // If this is zero, `parts` stays empty and addToMosaic isn't called.
    const auto touchedCells =
        static_cast<size_t>(std::max<int64_t>(measures.touchedCells.columns * measures.touchedCells.rows, 0));
    measures.parts.resize(touchedCells * planes.size());
    const ValueRange range = rangeThatCounts(image, mosaic, measures.preStretch.has_value());
    bool isKnown = false;
    for (int32_t band = 0; band < mosaic.bands(); ++band) {
        const auto place = static_cast<size_t>(band);
        if (mosaic.tellsOpacity[place]) continue;
        // Passed on for places with too few pixels. The image's statistics describe the levels
        // before a stretch, so after one the mean is measured again.
        double usualMean = image.bands[place].mean;
        if (measures.preStretch) {
            measures.preStretch->apply(band, planes[place], {});
            usualMean = (measures.stretchedColors[place] = colorsOf(planes[place])).mean;
        }
        visitPlane(planes[place], [&](auto view) {
            // measureAround has to stand before `||`: the other way round, it would be skipped for
            // the bands after the first success.
            isKnown = measureAround(view, band, width, height, usualMean, range, localSurface) || isKnown;
            if (touchedCells > 0)
                addToMosaic(view, cells, grid, range, measures.touchedCells,
                            measures.parts.data() + place * touchedCells);
        });
    }
    // A single known cell in one band is enough to keep the surface.
    if (!isKnown) localSurface = {};
    return measures;
}

// Follows the default windows, not those fitted to a target grid. An extent of 2000 by 1000 with
// cells of 2 has a longer side of 1000 cells, so the result is 5 * 2 * 25 = 250.
double surroundingsOf(const Box2& extent, double cellSize) {
    return windowsAround * cellSize * windowOf(std::max(extent.width(), extent.height()) / cellSize);
}

// Uses the same cells as measureImage, but neither a mask nor a range of values that count, so
// valid black pixels are included.
std::vector<BandColors> shownColors(const SourceBands& pixels, const ImageColors& image, const MosaicColors& mosaic,
                                    const PlaneCorrection& correction) {
    const GridGeometry cells = GridGeometry::fitted(image.extent, mosaic.cellSize, mosaic.cellSize);
    const OwnedPlanes planes = readOnto(cells, pixels, mosaic);
    correction.apply(1, cells, mosaic.reference, planes);
    std::vector<BandColors> colors;
    for (const Plane& plane : planes) colors.push_back(colorsOf(plane));
    return colors;
}

}  // namespace vexa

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

constexpr double windowShare = 0.025;  // of an image's side
constexpr int32_t leastWindow = 9, leastPixels = 25;
constexpr int32_t windowsAround = 5;  // width of the averaging area, in windows
// Width of the averaging area, in cells of the target, that smooths as much as interpolation between these cells.
constexpr double cellsAround = 1.64;

int32_t wholeWindow(double window) { return std::max(static_cast<int32_t>(std::lround(window)), leastWindow); }
int32_t windowOf(double side) { return wholeWindow(side * windowShare); }

// Sums of integers, which stay exact, as images have at most 16 bits per pixel.
struct Sums {
    int64_t count = 0, values = 0, squares = 0;
    void add(int64_t value) { ++count, values += value, squares += value * value; }
    void add(const Sums& other, int64_t sign) {
        count += sign * other.count;
        values += sign * other.values;
        squares += sign * other.squares;
    }
    double mean() const { return static_cast<double>(values) / static_cast<double>(count); }
    double spread() const {  // variance
        return std::max(static_cast<double>(squares) / static_cast<double>(count) - mean() * mean(), 0.0);
    }
};

// Sums of a window's columns, updated row by row while the window moves down: each row is added once and removed once.
template<class View> class ColumnSums {
public:
    ColumnSums(const View& view, const ValueRange& range)
        : view_(view),
          least_(static_cast<int64_t>(range.least)),
          greatest_(static_cast<int64_t>(range.greatest)),
          columns_(static_cast<size_t>(view.width)) {}
    void moveTo(int32_t begin, int32_t end) {
        for (; end_ < std::min(end, view_.height); ++end_) take(end_, 1);
        for (; begin_ < std::min(std::max(begin, 0), end_); ++begin_) take(begin_, -1);
        before_.assign(1, {});
        for (const Sums& column : columns_) {
            before_.push_back(before_.back());
            before_.back().add(column, 1);
        }
    }
    Sums between(int32_t begin, int32_t end) const {
        const auto at = [&](int32_t x) { return static_cast<size_t>(std::clamp(x, 0, view_.width)); };
        Sums sums = before_[at(end)];
        sums.add(before_[at(begin)], -1);
        return sums;
    }

private:
    void take(int32_t y, int64_t sign) {
        const auto* pixels = view_.row(y);
        const size_t first = view_.index(0, y);
        view_.valid.forEachRun(true, first, first + columns_.size(), [&](size_t from, size_t end) {
            for (size_t x = from - first; x < end - first; ++x) {
                const auto value = static_cast<int64_t>(pixels[x]);
                if (value < least_ || value > greatest_) continue;
                columns_[x].count += sign;
                columns_[x].values += sign * value;
                columns_[x].squares += sign * value * value;
            }
        });
    }
    const View& view_;
    const int64_t least_, greatest_;  // range of the values that count
    std::vector<Sums> columns_, before_;
    int32_t begin_ = 0, end_ = 0;
};

// Local means and deviations over a grid. Returns false if no cell has enough pixels.
template<class View>
bool measureAround(const View& view, int32_t band, int32_t width, int32_t height, double otherwise,
                   const ValueRange& range, LocalSurface& local) {
    const int32_t half = (windowsAround * std::max(width, height) + 1) / 2;
    const size_t first = static_cast<size_t>(band) * static_cast<size_t>(local.grid.cellCount());
    std::vector<bool> known;
    ColumnSums<View> sums(view, range);
    for (int32_t row = 0; row < local.grid.rows; ++row) {
        const int32_t y = height / 2 + row * height;
        sums.moveTo(y - half, y + half + 1);
        for (int32_t column = 0; column < local.grid.columns; ++column) {
            const int32_t x = width / 2 + column * width;
            const Sums own = sums.between(x - half, x + half + 1);
            known.push_back(own.count > leastPixels);
            if (!known.back()) continue;
            local.means[first + known.size() - 1] = own.mean();
            local.deviations[first + known.size() - 1] = std::sqrt(own.spread());
        }
    }
    const bool isKnown = std::ranges::find(known, true) != known.end();
    fillHoles(local, band, std::move(known), otherwise);
    return isKnown;
}

template<class View>
void addToMosaic(const View& view, const GridGeometry& cells, const GridGeometry& grid, const ValueRange& range,
                 const CellWindow& touched, Moments* parts) {
    std::vector<Sums> sums(static_cast<size_t>(touched.columns * touched.rows));
    const auto placeOf = [](double at, int64_t from, int64_t count) {
        return static_cast<size_t>(std::clamp<int64_t>(static_cast<int64_t>(std::floor(at)) - from, 0, count - 1));
    };
    std::vector<size_t> columns;
    for (int32_t x = 0; x < view.width; ++x)
        columns.push_back(placeOf(grid.cellsAt(cells.centreOf(x, 0)).x, touched.column, touched.columns));
    for (int32_t y = 0; y < view.height; ++y) {
        Sums* row = sums.data() + placeOf(grid.cellsAt(cells.centreOf(0, y)).y, touched.row, touched.rows) *
                                      static_cast<size_t>(touched.columns);
        const auto* pixels = view.row(y);
        const size_t first = view.index(0, y);
        view.valid.forEachRun(true, first, first + columns.size(), [&](size_t from, size_t end) {
            for (size_t x = from - first; x < end - first; ++x)
                if (pixels[x] >= range.least && pixels[x] <= range.greatest)
                    row[columns[x]].add(static_cast<int64_t>(pixels[x]));
        });
    }
    for (size_t i = 0; i < sums.size(); ++i)
        if (sums[i].count > 0) {
            const auto weight = static_cast<double>(sums[i].count);
            parts[i].merge({range.least, range.greatest, weight, sums[i].mean(), sums[i].spread() * weight});
        }
}

// Invalidates the pixels that the mask excludes. Pixels beyond the mask's extent stay valid.
void leaveOut(const SourceBands& mask, const GridGeometry& cells, const SpatialReference& reference,
              std::span<const Plane> planes) {
    const SourceShape shape = mask.shape();
    const Box2 covered = MapWay(shape.reference, nullptr, reference).toMap(shape.grid.extent());
    const CellWindow part = cells.window(covered).common({0, 0, cells.columns, cells.rows});
    if (part.isEmpty()) return;
    const OwnedPlane own(static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows), shape.type());
    ViewedBands({mask.source, mask.first, 1},
                {.grid = cells, .reference = reference, .xform = {}, .transformations = {}})
        .read(1, asArea(part), {&own.plane(), 1});
    const auto width = static_cast<size_t>(part.columns);
    for (int64_t row = 0; row < part.rows; ++row) {
        const size_t first = static_cast<size_t>(row) * width,
                     to = static_cast<size_t>((part.row + row) * cells.columns + part.column);
        own.plane().valid.forEachRun(false, first, first + width, [&](size_t begin, size_t end) {
            for (const Plane& plane : planes)
                for (size_t i = begin - first; i < end - first; ++i) plane.valid.clear(to + i);
        });
    }
}

// Black pixels are excluded: corners of rotated photos, water in infrared, deep shadows. An image that is added later
// may be brighter than the mosaic's range.
ValueRange rangeThatCounts(const ImageColors& image, const MosaicColors& mosaic, bool isStretched) {
    ValueRange range = isStretched ? mosaic.range : ownRange(image, mosaic);
    if (mosaic.type == PT_U8 || mosaic.type == PT_U16) range.least = std::max(range.least, 1.0);
    return range;
}

BandColors colorsOf(const Plane& plane) {
    Moments all;
    visitPlane(plane,
               [&](auto view) { view.forEachValid([&](auto value) { all.add(static_cast<double>(value), 1); }); });
    if (!(all.weight > 0)) return {};
    return {all.minimum, all.maximum, all.mean, std::sqrt(all.squares / all.weight)};
}

void stretchEvenly(LevelMap& map, int32_t band, double lowest, double highest, const ValueRange& to) {
    map.stretch(band, {lowest, (lowest + highest) / 2, highest}, {to.least, (to.least + to.greatest) / 2, to.greatest});
}

// Stretches the levels inside of the mosaic's clipped range so that the image's mean meets the mean of all images. The
// ends of the image's range go to the ends of the mosaic's range.
void clipInto(LevelMap& map, int32_t band, const BandColors& own, const MosaicColors& mosaic) {
    const auto place = static_cast<size_t>(band);
    const double low = mosaic.clipped[place].minimum, high = mosaic.clipped[place].maximum, span = high - low + 1;
    const auto share = [&](double mean) { return std::log(std::clamp((mean - low) / span, 0.02, 0.98)); };
    const double power = std::clamp(share(mosaic.averages[place].mean) / (1.5 * share(own.mean)), 0.2, 5.0);
    const ValueRange& to = mosaic.range;
    for (int32_t entry = map.first; entry <= map.last; ++entry) {
        // Pixels may exceed the image's range: images of a group share an average range, and statistics may have been
        // sampled.
        const double level = std::clamp(map.valueOf(entry), own.minimum, std::max(own.minimum, own.maximum));
        double made = level;
        if (level < low) made = to.least + (level - own.minimum) * (low - to.least) / (low - own.minimum);
        else if (level <= high) made = std::pow((level - low) / span, power) * span + low;
        else made = high + (level - high) * (to.greatest - high) / (own.maximum - high);
        map.set(band, map.valueOf(entry), std::floor(inside(to, made)));
    }
}

}  // namespace

ValueRange ownRange(const ImageColors& image, const MosaicColors& mosaic) {
    ValueRange range = mosaic.range;
    if (mosaic.type == PT_U8) return range;
    for (size_t band = 0; band < image.bands.size(); ++band)
        if (!mosaic.tellsOpacity[band])
            range = {std::min(range.least, image.bands[band].minimum),
                     std::max(range.greatest, image.bands[band].maximum)};
    return range;
}

std::optional<LevelMap> preStretchOf(const ImageColors& image, const MosaicColors& mosaic,
                                     const ColorSettings& settings) {
    if (settings.preStretch == NoPreStretch) return {};
    LevelMap map(mosaic.type, mosaic.bands());
    for (int32_t band = 0; band < map.bands; ++band) {
        const BandColors& own = image.bands[static_cast<size_t>(band)];
        if (mosaic.tellsOpacity[static_cast<size_t>(band)]) continue;
        const bool isByDeviation = settings.preStretch == StretchByDeviation;
        if (settings.preStretch == StretchByPercent) clipInto(map, band, own, mosaic);
        else
            stretchEvenly(map, band,
                          isByDeviation ? std::max(own.minimum, std::round(own.mean - 2 * own.deviation)) : own.minimum,
                          isByDeviation ? std::min(own.maximum, std::round(own.mean + 2 * own.deviation)) : own.maximum,
                          mosaic.range);
    }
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
    if (mask.source) leaveOut(mask, cells, mosaic.reference, planes);

    ImageMeasures measures{
        .preStretch = preStretchOf(image, mosaic, settings), .stretched = {}, .local = {}, .touched = {}, .parts = {}};
    if (measures.preStretch) measures.stretched.resize(planes.size());
    // The averaging area is as wide as the target's smoothing, so that both contain the same detail of the scene.
    const bool isByTarget = settings.surface == GridSurface && grid.columns > 0;
    const auto across = [&](double target, double own) {
        return wholeWindow(cellsAround * target / own / windowsAround);
    };
    const int32_t width = isByTarget ? across(grid.cellWidth, cells.cellWidth) : windowOf(cells.columns),
                  height = isByTarget ? across(grid.cellHeight, cells.cellHeight) : windowOf(cells.rows);
    LocalSurface& local = measures.local;
    local.grid = {cells.left,
                  cells.top,
                  width * cells.cellWidth,
                  height * cells.cellHeight,
                  cells.columns / width + 1,
                  cells.rows / height + 1};
    local.reference = mosaic.reference;
    local.bands = mosaic.bands();
    local.means.resize(static_cast<size_t>(local.grid.cellCount() * local.bands));
    local.deviations = local.means;
    measures.touched = grid.window(cells.extent()).common({0, 0, grid.columns, grid.rows});
    const auto touched = static_cast<size_t>(std::max<int64_t>(measures.touched.columns * measures.touched.rows, 0));
    measures.parts.resize(touched * planes.size());
    const ValueRange range = rangeThatCounts(image, mosaic, measures.preStretch.has_value());
    bool isKnown = false;
    for (int32_t band = 0; band < mosaic.bands(); ++band) {
        const auto place = static_cast<size_t>(band);
        if (mosaic.tellsOpacity[place]) continue;
        double usual = image.bands[place].mean;
        if (measures.preStretch) {
            measures.preStretch->apply(band, planes[place], {});
            usual = (measures.stretched[place] = colorsOf(planes[place])).mean;
        }
        visitPlane(planes[place], [&](auto view) {
            isKnown = measureAround(view, band, width, height, usual, range, local) || isKnown;
            if (touched > 0)
                addToMosaic(view, cells, grid, range, measures.touched, measures.parts.data() + place * touched);
        });
    }
    if (!isKnown) local = {};
    return measures;
}

double surroundingsOf(const Box2& extent, double cellSize) {
    return windowsAround * cellSize * windowOf(std::max(extent.width(), extent.height()) / cellSize);
}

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

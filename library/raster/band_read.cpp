/*
 * Fills a plane with the pixels of one band, either by reading a rectangle of its cells straight
 * into it or by sampling the band at the centre of each pixel. BandReader::read wraps the band in
 * BandCells, which levels the differences between this library's bands and foreign ones, and
 * compares its grid with the block's. Where a rectangle won't do, placesIn lets PlaceFinder work
 * out the centres in the band's space, and readThroughPlaces reads the cells around them and
 * resamples those. The centres stay in the reader and serve the next band if its grid and
 * reference are the same.
 */
#include "raster/band_read.h"

#include "pixel/resample.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "raster/raster_band.h"

#include <cmath>

namespace vexa {
namespace {

// The Plus and blur variants are read as plain bilinear, and methods not listed here as nearest.
// This matters only for reads from a file of our own; the resampling through places gets the
// caller's method unchanged.
Resampling storeMethod(rstResamplingTypes method) {
    switch (method) {
        case ResampleBilinear:
        case ResampleBilinearPlus:
        case ResampleBilinearGaussBlur:
        case ResampleBilinearGaussBlurPlus: return Resampling::bilinear;
        case ResampleCubic: return Resampling::cubic;
        case ResampleMajority: return Resampling::majority;
        default: return Resampling::nearest;
    }
}

// A band as its own cells, whoever made it.
class BandCells {
public:
    // For one of our own bands the other members stay at their defaults, pixels_ being null, so
    // read has to look at own_ first.
    explicit BandCells(IRasterBand* band) : own_(implementation<RasterBand>(band)) {
        if (own_) {
            grid_ = own_->grid();
            reference_ = own_->file()->info()->gridReference();
            return;
        }
        // Both interfaces are needed: one gives the pixels, the other says where they lie.
        pixels_ = queryAs<IRawPixels>(band);
        const auto properties = queryAs<IRasterProps>(band);
        if (!pixels_ || !properties) fail(E_FAIL, "This band doesn't give its pixels.");
        int32_t columns = 0, rows = 0;
        Ref<IEnvelope> extent;
        Ref<ISpatialReference> reference;
        check(properties->get_Width(&columns));
        check(properties->get_Height(&rows));
        check(properties->get_Extent(extent.out()));
        check(properties->get_SpatialReference(reference.out()));
        // The type is kept because read must create its block in the band's own type and convert
        // the values afterwards.
        check(properties->get_PixelType(&type_));
        // Only the extent and the counts are asked of a foreign band, so its grid is worked out
        // from them.
        grid_ = GridGeometry::divided(boxOf(extent.get()), columns, rows);
        reference_ = systemOf(reference.get());
    }

    const GridGeometry& grid() const { return grid_; }
    const SpatialReference& reference() const { return reference_; }
    // Tells whether read may be asked for fractional cells or for a size other than the target's.
    // Callers must check this first, as foreign bands can do neither.
    bool resamples() const { return own_.get() != nullptr; }

    // The area is counted in cells of the band. For a foreign band its columns, its rows and the
    // method are ignored and the target's size decides, so the area must have just that size.
    void read(const CellArea& area, const Plane& target, rstResamplingTypes method) const {
        if (own_) return own_->file()->read(own_->number(), area, target, storeMethod(method));
        // Foreign bands give whole cells, one for one.
        const Ref<IPixelBlock> block = newPixelBlock({1, target.width, target.height, type_});
        check(pixels_->Read(newPnt(area.column, area.row).get(), block.get()));
        convertPlane(planeOf(block.get(), 0), target);
    }

private:
    Ref<RasterBand> own_;
    Ref<IRawPixels> pixels_;
    rstPixelType type_ = PT_U8;
    GridGeometry grid_;
    SpatialReference reference_;
};

// Finds where the centres of the block's pixels lie in a band's space. The way there is smooth, so a few exact
// points serve the pixels between them, as long as the middle of such a patch proves it.
class PlaceFinder {
public:
    // A geodata transform leads to the band's own space by itself, so no projection is made beside
    // it. If either reference is unknown, the coordinates are taken as they are.
    PlaceFinder(const BlockPlace& place, BandReader::Places& places) : place_(place), places_(places) {
        if (place.reference.isKnown() && places.reference.isKnown() && !place.xform)
            projection_.emplace(place.reference, places.reference);
    }
    // Stores the centres row by row for the whole block. The box is emptied first, since each
    // patch only ever widens it.
    void findAll() {
        const int32_t columns = place_.grid.columns, rows = place_.grid.rows;
        places_.points.resize(static_cast<size_t>(columns) * static_cast<size_t>(rows));
        places_.box = {};
        forEachTile(columns, rows, patch, patch,
                    [&](int32_t x, int32_t y, int32_t width, int32_t height) { fill(x, y, width, height); });
    }

private:
    // A full patch that proves smooth costs 5 exact points instead of 256.
    static constexpr int32_t patch = 16;
    static constexpr double tolerance = 0.05;  // of a cell

    // Takes points from the map to the band's space, in place. The transform leads from the band
    // to the map, hence the reverse direction.
    void move(std::span<Coord> points) const {
        if (projection_) projection_->apply(points);
        if (place_.xform) {
            // The points are handed over as WKSPoint without a copy, so Coord must keep the same
            // layout; a different size stops the build.
            static_assert(sizeof(Coord) == sizeof(WKSPoint));
            check(place_.xform->Transform(TransformReverse, static_cast<int32_t>(points.size()),
                                          reinterpret_cast<WKSPoint*>(points.data())));
        }
    }
    Coord& at(int32_t x, int32_t y) {
        return places_
            .points[static_cast<size_t>(y) * static_cast<size_t>(place_.grid.columns) + static_cast<size_t>(x)];
    }

    // Computes the four corner pixels and the middle exactly, then either interpolates the rest or
    // moves every pixel on its own. In a patch of 16 columns from 0, right is 15 and middleX 7.5,
    // which lies 8 cells from the left edge.
    void fill(int32_t left, int32_t top, int32_t width, int32_t height) {
        const int32_t right = left + width - 1, bottom = top + height - 1;
        const double middleX = (left + right) / 2.0, middleY = (top + bottom) / 2.0;
        const GridGeometry& grid = place_.grid;
        Coord known[5] = {grid.centreOf(left, top),
                          grid.centreOf(right, top),
                          grid.centreOf(left, bottom),
                          grid.centreOf(right, bottom),
                          {grid.left + (middleX + 0.5) * grid.cellWidth, grid.top - (middleY + 0.5) * grid.cellHeight}};
        move(known);
        // The mean of the corners is what interpolation would give in the middle. With band cells
        // of 10, a mean 0.4 away from the exact middle is off by 0.04 cells and passes; 0.6 away
        // is 0.06, and the patch is done exactly.
        const double offX =
            std::abs((known[0].x + known[1].x + known[2].x + known[3].x) / 4 - known[4].x) / places_.grid.cellWidth;
        const double offY =
            std::abs((known[0].y + known[1].y + known[2].y + known[3].y) / 4 - known[4].y) / places_.grid.cellHeight;
        const bool smooth = offX < tolerance && offY < tolerance;  // false for what isn't a number, too
        // Interpolated points can't lie outside the corners, so four points are enough to widen
        // the box.
        if (smooth) extend({known, 4});
        std::vector<Coord> row(static_cast<size_t>(width));
        for (int32_t y = 0; y < height; ++y) {
            // A patch one pixel high has the same point above and below; 0 avoids dividing by
            // zero. Otherwise the last row gets exactly 1 and so meets the lower corners.
            const double down = height > 1 ? static_cast<double>(y) / (height - 1) : 0;
            for (int32_t x = 0; x < width; ++x) {
                if (!smooth) {
                    row[static_cast<size_t>(x)] = grid.centreOf(left + x, top + y);
                    continue;
                }
                const double across = width > 1 ? static_cast<double>(x) / (width - 1) : 0;
                const auto mix = [&](double Coord::*part) {
                    const double upper = known[0].*part + (known[1].*part - known[0].*part) * across;
                    const double lower = known[2].*part + (known[3].*part - known[2].*part) * across;
                    return upper + (lower - upper) * down;
                };
                row[static_cast<size_t>(x)] = {mix(&Coord::x), mix(&Coord::y)};
            }
            // Exact points are moved a row at a time, and all of them must widen the box, since
            // the corners prove nothing here.
            if (!smooth) move(row), extend(row);
            std::copy(row.begin(), row.end(), &at(left, top + y));
        }
    }

    // Points without a finite place are passed over, so they can't spoil the box. If no point has
    // one, the box stays empty and nothing is read.
    void extend(std::span<const Coord> points) {
        Box2& box = places_.box;
        for (const Coord& point : points)
            if (std::isfinite(point.x) && std::isfinite(point.y))
                box = box.isEmpty() ? Box2{point.x, point.y, point.x, point.y}
                                    : Box2{std::min(box.xMin, point.x), std::min(box.yMin, point.y),
                                           std::max(box.xMax, point.x), std::max(box.yMax, point.y)};
    }

    const BlockPlace& place_;
    BandReader::Places& places_;
    std::optional<Projection> projection_;
};

// How many of the band's cells one pixel of the block covers, in the middle of the block; at least 1.
double cellsAPixel(const std::vector<Coord>& points, const GridGeometry& block, const GridGeometry& band) {
    const auto at = [&](int32_t x, int32_t y) {
        return points[static_cast<size_t>(y) * static_cast<size_t>(block.columns) + static_cast<size_t>(x)];
    };
    // With at least two columns x is 1 or more, so the neighbour at x - 1 exists; the same goes
    // for rows.
    const int32_t x = block.columns / 2, y = block.rows / 2;
    double most = 1;
    if (block.columns > 1) {
        const Coord a = at(x, y), b = at(x - 1, y);
        // Neighbours 30 apart on cells of 10 give 3. fmax ignores what isn't a number, so a middle
        // without a place leaves the value as it was.
        most = std::fmax(most, std::hypot((a.x - b.x) / band.cellWidth, (a.y - b.y) / band.cellHeight));
    }
    if (block.rows > 1) {
        const Coord a = at(x, y), b = at(x, y - 1);
        most = std::fmax(most, std::hypot((a.x - b.x) / band.cellWidth, (a.y - b.y) / band.cellHeight));
    }
    return most;
}

void readThroughPlaces(const BandCells& cells, const BlockPlace& place, const BandReader::Places& places,
                       const Plane& target, std::optional<double> noData) {
    const GridGeometry& grid = cells.grid();
    // The early returns below leave the target like this: zeros without a single valid pixel.
    std::memset(target.pixels, 0, target.size() * static_cast<size_t>(bytesPerPixel(target.type)));
    target.valid.clearAll();
    if (places.box.isEmpty()) return;

    // Where the block is much coarser than the band, the band is read coarser, too: just as coarse where the
    // cells are mixed then, else some for each pixel to pick from.
    const bool mixes = !noData && place.method != ResampleNearest && place.method != ResampleMajority;
    // At 12.7 cells a pixel the step is 12 for methods that mix, and 3 for the others, as 12.7 / 4
    // is rounded down. Foreign bands are read cell by cell.
    double step = cells.resamples()
                      ? std::max(1.0, std::floor(cellsAPixel(places.points, place.grid, grid) / (mixes ? 1 : 4)))
                      : 1;
    constexpr double most = 32e6;
    // Cells around the outermost points are needed as neighbours when mixing: step 1 adds 3 cells
    // on each side, step 12 adds 25.
    const auto margin = static_cast<int64_t>(2 * step + 1);
    CellWindow window = grid.window(places.box);
    window =
        CellWindow{window.column - margin, window.row - margin, window.columns + 2 * margin, window.rows + 2 * margin}
            .common({0, 0, grid.columns, grid.rows});
    if (window.isEmpty()) return;
    // Limits the cells held in memory. A window of 20000 by 20000 at step 1 has 400 million; step
    // 2 leaves 100 million and step 4 leaves 25 million, which passes.
    if (cells.resamples())
        while (static_cast<double>(window.columns) / step * (static_cast<double>(window.rows) / step) > most) step *= 2;

    // Rounded up so that the last cells are covered: 1001 columns at step 4 give 251, and the area
    // read is then 1004 wide.
    const auto width = static_cast<int32_t>(std::ceil(static_cast<double>(window.columns) / step)),
               height = static_cast<int32_t>(std::ceil(static_cast<double>(window.rows) / step));
    const OwnedPlane source(width, height, target.type);
    // With a NoData value the cells are read unmixed, because a mean of NoData and real values
    // could no longer be recognised. They are masked next, and only then resampled.
    cells.read({static_cast<double>(window.column), static_cast<double>(window.row), width * step, height * step},
               source.plane(), noData ? ResampleNearest : place.method);
    if (noData) maskNoData(source.plane(), *noData);
    // The samples are placed on the grid of what was read: it starts at the window's corner, and
    // at step 4 cells of 10 count as 40.
    SamplePlaces samples(&places.points[0].x, false, target.width, target.height,
                         grid.left + static_cast<double>(window.column) * grid.cellWidth,
                         grid.top - static_cast<double>(window.row) * grid.cellHeight, grid.cellWidth * step,
                         grid.cellHeight * step);
    resample(place.method, source.plane(), {target, 0, 0}, samples);
}

}  // namespace

const BandReader::Places& BandReader::placesIn(const GridGeometry& grid, const SpatialReference& reference) {
    if (places_.points.empty() || !(grid == places_.grid) || !reference.sameAs(places_.reference)) {
        // Grid and reference must be set before the search, which measures in these cells and
        // projects to this reference.
        places_.grid = grid, places_.reference = reference;
        PlaceFinder(place_, places_).findAll();
    }
    return places_;
}

// Tries the cheap way first: places are found only if the band has another reference, a transform
// lies between, or the rectangle can't be read as it is.
void BandReader::read(IRasterBand* band, const Plane& target, std::optional<double> noData) {
    const BandCells cells(band);
    const GridGeometry &grid = cells.grid(), &block = place_.grid;
    const auto readThrough = [&] {
        readThroughPlaces(cells, place_, placesIn(grid, cells.reference()), target, noData);
    };
    // References that differ only in their heights count as equal here, as does an unknown one.
    const bool projects = place_.reference.isKnown() && cells.reference().isKnown() &&
                          !place_.reference.sameAs(cells.reference(), SpatialReference::exceptHeights);
    if (projects || place_.xform) return readThrough();

    // Sums of cell sizes are rarely exact; a thousandth of a cell is none.
    const auto snapped = [](double cells) {
        return std::abs(cells - std::round(cells)) < 1e-3 ? std::round(cells) : cells;
    };
    // The block's rectangle in cells of the band, with rows counted down from the top. A block
    // starting at 1030 on a grid from 1000 with cells of 10 starts at column 3; 2.9996 becomes 3,
    // while 2.99 stays.
    const CellArea area{snapped((block.left - grid.left) / grid.cellWidth),
                        snapped((grid.top - block.top) / grid.cellHeight),
                        snapped(block.columns * block.cellWidth / grid.cellWidth),
                        snapped(block.rows * block.cellHeight / grid.cellHeight)};
    const bool oneForOne = area.columns == target.width && area.rows == target.height &&
                           area.column == std::floor(area.column) && area.row == std::floor(area.row);
    // A direct read would mix NoData values into their neighbours before they could be masked. The
    // way through places masks first.
    const bool mixesHoles = noData && place_.method != ResampleNearest;
    if (!oneForOne && (!cells.resamples() || mixesHoles)) return readThrough();
    cells.read(area, target, place_.method);
    if (noData) maskNoData(target, *noData);
}

}  // namespace vexa

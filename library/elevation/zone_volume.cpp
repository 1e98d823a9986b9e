/*
 * Measures how far a surface lies above and below a reference within a polygon. The heights along
 * the boundary are sampled first, because they are reported and may also define the reference as a
 * plane or a triangulation. The reference is then wrapped in a callback that fills a plane of
 * heights for a given grid and leaves cells outside the zone invalid, which is how the comparison
 * is limited to the zone. cutAndFill receives the surface and that callback last; the returns
 * before it leave the differences at their defaults.
 */
#include "elevation/zone_volume.h"

#include "platform/geometry/reference_questions.h"
#include "platform/geometry/triangulation.h"
#include "platform/raster_core/border_place.h"
#include "platform/raster_core/polygon_rasterizer.h"

namespace vexa {
namespace {

constexpr size_t enoughPoints = 64;  // minimum number of points on the zone's boundary
constexpr double noHeight = std::numeric_limits<double>::quiet_NaN();

// Reads one value from a window of one cell centred on the place: for cell coordinates (10.5, 4)
// it starts at (10, 3.5). The mask byte starts at 0, so a height counts only if the read marks it
// valid. NaN stands for holes and for undefined elevations.
double heightAt(const SourceBands& surface, const GridGeometry& grid, Coord place) {
    float height = 0;
    uint8_t valid = 0;
    const Plane cell{&height, {&valid, 1}, 1, 1, PT_F32};
    const Coord at = grid.cellsAt(ontoCells(grid, place));
    surface.read({at.x - 0.5, at.y - 0.5, 1, 1}, {&cell, 1}, Resampling::bilinear);
    return cell.mask.isValid(0) && !IsUndefinedElevation(height) ? height : noHeight;
}

// Interpolates heights for boundary points over holes of the surface, between the nearest known points on either side
// along the ring.
void fillGaps(std::span<const Coord> ring, std::span<double> z) {
    const size_t count = ring.size();
    const auto known =
        static_cast<size_t>(std::ranges::find_if(z, [](double height) { return std::isfinite(height); }) - z.begin());
    // There is nothing to interpolate from, so the ring keeps its NaN heights. An empty ring
    // leaves here too, before count is used as a modulus.
    if (known == count) return;
    const auto distanceBetween = [&](size_t a, size_t b) {
        return std::hypot(ring[a].x - ring[b].x, ring[a].y - ring[b].y);
    };
    // The previous point is finite at each step, because the round starts at a known height and
    // fills in order. The search ahead ends at that start at the latest, so a ring with a single
    // known height gets it everywhere.
    for (size_t i = 1; i < count; ++i) {  // one round along the ring, from a point with a known height
        const size_t index = (known + i) % count;
        if (std::isfinite(z[index])) continue;
        const size_t previousIndex = (index + count - 1) % count;
        double distanceAhead = 0;
        size_t nextKnown = index;
        while (!std::isfinite(z[nextKnown])) {
            const size_t after = (nextKnown + 1) % count;
            distanceAhead += distanceBetween(nextKnown, after);
            nextKnown = after;
        }
        const double behind = distanceBetween(previousIndex, index);
        // Weights each neighbour by the distance to the other one: with 10 at 2 units behind and
        // 18 at 6 units ahead, the result is (10 * 6 + 18 * 2) / 8 = 12. Coinciding points have no
        // distance to divide by and take the previous height.
        z[index] = behind + distanceAhead > 0
                       ? (z[previousIndex] * distanceAhead + z[nextKnown] * behind) / (behind + distanceAhead)
                       : z[previousIndex];
    }
}

// Fills the cells whose centres lie in the zone, and invalidates all others.
void keepInside(const Shape& zone, const GridGeometry& grid, const PlaneView<float>& heights, const auto& heightOf) {
    // Starts with nothing valid, so cells outside the runs and cells without a finite height stay
    // NoData without being written.
    heights.mask.clearAll();
    PolygonRasterizer cells(grid, {0, 0, grid.columns, grid.rows});
    cells.add(zone);
    for (PolygonRasterizer::Run run; cells.nextRun(run);)
        for (int32_t column = run.firstColumn; column <= run.lastColumn; ++column) {
            const double height = heightOf(grid.centreOf(column, run.row));
            if (!std::isfinite(height)) continue;
            heights.at(column, run.row) = static_cast<float>(height);
            heights.mask.put(heights.index(column, run.row), true);
        }
}

}  // namespace

ZoneVolume volumeOf(const SourceBands& surface, const Shape& givenZone, const VolumeOptions& options,
                    const TakeDifferences& take) {
    if (givenZone.kind != ShapeKind::polygon || givenZone.isEmpty())
        fail(E_INVALIDARG, "A zone is neither a polygon nor an envelope.");
    const GridGeometry surfaceGrid = surface.source->shape()->grid;
    // Both sizes have to be positive; a single one is ignored and the surface's cells are used.
    const bool sized = options.cellWidth > 0 && options.cellHeight > 0;
    const double cellWidth = sized ? options.cellWidth : surfaceGrid.cellWidth,
                 cellHeight = sized ? options.cellHeight : surfaceGrid.cellHeight;
    // A boundary with few corners would miss the relief between them. A square of 160 by 160 has a
    // length of 640, so its step is 640 / 64 = 10.
    Shape zone =
        givenZone.points.size() < enoughPoints ? densified(givenZone, lengthOf(givenZone) / enoughPoints) : givenZone;

    // Has to be asked before the resize below, after which z has an element for each point even if
    // the zone came without heights.
    const bool ownHeights = options.reference == VolumeOwnBoundarySurface && zone.hasZ();
    zone.z.resize(zone.points.size());
    double sum = 0, count = 0;
    ZoneVolume volume{areaOf(givenZone), {}, UndefinedElevation, UndefinedElevation, UndefinedElevation};
    for (size_t i = 0; i < zone.points.size(); ++i) {
        double& z = zone.z[i];
        if (!ownHeights || std::isnan(z)) z = heightAt(surface, surfaceGrid, zone.points[i]);
        if (IsUndefinedElevation(z)) z = noHeight;
        if (!std::isfinite(z)) continue;
        // The first height replaces the -9999 that marks a missing result, as std::min would keep
        // that for ordinary heights.
        volume.minHeight = count > 0 ? std::min(volume.minHeight, z) : z;
        volume.maxHeight = std::max(volume.maxHeight, z);
        sum += z;
        ++count;
    }
    if (count > 0) volume.meanHeight = sum / count;

    const bool throughBoundary =
        options.reference == VolumeBoundarySurface || options.reference == VolumeOwnBoundarySurface;
    const bool byBoundary = throughBoundary || options.reference == VolumeLowestPlane ||
                            options.reference == VolumeHighestPlane || options.reference == VolumeMeanPlane;
    // A plane at the caller's own height needs no boundary heights and goes on.
    if (byBoundary && count == 0) return volume;  // there is no reference height

    HeightsOf reference;
    if (throughBoundary) {
        // Gaps are filled ring by ring, so that heights don't pass from one ring to another.
        for (size_t i = 0; i < zone.partCount(); ++i)
            fillGaps(zone.part(i), std::span(zone.z).subspan(static_cast<size_t>(zone.parts[i]), zone.part(i).size()));
        // The net is built from positions alone. Its shares refer to elements of zone.z, so points
        // and heights must keep the same order. It is held by a shared pointer, so copies of the
        // std::function use one net. The callback refers to the local zone and mustn't outlive
        // this call.
        const auto net = std::make_shared<const Triangulation>(zone.points);
        reference = [&zone, net](const GridGeometry& grid, const Plane& heights) {
            Triangulation::Shares shares;
            keepInside(zone, grid, heights.as<float>(), [&](Coord place) {
                net->linear(place, shares);
                return valueOf(shares, zone.z);
            });
        };
    } else {
        // Any other reference value ends up with the caller's height.
        const double height = options.reference == VolumeLowestPlane    ? volume.minHeight
                              : options.reference == VolumeHighestPlane ? volume.maxHeight
                              : options.reference == VolumeMeanPlane    ? volume.meanHeight
                                                                        : options.height;
        reference = [&givenZone, height](const GridGeometry& grid, const Plane& heights) {
            keepInside(givenZone, grid, heights.as<float>(), [=](Coord) { return height; });
        };
    }
    // Uses the grid of the surface, so that a cell contributes with its own height if its centre lies in the zone.
    const GridGeometry cells{surfaceGrid.left, surfaceGrid.top, cellWidth, cellHeight};
    const CellWindow covered = cells.window(extentOf(zone).intersection(surfaceGrid.extent()));
    if (covered.columns < 1 || covered.rows < 1) return volume;  // zone and surface don't overlap
    const GridGeometry grid = cellsOver(cells.extentOf(covered), cellWidth, cellHeight, options.corner);
    std::function<void(int32_t, const Plane&)> takeRows;
    // Passes on the final grid, which may depend on the caller's corner, so that the receiver can
    // place each block of rows. Without a receiver the function stays empty.
    if (take) takeRows = [&](int32_t row, const Plane& differences) { take(grid, row, differences); };
    volume.differences = cutAndFill(grid, heightsOf(surface), reference, takeRows);
    return volume;
}

}  // namespace vexa

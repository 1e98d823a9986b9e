/*
 * Cuts upright or turned rectangles out of a raster and carries shapes from the map into the
 * pixels of such a cut-out. Positions follow from the unrotated extent and a turn about its
 * centre, so the pixels of readTile and the shapes of inPixels fit together. Shapes go through
 * inPixels before they reach pixelsIn, blackenAround or hideAround, which expect pixel coordinates
 * with y down. The last two share one walk over the gaps between the rasterizer's runs.
 */
#include "learning/tile_frame.h"

#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/planar.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "xform/geometry_edits.h"

#include <cmath>
#include <cstring>

namespace vexa {
namespace {

// Calls work(plane, first, count) for each run of pixels outside of the polygon.
template<class Work> void forEachOutside(const Shape& polygon, std::span<const Plane> planes, Work&& work) {
    // There must be at least one plane, and all need the size of the first, as one rasterizer
    // serves them all.
    PolygonRasterizer insidePixels = pixelsIn(polygon, planes[0].width, planes[0].height);
    for (const Plane& plane : planes) {
        size_t nextPixel = 0;
        // Reports the gap before `end`. Positions count through the whole plane, so a gap may span
        // several rows: at a width of 10, a run in row 2 from column 3 to 5 closes the gap before
        // pixel 23, and the next one begins at 26. This relies on runs in reading order.
        const auto leave = [&](size_t end) {
            if (end > nextPixel) work(plane, nextPixel, end - nextPixel);
        };
        insidePixels.restart();
        for (PolygonRasterizer::Run run; insidePixels.nextRun(run);) {
            const size_t row = static_cast<size_t>(run.row) * static_cast<size_t>(plane.width);
            leave(row + static_cast<size_t>(run.firstColumn));
            nextPixel = row + static_cast<size_t>(run.lastColumn) + 1;
        }
        // What follows the last run is outside too; without any run, that is the whole plane.
        leave(plane.size());
    }
}

}  // namespace

// The corner may be fractional: with the centre at column 76, a width of 33 gives 59.5. A turned
// tile keeps that, an upright one moves to 60.
TileFrame TileFrame::frameAround(const GridGeometry& cells, Coord centre, int32_t width, int32_t height, double angle) {
    const Coord middle = cells.cellsAt(centre);
    TileFrame tile{cells, middle.x - width / 2.0, middle.y - height / 2.0, width, height, angle};
    // An upright tile is aligned with the cells, as resampling between them would blur the pixels.
    if (angle == 0) {
        tile.column = std::round(tile.column);
        tile.row = std::round(tile.row);
    }
    return tile;
}

// Rows count downwards and y upwards, so the lower edge comes from row + height.
Box2 TileFrame::extent() const {
    return {cells.left + column * cells.cellWidth, cells.top - (row + height) * cells.cellHeight,
            cells.left + (column + width) * cells.cellWidth, cells.top - row * cells.cellHeight};
}

Shape TileFrame::footprint() const {
    const Box2 box = extent();
    Shape shape = polygonOf(box);
    if (angle == 0) return shape;
    const Affine turn = Affine::turn(box.centre(), angle);
    for (Coord& point : shape.points) point = turn(point);
    return shape;
}

// The columns of the turn matrix, scaled by the cell size, are the steps to the next column and
// the next row. The minus signs stem from rows that run against y. At 90 degrees a step to the
// next column leads up the map, and one to the next row leads to the right.
std::array<double, 6> TileFrame::transform() const {
    const Box2 box = extent();
    if (angle == 0) return {box.xMin, cells.cellWidth, 0, box.yMax, 0, -cells.cellHeight};
    const Affine turn = Affine::turn(box.centre(), angle);
    const Coord corner = turn({box.xMin, box.yMax});
    return {corner.x, turn.a * cells.cellWidth, -turn.b * cells.cellHeight,
            corner.y, turn.d * cells.cellWidth, -turn.e * cells.cellHeight};
}

// Undoes the turn about the same centre before it measures from the upper left corner. Results are
// fractional, with the centre of the first pixel at 0.5, 0.5, and aren't clipped: points outside
// of the tile become negative or exceed its size.
Shape TileFrame::inPixels(const Shape& onMap) const {
    const Box2 box = extent();
    const Affine back = Affine::turn(box.centre(), -angle);
    Shape shape = onMap;
    for (Coord& point : shape.points) {
        if (angle != 0) point = back(point);
        point = {(point.x - box.xMin) / cells.cellWidth, (box.yMax - point.y) / cells.cellHeight};
    }
    return shape;
}

Ref<IPixelBlock> readTile(IRaster* raster, const TileFrame& tile, rstResamplingTypes method) {
    // Rotation, grid and resampling are set on a copy, not on the caller's raster.
    Ref<IRaster> view = copyOf(Ref(raster));
    const Box2 extent = tile.extent();
    // Turning the raster the opposite way about the tile's centre makes the tile upright, so its
    // unrotated extent can serve as the grid.
    if (tile.angle != 0) check(rotate(view.get(), newPoint(extent.centre()).get(), -tile.angle));
    setGrid(view.get(),
            {extent.xMin, extent.yMax, tile.cells.cellWidth, tile.cells.cellHeight, tile.width, tile.height});
    check(view->put_ResampleMethod(method));
    const SourceBands pixels = pixelsOf(view.get());
    const Ref<IPixelBlock> block = newPixelBlock({pixels.count, tile.width, tile.height, pixels.shape().type()});
    pixels.read({0, 0, static_cast<double>(tile.width), static_cast<double>(tile.height)}, planesOf(block.get()));
    return block;
}

std::vector<Shape> partsOf(const Shape& shape) {
    const bool isPolygon = shape.kind == ShapeKind::polygon;
    const auto enclosingRings = isPolygon ? ringsAround(shape) : std::vector<std::vector<size_t>>(shape.partCount());
    std::vector<Shape> parts;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        // An odd number of enclosing rings marks a hole. An island in a hole has two rings around
        // it and is kept; lines have empty lists and all stay.
        if (enclosingRings[i].size() % 2 == 1) continue;
        parts.emplace_back().kind = shape.kind;
        parts.back().addPart(shape.part(i));
    }
    return parts;
}

PolygonRasterizer pixelsIn(const Shape& polygon, int32_t width, int32_t height) {
    Shape upright = polygon;
    // The rasterizer's grid has its top at 0 and y pointing up, so row 3 lies between -3 and -4.
    for (Coord& point : upright.points) point.y = -point.y;
    PolygonRasterizer cells({0, 0, 1, 1, width, height}, {0, 0, width, height});
    cells.add(upright);
    return cells;
}

void blackenAround(const Shape& polygon, std::span<const Plane> planes) {
    forEachOutside(polygon, planes, [](const Plane& plane, size_t first, size_t count) {
        const auto bytes = static_cast<size_t>(bytesPerPixel(plane.type));
        std::memset(static_cast<uint8_t*>(plane.pixels) + first * bytes, 0, count * bytes);
    });
}

// Only the mask changes; the pixel values stay.
void hideAround(const Shape& polygon, std::span<const Plane> planes) {
    forEachOutside(polygon, planes,
                   [](const Plane& plane, size_t first, size_t count) { plane.mask.fill(first, count, false); });
}

}  // namespace vexa

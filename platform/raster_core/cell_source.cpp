/*
 * Fills planes from sources that deliver only whole cells, by reading windows of pixels and
 * resampling them to the wanted cell size. CellSource::readInside() passes its request to
 * sampleCells(), which either reads straight into the planes or works part by part through
 * temporary ones. sampleCoarser() builds on this for a reduced resolution: it expresses the area
 * in coarse cells, lets sampleCells() choose the windows and converts these back to raster units
 * for its callback. The size of planes[0] is taken for all planes of a call, so there must be at
 * least one.
 */
#include "platform/raster_core/cell_source.h"

#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// The positions of a plane's cells along one axis of a source.
struct Axis : SampleAxis {
    int64_t size;  // of the source

    // A picked pixel stays the same wherever in it the cell begins, so any offset will do.
    // Interpolation can only be skipped if the cells begin within a thousandth of a pixel from a
    // pixel edge.
    bool isCellForCell(bool nearest) const {
        return std::abs(width() - 1) < 1e-9 && (nearest || std::abs(pixelAt(0) - std::round(pixelAt(0))) < 1e-3);
    }
    // Takes the pixel under the middle of the first cell, but moves it back where the window would
    // pass the end: of 100 pixels, 10 cells begin at 90 at the latest.
    int64_t firstPixel(int32_t cells) const {
        return std::clamp<int64_t>(std::llround(std::floor(pixelAt(0.5) + 1e-9)), 0,
                                   std::max<int64_t>(size - cells, 0));
    }
    // The range of source pixels that `count` cells are computed from, as first pixel and length.
    std::pair<int64_t, int64_t> pixelsNeeded(int32_t from, int32_t count, int64_t margin) const {
        // For positions from 2.5 to 7.5 and a margin of 2, the range begins at 2 - 2 = 0 and ends
        // at 8 + 2 = 10. The 1e-9 keeps a rounding error at a pixel edge from adding a pixel.
        const int64_t begin =
            std::clamp<int64_t>(static_cast<int64_t>(std::floor(pixelAt(from) + 1e-9)) - margin, 0, size - 1);
        // At least one pixel remains, even if the cells lie outside the source.
        const int64_t end = std::clamp<int64_t>(static_cast<int64_t>(std::ceil(pixelAt(from + count) - 1e-9)) + margin,
                                                begin + 1, size);
        return {begin, end - begin};
    }
    SampleAxis axisFrom(int32_t cell, int64_t left) const { return {start + cell * step, step, pixel, left}; }
    // With 2048 pixels and cells 4 pixels wide, a part has 512 cells. A cell wider than the whole
    // budget still gets a part of its own.
    int32_t cellsIn(int32_t pixels) const { return std::max(1, static_cast<int32_t>(pixels / std::max(width(), 0.1))); }
};

}  // namespace

void sampleCells(int64_t sourceColumns, int64_t sourceRows, const CellArea& area, std::span<const Plane> planes,
                 Resampling resampling, const ReadCells& read, Coord cell, int32_t rowsAtOnce) {
    const int32_t width = planes[0].width, height = planes[0].height;
    const Axis x{{area.column, area.columns / width, cell.x}, sourceColumns},
        y{{area.row, area.rows / height, cell.y}, sourceRows};
    const bool picks = !isInterpolating(resampling);
    if (x.isCellForCell(picks) && y.isCellForCell(picks))
        return read({x.firstPixel(width), y.firstPixel(height), width, height}, planes);

    // Cells that are much larger than pixels need large areas of the source, so they are computed in parts.
    const int64_t margin = picks ? 0 : static_cast<int64_t>(std::ceil(2 * std::max({x.width(), y.width(), 1.0})));
    const auto readPart = [&](int32_t column, int32_t row, int32_t columns, int32_t rows) {
        const auto [left, across] = x.pixelsNeeded(column, columns, margin);
        const auto [top, down] = y.pixelsNeeded(row, rows, margin);
        const OwnedPlanes pixels(static_cast<int32_t>(across), static_cast<int32_t>(down), planes);
        read({left, top, across, down}, pixels);
        // The buffer begins at pixel `left`, `top` of the source, so the axes carry this origin
        // besides the position of the part's first cell.
        const SampleAxis sampleX = x.axisFrom(column, left), sampleY = y.axisFrom(row, top);
        for (size_t i = 0; i < planes.size(); ++i) {
            if (columns == width && rows == height) {
                samplePlane(pixels[i], sampleX, sampleY, planes[i], resampling);
                continue;
            }
            const OwnedPlane part(columns, rows, planes[i].type);
            samplePlane(pixels[i], sampleX, sampleY, part.plane(), resampling);
            copyPart(part.plane(), 0, 0, planes[i], column, row, columns, rows);
        }
    };
    forEachTile(width, height, x.cellsIn(2048), y.cellsIn(rowsAtOnce), readPart);
}

void sampleCoarser(double unit, const GridGeometry& grid, const CellArea& area, std::span<const Plane> planes,
                   Resampling resampling,
                   const std::function<void(const CellArea& area, std::span<const Plane> planes)>& read) {
    const int32_t width = planes[0].width, height = planes[0].height;
    const double stepX = area.columns / width, stepY = area.rows / height;
    const bool picks = !isInterpolating(resampling);
    // This is the margin of sampleCells() in raster units, so that cells whose interpolation could
    // touch the cut coarse cell count as affected too.
    const double reach = picks ? 0 : std::ceil(2 * std::max({stepX / unit, stepY / unit, 1.0})) * unit;
    // When the raster ends in the middle of a coarse cell, that cell's centre lies on the raster's edge, and it would
    // be empty. Computes how many cells of the planes aren't affected. The others are resampled from cells of half the
    // size, which end exactly at the edge.
    const auto cellsBeforeEnd = [&](double start, double step, int32_t cells, int32_t count) {
        if (std::fmod(count / unit, 1) != 0.5) return cells;
        // With 10 columns and a unit of 4, the last whole coarse cell ends at 10 - 2 = 8. Without
        // reach, 4 of 5 plane cells of width 2 stay, and the fifth uses cells of 2, of which
        // exactly 5 fit.
        const double end = count - unit / 2 - reach;
        return static_cast<int32_t>(std::clamp<double>(std::floor((end - start) / step + 1e-6), 0, cells));
    };
    const int32_t right = cellsBeforeEnd(area.column, stepX, width, grid.columns),
                  bottom = cellsBeforeEnd(area.row, stepY, height, grid.rows);
    const auto mix = [&](int32_t column, int32_t row, std::span<const Plane> part) {
        const double x = column < right ? unit : unit / 2, y = row < bottom ? unit : unit / 2;
        // At least 1, even for a raster much smaller than a coarse cell, because pixelsNeeded()
        // clamps to `size - 1`.
        const auto cells = [](int32_t count, double length) {
            return std::max<int64_t>(std::llround(count / length), 1);
        };
        const CellArea own{(area.column + column * stepX) / x, (area.row + row * stepY) / y, part[0].width * stepX / x,
                           part[0].height * stepY / y};
        sampleCells(cells(grid.columns, x), cells(grid.rows, y), own, part, resampling,
                    [&](const CellWindow& window, std::span<const Plane> coarse) {
                        read({static_cast<double>(window.column) * x, static_cast<double>(window.row) * y,
                              static_cast<double>(window.columns) * x, static_cast<double>(window.rows) * y},
                             coarse);
                    });
    };
    const auto mixPart = [&](int32_t column, int32_t row, int32_t columns, int32_t rows) {
        if (columns == 0 || rows == 0) return;
        if (columns == width && rows == height) return mix(0, 0, planes);
        const OwnedPlanes part(columns, rows, planes);
        mix(column, row, part);
        for (size_t i = 0; i < planes.size(); ++i) copyPart(part[i], 0, 0, planes[i], column, row, columns, rows);
    };
    // The four rectangles don't overlap and together cover the planes. If no coarse cell is cut,
    // the first is everything and the others are empty.
    mixPart(0, 0, right, bottom);
    mixPart(right, 0, width - right, bottom);
    mixPart(0, bottom, right, height - bottom);
    mixPart(right, bottom, width - right, height - bottom);
}

void CellSource::readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                            Resampling resampling) const {
    // `bands` refers into the shape, so the shape is held in a variable here.
    const auto shape = this->shape();
    const auto bands = std::span(shape->bands).subspan(static_cast<size_t>(firstBand - 1), planes.size());
    const bool areOwnTypes = std::ranges::equal(planes, bands, {}, &Plane::type, &SourceBand::type);
    sampleCells(shape->grid.columns, shape->grid.rows, area, planes, resampling,
                [&](const CellWindow& window, std::span<const Plane> cells) {
                    // readCells() relies on the bands' own types, so planes of other types take
                    // the way through read().
                    if (areOwnTypes) readCells(firstBand, window, cells);
                    else read(firstBand, asArea(window), cells);
                });
}

}  // namespace vexa

#include "platform/raster_core/cell_source.h"

#include "platform/raster_core/owned_plane.h"

#include <cmath>

namespace vexa {
namespace {

// Cells of a plane along one direction of a source.
struct Axis : SampleAxis {
    int64_t size;  // of the source

    bool isCellForCell(bool nearest) const {
        return std::abs(width() - 1) < 1e-9 && (nearest || std::abs(at(0) - std::round(at(0))) < 1e-3);
    }
    int64_t first(int32_t cells) const {
        return std::clamp<int64_t>(std::llround(std::floor(at(0.5) + 1e-9)), 0, std::max<int64_t>(size - cells, 0));
    }
    // The pixels that take part in some of the cells.
    std::pair<int64_t, int64_t> touched(int32_t from, int32_t count, int64_t margin) const {
        const int64_t begin =
            std::clamp<int64_t>(static_cast<int64_t>(std::floor(at(from) + 1e-9)) - margin, 0, size - 1);
        const int64_t end =
            std::clamp<int64_t>(static_cast<int64_t>(std::ceil(at(from + count) - 1e-9)) + margin, begin + 1, size);
        return {begin, end - begin};
    }
    SampleAxis from(int32_t cell, int64_t left) const { return {start + cell * step, step, pixel, left}; }
    int32_t cellsAtOnce() const { return std::max(1, static_cast<int32_t>(2048 / std::max(width(), 0.1))); }
};

}  // namespace

void sampleCells(int64_t sourceColumns, int64_t sourceRows, const CellArea& area, std::span<const Plane> planes,
                 Resampling resampling, const ReadCells& read, Coord cell) {
    const int32_t width = planes[0].width, height = planes[0].height;
    const Axis x{{area.column, area.columns / width, cell.x}, sourceColumns},
        y{{area.row, area.rows / height, cell.y}, sourceRows};
    const bool picks = resampling == Resampling::nearest || resampling == Resampling::majority;
    if (x.isCellForCell(picks) && y.isCellForCell(picks))
        return read({x.first(width), y.first(height), width, height}, planes);

    // Much coarser cells take in many pixels each: a few of them at a time.
    const int64_t margin = picks ? 0 : static_cast<int64_t>(std::ceil(2 * std::max({x.width(), y.width(), 1.0})));
    const auto readPart = [&](int32_t column, int32_t row, int32_t columns, int32_t rows) {
        const auto [left, across] = x.touched(column, columns, margin);
        const auto [top, down] = y.touched(row, rows, margin);
        std::vector<OwnedPlane> own;
        std::vector<Plane> pixels;
        for (const Plane& plane : planes)
            pixels.push_back(
                own.emplace_back(static_cast<int32_t>(across), static_cast<int32_t>(down), plane.type).plane());
        read({left, top, across, down}, pixels);
        const SampleAxis sampleX = x.from(column, left), sampleY = y.from(row, top);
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
    forEachTile(width, height, x.cellsAtOnce(), y.cellsAtOnce(), readPart);
}

void sampleCoarser(double unit, const GridGeometry& grid, const CellArea& area, std::span<const Plane> planes,
                   Resampling resampling,
                   const std::function<void(const CellArea& area, std::span<const Plane> planes)>& read) {
    // One whose middle lies at the end of the raster would be empty. Half as long, they end where the raster does.
    const auto lengthFor = [&](int32_t count) { return std::fmod(count / unit, 1) == 0.5 ? unit / 2 : unit; };
    const auto cells = [](int32_t count, double length) { return std::max<int64_t>(std::llround(count / length), 1); };
    const double x = lengthFor(grid.columns), y = lengthFor(grid.rows);
    sampleCells(cells(grid.columns, x), cells(grid.rows, y),
                {area.column / x, area.row / y, area.columns / x, area.rows / y}, planes, resampling,
                [&](const CellWindow& window, std::span<const Plane> coarse) {
                    read({static_cast<double>(window.column) * x, static_cast<double>(window.row) * y,
                          static_cast<double>(window.columns) * x, static_cast<double>(window.rows) * y},
                         coarse);
                });
}

void CellSource::readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                            Resampling resampling) const {
    const auto shape = this->shape();
    sampleCells(shape->grid.columns, shape->grid.rows, area, planes, resampling,
                [&](const CellWindow& window, std::span<const Plane> cells) { readCells(first, window, cells); });
}

}  // namespace vexa

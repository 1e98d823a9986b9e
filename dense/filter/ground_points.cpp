#include "dense/filter/ground_points.h"

#include "dense/cells.h"
#include "dense/las_writer.h"
#include "platform/com/error.h"
#include "platform/geometry/heights.h"
#include "platform/geometry/triangulation.h"
#include "registration/surfaces/bare_ground.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

std::vector<LasFile> filesOf(const Task& task) {
    std::vector<LasFile> files;
    for (const std::string& path : task.clouds)
        if (LasFile file(path); file.count() > 0) files.push_back(std::move(file));
    return files;
}

void readPoints(const std::vector<LasFile>& files, const CellWindow& window, const SurfaceCells& cells, auto&& take) {
    const Box2 area = cells.areaOf(window);
    for (const LasFile& file : files) {
        if (!file.extent().touches(area)) continue;
        file.readPoints([&](const LasPoint& point) {
            const int64_t column = cells.columnAt(point.place.x) - window.column,
                          row = cells.rowAt(point.place.y) - window.row;
            if (column >= 0 && row >= 0 && column < window.columns && row < window.rows) take(point);
        });
    }
}

}  // namespace

void classifyGround(const Task& task) {
    const double objectSize = task.number("objectSize", 50);
    if (!(objectSize > 0)) fail(E_INVALIDARG, "The size of objects on the ground isn't above 0.");
    const std::vector<LasFile> files = filesOf(task);
    const SpatialReference reference = files.empty() ? task.reference : files[0].reference();
    LasWriter out(task.output, reference, task.extent, task.cell);

    const SurfaceCells cells(task.extent, task.cell);
    const CellWindow own = cells.in(task.extent);
    const double metres = reference.isProjected() ? reference.unitFactor() : 1, rise = metresPerHeight(reference);
    const double coarse = std::max(objectSize / task.number("objectCells", 50), task.cell * 2);
    const double scale = task.number("shrink", 1) * 50 / (objectSize * metres);
    const auto around = static_cast<int64_t>(std::ceil(objectSize * task.number("margin", 1) / task.cell));
    const CellWindow window{own.column - around, own.row - around, own.columns + 2 * around, own.rows + 2 * around};

    const SurfaceCells coarseCells(task.extent, coarse);
    const Box2 area = cells.areaOf(window);
    const CellWindow coarseWindow = coarseCells.in(area.grown(coarse, coarse));
    std::vector<std::vector<WKSPointZ>> lowest(static_cast<size_t>(coarseWindow.columns * coarseWindow.rows));
    readPoints(files, window, cells, [&](const LasPoint& point) {
        const int64_t column = coarseCells.columnAt(point.place.x) - coarseWindow.column,
                      row = coarseCells.rowAt(point.place.y) - coarseWindow.row;
        lowest.at(static_cast<size_t>(row * coarseWindow.columns + column)).push_back(point.place);
    });
    std::vector<WKSPointZ> shaping;
    std::vector<Coord> places;
    for (std::vector<WKSPointZ>& points : lowest) {
        if (points.empty()) continue;
        const auto low =
            points.begin() + static_cast<ptrdiff_t>(static_cast<double>(points.size()) * task.number("low", .1));
        std::ranges::nth_element(points, low, {}, &WKSPointZ::z);
        shaping.push_back(
            {(low->x - area.xMin) * metres * scale, (low->y - area.yMin) * metres * scale, low->z * rise * scale});
        places.push_back({low->x, low->y});
        points = {};
    }
    std::vector<double> ground = groundBelow(shaping);
    for (double& height : ground) height /= rise * scale;

    const Triangulation triangles(places);
    Triangulation::Shares shares;
    const double reach = task.number("near", .3) / rise;
    readPoints(files, own, cells, [&](LasPoint point) {
        triangles.linear({point.place.x, point.place.y}, shares);
        const double above = point.place.z - valueOf(shares, ground);
        point.kind = std::fabs(above) < reach ? LasPoint::ground : 1;
        out.add(point);
    });
    out.finish();
}

}  // namespace vexa

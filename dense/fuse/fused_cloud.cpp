#include "dense/fuse/fused_cloud.h"

#include "dense/cells.h"
#include "dense/fuse/agreement.h"
#include "dense/las_writer.h"
#include "platform/com/error.h"
#include "platform/core/disjoint_sets.h"
#include "platform/core/median.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/polygon_rasterizer.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

namespace vexa {
namespace {

CellWindow grown(const CellWindow& window, int64_t cells) {
    return {window.column - cells, window.row - cells, window.columns + 2 * cells, window.rows + 2 * cells};
}

struct PairCloud {
    LasFile file;
    // The area that both photos show: the smallest convex one around all points. Where it has none inside, as on water, the
    // photos show no common height.
    std::optional<Shape> seen;
};

struct FusedPoint {
    float height = NAN;
    std::array<float, 2> place;  // from the corner of the cell
    std::array<uint16_t, 3> color;
    uint16_t pairs = 0;
};

class Fusion {
public:
    explicit Fusion(const Task& task)
        : size_(task.cell),
          cells_(task.extent, task.cell),
          clouds_(cloudsOf(task)),
          out_(task.output, referenceOf(clouds_, task), task.extent, task.cell) {
        reachSigmas = task.number("reachSigmas", 5), reachCells = task.number("reachCells", .5);
        speck = static_cast<int32_t>(task.number("speck", 12));
        join(cells_.in(task.extent));
        out_.finish();
    }
    double reachSigmas, reachCells;
    int32_t speck;

private:
    static constexpr int64_t margin = 16;
    // What is joined at once, so that the memory stays below half a gigabyte.
    static constexpr int64_t mostCells = 4'000'000, mostClaims = 20'000'000;

    static std::vector<PairCloud> cloudsOf(const Task& task) {
        std::vector<PairCloud> clouds;
        for (const std::string& path : task.clouds)
            if (LasFile file(path); file.count() > 0) clouds.push_back({std::move(file), {}});
        return clouds;
    }
    static SpatialReference referenceOf(const std::vector<PairCloud>& clouds, const Task& task) {
        return clouds.empty() ? task.reference : clouds[0].file.reference();
    }

    // Calls `take` with each point in the window, its cell and the number of its cloud.
    void read(const CellWindow& window, auto&& take) {
        const Box2 area = cells_.areaOf(window);
        for (size_t cloud = 0; cloud < clouds_.size(); ++cloud) {
            if (!clouds_[cloud].file.extent().touches(area)) continue;
            clouds_[cloud].file.readPoints([&](const LasPoint& point) {
                const int64_t column = cells_.columnAt(point.place.x) - window.column,
                              row = cells_.rowAt(point.place.y) - window.row;
                if (column < 0 || row < 0 || column >= window.columns || row >= window.rows) return;
                take(point, static_cast<size_t>(row * window.columns + column), cloud);
            });
        }
    }

    void join(const CellWindow& inner) {
        const CellWindow window = grown(inner, margin);
        const auto split = [&] {
            CellWindow first = inner, second = inner;
            if (inner.columns > inner.rows) {
                first.columns /= 2;
                second = {inner.column + first.columns, inner.row, inner.columns - first.columns, inner.rows};
            } else {
                first.rows /= 2;
                second = {inner.column, inner.row + first.rows, inner.columns, inner.rows - first.rows};
            }
            join(first);
            join(second);
        };
        const bool isSmall = std::max(inner.columns, inner.rows) <= 4 * margin;
        if (window.columns * window.rows > mostCells && !isSmall) return split();

        std::vector<size_t> ends(static_cast<size_t>(window.columns * window.rows));
        read(window, [&](const LasPoint&, size_t cell, size_t) { ++ends[cell]; });
        const size_t count = std::accumulate(ends.begin(), ends.end(), size_t{0});
        if (count > mostClaims && !isSmall) return split();

        std::exclusive_scan(ends.begin(), ends.end(), ends.begin(), size_t{0});  // the ends grow as claims are added
        std::vector<Claim> claims(count);
        read(window, [&](const LasPoint& point, size_t cell, size_t cloud) {
            const Coord corner = cornerOf(window, cell);
            const auto part = [&](double way) {
                return static_cast<uint16_t>(std::clamp(way / size_, 0.0, 1.0) * Claim::wholeCell);
            };
            claims[ends[cell]++] = {static_cast<float>(point.place.z),
                                    point.color,
                                    {part(point.place.x - corner.x), part(point.place.y - corner.y)},
                                    static_cast<uint16_t>(cloud)};
        });
        const auto claimsOf = [&](size_t cell) {
            const size_t first = cell == 0 ? 0 : ends[cell - 1];
            return std::span(claims).subspan(first, ends[cell] - first);
        };

        const double reach = reachSigmas * usualDifference(ends.size(), claimsOf) + reachCells * size_;
        const std::vector<uint16_t> sights = sightsIn(window);
        Agreement agreement(static_cast<float>(reach), clouds_.size());
        std::vector<FusedPoint> points(ends.size());
        for (size_t cell = 0; cell < points.size(); ++cell) {
            const Agreement::Found found = agreement.in(claimsOf(cell));
            if (found.pairs >= std::min<int32_t>(sights[cell], 2)) points[cell] = meanOf(found);
        }
        dropSpecks(points, window.columns, reach + size_);
        for (int64_t row = margin; row < window.rows - margin; ++row)
            for (int64_t column = margin; column < window.columns - margin; ++column) {
                const size_t cell = static_cast<size_t>(row * window.columns + column);
                const FusedPoint& point = points[cell];
                if (std::isnan(point.height)) continue;
                const Coord corner = cornerOf(window, cell);
                out_.add({.place = {corner.x + point.place[0], corner.y + point.place[1], point.height},
                          .kind = 1,
                          .color = point.color});
            }
    }

    Coord cornerOf(const CellWindow& window, size_t cell) const {
        const auto index = static_cast<int64_t>(cell);
        return cells_.cornerOf(window.column + index % window.columns, window.row + index / window.columns);
    }

    // How far the heights of two pairs usually are from each other in one cell.
    static double usualDifference(size_t cellCount, auto&& claimsOf) {
        std::vector<double> differences;
        for (size_t cell = 0; cell < cellCount; ++cell) {
            const std::span<const Claim> claims = claimsOf(cell);
            if (claims.size() < 2) continue;
            const Claim &one = claims[cell % claims.size()],
                        &other = claims[(cell + claims.size() / 2) % claims.size()];
            if (one.pair != other.pair) differences.push_back(std::fabs(one.height - other.height));
        }
        return differences.empty() ? 0 : upperMedian(differences);
    }

    // How many pairs have seen each cell.
    std::vector<uint16_t> sightsIn(const CellWindow& window) {
        std::vector<uint16_t> sights(static_cast<size_t>(window.columns * window.rows));
        const Coord low = cells_.cornerOf(window.column, window.row);
        // Rows are counted from below here, so that the map lies upside down.
        const GridGeometry grid{
            low.x, -low.y, size_, size_, static_cast<int32_t>(window.columns), static_cast<int32_t>(window.rows)};
        for (PairCloud& cloud : clouds_) {
            if (!cloud.seen) cloud.seen = areaAround(cloud.file);
            Shape area = *cloud.seen;
            for (Coord& point : area.points) point.y = -point.y;
            PolygonRasterizer cells(grid, {0, 0, window.columns, window.rows});
            cells.add(area);
            for (PolygonRasterizer::Run run; cells.nextRun(run);)
                for (int32_t column = run.firstColumn; column <= run.lastColumn; ++column)
                    ++sights[static_cast<size_t>(run.row * window.columns + column)];
        }
        return sights;
    }
    static Shape areaAround(const LasFile& file) {
        const Box2 extent = file.extent();
        // Only the outermost points of each row can be corners.
        std::vector<Box2> rows(1000);
        file.readPoints([&](const LasPoint& point) {
            const double part = (point.place.y - extent.yMin) / std::max(extent.height(), 1e-9);
            rows[static_cast<size_t>(std::clamp(part * 999, 0.0, 999.0))].add(Coord{point.place.x, point.place.y});
        });
        Shape corners{.kind = ShapeKind::multipoint};
        for (const Box2& row : rows)
            if (!row.isEmpty())
                for (const double x : {row.xMin, row.xMax})
                    for (const double y : {row.yMin, row.yMax}) corners.points.push_back({x, y});
        return convexHullOf(corners);
    }

    FusedPoint meanOf(const Agreement::Found& found) const {
        double height = 0, x = 0, y = 0;
        std::array<double, 3> color{};
        for (const Claim& claim : found.claims) {
            height += claim.height;
            x += claim.place[0];
            y += claim.place[1];
            for (size_t i = 0; i < 3; ++i) color[i] += claim.color[i];
        }
        const double count = static_cast<double>(found.claims.size()), part = size_ / Claim::wholeCell / count;
        return {static_cast<float>(height / count),
                {static_cast<float>(x * part), static_cast<float>(y * part)},
                {static_cast<uint16_t>(color[0] / count), static_cast<uint16_t>(color[1] / count),
                 static_cast<uint16_t>(color[2] / count)},
                static_cast<uint16_t>(std::min(found.pairs, 65535))};
    }

    // Small groups of cells that stand alone at their height are wrong matches that agree by chance.
    void dropSpecks(std::vector<FusedPoint>& points, int64_t columns, double step) const {
        DisjointSets groups(points.size());
        const auto join = [&](size_t a, size_t b) {
            if (std::fabs(points[a].height - points[b].height) <= step)
                groups.join(static_cast<int32_t>(a), static_cast<int32_t>(b));
        };
        for (size_t cell = 0; cell < points.size(); ++cell) {
            if (cell % static_cast<size_t>(columns) > 0) join(cell, cell - 1);
            if (cell >= static_cast<size_t>(columns)) join(cell, cell - static_cast<size_t>(columns));
        }
        std::vector<int32_t> sizes(points.size());
        for (size_t cell = 0; cell < points.size(); ++cell)
            ++sizes[static_cast<size_t>(groups.find(static_cast<int32_t>(cell)))];
        for (size_t cell = 0; cell < points.size(); ++cell)
            if (sizes[static_cast<size_t>(groups.find(static_cast<int32_t>(cell)))] < speck) points[cell].height = NAN;
    }

    const double size_;
    const SurfaceCells cells_;
    std::vector<PairCloud> clouds_;
    LasWriter out_;
};

}  // namespace

void fuseClouds(const Task& task) { const Fusion fusion(task); }

}  // namespace vexa

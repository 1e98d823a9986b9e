#include "dense/fuse/fused_cloud.h"

#include "dense/fuse/agreement.h"
#include "dense/fuse/coverage.h"
#include "dense/las_writer.h"
#include "dense/tile_clouds.h"
#include "platform/core/disjoint_sets.h"
#include "platform/core/median.h"
#include "platform/geometry/heights.h"
#include "platform/geometry/shape_algebra.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

struct FusedPoint {
    float height = NAN;
    std::array<float, 2> place;  // from the corner of the cell
    std::array<uint16_t, 3> color;
    bool isSure = false, isUnopposed = false;  // the latter where no other pair looks
};

// The claims of all pairs, cell by cell.
class Claims {
public:
    explicit Claims(std::vector<size_t> counts) : ends_(std::move(counts)) {
        const size_t all = std::accumulate(ends_.begin(), ends_.end(), size_t{0});
        std::exclusive_scan(ends_.begin(), ends_.end(), ends_.begin(), size_t{0});  // they grow as claims are added
        claims_.resize(all);
    }
    void add(size_t cell, const Claim& claim) { claims_[ends_[cell]++] = claim; }

    size_t cellCount() const { return ends_.size(); }
    std::span<Claim> of(size_t cell) {
        const size_t first = cell == 0 ? 0 : ends_[cell - 1];
        return std::span(claims_).subspan(first, ends_[cell] - first);
    }

    // How far the heights of two pairs usually are from each other in a cell that both cover well.
    double usualDifference(const Coverage& coverage) {
        std::vector<double> differences;
        for (size_t cell = 0; cell < cellCount(); ++cell) {
            const std::span<const Claim> claims = of(cell);
            if (claims.size() < 2) continue;
            // Another two in each cell, as some pairs are more exact than others.
            const Claim &one = claims[cell % claims.size()], &other = claims[(cell + 1) % claims.size()];
            if (one.pair != other.pair && coverage.isCoveredBy(cell, one.pair) &&
                coverage.isCoveredBy(cell, other.pair))
                differences.push_back(std::fabs(one.height - other.height));
        }
        return differences.empty() ? 0 : upperMedian(differences);
    }

private:
    std::vector<size_t> ends_;
    std::vector<Claim> claims_;
};

class Fusion {
public:
    explicit Fusion(const Task& task)
        : clouds_(task),
          cellSize_(task.cell),
          cells_(task.extent, task.cell),
          steepRise_(task.cell * clouds_.reference().unitFactor() / metresPerHeight(clouds_.reference())),
          out_(task.output, clouds_.reference(), task.extent, task.cell) {
        for (size_t cloud = 0; cloud < clouds_.count(); ++cloud) outlines_.push_back(outlineOf(clouds_[cloud]));
    }

    // Joins a part of the tile. Where there is too much to be held in memory, it is divided.
    void join(const CellWindow& part) {
        constexpr int64_t mostCells = 4'000'000, leastWidth = 4 * margin;
        constexpr size_t mostClaims = 20'000'000;
        const CellWindow window = grownBy(part, margin);
        const bool isDivisible = std::max(part.columns, part.rows) > leastWidth;
        if (isDivisible && window.columns * window.rows > mostCells) return joinHalves(part);
        std::vector<size_t> counts(static_cast<size_t>(window.columns * window.rows));
        Coverage coverage(window, clouds_.count());
        clouds_.read(cells_, window, [&](const LasPoint&, size_t cell, size_t cloud) {
            ++counts[cell];
            coverage.add(cell, cloud);
        });
        if (isDivisible && std::accumulate(counts.begin(), counts.end(), size_t{0}) > mostClaims)
            return joinHalves(part);
        coverage.finish(outlines_);

        Claims claims(std::move(counts));
        clouds_.read(cells_, window, [&](const LasPoint& point, size_t cell, size_t cloud) {
            const Coord corner = cornerOf(window, cell);
            const auto share = [&](double way) {
                return static_cast<uint16_t>(std::clamp(way / cellSize_, 0.0, 1.0) * Claim::wholeCell);
            };
            claims.add(cell, {static_cast<float>(point.place.z),
                              point.color,
                              {share(point.place.x - corner.x), share(point.place.y - corner.y)},
                              static_cast<uint32_t>(cloud)});
        });
        // The heights of one surface differ by the errors of the pairs, and by the slope within a cell. Pairs that are many
        // cells apart have matched what looks the same everywhere.
        const double reach = std::min(5 * claims.usualDifference(coverage), 6 * steepRise_) + steepRise_ / 2;
        std::vector<FusedPoint> points = agreeingPoints(claims, coverage, reach);
        dropSpecks(points, window.columns, reach + steepRise_);
        write(points, window);
    }

    void finish() { out_.finish(); }

private:
    // What a window has beyond its part, so that edges of tiles don't show.
    static constexpr int64_t margin = 32;

    // The convex outline of a whole cloud, in cells. One point in so many is enough. It is a prime, as clouds are written
    // in squares of 64 cells.
    Shape outlineOf(const LasFile& cloud) const {
        constexpr uint64_t step = 101;
        uint64_t number = 0;
        Shape points{.kind = ShapeKind::multipoint};
        cloud.readPoints([&](const LasPoint& point) {
            if (number++ % step == 0)
                points.points.push_back({static_cast<double>(cells_.columnAt(point.place.x)),
                                         static_cast<double>(cells_.rowAt(point.place.y))});
        });
        return convexHullOf(points);
    }

    void joinHalves(const CellWindow& part) {
        CellWindow first = part, second = part;
        const bool isWide = part.columns > part.rows;
        int64_t &length = isWide ? first.columns : first.rows, &start = isWide ? second.column : second.row,
                &rest = isWide ? second.columns : second.rows;
        length /= 2;
        start += length;
        rest -= length;
        join(first);
        join(second);
    }

    Coord cornerOf(const CellWindow& window, size_t cell) const {
        const auto index = static_cast<int64_t>(cell);
        return cells_.cornerOf(window.column + index % window.columns, window.row + index / window.columns);
    }

    std::vector<FusedPoint> agreeingPoints(Claims& claims, const Coverage& coverage, double reach) const {
        std::vector<FusedPoint> points(claims.cellCount());
        Agreement agreement(static_cast<float>(reach), clouds_.count());
        for (size_t cell = 0; cell < points.size(); ++cell) {
            const std::span<Claim> all = claims.of(cell);
            if (all.empty()) continue;
            const Agreement::Found found = agreement.in(all);
            // On water, the false heights of many pairs also agree now and then.
            const int32_t wanted = std::max(2, (coverage.touching(cell) + 4) / 5);
            const bool isAlone = coverage.covering(cell) == 1 && coverage.isCoveredBy(cell, found.claims[0].pair);
            const bool isSure = found.pairs >= wanted || isAlone;
            // A pair is also believed where the others are few and silent, if its points lie among sure ones.
            const bool isLikely = found.claims.size() == all.size() && coverage.covering(cell) <= 3;
            // Smooth metal is often found by two pairs alone. Their points are no specks, if they make a surface.
            if (isSure || isLikely) points[cell] = meanOf(found.claims, isSure || found.pairs > 1);
            points[cell].isUnopposed = coverage.looking(cell) == 1;
        }
        return points;
    }

    FusedPoint meanOf(std::span<const Claim> claims, bool isSure) const {
        std::array<double, 6> sums{};
        for (const Claim& claim : claims) {
            const std::array<double, 6> values{claim.height,           double(claim.place[0]), double(claim.place[1]),
                                               double(claim.color[0]), double(claim.color[1]), double(claim.color[2])};
            for (size_t i = 0; i < sums.size(); ++i) sums[i] += values[i];
        }
        const auto mean = [&](size_t i) { return sums[i] / static_cast<double>(claims.size()); };
        const double step = cellSize_ / Claim::wholeCell;
        return {static_cast<float>(mean(0)),
                {static_cast<float>(mean(1) * step), static_cast<float>(mean(2) * step)},
                {static_cast<uint16_t>(mean(3)), static_cast<uint16_t>(mean(4)), static_cast<uint16_t>(mean(5))},
                isSure};
    }

    // Drops groups of neighbouring points that hang in the air or lie in pits: those with few sure points, or with more
    // others. On smooth metal, a pair finds strips with gaps between them, so that it is hardly ever sure. Large groups are
    // believed where no other pair could have denied them. `step` is how far neighbours in one group may lie above each other.
    static void dropSpecks(std::vector<FusedPoint>& points, int64_t columns, double step) {
        constexpr int32_t enough = 30, large = 500;
        DisjointSets groups(points.size());
        const auto join = [&](size_t a, size_t b) {
            if (std::fabs(points[a].height - points[b].height) <= step)
                groups.join(static_cast<int32_t>(a), static_cast<int32_t>(b));
        };
        const auto width = static_cast<size_t>(columns);
        for (size_t cell = 0; cell < points.size(); ++cell) {
            if (cell % width > 0) join(cell, cell - 1);
            if (cell >= width) join(cell, cell - width);
        }
        struct Group {
            int32_t points = 0, surePoints = 0, believedPoints = 0;
        };
        std::vector<Group> found(points.size());
        const auto groupOf = [&](size_t cell) -> Group& {
            return found[static_cast<size_t>(groups.find(static_cast<int32_t>(cell)))];
        };
        for (size_t cell = 0; cell < points.size(); ++cell) {
            ++groupOf(cell).points;
            groupOf(cell).surePoints += points[cell].isSure;
            groupOf(cell).believedPoints += points[cell].isSure || points[cell].isUnopposed;
        }
        for (size_t cell = 0; cell < points.size(); ++cell) {
            const Group& group = groupOf(cell);
            if ((group.points < large ? group.surePoints : group.believedPoints) < std::max(enough, group.points / 2))
                points[cell].height = NAN;
        }
    }

    void write(const std::vector<FusedPoint>& points, const CellWindow& window) {
        constexpr int32_t unclassified = 1;
        for (int64_t row = margin; row < window.rows - margin; ++row)
            for (int64_t column = margin; column < window.columns - margin; ++column) {
                const auto cell = static_cast<size_t>(row * window.columns + column);
                const FusedPoint& point = points[cell];
                if (std::isnan(point.height)) continue;
                const Coord corner = cornerOf(window, cell);
                out_.add({.place = {corner.x + point.place[0], corner.y + point.place[1], point.height},
                          .kind = unclassified,
                          .color = point.color});
            }
    }

    const TileClouds clouds_;
    const double cellSize_;
    const SurfaceCells cells_;
    std::vector<Shape> outlines_;  // of the clouds, also beyond this tile
    const double steepRise_;       // of a slope of 45 degrees within a cell, in the unit of heights
    LasWriter out_;
};

}  // namespace

void fuseClouds(const Task& task) {
    Fusion fusion(task);
    fusion.join(SurfaceCells(task.extent, task.cell).in(task.extent));
    fusion.finish();
}

}  // namespace vexa

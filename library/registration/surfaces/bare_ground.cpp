#include "registration/surfaces/bare_ground.h"

#include "platform/core/in_order.h"
#include "platform/core/median.h"
#include "platform/core/usable_cores.h"
#include "platform/geometry/triangulation.h"
#include "registration/base/point_cloud.h"

#include <Eigen/SparseCholesky>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

using Values = Eigen::VectorXd;  // one for each point

// A surface of triangles between the points, which resists being bent at their edges.
class Sheet {
public:
    explicit Sheet(std::span<const Coord> places) : places_(places), triangles_(places) {
        areas_.setZero(std::ssize(places));
        const std::span<const int32_t> corners = triangles_.corners(), twins = triangles_.twins();
        std::vector<Eigen::Triplet<double>> entries;
        for (int32_t i = 0; i < std::ssize(places); ++i) entries.emplace_back(i, i, 0);
        for (int32_t side = 0; side < std::ssize(corners); ++side) {
            const int32_t first = side - side % 3;
            areas_[corners[side]] +=
                cross(wayFrom(corners[first], corners[first + 1]), wayFrom(corners[first], corners[first + 2])) / 6;
            if (twins[side] > side) addEdge(side, entries);
        }
        resistance_.resize(std::ssize(places), std::ssize(places));
        resistance_.setFromTriplets(entries.begin(), entries.end());
        solver_.analyzePattern(resistance_);
    }

    const Values& areas() const { return areas_; }  // the triangles' areas, divided among their corners

    // Returns the surface for which this sum is least: the weighted squares of its distances from the given heights,
    // and `stiffness` times the resistance of all edges against being bent.
    Values fit(const Values& heights, const Values& weights, double stiffness) {
        checkWanted();
        Eigen::SparseMatrix<double> matrix = stiffness * resistance_;
        matrix.diagonal() += weights;
        solver_.factorize(matrix);
        if (solver_.info() != Eigen::Success) fail(E_FAIL, "The points don't settle where the ground is.");
        return solver_.solve(weights.cwiseProduct(heights));
    }

    // From now on, each edge resists less, the more strongly this surface is bent there: half as much where its slope
    // changes by 0.2 % between points that are 1 m apart.
    void softenWhereBent(const Values& surface) {
        constexpr double strong = 0.003;
        resistance_.coeffs().setZero();
        for (const auto& [points, shares] : edges_) {
            double bend = 0;
            for (size_t i = 0; i < 4; ++i) bend += shares[i] * surface[points[i]];
            const double softness = 1 + bend * bend / (strong * strong);
            for (size_t i = 0; i < 4; ++i)
                for (size_t k = 0; k < 4; ++k)
                    if (points[i] >= points[k])
                        resistance_.coeffRef(points[i], points[k]) += shares[i] * shares[k] / softness;
        }
    }

private:
    struct Edge {  // is bent by the sum of its points' heights, each times its share
        std::array<int32_t, 4> points;
        std::array<double, 4> shares;
    };

    static double cross(Coord a, Coord b) { return a.x * b.y - a.y * b.x; }
    Coord wayFrom(int32_t a, int32_t b) const {
        const Coord &from = places_[static_cast<size_t>(a)], &to = places_[static_cast<size_t>(b)];
        return {to.x - from.x, to.y - from.y};
    }

    // An edge resists by the square of its curvature, times the area around it, and times its length, so that the
    // distance between points doesn't matter. The slope of a triangle may be that of any place in the circle around it.
    // This circle is large for the thin triangles along the outline, whose slopes tell little.
    void addEdge(int32_t side, std::vector<Eigen::Triplet<double>>& entries) {
        const std::span<const int32_t> corners = triangles_.corners();
        const std::array points{corners[side], corners[TriangleNet::nextSide(side)],
                                corners[TriangleNet::previousSide(side)],
                                corners[TriangleNet::previousSide(triangles_.twins()[side])]};
        const Coord edge = wayFrom(points[0], points[1]);
        const double length = std::hypot(edge.x, edge.y);
        std::array<double, 4> shares{};  // of each point's height in the change of slope
        double area = 0, radii = 0;      // of both triangles, and of the circles around them
        for (const size_t opposite : {2, 3}) {
            const Coord way = wayFrom(points[0], points[opposite]), rest = wayFrom(points[1], points[opposite]);
            const double along = (way.x * edge.x + way.y * edge.y) / (length * length),
                         across = std::max(std::fabs(cross(way, edge)) / length, length / 1000);
            shares[0] -= (1 - along) / across;
            shares[1] -= along / across;
            shares[opposite] = 1 / across;
            area += length * across / 2;
            radii += std::max(length, std::hypot(way.x, way.y) * std::hypot(rest.x, rest.y) / across) / 2;
        }
        for (double& share : shares) share *= std::sqrt(length * area) / radii;
        for (size_t i = 0; i < 4; ++i)
            for (size_t k = 0; k < 4; ++k)
                if (points[i] >= points[k]) entries.emplace_back(points[i], points[k], shares[i] * shares[k]);
        edges_.push_back({points, shares});
    }

    const std::span<const Coord> places_;
    const Triangulation triangles_;
    Values areas_;
    std::vector<Edge> edges_;
    Eigen::SparseMatrix<double> resistance_;  // symmetric: only its lower half is filled
    Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver_;
};

// The usual distance between neighbours around each point.
Values distancesAround(const std::vector<PointsAround>& neighbours, const Values& areas) {
    Values distances(areas.size());
    for (Eigen::Index i = 0; i < areas.size(); ++i) {
        std::vector<double> near{areas[i]};
        for (const uint32_t k : neighbours[static_cast<size_t>(i)]) near.push_back(areas[k]);
        distances[i] = std::sqrt(upperMedian(near));
    }
    return distances;
}

// A supple surface is bent by the error of each point, which makes waves of straight lines on level ground. This one is
// stiff, but for the edges that are still bent strongly, as along kerbs and ditches. Only the ground below photos needs it:
// where heights are uncertain, heaps would lose their volume.
Values withoutWaves(Sheet& sheet, const Values& heights, const Values& weights) {
    Values smooth = heights;
    for (int round = 0; round < 5; ++round) {
        sheet.softenWhereBent(smooth);
        smooth = sheet.fit(heights, weights, 30'000);
    }
    return smooth;
}

Values heightsOf(std::span<const WKSPointZ> points, const Values& errors, bool isGround) {
    std::vector<Coord> places;
    Values heights(std::ssize(points));
    for (const WKSPointZ& p : points) {
        heights[std::ssize(places)] = p.z;
        places.push_back({p.x, p.y});
    }
    if (points.size() <= std::tuple_size_v<PointsAround>) return heights;
    Sheet sheet(places);
    const std::vector<PointsAround> neighbours = pointsAroundEach(points);
    const Values distances = distancesAround(neighbours, sheet.areas());
    const Values exactness = (0.02 * distances).cwiseMax(0.001).cwiseMax(errors);
    // How far a height may lie above the ground by chance, or since the ground has shapes that are too small to show.
    const Values reach = distances.cwiseMax(2 * errors);
    // bench/flights.py tells which surfaces a change of these constants makes worse.
    constexpr double stiff = 1000, supple = 1, ignored = 1e-6;
    // Errors count that are large beside the distance between points. They aren't independent: two photos that are a
    // little off move all that they alone see, so that many such points hardly tell more than a few.
    const Values small = (0.2 * distances).cwiseMax(0.001),
                 trust = small.cwiseQuotient(errors.cwiseMax(small)).cwiseAbs2();
    if (!isGround) {
        const Values steady = sheet.fit(heights, trust.cwiseQuotient(exactness), supple);
        return (reach.array() > distances.array()).select(steady, heights);
    }
    Values weights = trust, ground;

    // Distances count, not their squares, so that a roof doesn't lift the surface. What lies above it counts less.
    const auto doubtfulWeight = [&](Eigen::Index i) {
        const double above = heights[i] - ground[i];
        const double side = reach[i] > distances[i] ? 1 : above > 0 ? 0.2 : 1.8;
        return trust[i] * side / std::max(std::fabs(above), exactness[i]);
    };
    for (int round = 0; round < 8; ++round) {
        ground = sheet.fit(heights, weights, stiff);
        for (Eigen::Index i = 0; i < heights.size(); ++i) weights[i] = doubtfulWeight(i);
    }

    // A near point may lie half way up the side of something, unless all that stands out beside it is about as low. Then
    // the ground goes on there, up to the edge of a wall. The least distance around tells what is about as low, since
    // points are further apart on roofs, which are no more level for that.
    std::vector<char> isNear(points.size());
    for (int round = 0; round < 15; ++round) {
        for (Eigen::Index i = 0; i < heights.size(); ++i)
            isNear[static_cast<size_t>(i)] = heights[i] - ground[i] < reach[i];
        for (size_t i = 0; i < points.size(); ++i) {
            const auto row = static_cast<Eigen::Index>(i);
            double least = distances[row];
            for (const uint32_t k : neighbours[i]) least = std::min(least, distances[k]);
            const double level = heights[row] + least / 3;
            const bool isSure =
                std::ranges::all_of(neighbours[i], [&](uint32_t k) { return isNear[k] || heights[k] < level; });
            weights[row] = !isNear[i] ? ignored : isSure ? trust[row] / exactness[row] : doubtfulWeight(row);
        }
        ground = sheet.fit(heights, weights, supple);
    }
    // Exact points stay where they are, however far apart.
    const Values certainty = errors.cwiseMax(0.001).cwiseAbs2().cwiseInverse();
    return withoutWaves(sheet, ground, weights.cwiseProduct(exactness).cwiseProduct(certainty));
}

// Divides many points into parts that are small enough to be solved at once.
void divide(std::span<const WKSPointZ> points, std::span<uint32_t> chosen, std::vector<std::span<uint32_t>>& parts) {
    constexpr size_t most = 20'000;
    if (chosen.size() <= most) return parts.push_back(chosen);
    Box2 box;
    for (const uint32_t i : chosen) box.add(Coord{points[i].x, points[i].y});
    const bool isWide = box.width() > box.height();
    const size_t middle = chosen.size() / 2;
    std::ranges::nth_element(chosen, chosen.begin() + static_cast<ptrdiff_t>(middle), {},
                             [&](uint32_t i) { return isWide ? points[i].x : points[i].y; });
    divide(points, chosen.first(middle), parts);
    divide(points, chosen.subspan(middle), parts);
}

std::vector<double> heightsInParts(std::span<const WKSPointZ> points, std::span<const double> errors, bool isGround) {
    std::vector<uint32_t> order(points.size());
    std::iota(order.begin(), order.end(), 0);
    std::vector<std::span<uint32_t>> parts;
    divide(points, order, parts);
    std::vector<size_t> partOf(points.size());
    for (size_t part = 0; part < parts.size(); ++part)
        for (const uint32_t i : parts[part]) partOf[i] = part;

    std::vector<double> heights(points.size());
    const auto solve = [&](size_t part) {
        std::vector<WKSPointZ> chosen;
        std::vector<double> chosenErrors;
        const auto choose = [&](size_t i) {
            chosen.push_back(points[i]);
            chosenErrors.push_back(errors.empty() ? 0 : errors[i]);
        };
        Box2 box;
        for (const uint32_t i : parts[part]) {
            choose(i);
            box.add(Coord{points[i].x, points[i].y});
        }
        // Points beyond the edge shape the ground there, so that parts meet.
        const double margin = 20 * std::sqrt(box.width() * box.height() / static_cast<double>(chosen.size()));
        box = box.grown(margin, margin);
        for (size_t i = 0; i < points.size(); ++i)
            if (partOf[i] != part && box.contains({points[i].x, points[i].y})) choose(i);
        return heightsOf(chosen, Eigen::Map<const Values>(chosenErrors.data(), std::ssize(chosenErrors)), isGround);
    };
    inOrder(parts.size(), usableCores(), solve, [&](size_t part, const Values& found) {
        for (size_t i = 0; i < parts[part].size(); ++i) heights[parts[part][i]] = found[static_cast<Eigen::Index>(i)];
    });
    return heights;
}

}  // namespace

std::vector<double> groundBelow(std::span<const WKSPointZ> points, std::span<const double> errors) {
    return heightsInParts(points, errors, true);
}

std::vector<double> steadyHeights(std::span<const WKSPointZ> points, std::span<const double> errors) {
    return heightsInParts(points, errors, false);
}

}  // namespace vexa

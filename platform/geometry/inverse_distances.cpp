/*
 * Builds a binary tree over the points and answers queries by walking it. The constructor drops
 * unusable points, stores the values relative to their mean, and lets build reorder the points so
 * that each node owns a contiguous range. Every node carries two sets of moments, one with weight
 * 1 and one with the values, from which valueAt gets the denominator and the numerator of the
 * weighted mean. Queries change nothing in the object.
 */
#include "platform/geometry/inverse_distances.h"

#include "platform/core/still_wanted.h"

#include <algorithm>
#include <array>
#include <future>
#include <span>

namespace vexa {
namespace {

constexpr int32_t fewPoints = 16;
constexpr int32_t manyPoints = 1 << 16;  // a tree of so many points is built by two threads
constexpr double farEnough = 4;          // a group is summed as a whole from so many radii away

}  // namespace

// The weights are real, so sums with j and k swapped are complex conjugates and needn't be stored.
// Powers with j + k up to 4 are kept; from four radii away, each omitted term is at most (1/4)^5 =
// 1/1024 of the first.
inline void InverseDistances::Moments::add(Coord d, double weight) {
    const double square = d.x * d.x + d.y * d.y;
    const auto times = [&](Complex a) { return Complex{a.re * d.x - a.im * d.y, a.re * d.y + a.im * d.x}; };
    const auto sum = [](Complex& to, Complex a, double factor) { to.re += a.re * factor, to.im += a.im * factor; };
    const Complex d1{d.x, d.y}, d2 = times(d1), d3 = times(d2), d4 = times(d3);
    m00 += weight;
    m11 += weight * square;
    m22 += weight * square * square;
    sum(m10, d1, weight);
    sum(m20, d2, weight);
    sum(m30, d3, weight);
    sum(m40, d4, weight);
    sum(m21, d1, weight * square);
    sum(m31, d2, weight * square);
}

// Sums 1 / |p - d|^2 over the group's points d as a power series. `u` is the reciprocal of the complex number from the
// group's centre to the place p.
inline double InverseDistances::Moments::sumAt(Complex u, double square) const {
    const auto addTerm = [&](Complex sum, double re, double im) {  // a step of Horner's method
        return Complex{sum.re * u.re - sum.im * u.im + re, sum.re * u.im + sum.im * u.re + im};
    };
    Complex sum = addTerm(m40, m30.re, m30.im);
    sum = addTerm(sum, m20.re + square * m31.re, m20.im + square * m31.im);
    sum = addTerm(sum, m10.re + square * m21.re, m10.im + square * m21.im);
    // Multiplies by u once more without a constant, as the real terms are added below. The doubled
    // real part there accounts for the conjugate terms.
    sum = addTerm(sum, 0, 0);
    return square * (m00 + square * (m11 + square * m22) + 2 * sum.re);
}

InverseDistances::InverseDistances(const Shape& points) {
    points_.reserve(points.points.size());
    // Stops at the shorter list, so points without heights are left out. One infinite or
    // not-a-number coordinate spoils the sum and drops the point.
    for (size_t i = 0; i < points.points.size() && i < points.z.size(); ++i)
        if (std::isfinite(points.points[i].x + points.points[i].y + points.z[i])) {
            points_.push_back({points.points[i], points.z[i]});
            level_ += points.z[i];
        }
    if (points_.empty()) return;
    level_ /= static_cast<double>(points_.size());
    for (Point& point : points_) point.value -= level_;
    // Groups of 17 or more are halved, so a leaf of a divided tree has at least 8 points. That
    // makes at most a quarter as many nodes as points.
    nodes_.reserve(points_.size() / 4 + 1);
    build(nodes_, 0, static_cast<int32_t>(points_.size()));
}

// Appends the node for the points from `first` up to, but not including, `last`, then its
// subtrees. The range mustn't be empty.
void InverseDistances::build(std::vector<Node>& nodes, int32_t first, int32_t last) {
    if (last - first > manyPoints / 8) checkWanted();
    const size_t index = nodes.size();
    const std::span<Point> nodePoints(points_.data() + first, static_cast<size_t>(last - first));
    Node node{.firstPoint = first, .lastPoint = last};
    Coord lowCorner = nodePoints[0].place, highCorner = lowCorner;
    for (const Point& point : nodePoints) {
        lowCorner = {std::min(lowCorner.x, point.place.x), std::min(lowCorner.y, point.place.y)};
        highCorner = {std::max(highCorner.x, point.place.x), std::max(highCorner.y, point.place.y)};
        // Offsets from the first point are summed rather than the coordinates, which keeps
        // precision when these are large.
        node.centre.x += point.place.x - nodePoints[0].place.x;
        node.centre.y += point.place.y - nodePoints[0].place.y;
    }
    const auto count = static_cast<double>(nodePoints.size());
    node.centre = {nodePoints[0].place.x + node.centre.x / count, nodePoints[0].place.y + node.centre.y / count};
    for (const Point& point : nodePoints) {
        const Coord d{point.place.x - node.centre.x, point.place.y - node.centre.y};
        // Holds the squared radius until the loop is over.
        node.radius = std::max(node.radius, d.x * d.x + d.y * d.y);
        node.counts.add(d, 1);
        node.values.add(d, point.value);
    }
    node.radius = std::sqrt(node.radius);
    nodes.push_back(node);
    // Points that all coincide stay in one leaf, however many, since halving can't separate them.
    if (nodePoints.size() <= fewPoints || node.radius == 0) return;

    const int32_t middle = first + (last - first) / 2;
    const bool isWide = highCorner.x - lowCorner.x > highCorner.y - lowCorner.y;
    // Only splits at the median along the longer side, without sorting fully. Points move within
    // this node's range, so the ranges of its ancestors remain correct.
    std::nth_element(
        nodePoints.begin(), nodePoints.begin() + (middle - first), nodePoints.end(),
        [&](const Point& a, const Point& b) { return isWide ? a.place.x < b.place.x : a.place.y < b.place.y; });
    if (nodePoints.size() < manyPoints) {
        build(nodes, first, middle);
        // Accessed by index, as the vector may have reallocated while the first subtree was added.
        nodes[index].secondChild = static_cast<int32_t>(nodes.size());
        return build(nodes, middle, last);
    }
    std::vector<Node> secondNodes;
    // Both halves work on separate ranges of points_ and on separate node lists. The future is
    // declared after secondNodes, so if the first half throws, a running thread is awaited before
    // its list is destroyed.
    std::future<void> work = std::async([&, caller = StillWanted::ofThisThread()] {
        const StillWanted asking(caller);
        build(secondNodes, middle, last);
    });
    build(nodes, first, middle);
    work.get();
    const auto before = static_cast<int32_t>(nodes.size());
    nodes[index].secondChild = before;
    // The indices in the second list count from 0: with 100 nodes before it, child 5 becomes 105.
    // Leaves keep their 0.
    for (Node& other : secondNodes)
        if (other.secondChild > 0) other.secondChild += before;
    nodes.insert(nodes.end(), secondNodes.begin(), secondNodes.end());
}

double InverseDistances::valueAt(Coord place, double reach) const {
    if (nodes_.empty()) return NAN;
    double weights = 0, sum = 0;
    std::array<int32_t, 64> openNodes;  // each level halves the number of points, so the tree is never deeper
    size_t count = 0;
    openNodes[count++] = 0;
    while (count > 0) {
        const int32_t index = openNodes[--count];
        const Node& node = nodes_[static_cast<size_t>(index)];
        const double dx = place.x - node.centre.x, dy = place.y - node.centre.y, square = dx * dx + dy * dy;
        const double nearest = reach + node.radius;
        if (square > nearest * nearest) continue;
        const double inner = reach - node.radius;
        // With a reach of 10 and a radius of 1, groups beyond 11 are skipped and those from over 4
        // up to 9 are summed whole. The others are opened, as they are too close or may straddle
        // the limit. Without the test for a positive `inner`, its square would admit groups larger
        // than the reach.
        if (square > farEnough * farEnough * node.radius * node.radius && square > 0 && inner > 0 &&
            square <= inner * inner) {
            const Moments::Complex u{dx / square, -dy / square};
            weights += node.counts.sumAt(u, 1 / square);
            sum += node.values.sumAt(u, 1 / square);
        } else if (node.secondChild > 0) {
            openNodes[count++] = node.secondChild;
            openNodes[count++] = index + 1;
        } else {
            for (int32_t i = node.firstPoint; i < node.lastPoint; ++i) {
                const Point& point = points_[static_cast<size_t>(i)];
                const double x = point.place.x - place.x, y = point.place.y - place.y, away = x * x + y * y;
                // On a point itself the weight would be infinite, so its own value is returned.
                // Among coinciding points, the first one met decides.
                if (away == 0) return level_ + point.value;
                if (away > reach * reach) continue;
                weights += 1 / away;
                sum += point.value / away;
            }
        }
    }
    return level_ + sum / weights;  // not-a-number when no point is in reach
}

}  // namespace vexa

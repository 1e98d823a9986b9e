/*
 * Sorts the usable points from left to right, feeds them to a TriangulationSweep and then lays a
 * grid over the finished net. A query takes a starting triangle from that grid and walks across
 * twins to the place. The linear weights come from the triangle found; natural begins with them
 * and replaces them where Voronoi areas can be computed. Point indices are those of the
 * constructor's span throughout, since ignored points stay in the net without a triangle.
 */
#include "platform/geometry/triangulation.h"

#include "platform/core/still_wanted.h"
#include "platform/geometry/triangle_geometry.h"

#include <algorithm>

namespace vexa {
namespace {

double cross(Coord a, Coord b) { return a.x * b.y - a.y * b.x; }
int32_t nextSide(int32_t side) { return TriangleNet::nextSide(side); }
int32_t previousSide(int32_t side) { return TriangleNet::previousSide(side); }

// Leaves out coordinates that aren't finite, as not-a-number would break the order that sorting
// needs. Equal places end up side by side with the lowest index first, so comparing with the last
// point kept is enough to drop repeats.
std::vector<int32_t> fromLeftToRight(const std::vector<Coord>& points) {
    struct Placed {  // coordinates beside the index make sorting three times as fast
        double x, y;
        int32_t index;
    };
    std::vector<Placed> placedPoints;
    placedPoints.reserve(points.size());
    for (size_t i = 0; i < points.size(); ++i)
        if (std::isfinite(points[i].x) && std::isfinite(points[i].y))
            placedPoints.push_back({points[i].x, points[i].y, static_cast<int32_t>(i)});
    std::ranges::sort(placedPoints, [](const Placed& a, const Placed& b) {
        return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.index < b.index;
    });
    std::vector<int32_t> order;
    order.reserve(placedPoints.size());
    for (const Placed& point : placedPoints)
        if (order.empty() || points[order.back()] != Coord{point.x, point.y}) order.push_back(point.index);
    return order;
}

}  // namespace

Triangulation::Triangulation(std::span<const Coord> points) : net_{{points.begin(), points.end()}, {}, {}} {
    const std::vector<int32_t> order = fromLeftToRight(net_.points);
    // A triangulation of n points has fewer than 2n triangles, so 6n sides never need a
    // reallocation.
    net_.corners.reserve(order.size() * 6);
    net_.twins.reserve(order.size() * 6);
    TriangulationSweep sweep(net_);
    for (size_t i = 0; i < order.size(); ++i) {
        if (i % 65536 == 0) checkWanted();
        sweep.add(order[i]);
    }
    indexTriangles();
}

size_t Triangulation::cellOf(Coord place) const {
    const auto step = [](double part, int32_t count) {
        // A place on the upper border gives part = 1, which with 10 columns would be column 10;
        // the clamp makes it 9.
        return std::clamp(static_cast<int32_t>(part * count), 0, count - 1);
    };
    return static_cast<size_t>(step((place.y - box_.yMin) / box_.height(), rows_)) * static_cast<size_t>(columns_) +
           static_cast<size_t>(step((place.x - box_.xMin) / box_.width(), columns_));
}

void Triangulation::indexTriangles() {
    if (net_.corners.empty()) return;
    for (const int32_t corner : net_.corners) box_.add(net_.points[corner]);
    // About one cell for four triangles: 1200 sides are 400 triangles and give 10 by 10 cells.
    columns_ = rows_ = std::max(1, static_cast<int32_t>(std::sqrt(static_cast<double>(net_.corners.size()) / 12)));
    cellTriangles_.assign(static_cast<size_t>(columns_) * static_cast<size_t>(rows_), -1);
    for (size_t side = 0; side < net_.corners.size(); side += 3)
        cellTriangles_[cellOf(net_.points[net_.corners[side]])] = static_cast<int32_t>(side / 3);
    // Cells without a triangle use that of the previous cell.
    int32_t last = 0;
    for (int32_t& cell : cellTriangles_) last = cell = cell < 0 ? last : cell;
}

// Walks towards the place: an edge with the place on its right is crossed, and three edges in a
// row with the place on their left or on them mean that it is inside. The box is tested first
// because cellOf needs a place within the grid.
int32_t Triangulation::triangleAt(Coord place) const {
    if (net_.corners.empty() || !box_.contains(place)) return -1;
    int32_t side = cellTriangles_[cellOf(place)] * 3, sidesInOrder = 0;
    while (sidesInOrder < 3) {
        if (turn(net_.points[net_.corners[side]], net_.points[net_.corners[nextSide(side)]], place) >= 0) {
            side = nextSide(side);
            ++sidesInOrder;
        } else {
            side = net_.twins[side];
            if (side < 0) return -1;
            side = nextSide(side);
            sidesInOrder = 1;  // the place is on the inner side of the edge that was crossed
        }
    }
    return side / 3;
}

// A corner's weight is twice the area between the opposite edge and the place. For the corners
// (0,0), (4,0), (0,4) and the place (1,1), the areas 8, 4 and 4 become 0.5, 0.25 and 0.25.
void Triangulation::linear(Coord place, Shares& shares) const {
    shares.clear();
    const int32_t triangle = triangleAt(place);
    if (triangle < 0) return;
    double sum = 0;
    for (int32_t side = triangle * 3; side < triangle * 3 + 3; ++side) {
        const int32_t from = nextSide(side);
        shares.push_back({net_.corners[side],
                          turn(net_.points[net_.corners[from]], net_.points[net_.corners[nextSide(from)]], place)});
        sum += shares.back().weight;
    }
    for (Share& share : shares) share.weight /= sum;
}

void Triangulation::natural(Coord place, Shares& shares) const {
    linear(place, shares);  // the result for places on a point or on the hull
    if (shares.empty()) return;
    const int32_t firstSide = triangleAt(place) * 3;
    // On a point or a hull edge, a new circle would pass through coinciding or collinear points
    // and have no centre, so the linear weights stay.
    for (int32_t side = firstSide; side < firstSide + 3; ++side)
        if (net_.points[net_.corners[side]] == place ||
            (net_.twins[side] < 0 &&
             turn(net_.points[net_.corners[side]], net_.points[net_.corners[nextSide(side)]], place) == 0))
            return;

    // The boundary of the cavity, which consists of all triangles whose circumcircle contains the place;
    // counterclockwise.
    std::vector<int32_t> outline, openSides{firstSide + 2, firstSide + 1, firstSide};
    while (!openSides.empty()) {
        const int32_t side = openSides.back(), twin = net_.twins[side];
        openSides.pop_back();
        if (twin >= 0 && inCircle(net_.points[net_.corners[twin]], net_.points[net_.corners[nextSide(twin)]],
                                  net_.points[net_.corners[previousSide(twin)]], place)) {
            // The two other sides of the neighbour replace the crossed one. The next side is
            // pushed last and so taken first, which keeps the outline connected and
            // counterclockwise.
            openSides.push_back(previousSide(twin));
            openSides.push_back(nextSide(twin));
        } else {
            outline.push_back(side);
        }
    }

    const auto offsetOf = [&](int32_t side) {  // coordinates relative to the place, which keeps precision
        const Coord p = net_.points[net_.corners[side]];
        return Coord{p.x - place.x, p.y - place.y};
    };
    // The area that the place takes from a point's Voronoi cell. Its corners are the centres of the new circumcircles
    // on both sides of the point, and those of the cavity's old circumcircles around the point.
    Shares newShares;
    double sum = 0;
    int32_t lastSide = outline.back();
    Coord centreBefore = centreOfCircle({}, offsetOf(lastSide), offsetOf(nextSide(lastSide)));
    // Each round handles the point where lastSide ends and side starts, and sums cross products
    // around its polygon for twice the area. With points at (±1,±1) and the place in the middle,
    // the polygon of (1,1) runs from (1,0) to (0,1) and (0,0); each point gets 1 of 4, a weight of
    // 0.25.
    for (const int32_t side : outline) {
        const Coord centre = centreOfCircle({}, offsetOf(side), offsetOf(nextSide(side)));
        double twice = cross(centreBefore, centre);
        Coord corner = centre;
        // Turns counterclockwise around the point through the cavity's triangles, from the one at
        // side to the one at lastSide.
        for (int32_t around = side;; around = net_.twins[previousSide(around)]) {
            const Coord old =
                centreOfCircle(offsetOf(around), offsetOf(nextSide(around)), offsetOf(previousSide(around)));
            twice += cross(corner, old);
            corner = old;
            if (previousSide(around) == lastSide) break;
        }
        twice += cross(corner, centreBefore);
        newShares.push_back({net_.corners[side], twice});
        sum += twice;
        lastSide = side;
        centreBefore = centre;
    }
    // The linear weights are still in shares and remain the result.
    if (!std::isfinite(sum) || sum == 0) return;
    for (Share& share : newShares) share.weight /= sum;
    shares = std::move(newShares);
}

// Values are looked up by point index, so they must be in the order of the points given to the
// constructor.
double valueOf(std::span<const Triangulation::Share> shares, std::span<const double> values) {
    if (shares.empty()) return std::numeric_limits<double>::quiet_NaN();
    double sum = 0;
    for (const auto& share : shares) sum += share.weight * values[static_cast<size_t>(share.point)];
    return sum;
}

}  // namespace vexa

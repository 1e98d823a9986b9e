#include "platform/geometry/triangulation.h"

#include "platform/core/still_wanted.h"

#include <algorithm>

namespace vexa {
namespace {

#ifdef __SIZEOF_FLOAT128__
using Wide = __float128;
#else
using Wide = long double;
#endif

int32_t next(int32_t side) { return side % 3 == 2 ? side - 2 : side + 1; }
int32_t previous(int32_t side) { return side % 3 == 0 ? side + 2 : side - 1; }

// The orientation test: positive when c lies to the left of the line from a to b. Where doubles aren't precise enough
// for the sign, it is computed with more digits, as a wrong sign would produce overlapping triangles.
double turn(Coord a, Coord b, Coord c) {
    const double left = (a.x - c.x) * (b.y - c.y), right = (a.y - c.y) * (b.x - c.x), result = left - right;
    if (std::fabs(result) > 4e-16 * (std::fabs(left) + std::fabs(right))) return result;
    return static_cast<double>((Wide(a.x) - c.x) * (Wide(b.y) - c.y) - (Wide(a.y) - c.y) * (Wide(b.x) - c.x));
}

template<class Number> struct Determinant { Number value, error; };
template<class Number> Determinant<Number> circleDeterminant(Coord a, Coord b, Coord c, Coord p) {
    const Number ax = Number(a.x) - p.x, ay = Number(a.y) - p.y, bx = Number(b.x) - p.x, by = Number(b.y) - p.y,
                 cx = Number(c.x) - p.x, cy = Number(c.y) - p.y;
    const Number a2 = ax * ax + ay * ay, b2 = bx * bx + by * by, c2 = cx * cx + cy * cy;
    const auto size = [](Number n) { return n < 0 ? -n : n; };
    return {a2 * (bx * cy - cx * by) + b2 * (cx * ay - ax * cy) + c2 * (ax * by - bx * ay),
            a2 * (size(bx * cy) + size(cx * by)) + b2 * (size(cx * ay) + size(ax * cy)) +
                c2 * (size(ax * by) + size(bx * ay))};
}
// Whether p lies inside the circle through a, b and c, which are in counterclockwise order. Points on the circle aren't
// inside, and neither are those too close to decide; otherwise edges could be flipped back and forth for ever.
bool inCircle(Coord a, Coord b, Coord c, Coord p) {
    const auto fast = circleDeterminant<double>(a, b, c, p);
    if (std::fabs(fast.value) > 2e-15 * fast.error) return fast.value > 0;
    const auto exact = circleDeterminant<Wide>(a, b, c, p);
    return exact.value > Wide(1e-30) * exact.error;
}

Coord centreOfCircle(Coord a, Coord b, Coord c) {
    const Coord u{b.x - a.x, b.y - a.y}, v{c.x - a.x, c.y - a.y};
    const double u2 = u.x * u.x + u.y * u.y, v2 = v.x * v.x + v.y * v.y, twice = 2 * (u.x * v.y - u.y * v.x);
    return {a.x + (v.y * u2 - u.y * v2) / twice, a.y + (u.x * v2 - v.x * u2) / twice};
}
double cross(Coord a, Coord b) { return a.x * b.y - a.y * b.x; }

}  // namespace

// Builds the Delaunay triangulation by inserting the points from left to right. Each new point lies outside the hull,
// and is connected to all hull edges that it can see. Then edges are flipped until no triangle's circumcircle contains
// another point (Lawson 1977).
class TriangulationSweep {
public:
    explicit TriangulationSweep(Triangulation& net)
        : points_(net.points_), corners_(net.corners_), twins_(net.twins_), outline_(points_.size()) {}

    void run() {
        const std::vector<int32_t> order = fromLeftToRight();
        size_t begun = 2;  // number of collinear points at the start
        while (begun < order.size() && turnOf(order[0], order[1], order[begun]) == 0) ++begun;
        if (begun >= order.size()) return;
        corners_.reserve(order.size() * 6);
        twins_.reserve(order.size() * 6);
        begin({order.begin(), order.begin() + static_cast<ptrdiff_t>(begun)}, order[begun]);
        for (size_t i = begun + 1; i < order.size(); ++i) {
            if (i % 65536 == 0) checkWanted();
            add(order[i], order[i - 1]);
        }
    }

private:
    struct Hull {  // the convex hull, counterclockwise
        int32_t next, previous, side;
    };

    std::vector<int32_t> fromLeftToRight() const {
        struct Placed {  // coordinates beside the index make sorting three times as fast
            double x, y;
            int32_t index;
        };
        std::vector<Placed> placed;
        placed.reserve(points_.size());
        for (size_t i = 0; i < points_.size(); ++i)
            if (std::isfinite(points_[i].x) && std::isfinite(points_[i].y))
                placed.push_back({points_[i].x, points_[i].y, static_cast<int32_t>(i)});
        std::ranges::sort(placed, [](const Placed& a, const Placed& b) {
            return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.index < b.index;
        });
        std::vector<int32_t> order;
        order.reserve(placed.size());
        for (const Placed& point : placed)
            if (order.empty() || points_[order.back()] != Coord{point.x, point.y}) order.push_back(point.index);
        return order;
    }

    double turnOf(int32_t a, int32_t b, int32_t c) const { return turn(points_[a], points_[b], points_[c]); }
    void join(int32_t side, int32_t twin) {
        twins_[side] = twin;
        if (twin >= 0) twins_[twin] = side;
        else outline_[corners_[side]].side = side;
    }
    int32_t addTriangle(int32_t a, int32_t b, int32_t c) {
        const auto side = static_cast<int32_t>(corners_.size());
        corners_.insert(corners_.end(), {a, b, c});
        twins_.insert(twins_.end(), {-1, -1, -1});
        return side;
    }
    void follow(int32_t a, int32_t b) {
        outline_[a].next = b;
        outline_[b].previous = a;
    }

    void begin(std::vector<int32_t> line, int32_t top) {
        if (turnOf(line[0], line[1], top) < 0) std::reverse(line.begin(), line.end());
        int32_t before = -1;
        for (size_t i = 0; i + 1 < line.size(); ++i) {
            const int32_t side = addTriangle(line[i], line[i + 1], top);
            join(side, -1);
            join(side + 2, before);
            join(side + 1, -1);
            before = side + 1;
            follow(line[i], line[i + 1]);
        }
        follow(line.back(), top);
        follow(top, line.front());
    }

    void add(int32_t point, int32_t last) {
        int32_t right = last, left = last, open = -1;
        // Connects the visible hull edges, first counterclockwise from the last point, then clockwise. Each triangle
        // shares an edge with the one before.
        for (int32_t a = last, b; turnOf(a, b = outline_[a].next, point) < 0; a = left = b) {
            const int32_t side = addTriangle(b, a, point);
            join(side, outline_[a].side);
            join(side + 1, open);
            join(side + 2, -1);
            open = side + 2;
            unsettled_.push_back(side);
        }
        open = left == last ? -1 : outline_[last].side;
        for (int32_t b = last, a; turnOf(a = outline_[b].previous, b, point) < 0; b = right = a) {
            const int32_t side = addTriangle(b, a, point);
            join(side, outline_[a].side);
            join(side + 2, open);
            join(side + 1, -1);
            open = side + 1;
            unsettled_.push_back(side);
        }
        follow(right, point);
        follow(point, left);
        flipEdges();
    }

    void flipEdges() {
        while (!unsettled_.empty()) {
            const int32_t side = unsettled_.back(), twin = twins_[side];  // the new point is opposite this edge
            unsettled_.pop_back();
            if (twin < 0) continue;
            const int32_t before = previous(side), beyond = previous(twin);
            const int32_t point = corners_[before], other = corners_[beyond];
            if (!inCircle(points_[corners_[side]], points_[corners_[twin]], points_[point], points_[other])) continue;
            const int32_t outer = twins_[beyond], inner = twins_[before];
            corners_[side] = other;
            corners_[twin] = point;
            join(side, outer);
            join(twin, inner);
            join(before, beyond);
            unsettled_.push_back(side);
            unsettled_.push_back(next(twin));
        }
    }

    const std::vector<Coord>& points_;
    std::vector<int32_t>&corners_, &twins_;
    std::vector<Hull> outline_;
    std::vector<int32_t> unsettled_;
};

Triangulation::Triangulation(std::span<const Coord> points) : points_(points.begin(), points.end()) {
    TriangulationSweep(*this).run();
    indexTriangles();
}

size_t Triangulation::cellOf(Coord place) const {
    const auto step = [](double part, int32_t count) {
        return std::clamp(static_cast<int32_t>(part * count), 0, count - 1);
    };
    return static_cast<size_t>(step((place.y - box_.yMin) / box_.height(), rows_)) * static_cast<size_t>(columns_) +
           static_cast<size_t>(step((place.x - box_.xMin) / box_.width(), columns_));
}

void Triangulation::indexTriangles() {
    if (corners_.empty()) return;
    for (const int32_t corner : corners_) box_.add(points_[corner]);
    columns_ = rows_ = std::max(1, static_cast<int32_t>(std::sqrt(static_cast<double>(corners_.size()) / 12)));
    near_.assign(static_cast<size_t>(columns_) * static_cast<size_t>(rows_), -1);
    for (size_t side = 0; side < corners_.size(); side += 3)
        near_[cellOf(points_[corners_[side]])] = static_cast<int32_t>(side / 3);
    // Cells without a triangle use that of the previous cell.
    int32_t last = 0;
    for (int32_t& cell : near_) last = cell = cell < 0 ? last : cell;
}

int32_t Triangulation::triangleAt(Coord place) const {
    if (corners_.empty() || !box_.contains(place)) return -1;
    int32_t side = near_[cellOf(place)] * 3, sidesInOrder = 0;
    while (sidesInOrder < 3) {
        if (turn(points_[corners_[side]], points_[corners_[next(side)]], place) >= 0) {
            side = next(side);
            ++sidesInOrder;
        } else {
            side = twins_[side];
            if (side < 0) return -1;
            side = next(side);
            sidesInOrder = 1;  // the place is on the inner side of the edge that was crossed
        }
    }
    return side / 3;
}

void Triangulation::linear(Coord place, Shares& shares) const {
    shares.clear();
    const int32_t triangle = triangleAt(place);
    if (triangle < 0) return;
    double sum = 0;
    for (int32_t side = triangle * 3; side < triangle * 3 + 3; ++side) {
        const int32_t from = next(side);
        shares.push_back({corners_[side], turn(points_[corners_[from]], points_[corners_[next(from)]], place)});
        sum += shares.back().weight;
    }
    for (Share& share : shares) share.weight /= sum;
}

void Triangulation::natural(Coord place, Shares& shares) const {
    linear(place, shares);  // the result for places on a point or on the hull
    if (shares.empty()) return;
    const int32_t first = triangleAt(place) * 3;
    for (int32_t side = first; side < first + 3; ++side)
        if (points_[corners_[side]] == place ||
            (twins_[side] < 0 && turn(points_[corners_[side]], points_[corners_[next(side)]], place) == 0))
            return;

    // The boundary of the cavity, which consists of all triangles whose circumcircle contains the place;
    // counterclockwise.
    std::vector<int32_t> outline, open{first + 2, first + 1, first};
    while (!open.empty()) {
        const int32_t side = open.back(), twin = twins_[side];
        open.pop_back();
        if (twin >= 0 && inCircle(points_[corners_[twin]], points_[corners_[next(twin)]],
                                  points_[corners_[previous(twin)]], place)) {
            open.push_back(previous(twin));
            open.push_back(next(twin));
        } else {
            outline.push_back(side);
        }
    }

    const auto from = [&](int32_t side) {  // coordinates relative to the place, which keeps precision
        const Coord p = points_[corners_[side]];
        return Coord{p.x - place.x, p.y - place.y};
    };
    // The area that the place takes from a point's Voronoi cell. Its corners are the centres of the new circumcircles
    // on both sides of the point, and those of the cavity's old circumcircles around the point.
    Shares taken;
    double sum = 0;
    int32_t before = outline.back();
    Coord centreBefore = centreOfCircle({}, from(before), from(next(before)));
    for (const int32_t side : outline) {
        const Coord centre = centreOfCircle({}, from(side), from(next(side)));
        double twice = cross(centreBefore, centre);
        Coord corner = centre;
        for (int32_t around = side;; around = twins_[previous(around)]) {
            const Coord old = centreOfCircle(from(around), from(next(around)), from(previous(around)));
            twice += cross(corner, old);
            corner = old;
            if (previous(around) == before) break;
        }
        twice += cross(corner, centreBefore);
        taken.push_back({corners_[side], twice});
        sum += twice;
        before = side;
        centreBefore = centre;
    }
    if (!std::isfinite(sum) || sum == 0) return;
    for (Share& share : taken) share.weight /= sum;
    shares = std::move(taken);
}

double valueOf(std::span<const Triangulation::Share> shares, std::span<const double> values) {
    if (shares.empty()) return std::numeric_limits<double>::quiet_NaN();
    double sum = 0;
    for (const auto& share : shares) sum += share.weight * values[static_cast<size_t>(share.point)];
    return sum;
}

}  // namespace vexa

/*
 * Checks Triangulation against slow calculations that need none of its own methods: circumcircles,
 * the area of the convex hull, values of a plane and a count of cells. TriangleStream is then
 * compared with a Triangulation of the same points. The points come from two generators, one
 * random and one a regular grid whose many equal distances leave several triangulations equally
 * good. A Shares object serves as output for one query after another, and valueOf turns it into a
 * value before the next query replaces it.
 */
#include "platform/geometry/triangulation.h"

#include "platform/geometry/shape_algebra.h"
#include "platform/geometry/triangle_stream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace vexa {
namespace {

// The large offset of x is deliberate strain: near 5e6 neighbouring doubles are about 1e-9 apart,
// so differences of coordinates keep far fewer digits than near 0. The same seed repeats the same
// points within one standard library.
std::vector<Coord> scattered(int count, uint32_t seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> within(0, 1000);
    std::vector<Coord> points;
    for (int i = 0; i < count; ++i) points.push_back({5e6 + within(random), within(random)});
    return points;
}
// Runs row by row: with 20 columns, i = 21 gives column 1 and row 1, the point (0.1, 0.1). The
// four corners of a grid cell share a circle except for rounding, so either diagonal is allowed.
std::vector<Coord> grid(int columns, int rows) {
    std::vector<Coord> points;
    for (int i = 0; i < columns * rows; ++i) points.push_back({0.1 * (i % columns), 0.1 * (i / columns)});
    return points;
}

// The triangles cover the convex hull, all points are corners, and no circumcircle contains another point.
TEST(Triangulation, JoinsThePointsThatLieNearest) {
    std::vector<Coord> flat = scattered(20, 1);  // all but on a line
    // A very flat parabola: halfway, at 500, y is 1e-4 * 500 * -500 / 1000 = -0.025, against a
    // width of 1000. The triangles become extremely thin, but still have an area.
    for (Coord& p : flat) p.y = 1e-4 * (p.x - 5e6) * (p.x - 5e6 - 1000) / 1000;
    for (const std::vector<Coord>& points : {scattered(400, 2), grid(20, 15), flat}) {
        const Triangulation net(points);
        const auto corners = net.corners();
        std::vector<char> used(points.size());
        double area = 0;
        for (size_t i = 0; i < corners.size(); i += 3) {
            const Coord a = points[corners[i]], b = points[corners[i + 1]], c = points[corners[i + 2]];
            for (size_t k = i; k < i + 3; ++k) used[corners[k]] = true;
            // Twice the signed area, positive when the corners run counterclockwise. A triangle
            // without area has to end the test here, because d below would be 0 as well.
            const double twice = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
            ASSERT_GT(twice, 0);
            area += twice / 2;
            // The circumcentre (x, y) is relative to corner a, which keeps the large offset out of
            // the squares. For u = (1, 0) and v = (0, 1), d is 2, the centre (0.5, 0.5) and the
            // radius about 0.707.
            const long double ux = b.x - a.x, uy = b.y - a.y, vx = c.x - a.x, vy = c.y - a.y, u2 = ux * ux + uy * uy,
                              v2 = vx * vx + vy * vy, d = 2 * (ux * vy - uy * vx), x = (vy * u2 - uy * v2) / d,
                              y = (ux * v2 - vx * u2) / d, radius = std::hypot(x, y);
            // The triangle's own corners are tested too and lie on the circle itself, as do
            // further points of a grid, hence the small tolerance.
            for (const Coord p : points) ASSERT_GE(std::hypot(p.x - a.x - x, p.y - a.y - y), radius * (1 - 1e-9L));
        }
        EXPECT_EQ(std::count(used.begin(), used.end(), true), static_cast<ptrdiff_t>(points.size()));
        // With every triangle counted as positive, an overlap makes the sum too large and a gap
        // makes it too small.
        EXPECT_NEAR(area, areaOf(convexHullOf({.kind = ShapeKind::multipoint, .points = points})), 1e-9 * area);
    }
}

// Weights that sum to 1 and whose weighted points average to the place itself reproduce a plane
// exactly, whichever neighbours were chosen. So the expected value needs no knowledge of the
// triangles.
TEST(Triangulation, PlanesStayPlanesInBothWays) {
    for (const std::vector<Coord>& points : {scattered(300, 3), grid(12, 12)}) {
        const Triangulation net(points);
        std::vector<double> values;
        for (const Coord p : points) values.push_back(3 * p.x - 2 * p.y + 7);
        Triangulation::Shares shares;
        const Box2 box = extentOf({.kind = ShapeKind::multipoint, .points = points});
        const Coord middle = box.centre();
        for (int i = 0; i < 2000; ++i) {
            // The places follow a spiral that turns by one radian a step. Its radius stays below
            // 0.4 of the box's height, for example 0.2 of it at i = 1000, and so keeps away from
            // the hull's edge, beyond which there are no values.
            const double angle = i, far = 0.4 * box.height() * i / 2000;
            const Coord place{middle.x + far * std::cos(angle), middle.y + far * std::sin(angle)};
            const double expected = 3 * place.x - 2 * place.y + 7;
            net.linear(place, shares);
            EXPECT_NEAR(valueOf(shares, values), expected, 1e-6);
            net.natural(place, shares);
            EXPECT_NEAR(valueOf(shares, values), expected, 1e-6);
            // These are still the shares of natural, the last call. Its weights are parts of an
            // area and can fall below 0 only by rounding.
            for (const auto& share : shares) EXPECT_GE(share.weight, -1e-9);
        }
        for (size_t i = 0; i < points.size(); ++i) {
            net.natural(points[i], shares);
            EXPECT_NEAR(valueOf(shares, values), values[i], 1e-12 * std::fabs(values[i]));
        }
        // One unit to the right of the box is surely outside the hull, where the result has to be
        // NaN and not an extrapolated value.
        net.natural({box.xMax + 1, middle.y}, shares);
        EXPECT_TRUE(std::isnan(valueOf(shares, values)));
    }
}

// Compares the weights with a count of grid cells that would change to the place's Voronoi cell.
TEST(Triangulation, NaturalNeighboursShareByArea) {
    const std::vector<Coord> points = scattered(40, 4);
    const Triangulation net(points);
    Triangulation::Shares shares;
    const Coord place{5e6 + 480, 510};
    const auto nearest = [&](Coord p) {
        return std::min_element(points.begin(), points.end(),
                                [&](Coord a, Coord b) {
                                    return std::hypot(a.x - p.x, a.y - p.y) < std::hypot(b.x - p.x, b.y - p.y);
                                }) -
               points.begin();
    };
    std::vector<double> taken(points.size());
    double all = 0;
    for (double x = 0; x < 1000; x += 1)
        for (double y = 0; y < 1000; y += 1) {
            const Coord p{5e6 + x, y};
            // A cell changes hands if it is nearer to the new place than to its present owner. The
            // count is credited to the owner that loses it, which gives that point's weight after
            // division by all.
            if (const auto owner = nearest(p);
                std::hypot(p.x - place.x, p.y - place.y) < std::hypot(p.x - points[owner].x, p.y - points[owner].y)) {
                ++taken[owner];
                ++all;
            }
        }
    net.natural(place, shares);
    EXPECT_GT(shares.size(), 3u);
    for (const auto& share : shares) {
        EXPECT_NEAR(share.weight, taken[share.point] / all, 0.005);
        // Clearing the points that were compared leaves only those that natural didn't name. The
        // last check then proves that none of them would lose a noticeable area.
        taken[share.point] = 0;
    }
    EXPECT_LT(*std::max_element(taken.begin(), taken.end()) / all, 0.005);
}

// Lakes without points need triangles that reach far across what is finished around them.
TEST(Triangulation, AStreamGivesTheSameTriangles) {
    std::vector<Coord> lakes = scattered(40000, 5);
    std::erase_if(lakes, [](Coord p) {
        const double x = p.x - 5e6;
        return std::hypot(x - 400, p.y - 500) < 300 || (x > 750 && x < 980 && p.y < 900);
    });
    for (std::vector<Coord> points : {lakes, grid(150, 170), std::vector<Coord>{{0, 0}, {0, 1}, {0, 2}}}) {
        // The stream is fed by ascending x, then y. The whole triangulation gets the same order,
        // so that both see the same input.
        std::ranges::sort(points, [](Coord a, Coord b) { return a.x != b.x ? a.x < b.x : a.y < b.y; });
        using Triangle = std::array<std::pair<double, double>, 3>;
        const auto triangle = [](auto a, auto b, auto c) { return Triangle{{{a.x, a.y}, {b.x, b.y}, {c.x, c.y}}}; };
        std::vector<Triangle> expected, triangles;
        const Triangulation whole(points);
        const auto corners = whole.corners();
        for (size_t i = 0; i < corners.size(); i += 3)
            expected.push_back(triangle(points[corners[i]], points[corners[i + 1]], points[corners[i + 2]]));

        TriangleStream stream([&](const TriangleStream::Corners& p) {
            triangles.push_back(triangle(p[0], p[1], p[2]));
            // The assertion leaves only this callback when it fails, not the test. Exact equality
            // is right, as heights are passed through and not calculated.
            for (const WKSPointZ& corner : p) ASSERT_EQ(corner.z, 3 * corner.y);
        });
        for (const Coord p : points) {
            stream.add({p.x, p.y, 3 * p.y});
            // The same place again with another height: the first one has to win and the
            // repetition must not produce triangles.
            stream.add({p.x, p.y, 0});
        }
        const size_t beforeTheEnd = triangles.size();
        stream.finish();
        // Sorting evens out the order of the triangles, not that of the corners within one. Both
        // sources therefore have to begin each triangle at the same corner, and to cut grid cells
        // along the same diagonal.
        std::ranges::sort(expected);
        std::ranges::sort(triangles);
        EXPECT_EQ(triangles, expected);
        // At least 80 percent must arrive before finish, or the stream would merely be collecting.
        // The grid of 150 by 170 points has 2 * 149 * 169 = 50362 triangles, so 40289 are due by
        // then.
        EXPECT_GE(beforeTheEnd, expected.size() * 8 / 10);
    }
}

TEST(Triangulation, PointsThatSpanNothingHaveNoTriangles) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    for (const std::vector<Coord>& points :
         {std::vector<Coord>{}, {{1, 2}}, {{1, 2}, {1, 2}, {1, 2}}, {{0, 0}, {1, 1}, {2, 2}, {nan, 5}}}) {
        // Starts with a share, so that an empty result proves that natural clears what an earlier
        // query left.
        Triangulation::Shares shares{{0, 1}};
        Triangulation(points).natural({1, 1}, shares);
        EXPECT_TRUE(shares.empty());
    }
}

}  // namespace
}  // namespace vexa

/*
 * Checks terrain heights, ray hits and image outlines against values worked out by simpler means.
 * hills() supplies a synthetic grid, with a missing post where a test wants one, so the expected
 * heights follow from a formula. Interpolated heights are compared with weighted posts of a single
 * triangle, and the tree's answers with a plain search through a list of triangles. The tests of
 * TerrainHelper then ask the same questions in geocentric coordinates, where distances count in
 * multiples of the direction vector.
 */
#include "elevation/terrain.h"

#include "platform/geometry/projection.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

// Infinity is the expected height where there is no ground, while not-a-number marks a missing
// post or an unusable coordinate.
constexpr double infinity = std::numeric_limits<double>::infinity(), none = std::numeric_limits<double>::quiet_NaN();

// Hills, with one missing post at `hole`.
TerrainPosts hills(const GridGeometry& grid, bool mercator, double relief,
                   std::pair<int32_t, int32_t> hole = {-1, -1}) {
    // The default hole at row -1 and column -1 matches no post, so the grid is then complete. With
    // a relief of 0 the heights form an even slope: row 10, column 4 gets 500 + 8 - 30 = 478.
    TerrainPosts posts(grid, mercator);
    for (int32_t row = 0; row < grid.rows; ++row)
        for (int32_t column = 0; column < grid.columns; ++column)
            posts.heights(row)[column] = static_cast<float>(
                row == hole.first && column == hole.second
                    ? none
                    : 500 + 2 * column - 3 * row + relief * std::sin(row * 0.7) * std::cos(column * 0.9));
    return posts;
}

// Each cell is split along the diagonal from its upper left to its lower right post, and heights
// must be linear within each half. Bilinear interpolation would agree at the posts but fail
// between them.
TEST(TerrainPosts, HeightsAreThoseOfTheTriangles) {
    // Metres per degree of longitude in Web Mercator, so 10 * web is the left side of a grid at 10
    // degrees east.
    const double web = 111319.49079327357;
    struct Case {
        double left, top, cell;
        bool mercator;
    };
    // The grids cover the awkward places: zero midway between two posts (0.005 degrees are 18
    // cells), zero exactly on the first post (half a cell from the corner), and the 180 degree
    // meridian, which 41 columns from 179.99 cross.
    for (const Case& at : {Case{10, 46, 1 / 3600.0, false}, Case{-0.005, 0.005, 1 / 3600.0, false},
                           Case{-0.5 / 3600, 0.5 / 3600, 1 / 3600.0, false}, Case{179.99, -30, 1 / 3600.0, false},
                           Case{10 * web, 5780000, 25, true}, Case{-12.5, 12.5, 25, true}}) {
        const GridGeometry grid{at.left, at.top, at.cell, at.cell, 41, 37};
        const TerrainPosts posts = hills(grid, at.mercator, 20, {20, 22});
        const Projection toDegrees(SpatialReference::fromCode(at.mercator ? 3857 : 4326),
                                   SpatialReference::fromCode(4326));
        // Takes positions in units of posts: whole numbers are the cell centres, where the posts
        // lie, hence the added half cell.
        const auto heightAt = [&](double column, double row) {
            const Coord place{grid.left + (column + 0.5) * grid.cellWidth, grid.top - (row + 0.5) * grid.cellHeight};
            Coord degrees = toDegrees.apply(place);
            // The grid that starts at 179.99 ends near 180.0014, which is asked for as -179.9986.
            // The lookup must still find the posts there.
            if (degrees.x > 180) degrees.x -= 360;
            return posts.heightAt(degrees);
        };
        const auto post = [&](int32_t column, int32_t row) { return double{posts.heights(row)[column]}; };
        for (int32_t row = 0; row < grid.rows; ++row)
            for (int32_t column = 0; column < grid.columns; ++column) {
                if (row == 20 && column == 22) continue;
                ASSERT_NEAR(heightAt(column, row), post(column, row), 1e-4) << at.left << ' ' << column << ' ' << row;
                // Comparing a post with itself is false only for not-a-number, so this leaves out
                // cells whose lower right post is missing.
                if (column + 1 < grid.columns && row + 1 < grid.rows &&
                    post(column + 1, row + 1) == post(column + 1, row + 1)) {
                    // A point on the diagonal depends on its two end posts alone, so a height is
                    // expected even if one of the other two corners is the hole.
                    ASSERT_NEAR(heightAt(column + 0.25, row + 0.25),
                                0.75 * post(column, row) + 0.25 * post(column + 1, row + 1), 1e-4);
                }
            }
        // The point is 0.75 across and 0.5 down, thus in the upper right triangle. The weights are
        // 1 - 0.75 for the upper left post, 0.75 - 0.5 for the upper right one and 0.5 for the
        // lower right one. The next check mirrors this for the lower left triangle.
        EXPECT_NEAR(heightAt(4.75, 6.5), 0.25 * post(4, 6) + 0.25 * post(5, 6) + 0.5 * post(5, 7), 1e-4);
        EXPECT_NEAR(heightAt(4.5, 6.75), 0.25 * post(4, 6) + 0.25 * post(4, 7) + 0.5 * post(5, 7), 1e-4);
        EXPECT_EQ(heightAt(22, 20), infinity);
        // This point lies in the lower left triangle of the cell above and to the left of the
        // hole, where the hole is the lower right corner with a weight of 0.5.
        EXPECT_EQ(heightAt(21.5, 19.75), infinity);
        EXPECT_NEAR(heightAt(21.5, 21), (post(21, 21) + post(22, 21)) / 2, 1e-4) << "the line beside the hole";
        // The ground ends at the outermost posts, not at the border of the grid half a cell
        // further out. One hundredth of a cell beyond them is already outside.
        for (const Coord outside : {Coord{-0.01, 5}, Coord{40.01, 5}, Coord{5, -0.01}, Coord{5, 36.01}})
            EXPECT_EQ(heightAt(outside.x, outside.y), infinity);
        // An unusable coordinate gives not-a-number, which callers can tell from the infinity of a
        // place without ground.
        EXPECT_TRUE(std::isnan(posts.heightAt({none, at.mercator ? 46 : at.top})));
    }
}

// Distance along the ray to a triangle's plane, and how far inside of the triangle the intersection lies; below 0 it
// lies outside.
std::pair<double, double> distanceTo(const Vector3& a, const Vector3& b, const Vector3& c, const Vector3& origin,
                                     const Vector3& direction) {
    // The normal is left unnormalised; its length is twice the triangle's area, which cancels out
    // in both quotients below.
    const Vector3 up = cross(minus(b, a), minus(c, a));
    const double distance = dot(minus(a, origin), up) / dot(direction, up);
    const Vector3 point{origin[0] + distance * direction[0], origin[1] + distance * direction[1],
                        origin[2] + distance * direction[2]};
    // Each term is the weight of the corner opposite to an edge, so the minimum is 1/3 at the
    // centroid, 0 on an edge and negative outside.
    double inside = infinity;
    for (const auto& [from, to] : {std::pair{a, b}, {b, c}, {c, a}})
        inside = std::min(inside, dot(cross(minus(to, from), minus(point, from)), up) / dot(up, up));
    return {distance, inside};
}

// Compares the tree with a search through all 52 * 69 * 2 = 7176 triangles, for each vector width
// the processor can run.
TEST(TerrainTree, RaysMeetTheNearestTriangle) {
    const GridGeometry grid{10, 46, 1 / 3600.0, 1 / 3600.0, 70, 53};
    const TerrainPosts posts = hills(grid, false, 60, {20, 22});
    std::vector<std::array<Vector3, 3>> triangles;
    for (int32_t row = 0; row + 1 < grid.rows; ++row)
        for (int32_t column = 0; column + 1 < grid.columns; ++column) {
            // The corners are computed through geocentric coordinates in double precision, not
            // with the tree's own formula for posts, so that an error there would show.
            const auto post = [&](int32_t down, int32_t right) {
                return posts.toLocal(toGeocentric({grid.centreOf(column + right, 0).x, grid.centreOf(0, row + down).y,
                                                   posts.heights(row + down)[column + right]}));
            };
            // Both triangles share the diagonal from post(0, 0) to post(1, 1). Splitting along the
            // other diagonal would describe a different surface.
            triangles.push_back({post(0, 0), post(0, 1), post(1, 1)});
            triangles.push_back({post(0, 0), post(1, 0), post(1, 1)});
        }

    std::mt19937 random(7);
    std::uniform_real_distribution<double> part(-1, 1);
    for (const size_t bytes : {16, 32, 64}) {
        // Wide vectors need instructions that not every processor has, so larger widths than
        // vectorBytes() reports are left out.
        if (bytes > vectorBytes()) continue;
        const TerrainTree tree(posts, bytes);
        size_t met = 0;
        for (int i = 0; i < 3000; ++i) {
            // Viewing directions: from above, oblique, along the ground, straight down, and from far away.
            const int kind = i % 5;
            const Vector3 target{part(random) * 700, part(random) * 700, 480 + part(random) * 60};
            Vector3 way{part(random), part(random), kind == 0 ? -1 : kind == 1 ? -0.3 : part(random) * 0.02};
            // A length of 2 checks that distances are multiples of the direction rather than
            // metres.
            if (kind == 3) way = {0, 0, -2};
            const double back = kind == 4 ? 500000 : 1500;
            // The ray passes its target at a distance of `back`. Starting 500000 steps away shows
            // whether precision suffers from a far origin.
            const Vector3 origin{target[0] - back * way[0], target[1] - back * way[1], target[2] - back * way[2]};
            double expected = infinity;
            bool clear = true;
            for (const auto& [a, b, c] : triangles) {
                const auto [distance, inside] = distanceTo(a, b, c, origin, way);
                // Written as a negation so that it also skips triangles with the missing post,
                // whose distance is not-a-number.
                if (!(distance >= 0)) continue;
                if (std::fabs(inside) < 1e-4) clear = false;  // on an edge both results are correct
                else if (inside > 0) expected = std::min(expected, distance);
            }
            if (!clear) continue;
            met += std::isfinite(expected);
            const double found = tree.nearestDistance(origin, way, infinity);
            if (std::isfinite(expected)) ASSERT_NEAR(found, expected, 1e-6) << i << ' ' << bytes;
            else ASSERT_EQ(found, infinity) << i << ' ' << bytes;
            ASSERT_EQ(tree.meetsAny(origin, way, infinity), std::isfinite(expected));
            if (std::isfinite(expected)) {
                // With a limit just short of the hit, the search must return the limit itself and
                // not infinity.
                ASSERT_EQ(tree.nearestDistance(origin, way, expected * 0.999), expected * 0.999);
                ASSERT_FALSE(tree.meetsAny(origin, way, expected * 0.999));
            }
        }
        // Guards against a test that passes because hardly any of the 3000 rays reach the ground.
        EXPECT_GT(met, 1000u);

        // Rays through posts and through the lines between them must always hit the ground.
        for (int32_t row = 1; row + 1 < grid.rows; ++row)
            for (int32_t column = 1; column + 1 < grid.columns; ++column)
                for (const Coord part : {Coord{0, 0}, Coord{0.5, 0}, Coord{0, 0.3}, Coord{0.7, 0.7}}) {
                    // Leaves out the posts around the hole, since the sampled points reach up to
                    // 0.7 cells into triangles that lack a corner.
                    if (std::abs(row - 20) < 2 && std::abs(column - 22) < 2) continue;
                    const Coord place{grid.centreOf(0, 0).x + (column + part.x) * grid.cellWidth,
                                      grid.centreOf(0, 0).y - (row + part.y) * grid.cellHeight};
                    const Vector3 above = posts.toLocal(toGeocentric({place.x, place.y, 3000})),
                                  below = posts.toLocal(toGeocentric({place.x, place.y, 2999}));
                    // The direction is one metre straight down from 3000 m, so the distance found
                    // equals the depth of the ground below that height.
                    ASSERT_NEAR(tree.nearestDistance(above, minus(below, above), infinity),
                                3000 - posts.heightAt(place), 1e-3);
                }
    }
}

TEST(TerrainHelper, TellsWhatIsBelowAndWhatIsHidden) {
    const GridGeometry grid{10, 46, 1 / 3600.0, 1 / 3600.0, 70, 53};
    const TerrainHelper ground({hills(grid, false, 20), {300, 700}});
    const Coord middle = grid.extent().centre();
    const double height = ground.GetHeight(middle);
    const auto above = [&](Coord place, double metres) { return toGeocentric({place.x, place.y, height + metres}); };
    EXPECT_TRUE(ground.IsBelowTerrain(above(middle, -1)));
    EXPECT_FALSE(ground.IsBelowTerrain(above(middle, 1)));
    // Outside of the grid nothing counts as below the terrain, even 1000 m further down.
    EXPECT_FALSE(ground.IsBelowTerrain(above({20, 46}, -1000)));
    EXPECT_NEAR(minus(ground.GetSurfacePoint(middle), above(middle, 0))[2], 0, 1e-6);
    EXPECT_TRUE(std::isnan(ground.GetSurfacePoint({20, 46})[1]));

    // The ray runs from 500 m above the ground to 10 m below it and so meets the ground at 500 /
    // 510, about 0.98 of its length. A limit of 1 therefore includes the hit, and 0.9 does not.
    const Geocentric from = above(middle, 500), through = minus(above(middle, -10), from);
    EXPECT_TRUE(ground.IsOccluded(from, through, 1));
    EXPECT_FALSE(ground.IsOccluded(from, through, 0.9));
    EXPECT_FALSE(ground.IsOccluded(from, through, 0));
    EXPECT_EQ(ground.Intersect(from, through, 0.9), 0.9);
    EXPECT_NEAR(ground.Intersect(from, through), 500 / 510.0, 1e-6);
    // Directions without a usable length must count as a miss instead of giving not-a-number.
    EXPECT_EQ(ground.Intersect(from, {none, 0, 0}), infinity);
    EXPECT_EQ(ground.Intersect(from, {0, 0, 0}), infinity);
}

TEST(TerrainHelper, OutlinesWhatAnImageShows) {
    const GridGeometry grid{10, 46, 1 / 3600.0, 1 / 3600.0, 120, 120};
    const TerrainHelper ground({hills(grid, false, 0), {300, 700}});
    const Coord middle = grid.extent().centre();
    // The differences of geocentric points give the local axes at the camera; up and east are
    // perpendicular, so their cross product points north.
    const Geocentric camera = toGeocentric({middle.x, middle.y, 2500}),
                     down = minus(toGeocentric({middle.x, middle.y, 0}), camera),
                     east = minus(toGeocentric({middle.x + 0.001, middle.y, 2500}), camera),
                     up = minus({0, 0, 0}, down), north = cross(up, east);
    const auto scaled = [](Geocentric a, double length) {
        const double by = length / std::sqrt(dot(a, a));
        return Geocentric{a[0] * by, a[1] * by, a[2] * by};
    };
    const auto sum = [](const Geocentric& a, const Geocentric& b) {
        return Geocentric{a[0] + b[0], a[1] + b[1], a[2] + b[2]};
    };
    const Box2 image{-500, -400, 500, 400};  // pixels

    // Nadir view with a ground sample distance of 1 m.
    const ImageRays straight{camera, scaled(east, 1), scaled(north, 1), scaled(down, 2000)};
    const auto corners = ground.groundIn(straight).outline(image, 4);
    ASSERT_EQ(corners.size(), 4u);
    const auto outline = ground.groundIn(straight).outline(image, 100);
    EXPECT_NEAR(static_cast<double>(outline.size()), 100, 4);
    double length = 0;
    for (size_t i = 0; i < outline.size(); ++i) {
        const Geodetic place = toGeodetic(outline[i]);
        EXPECT_NEAR(place.height, ground.GetHeight({place.longitude, place.latitude}), 0.01);
        // The modulo joins the last point to the first, as the outline is a closed ring.
        const Vector3 step = minus(outline[(i + 1) % outline.size()], outline[i]);
        length += std::sqrt(dot(step, step));
        EXPECT_LT(std::sqrt(dot(step, step)), 60) << i;
    }
    EXPECT_NEAR(length, 3600 * 1.0, 200);

    // Oblique view of the horizon: the outline follows the end of the ground.
    const ImageRays slanting{camera, scaled(east, 1), scaled(sum(scaled(north, 1), scaled(up, 1)), 1),
                             scaled(sum(scaled(north, 1), scaled(down, 1.2)), 900)};
    const auto seen = ground.groundIn(slanting).outline(image, 60);
    ASSERT_GT(seen.size(), 40u);
    size_t atTheEnd = 0;
    for (const Geocentric& point : seen) {
        const Geodetic place = toGeodetic(point);
        EXPECT_NEAR(place.height, ground.GetHeight({place.longitude, place.latitude}), 0.01);
        // Counts the points north of the second row of posts, which lie in the last strip of
        // cells.
        atTheEnd += place.latitude > grid.centreOf(0, 1).y;
    }
    EXPECT_GT(atTheEnd, 10u);

    // No ray of this image reaches the ground, so the outline is empty rather than degenerate.
    const ImageRays upwards{camera, scaled(east, 1), scaled(north, 1), scaled(up, 2000)};
    EXPECT_TRUE(ground.groundIn(upwards).outline(image, 60).empty());
}

}  // namespace
}  // namespace vexa

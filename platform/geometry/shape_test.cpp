/*
 * Checks the geometry library's overlays, relations, measures and repairs, partly against GEOS and
 * partly against numbers worked out by hand. One table of awkward polygons feeds the first test,
 * which sends pairs of them through both libraries; other tests pick single entries from it by
 * position. The remaining cases build small shapes on the spot and cover crossing rings, heights,
 * stored bytes, non-finite coordinates and changes in the number of points. Input that can't be
 * handled is expected to end in a Failure.
 */
#include "platform/com/error.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/geometry/wkb.h"

#include <gtest/gtest.h>

#include <geos_c.h>

#include <string>

namespace vexa {
namespace {

// Takes rings in any order and direction, with no mark for which is a hole. Callers may leave out
// the repeated first corner, as square() does.
Shape polygon(std::initializer_list<std::vector<Coord>> rings) {
    Shape shape{.kind = ShapeKind::polygon};
    for (const auto& ring : rings) shape.addPart(ring);
    return shape;
}
std::vector<Coord> square(double x, double y, double size) {
    return {{x, y}, {x + size, y}, {x + size, y + size}, {x, y + size}};
}
std::vector<Coord> backwards(std::vector<Coord> ring) { return {ring.rbegin(), ring.rend()}; }

// Difficult polygons, each with the well-known text of the same area as GEOS expects it.
struct Nasty {
    const char* name;
    Shape shape;
    const char* text;
};
// Other tests use entries by index (0, 1, 2 and 4), so new ones belong at the end. The shape and
// the text of an entry must cover the same area, because only the text reaches GEOS.
const Nasty nasty[] = {
    {"square", polygon({square(0, 0, 10)}), "POLYGON((0 0,10 0,10 10,0 10,0 0))"},
    {"hole", polygon({square(0, 0, 10), square(2, 2, 4)}), "POLYGON((0 0,10 0,10 10,0 10,0 0),(2 2,6 2,6 6,2 6,2 2))"},
    {"hole that goes the same way", polygon({square(2, 2, 4), backwards(square(0, 0, 10))}),
     "POLYGON((0 0,10 0,10 10,0 10,0 0),(2 2,6 2,6 6,2 6,2 2))"},
    {"touching rings", polygon({square(0, 0, 5), square(5, 5, 5)}),
     "MULTIPOLYGON(((0 0,5 0,5 5,0 5,0 0)),((5 5,10 5,10 10,5 10,5 5)))"},
    {"island in a hole", polygon({square(0, 0, 10), square(1, 1, 8), square(3, 3, 2)}),
     "MULTIPOLYGON(((0 0,10 0,10 10,0 10,0 0),(1 1,9 1,9 9,1 9,1 1)),((3 3,5 3,5 5,3 5,3 3)))"},
    {"island that touches its hole with all corners",
     polygon({square(0, 0, 10), square(2, 2, 6), {{5, 2}, {8, 5}, {5, 8}, {2, 5}}}),
     "MULTIPOLYGON(((0 0,10 0,10 10,0 10,0 0),(2 2,8 2,8 8,2 8,2 2)),((5 2,8 5,5 8,2 5,5 2)))"},
    {"overlapping rings", polygon({square(0, 0, 6), square(3, 3, 6)}),
     "MULTIPOLYGON(((0 0,6 0,6 3,3 3,3 6,0 6,0 0)),((6 3,9 3,9 9,3 9,3 6,6 6,6 3)))"},
    {"spike", polygon({{{0, 0}, {10, 0}, {10, 5}, {5, 5}, {5, 9}, {5, 5}, {0, 5}}}),
     "POLYGON((0 0,10 0,10 5,0 5,0 0))"},
    {"sliver", polygon({{{0, 0}, {10, 0}, {10, 1e-9}, {0, 1e-9}}}), "POLYGON((0 0,10 0,10 1e-9,0 1e-9,0 0))"},
    {"empty", {.kind = ShapeKind::polygon}, "POLYGON EMPTY"},
};

TEST(Shape, RelatesAndCombinesAsGeosDoes) {
    GEOSContextHandle_t geos = GEOS_init_r();
    GEOSWKTReader* reader = GEOSWKTReader_create_r(geos);
    // Takes ownership of the geometry and destroys it, so results of GEOS calls can be passed in
    // directly. If GEOS can't compute the area, -1 remains, which no real area equals.
    const auto areaOfGeos = [&](GEOSGeometry* geometry) {
        double area = -1;
        GEOSArea_r(geos, geometry, &area);
        GEOSGeom_destroy_r(geos, geometry);
        return area;
    };
    // Pairs run in both orders and include each polygon with itself, so one-sided operations such
    // as difference, contains and within are tested from either side.
    for (const Nasty& a : nasty)
        for (const Nasty& b : nasty) {
            SCOPED_TRACE(std::string(a.name) + " and " + b.name);
            GEOSGeometry *first = GEOSWKTReader_read_r(geos, reader, a.text),
                         *second = GEOSWKTReader_read_r(geos, reader, b.text);
            // Only areas are compared, as the two libraries may start rings at different vertices
            // or order parts differently. For "square" and "hole" both sides should give 84.
            EXPECT_DOUBLE_EQ(areaOf(intersectionOf(a.shape, b.shape)),
                             areaOfGeos(GEOSIntersection_r(geos, first, second)));
            EXPECT_DOUBLE_EQ(areaOf(unionOf(a.shape, b.shape)), areaOfGeos(GEOSUnion_r(geos, first, second)));
            EXPECT_DOUBLE_EQ(areaOf(differenceOf(a.shape, b.shape)), areaOfGeos(GEOSDifference_r(geos, first, second)));
            // GEOS predicates return 2 on an exception, hence the comparison with 1 instead of a
            // conversion to bool.
            EXPECT_EQ(isRelated(a.shape, Relation::contains, b.shape), GEOSContains_r(geos, first, second) == 1);
            EXPECT_EQ(isRelated(a.shape, Relation::touches, b.shape), GEOSTouches_r(geos, first, second) == 1);
            EXPECT_EQ(isRelated(a.shape, Relation::within, b.shape), GEOSWithin_r(geos, first, second) == 1);
            EXPECT_EQ(isRelated(a.shape, Relation::crosses, b.shape), GEOSCrosses_r(geos, first, second) == 1);
            EXPECT_EQ(isRelated(a.shape, Relation::overlaps, b.shape), GEOSOverlaps_r(geos, first, second) == 1);
            EXPECT_EQ(isRelated(a.shape, Relation::disjoint, b.shape), GEOSDisjoint_r(geos, first, second) == 1);
            // The pattern demands that the interiors meet and that each shape has interior outside
            // the other, which for two areas means overlapping.
            EXPECT_EQ(isRelated(a.shape, "T*T***T**", b.shape),
                      GEOSRelatePattern_r(geos, first, second, "T*T***T**") == 1);
            // The same question as disjoint, wrapped in a RELATE call: neither interiors nor
            // boundaries may meet in any combination.
            EXPECT_EQ(isRelated(a.shape, "RELATE(G1, G2, 'FF*FF****')", b.shape),
                      GEOSDisjoint_r(geos, first, second) == 1);
            EXPECT_EQ(PreparedShape(a.shape).isRelated(Relation::intersects, b.shape),
                      GEOSIntersects_r(geos, first, second) == 1);
            // The overlay results are already gone through areaOfGeos; the two inputs are still
            // owned here.
            GEOSGeom_destroy_r(geos, first);
            GEOSGeom_destroy_r(geos, second);
        }
    // The reader was made in this context, so it has to go before the context does.
    GEOSWKTReader_destroy_r(geos, reader);
    GEOS_finish_r(geos);
    EXPECT_THROW(isRelated(nasty[0].shape, "T*T***T*; DROP", nasty[1].shape), Failure);
    // The extents of a point and of two lines.
    for (const Box2& flat : {Box2{5, 5, 5, 5}, {2, 5, 8, 5}, {5, 2, 5, 8}})
        EXPECT_TRUE(isRelated(polygonOf({0, 0, 10, 10}), Relation::contains, polygonOf(flat)));
}

TEST(Shape, MeasuresWithHoles) {
    // 100 - 16 = 84, whichever ring comes first. The island counts again: 100 - 64 + 4 = 40.
    EXPECT_DOUBLE_EQ(areaOf(nasty[1].shape), 84);
    EXPECT_DOUBLE_EQ(areaOf(nasty[2].shape), 84);
    EXPECT_DOUBLE_EQ(areaOf(nasty[4].shape), 40);
    // Vertices of holes and neighbours that touch an edge may lie slightly beyond it after a projection.
    EXPECT_NEAR(areaOf(polygon({square(0, 0, 10), {{5, -1e-9}, {7, 3}, {3, 3}}})), 94, 1e-6);
    // The triangle's tip reaches 1e-9 into the square, yet its 4 * 3 / 2 = 6 must be added as a
    // neighbour's area, not subtracted as a hole's.
    EXPECT_NEAR(areaOf(polygon({square(0, 0, 10), {{10 - 1e-9, 5}, {13, 7}, {13, 3}}})), 106, 1e-6);
    // The outlines of holes count, closing edges included: 40 + 16.
    EXPECT_DOUBLE_EQ(lengthOf(nasty[1].shape), 56);
    // The hole, centred on x = 4, pulls with negative weight: (500 - 64) / 84 is about 5.19, right
    // of the middle.
    EXPECT_NEAR(centroidOf(nasty[1].shape).x, (100 * 5 - 16 * 4) / 84.0, 1e-12);
    EXPECT_EQ(centroidOf({.kind = ShapeKind::multipoint, .points = {{0, 0}, {4, 2}}}), (Coord{2, 1}));
    // Coordinates far from the origin keep their precision.
    EXPECT_DOUBLE_EQ(areaOf(polygon({square(5e6, 6e6, 1)})), 1);
    EXPECT_TRUE(containsPoint(nasty[1].shape, {1, 1}));
    EXPECT_FALSE(containsPoint(nasty[1].shape, {3, 3}));
}

TEST(Shape, PutsCrossingRingsRight) {
    // The edges cross at (5, 5). The two triangles of 25 run in opposite directions, so a plain
    // signed sum would be 0 instead of 50.
    const Shape bowTie = polygon({{{0, 0}, {10, 10}, {10, 0}, {0, 10}}});
    EXPECT_FALSE(isSimple(bowTie));
    const Shape simple = madeSimple(bowTie);
    EXPECT_DOUBLE_EQ(areaOf(simple), 50);
    EXPECT_TRUE(isSimple(simple));
    // Pins the direction of outer rings after the repair: their signed area is negative.
    EXPECT_LT(signedArea(simple.part(0)), 0);
    const auto star = [](int64_t corners) {  // a star polygon, in which each edge skips almost half of the corners
        std::vector<Coord> ring;
        // Runs to corners inclusive, where the remainder is 0 again, so the ring closes exactly on
        // its first point. The product reaches 100,001 * 50,000, about five billion, which needs
        // 64 bits.
        for (int64_t i = 0; i <= corners; ++i) {
            const double angle =
                2 * M_PI * static_cast<double>(i * (corners / 2) % corners) / static_cast<double>(corners);
            ring.push_back({100 * std::cos(angle), 100 * std::sin(angle)});
        }
        return polygon({ring});
    };
    EXPECT_NEAR(areaOf(unionOf(star(101), star(101))), 8962.793, 0.001);  // every second face
    EXPECT_THROW(madeSimple(star(100'001)), Failure);                     // five billion crossings
    // An overlay with a window ignores most points outside of it.
    const Shape many = madeSimple(star(101)), window = polygonOf({70, -30, 99, 40});
    // 101 corners give 101 * 49 = 4949 crossings, which become vertices. Without that many points,
    // the window would have little to ignore.
    ASSERT_GT(many.points.size(), 1000u);
    EXPECT_NEAR(areaOf(intersectionOf(many, window)), areaOf(many) - areaOf(differenceOf(many, window)), 1e-6);
    // Rules out an empty intersection, with which the line above would hold trivially.
    EXPECT_GT(areaOf(intersectionOf(many, window)), 100);
    EXPECT_NEAR(areaOf(bufferOf(pointShape({1, 1}), 2)), 12.56, 0.1);
    // Four corners and the repeated first one; the crossing at (5, 5) lies inside the hull.
    EXPECT_EQ(convexHullOf(simple).points.size(), 5u);
    EXPECT_EQ(unionOf(pointShape({1, 1}), pointShape({2, 2})).kind, ShapeKind::multipoint);
}

TEST(Shape, KeepsItsHeightsWhenItIsCut) {
    const Shape slope{.kind = ShapeKind::line, .points = {{0, 0}, {10, 0}}, .z = {0, 100}, .parts = {0}};
    // The cut at x = 5 is halfway along the slope, so the new end gets height 50, while the old
    // end at x = 10 keeps 100.
    const Shape piece = intersectionOf(slope, polygonOf({5, -1, 20, 1}));
    ASSERT_EQ(piece.z.size(), 2u);
    EXPECT_EQ(heightsOf(piece), std::pair(50.0, 100.0));
    Shape roof = polygonOf({0, 0, 10, 10});
    roof.z = {0, 0, 100, 100, 0};
    EXPECT_EQ(heightsOf(madeSimple(roof)), std::pair(0.0, 100.0));
    EXPECT_EQ(heightsOf(differenceOf(roof, polygonOf({0, 0, 5, 10}))).second, 100);
}

TEST(Shape, RefusesStoredPartsOfAnotherKind) {
    std::vector<uint8_t> bytes = toWkb({.kind = ShapeKind::multipoint, .points = {{1, 2}}});
    // Shows that the bytes are readable before the change, so the failure below comes from the
    // type alone.
    EXPECT_EQ(fromWkb(bytes).points.size(), 1u);
    bytes[1] = 6;  // changes the geometry type to multipolygon
    EXPECT_THROW(fromWkb(bytes), Failure);
}

TEST(Shape, LeavesEndlessPointsOut) {
    const double endless = std::numeric_limits<double>::infinity(), nan = std::nan("");
    const Shape box = polygonOf({2, 2, 5, 5});
    for (const double wrong : {endless, -endless, nan}) {
        // Without its two wrong points this is the square from 0 to 10, which holds the whole box
        // of 3 * 3 = 9.
        const Shape ring = polygon({{{wrong, 0}, {0, 0}, {0, 10}, {10, 10}, {10, wrong}, {10, 0}}});
        EXPECT_DOUBLE_EQ(areaOf(intersectionOf(ring, box)), 9);
        EXPECT_TRUE(isRelated(ring, Relation::contains, box));
        EXPECT_EQ(intersectionOf({.kind = ShapeKind::multipoint, .points = {{3, 3}, {wrong, 3}}}, box).points,
                  (std::vector<Coord>{{3, 3}}));
        EXPECT_TRUE(isSimple(polygonOf({0, 0, 1, 1})) && !isSimple(ring));
        EXPECT_THROW(bufferOf(box, wrong), Failure);
    }
}

TEST(Shape, GetsMoreOrFewerPoints) {
    Shape line{.kind = ShapeKind::line, .points = {{0, 0}, {10, 0}, {10, 1}}, .z = {0, 100, 100}, .parts = {0}};
    // The edge of length 10 needs four pieces of 2.5 to stay within 3, which adds three points;
    // the edge of length 1 stays whole. That makes 3 + 3 = 6.
    const Shape dense = densified(line, 3);
    ASSERT_EQ(dense.points.size(), 6u);
    EXPECT_EQ(dense.points[1], (Coord{2.5, 0}));
    EXPECT_EQ(dense.z[1], 25);
    line.z = {NAN, 100, NAN};
    // Point 1 lies between an unknown height and 100, and point 5 is the line's own end without a
    // height. Neither may get an invented number.
    for (const size_t point : {1u, 5u}) EXPECT_TRUE(std::isnan(densified(line, 3).z[point])) << "nobody knows it";
    // The added points lie on the straight edge, so even a tiny tolerance removes them and leaves
    // the original three.
    EXPECT_EQ(generalized(dense, 0.01).points, line.points);
    const Shape round = bufferOf(pointShape({0, 0}), 100);
    const Shape fewer = generalized(round, 5);
    EXPECT_LT(fewer.points.size(), round.points.size() / 2);
    EXPECT_GT(areaOf(fewer), 0.85 * areaOf(round));
    EXPECT_THROW(densified(line, 0), Failure);
    // Moving the sides in by 200 would turn the extent of about -100 to 100 inside out; the result
    // must be the empty box instead.
    EXPECT_EQ(extentOf(round).grown(-200, 0), Box2{});
}

}  // namespace
}  // namespace vexa

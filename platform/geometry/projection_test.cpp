/*
 * Checks projections, datum changes, cell sizes, spatial references and geodesic distances against
 * independent values: pipelines written out by hand, lengths and angles known from geometry, or a
 * way there and back. The projection tests build two references from EPSG codes or text, make a
 * projection between them and send points, boxes or shapes through it. The tests share constants
 * but no state that changes, so their order doesn't matter. The results depend on the installed
 * grids: the table of pairs needs several to be present, while the tests of missing
 * transformations need others to be absent.
 */
#include "platform/com/error.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/proj_context.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/transformation.h"

#include <gtest/gtest.h>

#include <numbers>
#include <thread>

namespace vexa {
namespace {

// Both are passed as the vertical part of a reference. 5773 is the EPSG code of heights above the
// EGM96 geoid, and a 0 in the same place means no heights.
constexpr int heights = SpatialReference::ellipsoidalHeights, egm96 = 5773;

// Each case compares a projection with an explicit PROJ pipeline, from degrees or metres in the order x, y, z.
struct Pair {
    const char* name;
    int from, fromHeights, to, toHeights;
    Coord place;
    double z;
    // PROJ calculates angles in radians, so a pipeline that starts or ends in degrees needs a
    // unitconvert step there.
    const char* pipeline;
    // Applies to x and y in units of the target, so the default is a micrometre on a map in
    // metres. Rows that end in degrees set 1e-9, about a tenth of a millimetre on the ground. The
    // default would let through errors of 11 cm there.
    double tolerance = 1e-6;
};
// Rows with +grids need that file to be installed, or their pipeline can't serve as the measure.
// In the British row, push and pop of v_3 put the height aside during the Helmert step, which
// would change it otherwise. The row with 357.5 degrees stands for 2.5 degrees west, in UTM zone
// 30.
const Pair pairs[] = {
    {"UTM",
     4326,
     0,
     32633,
     0,
     {14.2, 51.5},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=utm +zone=33 +ellps=WGS84"},
    {"web",
     4326,
     0,
     3857,
     0,
     {-70, -33},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=webmerc"},
    {"polar",
     4326,
     0,
     3031,
     0,
     {120, -80},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=stere +lat_0=-90 +lat_ts=-71 "
     "+ellps=WGS84"},
    {"Lambert",
     4171,
     0,
     2154,
     0,
     {2.35, 48.85},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad "
     "+step +proj=lcc +lat_0=46.5 +lon_0=3 +lat_1=49 +lat_2=44 +x_0=700000 +y_0=6600000 +ellps=GRS80"},
    {"feet",
     4269,
     0,
     2263,
     0,
     {-74, 40.7},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=lcc +lat_0=40.1666666666667 +lon_0=-74 "
     "+lat_1=41.0333333333333 +lat_2=40.6666666666667 +x_0=300000 +y_0=0 +ellps=GRS80 +step +proj=unitconvert +xy_in=m "
     "+xy_out=us-ft"},
    {"datum by grid, Germany",
     4314,
     0,
     4258,
     0,
     {10, 50},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=hgridshift +grids=BETA2007.gsb "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg",
     1e-9},
    {"datum by grid, France",
     4275,
     0,
     4171,
     0,
     {2.35, 48.85},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=hgridshift +grids=ntf_r93.gsb "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg",
     1e-9},
    {"datum by grid, New Zealand",
     4272,
     0,
     4167,
     0,
     {172.6, -43.5},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=hgridshift +grids=nzgd2kgrid0005.gsb "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg",
     1e-9},
    {"datum by seven parameters, Britain",
     27700,
     0,
     4326,
     0,
     {530000, 180000},
     0,
     "+proj=pipeline +step +inv +proj=tmerc +lat_0=49 +lon_0=-2 +k=0.9996012717 +x_0=400000 +y_0=-100000 +ellps=airy "
     "+step +proj=push +v_3 "
     "+step +proj=cart +ellps=airy +step +proj=helmert +x=446.448 +y=-125.157 +z=542.06 +rx=0.15 +ry=0.247 +rz=0.842 "
     "+s=-20.489 "
     "+convention=position_vector +step +inv +proj=cart +ellps=WGS84 +step +proj=pop +v_3 +step +proj=unitconvert "
     "+xy_in=rad +xy_out=deg",
     1e-9},
    {"longitudes from 0 to 360",
     4326,
     0,
     32630,
     0,
     {357.5, 51.5},
     0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=utm +zone=30 +ellps=WGS84"},
    {"heights above the geoid",
     4326,
     egm96,
     4326,
     heights,
     {10, 50},
     100,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=vgridshift +grids=egm96_15.gtx "
     "+multiplier=1 "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg",
     1e-9},
    {"heights while projecting",
     32632,
     heights,
     4326,
     egm96,
     {500000, 5538630},
     300,
     "+proj=pipeline +step +inv +proj=utm +zone=32 +ellps=WGS84 +step +inv +proj=vgridshift +grids=egm96_15.gtx "
     "+multiplier=1 "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg",
     1e-9},
};

TEST(Projection, AgreesWithPlainPipelinesBothWays) {
    for (const Pair& pair : pairs) {
        SCOPED_TRACE(pair.name);
        const Projection projection(SpatialReference::fromCode(pair.from, pair.fromHeights),
                                    SpatialReference::fromCode(pair.to, pair.toHeights));
        const PjPtr pipeline(proj_create(projContext(), pair.pipeline));
        ASSERT_TRUE(pipeline) << projError();
        // The expected value comes from the untouched start, before the projection overwrites its
        // own copy in place.
        const PJ_COORD expected = proj_trans(pipeline.get(), PJ_FWD, proj_coord(pair.place.x, pair.place.y, pair.z, 0));
        Coord point = pair.place;
        double z = pair.z;
        projection.apply(std::span(&point, 1), &z);
        EXPECT_NEAR(point.x, expected.xyz.x, pair.tolerance);
        EXPECT_NEAR(point.y, expected.xyz.y, pair.tolerance);
        EXPECT_NEAR(z, expected.xyz.z, 1e-4);
        // Sends the result of the first call back, not the expected value, so this checks that the
        // two directions undo each other.
        projection.apply(std::span(&point, 1), &z, TransformReverse);
        // A y beyond 90 can't be a latitude, so the row starts in metres and 2 mm are allowed.
        // Otherwise the limit is 1e-7 degrees, about a centimetre.
        const double near = std::fabs(pair.place.y) > 90 ? 2e-3 : 1e-7;
        // Longitudes may return a whole turn away: 357.5 comes back as -2.5, the difference is
        // -360, and its remainder is 0.
        EXPECT_NEAR(std::remainder(point.x - pair.place.x, 360), 0, near);
        EXPECT_NEAR(point.y, pair.place.y, near);
        EXPECT_NEAR(z, pair.z, 1e-4);
    }
}

TEST(Projection, GoesOnWithoutAShiftWhereNoneCanBeHad) {
    const SpatialReference world = SpatialReference::fromCode(4326);
    // An ellipsoid without a datum, China's system and the sphere of weather models; then systems whose operations need
    // a date, or grids that aren't installed.
    for (const char* text : {"EPSG:4001", "EPSG:4555", "+proj=longlat +R=6371229 +no_defs +type=crs", "EPSG:8252",
                             "EPSG:9474", "EPSG:4122", "EPSG:8240"}) {
        // The place must come out as it went in. A guessed shift between the ellipsoids would move
        // it by far more than 1e-9 degrees.
        const Coord place = Projection(SpatialReference::fromText(text), world).apply({110, 35});
        EXPECT_NEAR(place.x, 110, 1e-9) << text;
        EXPECT_NEAR(place.y, 35, 1e-9) << text;
        // Even without a usable shift, the search has to return a transformation that knows its
        // source, not an empty one.
        EXPECT_TRUE(DatumTransformation::findBest(SpatialReference::fromText(text), world).source().isKnown()) << text;
    }
    // Missing datum shifts must not stop the map projection itself from being undone. On this
    // sphere, latitude is y / R = 5559752.598 / 6371007.181 = 0.87266 radians, or 50 degrees.
    // Longitude is x / (R cos 50) = 0.27153 radians, or 15.557 degrees.
    const SpatialReference modis = SpatialReference::fromText("+proj=sinu +R=6371007.181 +units=m +type=crs");
    const Coord place = Projection(modis, world).apply({1111950.52, 5559752.598});  // the corner of a tile
    EXPECT_NEAR(place.x, 15.557238, 1e-6);
    EXPECT_NEAR(place.y, 50, 1e-6);
    // Longitudes and latitudes may be kept as they are, but between geoid and ellipsoid the
    // heights differ by up to about a hundred metres, so this pair has to fail.
    EXPECT_THROW(Projection(SpatialReference::fromCode(4001, egm96), SpatialReference::fromCode(4326, heights)),
                 Failure)
        << "heights aren't guessed";
}

TEST(Projection, NeverPassesOverADatumInSilence) {
    // An unknown reference could mean any place, so it can't be projected to a known one. Two
    // unknown references count as equal, and the last line of this test expects an identity for
    // them.
    EXPECT_THROW(Projection(SpatialReference(), SpatialReference::fromCode(4326)), Failure);
    // The grid of this geoid (3855) isn't installed.
    try {
        // The horizontal system is the same on both sides, so nothing but the heights can make
        // this fail.
        Projection(SpatialReference::fromCode(4326, 3855), SpatialReference::fromCode(4326, heights));
        ADD_FAILURE() << "heights were taken over";
    } catch (const Failure& reason) {
        // The message has to name the vertical systems too. Without them, it would speak of a way
        // from WGS 84 to WGS 84.
        EXPECT_EQ(reason.text(),
                  "There is no transformation from WGS 84 + EGM2008 height to WGS 84 + ellipsoidal "
                  "height with the grids that are installed.");
    }
    // Going from one geoid to another needs the grids of both, so the installed EGM96 grid alone
    // doesn't help.
    EXPECT_THROW(Projection(SpatialReference::fromCode(32633, 3855), SpatialReference::fromCode(4326, egm96)), Failure);
    EXPECT_TRUE(Projection(SpatialReference(), SpatialReference()).isIdentity());
}

TEST(Projection, ServesArraysAndThreads) {
    // One object, made in this thread, serves four others at the same time. PROJ operations must
    // not be shared between threads that run at once, so the projection has to give each thread
    // its own.
    const Projection projection(SpatialReference::fromCode(4326), SpatialReference::fromCode(32633));
    // 15 degrees is the middle of zone 33, so x is 500000. The threads must reach exactly this
    // number, without a tolerance, through the overload for separate arrays.
    const Coord one = projection.apply({15, 50});
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            std::vector<double> x(250000, 15), y(250000, 50);
            x[7] = 1e9;  // a point that can't be projected doesn't affect others
            projection.apply(x.data(), y.data(), nullptr, x.size());
            EXPECT_TRUE(std::isnan(x[7]) && std::isnan(y[7]));
            // Not-a-number equals nothing, itself included, so the lost point is replaced before
            // the whole array is compared.
            x[7] = one.x;
            EXPECT_TRUE(std::all_of(x.begin(), x.end(), [&](double v) { return v == one.x; }));
        });
    for (auto& thread : threads) thread.join();
    Coord nowhere{1e9, 50};
    // A height that isn't zero shows whether the projection really overwrites it when the place is
    // lost.
    double z = 5;
    projection.apply(std::span(&nowhere, 1), &z);
    EXPECT_TRUE(std::isnan(z)) << "a place that is lost has no height: " << z;
}

TEST(Projection, FollowsBentEdges) {
    const Projection projection(SpatialReference::fromCode(4326), SpatialReference::fromCode(3035));
    const Shape area = polygonOf({0, 50, 20, 60});
    const Shape bent = projected(area, projection);
    // The box has four corners, so more than 20 points prove that the edges were divided before
    // they were projected.
    EXPECT_GT(bent.points.size(), 20u);
    const Box2 extent = projected(Box2{0, 50, 20, 60}, projection);
    // The lowest point of the projected parallel is in its middle.
    EXPECT_NEAR(extent.yMin, projection.apply({10, 50}).y, 1);
    // The divided outline and the box are measured in different ways, so a metre of play is left
    // between them.
    EXPECT_TRUE(extent.grown(1, 1).contains({extentOf(bent).xMin, extentOf(bent).yMin}));
    // On a polar map, this ring reaches farthest between the places at which its edge is measured.
    const Projection polar(SpatialReference::fromCode(4326), SpatialReference::fromCode(3413));
    // The map's middle meridian is 45 degrees west, which points straight down. The meridian of 45
    // degrees east therefore runs along the x axis, and its x at latitude 65 is the radius of the
    // ring. All four sides must lie that far from the pole.
    const Box2 ring = projected(Box2{-180, 65, 180, 80}, polar);
    for (const double side : {-ring.xMin, -ring.yMin, ring.xMax, ring.yMax})
        EXPECT_NEAR(side, polar.apply({45, 65}).x, 10);
    // A Mercator map of the Antarctic doesn't go on almost to the pole, which is infinitely far away.
    const Projection mercator(SpatialReference::fromCode(3031), SpatialReference::fromCode(3857));
    EXPECT_GT(projected(Box2{-3'950'000, -3'950'000, 3'950'000, 4'350'000}, mercator).yMin, -3e7);
    // A point far beside its UTM zone has an extent, too.
    const Projection zone(SpatialReference::fromCode(4326), SpatialReference::fromCode(32633));
    // This box has no width or height and lies ten degrees from the zone's middle meridian at 15.
    // It must neither count as empty nor be dropped as lying outside the area of use.
    EXPECT_NEAR(projected(Box2{5, 50, 5, 50}, zone).xMin, zone.apply({5, 50}).x, 1e-6);
    double width = 0.001, height = 0.001;
    // At 50 degrees, a thousandth of a degree is 71.7 m from west to east and 111.2 m from south
    // to north. UTM's scale of 0.9996 in the middle of the zone takes off a little more.
    ASSERT_TRUE(ProjectCellSize(width, height, SpatialReference::fromCode(4326), SpatialReference::fromCode(32633),
                                {14, 49, 16, 51}));
    EXPECT_NEAR(width, 71.6, 0.3);
    EXPECT_NEAR(height, 111.2, 0.3);
    // An unknown reference makes this function return false, where the constructor of a projection
    // would throw.
    EXPECT_FALSE(ProjectCellSize(width, height, SpatialReference(), SpatialReference::fromCode(4326)));
}

// Areas that cross the date line or contain a pole stay in one piece.
TEST(Projection, KeepsAreasWhole) {
    const SpatialReference degrees = SpatialReference::fromCode(4326), north = SpatialReference::fromCode(3413);
    const Projection zoneOne(SpatialReference::fromCode(32601), degrees);
    const Box2 strip{200000, 6000000, 400000, 6010000};  // from 178 east to 179 west
    const Box2 degreesOfStrip = projected(strip, zoneOne);
    // At 54 degrees north, a degree of longitude is about 65 km long, so the 200 km of the strip
    // span some 3 degrees. A box that was torn at the date line would be almost 360 wide.
    EXPECT_NEAR(degreesOfStrip.width(), 3.05, 0.05);
    EXPECT_GT(degreesOfStrip.xMax, 180);
    // By default longitudes begin at -180, so the date line cuts the strip in two. When they begin
    // at 0, the line lies in the middle of the range and the strip stays whole. Cutting must
    // neither lose nor add area.
    const Shape parts = projected(polygonOf(strip), zoneOne), whole = projected(polygonOf(strip), zoneOne, 0);
    EXPECT_EQ(parts.partCount(), 2u);
    EXPECT_EQ(whole.partCount(), 1u);
    EXPECT_NEAR(areaOf(parts), areaOf(whole), 1e-9);
    EXPECT_NEAR(extentOf(whole).width(), degreesOfStrip.width(), 1e-3);

    // The pole is inside the square but on none of its edges, so projecting the outline alone
    // would end near 81 degrees. The result must reach exactly 90 and contain places on opposite
    // sides of the pole.
    const Shape cap = projected(polygonOf({-1e6, -1e6, 1e6, 1e6}), Projection(north, degrees));
    EXPECT_EQ(extentOf(cap).yMax, 90);
    EXPECT_TRUE(containsPoint(cap, {-45, 88}) && containsPoint(cap, {135, 82}) && !containsPoint(cap, {0, 70}));
    // Here the pole isn't in the middle of the box, so it can't be found by testing the centre.
    EXPECT_EQ(projected(Box2{-1e6, -1e6, 1.5e6, 1e6}, Projection(north, degrees)).yMax, 90);

    // Near 1e300, neighbouring doubles are much farther apart than 360, so adding or taking away
    // turns changes nothing. The call must throw instead of searching on or returning a wrong
    // place.
    EXPECT_THROW(folded(polygonOf({-1e300, 0, 1e300, 1}), -180), Failure) << "no number of turns is enough";

    const Box2 world{-180, -90, 180, 90};
    // A datum shift may push the edges at 180 degrees across the date line. If one of them then
    // jumped to the other end, the world would shrink to a narrow strip.
    for (const int datum : {4269, 4267}) {
        EXPECT_NEAR(projected(world, Projection(degrees, SpatialReference::fromCode(datum))).width(), 360, 0.01);
        EXPECT_NEAR(areaOf(projected(polygonOf(world), Projection(degrees, SpatialReference::fromCode(datum)))),
                    360 * 180, 10);
    }
    // The areas end exactly at Web Mercator's cut. With another datum, the shift moves their edges by some metres.
    const Box2 inhabited{-180, -80, 180, 80};
    for (const int datum : {4326, 4322, 4230, 4267}) {
        const Projection toWeb(SpatialReference::fromCode(datum), SpatialReference::fromCode(3857));
        // 20037508.34 is half the width of Web Mercator, pi times 6378137. The 200 m leave room
        // for the datum shift.
        EXPECT_NEAR(projected(inhabited, toWeb).width(), 2 * 20037508.34, 200) << datum;
        EXPECT_NEAR(extentOf(projected(polygonOf(inhabited), toWeb)).width(), 2 * 20037508.34, 200) << datum;
        // 15538711 is the y of 80 degrees in Web Mercator. The tolerance is less than a thousandth
        // of the area, so a missing strip or a part counted twice would be noticed.
        EXPECT_NEAR(areaOf(projected(polygonOf(inhabited), toWeb)), 2 * 20037508.34 * 2 * 15538711, 1e12) << datum;
        // The east edge lies on the cut itself. If it appeared at the west end, the box would span
        // nearly the whole map instead of 15 degrees, which are 1670 km.
        const Box2 islands = projected(Box2{165, -50, 180, -30}, toWeb);
        EXPECT_NEAR(islands.width(), 15 * 111319.5, 2000) << datum;
    }
}

// The date line or a pole may run through the middle of the area.
TEST(Projection, MeasuresCellsWhereTheyAreWhole) {
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    double width = 1, height = 1;
    // The middle of this extent is 180, 0, exactly where Web Mercator is cut. A cell measured
    // across the cut would seem as wide as the map.
    ASSERT_TRUE(ProjectCellSize(width, height, degrees, SpatialReference::fromCode(3857), {0, -60, 360, 60}));
    EXPECT_NEAR(width, 111319, 1);
    width = height = 1;
    ASSERT_TRUE(ProjectCellSize(width, height, degrees, SpatialReference::fromCode(32633), {0, -90, 360, 90}));
    EXPECT_LT(height, 1e6) << "the far side of the earth tells nothing";
    width = height = 30000;
    // The middle is the pole, where a cell's width in degrees of longitude has no limit. The 30 km
    // are about 0.27 degrees of latitude, so the bounds leave room for a moderate stretch and no
    // more.
    ASSERT_TRUE(ProjectCellSize(width, height, SpatialReference::fromCode(3413), degrees, {-3e6, -3e6, 3e6, 3e6}));
    EXPECT_LT(std::max(width, height), 1.5);
    EXPECT_GT(std::min(width, height), 0.2);

    // Without an extent, cells are measured in the middle of the map, also if it shows the whole earth.
    for (const int map : {3857, 3832}) {
        // 3857 is cut at the date line, while 3832 has its middle at 150 degrees east and runs
        // across it. Both must give the length of a degree at the equator.
        width = height = 1;
        ASSERT_TRUE(ProjectCellSize(width, height, degrees, SpatialReference::fromCode(map)));
        EXPECT_NEAR(width, 111319, 1) << map;
    }
    // Maps that users have defined are measured around the origin of their projection, wherever 0, 0 lies.
    for (const char* map : {"+proj=tmerc +lon_0=150", "+proj=utm +zone=33 +south", "+proj=stere +lat_0=-90 +lat_ts=-75",
                            "+proj=laea +lat_0=52 +lon_0=10 +x_0=4321000 +y_0=3210000"}) {
        width = height = 100;
        const SpatialReference own = SpatialReference::fromText(std::string(map) + " +datum=WGS84 +type=crs");
        ASSERT_TRUE(ProjectCellSize(width, height, own, degrees));
        // 100 m are 0.0009 degrees of latitude. With +south, the equator has a y of 10000000, so a
        // cell measured at 0, 0 would lie close to the south pole.
        EXPECT_NEAR(height, 0.0009, 1e-5) << map;
    }
    width = height = 100;
    const SpatialReference earth = SpatialReference::fromText("+proj=eqc +R=6371007 +type=crs");
    // The source covers the whole earth but the target a small part, so the cell has to be
    // measured where the target is valid. The equidistant map keeps lengths from south to north,
    // hence the 100 m. Widths are stretched there and aren't tested.
    ASSERT_TRUE(ProjectCellSize(width, height, earth, SpatialReference::fromCode(2193)));
    EXPECT_NEAR(height, 100, 1) << "measured in New Zealand";
}

// The cell size must not depend on where in the area the pole lies.
TEST(Projection, MeasuresCellsAroundPolesAlike) {
    const struct {
        const char* name;
        int from, to;
        double cell;
        Box2 extent;
        // The smaller side must exceed the first and the larger side stay below the second. For
        // example, 1000 m near the equator are 0.00898 degrees, between 0.0089 and 0.0092. The
        // first three rows move the pole within squares of the same size and keep the same bounds.
        double least, most;
    } cases[] = {
        {"pole in the middle", 3413, 4326, 30000, {-3e6, -3e6, 3e6, 3e6}, 0.4, 1.1},
        {"beside it", 3413, 4326, 30000, {-2.9e6, -3.2e6, 3.1e6, 2.8e6}, 0.4, 1.1},
        {"in a quarter", 3413, 4326, 30000, {-1.5e6, -1.5e6, 4.5e6, 4.5e6}, 0.4, 1.1},
        {"close to a side", 3413, 4326, 30000, {-0.1e6, -3e6, 5.9e6, 3e6}, 0.3, 1.1},
        {"the other pole", 3031, 4326, 30000, {-1.5e6, -1.5e6, 4.5e6, 4.5e6}, 0.4, 1.1},
        {"torn where longitudes end", 4326, 3857, 1, {0, -60, 360, 60}, 111319, 111322},
        {"across the date line", 32601, 4326, 1000, {1e5, 0, 2.5e5, 2e5}, 0.0089, 0.0092},
        {"anywhere in a map of the world", 3857, 4326, 100, {}, 0.00089, 0.0009},
        {"anywhere in a map across the date line", 2193, 4326, 1000, {}, 0.0089, 0.0125},
        {"in a small part of the world", 3857, 2193, 100, {}, 70, 80},
    };
    for (const auto& one : cases) {
        double width = one.cell, height = one.cell;
        // An empty extent, as in the last rows, leaves the choice of the place to the area of use
        // of the references.
        ASSERT_TRUE(ProjectCellSize(width, height, SpatialReference::fromCode(one.from),
                                    SpatialReference::fromCode(one.to), one.extent));
        EXPECT_GT(std::min(width, height), one.least) << one.name;
        EXPECT_LT(std::max(width, height), one.most) << one.name;
    }
}

// Tiles of ten degrees at the edge of the sinusoidal map, which are only partly on the earth. Their cells are sheared,
// or only a corner is valid.
TEST(Projection, MeasuresCellsAtTheOutlineOfTheMap) {
    const SpatialReference degrees = SpatialReference::fromCode(4326),
                           sinusoidal = SpatialReference::fromText("+proj=sinu +R=6371007.181 +units=m +type=crs");
    // Ten degrees along the equator, pi / 18 times the radius, or 1111950 m.
    const double tile = 6371007.181 * std::numbers::pi / 18;
    for (const int column : {-4, -3, -2, 1, 2, 3})
        for (const int row : {-9, 8}) {
            double width = tile / 240, height = width;
            ASSERT_TRUE(ProjectCellSize(width, height, sinusoidal, degrees,
                                        {column * tile, row * tile, (column + 1) * tile, (row + 1) * tile}));
            // The expected width is that of a cell at the equator, 10 / 240 = 0.0417 degrees,
            // although the same metres span 0.24 degrees of longitude at latitude 80.
            EXPECT_NEAR(width, 10.0 / 240, 0.001) << column << ", " << row;
            EXPECT_NEAR(height, 10.0 / 240, 0.001) << column << ", " << row;
        }
}

// In a satellite's view, the earth's edge lies between the points of the sample grid.
TEST(Projection, ReachesTheRimOfTheEarth) {
    const SpatialReference degrees = SpatialReference::fromCode(4326),
                           seen = SpatialReference::fromText(
                               "+proj=geos +h=35785831 +lon_0=0 +ellps=GRS80 +units=m +type=crs");
    const Box2 disc = projected(Box2{-5570248, -5570248, 5570248, 5570248}, Projection(seen, degrees));
    // From 42164 km above the earth's centre, the horizon lies where the cosine is 6378 / 42164,
    // about 81 degrees from the point below the satellite. Taking the last valid sample inside the
    // disc would give less.
    EXPECT_NEAR(disc.xMin, -81.2, 0.2);
    EXPECT_NEAR(disc.xMax, 81.2, 0.2);
    EXPECT_NEAR(disc.yMin, -81.2, 0.2);
    EXPECT_NEAR(disc.yMax, 81.2, 0.2);

    // A satellite above the Pacific sees areas on both sides of the date line, where the target map is cut.
    const SpatialReference pacific =
        SpatialReference::fromText("+proj=geos +h=35785831 +lon_0=-137 +ellps=GRS80 +units=m +type=crs");
    // The view reaches 81 degrees to both sides of -137, so in the west it passes -180 and goes on
    // to about 142 east. The box must therefore touch both ends of the map.
    const Box2 both =
        projected(Box2{-5570248, -5570248, 5570248, 5570248}, Projection(pacific, SpatialReference::fromCode(3857)));
    EXPECT_NEAR(both.xMin, -20037508, 10);
    EXPECT_NEAR(both.xMax, 20037508, 10);

    // An image at 180 degrees appears at both ends of Web Mercator, with any datum.
    for (const auto& [code, box, latitude] : {std::tuple(32660, Box2{727300, 5198000, 729300, 5200000}, 46.93),
                                              {3460, {2132000, 3999000, 2134000, 4001000}, -17.0}}) {
        const Shape seenTwice =
            projected(polygonOf(box), Projection(SpatialReference::fromCode(code), SpatialReference::fromCode(3857)));
        EXPECT_EQ(seenTwice.partCount(), 2u);
        // Web Mercator stretches lengths by 1 / cos(latitude) and areas by its square. At 46.93
        // degrees, the 4 square kilometres become about 8.6, which the two parts must add up to.
        EXPECT_NEAR(areaOf(seenTwice), 2000 * 2000 / std::pow(std::cos(latitude * std::numbers::pi / 180), 2), 1e5);
    }

    // A corner of this tile lies beyond the map's edge, where the inverse projection repeats the earth.
    const Projection tiled(SpatialReference::fromText("+proj=sinu +R=6371007.181 +units=m +type=crs"), degrees);
    // The tile spans 16 to 18 tile widths west of the middle and latitudes from -20 to -10. At
    // -10, the map ends at 18 * cos 10 = 17.7 widths, so the outer corners are off the earth. The
    // east side is nearest at 160 / cos 10 = 162.47 degrees west.
    const Box2 tile{-20015109, -2223901, -17791208, -1111950};
    for (const Box2& area : {projected(tile, tiled), extentOf(projected(polygonOf(tile), tiled))}) {
        EXPECT_NEAR(area.xMin, -180, 0.01);
        EXPECT_NEAR(area.xMax, -162.47, 0.01);
    }
}

TEST(Projection, TurnsGradsAtTheirOwnEnd) {
    const SpatialReference degrees = SpatialReference::fromCode(4326), grads = SpatialReference::fromCode(4807);
    const Projection there(degrees, grads);
    // The prime meridian is given in degrees even though the reference counts in grads. It is
    // subtracted before the division by 0.9, the degrees in a grad.
    const double paris = grads.primeMeridian();
    // Goes through the overload for shapes, which moves longitudes into the map's range, unlike
    // projecting a bare point.
    const auto longitude = [&](double x) { return projected(pointShape({x, 10}), there).points[0].x; };
    EXPECT_NEAR(longitude(175), (175 - paris) / 0.9, 0.01);
    // The range ends 200 grads east of Paris, at about 182.3 degrees from Greenwich. -179 is 181
    // degrees, so it must become 198.5 grads and not a negative number.
    EXPECT_NEAR(longitude(-179), (181 - paris) / 0.9, 0.01);
    const Box2 band{170, 10, 190, 20}, inGrads = projected(band, there);
    EXPECT_NEAR(inGrads.xMax, (190 - paris) / 0.9, 0.01);
    const Shape parts = projected(polygonOf(band), there);
    EXPECT_EQ(parts.partCount(), 2u);
    // The band crosses the end at 200 grads, so its parts lie at both ends and together span the
    // full turn of 400. The area stays 20 by 10 degrees, divided by 0.9 twice.
    EXPECT_NEAR(extentOf(parts).width(), 400, 1e-9);
    EXPECT_NEAR(areaOf(parts), 200 / 0.81, 0.1);
    // Beginning at 0 puts the cut on the other side of the earth, and the parts come together
    // again to 20 / 0.9 = 22.2 grads.
    EXPECT_NEAR(extentOf(folded(parts, grads, 0)).width(), 20 / 0.9, 0.01);
    EXPECT_NEAR(extentOf(projected(parts, Projection(grads, degrees), 0)).width(), 20, 0.01);
}

TEST(SpatialReference, TellsWhatItIs) {
    const SpatialReference utm = SpatialReference::fromCode(32633), feet = SpatialReference::fromCode(2263),
                           degrees = SpatialReference::fromCode(4326);
    EXPECT_TRUE(utm.isProjected() && degrees.isGeographic());
    // The factor converts to metres for maps and to radians for geographic systems. This is the US
    // survey foot, which differs from the international foot of 0.3048 m.
    EXPECT_NEAR(feet.unitFactor(), 0.3048006096, 1e-10);
    EXPECT_NEAR(degrees.unitFactor(), 0.017453292519943, 1e-15);
    EXPECT_EQ(utm.geographic().code(), 4326);
    EXPECT_TRUE(SpatialReference::fromText(utm.text()).sameAs(utm));
    EXPECT_TRUE(SpatialReference::fromText(utm.prjText()).sameAs(utm));
    EXPECT_EQ(SpatialReference::fromText(utm.prjText()).code(), 32633);  // recognised, though the text has no code
    const std::string geoid =
        R"(,VERTCS["EGM96_Geoid",VDATUM["EGM96_Geoid"],PARAMETER["Vertical_Shift",0.0],PARAMETER["Direction",1.0],UNIT["Meter",1.0]])";
    // The vertical system is simply appended to the .prj text. It has to be recognised by its
    // name, as it carries no code.
    EXPECT_EQ(SpatialReference::fromText(utm.prjText() + geoid).verticalCode(), egm96);
    EXPECT_FALSE(utm.sameAs(SpatialReference::fromCode(32632)));
    EXPECT_TRUE(SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +type=crs").sameAs(utm));
    const SpatialReference high = degrees.withVertical(egm96);
    EXPECT_EQ(high.verticalCode(), egm96);
    EXPECT_FALSE(high.sameAs(degrees));
    // Heights count in a comparison unless the caller leaves them out.
    EXPECT_TRUE(high.sameAs(degrees, SpatialReference::exceptHeights));
    EXPECT_EQ(SpatialReference::fromText(high.text()).verticalCode(), egm96);
    EXPECT_EQ(high.withVertical(0).code(), 4326);
    // A system with three axes is taken apart into its flat counterpart and the marker for
    // ellipsoidal heights, so both spellings give the same codes.
    for (const SpatialReference& three : {degrees.withVertical(heights), SpatialReference::fromCode(4979)}) {
        EXPECT_EQ(three.code(), 4326);
        EXPECT_EQ(three.verticalCode(), heights);
    }
    EXPECT_NEAR(utm.areaOfUse()->xMin, 12, 1e-6);
    // Writes and reads the text of .prj files, for systems with another order of axes, and with a prime meridian in a
    // system of grads.
    for (const int code : {31286, 2122, 3031, 27572, 4807})
        EXPECT_TRUE(SpatialReference::fromText(SpatialReference::fromCode(code).prjText())
                        .sameAs(SpatialReference::fromCode(code)))
            << code;
    // Old French rasters have their reference in such a file: the longitudes below their map are from Paris.
    const SpatialReference lambert = SpatialReference::fromText(SpatialReference::fromCode(27572).prjText());
    // The first projection undoes the map and keeps the datum, with longitudes from Paris. The
    // second changes the datum and moves the longitudes to Greenwich.
    const Coord tower = Projection(lambert, lambert.geographic().inDegrees()).apply({596330, 2428400}),
                inWorld = Projection(lambert.geographic().inDegrees(), SpatialReference::fromCode(4326)).apply(tower);
    EXPECT_NEAR(inWorld.x, 2.2865, 1e-3);
    EXPECT_NEAR(inWorld.y, 48.8539, 1e-3);
    const SpatialReference own = SpatialReference::fromText(
        R"(GEOGCS["GCS_Own",DATUM["D_Own",SPHEROID["S",6378249.2,293.4660212936]],PRIMEM["Town",2.5],UNIT["Grad",0.015707963267949]])");
    // The 2.5 counts as degrees despite the unit of grads. Read as grads, it would be 2.25
    // degrees. Writing and reading the text again must not convert it either.
    EXPECT_NEAR(own.primeMeridian(), 2.5, 1e-9);
    EXPECT_NEAR(SpatialReference::fromText(own.prjText()).primeMeridian(), 2.5, 1e-9);
    // Lengths are multiplied or divided by the unit, so zero, negative and infinite ones are
    // refused. 1e999 is beyond the range of a double.
    for (const char* unit : {"0", "-1", "1e999"})
        EXPECT_THROW(SpatialReference::fromText(std::string(R"(LOCAL_CS["x",UNIT["y",)") + unit + "]]"), Failure)
            << unit;
    EXPECT_THROW(SpatialReference::fromCode(1), Failure);
    EXPECT_THROW(SpatialReference::fromText("nonsense"), Failure);
    EXPECT_EQ(wrappedLongitude(190), -170);
    // The second argument is where the 360 degrees begin; without it they begin at -180.
    EXPECT_EQ(wrappedLongitude(-10, 0), 350);
}

TEST(Geodesy, GoesThereAndBack) {
    const GeodesicLine line = geodesicBetween({0, 0}, {1, 0});
    // One degree of the equator is 6378137 * pi / 180 = 111319.491 m, and the way leads due east.
    EXPECT_NEAR(line.distance, 111319.491, 0.001);
    EXPECT_NEAR(line.azimuth, 90, 1e-9);
    const Coord target = geodesicTarget({10, 50}, 30, 1e6);
    EXPECT_NEAR(geodesicBetween({10, 50}, target).distance, 1e6, 1e-6);

    // The distance in metres must not depend on a map's scale distortion or its units.
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    const Coord here{-97.5, 33}, there{-97.499, 33.001};
    const double metres = geodesicBetween(here, there).distance;
    // The maps are in degrees, stretched metres, UTM metres and feet. The same two places must be
    // equally far apart in all four, to a millimetre.
    for (const int code : {4326, 3857, 32614, 2276}) {
        const Projection way(degrees, SpatialReference::fromCode(code));
        EXPECT_NEAR(metresBetween(way.target(), way.apply(here), way.apply(there)), metres, 1e-3) << code;
    }
    // The latitudes include the poles and places very close to a pole and to the equator, where
    // formulas for the way back tend to lose digits or divide by nearly zero.
    for (const double latitude : {-90.0, -89.9999, -45.0, 0.0, 0.001, 60.0, 90.0})
        for (const double height : {-5000.0, 0.0, 8848.0, 700000.0, 3.6e7}) {
            const Geodetic back = toGeodetic(toGeocentric({123, latitude, height}));
            EXPECT_NEAR(back.latitude, latitude, 1e-12);
            EXPECT_NEAR(back.height, height, 1e-7);
            // At a pole every longitude means the same place, so the original one can't be
            // recovered from geocentric coordinates.
            if (std::fabs(latitude) < 90) {
                EXPECT_NEAR(back.longitude, 123, 1e-9);
            }
        }
}

}  // namespace
}  // namespace vexa

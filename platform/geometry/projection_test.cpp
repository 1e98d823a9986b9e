#include "platform/com/error.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/proj_context.h"
#include "platform/geometry/projection.h"

#include <gtest/gtest.h>

#include <thread>

namespace vexa {
namespace {

constexpr int heights = SpatialReference::ellipsoidalHeights, egm96 = 5773;

// Each pair beside the plain pipeline that does the same by hand, from degrees or metres in the order x, y, z.
struct Pair {
    const char* name;
    int from, fromHeights, to, toHeights;
    Coord place;
    double z;
    const char* pipeline;
    double tolerance = 1e-6;
};
const Pair pairs[] = {
    {"UTM", 4326, 0, 32633, 0, {14.2, 51.5}, 0, "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=utm +zone=33 +ellps=WGS84"},
    {"web", 4326, 0, 3857, 0, {-70, -33}, 0, "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=webmerc"},
    {"polar", 4326, 0, 3031, 0, {120, -80}, 0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=stere +lat_0=-90 +lat_ts=-71 +ellps=WGS84"},
    {"Lambert", 4171, 0, 2154, 0, {2.35, 48.85}, 0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad "
     "+step +proj=lcc +lat_0=46.5 +lon_0=3 +lat_1=49 +lat_2=44 +x_0=700000 +y_0=6600000 +ellps=GRS80"},
    {"feet", 4269, 0, 2263, 0, {-74, 40.7}, 0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=lcc +lat_0=40.1666666666667 +lon_0=-74 "
     "+lat_1=41.0333333333333 +lat_2=40.6666666666667 +x_0=300000 +y_0=0 +ellps=GRS80 +step +proj=unitconvert +xy_in=m +xy_out=us-ft"},
    {"datum by grid, Germany", 4314, 0, 4258, 0, {10, 50}, 0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=hgridshift +grids=BETA2007.gsb "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg", 1e-9},
    {"datum by grid, France", 4275, 0, 4171, 0, {2.35, 48.85}, 0,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=hgridshift +grids=ntf_r93.gsb "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg", 1e-9},
    {"heights above the geoid", 4326, egm96, 4326, heights, {10, 50}, 100,
     "+proj=pipeline +step +proj=unitconvert +xy_in=deg +xy_out=rad +step +proj=vgridshift +grids=egm96_15.gtx +multiplier=1 "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg", 1e-9},
    {"heights while projecting", 32632, heights, 4326, egm96, {500000, 5538630}, 300,
     "+proj=pipeline +step +inv +proj=utm +zone=32 +ellps=WGS84 +step +inv +proj=vgridshift +grids=egm96_15.gtx +multiplier=1 "
     "+step +proj=unitconvert +xy_in=rad +xy_out=deg", 1e-9},
};

TEST(Projection, AgreesWithPlainPipelinesBothWays) {
    for (const Pair& pair : pairs) {
        SCOPED_TRACE(pair.name);
        const Projection projection(SpatialReference::fromCode(pair.from, pair.fromHeights), SpatialReference::fromCode(pair.to, pair.toHeights));
        const PjPtr pipeline(proj_create(projContext(), pair.pipeline));
        ASSERT_TRUE(pipeline) << projError();
        const PJ_COORD expected = proj_trans(pipeline.get(), PJ_FWD, proj_coord(pair.place.x, pair.place.y, pair.z, 0));
        Coord point = pair.place;
        double z = pair.z;
        projection.apply(std::span(&point, 1), &z);
        EXPECT_NEAR(point.x, expected.xyz.x, pair.tolerance);
        EXPECT_NEAR(point.y, expected.xyz.y, pair.tolerance);
        EXPECT_NEAR(z, expected.xyz.z, 1e-4);
        projection.apply(std::span(&point, 1), &z, Direction::inverse);
        EXPECT_NEAR(point.x, pair.place.x, 1e-5);
        EXPECT_NEAR(point.y, pair.place.y, 1e-5);
        EXPECT_NEAR(z, pair.z, 1e-4);
    }
}

TEST(Projection, NeverPassesOverADatumInSilence) {
    // Nothing but a guess leads out of this system: an ellipsoid without a datum.
    EXPECT_THROW(Projection(SpatialReference::fromCode(4001), SpatialReference::fromCode(4326)), Failure);
    EXPECT_THROW(Projection(SpatialReference(), SpatialReference::fromCode(4326)), Failure);
    EXPECT_TRUE(Projection(SpatialReference(), SpatialReference()).isIdentity());
}

TEST(Projection, ServesArraysAndThreads) {
    const Projection projection(SpatialReference::fromCode(4326), SpatialReference::fromCode(32633));
    const Coord one = projection.apply({15, 50});
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            std::vector<double> x(250000, 15), y(250000, 50);
            x[7] = 1e9;  // one that can't be projected spoils no other
            projection.apply(x.data(), y.data(), nullptr, x.size());
            EXPECT_TRUE(std::isnan(x[7]) && std::isnan(y[7]));
            x[7] = one.x;
            EXPECT_TRUE(std::all_of(x.begin(), x.end(), [&](double v) { return v == one.x; }));
        });
    for (auto& thread : threads) thread.join();
}

TEST(Projection, FollowsBentEdges) {
    const Projection projection(SpatialReference::fromCode(4326), SpatialReference::fromCode(3035));
    const Shape area = polygonOf({0, 50, 20, 60});
    const Shape bent = projected(area, projection);
    EXPECT_GT(bent.points.size(), 20u);
    const Box2 extent = projected(Box2{0, 50, 20, 60}, projection);
    EXPECT_NEAR(extent.yMin, projection.apply({10, 50}).y, 1);  // the parallel's lowest point lies in its middle
    EXPECT_TRUE(extent.grown(1, 1).contains({extentOf(bent).xMin, extentOf(bent).yMin}));
    double width = 0.001, height = 0.001;
    ASSERT_TRUE(ProjectCellSize(width, height, SpatialReference::fromCode(4326), SpatialReference::fromCode(32633), {14, 49, 16, 51}));
    EXPECT_NEAR(width, 71.6, 0.3);
    EXPECT_NEAR(height, 111.2, 0.3);
    EXPECT_FALSE(ProjectCellSize(width, height, SpatialReference(), SpatialReference::fromCode(4326)));
}

TEST(SpatialReference, TellsWhatItIs) {
    const SpatialReference utm = SpatialReference::fromCode(32633), feet = SpatialReference::fromCode(2263), degrees = SpatialReference::fromCode(4326);
    EXPECT_TRUE(utm.isProjected() && degrees.isGeographic());
    EXPECT_NEAR(feet.unitFactor(), 0.3048006096, 1e-10);
    EXPECT_NEAR(degrees.unitFactor(), 0.017453292519943, 1e-15);
    EXPECT_EQ(utm.geographic().code(), 4326);
    EXPECT_TRUE(SpatialReference::fromText(utm.text()).sameAs(utm));
    EXPECT_TRUE(SpatialReference::fromText(utm.prjText()).sameAs(utm));
    EXPECT_FALSE(utm.sameAs(SpatialReference::fromCode(32632)));
    EXPECT_TRUE(SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +type=crs").sameAs(utm));
    const SpatialReference high = degrees.withVertical(egm96);
    EXPECT_EQ(high.verticalCode(), egm96);
    EXPECT_FALSE(high.sameAs(degrees));
    EXPECT_TRUE(high.sameAs(degrees, SpatialReference::exceptHeights));
    EXPECT_EQ(SpatialReference::fromText(high.text()).verticalCode(), egm96);
    EXPECT_EQ(high.withVertical(0).code(), 4326);
    EXPECT_EQ(degrees.withVertical(heights).verticalCode(), heights);
    EXPECT_NEAR(utm.areaOfUse()->xMin, 12, 1e-6);
    EXPECT_THROW(SpatialReference::fromCode(1), Failure);
    EXPECT_THROW(SpatialReference::fromText("nonsense"), Failure);
    EXPECT_EQ(wrappedLongitude(190), -170);
    EXPECT_EQ(wrappedLongitude(-10, 0), 350);
}

TEST(Geodesy, GoesThereAndBack) {
    const GeodesicLine line = geodesicBetween({0, 0}, {1, 0});
    EXPECT_NEAR(line.distance, 111319.491, 0.001);
    EXPECT_NEAR(line.azimuth, 90, 1e-9);
    const Coord target = geodesicTarget({10, 50}, 30, 1e6);
    EXPECT_NEAR(geodesicBetween({10, 50}, target).distance, 1e6, 1e-6);
    for (const double latitude : {-90.0, -89.9999, -45.0, 0.0, 0.001, 60.0, 90.0})
        for (const double height : {-5000.0, 0.0, 8848.0, 700000.0, 3.6e7}) {
            const Geodetic back = toGeodetic(toGeocentric({123, latitude, height}));
            EXPECT_NEAR(back.latitude, latitude, 1e-12);
            EXPECT_NEAR(back.height, height, 1e-7);
            if (std::fabs(latitude) < 90) {
                EXPECT_NEAR(back.longitude, 123, 1e-9);
            }
        }
}

}  // namespace
}  // namespace vexa

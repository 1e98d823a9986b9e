#include "distance_engine/frame/geodesy.h"

#include "distance_engine/frame/memory_run.h"

#include <gtest/gtest.h>

namespace vexa::fmm {
namespace {

// The world in cells of one degree. Map coordinates are longitude and latitude.
DistanceCase world() {
    DistanceCase request;
    request.settings.raster = {0, 0, 360, 180};
    request.settings.west = -180;
    request.settings.north = 90;
    request.settings.geodesic = request.settings.wrapAround = true;
    return request;
}

TEST(Geodesy, CentresOfCellsLieOnTheSpheroid) {
    const DistanceCase request = world();
    DistanceResults unused;
    MemoryHost host(request, unused);
    std::array<std::array<double, 2>, 2> centres;
    cellCentres(request.settings, host, std::array{Position{360, 44}, Position{0, 44}}, centres);
    EXPECT_EQ(centres[0], centres[1]);  // a column beyond the seam is one on the other side
    EXPECT_DOUBLE_EQ(centres[0][0] * degreesPerRadian, -179.5);
    EXPECT_DOUBLE_EQ(centres[0][1] * degreesPerRadian, 45.5);

    const GeocentricPoint pole = toGeocentric(request.settings, {0, 90 * radiansPerDegree}, 10);
    EXPECT_NEAR(pole.x, 0, 1e-6);
    EXPECT_NEAR(pole.z, 6356752.314245 + 10, 1e-4);
}

TEST(Geodesy, DirectionsFollowTheShortestWay) {
    DistanceCase request = world();
    request.settings.flattening = 0;  // on a sphere the azimuth has a closed form
    DistanceResults unused;
    MemoryHost host(request, unused);
    const auto azimuth = [&](Position from, Position to) {
        return mapAzimuths(request.settings, host, {&from, 1}, {&to, 1})[0];
    };
    EXPECT_NEAR(azimuth({20, 100}, {20, 30}), 0, 1e-6);
    EXPECT_NEAR(azimuth({20, 30}, {20, 100}), 180, 1e-6);
    // Between two points at 59.5 degrees north, a quarter turn apart, the great circle begins far north of east.
    const double latitude = 59.5 * radiansPerDegree;
    const double out = std::atan2(1, std::sin(latitude));
    EXPECT_NEAR(azimuth({100, 30}, {190, 30}),
                std::atan2(std::sin(out) / std::cos(latitude), std::cos(out)) * degreesPerRadian, 1e-4);
    EXPECT_GT(azimuth({2, 90}, {357, 90}), 180);  // west across the seam
}

}  // namespace
}  // namespace vexa::fmm

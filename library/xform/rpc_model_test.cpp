/*
 * Fits RpcModel to scenes computed from plain geometry and measures in pixels how far the model
 * strays from that geometry. Most tests fit one set of points and check another that lies between
 * them, since a model can pass through its own points and still swing in between. Measurement
 * errors and scattered places come from sines and fractional parts instead of random numbers, so
 * each run sees the same data. Further tests cover the error codes and compare the results with
 * GDAL's.
 */
#include "xform/rpc_model.h"

#include "platform/com/error.h"

#include <gdal_alg.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace vexa {
namespace {

// A pushbroom scanner at 700 km that flies north and looks 20 degrees to the side. Its model has no polynomials.
Coord scanned(const WKSPointZ& place) {
    // Metres north and east of 12, 47, from the length of a degree.
    const double latitude = (place.y - 47) * 111200, across = (place.x - 12) * 111320 * std::cos(place.y * M_PI / 180);
    // How far the earth's surface has dropped below the plane at this distance, with a radius of
    // 6371 km.
    const double curve = (across * across + latitude * latitude) / (2 * 6371000);
    // 255 km to the side at a height of 700 km is an angle of 0.3493, so subtracting 0.35 leaves
    // small angles around the middle of the scene.
    const double angle = std::atan2(across + 255000, 700000 - place.z + curve) - 0.35;
    return {5000 + angle * 1e6 / 1.5, -(6000 - latitude / 1.1 + across * 0.01 + place.z * 0.002)};
}

struct Pairs {
    std::vector<WKSPointZ> ground;
    std::vector<Coord> image;
};
// A grid of side * side places on each level, within 0.1 degrees of longitude 12 and 0.06 of
// latitude 47. `side` must be at least 2, as side - 1 divides. Side 7 with 4 levels and step 1000
// gives 196 points at heights from 100 to 3100.
Pairs pairs(int side, int levels, double step) {
    Pairs pairs;
    for (int z = 0; z < levels; ++z)
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x) {
                const WKSPointZ place{12 + 0.1 * (2.0 * x / (side - 1) - 1), 47 + 0.06 * (2.0 * y / (side - 1) - 1),
                                      100 + step * z};
                pairs.ground.push_back(place);
                pairs.image.push_back(scanned(place));
            }
    return pairs;
}

double worstOff(const RpcModel& model, const Pairs& pairs) {
    std::vector<WKSPointZ> moved = pairs.ground;
    model.toImage(moved);
    double worst = 0;
    for (size_t i = 0; i < moved.size(); ++i)
        worst = std::max(worst, std::hypot(moved[i].x - pairs.image[i].x, moved[i].y - pairs.image[i].y));
    return worst;
}

TEST(RpcModel, FitsAScannerAndLeadsBack) {
    // The cases have 196, 49, 25 and 9 points. The fit uses 20 terms from 39 points on, 10 from 19
    // on and 4 below, so the bounds loosen with the number of terms.
    const struct {
        int side, levels;
        double within;
    } cases[] = {{7, 4, 1e-3}, {7, 1, 1e-3}, {5, 1, 0.3}, {3, 1, 3}};
    for (const auto& [side, levels, within] : cases) {
        SCOPED_TRACE(side * levels);
        const Pairs given = pairs(side, levels, 1000);
        const RpcModel model = RpcModel::fit(given.ground, given.image);
        EXPECT_LT(worstOff(model, given), within);
        std::vector<WKSPointZ> places = given.ground;
        // The way back starts from the model's own image points, so the narrow bound tests the
        // iteration alone, however well the model fits.
        model.toImage(places);
        model.toMap(places);
        for (size_t i = 0; i < places.size(); ++i) {
            EXPECT_NEAR(places[i].x, given.ground[i].x, 1e-9);
            EXPECT_NEAR(places[i].y, given.ground[i].y, 1e-9);
        }
    }
    Pairs acrossDateLine = pairs(7, 4, 1000);
    // Moves the middle of the scene to the date line: 11.9 becomes 179.9 and 12.1 becomes -179.9.
    // The image points stay.
    for (WKSPointZ& place : acrossDateLine.ground) place.x += place.x < 12 ? 168 : -192;
    EXPECT_LT(worstOff(RpcModel::fit(acrossDateLine.ground, acrossDateLine.image), acrossDateLine), 1e-3);
    // These heights end at 2544, inside the range of the fitted points but mostly off their
    // levels.
    const Pairs between = pairs(12, 5, 611);
    const Pairs given = pairs(7, 4, 1000);
    EXPECT_LT(worstOff(RpcModel::fit(given.ground, given.image), between), 2e-3);

    // With measurement errors, the model may be off by as much between the points, too.
    for (const double error : {1, 3}) {
        // The small error is spread over 2268 points, the large one over only 50, which is little
        // more than the 39 unknowns of each ratio.
        Pairs measured = error > 1 ? pairs(5, 2, 500) : pairs(18, 7, 500);
        for (size_t i = 0; i < measured.image.size(); ++i) {
            measured.image[i].x += error * std::sin(i * 7.3);
            measured.image[i].y += error * std::sin(i * 3.7);
        }
        const Pairs beside = pairs(12, 2, 500);
        EXPECT_LT(worstOff(RpcModel::fit(measured.ground, measured.image), beside), 3 * error) << error;
    }
    // In an image of some 60 pixels, errors are large beside the image, but the fit averages over many points.
    Pairs small = pairs(18, 7, 500), exact = small;
    // `exact` keeps the image without errors for the comparison, so the model must come closer to
    // the truth than the worst of its points, which may be off by 2.1.
    for (size_t i = 0; i < small.image.size(); ++i) {
        exact.image[i] = {exact.image[i].x / 100, exact.image[i].y / 100};
        small.image[i] = {exact.image[i].x + 1.5 * std::sin(i * 7.3), exact.image[i].y + 1.5 * std::sin(i * 3.7)};
    }
    EXPECT_LT(worstOff(RpcModel::fit(small.ground, small.image), exact), 1.5);
}

// Somebody has measured some points in hills, each with an error of a pixel or so.
TEST(RpcModel, FewMeasuredPointsDoNotLeadItAstrayBetweenThem) {
    const Pairs between = pairs(12, 3, 500);
    // 18 and 19 lie on both sides of the step from 4 to 10 terms. With 19 points, the 10 terms
    // have 19 unknowns, as many as there are equations, so only the damping keeps the model from
    // following each error. 40 points are as tight for 20 terms with 39 unknowns.
    for (const int count : {18, 19, 25, 40, 60}) {
        SCOPED_TRACE(count);
        Pairs measured;
        for (int i = 0; i < count; ++i) {  // spread evenly, but in no rows
            const auto spread = [i](double step) { return std::fmod((i + 1) * step, 1); };
            const WKSPointZ place{11.9 + 0.2 * spread(0.8191725), 46.94 + 0.12 * spread(0.6710436),
                                  100 + 1000 * spread(0.5497005)};
            const Coord pixel = scanned(place);
            measured.ground.push_back(place);
            measured.image.push_back({pixel.x + 1.4 * std::sin(i * 7.3), pixel.y + 1.4 * std::sin(i * 3.7)});
        }
        EXPECT_LT(worstOff(RpcModel::fit(measured.ground, measured.image), between), 8);
    }
}

// In a radar image whose scale of ranges changes along the flight, no model fits exactly.
TEST(RpcModel, StaysNearBetweenPointsThatNoModelFits) {
    const auto seenByRadar = [](const WKSPointZ& place) {
        const double along = (place.y - 47) * 111200, across = 490000 + (place.x - 12) * 75900;
        // 4.9e11 is the square of 700000, so at height 0 the root gives `across` back. The scale
        // changes by 1e-4 either way within a few kilometres, which moves the samples by about 5
        // pixels, too abruptly for a cubic.
        const double range = std::hypot(across, 700000 - place.z), scale = 1 + 1e-4 * std::tanh(along / 3000);
        return Coord{5000 + (std::sqrt(range * range - 4.9e11) * scale - 490000) / 10, along / 10 - 6000};
    };
    Pairs given, between;
    for (int i = 0; i < 20000; ++i) {
        const auto spread = [i](double step) { return std::fmod((i + 1) * step, 1); };
        const WKSPointZ place{11.5 + spread(0.8191725), 46.6 + 0.8 * spread(0.6710436), 100 + 1000 * spread(0.5497005)};
        // The first 89 places are fitted, the other 19911 only checked.
        Pairs& pairs = i < 89 ? given : between;
        pairs.ground.push_back(place);
        pairs.image.push_back(seenByRadar(place));
    }
    EXPECT_LT(worstOff(RpcModel::fit(given.ground, given.image), between), 10);
}

TEST(RpcModel, RefusesWhatSettlesNoModel) {
    Pairs given = pairs(7, 2, 500);
    const auto codeOf = [](const Pairs& pairs) {
        try {
            RpcModel::fit(pairs.ground, pairs.image);
            return S_OK;
        } catch (const Failure& failure) {
            return failure.code();
        }
    };
    Pairs random = given;
    // These pixels have no relation to the ground, so the mean error exceeds the 5 pixels that the
    // fit accepts.
    for (size_t i = 0; i < random.image.size(); ++i)
        random.image[i] = {(i * 7919) % 5000 * 1.0, (i * 104729) % 6000 * -1.0};
    EXPECT_EQ(codeOf(random), E_FAIL);
    Pairs holes = given;
    // Leaves 7 usable pairs, one below the minimum.
    for (size_t i = 0; i + 7 < holes.ground.size(); ++i) holes.ground[i].z = NAN;
    EXPECT_EQ(codeOf(holes), HRESULT(0x80048034));
    holes = given;
    // A single infinite value costs only its own pair.
    holes.image[3].y = INFINITY;
    EXPECT_EQ(codeOf(holes), S_OK);
    Pairs narrow = given;
    // The places now span 2e-5 degrees. With half of that as margin the scale is 2e-5 too, far
    // below the 0.001 that the fit demands.
    for (WKSPointZ& place : narrow.ground) place.x = 12 + (place.x - 12) * 1e-4;
    EXPECT_EQ(codeOf(narrow), E_INVALIDARG);
}

TEST(RpcModel, ReadsPublishedCoefficientsAsOthersDo) {
    const Pairs given = pairs(7, 4, 1000);
    const RpcModel model = RpcModel::fit(given.ground, given.image);
    const double* v = model.values.data();
    GDALRPCInfoV2 info{};
    info.dfLINE_OFF = v[0];
    info.dfSAMP_OFF = v[1];
    info.dfLAT_OFF = v[2];
    info.dfLONG_OFF = v[3];
    info.dfHEIGHT_OFF = v[4];
    info.dfLINE_SCALE = v[5];
    info.dfSAMP_SCALE = v[6];
    info.dfLAT_SCALE = v[7];
    info.dfLONG_SCALE = v[8];
    info.dfHEIGHT_SCALE = v[9];
    std::copy_n(v + 10, 20, info.adfLINE_NUM_COEFF);
    std::copy_n(v + 30, 20, info.adfLINE_DEN_COEFF);
    std::copy_n(v + 50, 20, info.adfSAMP_NUM_COEFF);
    std::copy_n(v + 70, 20, info.adfSAMP_DEN_COEFF);
    // The whole globe, so that none of the places falls outside the stated range.
    info.dfMIN_LONG = -180;
    info.dfMAX_LONG = 180;
    info.dfMIN_LAT = -90;
    info.dfMAX_LAT = 90;
    void* const peer = GDALCreateRPCTransformerV2(&info, TRUE, 0.01, nullptr);
    std::vector<WKSPointZ> moved = given.ground;
    model.toImage(moved);
    for (size_t i = 0; i < moved.size(); ++i) {
        double x = given.ground[i].x, y = given.ground[i].y, z = given.ground[i].z;
        int ok = 0;
        // Created as reversed and called with FALSE, the transformer leads from longitude,
        // latitude and height to sample and line, and overwrites x and y with them.
        GDALRPCTransform(peer, FALSE, 1, &x, &y, &z, &ok);
        ASSERT_TRUE(ok);
        EXPECT_NEAR(x - 0.5, moved[i].x, 1e-6);  // image coordinates of the records count from the pixel's corner
        EXPECT_NEAR(y - 0.5, -moved[i].y, 1e-6);
    }
    GDALDestroyRPCTransformer(peer);
}

}  // namespace
}  // namespace vexa

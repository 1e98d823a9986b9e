// Products list some places with their line and sample. The model must agree with those tie points.
#include "sensor/radar/sar_product.h"

#include "platform/com/error.h"
#include "platform/core/file.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace vexa {
namespace {

struct Sample {
    Json all;
    SarProduct product;
};

SarProduct productOf(const Json& all) {
    return SarProduct::fromProperties(
        [&](const std::string& name) { return all.value("SAR_Product_" + name, Json()); });
}

Sample sample(const std::string& name) {
    Sample sample{parseJson(readFile(RADAR_SAMPLES "/" + name + ".json")), {}};
    sample.product = productOf(sample.all);
    return sample;
}

Geodetic placeOf(const Json& point) { return {point["longitude"], point["latitude"], point["height"]}; }

TEST(RangeDoppler, AgreesWithTheTiePointsOfProducts) {
    for (const auto& [name, sampleOff] : {std::pair("sentinel1_slc", 0.005), {"sentinel1_grdh", 0.01}}) {
        SCOPED_TRACE(name);
        const auto [all, product] = sample(name);
        const RangeDopplerModel model(product.scene());
        for (const Json& point : all["geolocationGrid"]) {
            const auto pixel = model.toImage(toGeocentric(placeOf(point)));
            EXPECT_NEAR(pixel.time, secondsOf(point["azimuthTime"]), 4e-6);
            EXPECT_NEAR(pixel.line, point["line"].get<double>(), 0.25);  // the tie points themselves are no more exact
            EXPECT_NEAR(pixel.sample, point["sample"].get<double>(), sampleOff);

            const auto back = model.toGround(pixel.line, pixel.sample, point["height"]);
            ASSERT_TRUE(back);
            EXPECT_LT(lengthOf(minus(toGeocentric(*back), toGeocentric(placeOf(point)))), 0.05);
        }
    }
}

TEST(RangeDoppler, OlderLinesLastAndFarSamplesFirstMirrorTheImage) {
    const auto [all, product] = sample("sentinel1_slc");
    SarProduct turned = product;
    std::swap(turned.firstLineTime, turned.lastLineTime);
    turned.azimuthTimeInterval *= -1;
    const RangeDopplerModel model(product.scene()), mirror(turned.scene());
    const double last = (product.lastLineTime - product.firstLineTime) / product.azimuthTimeInterval;
    double near = mirror.middleTime();
    for (double line : {0.0, 0.4, 1.0, 5000.5, last}) {
        const auto place = model.toGround(line, 777, 100);
        ASSERT_TRUE(place);
        const auto pixel = mirror.toImage(toGeocentric(*place), near);
        EXPECT_NEAR(pixel.line, last - line, 0.01);
        EXPECT_NEAR(pixel.sample, 777, 0.001);
    }
    SarProduct ground = sample("sentinel1_grdh").product;
    const Geocentric place = toGeocentric(*RangeDopplerModel(ground.scene()).toGround(9000, 777, 100));
    std::ranges::reverse(ground.conversions);
    EXPECT_NEAR(RangeDopplerModel(ground.scene()).toImage(place).sample, 777, 0.001);
}

TEST(RangeDoppler, PlacesThatTheRecordingDoesNotPassHaveNoPixel) {
    const auto [all, product] = sample("sentinel1_slc");
    const RangeDopplerModel model(product.scene());
    EXPECT_TRUE(model.toImage(toGeocentric(*model.toGround(-0.4, 5, 0))).isKnown());
    EXPECT_FALSE(model.toImage(toGeocentric(*model.toGround(-0.6, 5, 0))).isKnown());
    EXPECT_FALSE(model.toImage(toGeocentric({0, 80, 0})).isKnown());
    EXPECT_FALSE(model.toImage({std::nan(""), 0, 0}).isKnown());
    EXPECT_FALSE(model.toGround(5, 5, -1e6));  // the range isn't long enough
    SarProduct left = product;
    left.looksRight = false;
    const RangeDopplerModel other(left.scene());
    const Geocentric place = toGeocentric(*other.toGround(5000, 777, 100));
    EXPECT_NEAR(other.toImage(place).sample, 777, 0.001);
    EXPECT_FALSE(model.toImage(place).isKnown()) << "it lies on the other side of the flight";
}

// Some products have vectors for a part of their image only, and some have many of them, close together.
TEST(RangeDoppler, VectorsMayBeginAndEndWithinTheImage) {
    const auto [all, product] = sample("sentinel1_slc");
    const RangeDopplerScene scene = product.scene();
    const RangeDopplerModel model(scene);
    const double first = product.firstLineTime, last = product.lastLineTime;
    const struct {
        double start, end, interval;
    } cases[] = {{first + 4, last + 1, 5}, {first - 1, last - 5, 1}, {first + 6, last - 6, 0.5}};
    for (const auto& [start, end, interval] : cases) {
        SarProduct part = product;
        part.orbitTimes.clear();
        part.orbitPositions.clear();
        part.orbitVelocities.clear();
        for (double time = start; time <= end; time += interval) {
            const Orbit::State state = scene.orbit.stateAt(time);
            part.orbitTimes.push_back(time);
            part.orbitPositions.push_back(state.position);
            part.orbitVelocities.push_back(state.velocity);
            for (double& value : part.orbitPositions.back()) value = std::round(value * 1000) / 1000;
        }
        const RangeDopplerModel partModel(part.scene());
        for (const double line : {0.0, 9000.0, 18000.0, 27000.0, product.rows - 1.0}) {
            const Geocentric place = toGeocentric(*model.toGround(line, 9000, 1200));
            const auto pixel = partModel.toImage(place);
            EXPECT_NEAR(pixel.line, line, 0.5) << interval;
            EXPECT_NEAR(pixel.sample, 9000, 0.5) << interval;
            const auto back = partModel.toGround(line, 9000, 1200);
            ASSERT_TRUE(back);
            EXPECT_LT(lengthOf(minus(toGeocentric(*back), place)), 2) << interval;
        }
        EXPECT_FALSE(partModel.toImage(toGeocentric(*model.toGround(-500, 9000, 0))).isKnown());
    }
}

TEST(RangeDoppler, IncompleteProductsAreRefused) {
    const auto [all, product] = sample("sentinel1_grdh");
    for (const char* name : {"FirstLineUtcTime", "OrbitStateVectors", "ProductType", "Cols", "SlantRangeTime",
                             "CoordinateConversion", "AzimuthTimeInterval"}) {
        Json part = all;
        part.erase(std::string("SAR_Product_") + name);
        EXPECT_THROW(productOf(part), Failure) << name;
    }
    Json damaged = all;
    damaged["SAR_Product_LastLineUtcTime"] = "soon";
    EXPECT_THROW(productOf(damaged), Failure);
    SarProduct twice = product;
    twice.orbitTimes[3] = twice.orbitTimes[2];
    EXPECT_THROW(twice.scene(), Failure);
    twice = product;
    twice.rows += 3;
    EXPECT_THROW(twice.scene(), Failure);
}

// Products may have only the polynomial from ground range to slant range. The inverse, which stored forms and hosts ask
// for, is computed.
TEST(RangeDoppler, GroundRangesWorkFromEitherPolynomial) {
    Json all = sample("sentinel1_grdh").all;
    const RangeDopplerModel both(productOf(all).scene());
    for (Json& record : all["SAR_Product_CoordinateConversion"]) record.erase("srgrCoefficients");
    SarProduct product = productOf(all);
    const RangeDopplerModel slant(product.scene());
    for (auto& record : product.conversions) record.toSlant.clear();
    const RangeDopplerModel ground(product.scene());
    for (double sample : {0.0, 3.5, 12000.0, 25787.0}) {
        const Geocentric place = toGeocentric(*slant.toGround(9000, sample, 500));
        EXPECT_NEAR(slant.toImage(place).sample, sample, 1e-5);
        EXPECT_NEAR(ground.toImage(place).sample, sample, 0.02);
        EXPECT_NEAR(both.toImage(place).sample, sample, 0.02);
    }
}

}  // namespace
}  // namespace vexa

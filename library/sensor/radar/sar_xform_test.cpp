/*
 * The tests drive the radar transforms and the pixel converter through their COM interfaces and
 * compare the results with sample records or with plain double arithmetic. sarTransform turns a
 * JSON sample into a transform by setting its properties one by one, after which the tests call
 * InitSensorModel, send points through Transform3D both ways and ask for the domains. In pixel
 * coordinates x is the column and y the negated row, since rows count downwards. checkConversion
 * is a template run once for each complex pixel type.
 */
#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/file.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <complex>

namespace vexa {
namespace {

// The transform comes back with its properties set but without a call of InitSensorModel, so a
// test can still change the reference or a property first. Entries without the prefix, such as the
// geolocation grid, are the expected results and stay out of it.
Ref<ISARXform> sarTransform(const Json& all) {
    const auto xform = create<ISARXform>(classes::SARXform);
    for (const auto& [name, value] : all.items()) {
        if (!name.starts_with("SAR_Product_")) continue;
        // A text goes in bare, since dump() would put quotes around it. Arrays and objects go in
        // as JSON, which SARXform recognises by the leading bracket or brace.
        const std::string text = value.is_string() ? value.get<std::string>() : value.dump();
        EXPECT_EQ(xform->PutSensorModelProperty(Bstr(name), Variant(text).get()), S_OK);
    }
    return xform;
}

TEST(SARXform, LeadsBothWaysWithoutAnyGuess) {
    const Json all = parseJson(readFile(RADAR_SAMPLES "/sentinel1_grdh.json"));
    const Ref<ISARXform> xform = sarTransform(all);
    ASSERT_EQ(xform->InitSensorModel(nullptr), S_OK);
    for (const Json& point : all["geolocationGrid"]) {
        const WKSPointZ place{point["longitude"], point["latitude"], point["height"]};
        WKSPointZ pixel = place;
        ASSERT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &pixel), S_OK);
        EXPECT_NEAR(pixel.x, point["sample"].get<double>(), 0.01);
        EXPECT_NEAR(pixel.y, -point["line"].get<double>(), 0.25);
        // The forward call starts from the pixel just computed, not from the sample's own line and
        // sample, so the two directions have to be inverse to 1e-6 degrees even where the pixel
        // differs slightly from the grid.
        ASSERT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &pixel), S_OK);
        EXPECT_NEAR(pixel.x, place.x, 1e-6);
        EXPECT_NEAR(pixel.y, place.y, 1e-6);
    }
    // In an older datum the same place on the ground has other coordinates.
    const SpatialReference wgs84 = SpatialReference::fromCode(4326), old = SpatialReference::fromCode(4230);
    const Json& tie = all["geolocationGrid"][7];
    Coord there{tie["longitude"], tie["latitude"]};
    // The reference is changed on a second transform, because the checks of domains and properties
    // further down go on with the first one.
    const Ref<ISARXform> other = sarTransform(all);
    ASSERT_EQ(other->putref_SpatialReference(newReference(old).get()), S_OK);
    WKSPointZ seen{tie["sample"], -tie["line"].get<double>(), tie["height"]};
    ASSERT_EQ(other.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &seen), S_OK);
    // The shift between the datums has to exceed 5e-4 degrees, ten times the tolerance below.
    // Otherwise the comparison could succeed even if the new reference had no effect.
    EXPECT_GT(std::abs(seen.y - there.y), 5e-4);
    Projection(wgs84, old).apply({&there, 1});
    EXPECT_NEAR(seen.x, there.x, 5e-5);
    EXPECT_NEAR(seen.y, there.y, 5e-5);
    Ref<IGeometryCollection> domains;
    ASSERT_EQ(xform->get_Domains(domains.out()), S_OK);
    ASSERT_TRUE(domains);

    // The constant height is one of the texts.
    const auto heights = xform.query<ISensorXform>();
    ASSERT_EQ(heights->put_ConstantZ(12.5), S_OK);
    ASSERT_EQ(heights->put_ZFactor(0.3048), S_OK);
    ASSERT_EQ(heights->put_CorrectGeoid(VARIANT_TRUE), S_OK);
    // Numbers come back as text with six decimals and truth values as TRUE or FALSE. RequireDEM
    // was not set here, so its line checks the default.
    for (const auto& [key, wanted] : {std::pair("ConstantZ", "12.500000"),
                                      {"ZFactor", "0.304800"},
                                      {"CorrectGeoid", "TRUE"},
                                      {"RequireDEM", "FALSE"}}) {
        Variant value;
        ASSERT_EQ(xform->GetSensorModelProperty(Bstr(key), value.out()), S_OK) << key;
        EXPECT_EQ(value.text(), wanted);
    }
    EXPECT_EQ(xform.query<IGeodataXformInit>()->Init(nullptr), S_FALSE);
    checkPersisted(xform);
    // An empty value takes the number of columns away, and without it no model can be made. This
    // has to follow checkPersisted, which needs the complete transform.
    ASSERT_EQ(xform->PutSensorModelProperty(Bstr("SAR_Product_Cols"), Variant().get()), S_OK);
    EXPECT_EQ(xform->InitSensorModel(nullptr), E_FAIL);
    EXPECT_EQ(xform->putref_RadarDataset(nullptr), S_FALSE);
    EXPECT_EQ(xform->putref_SpatialReference(nullptr), E_INVALIDARG);
}

// The domain of a geocoded product is the extent of its dataset, not the area that its columns and rows would cover in
// the map.
TEST(SARXform, IsGoodWhereAProductLiesThatIsInTheMapAlready) {
    // A slant range sample serves as the base. With another mission and type it counts as
    // geocoded, which holds only for a Capella product that is no SICD and has no range
    // conversions.
    Json all = parseJson(readFile(RADAR_SAMPLES "/sentinel1_slc.json"));
    all["SAR_Product_MissionId"] = "capella-2";
    all["SAR_Product_ProductType"] = "GEO";
    all["SAR_Product_CenterPixel"] = all["SAR_Product_TerrainModels"] = "none";
    // The extent is put in by way of the stored form: the transform is written as JSON, given the
    // extent, and read back.
    Json stored = parseJson(toJson(sarTransform(all).get()));
    stored["sARFullNativeExtent"] = {43.0, -12.5, 43.5, -12.0};
    const auto xform = fromJson(stored.dump()).query<ISARXform>();
    ASSERT_EQ(xform->InitSensorModel(nullptr), S_OK);
    Ref<IGeometryCollection> domains;
    ASSERT_EQ(xform->get_Domains(domains.out()), S_OK);
    ASSERT_TRUE(domains);
    Ref<IEnvelope> where;
    check(domains.query<IGeometry>()->get_Envelope(where.out()));
    // The extent is 0.5 degrees wide and high, and a quarter of that is 0.125, so 43.0 becomes
    // 42.875 and 43.5 becomes 43.625. These numbers are exact in binary, which allows a comparison
    // without tolerance.
    EXPECT_EQ(boxOf(where.get()), (Box2{42.875, -12.625, 43.625, -11.875})) << "and a quarter around it";
}

TEST(SICDXform, FollowsTheRecordOfTheImage) {
    const auto xform = create<ISARXform>(classes::SICDXform);
    // Without a record there is nothing to make a model of.
    EXPECT_EQ(xform->InitSensorModel(nullptr), E_FAIL);
    const std::string record = readFile(RADAR_SAMPLES "/sicd.xml");
    ASSERT_EQ(xform->PutSensorModelProperty(Bstr("Sensor Independent Complex Data (SICD) XML"), Variant(record).get()),
              S_OK);
    // The first point is the scene's centre at row 747 and column 861, which lies at longitude and
    // latitude 0. The second is the centre of the first pixel, a corner of the image.
    WKSPointZ points[2] = {{861, -747, 0}, {0, 0, 0}};
    ASSERT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformForward, 2, points), S_OK);
    EXPECT_NEAR(points[0].x, 0, 1e-8);
    EXPECT_NEAR(points[0].y, 0, 1e-8);
    EXPECT_NEAR(points[1].x, -0.00612, 1e-8);
    EXPECT_NEAR(points[1].y, 0.00807813, 1e-8);
    ASSERT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 2, points), S_OK);
    EXPECT_NEAR(points[1].x, 0, 1e-3);
    EXPECT_NEAR(points[1].y, 0, 1e-3);
    // The code 32633 is a projected system, UTM zone 33 north, and this transform refuses it.
    EXPECT_EQ(xform->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()), E_FAIL);
    EXPECT_EQ(xform->Transform(TransformForward, 0, nullptr), E_INVALIDARG);
    checkPersisted(xform);
}

// T is the type of one component, so each pixel takes two of them, the real part first. It has to
// match the pixel type given as from.
template<class T> void checkConversion(rstPixelType from) {
    const auto converter = create<ISARPixelConverter>(classes::SARPixelConverter);
    for (const rstPixelType to : {PT_F32, PT_F64})
        for (const bool phase : {false, true}) {
            const Ref<IPixelBlock> source = newPixelBlock({2, 37, 5, from}), target = newPixelBlock({2, 37, 5, to});
            // The blocks have two planes and the test works on index 1, so a wrong step from plane
            // to plane would show.
            const Plane plane = planeOf(source.get(), 1), out = planeOf(target.get(), 1);
            auto* parts = static_cast<T*>(plane.pixels);
            for (int i = 0; i < 185; ++i) {
                // The real parts run from -90 to 94 and the imaginary parts from -25 to 24, so all
                // four quadrants occur and even int16_t holds every value. Pixel 90, for example,
                // is 0 + 5i, with amplitude 5 and a phase of half pi.
                parts[2 * i] = static_cast<T>(i - 90);
                parts[2 * i + 1] = static_cast<T>(7 * i % 50 - 25);
            }
            plane.mask.clear(3);
            // An unknown name is accepted when it is set, but Convert then returns S_FALSE and
            // leaves the target's mask alone, so pixel 3 is still valid there.
            ASSERT_EQ(converter->put_ConversionType(Bstr("magic")), S_OK);
            EXPECT_EQ(converter->Convert(source.get(), target.get()), S_FALSE);
            EXPECT_TRUE(out.mask.isValid(3));
            ASSERT_EQ(converter->put_ConversionType(Bstr(phase ? "complextophase" : "ComplexToAmplitude")), S_OK);
            ASSERT_EQ(converter->Convert(source.get(), target.get()), S_OK);
            EXPECT_FALSE(out.mask.isValid(3));
            // Pixel 3 is compared too: its value is converted although the mask marks it as
            // invalid.
            for (int i = 0; i < 185; ++i) {
                const std::complex<double> pixel(static_cast<double>(parts[2 * i]),
                                                 static_cast<double>(parts[2 * i + 1]));
                const double wanted = phase ? std::arg(pixel) : std::abs(pixel);
                const double got =
                    to == PT_F32 ? static_cast<float*>(out.pixels)[i] : static_cast<double*>(out.pixels)[i];
                // Amplitudes stay below 128, where neighbouring floats are about 7.6e-6 apart.
                // Rounding thus costs at most 3.8e-6, within the 1e-5 allowed.
                ASSERT_NEAR(got, wanted, to == PT_F32 ? 1e-5 : 1e-12);
            }
        }
}

TEST(SARPixelConverter, AgreesWithComplexArithmetic) {
    checkConversion<int16_t>(PT_CS16);
    checkConversion<int32_t>(PT_CS32);
    checkConversion<float>(PT_CF32);
    checkConversion<double>(PT_CF64);
    const auto converter = create<IPixelConverter>(classes::SARPixelConverter);
    // The source has to be complex and the target real: a plain byte source is declined, and so is
    // a complex target.
    EXPECT_EQ(converter->CanConvert(PT_U8, PT_F32, nullptr), S_FALSE);
    EXPECT_EQ(converter->CanConvert(PT_CF32, PT_CF64, nullptr), S_FALSE);
}

}  // namespace
}  // namespace vexa

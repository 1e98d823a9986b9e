/*
 * Exercises RDXform through its COM interfaces with the metadata of sample products, so that no
 * raster is needed. A JSON file becomes a property source, InitFromKeyProperties reads that
 * source, and the tests then move points between ground and image. The expected positions come
 * from the tie points in the samples' own geolocationGrid. TransformReverse leads from the ground
 * to the image and TransformForward back, and points are changed in place. Further tests cover
 * changed settings, storage as text and stream, and a failed initialisation.
 */
#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/core/file.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <cmath>

namespace vexa {
namespace {

// A dataset's properties, read from a JSON text.
class Properties final : public Object<Properties, IRasterKeyProperties> {
public:
    static constexpr auto className = "Properties";
    Json all;

    // Clears the value first, so that a caller who gets E_FAIL for a missing name holds an empty
    // variant. Numbers come back as doubles, integers included, and whatever is neither number nor
    // text goes out as a JSON array object.
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        *value = {};
        const auto found = all.find(bstrToUtf8(name));
        if (found == all.end()) return E_FAIL;
        if (found->is_number()) *value = Variant(found->get<double>()).detach();
        else if (found->is_string()) *value = Variant(found->get<std::string>()).detach();
        else *value = Variant(newJsonArray(*found)).detach();
        return S_OK;
    }
    // The other methods answer E_NOTIMPL, so an initialisation that tried to list or write
    // properties would get a failure here instead of invented data.
    HRESULT SetProperty(BSTR, VARIANT) override { return E_NOTIMPL; }
    HRESULT RemoveProperty(BSTR) override { return E_NOTIMPL; }
    HRESULT GetAllProperties(IStringArray**, IVariantArray**) override { return E_NOTIMPL; }
    HRESULT GetBandProperty(BSTR, int32_t, VARIANT*) override { return E_NOTIMPL; }
    HRESULT SetBandProperty(BSTR, int32_t, VARIANT) override { return E_NOTIMPL; }
    HRESULT RemoveBandProperty(BSTR, int32_t) override { return E_NOTIMPL; }
    HRESULT GetAllBandProperties(int32_t, IStringArray**, IVariantArray**) override { return E_NOTIMPL; }
};

// RADAR_SAMPLES must be a string literal, since it is joined to the slash at compile time. The
// file is parsed anew on each call, so a test may change the JSON of its copy without touching
// another test.
Ref<Properties> sample(const std::string& name) {
    const Ref<Properties> properties = make<Properties>();
    properties->all = parseJson(readFile(RADAR_SAMPLES "/" + name + ".json"));
    return properties;
}

Ref<IRDXform> transformOf(const std::string& name) {
    // EXPECT_EQ is used because ASSERT_EQ can't leave a function that returns a value. A failed
    // initialisation is therefore reported, but the caller goes on with the transform.
    const auto xform = create<IRDXform>(classes::RDXform);
    EXPECT_EQ(xform->InitFromKeyProperties(sample(name).get()), S_OK);
    return xform;
}

TEST(RDXform, PlacesTheTiePointsOfAProductAndLeadsBack) {
    for (const char* name : {"sentinel1_slc", "sentinel1_grdh"}) {
        SCOPED_TRACE(name);
        const Ref<IRDXform> xform = transformOf(name);
        const auto high = xform.query<IGeodataXform2>();
        std::vector<WKSPointZ> places, pixels;
        // The list is copied. A reference into it would dangle, because the Properties object goes
        // away at the end of this statement.
        const Json points = sample(name)->all["geolocationGrid"];
        for (const Json& point : points) {
            places.push_back({point["longitude"], point["latitude"], point["height"]});
            pixels.push_back({point["sample"].get<double>(), -point["line"].get<double>(), point["height"]});
        }
        const auto count = static_cast<int32_t>(places.size());
        std::vector<WKSPointZ> moved = places;
        ASSERT_EQ(high->Transform3D(TransformReverse, count, moved.data()), S_OK);
        Box2 extent;
        for (size_t i = 0; i < moved.size(); ++i) {
            EXPECT_NEAR(moved[i].x, pixels[i].x, 0.01);
            EXPECT_NEAR(moved[i].y, pixels[i].y, 0.25);
            extent.add(Coord{places[i].x, places[i].y});
        }

        WKSPoint flat{1000, -1000};
        // A flat point has no height, and at this moment the transform has no area from which to
        // take a guess. DefineForwardXform has to come first.
        EXPECT_EQ(xform->Transform(TransformForward, 1, &flat), E_PENDING);
        // The area is handed over in another reference than that of the tie points, so
        // DefineForwardXform has to project it itself.
        const Ref<IEnvelope> area = newEnvelope(extent, newReference(SpatialReference::fromCode(4326)).get());
        check(area->Project(newReference(SpatialReference::fromCode(3857)).get()));  // the map of the host
        ASSERT_EQ(xform->DefineForwardXform(area.get()), S_OK);
        // The array still holds the pixels found above, so this leads the computed pixels back,
        // not the recorded ones. The tolerance of 1e-6 degrees below is about 0.1 m on the ground.
        ASSERT_EQ(high->Transform3D(TransformForward, count, moved.data()), S_OK);
        Ref<IGeodataXform> guess;
        ASSERT_EQ(xform->get_ForwardXform(guess.out()), S_OK);
        ASSERT_EQ(guess->Transform(TransformForward, 1, &flat), S_OK);
        // The flat result is only a guess, so it merely has to fall within one degree of the tie
        // points.
        EXPECT_TRUE(extent.grown(1, 1).contains({flat.x, flat.y}));
        for (size_t i = 0; i < moved.size(); ++i) {
            EXPECT_NEAR(moved[i].x, places[i].x, 1e-6);
            EXPECT_NEAR(moved[i].y, places[i].y, 1e-6);
        }
    }
}

// The footprint, moved back to the image, gives the edges of the image again, apart from rounding.
TEST(RDXform, AFootprintIsTheWholeImageAgain) {
    const Ref<IRDXform> xform = transformOf("sentinel1_slc");
    int32_t columns = 0, rows = 0;
    ASSERT_EQ(xform->get_Cols(&columns), S_OK);
    ASSERT_EQ(xform->get_Rows(&rows), S_OK);
    // Pixel centres have whole coordinates, so the edges lie half a pixel further out. With 10
    // rows, y runs from -9.5 to 0.5.
    const Shape image = polygonOf({-0.5, 0.5 - rows, columns - 0.5, 0.5});
    const Json points = sample("sentinel1_slc")->all["geolocationGrid"];
    Box2 extent;
    for (const Json& point : points) extent.add(Coord{point["longitude"], point["latitude"]});
    ASSERT_EQ(xform->DefineForwardXform(newEnvelope(extent).get()), S_OK);
    Ref<IGeometry> ground, back;
    const auto high = xform.query<IGeodataXform2>();
    ASSERT_EQ(high->ComputeFootprint(TransformForward, newGeometry(image).get(), 40, ground.out()), S_OK);
    ASSERT_EQ(high->ComputeFootprint(TransformReverse, ground.get(), 40, back.out()), S_OK);
    // Comparing areas tolerates additional or shifted vertices in the outline; they may differ by
    // 0.1 percent.
    EXPECT_NEAR(areaOf(shapeOf(back.get())) / areaOf(image), 1, 0.001);
}

TEST(RDXform, ChangedPropertiesChangeTheAnswer) {
    const Ref<IRDXform> xform = transformOf("sentinel1_slc");
    const Json point = sample("sentinel1_slc")->all["geolocationGrid"][5];
    const WKSPointZ place{point["longitude"], point["latitude"], point["height"]};
    // Starts from the same place at each call, so a different pixel can only come from a changed
    // setting.
    const auto pixelOf = [&] {
        WKSPointZ pixel = place;
        EXPECT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &pixel), S_OK);
        return pixel;
    };
    const WKSPointZ before = pixelOf();
    ASSERT_EQ(xform->put_PixelTimeOrdering(Bstr("Decreasing")), S_OK);
    int32_t columns = 0;
    ASSERT_EQ(xform->get_Cols(&columns), S_OK);
    // Mirroring keeps the centres of the outer columns in place: with 100 columns, column 10
    // becomes 89.
    EXPECT_NEAR(pixelOf().x, columns - 1 - before.x, 1e-6);

    // In a projected reference the place leads to the same pixel.
    ASSERT_EQ(xform->put_PixelTimeOrdering(Bstr("Increasing")), S_OK);
    EXPECT_NEAR(pixelOf().x, before.x, 1e-6);
    const SpatialReference zone = SpatialReference::fromCode(32738);
    // From here on the ground side is in zone coordinates, so the place has to be projected before
    // it is handed over.
    ASSERT_EQ(xform->putref_SpatialReference(newReference(zone).get()), S_OK);
    Coord there{place.x, place.y};
    Projection(SpatialReference::fromCode(4326), zone).apply({&there, 1});
    WKSPointZ pixel{there.x, there.y, place.z};
    ASSERT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &pixel), S_OK);
    EXPECT_NEAR(pixel.x, before.x, 1e-3);
    EXPECT_NEAR(pixel.y, before.y, 1e-3);

    // Both points are set back to the place, because the transform above has overwritten pixel
    // with image coordinates.
    WKSPointZ timed = pixel = {there.x, there.y, place.z};
    ASSERT_EQ(xform->Transform3DEx(TransformReverse, VARIANT_TRUE, 1, &timed), S_OK);
    double first = 0, interval = 0;
    ASSERT_EQ(xform->get_FirstLineTime(&first), S_OK);
    ASSERT_EQ(xform->get_AzimuthTimeInterval(&interval), S_OK);
    EXPECT_NEAR(timed.y, first - before.y * interval, 1e-5);
    // The setter accepts the number, although seven rows contradict the times of the first and
    // last line. The error appears at the next transform, which has to make the model again.
    ASSERT_EQ(xform->put_Rows(7), S_OK);
    EXPECT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &pixel), E_FAIL);
}

// A geocoded product is right for places at its own height. Higher places are seen nearer to the satellite and are
// displaced.
TEST(RDXform, MovesWhatLiesInTheMapAlreadyByItsHeight) {
    const Ref<Properties> product = sample("sentinel1_slc");
    Json& all = product->all;
    // A Capella product is read without a slant range time, so the property may be missing here.
    all.erase("SAR_Product_SlantRangeTime");
    all["SAR_Product_MissionId"] = "capella-2";
    all["SAR_Product_ProductType"] = "GEO";
    // The property must exist, but a text instead of a record means that there is no target
    // position.
    all["SAR_Product_CenterPixel"] = "";
    // The height of 100 m is read from the brackets. The outer braces make a list of one object,
    // the form that readCapella demands.
    all["SAR_Product_TerrainModels"] = {{{"type", "reprojection"}, {"name", "ExplicitInflatedWGS84[100]"}}};
    const auto xform = create<IRDXform>(classes::RDXform);
    ASSERT_EQ(xform->InitFromKeyProperties(product.get()), S_OK);
    const Json& point = all["geolocationGrid"][8];
    const Coord place{point["longitude"], point["latitude"]};
    // The first point lies at the product's own height, the second 1000 m above it.
    WKSPointZ seen[] = {{place.x, place.y, 100}, {place.x, place.y, 1100}};
    ASSERT_EQ(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 2, seen), S_OK);
    const auto moved = [&](const WKSPointZ& to) {
        // Turns degrees into metres with 111 km per degree. Degrees of longitude are shortened by
        // the cosine of the latitude.
        return 111e3 * std::hypot((to.x - place.x) * std::cos(place.y * M_PI / 180), to.y - place.y);
    };
    EXPECT_NEAR(moved(seen[0]), 0, 0.01);
    // The displacement is the additional height divided by the tangent of the angle: about 2145 m
    // at 25 degrees and 1000 m at 45. Both lie within 800 to 2200.
    EXPECT_NEAR(moved(seen[1]), 1500, 700) << "it looks down at 25 to 45 degrees";
}

// Texts store the side to which the antenna looks; streams have no field for it.
TEST(RDXform, LooksToItsOwnSideOrNowhere) {
    const Ref<IRDXform> xform = transformOf("sentinel1_slc");
    const auto placeOf = [](const Ref<IUnknown>& model, WKSPointZ& point) {
        // Sets the point anew, so the same pixel and height are used whatever the last call left
        // there.
        point = {1000, -700, 100};
        return model.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &point);
    };
    WKSPointZ own, told;
    ASSERT_EQ(placeOf(xform, own), S_OK);
    ASSERT_EQ(placeOf(fromXml(toXml(xform.get())), told), S_OK);
    EXPECT_NEAR(told.x, own.x, 1e-9);
    const Ref<IUnknown> streamed = fromRecord(recordOf(xform.get()));
    EXPECT_EQ(placeOf(streamed, told), E_PENDING);
    // An area around the expected place tells the streamed transform the side that it has lost.
    const Box2 around{own.x - 0.3, own.y - 0.3, own.x + 0.3, own.y + 0.3};
    ASSERT_EQ(streamed.query<IRDXform>()->DefineForwardXform(newEnvelope(around).get()), S_OK);
    ASSERT_EQ(placeOf(streamed, told), S_OK);
    EXPECT_NEAR(told.x, own.x, 1e-9);
}

TEST(RDXform, ComesBackFromAStream) {
    checkPersisted(transformOf("sentinel1_slc"));
    checkPersisted(transformOf("sentinel1_grdh"));
    const Ref<IBlobStream> old = newMemoryStream(2);
    SaveObject(transformOf("sentinel1_slc").get(), old.get());
    // Saving leaves the position behind the record, so the stream is rewound before loading.
    check(old->Seek(0, IStream::FromStart, nullptr));
    Bstr type;
    ASSERT_EQ(LoadObject<IRDXform>(old.get())->get_ProductType(type.out()), S_OK);
    EXPECT_EQ(type.str(), "SLC");
}

TEST(RDXform, ProductsThatLackSomethingLeaveTheModelAlone) {
    const Ref<IRDXform> xform = transformOf("sentinel1_slc");
    const Ref<Properties> part = sample("sentinel1_grdh");
    // A GRD product can't be placed without its conversions, so reading it fails. The type must
    // then still be that of the first product.
    part->all.erase("SAR_Product_CoordinateConversion");
    EXPECT_EQ(xform->InitFromKeyProperties(part.get()), E_FAIL);
    Bstr type;
    ASSERT_EQ(xform->get_ProductType(type.out()), S_OK);
    EXPECT_EQ(type.str(), "SLC");
    EXPECT_EQ(xform->InitFromKeyProperties(nullptr), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa

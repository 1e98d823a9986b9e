/*
 * Checks what a FrameInfo tells as JSON in each shape, what it keeps when stored, and how a list
 * of them gathers images and cameras. The helpers build a frame camera, wrap it in a FrameInfo and
 * write that into an empty JSON object. The option "f" chooses the shape, and "WGS84" makes the
 * position appear as longitude, latitude and altitude instead of a point in the map's system.
 */
#include <vexa/camera.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// 5995 x 4001 pixels of 6 µm, 1200 m above the equator at 15 degrees east.
Ref<IGeodataXform> camera(const char* id) {
    const auto made = create<IFrameXform5>(classes::FrameXform);
    // In micrometres, with the origin in the middle of the film. writeCamera gets the size back
    // from it: 2 * 17982 / 6 + 1.5 = 5995.5, cut to 5995 columns, and 2 * 12000 / 6 + 1.5 =
    // 4001.5, cut to 4001 rows.
    const std::vector<double> film{-17982, 6, 0, 12000, 0, 6};
    EXPECT_EQ(made->DefineInteriorOrientation(TransformForward, Variant(film).get()), S_OK);
    EXPECT_EQ(made->put_FocalLength(35000), S_OK);
    EXPECT_EQ(made->put_CameraID(Bstr(id)), S_OK);
    EXPECT_EQ(made->PutOrientationAngles(1, -2, 30, VARIANT_TRUE), S_OK);
    EXPECT_EQ(made->putref_SensorPosition(newPoint({500000, 0}, 1200).get()), S_OK);
    // 32633 is UTM zone 33 north, whose central meridian of 15 degrees has the easting 500000.
    EXPECT_EQ(made->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()), S_OK);
    return made.query<IGeodataXform>();
}
Ref<IFrameInfo> frame(int32_t id, const Ref<IGeodataXform>& xform) {
    const auto info = create<IFrameInfo>(classes::FrameInfo);
    EXPECT_EQ(info->put_ID(id), S_OK);
    EXPECT_EQ(info->put_URI(Bstr("/flights/7/a.tif")), S_OK);
    // Day 25569 is 1970-01-01, so this is 1.5 days later: 1.5 * 86400000 = 129600000 ms.
    EXPECT_EQ(info->put_AcquisitionDate(25570.5), S_OK);
    EXPECT_EQ(info->putref_GeodataXform(xform.get()), S_OK);
    return info;
}
// A reference of 0 leaves "WGS84" out.
Ref<IPropertySet> shape(const char* which, int reference = 0) {
    const Ref<IPropertySet> options = newPropertySet();
    setProperty(options.get(), "f", which);
    if (reference) setProperty(options.get(), "WGS84", newReference(SpatialReference::fromCode(reference)));
    return options;
}
// Returns the object also after a failure, so a test can see that nothing was written.
Json told(const Ref<IFrameInfo>& info, const Ref<IPropertySet>& options, HRESULT result = S_OK) {
    const Ref<IJSONObject> json = newJsonObject(Json::object());
    EXPECT_EQ(info->WriteJSON(options.get(), json.get()), result);
    return jsonOf(json.get());
}
Json listed(const Ref<IFrameInfos>& all, const char* which) {
    const Ref<IJSONObject> json = newJsonObject(Json::object());
    EXPECT_EQ(all.query<IJSONObjectSerialize>()->SerializeJSONObject(shape(which).get(), json.get()), S_OK);
    return jsonOf(json.get());
}

TEST(FrameInfo, TellsItsCameraAndItsPlace) {
    const Ref<IFrameInfo> info = frame(7, camera("Cam"));
    // Make and model are empty because they are only filled when a raster is read. The pixel size
    // is (6 + 6) / 2000 = 0.006 mm.
    EXPECT_EQ(told(info, shape("c")), Json::parse(R"({"id": "Cam", "make": "", "model": "", "focalLength": 35.0,
        "pixelSize": 0.006, "rows": 4001, "cols": 5995})"));

    Json both = told(info, shape("a", 4326));
    EXPECT_EQ(both["name"], "a.tif");
    EXPECT_EQ(both["cameraID"], "Cam");
    EXPECT_EQ(both["acquisitionDate"], 129600000);  // noon of the second day of 1970
    EXPECT_NEAR(both["gps"]["longitude"], 15, 1e-9);
    EXPECT_NEAR(both["gps"]["latitude"], 0, 1e-9);
    EXPECT_NEAR(both["gps"]["altitude"], 1200, 1e-6);
    EXPECT_NEAR(both["orientation"]["phi"], -2, 1e-9);
    EXPECT_EQ(both["orientation"]["clockwise"], true);
    EXPECT_EQ(both["cols"], 5995);
    for (const int heights : {0, 6360}) {  // without a vertical system, and above the sea in feet
        const Ref<IGeodataXform> inFeet = camera("Cam");
        ASSERT_EQ(inFeet->putref_SpatialReference(newReference(SpatialReference::fromCode(2227, heights)).get()), S_OK);
        // A US survey foot is 1200 / 3937 m, so 1200 ft are about 365.76 m. The target has no
        // vertical system in either case, so writeFrame scales the height itself.
        EXPECT_NEAR(told(frame(7, inFeet), shape("f", 4326))["gps"]["altitude"], 1200 * 1200 / 3937.0, 1e-6) << heights;
    }

    // Without options the shape is "r", which holds the transform as a whole and no separate
    // angles.
    const Json frameAlone = told(info, shape("f")), raster = told(info, nullptr);
    EXPECT_EQ(frameAlone["uri"], "/flights/7/a.tif");
    EXPECT_TRUE(frameAlone.contains("perspectiveCenter") && !frameAlone.contains("cols"));
    EXPECT_TRUE(raster.contains("geodataXform") && !raster.contains("orientation"));
    // A polynomial is no frame camera. The refusal comes before the first element is written, so
    // the object stays empty.
    EXPECT_EQ(told(frame(1, create<IGeodataXform>(classes::PolynomialXform)), shape("f"), E_FAIL), Json::object());
}

TEST(FrameInfo, IsStoredWithItsCamera) {
    const Ref<IFrameInfo> info = frame(7, camera("Cam"));
    EXPECT_EQ(info->putref_Center(newPoint({3, 4}).get()), S_OK);
    EXPECT_EQ(info->putref_Properties(shape("any").get()), S_OK);
    checkPersisted(info, false);
    // Starts as true, to show that IsEqual writes its answer also when it returns S_FALSE.
    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(info.query<IClone>()->IsEqual(frame(7, nullptr).query<IClone>().get(), &equal), S_FALSE);
    EXPECT_EQ(equal, VARIANT_FALSE);
}

TEST(FrameInfos, ListImagesAndTheirCameras) {
    const auto all = create<IFrameInfos>(classes::FrameInfos);
    for (const char* id : {"B", "A", "B"}) ASSERT_EQ(all->Add(frame(1, camera(id)).get()), S_OK);
    // A frame without a transform has no camera. It may be in the list, but "g" leaves it out:
    // three images remain of four.
    ASSERT_EQ(all->Add(frame(9, nullptr).get()), S_OK);
    const Json project = listed(all, "g");
    ASSERT_EQ(project["images"].size(), 3u);
    EXPECT_NEAR(project["images"][2]["gps"]["longitude"], 15, 1e-9);
    ASSERT_EQ(project["cameras"].size(), 2u);
    // Each camera appears once, in the order of its first image.
    EXPECT_EQ(project["cameras"][0]["id"], "B");
    EXPECT_EQ(project["cameras"][1]["id"], "A");
    EXPECT_EQ(listed(all, "c")["cameras"], project["cameras"]);
    // An unknown shape is no error and adds nothing.
    EXPECT_EQ(listed(all, "x"), Json::object());

    Json own = listed(all, "r");
    const auto again = create<IFrameInfos>(classes::FrameInfos);
    // Reads into the same list each time, so that the second, refused reading meets a list that is
    // already filled.
    const auto read = [&](const Json& json) {
        return again.query<IJSONObjectSerialize>()->DeserializeJSONObject(nullptr, newJsonObject(json).get());
    };
    ASSERT_EQ(read(own), S_OK);
    EXPECT_EQ(read(project), E_FAIL);  // and the earlier content stays
    EXPECT_EQ(listed(again, "g"), project);
    EXPECT_EQ(listed(again, "r"), own);
}

}  // namespace
}  // namespace vexa

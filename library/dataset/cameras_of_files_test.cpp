// The camera that an image file names, for the records of a collection and for the camera database.
#include <vexa/camera.h>

#include "dataset/test_ramps.h"
#include "platform/core/containers.h"
#include "platform/core/json.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

using CamerasOfFiles = RampFolder;

TEST_F(CamerasOfFiles, AreKnownByTheirExif) {
    const Ref<IRasterDataset> image = make("a.tif");
    const auto properties = image.query<IRasterKeyProperties>();
    check(properties->SetProperty(Bstr("EXIF_Make"), Variant("DJI")));
    check(properties->SetProperty(Bstr("EXIF_Model"), Variant("FC6310")));
    check(properties->SetProperty(Bstr("EXIF_FocalLength"), Variant("(8.8)")));

    const auto info = create<IFrameInfo>(classes::FrameInfo);
    // The number 5 goes in with the raster, and the URI read back must be the file's full path, so
    // the record has to get it from the raster itself.
    ASSERT_EQ(info->InitFromRaster(5, full(image).get()), S_OK);
    Bstr uri;
    ASSERT_EQ(info->get_URI(uri.out()), S_OK);
    EXPECT_EQ(bstrToUtf8(uri), path("a.tif"));
    check(info->putref_GeodataXform(create<IGeodataXform>(classes::FrameXform).get()));
    const Ref<IPropertySet> options = newPropertySet();
    setProperty(options.get(), "f", "c");
    const Ref<IJSONObject> camera = newJsonObject(Json::object());
    ASSERT_EQ(info->WriteJSON(options.get(), camera.get()), S_OK);
    EXPECT_EQ(jsonOf(camera.get())["make"], "DJI");
    EXPECT_EQ(jsonOf(camera.get())["model"], "FC6310");

    const auto cameras = create<ICameraManager>(classes::CameraManager);
    Ref<IPropertySet> found;
    // The same file is asked for twice, by its plain path and through a GTIFF_DIR prefix, and both
    // must be refused for their size. The camera itself is known: MatchCameraForImage accepts this
    // very raster below and reports 5472 columns.
    for (const std::string& name : {path("a.tif"), "GTIFF_DIR:1:" + path("a.tif")})
        EXPECT_EQ(cameras->FindCameraForImage(Variant(name).get(), found.out()), E_OTHER_IMAGE_SIZE) << name;
    // A number names no image. The answer is S_FALSE, which is a success code, so a caller that
    // tests for failure alone would take it for a find.
    EXPECT_EQ(cameras->FindCameraForImage(Variant(1).get(), found.out()), S_FALSE);
    ASSERT_EQ(cameras->MatchCameraForImage(Variant(image).get(), found.out()), S_OK);
    EXPECT_EQ(property(found.get(), "columns").as<int32_t>(), 5472);
    const Ref<IPropertySet> told = newPropertySet();
    // The keys are mixed on purpose, one with the EXIF_ prefix and one without, and both values
    // are in lower case. The lookup has to accept either form.
    setProperty(told.get(), "EXIF_Make", "sony");
    setProperty(told.get(), "model", "dsc-rx1");
    ASSERT_EQ(cameras->FindCameraForImage(Variant(told).get(), found.out()), S_OK);
    EXPECT_EQ(property(found.get(), "rows").as<int32_t>(), 4000);
    setProperty(found.get(), "rows", 1);  // changes a copy of the record
    ASSERT_EQ(cameras->FindCameraForImage(Variant(told).get(), found.out()), S_OK);
    EXPECT_EQ(property(found.get(), "rows").as<int32_t>(), 4000);

    Ref<IStringArray> models;
    // The text holds a make and the beginning of a model, in another case than the record. The
    // final "m" leaves the three models that go on with "Mark".
    ASSERT_EQ(cameras->GetModels(Bstr("canon eos 5D m"), models.out()), S_OK);
    EXPECT_EQ(valuesOf(models.get()),
              (std::vector<std::string>{"Canon EOS 5D Mark II", "Canon EOS 5D Mark III", "Canon EOS 5D Mark IV"}));
    Ref<IStringArray> makes;
    ASSERT_EQ(cameras->GetMakes(makes.out()), S_OK);
    // The makes go back in as search texts, so a make that is listed must lead to at least one
    // model.
    for (const std::string& make : valuesOf(makes.get())) {
        ASSERT_EQ(cameras->GetModels(Bstr(make), models.out()), S_OK);
        EXPECT_FALSE(valuesOf(models.get()).empty()) << make;
    }
}

}  // namespace
}  // namespace vexa

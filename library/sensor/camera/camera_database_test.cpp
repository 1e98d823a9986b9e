/*
 * Tests name comparison, camera lookup and the refusal of damaged input on small JSON texts held
 * in the code. The lookup test runs a table of images through find, closest and fitting on one
 * database, so that their different strictness shows side by side. The expected results are
 * positions in the list of cameras.
 */
#include "sensor/camera/camera_database.h"

#include <vexa/camera.h>

#include "platform/com/error.h"
#include "platform/core/containers.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// The order matters, because the tests expect positions. Cameras 1 and 2 differ by the comment in
// the model and by focal length, camera 3 repeats the name of camera 0 in other letter case, and
// camera 4 has a number as its model.
const char* const file = R"json({
  "cameras": [
    {"make": "Kappa", "model": "Z 5D", "focallength": 35, "columns": 4000, "rows": 6000},
    {"make": "Kappa", "model": "Vox G7 X (2019)", "focallength": 24, "columns": 6000, "rows": 3376,
     "otherSupportedImageSizes": [{"columns": 6000, "rows": 4000}]},
    {"make": "Kappa", "model": "Vox G7 X (2021)", "focallength": 28},
    {"make": "KAPPA", "model": "kappa z 5d", "note": "its name is taken"},
    {"make": "Lumo", "model": 300, "mount": {"angles": [0.5, true, "up"]}}
  ],
  "rigs": [{"name": "Five"}]
})json";

TEST(CameraDatabase, ComparesNames) {
    EXPECT_EQ(cameraName("NIKON CORPORATION", "NIKON D850"), "NIKON D850");
    EXPECT_EQ(cameraName("Kappa", "Z 5D"), "Kappa Z 5D");
    EXPECT_EQ(cameraName("Kappa", " "), "");
    EXPECT_EQ(withoutComment("Vox G7 (2019)"), "Vox G7");
    // The hyphen separates words like a blank, so two words are shared. "z5d" further down is one
    // word and matches only once the blanks are removed.
    EXPECT_EQ(likeness("Kappa Z 5D", "kappa z-5d"), 2);
    EXPECT_EQ(likeness("Kappa Z 5D", "Kappa Z 6D"), 1);
    EXPECT_EQ(likeness("Kappa Z 5D", "Kappa Vox G7 X"), 0);
    EXPECT_EQ(likeness("Kappa Z 5D", "kappa z5d"), INT32_MAX);
    EXPECT_EQ(likeness("Kappa Z 5D", "Lumo Z 5D"), 0);
}

TEST(CameraDatabase, FindsTheCameraOfAnImage) {
    const CameraDatabase all(file);
    EXPECT_EQ(all.cameras().size(), 5u);
    // One fewer than the cameras, since camera 3 finds its name taken by camera 0.
    EXPECT_EQ(all.names().size(), 4u);
    // The record keeps the number as a number, although the camera's model is the text "300".
    EXPECT_EQ(property(all.cameras()[4].record.get(), "model").as<int32_t>(), 300);

    // Stands for an empty result, so that positions and misses compare as plain integers.
    constexpr int none = -1;
    const struct {
        CameraFacts image;
        int found;  // by the name alone
        int fitting;
        HRESULT wrong;
        int closest;
    } cases[] = {
        {{"Kappa", "z 5d", 35.0000001, 6000, 4000}, 0, 0, S_OK, 0},
        {{"Kappa", "Z 5D", 35.5, 6000, 4000}, 0, none, E_OTHER_FOCAL_LENGTH, 0},
        {{"Kappa", "Z 5D", 35, 5000, 4000}, 0, none, E_OTHER_IMAGE_SIZE, 0},
        {{"Kappa", "Z 6D", 35.5, 0, 0}, none, none, E_NO_SUCH_CAMERA, 0},   // much the same name, and lens
        {{"Kappa", "Z 6D", 36, 0, 0}, none, none, E_NO_SUCH_CAMERA, none},  // another lens
        {{"Kappa", "Z 6D", 0, 0, 0}, none, none, E_NO_SUCH_CAMERA, none},   // nothing to compare
        {{"Kappa", "Vox G7 X", 24, 6000, 4000}, none, 1, S_OK, 1},          // one of its other sizes
        {{"Kappa", "Vox G7 X", 28, 6000, 4000}, none, 2, S_OK, 2},
        {{"Kappa", "Vox G7 X", 50, 6000, 4000}, none, none, E_OTHER_FOCAL_LENGTH, none},
        {{"Lumo", "300", 0, 0, 0}, 4, 4, S_OK, 4},
    };
    for (const auto& [image, found, fitting, wrong, closest] : cases) {
        SCOPED_TRACE(image.model + " " + std::to_string(image.focalLength));
        const auto position = [](std::optional<size_t> index) { return index ? static_cast<int>(*index) : none; };
        EXPECT_EQ(position(all.find(image)), found);
        EXPECT_EQ(position(all.closest(image)), closest);
        // fitting throws where the others return nothing. If it returns, `wrong` must be S_OK; if
        // it throws, the code must be the expected one, so a wrong outcome of either kind is
        // noticed.
        try {
            EXPECT_EQ(position(all.fitting(image)), fitting);
            EXPECT_EQ(wrong, S_OK);
        } catch (const Failure& failure) {
            EXPECT_EQ(failure.code(), wrong);
        }
    }
}

TEST(CameraDatabase, RefusesADamagedFile) {
    // In turn: broken JSON, a missing list, a second camera without a model, and a rig without a
    // name.
    const std::pair<const char*, const char*> cases[] = {
        {"{", "Failed to parse the cameara database file."},
        {R"({"cameras": []})", "Failed to validate the camera database."},
        {R"({"cameras": [{"make": "A", "model": "B"}, {"make": "A", "model": null}], "rigs": []})",
         "Failed to add a camera (#2)."},
        {R"({"cameras": [], "rigs": [{"name": ""}]})", "Failed to add a rig (#1)."},
    };
    for (const auto& [text, message] : cases) {
        try {
            CameraDatabase all{std::string_view(text)};
            // Reached only if the constructor accepts the text.
            ADD_FAILURE() << text;
        } catch (const Failure& failure) {
            EXPECT_EQ(failure.text(), message);
        }
    }
}

}  // namespace
}  // namespace vexa

/*
 * Runs the transform against a small shared library that the test writes out, builds with c++ and
 * names in the settings. The setting must be in place before the transform is first used, since
 * the library is loaded once in a process. The steps then share one object: it refuses to
 * transform without an image, keeps its image when another is refused, moves a point there and
 * back, and is compared with a second object.
 */
#include <vexa/camera.h>

#include "platform/com/activation.h"
#include "platform/core/test_persisted.h"
#include "platform/core/settings.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace vexa {
namespace {

// A library for the test. It accepts images whose names begin with "b"; a pixel is a hundredth of a degree.
constexpr auto source = R"(
struct Point { double x, y; };
extern "C" int SetPictometryImage(const char16_t* name) { return name[0] == u'b' ? 7 : -1; }
extern "C" int TranslateImageToLatLongArrayEx(int count, Point* points, int image) {
    for (int i = 0; i < count; ++i) points[i] = {points[i].x / 100 + image, points[i].y / 100};
    return 0;
}
extern "C" int TranslateLatLongToImageArrayEx(int count, Point* points, int image) {
    for (int i = 0; i < count; ++i) points[i] = {(points[i].x - image) * 100, points[i].y * 100};
    return 0;
}
)";

TEST(PictometryXform, AsksTheSuppliersLibrary) {
    // The process number keeps test runs at the same time out of each other's folder.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("oblique" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::string code = folder / "translate.cpp", library = folder / "translate.so";
    std::ofstream(code) << source;
    ASSERT_EQ(std::system(("c++ -shared -fPIC -o '" + library + "' '" + code + "'").c_str()), 0);
    const char* before = std::getenv("VEXA_SETTINGS");
    // The value is copied because setenv may invalidate what getenv returned. Afterwards `before`
    // only tells whether the variable was set.
    const std::string settings = before ? before : "";
    setenv("VEXA_SETTINGS", folder.c_str(), 1);
    changeSettings(SettingsScope::user,
                   [&](SettingsKey& root) { root.keyAt("Software\\Pictometry\\VEXA").values["Library"] = library; });

    const auto xform = create<IPictometryXform>(classes::PictometryXform);
    WKSPoint point{100, -200};
    EXPECT_EQ(xform->Transform(TransformForward, 1, &point), E_PENDING);
    EXPECT_EQ(xform->put_ImageFile(Bstr("a.psi")), E_FAIL);
    ASSERT_EQ(xform.query<ICustomXform>()->Initialize(Bstr("b.psi"), nullptr), S_OK);
    EXPECT_EQ(xform->put_ImageFile(Bstr("a.psi")), E_FAIL);  // and the earlier image stays
    ASSERT_EQ(xform->Transform(TransformForward, 1, &point), S_OK);
    // The image's handle is 7, so x is 100 / 100 + 7 = 8 and y is -200 / 100 = -2. The way back
    // gives (8 - 7) * 100 = 100.
    EXPECT_EQ(point.x, 8);
    EXPECT_EQ(point.y, -2);
    ASSERT_EQ(xform->Transform(TransformReverse, 1, &point), S_OK);
    EXPECT_EQ(point.x, 100);
    checkPersisted(xform);
    const auto same = create<IPictometryXform>(classes::PictometryXform);
    // Starts as true, so the false expected below shows that IsEqual wrote a result.
    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(xform.query<IClone>()->IsEqual(same.query<IClone>().get(), &equal), S_OK);
    EXPECT_FALSE(equal);
    ASSERT_EQ(same->put_ImageFile(Bstr("b.PSI")), S_OK);
    EXPECT_EQ(xform.query<IClone>()->IsEqual(same.query<IClone>().get(), &equal), S_OK);
    EXPECT_TRUE(equal);

    if (before) setenv("VEXA_SETTINGS", settings.c_str(), 1);
    else unsetenv("VEXA_SETTINGS");
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace vexa

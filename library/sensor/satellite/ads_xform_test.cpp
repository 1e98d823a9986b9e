// A stereo pair, one image looking ahead and one looking back. The library that reads them is compiled from the source
// below.
#include <vexa/data_elements.h>
#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"
#include "platform/core/settings.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace vexa {
namespace {

// A pixel is 1e-7 radians. A height of 1 m displaces a place by 0.3 pixels, in opposite directions in the two images.
constexpr auto source = R"(
#include <cstring>
struct Image { double lean; } images[2] = {{3e-8}, {-3e-8}};
struct Point { double x, y, z; };
const double records[24] = {1, 2, 3}, pairs[2] = {5, 6};
extern "C" void* AdsOpen(const char* sup, const char*, const char* odf, const char* adj) {
    return strcmp(odf, adj) ? nullptr : strstr(sup, "ahead") ? &images[0] : strstr(sup, "back") ? &images[1] : nullptr;
}
extern "C" void AdsClose(void*) {}
extern "C" int AdsProperty(void*, const char* name, double* value) {
    const struct { const char* name; double value; } all[] = {
        {"FOCUS", 62.7}, {"CCDSIZE", 0.0065}, {"LEVEL", 1.9}, {"AVERAGEZ", 400}, {"L0", 10}, {"B0", 46},
        {"L1SCALE", 1}, {"L1ANGLE", 2}, {"XOFFSET", 3}, {"YOFFSET", 4}};
    for (const auto& one : all) if (!strcmp(one.name, name)) return *value = one.value, 1;
    return 0;
}
extern "C" int AdsImageToGround(void* image, Point* p, int count) {
    for (; count-- > 0; ++p) {
        p->x = 0.17 + 1e-7 * p->x - ((Image*)image)->lean * p->z;
        p->y = 0.8 - 1e-7 * p->y;
    }
    return 1;
}
extern "C" int AdsGroundToImage(void* image, Point* p, int count) {
    for (; count-- > 0; ++p) {
        p->x = (p->x - 0.17 + ((Image*)image)->lean * p->z) / 1e-7;
        p->y = (0.8 - p->y) / 1e-7;
    }
    return 1;
}
extern "C" int AdsTable(void*, int table, const double** numbers) {
    return table == 0 ? 0 : table == 1 ? (*numbers = records, 2) : (*numbers = pairs, 1);
}
)";

// The fourth name is null on purpose. The library below opens an image only if both orientation
// files have the same name, so these transforms work only when Init() fills the gap.
Ref<IADSXform2> scanner(const char* sup) {
    const auto xform = create<IADSXform2>(classes::ADSXform);
    EXPECT_EQ(xform->Init(Bstr(sup), Bstr("/flight/a.cam"), Bstr("/flight/a.odf"), nullptr), S_OK);
    return xform;
}

TEST(ADSXform, AsksTheSuppliersLibrary) {
    // The process number keeps test runs that go on at the same time out of each other's folder.
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("ads" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::string code = folder / "ads.cpp", library = folder / "ads.so";
    std::ofstream(code) << source;
    ASSERT_EQ(std::system(("c++ -shared -fPIC -o '" + library + "' '" + code + "'").c_str()), 0);
    const char* before = std::getenv("VEXA_SETTINGS");
    // The text is copied because setenv() may invalidate what getenv() returned. Afterwards the
    // pointer serves only to tell whether the variable was set.
    const std::string settings = before ? before : "";
    // Points the settings to the temporary folder, so that the change made below stays out of the
    // user's own.
    setenv("VEXA_SETTINGS", folder.c_str(), 1);

    WKSPoint point{100, -200};
    // Both are made before the library has a name. That works because Init() only stores the
    // files.
    const Ref<IADSXform2> ahead = scanner("/flight/ahead.sup"), back = scanner("/flight/back.sup");
    // Missing files are noticed before the library is looked for, hence E_PENDING and not E_FAIL.
    EXPECT_EQ(create<IADSXform>(classes::ADSXform)->Transform(TransformForward, 1, &point), E_PENDING);
    EXPECT_EQ(ahead->Transform(TransformForward, 1, &point), E_FAIL) << "nobody has named the library yet";
    // The transform that has just failed is used again below, which shows that neither the failed
    // search nor the failed opening is remembered.
    changeSettings(SettingsScope::user,
                   [&](SettingsKey& root) { root.keyAt(RasterRegistry::path).values["ADSLibrary"] = library; });
    // The library is found now, but it knows only names with "ahead" or "back" in them and returns
    // null for this one.
    EXPECT_EQ(scanner("/flight/other.sup")->Transform(TransformForward, 1, &point), E_FAIL);

    constexpr double degree = M_PI / 180;
    ASSERT_EQ(ahead->Transform(TransformForward, 1, &point), S_OK);
    EXPECT_NEAR(point.x * degree, 0.17 + 1e-5 - 400 * 3e-8, 1e-12) << "at the mean height of the image";
    EXPECT_NEAR(point.y * degree, 0.8 - 2e-5, 1e-12);
    // The way back uses the same height of 400 m, so the displacement cancels out and the pixel
    // returns.
    ASSERT_EQ(ahead->Transform(TransformReverse, 1, &point), S_OK);
    EXPECT_NEAR(point.x, 100, 1e-6);
    EXPECT_NEAR(point.y, -200, 1e-6);
    EXPECT_EQ(ahead.query<IGeodataXform2>()->Transform3D(TransformForward, 0, nullptr), S_FALSE);
    EXPECT_EQ(ahead->putref_SpatialReference(nullptr), E_INVALIDARG);
    int32_t count = 0;
    Variant numbers;
    // The library reports no records for table 0, which has to arrive as an error and not as an
    // empty array.
    EXPECT_EQ(ahead->GetFirstRecordTable(&count, numbers.out()), E_INVALIDARG);
    ASSERT_EQ(ahead->GetSecondRecordTable(&count, numbers.out()), S_OK);
    EXPECT_EQ(count, 2);
    // Two records of 12 numbers each.
    EXPECT_EQ(countOf(numbers.get()), 24u);
    EXPECT_EQ(ahead->GetProperty(Bstr("COLOUR"), numbers.out()), E_INVALIDARG);

    // In the epipolar plane a place has the same row in both images, and its height is a difference in x.
    const auto first = create<IEpipolarXform3>(classes::EpipolarXform),
               second = create<IEpipolarXform3>(classes::EpipolarXform);
    // A thousand pixels each way, with whole numbers at their centres.
    const Ref<IEnvelope> extent = newEnvelope({-0.5, -999.5, 999.5, 0.5});
    // The last argument chooses the image: true makes the transform of the first one, false that
    // of the second.
    ASSERT_EQ(first->DefineFromStereoPair(ahead.get(), extent.get(), back.get(), extent.get(), VARIANT_TRUE), S_OK);
    ASSERT_EQ(second->DefineFromStereoPair(ahead.get(), extent.get(), back.get(), extent.get(), VARIANT_FALSE), S_OK);
    double cell = 0, step = 0, focus = 0, yOffset = 0;
    ASSERT_EQ(first->get_Resolution(&cell), S_OK);
    ASSERT_EQ(first->get_ElevationResolution(&step), S_OK);
    // For line scanners the step in height is simply the size of a cell.
    EXPECT_EQ(step, cell);
    Ref<IGeodataXform> onMap;
    ASSERT_EQ(first->get_GeodataXform(onMap.out()), S_OK);
    WKSPointZ place{500, -500, 400};
    // Turns the pixel into a place on the map. The height of 400 m is that at which the two images
    // are made to coincide.
    ASSERT_EQ(onMap.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &place), S_OK);
    for (const double higher : {0.0, 100.0}) {
        WKSPointZ a{place.x, place.y, 400 + higher}, b = a;
        ASSERT_EQ(first.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &a), S_OK);
        ASSERT_EQ(second.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &b), S_OK);
        EXPECT_NEAR((a.y - b.y) / cell, 0, 0.01);
        // At 100 m above the mean the images shift by 30 pixels in opposite directions, which
        // makes 60. At the mean height there is no difference.
        EXPECT_NEAR((a.x - b.x) / cell, 0.6 * higher, 0.5);
    }
    // The same place has a height some 46 m less on a map with heights above the sea.
    const SpatialReference zone = SpatialReference::fromCode(32632, SpatialReference::ellipsoidalHeights),
                           aboveSea = zone.withVertical(5773);
    WKSPointZ onSea = place;
    Projection(zone, aboveSea).apply(&onSea.x, &onSea.y, &onSea.z, 1);
    EXPECT_NEAR(place.z - onSea.z, 46, 4);
    const auto low = create<IEpipolarXform3>(classes::EpipolarXform);
    ASSERT_EQ(low->DefineFromStereoPairEx(ahead.get(), extent.get(), back.get(), extent.get(),
                                          newReference(aboveSea).get(), VARIANT_TRUE),
              S_OK);
    Ref<IGeodataXform> seaMap;
    ASSERT_EQ(low->get_GeodataXform(seaMap.out()), S_OK);
    ASSERT_EQ(seaMap.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &onSea), S_OK);
    // Ignoring the change of 46 m in height would move x by about 46 * 0.3 = 14 pixels, far beyond
    // this tolerance.
    EXPECT_NEAR(onSea.x, 500, 0.1);
    int32_t level = 0;
    // Parameters that aren't wanted may be null. The library's LEVEL of 1.9 arrives as the whole
    // number 1.
    ASSERT_EQ(second->GetADSSensorParameters(&focus, nullptr, &level, nullptr, nullptr, nullptr, nullptr, nullptr,
                                             nullptr, &yOffset),
              S_OK);
    EXPECT_EQ(focus, 62.7);
    EXPECT_EQ(level, 1);
    EXPECT_EQ(yOffset, 4);
    ASSERT_EQ(second->GetADSPairArray(&count, numbers.out()), S_OK);
    EXPECT_EQ(count, 1);

    checkPersisted(ahead, false);
    // A transform that went through XML has to give the same record as the one it came from.
    EXPECT_EQ(recordOf(fromXml(toXml(ahead.get())).get()), recordOf(ahead.get()));
    const Ref<IStringArray> from = newStringArray(std::vector<std::string>{"/flight"}),
                            to = newStringArray(std::vector<std::string>{"/new"});
    // Replacing the folder has to reach the fourth file too, although its name was only derived
    // from the third.
    ASSERT_EQ(ahead.query<IItemPaths2>()->ReplacePaths(from.get(), to.get()), S_OK);
    Bstr sup, adj;
    ASSERT_EQ(ahead->GetFiles(sup.out(), nullptr, nullptr, adj.out()), S_OK);
    EXPECT_EQ(sup.str(), "/new/ahead.sup");
    EXPECT_EQ(adj.str(), "/new/a.odf");

    // Gives later tests in this process their settings back before the folder with the temporary
    // ones is deleted.
    if (before) setenv("VEXA_SETTINGS", settings.c_str(), 1);
    else unsetenv("VEXA_SETTINGS");
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace vexa

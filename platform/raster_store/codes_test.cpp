/*
 * Draws small rasters in memory, from land cover to photos, and checks whether holdsCodes takes
 * their pixels for codes. Each case is a formula for the pixel at x and y. The rasters get neither
 * a colour table nor category names, so the pixels alone decide.
 */
#include "platform/raster_store/codes.h"

#include "platform/raster_store/gdal.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace vexa {
namespace {

TEST(Codes, AreKnownByTheirEdges) {
    setUpGdal();
    // Noise from 0 to 999 that is the same in every run, so a failure can be repeated.
    const auto chance = [](int x, int y) { return (x * 7919 + y * 104729 + x * y * 31) % 1000; };
    // Areas that meet in threes, as those of maps do.
    const auto area = [](int x, int y) { return (x + y / 7 % 2 * 4) / 9 * 5 + y / 7 * 3; };
    const auto hills = [](int x, int y) { return 300 + 80 * std::sin(x / 30.0) * std::cos(y / 20.0); };
    // The plan and the mask of 0 and 255 differ only in thickness. A plan's line at x = 20 and 21
    // gives a row 2 black pixels and 4 differing pairs, from (18, 20) to (21, 23): 4 * 2 < 6 * 4,
    // so it is a drawing. An area 25 wide has 4 such pairs as well, but 4 * 25 is more than 24.
    const std::tuple<const char*, bool, std::function<double(int, int)>> cases[] = {
        {"land cover", true, [&](int x, int y) { return area(x, y) % 11 * 10; }},
        {"areas numbered row by row", true, [](int x, int y) { return (x + y / 12 % 2 * 5) / 12 + y / 12 * 20; }},
        {"land cover with noise", true,
         [&](int x, int y) { return chance(x, y) < 50 ? chance(y, x) % 8 : x / 9 * 5 % 8; }},
        {"a forest mask", true, [](int x, int y) { return (x / 5 + y / 8) % 2; }},
        {"a forest mask with 255 around", true,
         [](int x, int y) { return x < 20 || y > 150 ? 255 : (x / 5 + y / 8) % 2; }},
        {"the same with little forest", true,
         [](int x, int y) { return x + y / 4 < 90 || x > 150 ? 255 : x / 5 == 20 && y / 8 == 12; }},
        {"two codes", true, [](int x, int y) { return (x / 5 + y / 8) % 2 * 10 + 10; }},
        {"land cover from 0 to 255", true, [&](int x, int y) { return area(x, y) % 6 * 51; }},
        {"a scanned plan", false, [](int x, int y) { return x % 20 < 2 || (x + y) % 50 < 2 ? 0 : 255; }},
        {"the same in 16 bits", false, [](int x, int y) { return x % 20 < 2 || (x + y) % 50 < 2 ? 0 : 65535; }},
        {"a mask of 0 and 255", true, [](int x, int y) { return (x / 25 + y / 30) % 2 * 255; }},
        {"land, lakes and the sea", true,
         [](int x, int y) { return x < 90 + y / 2                  ? 255
                                   : x / 20 % 3 == 1 && y / 25 % 2 ? 128
                                                                   : 0; }},
        {"hills", false, hills},
        {"hills whose pixels were repeated", false, [&](int x, int y) { return hills(x / 4 * 4, y / 4 * 4); }},
        {"a photo", false, [&](int x, int y) { return 100 + 60 * std::sin(x / 3.0) + chance(x, y) % 9; }},
        {"a dark photo", false, [&](int x, int y) { return chance(x, y) % 12; }}};
    for (const auto& [name, areCodes, value] : cases) {
        // With 200 pixels along a side, the samples of 64 start at 0, 19, 38 and so on up to 136.
        // They overlap, so every pixel is looked at. Int32 holds the values of all cases, 65535
        // included.
        const auto made = GetGDALDriverManager()->GetDriverByName("MEM")->Create("", 200, 200, 1, GDT_Int32, nullptr);
        const DatasetHandle raster(made);
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 200; ++x) {
                double pixel = std::round(value(x, y));
                ASSERT_EQ(
                    raster->GetRasterBand(1)->RasterIO(GF_Write, x, y, 1, 1, &pixel, 1, 1, GDT_Float64, 0, 0, nullptr),
                    CE_None);
            }
        EXPECT_EQ(holdsCodes(*raster), areCodes) << name;
    }
}

}  // namespace
}  // namespace vexa

// Small rasters of all types and formats are read as they were written.
#include "platform/raster_store/small_raster.h"

#include "platform/core/file.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/test_folder.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

class SmallRasters : public TestFolder {};

// Writes each combination over a leftover companion file, then compares georeference, type, masks
// and values with what was put in.
TEST_F(SmallRasters, ComeBackAsTheyWere) {
    // The limit holds for the whole process, so the old one is kept, to be set again after the
    // loops.
    const GIntBig room = GDALGetCacheMax64();
    // Three bands of floats need more for a page of an MRF.
    GDALSetCacheMax64(1 << 20);
    // 83 pixels take 11 bytes of a mask, of which the last has only 3 bits in use. They also take
    // more than one word of 64 bits.
    constexpr int32_t width = 83, height = 9;  // rows of the mask don't end at whole bytes
    const SmallRasterWriter writer(SpatialReference::fromCode(32633));
    // In GDAL's order: left, cell width, a zero, top, another zero, and the cell height, which is
    // negative as rows run southward. The grid tells that height as a positive 0.25.
    const std::array<double, 6> place{500000, 0.5, 0, 5500000, 0, -0.25};
    for (const rstPixelType type : {PT_U4, PT_U8, PT_S8, PT_U16, PT_S32, PT_F32, PT_F64})
        for (const int32_t bands : {1, 3})
            for (const char* format : {"TIFF", "PNG", "MRF"}) {
                // `format` is a pointer, so it is compared as a string to get its text rather than
                // its address.
                if (format == std::string("PNG") && type != PT_U8 && type != PT_U16) continue;
                if (format == std::string("MRF") && (type == PT_U4 || type == PT_S8)) continue;
                SCOPED_TRACE(std::string(format) + " " + std::to_string(type) + " x " + std::to_string(bands));
                std::vector<OwnedPlane> owned;
                std::vector<Plane> planes;
                for (int32_t band = 0; band < bands; ++band) {
                    // `owned` holds the memory of the pixels and must live as long as the planes
                    // that refer to it.
                    const Plane plane = owned.emplace_back(width, height, type).plane();
                    visitPlane(plane, [&](auto view) {
                        // Values are 0 to 12, so they fit even the 4 bits of PT_U4. Neighbours
                        // differ, and so do bands: pixel 1 is 7 in the first band and 9 in the
                        // third.
                        for (size_t i = 0; i < view.size(); ++i)
                            view.pixels[i] = static_cast<typename decltype(view)::Value>((i * 7 + band) % 13);
                    });
                    plane.mask.setAll();
                    // Pixels 0, 5, 10 and so on are invalid. As 83 isn't a multiple of 5, the
                    // pattern shifts from row to row: the second row starts with pixel 83, and its
                    // first invalid one is 85, in column 2. A mask with rows out of step would be
                    // noticed.
                    for (size_t i = 0; i < plane.size(); i += 5) plane.mask.clear(i);
                    if (band == 0 && bands > 1) plane.mask.clear(1);  // valid in the other bands
                    planes.push_back(plane);
                }
                const std::string path = this->path("small." + formatNamed(format).extension);
                // Belongs to the raster that was there before. Its key "of" must be gone after
                // writing, which is checked below.
                replaceFile(path + ".aux.xml",
                            "<PAMDataset><Metadata><MDI key=\"of\">another</MDI></Metadata></PAMDataset>");
                writer.write(path, formatNamed(format), {place, planes, {}, true});
                const auto file = RasterSource::open(path);
                const auto info = file->info();
                EXPECT_EQ(info->bands.size(), static_cast<size_t>(bands));
                EXPECT_EQ(info->bands[0].type, type);
                EXPECT_EQ(info->grid().left, 500000);
                EXPECT_EQ(info->grid().cellHeight, 0.25);
                EXPECT_EQ(info->reference, SpatialReference::fromCode(32633));
                EXPECT_TRUE(keyProperty(*file, "DataType"));
                EXPECT_FALSE(keyProperty(*file, "of"));
                for (int32_t band = 0; band < bands; ++band) {
                    const OwnedPlane found(width, height, type);
                    file->read(band + 1, {0, 0, width, height}, found.plane());
                    for (size_t i = 0; i < found.plane().size(); ++i) {
                        // Pixel 1 is expected to be valid in all bands, although the first band
                        // lacks it, since a single mask serves them all. PNG has no mask, so there
                        // even the pixels that were invalid are compared by value.
                        const bool isValid = format == std::string("PNG") || i % 5;
                        ASSERT_EQ(found.plane().mask.isValid(i), isValid) << i;
                        if (isValid)
                            visitPlane(found.plane(),
                                       [&](auto view) { ASSERT_EQ(view.pixels[i], (i * 7 + band) % 13); });
                    }
                }
            }
    GDALSetCacheMax64(room);
}

// The first description is about the whole raster, the next about its first band.
TEST_F(SmallRasters, TellWhatTheirBandsAre) {
    const Description whole{.items = {{"ACQUISITION_DATE", "2024-05-06"}}},
        heights{.items = {{"WAVELENGTH", "450"}}, .name = "Height", .unit = "m", .scale = 0.1, .offset = 50};
    const SmallRasterWriter writer(SpatialReference::fromCode(32633), {whole, heights});
    const OwnedPlane pixels(5, 5, PT_U8);
    std::fill_n(static_cast<uint8_t*>(pixels.plane().pixels), 25, uint8_t{7});
    pixels.plane().mask.setAll();
    // Labels must not inherit what describes the image. They are expected to have no acquisition
    // date, and a band with an empty name and unit, a scale of 1 and an offset of 0.
    for (const char* format : {"TIFF", "PNG", "MRF"})
        for (const bool isThematic : {false, true}) {  // a raster of labels for the same image
            SCOPED_TRACE(std::string(format) + (isThematic ? " of labels" : ""));
            const std::string path = this->path("small." + formatNamed(format).extension);
            writer.write(path, formatNamed(format),
                         {{500000, 1, 0, 5500000, 0, -1}, {&pixels.plane(), 1}, {}, isThematic});
            const std::vector<Description> told = descriptionsOf(*RasterSource::open(path));
            EXPECT_EQ(told[0].items.contains("ACQUISITION_DATE"), !isThematic);
            EXPECT_EQ(std::tuple(told[1].name, told[1].unit, told[1].scale, told[1].offset),
                      isThematic ? std::tuple("", "", 1.0, 0.0) : std::tuple("Height", "m", 0.1, 50.0));
        }
}

TEST_F(SmallRasters, MayLieTiltedInTheMap) {
    const SmallRasterWriter writer(SpatialReference::fromCode(32633));
    // Both rotation terms are set, so the transform isn't upright. Column 4 of row 2 lies at x =
    // 500000 + 4 * 0.5 + 2 * 0.25 = 500002.5 and y = 5500000 + 4 * 0.125 - 2 * 0.5 = 5499999.5.
    const std::array<double, 6> place{500000, 0.5, 0.25, 5500000, 0.125, -0.5};
    const OwnedPlane pixels(20, 10, PT_U8);
    pixels.plane().mask.setAll();
    for (const char* format : {"TIFF", "PNG", "JPEG", "CRF", "MRF"}) {
        const std::string path = this->path("tilted." + formatNamed(format).extension);
        writer.write(path, formatNamed(format), {place, {&pixels.plane(), 1}});
        const std::array<double, 6> own{0, 1, 0, 0, 0, 1};  // the geotransform of a raster without georeference
        // An MRF is written without a transform, so it reads as one that has none; the others must
        // return all six numbers exactly.
        EXPECT_EQ(RasterSource::open(path)->info()->transform, format == std::string("MRF") ? own : place) << format;
    }
}

}  // namespace
}  // namespace vexa

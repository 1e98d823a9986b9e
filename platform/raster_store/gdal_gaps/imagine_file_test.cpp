/*
 * Checks that writing to, moving or deleting one IMAGINE raster leaves the others intact, and that
 * a damaged entry is refused. The fixture makes rasters of a single value with GDAL, changes them
 * through RasterSource and reads them back with GDAL, so a pixel tells whose data stands behind a
 * name. The first test repeats this for pixels and levels inside or beside the main file, and
 * empties the folder after each pass.
 */
#include "platform/raster_store/gdal_gaps/imagine_file.h"

#include "platform/core/file.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/test_folder.h"

#include <cstring>

using namespace vexa;

class ImagineFileTest : public TestFolder {
protected:
    static constexpr int size = 300;

    void make(const std::string& name, uint8_t value, bool isLarge, bool hasOwnLevels) const {
        setUpGdal();
        const GdalErrors errors(name);
        // Both objects live until the method returns, so they also cover BuildOverviews(), which
        // doesn't get the list of options below.
        const ThreadOption beside("HFA_USE_RRD", hasOwnLevels ? "NO" : "YES"),
            large("USE_SPILL", isLarge ? "YES" : "NO");
        const char* const options[] = {isLarge ? "USE_SPILL=YES" : "USE_SPILL=NO", nullptr};
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("HFA")->Create(
            path(name).c_str(), size, size, 1, GDT_Byte, const_cast<char**>(options)));
        ASSERT_TRUE(file);
        EXPECT_EQ(file->GetRasterBand(1)->Fill(value), CE_None);
        // One level of 150 x 150 pixels, so an intact raster gives two values in seen().
        int factor = 2;
        EXPECT_EQ(file->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr), CE_None);
    }
    // Values as GDAL reads them: a pixel of the raster, and one of each pyramid level.
    std::vector<int> seen(const std::string& name) const {
        const DatasetHandle file(GDALDataset::Open(path(name).c_str()));
        std::vector<int> values;
        // Level -1 stands for the raster itself. A file that can't be opened gives an empty list,
        // and a level that can't be read is left out.
        for (int level = -1; file && level < file->GetRasterBand(1)->GetOverviewCount(); ++level) {
            GDALRasterBand* const band =
                level < 0 ? file->GetRasterBand(1) : file->GetRasterBand(1)->GetOverview(level);
            uint8_t value = 0;
            if (band && band->RasterIO(GF_Read, 9, 9, 1, 1, &value, 1, 1, GDT_Byte, 0, 0, nullptr) == CE_None)
                values.push_back(value);
        }
        return values;
    }
    void fill(const std::string& name, uint8_t value) const {
        const auto raster = RasterSource::open(path(name));
        const OwnedPlane owned(size, size, PT_U8);
        const Plane& plane = owned.plane();
        std::memset(plane.pixels, value, plane.size());
        plane.mask.setAll();
        raster->write(1, 0, 0, plane);
        raster->flush();
    }
};

// IMAGINE files contain the names of the files with their pixels and pyramids. GDAL changes and deletes such files even
// if they belong to another raster.
TEST_F(ImagineFileTest, FilesOfOtherNamesAreLeftAlone) {
    using Values = std::vector<int>;
    for (const bool isLarge : {false, true})
        for (const bool hasOwnLevels : {false, true}) {
            SCOPED_TRACE(std::string(isLarge ? "pixels beside" : "pixels inside") +
                         (hasOwnLevels ? ", levels inside" : ", levels beside"));
            make("a.img", 10, isLarge, hasOwnLevels);
            const std::set<std::string> files = listing();
            // Only the main file is copied, and the names in it stay those of a.img's files. If
            // pixels or levels are beside, both rasters share them until the copy is changed.
            std::filesystem::copy_file(path("a.img"), path("by others.img"));
            copyRasterFiles(path("a.img"), path("a longer name.img"));
            // The full copy doubles the set and the plain one adds a single file: three files
            // would become seven.
            EXPECT_EQ(listing().size(), 2 * files.size() + 1);
            for (const char* const copy : {"by others.img", "a longer name.img"}) {
                EXPECT_EQ(seen(copy), (Values{10, 10}));
                fill(copy, 20);
                // A single value means that no pyramid level is left after the write.
                EXPECT_EQ(seen(copy), Values{20});
                EXPECT_EQ(seen("a.img"), (Values{10, 10}));
            }
            moveRasterFiles(path("a.img"), path("old.img"));
            // The new raster takes the name that the moved one had, so a stale name in old.img
            // could show up as 30.
            make("a.img", 30, isLarge, hasOwnLevels);
            EXPECT_EQ(seen("old.img"), (Values{10, 10}));
            RasterSource::open(path("old.img"))->dropPyramids();
            EXPECT_EQ(seen("old.img"), Values{10});
            EXPECT_EQ(seen("a.img"), (Values{30, 30}));
            for (const char* const name : {"a.img", "old.img", "by others.img", "a longer name.img"})
                removeRasterFiles(path(name));
            EXPECT_EQ(listing(), std::set<std::string>());
        }
}

// If a damaged entry leads out of the file, nothing is written there: some kilobytes would grow to gigabytes.
TEST_F(ImagineFileTest, DamagedFilesDontGrow) {
    make("a.img", 10, false, true);
    {
        // The file is closed at the end of this block, so the statistics are in it before its
        // bytes are read.
        const DatasetHandle file(GDALDataset::Open(path("a.img").c_str(), GDAL_OF_UPDATE));
        EXPECT_EQ(file->GetRasterBand(1)->SetStatistics(1, 2, 3, 4), CE_None);
    }
    std::string bytes = readFile(path("a.img"));
    constexpr uint32_t outside = 1 << 28;
    // The name of an entry follows six numbers, the first of which is the position of the next entry.
    const size_t name = bytes.find(std::string("Statistics\0", 11));
    ASSERT_NE(name, std::string::npos);
    // Six numbers of 4 bytes take 24 bytes, so the first starts at name - 24. It now leads to
    // 268435456, far behind the end.
    std::memcpy(&bytes[name - 24], &outside, sizeof outside);
    replaceFile(path("a.img"), bytes);
    EXPECT_FALSE(dropImagineStatistics(path("a.img")));
    EXPECT_EQ(std::filesystem::file_size(path("a.img")), bytes.size());
}

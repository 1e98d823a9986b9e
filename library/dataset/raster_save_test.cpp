// Rasters and datasets that are saved through their interfaces, checked by GDAL.
#include <vexa/pixel_filter.h>

#include "dataset/test_ramps.h"
#include "platform/com/class_entry.h"
#include "platform/com/variant.h"
#include "platform/raster_store/gdal.h"

#include <gdal_priv.h>

#include <csignal>
#include <functional>
#include <sys/resource.h>
#include <sys/wait.h>

namespace vexa {
namespace {

class RasterSaveTest : public RampFolder {
protected:
    // Gives back the HRESULT unchecked, so that tests can expect failures. The reference to the
    // saved dataset is dropped on return; whoever wants to look at the result opens the file by
    // its name.
    HRESULT save(const Ref<IRaster>& raster, const char* name, const char* format) {
        Ref<IDataset> saved;
        return raster.query<ISaveAs>()->SaveAs(Bstr(name), place.get(), Bstr(format), saved.out());
    }
};

TEST_F(RasterSaveTest, SavesWhatIsSeen) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2, PT_S32);
    const Ref<IRaster> raster = full(dataset);
    Ref<IDataset> plain, changed, again;
    // Saved before the settings change, so this copy must have the full size and the integer
    // pixels of the source.
    check(raster.query<ISaveAs>()->SaveAs(Bstr("plain.img"), place.get(), Bstr("IMAGINE Image"), plain.out()));
    const auto properties = raster.query<IRasterProps>();
    // A third of the columns over the same extent makes each new cell cover three old ones.
    check(properties->put_Width(columns / 3));
    check(properties->put_PixelType(PT_F32));
    check(raster.query<ISaveAs>()->SaveAs(Bstr("changed.tif"), place.get(), Bstr("TIFF"), changed.out()));
    EXPECT_NE(raster.query<ISaveAs>()->SaveAs(Bstr("a.tif"), place.get(), Bstr("TIFF"), again.out()),
              S_OK);  // the target is its own file
    // An empty format means TIFF, and the extension is added to a name without one.
    EXPECT_EQ(save(raster, "named", ""), S_OK);
    EXPECT_TRUE(std::filesystem::exists(path("named.tif")));
    EXPECT_NE(raster.query<ISaveAs>()->SaveAs(Bstr("x"), place.get(), Bstr("no such"), again.out()), S_OK);

    const Ref<IPixelBlock> copy = read(full(plain.query<IRasterDataset>()), 0, 0, columns, rows);
    EXPECT_EQ(planeOf(copy.get(), 1).as<int32_t>().at(7, 3), valueAt(7, 3, 1));
    // Index 5 is the sixth cell of the first row, a hole in the test data that must survive the
    // change of format.
    EXPECT_FALSE(planeOf(copy.get(), 1).mask.isValid(5));
    const Ref<IPixelBlock> third = read(full(changed.query<IRasterDataset>()), 0, 0, columns / 3, rows);
    EXPECT_EQ(planeOf(third.get(), 0).type, PT_F32);
    // New column 4 covers the old columns 12 to 14, and its centre lies in 13, so nearest sampling
    // gives the value from there.
    EXPECT_EQ(planeOf(third.get(), 0).as<float>().at(4, 3), valueAt(13, 3));
    EXPECT_EQ(planeOf(read(raster, 0, 0, 1, 1).get(), 0).type, PT_F32);  // the raster is as it was
}

// Saved files are right, whether a raster is copied as a file or read block by block.
TEST_F(RasterSaveTest, OthersReadWhatWasSaved) {
    // Six pixel types, four formats and two ways of saving make 48 rounds, and each one starts
    // from an empty folder.
    for (const rstPixelType type : {PT_U8, PT_S16, PT_U16, PT_S32, PT_F32, PT_F64})
        for (const auto& [name, format] :
             {std::pair("a.tif", "TIFF"), {"a.img", "IMAGINE Image"}, {"a.dat", "ENVI"}, {"a.crf", "CRF"}})
            for (const bool asFile : {true, false}) {
                SCOPED_TRACE(std::string(format) + ", type " + std::to_string(type) +
                             (asFile ? ", as a file" : ", by blocks"));
                const Ref<IRasterDataset> source = make("source.tif", 2, type);
                const Ref<IRaster> raster = full(source);
                // Half the height over half the extent keeps the cell size, but the raster no
                // longer matches its file, so a plain copy of the file would be wrong.
                if (!asFile) {  // the lower half only
                    const auto properties = raster.query<IRasterProps>();
                    check(properties->put_Height(rows / 2));
                    check(properties->put_Extent(
                        newEnvelope({left, top - rows * cell, left + columns * cell, top - rows / 2 * cell}).get()));
                }
                ASSERT_EQ(save(raster, name, format), S_OK);
                const int32_t skipped = asFile ? 0 : rows / 2;
                // The expected pixels come from a second raster over the whole source, read from
                // the first row that was saved.
                const Ref<IPixelBlock> block = read(full(source), 0, skipped, columns, rows - skipped);

                const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path(name).c_str()));
                ASSERT_TRUE(file);
                double transform[6];
                file->GetGeoTransform(transform);
                // Element 3 of a GDAL geotransform is the y coordinate of the top edge. It moves
                // down by the skipped rows, or stays at top for a whole file.
                EXPECT_EQ(transform[3], top - skipped * cell);
                EXPECT_STREQ(file->GetSpatialRef()->GetAuthorityCode(nullptr), "32633");
                ASSERT_EQ(file->GetRasterYSize(), rows - skipped);
                // A double holds every value of the six types exactly, so the pixels can be
                // compared without a tolerance.
                std::vector<double> pixels(static_cast<size_t>(columns) * static_cast<size_t>(rows - skipped));
                std::vector<uint8_t> mask(pixels.size());
                for (int band = 0; band < 2; ++band) {
                    // GDAL counts bands from one, the planes of a block from zero.
                    GDALRasterBand* const there = file->GetRasterBand(band + 1);
                    ASSERT_EQ(there->RasterIO(GF_Read, 0, 0, columns, rows - skipped, pixels.data(), columns,
                                              rows - skipped, GDT_Float64, 0, 0, nullptr),
                              CE_None);
                    // The mask band gives one answer however the format marks its holes, by a
                    // value or by a mask: zero is invalid.
                    ASSERT_EQ(there->GetMaskBand()->RasterIO(GF_Read, 0, 0, columns, rows - skipped, mask.data(),
                                                             columns, rows - skipped, GDT_Byte, 0, 0, nullptr),
                              CE_None);
                    const Plane plane = planeOf(block.get(), band);
                    visitPlane(plane, [&](auto view) {
                        for (size_t i = 0; i < pixels.size(); ++i) {
                            // Validity must agree at each pixel. Values are compared at valid ones
                            // only, since a format may keep another number in its holes.
                            ASSERT_EQ(mask[i] != 0, plane.mask.isValid(i)) << i;
                            if (mask[i]) {
                                ASSERT_EQ(pixels[i], static_cast<double>(view.pixels[i])) << i;
                            }
                        }
                    });
                }
                // Deleting both datasets must also take their companion files along; a leftover
                // would show in the listing and could disturb the next round.
                EXPECT_EQ(source.query<IDataset>()->Delete(), S_OK);
                EXPECT_EQ(open(name).query<IDataset>()->Delete(), S_OK);
                EXPECT_TRUE(listing().empty());
            }
}

// Bands with different NoData values: the NoData value of one band must stay valid in the others.
TEST_F(RasterSaveTest, NoDataOfOneBandIsDataInAnother) {
    const Ref<IRaster> raster = full(make("a.tif", 2));
    const auto properties = raster.query<IRasterProps>();
    // The first band loses its value at column 7, the second its value at column 9. TIFF files
    // made by GDAL have one NoData value for the whole file, so two different ones can't simply be
    // written down.
    check(properties->put_NoDataValue(Variant(std::vector<double>{valueAt(7, 3, 0), valueAt(9, 3, 1)})));
    const Ref<IPixelBlock> before = read(raster, 0, 0, columns, rows);
    EXPECT_FALSE(planeOf(before.get(), 0).as<double>().isValid(7, 3));
    EXPECT_TRUE(planeOf(before.get(), 1).as<double>().isValid(7, 3));
    ASSERT_EQ(save(raster, "b.tif", "TIFF"), S_OK);
    // The file is opened afresh, so these answers come from what was stored and not from the
    // settings of the raster above.
    const Ref<IPixelBlock> after = read(full(open("b.tif")), 0, 0, columns, rows);
    EXPECT_TRUE(planeOf(after.get(), 1).as<double>().isValid(7, 3));
    EXPECT_TRUE(planeOf(after.get(), 0).as<double>().isValid(9, 3));
    EXPECT_FALSE(planeOf(after.get(), 0).as<double>().isValid(7, 3));
    EXPECT_FALSE(planeOf(after.get(), 1).as<double>().isValid(9, 3));
    // The hole that the source had from the start must be kept beside the new ones.
    EXPECT_FALSE(planeOf(after.get(), 0).mask.isValid(5));
}

// Whoever passes a file on may leave its companions behind. GDAL rounds the lowest float in headers of BIL files.
TEST_F(RasterSaveTest, WhatHostsTellOfTheirNewFilesIsInside) {
    constexpr float lowest = std::numeric_limits<float>::lowest();
    // One file comes from the test's own helper and the other from SaveAs, so both origins are
    // edited.
    make("a.bil", 1, PT_F32, "BIL");
    ASSERT_EQ(save(full(make("source.tif", 1, PT_F32)), "a.tif", "TIFF"), S_OK);
    for (const char* const name : {"a.bil", "a.tif"}) {
        SCOPED_TRACE(name);
        const Ref<IRasterDataset> dataset = open(name);
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        // Both edits are made to a file that already exists, and the dataset stays open while GDAL
        // looks at it below. They must therefore reach the disk at once and not when the dataset
        // is released.
        EXPECT_EQ(band.query<IRasterProps>()->put_NoDataValue(Variant(lowest)), S_OK);
        EXPECT_EQ(dataset.query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(
                      newReference(SpatialReference::fromCode(32634)).get()),
                  S_OK);

        // Without PAM, GDAL leaves .aux.xml companions unread, so a value kept just there would be
        // missing. The option has to be set before the file is opened.
        const ThreadOption alone("GDAL_PAM_ENABLED", "NO");
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path(name).c_str()));
        // The comparison is exact: a decimal text with too few digits would come back as another
        // number.
        EXPECT_EQ(file->GetRasterBand(1)->GetNoDataValue(), lowest);
        // The files start in zone 33, so 34 can come from the edit alone.
        EXPECT_EQ(file->GetSpatialRef()->GetUTMZone(), 34);
    }
}

// A filter that lets some blocks pass and kills the process at the next one.
class Deadly final : public Object<Deadly, IPixelFilter> {
public:
    // Takes the number of blocks to let pass: with 1 the first call succeeds and the second raises
    // the signal.
    explicit Deadly(int passes) : passes_(passes) {}
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000004"};
    static constexpr auto className = "Deadly";
    // A window of one cell needs no neighbours, so the filter doesn't enlarge the blocks it is
    // given.
    HRESULT GetSize(int32_t* width, int32_t* height) override { return *width = *height = 1, S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return *column = *row = 0, S_OK; }
    // SIGKILL can't be caught, so no destructor or handler gets a chance to clean up after the
    // save.
    HRESULT Filter(IPixelBlock*) override { return passes_-- > 0 ? S_OK : std::raise(SIGKILL); }

private:
    int passes_;
};

TEST_F(RasterSaveTest, NothingIsLeftOfWhatFails) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "A forked process can't make threads that are watched.";
#endif
    const Ref<IRasterDataset> dataset = make("a.tif");
    // Runs a save in a forked child, so that limits, a changed user or a sudden death don't touch
    // the test itself. The result is 0 for a save that succeeded, 3 for one that failed, and the
    // negative signal number for a killed child.
    const auto inChild = [&](const std::function<void(const Ref<IRaster>&)>& trouble) {
        const pid_t child = ::fork();
        if (!child) {
            const Ref<IRaster> raster = full(dataset);
            // The child leaves by _exit, without running the exit handlers and destructors that
            // belong to the parent's test run.
            trouble(raster);
            ::_exit(save(raster, "b.tif", "TIFF") == S_OK ? 0 : 3);
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    };
    // The raster is enlarged so that it is saved in several blocks; otherwise the filter's count
    // might not run out. The name make alone would find the fixture's function that creates files,
    // hence vexa::make.
    const auto larger = [](const Ref<IRaster>& raster, int passes) {
        check(raster.query<IRasterProps>()->put_Width(1500));
        check(raster.query<IRasterProps>()->put_Height(1500));
        check(raster.query<IPixelOperation>()->putref_PixelFilter(vexa::make<Deadly>(passes).get()));
    };
    // Imitates a full disk. Writing past the limit normally ends the process by SIGXFSZ; with the
    // signal ignored, the write fails with an error that the save has to report.
    const auto littleDisk = [] {
        const rlimit little{8000, 8000};
        ::signal(SIGXFSZ, SIG_IGN);
        ::setrlimit(RLIMIT_FSIZE, &little);
    };
    EXPECT_EQ(inChild([&](const auto&) { littleDisk(); }), 3);
    // The filter would kill the child at the tenth block, so a result of 3 also shows that the
    // save gave up before reaching it.
    EXPECT_EQ(inChild([&](const auto& raster) { larger(raster, 9), littleDisk(); }), 3);
    std::filesystem::permissions(path(""), std::filesystem::perms(0555));
    // Permissions don't stop root, so a child that runs as root first becomes an ordinary user. If
    // that isn't possible it exits with 9, which can't be mistaken for a failed save.
    EXPECT_EQ(inChild([](const auto&) {
                  if (::getuid() == 0 && ::setuid(65534) != 0) ::_exit(9);
              }),
              3);
    // The folder must be writable again for the saves that follow.
    std::filesystem::permissions(path(""), std::filesystem::perms(0755));
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif"}));
    // The child dies at its second block, in the middle of the save. An unfinished file must not
    // be found under the final name.
    EXPECT_EQ(inChild([&](const auto& raster) { larger(raster, 1); }), -SIGKILL);
    EXPECT_FALSE(std::filesystem::exists(path("b.tif")));
    EXPECT_EQ(save(full(dataset), "b.tif", "TIFF"), S_OK);  // removes what the killed process has left
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "b.tif"}));
}

}  // namespace
}  // namespace vexa

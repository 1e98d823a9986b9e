/*
 * Exercises folder workspaces through their COM interfaces: making, opening, listing, describing,
 * renaming and deleting rasters, and marking their cells without data. Most tests open a workspace
 * on a temporary folder, make a small raster in it, act on that raster and then look at HRESULTs,
 * object identity or the files left behind. Where the stored form matters, pixels are written and
 * flushed first and GDAL then opens the same path on its own, so that the file and not the live
 * object gives the answer. Rounds that reuse a file name must release or delete the earlier
 * dataset first.
 */
#include <vexa/memoizer.h>
#include <vexa/pixel_access.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/test_service.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal_gaps/tiff_file.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/test_store.h"
#include "platform/raster_store/window_write.h"
#include "raster/storage_options.h"

#include <gdal_priv.h>

#include <future>
#include <mutex>

namespace vexa {
namespace {

// Gives the tests a folder of their own. Paths are built with path(), and listing() shows which
// files a step left there, which is how stray files after a refused call are noticed.
class RasterWorkspaceTest : public TestFolder {
protected:
    // A failed result leaves check as an exception, so this is for folders that must open. Tests
    // that expect a refusal call the factory themselves and compare the HRESULT.
    Ref<IWorkspace> openFolder(const std::string& folder) {
        Ref<IWorkspace> workspace;
        check(
            create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(folder), 0, workspace.out()));
        return workspace;
    }
    // Makes a raster of 4 columns and 3 rows with cells of 1 by 1, its corner at 0, 0 and no
    // spatial reference. Tests that write a row of four pixels depend on this width. A format that
    // refuses the request ends in a Failure, which the GeoPackage test expects.
    static Ref<IRasterDataset> make(const Ref<IWorkspace>& workspace, const char* name, int32_t bands = 1,
                                    const char* format = "TIFF", rstPixelType type = PT_U8) {
        Ref<IRasterDataset> dataset;
        check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr(name), Bstr(format),
                                                                        newPoint({0, 0}).get(), 4, 3, 1, 1, bands, type,
                                                                        nullptr, VARIANT_TRUE, dataset.out()));
        return dataset;
    }
};

TEST_F(RasterWorkspaceTest, MakesAndFindsRastersByTheirExactNames) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    const auto rasters = workspace.query<IRasterWorkspace>();
    // The two names differ only in case, so the test needs a file system that keeps them apart.
    // Both datasets stay referenced, which lets the next check compare identities.
    const Ref<IRasterDataset> lower = make(workspace, "a.tif", 2), upper = make(workspace, "A.tif");
    Ref<IRasterDataset> found;
    check(rasters->OpenRasterDataset(Bstr("A.tif"), found.out()));
    // Opening a raster that is still in use must give the object in use, not a second one for the
    // same file.
    EXPECT_TRUE(sameObject(found.get(), upper.get()));

    Ref<IRasterBand> band;
    int32_t index = -1;
    // Band names count from 1 and indexes from 0, so Band_2 has to report index 1. The index
    // starts at -1 so that a call that sets nothing is noticed.
    check(rasters->OpenRasterBand(Bstr("a.tif/Band_2"), band.out()));
    check(band.query<IRasterBandImpl>()->get_BandIndex(&index));
    EXPECT_EQ(index, 1);

    // The output is the variable that still holds A.tif on the first call. Finding it empty
    // afterwards shows that a refused creation leaves no old object in the caller's hands.
    const auto refused = [&](const char* format, int32_t columns, rstPixelType type, IPoint* origin) {
        const HRESULT result = workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
            Bstr("x.png"), Bstr(format), origin, columns, 3, 1, 1, 1, type, nullptr, VARIANT_TRUE, found.out());
        EXPECT_FALSE(found);
        return result;
    };
    const Ref<IPoint> origin = newPoint({0, 0});
    // The four calls break one condition at a time: no columns, no origin, a pixel type that PNG
    // can't store, and a format that doesn't exist. The pixel type has an error code of its own.
    EXPECT_EQ(refused("PNG", 0, PT_U8, origin.get()), E_INVALIDARG);
    EXPECT_EQ(refused("PNG", 4, PT_U8, nullptr), E_INVALIDARG);
    EXPECT_EQ(refused("PNG", 4, PT_F64, origin.get()), E_INVALID_PIXEL_TYPE);
    EXPECT_EQ(refused("none such", 4, PT_U8, origin.get()), E_INVALIDARG);
    // A refusal must come before a file is made, or x.png would be listed here.
    EXPECT_EQ(listing(), (std::set<std::string>{"A.tif", "a.tif"}));
}

TEST_F(RasterWorkspaceTest, PlacesNewRastersByACornerInAnotherReference) {
    const auto referenceOf = [](int code) { return newReference(SpatialReference::fromCode(code)); };
    // The corner is given in degrees, longitude first, while the raster is made in UTM zone 33
    // north. The workspace has to project the point before it places the raster.
    const Ref<IPoint> corner = newPoint({15, 50}, referenceOf(4326).get());
    Ref<IRasterDataset> made;
    ASSERT_EQ(openFolder(path("")).query<IRasterWorkspace2>()->CreateRasterDataset(
                  Bstr("a.tif"), Bstr("TIFF"), corner.get(), 4, 3, 10, 10, 1, PT_U8, referenceOf(32633).get(),
                  VARIANT_TRUE, made.out()),
              S_OK);
    Ref<IEnvelope> extent;
    check(made.query<IGeoDataset>()->get_Extent(extent.out()));
    // Longitude 15 is the central meridian of zone 33, which has the easting 500000 by definition,
    // and latitude 50 lies about 5538631 m north of the equator. That these are the minimum of
    // both axes shows that the origin is the lower left corner.
    EXPECT_NEAR(boxOf(extent.get()).xMin, 500000, 0.001);
    EXPECT_NEAR(boxOf(extent.get()).yMin, 5538630.703, 0.001);
}

// New rasters have a mask from the start, in which every written pixel would be valid. Photos keep it.
TEST_F(RasterWorkspaceTest, NewRastersObeyTheValueForNoData) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    // One band is treated as plain data, three as a photo. The expected strings below differ
    // because a photo's cell is judged by its bands together.
    for (const int32_t bands : {1, 3}) {
        const Ref<IRasterDataset> dataset = make(workspace, bands == 1 ? "one.tif" : "three.tif", bands);
        const auto each = dataset.query<IRasterBandCollection>();
        const auto bandOf = [&](int32_t index) {
            Ref<IRasterBand> band;
            check(each->Item(index, band.out()));
            return band;
        };
        const auto write = [&](int32_t index, std::array<uint8_t, 4> pixels) {
            const Ref<IPixelBlock> block = newPixelBlock({1, 4, 1, PT_U8});
            std::ranges::copy(pixels, planeOf(block.get(), 0).as<uint8_t>().pixels);
            check(bandOf(index).query<IRawPixels>()->Write(newPnt(0, 0).get(), block.get()));
        };
        // Turns the validity of the first four cells into text, 'x' for a valid cell and '.' for a
        // hole, so that a failure shows the whole pattern.
        const auto valid = [&](int32_t index) {
            std::string found;
            const Ref<IPixelBlock> block = newPixelBlock({1, 4, 1, PT_U8});
            check(bandOf(index).query<IRawPixels>()->Read(newPnt(0, 0).get(), block.get()));
            for (size_t i = 0; i < 4; ++i) found += planeOf(block.get(), 0).mask.isValid(i) ? 'x' : '.';
            return found;
        };
        // Leaves 0 as the value in force. The earlier 9 must have no effect left, which the next
        // write tests by containing a 9 that has to count as valid.
        const auto setNoData = [&] {
            for (const int value : {9, 0})  // the value is changed a second time
                for (int32_t band = 0; band < bands; ++band)
                    check(bandOf(band).query<IRasterProps>()->put_NoDataValue(Variant(value)));
        };
        setNoData();
        write(0, {0, 9, 0, 2});
        EXPECT_EQ(valid(0), ".x.x");
        if (bands > 1) {
            // With these two bands the four cells are (0,0,0), (9,0,0), (0,5,0) and (2,0,0). Just
            // the first is 0 in all three, hence \".xxx\" for the photo.
            write(1, {0, 0, 5, 0});
            write(2, {0, 0, 0, 0});
        }
        EXPECT_EQ(valid(bands - 1), bands > 1 ? ".xxx" : ".x.x") << "black in one band is a colour";
        // The second cell becomes (0,0,0) in the photo, yet it was valid before and stays so,
        // since a later write doesn't make new holes there. In the single band the same 0 is a
        // hole at once.
        write(0, {7, 0, 0, 2});
        EXPECT_EQ(valid(0), bands > 1 ? "xxxx" : "x..x") << "what was valid in a photo may have the value";
        // Setting the value again judges the stored pixels afresh. The photo's second cell is
        // (0,0,0) by now and becomes a hole, while the single band already had the right holes.
        setNoData();
        EXPECT_EQ(valid(0), bands > 1 ? "x.xx" : "x..x") << "black in all bands when the value is set";
    }
}

// Hosts may set the value before the pixels or after them. Other programs must find the same holes, also in a file that was
// passed on without its companions.
TEST_F(RasterWorkspaceTest, TheValueForNoDataMarksCellsOfEachBand) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    // The first field is the file to make and the second the format's name. The loop below binds
    // them as name and format.
    struct Format {
        const char *file, *name;
        int32_t bands;
    };
    // Some formats appear with one band and with two under the same file name, so a round can
    // start only after the dataset of the round before was deleted.
    for (const auto& [name, format, bands] : {Format{"a.tif", "TIFF", 2},
                                              {"a.img", "IMAGINE Image", 2},
                                              {"a.bil", "BIL", 1},
                                              {"a.bil", "BIL", 2},
                                              {"a.dat", "ENVI", 2},
                                              {"a.pix", "PCIDSK", 2},
                                              {"a.nc", "netCDF", 1},
                                              {"a.nc", "netCDF", 2},
                                              {"a.sdat", "SAGA", 1}})
        for (const bool isSetFirst : {true, false}) {
            SCOPED_TRACE(format + std::string(isSetFirst ? ", value first" : ", pixels first"));
            Ref<IRasterDataset> dataset = make(workspace, name, bands, format, PT_S16);
            // Fetches the bands anew on each call and reads the dataset variable by reference, so
            // the helpers built on it go on working after the dataset is reopened below.
            const auto forEachBand = [&](auto&& work) {
                for (int32_t i = 0; i < bands; ++i) {
                    Ref<IRasterBand> band;
                    check(dataset.query<IRasterBandCollection>()->Item(i, band.out()));
                    work(i, band);
                }
            };
            const auto setNoData = [&](int value) {
                forEachBand([&](int32_t, const Ref<IRasterBand>& band) {
                    EXPECT_EQ(band.query<IRasterProps>()->put_NoDataValue(Variant(value)), S_OK);
                });
            };
            const auto write = [&](std::array<int16_t, 4> first, std::array<int16_t, 4> second) {
                forEachBand([&](int32_t i, const Ref<IRasterBand>& band) {
                    const Ref<IPixelBlock> block = newPixelBlock({1, 4, 1, PT_S16});
                    std::ranges::copy(i == 0 ? first : second, planeOf(block.get(), 0).as<int16_t>().pixels);
                    check(band.query<IRawPixels>()->Write(newPnt(0, 0).get(), block.get()));
                });
            };
            if (isSetFirst) setNoData(-9);
            // Letting go before opening again checks that a value set earlier is found by whoever
            // opens the file next, not just by the object that was told.
            dataset = nullptr;  // the host may open it again
            check(workspace.query<IRasterWorkspace>()->OpenRasterDataset(Bstr(name), dataset.out()));
            // The third cell of the first band is 3 here and -9 in the later write, so a cell that
            // was valid has to become a hole. The second band gets the same pixels both times.
            write({5, -9, 3, 1}, {-9, 0, 3, 4});
            // The value 1 turns the fourth cell into a hole for a moment. Once -9 is set that cell
            // must be valid again, so marks made for the wrong value can't stay.
            if (!isSetFirst && bands == 1) setNoData(1);  // by mistake
            setNoData(-9);
            write({5, -9, -9, 1}, {-9, 0, 3, 4});

            std::string validPixels;
            // When the value was there before the pixels, a row without any writes has to read as
            // holes too. In the other order this isn't checked and one row is read.
            const int32_t rows = isSetFirst ? 2 : 1;  // nobody has written the second one
            forEachBand([&](int32_t i, const Ref<IRasterBand>& band) {
                const Ref<IPixelBlock> block = newPixelBlock({1, 4, rows, PT_S16});
                // GDAL opens the file separately below and can see only what has reached the disk.
                check(band.query<IRawPixels>()->Flush());
                check(band.query<IRawPixels>()->Read(newPnt(0, 0).get(), block.get()));
                std::array<uint8_t, 8> mask{};
                const bool needsCompanion = std::string_view(format) == "PCIDSK";  // also when GDAL writes it
                // With this option off, GDAL doesn't use its .aux.xml companions, so the value
                // must be found in what the format itself stores.
                const ThreadOption alone("GDAL_PAM_ENABLED", needsCompanion ? nullptr : "NO");
                const GDALDatasetUniquePtr other(GDALDataset::Open(path(name).c_str()));
                // GDAL's mask band gives 0 for a hole and a number above 0 for a valid cell. Both
                // views are compared cell by cell before the combined pattern is checked.
                EXPECT_EQ(other->GetRasterBand(i + 1)->GetMaskBand()->RasterIO(GF_Read, 0, 0, 4, rows, mask.data(), 4,
                                                                               rows, GDT_Byte, 0, 0, nullptr),
                          CE_None);
                for (size_t k = 0; k < planeOf(block.get(), 0).size(); ++k) {
                    const bool isValid = planeOf(block.get(), 0).mask.isValid(k);
                    EXPECT_EQ(isValid, mask[k] != 0) << k;
                    validPixels += isValid ? 'x' : '.';
                }
            });
            const std::string unwritten = isSetFirst ? "...." : "";
            // The text runs band by band. For two bands with the value set first it is \"x..x\",
            // four dots, \".xxx\" and four dots again: the cells 5, -9, -9, 1 and then -9, 0, 3,
            // 4, with an unwritten row after both.
            EXPECT_EQ(validPixels, "x..x" + unwritten + (bands == 1 ? "" : ".xxx" + unwritten));
            // Frees the file name for the next round, which may use it for another number of
            // bands.
            check(dataset.query<IDataset>()->Delete());
        }
}

// Many programs can't read a TIFF file that lacks blocks.
TEST_F(RasterWorkspaceTest, NewTiffFilesGetTheBlocksThatNobodyWrote) {
    constexpr float lowest = std::numeric_limits<float>::lowest();
    const Ref<IWorkspace> workspace = openFolder(path(""));
    for (const std::string options : {"", "COMPRESS=LZW", "COMPRESS=LZW;INTERLEAVE=BAND", "SPARSE_OK=YES"}) {
        SCOPED_TRACE(options);
        Ref<IRasterDataset> dataset;
        // Tiles of 16 cover 40 cells in three steps, so each band has 9 tiles, and those at the
        // right and lower edges reach beyond the raster.
        check(workspace.query<IRasterWorkspace4>()->CreateRasterDataset(
            Bstr("a.tif"), Bstr("TIFF"), newPoint({0, 0}).get(), 40, 40, 1, 1, 2, PT_F32, nullptr, VARIANT_TRUE,
            nullptr, Bstr("TILED=YES;BLOCKXSIZE=16;BLOCKYSIZE=16;" + options), dataset.out()));
        const auto bands = dataset.query<IRasterBandCollection>();
        Ref<IRasterBand> band;
        // Band 0 comes last, so the variable still refers to the first band when the pixel is
        // written below.
        for (const int32_t index : {1, 0}) {
            check(bands->Item(index, band.out()));
            // As a double this number lies slightly beyond the range of a float. It has to be
            // taken as the lowest float, or no cell would equal it and GDAL would report another
            // value.
            check(band.query<IRasterProps>()->put_NoDataValue(Variant(-3.4028235e38)));  // as other languages print it
        }
        const Ref<IPixelBlock> block = newPixelBlock({1, 1, 1, PT_F32});
        planeOf(block.get(), 0).as<float>().pixels[0] = 7;
        // Column 20 and row 20 fall in the middle tile, 16 to 31 both ways. The other eight tiles
        // of this band and the nine of the second get no pixels from the test.
        check(band.query<IRawPixels>()->Write(newPnt(20, 20).get(), block.get()));
        // Just the first band is flushed, yet both are examined below while the dataset is still
        // open. The flush therefore has to complete the tiles of the whole file.
        check(band.query<IRawPixels>()->Flush());

        const ThreadOption alone("GDAL_PAM_ENABLED", "NO");
        const GDALDatasetUniquePtr other(GDALDataset::Open(path("a.tif").c_str()));
        for (GDALRasterBand* const one : other->GetBands()) {
            const int coverage = one->GetDataCoverageStatus(0, 0, 40, 40, 0, nullptr);
            // GDAL reports blocks absent from the file as empty. That is accepted only where the
            // caller asked for a sparse file.
            EXPECT_EQ((coverage & GDAL_DATA_COVERAGE_STATUS_EMPTY) != 0, options == "SPARSE_OK=YES");
            std::vector<float> cells(40 * 40);
            EXPECT_EQ(one->RasterIO(GF_Read, 0, 0, 40, 40, cells.data(), 40, 40, GDT_Float32, 0, 0, nullptr), CE_None);
            // The comparison counts as 1 for the first band, which leaves 1599 of its 1600 cells
            // with the value because one holds 7. The second band has it in all 1600.
            EXPECT_EQ(std::ranges::count(cells, lowest), 40 * 40 - (one->GetBand() == 1));
            EXPECT_EQ(one->GetNoDataValue(), lowest);
        }
        check(dataset.query<IDataset>()->Delete());
    }
}

// An earlier process, or another program, may have made the mask.
TEST_F(RasterWorkspaceTest, TheValueForNoDataReplacesAMaskWithoutHoles) {
    // The order matters: pages.tif gets a copy of hole.tif as its second page, so hole.tif must
    // have been made by then.
    for (const std::string name : {"whole.tif", "hole.tif", "pages.tif"}) {
        const bool hasHole = name == "hole.tif";
        {
            const InternalMasks masks;
            const GDALDatasetUniquePtr made(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
                path(name).c_str(), 2, 1, 1, GDT_Int16, nullptr));
            GDALRasterBand& band = *made->GetRasterBand(1);
            ASSERT_EQ(made->CreateMaskBand(GMF_PER_DATASET), CE_None);
            // Both cells hold -9, so whether a cell is valid in the end tells if the mask or the
            // value decided.
            ASSERT_EQ(band.Fill(-9), CE_None);
            uint8_t mask[] = {255, static_cast<uint8_t>(hasHole ? 0 : 255)};
            ASSERT_EQ(band.GetMaskBand()->RasterIO(GF_Write, 0, 0, 2, 1, mask, 2, 1, GDT_Byte, 0, 0, nullptr), CE_None);
        }
        // A TIFF file chains its directories: a link gives the place of the next one, and 0 ends
        // the chain. The loop follows these links, and since internal masks have directories of
        // their own, they are counted as well.
        const auto countImages = [&] {  // pages and masks
            TiffFile file(path(name));
            int count = 0;
            for (uint64_t at = file.linkToFirst(), next; (next = file.number(at, file.placeWidth())); ++count)
                at = file.linkBehind(next);
            return count;
        };
        if (name == "pages.tif") {
            const InternalMasks masks;
            // Makes GDAL add a page to the file instead of replacing it. Closing the result at
            // once writes the page out before the workspace opens the file.
            const char* const options[] = {"APPEND_SUBDATASET=YES", nullptr};
            const GDALDatasetUniquePtr page(GDALDataset::Open(path("hole.tif").c_str()));
            GDALClose(GetGDALDriverManager()->GetDriverByName("GTiff")->CreateCopy(
                path(name).c_str(), page.get(), FALSE, const_cast<char**>(options), nullptr, nullptr));
        }
        Ref<IRasterBand> band;
        check(openFolder(path("")).query<IRasterWorkspace>()->OpenRasterBand(Bstr(name), band.out()));
        check(band.query<IRasterProps>()->put_NoDataValue(Variant(-9)));
        const Ref<IPixelBlock> block = newPixelBlock({1, 2, 1, PT_S16});
        check(band.query<IRawPixels>()->Read(newPnt(0, 0).get(), block.get()));
        // In hole.tif the mask has something to say and stays in charge, so the first cell is
        // valid although it holds -9. In the other two the mask hid nothing and the value now
        // makes both cells holes.
        EXPECT_EQ(planeOf(block.get(), 0).mask.isValid(0), hasHole);
        EXPECT_FALSE(planeOf(block.get(), 0).mask.isValid(1));
        // In whole.tif the mask is gone and one image remains. In hole.tif there are still the
        // page and its mask. In pages.tif both pages and both masks are left, even though the
        // value now rules the first page.
        EXPECT_EQ(countImages(), name == "whole.tif" ? 1 : hasHole ? 2 : 4) << "other pages keep their masks";
    }
}

// GDAL gives each picture in a GeoPackage a band of opacity, and drops the colours of transparent cells.
TEST_F(RasterWorkspaceTest, NewGeoPackagesShowTheColoursThatHostsWrite) {
    const Ref<IRasterDataset> dataset = make(openFolder(path("")), "a.gpkg", 3, "GPKG");
    const auto write = [&](int32_t index, std::array<uint8_t, 3> pixels) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(index, band.out()));
        const Ref<IPixelBlock> block = newPixelBlock({1, 3, 1, PT_U8});
        std::ranges::copy(pixels, planeOf(block.get(), 0).as<uint8_t>().pixels);
        check(band.query<IRawPixels>()->Write(newPnt(0, 0).get(), block.get()));
        check(band.query<IRawPixels>()->Flush());
    };
    // Opens the file anew for every look, so it sees only flushed pixels. GDAL counts bands from
    // 1, whereas write counts from 0: opacity is 4 here and 3 there.
    const auto cells = [&](int band) {
        std::array<uint8_t, 4> found{};
        const GDALDatasetUniquePtr other(GDALDataset::Open(path("a.gpkg").c_str()));
        EXPECT_EQ(
            other->GetRasterBand(band)->RasterIO(GF_Read, 0, 0, 4, 1, found.data(), 4, 1, GDT_Byte, 0, 0, nullptr),
            CE_None);
        return found;
    };
    // Three of the four columns are written, and the third is black in all bands. It must still
    // come out opaque, while the untouched fourth column stays transparent.
    for (int32_t band = 0; band < 3; ++band) write(band, {10, 20, 0});
    EXPECT_EQ(cells(2), (std::array<uint8_t, 4>{10, 20, 0, 0}));
    EXPECT_EQ(cells(4), (std::array<uint8_t, 4>{255, 255, 255, 0}));
    write(3, {255, 100, 255});
    // Writing colours makes cells opaque by itself, but must not lift the 100 that was just set to
    // 255.
    write(0, {11, 21, 0});
    EXPECT_EQ(cells(4), (std::array<uint8_t, 4>{255, 100, 255, 0})) << "what the host writes stays";
    // The opacity band would follow two bands as the third, so creation is refused, and make
    // passes this on as an exception.
    EXPECT_THROW(make(openFolder(path("")), "b.gpkg", 2, "GPKG"), Failure) << "opacity would be shown as blue";
}

TEST_F(RasterWorkspaceTest, OpensOtherRastersWhileAServerThinks) {
    const Ref<IWorkspace> folder = openFolder(path(""));
    const auto workspace = folder.query<IRasterWorkspace>();
    make(folder, "a.tif");
    // Two signals order the threads: the first says that the slow opening has reached the server,
    // the second lets the server answer.
    std::promise<void> asked, opened;
    const std::shared_future<void> isOpened = opened.get_future().share();
    std::once_flag first;
    const TestService service([&](const std::string&, const std::string&) {
        // GDAL may send several requests for one file, and a promise can be fulfilled only once: a
        // second set_value would throw.
        std::call_once(first, [&] { asked.set_value(); });
        // The wait is longer than the 10 seconds granted to the local file below. If the slow
        // opening held a lock that the other one needs, the test would fail there instead of
        // passing late.
        isOpened.wait_for(std::chrono::seconds(20));
        return std::nullopt;
    });
    const auto openIt = [&](const std::string& name) {
        Ref<IRasterDataset> dataset;
        return workspace->OpenRasterDataset(Bstr(name), dataset.out());
    };
    const std::future<HRESULT> far = std::async(std::launch::async, openIt, "/vsicurl/" + service.url + "/far.tif");
    // From here on the first opening is known to be in the middle of its request, so the second
    // one really overlaps it.
    asked.get_future().wait();
    std::future<HRESULT> near = std::async(std::launch::async, openIt, path("a.tif"));
    EXPECT_EQ(near.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    // The futures from std::async wait for their threads when they are destroyed. Releasing the
    // server first lets the far opening end without sitting out the 20 seconds, also after a
    // failed expectation.
    opened.set_value();
}

TEST_F(RasterWorkspaceTest, FindsNoDatasetWhoseRasterIsGone) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    Ref<IRasterDataset> old = make(workspace, "a.tif", 2), found;
    // The file goes away without the workspace being told, while the old object is still alive
    // under the same path.
    std::filesystem::remove(path("a.tif"));
    // Three bands instead of two show that a new dataset was made and that the old object wasn't
    // handed out for this name.
    const Ref<IRasterDataset> now = make(workspace, "a.tif", 3);
    int32_t bands = 0;
    check(now.query<IRasterBandCollection>()->get_Count(&bands));
    EXPECT_EQ(bands, 3);
    old = nullptr;  // the new dataset stays when the old object ends
    check(workspace.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("a.tif"), found.out()));
    // The old object's end must not take the new one's entry with it, or opening the path would
    // give a different object.
    EXPECT_TRUE(sameObject(found.get(), now.get()));
}

TEST_F(RasterWorkspaceTest, OpensItemsOfCatalogsByTheirConnection) {
    make(openFolder(path("")), "a.tif", 2);
    replaceFile(path("item.json"),
                R"({"type": "Feature", "stac_version": "1.0.0", "assets": {"a": {"href": "a.tif"}}})");
    // The catalog named here isn't created, so opening an item must not depend on reading it. The
    // item's link to a.tif is relative and has to be resolved from the place of the item.
    replaceFile(path("all.qstac"), R"({"url": "catalog.json"})");
    // The connection file may be part of the name in an ordinary folder, or be opened as the
    // workspace itself. Both ways have to lead to the raster with two bands.
    for (const auto& [folder, name] : {std::pair("", "all.qstac/item.json"), {"all.qstac", "item.json"}}) {
        Ref<IRasterDataset> found;
        int32_t bands = 0;
        check(openFolder(path(folder)).query<IRasterWorkspace>()->OpenRasterDataset(Bstr(name), found.out()));
        check(found.query<IRasterBandCollection>()->get_Count(&bands));
        EXPECT_EQ(bands, 2);
    }
}

TEST_F(RasterWorkspaceTest, ListsAndFindsNames) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    std::filesystem::create_directory(path("below"));
    make(workspace, "a.tif", 2);
    make(workspace, "below/b.tif");
    Ref<IEnumDatasetName> names;
    const auto listed = [&] {
        std::string all;
        Bstr text;
        // The work is done in the loop's step, so the body is empty. This uses the enumeration up,
        // and another listing needs a new one.
        for (Ref<IDatasetName> name; names->Next(name.out()) == S_OK;
             check(name->get_Name(text.out())), all += text.str() + " ") {}
        return all;
    };
    // The raster in the folder below isn't listed here. Names inside a container are asked for
    // separately, further down.
    EXPECT_EQ(workspace->get_DatasetNames(DatasetRaster, names.out()), S_OK);
    EXPECT_EQ(listed(), "a.tif ");
    // S_FALSE reports that there are none, but an enumeration is given all the same, so callers
    // can walk it without a special case.
    EXPECT_EQ(workspace->get_DatasetNames(DatasetTable, names.out()), S_FALSE);
    EXPECT_EQ(listed(), "");
    const auto lists = workspace.query<IWorkspaceImpl2>();
    check(lists->get_NamesIn(Bstr("below"), DatasetRaster, names.out()));
    EXPECT_EQ(listed(), "below/b.tif ");
    // A raster is a container as well: its bands are listed under its name after a backslash.
    check(lists->get_NamesIn(Bstr("a.tif"), DatasetRaster, names.out()));
    EXPECT_EQ(listed(), "a.tif\\Band_1 a.tif\\Band_2 ");

    Ref<IEnumDataset> datasets;
    Ref<IDataset> dataset;
    Bstr text;
    check(workspace->get_Datasets(DatasetRaster, datasets.out()));
    check(datasets->Next(dataset.out()));
    check(dataset->get_Name(text.out()));
    EXPECT_EQ(text.str(), "a.tif");

    const auto finder = workspace.query<IWorkspaceNameImpl2>();
    const auto found = [&](const char* container, const char* name) {
        // Finding nothing counts as success with an empty output, so the pointer has to be looked
        // at and not the result.
        check(finder->FindDataset(Bstr(container), Bstr(name), DatasetAny, dataset.out()));
        if (!dataset) return std::string("none");
        check(dataset->get_Name(text.out()));
        return text.str();
    };
    EXPECT_EQ(found("", "a.tif"), "a.tif");
    EXPECT_EQ(found("", "below/b.tif"), "b.tif");
    // Band names are found whatever their case, unlike file names. The found band answers with its
    // own spelling.
    EXPECT_EQ(found("a.tif", "band_2"), "Band_2");
    EXPECT_EQ(found("a.tif", "Band_3"), "none");
    EXPECT_EQ(found("below", "b.tif"), "b.tif");
    EXPECT_EQ(found("below", "a.tif"), "none");
    EXPECT_EQ(found("", "gone.tif"), "none");
    std::filesystem::create_directory(path("city.qmd"));  // a folder with this extension that is no mosaic dataset
    make(workspace, "city.qmd/a.tif");
    make(workspace, "city.qmd/raster.tif");
    EXPECT_EQ(found("", "city.qmd/a.tif"), "a.tif");
    EXPECT_EQ(found("", "city.qmd/raster.tif"), "raster.tif");
}

TEST_F(RasterWorkspaceTest, StoresNewRastersAsTheyAreDefined) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    const auto storage = create<IRasterStorageDef>(classes::RasterStorageDef);
    check(storage->put_CompressionType(Bstr("LZW")));
    // Reports the compression that the finished file really has, whether it was asked for by a
    // storage definition or by a string of options.
    const auto compression = [&](IRasterStorageDef* definition, const char* options) {
        Ref<IRasterDataset> dataset;
        Bstr type;
        check(workspace.query<IRasterWorkspace4>()->CreateRasterDataset(
            Bstr("x.tif"), Bstr("TIFF"), newPoint({0, 0}).get(), 4, 3, 1, 1, 1, PT_U8, nullptr, VARIANT_TRUE,
            definition, Bstr(options), dataset.out()));
        check(dataset->get_CompressionType(type.out()));
        // The dataset is released before its file is removed, so that the next call can make x.tif
        // anew.
        dataset = nullptr;
        std::filesystem::remove(path("x.tif"));
        return type.str();
    };
    EXPECT_EQ(compression(storage.get(), ""), "LZW");
    EXPECT_EQ(compression(nullptr, "COMPRESS=DEFLATE"), "DEFLATE");

    // COG files have pyramids even if none are asked for. Unless a method was chosen, the pixels decide how they are made.
    EXPECT_EQ(optionsOf(storage.get(), formatNamed("COG")).front(), "COMPRESS=LZW");
    // The chosen method now comes before the compression in the list. Before this call the
    // compression was first, so no method had been put ahead of it. GDAL's word for majority is
    // MODE.
    check(storage->put_PyramidResampleType(ResampleMajority));
    EXPECT_EQ(optionsOf(storage.get(), formatNamed("COG")).front(), "OVERVIEW_RESAMPLING=MODE");
}

TEST_F(RasterWorkspaceTest, KeepsDescriptionsBesideTheData) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    const auto metadata = make(workspace, "a.tif").query<IMetadata>();
    Ref<IPropertySet> description;
    check(metadata->get_Metadata(description.out()));
    // A raster without a stored description gives an empty one that can be filled, not an error.
    EXPECT_TRUE(property(description.get(), "idinfo/title").empty());
    // The title has characters that XML must escape. Reading it back unchanged shows that writing
    // and parsing agree.
    setProperty(description.get(), "idinfo/title", "Hills & <dales>");
    check(metadata->put_Metadata(description.get()));
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "a.tif.xml"}));
    check(metadata->get_Metadata(description.out()));
    EXPECT_EQ(property(description.get(), "idinfo/title").text(), "Hills & <dales>");
    EXPECT_EQ(description->SetProperty(Bstr("idinfo/my title"), Variant("lost")),
              E_INVALIDARG);  // such a document couldn't be read again

    VARIANT_BOOL can = VARIANT_FALSE;
    const auto editing = workspace.query<IWorkspaceMetadataEditImpl>();
    // A raster that isn't there gives S_FALSE, while a dataset type that isn't accepted is an
    // error even for a raster that exists.
    EXPECT_EQ(editing->CanEditMetadata(DatasetRaster, Bstr("b.tif"), &can), S_FALSE);
    EXPECT_EQ(editing->CanEditMetadata(28, Bstr("a.tif"), &can), E_INVALIDARG);
    const auto storing = workspace.query<IWorkspaceMetadataImpl>();
    // Without a name there is no raster to describe. The listing afterwards shows that no
    // description file was left behind.
    EXPECT_EQ(storing->PutMetadata(DatasetRaster, Bstr(""), description.get()), E_INVALIDARG);
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "a.tif.xml"}));
}

TEST_F(RasterWorkspaceTest, KeepsDescriptionsInStores) {
    // The returned dataset is released at the end of this statement, before its file is read into
    // the store below.
    make(openFolder(path("")), "a.tif");
    TestStore store;
    store.files["a.tif"] = readFile(path("a.tif"));
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr("s3://store/a.tif")));
    Ref<IPropertySet> description;
    check(dataset.query<IMetadata>()->get_Metadata(description.out()));
    setProperty(description.get(), "idinfo/title", "Hills");
    check(dataset.query<IMetadata>()->put_Metadata(description.get()));
    // In a store the description lies beside the raster under the same kind of name as on disk,
    // a.tif.xml.
    EXPECT_TRUE(store.files.contains("a.tif.xml"));
    check(dataset.query<IMetadata>()->get_Metadata(description.out()));
    EXPECT_EQ(property(description.get(), "idinfo/title").text(), "Hills");
}

// If several folders have a file of this name, each gives its own.
TEST_F(RasterWorkspaceTest, OpensWhatTheHostPutAsideByItsName) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    const Ref<IRasterDataset> kept = make(workspace, "a.tif");
    make(workspace, "b.tif");
    // The workspace isn't handed this object, yet finds what is stored in it. What the cache holds
    // is therefore shared beyond the test.
    const auto cache = create<IMemoizer>(classes::RasterObjectCache);
    // No file is called layer, so that name gives the stored dataset. A file b.tif exists in the
    // folder and goes before the entry of the same name.
    for (const char* name : {"layer", "b.tif"}) {
        Ref<IRasterDataset> found;
        check(cache->Store(Variant(name), kept.get()));
        check(workspace.query<IRasterWorkspace>()->OpenRasterDataset(Bstr(name), found.out()));
        EXPECT_EQ(sameObject(found.get(), kept.get()), name == std::string_view("layer"));
    }
    // Entries left in the shared cache could be found by later tests and would keep this dataset
    // alive after its folder is gone.
    check(cache->Clear());
}

TEST_F(RasterWorkspaceTest, DeletesOnlyItsOwnFolder) {
    std::filesystem::create_directories(path("inner/more"));
    std::filesystem::create_directory_symlink(path("inner"), path("link"));
    std::ofstream(path("inner/kept")) << "data";
    // Three refusals follow: a folder reached through a link, the root folder, and a workspace
    // that was never opened on a folder. The file checked afterwards shows that refusing removed
    // nothing.
    EXPECT_EQ(openFolder(path("link")).query<IDataset>()->Delete(), E_FAIL);
    EXPECT_EQ(openFolder("/").query<IDataset>()->Delete(), E_FAIL);
    EXPECT_EQ(create<IDataset>(classes::RasterWorkspace)->Delete(), E_FAIL);
    EXPECT_TRUE(std::filesystem::exists(path("inner/kept")));
    EXPECT_EQ(openFolder(path("inner")).query<IDataset>()->Delete(), S_OK);
    // The folder went with its contents, and the link that pointed to it is still there.
    EXPECT_EQ(listing(), (std::set<std::string>{"link"}));
    EXPECT_NE(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                  ->OpenFromFile(Bstr(path("gone")), 0, Ref<IWorkspace>().out()),
              S_OK);
}

TEST_F(RasterWorkspaceTest, IsFoundByItsPropertiesAfterItsFolderIsRenamed) {
    std::filesystem::create_directory(path("old"));
    const Ref<IWorkspace> workspace = openFolder(path("old"));
    Ref<IRasterDataset> open = make(workspace, "a.tif");
    // Datasets in use rule out a rename. It succeeds once the last reference to the raster is
    // gone.
    EXPECT_EQ(workspace.query<IDataset>()->Rename(Bstr("new")), E_FAIL) << "the dataset would lose its files";
    open = nullptr;
    check(workspace.query<IDataset>()->Rename(Bstr("new")));
    Ref<IPropertySet> properties;
    Ref<IWorkspace> again;
    // The same workspace object is asked after the rename, so its properties must name the new
    // folder. With the old path, opening below would fail.
    check(workspace->get_ConnectionProperties(properties.out()));
    EXPECT_EQ(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->Open(properties.get(), 0, again.out()), S_OK);
}

TEST_F(RasterWorkspaceTest, TakesOnlyFoldersForWorkspaces) {
    const Ref<IWorkspace> workspace = openFolder(path(""));
    make(workspace, "a.tif");
    for (const auto& [name, expected] : {std::pair("", true), {"a.tif", false}, {"missing", false}}) {
        // Starts with the opposite of the expected answer, so a call that leaves the output alone
        // fails the test. A missing path is an answer of no and not an error.
        VARIANT_BOOL is = expected ? VARIANT_FALSE : VARIANT_TRUE;
        EXPECT_EQ(workspace.query<IRasterWorkspace>()->IsWorkspace(Bstr(path(name)), &is), S_OK);
        EXPECT_EQ(is != VARIANT_FALSE, expected) << name;
    }
}

TEST_F(RasterWorkspaceTest, SaysWhatItCanDo) {
    const auto properties = openFolder(path("")).query<IWorkspaceProperties>();
    // The property object is used whatever the result was, so even S_FALSE has to come with one.
    // Its value is empty then, as the last check shows.
    const auto answer = [&](int32_t group, int32_t type, HRESULT expected) {
        Ref<IWorkspaceProperty> property;
        Variant value;
        EXPECT_EQ(properties->get_Property(group, type, property.out()), expected);
        check(property->get_PropertyValue(value.out()));
        return value;
    };
    EXPECT_TRUE(answer(1, 3, S_OK).as<bool>());
    EXPECT_FALSE(answer(2, 10, S_OK).as<bool>());
    EXPECT_TRUE(answer(1, 5, S_FALSE).empty());
}

}  // namespace
}  // namespace vexa

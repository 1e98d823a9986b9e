// Rasters that are written into datasets, read again by GDAL and by hosts.
#include <vexa/colormap.h>
#include <vexa/dataset_edit.h>
#include <vexa/events.h>
#include <vexa/mosaic_raster.h>
#include <vexa/raster_edit.h>

#include "dataset/test_ramps.h"
#include "platform/com/object.h"
#include "platform/core/file.h"
#include "platform/com/safe_array.h"
#include "platform/com/variant.h"

#include <gdal_priv.h>

#include <csignal>
#include <sys/resource.h>

namespace vexa {
namespace {

// Sets up small rasters that are pasted into the ramp datasets of RampFolder. Results are checked
// mainly through inFile, which opens the file with GDAL directly, so an error in the library's own
// reading can't hide one in its writing.
class DatasetMosaic : public RampFolder {
protected:
    // A patch with a single value in cells of 10 metres, placed this many metres right of and below the corner of the
    // ramp.
    Ref<IRaster> patch(double right, double down, int32_t width, int32_t height, double value, int32_t bands = 1) {
        // The counter gives each patch a file of its own, so a test can hold several patches at
        // once, and none of them collides with the datasets that the tests name themselves.
        const std::string name = "patch" + std::to_string(patches_++) + ".tif";
        Ref<IRasterDataset> dataset;
        // The point is the lower left corner, hence the height is subtracted as well: with down =
        // 53 and 5 rows of 10 metres it lies 103 metres below the top of the ramp.
        check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
            Bstr(name), Bstr("TIFF"), newPoint({left + right, top - down - height * cell}).get(), width, height, cell,
            cell, bands, PT_S32, newReference(SpatialReference::fromCode(32633)).get(), VARIANT_TRUE, dataset.out()));
        const Ref<IPixelBlock> block = newPixelBlock({bands, width, height, PT_S32});
        for (const Plane& plane : planesOf(block.get())) {
            std::fill_n(plane.as<int32_t>().pixels, width * height, static_cast<int32_t>(value));
            // Bit 0 is the upper left pixel. Tests use it to see that a hole in the patch lets the
            // dataset's own pixel show through, or stays empty where there is none.
            plane.mask.clear(0);  // one NoData pixel
        }
        check(full(dataset).query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
        check(dataset.query<IRawBlocks>()->Flush());
        return full(dataset);
    }
    // Hands back the result unchecked, as several tests expect a failure. Mosaic ignores its
    // second argument, so 0 has no meaning here.
    static HRESULT mosaic(const Ref<IRasterDataset>& into, const Ref<IRaster>& source) {
        return into.query<IRasterDatasetEdit>()->Mosaic(source.get(), 0);
    }
    // The file as GDAL reads it; pixels without data are empty.
    struct Seen {
        int columns = 0, rows = 0;
        double left = 0, top = 0;
        std::vector<std::optional<double>> pixels;
        // Pixels lie row by row. An index beyond the last pixel throws, but a column past the
        // right edge isn't noticed: with 7 columns, at(7, 0) gives the first pixel of row 1.
        std::optional<double> at(int column, int row) const {
            return pixels.at(static_cast<size_t>(row * columns + column));
        }
    };
    Seen inFile(const char* name) const {
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path(name).c_str()));
        Seen seen{file->GetRasterXSize(), file->GetRasterYSize()};
        double place[6];
        // Elements 0 and 3 of GDAL's transform are the outer corner of the upper left pixel, not
        // its centre, so they compare directly with left and top.
        file->GetGeoTransform(place);
        seen.left = place[0];
        seen.top = place[3];
        const auto count = static_cast<size_t>(seen.columns) * static_cast<size_t>(seen.rows);
        std::vector<double> values(count);
        std::vector<uint8_t> mask(count);
        GDALRasterBand& band = *file->GetRasterBand(1);
        EXPECT_EQ(band.RasterIO(GF_Read, 0, 0, seen.columns, seen.rows, values.data(), seen.columns, seen.rows,
                                GDT_Float64, 0, 0, nullptr),
                  CE_None);
        // GDAL's mask is 0 where a pixel has no data. Reading it spares the tests from knowing
        // which NoData value the file uses.
        EXPECT_EQ(band.GetMaskBand()->RasterIO(GF_Read, 0, 0, seen.columns, seen.rows, mask.data(), seen.columns,
                                               seen.rows, GDT_Byte, 0, 0, nullptr),
                  CE_None);
        for (size_t i = 0; i < count; ++i) seen.pixels.push_back(mask[i] ? std::optional(values[i]) : std::nullopt);
        return seen;
    }

private:
    int patches_ = 0;
};

TEST_F(DatasetMosaic, PastesOntoTheNearestCellsAndGrowsWhereItHasTo) {
    struct Case {
        double right, down;
        int32_t width, height;
    };
    // The first patch lies inside and changes the file in place. The others make it grow: to the
    // left, to the right and below, and to a place apart from the ramp, where the gap between must
    // stay without data.
    for (const Case& c : {Case{102, 53, 7, 5}, {-57, 20, 9, 4}, {550, 350, 20, 12}, {900, -200, 3, 3}}) {
        SCOPED_TRACE(c.right);
        const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
        // This raster outlives the call, so the file is replaced while somebody still holds an
        // object of the dataset.
        const Ref<IRaster> held = full(dataset);
        ASSERT_EQ(mosaic(dataset, patch(c.right, c.down, c.width, c.height, -7)), S_OK);
        const Seen seen = inFile("a.tif");
        // Patches snap to the nearest cell: 102 metres become column 10 and 53 metres row 5, while
        // -57 metres become column -6.
        const int x = static_cast<int>(std::lround(c.right / cell)), y = static_cast<int>(std::lround(c.down / cell));
        // The file's new origin, in cells of the ramp. It moves only left or up: for column -6 the
        // file gains six columns and its left edge moves by 60 metres.
        const int x0 = std::min(x, 0), y0 = std::min(y, 0);
        ASSERT_EQ(seen.columns, std::max(columns, x + c.width) - x0);
        ASSERT_EQ(seen.rows, std::max(rows, y + c.height) - y0);
        EXPECT_EQ(seen.left, left + x0 * cell);
        EXPECT_EQ(seen.top, top - y0 * cell);
        for (int row = 0; row < seen.rows; ++row)
            for (int column = 0; column < seen.columns; ++column) {
                const int ownX = column + x0, ownY = row + y0;
                const bool isNew = ownX >= x && ownX < x + c.width && ownY >= y && ownY < y + c.height;
                const bool isOld = ownX >= 0 && ownX < columns && ownY >= 0 && ownY < rows;
                // The order of the two conditions is the expected rule: the patch covers the ramp,
                // except at its own NoData pixel, where the ramp's value stays. Pixel (5, 0) of
                // the ramp has no data itself.
                std::optional<double> wanted;
                if (isOld && (ownX != 5 || ownY != 0)) wanted = valueAt(ownX, ownY);
                if (isNew && (ownX != x || ownY != y)) wanted = -7;
                ASSERT_EQ(seen.at(column, row), wanted) << column << ", " << row;
            }
        // One pixel right of and below the patch's corner, because the corner itself is the NoData
        // pixel.
        const Ref<IPixelBlock> now = read(full(dataset), x - x0 + 1, y - y0 + 1, 1, 1);
        EXPECT_EQ(planeOf(now.get(), 0).as<int32_t>().at(0, 0), -7);  // through the object that was open all the time
        check(dataset.query<IDataset>()->Delete());
    }
}

// Also for datasets that are still empty, and if a host has shown another part of the dataset.
TEST_F(DatasetMosaic, KeepsItsCellsWhereTheyAre) {
    // The last two numbers are the centre of the upper left cell. With cells of 10 metres the
    // corner therefore lies at x and 31.
    const auto lay = [](const Ref<IRasterDataset>& dataset, double x) {
        const double place[] = {10, 0, 0, -10, x + 5, 26};
        check(dataset.query<IRasterStorage>()->put_GeoTransform(SafeArray::of(std::span<const double>(place)).get()));
    };
    for (const bool isShown : {false, true}) {
        SCOPED_TRACE(isShown);
        const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
        Ref<IRasterDataset> added;
        check(patch(0, 0, 4, 3, -7).query<IRaster2>()->get_RasterDataset(added.out()));
        // The added raster begins 14 metres left of the dataset, which is 1.4 cells and rounds to
        // one. The file must then begin at 31, a whole cell from 41, and not at 27.
        lay(dataset, 41);
        lay(added, 27);
        // An extent that was set rules out the change in place, so the file is remade. This one
        // begins two cells left of the dataset, at 21, hence the 2 below.
        if (isShown) check(dataset.query<IRasterGeometryOps>()->SetExtent(newEnvelope({21, -369, 621, 31}).get(), 0));
        ASSERT_EQ(mosaic(dataset, full(added)), S_OK);
        const Seen seen = inFile("a.tif");
        const int own = isShown ? 2 : 1;  // the column in which it began
        EXPECT_EQ(std::pair(seen.left, seen.top), std::pair(41.0 - own * cell, 31.0));
        EXPECT_EQ(seen.at(own + 1, 1), -7);
        EXPECT_EQ(seen.at(own + 20, 10), valueAt(20, 10));
        check(dataset.query<IDataset>()->Delete());
    }
}

TEST_F(DatasetMosaic, TakesTheRuleOfAMosaicAndFillsAnEmptyDataset) {
    // Wraps a raster in a mosaic whose rule is the maximum. Mosaic has to take that rule over,
    // since a new mosaic would otherwise let the added raster win.
    const auto greatest = [&](const Ref<IRaster>& raster) {
        const auto made = create<IRaster>(classes::MosaicRaster);
        check(made.query<IMosaicRaster>()->put_MosaicOperatorType(MosaicMax));
        check(made.query<IRasterCollection>()->Append(raster.get()));
        return made;
    };
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
    ASSERT_EQ(mosaic(dataset, greatest(patch(0, 0, 60, 40, 3000))), S_OK);
    // The patch covers both pixels with 3000. It wins at the first and loses to the greater ramp
    // value at the second; without the source's rule it would win at both.
    EXPECT_EQ(inFile("a.tif").at(8, 2), 3000);
    EXPECT_EQ(inFile("a.tif").at(8, 20), valueAt(8, 20));

    Ref<IRasterDataset> empty;
    // One pixel, no cell size and no reference: this is what counts as empty. Such a dataset has
    // no grid to snap to, so it takes the patch's own corner, 3 and 4 metres off the ramp's cells.
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr("b.tif"), Bstr("TIFF"), nullptr, 1, 1, 0, 0, 1,
                                                                    PT_F32, nullptr, VARIANT_TRUE, empty.out()));
    ASSERT_EQ(mosaic(empty, patch(3, 4, 7, 5, 9)), S_OK);
    const Seen seen = inFile("b.tif");
    EXPECT_EQ(std::tuple(seen.columns, seen.rows, seen.left, seen.top), std::tuple(7, 5, left + 3, top - 4));
    EXPECT_EQ(seen.at(6, 4), 9);
    EXPECT_EQ(seen.at(0, 0), std::nullopt);
    // Two bands don't fit into a dataset of one. The call is refused before anything is written.
    EXPECT_EQ(mosaic(dataset, patch(0, 0, 2, 2, 1, 2)), E_INVALIDARG);
}

TEST_F(DatasetMosaic, CopiesAllOfADatasetIntoAnEmptyOne) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
    // Table and statistics are made first, so that the copy has something to bring along besides
    // pixels.
    check(dataset.query<IRasterDatasetEdit2>()->BuildAttributeTable());
    check(dataset.query<IRasterDatasetEdit2>()->ComputeStatistics(0));
    Ref<IRasterDataset> target;
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr("b.img"), Bstr("IMG"), nullptr, 1, 1, 0, 0, 1,
                                                                    PT_S32, nullptr, VARIANT_TRUE, target.out()));
    ASSERT_EQ(dataset.query<IRasterDatasetImpl>()->CopyTo(target.get()), S_OK);
    const Seen copy = inFile("b.img"), original = inFile("a.tif");
    EXPECT_EQ(copy.pixels, original.pixels);
    EXPECT_EQ(std::pair(copy.left, copy.top), std::pair(original.left, original.top));
    Ref<IRasterBand> band;
    Ref<ISpatialReference> reference;
    VARIANT_BOOL hasStatistics = VARIANT_FALSE, hasHistogram = VARIANT_FALSE, hasTable = VARIANT_FALSE;
    check(target.query<IRasterBandCollection>()->Item(0, band.out()));
    check(band->HasStatistics(&hasStatistics));
    check(band.query<IRasterBandImpl>()->HasHistogram(&hasHistogram));
    check(band->HasTable(&hasTable));
    check(target.query<IGeoDataset>()->get_SpatialReference(reference.out()));
    EXPECT_TRUE(hasStatistics && hasHistogram && hasTable);
    // The target was created without a reference, so this code can only come from the source.
    EXPECT_EQ(systemOf(reference.get()).code(), 32633);

    // A target with pixels keeps its georeference and its metadata.
    ASSERT_EQ(dataset.query<IRasterDatasetImpl>()->CopyTo(make("c.tif", 1, PT_S32).get()), S_OK);
    EXPECT_EQ(inFile("c.tif").pixels, original.pixels);
}

// Descriptions of the dataset stay, whether the file is changed in place or made anew.
TEST_F(DatasetMosaic, KeepsWhatTheDatasetSaysOfItself) {
    // At 100 metres the patch lies inside and the pixels change in place; at 550 it covers columns
    // 55 to 64, beyond the right edge, and the file is remade. Both ways must keep the same
    // things.
    for (const double right : {100.0, 550.0}) {
        SCOPED_TRACE(right);
        const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_U8);
        const auto edit = dataset.query<IRasterDatasetEdit2>();
        const auto colors = create<IRasterColormap>(classes::RasterColormap);
        check(colors->put_Colors(Variant(std::vector<int32_t>{0x0000ff, 0x00ff00, 0xff0000})));
        check(edit->AlterColormap(colors.get()));
        check(edit->BuildAttributeTable());
        check(dataset.query<IRasterKeyProperties>()->SetProperty(Bstr("Owner"), Variant("somebody")));
        // A description beside the file, which GDAL knows nothing of. Remaking the file has to
        // copy it explicitly.
        replaceFile(path("a.tif.xml"), "<metadata/>");
        ASSERT_EQ(mosaic(dataset, patch(right, 50, 10, 10, 2)), S_OK);

        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str()));
        ASSERT_TRUE(file->GetRasterBand(1)->GetColorTable());
        // Entry 1 was given as 0x00ff00, and c2 is the green part.
        EXPECT_EQ(file->GetRasterBand(1)->GetColorTable()->GetColorEntry(1)->c2, 255);
        EXPECT_STREQ(file->GetMetadataItem("Owner"), "somebody");
        EXPECT_TRUE(fileExists(path("a.tif.vat.dbf")));
        std::string description;
        EXPECT_TRUE(readFileIfThere(path("a.tif.xml"), description));
        EXPECT_EQ(description, "<metadata/>");
        check(dataset.query<IDataset>()->Delete());
    }
}

TEST_F(DatasetMosaic, KeepsHowTheFileWasPacked) {
    make("plain.tif", 1, PT_S32);
    // Stays open until the loop is over, because each packed file is copied from it.
    GDALDataset* const plain = GDALDataset::Open(path("plain.tif").c_str());
    for (const std::string packing : {"LZW", "LZMA", "PACKBITS"}) {
        const std::string option = "COMPRESS=" + packing;
        const char* const options[] = {option.c_str(), nullptr};
        // Closing the copy at once writes it out completely before the library opens it.
        GDALClose(plain->GetDriver()->CreateCopy(path("a.tif").c_str(), plain, FALSE, const_cast<char**>(options),
                                                 nullptr, nullptr));
        const Ref<IRasterDataset> dataset = open("a.tif");
        ASSERT_EQ(mosaic(dataset, patch(550, 50, 10, 10, 2)), S_OK);  // the file is written anew
        Bstr now;
        check(dataset->get_CompressionType(now.out()));
        EXPECT_EQ(now.str(), packing);
        check(dataset.query<IDataset>()->Delete());
    }
    GDALClose(plain);
}

// A dataset that grows is written anew.
TEST_F(DatasetMosaic, DeletesNothingElseInTheFile) {
    make("plain.tif", 1, PT_S16);
    const std::unique_ptr<GDALDataset> plain(GDALDataset::Open(path("plain.tif").c_str()));
    // A netCDF raster of one date.
    for (const auto& [name, value] : {std::pair("NC_GLOBAL#title", "Rain of 2020"),
                                      {"NETCDF_DIM_EXTRA", "{time}"},
                                      {"NETCDF_DIM_time_DEF", "{1,6}"},
                                      {"NETCDF_DIM_time_VALUES", "{0}"}})
        plain->SetMetadataItem(name, value);
    // Without an option the list begins with its terminating null and is thus empty. The assertion
    // inside leaves only this lambda, not the test.
    const auto write = [&](const char* driver, const char* name, const char* option = nullptr) {
        const char* const options[] = {option, nullptr};
        const std::unique_ptr<GDALDataset> made(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy(
            path(name).c_str(), plain.get(), FALSE, const_cast<char**>(options), nullptr, nullptr));
        ASSERT_TRUE(made);
    };
    write("GTiff", "pages.tif");
    // The second write adds a page to the same file instead of replacing it.
    write("GTiff", "pages.tif", "APPEND_SUBDATASET=YES");
    write("GPKG", "roads.gpkg", "RASTER_TABLE=heights");
    // The temporary pointer closes the file at the end of the statement, so the new layer is
    // stored before the file is read below.
    std::unique_ptr<GDALDataset>(GDALDataset::Open(path("roads.gpkg").c_str(), GDAL_OF_VECTOR | GDAL_OF_UPDATE))
        ->CreateLayer("roads");
    // Growing means writing a new file with just the one raster, which would drop the second page
    // or the layer of roads. The call must fail and leave each byte as it was.
    for (const char* name : {"pages.tif", "roads.gpkg"}) {
        const std::string before = readFile(path(name));
        EXPECT_EQ(mosaic(open(name), patch(550, 50, 10, 10, 2)), E_FAIL) << name;
        EXPECT_TRUE(readFile(path(name)) == before) << name;
    }
    write("netCDF", "title.nc");
    ASSERT_EQ(mosaic(open("title.nc"), patch(550, 50, 10, 10, 2)), S_OK);
    const std::unique_ptr<GDALDataset> grown(GDALDataset::Open(path("title.nc").c_str()));
    EXPECT_GT(grown->GetRasterXSize(), columns);
    EXPECT_STREQ(grown->GetMetadataItem("NC_GLOBAL#title"), "Rain of 2020");
}

TEST_F(DatasetMosaic, RefusesFilesThatWereCut) {
    make("a.tif", 1, PT_S32);
    // The file loses its last 100 bytes. The size is compared again after the call, to see that
    // the refusal left the file alone.
    const auto size = std::filesystem::file_size(path("a.tif")) - 100;
    std::filesystem::resize_file(path("a.tif"), size);
    EXPECT_EQ(mosaic(open("a.tif"), patch(0, 0, 3, 3, 7)), E_FAIL);
    EXPECT_EQ(std::filesystem::file_size(path("a.tif")), size);
}

// A full disk and a killed process must leave either the old pixels or the new ones, whenever they strike.
// A host's progress bar on which somebody may have pressed Cancel.
class Bar final : public Object<Bar, IRasterStatusEvent> {
public:
    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    // Counts the step even when it cancels. The E_ABORT given here reaches the caller of the save
    // as E_CANCELLED.
    HRESULT Step(int32_t) override { return ++steps, isCancelled ? E_ABORT : S_OK; }
    HRESULT Stop() override { return S_OK; }
    bool isCancelled = true;
    int steps = 0;
};

TEST_F(DatasetMosaic, StopsWhenItsHostWantsItTo) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
    // Made before the bar is connected, so that its own writing isn't cancelled.
    const Ref<IRaster> added = patch(40, 40, 4, 4, 7);
    const std::string before = readFile(path("a.tif"));
    // Qualified, because inside the fixture the plain name means the function that makes datasets.
    const Ref<Bar> bar = vexa::make<Bar>();
    Ref<IConnectionPoint> point;
    uint32_t cookie = 0;
    // The mosaic is never handed the bar. Its progress reports find the bar through this
    // connection point.
    check(create<IConnectionPointContainer>(classes::RasterStatus)
              ->FindConnectionPoint(IRasterStatusEvent::iid, point.out()));
    check(point->Advise(Ref<IRasterStatusEvent>(bar).get(), &cookie));
    EXPECT_EQ(mosaic(dataset, added), E_CANCELLED);
    EXPECT_TRUE(readFile(path("a.tif")) == before);

    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    const auto edits = band.query<IRasterTransaction2>();
    // Now the same for edits that wait for a commit. A cancelled commit must keep them, so that a
    // second one can still write them.
    check(edits->put_MaxOperations(1));
    check(edits->BeginOperation());
    check(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), newPixelBlock({1, 4, 4, PT_S32}).get()));
    check(edits->EndOperation());
    EXPECT_EQ(edits->Commit(), E_CANCELLED);
    EXPECT_TRUE(readFile(path("a.tif")) == before);
    bar->isCancelled = false;
    bar->steps = 0;
    EXPECT_EQ(edits->Commit(), S_OK) << "the edits still wait";
    EXPECT_FALSE(readFile(path("a.tif")) == before);
    // Sets the count back to 0, so that the check after the mosaic sees only the mosaic's own
    // steps.
    EXPECT_GT(std::exchange(bar->steps, 0), 0);
    // Possible only since the edits are committed; Mosaic refuses a dataset whose bands still
    // await that.
    EXPECT_EQ(mosaic(dataset, added), S_OK);
    EXPECT_GT(bar->steps, 0);
    check(point->Unadvise(cookie));
}

TEST_F(DatasetMosaic, IsWholeOrDidntHappen) {
    // One patch for the change in place and one for the remade file, as both have to survive a
    // failed write.
    const Ref<IRaster> inside = patch(100, 50, 10, 10, -7), beyond = patch(550, 50, 10, 10, -7);
    const std::set<std::string> patches = listing();
    for (const Ref<IRaster>& source : {inside, beyond}) {
        const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
        const std::set<std::string> before = listing();
        const Seen old = inFile("a.tif");
        // By default this signal ends the process when a file exceeds the limit. Ignored, it lets
        // the write fail with an error that the library can report.
        const auto previous = std::signal(SIGXFSZ, SIG_IGN);
        rlimit limit;
        ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &limit), 0);
        // With 0 no byte can be written; the larger limits let the writing begin and break it off
        // later.
        for (const rlim_t most : {0, 1000, 9000}) {
            // Only the soft limit is lowered. A process without privileges couldn't raise the hard
            // one again.
            const rlimit small{most, limit.rlim_max};
            ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
            const HRESULT result = mosaic(dataset, source);
            ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &limit), 0);
            EXPECT_LT(result, 0) << most;
            EXPECT_EQ(inFile("a.tif").pixels, old.pixels);
            // The same names as before: a failed attempt must also clear away its unfinished copy.
            EXPECT_EQ(listing(), before);
        }
        std::signal(SIGXFSZ, previous);
        EXPECT_EQ(mosaic(dataset, source), S_OK);
        EXPECT_NE(inFile("a.tif").pixels, old.pixels);
        check(dataset.query<IDataset>()->Delete());
        // After the deletion only the patches may be left, so the successful mosaic has left no
        // stray files either.
        EXPECT_EQ(listing(), patches);
    }
}

}  // namespace
}  // namespace vexa

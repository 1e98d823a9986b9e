// Mosaic datasets through their public interfaces.
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

#include <gdal_utils.h>

#include <random>

namespace vexa {
namespace {

// Gives the tests of this file a temporary folder with the raster library loaded, so that create()
// can make the COM classes. The base class's SetUp has to run first, because it prepares the
// folder that path() refers to.
class MosaicDatasetTest : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    }
    // Writes a TIFF of 20 x 30 cells of 10 units, so an image covers 200 x 300 units below y =
    // 5000000. No pixels are written, since the tests that use it look at places and names only.
    // finish() comes before the path is returned, because the caller hands the path to code that
    // opens the file.
    std::string image(const std::string& name, double left) {
        const GridGeometry grid{left, 5000000, 10, 10, 20, 30};
        RasterWriter writer(path(name), formatNamed("TIFF"),
                            {.columns = 20,
                             .rows = 30,
                             .transform = transformOf(grid),
                             .reference = SpatialReference::fromCode(32633)});
        writer.finish();
        return path(name);
    }
};

}  // namespace

// Builds a mosaic through one object and reads it through a second one, so what is checked has
// gone through the file. The checks then go from the whole mosaic to its catalog and on to single
// rows.
TEST_F(MosaicDatasetTest, GivesTheRastersOfItsRows) {
    const auto made = create<IMosaicDataset>(classes::MosaicDataset);
    const auto edit = made.query<IMosaicDatasetEdit>();
    // The missing file stands between two good ones, which shows that a refusal doesn't stop the
    // images after it.
    const std::vector<std::string> images{image("a.tif", 500000), path("none.tif"), image("b.tif", 500200)};
    Ref<IStringArray> refused, reasons;
    // Items can't be added before Create has given the object a dataset, and the call says so with
    // E_PENDING.
    EXPECT_EQ(edit->AddItems(newStringArray(images).get(), nullptr, refused.out(), reasons.out()), E_PENDING);
    ASSERT_EQ(edit->Create(Bstr(path("City.qmd")), newReference(SpatialReference::fromCode(32633)).get()), S_OK);
    // One bad path doesn't make the call fail. It is reported in the two arrays, which have one
    // entry each for it.
    ASSERT_EQ(edit->AddItems(newStringArray(images).get(), nullptr, refused.out(), reasons.out()), S_OK);
    EXPECT_EQ(valuesOf(refused.get()), std::vector<std::string>{path("none.tif")});
    EXPECT_EQ(valuesOf(reasons.get()).size(), 1u);

    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    ASSERT_EQ(city->Open(Bstr(path("City.qmd"))), S_OK);
    EXPECT_FALSE(city.query<IFeatureClass>()) << "callers would take it for the catalog";
    Ref<IEnvelope> extent;
    ASSERT_EQ(city.query<IGeoDataset>()->get_Extent(extent.out()), S_OK);
    // The images are 200 units wide and start at 500000 and 500200, so together they reach 500400.
    // Their height of 30 x 10 puts the lower edge at 4999700.
    EXPECT_EQ(boxOf(extent.get()), (Box2{500000, 4999700, 500400, 5000000}));
    Ref<IGeometry> boundary;
    ASSERT_EQ(city->get_Boundary(boundary.out()), S_OK);
    // The images touch without overlapping, so the boundary has the area of the full box, 120000.
    EXPECT_EQ(areaOf(shapeOf(boundary.get())), 400 * 300);

    Ref<IFeatureClass> catalog;
    Ref<ICursor> rows;
    Ref<IRow> row;
    Ref<IRasterDataset> raster;
    Bstr name;
    int32_t field = -1;
    ASSERT_EQ(city->get_Catalog(catalog.out()), S_OK);
    ASSERT_EQ(catalog.query<IRasterCatalog>()->get_RasterFieldName(name.out()), S_OK);
    EXPECT_EQ(name.str(), "Raster");
    ASSERT_EQ(catalog.query<IRasterCatalog>()->get_RasterFieldIndex(&field), S_OK);
    EXPECT_EQ(field, 2);
    ASSERT_EQ(catalog->Search(nullptr, rows.out()), S_OK);
    // The search has no filter, and the rows are expected in the order in which the images were
    // added. The refused path has left no row between them.
    for (const char* wanted : {"a.tif", "b.tif"}) {
        ASSERT_EQ(rows->NextRow(row.out()), S_OK);
        ASSERT_EQ(row.query<IRasterCatalogItem>()->get_RasterDataset(raster.out()), S_OK);
        ASSERT_EQ(raster.query<IDataset>()->get_Name(name.out()), S_OK);
        EXPECT_EQ(name.str(), wanted);
    }
    int64_t id = 0;
    // After the loop, row still holds the last row read, that of b.tif. Its id has to lead to a
    // raster through the catalog as well.
    row->get_OID(&id);
    EXPECT_EQ(catalog.query<IRasterCatalog>()->GetRasterDataset(id, raster.out()), S_OK);

    // A row without an image, and a table without images.
    ASSERT_EQ(catalog->CreateRowBuffer(row.out()), S_OK);
    // S_FALSE with a null raster means that the row has no image, which callers have to tell from
    // an error.
    EXPECT_EQ(row.query<IRasterCatalogItem>()->get_RasterDataset(raster.out()), S_FALSE);
    EXPECT_FALSE(raster);
    Ref<ITable> pairs;
    ASSERT_EQ(city->get_StereoTable(pairs.out()), S_OK);
    EXPECT_FALSE(pairs.query<IRasterCatalog>());
}

// The mosaic is compared with GDAL's virtual raster of the same files, in which later files lie on top.
TEST_F(MosaicDatasetTest, ReadsAsOneRaster) {
    // Nine tiles form a 3 x 3 grid. They start 300 units, or 30 cells, apart and are 40 cells
    // wide, so the mosaic has 2 * 30 + 40 = 100 cells in each direction. Tile 4, in the middle,
    // starts at 500300, 4999700.
    std::vector<std::string> tiles;
    for (int i = 0; i < 9; ++i) {  // 40 x 40 cells each, 10 of which overlap the next
        const GridGeometry grid{500000.0 + i % 3 * 300, 5000000.0 - i / 3 * 300, 10, 10, 40, 40};
        tiles.push_back(path("t" + std::to_string(i) + ".tif"));
        RasterWriter writer(tiles.back(), formatNamed("TIFF"),
                            {.columns = 40,
                             .rows = 40,
                             .transform = transformOf(grid),
                             .reference = SpatialReference::fromCode(32633),
                             .noData = 0});
        const OwnedPlane plane(40, 40, PT_U8);
        visitPlane(plane.plane(), [&](auto view) {
            for (int32_t y = 0; y < 40; ++y)
                for (int32_t x = 0; x < 40; ++x) {
                    // About one cell in eleven is 0, which means no data, so that lower tiles show
                    // through the holes of upper ones. The others lie between i * 25 + 1 and i *
                    // 25 + 20. These ranges don't overlap, so a cell from the wrong tile is
                    // noticed, and the largest value, 220, fits a byte. In tile 4, cell 1, 0 gets
                    // 100 + 1 + 1 = 102.
                    const int value = (x * 7 + y * 3) % 11 == 0 ? 0 : i * 25 + (x + y) % 20 + 1;
                    // The view's element type depends on the plane's pixel type, so the cast takes
                    // it from the view.
                    view.at(x, y) = static_cast<std::remove_reference_t<decltype(view.at(x, y))>>(value);
                    // The mask has to agree with the value, since the file knows missing cells
                    // only by the value 0.
                    view.mask.put(view.index(x, y), value != 0);
                }
        });
        const Plane one = plane.plane();
        writer.write(0, 0, {&one, 1});
        writer.finish();
    }
    {
        // The block ends the life of this store before the loop below opens the same file again.
        MosaicStore city = MosaicStore::create(path("City.qmd"), SpatialReference::fromCode(32633));
        city.add(tiles);
    }
    for (const char* rule : {"2", "1"}) {  // the last image on top, then the first
        // The setting is written past the COM interface, straight into the store, and before the
        // mosaic is opened for reading.
        MosaicStore::open(path("City.qmd")).setValue("Operator", rule);
        // The pointers borrow the text of tiles, which must stay unchanged until the virtual
        // raster is built.
        std::vector<const char*> names;
        for (const std::string& tile : tiles) names.push_back(tile.c_str());
        // The virtual raster puts the last file on top. With the names reversed, that is the first
        // image, as rule 1 wants it.
        if (*rule == '1') std::reverse(names.begin(), names.end());
        const GdalErrors errors("the virtual raster");
        // GDAL takes either open datasets or names. Here the datasets are null and the nine names
        // are given.
        const DatasetHandle expected(
            GDALDataset::FromHandle(GDALBuildVRT(path("all.vrt").c_str(), 9, nullptr, names.data(), nullptr, nullptr)));
        ASSERT_TRUE(expected);

        const auto city = create<IRasterDataset>(classes::MosaicDataset);
        ASSERT_EQ(city->OpenFromFile(Bstr(path("City.qmd"))), S_OK);
        Ref<IRaster> raster;
        ASSERT_EQ(city->CreateDefaultRaster(raster.out()), S_OK);
        const SourceBands pixels = pixelsOf(raster.get());
        ASSERT_EQ(pixels.source->shape()->grid, (GridGeometry{500000, 5000000, 10, 10, 100, 100}));
        // The fixed seed gives the same windows in each run and for both rules, so a failure can
        // be repeated.
        std::mt19937 random(1);
        for (int turn = 0; turn < 20; ++turn) {
            const auto upTo = [&](int most) { return static_cast<int>(random() % static_cast<unsigned>(most)); };
            // The first turn reads the whole mosaic, the others a random window of at least one
            // cell that stays inside. With x = 89 the width is 1 + 0..10, so the window ends at
            // column 100 at the latest.
            const int x = turn ? upTo(90) : 0, y = turn ? upTo(90) : 0, width = turn ? 1 + upTo(100 - x) : 100,
                      height = turn ? 1 + upTo(100 - y) : 100;
            std::vector<uint8_t> wanted(static_cast<size_t>(width * height));
            // The buffer has the size of the window, so GDAL copies cells without resampling.
            ASSERT_EQ(expected->GetRasterBand(1)->RasterIO(GF_Read, x, y, width, height, wanted.data(), width, height,
                                                           GDT_Byte, 0, 0, nullptr),
                      CE_None);
            const OwnedPlane read(width, height, PT_U8);
            const Plane plane = read.plane();
            pixels.read({double(x), double(y), double(width), double(height)}, {&plane, 1});
            const auto* got = static_cast<const uint8_t*>(plane.pixels);
            int wrong = 0;
            // A cell is wrong if only one side has data, or if both have and the values differ.
            // Values under an invalid mask aren't compared, because they mean nothing.
            for (size_t i = 0; i < wanted.size(); ++i)
                wrong += plane.mask.isValid(i) != (wanted[i] != 0) || (wanted[i] != 0 && got[i] != wanted[i]);
            EXPECT_EQ(wrong, 0) << rule << " at " << x << ", " << y;
        }
        Ref<IRasterBand> band;  // the mosaic has no file of pixels
        VARIANT_BOOL has = VARIANT_FALSE;
        ASSERT_EQ(city.query<IRasterBandCollection>()->Item(0, band.out()), S_OK);
        // Statistics have to be computed from the combined pixels, and the same band must know of
        // them afterwards.
        ASSERT_EQ(band->ComputeStatsAndHist(), S_OK);
        ASSERT_EQ(band->HasStatistics(&has), S_OK);
        EXPECT_TRUE(has);
    }
}

}  // namespace vexa

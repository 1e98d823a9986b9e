/*
 * Exercises raster datasets end to end against real files: each test writes a small grid with
 * known values through the fixture's make, then reads it back through rasters, bands or the
 * dataset itself. The expected number for a cell comes from valueAt, so reads, resampling,
 * projection and saved copies are checked by formula and not against stored samples. Files live in
 * the folder of the TestFolder base, and several tests compare its listing to see which files
 * exist after a step. Calls that must succeed go through check, while those expected to fail have
 * their HRESULT compared directly.
 */
#include <vexa/persist.h>
#include <vexa/pixel_filter.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/test_folder.h"

#include <atomic>
#include <cmath>
#include <sstream>
#include <thread>

namespace vexa {
namespace {

// Width and height differ, so mixing up columns and rows shows in the results.
constexpr int32_t columns = 60, rows = 40;
// Rows count downwards from top, so the grid spans 500000 to 500600 across and 5499600 to 5500000
// up.
constexpr double left = 500000, top = 5500000, cell = 10;  // UTM zone 33
// A tilted plane, with whole numbers standing for cell centres. Two columns differ by at most 118,
// less than one row step of 300, and a band peaks at 11818, below the band step of 100000, so a
// value identifies its cell: column 7, row 3, band 1 gives 100914. Being linear, it also takes
// fractional positions, which gives the resampling tests an exact expectation.
double valueAt(double column, double row, int32_t band = 0) { return 2 * column + 300 * row + 1e5 * band; }

// Holds the workspace opened on the test's folder, and the helpers that create, open and read
// datasets in it.
class RasterDatasetTest : public TestFolder {
protected:
    // The base class goes first, because path is needed to open the workspace.
    void SetUp() override {
        TestFolder::SetUp();
        check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, place.out()));
        workspace = place.query<IRasterWorkspace>();
    }
    // References are dropped before the base class tears down, so the fixture no longer holds the
    // workspace at that point.
    void TearDown() override {
        workspace = nullptr, place = nullptr;
        TestFolder::TearDown();
    }

    // Creates a dataset, fills every band from valueAt, marks one cell per band invalid and
    // flushes it. The name is passed on as given, extension included. Expectations in the tests
    // rely on this exact content, the hole too, so changing either affects many of them.
    Ref<IRasterDataset> make(const char* name, int32_t bands = 1, rstPixelType type = PT_F64,
                             const char* format = "TIFF") {
        Ref<IRasterDataset> dataset;
        // The origin is the lower left corner, hence top minus the height of 400, although row 0
        // is the topmost row.
        check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
            Bstr(name), Bstr(format), newPoint({left, top - rows * cell}).get(), columns, rows, cell, cell, bands, type,
            newReference(SpatialReference::fromCode(32633)).get(), VARIANT_TRUE, dataset.out()));
        const Ref<IRaster> raster = full(dataset);
        const Ref<IPixelBlock> block = newPixelBlock({bands, columns, rows, type});
        int32_t band = 0;
        for (const Plane& plane : planesOf(block.get())) {
            // visitPlane hands over a view typed to the plane's pixels, so one lambda serves every
            // pixel type and the cast targets the view's own Value.
            visitPlane(plane, [&](auto view) {
                for (int32_t y = 0; y < rows; ++y)
                    for (int32_t x = 0; x < columns; ++x)
                        view.at(x, y) = static_cast<typename decltype(view)::Value>(valueAt(x, y, band));
            });
            // Validity is indexed row by row, so 5 is column 5 of row 0 in each band. Tests either
            // look for this cell or keep their comparisons away from it.
            plane.valid.clear(5);  // one hole
            ++band;
        }
        VARIANT_BOOL can = VARIANT_FALSE;
        const auto edit = raster.query<IRasterEdit>();
        check(edit->CanEdit(&can));
        EXPECT_TRUE(can);
        check(edit->Write(newPnt(0, 0).get(), block.get()));
        // Flushing before the return means tests that open, measure or copy the dataset start from
        // written pixels.
        check(dataset.query<IRawBlocks>()->Flush());
        return dataset;
    }
    Ref<IRasterDataset> open(const char* name) {
        Ref<IRasterDataset> dataset;
        check(workspace->OpenRasterDataset(Bstr(name), dataset.out()));
        return dataset;
    }
    static Ref<IRaster> full(const Ref<IRasterDataset>& dataset) {
        Ref<IRaster> raster;
        check(dataset->CreateDefaultRaster(raster.out()));
        return raster;
    }
    // The block takes its size from width and height, and x and y place its upper left cell in the
    // raster. The window may start at negative positions or run past the edges; cells out there
    // come back invalid.
    static Ref<IPixelBlock> read(const Ref<IRaster>& raster, int32_t x, int32_t y, int32_t width, int32_t height) {
        Ref<IPixelBlock> block;
        check(raster->CreatePixelBlock(newPnt(width, height).get(), block.out()));
        check(raster->Read(newPnt(x, y).get(), block.get()));
        return block;
    }

    // Two interfaces of the same workspace: SaveAs takes this one as its target, and datasets are
    // created and opened through the other.
    Ref<IWorkspace> place;
    Ref<IRasterWorkspace> workspace;
};

TEST_F(RasterDatasetTest, ReadsWhatWasWrittenInsideAndBeyondTheEdges) {
    const Ref<IRasterDataset> dataset = make("a.tif", 3);
    EXPECT_TRUE(sameObject(dataset.get(), open("a.tif").get()));  // as long as the first lives
    const Ref<IRaster> raster = full(dataset);
    const auto properties = raster.query<IRasterProps>();
    int32_t width = 0, height = 0;
    Ref<IEnvelope> extent;
    check(properties->get_Width(&width));
    check(properties->get_Height(&height));
    check(properties->get_Extent(extent.out()));
    EXPECT_EQ(std::pair(width, height), std::pair(columns, rows));
    EXPECT_EQ(boxOf(extent.get()), (Box2{left, top - rows * cell, left + columns * cell, top}));

    // The window overhangs the top by 3 rows and the right edge by 10 columns. Block cells with x
    // below 10 and y from 3 up are inside: x 9, y 3 is column 59, row 0.
    const Ref<IPixelBlock> block = read(raster, 50, -3, 20, 10);
    ASSERT_EQ(planesOf(block.get()).size(), 3u);
    for (int32_t band = 0; band < 3; ++band) {
        const auto view = planeOf(block.get(), band).as<double>();
        for (int32_t y = 0; y < 10; ++y)
            for (int32_t x = 0; x < 20; ++x) {
                const bool inside = x + 50 < columns && y - 3 >= 0;
                ASSERT_EQ(view.isValid(x, y), inside) << x << " " << y;
                if (inside) {
                    ASSERT_EQ(view.at(x, y), valueAt(x + 50, y - 3, band));
                }
            }
    }
    // A block of one cell placed on column 5, row 0 brings the hole to index 0.
    EXPECT_FALSE(planeOf(read(raster, 5, 0, 1, 1).get(), 0).valid.isValid(0));

    const auto names = dataset.query<IRasterBandCollection>();
    Ref<IRasterBand> second;
    int32_t index = -1;
    check(names->Item(1, second.out()));
    check(second.query<IRasterBandImpl>()->put_BandName(Bstr("infrared")));
    check(names->get_BandIndex(Bstr("infrared"), &index));
    EXPECT_EQ(index, 1);
}

TEST_F(RasterDatasetTest, RegridsByTheMethodAskedFor) {
    const Ref<IRaster> raster = full(make("a.tif"));
    const auto properties = raster.query<IRasterProps>();
    // Half as many cells, over an extent that is moved by three cells.
    check(properties->put_Width(columns / 2));
    check(properties->put_Height(rows / 2));
    // Shifted right and down by 30 metres: 500030 to 500630 across, 5499570 to 5499970 up. With 30
    // by 20 cells over the unchanged size, each new cell is 20 metres wide and high.
    const Box2 moved{left + 3 * cell, top - (rows + 3) * cell, left + (columns + 3) * cell, top - 3 * cell};
    check(properties->put_Extent(newEnvelope(moved, newReference(SpatialReference::fromCode(32633)).get()).get()));
    for (const rstResamplingTypes method : {ResampleNearest, ResampleBilinear, ResampleCubic, ResampleMajority,
                                            ResampleBilinearPlus, ResampleBilinearGaussBlur}) {
        check(raster->put_ResampleMethod(method));
        const Ref<IPixelBlock> block = read(raster, 0, 0, columns / 2, rows / 2);
        const auto pixels = planeOf(block.get(), 0).as<double>();
        // These limits keep the sampled positions between columns 7.5 and 51.5 and rows 7.5 and
        // 31.5, away from the edges and from the hole in row 0.
        for (int32_t y = 2; y < 15; ++y)
            for (int32_t x = 2; x < 25; ++x) {
                ASSERT_TRUE(pixels.isValid(x, y)) << method;
                // A new cell covers two old ones each way, so its centre falls on the border
                // between them: x 2 covers columns 7 and 8, centred at 7.5.
                const double centre = valueAt(3 + 2 * x + 0.5, 3 + 2 * y + 0.5);
                // Methods that pick an existing cell are off by half a column and half a row, 1 +
                // 150 = 151. The interpolating ones must hit the plane itself, up to rounding.
                if (method == ResampleNearest || method == ResampleMajority)
                    ASSERT_NEAR(pixels.at(x, y), centre, 151.01) << method;
                else ASSERT_NEAR(pixels.at(x, y), centre, 1e-6) << method;
            }
        // The last new column is centred at old column 61.5, past the final column 59, so there is
        // nothing to sample.
        EXPECT_FALSE(pixels.isValid(columns / 2 - 1, 5));
    }
}

TEST_F(RasterDatasetTest, ProjectsOnTheFlyAndLeavesTheSourceAlone) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const Ref<IRaster> raster = full(dataset);
    const auto properties = raster.query<IRasterProps>();
    const SpatialReference degrees = SpatialReference::fromCode(4326), metres = SpatialReference::fromCode(32633);
    check(properties->put_SpatialReference(newReference(degrees).get()));
    Ref<IEnvelope> extent;
    check(properties->get_Extent(extent.out()));
    const Box2 box = boxOf(extent.get());
    // The left edge has easting 500000, which is the central meridian of the zone, 15 degrees
    // east.
    EXPECT_NEAR(box.xMin, 15, 0.01);
    EXPECT_NEAR(box.yMax, 49.65, 0.01);

    const Projection toMetres(degrees, metres);
    for (const rstResamplingTypes method : {ResampleNearest, ResampleBilinear, ResampleCubic}) {
        check(raster->put_ResampleMethod(method));
        const Ref<IPixelBlock> block = read(raster, 0, 0, columns, rows);
        const auto pixels = planeOf(block.get(), 0).as<double>();
        int compared = 0;
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x) {
                // Takes the centre of each output pixel in degrees back to metres, independently
                // of the raster, to find which source position it should show.
                const Coord at = toMetres.apply(
                    {box.xMin + (x + 0.5) * box.width() / columns, box.yMax - (y + 0.5) * box.height() / rows});
                // The half cell turns a distance from the edge into valueAt's centre-based
                // positions: 5 metres from the left is column 0.
                const double column = (at.x - left) / cell - 0.5, row = (top - at.y) / cell - 0.5;
                // Pixels near the source's edges or the hole are skipped, since their neighbours
                // may be missing and the rotated outline leaves corners uncovered.
                if (column < 8 || row < 2 || column > columns - 3 || row > rows - 3) continue;
                ++compared;
                ASSERT_TRUE(pixels.isValid(x, y));
                // Nearest may be off by half a cell each way, 151, plus some slack. The others get
                // about a twentieth of a cell each way, 0.05 * (2 + 300) = 15.1.
                if (method == ResampleNearest) ASSERT_NEAR(pixels.at(x, y), valueAt(column, row), 170);
                else
                    ASSERT_NEAR(pixels.at(x, y), valueAt(column, row), method == ResampleCubic ? 16 : 0.05 * 302)
                        << x << " " << y;
            }
        // Makes sure the skipping above left enough of the 2400 pixels for the comparison to mean
        // something.
        EXPECT_GT(compared, 1000);
    }
    Ref<ISpatialReference> own;
    // The new reference was set on the raster only, so the dataset must still report its own.
    check(dataset.query<IGeoDataset>()->get_SpatialReference(own.out()));
    EXPECT_EQ(systemOf(own.get()).code(), 32633);
}

// What callers hold goes through the life of the file with it, or fails cleanly.
TEST_F(RasterDatasetTest, BandsAndRastersOutliveTheirFile) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    const Ref<IRaster> raster = full(dataset);
    const Ref<IPixelBlock> block = newPixelBlock({1, 4, 4, PT_F64});
    // Returns the result instead of checking it, because the same raster is tried again after each
    // step and is expected to fail after some.
    const auto readable = [&] { return raster->Read(newPnt(0, 0).get(), block.get()); };
    const auto life = dataset.query<IRasterDataset4>();
    const auto files = dataset.query<IDataset>();

    // The extension asked for is not taken over: the file stays a TIFF, so it becomes b.tif.
    check(files->Rename(Bstr("b.img")));
    EXPECT_EQ(listing(), (std::set<std::string>{"b.tif"}));
    EXPECT_EQ(readable(), S_OK);
    std::ofstream(path("c.tif")) << "somebody else's";
    // c.tif is already there, so the rename must be refused, with both files left in place and the
    // raster still readable.
    EXPECT_EQ(files->Rename(Bstr("c")), static_cast<HRESULT>(0x80048004));
    EXPECT_EQ(listing(), (std::set<std::string>{"b.tif", "c.tif"}));
    EXPECT_EQ(readable(), S_OK);

    check(life->Close());
    EXPECT_EQ(readable(), E_FAIL);
    check(life->Reopen());
    // Reads through a newly created raster, not the one that was held across the close.
    EXPECT_EQ(full(dataset)->Read(newPnt(0, 0).get(), block.get()), S_OK);

    check(files->Delete());
    EXPECT_EQ(listing(), (std::set<std::string>{"c.tif"}));
    EXPECT_EQ(readable(), E_FAIL);
    int32_t width = 0;
    // A band obtained before all this must report failure as well once the file is deleted.
    EXPECT_EQ(band.query<IRasterProps>()->get_Width(&width), E_FAIL);
    Ref<IRasterDataset> gone;
    EXPECT_NE(workspace->OpenRasterDataset(Bstr("b.tif"), gone.out()), S_OK);
}

TEST_F(RasterDatasetTest, TemporaryDatasetsGoWithTheirLastReference) {
    Ref<IRasterDataset> dataset = make("a.tif");
    check(dataset.query<IRasterDatasetPrivate>()->put_Permanent(VARIANT_FALSE));
    Ref<IRaster> raster = full(dataset);
    // The raster was taken beforehand, so it alone keeps the dataset alive from here on.
    dataset = nullptr;
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif"}));  // the raster's band still needs it
    raster = nullptr;
    EXPECT_TRUE(listing().empty());
}

TEST_F(RasterDatasetTest, SavesWhatIsSeen) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2, PT_S32);
    const Ref<IRaster> raster = full(dataset);
    Ref<IDataset> plain, changed, again;
    check(raster.query<ISaveAs>()->SaveAs(Bstr("plain.img"), place.get(), Bstr("IMAGINE Image"), plain.out()));
    const auto properties = raster.query<IRasterProps>();
    // Changing width and pixel type on the raster affects the second save only; the first was made
    // with the raster untouched.
    check(properties->put_Width(columns / 3));
    check(properties->put_PixelType(PT_F32));
    check(raster.query<ISaveAs>()->SaveAs(Bstr("changed.tif"), place.get(), Bstr("TIFF"), changed.out()));
    EXPECT_NE(raster.query<ISaveAs>()->SaveAs(Bstr("a.tif"), place.get(), Bstr("TIFF"), again.out()),
              S_OK);  // over its own file
    EXPECT_NE(raster.query<ISaveAs>()->SaveAs(Bstr("x"), place.get(), Bstr("no such"), again.out()), S_OK);

    const Ref<IPixelBlock> copy = read(full(plain.query<IRasterDataset>()), 0, 0, columns, rows);
    EXPECT_EQ(planeOf(copy.get(), 1).as<int32_t>().at(7, 3), valueAt(7, 3, 1));
    // The copy keeps the width of 60, so index 5 is the same hole, here in the second band.
    EXPECT_FALSE(planeOf(copy.get(), 1).valid.isValid(5));
    const Ref<IPixelBlock> third = read(full(changed.query<IRasterDataset>()), 0, 0, columns / 3, rows);
    EXPECT_EQ(planeOf(third.get(), 0).type, PT_F32);
    // Each column now spans three old ones: column 4 covers 12 to 14, centred on 13, so the value
    // is 26 + 900 = 926.
    EXPECT_EQ(planeOf(third.get(), 0).as<float>().at(4, 3), valueAt(13, 3));
    EXPECT_EQ(planeOf(read(raster, 0, 0, 1, 1).get(), 0).type, PT_F32);  // the raster is as it was
}

// Adds up what lies around a pixel; a chain of two sees twice as far.
class Around final : public Object<Around, IPixelFilter> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000003"};
    static constexpr auto className = "Around";
    // Size 3 with centre 1 means a reach of one pixel to every side.
    HRESULT GetSize(int32_t* width, int32_t* height) override { return *width = *height = 3, S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return *column = *row = 1, S_OK; }
    HRESULT Filter(IPixelBlock* block) override {
        const auto view = planeOf(block, 0).as<double>();
        // Results are written over the pixels being read, so the sums need a copy of the original
        // values; otherwise later pixels would add up earlier results.
        const std::vector<double> before(view.pixels, view.pixels + view.size());
        for (int32_t y = 0; y < view.height; ++y)
            for (int32_t x = 0; x < view.width; ++x) {
                double sum = 0;
                for (int32_t dy = -1; dy <= 1; ++dy)
                    for (int32_t dx = -1; dx <= 1; ++dx)
                        if (x + dx >= 0 && y + dy >= 0 && x + dx < view.width && y + dy < view.height &&
                            view.isValid(x + dx, y + dy))
                            sum += before[view.index(x + dx, y + dy)];
                view.at(x, y) = sum;
            }
        return S_OK;
    }
};

TEST_F(RasterDatasetTest, FiltersSeeTheSameSurroundingsInAnyBlocks) {
    const Ref<IRaster> raster = full(make("a.tif"));
    // The namespace is spelled out because the fixture's own make would otherwise be found first.
    check(raster.query<IPixelOperation>()->putref_PixelFilter(vexa::make<Around>().get()));
    const Ref<IPixelBlock> whole = read(raster, 0, 0, columns, rows);
    const auto all = planeOf(whole.get(), 0).as<double>();
    for (int32_t y = 0; y < rows; y += 7)
        for (int32_t x = 0; x < columns; x += 11) {
            const Ref<IPixelBlock> part = read(raster, x, y, 11, 7);
            const auto view = planeOf(part.get(), 0).as<double>();
            // Blocks of 11 by 7 do not divide the grid evenly: the last ones start at column 55
            // and row 35 and overhang, so only the part inside is compared.
            for (int32_t dy = 0; dy < 7 && y + dy < rows; ++dy)
                for (int32_t dx = 0; dx < 11 && x + dx < columns; ++dx)
                    ASSERT_EQ(view.at(dx, dy), all.at(x + dx, y + dy));
        }
}

TEST_F(RasterDatasetTest, FollowsTheBandsUntilCallersSayOtherwise) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2, PT_U8), wide = make("b.tif", 1, PT_S16);
    const Ref<IRaster> raster = create<IRaster>(classes::Raster);
    const auto bands = raster.query<IRasterBandCollection>();
    const auto properties = raster.query<IRasterProps>();
    check(bands->AppendBands(dataset.query<IRasterBandCollection>().get()));
    check(bands->AppendBands(wide.query<IRasterBandCollection>().get()));
    rstPixelType type = PT_U8;
    check(properties->get_PixelType(&type));
    // The raster takes a type that holds both its 8-bit unsigned and its 16-bit signed bands.
    EXPECT_EQ(type, PT_S16);
    Ref<IRasterDataset> common;
    // With bands from two datasets there is no single one to name: the call succeeds and yields
    // null.
    EXPECT_EQ(raster.query<IRaster2>()->get_RasterDataset(common.out()), S_OK);
    EXPECT_FALSE(common);

    double width = 0;
    const auto analysis = raster.query<IRasterAnalysisProps>();
    check(analysis->get_PixelWidth(&width));
    EXPECT_EQ(width, cell);
    EXPECT_EQ(analysis->put_PixelWidth(0), E_FAIL);
    check(analysis->put_PixelWidth(70));
    Ref<IEnvelope> area;
    check(analysis->get_AnalysisExtent(area.out()));
    // 600 metres at 70 per cell is 8.57 cells, rounded up to whole cells, so the extent grows to 9
    // * 70 = 630.
    EXPECT_EQ(boxOf(area.get()).width(), 630);  // nine cells
    check(raster.query<IRasterDefaultProps>()->ResetToDefault());
    check(analysis->get_PixelWidth(&width));
    EXPECT_EQ(width, cell);

    EXPECT_EQ(properties->put_Extent(newEnvelope({}).get()), E_FAIL);
    check(bands->Clear());
    // Starts at -1 so that a count that was never written cannot pass for zero.
    int32_t count = -1;
    check(bands->get_Count(&count));
    EXPECT_EQ(count, 0);
}

TEST_F(RasterDatasetTest, KeyPropertiesStayWithTheFileAndRastersShowThem) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2);
    check(dataset.query<IRasterKeyProperties>()->SetProperty(Bstr("SENSOR"), Variant("X1")));
    check(dataset.query<IRasterKeyProperties>()->SetBandProperty(Bstr("WAVELENGTH"), 1, Variant(842)));
    // Turns any result other than S_OK into "none". Band -1 asks for a property of the whole
    // dataset.
    const auto textOf = [](const Ref<IRasterKeyProperties>& properties, const char* name, int32_t band) {
        Variant value;
        return properties->GetBandProperty(Bstr(name), band, value.out()) == S_OK ? value.text() : std::string("none");
    };
    // The second band of the file is the raster's only one.
    const Ref<IRaster> raster = create<IRaster>(classes::GenericRaster);
    Ref<IRasterBand> second;
    check(dataset.query<IRasterBandCollection>()->Item(1, second.out()));
    check(raster.query<IRasterBandCollection>()->AppendBand(second.get()));
    const auto shown = raster.query<IRasterKeyProperties>();
    EXPECT_EQ(textOf(shown, "SENSOR", -1), "X1");
    // Band numbers are the raster's own: its band 0 is band 1 of the file, where the wavelength
    // was set.
    EXPECT_EQ(textOf(shown, "WAVELENGTH", 0), "842");
    check(shown->SetProperty(Bstr("SENSOR"), Variant("X2")));
    check(shown->RemoveBandProperty(Bstr("WAVELENGTH"), 0));
    EXPECT_EQ(textOf(shown, "SENSOR", -1), "X2");
    EXPECT_EQ(textOf(shown, "WAVELENGTH", 0), "none");
    // Changes made through the raster stay with it; the file keeps its first value.
    EXPECT_EQ(textOf(dataset.query<IRasterKeyProperties>(), "SENSOR", -1), "X1");
}

TEST_F(RasterDatasetTest, TellsOfItsFiles) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    check(dataset.query<IWorldFileExport>()->Write());
    std::stringstream text;
    text << std::ifstream(path("a.tfw")).rdbuf();
    // Cell width, two rotation terms, negative cell height because rows run down, then the centre
    // of the upper left cell, half a cell in from the corner: 500005 and 5499995.
    EXPECT_EQ(text.str(), "10\n0\n0\n-10\n500005\n5499995\n");
    // The reported size has to cover the world file too, so both are added up after it was
    // written.
    int64_t size = 0, before = static_cast<int64_t>(std::filesystem::file_size(path("a.tif")) +
                                                    std::filesystem::file_size(path("a.tfw")));
    const auto facts = dataset.query<IDatasetFileStat3>();
    check(facts->get_StatSize64(&size));
    EXPECT_EQ(size, before);
    int32_t mode = 0;
    check(facts->get_StatMode(&mode));
    EXPECT_EQ(mode, 6);
}

TEST_F(RasterDatasetTest, ManyThreadsReadOneDataset) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2);
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (int32_t t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            for (int32_t i = 0; i < 100; ++i) {
                Ref<IRasterBand> band;
                // Starts stay below 50 and 30, so a 10 by 10 block always fits in the grid.
                const int32_t x = (i * 7 + t) % 50, y = (i * 3 + t) % 30;
                const Ref<IPixelBlock> block = newPixelBlock({1, 10, 10, PT_F64});
                // Failures are counted, not asserted, and the order matters: the band is used only
                // if Item succeeded, and the pixel only if Read did. Even threads use band 0 and
                // odd ones band 1, so data from the wrong band shows as a difference of 100000.
                if (dataset.query<IRasterBandCollection>()->Item(t % 2, band.out()) != S_OK ||
                    band.query<IRawPixels>()->Read(newPnt(x, y).get(), block.get()) != S_OK ||
                    planeOf(block.get(), 0).as<double>().at(9, 9) != valueAt(x + 9, y + 9, t % 2))
                    ++wrong;
            }
        });
    // All threads must have finished before the count is final.
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace vexa

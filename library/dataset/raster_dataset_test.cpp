#include <vexa/events.h>
#include <vexa/focal_filters.h>
#include <vexa/persist.h>
#include <vexa/pixel_filter.h>

#include "dataset/test_ramps.h"
#include "platform/com/class_entry.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/test_store.h"

#include <atomic>
#include <cmath>
#include <sstream>
#include <thread>

namespace vexa {
namespace {

class RasterDatasetTest : public RampFolder {};

TEST_F(RasterDatasetTest, ReadsWhatWasWrittenInsideAndBeyondTheEdges) {
    const Ref<IRasterDataset> dataset = make("a.tif", 3);
    // The same object as long as the first caller holds it.
    EXPECT_TRUE(sameObject(dataset.get(), open("a.tif").get()));
    const Ref<IRaster> raster = full(dataset);
    const auto properties = raster.query<IRasterProps>();
    int32_t width = 0, height = 0;
    Ref<IEnvelope> extent;
    check(properties->get_Width(&width));
    check(properties->get_Height(&height));
    check(properties->get_Extent(extent.out()));
    EXPECT_EQ(std::pair(width, height), std::pair(columns, rows));
    EXPECT_EQ(boxOf(extent.get()), (Box2{left, top - rows * cell, left + columns * cell, top}));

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
    EXPECT_FALSE(planeOf(read(raster, 5, 0, 1, 1).get(), 0).mask.isValid(0));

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
    EXPECT_EQ(raster->put_ResampleMethod(ResampleBilinearGaussBlurPlus + 1), E_INVALIDARG);
    const auto properties = raster.query<IRasterProps>();
    // Half as many cells, over an extent that is shifted by three cells.
    check(properties->put_Width(columns / 2));
    check(properties->put_Height(rows / 2));
    const Box2 moved{left + 3 * cell, top - (rows + 3) * cell, left + (columns + 3) * cell, top - 3 * cell};
    check(properties->put_Extent(newEnvelope(moved, newReference(SpatialReference::fromCode(32633)).get()).get()));
    for (const rstResamplingTypes method : {ResampleNearest, ResampleBilinear, ResampleCubic, ResampleMajority,
                                            ResampleBilinearPlus, ResampleBilinearGaussBlur}) {
        check(raster->put_ResampleMethod(method));
        const Ref<IPixelBlock> block = read(raster, 0, 0, columns / 2, rows / 2);
        const auto pixels = planeOf(block.get(), 0).as<double>();
        for (int32_t y = 2; y < 15; ++y)
            for (int32_t x = 2; x < 25; ++x) {
                ASSERT_TRUE(pixels.isValid(x, y)) << method;
                const double centre = valueAt(3 + 2 * x + 0.5, 3 + 2 * y + 0.5);
                if (method == ResampleNearest || method == ResampleMajority)
                    ASSERT_NEAR(pixels.at(x, y), centre, 151.01) << method;
                else ASSERT_NEAR(pixels.at(x, y), centre, 1e-6) << method;
            }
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
                const Coord at = toMetres.apply(
                    {box.xMin + (x + 0.5) * box.width() / columns, box.yMax - (y + 0.5) * box.height() / rows});
                const double column = (at.x - left) / cell - 0.5, row = (top - at.y) / cell - 0.5;
                if (column < 8 || row < 2 || column > columns - 3 || row > rows - 3) continue;
                ++compared;
                ASSERT_TRUE(pixels.isValid(x, y));
                if (method == ResampleNearest) ASSERT_NEAR(pixels.at(x, y), valueAt(column, row), 170);
                else
                    ASSERT_NEAR(pixels.at(x, y), valueAt(column, row), method == ResampleCubic ? 16 : 0.05 * 302)
                        << x << " " << y;
            }
        EXPECT_GT(compared, 1000);
    }
    Ref<ISpatialReference> own;
    check(dataset.query<IGeoDataset>()->get_SpatialReference(own.out()));
    EXPECT_EQ(systemOf(own.get()).code(), 32633);

    // An extent that was set stays in its place on the earth when the reference changes. A clone uses the same
    // reference.
    check(properties->put_SpatialReference(newReference(metres).get()));
    const Box2 part{left + 100, top - 300, left + 500, top - 100};
    check(properties->put_Extent(newEnvelope(part).get()));
    check(properties->put_SpatialReference(newReference(degrees).get()));
    check(properties->get_Extent(extent.out()));
    const Box2 there = projected(part, Projection(metres, degrees));
    EXPECT_NEAR(boxOf(extent.get()).xMin, there.xMin, 1e-9);
    EXPECT_NEAR(boxOf(extent.get()).yMax, there.yMax, 1e-9);
    Ref<IClone> clone;
    double width = 0;
    check(raster.query<IClone>()->Clone(clone.out()));
    check(clone.query<IRasterAnalysisProps>()->get_PixelWidth(&width));
    EXPECT_LT(width, 0.001);
    // Pixels that aren't cells of the file can't be written.
    EXPECT_EQ(raster.query<IRasterEdit>()->Write(newPnt(0, 0).get(), read(raster, 0, 0, 4, 4).get()), E_FAIL);
}

class Listener final : public Object<Listener, IRasterDataManagementEvents> {
public:
    HRESULT OnEvent(BSTR name, VARIANT) override { return heard += bstrToUtf8(name) + " ", S_OK; }
    std::string heard;
};

// Objects that callers hold follow the file through renaming and reopening, or fail with an error.
TEST_F(RasterDatasetTest, BandsAndRastersOutliveTheirFile) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    const Ref<IRaster> raster = full(dataset);
    const Ref<IPixelBlock> block = newPixelBlock({1, 4, 4, PT_F64});
    const auto readable = [&] { return raster->Read(newPnt(0, 0).get(), block.get()); };
    const auto life = dataset.query<IRasterDataset4>();
    const auto files = dataset.query<IDataset>();
    const Ref<Listener> listener = vexa::make<Listener>();
    Ref<IConnectionPoint> point;
    uint32_t cookie = 0;
    check(
        dataset.query<IConnectionPointContainer>()->FindConnectionPoint(IRasterDataManagementEvents::iid, point.out()));
    check(point->Advise(listener.query<IUnknown>().get(), &cookie));

    std::ofstream(path("b.tif.aux.xml")) << "<PAMDataset/>";  // left by a raster that was removed
    check(files->Rename(Bstr("b.img")));
    EXPECT_EQ(listing(), (std::set<std::string>{"b.tif"}));
    EXPECT_EQ(readable(), S_OK);
    std::ofstream(path("c.tif")) << "somebody else's";
    EXPECT_EQ(files->Rename(Bstr("c")), static_cast<HRESULT>(0x80048004));
    EXPECT_EQ(listing(), (std::set<std::string>{"b.tif", "c.tif"}));
    EXPECT_EQ(readable(), S_OK);

    check(life->Close());
    EXPECT_EQ(readable(), E_FAIL);
    check(life->Reopen());
    EXPECT_EQ(full(dataset)->Read(newPnt(0, 0).get(), block.get()), S_OK);

    check(files->Delete());
    EXPECT_EQ(listing(), (std::set<std::string>{"c.tif"}));
    EXPECT_EQ(readable(), E_FAIL);
    int32_t width = 0;
    EXPECT_EQ(band.query<IRasterProps>()->get_Width(&width), E_FAIL);
    Ref<IRasterDataset> gone;
    EXPECT_NE(workspace->OpenRasterDataset(Bstr("b.tif"), gone.out()), S_OK);
    EXPECT_EQ(listener->heard, "RENAME_BEGIN RENAME_SUCCEEDED RENAME_BEGIN RENAME_FAILED CLOSE REOPEN DELETE ");
    check(point->Unadvise(cookie));
}

TEST_F(RasterDatasetTest, IsDeletedFromStoresWithItsOwnFiles) {
    make("a.tif");
    const std::string pixels = readFile(path("a.tif")), world = "10\n0\n0\n-10\n5\n5\n";
    TestStore store;
    store.files = {{"x/a.tif", pixels}, {"x/a.tif.aux.xml", "<PAMDataset/>"},
                   {"x/a.tfw", world},  {"x/a.tif.dm", pixels},
                   {"x/b.tif", pixels}, {"x/b.tfw", world}};
    for (const char* name : {"/vsis3/store/x/a.tif", "s3://store/x/b.tif"}) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(name)));
        VARIANT_BOOL can = VARIANT_FALSE;
        check(dataset.query<IDataset>()->CanDelete(&can));
        EXPECT_TRUE(can);
        check(dataset.query<IDataset>()->Delete());
    }
    ASSERT_EQ(store.files.size(), 1u);
    EXPECT_TRUE(store.files.contains("x/a.tif.dm"));
}

// A reader on one thread ends with an error, and without a crash, when another thread closes the file.
TEST_F(RasterDatasetTest, ClosingDisturbsNoReader) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    for (int turn = 0; turn < 20; ++turn) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        std::thread reader([pixels = band.query<IRawPixels>()] {
            const Ref<IPixelBlock> block = newPixelBlock({1, 30, 30, PT_F64});
            HRESULT result = S_OK;
            while (result == S_OK) {
                planeOf(block.get(), 0).as<double>().at(9, 9) = 0;
                result = pixels->Read(newPnt(0, 0).get(), block.get());
                if (result == S_OK) {
                    EXPECT_EQ(planeOf(block.get(), 0).as<double>().at(9, 9), valueAt(9, 9));
                }
            }
            EXPECT_EQ(result, E_FAIL);
        });
        std::this_thread::sleep_for(std::chrono::microseconds(300 * turn));
        check(dataset.query<IRasterDataset4>()->Close());
        reader.join();
        check(dataset.query<IRasterDataset4>()->Reopen());
    }
}

TEST_F(RasterDatasetTest, TemporaryDatasetsGoWithTheirLastReference) {
    Ref<IRasterDataset> dataset = make("a.tif");
    check(dataset.query<IRasterDatasetPrivate>()->put_Permanent(VARIANT_FALSE));
    Ref<IRasterBandCollection> bands = dataset.query<IRasterBandCollection>();
    check(bands->AppendBands(bands.get()));  // adds its own band a second time
    Ref<IRaster> raster = full(dataset);
    bands = nullptr;
    dataset = nullptr;
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif"}));  // the raster's band still needs the temporary file
    raster = nullptr;
    EXPECT_TRUE(listing().empty());

    dataset = make("b.tif");
    check(dataset.query<IRasterDatasetPrivate>()->put_Permanent(VARIANT_FALSE));
    check(dataset.query<IRasterDataset4>()->Close());
    dataset = nullptr;
    EXPECT_TRUE(listing().empty());
}

TEST_F(RasterDatasetTest, FoldersWithinTheWorkspaceBelongToIt) {
    std::filesystem::create_directory(path("sub"));
    make("x.tif");
    Ref<IRasterDataset> dataset = make("sub/x.tif");
    Ref<IName> name;
    Ref<IUnknown> opened;
    Bstr file;
    check(dataset.query<IDataset>()->get_FullName(name.out()));
    check(name->Open(opened.out()));
    check(opened.query<IRasterDataset>()->get_CompleteName(file.out()));
    EXPECT_EQ(file.str(), path("sub/x.tif"));

    // A second object for the same file doesn't replace the first one in the workspace, nor remove it when it ends.
    check(create<IRasterDatasetPrivate>(classes::RasterDataset)->Init(dataset.get(), place.get()));
    EXPECT_TRUE(sameObject(open("sub/x.tif").get(), dataset.get()));

    const auto metadata = dataset.query<IMetadata>();
    Ref<IPropertySet> description;
    check(metadata->get_Metadata(description.out()));
    setProperty(description.get(), "title", "below");
    check(metadata->put_Metadata(description.get()));
    EXPECT_TRUE(std::filesystem::exists(path("sub/x.tif.xml")));
    Ref<IDataset> copy;
    check(dataset.query<ISaveAs>()->SaveAs(Bstr("sub/y.img"), place.get(), Bstr("IMAGINE Image"), copy.out()));
    check(copy.query<IMetadata>()->get_Metadata(description.out()));
    EXPECT_EQ(property(description.get(), "title").text(), "below");
}

// A filter that sums up the neighbours of a pixel; two of them in a chain need a margin twice as wide.
class Around final : public Object<Around, IPixelFilter> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000003"};
    static constexpr auto className = "Around";
    HRESULT GetSize(int32_t* width, int32_t* height) override { return *width = *height = 3, S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return *column = *row = 1, S_OK; }
    HRESULT Filter(IPixelBlock* block) override {
        const auto view = planeOf(block, 0).as<double>();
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
    check(raster.query<IPixelOperation>()->putref_PixelFilter(vexa::make<Around>().get()));
    const Ref<IPixelBlock> whole = read(raster, 0, 0, columns, rows);
    const auto all = planeOf(whole.get(), 0).as<double>();
    for (int32_t y = 0; y < rows; y += 7)
        for (int32_t x = 0; x < columns; x += 11) {
            const Ref<IPixelBlock> part = read(raster, x, y, 11, 7);
            const auto view = planeOf(part.get(), 0).as<double>();
            for (int32_t dy = 0; dy < 7 && y + dy < rows; ++dy)
                for (int32_t dx = 0; dx < 11 && x + dx < columns; ++dx)
                    ASSERT_EQ(view.at(dx, dy), all.at(x + dx, y + dy));
        }
}

// A clone shares the filter of its raster, and both are clipped at the same place in the map.
TEST_F(RasterDatasetTest, RastersWithOneFilterAreClippedAtTheSamePlace) {
    const auto clip = create<IClipFilter>(classes::ClipFilter);
    const Coord corner{left + 20 * cell, top - 20 * cell};
    check(clip->Add(newEnvelope({left, corner.y, corner.x, top}).get()));
    const Ref<IRaster> raster = full(make("a.tif"));
    check(raster.query<IPixelOperation>()->putref_PixelFilter(clip.query<IPixelFilter>().get()));
    Ref<IClone> clone;
    check(raster.query<IClone>()->Clone(clone.out()));
    const Ref<IRaster> moved = clone.query<IRaster>();
    check(moved.query<IRasterProps>()->put_Extent(
        newEnvelope({left + 10 * cell, top - rows * cell, left + (columns + 10) * cell, top}).get()));
    for (int turn = 0; turn < 2; ++turn)
        for (const auto& [one, last] : {std::pair(raster, 19), {moved, 9}}) {
            const Ref<IPixelBlock> block = read(one, 0, 0, 30, 1);
            EXPECT_TRUE(planeOf(block.get(), 0).mask.isValid(static_cast<size_t>(last)));
            EXPECT_FALSE(planeOf(block.get(), 0).mask.isValid(static_cast<size_t>(last + 1)));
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
    EXPECT_EQ(type, PT_S16);
    Ref<IRasterDataset> common;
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
    EXPECT_EQ(boxOf(area.get()).width(), 630);  // nine cells
    check(raster.query<IRasterDefaultProps>()->ResetToDefault());
    check(analysis->get_PixelWidth(&width));
    EXPECT_EQ(width, cell);

    EXPECT_EQ(properties->put_Extent(newEnvelope({}).get()), E_FAIL);
    const auto emptied = make("emptied.tif").query<IRasterBandCollection>();
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    EXPECT_EQ(emptied.query<IRasterDataset2>()->get_IsEmpty(&isEmpty), S_FALSE);
    check(emptied->Clear());
    EXPECT_EQ(emptied.query<IRasterDataset2>()->get_IsEmpty(&isEmpty), S_OK);
    EXPECT_TRUE(isEmpty);
    check(bands->Clear());
    Ref<IClone> clone;  // made while the raster has no bands; it follows its own
    check(raster.query<IClone>()->Clone(clone.out()));
    check(clone.query<IRasterBandCollection>()->AppendBands(dataset.query<IRasterBandCollection>().get()));
    int32_t clonedColumns = 0;
    check(clone.query<IRasterProps>()->get_Width(&clonedColumns));
    EXPECT_EQ(clonedColumns, columns);
    int32_t count = -1;
    check(bands->get_Count(&count));
    EXPECT_EQ(count, 0);
}

TEST_F(RasterDatasetTest, ABandThatIsRefusedStaysOutside) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    check(dataset.query<IRasterDataset4>()->Close());
    const auto raster = create<IRasterBandCollection>(classes::Raster);
    EXPECT_EQ(raster->AppendBand(band.get()), E_FAIL);
    int32_t count = -1;
    check(raster->get_Count(&count));
    EXPECT_EQ(count, 0);
}

TEST_F(RasterDatasetTest, KeyPropertiesStayWithTheFileAndRastersShowThem) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2);
    check(dataset.query<IRasterKeyProperties>()->SetProperty(Bstr("SENSOR"), Variant("X1")));
    check(dataset.query<IRasterKeyProperties>()->SetBandProperty(Bstr("WAVELENGTH"), 1, Variant(842)));
    const auto textOf = [](const Ref<IRasterKeyProperties>& properties, const char* name, int32_t band) {
        Variant value;
        return properties->GetBandProperty(Bstr(name), band, value.out()) == S_OK ? value.text() : std::string("none");
    };
    // The second band of the file is the only band of the raster.
    const Ref<IRaster> raster = create<IRaster>(classes::GenericRaster);
    Ref<IRasterBand> second;
    check(dataset.query<IRasterBandCollection>()->Item(1, second.out()));
    check(raster.query<IRasterBandCollection>()->AppendBand(second.get()));
    const auto shown = raster.query<IRasterKeyProperties>();
    EXPECT_EQ(textOf(shown, "SENSOR", -1), "X1");
    EXPECT_EQ(textOf(shown, "WAVELENGTH", 0), "842");
    check(shown->SetProperty(Bstr("SENSOR"), Variant("X2")));
    check(shown->RemoveBandProperty(Bstr("WAVELENGTH"), 0));
    EXPECT_EQ(textOf(shown, "SENSOR", -1), "X2");
    EXPECT_EQ(textOf(shown, "WAVELENGTH", 0), "none");
    EXPECT_EQ(textOf(dataset.query<IRasterKeyProperties>(), "SENSOR", -1), "X1");
}

TEST_F(RasterDatasetTest, BlocksAreWrittenWholeOrNotAtAll) {
    const auto blocks = make("a.tif", 2).query<IRawBlocks>();
    const Ref<IPixelBlock> one = newPixelBlock({1, 4, 4, PT_F64});
    // The block has fewer planes than there are bands.
    EXPECT_EQ(blocks->WriteBlock(0, 0, 0, -1, one.get()), E_INVALIDARG);
    EXPECT_EQ(blocks->WriteBlock(0, 0, 0, 1, one.get()), S_OK);
}

// Bands whose files begin elsewhere get their pixels at the place where these show. A file that ends before the block
// stays as it is.
TEST_F(RasterDatasetTest, WritesEachBandWhereItLies) {
    const Ref<IRasterDataset> first = make("first.tif");
    Ref<IRasterDataset> second;
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
        Bstr("second.tif"), Bstr("TIFF"), newPoint({left + 20 * cell, top - (rows + 10) * cell}).get(), columns, rows,
        cell, cell, 1, PT_F64, newReference(SpatialReference::fromCode(32633)).get(), VARIANT_TRUE, second.out()));
    const Ref<IRaster> both = create<IRaster>(classes::Raster);
    for (const auto& dataset : {first, second}) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        check(both.query<IRasterBandCollection>()->AppendBand(band.get()));
    }
    for (const auto& [x, y] : {std::pair(30, 20), {5, 2}}) {  // the second place lies in the first file alone
        const Ref<IPixelBlock> block = newPixelBlock({2, 4, 3, PT_F64});
        for (const Plane& plane : planesOf(block.get())) std::fill_n(plane.as<double>().pixels, 12, -7.0);
        check(both.query<IRasterEdit>()->Write(newPnt(x, y).get(), block.get()));
    }
    check(first.query<IRawBlocks>()->Flush());
    check(second.query<IRawBlocks>()->Flush());
    const auto written = [&](const char* name) {
        std::vector<std::pair<int32_t, int32_t>> found;
        const Ref<IPixelBlock> all = read(full(open(name)), 0, 0, columns, rows);
        const auto view = planeOf(all.get(), 0).as<double>();
        for (int32_t i = 0; i < columns * rows; ++i)
            if (view.pixels[i] == -7) found.emplace_back(i % columns, i / columns);
        return found;
    };
    const auto inFirst = written("first.tif"), inSecond = written("second.tif");
    ASSERT_EQ(inFirst.size(), 24u);
    ASSERT_EQ(inSecond.size(), 12u);
    EXPECT_EQ(inFirst.front(), std::pair(5, 2));
    EXPECT_EQ(inFirst.back(), std::pair(33, 22));
    EXPECT_EQ(inSecond.front(), std::pair(10, 10));
}

TEST_F(RasterDatasetTest, TellsOfItsFiles) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    check(dataset.query<IWorldFileExport>()->Write());
    std::stringstream text;
    text << std::ifstream(path("a.tfw")).rdbuf();
    EXPECT_EQ(text.str(), "10\n0\n0\n-10\n500005\n5499995\n");
    int64_t size = 0, before = static_cast<int64_t>(std::filesystem::file_size(path("a.tif")) +
                                                    std::filesystem::file_size(path("a.tfw")));
    const auto facts = dataset.query<IDatasetFileStat3>();
    check(facts->get_StatSize64(&size));
    EXPECT_EQ(size, before);
    int32_t mode = 0;
    check(facts->get_StatMode(&mode));
    EXPECT_EQ(mode, 6);

    check(make("folder.crf", 1, PT_F64, "CRF").query<IDatasetFileStat3>()->get_StatSize64(&size));
    EXPECT_GT(size, 1000);
}

TEST_F(RasterDatasetTest, ManyThreadsReadOneDataset) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2);
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (int32_t t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            for (int32_t i = 0; i < 100; ++i) {
                Ref<IRasterBand> band;
                const int32_t x = (i * 7 + t) % 50, y = (i * 3 + t) % 30;
                const Ref<IPixelBlock> block = newPixelBlock({1, 10, 10, PT_F64});
                if (dataset.query<IRasterBandCollection>()->Item(t % 2, band.out()) != S_OK ||
                    band.query<IRawPixels>()->Read(newPnt(x, y).get(), block.get()) != S_OK ||
                    planeOf(block.get(), 0).as<double>().at(9, 9) != valueAt(x + 9, y + 9, t % 2))
                    ++wrong;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace vexa

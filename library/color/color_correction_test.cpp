// Reads a mosaic dataset with stored colour corrections in every way that hosts have, and expects corrected pixels.
#include "color/catalog_survey.h"
#include "color/color_settings.h"
#include "color/correction_table.h"

#include <vexa/events.h>
#include <vexa/mosaic.h>
#include <vexa/statistics.h>

#include "mosaic/test_mosaic.h"
#include "platform/core/containers.h"
#include "platform/core/date.h"
#include "platform/core/enumerator.h"
#include "platform/core/messages.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/tables/objects.h"

#include <array>
#include <cmath>
#include <future>
#include <numeric>
#include <random>

namespace vexa {
namespace {

// Checks colour correction of mosaics against pixels that are known exactly. The fixture writes
// three small overlapping images and builds a mosaic dataset of them. A test then either writes
// hand-made corrections straight into the correction table with store, or computes statistics with
// measure and lets the correction object prepare its own. After that it reads through the mosaic,
// a pixel filter or single item blocks, and compares the result with the written pixels, a formula
// or another way of reading. Catalog ids count from 1 while the pixel arrays count from 0, so
// image 2 is i1.tif and pixels[1].
class ColorCorrectionTest : public MosaicRaster {
protected:
    // With a step smaller than the side, neighbours share 16 columns: the images cover columns 0
    // to 63, 48 to 111 and 96 to 159 of a mosaic 160 pixels wide.
    static constexpr int side = 64, step = 48;

    // Three images side by side, which overlap. The first row of each contains all of its values.
    void SetUp() override {
        MosaicRaster::SetUp();
        // The fixed seed gives the same pixels in each run, and taking the remainder below avoids
        // the standard distributions, whose results differ between libraries.
        std::mt19937 random(3);
        std::vector<std::string> files;
        for (int i = 0; i < 3; ++i) {
            const std::string name = "i" + std::to_string(i) + ".tif";
            image(name, i * step, 0, side, side, 0);
            files.push_back(path(name));
            const DatasetHandle file(GDALDataset::Open(files.back().c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            pixels[i].resize(side * side);
            // The values are 30 to 89, 50 to 109 and 70 to 129 for the three images. None is 0,
            // which lies outside the range 1 to 255 that rowOfAll gives, and adding 100 to the
            // first image never reaches the cap of 255.
            for (uint8_t& pixel : pixels[i]) pixel = static_cast<uint8_t>(30 + 20 * i + random() % 60);
            ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, pixels[i].data(), side, side,
                                                       GDT_Byte, 0, 0, nullptr),
                      CE_None);
        }
        city = create<IMosaicDataset>(classes::MosaicDataset);
        check(city.query<IMosaicDatasetEdit>()->Create(Bstr(path("City.qmd")), newReference(utm33).get()));
        // The files are added in order, and the tests count on the ids 1, 2 and 3 for i0, i1 and
        // i2.
        check(city.query<IMosaicDatasetEdit>()->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    }
    void TearDown() override {
        // The dataset is let go before the base class tears down its own state.
        city = nullptr;
        MosaicRaster::TearDown();
    }
    Ref<IMosaicDefinition> definition() const {
        Ref<IMosaicDefinition> definition;
        check(city->get_Definition(definition.out()));
        return definition;
    }
    // Makes a row that names no image and so speaks for a whole subset. It holds no planes; a
    // caller that stores a grid adds them, as store does for subset 2.
    static CorrectionRow rowOfAll(CorrectionRecord::Kind kind, int32_t subset) {
        return {.subset = subset,
                .record = CorrectionRecord::of(kind, {.balanceMethod = 0}, PT_U8, {1, 255},
                                               std::vector<ValueRange>{{1, 255}})};
    }
    // Stores a level map for the first image, and a surface in a subset of its own for the second. The third image
    // stays uncorrected.
    void store() {
        {
            // The inner block ends this store before the table is opened again below, by then with
            // the added field in its schema.
            MosaicStore store = MosaicStore::open(path("City.qmd"));
            store.createColorCorrection();
            store.colorCorrection()->addField({.name = "SubsetIndex", .type = FieldType::integer});
        }
        CorrectionTable table(MosaicStore::open(path("City.qmd")).colorCorrection().value());
        table.exchange([&](const CorrectionTable::TakeRow& take) {
            LevelMap brighter(PT_U8, 1);
            // Level 5 becomes 105, and levels from 155 upwards all end at 255.
            for (int level = 0; level < 256; ++level) brighter.set(0, level, std::min(level + 100, 255));
            take(rowOfAll(CorrectionRecord::parameters, 1));
            take({.image = 1,
                  .subset = 1,
                  .record = CorrectionRecord::of(brighter, 3, std::vector<ValueRange>{{0, 255}})});
            CorrectionRow target = rowOfAll(CorrectionRecord::grid, 2);
            // A single cell of 200 by 200 pixels covers the whole mosaic of 160 by 64, so the
            // target is 170 everywhere.
            const GridGeometry one{left, top, cell * 200, cell * 200, 1, 1};
            target.planes = LocalSurface{one, utm33, 1, {170}, {}};
            take(target);
            // Four by four cells of 16 pixels cover exactly the 64 by 64 pixels of the second
            // image, which starts one step to the right.
            const GridGeometry cells{left + step * cell, top, cell * 16, cell * 16, 4, 4};
            LocalSurface local{cells, utm33, 2, {}, {}};
            // The first 16 values run row by row from 60 to 75, which is 60 + x + 4 * y for cell
            // x, y. This plane is linear, so the first test can state the interpolated value as a
            // formula. The other 16 values are all 10.
            for (int i = 0; i < 32; ++i) local.means.push_back(i < 16 ? 60 + i : 10);
            take({.image = 2, .subset = 2, .planes = local});
        });
    }
    // Preparing corrections needs these statistics: without them PrepareMosaicDataset returns
    // S_FALSE, as TellsWhyNothingIsCorrected expects. Tests that call store instead do without
    // them.
    void measure() {
        for (int i = 0; i < 3; ++i) {
            Ref<IRasterBand> band;
            const auto file = open(("i" + std::to_string(i) + ".tif").c_str());
            check(file.query<IRasterBandCollection>()->Item(0, band.out()));
            check(band->ComputeStatsAndHist());
        }
    }
    // Opens the dataset from its file each time instead of using city, so the raster comes from a
    // separate dataset object.
    Ref<IRaster> whole() const {
        const auto opened = create<IRasterDataset2>(classes::MosaicDataset);
        Ref<IRaster> raster;
        check(opened->OpenFromFile(Bstr(path("City.qmd"))));
        check(opened->CreateFullRaster(raster.out()));
        return raster;
    }
    // The area is in full-resolution pixels, while width and height are the size of the result. An
    // area of 160 by 64 read into 40 by 16 is thus a reading at a quarter of the resolution. The
    // pixels are copied out because their memory belongs to the local plane.
    static std::vector<uint8_t> read(const Ref<IRaster>& raster, const CellArea& area, int32_t width, int32_t height) {
        const OwnedPlane own(width, height, PT_U8);
        const Plane plane = own.plane();
        pixelsOf(raster.get()).read(area, {&plane, 1});
        const auto* pixels = static_cast<const uint8_t*>(plane.pixels);
        return {pixels, pixels + plane.size()};
    }

    const SpatialReference utm33 = SpatialReference::fromCode(32633);
    // Holds the uncorrected values row by row, so column x of row y is at y * side + x.
    std::vector<uint8_t> pixels[3];
    Ref<IMosaicDataset> city;
};

}  // namespace

TEST_F(ColorCorrectionTest, ShowsWhereverTheMosaicIsRead) {
    check(definition()->put_ApplyColorCorrection(VARIANT_TRUE));
    // This raster stays open through the whole test, so each later change to the corrections has
    // to reach a reader that already exists.
    const Ref<IRaster> shown = whole();
    // The mosaic is set to apply corrections but has none yet, so the source pixel shows.
    EXPECT_EQ(read(shown, {0, 0, step, side}, step, side)[5], pixels[0][5]);
    store();  // open datasets notice the new corrections
    const auto corrected = [&](int32_t column, int32_t row) {
        // Where images overlap, the earlier one is on top: columns 0 to 63 show the first, 64 to
        // 111 the second and 112 to 159 the third.
        const int image = std::min(column / step, 2) == 0 || column < side ? 0 : column < step + side ? 1 : 2;
        // Subtracting the image's offset turns a mosaic column into one of the image. Column 70 in
        // row 2 belongs to the second image, at index 2 * 64 + 70 - 48 = 150.
        const double value = pixels[image][static_cast<size_t>(row * side + column - image * step)];
        if (image == 0) return std::min(value + 100, 255.0);
        if (image == 2) return value;
        // Gives a pixel's position in units of cells, measured from the centre of the first cell.
        // Pixel 24 gives 24.5 / 16 - 0.5, about 1.03. Pixels beyond the outer centres are clamped,
        // so 0 gives 0 and 63 gives 3, and the surface stays level at its rim.
        const auto at = [](int cells) { return std::clamp((cells + 0.5) / 16 - 0.5, 0.0, 3.0); };
        const double local = 60 + at(column - step) + 4 * at(row);
        // The exponent is chosen so that the local mean lands on the target: with a local mean of
        // 60 it is about 0.28, and the value 60 becomes 170. The added 1/256 keeps a result that
        // falls just short of a whole number through rounding from losing a level.
        return std::floor(255 * std::pow(value / 255, std::log(170 / 255.0) / std::log(local / 255)) + 1.0 / 256);
    };
    const int32_t width = 2 * step + side;
    // The second window, columns 40 to 135, crosses both places where the visible image changes.
    // The third, 4 by 4 pixels, shrinks to a single pixel at factor 4.
    for (const int factor : {1, 4})
        for (const auto& [x, y, w, h] : {std::array{0, 0, width, side}, {40, 8, 96, 40}, {60, 20, 4, 4}}) {
            const std::vector<uint8_t> found = read(
                shown, {static_cast<double>(x), static_cast<double>(y), static_cast<double>(w), static_cast<double>(h)},
                w / factor, h / factor);
            // Just the first row of the result is compared, which is why row below depends on y
            // and the factor alone.
            for (int32_t i = 0; i < w / factor; ++i) {
                // A pixel of an overview shows the full-resolution pixel at its centre, corrected for that centre.
                const int32_t column = x + i * factor + factor / 2, row = y + factor / 2;
                EXPECT_NEAR(found[static_cast<size_t>(i)], corrected(column, row), factor == 1 ? 0 : 1)
                    << factor << " " << column;
            }
        }

    // Edited rows of the correction table take effect at once.
    Table rows = MosaicStore::open(path("City.qmd")).colorCorrection().value();
    Row row;
    ASSERT_TRUE(rows.search({.where = "ASSOCOBJECTID = 1"}).readNext(row));
    // Keeps the stored row, to be put back after the two edits.
    const Row before = row;
    const int levels = rows.schema().find("PreStOrGammaTableBlob");
    LevelMap darker(PT_U8, 1);
    // Changes just the level of the pixel that is checked next, so 7 can't come from the earlier
    // map, which would give at least 130.
    darker.set(0, pixels[0][5], 7);
    row.values.at(static_cast<size_t>(levels)) =
        CorrectionRecord::of(darker, 3, std::vector<ValueRange>{{0, 255}}).pack();
    rows.update(row, {levels});
    EXPECT_EQ(read(shown, {0, 0, step, side}, step, side)[5], 7);
    row.values.at(static_cast<size_t>(levels)) = Blob(20, 0xEE);
    rows.update(row, {levels});
    EXPECT_EQ(read(shown, {0, 0, step, side}, step, side)[5], pixels[0][5]) << "a damaged correction counts as none";
    // Puts the first level map back, so the rest of the test has a corrected first image again.
    rows.update(before, {levels});

    // Several threads that read at once get the same pixels as one.
    const std::vector<uint8_t> once = read(shown, {0, 0, static_cast<double>(width), side}, width, side);
    // A raster that has read nothing yet, so the threads also share its first use. The pixels to
    // compare with came from the older raster.
    const Ref<IRaster> fresher = whole();
    const SourceBands source = pixelsOf(fresher.get());
    std::vector<std::future<bool>> readers;
    // Each thread reads a strip of 20 columns. The one that starts at column 60 also crosses from
    // the first image to the second at column 64.
    for (int thread = 0; thread < 8; ++thread)
        readers.push_back(std::async(std::launch::async, [&, thread] {
            // Each thread writes to a plane of its own; the source and the expected pixels are
            // shared and just read.
            const OwnedPlane tile(width / 8, side, PT_U8);
            const Plane plane = tile.plane();
            source.read({thread * (width / 8.0), 0, width / 8.0, side}, {&plane, 1});
            for (int32_t y = 0; y < side; ++y)
                for (int32_t x = 0; x < width / 8; ++x)
                    if (plane.as<uint8_t>().at(x, y) != once[static_cast<size_t>(y * width + thread * (width / 8) + x)])
                        return false;
            return true;
        }));
    // Mismatches are reported here on the test's own thread, and get also rethrows an exception
    // from a reader.
    for (auto& reader : readers) EXPECT_TRUE(reader.get());

    // Saved copies show the same corrected pixels, and so do blocks that the host corrects itself.
    Ref<IRasterDataset> copy;
    check(
        shown.query<ISaveAs2>()->SaveAsRasterDataset(Bstr("copy.tif"), place.get(), Bstr("TIFF"), nullptr, copy.out()));
    const CellArea all{0, 0, static_cast<double>(width), side};
    EXPECT_EQ(read(full(copy), all, width, side), read(shown, all, width, side));
    const auto fresh = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    Ref<ITable> table;
    check(city->get_ColorCorrectionTable(table.out()));
    ASSERT_EQ(fresh->putref_ColorCorrectionTable(table.get()), S_OK);
    const Ref<IRaster> second = full(open("i1.tif"));
    const Ref<IPixelBlock> block = newPixelBlock({1, 20, 30, PT_U8});
    // This raster is the image file alone, so the block starts out uncorrected.
    check(second->Read(newPnt(30, 10).get(), block.get()));
    ASSERT_EQ(fresh->LoadItem(nullptr, second.get(), 2), S_OK);
    // Corrects the block in place. The position is passed along because the surface gives each
    // place of the image its own correction.
    ASSERT_EQ(fresh->CorrectItemBlock(second.get(), 2, newPnt(30, 10).get(), block.get()), S_OK);
    // Points into the block's memory, so the second comparison below sees the pixels of the later
    // Read without asking for the planes again.
    const auto* mine = static_cast<const uint8_t*>(planesOf(block.get())[0].pixels);
    // Column 30 of the image is column 78 of the mosaic. Columns 78 to 97 lie where the mosaic
    // shows the second image, so both ways must agree in all 600 pixels.
    EXPECT_EQ(std::vector<uint8_t>(mine, mine + 600), read(shown, {step + 30.0, 10, 20, 30}, 20, 30));
    // The correction recognises an image of the catalog that was opened by itself.
    const auto named = create<IRasterDataset>(classes::MosaicItem);
    check(named->OpenFromFile(Bstr(path("City.qmd") + "/Raster.OBJECTID=2")));
    const Ref<IRaster> item = full(named);
    check(item->Read(newPnt(30, 10).get(), block.get()));
    ASSERT_EQ(fresh->CorrectNamedRasterBlock(item.get(), newPnt(30, 10).get(), block.get()), S_OK);
    EXPECT_EQ(std::vector<uint8_t>(mine, mine + 600), read(shown, {step + 30.0, 10, 20, 30}, 20, 30));
    // No row was stored for image 3, and that is answered with S_FALSE, not with an error.
    EXPECT_EQ(fresh->CorrectItemBlock(second.get(), 3, newPnt(0, 0).get(), block.get()), S_FALSE);

    // Once the table is deleted, all readers get uncorrected pixels again.
    VARIANT_BOOL exists = VARIANT_FALSE;
    // The test takes the answer from the return value: S_OK while the table exists, S_FALSE once
    // it is gone.
    EXPECT_EQ(fresh->AuxiliaryTableExists(city.get(), &exists), S_OK);
    EXPECT_EQ(fresh->DeleteAuxiliaryTable(city.get()), S_OK);
    EXPECT_EQ(fresh->AuxiliaryTableExists(city.get(), &exists), S_FALSE);
    EXPECT_EQ(read(shown, all, width, side)[5], pixels[0][5]);
}

// A mosaic built from single rasters is corrected like a mosaic dataset of the same images, at any resolution.
TEST_F(ColorCorrectionTest, CorrectsRastersThatAreInNoCatalog) {
    measure();
    std::vector<Ref<IDatasetName>> names;
    for (const char* image : {"i0.tif", "i1.tif", "i2.tif"}) {
        Ref<IName> name;
        check(members->Append(full(open(image)).get()));
        check(open(image).query<IDataset>()->get_FullName(name.out()));
        names.push_back(name.query<IDatasetName>());
    }
    const auto filter = create<IColorCorrectionFilter>(classes::ColorCorrectionFilter);
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(filter->putref_ColorCorrection(correction.get()));
    // The filter is attached before its correction has been prepared, and until then it has to
    // leave the pixels as they are.
    check(mosaic.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
    EXPECT_EQ(at(5, 0), pixels[0][5]);
    const CellArea all{0, 0, 2 * step + side, side};
    const auto shownAt = [&](const Ref<IRaster>& raster, int factor) {
        return read(raster, all, (2 * step + side) / factor, side / factor);
    };
    // Uncorrected readings at both resolutions, for the last check of the test. Without that
    // check, two mosaics that both stayed uncorrected would pass as equal.
    const std::map<int, std::vector<uint8_t>> own{{1, shownAt(mosaic, 1)}, {4, shownAt(mosaic, 4)}};
    EXPECT_EQ(correction->PrepareRasterNames(nullptr, enumerate<IEnumDatasetName>(names).get()), S_OK);
    check(definition()->put_ApplyColorCorrection(VARIANT_TRUE));
    // The object is a temporary, so its result has to reach whole() through the dataset's stored
    // table.
    EXPECT_EQ(create<IRasterColorCorrection>(classes::RasterColorCorrection)
                  ->PrepareMosaicDataset(nullptr, nullptr, city.get()),
              S_OK);
    for (const auto& [factor, before] : own) {
        EXPECT_EQ(shownAt(mosaic, factor), shownAt(whole(), factor));
        EXPECT_NE(shownAt(mosaic, factor), before);
    }
}

TEST_F(ColorCorrectionTest, FilterStopsOnceItsRasterIsReleased) {
    store();
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    Ref<ITable> table;
    check(city->get_ColorCorrectionTable(table.out()));
    check(correction->putref_ColorCorrectionTable(table.get()));
    const auto filter = create<IColorCorrectionFilter>(classes::ColorCorrectionFilter);
    check(filter->putref_ColorCorrection(correction.get()));
    // The raster is a temporary, and the test's last reference to it ends with this statement.
    // Filter must still return S_OK afterwards, so it can't depend on the raster being there.
    check(filter->put_Raster(full(open("i1.tif")).get()));
    EXPECT_EQ(filter.query<IPixelFilter>()->Filter(newPixelBlock({1, side, side, PT_U8}).get()), S_OK);
}

TEST_F(ColorCorrectionTest, DrawsWithContrastAndSigmoid) {
    store();
    Ref<ITable> table;
    check(city->get_ColorCorrectionTable(table.out()));
    const Ref<IRaster> second = full(open("i1.tif"));
    // Corrects the whole second image with a new correction object. The setting is made before the
    // table is attached, so it has to outlast that call.
    const auto drawn = [&](auto say) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        say(*correction);
        check(correction->putref_ColorCorrectionTable(table.get()));
        const Ref<IPixelBlock> block = newPixelBlock({1, side, side, PT_U8});
        check(second->Read(newPnt(0, 0).get(), block.get()));
        check(correction->CorrectItemBlock(second.get(), 2, newPnt(0, 0).get(), block.get()));
        const auto* pixels = static_cast<const uint8_t*>(planesOf(block.get())[0].pixels);
        return std::vector<uint8_t>(pixels, pixels + side * side);
    };
    const auto plain = drawn([](IRasterColorCorrection&) {});
    const auto steep = drawn([](IRasterColorCorrection& of) { check(of.put_SigmoidStrength(9)); });
    // The list starts at level 1, so the entry for a value is one place lower: 170 is at index
    // 169. The stored correction brightens the values 50 to 109, so there is no 0 to give a
    // negative index.
    const std::vector<int32_t> levels = sigmoidLevels(6, 1, 255);
    // The plain values are already whole levels when they are looked up, so a difference of up to
    // 3 is accepted.
    for (size_t i = 0; i < plain.size(); ++i)
        EXPECT_NEAR(steep[i], levels[static_cast<size_t>(plain[i] - 1)], 3) << "rounded before, not after";
    // A strength of 9 must draw exactly like 6.
    EXPECT_EQ(steep, drawn([](IRasterColorCorrection& of) { check(of.put_SigmoidStrength(6)); }));
}

// Worker threads correct pixels while the host's thread keeps the catalog's table open.
TEST_F(ColorCorrectionTest, FindsImagesBesideTheOwnerOfTheCatalog) {
    measure();
    check(create<IRasterColorCorrection>(classes::RasterColorCorrection)
              ->PrepareMosaicDataset(nullptr, nullptr, city.get()));
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));
    // None of these objects has looked up an image yet, so the worker makes each of them search
    // the catalog for the first time.
    std::vector<Ref<IRasterColorCorrection>> fresh;
    for (int i = 0; i < 100; ++i) {
        fresh.push_back(create<IRasterColorCorrection>(classes::RasterColorCorrection));
        check(fresh.back()->putref_Catalog(nullptr, catalog.get()));
    }
    const Ref<IRaster> second = full(open("i1.tif"));
    const Ref<IPixelBlock> block = newPixelBlock({1, 20, 30, PT_U8});
    // Only the return values count here, as the same block is corrected over and over. If an
    // assertion below leaves the test early, the future's destructor still waits for the worker,
    // and does so before the objects that the worker uses are destroyed.
    auto found = std::async(std::launch::async, [&] {
        return std::ranges::count_if(fresh, [&](const auto& one) {
            return one->CorrectNamedRasterBlock(second.get(), newPnt(0, 0).get(), block.get()) == S_OK;
        });
    });
    // Queries the catalog without pause until the worker is done, so that both use it at the same
    // time.
    while (found.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
        int64_t count = 0;
        ASSERT_EQ(catalog->RowCount(newQueryFilter("Name <> 'none'").get(), &count), S_OK);
        ASSERT_EQ(count, 3);
    }
    EXPECT_EQ(found.get(), 100);
}

// A progress listener that reads the catalog in its callbacks, on the thread that opened the catalog.
struct [[gnu::visibility("hidden")]] ReadsWhenTold final : Object<ReadsWhenTold, IRasterStatusEvent> {
    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    HRESULT Step(int32_t) override {
        for (int i = 0; i < 5; ++i) read();
        return ++told, S_OK;
    }
    HRESULT Stop() override { return S_OK; }
    // Must be set before the listener is advised, since calling an empty function throws.
    std::function<void()> read;
    // Shows that callbacks came at all; without them the check inside read would never run.
    int told = 0;
};
TEST_F(ColorCorrectionTest, LetsItsListenersReadTheCatalog) {
    measure();
    Table images = MosaicStore::open(path("City.qmd")).catalog();
    // Copies each of the three rows 100 times, which makes 303 rows.
    for (int i = 0; i < 300; ++i) {
        Row copy = images.get(1 + i % 3).value();
        // The copy must not keep the id of the row it was read from, since it goes in as a row of
        // its own.
        copy.id = 0;
        images.insert(copy);
    }
    const auto listener = vexa::make<ReadsWhenTold>();
    // Counts through the same table object that the survey is reading.
    listener->read = [&] { EXPECT_EQ(images.count({.where = "Category = 1"}), 303); };
    Ref<IConnectionPoint> point;
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    check(status.query<IConnectionPointContainer>()->FindConnectionPoint(IRasterStatusEvent::iid, point.out()));
    uint32_t cookie = 0;
    check(point->Advise(Ref<IRasterStatusEvent>(listener).get(), &cookie));
    // The survey isn't given the listener, but reaches it through the connection point advised
    // above.
    EXPECT_EQ(surveyCatalog(images, {}, {.threads = 4}).images.size(), 303);
    // Ends the callbacks while the table that they refer to is still alive.
    check(point->Unadvise(cookie));
    EXPECT_GT(listener->told, 0);
}

// Input that can't be corrected gives a message, and leaves the table unchanged.
TEST_F(ColorCorrectionTest, TellsWhyNothingIsCorrected) {
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    const auto message = [&] {
        Bstr text;
        check(correction->get_Message(text.out()));
        return text.str();
    };
    // No statistics have been computed yet, and the message names the first image that lacks them
    // by id and name.
    EXPECT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_FALSE);
    EXPECT_EQ(message(), std::string(messageText(656)) + "1 (i0). " + messageText(626));
    EXPECT_EQ(correction->PrepareMosaicDataset(nullptr, newQueryFilter("Name = 'none'").get(), city.get()), S_FALSE);
    EXPECT_EQ(message(), messageText(674));
    // This table of the same database isn't a catalog, and has to be refused in the same way
    // whether or not the run adds to earlier corrections.
    const Ref<ITable> settings = newTable(MosaicStore::open(path("City.qmd")).database().table("QMD_City_DEF"));
    for (const VARIANT_BOOL adds : {VARIANT_FALSE, VARIANT_TRUE}) {
        check(correction->put_Incremental(adds));
        EXPECT_EQ(correction->PrepareCatalog(nullptr, nullptr, settings.get()), S_FALSE) << adds;
        EXPECT_EQ(message(), messageText(651)) << adds;
    }
    check(correction->put_Incremental(VARIANT_FALSE));
    // Starts as true and is asked after several failed runs, none of which may have left a table
    // behind.
    VARIANT_BOOL exists = VARIANT_TRUE;
    EXPECT_EQ(correction->AuxiliaryTableExists(city.get(), &exists), S_FALSE) << "a question made the table";
    measure();
    EXPECT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    Ref<IRasterStatistics> statistics;
    double mean = 0;
    const Ref<IRaster> third = full(open("i2.tif"));
    const Ref<IPixelBlock> block = newPixelBlock({1, side, side, PT_U8});
    check(third->Read(newPnt(0, 0).get(), block.get()));
    check(correction->CorrectItemBlock(third.get(), 3, newPnt(0, 0).get(), block.get()));
    // Looks straight into the block, so it shows the corrected pixels and is valid only as long as
    // the block.
    const std::span shown(static_cast<const uint8_t*>(planesOf(block.get())[0].pixels), pixels[2].size());
    EXPECT_FALSE(std::ranges::equal(shown, pixels[2]));
    check(correction->GetItemStatistics(third.get(), 0, statistics.out()));
    ASSERT_TRUE(statistics);
    check(statistics->get_Mean(&mean));
    // The statistics must describe the corrected pixels, not those in the file.
    EXPECT_NEAR(mean, std::accumulate(shown.begin(), shown.end(), 0.0) / (side * side), 1e-6);
    Ref<ISelectionSet> selection;
    Ref<IFeatureClass> catalog;
    Ref<IRasterDataset> target;
    Bstr name;
    check(city->get_Catalog(catalog.out()));
    check(catalog->Select(nullptr, selection.out()));
    ASSERT_EQ(correction->GetDefaultTargetRaster(selection.get(), target.out()), S_OK);
    check(target->get_CompleteName(name.out()));
    // Of the three selected images, the one that lies between the other two is expected as the
    // target.
    EXPECT_TRUE(name.str().ends_with("OBJECTID=2")) << name.str();
}

TEST_F(ColorCorrectionTest, FollowsACatalogThatGrows) {
    measure();
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));
    Table images = MosaicStore::open(path("City.qmd")).catalog();
    const Row third = images.get(3).value();
    // The first run sees a catalog of two images; the third row is kept to be inserted later.
    images.remove(3);
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    ASSERT_EQ(correction->PrepareCatalog(nullptr, nullptr, catalog.get()), S_OK);
    const auto shown = [&](int32_t image) {
        const Ref<IRaster> pixels = full(open(("i" + std::to_string(image - 1) + ".tif").c_str()));
        const Ref<IPixelBlock> block = newPixelBlock({1, side, side, PT_U8});
        check(pixels->Read(newPnt(0, 0).get(), block.get()));
        EXPECT_EQ(correction->CorrectItemBlock(pixels.get(), image, newPnt(0, 0).get(), block.get()), S_OK) << image;
        const auto* own = static_cast<const uint8_t*>(planesOf(block.get())[0].pixels);
        return std::vector<uint8_t>(own, own + side * side);
    };
    const auto first = shown(1);
    images.insert(third);
    check(correction->put_Incremental(VARIANT_TRUE));
    // Takes no arguments and goes by the catalog given to PrepareCatalog. As the run now adds, it
    // has to correct the new image and leave the first as it was.
    ASSERT_EQ(correction->Reprepare(), S_OK);
    EXPECT_EQ(shown(1), first) << "corrected anew";
    EXPECT_NE(shown(3), pixels[2]);
}

// Viewers pass the correction table with each image. A run that adds images continues with the table's settings.
TEST_F(ColorCorrectionTest, KnowsWhatTheTableTells) {
    measure();
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceDeviations));
    check(correction->put_PreStretch(StretchByPercent));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, newQueryFilter("OBJECTID < 3").get(), city.get()), S_OK);
    Ref<ITable> table;
    // Both start with values other than the expected ones, so a getter that writes nothing is
    // noticed.
    int32_t balance = NoBalance, preStretch = NoPreStretch;
    check(city->get_ColorCorrectionTable(table.out()));
    const auto viewer = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    ASSERT_EQ(viewer->putref_ColorCorrectionTable(table.get()), S_OK);
    check(viewer->get_BalanceMethod(&balance));
    check(viewer->get_PreStretch(&preStretch));
    EXPECT_EQ(balance, BalanceDeviations);
    EXPECT_EQ(preStretch, StretchByPercent);
    uint64_t loaded = 0;
    // Passes the same table with each call, as viewers do. The first round just notes the
    // revision; the later ones must find it unchanged, even when they return to image 1.
    for (const int32_t image : {1, 2, 1}) {
        EXPECT_EQ(viewer->LoadItem(table.get(), full(open("i1.tif")).get(), image), S_OK);
        const uint64_t now = viewer.query<IItemCorrections>()->Revision();
        EXPECT_TRUE(loaded == 0 || loaded == now) << "all that was loaded is forgotten";
        loaded = now;
    }

    const auto fresh = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    // Tells whether an image in the selection still lacks a correction. Image 3 does at first,
    // which counts unless skip is set or the filter leaves that image out.
    const auto lacksSome = [&](IQueryFilter* images, VARIANT_BOOL skip) {
        VARIANT_BOOL needed = VARIANT_FALSE;
        check(fresh->IsUpdateNeeded(city.get(), nullptr, images, VARIANT_FALSE, skip, &needed));
        return needed != VARIANT_FALSE;
    };
    EXPECT_TRUE(lacksSome(nullptr, VARIANT_FALSE));
    EXPECT_FALSE(lacksSome(nullptr, VARIANT_TRUE));
    EXPECT_FALSE(lacksSome(newQueryFilter("OBJECTID < 3").get(), VARIANT_FALSE));
    check(fresh->put_Incremental(VARIANT_TRUE));
    EXPECT_EQ(fresh->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    // The viewer attached the table before this row was added, and must find it all the same.
    EXPECT_EQ(viewer->LoadItem(table.get(), full(open("i2.tif")).get(), 3), S_OK);
    EXPECT_FALSE(lacksSome(nullptr, VARIANT_FALSE));
}

TEST_F(ColorCorrectionTest, RowsTellWhenTheirImagesWereCorrected) {
    measure();
    const Table catalog = MosaicStore::open(path("City.qmd")).catalog();
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceDeviations));
    check(correction->putref_MosaicDataset(nullptr, city.get()));
    // Nothing has been corrected yet, so there is nothing to stamp.
    EXPECT_EQ(correction->UpdateItemTimeStamps(), S_FALSE);
    // No Prepare call came before; the dataset attached above is enough.
    ASSERT_EQ(correction->Reprepare(), S_OK);
    // Taken between the correction and the update, because it is the update's stamps that are
    // compared.
    const double before = dateNow();
    EXPECT_EQ(correction->UpdateItemTimeStamps(), S_OK);
    // The number is written with six decimals and may be rounded up, so the small margin keeps a
    // stamp made right away from falling below the limit.
    EXPECT_EQ(catalog.count({.where = "ItemTS >= " + std::to_string(before - 1e-5)}), 3);
}

}  // namespace vexa

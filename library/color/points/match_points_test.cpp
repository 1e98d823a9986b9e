// Photos of hills, whose tops appear at another place of the map in each photo. Colours must be compared where all
// photos show the same ground.
#include "color/correction_table.h"
#include "color/points/image_sight.h"
#include "command/run_commands.h"
#include "platform/com/attach.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/catalog_images.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"

#include <vexa/color_correction.h>

#include <array>
#include <bit>
#include <numeric>
#include <random>

namespace vexa {
namespace {

const Attached attached;

// Prepares a catalog of photos and a raster of the heights of their ground. unevenness() then
// tells how far the corrections of a run differ between the photos.
class MatchPointsTest : public TestFolder {
protected:
    // The block numbers its photos from 0 and the catalog its records from 1, so photo 2 is record
    // 3. Photos of the block beyond these four are skipped in unevenness().
    static constexpr int images = 4;

    void SetUp() override {
        TestFolder::SetUp();
        city = writeTestCatalog(path(""), images);
        for (int i = 0; i < images; ++i) {
            const Ref<IRaster> raster = rasterBehind(Variant(path(TestBlock::nameOf(i) + ".tif")));
            for (int32_t band = 0; band < 3; ++band) {
                Ref<IRasterBand> one;
                check(raster.query<IRasterBandCollection>()->Item(band, one.out()));
                check(one->ComputeStatsAndHist());
            }
        }
        heights = writeHeights();
    }
    // Both references go before the base class's part, since Windows doesn't delete files that are
    // still open.
    void TearDown() override {
        city = nullptr;
        heights = nullptr;
        TestFolder::TearDown();
    }
    // Samples the block's height function at the centres of 400 by 400 cells. Rows run southwards,
    // as the negative cell height below says, so the first value lies 199.5 west and 199.5 north
    // of the middle.
    Ref<IRaster> writeHeights() {
        constexpr int side = 400;
        std::vector<float> values;
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x)
                values.push_back(static_cast<float>(
                    TestBlock::heightAt(TestBlock::east - side / 2 + x + 0.5, TestBlock::north + side / 2 - y - 0.5)));
        const std::string file = path("heights.tif");
        setUpGdal();
        OGRSpatialReference system;
        system.importFromEPSG(32633);
        DatasetHandle made(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(file.c_str(), side, side, 1,
                                                                                    GDT_Float32, nullptr));
        double corner[] = {TestBlock::east - side / 2, 1, 0, TestBlock::north + side / 2, 0, -1};
        made->SetGeoTransform(corner);
        made->SetSpatialRef(&system);
        if (made->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, values.data(), side, side, GDT_Float32, 0, 0,
                                             nullptr) != CE_None)
            fail(E_FAIL, "The heights aren't written.");
        // GDAL may keep written blocks in memory until a dataset closes, so this has to happen
        // before the file is opened again for reading.
        made.reset();
        return rasterBehind(Variant(file));
    }
    Ref<IRasterColorCorrection> newRun() const {
        const auto run = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(run->put_BalanceMethod(BalanceAtPoints));
        check(run->put_ThreadCount(4));
        return run;
    }
    // The mean difference between images where they show the same ground, in levels. All cameras respond alike, so any
    // difference comes from comparing different ground.
    double unevenness(IRasterColorCorrection* run) {
        EXPECT_EQ(run->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const MosaicStore store = MosaicStore::open(path("City.qmd"));
        StoredCorrections corrections(path("City.qmd"), store.colorCorrection().value().name());
        const CatalogImages catalog(city.get());
        double sum = 0, count = 0;
        std::map<int, SensorView> views;
        for (const TestBlock::Point& point : TestBlock::points()) {
            std::vector<double> values;
            for (const auto& [image, pixel] : point.seenBy) {
                if (image >= images) continue;
                if (!views.contains(image)) views[image] = catalog.find(image + 1)->view();
                // The correction is needed where the photo shows the point, not where the point is
                // on the map. A hill's top appears at another position in each photo, and toShown
                // moves `place` there.
                std::vector<WKSPointZ> place{{point.ground[0], point.ground[1], point.ground[2]}};
                toShown(views[image], place);
                const OwnedPlane one(1, 1, PT_F32);
                one.plane().as<float>().pixels[0] = 100, one.plane().mask.setAll();
                // The grid is a single cell of 0.2, centred on the place. Each photo starts from
                // the value 100, so only the corrections can make a difference.
                corrections.of(image + 1)->apply(1, {place[0].x - 0.1, place[0].y + 0.1, 0.2, 0.2, 1, 1}, testMap(),
                                                 {&one.plane(), 1});
                values.push_back(one.plane().as<float>().pixels[0]);
            }
            // Compares each photo with the one before it: 100, 103 and 101 add 3 and 2 to the sum,
            // and 2 to the count. A point seen by fewer than two photos adds nothing.
            for (size_t i = 1; i < values.size(); ++i) {
                sum += std::fabs(values[i] - values[i - 1]);
                ++count;
            }
        }
        // Without a shared point this is 0 / 0, not a number. Comparisons with that are false, so
        // the tests fail then.
        return sum / count;
    }

    Ref<IMosaicDataset> city;
    Ref<IRaster> heights;
};

TEST_F(MatchPointsTest, HillsAreComparedWithThemselves) {
    // The measure for the other runs. This one has neither heights nor tie points nor a search, so
    // it compares what the photos show at equal map positions.
    const double blind = unevenness(newRun().get());
    const Ref<ITable> points = createRegistrationTable(
        RegistrationTable::tiePoints, newWorkspace(Database::inMemory()).get(), "Ties", newReference(testMap()).get());
    writeTestPoints(points.get());
    const auto seeing = newRun(), looking = newRun(), tied = newRun();
    check(seeing->putref_DEM(heights.get()));
    check(looking->put_MatchTiePoints(VARIANT_TRUE));
    check(tied->putref_MatchingTable(points.get()));
    EXPECT_LT(unevenness(tied.get()), 0.65 * blind);
    EXPECT_LT(unevenness(seeing.get()), 0.45 * blind);
    const double found = unevenness(looking.get());
    EXPECT_LT(found, 0.4 * blind);
    // One thread must give exactly what four gave, hence no tolerance. PlaceColors::add takes the
    // look of a place from the image added first, so the order of images must not depend on the
    // threads.
    check(looking->put_ThreadCount(1));
    EXPECT_EQ(unevenness(looking.get()), found);
    const CatalogImages adjusted(city.get());  // an adjustment stores the cameras as functions
    for (size_t i = 0; i < images; ++i) {
        const Ref<IRasterDataset> dataset = adjusted[i].dataset();
        ASSERT_TRUE(applyAdjustment(dataset.get(), {.zOffset = 0}));
        check(dataset.query<IMemberDatasets>()->Save());
    }
    EXPECT_LT(unevenness(seeing.get()), 0.45 * blind);
    // Heights also count for new photos that reach beyond the others.
    MosaicStore::open(path("City.qmd")).colorCorrection()->remove({.where = "ASSOCOBJECTID > 1"});
    // Image 1 alone still has a correction, as those of the other ids were just removed. The run
    // has to fit these three to it.
    check(seeing->put_Incremental(VARIANT_TRUE));
    EXPECT_LT(unevenness(seeing.get()), 0.25 * blind);
}

// Images of flat ground in a row, and what a match makes of the value 100 in the middle of each.
class FlatImages : public TestFolder {
protected:
    // `valueAt` returns the value of a band. The result has all bands of the first image, then those of the next.
    template<class ValueAt>
    std::vector<float> match(const std::vector<GridGeometry>& grids, int32_t bands, ValueAt&& valueAt) {
        std::vector<std::string> files;
        for (const GridGeometry& grid : grids) {
            const OwnedPlanes pixels(grid.columns, grid.rows, static_cast<size_t>(bands), PT_U8);
            for (int32_t band = 0; band < bands; ++band) {
                const Plane& plane = pixels[static_cast<size_t>(band)];
                plane.mask.setAll();
                // The index runs row by row: with 200 columns, 405 is column 5 of row 2. The
                // conversion to uint8_t cuts off fractions, and `valueAt` has to stay between 0
                // and 255.
                for (int i = 0; i < grid.columns * grid.rows; ++i)
                    plane.as<uint8_t>().pixels[i] =
                        static_cast<uint8_t>(valueAt(grid, i % grid.columns, i / grid.columns, band));
            }
            files.push_back(path(std::to_string(files.size()) + ".tif"));
            const auto image = writeTestMap(files.back(), grid, pixels).query<IRasterBandCollection>();
            for (int32_t band = 0; band < bands; ++band) {
                Ref<IRasterBand> one;
                check(image->Item(band, one.out()));
                check(one->ComputeStatsAndHist());
            }
        }
        const Ref<IMosaicDataset> mosaic = catalogOfPhotos(path("City.qmd"), files, testMap());
        const auto run = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(run->put_BalanceMethod(BalanceAtPoints));
        EXPECT_EQ(run->PrepareMosaicDataset(nullptr, nullptr, mosaic.get()), S_OK);
        StoredCorrections corrections(path("City.qmd"), MosaicStore::open(path("City.qmd")).colorCorrection()->name());
        std::vector<float> shown;
        for (size_t i = 0; i < grids.size(); ++i) {
            const OwnedPlanes one(1, 1, static_cast<size_t>(bands), PT_F32);
            for (const Plane& plane : one) plane.as<float>().pixels[0] = 100, plane.mask.setAll();
            const Box2 extent = grids[i].extent();
            // Ids follow the order of the grids, from 1. The cell begins at the image's middle:
            // for an image from 400000 to 400200 it spans 400100 to 400101.
            corrections.of(static_cast<int64_t>(i) + 1)
                ->apply(1, {(extent.xMin + extent.xMax) / 2, (extent.yMin + extent.yMax) / 2, 1, 1, 1, 1}, testMap(),
                        one);
            for (const Plane& plane : one) shown.push_back(plane.as<float>().pixels[0]);
        }
        return shown;
    }
    template<class ValueAt> std::vector<float> match(const std::vector<GridGeometry>& grids, ValueAt&& valueAt) {
        return match(grids, 1, [&](const GridGeometry& grid, int column, int row, int32_t) {
            return valueAt(grid, column, row);
        });
    }
    // A pattern between 80 and 120. Column 200 of an image at 400000 and column 20 of one at
    // 400180 give the same value. Rows count from each image's own top, so images show the same
    // ground only if their tops are equal.
    static double groundAt(const GridGeometry& grid, int column, int row) {
        return 100 + 20 * std::sin((grid.left - 400000 + column) / 5) * std::cos(row / 7.0);
    }
};

// Rotated photos have a wider extent in the map, though the sun lights the ground alike. Their brightness must not rise
// along the flight.
TEST_F(FlatImages, HaveTheSameSunWhenTurned) {
    std::vector<GridGeometry> grids;
    for (int image = 0; image < 8; ++image) {
        const int width = image % 2 == 0 ? 100 : 60;
        grids.push_back({400000.0 + 20 * image - width / 2, 5500000, 1, 1, width, 60});
    }
    const std::vector<float> shown = match(grids, [](const GridGeometry& grid, int column, int row) {
        // Each image gets brighter eastwards by 0.15 a column, from its own middle. Centres are 20
        // apart, so at a common place each image shows 3 levels less than the one before. Taken
        // for exposure, this would add up to 21 levels over seven steps.
        return groundAt(grid, column, row) + (column - grid.columns / 2) * 0.15;
    });
    EXPECT_NEAR(shown.back(), shown.front(), 5);
}

// Scanned tiles may have a white rim that isn't NoData. Where they hardly overlap, much of what they share lies there.
TEST_F(FlatImages, AreNotComparedAtTheirRims) {
    std::vector<GridGeometry> grids;
    for (int image = 0; image < 4; ++image) grids.push_back({400000.0 + 180 * image, 5500000, 1, 1, 200, 200});
    const std::vector<float> shown = match(grids, [](const GridGeometry& grid, int column, int row) {
        // Neighbours share 20 columns, of which each has its own three white ones at one end. With
        // mosaic cells of 1, PlaceColors uses a rim of 20 / 5 = 4 and means of 3 by 3 pixels. A
        // place in column 4 thus reads columns 3 to 5, and just misses the white.
        const bool isRim = std::min({column, row, 199 - column, 199 - row}) < 3;
        return isRim ? 255 : groundAt(grid, column, row);
    });
    for (const float value : shown) EXPECT_NEAR(value, 100, 1);
}

// Scenes and scans often have a black border that isn't marked as NoData. It isn't dark ground.
TEST_F(FlatImages, AreNotComparedInBlackBorders) {
    std::vector<GridGeometry> grids;
    for (int image = 0; image < 4; ++image) grids.push_back({400000.0 + 120 * image, 5500000, 1, 1, 200, 200});
    const std::vector<float> shown = match(grids, [](const GridGeometry& grid, int column, int row) {
        // The roof raises the largest value to 250. From a range of 0 to 250, PlaceColors gets a
        // limit of 175 for differences at a place, so black beside ground of 80 to 120 isn't too
        // different. This leaves it to leaveOutBlack, which acts because only 30 % of the pixels
        // are black.
        const bool isRoof = column / 10 == 10 && row / 10 == 10;
        return column < 60 ? 0 : isRoof ? 250 : groundAt(grid, column, row);
    });
    for (const float value : shown) EXPECT_NEAR(value, 100, 1);
}

// Images of the night are black but for a few lights, and have no such border.
TEST_F(FlatImages, AreComparedAtNight) {
    std::vector<GridGeometry> grids;
    for (int image = 0; image < 4; ++image) grids.push_back({400000.0 + 120 * image, 5500000, 1, 1, 200, 200});
    const std::vector<float> shown = match(grids, [](const GridGeometry& grid, int column, int row) {
        // Lights of 6 by 6 pixels stand every 40 pixels, fixed to the map. Only 36 of 1600 pixels
        // are lit, so about 98 % are black, more than the 80 % above which leaveOutBlack keeps
        // everything.
        const bool isLight = (static_cast<int>(grid.left) + column) % 40 < 6 && row % 40 < 6;
        return isLight ? (grid.left > 400200 ? 100 : 200) : 0;
    });
    EXPECT_GT(shown.back(), 1.3F * shown.front());
}

// Towards the sun, photos show less contrast. If these differences added up along a flight, grey roads would turn yellow at
// one end of it, or violet.
TEST_F(FlatImages, StayGreyTowardsTheSun) {
    std::vector<GridGeometry> grids;
    for (int image = 0; image < 10; ++image) grids.push_back({400000.0 + 35 * image, 5500000, 1, 1, 100, 60});
    const std::vector<float> shown = match(grids, 3, [](const GridGeometry& grid, int column, int row, int32_t band) {
        const double grass = groundAt(grid, column, row) * std::array{0.9, 1.1, 0.6}[static_cast<size_t>(band)];
        const double ground = row / 10 == 3 ? 150 : grass, toSun = (column - 50) / 50.0;
        // Contrast around 130 falls from 1.3 times in the west to 0.7 in the east: the road's 150
        // becomes 156 at one edge and about 144 at the other. Grass lies at another distance from
        // 130 in each band, so its bands change by different amounts.
        return 130 + (ground - 130) * (1 - 0.3 * toSun);
    });
    // `shown` has three values for each image. Brightness may change along the flight, but the
    // ratios of bands 0 and 2 to band 1 have to stay near those of the first image.
    for (size_t image = 0; image < grids.size(); ++image)
        for (const size_t band : {0, 2})
            EXPECT_NEAR(shown[3 * image + band] / shown[3 * image + 1], shown[band] / shown[1], 0.07) << image;
}

// Trees lean outwards in photos: where one shows a crown, others show the road behind it. Corrected as light, the crowns in
// the middle of these photos would be a quarter brighter.
TEST_F(FlatImages, KeepDarkCrownsBesideRoads) {
    constexpr int width = 200, height = 120, apart = 50, count = 8;
    std::vector<GridGeometry> grids;
    std::vector<Coord> trees;
    for (int image = 0; image < count; ++image) {
        grids.push_back({400000.0 + apart * image, 5500000, 1, 1, width, height});
        // One tree stands at the centre of each photo, where it doesn't lean, and covers the start
        // of a road. The next photo has it 50 columns from its centre and shows it at 65, so there
        // it leaves that road free.
        trees.push_back({apart * image + width / 2.0, height / 2.0});
    }
    // The default seed gives the same trees in each run.
    std::minstd_rand random;
    for (int tree = 0; tree < 200; ++tree) {
        const auto x = static_cast<double>(random() % (width + apart * (count - 1)));
        trees.push_back({x, static_cast<double>(random() % height)});
    }
    const std::vector<float> shown = match(grids, [&](const GridGeometry& grid, int column, int row) {
        const double left = grid.left - 400000;
        const bool isCrown = std::ranges::any_of(trees, [&](const Coord& tree) {
            constexpr double lean = 1.3, radius = 6;
            // Offsets from the photo's centre. With a lean of 1.3, a tree 40 pixels away appears
            // at 52, further out by the whole width of its crown.
            const double x = tree.x - left - width / 2.0, y = tree.y - height / 2.0;
            return std::hypot(column - width / 2.0 - lean * x, row - height / 2.0 - lean * y) < radius;
        });
        const bool isRoad = (static_cast<int>(left) + column) % 50 < 20;
        return isCrown ? 50 : isRoad ? 190 : groundAt(grid, column, row);
    });
    EXPECT_NEAR(std::accumulate(shown.begin(), shown.end(), 0.0) / count, 100, 12);
}

// A worker gets the places by map position only, and has to find those that are displaced because of their height.
TEST_F(MatchPointsTest, WorkersFindPlacesOfHills) {
    const CatalogImages catalog(city.get());
    const auto job = newPropertySet();
    const auto put = [&](const char* name, const Variant& value) { setProperty(job.get(), name, value); };
    // Each entry has five numbers, which begin with the place and its column and row by map
    // position. Image 2 gets no entries, since only places of images 0 and 1 are used.
    std::vector<std::vector<int32_t>> lists(3);
    std::vector<GridGeometry> grids;
    // Place p has the entries from `starts[p]` up to `starts[p + 1]` in `images` and `indices`.
    // Place 0 is a dummy without entries, hence two zeros here and three in `places`, and real
    // places count from 1.
    std::vector<int32_t> starts{0, 0}, images, indices;
    std::vector<double> places(3);
    for (size_t i = 0; i < 3; ++i) {
        Ref<IRaster> raster;
        check(catalog[i].dataset().query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        grids.push_back(pixelsOf(raster.get()).shape().grid);
    }
    for (const TestBlock::Point& point : TestBlock::points(5)) {
        if (point.seenBy.size() < 2 || point.seenBy[0].image != 0 || point.seenBy[1].image != 1) continue;
        const auto [x, y, z] = point.ground;
        for (const int32_t image : {0, 1}) {
            // This ignores the height z. The photo shows a point on a hill elsewhere, and the
            // worker has to find out where.
            const Coord cell = grids[static_cast<size_t>(image)].cellsAt({x, y});
            std::vector<int32_t>& list = lists[static_cast<size_t>(image)];
            images.push_back(image), indices.push_back(static_cast<int32_t>(list.size() / 5));
            list.insert(list.end(), {static_cast<int32_t>(places.size() / 3), static_cast<int32_t>(cell.x),
                                     static_cast<int32_t>(cell.y), 0, 4});
        }
        starts.push_back(static_cast<int32_t>(images.size())), places.insert(places.end(), {x, y, z});
    }
    const auto sets = create<IUnknownArray>(classes::UnknownArray);
    for (size_t i = 0; i < 3; ++i) {
        const GridGeometry& grid = grids[i];
        std::vector<int32_t> numbers(25);
        numbers[2] = static_cast<int32_t>(lists[i].size() / 5);
        numbers[5] = 3;
        numbers[12] = grid.rows;
        numbers[13] = grid.columns;
        // The array holds integers, so a float travels as its bits. The values in the answer are
        // read back in the same way.
        numbers[21] = std::bit_cast<int32_t>(1.0f);
        const auto set = newPropertySet();
        setProperty(set.get(), "GitImgLongPar", Variant(newLongArray(numbers)));
        setProperty(
            set.get(), "GitImgDoblPar",
            Variant(newDoubleArray(std::vector<double>{grid.left, 0, 0, grid.top, grid.cellWidth, grid.cellHeight})));
        setProperty(set.get(), "GitImgPixelValue",
                    Variant(newLongArray(std::vector<int32_t>(lists[i].size() / 5 * 3))));
        setProperty(set.get(), "GitImgPointList", Variant(newLongArray(lists[i])));
        setProperty(set.get(), "GitRasterName", Variant(catalog[i].datasetName()));
        check(sets->Add(set.get()));
    }
    put("TotalImages", Variant(3));
    put("GetPixelType", Variant(1));
    put("TotalPairs", Variant(2));
    put("TotalGrdPts", Variant(static_cast<int32_t>(places.size() / 3))), put("PointDensity", Variant(60));
    put("TotalBufPts", Variant(static_cast<int32_t>(images.size())));
    put("GitPartners", Variant(newLongArray(std::vector{2, 0, 0, 0, 0, 0})));
    put("GitGrdPtIndex", Variant(newLongArray(starts))), put("GitGrdImgIndex", Variant(newLongArray(images)));
    put("GitImgPtIndex", Variant(newLongArray(indices))), put("GitGroundCoord", Variant(newDoubleArray(places)));
    put("SpatialReference", Variant(newReference(testMap())));
    const auto commands = create<IColorBMCommands>(classes::ColorBMCommands);
    ASSERT_EQ(commands->Init(Bstr("ParaMatchPointColor"), job.get(), sets.get()), S_OK);
    int answers = 0;
    runCommands(commands.get(), {.workers = 2}, [&](CommandResult& result) {
        ++answers;
        const auto items =
            property(result.value.object<IPropertySet>().get(), "GitOneNeighbReturn").object<IUnknownArray>();
        // Index 0 gets the image itself and index 1 its neighbour, the reverse of their order in
        // the answer.
        std::vector<std::vector<int32_t>> points, values;
        for (const int32_t item : {1, 0}) {  // the image itself comes last
            Ref<IUnknown> set;
            check(items->get_Element(item, set.out()));
            const auto numbersIn = [&](const char* name) {
                return valuesOf(property(set.query<IPropertySet>().get(), name).object<ILongArray>().get());
            };
            points.push_back(numbersIn("GitImgPointList"));
            values.push_back(numbersIn("GitImgPixelValue"));
        }
        double off = 0, moved = 0, found = 0;
        for (size_t i = 0; i < points[1].size() / 5; ++i) {
            // An entry counts if it has a real place and the low 16 bits of its fifth number are
            // all set. Entries went in with 4 there, so unchanged ones don't count.
            if (points[1][5 * i] < 1 || (points[1][5 * i + 4] & 0xFFFF) != 0xFFFF) continue;
            ++found;
            off += std::fabs(std::bit_cast<float>(values[0][i]) - std::bit_cast<float>(values[1][i]));
            moved += std::hypot(points[1][5 * i + 1] - lists[1][5 * i + 1], points[1][5 * i + 2] - lists[1][5 * i + 2]);
        }
        EXPECT_GT(found, 250);
        // The places must have moved by more than this on average, so an answer that just repeats
        // the given positions fails.
        EXPECT_GT(moved / found, 3);  // pixels
        EXPECT_LT(off / found, 6);    // levels
    });
    EXPECT_EQ(answers, 1);
}

// The border around the picture on a film shows no ground.
TEST(ImageSight, EndsAtTheMarksOfAFilm) {
    const Ref<IFrameXform5> camera = testCamera(0);
    // Four numbers for each mark: column and row in the scan, then the position on the film, with
    // 5 units to a pixel, counted from the middle, and y upwards.
    std::vector<double> marks;
    for (const double column : {40, 600})
        for (const double row : {30, 450})
            marks.insert(marks.end(), {column, row, (column - (TestBlock::columns - 1) / 2.0) * 5,
                                       ((TestBlock::rows - 1) / 2.0 - row) * 5});
    check(camera->DefineInteriorOrientation(TransformForward, Variant(marks).get()));
    const SensorView view(camera.get(), testMap());
    // Column 30 lies left of the marks at 40, and row 455 below those at 450. Such places must
    // come back without a finite position, which PlaceColors::take relies on to reject them.
    for (const auto& [column, row, isSeen] : {std::tuple(30, 200, false), {50, 200, true}, {590, 455, false}}) {
        const TestBlock::Place ground = TestBlock::groundAt(TestBlock::cameraOf(0), column, row);
        std::vector<WKSPointZ> place{{ground[0], ground[1], ground[2]}};
        toShown(view, place);
        EXPECT_EQ(std::isfinite(place[0].x), isSeen) << column;
    }
}

}  // namespace
}  // namespace vexa

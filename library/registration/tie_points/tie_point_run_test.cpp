/*
 * Runs the tie point functions on small made-up photos and maps, and measures what they write
 * against a scene whose cameras, heights and colours can be computed exactly. Many of the tests
 * follow one path: write images into the test's own folder, make a catalog of them, fill a Job,
 * run it into a new table, and read the rows back grouped by point. The first row of a point is
 * then taken as the truth, and missOf tells how far the others are from it. Since matching isn't
 * perfect, such tests demand a share of good rows rather than exact results, while runs that
 * differ only in their threads must agree to the letter.
 */
#include <vexa/image_registration.h>

#include "matching/feature_stream.h"
#include "platform/com/attach.h"
#include "platform/com/object.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/catalog_images.h"
#include "registration/base/gray_band.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/tie_points/catalog_survey.h"
#include "registration/tie_points/harris_correlator.h"
#include "registration/tie_points/matched_image.h"
#include "registration/tie_points/operations.h"
#include "registration/tie_points/stored_features.h"
#include "xform/transform_chain.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

namespace vexa {
namespace {

// At namespace scope, so it is there before the first test runs and stays until the program ends.
const Attached attached;

class TiePointRun : public TestFolder {
protected:
    static Ref<ITable> newTiePoints() { return newTestTable(RegistrationTable::tiePoints); }
    // Options for whole images: native features are found once, cached and then matched. Tests
    // that want blocks of the map build their own Job without these. The parameters are given as
    // text, as a user would give them.
    static Job job(int32_t threads, ITrackCancel* cancel = nullptr) {
        Job job({.threads = threads, .sampleBlockCount = 1}, newPropertySet(), cancel);
        for (const auto& [name, text] : {std::pair("SampleBlockCount", "1"),
                                         {"CorrelatorName", "SIFT"},
                                         {"ExtractNativeFeatures", "1"},
                                         {"CacheNativeFeatures", "1"},
                                         {"BidirectionalMatching", "1"},
                                         {"ReduceLimit", "2000"},
                                         {"EstimatorModel", "RANSAC_Fundamental"},
                                         {"EstimatorThreshold", "1"},
                                         {"IPSLimit", "36"}})
            setProperty(job.parameters.get(), name, text);
        return job;
    }
    // Expects a null result, so a test that calls this also checks that no image was left out.
    // Sorting by OBJECTID keeps the order in which rows were written, which the comparison of
    // thread counts relies on.
    static std::vector<PointRow> run(IUnknown* catalog, int32_t threads, const char* where = "") {
        const auto table = newTiePoints();
        Job own = job(threads);
        EXPECT_FALSE(
            computeAllTiePoints(own, catalog, newQueryFilter(where).get(), nullptr, nullptr, nullptr, table.get()));
        return PointTable(table.get()).allRecords({.orderBy = "OBJECTID"});
    }
};

// The distance between a row and where its image truly shows what the point's first image saw.
double missOf(const PointRow& first, const PointRow& row) {
    // Ids count from 1 and cameras from 0. Rows hold the image's line number with its sign turned,
    // v2 = -row, hence the minus here and below. The pixel is followed down to the ground and from
    // there into the other image. For the first row itself this leads back to the start, so its
    // miss is about 0.
    const TestBlock::Place ground = TestBlock::groundAt(TestBlock::cameraOf(first.image - 1), first.v1, -first.v2);
    const TestBlock::Pixel pixel = TestBlock::pixelOf(TestBlock::cameraOf(row.image - 1), ground);
    return std::hypot(row.v1 - pixel.column, -row.v2 - pixel.row);
}

// Puts a row into text so that two runs can be compared exactly and a difference can be read in
// the test's output.
std::string textOf(const PointRow& row) {
    return numberText(row.image) + " " + numberText(row.point) + " " + numberText(row.v1) + " " +
           numberText(row.place.z) + " " + numberText(row.score) + "\n";
}

TEST_F(TiePointRun, TiesAllImagesThatOverlap) {
    const auto city = writeTestCatalog(path(""));
    std::map<int32_t, std::vector<PointRow>> points;
    // Eight threads, and only rows with status 1, are used here.
    for (const PointRow& row : run(city.get(), 8))
        if (row.status == 1) points[row.point].push_back(row);
    std::set<std::pair<int, int>> tied, overlapping;
    size_t seen = 0, close = 0;
    for (const auto& [id, those] : points)
        for (size_t i = 0; i < those.size(); ++i) {
            const double miss = missOf(those[0], those[i]);
            EXPECT_LT(miss, 3) << "point " << id << " in image " << those[i].image;
            ++seen;
            // The first row of each point counts as close by itself. If every point had two rows,
            // 95 of 100 close rows would mean that 9 of 10 real comparisons are below half a
            // pixel.
            close += miss < 0.5;
            // Each pair of images that share a point is noted once, the lower id first, in the
            // same form as the pairs of `overlapping`.
            for (size_t k = 0; k < i; ++k) tied.insert(std::minmax(those[k].image, those[i].image));
        }
    EXPECT_GT(seen, 30000u);
    EXPECT_GT(close, seen * 95 / 100);
    // Derives the pairs that must be tied from the scene itself: two images overlap if both see
    // one of its points. Ids are shifted by 1 to fit those in the table.
    for (const TestBlock::Point& point : TestBlock::points())
        for (const auto& a : point.seenBy)
            for (const auto& b : point.seenBy)
                if (a.image < b.image) overlapping.insert({a.image + 1, b.image + 1});
    // Both sets are sorted, as std::ranges::includes needs. Ties beyond the expected ones are
    // allowed, missing ones aren't.
    EXPECT_TRUE(std::ranges::includes(tied, overlapping));
}

TEST_F(TiePointRun, IsTheSameWithAnyWorkersAndLeavesNothingHalf) {
    const auto city = writeTestCatalog(path(""), 4);
    const std::vector<PointRow> alone = run(city.get(), 1);
    // Guards the comparison below, which two empty results would pass as well.
    EXPECT_GT(alone.size(), 1000u);
    const std::vector<PointRow> together = run(city.get(), 8);
    EXPECT_TRUE(std::ranges::equal(alone, together, {}, textOf, textOf));

    // An image that can't be read is reported, and the others are tied. Ids continue above those that are there.
    std::filesystem::resize_file(path("frame2.tif"), 2000);
    const auto table = newTiePoints();
    // A row that was there before the run. New points must be numbered from 501 on, and the loop
    // below starts at 1 to skip this row.
    PointTable(table.get()).insert({.image = 1, .point = 500});
    Job own = job(2);
    const auto failed = computeAllTiePoints(own, city.get(), nullptr, nullptr, nullptr, nullptr, table.get());
    EXPECT_FALSE(property(failed.get(), "2").text().empty());
    const std::vector<PointRow> rows = PointTable(table.get()).allRecords();
    EXPECT_GT(rows.size(), 500u);
    for (size_t i = 1; i < rows.size(); ++i) ASSERT_TRUE(rows[i].point > 500 && rows[i].image != 2);

    // A cancel, or a catalog without images, leaves the table as it was.
    struct Stop final : Object<Stop, ITrackCancel> {
        HRESULT Cancel() override { return S_OK; }
        HRESULT Reset() override { return S_OK; }
        HRESULT Continue(VARIANT_BOOL* goesOn) override {
            // Agrees to the first three questions and refuses from the fourth on, so the cancel
            // comes when the work has begun.
            return *goesOn = ++asked < 4 ? VARIANT_TRUE : VARIANT_FALSE, S_OK;
        }
        int asked = 0;
    };
    const auto stop = make<Stop>();
    Job stopped = job(2, stop.get());
    EXPECT_THROW(computeAllTiePoints(stopped, city.get(), nullptr, nullptr, nullptr, nullptr, table.get()), Failure);
    // The catalog has four images, so this filter selects none and the call must fail before it
    // writes.
    EXPECT_THROW(computeAllTiePoints(own, city.get(), newQueryFilter("OBJECTID > 90").get(), nullptr, nullptr, nullptr,
                                     table.get()),
                 Failure);
    // Compares with the count after the successful run: neither of the two failures may add or
    // remove rows.
    EXPECT_EQ(PointTable(table.get()).allRecords().size(), rows.size());
}

// Photos that are in the catalog twice take no part, nor do those that came after the features that are used again.
TEST_F(TiePointRun, TellsWhatTakesNoPart) {
    writeTestCatalog(path(""), 3);
    // The copy takes its side file along, so that it matches frame1 in everything but its name.
    // The links below do the same for frame2, this time without a second file of the same bytes.
    for (const char* extension : {"", ".aux.xml"})
        std::filesystem::copy_file(path("frame1.tif" + std::string(extension)),
                                   path("copy.tif" + std::string(extension)));
    std::filesystem::create_symlink(path("frame2.tif"), path("link.tif"));
    std::filesystem::create_symlink(path("frame2.tif.aux.xml"), path("link.tif.aux.xml"));
    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IStringArray> refused, reasons;
    // Adds the two files to the catalog that is there already, where they get the ids 4 and 5
    // after the three frames.
    check(city.query<IMosaicDatasetEdit>()->CreateOf(
        Bstr(path("City.qmd")), nullptr, newStringArray(std::vector{path("copy.tif"), path("link.tif")}).get(), nullptr,
        refused.out(), reasons.out()));
    ASSERT_TRUE(valuesOf(reasons.get()).empty());
    Job own = job(4);
    // Keeps the features of the first run under a known path. Image 3 is filtered out in that run,
    // so the table lacks it.
    setProperty(own.parameters.get(), "OutputNativeFeatureTable", path("Kept.gpkg/Features"));
    const auto table = newTiePoints();
    const auto told = computeAllTiePoints(own, city.get(), newQueryFilter("OBJECTID <> 3").get(), nullptr, nullptr,
                                          nullptr, table.get());
    EXPECT_EQ(property(told.get(), "4").text(), "It is the same photo as frame1.");
    EXPECT_EQ(property(told.get(), "5").text(), "It is the same photo as frame2.");
    // Covers the two duplicates, and image 3 as well, which the filter left out.
    EXPECT_EQ(PointTable(table.get()).allRecords({.where = "ImageID > 2"}).size(), 0u);

    // The second run reads the features that the first one wrote. It now selects image 3, which
    // must be reported and not computed on the side.
    setProperty(own.parameters.get(), "InputNativeFeatureTable", path("Kept.gpkg/Features"));
    const auto later = computeAllTiePoints(own, city.get(), newQueryFilter("OBJECTID < 4").get(), nullptr, nullptr,
                                           nullptr, table.get());
    EXPECT_EQ(property(later.get(), "3").text(), "The table of features that is used doesn't have it.");
    EXPECT_TRUE(property(later.get(), "1").empty());
}

// The margin around the picture on a film shows no ground.
TEST_F(TiePointRun, LooksBetweenTheMarksOfScannedPhotos) {
    constexpr double left = 90, top = 70, right = 560, bottom = 410, pixel = 5;
    std::vector<double> marks;
    for (const double row : {top, bottom})
        for (const double column : {left, right})
            marks.insert(marks.end(), {column, row, (column - (TestBlock::columns - 1) / 2.0) * pixel,
                                       ((TestBlock::rows - 1) / 2.0 - row) * pixel});
    // Static, because the lambda that makes the camera captures nothing and still has to see the
    // marks of the current round.
    static std::vector<double> given;
    for (const bool isMarked : {false, true}) {
        given = isMarked ? marks : std::vector<double>();
        const std::string folder = path(isMarked ? "marked" : "plain");
        std::filesystem::create_directory(folder);
        const auto city = writeTestCatalog(folder, 1, [](int image) {
            const auto camera = testCamera(image);
            if (!given.empty()) check(camera->DefineInteriorOrientation(TransformForward, Variant(given).get()));
            return camera;
        });
        const auto dataset = CatalogImages(city.get())[0].dataset();
        const auto found = extractNativeFeatures(job(1), dataset.get(), 1);
        const FeatureSet set = ReadFeaturePoints(bytesIn(property(found.get(), "Data").object().get()));
        const auto outside = std::ranges::count_if(set.features, [&](const Feature& f) {
            return f.column < left || f.column > right || f.row < top || f.row > bottom;
        });
        EXPECT_GT(set.features.size(), 500u);
        // The plain round proves that the margin does hold features. Without it, a count of 0 for
        // the marked photo would say nothing.
        if (isMarked) EXPECT_EQ(outside, 0);
        else EXPECT_GT(outside, 100);
    }
}

TEST_F(TiePointRun, ComparesCornersToo) {
    const auto city = writeTestCatalog(path(""), 3);
    for (const char* correlator : {"SIFT", "RyZMch"}) {  // each finds what it calls features
        const Job one({.correlator = correlator}, newPropertySet(), nullptr);
        const auto points =
            extractFeaturePoints(one, rasterBehind(Variant(CatalogImages(city.get())[0].dataset())).get());
        int32_t count = 0;
        check(points->get_Count(&count));
        EXPECT_GT(count, 50);
        // Only the native features carry descriptions that can be compared, so the list must be
        // empty for corners and filled otherwise.
        EXPECT_EQ(featuresOf(points.get()).features.empty(), one.correlator == harrisCorrelator)
            << "corners have no looks";
    }
    // Index 0 takes the rows of the run with 8 threads, index 1 those of the run with one.
    std::string texts[2];
    for (const int32_t threads : {8, 1}) {
        Job own({.threads = threads, .sampleBlockSize = 200, .correlator = "RyZMch"}, newPropertySet(), nullptr);
        setProperty(own.parameters.get(), "CorrelatorName", "RyZMch");
        // A value above 0 turns on the fixed delay for results in the tie point run. Without that
        // delay, the two thread counts could choose different blocks, and the texts below would
        // differ.
        setProperty(own.parameters.get(), "MinimumMatchBlocks", 3);  // which blocks come depends on earlier ones
        const auto table = newTiePoints();
        computeAllTiePoints(own, city.get(), nullptr, nullptr, nullptr, nullptr, table.get());
        std::map<int32_t, std::vector<PointRow>> points;
        for (const PointRow& row : PointTable(table.get()).allRecords({.orderBy = "OBJECTID"})) {
            points[row.point].push_back(row);
            texts[threads == 1] += textOf(row);
        }
        size_t seen = 0, close = 0;
        for (const auto& [id, those] : points)
            for (const PointRow& row : those) {
                ++seen;
                // The first row of a point measures itself here too, so it adds to both counts.
                close += missOf(those[0], row) < 1;
            }
        EXPECT_GT(points.size(), 200u);
        EXPECT_GT(close, seen * 95 / 100);
    }
    // Compares ids, places and scores of both runs in the order in which they were written.
    EXPECT_EQ(texts[0], texts[1]);
}

// A printed date, a logo or a part of the aircraft ties no photos.
TEST_F(TiePointRun, WhatStandsStillInPhotosTiesNone) {
    const CatalogImages images(writeTestCatalog(path(""), 2).get());
    const Args options{Variant(job(1).parameters)};
    MatchedImage first(1, images[0].dataset().get(), testMap()), second(2, images[1].dataset().get(), testMap());
    first.extract(options);
    for (const int moved : {0, 5}) {
        // The second image gets the first one's features instead of its own, so every feature has
        // a perfect partner. Unmoved, they lie at the same place in both photos, as a logo would,
        // and must be dropped; 5 columns aside, the same features must match.
        second.features = first.features;
        for (Feature& feature : second.features.features) feature.column += moved;
        EXPECT_EQ(matchImages(first, second, options).matches.size() > 500, moved != 0) << moved;
    }
}

// Land is nearly black beside clouds, and another sensor's cells are several times as large.
TEST_F(TiePointRun, ScenesAreTiedAsPhotosUsuallyAre) {
    for (const std::string kind : {"clear", "cloudy", "mirrored"}) {  // mirrored: the first row lies in the south
        const bool isCloudy = kind == "cloudy";
        std::vector<std::string> paths;
        // Two scenes for each kind. Cells of 0.2 give 120 / 0.2 = 600 columns, and cells of 0.5
        // give 240, so both cover 120 by 120 units. The second one starts 10 units farther east.
        for (const double cell : {0.2, isCloudy ? 0.2 : 0.5}) {
            const auto side = static_cast<int32_t>(120 / cell);
            const double left = TestBlock::east + 10 * static_cast<double>(paths.size());
            GridGeometry grid{left, TestBlock::north, cell, cell, side, side};
            // Only the second scene is turned over. Its top moves to the southern edge and its
            // cell height becomes negative, so the rows run north over the same ground.
            if (kind == "mirrored" && !paths.empty()) {
                grid.top -= 120;
                grid.cellHeight = -cell;
            }
            const OwnedPlane scene(side, side, PT_U16);
            scene.plane().mask.fill(0, scene.plane().size(), true);
            for (int row = 0; row < side; ++row)
                for (int column = 0; column < side; ++column) {
                    const Coord at = grid.centreOf(column, row);
                    const double value = TestBlock::colourAt({at.x, at.y, 0}, 0);
                    // In a cloudy scene the first tenth of the rows, 60 of 600, is far brighter
                    // than the rest. The land keeps a range of about 200 values near 500, which a
                    // stretch over the whole range would make almost black.
                    scene.plane().as<uint16_t>().at(column, row) =
                        static_cast<uint16_t>(isCloudy && row < side / 10 ? 8000 + 1000 * value : 500 + 200 * value);
                }
            paths.push_back(path(kind + std::to_string(paths.size()) + ".tif"));
            writeTestMap(paths.back(), grid, scene.plane());
        }
        Job own = job(2);
        // Replaces the fixture's options, where the names are the same, by the usual ones for
        // photos.
        for (const auto& [name, text] : usualForPhotos) setProperty(own.parameters.get(), name, text);
        const auto table = newTiePoints();
        computeAllTiePoints(own, catalogOfPhotos(path(kind + ".qmd"), paths, testMap()).get(), nullptr, nullptr,
                            nullptr, nullptr, table.get());
        EXPECT_GT(PointTable(table.get()).allRecords().size(), 400u) << kind;
    }
}

// Maps in degrees and Web Mercator cut images at the date line.
TEST_F(TiePointRun, ImagesOverTheDateLineAreNeighbours) {
    const OwnedPlane picture(50, 50, PT_U8);
    std::vector<std::string> paths;
    // Each image is 50 * 40 = 2000 metres wide, and together they span 731000 - 727300 = 3700
    // metres.
    for (const double left : {727300, 728400, 729000}) {  // the first image reaches across the line
        paths.push_back(path("map" + std::to_string(paths.size()) + ".tif"));
        writeTestMap(paths.back(),
                     {.left = left, .top = 5200000, .cellWidth = 40, .cellHeight = 40, .columns = 50, .rows = 50},
                     picture.plane(), SpatialReference::fromCode(32660));
    }
    // The second number is the length of a degree in the units of the system: 1 for degrees, and
    // about 111319.5 metres in Web Mercator.
    for (const auto& [code, degree] : {std::pair(4326, 1.0), {3857, 111319.5}}) {
        const auto city = catalogOfPhotos(path(std::to_string(code) + ".qmd"), paths, SpatialReference::fromCode(code));
        const CatalogSurvey survey = CatalogSurvey::of(CatalogImages(city.get()), nullptr);
        ASSERT_EQ(survey.images.size(), 3u);
        Box2 all;
        for (const PlannedImage& image : survey.images) {
            // Here 2000 metres are less than 0.03 degrees, and the 3700 metres of all three less
            // than 0.06. A footprint that was cut at the line and put together wrongly would reach
            // around the globe instead.
            EXPECT_LT(extentOf(image.footprint).width(), 0.03 * degree);
            all.add(extentOf(image.footprint));
        }
        EXPECT_LT(all.width(), 0.06 * degree);
    }
}

// A photo's clock counts whole seconds, in which a flight goes on.
TEST_F(TiePointRun, FlightsArePlannedWithoutTheClockOfPhotos) {
    const OwnedPlane picture(50, 50, PT_U8);
    writeTestMap(path("a.tif"), {.left = 5e5, .top = 5e6, .cellWidth = 1, .cellHeight = 1, .columns = 50, .rows = 50},
                 picture.plane());
    // Written before the catalog is made, so that the catalog picks it up as the image's date.
    RasterSource::open(path("a.tif"))->setMetadata("EXIF_DateTimeOriginal", "2016:06:23 16:32:06");
    const CatalogImages images(catalogOfPhotos(path("City.qmd"), {path("a.tif")}, testMap()).get());
    ASSERT_EQ(images.size(), 1u);
    // The catalog does know the date; the NaN below shows that the survey leaves it out on purpose
    // rather than for lack of one.
    EXPECT_FALSE(isNull(images[0].value("AcquisitionDate")));
    EXPECT_TRUE(std::isnan(CatalogSurvey::of(images, nullptr).images.at(0).date));
}

// Blocks lie in parts of the map that several images show, and each gives a limited number of points.
TEST_F(TiePointRun, ComparesBlocksOfTheMap) {
    const auto city = writeTestCatalog(path(""), 6);
    std::filesystem::resize_file(path("frame5.tif"), 200000);  // it opens, but lacks its last rows
    std::filesystem::remove(path("frame6.tif"));
    // Both rounds use the same damaged catalog. The two bad files must be reported each time,
    // whether they fail on opening or only while rows are read.
    for (const bool isRefined : {false, true}) {
        const auto table = newTiePoints();
        Job own({.threads = 4, .sampleBlockSize = 200}, newPropertySet(), nullptr);
        setProperty(own.parameters.get(), "MatchPointDensity", 6);
        setProperty(own.parameters.get(), "Refine", isRefined);
        const auto failed = computeAllTiePoints(own, city.get(), nullptr, nullptr, nullptr, nullptr, table.get());
        for (const char* id : {"5", "6"}) EXPECT_FALSE(property(failed.get(), id).empty()) << id;
        std::map<int32_t, std::vector<PointRow>> points;
        for (const PointRow& row : PointTable(table.get()).allRecords()) points[row.point].push_back(row);
        size_t seen = 0, close = 0, exact = 0;
        for (const auto& [id, those] : points) {
            // A point in a single image ties nothing, so each must have rows in at least two.
            EXPECT_GT(those.size(), 1u);
            for (const PointRow& row : those) {
                const double miss = missOf(those[0], row);
                ++seen;
                close += miss < 1;
                exact += miss < 0.1;
            }
        }
        EXPECT_GT(points.size(), 100u);
        EXPECT_GT(close, seen * 95 / 100);
        // Refining must bring 98 of 100 rows within a tenth of a pixel, against 80 without it. The
        // first row of each point is among them and fits by itself.
        EXPECT_GT(exact, seen * (isRefined ? 98 : 80) / 100);
    }

    // Commands for the other images of a block don't outlast their catalog.
    Ref<IFeatureClass> images;
    check(city->get_Catalog(images.out()));
    const auto commands = create<ITiePointCommands>(classes::TiePointCommands);
    Ref<IRasterCommand> command;
    // One generator is started twice. The first round takes a single command and leaves the rest;
    // the second selects no image, so S_FALSE shows that nothing of the first round is handed out
    // any more.
    for (const auto& [where, expected] : {std::pair("", S_OK), {"OBJECTID > 6", S_FALSE}}) {
        check(commands->Init(Bstr("ExtractFeaturePoints"), nullptr, images.get(), newQueryFilter(where).get(), nullptr,
                             nullptr));
        EXPECT_EQ(commands->Next(command.out()), expected);
    }
}

TEST_F(TiePointRun, LooksAtTheBandThatAnImageNames) {
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(writeTestPhotos(path(""), 6)[5])));
    // Names a band on the image itself. Whether it is used depends on ExtractBand, which the loop
    // below switches.
    check(dataset.query<IRasterKeyProperties>()->SetProperty(Bstr(referenceBandProperty), Variant("Band_2")));
    std::set<std::vector<uint8_t>> found;
    for (const char* flag : {"0", "1"}) {
        Job own = job(1);
        setProperty(own.parameters.get(), "ExtractBand", flag);
        found.insert(bytesIn(Args(Variant(extractNativeFeatures(own, dataset.get(), 1))).value("Data").object().get()));
    }
    // The bytes go into a set, so two entries mean that the flag changed the features. If it were
    // ignored, both rounds would give the same bytes and one entry.
    EXPECT_EQ(found.size(), 2u);
}

// Matches are refined in as many places as asked for. With frame cameras, only those stay that obey the epipolar
// geometry.
TEST_F(TiePointRun, RefinesMatches) {
    const auto city = writeTestCatalog(path(""), 2);
    const CatalogImages images(city.get());
    const auto [x, y, z] = TestBlock::groundAt(TestBlock::cameraOf(0), 320, 180);
    // 400 cells of 0.2 make a window of 80 by 80 units around the ground that the first camera
    // sees at column 320, row 180. Both images are laid out on this same window.
    const GridGeometry window{x - 40, y + 40, 0.2, 0.2, 400, 400};
    const Ref<IPropertySet> parameters = newPropertySet();
    setProperty(parameters.get(), "Refine", 1);
    const Args options{Variant(parameters)};
    MatchedImage first(1, images[0].dataset().get(), testMap(), window),
        second(2, images[1].dataset().get(), testMap(), window);
    first.extract(options);
    second.extract(options);
    // Something has moved, across the line on which the cameras are.
    const GrayImage before = second.gray;
    for (int32_t row = 120; row < 260; ++row)
        for (int32_t column = 100; column < 240; ++column)
            second.gray.row(row)[column] = before.valueAt(column + 6, row);
    const auto countOf = [&](int bins, bool isFrame) {
        // `options` was made of this same property set, so values set here reach the next call of
        // matchImages.
        setProperty(parameters.get(), "MatchPointBinCount", bins);
        setProperty(parameters.get(), "FrameCamera", isFrame);
        std::pair<size_t, size_t> counts;  // right and wrong matches
        // A miss below 1.5 pixels counts as right. The parentheses choose the counter, and the
        // increment then applies to it.
        for (const auto& [from, to] : matchImages(first, second, options).matches)
            ++(missOf(from, to) < 1.5 ? counts.first : counts.second);
        return counts;
    };
    const auto few = countOf(9, false), many = countOf(36, false), sure = countOf(36, true);
    // Four times as many places, 36 instead of 9, must give more than three times as many right
    // matches.
    EXPECT_GT(many.first, 3 * few.first);
    EXPECT_GT(many.second, 3u);
    // The wrong matches in the moved patch must all go, and not one right match with them. The
    // line before makes sure that there were wrong ones to remove.
    EXPECT_EQ(sure, std::pair(many.first, size_t{0}));
}

TEST_F(TiePointRun, MatchesFeaturesThatATableKeeps) {
    const auto city = writeTestCatalog(path(""), 4);
    // Removed after the catalog was made, so its row is still there and has to be reported as
    // image 4.
    std::filesystem::remove(path("frame4.tif"));
    const auto features = newTestTable(RegistrationTable::featurePoints);
    Job own({.threads = 4, .sampleBlockSize = 300, .sampleBlockCount = 2}, newPropertySet(), nullptr);
    setProperty(own.parameters.get(), "ReduceLimit", "500");
    setProperty(own.parameters.get(), "EstimatorModel", "RANSAC_Fundamental");
    const auto failed = computeAllFeaturePoints(own, city.get(), nullptr, nullptr, nullptr, features.get());
    EXPECT_FALSE(property(failed.get(), "4").empty());
    // Three images can be read, so more than three rows show that an image gets several, one for
    // each of its blocks.
    EXPECT_GT(tableBehind(features.get()).count({.where = "PointCount > 100"}), 3);
    const auto table = newTiePoints();
    matchAllFeaturePoints(own, features.get(), nullptr, table.get());
    std::map<int32_t, std::vector<PointRow>> points;
    for (const PointRow& row : PointTable(table.get()).allRecords()) points[row.point].push_back(row);
    size_t seen = 0, close = 0;
    for (const auto& [id, those] : points)
        for (const PointRow& row : those) {
            ++seen;
            close += missOf(those[0], row) < 1.5;
        }
    EXPECT_GT(points.size(), 100u);
    EXPECT_GT(close, seen * 95 / 100) << seen;

    StoredFeatures stored(features.get(), nullptr);
    StoredFeatures::Pair pair;
    std::set<double> places;
    // Stops when ten places are found or the table has no more pairs. A single pair may be enough.
    while (places.size() < 10 && stored.nextPair(pair)) {
        for (const auto& set : {pair.from, pair.to}) {
            int32_t count = 0;
            check(set->get_Count(&count));
            for (int32_t i = 0; i < count; ++i) {
                Ref<IImageFeaturePoint> point;
                check(set->get_Element(i, point.out()));
                // Gives all points of both sets the same id, so that matching can't rely on ids to
                // tell them apart. Ten different places below show that it doesn't.
                check(point.query<IImageFeaturePoint2>()->put_FeaturePointID(0));
            }
        }
        for (const auto& match : matchesOf(matchFeaturePoints(own, pair.from.get(), pair.to.get()).get()).matches)
            places.insert(match.from.place.x);
    }
    EXPECT_GE(places.size(), 10u) << "features without ids are matched, too";
}

// Writes a map of the ground, without any camera.
Ref<IRasterDataset> writeGround(const std::string& path, int side) {
    constexpr double cell = 0.2;
    const GridGeometry grid{
        TestBlock::east - 76 - side * cell / 2, TestBlock::north - 80 + side * cell / 2, cell, cell, side, side};
    OwnedPlane map(side, side, PT_U8);
    map.plane().mask.fill(0, map.plane().size(), true);
    for (int row = 0; row < side; ++row)
        for (int column = 0; column < side; ++column) {
            const Coord at = grid.centreOf(column, row);
            map.plane().as<uint8_t>().at(column, row) =
                static_cast<uint8_t>(255 * TestBlock::colourAt({at.x, at.y, TestBlock::heightAt(at.x, at.y)}, 0));
        }
    return writeTestMap(path, grid, map.plane());
}

// An adjustment moves an image on the map, and with it all that was found in it. Rows therefore hold the image's own
// coordinates.
TEST_F(TiePointRun, FeaturesOfAdjustedMapsStayInTheImage) {
    constexpr int side = 200;
    writeGround(path("map.tif"), side);
    const auto image =
        CatalogImages(catalogOfPhotos(path("City.qmd"), {path("map.tif")}, testMap()).get())[0].dataset();
    // Moves the map by 7 to the east and 4 to the south. The adjustment goes to the end of the
    // image's chain of transforms.
    const auto found = affineXform({.c = 7, .f = -4}, newReference(testMap()).get());
    ASSERT_TRUE(applyAdjustment(image.get(), {.xform = found, .mode = ApplyOptions::atEnd}));
    const auto features = extractFeaturePoints(job(1), rasterBehind(Variant(image)).get());
    const FeatureSet compared = featuresOf(features.get());
    ASSERT_GT(compared.features.size(), 20u);
    for (const Feature& feature : compared.features) {
        // Columns and rows must stay within the 200 cells, with one cell of tolerance at the
        // edges, although the image has moved on the map.
        EXPECT_TRUE(feature.column > -1 && feature.column < side && feature.row > -1 && feature.row < side);
        Ref<IImageFeaturePoint> point;
        Ref<IPoint> location;
        Coord place{}, own{};
        // The id of a compared feature is its index among the points it came from, which leads
        // back to the full point.
        check(features->get_Element(feature.id, point.out()));
        check(point->get_Location(location.out()));
        check(location->QueryCoords(&place.x, &place.y));
        check(point.query<IImageFeaturePoint2>()->QueryImageCoords(&own.x, &own.y));
        // The point's location follows the adjustment while the coordinates stored for the image
        // don't, so they differ by exactly the shift.
        EXPECT_NEAR(place.x - own.x, 7, 1e-6);
        EXPECT_NEAR(place.y - own.y, -4, 1e-6);
    }
}

TEST_F(TiePointRun, SurveysGetTheirHeightsFromAnyRaster) {
    const auto ground = writeGround(path("map.tif"), 50);
    Table survey = Database::inMemory().createTable("Survey", {.shape = ShapeKind::point, .reference = testMap()});
    // The map of 50 cells starts at east - 81 and north - 75. The place lies 4.9 units from both
    // edges, which is 24.5 cells, the middle of column 24 and row 24.
    const Coord place{TestBlock::east - 76.1, TestBlock::north - 79.9};  // the middle of a cell
    survey.insert({.shape = pointShape(place)});
    const auto target = newTiePoints();
    computeControlPoints(job(1), target.get(), {.table = newTable(survey).get(), .elevation = ground.get()});
    const std::vector<PointRow> rows = PointTable(target.get()).allRecords();
    ASSERT_EQ(rows.size(), 1u);
    // The ground's gray values serve as heights here. They are cut to whole numbers when the map
    // is written, hence the tolerance of 1.
    EXPECT_NEAR(rows[0].place.z,
                255 * TestBlock::colourAt({place.x, place.y, TestBlock::heightAt(place.x, place.y)}, 0), 1);
}

// The images lie farther apart than corners are searched for. Points that are known in both lead to the right places.
TEST_F(TiePointRun, KnownPointsLeadCornersToTheirPlaces) {
    constexpr int side = 200;
    constexpr double off = 4;
    writeGround(path("map.tif"), side);
    const auto city = catalogOfPhotos(path("City.qmd"), {path("map.tif")}, testMap());
    // The same image is opened twice, and only the second is adjusted. Both show the same cells,
    // so the true offset between matches is known to be `off`.
    const auto first = CatalogImages(city.get())[0].dataset(), second = CatalogImages(city.get())[0].dataset();
    ASSERT_TRUE(applyAdjustment(
        second.get(), {.xform = affineXform({.c = off}, newReference(testMap()).get()), .mode = ApplyOptions::atEnd}));
    Ref<IEnvelope> extent;
    check(first.query<IGeoDataset>()->get_Extent(extent.out()));
    const Box2 box = boxOf(extent.get());
    const auto known = newTiePoints();
    PointTable points(known.get());
    // A grid of 6 by 6 points, 4 units apart, that starts 6 units inside the corner and ends at 26
    // of the 40 units. Each point is in both images, the second time moved by `off`.
    for (int32_t point = 0; point < 36; ++point) {
        const double x = box.xMin + 6 + point % 6 * 4, y = box.yMin + 6 + point / 6 * 4;
        points.insert({.image = 1, .point = point + 1, .place = {x, y, 0}});
        points.insert({.image = 2, .point = point + 1, .place = {x + off, y, 0}});
    }
    for (const bool isTold : {false, true}) {
        Job own({.sampleBlockSize = side, .correlator = "RyZMch"}, newPropertySet(), nullptr);
        setProperty(own.parameters.get(), "SearchRadius", 5);
        if (isTold) setProperty(own.parameters.get(), "TiePoints", Variant(known));
        // The ids 1 and 2 given to the images are those of the known points, which is how the
        // points find their images.
        const auto found = objectsOf<IImageMatchPoints>(
            computeMatchPoints(own, {first, second}, extent.get(), {1, 2}, false).matches.get());
        ASSERT_EQ(found.size(), 1u);
        const PairMatches pair = matchesOf(found[0].get());
        // The shift is 4 / 0.2 = 20 cells. Without the known points few matches or none may be
        // found; with them more than 20 are needed. The few must be right as well, to a quarter of
        // a cell.
        EXPECT_EQ(pair.matches.size() > 20, isTold);
        for (const auto& [from, to] : pair.matches) EXPECT_NEAR(to.place.x - from.place.x, off, 0.05);
    }
}

// One image lies on each side of the date line, and the reference across it.
TEST_F(TiePointRun, ReferencesOverTheDateLineTieTheImagesOfBothSides) {
    const SpatialReference zone = SpatialReference::fromCode(32660), degrees = SpatialReference::fromCode(4326);
    // The place of the date line at 47 degrees north, in metres of the zone. All pictures are laid
    // out from here.
    const Coord line = Projection(degrees, zone).apply(Coord{180, 47});
    // Draws a strip from `from` to `to` metres east of the line. The colour depends on the
    // distance to the line alone, so strips that overlap show the same ground. From -90 to -10
    // gives 80 / 0.2 = 400 columns.
    const auto picture = [&](const char* name, double from, double to) {
        const auto side = static_cast<int32_t>((to - from) / 0.2);
        const GridGeometry grid{line.x + from, line.y, 0.2, 0.2, side, 400};
        const OwnedPlane ground(side, 400, PT_U8);
        ground.plane().mask.fill(0, ground.plane().size(), true);
        for (int row = 0; row < 400; ++row)
            for (int column = 0; column < side; ++column) {
                const Coord at = grid.centreOf(column, row);
                ground.plane().as<uint8_t>().at(column, row) =
                    static_cast<uint8_t>(255 * TestBlock::colourAt({at.x - line.x, at.y - line.y, 0}, 0));
            }
        return writeTestMap(path(name), grid, ground.plane(), zone);
    };
    picture("west.tif", -90, -10);
    picture("east.tif", 10, 90);
    const auto reference = picture("all.tif", -100, 100);
    const auto city = catalogOfPhotos(path("City.qmd"), {path("west.tif"), path("east.tif")}, degrees);
    const auto home = newWorkspace(Database::inMemory());
    // The points are kept in degrees and the features in metres of the zone, so the test also sees
    // whether each table gets coordinates in its own system.
    const auto table = createRegistrationTable(RegistrationTable::tiePoints, home.get(), "Points",
                                               newReference(degrees).get()),
               features = createRegistrationTable(RegistrationTable::featurePoints, home.get(), "Features",
                                                  newReference(zone).get());
    Job own({.threads = 2, .sampleBlockSize = 200}, newPropertySet(), nullptr);
    computeControlPointMatches(own, city.get(), nullptr, reference.get(), features.get(), table.get());
    std::map<int32_t, size_t> points;
    // Rows of the reference have the image id 0 and are left out, so that the counts below show
    // ties of both images.
    for (const PointRow& row : PointTable(table.get()).allRecords({.where = "ImageID > 0"})) ++points[row.image];
    EXPECT_GT(points[1], 50u);
    EXPECT_GT(points[2], 50u);
    // The reference covers 100 metres to each side of the line and 80 to the south. The box adds
    // 10 metres around it, so a feature in degrees, or one on the wrong side of the globe, would
    // fall outside.
    EXPECT_TRUE(
        (Box2{line.x - 110, line.y - 90, line.x + 110, line.y + 10}.holds(tableBehind(features.get()).extent())))
        << "features lie in the map of their own table";
}

TEST_F(TiePointRun, TiesImagesToAReference) {
    const auto city = writeTestCatalog(path(""), 3);
    const auto reference = writeGround(path("map.tif"), 900);
    const auto table = newTiePoints();
    Job own({.threads = 4, .sampleBlockSize = 300}, newPropertySet(), nullptr);
    computeControlPointMatches(own, city.get(), nullptr, reference.get(), nullptr, table.get());
    std::map<int32_t, std::vector<PointRow>> points;
    // Sorted by image id, so that the row of the reference, with id 0, comes first in each point.
    // The checks below depend on that.
    for (const PointRow& row : PointTable(table.get()).allRecords({.orderBy = "ImageID"}))
        points[row.point].push_back(row);
    size_t seen = 0, close = 0;
    for (const auto& [id, those] : points) {
        ASSERT_EQ(those[0].image, 0);
        EXPECT_EQ(those[0].type, controlPoint);
        const double x = those[0].place.x, y = those[0].place.y;
        // Starts at 1, since the first row is the reference itself. Unlike in the other tests, the
        // share below therefore covers only real comparisons.
        for (size_t i = 1; i < those.size(); ++i) {
            // The place comes from the reference and the height from the scene, and the camera
            // then tells where the image should show it.
            const TestBlock::Pixel pixel =
                TestBlock::pixelOf(TestBlock::cameraOf(those[i].image - 1), {x, y, TestBlock::heightAt(x, y)});
            ++seen;
            close += std::hypot(those[i].v1 - pixel.column, -those[i].v2 - pixel.row) < 1.5;
        }
    }
    EXPECT_GT(points.size(), 100u);
    EXPECT_GT(close, seen * 95 / 100);
}

}  // namespace
}  // namespace vexa

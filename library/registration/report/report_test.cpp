/*
 * Tests the reports and camera exports from end to end, on a small made-up block of photos whose
 * true cameras and ground points are known. The fixture fills survey, solution and point tables
 * with errors that follow simple formulas, so that a test can compute the expected figures again
 * and compare them with the JSON, HTML or PDF that was written. adjust() has to run before a
 * report, since it makes the catalog and fills the tables. Later steps of a test may swap the
 * catalog or empty tables, and so depend on the steps before them.
 */
#include <vexa/block_adjustment.h>
#include <vexa/xforms.h>

#include "platform/com/attach.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/catalog_images.h"
#include "registration/base/registration_tables.h"
#include "registration/base/solution_table.h"
#include "registration/base/test_photos.h"
#include "registration/report/operations.h"

#include <nlohmann/json.hpp>

#include <map>
#include <numbers>
#include <sstream>

namespace vexa {
namespace {

const Attached attached;

constexpr int images = 8;
// Has the characters that HTML must escape, so that a page which copies names unchanged breaks the
// checks of its elements.
constexpr auto awkward = "a<b & \"c\">.tif";

// Holds the catalog and the tables that a report reads. SetUp() makes the tables empty; city_
// stays null until adjust() or the test itself assigns it.
class ReportTest : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        home_ = newWorkspace(Database::ofThread(path("Tables.gpkg"), Database::create));
        survey_ = newTestTable(RegistrationTable::tiePoints, "Survey", home_);
        solution_ = newTestTable(RegistrationTable::solution, "Solution", home_);
        points_ = newTestTable(RegistrationTable::solutionPoints, "SolutionPoints", home_);
        addField(solution_.get(), {.name = "StdPerspectiveX", .type = FieldType::real});
    }

    // Ties a member to the column of the catalog that Records writes, so that one column can be
    // updated without touching the others.
    struct Name {
        std::string name;
        void fields(auto& a) { a("Name", name); }
    };
    struct PixelSize {
        double size = 0;
        void fields(auto& a) { a("LowPS", size); }
    };

    // Moves cameras from where instruments had them to where they were. Rows of the solution come in falling order.
    void adjust(int code = 32633) {
        // The catalog is written with displaced cameras first, because the report's figures about
        // moves need an old position that differs from the adjusted one.
        city_ = writeTestCatalog(path(""), images, displacedCamera, SpatialReference::fromCode(code));
        const CatalogImages catalog(city_.get());
        for (const CatalogImage& image : catalog) {
            const auto dataset = image.dataset();
            // Ids of images start at 1 and those of test cameras at 0, so image 3 gets camera 2.
            // The same shift by one recurs wherever rows are inserted below.
            ASSERT_TRUE(applyAdjustment(dataset.get(), {.xform = testCamera(image.id - 1).query<IGeodataXform>()}));
            check(dataset.query<IMemberDatasets>()->Save());
        }
        Records<Name>(catalog.table()).update(3, {awkward});
        Records<PixelSize>(catalog.table()).update(2, {50});  // where it was thought to look before
        catalog.setAside({2});                                // as it found no place

        SolutionTable solution(solution_.get());
        // Image 2 gets the RMS that marks an image without a place. With the second row for image
        // 5 there are nine rows, but only seven adjusted images to be counted.
        for (int image = images; image > 0; --image)
            solution.insert({.image = image,
                             .rms = image == 2 ? noPlaceRMS : errorOf(image),
                             .quality = 1,
                             .centreDeviations = {0.3, 0.3, 0.3}});
        solution.insert({.image = 5, .rms = errorOf(5), .quality = 1});  // a second one counts in place of the first

        PointTable survey(survey_.get());
        SolutionPointTable points(points_.get());
        // The rows of points go in as one change, which commit() ends after the last of them.
        TableChange all(points);
        for (const TestBlock::Point& point : seenPoints()) {
            const auto& [x, y, z] = point.ground;
            // The last digit of the id decides: 60 is a control point, 65 a check point and 61 a
            // tie point. The tests sort points by the same rule, so both must change together.
            const int32_t type = point.id % 10 == 0 ? controlPoint : point.id % 10 == 5 ? checkPoint : tiePoint;
            // The survey lies 0.3 east and 0.1 south of the solved place. Differences are adjusted
            // minus surveyed, so the reports should tell -0.3 in x and 0.1 in y. Every other
            // control point has -2 as its second accuracy, which says that its height doesn't
            // count.
            if (type != tiePoint)
                survey.insert({.point = point.id,
                               .type = type,
                               .place = {x + 0.3, y - 0.1, point.id % 60 == 0 ? NAN : z},  // surveys may lack heights
                               .v1 = 0.02,
                               .v2 = point.id % 20 == 0 ? -2.0 : 0.05,
                               .tag = "{\"label\": \"P" + numberText(point.id) + "\"}"});
            // One row for each image in which a surveyed point was measured, next to the row
            // without an image that holds its place.
            for (const auto& seen : point.seenBy)
                if (type != tiePoint) survey.insert({.image = seen.image + 1, .point = point.id});
            // This row carries the place, not an observation. Its residual of 7 is in none of the
            // expected values, so a report that counted it would show a wrong RMS.
            points.insert({.point = point.id, .type = type, .place = {x, y, z}, .residual = 7});
            for (const auto& [image, pixel] : point.seenBy) {
                // Residuals depend on the ids alone: point 12 in the image with index 3 has 0.05
                // and 0.3. The test of the figures repeats these formulas to get its expected
                // sums.
                const double dx = 0.01 * (point.id % 7), dy = 0.1 * (image % 4);
                points.insert({.image = image + 1,
                               .point = point.id,
                               .residual = std::hypot(dx, dy),
                               .xResidual = dx,
                               .yResidual = dy});
            }
            points.insert({.image = 3, .point = point.id, .status = 0, .residual = 50});  // left out by the adjustment
        }
        // Has the type of a check point but status 0, so it must not turn up among the check
        // points of a report.
        points.insert(
            {.point = lostPoint, .type = checkPoint, .status = 0, .place = {TestBlock::east, TestBlock::north, 0}});
        all.commit();
    }
    static constexpr int32_t lostPoint = 99995;  // one image alone sees it
    // The points that the images see, and one that no image sees.
    static std::vector<TestBlock::Point> seenPoints() {
        // The block has views from more images than the catalog holds. Those are removed first and
        // the rest counted afterwards; the other way round, points would stay that only missing
        // images see.
        std::vector<TestBlock::Point> points = TestBlock::points(12);
        std::erase_if(points, [](TestBlock::Point& point) {
            std::erase_if(point.seenBy, [](const auto& seen) { return seen.image >= images; });
            return point.seenBy.size() < 2 && point.id != 1;
        });
        return points;
    }
    // The RMS in the solution for an image, by its id: image 3 has 0.3, which a page shows as
    // 0.30.
    static double errorOf(int image) { return 0.1 * image; }

    // Returns the result unchecked, so that tests can provoke failures, for instance with a null
    // solution. The other tables are always those of the fixture.
    HRESULT report(IAdjustmentReport& object, const std::string& target, const std::string& scratch, ITable* solution) {
        Ref<IFeatureClass> catalog;
        check(city_->get_Catalog(catalog.out()));
        const auto folder = toUtf16(scratch), out = toUtf16(target);
        // The project's name has a lone half of a surrogate pair, which has no form in UTF-8. The
        // page must show U+FFFD in its place.
        return object.CreateReport(city_.get(), catalog.get(), solution, points_.get(),
                                   survey_.query<IFeatureClass>().get(), u"<City> & \"m\xDCF6re\"", folder.c_str(),
                                   out.c_str(), {});
    }
    // Uses a new object for each report, so nothing can carry over from an earlier one. EXPECT_EQ
    // is needed since the fatal assertions of GoogleTest only work in functions that return void.
    std::string written(const std::string& name, const std::string& scratch = "") {
        const auto object = create<IAdjustmentReport>(classes::AdjustmentReport);
        EXPECT_EQ(report(*object, path(name), path(scratch), solution_.get()), S_OK);
        return readFile(path(name));
    }

    Ref<IMosaicDataset> city_;
    Ref<IFeatureWorkspace> home_;
    Ref<ITable> survey_, solution_, points_;
};

// Checks that elements are nested properly, and that all rows of a table have the same number of cells. Returns the
// texts of the cells.
std::vector<std::vector<std::string>> rowsOf(const std::string& page) {
    std::vector<std::vector<std::string>> rows;
    std::vector<std::string> open;
    std::vector<size_t> widths;  // of the tables that are open
    // Goes from tag to tag. In <td class="n">7</td> the first step finds the name td and the
    // content 7, the second the end of td. A cell's text reaches only to the next tag, so what
    // follows a nested element is not part of it.
    for (size_t at = page.find('<'); at != std::string::npos;) {
        const size_t end = page.find('>', at), next = page.find('<', end);
        const bool ends = page[at + 1] == '/';
        const size_t first = at + (ends ? 2 : 1);
        const std::string name = page.substr(first, page.find_first_of(" >", first) - first),
                          content = page.substr(end + 1, next == std::string::npos ? next : next - end - 1);
        at = next;
        // These elements have no end tag and would stay open for ever. The position has moved on
        // already, or this would loop without end.
        if (name == "img" || name == "meta" || name == "link" || name == "br") continue;
        if (!ends) {
            open.push_back(name);
            if (name == "table") widths.push_back(0);
            if (name == "tr") rows.emplace_back();
            if (name == "td" || name == "th") rows.back().push_back(content);
            continue;
        }
        // An end tag must match the element opened last. A stray one is reported, and nothing is
        // taken from the empty list.
        EXPECT_EQ(open.empty() ? "" : open.back(), name);
        if (!open.empty()) open.pop_back();
        if (name == "table") widths.pop_back();
        // Compares widths only in outermost tables, because after a nested table the last row is
        // no longer the one that ends here. Rows with a single cell are exempt, and the first
        // wider row sets the width for the others.
        if (name == "tr" && !widths.empty() && widths.size() == 1 && rows.back().size() > 1) {
            if (widths.back() == 0) widths.back() = rows.back().size();
            EXPECT_EQ(widths.back(), rows.back().size()) << rows.back()[0];
        }
    }
    EXPECT_TRUE(open.empty());
    return rows;
}

class ReportInAnyMap : public ReportTest, public testing::WithParamInterface<int> {
protected:
    void TearDown() override {
        ReportTest::TearDown();
        // The names of such tests have a slash. Another user couldn't write into the folder that it makes.
        std::error_code none;
        // Runs after the base has cleaned up, since only an empty folder can be removed. The error
        // code takes a refusal silently, for example while the folder of another parameter is
        // still inside.
        std::filesystem::remove(std::filesystem::path(path("")).parent_path().parent_path(), none);
    }
};
// UTM in metres, Web Mercator and plain degrees. The last two aren't true to scale, yet the
// expected lengths are the same metres for all three.
INSTANTIATE_TEST_SUITE_P(Maps, ReportInAnyMap, testing::Values(32633, 3857, 4326));

TEST_P(ReportInAnyMap, TellsWhatTheTablesSay) {
    adjust(GetParam());
    // Figures need a scratch folder that exists. The index.html beside it belongs to somebody else
    // and must have the same content at the end.
    std::filesystem::create_directories(path("scratch"));
    replaceFile(path("index.html"), "mine");
    const Json json = parseJson(written("a.json", "scratch"));

    // Computes the same values again, point by point. The second image wasn't adjusted.
    std::map<int, int> perImage, folds;
    double squares = 0;
    int ties = 0, points = 0, seenTwice = 0, controls = 0;
    for (const TestBlock::Point& point : seenPoints()) {
        int rays = 0;
        for (const auto& seen : point.seenBy) {
            // Index 1 is the image with id 2, which found no place, so its views count neither as
            // observations nor as rays.
            if (seen.image == 1) continue;
            const double dx = 0.01 * (point.id % 7), dy = 0.1 * (seen.image % 4), square = dx * dx + dy * dy;
            if (point.id % 5 == 0) continue;
            ++rays;
            ++ties;
            ++perImage[seen.image + 1];
            squares += square;
        }
        // Counts points rather than rays. A tie point with no ray left goes into folds[0], and one
        // with a single ray into folds[1], but neither is among the points seen twice.
        if (point.id % 10 == 0) ++controls;
        if (point.id % 5 != 0) {
            ++points;
            ++folds[rays];
            seenTwice += rays > 1;
        }
    }
    EXPECT_EQ(json["nInputImages"], images);
    EXPECT_EQ(json["nAdjustedImages"], images - 1);
    EXPECT_EQ(json["nTiePoints"], ties);
    EXPECT_EQ(json["nSolutionPoints"], seenTwice);
    EXPECT_EQ(json["nControlPoints"], controls);
    EXPECT_NEAR(json["dResolution"], 0.2, 0.01);  // lengths are metres on the ground
    EXPECT_EQ(json["m_dMettersPerUnit_SRS"], 1);
    EXPECT_EQ(json["ControlID_Flags"].size(), static_cast<size_t>(controls)) << "all can be compared";
    for (const Json& point : json["ControlID_Flags"]) EXPECT_EQ(point["Flag"], false) << point;
    // Each observation has an x and a y residual, so the sum of squares is divided by twice their
    // number.
    EXPECT_NEAR(json["dOverallRMS"], std::sqrt(squares / ties / 2), 1e-12);
    // The divisor is the redundancy: two values for each observation, less three unknowns for each
    // point seen and six for each adjusted image. With 100 observations of 20 points in 7 images
    // it would be 200 - 3 * (20 + 14) = 98.
    EXPECT_NEAR(json["dSigmaNaught"], std::sqrt(squares / (2 * ties - 3 * (points - folds[0] + 2 * (images - 1)))),
                1e-12);
    for (size_t rays = 0; rays < json["nFolds"].size(); ++rays)
        EXPECT_EQ(json["nFolds"][rays]["Fold"], folds[static_cast<int>(rays)]) << rays;
    EXPECT_NEAR(json["m_GCPAverageX"], -0.3, 1e-6);
    EXPECT_NEAR(json["m_GCPRMSEY"], 0.1, 1e-6);
    // The survey repeats z unchanged, so heights that are compared differ by exactly 0. A report
    // without such heights may say null.
    EXPECT_TRUE(json["m_GCPRMSEZ"].is_null() || json["m_GCPRMSEZ"] == 0.0);
    EXPECT_NEAR(json["Max_dX"], 4, 1e-6);  // as far as the instruments were wrong
    EXPECT_NEAR(json["Average_dY"], -3, 1e-6);
    EXPECT_EQ(json["ImageID_Names"][2]["Name"], awkward);
    // The lists for single images run parallel to the list of ids, whatever its order, so each
    // value is looked up by the id at the same index.
    for (size_t i = 0; i < json["AdjustedImageIDs"].size(); ++i) {
        const int image = json["AdjustedImageIDs"][i]["ImageID"];
        EXPECT_EQ(json["dImageRMS"][i]["RMS"], errorOf(image));
        EXPECT_EQ(json["nEachImageTiePoints"][i]["nTiePoints"], perImage[image]);
    }
    Ref<ITable> positions;
    check(newFolderWorkspace(path("scratch"))->OpenTable(Bstr("AdjustedPositions"), positions.out()));
    // Just one of the eight images is left without an adjusted position.
    EXPECT_EQ(tableBehind(positions.get()).count({.where = "CALIBRATED = 'Uncalibrated'"}), 1);

    const std::string page = written("a.html", "scratch");
    std::map<std::string, std::vector<std::string>> byFirst;
    // Rows of four cells are collected by their first cell, here the id of an image. emplace keeps
    // the first row with an id, so later tables of the same width can't replace it.
    for (const auto& row : rowsOf(page))
        if (row.size() == 4 && !row[0].empty()) byFirst.emplace(row[0], row);
    EXPECT_EQ(byFirst["3"],
              (std::vector<std::string>{"3", "a&lt;b &amp; \"c\"&gt;.tif", numberText(perImage[3]), "0.30"}));
    EXPECT_EQ(byFirst["7"][3], "0.70");
    size_t compared = 0;
    for (const auto& row : rowsOf(page))
        if (const size_t slash = row.size() == 7 ? row[5].find(" / ") : std::string::npos; slash != std::string::npos) {
            EXPECT_LE(std::stoi(row[5]), std::stoi(row[5].substr(slash + 3))) << "used of those measured";
            ++compared;
        }
    // Without this the loop would pass on a page that has no such rows.
    EXPECT_GT(compared, 3u);
    for (const Json& point : json["CheckID_AdjCoords"]) EXPECT_NE(point["ID"], lostPoint);
    // The page is valid UTF-8 in any case.
    EXPECT_NE(page.find("Project Name: &lt;City&gt; &amp; \"m\uFFFDre\"<"), std::string::npos);
    EXPECT_EQ(std::ranges::count(page, '\0'), 0);
    for (const char* figure : {"Positions", "Matches", "GCPs", "Overlap"})
        EXPECT_TRUE(fileExists(path("scratch/" + std::string(figure) + ".png"))) << figure;
    EXPECT_EQ(readFile(path("index.html")), "mine");
    // A second report with the same scratch folder must not take away the figures that the first
    // page refers to.
    written("b.json", "scratch");
    EXPECT_TRUE(fileExists(path("scratch/GCPs.png"))) << "the page shows it";
}

// Heights of photos are in metres, like the photos' map. A report on a map in feet has all lengths in feet.
TEST_F(ReportTest, TellsHeightsAsItsMapCounts) {
    // The comma makes adjust() run before the report is written. This report in metres is the
    // measure for those in feet.
    const Json metres = (adjust(), parseJson(written("m.json")));
    const SpatialReference feet = SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs");
    for (const int heights : {0, 5703}) {  // without a vertical reference, and above the sea in metres
        SCOPED_TRACE(heights);
        const std::string folder = path("feet" + std::to_string(heights));
        std::filesystem::create_directories(folder);
        // The tables stay as adjust() filled them. Only the catalog is new, so its cameras have to
        // be moved to their true places again.
        city_ = writeTestCatalog(folder, images, displacedCamera, feet.withVertical(heights));
        for (const CatalogImage& image : CatalogImages(city_.get())) {
            const auto dataset = image.dataset();
            ASSERT_TRUE(applyAdjustment(dataset.get(), {.xform = testCamera(image.id - 1).query<IGeodataXform>()}));
            check(dataset.query<IMemberDatasets>()->Save());
        }
        const Json told = parseJson(written("ft.json"));
        // The position is one text of three numbers, and the height is what follows the last
        // comma.
        const auto height = [](const Json& report) {
            const std::string place = report["ID_AdjustedImagePositions"][0]["xyz"];
            return std::stod(place.substr(place.rfind(',') + 1));
        };
        // A foot is 0.3048 m, so a height of 304.8 m must be told as 1000. The result has to be
        // the same with and without a vertical reference.
        EXPECT_NEAR(height(told), height(metres) / 0.3048, 1e-4);
        EXPECT_NEAR(told["m_GCPRMSEY"], 0.1 / 0.3048, 1e-5);
        EXPECT_NEAR(told["max_std_X"], 0.3 / 0.3048, 1e-5);
        const auto& [from, to] =
            std::pair(metres["ControlID_AdjCoords"][0]["Coords"], told["ControlID_AdjCoords"][0]["Coords"]);
        EXPECT_NEAR(to["z"], from["z"].get<double>() / 0.3048, 1e-4);
        // 0.02 / 0.3048 is 0.0656 and 0.05 / 0.3048 is 0.1640, each rounded to three places.
        const std::string accuracies = "0.066; 0.164";  // of 0.02 and 0.05 m
        EXPECT_NE(written("ft.html").find(accuracies), std::string::npos);
    }
}

// A figure that can't be made is missing, and the page stays whole. A report that can't be written is a failure,
// and the old file stays.
TEST_F(ReportTest, BearsWhatIsMissing) {
    adjust();
    const auto object = create<IAdjustmentReport>(classes::AdjustmentReport);
    // The scratch folder was never made, so no figure can be saved there, and still the report
    // succeeds.
    ASSERT_EQ(report(*object, path("first.html"), path("nowhere"), solution_.get()), S_OK);
    rowsOf(readFile(path("first.html")));
    Ref<IErrorInfo> story;
    Bstr lack;
    // Must come right after the report, as the error information belongs to the thread and
    // fetching it clears it. S_OK here means that a successful call left a message about what is
    // missing.
    ASSERT_EQ(GetErrorInfo(0, story.out()), S_OK);
    check(story->GetDescription(lack.out()));
    for (const std::string figure : {"Positions.png", "Overlap.png"}) {
        EXPECT_NE(lack.str().find(figure), std::string::npos);
        EXPECT_NE(readFile(path("first.html")).find(figure + " couldn't be made: "), std::string::npos);
    }
    EXPECT_EQ(report(*object, path("first.html"), path("nowhere"), nullptr), E_INVALIDARG);
    EXPECT_TRUE(fileExists(path("first.html")));
    // The folder of the target doesn't exist. Any negative HRESULT is a failure, so the exact code
    // is left open.
    EXPECT_LT(report(*object, path("none/a.html"), path("nowhere"), solution_.get()), 0);

    // Earlier reports of the same object don't matter.
    tableBehind(points_.get()).remove({.where = "Type = 2 OR Type = 3"});
    tableBehind(survey_.get()).remove(Query());
    ASSERT_EQ(report(*object, path("again.skyjson"), path("nowhere"), solution_.get()), S_OK);
    // The object that has reported before must write the same bytes as a new one. This also holds
    // the text to be independent of the file's name.
    EXPECT_EQ(readFile(path("again.skyjson")), written("new.skyjson", "nowhere"));

    // Two plain rasters, which weren't taken by a frame camera.
    const auto rasters = newStringArray(std::vector{path("left.tif"), path("right.tif")});
    for (int i = 0; i < 2; ++i) {
        const OwnedPlane plane(50, 50, PT_U8);
        std::memset(plane.plane().pixels, 9, plane.plane().size());
        plane.plane().mask.fill(0, plane.plane().size(), true);
        // With 50 columns of 0.5 each raster is 25 wide, so the second starts at 410025, where the
        // first ends.
        const NewRaster shape{.columns = 50,
                              .rows = 50,
                              .transform = std::array{410000.0 + 25 * i, 0.5, 0.0, 5200000.0, 0.0, -0.5},
                              .reference = testMap(),
                              .hasHoles = false};
        RasterWriter writer(valuesOf(rasters.get())[static_cast<size_t>(i)], formatNamed("TIFF"), shape);
        writer.write(0, 0, {{plane.plane()}});
        writer.finish();
    }
    city_ = create<IMosaicDataset>(classes::MosaicDataset);
    check(city_.query<IMosaicDatasetEdit>()->CreateOf(Bstr(path("Map.qmd")), newReference(testMap()).get(),
                                                      rasters.get(), nullptr, nullptr, nullptr));
    // The solution still has rows for eight images, while this catalog holds two.
    const Json plain = parseJson(written("plain.json"));
    EXPECT_EQ(plain["sAdjustmentType"], "Satellite");
    EXPECT_EQ(plain["nAdjustedImages"], 1);  // the second found no place
    // Residuals of images that lie in a map are lengths there.
    EXPECT_EQ(plain["dImageRMS"][0]["RMS"], errorOf(plain["AdjustedImageIDs"][0]["ImageID"]) / 0.5);
    EXPECT_TRUE(plain["ID_AdjustedImagePositionsSR"]["sr"].is_null());
    rowsOf(written("plain.html"));

    // Some programs go by the endings of the files.
    replaceFile(path("program"),
                "#!/bin/sh\n[ \"${1##*.} ${2##*.}\" = \"html pdf\" ] && echo '%PDF' | cat - \"$1\" > \"$2\"\n", 0755);
    ::setenv("VEXA_Raster_PdfProgram", path("program").c_str(), 1);
    // The script copies the page behind a %PDF line, and only if its arguments end in html and
    // pdf. Finding the page's end in the result shows that the program was given all of it.
    EXPECT_NE(written("a.pdf", "nowhere").find("</html>"), std::string::npos);
    ::setenv("VEXA_Raster_PdfProgram", "false", 1);
    // The command false always exits with an error. The report must then fail and leave no file
    // behind.
    EXPECT_EQ(report(*object, path("b.pdf"), path("nowhere"), solution_.get()), E_FAIL);
    ::unsetenv("VEXA_Raster_PdfProgram");
    EXPECT_FALSE(fileExists(path("b.pdf")));
}

// Cameras with all kinds of lenses are exported as computer vision describes them.
TEST_F(ReportTest, ExportsCameras) {
    const auto cameraOf = [](int image) {
        const auto camera = testCamera(image);
        if (image == 3) {  // in a frame of its own: east, north and up
            const auto [x, y, z] = TestBlock::cameraOf(image).centre;
            const Projection way(testMap(), SpatialReference::fromCode(4326));
            const Coord at = way.apply(Coord{x, y}), up = way.apply(Coord{x, y + 100});
            // The angle between grid north and true north, from a step of 100 m along the grid. A
            // degree of longitude is shorter than one of latitude by the cosine of the latitude,
            // hence the factor.
            const double turn = std::atan2((up.x - at.x) * std::cos(at.y * std::numbers::pi / 180), up.y - at.y);
            const auto frame = create<ILSRXform>(classes::LSRXform);
            check(frame->putref_PerspectiveCenter(
                newPoint(at, z, newReference(SpatialReference::fromCode(4326)).get()).get()));
            check(camera->putref_LSR(frame.get()));
            // The frame has its origin at the camera, so the position within it is zero.
            check(camera->putref_SensorPosition(newPoint({0, 0}, 0.0).get()));
            check(camera->putref_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()));
            Rotation m = TestBlock::cameraOf(image).rotation;
            for (size_t row = 0; row < 9; row += 3) {
                // Both values are read before either is overwritten. Each row is turned from the
                // grid's axes to true east and north, and its third value stays. If grid north
                // pointed due east, c = 0 and s = 1 would turn (1, 0) into (0, -1): grid east
                // would then be true south.
                const double east = m[row], north = m[row + 1], c = std::cos(turn), s = std::sin(turn);
                m[row] = c * east + s * north;
                m[row + 1] = c * north - s * east;
            }
            check(camera->put_ExteriorOrientation(Variant(std::vector<double>(m.begin(), m.end()))));
        }
        const std::vector<double> terms{image > 0 ? 0.01 : 0, 4e-9, -1e-16, 0, 3e-7, -2e-7};
        check(camera->put_KonradyParameters(Variant(terms)));
        check(camera->put_Konrady(VARIANT_TRUE));
        // One camera describes its distortion in the other direction, so that the export has to
        // handle both.
        check(camera->put_DistortionDirection(image == 2 ? 0 : 1));
        check(camera->putref_PrincipalPoint(newPoint({12, -9}).get()));
        return camera;
    };
    // Far from the middle of this zone its north is 3.5 degrees off.
    const SpatialReference map = SpatialReference::fromCode(32632);
    city_ = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IStringArray> refused, reasons;
    check(city_.query<IMosaicDatasetEdit>()->CreateOf(Bstr(path("Far.qmd")), newReference(map).get(),
                                                      newStringArray(writeTestPhotos(path(""), 4, cameraOf)).get(),
                                                      nullptr, refused.out(), reasons.out()));
    // A photo that the catalog refuses fails the test with its reason, instead of only upsetting
    // the counts further down.
    for (const std::string& reason : valuesOf(reasons.get())) ADD_FAILURE() << reason;
    const Job job({}, newPropertySet(), nullptr);
    exportOrientations(job, city_.get(), nullptr, path("a.txt"), {.extension = "jpg", .prefix = "img_"}, false);
    EXPECT_EQ(readFile(path("image_list.txt")), "img_1.jpg\nimg_2.jpg\nimg_3.jpg\nimg_4.jpg\n");
    std::istringstream text(readFile(path("a.txt")));
    // Skips the heading, which ends with an empty line.
    for (std::string line; std::getline(text, line) && !line.empty();) {}
    std::string name;
    int image = 0;
    // The order of reading is the file's format: size, camera matrix, radial terms, tangential
    // terms, centre and rotation. A value that can't be read ends the loop early, which the count
    // of images afterwards reveals.
    for (int columns = 0, rows = 0; text >> name >> columns >> rows; ++image) {
        std::array<double, 9> k{}, m{};
        std::array<double, 3> radial{}, centre{};
        std::array<double, 2> p{};
        for (double& value : k) text >> value;
        for (double& value : radial) text >> value;
        for (double& value : p) text >> value;
        for (double& value : centre) text >> value;
        for (double& value : m) text >> value;
        // The ground points must be in the same map as the exported centre, as the two are
        // subtracted below. For the camera with a frame of its own that is the catalog's map.
        const SensorView view(CatalogImages(city_.get())[static_cast<size_t>(image)].dataset().get(),
                              image == 3 ? map : testMap());
        for (const double column : {10.0, 320.0, 630.0})
            for (const double row : {10.0, 240.0, 470.0}) {
                // Goes from a pixel to the ground at height 290 with the library's own model, and
                // back with the exported numbers alone. The nine pixels reach close to the edges,
                // where distortion is strongest.
                std::vector<WKSPointZ> ground{{column, row, 290}};
                view.toMap(ground);
                // z is declared before x and y because both divide by it. With radial terms 0.1,
                // 0, 0 and r2 = 0.04, s is 1.004.
                const double dx = ground[0].x - centre[0], dy = ground[0].y - centre[1], dz = 290 - centre[2],
                             z = m[6] * dx + m[7] * dy + m[8] * dz, x = (m[0] * dx + m[1] * dy + m[2] * dz) / z,
                             y = (m[3] * dx + m[4] * dy + m[5] * dz) / z, r2 = x * x + y * y,
                             s = 1 + r2 * (radial[0] + r2 * (radial[1] + r2 * radial[2])),
                             u = x * s + 2 * p[0] * x * y + p[1] * (r2 + 2 * x * x),
                             v = y * s + p[0] * (r2 + 2 * y * y) + 2 * p[1] * x * y;
                EXPECT_NEAR(k[0] * u + k[1] * v + k[2], column, 0.05) << image;
                EXPECT_NEAR(k[3] * u + k[4] * v + k[5], row, 0.05) << image;
            }
    }
    EXPECT_EQ(image, 4);

    exportOrientations(job, city_.get(), newQueryFilter("OBJECTID = 2").get(), path("a.csv"), {}, true);
    const std::string table = readFile(path("a.csv"));
    // The filter leaves one image, so everything after the heading is a single row and must have
    // as many commas as the heading.
    EXPECT_EQ(std::ranges::count(table.substr(0, table.find('\n')), ','),
              std::ranges::count(table.substr(table.find('\n')), ','));
    EXPECT_NE(table.find("1,Test 3.5000mm, 3535.000000, 5.00, 0, 0, 0.0000e+00 "), std::string::npos) << table;

    exportSensorModels(job, city_.get(), nullptr, path("a.json"), {.folder = "D:\\out", .prefix = "img_"});
    const Json models = parseJson(readFile(path("a.json")));
    // Has to be fatal, since the next line reads the fourth element.
    ASSERT_EQ(models["Images"].size(), 4u);
    // No extension was given, so the name ends with the id, and the folder is joined to it with a
    // backslash.
    EXPECT_EQ(models["Images"][3]["SensorModel"]["Image Path"], "D:\\out\\img_4");
}

}  // namespace
}  // namespace vexa

/*
 * Exercises the tie point collection through its COM interfaces, together with
 * computeControlPoints, which fills a table from a survey. Most tests feed in matches between
 * pairs of images or load rows from a table, save the result into a new in-memory table and
 * compare the rows that come back. Counts of rows carry much of the proof, as one point gives one
 * row for each image that sees it, and ground points have rows with image 0. Within a test the
 * same collection is used again, so settings such as the tolerance and the next id carry over from
 * step to step unless they are set anew.
 */
#include <vexa/image_points.h>

#include "platform/com/attach.h"
#include "platform/core/scratch.h"
#include "platform/core/test_persisted.h"
#include "platform/tables/objects.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/tie_points/matched_image.h"
#include "registration/tie_points/operations.h"

namespace vexa {
namespace {

// At namespace scope it is built before the first test runs and outlives each fixture, whose
// collection is created through COM.
const Attached attached;

// The test framework builds a new fixture for each test, so each one starts with its own empty
// collection. Within a test, state builds up from one add to the next.
class TiePointCollectionTest : public testing::Test {
protected:
    Ref<ITable> newPoints() const { return newTestTable(RegistrationTable::tiePoints); }
    // Adds a single match, seen at a in image from and at b in image to. A lower score counts as
    // better in these tests. The method can be const because it changes the object behind points,
    // not the reference.
    void add(int32_t from, Coord a, int32_t to, Coord b, double score = 1) const {
        PairMatches pair{from, to, {}};
        const auto row = [&](Coord at) {
            // Derives the feature id from the place, so that the same place gives the same id and
            // the places used here differ: {10, 10} gives 1010 and {10, 11} gives 1011.
            const int32_t id = static_cast<int32_t>(at.x * 100 + at.y);
            return PointRow{
                .place = {at.x, at.y, 5}, .v1 = at.x, .v2 = -at.y, .score = score, .scale = 2, .feature = id};
        };
        pair.matches.push_back({row(a), row(b)});
        check(points->AddMatchPoints(newMatchPoints(pair, testMap()).get()));
    }
    // Sorting by OBJECTID gives the rows in the order in which they were written, which the tests
    // rely on when they compare by index.
    std::vector<PointRow> saved(const Ref<ITable>& table) const {
        check(points->SaveTo(table.get()));
        return PointTable(table.get()).allRecords({.orderBy = "OBJECTID"});
    }
    const Ref<ITiePointOperation4> points = create<ITiePointOperation4>(classes::TiePointCollection);
};

TEST_F(TiePointCollectionTest, JoinsWhatImagesShowAtOnePlace) {
    check(points->put_Tolerance(0.5));
    add(1, {10, 10}, 2, {10, 11});
    // The place is 0.2 away from {10, 11}, within the tolerance of 0.5, so images 1, 2 and 3 come
    // to share one point.
    add(2, {10.2, 11}, 3, {10, 12}, 0.25);  // image 2 sees the same point again
    add(1, {30, 30}, 2, {30, 31});
    add(1, {30.1, 30}, 2, {40, 31});  // image 2 shows the point at two places, which excludes it
    add(1, {50, 10}, 2, {50, 11}, 0.5);

    const auto table = newPoints();
    // A row that is there before the save makes numbering go on at 42. It also stays as row 0,
    // which is why the expected indexes below start at 1.
    PointTable(table.get()).insert({.image = 1, .point = 41});
    const std::vector<PointRow> rows = saved(table);
    // One row was there before, three come from the point in images 1, 2 and 3, and two from the
    // point at x = 50. The point at x = 30 adds none.
    ASSERT_EQ(rows.size(), 6u);
    // Each entry holds row index, point, image and rays. The excluded point still uses up an id,
    // so numbers go from 42 to 44.
    for (const auto& [index, point, image, rays] :
         {std::array{1, 42, 1, 3}, {2, 42, 2, 3}, {3, 42, 3, 3}, {4, 44, 1, 2}, {5, 44, 2, 2}}) {
        const PointRow& row = rows[static_cast<size_t>(index)];
        EXPECT_EQ(row.point, point);
        EXPECT_EQ(row.image, image);
        EXPECT_EQ(row.rays, rays);
        EXPECT_EQ(row.type, tiePoint);
    }

    // The point that most images see comes first, then the best one.
    check(points->SelectByGrid(newEnvelope({0, 0, 100, 100}).get(), 1, 1, 1));
    // A grid of a single cell keeps one point. The one seen by three images wins over the one seen
    // by two, although the latter has a match with a score of 0.5, hence three rows.
    EXPECT_EQ(saved(newPoints()).size(), 3u);
    check(points->put_UseSurfacePoint(VARIANT_TRUE));
    EXPECT_EQ(saved(newPoints()).back().status, 2);
    // A grid without cells in one direction is refused.
    EXPECT_EQ(points->SelectByGrid(newEnvelope({0, 0, 100, 100}).get(), 0, 1, 1), E_INVALIDARG);
    checkPersisted(points, false);

    // Points that are added later aren't taken for those that were excluded or not selected.
    check(points->put_UseSurfacePoint(VARIANT_FALSE));
    check(points.query<ITiePointCollection>()->RemoveAll());
    // The places are 10 apart, far beyond the tolerance, so five matches give five points with two
    // rows each. Some lie near places used before, and would be missing if the earlier exclusion
    // or selection still had an effect.
    for (int i = 0; i < 5; ++i) add(1, {10.0 * i, 10}, 2, {10.0 * i, 11});
    EXPECT_EQ(saved(newPoints()).size(), 10u);

    // A better sighting takes the place of the first one, where the image then shows nothing any more.
    check(points.query<ITiePointCollection>()->RemoveAll());
    add(1, {10, 10}, 2, {10, 11});
    // Image 2 shows the point again 0.4 away, within the tolerance, and the score of 0.5 beats 1.
    // Its place moves from 10 to 10.4.
    add(1, {10, 10}, 2, {10.4, 11}, 0.5);
    // 9.7 is 0.3 from the old place but 0.7 from the new one, so this starts a second point. Two
    // points with two rows each give 4. If the old place still counted, all would join into one
    // point with 3 rows.
    add(2, {9.7, 11}, 3, {9.7, 12});
    EXPECT_EQ(saved(newPoints()).size(), 4u);

    // A new tolerance counts from the next matches on.
    check(points.query<ITiePointCollection>()->RemoveAll());
    add(1, {10, 10}, 2, {10, 11});
    check(points->put_Tolerance(0.1));
    // 10.3 is 0.3 away from the first place, which the old tolerance of 0.5 would join. Image 2
    // would then show the point at both 10 and 20, the point would be excluded, and no rows would
    // be left.
    add(1, {10.3, 10}, 2, {20, 11});
    EXPECT_EQ(saved(newPoints()).size(), 4u);
}

TEST_F(TiePointCollectionTest, WritesAllTracksOrNone) {
    // The option is found among others and in lower case, while another test writes it as
    // FeatureGraph.
    check(points->put_Options(Bstr("a;featuregraph=1;b")));
    // Saving to null means the table given by SetTable, and none has been set yet.
    EXPECT_EQ(points->SaveTo(nullptr), E_PENDING);
    const auto table = newPoints();
    check(points->SetTable(table.get()));
    for (int i = 0; i < 600; ++i) add(1, {i * 1.0, 10}, 2, {i * 1.0, 11});
    // Ids for 600 points don't fit between this start and the largest 32 bit number. Finish has to
    // fail without leaving the first rows in the table, as the count of 0 below shows.
    check(points->put_NextPointID(INT32_MAX - 500));
    EXPECT_TRUE(failed(points->Finish()));
    EXPECT_EQ(PointTable(table.get()).table().count(), 0);
    // The failed run kept its points, so a lower start is enough to write them all: 600 points
    // with two rows each, with ids from 7 to 606.
    check(points->put_NextPointID(7));
    check(points->Finish());
    EXPECT_EQ(PointTable(table.get()).table().count(), 1200);
    add(1, {1, 10}, 2, {1, 11});  // a second run counts on from the first
    check(points->Finish());
    // The 600 points took the ids up to 606, so the one added afterwards gets 607, although its
    // place was used in the first run too.
    EXPECT_EQ(PointTable(table.get()).allRecords(ofPoint(607)).size(), 2u);
    // Neither sighting sets a feature id.
    const PairMatches nameless{1, 2, {{{.place = {1, 1, 5}}, {.place = {1, 2, 5}}}}};
    EXPECT_EQ(points->AddMatchPoints(newMatchPoints(nameless, testMap()).get()), E_INVALIDARG) << "all would be one";
}

TEST_F(TiePointCollectionTest, LoadsPointsWithTheirGround) {
    const auto source = newPoints();
    PointTable rows(source.get());
    // Each of the three points gets a ground row with image 0 and three photo rows, which makes
    // 12. The heights in the places are 0, and the real one is in the Scale field.
    for (const int32_t point : {3, 7, 12}) {
        rows.insert({.image = 0,
                     .point = point,
                     .type = controlPoint,
                     .place = {1.0 * point, 5, 0},
                     .scale = 120.5,
                     .tag = "mark"});
        for (int32_t image = 1; image < 4; ++image)
            rows.insert({.image = image, .point = point, .place = {1.0 * point, 5, 0}, .v1 = 10, .v2 = -20});
    }
    // Has no ground row, so it shows which options load points that aren't control points.
    rows.insert({.image = 2, .point = 50, .place = {1, 1, 1}});
    // Clears the collection first, so that each count comes from one load alone. The names Scale
    // and Tag tell which fields hold the height and the tag.
    const auto load = [&](const char* options, const char* where) {
        check(points->Clear());
        check(points->put_Options(Bstr(options)));
        check(points->LoadFrom(source.get(), newQueryFilter(where).get(), Bstr("Scale"), Bstr("Tag"), nullptr));
        return saved(newPoints());
    };
    EXPECT_EQ(load("ALL", "").size(), 13u);
    // Three points with images 0, 1 and 2 give 9 rows. Point 50 also passes the filter but has no
    // ground row, and would make it 10.
    EXPECT_EQ(load("GCPSET", "ImageID < 3").size(), 9u);
    // Takes the ground rows without the photos: points 7 and 12 remain, as 3 fails the filter and
    // 50 isn't a control point.
    const std::vector<PointRow> ground = load("GCP", "PointID > 3");
    ASSERT_EQ(ground.size(), 2u);
    EXPECT_EQ(ground[0].place.z, 120.5);  // the height that the field tells, in place of none
    EXPECT_EQ(ground[0].type, controlPoint);
    EXPECT_EQ(ground[0].tag, "mark");

    const auto target = newPoints();
    computeControlPoints(Job({}, newPropertySet(), nullptr), target.get(),
                         {source.get(), newQueryFilter("PointID = 7").get(), Bstr("Scale"), Bstr("Tag")});
    const std::vector<PointRow> copied = PointTable(target.get()).allRecords({});
    // The ground row and the three photo rows of point 7. The first one is the ground row, since
    // it was inserted first.
    ASSERT_EQ(copied.size(), 4u);
    EXPECT_EQ(copied[0].place.z, 120.5);
    EXPECT_EQ(copied[0].tag, "mark");
}

// The photos are in two neighbouring zones, the table is in degrees.
TEST_F(TiePointCollectionTest, BringsEachImageFromItsOwnMap) {
    // The place lies just east of 12 degrees, where UTM zones 32 and 33 meet, so both maps can
    // show it but with very different coordinates. Reading one image in the map of the other would
    // move its point far away.
    const SpatialReference other = SpatialReference::fromCode(32632), degrees = SpatialReference::fromCode(4326);
    const Coord place{12.001, 46.5}, here = Projection(degrees, testMap()).apply(place),
                                     there = Projection(degrees, other).apply(place);
    // Both ways of joining matches have to bring the places into the reference of the table.
    for (const char* options : {"ALL", "FeatureGraph"}) {
        const auto pointAt = [&](Coord at, const SpatialReference& map) {
            const auto point = create<IImageFeaturePoint2>(classes::ImageFeaturePoint);
            check(point->putref_Location(newPoint(at, 300, newReference(map).get()).get()));
            // Both sightings have the same feature id, but in different images, so they remain two
            // rows.
            check(point->put_FeaturePointID(4));
            return point;
        };
        const auto match = create<IImageMatchPoint>(classes::ImageMatchPoint);
        check(match->putref_From(pointAt(here, testMap()).get()));
        check(match->putref_To(pointAt(there, other).get()));
        const auto matches = create<IImageMatchPoints>(classes::ImageMatchPoints);
        check(matches->put_FromImageID(1));
        check(matches->put_ToImageID(2));
        check(matches->Add(match.get()));

        const auto table =
            createRegistrationTable(RegistrationTable::tiePoints, newWorkspace(Database::inMemory()).get(), "Points",
                                    newReference(degrees).get());
        check(points->put_Options(Bstr(options)));
        // The second round uses the same collection, so the next id and the table are set anew.
        check(points->put_NextPointID(0));
        check(points->SetTable(table.get()));
        check(points->AddMatchPoints(matches.get()));
        // With a table set, null is accepted here. Finish follows, and the two rows expected below
        // show that nothing is written twice.
        check(points->SaveTo(nullptr));
        check(points->Finish());
        const std::vector<PointRow> rows = PointTable(table.get()).allRecords();
        ASSERT_EQ(rows.size(), 2u);
        for (const PointRow& row : rows) {
            // 1e-7 degrees are about a centimetre on the ground.
            EXPECT_NEAR(row.place.x, place.x, 1e-7);
            EXPECT_NEAR(row.place.y, place.y, 1e-7);
        }
    }
}

// A survey is a table of points with any fields, here in feet. Some have texts where tie points have numbers.
TEST_F(TiePointCollectionTest, LoadsAnySurvey) {
    constexpr double foot = 0.3048;
    // The first survey has no ids at all, and its Type is a text. The second has the columns of
    // tie points, but PointID holds names.
    const std::vector<Field> plain{{"Name"}, {"Type"}}, named{{"ImageID", FieldType::integer}, {"PointID"}};
    for (const std::vector<Field>& fields : {plain, named}) {
        const bool isPlain = fields == plain;
        Table survey = Database::inMemory().createTable(
            "Survey",
            {.fields = fields,
             .shape = ShapeKind::point,
             .hasZ = true,
             .reference = isPlain ? SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs")
                                  : testMap()});
        const double unit = isPlain ? foot : 1;
        for (const char* name : {"P1", "P2", "P3"}) {
            // Divides by the unit, so that both surveys describe the same place in metres: a
            // height of 300 m is stored as about 984.25 ft.
            Shape place = pointShape({410000 / unit, 5200000 / unit});
            place.z = {300 / unit};
            survey.insert({.values = isPlain ? std::vector<Value>{name, "nail"} : std::vector<Value>{int64_t{0}, name},
                           .shape = place});
        }
        const auto target = newPoints();
        computeControlPoints(Job({}, newPropertySet(), nullptr), target.get(), {newTable(survey).get()});
        std::set<int32_t> ids;
        for (const PointRow& row : PointTable(target.get()).allRecords()) {
            ids.insert(row.point);
            EXPECT_EQ(row.type, controlPoint);
            EXPECT_NEAR(row.place.x, 410000, 1e-3);
            // The height has to be converted along with x and y, otherwise it would stay near 984.
            EXPECT_NEAR(row.place.z, 300, 1e-6);
        }
        // Three different ids show that the points weren't merged, although they all lie at one
        // place and their names aren't numbers.
        EXPECT_EQ(ids.size(), 3u);
    }
}

// Ids go on from table to table. Names stand for the same points in all of them, such as those of a survey on the ground
// and in photos.
TEST_F(TiePointCollectionTest, LoadsSurveysOneAfterTheOther) {
    // Loads a new survey without emptying the collection, so ids and names from earlier loads
    // still count. All points share one place, so that nothing but ids and names can tell them
    // apart.
    const auto load = [&](const std::vector<Field>& fields, const std::vector<std::vector<Value>>& rows) {
        Table survey = Database::inMemory().createTable(
            "Survey", {.fields = fields, .shape = ShapeKind::point, .reference = testMap()});
        for (const std::vector<Value>& values : rows)
            survey.insert({.values = values, .shape = pointShape({410000, 5200000})});
        check(points->LoadFrom(newTable(survey).get(), nullptr, nullptr, nullptr, nullptr));
    };
    const std::vector<Field> named{{"ImageID", FieldType::integer}, {"PointID"}},
        imported{{"ImageID", FieldType::integer}, {"PointID"}, {"Type"}},
        numbered{{"ImageID", FieldType::integer}, {"PointID", FieldType::integer}, {"Type", FieldType::integer}};
    const int64_t ground = 0, photo = 7;
    load(numbered, {{ground, int64_t{4}, {}}, {photo, int64_t{4}, {}}});
    load({}, {{}, {}});
    load(named, {{ground, "A"}, {ground, "B"}});
    load({}, {{}});
    load(named, {{photo, "B"}, {photo, "C"}});
    // Tables that were imported from text files have numbers as texts, also among names.
    load(imported, {{ground, "101", ""}, {ground, "2023071501", ""}, {ground, "A", ""}});
    load(imported, {{photo, "101", ""}, {photo, "2023071501", ""}});
    std::vector<std::pair<int32_t, int32_t>> loaded;
    check(points->put_NextPointID(0));
    // A point that was loaded as 4 is saved as 5 here, so one is taken off to compare with the
    // numbers in the surveys.
    for (const PointRow& row : saved(newPoints())) loaded.emplace_back(row.point - 1, row.type);
    // In the order of loading: rows without names go on from 4 with 5 and 6, then A and B get 102
    // and 103, and the next row without a name gets 104. B in the photo is 103 again, while C is
    // new and gets 105. The text 101 keeps its number, 2023071501 gets 106, and A is still 102.
    // Image 0 makes a control point, image 7 a tie point.
    EXPECT_EQ(loaded, (std::vector<std::pair<int32_t, int32_t>>{{4, controlPoint},
                                                                {4, tiePoint},
                                                                {5, controlPoint},
                                                                {6, controlPoint},
                                                                {102, controlPoint},
                                                                {103, controlPoint},
                                                                {104, controlPoint},
                                                                {103, tiePoint},
                                                                {105, tiePoint},
                                                                {101, controlPoint},
                                                                {106, controlPoint},
                                                                {102, controlPoint},
                                                                {101, tiePoint},
                                                                {106, tiePoint}}));
}

// One point lies far away from the others, and heights are still as exact as the raster.
TEST_F(TiePointCollectionTest, TakesHeightsFromTheRasterItself) {
    constexpr int32_t size = 200;
    const OwnedPlane hills(size, size, PT_F32);
    const auto heights = hills.plane().as<float>();
    heights.mask.setAll();
    // A wave that repeats after about 38 columns and rises by at most 5 per column. Heights read
    // from a coarser copy of the raster would miss it by more than the 0.5 allowed below.
    const auto heightAt = [](double column) { return 100 + 30 * std::sin(column / 6); };
    for (int32_t row = 0; row < size; ++row)
        for (int32_t column = 0; column < size; ++column)
            heights.at(column, row) = static_cast<float>(heightAt(column));
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    Table survey =
        Database::inMemory().createTable("Survey", {.shape = ShapeKind::point, .hasZ = true, .reference = degrees});
    // The first two lie in the middle of columns 50 and 120, the third about 400 km to the east,
    // outside the raster. It stretches the extent of the survey far beyond the 200 columns.
    for (const double x : {410050.5, 410120.5, 810000.0}) {
        Shape place = pointShape(Projection(testMap(), degrees).apply(Coord{x, 5200100}));
        place.z = {0};
        survey.insert({.values = {}, .shape = place});
    }
    // The geoid isn't added to heights that count from the ellipsoid already.
    for (const int32_t vertical : {0, SpatialReference::ellipsoidalHeights}) {
        // Declared before the raster, so it is destroyed after the reference to it has been given
        // up.
        ScratchFileHelper scratch;
        const auto elevation = writeTestMap(scratch.add(temporaryPath(GetUniqueName("hills_"), "tif")),
                                            {.left = 410000, .top = 5200200, .columns = size, .rows = size},
                                            hills.plane(), testMap().withVertical(vertical));
        const Ref<IPropertySet> arguments = newPropertySet();
        const Ref<ITable> target = newPoints();
        // The correction is asked for just when the raster has ellipsoidal heights. Both rounds
        // expect the same heights, so it must have no effect there.
        setProperty(arguments.get(), "CorrectGeoid", vertical != 0);
        computeControlPoints(Job({}, arguments, nullptr), target.get(),
                             {newTable(survey).get(), nullptr, nullptr, nullptr, elevation.query<IUnknown>().get()});
        const std::vector<PointRow> points = PointTable(target.get()).allRecords({.orderBy = "PointID"});
        ASSERT_EQ(points.size(), 3u);
        EXPECT_NEAR(points[0].place.z, heightAt(50), 0.5);
        EXPECT_NEAR(points[1].place.z, heightAt(120), 0.5);
        // A point outside the raster is kept and gets NaN, not the 0 that the survey had.
        EXPECT_TRUE(std::isnan(points[2].place.z));
    }
}

}  // namespace
}  // namespace vexa

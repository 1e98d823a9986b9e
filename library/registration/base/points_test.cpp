/*
 * Builds the objects for features, matches, tie points and ground points, and checks what remains
 * of them after storing, comparing, reading from JSON and saving in tables. Two helpers make
 * single points with fixed values, which the tests then put into pairs, collections and ground
 * points. The tests on tables read JSON into a collection, save it, and read the rows back as
 * PointRow records, so they cover the whole path from text to table. The tests make the objects
 * and tables they need themselves, and none relies on what another left behind.
 */
#include <vexa/image_points.h>

#include "matching/feature_set.h"
#include "platform/core/containers.h"
#include "platform/core/in_order.h"
#include "platform/core/json.h"
#include "platform/core/scratch.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "registration/base/test_photos.h"

#include <nlohmann/json.hpp>

#include <cfloat>

namespace vexa {
namespace {

// Gives every property a value other than zero, so that one lost in storing can't pass for a
// default. Only the place and the signature vary between calls; the id is 12 for all, so features
// from here can't be told apart by it.
Ref<IImageFeaturePoint2> featurePoint(double x, double y, std::vector<uint8_t> signature = {1, 2, 3}) {
    const auto point = create<IImageFeaturePoint2>(classes::ImageFeaturePoint);
    check(point->putref_Location(newPoint({x, y}, 7).get()));
    check(point->put_Signature(Variant(signature)));
    // These differ from the location on purpose: the place (10, 20) gets the image coordinates (5,
    // -10), so mixing up the two pairs would show.
    check(point->PutImageCoords(x / 2, -y / 2));
    check(point->put_FeaturePointID(12));
    check(point->put_Scale(2.5));
    return point;
}

// Sets neither a number nor a tolerance. The test of sameness relies on that, as it sets both step
// by step.
Ref<ITiePoint3> tiePoint(int32_t image, double x, double y) {
    const auto point = create<ITiePoint3>(classes::TiePoint);
    check(point->put_ImageID(image));
    check(point->putref_Location(newPoint({x, y}, 3).get()));
    return point;
}

// Stores single points as well as the objects that hold them, so that nested objects must come
// back too: a match within its collection, and a ground point with its reference and the places
// where it was seen.
TEST(ImagePoints, AllRecordsAreStored) {
    const auto match = create<IImageMatchPoint>(classes::ImageMatchPoint);
    match->putref_From(featurePoint(10, 20).get());
    match->putref_To(featurePoint(11, 21).get());
    match->put_Score(0.25);
    // The two image ids differ, as do the two ends of the match, so an exchange of from and to
    // doesn't go unnoticed.
    const auto matches = create<IImageMatchPoints>(classes::ImageMatchPoints);
    matches->put_FromImageID(4);
    matches->put_ToImageID(5);
    check(matches->Add(match.get()));

    const auto features = create<IImageFeaturePoints>(classes::ImageFeaturePoints);
    features->put_ImageID(9);
    check(features->putref_Extent(newEnvelope({0, 0, 100, 50}).get()));
    check(features->Add(featurePoint(10, 20).get()));

    const auto ground = create<IGCPSet>(classes::GCPSet);
    ground->put_PointID(3);
    check(ground->putref_GCP(
        newPoint({500000, 5000000}, 120, newReference(SpatialReference::fromCode(32633)).get()).get()));
    const auto seen = create<IArray>(classes::Array);
    check(seen->Add(tiePoint(7, 100, 200).get()));
    check(ground->putref_ImagePoints(seen.get()));

    // JSON holds less than streams: no signatures and image coordinates of features, and no heights of points in
    // images.
    checkPersisted(featurePoint(1, 2), false);
    checkPersisted(match, false);
    checkPersisted(matches, false);
    checkPersisted(features, false);
    checkPersisted(tiePoint(7, 1, 2));
    checkPersisted(ground, false);
}

// Features of an extraction are counted at once, become points when somebody asks for one, and never appear twice.
TEST(ImagePoints, FeaturesOfAnExtractionBecomePointsOnce) {
    // The extent of 100 by 50 units and the cell size of 0.5 are set before the features, which
    // know only columns and rows. Together they turn pixels into places.
    const auto points = create<IImageFeaturePoints>(classes::ImageFeaturePoints);
    check(points->putref_Extent(newEnvelope({1000, 2000, 1100, 2050}).get()));
    check(points->put_CellSize(newPnt(0.5, 0.5).get()));
    auto set = std::make_unique<FeatureSet>();
    *set = {"SIFT", {{5, 10, 20, 0, 1.5f}, {6, 30, 40, 0, 2}}, 2, {1, 2, 3, 4}};
    // The release gives up the test's ownership of the set, so `set` is null from here on and must
    // not be used again.
    check(points.query<IImageFeatures>()->putref_NativeFeatures(set.release()));

    int32_t count = 0;
    // Counting comes before any element is asked for, so it has to work on the extraction itself.
    check(points->get_Count(&count));
    EXPECT_EQ(count, 2);
    Ref<IImageFeaturePoint> second;
    ASSERT_EQ(points->get_Element(1, second.out()), S_OK);
    Ref<IPoint> place;
    double x = 0, y = 0;
    check(second->get_Location(place.out()));
    check(place->QueryCoords(&x, &y));
    // Pixel coordinates mean the middle of a pixel, hence the half. Column 30 gives 1000 + 15.25 =
    // 1015.25. Rows lead down from the top edge at 2050, so row 40 gives 2050 - 20.25 = 2029.75.
    EXPECT_EQ(x, 1000 + 30.5 * 0.5);
    EXPECT_EQ(y, 2050 - 40.5 * 0.5);
    Variant signature;
    check(second->get_Signature(signature.out()));
    // The signatures of all features lie in one row of bytes, two for each feature. The second
    // feature therefore owns bytes 3 and 4.
    EXPECT_EQ(signature.list<uint8_t>(), (std::vector<uint8_t>{3, 4}));

    // By now a feature has become a point. Had the extraction been kept beside the points,
    // removing one would still leave a count of 2 or bring the feature back.
    check(points->Remove(0));
    ASSERT_EQ(points->get_Element(0, second.out()), S_OK);
    check(points->get_Count(&count));
    EXPECT_EQ(count, 1);
    int32_t columns = 0, rows = 0;
    // The size in pixels outlasts the removal. It agrees with the extent divided by the cell size:
    // 100 / 0.5 = 200 columns and 50 / 0.5 = 100 rows.
    EXPECT_EQ(points.query<IImageFeatures>()->QueryPixelSize(&columns, &rows), S_OK);
    EXPECT_EQ(columns, 200);
    EXPECT_EQ(rows, 100);
}

// The points a and b are 0.3 apart in one image: too far without a tolerance, near enough with
// 0.5. With the tolerance back at 0, only the equal number can make them the same. The third point
// has that number too but lies in another image, and so stays different.
TEST(TiePoints, AreTheSameByPlaceOrByNumber) {
    const auto a = tiePoint(1, 10, 10), b = tiePoint(1, 10.3, 10), other = tiePoint(2, 10, 10);
    EXPECT_EQ(a->IsSamePoint(b.get()), S_FALSE);
    a->put_Tolerance(0.5);
    EXPECT_EQ(a->IsSamePoint(b.get()), S_OK);
    a->put_Tolerance(0);
    a->put_PointID(4);
    b->put_PointID(4);
    other->put_PointID(4);
    EXPECT_EQ(a->IsSamePoint(b.get()), S_OK);
    EXPECT_EQ(a->IsSamePoint(other.get()), S_FALSE);
}

// Names the class itself, so the text may leave out its "type"; what comes back has it.
std::string jsonAgain(std::string_view text) { return toJson(fromJson(text, "GCPSet").get()); }

TEST(GroundPoints, TellInJsonWhatTheyWereGiven) {
    EXPECT_EQ(toJson(create<IGCPSet>(classes::GCPSet).get()), R"({"type":"GCPSet","pointID":0})");
    // A label with photos is split up, and put together again.
    const auto tagged = create<IGCPSet>(classes::GCPSet);
    check(tagged->put_Tag(Bstr(R"({"label":"church","photos":[1,2]})")));
    const std::string text = toJson(tagged.get());
    EXPECT_EQ(text, R"({"type":"GCPSet","pointID":0,"tag":"church","photos":[1,2]})");
    EXPECT_EQ(jsonAgain(text), text);
    EXPECT_EQ(toJson(copyOf(tagged).get()), text);
    // So many open brackets would be too deep for a reader that calls itself for each level. The
    // tag has to come out as one plain string, with its "photos" left inside.
    const std::string deep = R"({"photos":)" + std::string(400000, '[') + std::string(400000, ']') + "}";
    check(tagged->put_Tag(Bstr(deep)));
    EXPECT_EQ(textIn(parseJson(toJson(tagged.get())), "tag"), deep) << "it isn't taken apart";

    // Places in images may be given in the image's own space alone, or in both spaces.
    const char* seen =
        R"({"type":"GCPSet","pointID":1,"imagePointSpatialReference":{"ics":"","topup":false},"imagePoints":)"
        R"([{"imageID":3,"x":5.0,"y":-6.0,"u":5.0,"v":-6.0,"score":-1.0}]})";
    // Without a reference for the image points, u and v serve as x and y as well. The result also
    // shows what is filled in: an empty "ics", "topup" as false and a score of -1.
    EXPECT_EQ(jsonAgain(R"({"pointID":1,"imagePoints":[{"imageID":3,"u":5.0,"v":-6.0}]})"), seen);
    EXPECT_NE(
        jsonAgain(R"({"imagePointSpatialReference":{"ics":"","topup":0},"imagePoints":[]})").find(R"("topup":true)"),
        std::string::npos);  // only what is no is no
    // An image id of 0 is refused here; in tables of points it marks a place on the ground.
    EXPECT_ANY_THROW(fromJson(R"({"imagePoints":[{"imageID":0,"u":5,"v":-6}]})", "GCPSet"));
    // Once a reference is given, u and v alone no longer do: x and y must be there, too.
    EXPECT_ANY_THROW(
        fromJson(R"({"imagePointSpatialReference":{"ics":""},"imagePoints":[{"imageID":3,"u":5,"v":-6}]})", "GCPSet"));
}

// Keys match in any letter case, yet a misspelt key is no error: the call succeeds and leaves a
// note about it.
TEST(GroundPoints, OfFilesCountInAnyLetters) {
    const auto points = create<IGCPSets>(classes::GCPSets);
    ASSERT_EQ(points->FromJSON(Bstr(R"([{"PointID":7,"X":1,"y":2,"ZAccuracy":0.1,"zAcuracy":3,)"
                                    R"("ImagePoints":[{"ImageID":3,"U":5,"v":-6}]}])")),
              S_OK);
    Ref<IErrorInfo> story;
    Bstr ignored;
    // The note must be fetched before other calls can replace it. Fetching also clears it for this
    // thread.
    ASSERT_EQ(GetErrorInfo(0, story.out()), S_OK);
    check(story->GetDescription(ignored.out()));
    EXPECT_EQ(ignored.str(), "Not known, and so not read: \"zAcuracy\".");
    Ref<IGCPSet> point;
    double xy = 0, z = 0;
    int32_t id = 0;
    Ref<IArray> seen;
    check(points->get_Element(0, point.out()));
    check(point->get_Accuracy(&xy, &z));
    check(point->get_PointID(&id));
    check(point->get_ImagePoints(seen.out()));
    EXPECT_EQ(id, 7);
    // The value comes from "ZAccuracy"; the 3 under the misspelt key has left no trace.
    EXPECT_EQ(z, 0.1);
    EXPECT_EQ(objectsOf<ITiePoint3>(seen.get()).size(), 1u);
}

// The foot and the top of a mast lie on one another. Their places in photos are in another reference than the table.
TEST(GroundPoints, ReplaceThemselvesInTheirTable) {
    const auto table = newTestTable(RegistrationTable::tiePoints);
    const auto points = create<IGCPSets>(classes::GCPSets);
    check(points->FromJSON(Bstr(R"([{"pointID":1,"x":500000,"y":0,"z":10,"spatialReference":{"code":32633},)"
                                R"("imagePointSpatialReference":{"code":4326},)"
                                R"("imagePoints":[{"imageID":3,"x":15,"y":0}]},)"
                                R"({"pointID":2,"x":500000,"y":0,"z":20,"spatialReference":"EPSG:32633"}])")));
    // Saving twice must end in the same three rows: point 1 on the ground, point 1 in image 3, and
    // point 2 on the ground.
    for (int time = 0; time < 2; ++time) check(points->SaveToTable(table.get()));
    const std::vector<PointRow> rows = PointTable(table.get()).allRecords({.orderBy = "PointID"});
    ASSERT_EQ(rows.size(), 3u);
    EXPECT_EQ(rows[2].point, 2);
    EXPECT_EQ(rows[2].place.z, 20);
    // The row of the image is included: longitude 15 on the equator is the central meridian of UTM
    // zone 33, where x is 500000. An unconverted place would still have 15.
    for (const PointRow& row : rows) EXPECT_NEAR(row.place.x, 500000, 1e-3);

    // As a longitude in degrees, 500000 has no counterpart in the table's reference.
    check(points->FromJSON(Bstr(R"([{"x":500000,"y":0,"spatialReference":{"code":4326}}])")));
    EXPECT_EQ(points->SaveToTable(table.get()), E_INVALIDARG) << "it would lose its place";
}

// All collections claim the id 1 but are different points, 10 units apart. Unlike a collection
// that is saved again, they must not replace one another.
TEST(GroundPoints, SavedAtOnceGetIdsOfTheirOwn) {
    ScratchFileHelper scratch;
    const std::string path = scratch.add(temporaryPath(GetUniqueName("points_"), "gpkg"));
    // The table has to exist before the runs start, as they only open it by its name.
    newTestTable(RegistrationTable::tiePoints, "Points", newWorkspace(Database::ofThread(path, Database::create)));
    constexpr size_t count = 40;
    inOrder(
        count, 8,
        [&](size_t i) {
            const auto points = create<IGCPSets>(classes::GCPSets);
            check(points->FromJSON(Bstr(R"([{"pointID":1,"x":)" + std::to_string(i * 10) + R"(,"y":0}])")));
            // Each run opens the table for itself, so that none uses a table object of another.
            check(points->SaveToTable(newTable(Database::ofThread(path).table("Points")).get()));
            return 0;
        },
        [](size_t, int) {});
    std::set<int32_t> ids;
    for (const PointRow& row : PointTable(Database::ofThread(path).table("Points")).allRecords()) ids.insert(row.point);
    // A set drops repeated ids, so 40 remain only if no two runs chose the same and no run
    // overwrote the rows of another.
    EXPECT_EQ(ids.size(), count);
}

}  // namespace
}  // namespace vexa

/*
 * Exercises geometry and reference objects through the interfaces that hosts call, and turns the
 * results back into plain shapes and boxes to compare them. The tests build their inputs with the
 * `new...` functions or `create`, act on them through queried interfaces, and read the outcome
 * with `shapeOf`, `boxOf` or `systemOf`. They cover saving, projecting, taking apart and
 * combining, JSON, measuring, image spaces and longitudes that wrap around. `ImageSpace` stands in
 * for the reference of an image, so that projecting into cells can be tested without a raster.
 * Expected numbers come mostly from simple geometry, such as the middle meridian of a UTM zone or
 * a square of 10 by 10.
 */
#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

// Empty and unknown objects are saved next to filled ones, because a form that handles just the
// filled ones would break documents that hold the others.
TEST(GeometryObjects, PersistInEveryForm) {
    const Ref<ISpatialReference> utm = newReference(SpatialReference::fromCode(32633, 5773));
    checkPersisted(utm);
    checkPersisted(newReference(SpatialReference()));
    checkPersisted(newPoint({1, 2}, utm.get()));
    checkPersisted(newEnvelope({1, 2, 3, 4}, utm.get()));
    checkPersisted(newEnvelope({}));
    Shape shape = polygonOf({0, 0, 10, 10});
    const Coord hole[] = {{2, 2}, {4, 2}, {4, 4}};
    shape.addPart(hole);
    // The heights are assigned after the hole was added, as there must be one for each point,
    // including those of the hole.
    shape.z.assign(shape.points.size(), 7);
    const Ref<IGeometry> polygon = newGeometry(shape, utm.get());
    checkPersisted(polygon);
    // Compares the loaded shape itself, with its hole and heights, in addition to what
    // `checkPersisted` looks at.
    EXPECT_EQ(shapeOf(LoadObject<IGeometry>([&] {
                          const auto memory = newMemoryStream();
                          SaveObject(polygon.get(), memory.get());
                          // Saving leaves the stream's position behind the written bytes, so
                          // loading has to start from the beginning again.
                          memory->Seek(0, IStream::FromStart, nullptr);
                          return memory;
                      }()
                                                .get())
                          .get()),
              shape);
    const auto bag = create<IGeometryCollection>(classes::GeometryBag);
    bag->AddGeometry(polygon.get());
    checkPersisted(bag);
    checkPersisted(create<IPlanarAffine>(classes::PlanarAffine));
    checkPersisted(create<IPlanarProjective>(classes::PlanarProjective));
    const auto list = create<IGeometryArray>(classes::GeometryArray);
    list->Add(polygon.get());
    checkPersisted(list);
    const auto chosen = newTransformation(DatumTransformation::fromCode(1311));
    checkPersisted(chosen);
    const auto set = create<IGeoTransformationOperationSet>(classes::TransformationSet);
    set->Set(TransformForward, chosen.get());
    checkPersisted(set);
}

// Some systems can't be restored from their code alone: a planet that isn't in the registry, and a datum shift defined
// in the text.
TEST(GeometryObjects, KeepSystemsThatTheirCodeDoesNotTell) {
    const std::string mars = R"(GEOGCRS["Mars",DATUM["Mars",ELLIPSOID["Mars",3396190,169.894447223612]],)"
                             R"(CS[ellipsoidal,2],AXIS["latitude",north],AXIS["longitude",east],)"
                             R"(ANGLEUNIT["degree",0.0174532925199433],ID["IAU",49900,2015]])",
                      shifted = R"(GEOGCS["DHDN",DATUM["Deutsches_Hauptdreiecksnetz",)"
                                R"(SPHEROID["Bessel 1841",6377397.155,299.1528128],TOWGS84[600,70,400,0,0,0,0]],)"
                                R"(PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433],AUTHORITY["EPSG","4314"]])";
    for (const std::string& text : {shifted, mars}) {
        const SpatialReference system = SpatialReference::fromText(text);
        // Both texts carry a code, 4314 and 49900. Without one the test would miss its point,
        // which is that a code being there must not lead to saving the code alone.
        ASSERT_NE(system.code(), 0);
        const auto memory = newMemoryStream();
        SaveObject(newReference(system).get(), memory.get());
        memory->Seek(0, IStream::FromStart, nullptr);
        EXPECT_TRUE(systemOf(LoadObject<ISpatialReference>(memory.get()).get()) == system) << text;
    }
}

TEST(GeometryObjects, ProjectEachOther) {
    const Ref<ISpatialReference> degrees = newReference(SpatialReference::fromCode(4326)),
                                 utm = newReference(SpatialReference::fromCode(32633));
    const Ref<IEnvelope> area = newEnvelope({14, 50, 16, 51}, degrees.get());
    // An x of 500000 is the middle meridian of zone 33, 15 degrees east, and the y is about 50.5
    // degrees north. The point is thus inside the area, but only after a projection, since the
    // plain numbers are far outside of 14 to 16.
    const Ref<IPoint> inside = newPoint({500000, 5600000}, utm.get());
    VARIANT_BOOL contains = 0;
    EXPECT_EQ(area.query<IRelationalOperator>()->Contains(inside.get(), &contains), S_OK);
    EXPECT_TRUE(contains);
    ASSERT_EQ(area->Project(utm.get()), S_OK);
    // A degree of longitude is about 71.7 km at 50 degrees north and shorter at 51. The western
    // end of the southern edge therefore sets the minimum, at about 500000 - 71700 = 428300.
    EXPECT_NEAR(boxOf(area.get()).xMin, 428000, 1000);
    EXPECT_TRUE(area.query<IUnknown>());

    // References can have longitudes from 0 to 360.
    const Ref<ISpatialReference> east = newReference(SpatialReference::fromCode(4326));
    // With the range starting at 0, the longitude -10 has to come out as -10 + 360 = 350. The
    // tolerance leaves room for a small shift between the two datums.
    east->put_LeftLongitude(0);
    const Ref<IPoint> west = newPoint({-10, 5}, newReference(SpatialReference::fromCode(4269)).get());
    ASSERT_EQ(west->Project(east.get()), S_OK);
    double x = 0, y = 0;
    west->QueryCoords(&x, &y);
    EXPECT_NEAR(x, 350, 1e-4);
    EXPECT_EQ(newPoint({1, 1})->Project(utm.get()), E_FAIL) << "without a reference there is no way to project";
}

// Callers tell the kind of an object by the interfaces it answers to, so a query for the wrong
// kind must give null. An interface too many would mislead them just as one too few.
TEST(GeometryObjects, TellTheirKind) {
    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    Ref<ISpatialReference> reference;
    ASSERT_EQ(factory->CreateFromCode(2263, reference.out()), S_OK);
    EXPECT_TRUE(reference.query<IProjectedCoordinateSystem>());
    EXPECT_FALSE(reference.query<IGeographicCoordinateSystem>());
    EXPECT_FALSE(reference.query<IUnknownCoordinateSystem>());
    ASSERT_EQ(factory->CreateUnknown(reference.out()), S_OK);
    EXPECT_TRUE(reference.query<IUnknownCoordinateSystem>());
    EXPECT_EQ(factory->CreateFromCode(-5, reference.out()), E_INVALIDARG);
    Ref<ISpatialReference> high, degrees;  // `high` can't be used, as the grid of its geoid isn't installed
    ASSERT_EQ(factory->CreateFromText(Bstr("EPSG:4326+3855"), high.out()), S_OK);
    ASSERT_EQ(factory->CreateFromCode(4979, degrees.out()), S_OK);
    EXPECT_EQ(factory->ValidateTransformation(high.get(), degrees.get()), E_FAIL);

    const auto points = create<IPointCollectionZ>(classes::Multipoint);
    const WKSPointZ some[] = {{1, 2, 3}, {4, 5, 6}};
    ASSERT_EQ(points->AddPoints(2, some), S_OK);
    WKSPointZ back[2];
    // Two points from index 1 on would need an index 2, which two points don't have. The range is
    // refused as a whole, not cut to the one point that exists.
    EXPECT_EQ(points->QueryPoints(1, 2, back), E_INVALIDARG);
    ASSERT_EQ(points->QueryPoints(0, 2, back), S_OK);
    EXPECT_EQ(back[1].z, 6);
    EXPECT_FALSE(points.query<ICurve>());
}

// Takes a polygon with a hole apart into ring objects and puts it together again from them. Both
// rings are listed clockwise, yet the second must be told as interior, so the listed direction
// alone can't decide which ring is a hole.
TEST(GeometryObjects, ComeApartIntoRings) {
    const auto polygon = create<IPolygon>(classes::Polygon);
    const auto parts = polygon.query<IGeometryCollection>();
    const WKSPoint outer[] = {{0, 0}, {0, 10}, {10, 10}, {10, 0}}, inner[] = {{2, 2}, {2, 4}, {4, 4}, {4, 2}};
    polygon.query<ISegmentCollection>()->AddPart(4, outer);
    polygon.query<ISegmentCollection>()->AddPart(4, inner);
    // Gives the rings heights, so that taking the polygon apart is tested with them as well.
    makeZAware(polygon.get(), -9999);
    int32_t count = 0;
    ASSERT_EQ(parts->get_GeometryCount(&count), S_OK);
    ASSERT_EQ(count, 2);
    const auto whole = create<IPolygon>(classes::Polygon);
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGeometry> ring;
        ASSERT_EQ(parts->get_Geometry(i, ring.out()), S_OK);
        vexaGeometryType type{};
        VARIANT_BOOL exterior = 0;
        ring->get_GeometryType(&type);
        ring.query<IRing>()->get_IsExterior(&exterior);
        EXPECT_EQ(type, GeometryRing);
        EXPECT_EQ(exterior != 0, i == 0);
        checkPersisted(ring);
        // Copies the ring's points to another ring, as callers do.
        std::vector<WKSPoint> points(5);
        ASSERT_EQ(ring.query<IPointCollection>()->QueryPoints(0, 5, points.data()), S_OK);
        const auto filled = create<IPointCollection>(classes::Ring);
        ASSERT_EQ(filled->AddPoints(5, points.data()), S_OK);
        // Only the points are compared, as `WKSPoint` has no height and the copied ring therefore
        // lacks those of the original.
        EXPECT_EQ(shapeOf(filled.query<IGeometry>().get()).points, shapeOf(ring.get()).points);
        ASSERT_EQ(whole.query<IGeometryCollection>()->AddGeometry(ring.get()), S_OK);
    }
    EXPECT_EQ(shapeOf(whole.get()), shapeOf(polygon.get()));
    // The indices of two rings are 0 and 1, so 2 is the first that must be refused.
    EXPECT_EQ(parts->get_Geometry(2, Ref<IGeometry>().out()), E_INVALIDARG);

    // A ring that is filled point by point is closed automatically.
    const auto open = create<IPointCollection>(classes::Polygon);
    ASSERT_EQ(open->SetPoints(4, outer), S_OK);
    VARIANT_BOOL contains = 0;
    // The point (9, 1) lies below the diagonal from (0, 0) to (10, 10), in the half that the
    // fourth corner adds. The length of 40 further down includes the closing edge; the three
    // listed edges alone would give 30.
    EXPECT_EQ(open.query<IRelationalOperator>()->Contains(newPoint({9, 1}).get(), &contains), S_OK);
    EXPECT_TRUE(contains);
    double length = 0;
    open.query<ICurve>()->get_Length(&length);
    EXPECT_EQ(length, 40);
    const WKSPointZ triangle[] = {{0, 0, 7}, {0, 10, 8}, {10, 0, 9}};
    // `SetPoints` replaces the square instead of adding to it. The ring then has four heights, 7,
    // 8, 9 and 7, since the closing point takes over the height of the first one as well.
    ASSERT_EQ(open.query<IPointCollectionZ>()->SetPoints(3, triangle), S_OK);
    Ref<IGeometry> ring;
    ASSERT_EQ(open.query<IGeometryCollection>()->get_Geometry(0, ring.out()), S_OK);
    EXPECT_EQ(shapeOf(ring.get()).z, (std::vector<double>{7, 8, 9, 7}));
    // Each corner of the triangle is farther than 1 from the line through the other two, so
    // generalizing may not drop any, and the area stays 10 * 10 / 2 = 50.
    ASSERT_EQ(open.query<IPolycurve>()->Generalize(1), S_OK);
    EXPECT_EQ(areaOf(shapeOf(open.query<IGeometry>().get())), 50);

    // An operation that fails leaves the shape unchanged.
    const Shape before = shapeOf(whole.get());
    EXPECT_EQ(whole.query<IGeometryCollection>()->AddGeometry(
                  newGeometry({.kind = ShapeKind::line, .points = {{0, 0}, {1, 1}}, .parts = {0}}).get()),
              E_INVALIDARG);
    EXPECT_EQ(shapeOf(whole.get()), before);
}

// The member can't be brought into the bag's reference. The question whether the bag is empty must
// then fail, because answering "empty" would hide the member from the caller.
TEST(GeometryObjects, TellOfBagsThatCannotBePutTogether) {
    const auto bag = create<IGeometryCollection>(classes::GeometryBag);
    const Ref<IGeometry> geometry = bag.query<IGeometry>();
    geometry->putref_SpatialReference(newReference(SpatialReference::fromCode(4979)).get());
    const SpatialReference high = SpatialReference::fromCode(4326, 3855);  // the grid of its geoid isn't installed
    bag->AddGeometry(newPoint({1, 2}, newReference(high).get()).get());
    VARIANT_BOOL empty = 0;
    EXPECT_EQ(geometry->get_IsEmpty(&empty), E_FAIL);
}

// Sends a bag with an area and a line through rotating, projecting and clipping. Code that reduces
// the bag to a single shape would lose the line, so the envelope and the kinds of the members are
// checked.
TEST(GeometryObjects, BagsKeepTheirLinesWhenMoved) {
    const Ref<ISpatialReference> utm = newReference(SpatialReference::fromCode(32633));
    const auto bag = create<IGeometryCollection>(classes::GeometryBag);
    bag.query<IGeometry>()->putref_SpatialReference(utm.get());
    bag->AddGeometry(newGeometry(polygonOf({500000, 5600000, 500010, 5600010}), utm.get()).get());
    bag->AddGeometry(
        newGeometry({.kind = ShapeKind::line, .points = {{500020, 5600020}, {500030, 5600030}}, .parts = {0}},
                    utm.get())
            .get());
    Ref<IEnvelope> around;
    ASSERT_EQ(bag.query<IGeometry>()->get_Envelope(around.out()), S_OK);
    EXPECT_EQ(boxOf(around.get()), (Box2{500000, 5600000, 500030, 5600030}));
    // The angle is in radians and turns counterclockwise, unlike `Affine::turn`, which takes
    // degrees. The end of the line is 30 east and 30 north of the centre and goes to 30 west,
    // which gives 499970. The area alone would reach only 499990.
    ASSERT_EQ(bag.query<ITransform2D>()->Rotate(newPoint({500000, 5600000}).get(), std::numbers::pi / 2), S_OK);
    ASSERT_EQ(bag.query<IGeometry>()->get_Envelope(around.out()), S_OK);
    EXPECT_NEAR(boxOf(around.get()).xMin, 499970, 1e-6);
    ASSERT_EQ(bag.query<IGeometry>()->Project(newReference(SpatialReference::fromCode(32632)).get()), S_OK);
    ASSERT_EQ(bag.query<IGeometry>()->get_Envelope(around.out()), S_OK);
    EXPECT_GT(boxOf(around.get()).xMin, 900000) << "six degrees east of the next zone's middle";
    const auto toWorld = newTransformation(DatumTransformation::fromCode(1311));
    // Transformation 1311 leads from system 4230 to 4326. The bag is on the datum of 4326 and goes
    // to 4230, hence the reverse direction.
    ASSERT_EQ(bag.query<IGeometryEx>()->ProjectEx(newReference(SpatialReference::fromCode(4230)).get(),
                                                  TransformReverse, toWorld.get()),
              S_OK);
    // Neither this point nor the envelope below has a reference, so their numbers count as
    // degrees, the units that the bag has by now. The point is inside the envelope and has to
    // survive the clipping.
    ASSERT_EQ(bag->AddGeometry(newPoint({15, 50}).get()), S_OK);
    ASSERT_EQ(bag.query<ITopologicalOperator>()->Clip(newEnvelope({10, 40, 20, 60}).get()), S_OK);
    std::vector<vexaGeometryType> types(3);
    for (int32_t i = 0; i < 3; ++i) {
        Ref<IGeometry> member;
        ASSERT_EQ(bag->get_Geometry(i, member.out()), S_OK);
        check(member->get_GeometryType(&types[static_cast<size_t>(i)]));
    }
    // The members keep their kinds and the order in which they were added, since callers address
    // them by index.
    EXPECT_EQ(types, (std::vector{GeometryPolygon, GeometryPolyline, GeometryPoint}));
}

// Each geometry is written twice: without its reference, to compare the exact text, and with it,
// to read the geometry back. The text comparison also fixes the order of the keys and the decimals
// of whole numbers.
TEST(GeometryObjects, GoThroughPlainJson) {
    const auto converter = create<IGeometryJSONConverter>(classes::GeometryJSONConverter);
    const Ref<ISpatialReference> utm = newReference(SpatialReference::fromCode(32633));
    Shape hill = polygonOf({0, 0, 10, 10});
    // Five heights for four corners, as the closing point needs one too. They become the third
    // number of each point in the text.
    hill.z = {1, 2, 3, 4, 1};
    const std::tuple<Ref<IGeometry>, vexaGeometryType, const char*> all[] = {
        {newPoint({1, 2}, utm.get()), GeometryPoint, R"({"x":1.0,"y":2.0})"},
        {newGeometry({.kind = ShapeKind::multipoint, .points = {{1, 2}, {3, 4}}}, utm.get()), GeometryMultipoint,
         R"({"points":[[1.0,2.0],[3.0,4.0]]})"},
        {newGeometry({.kind = ShapeKind::line, .points = {{0, 0}, {1, 1}, {5, 5}, {6, 6}}, .parts = {0, 2}}, utm.get()),
         GeometryPolyline, R"({"paths":[[[0.0,0.0],[1.0,1.0]],[[5.0,5.0],[6.0,6.0]]]})"},
        {newGeometry(hill, utm.get()), GeometryPolygon,
         R"({"rings":[[[0.0,0.0,1.0],[0.0,10.0,2.0],[10.0,10.0,3.0],[10.0,0.0,4.0],[0.0,0.0,1.0]]]})"},
        {newEnvelope({0, 1, 2, 3}, utm.get()), GeometryEnvelope, R"({"xmin":0.0,"ymin":1.0,"xmax":2.0,"ymax":3.0})"}};
    for (const auto& [geometry, type, text] : all) {
        const auto json = create<IJSONObject>(classes::JSONObject);
        Bstr written;
        ASSERT_EQ(converter->WriteGeometry(geometry.get(), VARIANT_FALSE, json.get()), S_OK);
        json->ToString(written.out());
        EXPECT_EQ(written.str(), text);
        ASSERT_EQ(converter->WriteGeometry(geometry.get(), VARIANT_TRUE, json.get()), S_OK);
        Ref<IGeometry> back;
        Ref<ISpatialReference> reference;
        // No reference is passed for reading, so the code 32633 checked below can only have come
        // from the JSON.
        ASSERT_EQ(converter->ReadGeometry(json.get(), type, nullptr, back.out()), S_OK);
        EXPECT_EQ(shapeOf(back.get()), shapeOf(geometry.get())) << text;
        back->get_SpatialReference(reference.out());
        EXPECT_EQ(systemOf(reference.get()).code(), 32633);
    }
    // A hand-written text with an open ring, and texts that aren't polygons.
    const auto json = create<IJSONObject>(classes::JSONObject);
    Ref<IGeometry> read;
    // The text has no reference, and `utm` is passed instead. Only the last point has a height,
    // which must not make the reading fail. The closed triangle has an area of 4 * 4 / 2 = 8.
    json->ParseString(Bstr(R"({"rings":[[[0,0],[0,4],[4,4,7]]]})"));
    ASSERT_EQ(converter->ReadGeometry(json.get(), GeometryPolygon, utm.get(), read.out()), S_OK);
    EXPECT_EQ(areaOf(shapeOf(read.get())), 8) << "an open ring";
    for (const char* wrong :
         {"{}", R"({"rings":7})", R"({"rings":[[1,2]]})", R"({"rings":[[["a",2]]]})", R"({"x":1,"y":2})"}) {
        json->ParseString(Bstr(wrong));
        EXPECT_EQ(converter->ReadGeometry(json.get(), GeometryPolygon, nullptr, read.out()), E_INVALIDARG) << wrong;
    }
}

// The line runs from x = 5 to x = 20 and leaves the area at x = 10. The half inside is covered by
// the area, so a length of 10 remains. The area comes first whichever of the two starts the union.
TEST(GeometryObjects, KeepALineBesideAnArea) {
    const Ref<IGeometry> area = newGeometry(polygonOf({0, 0, 10, 10})),
                         line = newGeometry({.kind = ShapeKind::line, .points = {{5, 5}, {20, 5}}, .parts = {0}});
    for (const auto& [one, other] : {std::pair(area, line), std::pair(line, area)}) {
        Ref<IGeometry> both, part;
        ASSERT_EQ(one.query<ITopologicalOperator>()->Union(other.get(), both.out()), S_OK);
        const auto parts = both.query<IGeometryCollection>();
        ASSERT_TRUE(parts);
        parts->get_Geometry(0, part.out());
        EXPECT_EQ(areaOf(shapeOf(part.get())), 100);
        parts->get_Geometry(1, part.out());
        EXPECT_EQ(lengthOf(shapeOf(part.get())), 10);
    }
}

TEST(GeometryObjects, KnowWhichHeightsAreMissing) {
    const auto points = create<IPointCollection>(classes::Multipoint);
    const auto heights = points.query<IZAware>();
    // Comes before the points are added, so that the first one, which brings no height, counts as
    // a point whose height is missing.
    heights->put_ZAware(VARIANT_TRUE);
    const WKSPoint flat{1, 2};
    points->AddPoints(1, &flat);
    points->AddPoint(newPoint({3, 4}, 5).get());
    Ref<IEnvelope> around;
    double lowest = 0, highest = 0;
    ASSERT_EQ(points.query<IGeometry>()->get_Envelope(around.out()), S_OK);
    around->QueryZ(&lowest, &highest);
    // The envelope takes its heights from the points that have one. A missing height is
    // not-a-number and must not spread into the result.
    EXPECT_EQ(highest, 5);
    VARIANT_BOOL simple = VARIANT_TRUE;
    heights->get_ZSimple(&simple);
    EXPECT_FALSE(simple);
    // A point with a missing height is projected all the same, and the other heights are, too.
    const Ref<IGeometry> geometry = points.query<IGeometry>();
    geometry->putref_SpatialReference(newReference(SpatialReference::fromCode(4326, 5773)).get());
    ASSERT_EQ(
        geometry->Project(newReference(SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights)).get()),
        S_OK);
    WKSPointZ back[2];
    points.query<IPointCollectionZ>()->QueryPoints(0, 2, back);
    EXPECT_NEAR(back[0].x, 1, 1e-9);
    EXPECT_TRUE(std::isnan(back[0].z));
    // The height above the geoid becomes one above the ellipsoid. Results from 17 to 27 pass,
    // while a height that stayed at 5 fails.
    EXPECT_NEAR(back[1].z, 5 + 17, 5);
}

TEST(GeometryObjects, MeasureAlongTheGround) {
    const auto measure = create<IDistanceCalculator>(classes::DistanceCalculator);
    const auto reference = [](int code) { return newReference(SpatialReference::fromCode(code)); };
    const Ref<ISpatialReference> utm = reference(32633), degrees = reference(4326), paris = reference(4807),
                                 sphere = reference(4047);
    // Both points are on the meridian of 15 degrees, at 50 and about 51 degrees north, and have
    // different references, so measuring has to project one of them.
    const Ref<IPoint> from = newPoint({15, 50}, degrees.get()), to = newPoint({500000, 5649824}, utm.get());
    double distance = 0, azimuth = 0, back = 0;
    ASSERT_EQ(measure->GetDistance(degrees.get(), from.get(), to.get(), &distance), S_OK);
    EXPECT_NEAR(distance, 111239, 5);  // length of a degree of latitude
    // In a projected reference the distance is that on the map. UTM shrinks lengths on its middle
    // meridian by the factor 0.9996, about 44 m here, well above the tolerance of 5.
    ASSERT_EQ(measure->GetDistance(utm.get(), from.get(), to.get(), &distance), S_OK);
    EXPECT_NEAR(distance, 111239 * 0.9996, 5);
    ASSERT_EQ(measure->GetGeodesic(from.get(), to.get(), &distance, &azimuth, &back), S_OK);
    EXPECT_NEAR(azimuth, 0, 1e-4);
    Ref<IPoint> target;
    // Goes back south by the geodesic length that `GetGeodesic` just stored in `distance`, not by
    // the map distance from before. It must arrive at the first point, whose northing is
    // 5538630.7.
    ASSERT_EQ(measure->GetTarget(to.get(), 180, distance, target.out()), S_OK);
    double x = 0, y = 0;
    target->QueryCoords(&x, &y);
    EXPECT_NEAR(y, 5538630.7, 0.1) << "in metres, as its start";
    // Points without a reference are taken to be in the one passed along. One degree on the
    // equator of this sphere is its radius times pi / 180, about 111195 m.
    ASSERT_EQ(measure->GetDistance(sphere.get(), newPoint({0, 0}).get(), newPoint({1, 0}).get(), &distance), S_OK);
    EXPECT_NEAR(distance, 6371007 * 3.14159265 / 180, 0.01);
    // `GetGeodesic` takes no reference of its own, so a point without one can't be placed on the
    // ground.
    EXPECT_EQ(measure->GetGeodesic(newPoint({0, 0}).get(), from.get(), &distance, &azimuth, &back), E_INVALIDARG);

    paris.query<IGeographicCoordinateSystem>()->get_PrimeMeridian(&x);
    // The system with code 4807 measures in grads, yet its prime meridian is given in degrees east
    // of Greenwich.
    EXPECT_NEAR(x, 2.33722917, 1e-8);
    Ref<IEnvelope> area;
    ASSERT_EQ(utm.query<ISpatialReferenceRange>()->get_AreaOfUse(area.out()), S_OK);
    // The area of use is in degrees, although the system is in metres: zone 33 reaches from 12 to
    // 18 degrees east.
    EXPECT_EQ(boxOf(area.get()).xMin, 12);
    degrees->put_LeftLongitude(0);
    ASSERT_EQ(degrees.query<ISpatialReferenceRange>()->GetTurn(&x, &y), S_OK);
    EXPECT_EQ(y, 360);
    // A projected system has no longitudes that wrap around. That is an ordinary answer and no
    // error, hence S_FALSE.
    EXPECT_EQ(utm.query<ISpatialReferenceRange>()->GetTurn(&x, &y), S_FALSE);
    double width = 0.001, height = 0.001;
    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    // The sizes go in as degrees and come back as metres. The middle of the area is at 60 degrees
    // north, where the cosine is 0.5, so a cell becomes half as wide as it is high, about 56 by
    // 111 m.
    ASSERT_EQ(factory->ProjectCellSize(newEnvelope({14, 59, 16, 61}, degrees.get()).get(), utm.get(), &width, &height),
              S_OK);
    EXPECT_NEAR(width * 2, height, 0.5);
}

// The space of an image with 100 by 100 cells of a tenth of a degree, at 10 east, 50 north.
class ImageSpace final : public Object<ImageSpace, ILocalCoordinateSystem> {
public:
    Ref<ISpatialReference> map = newReference(SpatialReference::fromCode(4326));
    // Direction 0 leads from any reference into cells, any other value from cells to the map. The
    // way in projects to the map first, because the cells are defined in its degrees. The way out
    // ends in the map's reference, from where the caller can project further.
    HRESULT TransformGeometry(int32_t direction, IGeometry* geometry) override {
        if (direction == 0 && failed(geometry->Project(map.get()))) return E_FAIL;
        const auto cells = create<IPlanarAffine>(classes::PlanarAffine);
        // Moving has to come before scaling: (12, 51) becomes (2, 1) and then (20, 10). The same
        // matrix serves both directions, as `Transform` applies its inverse for the way out.
        cells->Move(-10, -50);
        cells->Scale(10, 10);
        geometry->putref_SpatialReference(direction == 0 ? this : map.get());
        return queryAs<ITransform2D>(geometry)->Transform(direction == 0 ? TransformForward : TransformReverse,
                                                          cells.get());
    }
    HRESULT get_MapSpatialReference(ISpatialReference** reference) override { return give(reference, map); }

    // The remaining methods fail, so projecting through this space can't depend on its name, code,
    // units or domain.
    HRESULT get_Name(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_FactoryCode(int32_t*) override { return E_NOTIMPL; }
    HRESULT get_VerticalCode(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_VerticalCode(int32_t) override { return E_NOTIMPL; }
    HRESULT ExportToText(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_UnitFactor(double*) override { return E_NOTIMPL; }
    HRESULT get_ZUnitFactor(double*) override { return E_NOTIMPL; }
    HRESULT GetDomain(double*, double*, double*, double*) override { return E_NOTIMPL; }
    HRESULT SetDomain(double, double, double, double) override { return E_NOTIMPL; }
    HRESULT get_Resolution(double*) override { return E_NOTIMPL; }
    HRESULT put_Resolution(double) override { return E_NOTIMPL; }
    HRESULT get_Tolerance(double*) override { return E_NOTIMPL; }
    HRESULT put_Tolerance(double) override { return E_NOTIMPL; }
    HRESULT get_LeftLongitude(double*) override { return E_NOTIMPL; }
    HRESULT put_LeftLongitude(double) override { return E_NOTIMPL; }
    HRESULT IsSame(ISpatialReference*, VARIANT_BOOL*) override { return E_NOTIMPL; }
};

TEST(GeometryObjects, AskImageSpacesForTheWay) {
    const Ref<ImageSpace> image = make<ImageSpace>();
    const Ref<ISpatialReference> utm = newReference(SpatialReference::fromCode(32632));
    const Ref<IPoint> place = newPoint({12, 51}, newReference(SpatialReference::fromCode(4326)).get());
    // The detour through UTM makes sure that the way into the image starts from a reference other
    // than the image's own map.
    ASSERT_EQ(place->Project(utm.get()), S_OK);
    ASSERT_EQ(place->Project(image.get()), S_OK);
    double x = 0, y = 0;
    place->QueryCoords(&x, &y);
    EXPECT_NEAR(x, 20, 1e-6);
    EXPECT_NEAR(y, 10, 1e-6);
    VARIANT_BOOL contains = 0;
    EXPECT_EQ(
        newEnvelope({11, 50, 13, 52}, image->map.get()).query<IRelationalOperator>()->Contains(place.get(), &contains),
        S_OK);
    EXPECT_TRUE(contains);
    // Leaves the image for a reference that isn't its map, which takes two steps: cells to
    // degrees, then degrees to UTM. The result is compared with a direct projection of the
    // starting point.
    ASSERT_EQ(place->Project(utm.get()), S_OK);
    place->QueryCoords(&x, &y);
    EXPECT_NEAR(x, Projection(SpatialReference::fromCode(4326), SpatialReference::fromCode(32632)).apply({12, 51}).x,
                1e-3);
    // Ten cells of a tenth of a degree are one degree, so the box from 0 to 10 ends at 10 + 1 = 11
    // degrees east.
    EXPECT_NEAR(boxIn(newEnvelope({0, 0, 10, 10}, image.get()).get(), image->map.get()).xMax, 11, 1e-9);
}

// Searches by area must find data on both sides of the date line, and in maps from 0 to 360.
TEST(GeometryObjects, AreasLieInEachTurnOfLongitudes) {
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    const Ref<ISpatialReference> reference = newReference(degrees);
    // The middle of zone 1 is at 177 degrees west. The area begins 400 km and ends 250 km west of
    // it, so it reaches from about 179.4 degrees east across the date line to 179.25 degrees west.
    const Ref<IEnvelope> islands = newEnvelope({100000, 0, 250000, 200000},
                                               newReference(SpatialReference::fromCode(32601)).get()),
                         west = newEnvelope({-70, 0, -60, 10}, reference.get());
    const auto holds = [&](const Ref<IEnvelope>& area, const Box2& whole, double longitude) {
        return std::ranges::any_of(boxesIn(area.get(), reference.get(), whole), [&](const Box2& box) {
            return box.contains({longitude, 1});
        });
    };
    const Box2 plain{-180, -90, 180, 90}, climate{0, -90, 360, 90};
    EXPECT_TRUE(holds(islands, plain, 179.8) && holds(islands, plain, -179.8) && holds(islands, climate, 180.2));
    // A box made from the smallest and largest longitude, without regard to the date line, would
    // span nearly the whole world and include 0.
    EXPECT_FALSE(holds(islands, plain, 0));
    // The longitude 295 is -65 + 360, in the middle of the area. In the plain map below, the copy
    // from 290 to 300 lies outside of the extent and must not be returned.
    EXPECT_TRUE(holds(west, climate, 295));
    EXPECT_EQ(boxesIn(west.get(), reference.get(), plain).size(), 1U);

    const Shape shape = polygonOf({-70, 0, -60, 10});
    EXPECT_EQ(extentOf(inTurnOf(climate, shape, degrees)).xMin, 290);
    EXPECT_EQ(extentOf(inTurnOf(plain, shape, degrees)).xMin, -70);
}

TEST(GeometryObjects, UseTheTransformationThatWasChosen) {
    const Ref<ISpatialReference> old = newReference(SpatialReference::fromCode(4230)),
                                 degrees = newReference(SpatialReference::fromCode(4326));
    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    Ref<IDatumTransformation> chosen, found;
    ASSERT_EQ(factory->CreateTransformation(1311, chosen.out()), S_OK);  // valid for the North Sea
    const auto set = create<IGeoTransformationOperationSet>(classes::TransformationSet);
    set->Set(TransformForward, chosen.get());
    vexaTransformDirection direction{};
    // The set was given the transformation for the way from 4230 to 4326. Asked for the opposite
    // way, it returns the same object and tells the direction in which to use it.
    ASSERT_EQ(set->Find(degrees.get(), old.get(), &direction, found.out()), S_OK);
    ASSERT_EQ(found, chosen);
    EXPECT_EQ(direction, TransformReverse);
    const Ref<IPoint> best = newPoint({10, 50}, degrees.get()), own = newPoint({10, 50}, degrees.get());
    ASSERT_EQ(best->Project(old.get()), S_OK);
    ASSERT_EQ(own.query<IGeometryEx>()->ProjectEx(old.get(), direction, found.get()), S_OK);
    double x1 = 0, x2 = 0, y = 0;
    best->QueryCoords(&x1, &y);
    own->QueryCoords(&x2, &y);
    // Both results must be close, as they describe the same shift, but not equal. Equal ones would
    // mean that `ProjectEx` ignored the chosen transformation. The check after them rules out that
    // no shift took place.
    EXPECT_NEAR(x1, x2, 1e-4);
    EXPECT_NE(x1, x2);
    EXPECT_GT(std::fabs(x2 - 10), 5e-4);
    ASSERT_EQ(own.query<IGeometryEx>()->ProjectEx(degrees.get(), TransformForward, found.get()), S_OK);
    own->QueryCoords(&x2, &y);
    EXPECT_NEAR(x2, 10, 1e-7);
    // Areas across the date line stay in one piece, and follow the reference's range of longitudes.
    const Ref<ISpatialReference> east = newReference(SpatialReference::fromCode(4230));
    east->put_LeftLongitude(0);
    const Ref<IGeometry> pacific =
        newGeometry(polygonOf({-2.01e7, 0, -1.99e7, 1e5}), newReference(SpatialReference::fromCode(3857)).get());
    ASSERT_EQ(pacific.query<IGeometryEx>()->ProjectEx(east.get(), direction, found.get()), S_OK);
    EXPECT_NEAR(extentOf(shapeOf(pacific.get())).xMin, 179.44, 0.01);
    EXPECT_NEAR(extentOf(shapeOf(pacific.get())).width(), 1.8, 0.01);
    // The set has nothing for this pair in either direction. That counts as success with a null
    // result, so callers have to look at the result and not just at the return value.
    ASSERT_EQ(set->Find(old.get(), newReference(SpatialReference::fromCode(4269)).get(), &direction, found.out()),
              S_OK);
    EXPECT_FALSE(found);
    EXPECT_EQ(factory->FindTransformation(newReference(SpatialReference::fromCode(4326, 3855)).get(),
                                          newReference(SpatialReference::fromCode(4979)).get(), nullptr, found.out()),
              E_FAIL);
}

}  // namespace
}  // namespace vexa

#include "platform/com/activation.h"
#include "platform/core/persisted_check.h"
#include "platform/geometry/objects.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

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
    shape.z.assign(shape.points.size(), 7);
    const Ref<IGeometry> polygon = newGeometry(shape, utm.get());
    checkPersisted(polygon);
    EXPECT_EQ(shapeOf(LoadObject<IGeometry>([&] {
                  const auto memory = newMemoryStream();
                  SaveObject(polygon.get(), memory.get());
                  memory->Seek(0, IStream::FromStart, nullptr);
                  return memory;
              }().get()).get()), shape);
    const auto bag = create<IGeometryCollection>(classes::GeometryBag);
    bag->AddGeometry(polygon.get());
    checkPersisted(bag);
    checkPersisted(create<IPlanarAffine>(classes::PlanarAffine));
}

TEST(GeometryObjects, ProjectEachOther) {
    const Ref<ISpatialReference> degrees = newReference(SpatialReference::fromCode(4326)), utm = newReference(SpatialReference::fromCode(32633));
    const Ref<IEnvelope> area = newEnvelope({14, 50, 16, 51}, degrees.get());
    const Ref<IPoint> inside = newPoint({500000, 5600000}, utm.get());
    VARIANT_BOOL contains = 0;
    EXPECT_EQ(area.query<IRelationalOperator>()->Contains(inside.get(), &contains), S_OK);
    EXPECT_TRUE(contains);
    ASSERT_EQ(area->Project(utm.get()), S_OK);
    EXPECT_NEAR(boxOf(area.get()).xMin, 428000, 1000);
    EXPECT_TRUE(area.query<IUnknown>());

    // Longitudes from 0 to 360 for those who want them.
    const Ref<ISpatialReference> east = newReference(SpatialReference::fromCode(4326));
    east->put_LeftLongitude(0);
    const Ref<IPoint> west = newPoint({-10, 5}, newReference(SpatialReference::fromCode(4269)).get());
    ASSERT_EQ(west->Project(east.get()), S_OK);
    double x = 0, y = 0;
    west->QueryCoords(&x, &y);
    EXPECT_NEAR(x, 350, 1e-4);
    EXPECT_EQ(newPoint({1, 1})->Project(utm.get()), E_FAIL) << "without a reference there is no way to project";
}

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
    Ref<ISpatialReference> old, degrees;
    factory->CreateFromCode(4001, old.out());
    factory->CreateFromCode(4326, degrees.out());
    EXPECT_EQ(factory->ValidateTransformation(old.get(), degrees.get()), E_FAIL);

    const auto points = create<IPointCollectionZ>(classes::Multipoint);
    const WKSPointZ some[] = {{1, 2, 3}, {4, 5, 6}};
    ASSERT_EQ(points->AddPoints(2, some), S_OK);
    WKSPointZ back[2];
    EXPECT_EQ(points->QueryPoints(1, 2, back), E_INVALIDARG);
    ASSERT_EQ(points->QueryPoints(0, 2, back), S_OK);
    EXPECT_EQ(back[1].z, 6);
    EXPECT_FALSE(points.query<ICurve>());
}

}  // namespace
}  // namespace vexa

/*
 * Checks the RPC transform through the interfaces that hosts use, mostly on one synthetic scene
 * whose right answers can be worked out by hand. `coefficients` describes that scene and `model`
 * wraps it in a transform, which the tests move points through, change, store, or take as the
 * truth for a fit. Two tests fit new models, one to control points and one to a frame camera, and
 * compare them with their source at a point of its own. The last test also covers the line scanner
 * classes, which share the rule about the reference after loading.
 */
#include <vexa/camera.h>
#include <vexa/satellite.h>
#include <vexa/statistics.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace vexa {
namespace {

// A simple scene of 8,000 samples by 10,000 lines of about 1 m, in which heights displace places.
std::vector<double> coefficients() {
    // Ten offsets and scales come first, then four groups of 20 polynomial terms, which start at
    // 10, 30, 50 and 70: numerator and denominator for the line, then for the sample.
    std::vector<double> all(90);
    // Offsets of line, sample, latitude, longitude and height, then their scales in the same
    // order. Lines thus span 5000 ± 5000 and latitudes 47 ± 0.045.
    const double head[10] = {5000, 4000, 47, 12, 300, 5000, 4000, 0.045, 0.055, 700};
    std::copy(head, head + 10, all.begin());
    all[10 + 2] = -1;
    all[10 + 3] = 0.001;
    all[10 + 8] = 1e-4;
    // The constant 1 here and at 70 keeps the denominators away from zero.
    all[30] = 1;
    all[31] = 1e-5;
    all[50 + 1] = 1;
    // Samples grow with the longitude. The height term 0.05 moves a place 700 m above the mean
    // height by 0.05 * 4000 = 200 samples at the centre of the scene.
    all[50 + 3] = 0.05;
    all[50 + 7] = 2e-4;
    all[70] = 1;
    all[72] = 2e-5;
    return all;
}

Ref<IRPCXform> model() {
    const auto xform = create<IRPCXform>(classes::RPCXform);
    // An ASSERT can't stand here, because it returns without a value and this function has one.
    EXPECT_EQ(xform->PutCoefficients(coefficients().data()), S_OK);
    return xform;
}

TEST(RPCXform, MovesBetweenImageAndGroundAtAnyHeight) {
    const Ref<IRPCXform> xform = model();
    const auto high = xform.query<IGeodataXform2>();
    WKSPointZ points[3] = {{12, 47, 300}, {12.02, 46.99, 900}, {11.95, 47.01, 0}};
    // Transform3D overwrites its points, so the originals are kept for the comparison after the
    // way back.
    const std::vector<WKSPointZ> given(points, points + 3);
    ASSERT_EQ(high->Transform3D(TransformReverse, 3, points), S_OK);
    EXPECT_NEAR(points[0].x, 4000, 1e-9);
    EXPECT_NEAR(points[0].y, -5000, 1e-9);
    // The reverse move left the heights in z, and the forward move needs them to find the same
    // places.
    ASSERT_EQ(high->Transform3D(TransformForward, 3, points), S_OK);
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_NEAR(points[i].x, given[i].x, 1e-9);
        EXPECT_NEAR(points[i].y, given[i].y, 1e-9);
        EXPECT_EQ(points[i].z, given[i].z);
    }
    // A scene at the date line must accept longitudes of both sides.
    for (const double turn : {-360, 360}) {
        WKSPointZ same{12 + turn, 47, 300};
        ASSERT_EQ(high->Transform3D(TransformReverse, 1, &same), S_OK);
        EXPECT_NEAR(same.x, 4000, 1e-6);
    }

    // Points without heights get the constant height. The cubic approximation is close to the exact model.
    ASSERT_EQ(xform.query<ISensorXform>()->put_ConstantZ(300), S_OK);
    WKSPoint exact{1000, -2000}, simple = exact;
    ASSERT_EQ(xform->Transform(TransformForward, 1, &exact), S_OK);
    // With ApplyDEM off, forward moves go through the cubic polynomial instead of the exact model.
    ASSERT_EQ(xform.query<IRasterXform3>()->put_ApplyDEM(VARIANT_FALSE), S_OK);
    ASSERT_EQ(xform->Transform(TransformForward, 1, &simple), S_OK);
    EXPECT_NEAR(simple.x, exact.x, 1e-6);
    EXPECT_NEAR(simple.y, exact.y, 1e-6);
}

TEST(RPCXform, CoversItsImageAndALittleMore) {
    const Ref<IRPCXform> xform = model();
    Ref<IGeometryCollection> domains;
    ASSERT_EQ(xform->get_Domains(domains.out()), S_OK);
    ASSERT_TRUE(domains);
    Ref<IGeometry> area;
    ASSERT_EQ(domains->get_Geometry(0, area.out()), S_OK);
    const Box2 box = extentOf(shapeOf(area.get()));
    // The scene is twice the scale wide, 0.11 degrees, and the domain exceeds it by a fifth: 0.132
    // degrees. In latitude 0.09 becomes 0.108.
    EXPECT_NEAR(box.width(), 2 * 0.055 * 1.2, 0.005);
    EXPECT_NEAR(box.height(), 2 * 0.045 * 1.2, 0.005);

    std::vector<double> moved = coefficients();
    moved[3] += 5;  // after a change of the model, the old domain must not be returned
    ASSERT_EQ(xform->PutCoefficients(moved.data()), S_OK);
    ASSERT_EQ(xform->get_Domains(domains.out()), S_OK);
    ASSERT_EQ(domains->get_Geometry(0, area.out()), S_OK);
    // The entry at 3 is the longitude offset, so the whole domain moves 5 degrees to the east.
    EXPECT_NEAR(extentOf(shapeOf(area.get())).xMin, box.xMin + 5, 1e-6);
}

TEST(RPCXform, AnswersWhatItCanNotDo) {
    const auto empty = create<IRPCXform>(classes::RPCXform);
    WKSPointZ point{12, 47, 0};
    WKSPoint flat{1, 1};
    EXPECT_EQ(empty.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &point), E_PENDING);
    // The flat move takes another path than Transform3D and has checks of its own, but must give
    // the same answer.
    EXPECT_EQ(empty->Transform(TransformForward, 1, &flat), E_PENDING);
    EXPECT_EQ(empty->PutCoefficients(nullptr), E_INVALIDARG);
    // This array fails by its length, the next one by its type, although it has 90 elements.
    EXPECT_EQ(empty->put_Coefficients(Variant(std::vector<double>(89)).get()), E_INVALIDARG);
    EXPECT_EQ(empty->put_Coefficients(Variant(std::vector<float>(90)).get()), E_INVALIDARG);
    // 32633 is a UTM zone, thus projected.
    EXPECT_EQ(empty->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()), E_INVALIDARG);
    EXPECT_EQ(empty->putref_SpatialReference(nullptr), E_INVALIDARG);
    Variant all;
    ASSERT_EQ(model()->get_Coefficients(all.out()), S_OK);
    // Exact equality is right here: the coefficients are handed back as they were given, without
    // any scaling.
    EXPECT_EQ(all.list<double>(), coefficients());
}

TEST(RPCXform, IsFittedToControlPoints) {
    const Ref<IRPCXform> from = model();
    std::vector<WKSPointZ> ground, image;
    // A grid of 7 longitudes, 7 latitudes and 4 heights from 0 to 900 m. For i = 100 the longitude
    // is 11.95 + 0.1 * 2 / 6 = 11.983, the latitude 46.96 and the height 600. Four levels are the
    // fewest that determine a cubic dependence on height.
    for (int i = 0; i < 196; ++i)
        ground.push_back({11.95 + 0.1 * (i % 7) / 6, 46.96 + 0.08 * (i / 7 % 7) / 6, 300.0 * (i / 49)});
    image = ground;
    ASSERT_EQ(from.query<IGeodataXform2>()->Transform3D(TransformReverse, 196, image.data()), S_OK);
    const auto listed = [](const std::vector<WKSPointZ>& points) {
        const auto list = create<IPointCollectionZ>(classes::Multipoint);
        EXPECT_EQ(list->SetPoints(static_cast<int32_t>(points.size()), points.data()), S_OK);
        return list.query<IPointCollection>();
    };
    const auto fitted = create<IGeodataXformInit>(classes::RPCXform);
    ASSERT_EQ(fitted->DefineFromControlPoints(listed(ground).get(), listed(image).get()), S_OK);
    // This place lies between the grid's points in all three coordinates, so the fit must hold
    // there too and not just at the points it was given.
    WKSPointZ there{12.01, 47.002, 444}, here = there;
    ASSERT_EQ(fitted.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &there), S_OK);
    ASSERT_EQ(from.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &here), S_OK);
    EXPECT_NEAR(there.x, here.x, 1e-3);
    EXPECT_NEAR(there.y, here.y, 1e-3);
    // Points whose spatial reference has no vertical datum are refused: their heights could mean anything.
    for (const auto& [vertical, result] : {std::pair(0, E_FAIL), {SpatialReference::ellipsoidalHeights, S_OK}}) {
        const auto placed = listed(ground);
        check(placed.query<IGeometry>()->putref_SpatialReference(
            newReference(SpatialReference::fromCode(4326, vertical)).get()));
        EXPECT_EQ(fitted->DefineFromControlPoints(placed.get(), listed(image).get()), result);
    }
    // The first seven pairs lie on one parallel at height 0 and tell nothing about latitude or
    // height. They must be refused with this very code.
    EXPECT_EQ(create<IGeodataXformInit>(classes::RPCXform)
                  ->DefineFromControlPoints(listed({ground.begin(), ground.begin() + 7}).get(),
                                            listed({image.begin(), image.begin() + 7}).get()),
              HRESULT(0x80048034));
}

TEST(RPCXform, IsFittedToCamerasOnMapsInFeet) {
    // US survey feet in a metre, about 3.28083. The camera's position, its heights and the area
    // are all in these feet.
    constexpr double feet = 3937.0 / 1200;
    const auto map = SpatialReference::fromText("+proj=utm +zone=33 +type=crs +units=us-ft");
    const auto camera = create<IFrameXform5>(classes::FrameXform);
    check(camera->DefineInteriorOrientation(TransformForward,
                                            Variant(std::vector<double>{0, 0.01, 0, 0, 0, 0.01}).get()));
    check(camera->put_FocalLength(100));
    check(camera->PutOrientationAngles(3, -4, 30, VARIANT_TRUE));
    check(camera->putref_SensorPosition(newPoint({450000 * feet, 5e6 * feet}, 3000 * feet).get()));
    check(camera->putref_SpatialReference(newReference(map).get()));

    Ref<IGeodataXform> fitted;
    const Coord middle{450000 * feet, 5e6 * feet};
    // The area reaches 3000 feet to each side, so the point checked below, 2000 feet east and 1500
    // south of the middle, lies inside.
    const auto area = newEnvelope({middle.x - 3000, middle.y - 3000, middle.x + 3000, middle.y + 3000});
    ASSERT_EQ(create<IRasterXformHelper2>(classes::RasterXformHelper)
                  ->ApproximateRPC(camera.get(), area.get(), 100, fitted.out()),
              S_OK);
    // The same place for both transforms: the camera takes map feet and a height of 328.08 feet,
    // the fitted model takes degrees and the same height as 100 metres.
    WKSPointZ exact{middle.x + 2000, middle.y - 1500, 100 * feet};
    const Coord place = Projection(map, SpatialReference::fromCode(4326)).apply(Coord{exact.x, exact.y});
    WKSPointZ near{place.x, place.y, 100};
    ASSERT_EQ(camera.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &exact), S_OK);
    ASSERT_EQ(fitted.query<IGeodataXform2>()->Transform3D(TransformReverse, 1, &near), S_OK);
    EXPECT_NEAR(near.x, exact.x, 0.05);
    EXPECT_NEAR(near.y, exact.y, 0.05);
}

TEST(RPCXform, ComesBackFromEveryStoredForm) {
    checkPersisted(model());
    const Ref<IRPCXform> loaded = model();
    const auto stored = create<IPropertySet>(classes::PropertySet);
    // An object property that holds null, which Load must tell from a property of another type.
    check(stored->SetProperty(Bstr("SpatialReference"), Variant(Ref<IUnknown>())));
    Ref<ISpatialReference> reference;
    EXPECT_EQ(loaded.query<IPersistProperties>()->Load(stored.get()), S_OK) << "stored without a reference";
    EXPECT_EQ(loaded->get_SpatialReference(reference.out()), S_OK);
    // The loaded null replaces the default reference of the new state, although
    // putref_SpatialReference would refuse it.
    EXPECT_FALSE(reference);
}

// Streams don't store the spatial reference of these transforms, which is always WGS 84 in degrees.
TEST(SatelliteXforms, LeadToDegreesAlsoAfterTheyWereStored) {
    // The objects are stored without a scene, so their reference after loading can come only from
    // the constructor of their state.
    for (const Guid& id : {classes::RPCXform, classes::PushbroomXform, classes::SPOT5Xform, classes::Formosat2Xform}) {
        SCOPED_TRACE(toText(id));
        const auto loaded = fromRecord(recordOf(create<IUnknown>(id).get())).query<IGeodataXform>();
        Ref<ISpatialReference> reference;
        ASSERT_TRUE(loaded);
        ASSERT_EQ(loaded->get_SpatialReference(reference.out()), S_OK);
        EXPECT_EQ(systemOf(reference.get()).code(), 4326);
    }
}

}  // namespace
}  // namespace vexa

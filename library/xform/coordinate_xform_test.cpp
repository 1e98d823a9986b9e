/*
 * Tests the coordinate transform through its COM interfaces. Results are compared with PROJ, with
 * known numbers, or with the transform's own results before a setting is changed. The helpers
 * build references from codes, join two of them into a transform and move a single point; extents,
 * grids, datum transformations and storing are then tested on such transforms. One test changes
 * defaults that the whole process shares and has to put them back.
 */
#include <vexa/xforms.h>

#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "xform/through.h"

#include <gtest/gtest.h>
#include <proj.h>

namespace vexa {
namespace {

// `left` is where the turn of longitudes starts: -180 gives -180 to 180, and 0 gives 0 to 360.
Ref<ISpatialReference> reference(int code, double left = -180) {
    const auto made = newReference(SpatialReference::fromCode(code));
    check(made->put_LeftLongitude(left));
    return made;
}
// The target is set first, so each use also passes through the state in which only one side is
// known.
Ref<ICoordinateXform2> between(const Ref<ISpatialReference>& from, const Ref<ISpatialReference>& to) {
    const auto xform = create<ICoordinateXform2>(classes::CoordinateXform);
    check(xform->putref_SpatialReference(to.get()));
    check(xform->putref_InputSpatialReference(from.get()));
    return xform;
}
// `p` is a copy that is moved in place, so the caller's point stays usable for the way back.
Coord moved(IGeodataXform& xform, vexaTransformDirection direction, Coord p) {
    moveThrough(xform, direction, {&p, 1});
    return p;
}

TEST(CoordinateXform, AgreesWithProj) {
    struct Case {
        int from, to;
        Coord p;
    };
    // UTM, Lambert, polar stereographic and web maps, and another datum.
    const Case cases[]{{4326, 32632, {9.5, 47.5}}, {32632, 4326, {5e5, 5.3e6}}, {32632, 3857, {6e5, 5.3e6}},
                       {4326, 2154, {2.5, 46.6}},  {3031, 4326, {1e6, -2e6}},   {4326, 3413, {-45, 75}},
                       {4314, 25832, {9, 50}},     {2154, 32631, {7e5, 6.6e6}}, {3857, 4326, {1e6, 6e6}},
                       {32601, 3857, {4e5, 6e6}},  {4326, 27700, {-2.5, 52}},   {25833, 3035, {4e5, 5.8e6}}};
    for (const Case& c : cases) {
        const auto xform = between(reference(c.from), reference(c.to));
        const Coord ours = moved(*xform, TransformForward, c.p);
        PJ* const raw = proj_create_crs_to_crs(nullptr, ("EPSG:" + std::to_string(c.from)).c_str(),
                                               ("EPSG:" + std::to_string(c.to)).c_str(), nullptr);
        // EPSG defines 4326 with latitude first. This call puts longitude first, as in the cases
        // here, and returns a new object, so both it and `raw` must be destroyed.
        PJ* const proj = proj_normalize_for_visualization(nullptr, raw);
        const PJ_COORD theirs = proj_trans(proj, PJ_FWD, proj_coord(c.p.x, c.p.y, 0, 0));
        EXPECT_NEAR(ours.x, theirs.xy.x, 1e-6) << c.from << " to " << c.to;
        EXPECT_NEAR(ours.y, theirs.xy.y, 1e-6) << c.from << " to " << c.to;
        proj_destroy(proj);
        proj_destroy(raw);
        // Starts from our own result, so this tests that the two directions undo each other,
        // without PROJ. The tolerance is in units of the source, degrees or metres.
        const Coord back = moved(*xform, TransformReverse, ours);
        EXPECT_NEAR(back.x, c.p.x, 1e-3);
        EXPECT_NEAR(back.y, c.p.y, 1e-3);

        // Tells degrees from metres by the size of x: 9.5 gets a box of half a degree to each
        // side, 9 to 10, and 5e5 gets 50 km to each side.
        const double around = std::fabs(c.p.x) < 360 ? 0.5 : 5e4;
        const Box2 box{c.p.x - around, c.p.y - around, c.p.x + around, c.p.y + around};
        // The extent is changed in place, while `box` keeps the source corners for the loop below.
        const auto extent = newEnvelope(box);
        ASSERT_EQ(xform->TransformExtent(TransformForward, extent.get()), S_OK);
        const Box2 there = boxOf(extent.get());
        for (const Coord corner :
             {Coord{box.xMin, box.yMin}, {box.xMax, box.yMin}, {box.xMin, box.yMax}, {box.xMax, box.yMax}})
            EXPECT_TRUE(there.grown(1e-6, 1e-6).contains(moved(*xform, TransformForward, corner))) << c.from;
    }
}

TEST(CoordinateXform, KeepsEachSideInItsTurnOfLongitudes) {
    // The source counts from 0 to 360 and the target from -180. So 350 has to arrive as 10 degrees
    // west, -1113194.9 metres, and come back as 350 rather than -10.
    const auto climate = between(reference(4326, 0), reference(3857));
    EXPECT_NEAR(moved(*climate, TransformForward, {350, 0}).x, -1113194.9, 0.1);
    EXPECT_NEAR(moved(*climate, TransformReverse, {-1113194.9, 0}).x, 350, 1e-5);
    // The same system on both sides, differing only in where the turn starts. It must not pass for
    // an identity: -10 has to become 350, and exactly so, as only a whole turn is added.
    const auto turned = between(reference(4326), reference(4326, 0));
    EXPECT_EQ(moved(*turned, TransformForward, {-10, 5}), (Coord{350, 5}));
    EXPECT_EQ(moved(*turned, TransformReverse, {350, 5}), (Coord{-10, 5}));
}

TEST(CoordinateXform, InterpolatesWhenItMay) {
    const auto xform = between(reference(32632), reference(4326));
    // The window and the cell size passed to Prepare are in degrees, the units of the target,
    // since a raster is read from that side.
    const Box2 window{9, 47.2, 9.3, 47.5};
    // Taken before Prepare, while there is no grid yet.
    const Coord exact = moved(*xform, TransformReverse, {9.1, 47.3});
    ASSERT_EQ(xform.query<IGeodataXformApproximation>()->put_Tolerance(1), S_OK);
    ASSERT_EQ(xform.query<IRasterXform>()->Prepare(0, 1e-4, 1e-4, newEnvelope(window).get()), S_OK);
    const Coord near = moved(*xform, TransformReverse, {9.1, 47.3});
    // Proves that the grid is in use; without this, the limit below would hold for an exact result
    // too. The distance is in metres, as the reverse move ends in 32632.
    EXPECT_NE(exact, near);
    EXPECT_LT(std::hypot(exact.x - near.x, exact.y - near.y), 1);
}

TEST(CoordinateXform, FollowsAChosenTransformationBetweenDatums) {
    const auto xform = create<ICoordinateXform2>(classes::CoordinateXform);
    const auto dhdn = newReference(SpatialReference::fromCode(31467)),
               degrees = newReference(SpatialReference::fromCode(4326));
    check(xform->putref_InputSpatialReference(dhdn.get()));
    check(xform->putref_SpatialReference(degrees.get()));
    const Coord corner{3400000, 5300000}, opposite{3400010, 5300010};
    // moveThrough overwrites its points, so each result starts as a copy and `corner` stays as it
    // is for later.
    Coord best = corner, chosen = corner, other = opposite;
    moveThrough(*xform, TransformForward, {&best, 1});

    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    Ref<IDatumTransformation> coarse;
    ASSERT_EQ(factory->CreateTransformation(1673, coarse.out()), S_OK);
    const auto set = create<IGeoTransformationOperationSet>(classes::TransformationSet);
    check(set->Set(TransformForward, coarse.get()));
    ASSERT_EQ(xform->putref_GeoTransformations(set.get()), S_OK);
    moveThrough(*xform, TransformForward, {&chosen, 1});
    moveThrough(*xform, TransformForward, {&other, 1});
    const double apart = std::hypot(best.x - chosen.x, best.y - chosen.y);
    // The limits are in degrees: the chosen transformation must make a difference, but one below a
    // thousandth of a degree, which is about 111 metres in latitude.
    EXPECT_GT(apart, 1e-6);
    EXPECT_LT(apart, 1e-3);
    const auto area = newEnvelope({corner.x, corner.y, opposite.x, opposite.y});
    ASSERT_EQ(xform->TransformExtent(TransformForward, area.get()), S_OK);
    // An extent must follow the chosen transformation as points do, so both moved corners have to
    // lie in it.
    EXPECT_TRUE(boxOf(area.get()).grown(1e-12, 1e-12).contains(chosen));
    EXPECT_TRUE(boxOf(area.get()).grown(1e-12, 1e-12).contains(other));

    // Transforms without a choice of their own use the process's default datum transformations.
    Ref<IGeoTransformationOperationSet> defaults;
    check(factory->get_DefaultTransformations(defaults.out()));
    // The set is the live one, not a copy: the new transform in the next line is expected to
    // follow the change.
    check(defaults->Set(TransformForward, coarse.get()));
    EXPECT_EQ(moved(*between(dhdn, degrees), TransformForward, corner), chosen);
    // Without this the coarse transformation would stay in force for later tests in the same
    // process. The last line checks that the first result is back.
    check(defaults->Remove(TransformForward, coarse.get()));
    EXPECT_EQ(moved(*between(dhdn, degrees), TransformForward, corner), best);
}

TEST(CoordinateXform, ChecksItsReferencesAndIsStored) {
    const auto xform = between(reference(4326), reference(4326));
    VARIANT_BOOL identity = VARIANT_FALSE;
    EXPECT_EQ(xform->get_IsIdentity(&identity), S_OK);
    EXPECT_TRUE(identity);
    EXPECT_EQ(xform->putref_SpatialReference(nullptr), E_INVALIDARG);
    // Another object with an equal reference: what counts is the content, not the pointer.
    EXPECT_EQ(xform->putref_SpatialReference(reference(4326).get()), S_FALSE) << "nothing new";
    EXPECT_EQ(xform->putref_SpatialReference(reference(32632).get()), S_OK);
    Ref<IGeometryCollection> domains;
    // The change to 32632 above matters here, since an identity would also return S_OK but leave
    // `domains` null.
    ASSERT_EQ(xform->get_Domains(domains.out()), S_OK);
    EXPECT_TRUE(domains);
    EXPECT_FALSE(xform.query<ISensorXform>());
    EXPECT_FALSE(xform.query<IGeodataXform2>()) << "only with heights";
    checkPersisted(xform);

    // The code passed in is that of the height system; the horizontal one is 4326 on both sides.
    const auto heights = [](int code) { return newReference(SpatialReference::fromCode(4326, code)); };
    const auto one = between(heights(5773), heights(115700)), other = between(heights(5773), heights(115700));
    // This needs two different height systems, as put_UseVCS refuses equal ones. The flag is then
    // the only difference between the two transforms, and it isn't in the stored form, so IsEqual
    // has to find it separately.
    check(other.query<IVCSXform>()->put_UseVCS(VARIANT_TRUE));
    // Starts as true, so the check below shows that IsEqual really wrote its answer.
    VARIANT_BOOL same = VARIANT_TRUE;
    EXPECT_EQ(one.query<IClone>()->IsEqual(other.query<IClone>().get(), &same), S_FALSE);
    EXPECT_FALSE(same);
}

}  // namespace
}  // namespace vexa

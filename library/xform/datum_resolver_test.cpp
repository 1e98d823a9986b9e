/*
 * Checks that the transformation helper adds to the process's default transformations only while
 * it lives, that its additions don't shift coordinates elsewhere on the same datum, and that the
 * custom transform manager reads its list from a file. The default set is shared by the whole
 * process, so each test must leave it as it was. The helper tests do so by letting helpers go out
 * of scope and by removing by hand what they set directly. The last test writes a list into the
 * library folder and deletes it at the end.
 */
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/core/file.h"
#include "platform/core/stream.h"
#include "platform/geometry/objects.h"
#include "common/module.h"
#include "xform/through.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <thread>

namespace vexa {
namespace {

Ref<ISpatialReference> reference(int code) { return newReference(SpatialReference::fromCode(code)); }

TEST(GeoTransformationHelper, KeepsWhatItFindsAsLongAsItLives) {
    // Asks a new factory each time, so the count shows the state shared by the process and not
    // that of one object.
    const auto defaults = [] {
        Ref<IGeoTransformationOperationSet> set;
        check(
            create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)->get_DefaultTransformations(set.out()));
        int32_t count = 0;
        check(set->get_Count(&count));
        return count;
    };
    const int32_t before = defaults();
    const auto dhdn = reference(31467), utm = reference(25832);
    {
        // The block ends the helper's life before the last count is taken.
        const auto helper = create<IGeoTransformationHelper2>(classes::GeoTransformationHelper);
        // The datums differ, so a transformation is needed, but Initialize hasn't fetched the
        // defaults yet.
        EXPECT_EQ(helper->ResolveTransformation(dhdn.get(), utm.get(), VARIANT_FALSE), E_PENDING);
        const auto own = create<IGeoTransformationOperationSet>(classes::TransformationSet);
        ASSERT_EQ(helper->Initialize(own.get(), nullptr), S_OK);
        // 25832 and 25833 are two UTM zones on the same datum, so there is nothing to transform.
        EXPECT_EQ(helper->ResolveTransformation(utm.get(), reference(25833).get(), VARIANT_TRUE), S_FALSE);
        // A null target stands for all target references, and none have been set.
        EXPECT_EQ(helper->ResolveTransformation(dhdn.get(), nullptr, VARIANT_TRUE), E_INVALIDARG);
        ASSERT_EQ(helper->ResolveTransformation(dhdn.get(), utm.get(), VARIANT_TRUE), S_OK);
        EXPECT_EQ(defaults(), before + 1);
        EXPECT_EQ(helper->ResolveTransformation(dhdn.get(), utm.get(), VARIANT_TRUE), S_OK);
        EXPECT_EQ(defaults(), before + 1) << "it is known now";

        const Ref<IBlobStream> memory = newMemoryStream();
        uint64_t at = 0;
        ASSERT_EQ(helper->SaveOperations(memory.get(), own.get()), S_OK);
        // Writing left the position at the end of the stream, so it must go back before anything
        // can be read.
        ASSERT_EQ(memory->Seek(0, IStream::FromStart, &at), S_OK);
        Ref<IGeoTransformationOperationSet> loaded;
        ASSERT_EQ(helper->LoadOperations(memory.get(), loaded.out()), S_OK);
        int32_t count = 0;
        EXPECT_EQ(loaded->get_Count(&count), S_OK);
        // Resolving twice with VARIANT_TRUE put the same operation into `own` twice, yet it is
        // held and saved once.
        EXPECT_EQ(count, 1);
        // Overwrites just the leading version number, 1 with 2. The rest of the stream remains
        // valid, so the version alone must cause the failure.
        const int32_t newer = 2;
        ASSERT_EQ(memory->Seek(0, IStream::FromStart, &at), S_OK);
        ASSERT_EQ(memory->Write(&newer, sizeof newer, nullptr), S_OK);
        ASSERT_EQ(memory->Seek(0, IStream::FromStart, &at), S_OK);
        EXPECT_EQ(helper->LoadOperations(memory.get(), loaded.out()), E_FAIL);
    }
    // Releasing the helper has taken its one addition back.
    EXPECT_EQ(defaults(), before);
}

// No single transformation is good in all countries of an old datum, so what the helper finds must not replace the best
// one for each place. What a host chooses does.
TEST(GeoTransformationHelper, LeavesPlacesWhereTheyAre) {
    const struct {
        int32_t from, to, elsewhere;  // `elsewhere` has the same datum as `from`
        // In the coordinates of `from`, not of `elsewhere`.
        Coord place;
    } cases[]{{23030, 25830, 23031, {440000, 4474000}},    // Madrid
              {26710, 26910, 26719, {551000, 4180000}},    // San Francisco
              {26719, 32619, 26710, {440000, 4900000}},    // Maine
              {24879, 32719, 24877, {346000, 6298000}},    // Santiago
              {31469, 25833, 31467, {5500000, 5650000}}};  // Silesia
    // This one reference is kept for the end of the test, where an operation is set and removed
    // directly.
    const auto defaults = [] {
        Ref<IGeoTransformationOperationSet> set;
        check(
            create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)->get_DefaultTransformations(set.out()));
        return set;
    }();
    const auto world = reference(4326);
    for (const auto& [from, to, elsewhere, place] : cases) {
        SCOPED_TRACE(from);
        // Moves the place with a new transform on each call, so that it is set up with the
        // defaults as they are at that moment.
        const auto movedTo = [&, old = from, start = place](ISpatialReference* target) {
            const auto xform = create<ICoordinateXform2>(classes::CoordinateXform);
            check(xform->putref_InputSpatialReference(reference(old).get()));
            check(xform->putref_SpatialReference(target));
            Coord moved = start;
            moveThrough(*xform, TransformForward, {&moved, 1});
            return moved;
        };
        // Must be measured before the helper adds anything, as these are the values to compare
        // with.
        const Coord before = movedTo(reference(to).get()), inDegrees = movedTo(world.get());
        // A new helper for each case: when it goes at the end of the turn, its additions go too,
        // and the next case starts from the original defaults.
        const auto helper = create<IGeoTransformationHelper2>(classes::GeoTransformationHelper);
        const auto own = create<IGeoTransformationOperationSet>(classes::TransformationSet);
        ASSERT_EQ(helper->Initialize(own.get(), world.get()), S_OK);
        // VARIANT_TRUE matters here, since the way through the pivot takes its first half from the
        // host's own set.
        ASSERT_EQ(helper->ResolveTransformation(reference(elsewhere).get(), world.get(), VARIANT_TRUE), S_OK);
        // Only checked for failure, because S_FALSE is a proper answer here: 32619 has the same
        // datum as 4326 and needs no transformation.
        check(helper->ResolveTransformation(world.get(), reference(to).get(), VARIANT_TRUE));
        // This one leads through the pivot, by the two others.
        ASSERT_EQ(helper->ResolveTransformation(reference(elsewhere).get(), reference(to).get(), VARIANT_FALSE), S_OK);
        const Coord after = movedTo(reference(to).get());
        EXPECT_EQ(movedTo(world.get()), inDegrees);
        // One metre of difference is allowed on the map, whereas the degrees above must agree
        // exactly.
        EXPECT_NEAR(after.x, before.x, 1);
        EXPECT_NEAR(after.y, before.y, 1);
    }
    const auto helper = create<IGeoTransformationHelper2>(classes::GeoTransformationHelper);
    // Without an own set and a pivot, only the defaults and the factory are left to search.
    ASSERT_EQ(helper->Initialize(nullptr, nullptr), S_OK);
    ASSERT_EQ(helper->ResolveTransformation(reference(4230).get(), world.get(), VARIANT_FALSE), S_OK);
    Ref<IDatumTransformation> chosen, found;
    vexaTransformDirection direction{};
    check(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)->CreateTransformation(1311, chosen.out()));
    // Goes straight into the default set, as a host's choice would, after the helper has added its
    // own find for the same datums.
    check(defaults->Set(TransformForward, chosen.get()));
    // Asks with 23030, a projected system on the datum of 4230, so the choice has to hold for the
    // datum and not just for one system.
    check(defaults->Find(reference(23030).get(), world.get(), &direction, found.out()));
    EXPECT_EQ(found, chosen);
    // No helper has noted this operation, so none would take it back, and later tests in this
    // process would still find it.
    check(defaults->Remove(TransformForward, chosen.get()));
}

TEST(CustomXformManager, KnowsTransformsByKeyword) {
    const std::string file = libraryFolder() + "/RasterXforms.dat";
    // The test overwrites and finally deletes this file, so it stops if one is there already.
    ASSERT_FALSE(fileExists(file));
    // Only the first entry counts, which gives the 1 expected below: `Other` is no transform, and
    // the last entry has no extension and no readable class id.
    replaceFile(file,
                "<Xforms><CustomXform><Extension>Plain</Extension><CLSID>{C4709A2E-299E-4609-9904-6C595319B30F}</CLSID>"
                "</CustomXform><Other/><CustomXform><CLSID>x</CLSID></CustomXform></Xforms>");
    std::thread([] {  // each thread reads the file by itself
        const auto manager = create<ICustomXformManager>(classes::CustomXformManager);
        int32_t count = 0;
        EXPECT_EQ(manager->get_Count(&count), S_OK);
        EXPECT_EQ(count, 1);
        Ref<IGeodataXform> xform;
        // The list says `Plain`, so this also shows that case doesn't matter.
        EXPECT_EQ(manager->CreateXformByExtension(Bstr("PLAIN"), xform.out()), S_OK);
        EXPECT_TRUE(xform.query<IIdentityXform>());
        // An unknown extension is no error and just yields no transform, while CreateXform fails
        // for an unknown name.
        EXPECT_EQ(manager->CreateXformByExtension(Bstr("nothing"), xform.out()), S_OK);
        EXPECT_FALSE(xform);
        EXPECT_EQ(manager->CreateXform(Bstr("nothing"), xform.out()), E_FAIL);
        // A class id in braces works without an entry in the list.
        EXPECT_EQ(manager->CreateXform(Bstr("{B3CAA849-5523-4490-AA2D-780ACA41E1DD}"), xform.out()), S_OK);
        EXPECT_TRUE(xform.query<IPolynomialXform>());
    })
        .join();
    // The list now breaks off in the middle. A new thread is needed for it to be read again, and a
    // keyword that doesn't depend on the list must still work.
    replaceFile(file, "<Xforms><CustomXform>");
    std::thread([] {
        Ref<IGeodataXform> xform;
        const auto manager = create<ICustomXformManager>(classes::CustomXformManager);
        EXPECT_EQ(manager->CreateXformByExtension(Bstr("DIM_SPOT"), xform.out()), S_OK) << "it needs no list";
    }).join();
    // Left behind, the file would stop the next run at the assertion above.
    std::remove(file.c_str());
}

}  // namespace
}  // namespace vexa

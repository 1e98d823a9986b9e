/*
 * Checks, through COM interfaces, that registration tables can be made in an in-memory workspace
 * and that the registration object treats its parameters as settings. The first test creates
 * tables, reads back their schema and names, and then passes null arguments to see the error
 * codes. The second works in a test folder, where it writes a catalog whose first image goes
 * through feature extraction once for each correlator name.
 */
#include <vexa/image_points.h>
#include <vexa/image_registration.h>

#include "platform/com/attach.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/catalog_images.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/tie_points/matched_image.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

const Attached attached;

TEST(RegistrationTables, AreMadeInAnyWorkspace) {
    const Ref<IFeatureWorkspace> workspace = newWorkspace(Database::inMemory());
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    const auto home = workspace.query<IWorkspace>();
    const Ref<ISpatialReference> reference = newReference(SpatialReference::fromCode(32633));

    Ref<ITable> points;
    ASSERT_EQ(registration->CreateTiePointTable(home.get(), Bstr("Points"), reference.get(), nullptr, points.out()),
              S_OK);
    Ref<IFields> fields;
    check(points->get_Fields(fields.out()));
    const TableSchema schema = schemaOf(fields.get());
    EXPECT_EQ(schema.shape, ShapeKind::point);
    EXPECT_TRUE(schema.hasZ);
    EXPECT_EQ(schema.reference, SpatialReference::fromCode(32633));
    EXPECT_EQ(schema.fields.size(), 11u);
    EXPECT_EQ(schema.fields[8].length, 256);  // of the tag

    Ref<ITable> unnamed;
    ASSERT_EQ(registration->CreateFeaturePointTable(home.get(), nullptr, nullptr, nullptr, unnamed.out()), S_OK);
    // With a null name the object must choose one itself: the 14 characters of the prefix and 36
    // more, 50 in all.
    Bstr name;
    check(unnamed.query<IDataset>()->get_Name(name.out()));
    EXPECT_TRUE(name.str().starts_with("featurepoints_") && name.str().size() == 14 + 36) << name.str();
    EXPECT_FALSE(isNativeFeatureTable(points.get()));
    EXPECT_TRUE(
        isNativeFeatureTable(createRegistrationTable(RegistrationTable::nativeFeatures, workspace.get(), "").get()));

    // A missing workspace and a missing place for the result are told apart by their error codes.
    Ref<ITable> none;
    EXPECT_EQ(registration->CreateSolutionTable(nullptr, Bstr("S"), nullptr, nullptr, none.out()), E_INVALIDARG);
    EXPECT_EQ(registration->CreateSolutionTable(home.get(), Bstr("S"), nullptr, nullptr, nullptr), E_POINTER);
}

using ImageRegistration = TestFolder;

TEST_F(ImageRegistration, SomeParametersAreSettings) {
    const auto registration = create<IImageRegistration3>(classes::ImageRegistration);
    const auto photo = CatalogImages(writeTestCatalog(path(""), 1).get())[0].dataset();
    for (const char* correlator : {"RyZMch", "SIFT"}) {
        check(registration->SetParameter(Bstr("correlatorname"), Variant(correlator)));
        Ref<IImageFeaturePoints> points;
        check(registration->ExtractFeaturePoints(rasterBehind(Variant(photo)).get(), points.out()));
        // The comparison goes through std::string because two char pointers would compare
        // addresses, not text. RyZMch must give no features and SIFT must give some.
        EXPECT_EQ(featuresOf(points.get()).features.empty(), correlator == std::string("RyZMch"))
            << "corners have no looks";
    }
    // Stored under one spelling and read under another, so names must match regardless of case,
    // and a name the object doesn't know must be kept too.
    check(registration->SetParameter(Bstr("Anything"), Variant("kept")));
    Variant value;
    check(registration->GetParameter(Bstr("anything"), value.out()));
    EXPECT_EQ(value.text(), "kept");
    // Setting null must leave an empty set that can still be fetched, without the values set
    // above.
    check(registration->putref_Parameters(nullptr));
    Ref<IPropertySet> empty;
    check(registration->get_Parameters(empty.out()));
    // Starting from -1 shows that the 0 came from the call.
    int32_t count = -1;
    check(empty->get_Count(&count));
    EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace vexa

#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/core/file.h"
#include "platform/core/stream.h"
#include "platform/geometry/objects.h"
#include "common/module.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <thread>

namespace vexa {
namespace {

Ref<ISpatialReference> reference(int code) { return newReference(SpatialReference::fromCode(code)); }

TEST(GeoTransformationHelper, KeepsWhatItFindsAsLongAsItLives) {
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
        const auto helper = create<IGeoTransformationHelper2>(classes::GeoTransformationHelper);
        EXPECT_EQ(helper->ResolveTransformation(dhdn.get(), utm.get(), VARIANT_FALSE), E_PENDING);
        const auto own = create<IGeoTransformationOperationSet>(classes::TransformationSet);
        ASSERT_EQ(helper->Initialize(own.get(), nullptr), S_OK);
        EXPECT_EQ(helper->ResolveTransformation(utm.get(), reference(25833).get(), VARIANT_TRUE), S_FALSE);
        EXPECT_EQ(helper->ResolveTransformation(dhdn.get(), nullptr, VARIANT_TRUE), E_INVALIDARG);
        ASSERT_EQ(helper->ResolveTransformation(dhdn.get(), utm.get(), VARIANT_TRUE), S_OK);
        EXPECT_EQ(defaults(), before + 1);
        EXPECT_EQ(helper->ResolveTransformation(dhdn.get(), utm.get(), VARIANT_TRUE), S_OK);
        EXPECT_EQ(defaults(), before + 1) << "it is known now";

        const Ref<IBlobStream> memory = newMemoryStream();
        uint64_t at = 0;
        ASSERT_EQ(helper->SaveOperations(memory.get(), own.get()), S_OK);
        ASSERT_EQ(memory->Seek(0, IStream::FromStart, &at), S_OK);
        Ref<IGeoTransformationOperationSet> loaded;
        ASSERT_EQ(helper->LoadOperations(memory.get(), loaded.out()), S_OK);
        int32_t count = 0;
        EXPECT_EQ(loaded->get_Count(&count), S_OK);
        EXPECT_EQ(count, 1);
        const int32_t newer = 2;
        ASSERT_EQ(memory->Seek(0, IStream::FromStart, &at), S_OK);
        ASSERT_EQ(memory->Write(&newer, sizeof newer, nullptr), S_OK);
        ASSERT_EQ(memory->Seek(0, IStream::FromStart, &at), S_OK);
        EXPECT_EQ(helper->LoadOperations(memory.get(), loaded.out()), E_FAIL);
    }
    EXPECT_EQ(defaults(), before);
}

TEST(CustomXformManager, KnowsTransformsByKeyword) {
    const std::string file = libraryFolder() + "/RasterXforms.dat";
    ASSERT_FALSE(fileExists(file));
    replaceFile(file,
                "<Xforms><CustomXform><Extension>Plain</Extension><CLSID>{C4709A2E-299E-4609-9904-6C595319B30F}</CLSID>"
                "</CustomXform><Other/><CustomXform><CLSID>x</CLSID></CustomXform></Xforms>");
    std::thread([] {  // each thread reads the file by itself
        const auto manager = create<ICustomXformManager>(classes::CustomXformManager);
        int32_t count = 0;
        EXPECT_EQ(manager->get_Count(&count), S_OK);
        EXPECT_EQ(count, 1);
        Ref<IGeodataXform> xform;
        EXPECT_EQ(manager->CreateXformByExtension(Bstr("PLAIN"), xform.out()), S_OK);
        EXPECT_TRUE(xform.query<IIdentityXform>());
        EXPECT_EQ(manager->CreateXformByExtension(Bstr("nothing"), xform.out()), S_OK);
        EXPECT_FALSE(xform);
        EXPECT_EQ(manager->CreateXform(Bstr("nothing"), xform.out()), E_FAIL);
        EXPECT_EQ(manager->CreateXform(Bstr("{B3CAA849-5523-4490-AA2D-780ACA41E1DD}"), xform.out()), S_OK);
        EXPECT_TRUE(xform.query<IPolynomialXform>());
    })
        .join();
    replaceFile(file, "<Xforms><CustomXform>");
    std::thread([] {
        Ref<IGeodataXform> xform;
        const auto manager = create<ICustomXformManager>(classes::CustomXformManager);
        EXPECT_EQ(manager->CreateXformByExtension(Bstr("DIM_SPOT"), xform.out()), S_OK) << "it needs no list";
    }).join();
    std::remove(file.c_str());
}

}  // namespace
}  // namespace vexa

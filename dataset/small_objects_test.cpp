// Objects of a few lines: what a host relies on.
#include <vexa/dataset.h>
#include <vexa/memoizer.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// The identifier asked for twice must compare equal as a reference, and its value must be the
// class the object was created from.
TEST(RasterNativeType, NamesItsOwnClass) {
    const auto type = create<INativeType>(classes::RasterNativeType);
    Bstr name;
    Ref<IUID> id, again;
    Guid value;
    ASSERT_EQ(type->get_Name(name.out()), S_OK);
    ASSERT_EQ(type->get_TypeID(id.out()), S_OK);
    ASSERT_EQ(type->get_TypeID(again.out()), S_OK);
    EXPECT_EQ(id, again);
    ASSERT_EQ(id->get_Value(&value), S_OK);
    EXPECT_EQ(value, classes::RasterNativeType);
    EXPECT_EQ(name.str(), "Raster Dataset");
}

// A memoizer created later must find what an earlier one of its class stored, while the other
// class answers S_FALSE.
TEST(DatasetMemoizers, KeepApartWhatTheyHold) {
    const auto datasets = create<IMemoizer>(classes::RasterDatasetMemoizer), services = create<IMemoizer>(classes::RasterServiceDatasetMemoizer);
    const Variant key("__TheFunctionRasterDataset__");
    ASSERT_EQ(datasets->Store(key, datasets.get()), S_OK);
    Ref<IUnknown> found;
    EXPECT_EQ(create<IMemoizer>(classes::RasterDatasetMemoizer)->Lookup(key, found.out()), S_OK);
    EXPECT_EQ(services->Lookup(key, found.out()), S_FALSE);
    // What one object stores others can find, so the entry is taken out before another test runs.
    datasets->Clear();
}

}  // namespace
}  // namespace vexa

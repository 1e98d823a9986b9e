// Small objects that hosts use.
#include <vexa/dataset.h>
#include <vexa/memoizer.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

TEST(RasterNativeType, NamesItsOwnClass) {
    const auto type = create<INativeType>(classes::RasterNativeType);
    Bstr name;
    Ref<IUID> id, again;
    Guid value;
    ASSERT_EQ(type->get_Name(name.out()), S_OK);
    ASSERT_EQ(type->get_TypeID(id.out()), S_OK);
    ASSERT_EQ(type->get_TypeID(again.out()), S_OK);
    // Repeated calls have to return the same object, not just an equal identifier.
    EXPECT_EQ(id, again);
    ASSERT_EQ(id->get_Value(&value), S_OK);
    EXPECT_EQ(value, classes::RasterNativeType);
    EXPECT_EQ(name.str(), "Raster Dataset");
}

// Objects of one class share what they hold: a new memoizer finds what another one stored, while
// the class for services doesn't.
TEST(DatasetMemoizers, KeepApartWhatTheyHold) {
    const auto datasets = create<IMemoizer>(classes::RasterDatasetMemoizer),
               services = create<IMemoizer>(classes::RasterServiceDatasetMemoizer);
    const Variant key("__TheFunctionRasterDataset__");
    ASSERT_EQ(datasets->Store(key, datasets.get()), S_OK);
    Ref<IUnknown> found;
    EXPECT_EQ(create<IMemoizer>(classes::RasterDatasetMemoizer)->Lookup(key, found.out()), S_OK);
    EXPECT_EQ(services->Lookup(key, found.out()), S_FALSE);
    // The shared store outlives this test and holds a reference to the memoizer itself, so it has
    // to be emptied.
    datasets->Clear();
}

using TIFFIOPostProcessors = TestFolder;
TEST_F(TIFFIOPostProcessors, GiveFilesAReference) {
    NewRaster shape;
    shape.columns = shape.rows = 1;
    // The temporary writer is gone after this statement, before the processor changes the file.
    RasterWriter(path("a.tif"), formatNamed("TIFF"), shape).finish();
    const auto processor = create<ITIFFIOPostProcessor>(classes::TIFFIOPostProcessor);
    const SpatialReference system = SpatialReference::fromCode(32633);
    EXPECT_EQ(processor->PostProcess(Bstr(path("a.tif")), nullptr), E_POINTER);
    // Any failure code will do, and these are negative.
    EXPECT_LT(processor->PostProcess(Bstr(path("nowhere/a.tif")), newReference(system).get()), 0);
    ASSERT_EQ(processor->PostProcess(Bstr(path("a.tif")), newReference(system).get()), S_OK);
    // The file is opened anew, so the reference must have been written to it.
    EXPECT_TRUE(RasterSource::open(path("a.tif"))->info()->reference.sameAs(system));
}

}  // namespace
}  // namespace vexa

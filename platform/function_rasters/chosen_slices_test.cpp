/*
 * Checks that a slice filter reaches the file at the bottom of a chain and that the functions
 * above it see the chosen slices alone. The helpers build function datasets over a small file, and
 * corners() boils a raster down to one number for each band. These numbers tell the bands apart:
 * band 4 of the file gives 60, so a list of values shows which slices were kept.
 */
#include <vexa/raster_edit.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/slices/slices.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/test_variables.h"

namespace vexa {
namespace {

class SlicesOfFiles : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    }
};

constexpr double day = 18274;  // 1950-01-11

Ref<IUnknown> computed(const Guid& function, const Guid& arguments,
                       const std::vector<std::pair<const char*, Variant>>& values) {
    const auto all = create<IRasterFunctionArguments>(arguments);
    for (const auto& [name, value] : values) check(all->PutValue(Bstr(name), value));
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    // A failing Init raises an error through check, and the tests rely on this to see a Failure
    // from a filter.
    check(dataset->Init(create<IUnknown>(function).get(), all.get()));
    return dataset;
}
Ref<IUnknown> filtered(const Variant& raster, const std::vector<DimensionRange>& ranges) {
    return computed(classes::SliceFilterFunction, classes::SliceFilterFunctionArguments,
                    {{"Raster", raster}, {"Definition", Variant(newDefinition(ranges))}});
}

// The first pixel of each band.
std::vector<float> corners(const Ref<IUnknown>& raster) {
    const Pixels pixels = pixelsBehind(Variant(raster));
    std::vector<float> values;
    const OwnedPlane read(5, 4, PT_F32);
    for (size_t band = 1; band <= pixels->shape()->bands.size(); ++band) {
        pixels->read(static_cast<int32_t>(band), {0, 0, 5, 4}, read.plane());
        values.push_back(read.plane().as<float>().at(0, 0));
    }
    return values;
}

}  // namespace

// Slices are chosen in a file, and below other functions, which are then computed over the chosen slices.
TEST_F(SlicesOfFiles, AreChosenThroughWholeChains) {
    writeSea(path("sea.nc"));
    const Variant file(path("sea.nc"));
    const DimensionRange second{"temp", "time", {day + 1}, {day + 1}}, deep{"", "depth", {10}, {100}},
        shallow{"", "depth", {0}, {5}};
    // Choosing `deep` leaves bands 2, 4 and 6, and `second` leaves 3 and 4. Band 4 alone is in
    // both, hence 60.
    EXPECT_EQ(corners(filtered(file, {second, deep})), (std::vector<float>{60}));
    EXPECT_EQ(corners(filtered(file, {deep})), (std::vector<float>{20, 60, 100}));
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    Ref<IRaster> raster;
    check(dataset->OpenFromFile(Bstr(path("sea.nc"))));
    check(dataset->CreateFullRaster(raster.out()));
    EXPECT_EQ(corners(filtered(Variant(raster), {second})), (std::vector<float>{40, 60}));

    const auto warmer = computed(classes::ArithmeticFunction, classes::ArithmeticFunctionArguments,
                                 {{"Raster", file}, {"Raster2", Variant(1000)}});
    Ref<IMultidimensionalInfo> info;
    int32_t count = 0;
    ASSERT_EQ(warmer.query<IMultidimensionalDataset>()->get_MultidimensionalInfo(info.out()), S_OK);
    check(info.query<ISliceQuery>()->get_SliceCount(&count));
    EXPECT_EQ(count, 6);
    const auto chosen = filtered(Variant(warmer), {deep});
    // The function adds 1000 to the values that were kept: 20, 60 and 100 become 1020, 1060 and
    // 1100.
    EXPECT_EQ(corners(chosen), (std::vector<float>{1020, 1060, 1100}));
    EXPECT_EQ(corners(filtered(Variant(chosen), {second})), (std::vector<float>{1060}));
    // The filters bound copies, so the dataset that they were given still has its six bands.
    EXPECT_EQ(corners(warmer).size(), 6u);

    // Bands are selected by name below the filter, from a file and from a computed raster.
    const auto named = [&](const Variant& raster, const char* name) {
        return computed(classes::BandExtractionFunction, classes::BandExtractionFunctionArguments,
                        {{"Raster", raster}, {"BandNames", Variant(newStringArray(std::vector<std::string>{name}))}});
    };
    // Below the filter the file shows bands 2, 4 and 6 alone. Band_4 is now the second of them, so
    // the name must go with the band, as its old number would miss.
    EXPECT_EQ(corners(filtered(Variant(named(file, "Band_4")), {deep})), (std::vector<float>{60}));
    check(named(file, "Band_4").query<IMultidimensionalDataset>()->get_MultidimensionalInfo(info.out()));
    check(info.query<ISliceQuery>()->get_SliceCount(&count));
    EXPECT_EQ(count, 1);
    // Band 4 isn't shallow, so no band of that name is left below the filter.
    EXPECT_THROW(filtered(Variant(named(file, "Band_4")), {shallow}), Failure);
    Ref<IUnknown> last = named(file, "Band_4");  // the time must not double with each function
    // Twice the work at each of 20 levels would make more than a million bindings at the bottom.
    for (int i = 0; i < 20; ++i) last = named(Variant(last), "Band_1");
    EXPECT_EQ(corners(filtered(Variant(last), {deep})), (std::vector<float>{60}));

    // An edit that isn't saved to the file yet.
    Ref<IRasterBand> band;
    // Item counts from 0, so this is band 4, which the filter below picks. A 5 in place of the 60
    // shows that the edit was read.
    check(dataset.query<IRasterBandCollection>()->Item(3, band.out()));
    const auto edit = band.query<IRasterTransaction2>();
    const Ref<IPixelBlock> block = newPixelBlock({1, 1, 1, PT_F32});
    planesOf(block.get())[0].as<float>().at(0, 0) = 5;
    check(edit->put_MaxOperations(1));
    check(edit->BeginOperation());
    check(band.query<IRawPixels>()->Write(newPnt(0, 0).get(), block.get()));
    check(edit->EndOperation());
    EXPECT_EQ(corners(filtered(Variant(dataset), {second, deep})), (std::vector<float>{5}));

    // The second range lies between the shallow and the deep values. Both failures must come up
    // through the arithmetic function and the filter.
    for (const DimensionRange& none : {DimensionRange{"salt", "", {}, {}}, {"temp", "depth", {7}, {8}}})
        EXPECT_THROW(filtered(Variant(warmer), {none}), Failure);
}

}  // namespace vexa

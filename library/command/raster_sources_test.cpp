// Rasters that commands make for themselves: bands, and slices as bands.
#include "command/raster_sources.h"

#include <vexa/function_raster.h>
#include <vexa/mosaic_raster.h>

#include "command/dataset_lock.h"
#include "command/images_below.h"
#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/slices/test_variables.h"
#include "platform/raster_store/test_folder.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Fixture for images small enough to check by hand. Since `image` fills a band with a single
// value, one pixel is enough to tell which band or slice a raster shows, and `valuesOf` relies on
// that.
class RasterSources : public TestFolder {
protected:
    // Makes an image in which each band has one value.
    std::string image(const std::string& name, std::vector<double> values) {
        const std::string file = path(name);
        const auto bands = static_cast<int32_t>(values.size());
        RasterWriter writer(file, formatNamed("TIFF"),
                            {.columns = 6,
                             .rows = 4,
                             .bands = bands,
                             .type = PT_F32,
                             .transform = std::array<double, 6>{500000, 10, 0, 5300000, 0, -10},
                             .reference = SpatialReference::fromCode(32633)});
        // The block has the size of the whole image, 6 by 4, so the single write at 0, 0 fills the
        // file.
        const Ref<IPixelBlock> block = newPixelBlock({bands, 6, 4, PT_F32});
        const std::vector<Plane> planes = planesOf(block.get());
        for (size_t i = 0; i < planes.size(); ++i)
            std::fill_n(static_cast<float*>(planes[i].pixels), planes[i].size(), static_cast<float>(values[i]));
        writer.write(0, 0, planes);
        // The writer is finished before the path is returned, because the tests open the file at
        // once.
        writer.finish();
        return file;
    }
    static std::vector<float> valuesOf(const Ref<IRaster>& raster) {
        const SourceBands pixels = pixelsOf(raster.get());
        const Ref<IPixelBlock> block = newPixelBlock({pixels.count, 1, 1, PT_F32});
        // Reads one cell away from the upper left corner, in one go for the raster's bands. The
        // values come back in band order.
        pixels.read({2, 2, 1, 1}, planesOf(block.get()));
        std::vector<float> values;
        for (const Plane& plane : planesOf(block.get())) values.push_back(*static_cast<const float*>(plane.pixels));
        return values;
    }
};

TEST_F(RasterSources, ShowsSingleBands) {
    const Ref<IRaster> raster = openRaster(image("a.tif", {3, 5, 7}), true);  // the image has no image space
    EXPECT_EQ(valuesOf(raster), (std::vector<float>{3, 5, 7}));
    // Bands count from 0, so band 1 of 3, 5, 7 is the one with 5.
    EXPECT_EQ(valuesOf(bandOf(raster.get(), 1)), (std::vector<float>{5}));
    EXPECT_THROW(bandOf(raster.get(), -1), Failure);
    EXPECT_THROW(openRaster("", false), Failure);
}

TEST_F(RasterSources, SlicesBecomeBandsInTheOrderOfTheirValues) {
    const Ref<IArray> days = newArray();
    // The images are added out of order on purpose. Their depths below are 2, 1 and 3, so the
    // order of adding would give 20, 10, 30, and the order of depth gives 10, 20, 30.
    for (const auto& [name, value] : {std::pair("b.tif", 20), std::pair("c.tif", 10), std::pair("d.tif", 30)})
        check(days->Add(openRaster(image(name, {static_cast<double>(value)}), false).get()));
    const auto attributes = newPropertySet();
    setProperty(attributes.get(), "Variable", Variant("temp"));
    setProperty(attributes.get(), "Depth", Variant(newDoubleArray(std::vector<double>{2, 1, 3})));
    const auto mosaic = create<IMosaicRasterImpl>(classes::MosaicRaster);
    check(mosaic->InitFromArguments(days.get(), attributes.get()));
    const auto sliced = mosaic.query<IMultidimensionalRaster2>();
    // Without names, the first variable and its first dimension are taken. The mosaic has one of
    // both, so the call with names must give the same bands.
    EXPECT_EQ(valuesOf(slicesAsBands(sliced.get())), (std::vector<float>{10, 20, 30}));
    EXPECT_EQ(valuesOf(slicesAsBands(sliced.get(), "temp", "Depth")), (std::vector<float>{10, 20, 30}));
    // A variable that doesn't exist must fail, not fall back to the first one.
    EXPECT_THROW(slicesAsBands(sliced.get(), "salt"), Failure);
}

TEST_F(RasterSources, VariablesOfFilesAreInTheOrderOfADimension) {
    writeSea(path("sea.nc"));
    const auto slices = [&](const char* dimension) {
        std::vector<int32_t> all;
        // Integer division by 20 turns a pixel value into the number of its slice: values from 40
        // to 59 give 2. The expected lists below are therefore slice numbers in the file's order.
        for (const float value : valuesOf(openVariable(path("sea.nc/temp"), dimension, false)))
            all.push_back(static_cast<int32_t>(value) / 20);
        return all;
    };
    EXPECT_EQ(slices(""), (std::vector{0, 1, 2, 3, 4, 5}));
    // The file is already in order of time, so sorting by it changes nothing.
    EXPECT_EQ(slices("time"), slices(""));
    // Written in lower case or not, the dimension is found. The result is what a stable sort gives
    // when two depths alternate from slice to slice: the even slices first, then the odd ones,
    // both still in order of time.
    EXPECT_EQ(slices("Depth"), (std::vector{0, 2, 4, 1, 3, 5}));
    EXPECT_THROW(slices("height"), Failure);
}

TEST_F(RasterSources, LevelsHaveCellsOfTheirOwn) {
    const Ref<IRaster> raster = openRaster(image("a.tif", {3}), false);
    // The image has 6 by 4 cells of 10 units. Level 1 halves the counts to 3 by 2 and doubles the
    // cell size to 20, while the origin stays.
    EXPECT_EQ(gridOf(levelOf(raster, 1).get()), (GridGeometry{500000, 5300000, 20, 20, 3, 2}));
    // Level 0 is the raster itself, and the test asks for the same object, not an equal one.
    EXPECT_TRUE(sameObject(levelOf(raster, 0).get(), raster.get()));
}

TEST_F(RasterSources, StoredImagesAreFoundBelowAChain) {
    // Builds a function dataset from named argument values, so that a chain can be written in one
    // expression.
    const auto computed = [](const Guid& function, const Guid& arguments,
                             std::initializer_list<std::pair<const char*, Variant>> values) {
        const auto given = create<IRasterFunctionArguments>(arguments);
        for (const auto& [name, value] : values) check(given->PutValue(Bstr(name), value));
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(create<IUnknown>(function).get(), given.get()));
        return Ref<IUnknown>(dataset);
    };
    const Ref<IUnknown> heights = openDataset(image("dem.tif", {3})), photo = openDataset(image("photo.tif", {5}));
    const Ref<IUnknown> placed = computed(classes::GeometricFunction, classes::GeometricFunctionArguments,
                                          {{"DEM", Variant(heights)}, {"Raster", Variant(photo)}});
    // Compares file names alone, since the folder of the test differs.
    const auto nameOf = [](const Ref<IRasterDataset>& dataset) { return splitPath(completeName(dataset.get())).name; };
    // The function has two inputs, and the elevation model is set first. The image that counts is
    // still the one given as "Raster", whereas `imagesBelow` reports both.
    EXPECT_EQ(nameOf(imageBelow(placed.get())), "photo.tif");
    EXPECT_EQ(nameOf(imageBelow(photo.get())), "photo.tif");
    EXPECT_EQ(imagesBelow(placed.get()).size(), 2u);
}

}  // namespace
}  // namespace vexa

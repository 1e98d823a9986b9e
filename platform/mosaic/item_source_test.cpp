#include "platform/mosaic/item_source.h"

#include "platform/com/error.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/value_scale.h"

namespace vexa {

class ItemSourceTest : public TestFolder {
protected:
    std::shared_ptr<const RasterInfo> write(const std::string& name, int32_t side) {
        const NewRaster shape{.columns = side, .rows = side, .type = PT_F32, .noData = NAN};
        return RasterWriter(path(name), formatNamed("TIFF"), shape, true).finish()->info();
    }
};

// Many images are read, but few files stay open. Closed ones are opened again on demand.
TEST_F(ItemSourceTest, KeepsFewFilesOpen) {
    constexpr int images = 600;
    std::vector<std::shared_ptr<const PixelSource>> sources;
    for (int i = 0; i < images; ++i)
        sources.push_back(newItemSource({.raster = *write(std::to_string(i) + ".tif", 8)}));
    const OwnedPlane read(8, 8, PT_U8);
    for (const auto& source : sources) source->read(1, {0, 0, 8, 8}, read.plane());
    int open = 0;
    for (const auto& handle : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code gone;
        open += std::filesystem::read_symlink(handle, gone).extension() == ".tif";
    }
    EXPECT_GT(open, 0);
    EXPECT_LE(open, 500);
    EXPECT_NO_THROW(sources[0]->read(1, {0, 0, 8, 8}, read.plane()));
    write("1.tif", 9);
    EXPECT_THROW(sources[1]->read(1, {0, 0, 8, 8}, read.plane()), Failure) << "another raster has its place";
}

// All readers of a row share a source. After a change of the row, new readers get a new one.
TEST_F(ItemSourceTest, IsSharedWhileItsRowSaysTheSame) {
    ItemRecord item{.raster = *write("a.tif", 8)};
    const auto shared = [&] { return sharedItemSource(item, item.pack()); };
    auto first = shared();
    EXPECT_EQ(first, shared());
    item.raster.bands[0].noData = 7;
    const auto changed = shared();
    EXPECT_EQ(changed->shape()->bands[0].noData, 7);
    const std::vector<uint8_t> packed = item.pack();
    item.raster.path = path("b.tif");  // the path after the catalog was moved
    EXPECT_NE(sharedItemSource(item, packed), changed);
    const std::weak_ptr<const PixelSource> gone = std::exchange(first, nullptr);
    EXPECT_TRUE(gone.expired());
}

// Each forecast is packed by a scale of its own, and whoever can't write to the catalog can't update the row. Of the new
// numbers, one becomes too large for the pixel type, and one would become the value that marks holes, 50.
TEST_F(ItemSourceTest, ShowsNumbersInTheScaleOfTheRow) {
    const auto write = [&](double scale, std::array<int16_t, 4> numbers) {
        const NewRaster shape{.columns = 4,
                              .rows = 1,
                              .type = PT_S16,
                              .noData = 50,
                              .descriptions = {{}, {.scale = scale, .offset = 273.15}}};
        RasterWriter writer(path("a.tif"), formatNamed("TIFF"), shape, true);
        const OwnedPlane plane(4, 1, PT_S16);
        std::ranges::copy(numbers, static_cast<int16_t*>(plane.plane().pixels));
        plane.plane().mask.setAll();
        maskNoData(plane.plane(), 50);
        writer.write(0, 0, {&plane.plane(), 1});
        return writer.finish();
    };
    const auto read = [](const PixelSource& source) {
        const OwnedPlane plane(4, 1, PT_F64);
        source.read(1, {0, 0, 4, 1}, plane.plane());
        const auto* const values = static_cast<const double*>(plane.plane().pixels);
        std::vector<double> shown;
        for (size_t i = 0; i < 4; ++i)
            shown.push_back(plane.plane().mask.isValid(i) ? std::round(values[i] * 100) : -1);
        return shown;
    };
    const auto first = write(0.01, {1, 2, 3, 4});
    const ItemRecord item{.raster = *first->info(), .descriptions = descriptionsOf(*first)};
    const auto living = newItemSource(item);
    EXPECT_EQ(read(*living), (std::vector<double>{100, 200, 300, 400}));
    write(0.5, {200, 700, 1, 50});
    for (const auto& source : {living, newItemSource(item)}) {
        EXPECT_EQ(read(*source), (std::vector<double>{1000000, -1, 4900, -1}));
        EXPECT_EQ(read(*trueValues(source)), (std::vector<double>{37315, 62315, 27365, -1}));
        EXPECT_EQ(descriptionsOf(*source).at(1).scale, 0.01);
    }
    // Nearly the same everywhere, but still as exact as the row's scale.
    write(1e-6, {0, 6000, 12000, 50});
    for (const auto& source : {living, newItemSource(item)})
        EXPECT_EQ(read(*source), (std::vector<double>{0, 100, 100, -1}));
    // Without a scale in the row, hardly any of the values would be left.
    const auto unscaled = write(1, {1, 2, 3, 4});
    const ItemRecord plain{.raster = *unscaled->info(), .descriptions = descriptionsOf(*unscaled)};
    const auto livingPlain = newItemSource(plain);
    EXPECT_EQ(read(*livingPlain), (std::vector<double>{100, 200, 300, 400}));
    write(1e-4, {0, 6000, 12000, 50});
    for (const auto& source : {livingPlain, newItemSource(plain)}) {
        EXPECT_THROW(read(*source), Failure);
        EXPECT_EQ(read(*trueValues(source)), (std::vector<double>{27315, 27375, 27435, -1}));
    }
    write(1e-4, {0, 0, 10000, 50});
    EXPECT_EQ(read(*livingPlain), (std::vector<double>{0, 0, 100, -1})) << "nothing is lost";
}

}  // namespace vexa

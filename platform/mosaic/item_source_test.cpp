#include "platform/mosaic/item_source.h"

#include "platform/com/error.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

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

}  // namespace vexa

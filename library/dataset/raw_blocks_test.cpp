// Reads and writes the pixels of datasets in the blocks in which they are stored.
#include <vexa/persist.h>

#include "dataset/test_ramps.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_writer.h"

#include <fstream>

namespace vexa {
namespace {

// Checks blocks of stored pixels against values known from elsewhere. A helper writes TIFF files
// whose pixels follow from their index. One test builds pyramids on such a file and compares three
// levels, read tile by tile and then as whole levels through a raster, with what GDAL reads from
// the same file. The other joins a byte file and a float file in a VRT and reads both bands into
// one block.
class RawBlocksTest : public RampFolder {
protected:
    // Pixel i gets i * 0.5, counted along the rows and cast to the band's type: floats begin with
    // 0, 0.5, 1, 1.5, bytes with 0, 0, 1, 1. Bytes end at 255, so a byte raster of more than 512
    // pixels would need other values.
    std::shared_ptr<RasterSource> write(const char* name, int32_t width, int32_t height, rstPixelType type) {
        const MemorySource pixels(SourceShape{{0, 0, 1, 1, width, height}, {}, {{type}}, {}});
        visitPlane(pixels.plane(1), [&](auto view) {
            for (size_t i = 0; i < view.size(); ++i)
                view.pixels[i] = static_cast<typename decltype(view)::Value>(static_cast<double>(i) * 0.5);
        });
        NewRaster shape;
        shape.columns = width;
        shape.rows = height;
        shape.type = type;
        shape.transform = transformOf(pixels.shape()->grid);
        // The pyramid test divides by 64 and expects a block width of 64, so these sizes can't be
        // changed alone.
        shape.options = {"BLOCKXSIZE=64", "BLOCKYSIZE=64"};
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        writer.write(0, 0, {&pixels.plane(1), 1});
        return writer.finish();
    }
};

TEST_F(RawBlocksTest, GivePyramidsOfOddSizesAsTheyLieInTheFile) {
    write("odd.tif", 333, 205, PT_F32)->buildPyramids(Resampling::nearest, 3);
    const Ref<IRasterDataset> dataset = open("odd.tif");
    const auto blocks = dataset.query<IRawBlocks>();
    const auto raster = create<IRasterBandCollection>(classes::GenericRaster);
    check(raster->AppendBands(dataset.query<IRasterBandCollection>().get()));
    Ref<IRasterInfo> info;
    Ref<IClone> copy;
    int32_t blockWidth = 0, levels = 0;
    check(blocks->get_RasterInfo(info.out()));
    // The clone is asked and not the original, so the block width and the number of levels have to
    // survive the copying.
    check(info.query<IClone>()->Clone(copy.out()));
    check(copy.query<IRasterInfo>()->get_BlockWidth(&blockWidth));
    check(copy.query<IRasterInfo>()->get_PyramidLevels(&levels));
    EXPECT_EQ(std::pair(blockWidth, levels), std::pair(64, 3));
    const DatasetHandle file(GDALDataset::Open(path("odd.tif").c_str()));
    for (int32_t level = 1; level <= 3; ++level) {
        // GDAL counts overviews from 0 without the full raster, so level 1 is its overview 0.
        GDALRasterBand* const there = file->GetRasterBand(1)->GetOverview(level - 1);
        const int32_t width = there->GetXSize(), height = there->GetYSize();
        std::vector<float> expected(static_cast<size_t>(width) * static_cast<size_t>(height));
        ASSERT_EQ(
            there->RasterIO(GF_Read, 0, 0, width, height, expected.data(), width, height, GDT_Float32, 0, 0, nullptr),
            CE_None);
        // Pixels that are NoData or differ are counted, so a broken level gives one message and
        // not thousands.
        int wrong = 0;
        // ReadBlock takes the column and row of a tile, hence the division. Tiles at the right and
        // bottom edges may be cut off, and only their part inside the level is compared.
        forEachTile(width, height, 64, 64, [&](int32_t x, int32_t y, int32_t columns, int32_t rows) {
            Ref<IPixelBlock> block;
            check(blocks->CreatePixelBlock(block.out()));
            check(blocks->ReadBlock(level, x / 64, y / 64, 0, block.get()));
            const auto view = planeOf(block.get(), 0).as<float>();
            for (int32_t r = 0; r < rows; ++r)
                for (int32_t c = 0; c < columns; ++c)
                    wrong +=
                        !view.isValid(c, r) || view.at(c, r) != expected[static_cast<size_t>((y + r) * width + x + c)];
        });
        EXPECT_EQ(wrong, 0) << "level " << level;
        // This block is as large as the level, not as a tile, so the raster may have to put it
        // together from several tiles.
        const Ref<IPixelBlock> whole = newPixelBlock({1, width, height, PT_F32});
        check(raster.query<IRawBlocks>()->ReadBlock(level, 0, 0, 0, whole.get()));
        EXPECT_TRUE(
            std::ranges::equal(expected, std::span(planeOf(whole.get(), 0).as<float>().pixels, expected.size())))
            << "level " << level << " of a raster over it";
    }
}

TEST_F(RawBlocksTest, HoldTheValuesOfAllBands) {
    write("bytes.tif", 8, 8, PT_U8);
    write("floats.tif", 8, 8, PT_F32);
    std::ofstream both(path("both.vrt"));
    both << R"(<VRTDataset rasterXSize="8" rasterYSize="8">)";
    for (const auto& [number, type, name] :
         {std::tuple(1, "Byte", "bytes.tif"), std::tuple(2, "Float32", "floats.tif")})
        both << "<VRTRasterBand band=\"" << number << "\" dataType=\"" << type
             << "\"><SimpleSource><SourceFilename relativeToVRT=\"1\">" << name
             << "</SourceFilename><SourceBand>1</SourceBand></SimpleSource></VRTRasterBand>";
    both << "</VRTDataset>";
    // Closing writes out what is still buffered; otherwise the dataset could be opened from half a
    // document.
    both.close();
    const auto blocks = open("both.vrt").query<IRawBlocks>();
    Ref<IPixelBlock> block;
    check(blocks->CreatePixelBlock(block.out()));
    // With -1 as the band, both bands go into the block. It has one type for all its planes, which
    // must be float here: as bytes, the 1.5 at column 3 of the second band would become 1.
    check(blocks->ReadBlock(0, 0, 0, -1, block.get()));
    ASSERT_EQ(shapeOf(block.get()).type, PT_F32);
    EXPECT_EQ(planeOf(block.get(), 1).as<float>().at(3, 0), 1.5f);
}

}  // namespace
}  // namespace vexa

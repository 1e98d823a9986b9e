// Reads rasters window by window as hosts do, compared with GDAL's RasterIO: bench_rasters [cells a side]
#include <vexa/raster_dataset.h>

#include "bench/made_rasters.h"
#include "bench/measure.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/raster_core/block_planes.h"

#include <gdal_priv.h>

#include <cstdlib>
#include <filesystem>

using namespace vexa;

namespace {

// The raster is read with `size` cells a side, of whichever it has.
void read(const std::string& path, int size, int side) {
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    Ref<IRaster> raster;
    Ref<IPixelBlock> block;
    check(dataset->OpenFromFile(Bstr(path)));
    check(dataset->CreateDefaultRaster(raster.out()));
    // Width and height set the grid that the windows are counted in, so they come before the block
    // and the reads. With `size` at half the file's cells, the same block covers twice the ground
    // on a side.
    check(raster.query<IRasterProps>()->put_Width(size));
    check(raster.query<IRasterProps>()->put_Height(size));
    check(raster->put_ResampleMethod(ResampleBilinear));
    check(raster->CreatePixelBlock(newPnt(side, side).get(), block.out()));
    // One block serves all the reads, so its allocation isn't repeated. The size of the tile is
    // ignored: at the right and lower ends the block is still asked for with its full side.
    forEachTile(size, size, side, side,
                [&](int x, int y, int, int) { check(raster->Read(newPnt(x, y).get(), block.get())); });
}

// GDAL is given windows in the file's own cells, so the tiles of the reduced grid are multiplied
// by `factor`. With 10000 cells read as 5000, the factor is 2, and a tile at x = 512 of 512 cells
// becomes a window at 1024 of 1024 cells, resampled into 512.
void readByGdal(const std::string& path, int size, int side) {
    const std::unique_ptr<GDALDataset> dataset(GDALDataset::Open(path.c_str()));
    const GDALDataType type = dataset->GetRasterBand(1)->GetRasterDataType();
    const int factor = dataset->GetRasterXSize() / size, bands = dataset->GetRasterCount();
    // Room for one full tile of all bands; smaller tiles use the front of it.
    std::vector<uint8_t> pixels(static_cast<size_t>(side * side * bands * GDALGetDataTypeSizeBytes(type)));
    GDALRasterIOExtraArg how;
    INIT_RASTERIO_EXTRA_ARG(how);
    how.eResampleAlg = GRIORA_Bilinear;
    forEachTile(size, size, side, side, [&](int x, int y, int width, int height) {
        // The null list of bands means the first `bands` bands, and the zero spacings mean packed
        // pixels, rows and then bands, which is what the buffer was measured for.
        if (dataset->RasterIO(GF_Read, x * factor, y * factor, width * factor, height * factor, pixels.data(), width,
                              height, type, bands, nullptr, 0, 0, 0, &how) != CE_None)
            std::abort();
    });
}

}  // namespace

int main(int count, char** words) {
    GDALAllRegister();
    const int size = count > 1 ? std::atoi(words[1]) : 10000;
    const std::string path = std::filesystem::temp_directory_path() / "bench_rasters.tif";
    struct Case {
        const char *name, *compression;
        int bands;
        rstPixelType type;
    };
    printHead({"GDAL"});
    for (const auto& [name, compression, bands, type] :
         {Case{"16 bits", "NONE", 1, PT_U16}, {"16 bits, LZW", "LZW", 1, PT_U16}, {"three bands", "NONE", 3, PT_U8}}) {
        makeTiff(path, {.columns = size,
                        .rows = size,
                        .bands = bands,
                        .type = type,
                        .hasHoles = false,
                        .options = {std::string("COMPRESS=") + compression, "BLOCKXSIZE=512", "BLOCKYSIZE=512"}});
        const auto compare = [&](const char* how, int cells, int side) {
            // Both sides open the file within the measured time, in each run anew.
            printRow(std::string(name) + ": " + how, bestSeconds(3, [&] { read(path, cells, side); }),
                     {bestSeconds(3, [&] { readByGdal(path, cells, side); })});
        };
        compare("blocks of 512", size, 512);
        compare("blocks of 64", size, 64);
        compare("half as many cells, bilinear", size / 2, 512);
    }
    std::filesystem::remove(path);
}

// Reads a mosaic of a thousand files, compared with a virtual raster of GDAL over the same files:
// bench_mosaic [bands] [cells a side of each file]
#include <vexa/mosaic_raster.h>
#include <vexa/raster_dataset.h>

#include "bench/made_rasters.h"
#include "bench/measure.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/gdal.h"

#include <gdal_utils.h>

#include <cstdlib>
#include <filesystem>
#include <random>

using namespace vexa;

namespace {

// Writes 1,000 overlapping tiles into a temporary folder, then joins them both as the library's
// mosaic and as a virtual raster of GDAL. It compares the time of joining, of reading everything
// and of reading random windows. The two readers `ours` and `theirs` take the same arguments, so
// whole() and windows() drive either of them over the same cells. The mosaic and the virtual file
// left by the last timed run of joining are the ones read afterwards.
constexpr int across = 40, down = 25, overlap = 32;

std::vector<std::string> makeTiles(const std::string& folder, int size, int bands) {
    std::vector<std::string> files;
    for (int i = 0; i < across * down; ++i) {
        // Tiles go from left to right and then downwards, each size - 32 cells from the next. With
        // a size of 512, tile 45 lies at x = 5 * 480 = 2400 and y = -1 * 480 = -480. -i / across
        // is a division of integers that rounds towards zero, so tiles 0 to 39 all get y = 0.
        const double x = i % across * (size - overlap), y = -i / across * (size - overlap);
        files.push_back(folder + "/tile" + std::to_string(i) + ".tif");
        makeTiff(files.back(), {.columns = size,
                                .rows = size,
                                .bands = bands,
                                .transform = std::array<double, 6>{x, 1, 0, y, 0, -1},
                                .hasHoles = false,
                                .options = {"TILED=YES", "COMPRESS=LZW"}});
    }
    return files;
}

Ref<IRaster> mosaicOf(const std::vector<std::string>& files) {
    const auto mosaic = create<IRaster>(classes::MosaicRaster);
    // Where tiles overlap the last one wins, as in GDAL's virtual raster, so both sides show the
    // same pixels.
    check(mosaic.query<IMosaicRaster>()->put_MosaicOperatorType(MosaicLast));
    for (const std::string& file : files) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(file)));
        Ref<IRaster> raster;
        check(dataset->CreateDefaultRaster(raster.out()));
        check(mosaic.query<IRasterCollection>()->Append(raster.get()));
    }
    // The width itself isn't used. Asking for it puts the work that the mosaic needs to know its
    // size into the measured time.
    int32_t width = 0;
    check(mosaic.query<IRasterProps>()->get_Width(&width));
    return mosaic;
}

}  // namespace

int main(int count, char** words) {
    setUpGdal();
    const int bands = count > 1 ? std::atoi(words[1]) : 1, size = count > 2 ? std::atoi(words[2]) : 512;
    const std::string folder = std::filesystem::temp_directory_path() / "bench_mosaic";
    std::filesystem::create_directories(folder);
    const std::vector<std::string> files = makeTiles(folder, size, bands);

    printHead({"GDAL's virtual raster"});
    Ref<IRaster> mosaic;
    DatasetHandle virtualFile;
    const double made = bestSeconds(3, [&] { mosaic = mosaicOf(files); });
    printRow("made of 1,000 files", made, {bestSeconds(3, [&] {
                 std::vector<const char*> names;
                 // The pointers refer to the strings in `files`, which stay unchanged until the
                 // end.
                 for (const std::string& file : files) names.push_back(file.c_str());
                 virtualFile.reset(GDALDataset::FromHandle(GDALBuildVRT((folder + "/all.vrt").c_str(), across * down,
                                                                        nullptr, names.data(), nullptr, nullptr)));
             })});

    const SourceBands pixels = pixelsOf(mosaic.get());
    const GridGeometry grid = pixels.source->shape()->grid;
    // Has room for the largest read, 1024 x 1024 cells in all bands. A larger tile in whole()
    // needs a larger buffer.
    std::vector<uint8_t> buffer(static_cast<size_t>(bands) * 1024 * 1024);
    const auto theirs = [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        // The null list of bands means the first `bands` ones, and the spacings of 0 mean tightly
        // packed pixels, one band after the other.
        if (virtualFile->RasterIO(GF_Read, x, y, width, height, buffer.data(), width, height, GDT_Byte, bands, nullptr,
                                  0, 0, 0, nullptr) != CE_None)
            std::abort();
    };
    const auto ours = [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        // The planes are made anew for each read, so our times include allocating them, while GDAL
        // reuses one buffer.
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int band = 0; band < bands; ++band) planes.push_back(owned.emplace_back(width, height, PT_U8).plane());
        pixels.read({double(x), double(y), double(width), double(height)}, planes);
    };
    const auto whole = [&](const auto& read) {
        return bestSeconds(3, [&] { forEachTile(grid.columns, grid.rows, 1024, 1024, read); });
    };
    const auto windows = [&](const auto& read) {
        return bestSeconds(3, [&] {
            // Seeded inside the timed work, so that each run and both readers draw the same
            // sequence of numbers.
            std::mt19937 random(1);
            // The corner stays 256 cells away from the far edges, so the raster must be larger
            // than that. With the defaults it has 40 * 480 + 32 = 19232 columns, and the last
            // possible corner is 18975.
            for (int i = 0; i < 1000; ++i)
                read(static_cast<int32_t>(random() % static_cast<uint32_t>(grid.columns - 256)),
                     static_cast<int32_t>(random() % static_cast<uint32_t>(grid.rows - 256)), 256, 256);
        });
    };
    const double peer = whole(theirs);
    printRow("read whole, one thread", whole(ours), {peer});
    // The callback does nothing, so only the reading counts.
    printRow("read whole, all cores (GDAL: one)",
             bestSeconds(
                 3, [&] { readTiles(*pixels.source, 1024, 1024, [](const CellWindow&, std::span<const Plane>) {}); }),
             {peer});
    printRow("1,000 random windows of 256", windows(ours), {windows(theirs)});
    // GDAL may still write a virtual raster when it is closed, so this has to come before the
    // folder is deleted.
    virtualFile.reset();
    std::filesystem::remove_all(folder);
}

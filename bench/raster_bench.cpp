// Reads and saves rasters by the interfaces for hosts, compared with GDAL: bench_rasters [folder] [cells a side]
#include <vexa/raster_dataset.h>
#include <vexa/statistics.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_writer.h"

#include <gdal_priv.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>

using namespace vexa;

namespace {

// makeFile() writes test rasters with a computed pattern, and each job on them is timed for the
// platform and for GDAL, then printed by compare() as one line. Reading and statistics use GDAL's
// library within this process; copying and projecting start its command line tools through run().
// Opening the file is part of the timed work on both sides. Files are reused within a case and
// removed after it, since makeFile() keeps what it finds.
double seconds(const std::function<void()>& work) { return bestSeconds(3, work); }
// A ratio below 1 means that the platform was faster. The flush shows each line at once and keeps
// it ahead of what the started tools print.
void compare(const std::string& what, double ours, double theirs) {
    printf("%-46s %8.3f s %8.3f s %6.2f\n", what.c_str(), ours, theirs, ours / theirs);
    fflush(stdout);
}

// A file already at the path is taken as it is, whatever its size or type. Callers must therefore
// remove it before they want another one under the same name.
void makeFile(const std::string& path, int size, int bands, rstPixelType type, const char* compression,
              int factor = 1) {
    if (std::filesystem::exists(path)) return;
    NewRaster shape{.columns = size,
                    .rows = size,
                    .bands = bands,
                    .type = type,
                    .transform = std::array<double, 6>{400000, 10, 0, 5500000, 0, -10},
                    .reference = SpatialReference::fromCode(32633),
                    .hasHoles = false,
                    .options = {std::string("COMPRESS=") + compression, "BLOCKXSIZE=512", "BLOCKYSIZE=512"}};
    RasterWriter writer(path, formatNamed("TIFF"), shape);
    forEachTile(size, size, 512, 512, [&](int x, int y, int width, int height) {
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int band = 0; band < bands; ++band) {
            // The plane points into its OwnedPlane, so owned has to live until write() is done. It
            // also has to stay usable when the vector grows for the next band and moves its
            // elements.
            const Plane plane = owned.emplace_back(width, height, type).plane();
            plane.valid.setAll();
            visitPlane(plane, [&](auto view) {
                for (int32_t i = 0; i < width * height; ++i) {
                    const int column = x + i % width, row = y + i / width;
                    // A slope with a small repeating pattern on it, so that the data is neither
                    // flat nor random. At 10000 cells a side the largest value is 624 + 1111 + 6 =
                    // 1741, below 4096; a factor of 30 makes it 52230, which still fits into 16
                    // bits. In 8 bits the values wrap around at 256.
                    view.pixels[i] = static_cast<typename decltype(view)::Value>(
                        factor * (column / 16 + row / 9 + (column * 31 + row * 17 + band) % 7));
                }
            });
            planes.push_back(plane);
        }
        writer.write(x, y, planes);
    });
    writer.finish();
}

// Opens the file anew at each call, so a timed run can't profit from an object that an earlier run
// left open.
Ref<IRaster> open(const std::string& path) {
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    Ref<IRaster> raster;
    check(dataset->OpenFromFile(Bstr(path)));
    check(dataset->CreateDefaultRaster(raster.out()));
    return raster;
}
void readAll(const Ref<IRaster>& raster, int side) {
    int32_t width = 0, height = 0;
    check(raster.query<IRasterProps>()->get_Width(&width));
    check(raster.query<IRasterProps>()->get_Height(&height));
    Ref<IPixelBlock> block;
    check(raster->CreatePixelBlock(newPnt(side, side).get(), block.out()));
    // One block of full size serves all positions and hangs over at the edges. With 10000 cells
    // and blocks of 512 the last column starts at 9728 and holds just 272 cells.
    forEachTile(width, height, side, side,
                [&](int x, int y, int, int) { check(raster->Read(newPnt(x, y).get(), block.get())); });
}
void readAllByGdal(const std::string& path, int size, int bands, GDALDataType type, int side) {
    const std::unique_ptr<GDALDataset> dataset(GDALDataset::Open(path.c_str()));
    std::vector<uint8_t> pixels(static_cast<size_t>(side) * static_cast<size_t>(side) *
                                static_cast<size_t>(bands * GDALGetDataTypeSizeBytes(type)));
    forEachTile(size, size, side, side, [&](int x, int y, int width, int height) {
        // Without a list of bands GDAL reads the first ones in order, and spacings of 0 pack the
        // pixels band after band. Tiles at the edges use only a part of the buffer.
        if (dataset->RasterIO(GF_Read, x, y, width, height, pixels.data(), width, height, type, bands, nullptr, 0, 0, 0,
                              nullptr) != CE_None)
            abort();
    });
}
// Waits for the command to end and gives up if it fails, so that no time is printed for work that
// wasn't done.
void run(const std::string& command) {
    if (std::system(command.c_str()) != 0) abort();
}

// Exact statistics and a histogram of 256 bins.
void compareStatistics(const std::string& folder, int size) {
    struct Case {
        const char *name, *compression;
        rstPixelType type;
        int factor;  // 16-bit values below 4096 take a single pass
    };
    for (const Case& one : {Case{"8 bits", "NONE", PT_U8, 1}, Case{"16 bits, small values", "NONE", PT_U16, 1},
                            Case{"16 bits", "NONE", PT_U16, 30}, Case{"16 bits, LZW", "LZW", PT_U16, 30},
                            Case{"float", "NONE", PT_F32, 1}}) {
        const std::string path = folder + "/statistics.tif";
        // Every case uses the same name, which is why the file is removed at the end of the loop.
        makeFile(path, size, 1, one.type, one.compression, one.factor);
        const double ours = seconds([&] {
            Ref<IArray> found;
            check(create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram)
                      ->ComputeStatsHistograms(open(path).get(), VARIANT_TRUE, found.out()));
        });
        const auto forget = [&] { std::filesystem::remove(path + ".aux.xml"); };  // GDAL keeps there what it found
        const double theirs = bestSeconds(
            3,
            [&] {
                const std::unique_ptr<GDALDataset> dataset(GDALDataset::Open(path.c_str()));
                GDALRasterBand* const band = dataset->GetRasterBand(1);
                double least = 0, greatest = 0, mean = 0, deviation = 0;
                GUIntBig counts[256];
                // Takes two steps over the band: the histogram needs the least and the greatest
                // value first. The first false asks for exact figures instead of a sample. The
                // true counts values outside the range in the outer bins, so the greatest value,
                // which lies on the upper edge, isn't lost.
                if (band->ComputeStatistics(false, &least, &greatest, &mean, &deviation, nullptr, nullptr) != CE_None ||
                    band->GetHistogram(least, greatest, 256, counts, true, false, nullptr, nullptr) != CE_None)
                    abort();
            },
            forget);
        compare(std::string("statistics and histogram: ") + one.name, ours, theirs);
        forget();
        std::filesystem::remove(path);
    }
}

}  // namespace

int main(int argc, char** argv) {
    GDALAllRegister();
    const std::string folder = argc > 1 ? argv[1] : std::filesystem::temp_directory_path().string() + "/raster_bench";
    const int size = argc > 2 ? atoi(argv[2]) : 10000;
    std::filesystem::create_directories(folder);
    printf("%d x %d cells; best of three\n%-46s %10s %10s %6s\n", size, size, "", "ours", "GDAL", "ratio");
    compareStatistics(folder, size);
    struct Case {
        const char *name, *compression;
        int bands;
        rstPixelType type;
        GDALDataType gdalType;
    };
    for (const Case& one : {Case{"16 bits", "NONE", 1, PT_U16, GDT_UInt16},
                            {"16 bits, LZW", "LZW", 1, PT_U16, GDT_UInt16},
                            {"three bands of 8 bits", "NONE", 3, PT_U8, GDT_Byte}}) {
        // Bands and compression are enough to tell the three cases apart: 1NONE, 1LZW and 3NONE.
        const std::string path = folder + "/" + std::to_string(one.bands) + one.compression + ".tif",
                          copy = folder + "/copy.tif";
        makeFile(path, size, one.bands, one.type, one.compression);
        // 512 matches the tiles in the file. With 64 each tile is touched by 64 blocks, so it
        // matters whether a decoded tile is kept.
        for (const int side : {512, 64})
            compare(std::string(one.name) + ": blocks of " + std::to_string(side),
                    seconds([&] { readAll(open(path), side); }),
                    seconds([&] { readAllByGdal(path, size, one.bands, one.gdalType, side); }));
        // Begins with a space because it is appended directly to a command or to the name of a
        // method. The quotes keep paths with spaces whole.
        const std::string options =
            " -q -co TILED=YES -co COMPRESS=" + std::string(one.compression) + " '" + path + "' '" + copy + "'";
        // The two timed arguments may be evaluated in either order. Both write to the same copy:
        // the platform's run removes it first, and gdal_translate replaces it.
        compare(std::string(one.name) + ": copied (gdal_translate)", seconds([&] {
                    std::filesystem::remove(copy);
                    Ref<IDataset> saved;
                    const Ref<IWorkspace> nowhere;
                    const auto storage = create<IRasterStorageDef>(classes::RasterStorageDef);
                    Ref<IRasterDataset> dataset;
                    check(storage->put_CompressionType(Bstr(one.compression)));
                    check(open(path).query<ISaveAs2>()->SaveAsRasterDataset(Bstr(copy), nullptr, Bstr("TIFF"),
                                                                            storage.get(), dataset.out()));
                }),
                seconds([&] { run("GDAL_NUM_THREADS=ALL_CPUS gdal_translate" + options); }));
        for (const auto& [method, name] : {std::pair(ResampleNearest, "near"), {ResampleBilinear, "bilinear"}}) {
            // As many cells as gdalwarp makes, so that both do the same work.
            std::filesystem::remove(copy);
            run("GDAL_NUM_THREADS=ALL_CPUS gdalwarp -multi -wo NUM_THREADS=ALL_CPUS -t_srs EPSG:4326 -r " +
                std::string(name) + options);
            // The dataset is closed when the lambda returns, before the timed runs remove the
            // file.
            const auto [width, height] = [&] {
                const std::unique_ptr<GDALDataset> made(GDALDataset::Open(copy.c_str()));
                return std::pair(made->GetRasterXSize(), made->GetRasterYSize());
            }();
            const double theirs = seconds([&] {
                // gdalwarp would warp into an existing file instead of making a new one, so each
                // run has to start without it.
                std::filesystem::remove(copy);
                run("GDAL_NUM_THREADS=ALL_CPUS gdalwarp -multi -wo NUM_THREADS=ALL_CPUS -t_srs EPSG:4326 -r " +
                    std::string(name) + options);
            });
            const double ours = seconds([&] {
                std::filesystem::remove(copy);
                const Ref<IRaster> raster = open(path);
                const auto properties = raster.query<IRasterProps>();
                // Reference, size and method are only set on the raster here; the projected cells
                // are wanted when it is saved. That is why all of them come before
                // SaveAsRasterDataset().
                check(properties->put_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()));
                check(properties->put_Width(width));
                check(properties->put_Height(height));
                check(raster->put_ResampleMethod(method));
                const auto storage = create<IRasterStorageDef>(classes::RasterStorageDef);
                Ref<IRasterDataset> dataset;
                check(storage->put_CompressionType(Bstr(one.compression)));
                check(raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(copy), nullptr, Bstr("TIFF"), storage.get(),
                                                                    dataset.out()));
            });
            compare(std::string(one.name) + ": projected, " + name + " (gdalwarp)", ours, theirs);
        }
        std::filesystem::remove(copy);
    }
    // Removes the folder with everything in it, including files that were there before, so the
    // first argument has to name a folder used for nothing else.
    std::filesystem::remove_all(folder);
}

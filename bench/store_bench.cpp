// Reads and copies raster files, compared with GDAL: store_bench [folder] [cells a side]
#include "bench/stopwatch.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"

#include <gdal_priv.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <thread>

using namespace vexa;

namespace {

// The best of three runs without preparation, so whatever the work opens or creates is counted.
double seconds(const std::function<void()>& work) { return bestSeconds(3, work); }

// The last column is ours divided by theirs: below 1, ours is faster. The widths match those of
// the head printed in main.
void compare(const char* what, double ours, double theirs) {
    printf("%-46s %8.3f s %8.3f s %6.2f\n", what, ours, theirs, ours / theirs);
}

// The same windows through GDAL, with a handle of its own.
void readByGdal(const std::string& path, int size, int block, int cells, GDALRIOResampleAlg how, int first = 0,
                int step = 1) {
    GDALDataset* dataset = GDALDataset::Open(path.c_str());
    GDALRasterBand* band = dataset->GetRasterBand(1);
    std::vector<uint16_t> pixels(static_cast<size_t>(cells) * cells);
    GDALRasterIOExtraArg extra;
    INIT_RASTERIO_EXTRA_ARG(extra);
    extra.eResampleAlg = how;
    int turn = 0;
    forEachTile(size, size, block, block, [&](int x, int y, int width, int height) {
        // Counting all tiles but reading every `step`th shares them out without a lock: with a
        // step of 8, the reader with `first` 3 takes tiles 3, 11, 19 and so on. The defaults take
        // them all.
        if (turn++ % step != first) return;
        // The window is scaled by cells / block: 272 cells at the edge, with 256 cells for a block
        // of 512, give 136. The lower bound of 1 keeps a very narrow window from becoming empty.
        const int w = std::max(1, width * cells / block), h = std::max(1, height * cells / block);
        if (band->RasterIO(GF_Read, x, y, width, height, pixels.data(), w, h, GDT_UInt16, 0, 0, &extra) != CE_None)
            abort();
    });
    GDALClose(dataset);
}

// Reads the same tiles as readByGdal, with the same scaling and sharing. The source comes from the
// caller, so several threads can use one, while each call has a counter and a buffer of its own.
void readByUs(const RasterSource& source, int size, int block, int cells, Resampling how, int first = 0, int step = 1) {
    int turn = 0;
    const OwnedPlane whole(cells, cells, PT_U16);
    forEachTile(size, size, block, block, [&](int x, int y, int width, int height) {
        if (turn++ % step != first) return;
        // A view of the buffer, which is cut to the tile while the buffer keeps its full size for
        // the next one.
        Plane plane = whole.plane();
        plane.width = std::max(1, width * cells / block);
        plane.height = std::max(1, height * cells / block);
        // The mask has to be cut along with the width and height, so that it has exactly one entry
        // for each cell of the smaller plane.
        plane.valid = {plane.valid.data(), static_cast<size_t>(plane.width) * plane.height};
        source.read(
            1,
            {static_cast<double>(x), static_cast<double>(y), static_cast<double>(width), static_cast<double>(height)},
            plane, how);
    });
}

// Calls work(0) to work(count - 1), each on its own thread. The number is captured by value,
// because the loop changes `t` while the threads start; the work is captured by reference, which
// holds because all the threads are joined before this returns.
template<class Work> void inThreads(int count, Work work) {
    std::vector<std::thread> threads;
    for (int t = 0; t < count; ++t) threads.emplace_back([&, t] { work(t); });
    for (std::thread& thread : threads) thread.join();
}

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : std::filesystem::temp_directory_path().string() + "/store_bench";
    const int size = argc > 2 ? atoi(argv[2]) : 10000;
    std::filesystem::create_directories(folder);
    printf("%d x %d cells of 16 bits, blocks of 512; best of three\n%-46s %10s %10s %6s\n", size, size, "", "ours",
           "GDAL", "ratio");

    for (const char* compression : {"NONE", "LZW"}) {
        const std::string path = folder + "/" + compression + ".tif";
        // A file found here is read as it is, so it must have been made with the same number of
        // cells.
        if (!std::filesystem::exists(path)) {
            RasterWriter writer(
                path, formatNamed("TIFF"),
                {.columns = size,
                 .rows = size,
                 .type = PT_U16,
                 .hasHoles = false,
                 .options = {std::string("COMPRESS=") + compression, "BLOCKXSIZE=512", "BLOCKYSIZE=512"}});
            const OwnedPlane block(512, 512, PT_U16);
            forEachTile(size, size, 512, 512, [&](int x, int y, int width, int height) {
                Plane plane = block.plane();
                plane.width = width;
                plane.height = height;
                plane.valid = {plane.valid.data(), static_cast<size_t>(width) * height};
                // Marks the cells valid after the mask was cut, so just those of this tile.
                plane.valid.setAll();
                // The value depends on the place in the whole raster and not on the tile: a gentle
                // slope with a ripple of 0 to 6. Column 513, row 1 gives 2000 + 32 + 0 + 2 = 2034.
                // With 10000 cells a side the values stay below 3742, well within 16 bits.
                for (int i = 0; i < width * height; ++i) {
                    const int column = x + i % width, row = y + i / width;
                    static_cast<uint16_t*>(plane.pixels)[i] =
                        static_cast<uint16_t>(2000 + column / 16 + row / 9 + (column * 31 + row * 17) % 7);
                }
                writer.write(x, y, {&plane, 1});
            });
            // The file has to be finished before the comparisons below open it.
            writer.finish();
        }
        const std::string title = std::string(compression) + ": ";
        // Opens the source anew at each call. Used within the measured work, it makes our times
        // include the opening, as GDAL's do.
        const auto open = [&] { return RasterSource::open(path); };
        compare((title + "blocks of 512").c_str(),
                seconds([&] { readByUs(*open(), size, 512, 512, Resampling::nearest); }),
                seconds([&] { readByGdal(path, size, 512, 512, GRIORA_NearestNeighbour); }));
        // Blocks of 512 cells are read into 1024, so a new cell is half as wide as an old one; the
        // doubled cases below read them into 256.
        compare((title + "cells halved, bilinear").c_str(),
                seconds([&] { readByUs(*open(), size, 512, 1024, Resampling::bilinear); }),
                seconds([&] { readByGdal(path, size, 512, 1024, GRIORA_Bilinear); }));
        compare((title + "cells doubled, bilinear").c_str(),
                seconds([&] { readByUs(*open(), size, 512, 256, Resampling::bilinear); }),
                seconds([&] { readByGdal(path, size, 512, 256, GRIORA_Bilinear); }));
        compare((title + "cells doubled, nearest").c_str(),
                seconds([&] { readByUs(*open(), size, 512, 256, Resampling::nearest); }),
                seconds([&] { readByGdal(path, size, 512, 256, GRIORA_NearestNeighbour); }));
        // Here one source is opened for each run and shared by the eight threads, thread t taking
        // every eighth tile from t on.
        compare((title + "eight threads, one source (GDAL: one thread)").c_str(), seconds([&] {
                    const auto source = open();
                    inThreads(8, [&](int t) { readByUs(*source, size, 512, 512, Resampling::nearest, t, 8); });
                }),
                seconds([&] { readByGdal(path, size, 512, 512, GRIORA_NearestNeighbour); }));
        const std::string copy = folder + "/copy.tif";
        compare((title + "copied (gdal_translate)").c_str(), seconds([&] {
                    // Replacing is needed because the three runs write to the same path.
                    saveRaster(*open(), copy, formatNamed("TIFF"),
                               {.options = {std::string("COMPRESS=") + compression}, .replace = true});
                }),
                seconds([&] {
                    // The command goes through a shell, which has to understand the variable set
                    // in front and the single quotes. Its time includes starting the process.
                    const std::string command =
                        "GDAL_NUM_THREADS=ALL_CPUS gdal_translate -q -co TILED=YES -co COMPRESS=" +
                        std::string(compression) + " '" + path + "' '" + copy + "'";
                    if (std::system(command.c_str()) != 0) abort();
                }));
        std::filesystem::remove(copy);
    }
    std::filesystem::remove_all(folder);
}

// Opens a mosaic dataset in several threads at once and reads windows at random places:
// bench_openings City.qmd [threads] [windows]
#include <vexa/host.h>
#include <vexa/mosaic.h>
#include <vexa/pixel.h>

#include "bench/stopwatch.h"

#include <cstdlib>
#include <fstream>
#include <random>
#include <thread>
#include <vector>

using namespace vexa;

namespace {

// Measures the time and memory of opening a mosaic dataset, then how reading scales from one
// thread to several. An Opening holds a dataset with its default raster, and its constructor opens
// the dataset before it asks for the raster and the size. main first keeps three openings alive
// side by side. Then each thread makes an Opening of its own and reads random windows from it, so
// no opening is shared and the time includes the openings.
struct Opening {
    Ref<IMosaicDataset> city = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IRaster> raster;
    int32_t width = 0, height = 0;

    explicit Opening(const char* path) {
        check(city->Open(Bstr(path)));
        check(city.query<IRasterDataset>()->CreateDefaultRaster(raster.out()));
        check(raster.query<IRasterProps>()->get_Width(&width));
        check(raster.query<IRasterProps>()->get_Height(&height));
    }
    void read(int windows, unsigned seed) const {
        constexpr int32_t side = 256;
        const auto size = create<IPnt>(classes::Pnt), corner = create<IPnt>(classes::Pnt);
        Ref<IPixelBlock> block;
        check(size->SetCoords(side, side));
        // One block serves all windows; each Read() overwrites it.
        check(raster->CreatePixelBlock(size.get(), block.out()));
        std::mt19937 random(seed);
        const auto place = [&](int32_t cells) {
            // A raster of 1000 cells gives corners from 0 to 743. One no wider than the window
            // gives 0, because max() keeps the divisor at 1 or more.
            return static_cast<double>(random() % static_cast<unsigned>(std::max(1, cells - side)));
        };
        for (int i = 0; i < windows; ++i) {
            check(corner->SetCoords(place(width), place(height)));
            check(raster->Read(corner.get(), block.get()));
        }
    }
};

double megabytes() {
    std::ifstream file("/proc/self/statm");
    double all = 0, here = 0;
    // The second number is the resident memory in pages, counted here as 4096 bytes each: 250
    // pages are 1.024 MB.
    file >> all >> here;
    return here * 4096 / 1e6;
}

}  // namespace

int main(int count, char** arguments) try {
    if (count < 2) return std::fputs("bench_openings City.qmd [threads] [windows]\n", stderr), 2;
    const int most = count > 2 ? std::atoi(arguments[2]) : 6, windows = count > 3 ? std::atoi(arguments[3]) : 400;
    check(LoadServer(RASTER_LIBRARY));
    std::vector<Opening> kept;
    for (int i = 0; i < 3; ++i) {
        const double before = megabytes();
        // Has to be a single run, as each run adds another opening to `kept`.
        const double seconds = bestSeconds(1, [&] { kept.emplace_back(arguments[1]); });
        std::printf("opening %d: %.3f s, %.1f MB\n", i + 1, seconds, megabytes() - before);
    }
    for (const int threads : {1, most}) {
        // The threads are joined when `all` is destroyed at the end of the work, so the time lasts
        // until the slowest one is done. `i` is captured by value because the loop goes on while
        // the threads run; as the seed it gives each thread its own windows.
        const double seconds = bestSeconds(3, [&] {
            std::vector<std::jthread> all;
            for (int i = 0; i < threads; ++i)
                all.emplace_back([&, i] { Opening(arguments[1]).read(windows, static_cast<unsigned>(i)); });
        });
        std::printf("%d threads, %d windows each: %.3f s\n", threads, windows, seconds);
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}

// Cost distance over a network of cells from the middle of a square raster, for distance_network.py.
//
//     make KIND SIZE RASTER          writes a raster of floats: uniform, random or maze-like costs, or the heights of hills
//     cost SIZE COSTS RESULT         one block on one thread; prints the seconds from rasters in memory to results in memory
//     walk SIZE HEIGHTS RESULT       the same for the time that a walker takes over the hills
//     blocks SIZE COSTS THREADS      costs with 64 sources, in 64 blocks, some of them at once

#include "bench/distance_raster.h"
#include "distance_engine/frame/factor_builder.h"
#include "distance_engine/frame/memory_run.h"

#include <cstdlib>

using namespace vexa::fmm;

namespace {

DistanceSettings settingsFor(const std::string& task) {
    DistanceSettings settings;
    settings.networkDistance = true;
    settings.inputs.cost = task == "cost";
    settings.inputs.vertical = task == "walk";
    if (task == "walk") settings.verticalFactor = CreateVerticalFactor({.kind = 11, .low = -89, .hi = 89}, 1);
    return settings;
}

void runBlocks(int size, const char* costs, int threads) {
    const std::vector<float> cost = read(costs, std::size_t(size) * size);
    DistanceCase request;
    request.settings.raster = {0, 0, size, size};
    request.settings.networkDistance = true;
    MemoryRaster sources{std::vector<double>(cost.size(), 1), std::vector<std::uint8_t>(cost.size())};
    for (int i = 0; i < 64; ++i)
        sources.valid[std::size_t(size / 16 + i / 8 * (size / 8)) * size + size / 16 + i % 8 * (size / 8)] = true;
    request.bind(Input::source, std::move(sources));
    request.bind(Input::cost, {std::vector<double>(cost.begin(), cost.end()), {}});
    BlockDriver driver(request, {(size + 7) / 8, (size + 7) / 8, threads});

    const Stopwatch all;
    driver.run();
    std::printf("%.3f\n", all.seconds());
}

}  // namespace

int main(int count, char** arguments) {
    const std::string task = count > 1 ? arguments[1] : "";
    if (task == "make" && count == 5) write(arguments[4], makeRaster(arguments[2], std::atoi(arguments[3])));
    else if ((task == "cost" || task == "walk") && count == 5)
        runOneBlock(settingsFor(task), std::atoi(arguments[2]), arguments[3], arguments[4]);
    else if (task == "blocks" && count == 5) runBlocks(std::atoi(arguments[2]), arguments[3], std::atoi(arguments[4]));
    else return std::fputs("see the head of distance_network.cpp\n", stderr), 2;
}

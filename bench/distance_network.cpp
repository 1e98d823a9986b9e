// Network distance from the middle of a square raster, for distance_network.py.
//
//     make KIND SIZE RASTER          writes a raster of floats: uniform, random or maze-like costs, or the heights of hills
//     cost SIZE COSTS RESULT         one block on one thread; prints the seconds from rasters in memory to results in memory
//     walk SIZE HEIGHTS RESULT       the same for the time that a walker takes over the hills
//     blocks SIZE COSTS THREADS      costs with 64 sources, in 64 blocks, some of them at once

#include "distance_engine/frame/factor_builder.h"
#include "distance_engine/frame/memory_run.h"

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <random>
#include <string>

using namespace vexa::fmm;

namespace {

std::vector<float> read(const char* path, std::size_t count) {
    std::vector<float> costs(count);
    if (!std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(costs.data()), count * sizeof(float)))
        throw std::runtime_error(std::string("cannot read ") + path);
    return costs;
}

void write(const char* path, const std::vector<float>& values) {
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(float));
    if (!file.flush())
        throw std::runtime_error(std::string("cannot write ") + path);
}

std::vector<float> makeRaster(const std::string& kind, int size) {
    std::vector<float> values(std::size_t(size) * size, 1);
    std::mt19937 random(1);
    std::uniform_real_distribution<float> cost(1, 10);
    for (int row = 0; row < size; ++row)
        for (int column = 0; column < size; ++column) {
            float& here = values[std::size_t(row) * size + column];
            if (kind == "random")
                here = cost(random);
            // Corridors eight cells wide between walls that have a gap every 64 cells, shifted from wall to wall.
            else if (kind == "maze" && row % 8 == 0 && (column + row * 7 / 8) % 64 != 3)
                here = 1000;
            else if (kind == "hills")
                here = static_cast<float>(5 * std::sin(row / 40.0) * std::cos(column / 55.0));
        }
    return values;
}

/// Hands out one raster, whatever it is bound as, and takes distances.
class PlainHost : public Host {
public:
    PlainHost(const std::vector<float>& raster, int size) : distance(raster.size()), raster_(raster), size_(size) {}

    void readInput(Input input, const Box& box, InputPixels& pixels) override {
        pixels.values.assign(box.cells(), 1);
        pixels.valid.assign(box.cells(), input != Input::source);
        if (input == Input::source && box.contains(size_ / 2, size_ / 2))
            pixels.valid[box.at(size_ / 2, size_ / 2)] = true;
        if (input != Input::source)
            for (int row = 0; row < box.height; ++row)
                std::copy_n(&raster_[std::size_t(box.row + row) * size_ + box.column], box.width,
                            &pixels.values[std::size_t(row) * box.width]);
    }
    void writeOutput(Output, const Box& box, const OutputPixels& pixels) override {
        const auto& values = std::get<std::vector<float>>(pixels.bands[0]);
        for (int row = 0; row < box.height; ++row)
            std::copy_n(&values[std::size_t(row) * box.width], box.width,
                        &distance[std::size_t(box.row + row) * size_ + box.column]);
    }
    void loadState(const Box&, StatePixels&) override { throw std::logic_error("the cells stay in memory"); }
    void saveState(const StatePixels&) override { throw std::logic_error("the cells stay in memory"); }

    std::vector<float> distance;

private:
    const std::vector<float>& raster_;
    int size_;
};

class Stopwatch {
public:
    double seconds() const { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count(); }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

void runOneBlock(bool walk, int size, const char* raster, const char* result) {
    const std::vector<float> values = read(raster, std::size_t(size) * size);
    PlainHost host(values, size);
    DistanceSettings settings;
    settings.raster = {0, 0, size, size};
    settings.networkDistance = settings.singleBlock = true;
    settings.inputs.cost = !walk;
    settings.inputs.vertical = walk;
    if (walk)
        settings.verticalFactor = CreateVerticalFactor({.kind = 11, .low = -89, .hi = 89}, 1);
    settings.margin = 0;

    const Stopwatch all;
    {
        Tiles tiles(settings, host, settings.raster, Tiles::Origin::inputs);
        CreateEngineBlock(tiles);
        RunDistance(tiles, {});
        WriteEngineOutputs(tiles);
    }
    std::printf("%.3f\n", all.seconds());
    write(result, host.distance);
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
    BlockDriver driver(request, {(size + 7) / 8, (size + 7) / 8, false, threads});

    const Stopwatch all;
    driver.run();
    std::printf("%.3f\n", all.seconds());
}

}  // namespace

int main(int count, char** arguments) {
    const std::string task = count > 1 ? arguments[1] : "";
    if (task == "make" && count == 5)
        write(arguments[4], makeRaster(arguments[2], std::atoi(arguments[3])));
    else if ((task == "cost" || task == "walk") && count == 5)
        runOneBlock(task == "walk", std::atoi(arguments[2]), arguments[3], arguments[4]);
    else if (task == "blocks" && count == 5)
        runBlocks(std::atoi(arguments[2]), arguments[3], std::atoi(arguments[4]));
    else
        return std::fputs("see the head of distance_network.cpp\n", stderr), 2;
}

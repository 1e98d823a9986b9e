/*
 * Makes, loads and saves square rasters of floats and times the distance engine on one of them.
 * runOneBlock reads the raster, wraps it in a PlainHost, has the engine create, run and write one
 * block, and then saves what the host has collected. The engine fetches inputs box by box through
 * readInput and returns results through writeOutput. The clock covers the engine's steps, while
 * reading and writing files stay outside it.
 */
#pragma once
// Common parts of the distance benchmarks: square rasters of floats in files, a minimal host for the engine, and a
// stopwatch.

#include "distance_engine/frame/engine.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

namespace vexa::fmm {

inline std::vector<float> read(const char* path, std::size_t count) {
    std::vector<float> costs(count);
    // A file with fewer than count floats sets the stream's fail bit and throws; bytes beyond
    // count are ignored.
    if (!std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(costs.data()), count * sizeof(float)))
        throw std::runtime_error(std::string("cannot read ") + path);
    return costs;
}

inline void write(const char* path, const std::vector<float>& values) {
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(float));
    // Flushing here brings out errors that would otherwise go unnoticed when the destructor closes
    // the file. A failed open ends here too.
    if (!file.flush()) throw std::runtime_error(std::string("cannot write ") + path);
}

// Cells start at 1, so a kind that isn't matched below gives the uniform raster. The fixed seed
// makes random costs repeat from run to run.
inline std::vector<float> makeRaster(const std::string& kind, int size) {
    std::vector<float> values(std::size_t(size) * size, 1);
    std::mt19937 random(1);
    std::uniform_real_distribution<float> cost(1, 10);
    for (int row = 0; row < size; ++row)
        for (int column = 0; column < size; ++column) {
            // In a maze, every eighth row from row 0 is a wall of cost 1000. The gap moves 7
            // columns to the left from wall to wall: it is at column 3 in row 0, and at column 60
            // in row 8, where (60 + 7) % 64 = 3.
            float& here = values[std::size_t(row) * size + column];
            if (kind == "random") here = cost(random);
            // Corridors eight cells wide between walls that have a gap every 64 cells, shifted from wall to wall.
            else if (kind == "maze" && row % 8 == 0 && (column + row * 7 / 8) % 64 != 3) here = 1000;
            else if (kind == "hills") here = static_cast<float>(5 * std::sin(row / 40.0) * std::cos(column / 55.0));
        }
    return values;
}

// Hands out one raster, whatever it is bound as, and takes distances.
class PlainHost : public Host {
public:
    // The raster is kept by reference and must outlive the host, while the result gets its full
    // size at once.
    PlainHost(const std::vector<float>& raster, int size) : distance(raster.size()), raster_(raster), size_(size) {}

    // As the source, just the middle cell is valid, and only if the box contains it. For other
    // inputs all cells are valid and their values are copied row by row. The box must lie within
    // the raster, since nothing is clipped here: with size 100, a box at row 10 and column 20
    // starts at element 1020.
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
    // The kind of output is ignored, so a second output would overwrite the first. Band 0 must
    // hold floats, or std::get throws.
    void writeOutput(Output, const Box& box, const OutputPixels& pixels) override {
        const auto& values = std::get<std::vector<float>>(pixels.bands[0]);
        for (int row = 0; row < box.height; ++row)
            std::copy_n(&values[std::size_t(row) * box.width], box.width,
                        &distance[std::size_t(box.row + row) * size_ + box.column]);
    }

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

// From a raster in a file to distances in a file, as one block. Prints the seconds in between.
inline void runOneBlock(DistanceSettings settings, int size, const char* raster, const char* result) {
    const std::vector<float> values = read(raster, std::size_t(size) * size);
    PlainHost host(values, size);
    settings.raster = {0, 0, size, size};
    settings.singleBlock = true;
    settings.margin = 0;

    const Stopwatch all;
    {
        // The braces end the life of the tiles before the clock is read, so releasing them is part
        // of the measured time.
        Tiles tiles(settings, host, settings.raster);
        CreateEngineBlock(tiles);
        runEngineBlock(tiles, {});
        WriteEngineOutputs(tiles);
    }
    std::printf("%.3f\n", all.seconds());
    write(result, host.distance);
}

}  // namespace vexa::fmm

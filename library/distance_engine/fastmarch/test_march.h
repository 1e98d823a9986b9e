#pragma once
// Helpers for testing fast marching: rasters given by formulas.

#include "distance_engine/frame/memory_run.h"

#include <functional>
#include <initializer_list>
#include <random>

namespace vexa::fmm {

using Formula = std::function<double(int column, int row)>;

inline MemoryRaster rasterOf(const Box& raster, const Formula& value) {
    MemoryRaster made;
    for (int row = 0; row < raster.height; ++row)
        for (int column = 0; column < raster.width; ++column) made.values.push_back(value(column, row));
    return made;
}

// A fast marching request with sources in the given cells, all with the id 1.
inline DistanceCase marchCase(int width, int height, std::initializer_list<Position> sources) {
    DistanceCase request;
    request.settings.raster = {0, 0, width, height};
    MemoryRaster raster = rasterOf(request.settings.raster, [](int, int) { return 1; });
    raster.validity.assign(raster.values.size(), 0);
    for (const Position& source : sources) raster.validity[request.settings.raster.at(source.column, source.row)] = 1;
    request.bind(Input::source, std::move(raster));
    return request;
}

// Random values between `low` and `high`, and no data in one of every `holes` cells.
inline MemoryRaster roughRaster(const Box& raster, unsigned seed, double low, double high, int holes = 0) {
    std::mt19937 random(seed);
    MemoryRaster made = rasterOf(raster, [&](int, int) { return low + (high - low) * (random() / 0x1p32); });
    if (holes > 0)
        for (std::size_t i = 0; i < made.values.size(); ++i) made.validity.push_back(random() % holes != 0);
    return made;
}

}  // namespace vexa::fmm

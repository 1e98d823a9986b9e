// Fast marching (Sethian 1996) from the middle of a square raster, for distance_march.py.
//
//     cost SIZE COSTS RESULT         plain fast marching; prints the seconds from rasters in memory to results in memory
//     walk SIZE HEIGHTS RESULT       the time that a walker takes over the hills
//
// `bench_distance_network make` writes the rasters.

#include "bench/distance_raster.h"
#include "distance_engine/frame/factor_builder.h"

#include <cstdlib>

int main(int count, char** arguments) {
    using namespace vexa::fmm;
    const std::string task = count == 5 ? arguments[1] : "";
    DistanceSettings settings;
    if (task == "cost") {
        settings.inputs.cost = true;
    } else if (task == "walk") {
        settings.inputs.vertical = true;
        settings.verticalFactor = CreateVerticalFactor({.kind = 11, .low = -89, .hi = 89}, 1);
    } else {
        return std::fputs("see the head of distance_march.cpp\n", stderr), 2;
    }
    runOneBlock(settings, std::atoi(arguments[2]), arguments[3], arguments[4]);
}

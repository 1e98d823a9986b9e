#pragma once
// The interface between the engine and its environment. An operation, a test or a benchmark derives from `Host`. The
// engine calls it on the thread that runs the block. Exceptions from these calls end the run.

#include "distance_engine/frame/grid.h"

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

namespace vexa::fmm {

enum class Input { source, value, cost, surface, horizontal, vertical, destinations };
enum class Output { distance, localDirection, allocation, globalDirection, sourceLocation, backlink };

// The pixels in a box of an input raster, row by row. Cells with NoData and cells outside of the raster are invalid.
struct InputPixels {
    std::vector<double> values;
    std::vector<std::uint8_t> validity;
};

// The pixels in a box of a result, row by row. All bands have data in the same cells. Source ids are given in full; a
// narrower band takes their low bits.
struct OutputPixels {
    using Band = std::variant<std::vector<float>, std::vector<std::int64_t>, std::vector<std::int32_t>,
                              std::vector<std::uint16_t>, std::vector<std::int16_t>>;
    std::vector<Band> bands;
    std::vector<std::uint8_t> validity;
};

class Host {
public:
    virtual ~Host() = default;

    // Fills `pixels` with a box of an input, which may lie partly or completely outside of the raster. In a raster that
    // covers all longitudes, columns beyond one side are those of the other side.
    virtual void readInput(Input input, const Box& box, InputPixels& pixels) = 0;

    virtual void writeOutput(Output output, const Box& box, const OutputPixels& pixels) = 0;

    // Called every few thousand cells, and about ten times a second where these take longer. May throw to stop the run.
    // `done` is the fraction of cells that are final, or negative if unknown.
    virtual void progress(double /*done*/) {}

    // For geodesic runs: convert map coordinates to longitude and latitude in angular units, and back, in place.
    virtual void toGeographic(std::span<std::array<double, 2>>) {}
    virtual void toMap(std::span<std::array<double, 2>>) {}
};

}  // namespace vexa::fmm

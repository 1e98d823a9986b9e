#pragma once
// All that the engine asks of the world around it. An operation, a test or a benchmark derives from `Host`; the engine
// calls it on the thread that runs the block. Whatever goes wrong in a call is thrown and ends the run.

#include "distance_engine/frame/grid.h"

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

namespace vexa::fmm {

enum class Input { source, value, cost, surface, horizontal, vertical, destinations };
enum class Output { distance, localDirection, allocation, globalDirection, sourceLocation, backlink };

// A box of an input raster, row by row. Cells outside the raster and cells of NoData are not valid.
struct InputPixels {
    std::vector<double> values;
    std::vector<std::uint8_t> valid;
};

// A box of a result, row by row; all its bands have data in the same cells. Source ids are given whole: a narrower band
// takes their low bits.
struct OutputPixels {
    using Band = std::variant<std::vector<float>, std::vector<std::int64_t>, std::vector<std::int32_t>,
                              std::vector<std::uint16_t>, std::vector<std::int16_t>>;
    std::vector<Band> bands;
    std::vector<std::uint8_t> valid;
};

// The lasting state of a box of cells: what a block keeps between its runs and what it hands to its neighbours. Every
// plane holds 64 bits a cell or is empty when the run has no use for it. Source ids and locations are bit patterns:
// whoever stores them must copy bytes, and never scale them or compare them with a NoData value.
struct StatePixels {
    Box box;
    std::vector<double> value, cost, surface, horizontal, vertical;
    std::vector<double> localDirection, growth, backLink;
    std::vector<std::uint64_t> sourceId, sourceLocation;
    std::vector<std::uint8_t> valid;    // every input has data here
    std::vector<std::uint8_t> reached;  // the value came from a source
    std::vector<std::uint8_t> destination;
};

class Host {
public:
    virtual ~Host() = default;

    // Fills `pixels` with a box of an input, which may lie partly or wholly outside the raster. On a raster around the
    // world the columns beyond its edges are those of the other side.
    virtual void readInput(Input input, const Box& box, InputPixels& pixels) = 0;

    // A box of the block's state, as the last `saveState` left it.
    virtual void loadState(const Box& box, StatePixels& state) = 0;
    virtual void saveState(const StatePixels& state) = 0;

    virtual void writeOutput(Output output, const Box& box, const OutputPixels& pixels) = 0;

    // Called every few thousand cells: whoever wants the run to stop throws. `done` is the share of the cells that are
    // final, or negative when nobody can know it.
    virtual void progress(double /*done*/) {}

    // Geodesic runs: from map coordinates to longitude and latitude in angular units, and back, in place.
    virtual void toGeographic(std::span<std::array<double, 2>>) {}
    virtual void toMap(std::span<std::array<double, 2>>) {}
};

}  // namespace vexa::fmm

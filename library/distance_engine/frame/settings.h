#pragma once
// What one distance accumulation is asked to do: a plain record that the caller fills once and that nobody changes
// while blocks are being worked on, so that any number of them can share it.

#include "distance_engine/frame/factor_rules.h"
#include "distance_engine/frame/grid.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>

namespace vexa::fmm {

// The accumulated cost of a cell that nothing has reached; such cells are NoData in every result.
inline constexpr double notReached = std::numeric_limits<double>::max();

// What a source imposes on the cells that it reaches.
struct SourceCharacteristicsEntry {
    double costMultiplier = 1.0;
    double startCost = 0.0;
    double resistanceRate = 0.0;   // growth of the cost with every move; network distance only
    double capacity = notReached;  // the largest accumulated cost
    // Moves are judged as made from the reached cell towards the source. Callers set it by the name "MotionFromSource": a
    // truth means what the name says, but a number other than 0 sets the flag, and callers rely on that.
    bool towardsSource = false;
};

// The rasters that can be read beside "Source", which is always there.
struct BoundInputs {
    bool value = false;  // gives the ids of the sources; the cells are still those of "Source"
    bool cost = false;
    bool surface = false;     // heights that lengthen a move
    bool horizontal = false;  // directions for the horizontal factor
    bool vertical = false;    // heights for the vertical factor
    bool destinations = false;
};

struct WantedOutputs {
    bool distance = true;
    bool localDirection = false;
    bool allocation = false;
    bool globalDirection = false;
    bool sourceLocation = false;
    bool backlink = false;
    bool localDirectionAsBand = false;  // a second band of the distance
    bool sourceLocationAsBand = false;  // a second and third band of the allocation

    bool anyLocalDirection() const { return localDirection || localDirectionAsBand; }
    bool anySourceLocation() const { return globalDirection || sourceLocation || sourceLocationAsBand; }
};

struct DistanceSettings {
    // The raster
    Box raster;                                                  // all of it, in cells
    double cellWidth = 1, cellHeight = 1;                        // map units
    double west = 0, north = 0;                                  // map coordinates of its north-west corner
    double metresPerUnit = 1;                                    // of the map
    double surfaceMetresPerUnit = 1, verticalMetresPerUnit = 1;  // of the heights in the two rasters

    // On the spheroid instead of in the plane
    bool geodesic = false;
    double semiMajorAxis = 6378137, flattening = 1 / 298.257223563;
    double radiansPerUnit = radiansPerDegree;  // of the geographic coordinates that the host gives
    bool inDegrees = false;                    // the map's own coordinates are geographic

    // A raster around the world: its first and its last column are neighbours
    bool wrapAround = false;
    double seamGap = 0;  // map units between its east and its west edge, the long way round taken away

    BoundInputs inputs;
    WantedOutputs outputs;

    // Sources
    SourceCharacteristicsEntry defaultCharacteristics;
    std::map<std::int64_t, SourceCharacteristicsEntry> sourceCharacteristics;  // by source id
    // From a raster's value to the id; others are no sources.
    std::optional<std::unordered_map<std::int64_t, std::int64_t>> sourceIds;

    // How distance spreads
    bool networkDistance = false;  // by moves to the eight neighbours; else by fast marching. Never on the spheroid
    HorizontalFactor horizontalFactor;
    VerticalFactor verticalFactor;

    // How the raster is cut and held
    int margin = 1;  // cells by which neighbouring blocks reach into each other; 4 for fast marching with factors
    bool singleBlock = false;  // one block is the whole raster: only then may a run stop at its last destination
    int tileWidth = 256, tileHeight = 256;
    int threads = 1;  // that read a block and work out its results; the front itself moves on one. They share the host
    std::int64_t memoryBudget =
        0;                      // bytes of a block's cells, above which they go to a scratch file; 0: half the memory
    std::string scratchFolder;  // empty: the system's

    bool hasFactors() const { return inputs.horizontal || inputs.vertical; }
    // The cells that blocks can hold: the raster, and with wrap-around the copies of its outer columns.
    Box heldCells() const { return wrapAround ? raster.grown(margin, 0) : raster; }
    // Where the column of a cell, which may be such a copy, lies on the raster itself.
    int columnOnRaster(int column) const {
        return wrapAround ? (column % raster.width + raster.width) % raster.width : column;
    }
    const SourceCharacteristicsEntry& characteristicsOf(std::int64_t sourceId) const {
        const auto found = sourceCharacteristics.find(sourceId);
        return found == sourceCharacteristics.end() ? defaultCharacteristics : found->second;
    }
    // Whether the result is the same however the raster is cut. Otherwise a cell that one source has taken from another
    // may have spread before, and on ground with factors a front is searched for beyond the margin. By fast
    // marching it is so for a single source alone: between two their fronts end, and whose a cell is decides how it goes on.
    bool canBeCut() const {
        return sourceCharacteristics.empty() && !costsGrow() && (networkDistance || !hasFactors());
    }
    // Whether costs grow from move to move on the way from a source, which needs a number of its own in every cell.
    bool costsGrow() const {
        const auto grows = [](const auto& source) { return source.second.resistanceRate != 0; };
        return networkDistance &&
               (defaultCharacteristics.resistanceRate != 0 || std::ranges::any_of(sourceCharacteristics, grows));
    }
};

}  // namespace vexa::fmm

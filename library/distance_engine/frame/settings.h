#pragma once
// The settings of a distance accumulation: a plain struct that the caller fills in once. It doesn't change while blocks
// are processed, so any number of blocks can share it.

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

// The accumulated cost of a cell that hasn't been reached. Such cells are NoData in all results.
inline constexpr double notReached = std::numeric_limits<double>::max();

// The properties of a source that influence how it spreads.
struct SourceCharacteristicsEntry {
    double costMultiplier = 1.0;
    double startCost = 0.0;
    double resistanceRate = 0.0;   // increase of the cost with each move; for network distance only
    double capacity = notReached;  // the largest accumulated cost
    // Moves are evaluated as if they led from the reached cell to the source. The argument "MotionFromSource"
    // determines this flag: the boolean true clears it, but a number other than 0 sets it, and callers rely on
    // both.
    bool towardsSource = false;
};

// The optional input rasters; "Source" always exists.
struct BoundInputs {
    bool value = false;  // gives the ids of the sources, while "Source" determines their cells
    bool cost = false;
    bool surface = false;     // heights that make moves longer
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
    Box raster;                                                  // the whole raster, in cells
    double cellWidth = 1, cellHeight = 1;                        // map units
    double west = 0, north = 0;                                  // map coordinates of the north-western corner
    double metresPerUnit = 1;                                    // of the map's unit
    double surfaceMetresPerUnit = 1, verticalMetresPerUnit = 1;  // of the heights in both rasters

    // On the spheroid instead of in the plane
    bool geodesic = false;
    double semiMajorAxis = 6378137, flattening = 1 / 298.257223563;
    double radiansPerUnit = radiansPerDegree;  // of the geographic coordinates that the host returns
    bool inDegrees = false;                    // the map coordinates are longitude and latitude

    // In a raster that covers all longitudes, the first and last columns are neighbours.
    bool wrapAround = false;
    double seamGap = 0;  // distance in map units between the eastern and the western edge across the seam

    BoundInputs inputs;
    WantedOutputs outputs;

    // Sources
    SourceCharacteristicsEntry defaultCharacteristics;
    std::map<std::int64_t, SourceCharacteristicsEntry> sourceCharacteristics;  // by source id
    // Source ids by raster value. Cells with other values aren't sources.
    std::optional<std::unordered_map<std::int64_t, std::int64_t>> sourceIds;

    // How distance spreads
    bool networkDistance = false;  // moves to the eight neighbours instead of fast marching; always planar
    HorizontalFactor horizontalFactor;
    VerticalFactor verticalFactor;

    // How the raster is cut and held
    int margin = 1;            // overlap of neighbouring blocks in cells; 4 for fast marching with factors
    bool singleBlock = false;  // the whole raster is one block, so a run may stop at its last destination
    int tileWidth = 256, tileHeight = 256;
    // The number of threads that read inputs and write results; the front itself uses a single one. The host must be
    // thread-safe.
    int threads = 1;
    // Bytes of a block's cells, above which they go to a scratch file; 0: half the memory.
    std::int64_t memoryBudget = 0;
    // Free memory that a block leaves, even if its cells have to go to a scratch file for that. Memory counts as free
    // until it is used, so processes that start together are all promised the same half.
    std::int64_t bytesForOthers = 0;
    std::string scratchFolder;  // empty: the system's

    bool hasFactors() const { return inputs.horizontal || inputs.vertical; }
    // All cells that blocks may contain: the raster, and copies of its outer columns if it wraps around.
    Box heldCells() const { return wrapAround ? raster.grown(margin, 0) : raster; }
    // Converts a column beyond the raster's edges, where copies lie, to the original one.
    int columnOnRaster(int column) const {
        return wrapAround ? (column % raster.width + raster.width) % raster.width : column;
    }
    const SourceCharacteristicsEntry& characteristicsOf(std::int64_t sourceId) const {
        const auto found = sourceCharacteristics.find(sourceId);
        return found == sourceCharacteristics.end() ? defaultCharacteristics : found->second;
    }
    // Whether the result is independent of the division into blocks. It isn't if sources have different
    // characteristics, because a cell taken over by another source may have spread before; nor for fast marching with
    // factors, where ways reach beyond the margin. Fast marching without factors requires a single source as well:
    // fronts of several sources end at each other, so it matters which of them gets a cell.
    bool canBeCut() const {
        return sourceCharacteristics.empty() && !costsGrow() && (networkDistance || !hasFactors());
    }
    // Whether the cost increases with each move from a source, which requires an additional value for each cell.
    bool costsGrow() const {
        const auto grows = [](const auto& source) { return source.second.resistanceRate != 0; };
        return networkDistance &&
               (defaultCharacteristics.resistanceRate != 0 || std::ranges::any_of(sourceCharacteristics, grows));
    }
};

}  // namespace vexa::fmm

// Judges a flight by the places of its cameras, and decides how images that may show the same ground are found.
//
// Pairs are chosen by several methods: neighbours in the order in which images were taken, overlapping footprints,
// distance, existing tie points, and similarity of the images. When places or angles can't be trusted, footprints can't
// either: then more neighbours are tried, and similarity helps.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/geometry/vector3.h"

#include <cmath>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

struct PlannedImage {
    int32_t id = 0;
    std::string name;
    Shape footprint;      // in the catalog's reference
    double cellSize = 0;  // 0: unknown
    double date = NAN;    // when it was taken

    // Only frame cameras have the following.
    bool isFrame = false, knowsRotation = true, knowsHeight = true;
    std::optional<Vector3> centre;  // metres; empty: unknown
    double tilt = 0;                // angle from the nadir, in degrees
    std::string camera;
};

struct PairMethods {
    enum : uint32_t { sequence = 1, coverage = 2, distance = 4, tiePoints = 8, similarity = 16 };
    uint32_t chosenMethods = sequence | coverage | distance | tiePoints;
    std::map<uint32_t, int32_t> callersChoice;  // the caller's choice for single methods: 0 switches one off
    int32_t radius = 3;                         // partners in each direction

    bool has(uint32_t any) const { return (chosenMethods & any) != 0; }
    void enable(uint32_t method) {
        if (const auto said = callersChoice.find(method); said == callersChoice.end() || said->second != 0)
            chosenMethods |= method;
    }
};

// Sorts images by date when all have one, else by name.
void sortByFlight(std::vector<PlannedImage>& images);

// Chooses the methods for images in the order in which they were taken. The places of scanned films tell nothing.
void classifyFlight(const std::vector<PlannedImage>& images, bool isScanned, PairMethods& methods);

bool isMultiHeadCamera(const std::vector<const PlannedImage*>& stations);
bool isUnstructuredFlight(const std::vector<const PlannedImage*>& stations);

}  // namespace vexa

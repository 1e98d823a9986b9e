// What the cameras' places tell of a flight, and how images that may show the same ground are therefore looked for.
//
// Pairs are chosen by several methods: neighbours in the order in which images were taken, footprints that cover each other,
// nearness, tie points that are there already, and likeness of the images. Where places or views can't be trusted, nor can
// footprints: then more neighbours are tried, and likeness helps.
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

    // Of frame cameras
    bool isFrame = false, knowsRotation = true, knowsHeight = true;
    std::optional<Vector3> centre;  // metres; none: unknown
    double tilt = 0;                // degrees from straight down
    std::string camera;
};

struct PairMethods {
    enum : uint32_t { sequence = 1, coverage = 2, distance = 4, tiePoints = 8, similarity = 16 };
    uint32_t chosen = sequence | coverage | distance | tiePoints;
    std::map<uint32_t, int32_t> told;  // what the caller said of single ones: 0 keeps one off
    int32_t radius = 3;                // partners in each direction

    bool has(uint32_t any) const { return (chosen & any) != 0; }
    void enable(uint32_t method) {
        if (const auto said = told.find(method); said == told.end() || said->second != 0) chosen |= method;
    }
};

// By date where all have one, else by name.
void sortByFlight(std::vector<PlannedImage>& images);

// Scans of films tell nothing by their places. Images come in the order in which they were taken.
void classifyFlight(const std::vector<PlannedImage>& images, bool isScanned, PairMethods& methods);

bool isMultiHeadCamera(const std::vector<const PlannedImage*>& stations);
bool isUnstructuredFlight(const std::vector<const PlannedImage*>& stations);

}  // namespace vexa

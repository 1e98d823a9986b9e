// What a program for dense surfaces is asked to do. The raster library starts each of them with a file of options and the
// name of a file for an answer, which nobody reads. The options are one JSON object:
//
//     {"path": "out/City_3_1_f.las",                          the cloud to write
//      "demGSD": 0.25,                                        the width of a cell of the surface
//      "minx": 500000, "miny": 5500000, "maxx": 500250, "maxy": 5500250,
//      "lasFiles": ["out/City_pair_7_9.las"],
//      "pcs": {"name": "WGS 84 / UTM zone 33N", "code": 32633, "vcsCode": 0, "prj": "..."},
//      ...}                                                   what only some programs need, and the user's own options
#pragma once

#include "platform/core/json.h"
#include "platform/geometry/shape.h"
#include "platform/geometry/spatial_reference.h"

#include <nlohmann/json.hpp>

#include <string>
#include <vector>

namespace vexa {

struct Task {
    explicit Task(const std::string& path);

    // Options that users typed arrive as texts.
    double number(const char* name, double otherwise) const;

    Json json;
    std::string output;
    double cell = 0;
    Box2 extent;
    std::vector<std::string> clouds;
    SpatialReference reference;  // of the extent; unknown when nothing tells it
};

// Unknown when `json` is none.
SpatialReference referenceIn(const Json& json);

// The `main` of such a program. It returns 0 when `work` succeeded. Otherwise it writes one line about the reason to
// standard error, and returns 1.
int runTask(int count, char** words, const char* program, void (*work)(const Task& task));

}  // namespace vexa

// What an adjustment answers: a JSON document (".bao") with the new model of each image, and, when all points are wanted, a
// file of them beside it (".brf").
#pragma once

#include "engine/description.h"

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

namespace vexa {

struct Solution {
    struct Residual {
        int32_t image = 0;
        Coord by{};  // from where the point was measured to where it should show up, in image coordinates
        bool used = true;
    };
    struct Point {
        int32_t id = 0, type = 1;
        bool used = true;
        Vector3 place{};  // not-a-number: unknown
        std::vector<Residual> residuals;
    };

    Json images = Json::array(), pairs = Json::array(), quality = Json::object();
    std::vector<Point> points;
    std::vector<std::string> errors, warnings, messages;
    bool isFlat = false;  // without sensors: then the document tells of all points, wanted beside it or not

    // Root mean squares are of one coordinate here, in x and y alike: of an image's residuals and, for the whole block, of those of
    // tie points; without any, of control points.
    static double rmsOf(double squares, double sights) { return std::sqrt(squares / (2 * sights)); }
    double rms() const;

    // Warns of control points that no measurement in use shows, and has them take no part.
    void judgeControls(const BlockDescription& asked);

    // The document comes last: who finds it finds all.
    void write(const std::string& path, const BlockDescription& asked) const;
};

Solution adjustFrames(const BlockDescription& asked);
Solution adjustScenes(const BlockDescription& asked);
Solution adjustMaps(const BlockDescription& asked);

}  // namespace vexa

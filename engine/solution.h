// What an adjustment answers: a JSON document (".bao") with the new model of each image, and, when all points are wanted, a
// file of them beside it (".brf").
#pragma once

#include <vexa/image_registration.h>

#include "engine/sightings.h"

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

namespace vexa {

struct Solution {
    explicit Solution(Sightings of) : seen(std::move(of)) {}

    Sightings seen;
    Json images = Json::array(), pairs = Json::array();
    std::vector<std::string> errors, messages;
    bool isFlat = false;  // without sensors: then the document tells of all points, wanted beside it or not

    // Takes the new model of each image. One with fewer sights in use than `least` has found no place.
    void tellImages(const std::function<Json(size_t image)>& modelOf, int32_t least = 1);

    // The document comes last: who finds it finds all.
    void write(const std::string& path, const BlockDescription& asked) const;
};

Solution adjustFrames(const BlockDescription& asked);
Solution adjustScenes(const BlockDescription& asked);
Solution adjustMaps(const BlockDescription& asked);

}  // namespace vexa

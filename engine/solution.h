// The output of an adjustment: a JSON document (".bao") with the new model of each image and, on request, a file with
// all points beside it (".brf").
#pragma once

#include <vexa/image_registration.h>

#include "engine/progress.h"
#include "engine/sightings.h"

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

namespace vexa {

struct Solution {
    explicit Solution(Sightings of) : sightings(std::move(of)) {}

    Sightings sightings;
    Json images = Json::array(), pairs = Json::array();
    std::vector<std::string> errors, messages;
    bool isFlat = false;  // images without sensors, whose points are always in the document

    // Adds the result of each image, with its new model. An image with fewer sights in use than `minSights` counts as not
    // placed.
    void reportImages(const std::function<Json(size_t image)>& modelOf, int32_t minSights = 1);

    // Writes the document last: when it exists, the other file is complete.
    void write(const std::string& path, const BlockDescription& description) const;
};

Solution adjustFrames(const BlockDescription& asked, Progress& progress);
Solution adjustScenes(const BlockDescription& asked, Progress& progress);
Solution adjustMaps(const BlockDescription& asked, Progress& progress);

}  // namespace vexa

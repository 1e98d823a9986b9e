// Surveys the images of a catalog for a colour correction. The rows hold what is needed, unless statistics were
// computed after the image was added: then the image files are opened, by several threads.
#pragma once

#include "color/survey.h"
#include "platform/tables/table.h"

#include <unordered_set>

namespace vexa {

struct SurveyOptions {
    SpatialReference reference;  // empty: the catalog's reference
    std::string grouping;  // name of a field: images with equal values are balanced as one; empty: each image by itself
    // Ids of images that are corrected already; they are surveyed even if they aren't chosen.
    std::unordered_set<int64_t> correctedImages;
    size_t maxImages = 0;  // limit on the number of images, checked before any is read; 0: no limit
    size_t threads = 0;    // 0: the caller reads the images
    bool showsProgress = false;
};
// Surveys the images among the chosen rows, except blank ones. Raises NotCorrected.
SurveyedColors surveyCatalog(const Table& catalog, const Query& chosen, const SurveyOptions& options);

}  // namespace vexa

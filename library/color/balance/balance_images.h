// Balancing from the first pixel to the stored corrections: images are measured on all threads, and the corrections are
// kept elsewhere until all are there. Only then they take the place of the old ones, at once; whatever ends it before leaves
// these as they were. The table doesn't depend on the number of threads.
#pragma once

#include "color/color_settings.h"
#include "color/level_map.h"
#include "color/survey.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/tables/table.h"

#include <unordered_map>
#include <unordered_set>

namespace vexa {

struct BalanceOptions {
    int32_t threads = 1;
    bool showsProgress = false;
    std::string home;             // the mosaic dataset that keeps the corrections
    SourceBands mask;             // pixels of images count where it has valid ones, or ends
    std::vector<int64_t> masked;  // the images that it is for, in rising order; none: all
    SourceBands model;  // a picture whose colours the images take; without one they take those of all together
};

struct BalancedImages {
    std::string remark;           // what a person should know of the result
    std::vector<int64_t> unseen;  // images without a pixel that counts, which keep their colours
};

// An incremental run leaves the corrections that are there, and brings other images to what these aim at. `catalog` has the
// images that were surveyed.
BalancedImages balanceImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                             const BalanceOptions& options);

// Images that have corrections of the kind that is wanted; nothing when there are none to add to. Raises NotCorrected for
// those of another kind, unless new images are matched to what these show.
std::unordered_set<int64_t> correctedAlike(const std::string& home, const ColorSettings& settings);

// What all but local balancing makes of an image; nothing when it stays as it is. All of a group get the same.
std::optional<LevelMap> balancedLevels(const Table& catalog, const ImageColors& image, const MosaicColors& mosaic,
                                       const ColorSettings& settings);
std::unordered_map<int64_t, SourceBands> pixelsIn(const Table& catalog);  // of images, by their ids

}  // namespace vexa

// Balances the colours of images, from reading their pixels to storing the corrections. Images are measured on all
// threads. New corrections are collected in a scratch store and replace the old ones in a single step at the end: a run
// that fails or is cancelled leaves the old ones unchanged. The result doesn't depend on the number of threads.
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
    size_t threads = 0;  // 0: the caller measures the images
    bool showsProgress = false;
    std::string home;  // the mosaic dataset that keeps the corrections
    // Valid mask pixels mark the image pixels to measure; pixels outside the mask's extent count, too.
    SourceBands mask;
    std::vector<int64_t> maskedImages;  // ids, ascending, of the images that the mask applies to; empty: all
    // A reference picture whose colours the images take; without it they take the average of all images.
    SourceBands model;
};

struct BalancedImages {
    std::string remark;           // a warning about the result, for users
    std::vector<int64_t> unseen;  // images without any pixel to measure; they keep their colours
};

// An incremental run keeps the existing corrections and adjusts the other images to the same target. `catalog` holds
// the surveyed images.
BalancedImages balanceImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                             const BalanceOptions& options);

// The images that already have corrections of the requested kind; empty when there are no corrections to extend. Raises
// NotCorrected when the existing corrections are of another kind, unless new images are matched to the corrected ones.
std::unordered_set<int64_t> correctedAlike(const std::string& home, const ColorSettings& settings);

// The level map of an image for all balancing methods except local balancing; nothing when the image stays unchanged.
// Images of a group get the same map.
std::optional<LevelMap> balancedLevels(const Table& catalog, const ImageColors& image, const MosaicColors& mosaic,
                                       const ColorSettings& settings);
std::unordered_map<int64_t, SourceBands> pixelsIn(const Table& catalog);  // pixels of each image, by image id

}  // namespace vexa

// Colour matching from image to image, which starts at one image. Each image is matched to its neighbours that are
// matched already, by the pixels in their overlap. The new corrections replace the old ones in a single step at the
// end: a run that fails or is cancelled leaves the old ones unchanged. The result doesn't depend on the number of
// threads.
#pragma once

#include "color/color_settings.h"
#include "color/correction_table.h"
#include "color/survey.h"
#include "platform/tables/table.h"

namespace vexa {

struct ColorMatchOptions {
    size_t threads = 0;  // 0: the caller compares the images
    bool showsProgress = false;
    int64_t firstImage = 0;  // id of the image that keeps its colours; 0: the one with the most neighbours
    // If set, corrected images are matched as they look after their correction.
    StoredCorrections* corrections = nullptr;
    std::vector<int64_t>
        settledImages;  // ids, ascending, of images that stay unchanged and to which others are matched
    bool isSettled(int64_t image) const { return std::ranges::binary_search(settledImages, image); }
};

struct MatchedLevels {
    std::vector<LevelMap> maps;  // one for each surveyed image, applied after the given corrections
    std::vector<int64_t>
        unmatchedImages;  // ids of images that share no pixel with a matched neighbour; they stay unchanged
    int64_t model = 0;    // id of the image where matching started
};
// `catalog` holds the surveyed images. Raises NotCorrected if the images aren't all connected by overlaps.
MatchedLevels matchedLevels(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                            const ColorMatchOptions& options);
// Does the same as matchedLevels, and stores the maps in the catalog.
MatchedLevels matchImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                          const ColorMatchOptions& options);

// Stores the corrections in a single transaction. They replace those of the mosaic dataset, or are added to those of
// settled images.
void storeCorrections(const Table& catalog, const CorrectionRow& settings, std::vector<CorrectionRow> images,
                      const ColorMatchOptions& options);

}  // namespace vexa

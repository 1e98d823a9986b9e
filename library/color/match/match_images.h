// Images take on the colours of one of them: each is matched, where they overlap, to neighbours that already look as they
// will be shown. The new corrections take the place of the old ones at once, at the end; whatever ends it before leaves
// these as they were. The result doesn't depend on the number of threads.
#pragma once

#include "color/color_settings.h"
#include "color/correction_table.h"
#include "color/survey.h"
#include "platform/tables/table.h"

namespace vexa {

struct ColorMatchOptions {
    int32_t threads = 1;
    bool showsProgress = false;
    int64_t first = 0;                         // the image that keeps its colours; 0: the one with the most neighbours
    StoredCorrections* corrections = nullptr;  // images that have one are looked at as it shows them
    std::vector<int64_t> settled;              // in rising order: these keep what they have, and others come to them
    bool isSettled(int64_t image) const { return std::ranges::binary_search(settled, image); }
};

struct MatchedLevels {
    std::vector<LevelMap> maps;      // in the order of the images, on top of the corrections that were given
    std::vector<int64_t> unmatched;  // no pixel of theirs is seen by a matched neighbour, too: they stay as they are
    int64_t model = 0;               // the first of those whose colours the others take
};
// `catalog` has the images that were surveyed. Raises NotCorrected where not all images hang together.
MatchedLevels matchedLevels(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                            const ColorMatchOptions& options);
// The same, and the maps are stored.
MatchedLevels matchImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                          const ColorMatchOptions& options);

// All at once, in place of those that the mosaic dataset has; or beside those of settled images.
void storeCorrections(const Table& catalog, const CorrectionRow& settings, std::vector<CorrectionRow> images,
                      const ColorMatchOptions& options);

}  // namespace vexa

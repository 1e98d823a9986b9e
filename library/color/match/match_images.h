// Images take on the colours of one of them: each is matched, where they overlap, to neighbours that already look as they
// will be shown. The new corrections take the place of the old ones at once, at the end; whatever ends it before leaves
// these as they were. The result doesn't depend on the number of threads.
#pragma once

#include "color/color_settings.h"
#include "color/correction_table.h"
#include "color/survey.h"
#include "platform/tables/table.h"

namespace vexa {

struct ColorMatchTerms {
    int32_t threads = 1;
    bool showsProgress = false;
    bool isKept = true;  // false: it is only tried whether it works
    int64_t first = 0;   // the image that keeps its colours; 0: the one with the most neighbours
};

// `catalog` has the images that were surveyed. Answers those that stay as they are, since no pixel of theirs is seen by a
// matched neighbour, too. Raises NotCorrected where not all images hang together.
std::vector<int64_t> matchImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                                 const ColorMatchTerms& terms);

// All at once, in place of those that the mosaic dataset has.
void exchangeCorrections(const Table& catalog, const CorrectionRow& settings, std::span<const CorrectionRow> images);

}  // namespace vexa

// Balancing from the first pixel to the stored corrections: images are measured on all threads, and the corrections are
// kept elsewhere until all are there. Only then they take the place of the old ones, at once; whatever ends it before leaves
// these as they were. The table doesn't depend on the number of threads.
#pragma once

#include "color/color_settings.h"
#include "color/survey.h"
#include "platform/tables/table.h"

namespace vexa {

struct BalanceTerms {
    int32_t threads = 1;
    bool showsProgress = false;
    bool isKept = true;  // false: it is only tried whether it works
};

// `catalog` has the images that were surveyed.
void balanceImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                   const BalanceTerms& terms);

}  // namespace vexa

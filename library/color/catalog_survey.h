// The images of a catalog surveyed. Rows know enough, except where statistics were computed later: then files are opened, by
// several threads.
#pragma once

#include "color/survey.h"
#include "platform/tables/table.h"

#include <unordered_set>

namespace vexa {

struct SurveyOptions {
    SpatialReference reference;             // unknown: the catalog's
    std::string grouping;                   // a field: images with the same value count as one; empty: each for itself
    std::unordered_set<int64_t> corrected;  // others join these, which are looked at even when nobody chose them
    size_t most = 0;                        // more images are refused, before any is looked at; 0: any number
    int32_t threads = 1;
    bool showsProgress = false;
};
// Those of the chosen rows that are images and aren't set aside. Raises NotCorrected.
SurveyedColors surveyCatalog(const Table& catalog, Query chosen, const SurveyOptions& options);

}  // namespace vexa

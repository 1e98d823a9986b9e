// What sources impose on the cells that they reach, as callers say it: numbers for all sources, or the names of fields in
// the source raster's attribute table. Lengths and costs are in map units.
#pragma once

#include "distance_engine/frame/settings.h"
#include "operation/framework/operation.h"

namespace vexa {

struct SourceCharacteristics {
    fmm::SourceCharacteristicsEntry all;  // of those that have no row of their own
    std::map<int64_t, fmm::SourceCharacteristicsEntry> bySource;
};

// Of the arguments "SourceCharacteristics", "MaximumDistance" and "ValueField", which may all be missing.
SourceCharacteristics readSourceCharacteristics(const Operation& operation, const OperationInput& source);

}  // namespace vexa

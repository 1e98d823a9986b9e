// Reads the source characteristics of cost distance, such as a start cost or capacity. They are given as numbers for
// all sources, or as names of fields in the source raster's attribute table. Lengths and costs are in map units.
#pragma once

#include "distance_engine/frame/settings.h"
#include "operation/framework/operation.h"

namespace vexa {

struct SourceCharacteristics {
    fmm::SourceCharacteristicsEntry defaults;  // for sources without a row of their own
    std::map<int64_t, fmm::SourceCharacteristicsEntry> bySource;
};

// Reads the arguments "SourceCharacteristics", "MaximumDistance" and "ValueField", all of which are optional.
SourceCharacteristics readSourceCharacteristics(const Operation& operation, const OperationInput& source);

}  // namespace vexa

// How callers describe horizontal and vertical factors: property sets with "Kind" and the numbers that it needs.
#pragma once

#include "distance_engine/frame/factor_builder.h"
#include "operation/distance/source_characteristics.h"

namespace vexa {

// Raises E_INVALIDARG for a description that makes no factor; for a missing one, too.
fmm::HorizontalFactor horizontalFactorOf(const Variant& description);
fmm::VerticalFactor verticalFactorOf(const Variant& description, double metresPerUnit);

}  // namespace vexa

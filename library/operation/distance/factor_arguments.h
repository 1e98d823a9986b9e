// How callers describe horizontal and vertical factors: property sets with "Kind" and the numbers that it needs.
#pragma once

#include "distance_engine/frame/factor_builder.h"
#include "operation/framework/operation.h"

#include <optional>

namespace vexa {

// Of the arguments "HorizontalFactor" and "VerticalFactor"; none where there is no raster for it. Raises E_INVALIDARG for a
// description that makes no factor, and for a missing one.
std::optional<fmm::HorizontalFactor> horizontalFactorOf(const Operation& operation, bool hasRaster);
std::optional<fmm::VerticalFactor> verticalFactorOf(const Operation& operation, bool hasRaster, double metresPerUnit);

}  // namespace vexa

// Reads the horizontal and vertical factors of cost distance from their arguments: property sets with "Kind" and the
// parameters of that kind.
#pragma once

#include "distance_engine/frame/factor_builder.h"
#include "operation/framework/operation.h"

#include <optional>

namespace vexa {

// Read the arguments "HorizontalFactor" and "VerticalFactor". Return nothing if the corresponding raster is missing.
// Raise E_INVALIDARG for an invalid description, or if the raster is there without a factor.
std::optional<fmm::HorizontalFactor> horizontalFactorOf(const Operation& operation, bool hasRaster);
std::optional<fmm::VerticalFactor> verticalFactorOf(const Operation& operation, bool hasRaster, double metresPerUnit);

}  // namespace vexa

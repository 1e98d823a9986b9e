// Tells light from trees and roofs in what still differs between an image and the others after their adjustment. Light
// changes gradually over an image. But trees lean outwards in a photo: where it shows a crown, others show the road behind it,
// and the next place may be the other way round. Crowns turn white if this is corrected as light.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

// `differences` are those at the nodes of a grid, row by row; not-a-number where nothing is known, for which the result is 0.
std::vector<double> gradualLight(std::span<const double> differences, int32_t columns);

}  // namespace vexa

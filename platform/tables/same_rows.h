// Finds rows again in a file that others have changed. Those that were deleted are gone and the others have moved up, in
// their order; new ones stand at the end.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

namespace vexa {

// Tells a row by what it holds: all of it first, then what is seldom changed. Several may have the same.
using RowMarks = std::array<size_t, 2>;

// For each row of now its place before, or `newRow`. As many changed rows as there were between two that are known are taken
// for the same ones.
inline constexpr size_t newRow = static_cast<size_t>(-1);
std::vector<size_t> placesBefore(std::span<const RowMarks> before, std::span<const RowMarks> now);

}  // namespace vexa

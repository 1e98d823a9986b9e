// Matches rows of a file before and after changes by others, when rows have no stable ids. Deleted rows are missing,
// the remaining ones have moved up in the same order, and new rows are at the end.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

namespace vexa {

// Hash values that identify a row: of the whole row, and of the part that seldom changes. Several rows may have the
// same.
using RowMarks = std::array<size_t, 2>;

// For each present row the index that it had before, or `newRow`. If there are equally many unknown rows between two
// matched ones as before, they are taken for the same rows with changed values.
inline constexpr size_t newRow = static_cast<size_t>(-1);
std::vector<size_t> placesBefore(std::span<const RowMarks> before, std::span<const RowMarks> now);

}  // namespace vexa

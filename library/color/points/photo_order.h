// When images were taken relative to each other. Photos of a flight that follow each other have much the same exposure,
// so this tells which differences between images are likely.
#pragma once

#include <cstddef>
#include <vector>

namespace vexa {

// Sorts images by time, and returns the number of each in the sequence of photos. A break counts as the photos that
// would have been taken meanwhile. Images without a time (not-a-number) come last.
std::vector<double> sortByTime(std::vector<size_t>& images, const std::vector<double>& times);

}  // namespace vexa

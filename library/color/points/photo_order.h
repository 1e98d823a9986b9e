// When images were taken relative to each other. Photos of a flight that follow each other have much the same exposure,
// so this tells which differences between images are likely.
#pragma once

#include "color/points/point_adjustment.h"

namespace vexa {

// The time at which each image was taken, in days. `knownTimes` has not-a-number for images that tell no time, as most
// orthophotos, tiles and scans. Those are grouped by campaign: a map is often made of the images of two years, and where
// these meet, brightness changes by far more than from image to image elsewhere. Each campaign gets a day of its own.
std::vector<double> likelyTimes(const std::vector<double>& knownTimes, const std::vector<SharedPlace>& points);

// Sorts images by time, and returns the number of each in the sequence of photos. A break counts as the photos that
// would have been taken meanwhile.
std::vector<double> sortByTime(std::vector<size_t>& images, const std::vector<double>& times);

}  // namespace vexa

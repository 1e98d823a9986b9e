// Images meet in the middle at places of the ground that several of them see, or come to those that keep their colours. The
// places are a grid over the map; what is left of the differences there is kept beside each image's model. New corrections
// take the place of the old ones at once, at the end.
//
// A hill that lies higher than an image was told shows up beside its place. Who knows the heights of the ground hands them
// over; or each place is looked for in all images that may show it.
#pragma once

#include "color/points/place_colors.h"

namespace vexa {

// Answers the images that share too few places with others, and stay as they are. Raises NotCorrected where half of them
// do. `terms.first` is the image that keeps its colours; 0: there is none.
std::vector<int64_t> matchAtPoints(const Table& catalog, const SurveyedColors& survey, const PointChoice& choice,
                                   const ColorMatchOptions& terms);

}  // namespace vexa

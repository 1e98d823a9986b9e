// Adjusts the colours of images at ground places that several of them see. Each place gets the average of its images,
// or the colours of those that stay fixed. The places form a grid over the map, and the remaining differences are
// stored as residuals beside each image's model. New corrections replace the old ones in a single step at the end.
//
// Images of a flight may have other exposures, and the sun on one side, which differs with the time of day. Steps between
// images may come from either; side_light.h finds out which. Contrast is adjusted beside brightness, and tells nothing
// about it. All bands of an image get the same change of contrast, so that grey ground stays grey.
//
// A hill that is higher than an image's height model says appears displaced in it. To compare the same ground
// nevertheless, pass the heights of the ground, or have each place searched for in all images that may show it.
#pragma once

#include "color/points/place_colors.h"

namespace vexa {

// Returns the ids of the images that share too few places with others and stay unchanged. Raises NotCorrected if that
// is half of them. `terms.first` is the image that keeps its colours; 0: none.
std::vector<int64_t> matchAtPoints(const Table& catalog, const SurveyedColors& survey, const PointChoice& choice,
                                   const ColorMatchOptions& terms);

}  // namespace vexa

// Finds out whether an elevation model counts its heights from another level than the images that lie over it. Official
// models count from the sea, photos mostly from the ellipsoid, which is up to 100 m away, and their receivers err by
// tens of metres more. Control points of satellite images may count from either. Over ground at a wrong height, images
// don't fit together, or lie beside their place.
#pragma once

#include "host/registration_tables.h"

#include <vexa/raster_dataset.h>

#include <string>

namespace host {

// By how much the model has to be raised as a whole; 0 when it counts from the same level.
struct LevelDifference {
    double metres = 0;
    double inImageUnits = 0;  // in the unit of the images' heights, as `ApplyAdjustment` takes it
};

// Told instead of showing images as if the ground were level.
inline constexpr auto liesElsewhere = "the elevation model has no heights where the images lie";

// `condition` chooses the rows of the table `points` that have the adjusted places on the ground.
LevelDifference levelBelowPhotos(const std::string& catalog, const Ref<IRasterDataset>& model, ITable* points,
                                 const std::string& condition);
// For images that lie over the model already, with the control points in the table `points`.
LevelDifference levelBelowScenes(const std::string& catalog, ITable* points);

}  // namespace host

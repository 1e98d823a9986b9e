// Updates tie points after an adjustment: which of them take part, and where they lie on the ground.
#pragma once

#include "registration/base/catalog_images.h"
#include "registration/base/point_table.h"

#include <vexa/track_cancel.h>

#include <set>

namespace vexa {

// The caller must have a transaction open. If these functions opened one inside of it, each row would take longer than
// the one before.

// Puts the points out of use that the solution doesn't use. Images without any point in the solution weren't adjusted,
// and keep theirs. Raises E_OUTOFMEMORY, and changes nothing, when the solution has more points than fit into memory.
void adjustPointStatus(ITable* solutionPoints, ITable* tiePoints, ITrackCancel* cancel);
// Gives all points in use the status of ordinary ones.
void resetPointStatus(ITable* tiePoints, ITrackCancel* cancel);

// Puts an image's points back into use, and adds their ids to `restored`. Image 0 stands for places on the ground, of
// which only those of points in `restored` come back.
void restorePointStatus(PointTable& tiePoints, int32_t image, std::set<int32_t>& restored);

// Moves an image's points on the ground to where the image shows them now. With `reactivate` they take part again as
// well.
void updateTiePointLocations(PointTable& tiePoints, const CatalogImage& image, bool reactivate);

}  // namespace vexa

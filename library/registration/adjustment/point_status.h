// Tie points after an adjustment: which of them it used, and where they lie on the ground now.
#pragma once

#include "registration/base/catalog_images.h"
#include "registration/base/point_table.h"

#include <vexa/track_cancel.h>

#include <set>

namespace vexa {

// All of these are parts of a change that their caller has open: one of their own inside of it would cost each row more than the
// one before.

// Leaves out the points that no row of the solution uses. Raises E_OUTOFMEMORY, and changes nothing, for more than fit into memory.
void adjustPointStatus(ITable* solutionPoints, ITable* tiePoints, ITrackCancel* cancel);
// Those that are in use become ordinary ones again.
void resetPointStatus(ITable* tiePoints, ITrackCancel* cancel);

// Takes an image's points back that were left out, and adds their ids to `restored`. Image 0: the places on the ground of the
// points in `restored`.
void restorePointStatus(PointTable& tiePoints, int32_t image, std::set<int32_t>& restored);

// Places an image's points by what it shows of them; `reactivate`: they take part again, too.
void updateTiePointLocations(PointTable& tiePoints, const CatalogImage& image, bool reactivate);

}  // namespace vexa

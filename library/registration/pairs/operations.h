// What the image registration object does with images against each other, and with points that were measured by hand.
#pragma once

#include <vexa/image_points.h>

#include "registration/base/job.h"

namespace vexa {

struct IArray;

// The first image shows the point; the answer is a tie point for each image that shows it too, that of the first one in front.
// They need a sensor's model.
Ref<IArray> locateTiePoints(const Job& job, const std::vector<Ref<IUnknown>>& images, const std::vector<int32_t>& ids,
                            IPoint* anchor);
// The same with the pixels around it in the first image, which come from elsewhere: their columns, rows and bytes, packed by four.
// Gives a record for each image, as commands hand it on. A check point tells a better height, and is moved below the anchor.
Ref<IArray> locateAnchorPoint(const Job& job, const std::vector<Ref<IUnknown>>& images, const std::vector<int32_t>& ids,
                              const std::vector<int32_t>& pattern, IPoint* anchor, IPoint* checkPoint);

// Points that were measured on the ground and in an image or more are found in all others of a catalog that show them, and go
// into a table with what was measured.
void locateAllTiePoints(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points, IUnknown* tiePoints);

}  // namespace vexa

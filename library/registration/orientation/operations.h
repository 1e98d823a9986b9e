// What is known of images before an adjustment, and what of it is good: the operations of the registration object on whole
// networks. Sources are catalogs in any form that `catalogBehind` takes. What fails raises and has changed nothing; S_FALSE says
// that there was nothing to do, with a text why.
#pragma once

#include <vexa/containers.h>
#include <vexa/mosaic.h>

#include "registration/base/job.h"

namespace vexa {

// How the cameras stood, from what their images see alone; written into the rows that the table of orientations has.
enum OrientationMode : int32_t { withPlaces = 0, fittedToPlaces = 2 };  // others: angles alone
HRESULT estimateOrientation(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                            IUnknown* orientations);
// Cameras whose lens nobody knows yet.
HRESULT calibrateCameras(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                         IUnknown* orientations);
// Tie points that contradict the others get the status 0, with all that images see of them. Control points stay.
HRESULT detectBlunders(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints);
// E_FAIL when a camera has no angles yet.
void checkOrientation(const Job& job, IUnknown* source, IQueryFilter* filter);
// Straight strips, and how images lie in them; without tie points as if all cameras were mounted the usual way.
void findStripsAndKappa(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints,
                        IUnknown* orientations);

}  // namespace vexa

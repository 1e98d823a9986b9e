// The way from a file's own coordinates to the map, where its cells don't lie upright there: what somebody stored beside the
// file, the turn that the file tells itself, or a fit to its control points.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "platform/raster_store/raster_info.h"

namespace vexa {

Ref<IGeodataXform> xformOfFile(const RasterInfo& info);  // null when the file's coordinates are the map's

}  // namespace vexa

// Areas that were drawn to tell which parts of images count. Where the field "Mask" is 2, only what lies in one of them
// counts. All other areas are cut out.
#pragma once

#include <vexa/table.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/geometry/shape.h"

namespace vexa {

struct MaskAreas {
    Shape insideArea, outsideArea;

    // The areas of a table in the reference `map`. Without a table everything counts.
    static MaskAreas of(IUnknown* table, IQueryFilter* filter, const SpatialReference& map);
    Shape clip(const Shape& area) const;  // the part that counts; empty when nothing is left
};

}  // namespace vexa

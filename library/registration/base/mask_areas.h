// Areas that somebody drew to tell where images count: where the field "Mask" is 2, only what lies in one of them does; all others
// are cut out.
#pragma once

#include <vexa/table.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/geometry/shape.h"

namespace vexa {

struct MaskAreas {
    Shape inside, outside;

    // In this reference. Without a table everything counts.
    static MaskAreas of(IUnknown* table, IQueryFilter* filter, const SpatialReference& map);
    Shape clip(const Shape& area) const;  // empty when nothing is left
};

}  // namespace vexa

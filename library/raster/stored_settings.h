// What was said of a raster as a property set, which can be stored. It stands behind the names of the raster's bands, where
// readers that don't know it pass over what is no name.
#pragma once

#include <vexa/persist.h>

#include "platform/raster_core/raster_settings.h"

namespace vexa {

Ref<IPropertySet> propertiesOf(const RasterSettings& said);  // null where nobody said anything
RasterSettings settingsIn(IPropertySet* properties);

}  // namespace vexa

// Converts the settings of a raster to a property set, which can be stored. In a stored raster it follows the names of
// the bands, as older readers skip whatever isn't a name.
#pragma once

#include <vexa/persist.h>

#include "platform/raster_core/raster_settings.h"

namespace vexa {

Ref<IPropertySet> propertiesOf(const RasterSettings& settings);  // null if nothing was set
RasterSettings settingsIn(IPropertySet* properties);

}  // namespace vexa

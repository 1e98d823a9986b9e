// The sensor model among the transforms of an image, as outside tools are told of it.
#pragma once

#include <vexa/spatial_reference.h>
#include <vexa/xform.h>

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

namespace vexa {

// A chain up to its last frame or rational model, without what comes behind it and without approximations; null when it
// has none. The transform itself stays as it is.
Ref<IGeodataXform> upToSensor(IGeodataXform* xform);

// "name", "code", "vcsCode" and "prj", the text of a projection file.
Json toolJson(ISpatialReference* reference);

// "type" ("Frame" or "RPC") and "srs"; on request all parameters, too. Null when there is no such model.
Json sensorJson(IGeodataXform* xform, bool withParameters);

}  // namespace vexa

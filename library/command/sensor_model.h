// Describes the sensor model of an image as JSON for external tools.
#pragma once

#include <vexa/spatial_reference.h>
#include <vexa/xform.h>

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

namespace vexa {

// A copy of a chain of transforms up to its last frame or RPC model. Later steps and approximations are left out. Null
// when the chain has no such model.
Ref<IGeodataXform> upToSensor(IGeodataXform* xform);

// Has "name", "code", "vcsCode" and "prj", the text of a projection file.
Json toolJson(ISpatialReference* reference);

// Has "type" ("Frame" or "RPC") and "srs", and on request all parameters. Null without a sensor model.
Json sensorJson(IGeodataXform* xform, bool withParameters);

}  // namespace vexa

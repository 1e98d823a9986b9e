// Makes a transform of the model that an engine found for an image: {"type": "Frame", "exterior elements": [...], ...}.
#pragma once

#include <vexa/xform.h>
#include <vexa/ref.h>

#include "platform/core/json.h"

namespace vexa {

// `map` is the reference of the engine's places, null when it is unknown. Raises E_INVALIDARG for a model without its
// numbers, E_FAIL for one of another type than "Frame", "RPC" and "Polynomial".
Ref<IGeodataXform> adjustedModel(const Json& model, ISpatialReference* map);

}  // namespace vexa

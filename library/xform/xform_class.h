// The base classes of geodata transforms. They combine the object, the operations derived from its points, and all
// stored forms, which are made from one list of fields (stream, XML, JSON, clone and comparison). transform_base.h
// shows how a transform is written.
#pragma once

#include "platform/core/persisted.h"
#include "xform/sensor_base.h"
#include "xform/transform_base.h"

namespace vexa {

template<class Self> struct StoredXform : PersistedInText<Self> {
    using Interfaces = Answers<PersistedInText<Self>>;

    // Answers S_FALSE for objects that differ.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        const HRESULT result = CloneForm<Self>::IsEqual(other, equal);
        return result == S_OK && !*equal ? S_FALSE : result;
    }
};

// `Lead` is the main interface of the class and extends IGeodataXform; `More` are further parts and interfaces.
template<class Self, class Lead, class... More>
using XformClass = Object<Self, BasicXform<Self, Lead>, More..., StoredXform<Self>>;
template<class Self, class Lead, class... More>
using SensorXformClass = Object<Self, SensorXform<Self, Lead>, More..., StoredXform<Self>>;

}  // namespace vexa

// What a geodata transform is derived from: the object, the operations that follow from its points, and its stored forms
// from one field list (stream, XML, JSON, clone and comparison). See transform_base.h for how one is written.
#pragma once

#include "platform/core/persisted.h"
#include "xform/sensor_base.h"
#include "xform/transform_base.h"

namespace vexa {

template<class Self> struct StoredXform : PersistedInText<Self> {
    using Interfaces = Answers<PersistedInText<Self>>;

    // S_FALSE when they differ.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        const HRESULT result = CloneForm<Self>::IsEqual(other, equal);
        return result == S_OK && !*equal ? S_FALSE : result;
    }
};

// `Lead` is the class's own interface, which extends IGeodataXform; `More` are further parts and interfaces.
template<class Self, class Lead, class... More>
using XformClass = Object<Self, BasicXform<Self, Lead>, More..., StoredXform<Self>>;
template<class Self, class Lead, class... More>
using SensorXformClass = Object<Self, SensorXform<Self, Lead>, More..., StoredXform<Self>>;

}  // namespace vexa

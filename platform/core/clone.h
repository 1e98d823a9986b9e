// Clones of classes that have no stored form: the copy is a new object, which asks the original's interfaces for its
// values. Such an object is equal only to itself.
//
//     class Raster final : public Object<Raster, IRaster, ClonedByAsking<Raster>> {
//         void takeFrom(IUnknown& other);   // raises E_INVALIDARG when it can't
#pragma once

#include "platform/com/give.h"
#include "platform/com/object.h"

#include <vexa/persist.h>

namespace vexa {

template<class Self> struct ClonedByAsking : IClone {
    OBJECT_PART(IClone);

    HRESULT Clone(IClone** copy) override {
        return guarded(copy, [&] {
            const Ref<Self> made = make<Self>();
            made->takeFrom(*static_cast<IClone*>(this));
            give(copy, made);
        });
    }
    HRESULT Assign(IClone* source) override {
        if (!source) return E_INVALIDARG;
        if (sameObject(static_cast<IClone*>(this), source)) return S_OK;
        return guarded([&] { static_cast<Self&>(*this).takeFrom(*source); });
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override { return IsIdentical(other, equal); }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
        return tell(identical, other && sameObject(static_cast<IClone*>(this), other));
    }
};

}  // namespace vexa

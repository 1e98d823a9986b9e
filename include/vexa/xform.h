// Geodata transforms: the way from the pixels of an image to the map, and back.
#pragma once

#include <vexa/geometry.h>
#include <vexa/spatial_reference.h>

namespace vexa {

struct IGeodataXform : IUnknown {
    static constexpr Guid iid{"5E6CF525-4E74-419B-946F-7DA9BFDF815D"};
    // TransformForward leads to the map, any other value back.
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;  // of the map's side
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Domains(IGeometryCollection** domains) = 0;  // where it is good; null: everywhere
    virtual HRESULT get_IsIdentity(VARIANT_BOOL* identity) = 0;
    virtual HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) = 0;
    virtual HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                                      IEnvelope* area) = 0;
    virtual HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) = 0;
    virtual HRESULT TransformPoints(vexaTransformDirection direction, IPointCollection* points) = 0;
};

}  // namespace vexa

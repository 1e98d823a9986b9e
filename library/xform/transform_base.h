// The common part of all geodata transforms. A transform defines only its fields and its maths:
//
//     class ShiftXform final : public XformClass<ShiftXform, IShiftXform, NamedXform<ShiftXform>> {   // xform_class.h
//     public:
//         static constexpr Guid clsid{"..."};
//         static constexpr auto className = "ShiftXform";
//         static constexpr Versions versions = Versions::from(3);
//         struct State : XformState {
//             double dx = 0, dy = 0;
//             void fields(auto& a) { a("SpatialReference", reference); a("DX", dx); a("DY", dy); }
//         };
//         State state;
//         void move(vexaTransformDirection direction, std::span<Coord> points) const {
//             const double sign = direction == TransformForward ? 1 : -1;
//             for (Coord& p : points) p = {p.x + sign * state.dx, p.y + sign * state.dy};
//         }
//     };
//     REGISTER_CLASS(ShiftXform);
//
// `move` must not change the object, as many threads may call it. A point that can't be transformed becomes
// not-a-number. Boxes, cell sizes, shapes and lengths are derived from `move`; a class that needs another result
// overrides the operation. A transform that depends on the height of the ground derives from SensorXform instead
// (sensor_base.h).
#pragma once

#include "platform/com/give.h"
#include "platform/geometry/basic_transformation.h"
#include "xform/through.h"

namespace vexa {

// The fields that every transform has.
struct XformState {
    Ref<ISpatialReference> reference;  // on the map side
    Ref<IGeometryCollection> domains;
    std::string name;
};

template<class Self, class Lead> struct BasicXform : Lead, BasicTransformation<ITransformation> {
    OBJECT_PART(Lead, BasicTransformation<ITransformation>);

    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, self().state.reference);
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        self().state.reference = Ref(reference);
        return S_OK;
    }
    HRESULT get_Domains(IGeometryCollection** domains) override { return give(domains, self().state.domains); }
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { return give(identity, isIdentity()); }
    HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        if (isIdentity()) return S_OK;
        return guarded([&] { return movePoints(direction, coordsOf(count, points)); });
    }
    HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                              IEnvelope* area) override {
        if (!width || !height) return E_POINTER;
        if (isIdentity()) return S_OK;
        return guarded([&] {
            const CellSize size = cellSizeThrough(*this, direction, {*width, *height}, boxOf(area));
            *width = size.width;
            *height = size.height;
        });
    }
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] {
            if (!isIdentity()) {
                const Box2 box = boxThrough(*this, direction, boxOf(extent), keepsLines());
                if (!box.isEmpty()) check(extent->PutCoords(box.xMin, box.yMin, box.xMax, box.yMax));
            }
            setReference(extent, referenceBehind(*this, direction).get());
        });
    }
    HRESULT TransformPoints(vexaTransformDirection direction, IPointCollection* points) override {
        if (!points) return E_POINTER;
        if (isIdentity()) return S_OK;
        return guarded([&] { shapeThrough(*this, direction, points); });
    }
    HRESULT TransformPointsFF(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                              WKSPoint* to) override {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        if (from != to) std::copy_n(from, count, to);
        return count ? Transform(direction, count, to) : S_OK;
    }

protected:
    Self& self() { return static_cast<Self&>(*this); }
    virtual bool isIdentity() { return false; }
    virtual bool keepsLines() { return false; }  // true if straight lines stay straight
    virtual HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) {
        if constexpr (requires(const Self& one) { one.move(direction, points); })
            std::as_const(self()).move(direction, points);
        return S_OK;
    }
};

// The interface of transforms that can have a name, as the steps of a chain may.
template<class Self> struct NamedXform : IGeodataXformInfo {
    OBJECT_PART(IGeodataXformInfo);
    HRESULT get_Name(BSTR* name) override { return give(name, static_cast<Self&>(*this).state.name); }
    HRESULT put_Name(BSTR name) override { return keep(static_cast<Self&>(*this).state.name, name); }
};

}  // namespace vexa

// Spatial references define what the coordinates of a geometry or raster mean. The factory creates them from a code, a
// text or a .prj file. Later only their vertical code, domain, resolution, tolerance and left longitude can be changed.
#pragma once

#include <vexa/geometry.h>

namespace vexa {

struct ISpatialReference : IUnknown {
    static constexpr Guid iid{"4434D680-F4DA-11D1-BCA6-0000F875BCCE"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_FactoryCode(int32_t* code) = 0;
    virtual HRESULT get_VerticalCode(int32_t* code) = 0;  // 0: there is no vertical reference
    virtual HRESULT put_VerticalCode(int32_t code) = 0;
    virtual HRESULT ExportToText(BSTR* text) = 0;         // WKT, as in .prj files
    virtual HRESULT get_UnitFactor(double* factor) = 0;   // metres or radians per unit
    virtual HRESULT get_ZUnitFactor(double* factor) = 0;  // metres per unit of height
    // E_PENDING until the domain is set.
    virtual HRESULT GetDomain(double* xMin, double* xMax, double* yMin, double* yMax) = 0;
    virtual HRESULT SetDomain(double xMin, double xMax, double yMin, double yMax) = 0;
    virtual HRESULT get_Resolution(double* resolution) = 0;
    virtual HRESULT put_Resolution(double resolution) = 0;
    virtual HRESULT get_Tolerance(double* tolerance) = 0;
    virtual HRESULT put_Tolerance(double tolerance) = 0;
    virtual HRESULT get_LeftLongitude(double* longitude) = 0;  // where the 360 degrees of longitudes begin: -180 or 0
    virtual HRESULT put_LeftLongitude(double longitude) = 0;
    virtual HRESULT IsSame(ISpatialReference* other, VARIANT_BOOL* same) = 0;  // ignores names and left longitude
};

// Each reference answers only one of the next three interfaces, which tells its kind.
struct IUnknownCoordinateSystem : IUnknown {
    static constexpr Guid iid{"B6EA1E3B-15E5-11D2-AACD-00C04FA33C20"};
};
struct IGeographicCoordinateSystem : IUnknown {
    static constexpr Guid iid{"40870D80-1DD2-11B2-BF4C-08002022F573"};
    virtual HRESULT get_SemiMajorAxis(double* metres) = 0;
    virtual HRESULT get_Flattening(double* flattening) = 0;
    virtual HRESULT get_PrimeMeridian(double* degrees) = 0;  // longitude of the prime meridian, east of Greenwich
};
struct IProjectedCoordinateSystem : IUnknown {
    static constexpr Guid iid{"F94E4C00-1DD1-11B2-BF4E-08002022F573"};
    virtual HRESULT get_GeographicCoordinateSystem(ISpatialReference** reference) = 0;
};

// The area that a reference covers.
struct ISpatialReferenceRange : IUnknown {
    static constexpr Guid iid{"1E472EAC-FE32-4912-9DE7-2D66DA1CF9EE"};
    virtual HRESULT get_AreaOfUse(IEnvelope** area) = 0;  // in degrees; null: unknown
    // The x values between which the reference goes once around the earth; S_FALSE: it doesn't.
    virtual HRESULT GetTurn(double* left, double* right) = 0;
};

// A local coordinate space that is tied to a reference of the earth, such as the pixels of an image. Only this object
// knows the transform between both, so projecting a geometry into or out of the space goes through it.
struct ILocalCoordinateSystem : ISpatialReference {
    using Base = ISpatialReference;
    static constexpr Guid iid{"A9B109F2-6224-4420-ABA6-2848F8C161E9"};
    // `direction` 0 leads into this space, any other value into the map.
    virtual HRESULT TransformGeometry(int32_t direction, IGeometry* geometry) = 0;
    virtual HRESULT get_MapSpatialReference(ISpatialReference** reference) = 0;
};

// A transformation between two horizontal or vertical datums, which callers choose in place of the best one. It moves
// points in degrees, or in the units of its two references.
struct IDatumTransformation : ITransformation {
    using Base = ITransformation;
    static constexpr Guid iid{"9273BB60-C611-11D2-BD08-0000F875BCCE"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT GetSpatialReferences(ISpatialReference** from, ISpatialReference** to) = 0;
};
// A transformation that applies several others, one after the other.
struct ICompositeDatumTransformation : IUnknown {
    static constexpr Guid iid{"3BE52788-DDA4-11D3-9F61-00C04F6BDD7F"};
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT Add(vexaTransformDirection direction, IDatumTransformation* transformation) = 0;
};
// The transformations to use between certain datums.
struct IGeoTransformationOperationSet : IUnknown {
    static constexpr Guid iid{"0049530E-E3EC-11D3-9F62-00C04F6BDD7F"};
    virtual HRESULT Set(vexaTransformDirection direction, IDatumTransformation* transformation) = 0;
    // Null when the set has none; `direction` is the one that leads from `from` to `to`.
    virtual HRESULT Find(ISpatialReference* from, ISpatialReference* to, vexaTransformDirection* direction,
                         IDatumTransformation** transformation) = 0;
    virtual HRESULT Contains(vexaTransformDirection direction, IDatumTransformation* transformation,
                             VARIANT_BOOL* contained) = 0;
    virtual HRESULT Remove(vexaTransformDirection direction, IDatumTransformation* transformation) = 0;
    // S_FALSE at the end.
    virtual HRESULT Next(vexaTransformDirection* direction, IDatumTransformation** transformation) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
};

struct ISpatialReferenceFactory : IUnknown {
    static constexpr Guid iid{"6CD10B60-C4F6-11D1-BC92-0000F875BCCE"};
    virtual HRESULT CreateFromCode(int32_t code, ISpatialReference** reference) = 0;
    virtual HRESULT CreateFromText(BSTR text, ISpatialReference** reference) = 0;
    virtual HRESULT CreateFromPrjFile(BSTR path, ISpatialReference** reference) = 0;
    virtual HRESULT CreateUnknown(ISpatialReference** reference) = 0;
    // Whether points can be projected from one reference into the other, if need be without a datum shift.
    // Otherwise E_FAIL with the reason.
    virtual HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to) = 0;
    // Finds the best transformation that covers the whole area. Without an area, it transforms each place by the best
    // one there. It includes heights when both references have a vertical datum.
    virtual HRESULT FindTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* area,
                                       IDatumTransformation** transformation) = 0;
    virtual HRESULT CreateTransformation(int32_t code, IDatumTransformation** transformation) = 0;
    // Shared by the whole process.
    virtual HRESULT get_DefaultTransformations(IGeoTransformationOperationSet** set) = 0;
    // Converts a cell size from the extent's reference into another one, at the centre of the extent. S_FALSE, with the
    // size unchanged: it can't be converted.
    virtual HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double* width, double* height) = 0;
};

// Distances and directions. In geographic references they are geodesics on the ellipsoid, in metres; azimuths are in
// degrees clockwise from north. Points in other references are projected first.
struct IDistanceCalculator : IUnknown {
    static constexpr Guid iid{"710B159C-A771-4BC7-BDD7-8779CCFE3821"};
    // If `reference` isn't geographic, the distance is in its units.
    virtual HRESULT GetDistance(ISpatialReference* reference, IPoint* from, IPoint* to, double* distance) = 0;
    virtual HRESULT GetGeodesic(IPoint* from, IPoint* to, double* distance, double* azimuth, double* backAzimuth) = 0;
    // The target is in the reference of `from`.
    virtual HRESULT GetTarget(IPoint* from, double azimuth, double distance, IPoint** target) = 0;
};

namespace classes {
// Answers ISpatialReferenceFactory.
inline constexpr Guid SpatialReferenceFactory{"7B5B7020-C4F6-11D1-BC92-0000F875BCCE"};
// Answers ISpatialReference, IUnknownCoordinateSystem, ISpatialReferenceRange.
inline constexpr Guid SpatialReference{"B286C06B-0879-11D2-AACA-00C04FA33C20"};  // created directly, it is unknown
// Answers IDatumTransformation, ICompositeDatumTransformation, ITransformation3D.
inline constexpr Guid DatumTransformation{"5847FB82-DBAE-11D3-9F60-00C04F6BDD7F"};
// Answers IGeoTransformationOperationSet.
inline constexpr Guid TransformationSet{"38AC4B99-A4C9-41E8-88E0-CEEA37888932"};
// Answers IDistanceCalculator.
inline constexpr Guid DistanceCalculator{"167C8C43-D0DD-4DBB-95B6-B01777AB8AF6"};
}  // namespace classes

}  // namespace vexa

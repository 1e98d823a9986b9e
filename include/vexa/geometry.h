// Shapes as objects: points, lines, polygons, envelopes and bags of them. Every one is an IGeometry; what else it answers tells
// what can be done with it.
#pragma once

#include <vexa/automation.h>
#include <vexa/containers.h>

namespace vexa {

struct ISpatialReference;
struct IEnvelope;

struct WKSPoint {
    double x, y;
};
struct WKSPointZ {
    double x, y, z;
};

enum vexaGeometryType : int32_t { GeometryNull = 0, GeometryPoint = 1, GeometryMultipoint = 2, GeometryPolyline = 3, GeometryPolygon = 4,
                                  GeometryEnvelope = 5, GeometryBag = 7 };

struct IGeometry : IUnknown {
    static constexpr Guid iid{"1B07790D-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT get_GeometryType(vexaGeometryType* type) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;   // null when it has none
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0; // the coordinates stay
    virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) = 0;
    virtual HRESULT SetEmpty() = 0;
    virtual HRESULT QueryEnvelope(IEnvelope* envelope) = 0;                    // into an envelope that is there
    virtual HRESULT get_Envelope(IEnvelope** envelope) = 0;
    virtual HRESULT Project(ISpatialReference* reference) = 0;                 // moves the coordinates
};

struct IPoint : IGeometry {
    using Base = IGeometry;
    static constexpr Guid iid{"1B077915-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT QueryCoords(double* x, double* y) = 0;
    virtual HRESULT PutCoords(double x, double y) = 0;
    virtual HRESULT get_X(double* x) = 0;
    virtual HRESULT put_X(double x) = 0;
    virtual HRESULT get_Y(double* y) = 0;
    virtual HRESULT put_Y(double y) = 0;
    virtual HRESULT get_Z(double* z) = 0;  // not-a-number when it has none
    virtual HRESULT put_Z(double z) = 0;
};

struct IEnvelope : IGeometry {
    using Base = IGeometry;
    static constexpr Guid iid{"1B077914-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT QueryCoords(double* xMin, double* yMin, double* xMax, double* yMax) = 0;
    virtual HRESULT PutCoords(double xMin, double yMin, double xMax, double yMax) = 0;
    virtual HRESULT get_XMin(double* value) = 0;
    virtual HRESULT put_XMin(double value) = 0;
    virtual HRESULT get_YMin(double* value) = 0;
    virtual HRESULT put_YMin(double value) = 0;
    virtual HRESULT get_XMax(double* value) = 0;
    virtual HRESULT put_XMax(double value) = 0;
    virtual HRESULT get_YMax(double* value) = 0;
    virtual HRESULT put_YMax(double value) = 0;
    virtual HRESULT get_Width(double* width) = 0;
    virtual HRESULT put_Width(double width) = 0;    // the left edge stays
    virtual HRESULT get_Height(double* height) = 0;
    virtual HRESULT put_Height(double height) = 0;  // the upper edge stays
    virtual HRESULT QueryZ(double* zMin, double* zMax) = 0;
    virtual HRESULT PutZ(double zMin, double zMax) = 0;
    virtual HRESULT Union(IEnvelope* other) = 0;
    virtual HRESULT Intersect(IEnvelope* other) = 0;  // empty when they lie apart
    virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
};

// The points of a multipoint, line or polygon in one list.
struct IPointCollection : IUnknown {
    static constexpr Guid iid{"DE08A214-4FC2-11D1-834E-0000F8775BE9"};
    virtual HRESULT get_PointCount(int32_t* count) = 0;
    virtual HRESULT get_Point(int32_t index, IPoint** point) = 0;
    virtual HRESULT AddPoint(IPoint* point) = 0;
    virtual HRESULT AddPoints(int32_t count, const WKSPoint* points) = 0;
    virtual HRESULT QueryPoints(int32_t first, int32_t count, WKSPoint* points) = 0;
};
struct IPointCollectionZ : IUnknown {
    static constexpr Guid iid{"773F7279-AEFB-11D5-8112-00C04FA0ADF8"};
    virtual HRESULT get_PointCount(int32_t* count) = 0;
    virtual HRESULT AddPoints(int32_t count, const WKSPointZ* points) = 0;
    virtual HRESULT QueryPoints(int32_t first, int32_t count, WKSPointZ* points) = 0;
};

struct IZAware : IUnknown {
    static constexpr Guid iid{"EFEEB8B3-DC23-11D2-9F2E-00C04F6BDF0D"};
    virtual HRESULT get_ZAware(VARIANT_BOOL* aware) = 0;
    virtual HRESULT put_ZAware(VARIANT_BOOL aware) = 0;
};

// Lines and polygons by their parts: paths and rings.
struct ISegmentCollection : IUnknown {
    static constexpr Guid iid{"B3FE6B20-4FC2-11D1-834E-0000F8775BE9"};
    virtual HRESULT get_PartCount(int32_t* count) = 0;
    virtual HRESULT get_Part(int32_t index, IGeometry** part) = 0;
    virtual HRESULT AddPart(int32_t count, const WKSPoint* points) = 0;
    virtual HRESULT SetRectangle(IEnvelope* envelope) = 0;
};
struct ICurve : IUnknown {
    static constexpr Guid iid{"1B077916-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT get_Length(double* length) = 0;
    virtual HRESULT get_IsClosed(VARIANT_BOOL* closed) = 0;
    virtual HRESULT Densify(double greatestLength) = 0;
    virtual HRESULT Generalize(double tolerance) = 0;
};

struct IAreaCentre : IUnknown {
    static constexpr Guid iid{"6039E192-4CC8-11D1-834E-0000F8775BE9"};
    virtual HRESULT get_Area(double* area) = 0;
    virtual HRESULT get_Centre(IPoint** centre) = 0;
};

// Both shapes are taken to lie in the reference of the first; the other is projected there if it has another.
struct IRelationalOperator : IUnknown {
    static constexpr Guid iid{"1B07790E-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT Contains(IGeometry* other, VARIANT_BOOL* answer) = 0;
    virtual HRESULT Within(IGeometry* other, VARIANT_BOOL* answer) = 0;
    virtual HRESULT Crosses(IGeometry* other, VARIANT_BOOL* answer) = 0;
    virtual HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* answer) = 0;
    virtual HRESULT Equals(IGeometry* other, VARIANT_BOOL* answer) = 0;
    virtual HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* answer) = 0;
    virtual HRESULT Touches(IGeometry* other, VARIANT_BOOL* answer) = 0;
    virtual HRESULT Relation(IGeometry* other, BSTR matrix, VARIANT_BOOL* answer) = 0;
};
struct ITopologicalOperator : IUnknown {
    static constexpr Guid iid{"1B077911-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT Intersect(IGeometry* other, IGeometry** result) = 0;
    virtual HRESULT Union(IGeometry* other, IGeometry** result) = 0;
    virtual HRESULT Difference(IGeometry* other, IGeometry** result) = 0;
    virtual HRESULT SymmetricDifference(IGeometry* other, IGeometry** result) = 0;
    virtual HRESULT Buffer(double distance, IGeometry** result) = 0;
    virtual HRESULT ConvexHull(IGeometry** result) = 0;
    virtual HRESULT Clip(IEnvelope* envelope) = 0;
    virtual HRESULT Simplify() = 0;
    virtual HRESULT get_IsSimple(VARIANT_BOOL* simple) = 0;
};

// Six-coefficient transformations: x' = a x + b y + c, y' = d x + e y + f. Class PlanarAffine.
struct ITransformation : IUnknown {
    static constexpr Guid iid{"2F2FA4F5-6C1C-4C1B-9D4E-8E1A3C5B7D21"};
    virtual HRESULT TransformPoints(VARIANT_BOOL inverse, int32_t count, const WKSPoint* from, WKSPoint* to) = 0;
};
struct IPlanarAffine : ITransformation {
    using Base = ITransformation;
    static constexpr Guid iid{"D12F81B4-D263-11D2-9F29-00C04F6BDD7F"};
    virtual HRESULT GetCoefficients(double* six) = 0;
    virtual HRESULT SetCoefficients(const double* six) = 0;
    virtual HRESULT DefineFromControlPoints(int32_t count, const WKSPoint* from, const WKSPoint* to) = 0;
    virtual HRESULT Move(double dx, double dy) = 0;
    virtual HRESULT Rotate(double radians) = 0;  // against the clock, about the origin
};
struct ITransform2D : IUnknown {
    static constexpr Guid iid{"3BE78AD0-886E-11D1-BC78-0000F875BCCE"};
    virtual HRESULT Transform(VARIANT_BOOL inverse, ITransformation* transformation) = 0;
    virtual HRESULT Rotate(IPoint* centre, double radians) = 0;  // against the clock
};

struct IGeometryCollection : IUnknown {
    static constexpr Guid iid{"C801565E-99CA-11D0-82F7-0000F8034032"};
    virtual HRESULT get_GeometryCount(int32_t* count) = 0;
    virtual HRESULT get_Geometry(int32_t index, IGeometry** geometry) = 0;
    virtual HRESULT AddGeometry(IGeometry* geometry) = 0;
    virtual HRESULT RemoveAll() = 0;
};

namespace classes {
inline constexpr Guid Point{"00A5CB41-52DA-11D0-A8F2-00608C85EDE5"};
inline constexpr Guid Multipoint{"00A5CB40-52DA-11D0-A8F2-00608C85EDE5"};
inline constexpr Guid Polyline{"30707210-52D5-11D0-A8F2-00608C85EDE5"};
inline constexpr Guid Polygon{"00A5CB42-52DA-11D0-A8F2-00608C85EDE5"};
inline constexpr Guid Envelope{"30707212-52D5-11D0-A8F2-00608C85EDE5"};
inline constexpr Guid GeometryBag{"10B5F5C0-3781-11D2-BCC5-0000F875BCCE"};
inline constexpr Guid PlanarAffine{"6FA1A8D6-D264-11D2-9F29-00C04F6BDD7F"};
}  // namespace classes

}  // namespace vexa

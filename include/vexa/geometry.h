// Geometries: points, lines, polygons, envelopes and bags. Each is an IGeometry; its other interfaces
// tell what can be done with it.
#pragma once

#include <vexa/automation.h>
#include <vexa/containers.h>

namespace vexa {

struct IPoint;
struct ISpatialReference;
struct IDatumTransformation;
struct IEnvelope;

struct WKSPoint {
    double x, y;
};
struct WKSPointZ {
    double x, y, z;
};

enum vexaGeometryType : int32_t {
    GeometryNull = 0,
    GeometryPoint = 1,
    GeometryMultipoint = 2,
    GeometryPolyline = 3,
    GeometryPolygon = 4,
    GeometryEnvelope = 5,
    GeometryBag = 7,
    GeometryRing = 11
};
enum vexaTransformDirection : int32_t { TransformForward = 0, TransformReverse = 1 };

struct IGeometry : IUnknown {
    static constexpr Guid iid{"1B07790D-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT get_GeometryType(vexaGeometryType* type) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;    // null when it has none
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;  // assigns it; the coordinates stay
    virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) = 0;
    virtual HRESULT SetEmpty() = 0;
    virtual HRESULT QueryEnvelope(IEnvelope* envelope) = 0;  // writes into an existing envelope
    virtual HRESULT get_Envelope(IEnvelope** envelope) = 0;
    virtual HRESULT Project(ISpatialReference* reference) = 0;  // converts the coordinates
    virtual HRESULT SnapToSpatialReference() = 0;               // rounds to the reference's resolution
};
struct IGeometryEx : IUnknown {
    static constexpr Guid iid{"134B247E-83F6-471C-9AD1-11C35312D5EF"};
    virtual HRESULT get_CentrePoint(IPoint** centre) = 0;  // of the envelope
    // Projects with a given datum transformation; null chooses the best one.
    virtual HRESULT ProjectEx(ISpatialReference* reference, vexaTransformDirection direction,
                              IDatumTransformation* transformation) = 0;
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
    virtual HRESULT get_Z(double* z) = 0;  // NaN when it has none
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
    virtual HRESULT put_Width(double width) = 0;  // moves the right edge
    virtual HRESULT get_Height(double* height) = 0;
    virtual HRESULT put_Height(double height) = 0;  // moves the lower edge
    virtual HRESULT QueryZ(double* zMin, double* zMax) = 0;
    virtual HRESULT PutZ(double zMin, double zMax) = 0;
    virtual HRESULT Union(IEnvelope* other) = 0;
    virtual HRESULT Intersect(IEnvelope* other) = 0;  // empty when they lie apart
    virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
};

// The points of a multipoint, line, ring or polygon in one list.
struct IPointCollection : IUnknown {
    static constexpr Guid iid{"DE08A214-4FC2-11D1-834E-0000F8775BE9"};
    virtual HRESULT get_PointCount(int32_t* count) = 0;
    virtual HRESULT get_Point(int32_t index, IPoint** point) = 0;  // a copy
    virtual HRESULT AddPoint(IPoint* point) = 0;
    virtual HRESULT AddPoints(int32_t count, const WKSPoint* points) = 0;  // to the last part
    virtual HRESULT SetPoints(int32_t count, const WKSPoint* points) = 0;  // replaces all points
    virtual HRESULT QueryPoints(int32_t first, int32_t count, WKSPoint* points) = 0;
};
struct IPointCollectionZ : IUnknown {
    static constexpr Guid iid{"773F7279-AEFB-11D5-8112-00C04FA0ADF8"};
    virtual HRESULT get_PointCount(int32_t* count) = 0;
    virtual HRESULT AddPoints(int32_t count, const WKSPointZ* points) = 0;
    virtual HRESULT SetPoints(int32_t count, const WKSPointZ* points) = 0;
    virtual HRESULT QueryPoints(int32_t first, int32_t count, WKSPointZ* points) = 0;
};

// Z values (heights). When a geometry becomes z-aware, heights that weren't given are NaN.
struct IZAware : IUnknown {
    static constexpr Guid iid{"EFEEB8B3-DC23-11D2-9F2E-00C04F6BDF0D"};
    virtual HRESULT get_ZAware(VARIANT_BOOL* aware) = 0;
    virtual HRESULT put_ZAware(VARIANT_BOOL aware) = 0;
    virtual HRESULT get_ZSimple(VARIANT_BOOL* simple) = 0;  // every point has a height
};

// Geometries that consist of parts: the members of a bag, the rings of a polygon, the paths of a line,
// the points of a multipoint.
struct IGeometryCollection : IUnknown {
    static constexpr Guid iid{"C801565E-99CA-11D0-82F7-0000F8034032"};
    virtual HRESULT get_GeometryCount(int32_t* count) = 0;
    virtual HRESULT get_Geometry(int32_t index, IGeometry** geometry) = 0;
    virtual HRESULT AddGeometry(IGeometry* geometry) = 0;
    virtual HRESULT RemoveAll() = 0;
};

// A list of independent geometries. Class GeometryArray.
struct IGeometryArray : IUnknown {
    static constexpr Guid iid{"2C2F7F27-AE8C-4BB1-A635-502F1A70DC57"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IGeometry** geometry) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(IGeometry* geometry) = 0;
    virtual HRESULT Insert(int32_t index, IGeometry* geometry) = 0;
};

// Answered by lines, rings and polygons.
struct ISegmentCollection : IUnknown {
    static constexpr Guid iid{"B3FE6B20-4FC2-11D1-834E-0000F8775BE9"};
    virtual HRESULT AddPart(int32_t count, const WKSPoint* points) = 0;
    virtual HRESULT SetRectangle(IEnvelope* envelope) = 0;
};
struct ICurve : IUnknown {
    static constexpr Guid iid{"1B077916-38C5-11D0-92D2-00805F7C28B0"};
    virtual HRESULT get_Length(double* length) = 0;
    virtual HRESULT get_IsClosed(VARIANT_BOOL* closed) = 0;
};
struct IPolycurve : IUnknown {
    static constexpr Guid iid{"4AFF82E0-F984-11D1-BCA7-0000F875BCCE"};
    virtual HRESULT Densify(double greatestLength) = 0;
    virtual HRESULT Generalize(double tolerance) = 0;
};
struct IPolygon : IGeometry {
    using Base = IGeometry;
    static constexpr Guid iid{"A4C490B8-9441-11D0-82F7-0000F8034032"};
    virtual HRESULT Normalize() = 0;  // repairs rings that cross themselves or each other
};
struct IRing : IUnknown {
    static constexpr Guid iid{"592121AE-4CC8-11D1-834E-0000F8775BE9"};
    virtual HRESULT get_IsExterior(VARIANT_BOOL* exterior) = 0;  // false for a hole
};

struct IAreaCentre : IUnknown {
    static constexpr Guid iid{"6039E192-4CC8-11D1-834E-0000F8775BE9"};
    virtual HRESULT get_Area(double* area) = 0;
    virtual HRESULT get_Centre(IPoint** centre) = 0;
};

// Both geometries are compared in the reference of the first one; the other one is projected into it if necessary.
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

// Moves points of the plane. Answered by fitted transformations and by the transforms of rasters. `from` and `to` may
// be the same array. In the names, F stands for floating-point numbers and I for integers; integer points are pairs of
// x and y. Measures are lengths.
struct ITransformation : IUnknown {
    static constexpr Guid iid{"6F2CF924-7E00-11D0-82F4-0000F8034032"};
    virtual HRESULT TransformMeasuresFF(vexaTransformDirection direction, int32_t count, const double* from,
                                        double* to) = 0;
    virtual HRESULT TransformMeasuresFI(vexaTransformDirection direction, int32_t count, const double* from,
                                        int32_t* to) = 0;
    virtual HRESULT TransformMeasuresIF(vexaTransformDirection direction, int32_t count, const int32_t* from,
                                        double* to) = 0;
    virtual HRESULT TransformMeasuresII(vexaTransformDirection direction, int32_t count, const int32_t* from,
                                        int32_t* to) = 0;
    virtual HRESULT TransformPointsFF(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                                      WKSPoint* to) = 0;
    virtual HRESULT TransformPointsFI(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                                      int32_t* to) = 0;
    virtual HRESULT TransformPointsIF(vexaTransformDirection direction, int32_t count, const int32_t* from,
                                      WKSPoint* to) = 0;
    virtual HRESULT TransformPointsII(vexaTransformDirection direction, int32_t count, const int32_t* from,
                                      int32_t* to) = 0;
};
struct ITransformation3D : IUnknown {
    static constexpr Guid iid{"C06E0427-90D2-11D3-9F5C-00C04F6BC5F4"};
    virtual HRESULT TransformPoints3D(vexaTransformDirection direction, int32_t count, const WKSPointZ* from,
                                      WKSPointZ* to) = 0;
};
struct ITransform2D : IUnknown {
    static constexpr Guid iid{"3BE78AD0-886E-11D1-BC78-0000F875BCCE"};
    virtual HRESULT Transform(vexaTransformDirection direction, ITransformation* transformation) = 0;
    virtual HRESULT Rotate(IPoint* centre, double radians) = 0;  // counterclockwise
};
struct ITransform3D : IUnknown {
    static constexpr Guid iid{"9414E949-FFA0-11D3-9F56-00C04F6BDF0D"};
    virtual HRESULT Transform3D(vexaTransformDirection direction, ITransformation3D* transformation) = 0;
};

// An affine transformation: x' = a x + b y + c, y' = d x + e y + f. Move, Scale and Rotate are applied after what the
// transformation does already.
struct IPlanarAffine : ITransformation {
    using Base = ITransformation;
    static constexpr Guid iid{"D12F81B4-D263-11D2-9F29-00C04F6BDD7F"};
    virtual HRESULT SetCoefficients(const double* six) = 0;
    virtual HRESULT DefineFromControlPoints(int32_t count, const WKSPoint* from, const WKSPoint* to) = 0;
    virtual HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) = 0;
    virtual HRESULT Move(double dx, double dy) = 0;
    virtual HRESULT Scale(double x, double y) = 0;
    virtual HRESULT Rotate(double radians) = 0;  // counterclockwise, about the origin
    virtual HRESULT GetCoefficients(double* six) = 0;
    virtual HRESULT get_Rotation(double* radians) = 0;
};
// A projective transformation: x' = (p0 x + p1 y + p2) / w, y' = (p3 x + p4 y + p5) / w, w = p6 x + p7 y + 1.
struct IPlanarProjective : ITransformation {
    using Base = ITransformation;
    static constexpr Guid iid{"1C8A72C4-5A43-48EF-938E-2119608D77D0"};
    virtual HRESULT DefineFromControlPoints(int32_t count, const WKSPoint* from, const WKSPoint* to) = 0;
    virtual HRESULT GetRMSError(double* forward, double* reverse) = 0;  // E_PENDING without control points
    virtual HRESULT GetResidual(int32_t index, double* forward, double* reverse) = 0;
    virtual HRESULT GetParameters(vexaTransformDirection direction, double* eight) = 0;
    virtual HRESULT SetParameters(vexaTransformDirection direction, const double* eight) = 0;
};

// Converts geometries and spatial references to plain JSON, which doesn't name its type, and back.
// Class GeometryJSONConverter.
struct IJSONObject;
struct IGeometryJSONConverter : IUnknown {
    static constexpr Guid iid{"7CC69669-7023-4DD6-9CDC-3A75325673D7"};
    virtual HRESULT WriteGeometry(IGeometry* geometry, VARIANT_BOOL withReference, IJSONObject* json) = 0;
    // With a null `reference` the geometry gets the one that the JSON has, if any.
    virtual HRESULT ReadGeometry(IJSONObject* json, vexaGeometryType type, ISpatialReference* reference,
                                 IGeometry** geometry) = 0;
    virtual HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) = 0;
    virtual HRESULT ReadSpatialReference(IJSONObject* json, ISpatialReference** reference) = 0;
};

namespace classes {
// Answers IGeometryJSONConverter.
inline constexpr Guid GeometryJSONConverter{"AD041A31-21A7-4FB7-9309-3836A7333E6C"};
// Answers IGeometryEx, IPoint, IZAware, IRelationalOperator, ITopologicalOperator, ITransform2D, ITransform3D.
inline constexpr Guid Point{"00A5CB41-52DA-11D0-A8F2-00608C85EDE5"};
// Answers IGeometry, IGeometryEx, IPointCollection, IPointCollectionZ, IZAware, IGeometryCollection, IAreaCentre,
// IRelationalOperator, ITopologicalOperator, ITransform2D, ITransform3D.
inline constexpr Guid Multipoint{"00A5CB40-52DA-11D0-A8F2-00608C85EDE5"};
// Answers IGeometry, IGeometryEx, IPointCollection, IPointCollectionZ, IZAware, IGeometryCollection,
// ISegmentCollection, ICurve, IPolycurve, IAreaCentre, IRelationalOperator, ITopologicalOperator, ITransform2D,
// ITransform3D.
inline constexpr Guid Polyline{"30707210-52D5-11D0-A8F2-00608C85EDE5"};
// Answers IGeometryEx, IPointCollection, IPointCollectionZ, IZAware, IGeometryCollection, ISegmentCollection,
// ICurve, IPolycurve, IPolygon, IAreaCentre, IRelationalOperator, ITopologicalOperator, ITransform2D, ITransform3D.
inline constexpr Guid Polygon{"00A5CB42-52DA-11D0-A8F2-00608C85EDE5"};
// Answers IGeometryEx, IEnvelope, IAreaCentre, IRelationalOperator, ITopologicalOperator, ITransform2D,
// ITransform3D.
inline constexpr Guid Envelope{"30707212-52D5-11D0-A8F2-00608C85EDE5"};
// Answers IGeometry, IGeometryEx, IGeometryCollection, IRelationalOperator, ITopologicalOperator, ITransform2D,
// ITransform3D.
inline constexpr Guid GeometryBag{"10B5F5C0-3781-11D2-BCC5-0000F875BCCE"};
// Answers IGeometryArray, IXMLObjectArrayImpl, IJSONArraySerialize.
inline constexpr Guid GeometryArray{"664ABF52-70E1-469F-AAD3-5A7C2505528E"};
// Answers IGeometry, IGeometryEx, IPointCollection, IPointCollectionZ, IZAware, IGeometryCollection,
// ISegmentCollection, ICurve, IPolycurve, IRing, IAreaCentre, IRelationalOperator, ITopologicalOperator,
// ITransform2D, ITransform3D.
inline constexpr Guid Ring{"7B0D5C1E-52F4-4C0B-9E36-8A1F6D2E4B93"};
// Answers IPlanarAffine.
inline constexpr Guid PlanarAffine{"6FA1A8D6-D264-11D2-9F29-00C04F6BDD7F"};
// Answers IPlanarProjective.
inline constexpr Guid PlanarProjective{"F82EB04A-4E5A-43C7-9A54-457439AA8E9E"};
}  // namespace classes

}  // namespace vexa

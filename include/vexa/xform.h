// Geodata transforms lead from the pixels of an image to the map, and back. Every transform is an IGeodataXform; its
// other interfaces tell what else it can do. The transforms themselves are in xforms.h.
//
// In image space the centre of the first pixel is (0, 0). x follows the columns and y points up, so that row 5
// lies at y = -5. TransformForward leads to the map, any other direction back to the image. Points that can't
// be transformed become NaN.
//
// Heights are those of the ground, -9999 where unknown. One thread prepares a transform for an area; then many threads
// may transform points with it.
#pragma once

#include <vexa/geometry.h>
#include <vexa/spatial_reference.h>

namespace vexa {

struct IRaster;
struct IRasterDataset;

struct IGeodataXform : IUnknown {
    static constexpr Guid iid{"5E6CF525-4E74-419B-946F-7DA9BFDF815D"};
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;  // the reference of the map
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Domains(IGeometryCollection** domains) = 0;  // where the transform is valid; null: everywhere
    // True while points stay where they are. That includes transforms that still wait for something, such as heights.
    virtual HRESULT get_IsIdentity(VARIANT_BOOL* identity) = 0;
    virtual HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) = 0;
    // `area` tells where the cells lie, and may be null.
    virtual HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                                      IEnvelope* area) = 0;
    virtual HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) = 0;
    virtual HRESULT TransformPoints(vexaTransformDirection direction, IPointCollection* points) = 0;
};

struct IGeodataXform2 : IUnknown {
    static constexpr Guid iid{"A079EE4B-9E92-40CE-B83D-6BD811E33A1C"};
    // Transforms points with heights. A point without a height gets that of the ground, and keeps it.
    virtual HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) = 0;
    virtual HRESULT Transform3DPoints(vexaTransformDirection direction, IPointCollection* points) = 0;
    // Gives the outline that `area` has on the other side, with at least `density` points.
    virtual HRESULT ComputeFootprint(vexaTransformDirection direction, IGeometry* area, int32_t density,
                                     IGeometry** footprint) = 0;
    virtual HRESULT GetZ(double x, double y, double* z) = 0;  // the ground's height; S_FALSE: unknown
    // An equivalent transform with fewer steps; may be the same object.
    virtual HRESULT Simplify(IGeodataXform** simplified) = 0;
};

struct IRasterXform : IUnknown {
    static constexpr Guid iid{"45B14F29-01B8-489A-9F55-CD21EA84FD7F"};
    virtual HRESULT get_FullExtent(IEnvelope** extent) = 0;  // the part of the map that will be used at all
    virtual HRESULT put_FullExtent(IEnvelope* extent) = 0;
    // Has to be called before pixels of this size are read in this part of the map; `domain` is
    // an index into get_Domains.
    virtual HRESULT Prepare(int32_t domain, double cellWidth, double cellHeight, IEnvelope* extent) = 0;
};
struct IRasterXform2 : IRasterXform {
    using Base = IRasterXform;
    static constexpr Guid iid{"8B498CF9-34C7-4A68-BF7C-989CDBDC1AB9"};
    virtual HRESULT Finish() = 0;  // frees what Prepare has allocated
};
struct IRasterXform3 : IRasterXform2 {
    using Base = IRasterXform2;
    static constexpr Guid iid{"74202935-A7D1-4884-B6E1-08C92A27303D"};
    virtual HRESULT Prepared(int32_t domain, double cellWidth, double cellHeight, IEnvelope* extent,
                             VARIANT_BOOL* prepared) = 0;
    virtual HRESULT get_ApplyDEM(VARIANT_BOOL* apply) = 0;  // false: the constant height is used even if there is a DEM
    virtual HRESULT put_ApplyDEM(VARIANT_BOOL apply) = 0;
    virtual HRESULT get_Rigorious(VARIANT_BOOL* rigorous) = 0;  // true: no approximations, however slow
    virtual HRESULT put_Rigorious(VARIANT_BOOL rigorous) = 0;
    // The 360 degrees of longitude that the raster lies in.
    virtual HRESULT QueryLongitudeExtent(double* minimum, double* maximum) = 0;
    virtual HRESULT PutLongitudeExtent(double minimum, double maximum) = 0;
};

// Heights of the ground for sensor models.
struct ISensorXform : IUnknown {
    static constexpr Guid iid{"4FC73B78-D994-457A-90EE-A6D0015B6548"};
    virtual HRESULT get_ConstantZ(double* z) = 0;  // used where there is no DEM
    virtual HRESULT put_ConstantZ(double z) = 0;
    virtual HRESULT get_ZFactor(double* factor) = 0;  // height = DEM value * factor + offset
    virtual HRESULT put_ZFactor(double factor) = 0;
    virtual HRESULT get_ZOffset(double* offset) = 0;
    virtual HRESULT put_ZOffset(double offset) = 0;
    virtual HRESULT get_DEM(IRaster** dem) = 0;
    virtual HRESULT putref_DEM(IRaster* dem) = 0;
    virtual HRESULT get_RequireDEM(VARIANT_BOOL* require) = 0;  // true: the transform does nothing until it has a DEM
    virtual HRESULT put_RequireDEM(VARIANT_BOOL require) = 0;
    // True: the DEM's heights count from the geoid (sea level).
    virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) = 0;
    virtual HRESULT put_CorrectGeoid(VARIANT_BOOL correct) = 0;
};
struct ISensorXform2 : ISensorXform {
    using Base = ISensorXform;
    static constexpr Guid iid{"1097E253-8B43-4EE7-AAA5-1925E40A5710"};
    virtual HRESULT get_MinimumZ(double* z) = 0;  // of the ground in the image; -9999 while unknown
    virtual HRESULT put_MinimumZ(double z) = 0;
    virtual HRESULT get_MaximumZ(double* z) = 0;
    virtual HRESULT put_MaximumZ(double z) = 0;
    virtual HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) = 0;
    virtual HRESULT ImageToMap(int32_t count, WKSPointZ* points) = 0;  // like Transform3D
    virtual HRESULT MapToImage(int32_t count, WKSPointZ* points) = 0;
    virtual HRESULT GetNearestZ(double x, double y, double* z) = 0;  // outside the DEM, the height of its nearest cell
    // Resection: finds the sensor's position and attitude from control points.
    virtual HRESULT Resect(IPointCollection* image, IPointCollection* map) = 0;
};

struct IGeodataXformInfo : IUnknown {
    static constexpr Guid iid{"6386EE5E-7835-4DB4-9C06-B81D44772C04"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
};

// Fits a transform to control points or extents, or sets it up from what a dataset tells of its sensor. Classes answer
// E_NOTIMPL to what they don't support. `from` has points of the image, but for RPCXform those of the ground.
struct IGeodataXformInit : IUnknown {
    static constexpr Guid iid{"53973756-696B-4496-9F7D-31B42BF23D81"};
    virtual HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) = 0;
    virtual HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) = 0;
    virtual HRESULT Init(IRasterDataset* dataset) = 0;
};

// Transforms that are described by a file of the sensor's supplier.
struct ICustomXform : IUnknown {
    static constexpr Guid iid{"B2D0C7F4-6E3A-4B19-9F58-0C1D7A5E8B36"};
    virtual HRESULT Initialize(BSTR path, BSTR more) = 0;
    // True: should be used through a grid (IApproximationXform).
    virtual HRESULT get_Approximation(VARIANT_BOOL* approximation) = 0;
};

// The accuracy of transforms that interpolate between the nodes of a grid.
struct IGeodataXformApproximation : IUnknown {
    static constexpr Guid iid{"3D0E5B7A-9C41-4F6E-8A27-51B6C3E9D084"};
    virtual HRESULT get_Tolerance(double* tolerance) = 0;  // in the units of the image; 0: always exact
    virtual HRESULT put_Tolerance(double tolerance) = 0;
    virtual HRESULT get_GridSize(int32_t* cells) = 0;  // the number of cells between two nodes
    virtual HRESULT put_GridSize(int32_t cells) = 0;
    // True: the tolerance follows the size of the cells that are read.
    virtual HRESULT get_RecalculateTolerance(VARIANT_BOOL* recalculate) = 0;
    virtual HRESULT put_RecalculateTolerance(VARIANT_BOOL recalculate) = 0;
    virtual HRESULT get_Approximation(VARIANT_BOOL* approximate) = 0;
    virtual HRESULT put_Approximation(VARIANT_BOOL approximate) = 0;
};

}  // namespace vexa

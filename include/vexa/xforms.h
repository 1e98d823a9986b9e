// The transform classes of this library, with the operations that each has beside those of IGeodataXform.
#pragma once

#include <vexa/containers.h>
#include <vexa/persist.h>
#include <vexa/xform.h>

namespace vexa {

// The identity: leaves all points where they are.
struct IIdentityXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"476EA691-0668-4A2D-B575-9B1FA74455E4"};
};

// Polynomials of x and y up to the third order, with separate coefficients for each direction. Order 0 is a shift, -4 a
// similarity (shift, rotation, one scale). Coefficients form a table with a row for each term (1, x, y, x², xy, y², x³,
// x²y, xy², y³) and the columns x and y. Residuals have a row for each control point and the columns x, y and distance.
struct IPolynomialXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"B8A34DB7-E73B-4A09-8815-A7B729E33504"};
    virtual HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to, int32_t order) = 0;
    // Up to the first order one direction determines the other, whose coefficients may be null.
    virtual HRESULT DefineFromCoefficients(const VARIANT* forward, const VARIANT* reverse, int32_t order) = 0;
    virtual HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) = 0;
    virtual HRESULT get_Order(int32_t* order) = 0;
    virtual HRESULT GetCoefficients(vexaTransformDirection direction, VARIANT* coefficients) = 0;
    virtual HRESULT GetResiduals(vexaTransformDirection direction, VARIANT* residuals) = 0;
    virtual HRESULT GetRMSError(vexaTransformDirection direction, double* error) = 0;
    // Compares two sets of points; the polynomials play no part in it.
    virtual HRESULT ComputeResiduals(IPointCollection* a, IPointCollection* b, vexaTransformDirection direction,
                                     VARIANT* residuals, double* error) = 0;
    // Rotate, Move and Scale change one direction: they are applied after the way to the map, or before the way back.
    // They work only up to the first order.
    virtual HRESULT Rotate(vexaTransformDirection direction, IPoint* pivot, double degrees) = 0;  // counterclockwise
    virtual HRESULT Move(vexaTransformDirection direction, double dx, double dy) = 0;
    virtual HRESULT Scale(vexaTransformDirection direction, double x, double y) = 0;
};

// Uses any transformation of the plane as a geodata transform.
struct IGeometricXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"E6924FCB-4067-491B-A731-C175917A4AF7"};
    virtual HRESULT putref_Domains(IGeometryCollection* domains) = 0;
    virtual HRESULT get_Transformation(ITransformation** transformation) = 0;
    virtual HRESULT putref_Transformation(ITransformation* transformation) = 0;
};
struct IGeometricXform2 : IUnknown {
    static constexpr Guid iid{"F00A5707-F600-44CC-BAF9-AA6A3B5A49C3"};
    // Cells of the image per cell of the map; 0: computed by the transformation.
    virtual HRESULT get_CellsizeRatio(double* ratio) = 0;
    virtual HRESULT put_CellsizeRatio(double ratio) = 0;
};

// A projective transform: how a tilted camera sees a plane. The eight parameters are those of IPlanarProjective.
struct IProjectiveXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"E2FA80D1-EE50-43FA-834F-50D056AAE150"};
    virtual HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) = 0;
    virtual HRESULT DefineFromCoefficients(vexaTransformDirection direction, const VARIANT* parameters) = 0;
    virtual HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) = 0;
    virtual HRESULT GetCoefficients(vexaTransformDirection direction, VARIANT* parameters) = 0;
    virtual HRESULT GetResiduals(vexaTransformDirection direction, VARIANT* residuals) = 0;
    virtual HRESULT GetRMSError(vexaTransformDirection direction, double* error) = 0;
};

struct IGeodataXform3D : IUnknown {
    static constexpr Guid iid{"CD96986D-9548-435B-8FEA-064747C5BA61"};
    virtual HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) = 0;
};
// Leads from a local frame in metres to longitude, latitude and height. When the frame's centre is in degrees, its axes
// point east, north and up there. When the centre is geocentric, a rotation matrix gives the axes.
struct ILSRXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"DEB5E788-AD75-43FB-97E5-1155AA717203"};
    virtual HRESULT get_PerspectiveCenter(IPoint** centre) = 0;
    virtual HRESULT putref_PerspectiveCenter(IPoint* centre) = 0;
    virtual HRESULT get_RotationMatrix(VARIANT* nine) = 0;  // row by row
    virtual HRESULT put_RotationMatrix(const VARIANT* nine) = 0;
    virtual HRESULT get_Flattening(double* flattening) = 0;
    virtual HRESULT put_Flattening(double flattening) = 0;
    virtual HRESULT get_EquatorialRadius(double* metres) = 0;
    virtual HRESULT put_EquatorialRadius(double metres) = 0;
};

// Moves longitudes from -180 to 180 into another range of 360 degrees, such as 0 to 360.
struct IGCSShiftXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"CC0593EF-718F-46C4-B278-B7FBB3C12CF4"};
    virtual HRESULT get_LeftLongitude(double* longitude) = 0;
    virtual HRESULT put_LeftLongitude(double longitude) = 0;  // rounded to a multiple of 180
    virtual HRESULT get_ReverseShift(VARIANT_BOOL* reverse) = 0;
    virtual HRESULT put_ReverseShift(VARIANT_BOOL reverse) = 0;  // true: TransformForward leads into the other range
};
struct IGCSShiftXform2 : IGCSShiftXform {
    using Base = IGCSShiftXform;
    static constexpr Guid iid{"B0FACF1A-661A-46C6-B8FF-87450BFACEF9"};
    virtual HRESULT QueryLongitudeExtent(double* minimum, double* maximum) = 0;
    virtual HRESULT PutLongitudeExtent(double minimum, double maximum) = 0;
};

// A chain of transforms, applied one after the other.
struct ICompositeXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"17AC03FF-547D-4714-AF19-C474E1F1C153"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Xform(int32_t index, IGeodataXform** xform) = 0;
    virtual HRESULT get_First(IGeodataXform** xform) = 0;  // null when there is none
    virtual HRESULT get_Last(IGeodataXform** xform) = 0;
    virtual HRESULT Add(IGeodataXform* xform) = 0;
    virtual HRESULT Insert(int32_t index, IGeodataXform* xform) = 0;  // -1: at the end
    virtual HRESULT Remove(int32_t index) = 0;                        // the last one when there is no such index
    virtual HRESULT RemoveAll() = 0;
    // Makes each projection begin in the reference in which the step before it ends.
    virtual HRESULT ChainSpatialReferences() = 0;
};
struct ICompositeXform2 : ICompositeXform {
    using Base = ICompositeXform;
    static constexpr Guid iid{"83899BBD-480B-4AF1-87F5-36DBE171DD74"};
    // Finds an equal transform; S_FALSE and -1: there is none.
    virtual HRESULT Find(IGeodataXform* xform, int32_t* index) = 0;
    virtual HRESULT Replace(int32_t index, IGeodataXform* xform) = 0;
};

// Approximates another transform: on the way back to the image, points are interpolated between the nodes of a grid.
struct IApproximationXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"59B8596F-2C6A-4DFD-BB63-D413B4703851"};
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
};

// Projects from one spatial reference (the input) into another (that of the transform).
struct ICoordinateXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"64F70678-9CC7-48DB-ACD1-FAA7E9E8E5C7"};
    virtual HRESULT putref_GeoTransformations(IGeoTransformationOperationSet* transformations) = 0;
    virtual HRESULT get_GeoTransformations(IGeoTransformationOperationSet** transformations) = 0;
    virtual HRESULT putref_InputSpatialReference(ISpatialReference* reference) = 0;
};
struct ICoordinateXform2 : ICoordinateXform {
    using Base = ICoordinateXform;
    static constexpr Guid iid{"71ABCACF-B2AC-4074-A99B-F6AE0264F293"};
    virtual HRESULT get_InputSpatialReference(ISpatialReference** reference) = 0;
};
struct ICoordinateXform3 : ICoordinateXform2 {
    using Base = ICoordinateXform2;
    static constexpr Guid iid{"3E286063-BE01-48C2-BAF7-BF22E0CDC1AC"};
};
struct IVCSXform : IUnknown {
    static constexpr Guid iid{"2962D110-25FD-426A-8A0B-6C8C7FF37463"};
    virtual HRESULT put_UseVCS(VARIANT_BOOL use) = 0;  // true: heights are converted, too
    virtual HRESULT get_UseVCS(VARIANT_BOOL* use) = 0;
    virtual HRESULT get_DEM(IRaster** dem) = 0;
    virtual HRESULT putref_DEM(IRaster* dem) = 0;
    virtual HRESULT put_CorrectGeoid(VARIANT_BOOL correct) = 0;
    virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) = 0;
};

// A polynomial fitted to control points, plus a correction: its residuals are interpolated over the triangles between
// the points, so that each control point is met exactly.
struct IAdjustXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"8A26D9EF-F002-4124-8939-9CA7A25F484C"};
    virtual HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) = 0;
    virtual HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) = 0;
    virtual HRESULT get_NaturalNeighbor(VARIANT_BOOL* natural) = 0;
    virtual HRESULT put_NaturalNeighbor(VARIANT_BOOL natural) = 0;  // false: linear within each triangle
    virtual HRESULT get_PolynomialApproximation(int32_t* order) = 0;
    // 0: none; negative: as high as the number of points and their spread allow.
    virtual HRESULT put_PolynomialApproximation(int32_t order) = 0;
};

// A thin-plate spline: each control point is met exactly, and the surface between and beyond them
// bends as little as possible.
struct ISplineXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"B5E683CA-8651-4F27-B987-5F391ADCB366"};
    virtual HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) = 0;
    virtual HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) = 0;
};

// Makes another transform usable as a transformation of points with heights (ITransformation3D).
struct ITransform3DXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"BCF6F72F-74DE-41B1-B7DF-D298F95D482E"};
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
};

// Creates transforms by file extension or other keyword, as listed in RasterXforms.dat beside the
// library. One object per thread.
struct ICustomXformManager : IUnknown {
    static constexpr Guid iid{"96C88DE0-64A5-4124-9A7A-E2195D6FC2AC"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Extension(int32_t index, BSTR* extension) = 0;
    virtual HRESULT get_CLSID(int32_t index, Guid* classId) = 0;
    virtual HRESULT CreateXform(BSTR classId, IGeodataXform** xform) = 0;               // a class id or program id
    virtual HRESULT CreateXformByExtension(BSTR extension, IGeodataXform** xform) = 0;  // null: there is none
};

// Finds simpler transforms that approximate another one over an area of the map. Also inverts transforms whose exact
// formula leads only from the map into the image, as that of most sensor models does.
struct IRasterXformHelper : IUnknown {
    static constexpr Guid iid{"A17ED9EB-23D8-48B4-8F05-A6E55BDFFED7"};
    // Supports only the direction to the map: finds the ground points that the exact formula takes to the given image
    // points.
    virtual HRESULT Transform3D(IGeodataXform* xform, vexaTransformDirection direction, int32_t count,
                                WKSPointZ* points) = 0;
    virtual HRESULT Transform3DPoints(IGeodataXform* xform, vexaTransformDirection direction,
                                      IPointCollection* points) = 0;
    virtual HRESULT ApproximatePolynomial(IGeodataXform* xform, IEnvelope* area, int32_t order,
                                          IGeodataXform** simpler) = 0;
    virtual HRESULT ApproximateProjective(IGeodataXform* xform, IEnvelope* area, IGeodataXform** simpler) = 0;
    virtual HRESULT ApproximateRPC(IGeodataXform* xform, IEnvelope* area, int32_t count, IGeodataXform** simpler) = 0;
    virtual HRESULT get_Tolerance(double* tolerance) = 0;  // in pixels
    virtual HRESULT put_Tolerance(double tolerance) = 0;
    // Gives about `count` points of the area, in the image and in the map.
    virtual HRESULT SamplePoints(IGeodataXform* xform, IEnvelope* area, int32_t count, IPointCollection* image,
                                 IPointCollection* map) = 0;
    virtual HRESULT ApproximateAffine(IGeodataXform* xform, IEnvelope* area, IGeodataXform** simpler) = 0;
};
struct IRasterXformHelper2 : IRasterXformHelper {
    using Base = IRasterXformHelper;
    static constexpr Guid iid{"756E0ADA-7C43-4FA8-92BA-A262BA8DBF51"};
};

// Makes sure that a transformation between two datums is known. It tries the default ones, the caller's own, the way
// over a pivot datum, and then the best one that exists. What it finds is added to the default ones until Clear.
struct IGeoTransformationHelper : IUnknown {
    static constexpr Guid iid{"1E0BD206-6370-4A39-B79A-CAE98F94640B"};
    virtual HRESULT Initialize(IGeoTransformationOperationSet* ownOperations, ISpatialReference* pivot) = 0;
    // S_FALSE: none is needed, or none is known. A null `to` stands for all target references.
    virtual HRESULT ResolveTransformation(ISpatialReference* from, ISpatialReference* to, VARIANT_BOOL addToOwn) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT putref_TargetSpatialReferences(IUnknown* references) = 0;  // an IArray
    virtual HRESULT get_TargetSpatialReferences(IUnknown** references) = 0;
};
struct IGeoTransformationHelper2 : IGeoTransformationHelper {
    using Base = IGeoTransformationHelper;
    static constexpr Guid iid{"24326EE4-766E-4D38-86F2-8314BE632311"};
    virtual HRESULT AddOperation(vexaTransformDirection direction, IDatumTransformation* transformation,
                                 VARIANT_BOOL addToOwn) = 0;
    virtual HRESULT AddOperations(IGeoTransformationOperationSet* operations) = 0;
    virtual HRESULT get_AddedOperations(IGeoTransformationOperationSet** operations) = 0;
    virtual HRESULT LoadOperations(IStream* stream, IGeoTransformationOperationSet** operations) = 0;
    virtual HRESULT SaveOperations(IStream* stream, IGeoTransformationOperationSet* operations) = 0;
};

namespace classes {
// Answers IIdentityXform, ITransformation.
inline constexpr Guid IdentityXform{"C4709A2E-299E-4609-9904-6C595319B30F"};
// Answers IPolynomialXform, ITransformation, IGeodataXformInfo, IGeodataXformInit.
inline constexpr Guid PolynomialXform{"B3CAA849-5523-4490-AA2D-780ACA41E1DD"};
// Answers IGeometricXform, IGeometricXform2, ITransformation, IGeodataXformInfo.
inline constexpr Guid GeometricXform{"067C3B10-6091-4804-82AB-1E066F3151A6"};
// Answers IProjectiveXform, ITransformation, IGeodataXformInfo, IGeodataXformInit.
inline constexpr Guid ProjectiveXform{"CB7DC226-5AD2-4A40-88F4-3CEDB5D63BDE"};
// Answers IGeodataXform3D, ILSRXform, ITransformation.
inline constexpr Guid LSRXform{"15446949-7FD6-44B6-8BB2-1A66FF06837E"};
// Answers IGCSShiftXform2, ITransformation.
inline constexpr Guid GCSShiftXform{"CF32BE9A-58C6-4F36-AC65-9263FCFEDE88"};
// Answers ICompositeXform2, ITransformation, IPersistProperties, IGeodataXform2, IRasterXform3, ISensorXform2.
inline constexpr Guid CompositeXform{"44923EBB-D988-4847-9B29-11AA8E6E132C"};
// Answers IApproximationXform, ITransformation, IPersistProperties, IGeodataXform2, IRasterXform3, ISensorXform2,
// IGeodataXformApproximation.
inline constexpr Guid ApproximationXform{"C072EAE6-F85D-470F-ABB5-7CAD9657D16A"};
// Answers ICoordinateXform3, IVCSXform, ITransformation, IPersistProperties, IRasterXform3,
// IGeodataXformApproximation.
inline constexpr Guid CoordinateXform{"A11AF4AB-9861-4E86-AC25-775668372108"};
// Answers IAdjustXform, ITransformation, IGeodataXformApproximation.
inline constexpr Guid AdjustXform{"1610EE70-8D50-41E8-B2F3-9B3002BE7BAA"};
// Answers ISplineXform, ITransformation.
inline constexpr Guid SplineXform{"4C777D30-C7AE-45BF-9781-19AF061A62E9"};
// Answers ITransform3DXform, ITransformation, ITransformation3D, IGeodataXform2, IRasterXform3, ISensorXform2.
inline constexpr Guid Transform3DXform{"B5BBB85E-92FF-4A47-A880-017A22FDBBB4"};
// Answers ICustomXformManager.
inline constexpr Guid CustomXformManager{"9A1BA612-AF75-41F9-AFD8-0E01AEA6CAFF"};
// Answers IRasterXformHelper2.
inline constexpr Guid RasterXformHelper{"001A7AAD-3ACF-4D06-86FB-F9F0E7ED2016"};
// Answers IGeoTransformationHelper2.
inline constexpr Guid GeoTransformationHelper{"212F1227-8E51-4545-A7B9-18C5C1531E63"};
}  // namespace classes

}  // namespace vexa

// Cameras as geodata transforms: a frame image with its lens, its place and the way it looked. What all sensors share stands
// in xform.h.
#pragma once

#include <vexa/containers.h>
#include <vexa/raster.h>
#include <vexa/xform.h>

namespace vexa {

enum vexaRasterKonradyType : int32_t {
    KonradyEven = 1,  // K0 + K1 r² + K2 r⁴ + K3 r⁶: what the transforms apply
    KonradyOdd = 2,   // K0 r + K1 r³ + K2 r⁵ + K3 r⁷: known to residuals only
};

// Angles are in degrees, matrices are row by row and lead from the ground to the film.
struct IFrameXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"68F50E4B-6E2D-4950-BD52-D9646ACC8A97"};
    virtual HRESULT get_InteriorOrientation(IGeodataXform** xform) = 0;  // from pixels to the film
    virtual HRESULT putref_InteriorOrientation(IGeodataXform* xform) = 0;
    virtual HRESULT get_Konrady(VARIANT_BOOL* applied) = 0;  // the lens distorts
    virtual HRESULT put_Konrady(VARIANT_BOOL applied) = 0;
    virtual HRESULT get_KonradyParameters(VARIANT* six) = 0;  // K0, K1, K2, K3, P1, P2
    virtual HRESULT put_KonradyParameters(VARIANT six) = 0;
    virtual HRESULT get_KonradyType(int32_t* type) = 0;
    virtual HRESULT put_KonradyType(int32_t type) = 0;
    virtual HRESULT QueryKonradyParameters(double* six) = 0;
    virtual HRESULT get_CurvatureAndRefraction(VARIANT_BOOL* corrected) = 0;
    virtual HRESULT put_CurvatureAndRefraction(VARIANT_BOOL corrected) = 0;
    virtual HRESULT get_EarthRadius(double* radius) = 0;
    virtual HRESULT put_EarthRadius(double radius) = 0;
    virtual HRESULT get_AverageZ(double* z) = 0;  // the constant height of ISensorXform
    virtual HRESULT put_AverageZ(double z) = 0;
    virtual HRESULT get_PrincipalPoint(IPoint** point) = 0;
    virtual HRESULT putref_PrincipalPoint(IPoint* point) = 0;
    virtual HRESULT get_ExteriorOrientation(VARIANT* nine) = 0;
    virtual HRESULT put_ExteriorOrientation(VARIANT nine) = 0;
    virtual HRESULT QueryExteriorOrientation(double* nine) = 0;
    virtual HRESULT get_SensorPosition(IPoint** position) = 0;
    virtual HRESULT putref_SensorPosition(IPoint* position) = 0;
    virtual HRESULT get_Polarity(int32_t* polarity) = 0;
    virtual HRESULT put_Polarity(int32_t polarity) = 0;
    virtual HRESULT get_FocalLength(double* length) = 0;
    virtual HRESULT put_FocalLength(double length) = 0;
    // Six coefficients of a plane transform, or four numbers a fiducial: column, row, x and y on the film.
    virtual HRESULT DefineInteriorOrientation(vexaTransformDirection direction, VARIANT numbers) = 0;
    virtual HRESULT PutOrientationAngles(double omega, double phi, double kappa, VARIANT_BOOL clockwise) = 0;
    virtual HRESULT QueryOrientationAngles(double* omega, double* phi, double* kappa, VARIANT_BOOL* clockwise) = 0;
    virtual HRESULT putref_LSR(IGeodataXform* frame) = 0;  // the local frame that the position counts in
    virtual HRESULT get_LSR(IGeodataXform** frame) = 0;
    virtual HRESULT PutDistortionTable(IDoubleArray* radii, IDoubleArray* distortions) = 0;
    virtual HRESULT GetDistortionTable(IDoubleArray** radii, IDoubleArray** distortions) = 0;
    virtual HRESULT get_DistortionResiduals(IDoubleArray** residuals) = 0;  // what the parameters leave of the table
};
struct IFrameXform2 : IFrameXform {
    using Base = IFrameXform;
    static constexpr Guid iid{"AE2F4FF6-4E55-43E9-96FA-F384B05E8D8C"};
    virtual HRESULT get_CameraID(BSTR* id) = 0;
    virtual HRESULT put_CameraID(BSTR id) = 0;
    virtual HRESULT IsSameCamera(IFrameXform* other, VARIANT_BOOL* same) = 0;  // S_FALSE: another one
};
struct IFrameXform3 : IFrameXform2 {
    using Base = IFrameXform2;
    static constexpr Guid iid{"5F4C2F1E-C69A-4CAF-8607-CFD316C021A9"};
    // Of a camera that looks along the horizon.
    virtual HRESULT PutViewAngles(double roll, double pitch, double heading, VARIANT_BOOL clockwise) = 0;
    virtual HRESULT QueryMirroredAngles(double* omega, double* phi, double* kappa, VARIANT_BOOL* clockwise) = 0;
    virtual HRESULT QueryAxisDirection(double* azimuth, double* elevation) = 0;
    virtual HRESULT get_ImageTopAngle(double* angle) = 0;
    virtual HRESULT put_ImageTopAngle(double angle) = 0;
    virtual HRESULT DefineFilmCorrection(WKSPoint* from, WKSPoint* to, int32_t count) = 0;
    // S_FALSE and the count when there is too little room.
    virtual HRESULT QueryFilmCorrectionPoints(WKSPoint* from, WKSPoint* to, int32_t* count) = 0;
    virtual HRESULT get_FilmCorrection(IGeodataXform** xform) = 0;
    virtual HRESULT putref_FilmCorrection(IGeodataXform* xform) = 0;
    virtual HRESULT GetCustomProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetCustomProperty(BSTR name, VARIANT value) = 0;
    virtual HRESULT get_InverseKonradyParameters(VARIANT* six) = 0;
};
// How exact an adjustment has found the orientation, and how exact it was before; -1: not known.
struct IFrameXform4 : IFrameXform3 {
    using Base = IFrameXform3;
    static constexpr Guid iid{"EB3958C1-4C63-4BB7-9282-354BD4EB7481"};
    virtual HRESULT QueryPosterioriAccuracyXYZ(double* x, double* y, double* z) = 0;
    virtual HRESULT PutPosterioriAccuracyXYZ(double x, double y, double z) = 0;
    virtual HRESULT get_PosterioriAccuracyofOmega(double* accuracy) = 0;
    virtual HRESULT put_PosterioriAccuracyofOmega(double accuracy) = 0;
    virtual HRESULT get_PosterioriAccuracyofPhi(double* accuracy) = 0;
    virtual HRESULT put_PosterioriAccuracyofPhi(double accuracy) = 0;
    virtual HRESULT get_PosterioriAccuracyofKappa(double* accuracy) = 0;
    virtual HRESULT put_PosterioriAccuracyofKappa(double accuracy) = 0;
    virtual HRESULT get_Tilt(double* degrees) = 0;  // between the view and straight down
    virtual HRESULT get_APrioriAccuracyX(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyX(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyY(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyY(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyZ(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyZ(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyXY(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyXY(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyXYZ(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyXYZ(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyOmega(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyOmega(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyPhi(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyPhi(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyOmegaPhi(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyOmegaPhi(double accuracy) = 0;
    virtual HRESULT get_APrioriAccuracyKappa(double* accuracy) = 0;
    virtual HRESULT put_APrioriAccuracyKappa(double accuracy) = 0;
};
struct IFrameXform5 : IFrameXform4 {
    using Base = IFrameXform4;
    static constexpr Guid iid{"5846F268-7B9D-4AA4-A2C2-6EB4A2A8BAE5"};
    virtual HRESULT get_DistortionDirection(int32_t* direction) = 0;  // 1: the parameters lead onto the film
    virtual HRESULT put_DistortionDirection(int32_t direction) = 0;
    virtual HRESULT get_DepthSource(VARIANT* source) = 0;  // how long each ray is: a number, a raster or its dataset
    virtual HRESULT put_DepthSource(VARIANT source) = 0;
    virtual HRESULT GetDepth(double x, double y, double* depth) = 0;
    virtual HRESULT get_DepthOffset(double* offset) = 0;
    virtual HRESULT put_DepthOffset(double offset) = 0;
    virtual HRESULT get_InputZIsDepth(VARIANT_BOOL* is) = 0;
    virtual HRESULT put_InputZIsDepth(VARIANT_BOOL is) = 0;
    virtual HRESULT get_RollingShutter(VARIANT_BOOL* rolling) = 0;
    virtual HRESULT put_RollingShutter(VARIANT_BOOL rolling) = 0;
    virtual HRESULT get_ImageHeight(int32_t* rows) = 0;
    virtual HRESULT put_ImageHeight(int32_t rows) = 0;
    virtual HRESULT get_ImageWidth(int32_t* columns) = 0;
    virtual HRESULT put_ImageWidth(int32_t columns) = 0;
    virtual HRESULT get_RollingShutterCorrection(VARIANT* six) = 0;  // x, y, z and three angles, middle row to top row
    virtual HRESULT put_RollingShutterCorrection(VARIANT six) = 0;
    virtual HRESULT QueryRollingShutterCorrection(double* six) = 0;
    virtual HRESULT get_GPSTime(double* time) = 0;
    virtual HRESULT put_GPSTime(double time) = 0;
    virtual HRESULT get_IMUTime(double* time) = 0;
    virtual HRESULT put_IMUTime(double time) = 0;
};

// From the pixels of a raw image to those of the one without its lens's distortion. "Model" names the lens,
// "OpenCV Perspective", "Vexa Perspective" or "Identity"; the other properties are its numbers.
struct IDistortionXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"FC00417C-220B-4C0A-A128-E0E01C5B44A5"};
    // When they are refused nothing is moved from then on, and the earlier ones can still be asked for.
    virtual HRESULT put_DistortionProperties(IPropertySet* parameters) = 0;
    virtual HRESULT get_DistortionProperties(IPropertySet** parameters) = 0;  // a copy
};

namespace classes {
inline constexpr Guid DistortionXform{"C738D503-4340-470F-9D59-F71068A46EB0"};
inline constexpr Guid FrameXform{"D3E347AC-80E5-4A75-B4A8-1E7AC5D50710"};
}  // namespace classes

}  // namespace vexa

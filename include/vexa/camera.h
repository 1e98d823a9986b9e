// Camera models as geodata transforms: a frame image with its lens, position and attitude. What all sensor models
// have in common is in xform.h.
#pragma once

#include <vexa/containers.h>
#include <vexa/raster.h>
#include <vexa/text_forms.h>
#include <vexa/xform.h>

namespace vexa {

enum vexaRasterKonradyType : int32_t {
    KonradyEven = 1,  // K0 + K1 r² + K2 r⁴ + K3 r⁶: the form that transforms apply
    KonradyOdd = 2,   // K0 r + K1 r³ + K2 r⁵ + K3 r⁷: used only for residuals
};

// A frame camera. Angles are in degrees. Matrices are row by row and lead from the ground to the film.
struct IFrameXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"68F50E4B-6E2D-4950-BD52-D9646ACC8A97"};
    virtual HRESULT get_InteriorOrientation(IGeodataXform** xform) = 0;  // from pixels to the film
    virtual HRESULT putref_InteriorOrientation(IGeodataXform* xform) = 0;
    virtual HRESULT get_Konrady(VARIANT_BOOL* applied) = 0;  // whether lens distortion is applied
    virtual HRESULT put_Konrady(VARIANT_BOOL applied) = 0;
    // K0, K1, K2, K3, P1, P2. They tell how far the film shows a point off its true place: where they are positive, it
    // lies too far from the principal point.
    virtual HRESULT get_KonradyParameters(VARIANT* six) = 0;
    virtual HRESULT put_KonradyParameters(VARIANT six) = 0;
    virtual HRESULT get_KonradyType(int32_t* type) = 0;
    virtual HRESULT put_KonradyType(int32_t type) = 0;
    virtual HRESULT QueryKonradyParameters(double* six) = 0;
    virtual HRESULT get_CurvatureAndRefraction(VARIANT_BOOL* corrected) = 0;
    virtual HRESULT put_CurvatureAndRefraction(VARIANT_BOOL corrected) = 0;
    virtual HRESULT get_EarthRadius(double* radius) = 0;  // in metres, whatever the units of the map
    virtual HRESULT put_EarthRadius(double radius) = 0;
    virtual HRESULT get_AverageZ(double* z) = 0;  // the same as ConstantZ of ISensorXform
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
    // Six coefficients of an affine transformation: the constant of the new x and its factors of x and y, then the same
    // for the new y. TransformForward leads from pixels, whose y counts upwards, to the film. Or four numbers for each
    // fiducial mark: column, row, x and y on the film.
    virtual HRESULT DefineInteriorOrientation(vexaTransformDirection direction, VARIANT numbers) = 0;
    virtual HRESULT PutOrientationAngles(double omega, double phi, double kappa, VARIANT_BOOL clockwise) = 0;
    virtual HRESULT QueryOrientationAngles(double* omega, double* phi, double* kappa, VARIANT_BOOL* clockwise) = 0;
    virtual HRESULT putref_LSR(IGeodataXform* frame) = 0;  // the local frame that the sensor's position refers to
    virtual HRESULT get_LSR(IGeodataXform** frame) = 0;
    virtual HRESULT PutDistortionTable(IDoubleArray* radii, IDoubleArray* distortions) = 0;
    virtual HRESULT GetDistortionTable(IDoubleArray** radii, IDoubleArray** distortions) = 0;
    // Differences between the table and the fitted parameters.
    virtual HRESULT get_DistortionResiduals(IDoubleArray** residuals) = 0;
};
struct IFrameXform2 : IFrameXform {
    using Base = IFrameXform;
    static constexpr Guid iid{"AE2F4FF6-4E55-43E9-96FA-F384B05E8D8C"};
    virtual HRESULT get_CameraID(BSTR* id) = 0;
    virtual HRESULT put_CameraID(BSTR id) = 0;
    virtual HRESULT IsSameCamera(IFrameXform* other, VARIANT_BOOL* same) = 0;  // S_FALSE: it is another one
};
struct IFrameXform3 : IFrameXform2 {
    using Base = IFrameXform2;
    static constexpr Guid iid{"5F4C2F1E-C69A-4CAF-8607-CFD316C021A9"};
    // The angles of a camera that looks towards the horizon.
    virtual HRESULT PutViewAngles(double roll, double pitch, double heading, VARIANT_BOOL clockwise) = 0;
    virtual HRESULT QueryMirroredAngles(double* omega, double* phi, double* kappa, VARIANT_BOOL* clockwise) = 0;
    virtual HRESULT QueryAxisDirection(double* azimuth, double* elevation) = 0;
    virtual HRESULT get_ImageTopAngle(double* angle) = 0;
    virtual HRESULT put_ImageTopAngle(double angle) = 0;
    virtual HRESULT DefineFilmCorrection(WKSPoint* from, WKSPoint* to, int32_t count) = 0;
    // S_FALSE, with the number of points in `count`, when the arrays are too small.
    virtual HRESULT QueryFilmCorrectionPoints(WKSPoint* from, WKSPoint* to, int32_t* count) = 0;
    virtual HRESULT get_FilmCorrection(IGeodataXform** xform) = 0;
    virtual HRESULT putref_FilmCorrection(IGeodataXform* xform) = 0;
    virtual HRESULT GetCustomProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetCustomProperty(BSTR name, VARIANT value) = 0;
    virtual HRESULT get_InverseKonradyParameters(VARIANT* six) = 0;
};
// The accuracy of the orientation after an adjustment (a posteriori) and before it (a priori); -1: unknown.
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
    virtual HRESULT get_Tilt(double* degrees) = 0;  // the angle between the viewing direction and nadir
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
    virtual HRESULT get_DistortionDirection(int32_t* direction) = 0;  // 1: the parameters add distortion; 0: remove it
    virtual HRESULT put_DistortionDirection(int32_t direction) = 0;
    virtual HRESULT get_DepthSource(VARIANT* source) = 0;  // the length of each ray: a number, a raster or its dataset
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
    // The change from the middle row to the top row: x, y, z and three angles, which are in radians.
    virtual HRESULT get_RollingShutterCorrection(VARIANT* six) = 0;
    virtual HRESULT put_RollingShutterCorrection(VARIANT six) = 0;
    virtual HRESULT QueryRollingShutterCorrection(double* six) = 0;
    virtual HRESULT get_GPSTime(double* time) = 0;
    virtual HRESULT put_GPSTime(double time) = 0;
    virtual HRESULT get_IMUTime(double* time) = 0;
    virtual HRESULT put_IMUTime(double time) = 0;
};

// A camera on an aircraft or vehicle that reports its position and attitude. Longitudes and latitudes are WGS
// 84 degrees, heights are metres above the ellipsoid. Points can be transformed once the image size, the field
// of view, the camera's mounting, and the platform's position and attitude are known. The image size has to be
// set before the field of view.
struct ICameraXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"2388364F-0C7E-44A8-B27C-CECAA356AEF3"};
    virtual HRESULT get_PlatformLongitude(double* degrees) = 0;
    virtual HRESULT get_PlatformLatitude(double* degrees) = 0;
    virtual HRESULT get_PlatformAltitude(double* height) = 0;
    virtual HRESULT get_PlatformHeading(double* degrees) = 0;  // clockwise from north
    virtual HRESULT get_PlatformRoll(double* degrees) = 0;     // positive: the right side is lower
    virtual HRESULT get_PlatformPitch(double* degrees) = 0;    // positive: the nose is higher
    virtual HRESULT get_Columns(double* columns) = 0;
    virtual HRESULT get_Rows(double* rows) = 0;
    virtual HRESULT get_PrincipalPointX(double* x) = 0;  // in pixels from the image's centre, y upwards
    virtual HRESULT get_PrincipalPointY(double* y) = 0;
    virtual HRESULT get_HorizontalFOV(double* degrees) = 0;
    virtual HRESULT get_VerticalFOV(double* degrees) = 0;
    // The viewing direction, clockwise from the platform's nose.
    virtual HRESULT get_RelativeAzimuth(double* degrees) = 0;
    virtual HRESULT get_RelativeDip(double* degrees) = 0;  // -90: straight down
    virtual HRESULT get_ImageExtent(IEnvelope** ground) = 0;
    virtual HRESULT get_RadialDistortionsIn(IDoubleArray** radii) = 0;  // kept for callers, but not applied to points
    virtual HRESULT get_RadialDistortionsOut(IDoubleArray** radii) = 0;
    virtual HRESULT get_PlatformEcefX(double* x) = 0;
    virtual HRESULT get_PlatformEcefY(double* y) = 0;
    virtual HRESULT get_PlatformEcefZ(double* z) = 0;
    // The next four describe the ground that `Prepare` has read, as seen from the platform. Degrees are
    // above its horizontal plane.
    // One number for each whole degree of azimuth; 90: there is no ground.
    virtual HRESULT get_DEMHorizonDip(IDoubleArray** degrees) = 0;
    virtual HRESULT get_MaskTopRow(IDoubleArray** rows) = 0;  // for each column the first row that shows ground
    virtual HRESULT get_DEMDip(IDoubleArray** degrees) = 0;   // of each cell, row by row
    virtual HRESULT get_DEMRange(IDoubleArray** distances) = 0;
    virtual HRESULT GetDerivedParameters(IVariantArray** values) = 0;
    virtual HRESULT SetPlatformPosition(double longitude, double latitude, double altitude) = 0;
    virtual HRESULT SetPlatformAttitude(double roll, double pitch, double heading) = 0;
    virtual HRESULT SetCameraGeometry(double columns, double rows, double principalX, double principalY) = 0;
    // A vertical 0 follows from the image's shape.
    virtual HRESULT SetFieldOfView(double horizontal, double vertical) = 0;
    virtual HRESULT SetRelativeOrientation(double azimuth, double dip) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT SetRadialDistortions(const double* in, const double* out, int32_t count) = 0;
    virtual HRESULT ClearRadialDistortions() = 0;
    // Measures an upright object from the image points of its foot and its top. `halfPixelHeight` is the height
    // that half a pixel stands for.
    virtual HRESULT MeasureHeight(WKSPoint* base, WKSPoint* top, double* height, double* halfPixelHeight) = 0;
};

// Success codes that tell why some points couldn't be projected into the image of a camera; these points become NaN.
// Several reasons are combined by their bits.
inline constexpr HRESULT S_NO_GROUND_THERE = 0x42501;  // the elevation raster has no height there
// There is no elevation raster and no constant height, and the point has no height.
inline constexpr HRESULT S_NO_GROUND_HEIGHT = 0x42502;
inline constexpr HRESULT S_BEHIND_CAMERA = 0x42504;

// A value is out of range, or an object has the wrong class.
inline constexpr HRESULT E_OUT_OF_RANGE = static_cast<HRESULT>(0x80040366u);
// Prepare hasn't read the elevation raster yet.
inline constexpr HRESULT E_NO_TERRAIN = static_cast<HRESULT>(0x8007139Fu);
// There is no elevation raster, or no height at a place.
inline constexpr HRESULT E_NOT_THERE = static_cast<HRESULT>(0x80070490u);
// A shape lies completely behind the camera.
inline constexpr HRESULT E_NOTHING_IN_FRONT = static_cast<HRESULT>(0x80042504u);
inline constexpr HRESULT E_NO_GROUND_HEIGHT = static_cast<HRESULT>(0x80042502u);

// A video camera, whose platform reports position and attitude with each picture; both are smoothed over time. Any
// number of threads may transform points while new reports come in. Angles are in degrees, and the platform's heading
// is a yaw. Image points, and the principal point, count from the upper left corner with y upwards. Rays end on the
// ground of the elevation raster that `Prepare` has read, or else at the constant height. That raster has to be in
// EPSG:4326 or EPSG:3857; putref_DEM answers E_INVALIDARG for any other. GetZ takes longitude and
// latitude, whatever the map's reference. Of ICameraXform, the operations for single angles and for distortions answer
// E_NOTIMPL.
struct ICameraXform2 : ICameraXform {
    using Base = ICameraXform;
    static constexpr Guid iid{"70CF12D9-9481-43C9-AB1D-A02E4119779B"};
    virtual HRESULT SetImageSize(double columns, double rows) = 0;
    virtual HRESULT SetCameraLook(double yaw, double pitch, double roll) = 0;  // relative to its platform
    // One of the two image points has to show ground and the other one none. Both are
    // moved to the horizon between them.
    virtual HRESULT FindHorizon(WKSPoint* a, WKSPoint* b) = 0;
    virtual HRESULT MeasureHeightFromGround(WKSPointZ* foot, WKSPoint* top, double* height) = 0;
    // Writes the camera's parameters into the SENSRB record of an image's header, in place. S_FALSE: the
    // record has no room for some.
    virtual HRESULT UpdateSENSRB(BSTR text) = 0;
    virtual HRESULT SetPlatformPositionEcef(double x, double y, double z) = 0;
    // 92 numbers in the order of the published RPC00B record: two estimates of its errors, then the coefficients.
    virtual HRESULT ComputeRPC(double* record) = 0;
    virtual HRESULT GetPlatformPoint(IPoint** point) = 0;
    // Gives two vectors of this length for drawing a compass. Mode 0: east and south in the image (right, down). Other
    // modes: north and east in the camera's plane (ahead, right).
    virtual HRESULT GetNorthEastVectors(int32_t mode, float length, double* four) = 0;
    virtual HRESULT SetImageExtent(double xMin, double xMax, double yMin, double yMax) = 0;
    // Takes all telemetry of a picture: longitude, latitude and height; roll, pitch and yaw of the platform, and of the
    // camera relative to it; the fields of view; and the time since the last picture, in any unit (null: 1).
    virtual HRESULT UpdateCameraState(const double* position, const double* platform, const double* look,
                                      const double* fieldsOfView, VARIANT_BOOL correctGeoid, const float* time) = 0;
    virtual HRESULT GetCameraAttitude(double* rollPitchYaw) = 0;  // smoothed; yaw counts counterclockwise
    virtual HRESULT IsBelowTerrain(VARIANT_BOOL* below) = 0;      // S_FALSE: it isn't
    virtual HRESULT SetMaxRayDistance(float metres) = 0;
};

// Removes lens distortion: leads from the pixels of a raw image to those of the undistorted one. "Model" selects the
// lens model, "OpenCV Perspective", "Vexa Perspective" or "Identity"; the other properties are its parameters.
struct IDistortionXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"FC00417C-220B-4C0A-A128-E0E01C5B44A5"};
    // After properties were refused no points are moved, and the earlier properties can still be read.
    virtual HRESULT put_DistortionProperties(IPropertySet* parameters) = 0;
    virtual HRESULT get_DistortionProperties(IPropertySet** parameters) = 0;  // a copy
};

// An image of a collection, and the camera that took it.
struct IFrameInfo : IUnknown {
    static constexpr Guid iid{"8F9A178D-B255-4B81-A0C4-644ECC172EDD"};
    virtual HRESULT get_ID(int32_t* id) = 0;
    virtual HRESULT put_ID(int32_t id) = 0;
    virtual HRESULT get_URI(BSTR* path) = 0;  // S_FALSE when there is none
    virtual HRESULT put_URI(BSTR path) = 0;
    virtual HRESULT get_AcquisitionDate(double* date) = 0;  // days since 1899-12-30
    virtual HRESULT put_AcquisitionDate(double date) = 0;
    virtual HRESULT get_Center(IPoint** point) = 0;  // of the area that the image covers
    virtual HRESULT putref_Center(IPoint* point) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
    // Writes a description for programs that measure in images. The option "f" selects its content: "c" the camera, "f"
    // the frame, "a" both, "r" everything as stored. With the reference "WGS84", positions are converted to it. E_FAIL:
    // no frame camera took the image.
    virtual HRESULT WriteJSON(IPropertySet* options, IJSONObject* json) = 0;
    virtual HRESULT InitFromRaster(int32_t id, IUnknown* raster) = 0;
};

// A collection of IFrameInfo. Its JSON form lists the records. With the option "f" it has the lists "images" and
// "cameras" of WriteJSON instead: "c" cameras, "f" and "a" images, "g" both, with positions in longitude, latitude and
// height above the ellipsoid.
struct IFrameInfos : IUnknown {
    static constexpr Guid iid{"2EC2D7CD-3DD6-4112-B270-42E0A5EA4B37"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IFrameInfo** element) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(IFrameInfo* element) = 0;
    virtual HRESULT Insert(int32_t index, IFrameInfo* element) = 0;
};

inline constexpr HRESULT E_NO_SUCH_CAMERA = static_cast<HRESULT>(0x8004807Eu);
// The image's size isn't that of the cameras with this name.
inline constexpr HRESULT E_OTHER_IMAGE_SIZE = static_cast<HRESULT>(0x8004807Fu);
inline constexpr HRESULT E_OTHER_FOCAL_LENGTH = static_cast<HRESULT>(0x80048080u);

// The cameras and rigs listed in DigitalCameras.dat beside the library. Each is a property set with the members that
// the file gives it: "make", "model", "focallength" in millimetres, "columns", "rows" and others; a rig has a
// "name". S_FALSE: there is none.
struct ICameraManager : IUnknown {
    static constexpr Guid iid{"F890A400-4491-4D6D-9887-C54ED64B3038"};
    virtual HRESULT get_CameraCount(int32_t* count) = 0;  // counts each name once
    virtual HRESULT GetCamera(int32_t index, IPropertySet** camera) = 0;
    virtual HRESULT FindCamera(BSTR make, BSTR model, IPropertySet** camera) = 0;  // with exactly this name
    // The most similar name if there is no exact match.
    virtual HRESULT MatchCamera(BSTR make, BSTR model, IPropertySet** camera) = 0;
    virtual HRESULT GetMakes(IStringArray** makes) = 0;
    virtual HRESULT GetModels(BSTR makePrefix, IStringArray** models) = 0;
    virtual HRESULT GetAllModels(IStringArray** models) = 0;
    // `image` is a path, a dataset, or a property set with what the image tells of its camera.
    virtual HRESULT FindCameraForImage(VARIANT image, IPropertySet** camera) = 0;
    virtual HRESULT MatchCameraForImage(VARIANT image, IPropertySet** camera) = 0;
    virtual HRESULT GetRigNames(IStringArray** names) = 0;
    virtual HRESULT get_RigCount(int32_t* count) = 0;
    virtual HRESULT GetRig(int32_t index, IPropertySet** rig) = 0;
    virtual HRESULT FindRig(BSTR name, IPropertySet** rig) = 0;
};

// An oblique image whose sensor model is in a library of its supplier. The user's setting "Library"
// under "Software\Pictometry\VEXA" names that library; without it points stay where they are. The class
// answers ICustomXform, too.
struct IPictometryXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"D47F4661-86C5-4DEE-95E9-09DA54B4B7B5"};
    virtual HRESULT get_ImageFile(BSTR* name) = 0;
    virtual HRESULT put_ImageFile(BSTR name) = 0;  // E_FAIL: the library is missing, or refuses the image
};

namespace classes {
// Answers ICameraXform, ITransformation, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInfo.
inline constexpr Guid CameraXform{"DF0B7F97-40FE-4BF1-9153-799C348DD841"};
// Answers ICameraXform2, IGeodataXform2, IRasterXform, ISensorXform2.
inline constexpr Guid CameraXform2{"B7B20B5B-3ECC-40E2-9069-BA25833134D1"};
// Answers ICameraManager.
inline constexpr Guid CameraManager{"A9C358B0-D07A-464D-9A46-5C8FCD568241"};
// Answers IFrameInfo.
inline constexpr Guid FrameInfo{"273C8A80-AE5B-4371-8C1C-F9F13F650449"};
// Answers IFrameInfos, IXMLObjectArrayImpl, IJSONArraySerialize.
inline constexpr Guid FrameInfos{"5C8DCDB1-F506-485D-9E36-E0FCC687E8A7"};
// Answers IDistortionXform, ITransformation, IGeodataXformInfo.
inline constexpr Guid DistortionXform{"C738D503-4340-470F-9D59-F71068A46EB0"};
// Answers IPictometryXform, ITransformation, ICustomXform.
inline constexpr Guid PictometryXform{"3ED1BB30-ECAB-4CF2-BE54-DE2BD8D71357"};
// Answers IFrameXform5, ITransformation, IPersistProperties, IGeodataXform2, IRasterXform3, ISensorXform2,
// IGeodataXformInfo, ICustomXform.
inline constexpr Guid FrameXform{"D3E347AC-80E5-4A75-B4A8-1E7AC5D50710"};
}  // namespace classes

}  // namespace vexa

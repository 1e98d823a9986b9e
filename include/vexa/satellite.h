// Sensor models of satellites, as geodata transforms. What all sensor models have in common is in xform.h.
#pragma once

#include <vexa/containers.h>
#include <vexa/pixel_access.h>
#include <vexa/raster_dataset.h>
#include <vexa/xform.h>

namespace vexa {

// Rational polynomial coefficients (RPC), as suppliers deliver them: 90 numbers in the order of the published RPC00B
// record without its two errors (offsets and scales of line, sample, latitude, longitude and height, then 20
// coefficients each of line and sample, numerator before denominator).
struct IRPCXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"FBFC2EEA-2177-48E2-B79B-5451FB6FD123"};
    // A simpler transform to the map, which is used when the height of the ground doesn't matter.
    virtual HRESULT get_ForwardXform(IGeodataXform** xform) = 0;
    virtual HRESULT putref_ForwardXform(IGeodataXform* xform) = 0;
    virtual HRESULT put_Coefficients(VARIANT coefficients) = 0;  // an array of 90 doubles
    virtual HRESULT get_Coefficients(VARIANT* coefficients) = 0;
    virtual HRESULT PutCoefficients(const double* coefficients) = 0;
    virtual HRESULT QueryCoefficients(double* coefficients) = 0;
    virtual HRESULT DefineForwardXform(IEnvelope* extent) = 0;
};
struct IRPCXform2 : IRPCXform {
    using Base = IRPCXform;
    static constexpr Guid iid{"35F17F4A-45EE-4462-BC0A-BA9FCD17EFFC"};
};

// The range-Doppler model of a radar image: its orbit, the times of its lines and the ranges of its samples. Times are
// in seconds since 17 November 1858; positions and velocities are geocentric, in metres. The way into the image is
// exact; the way to the map is searched from the result of ForwardXform.
struct IRDXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"753DCD8B-4CC0-4D8C-912B-77CA2E779285"};
    virtual HRESULT get_ProductType(BSTR* type) = 0;
    virtual HRESULT put_ProductType(BSTR type) = 0;
    virtual HRESULT get_MissionId(BSTR* mission) = 0;
    virtual HRESULT put_MissionId(BSTR mission) = 0;
    virtual HRESULT get_LineTimeOrdering(BSTR* ordering) = 0;
    virtual HRESULT put_LineTimeOrdering(BSTR ordering) = 0;
    virtual HRESULT get_PixelTimeOrdering(BSTR* ordering) = 0;
    virtual HRESULT put_PixelTimeOrdering(BSTR ordering) = 0;
    virtual HRESULT get_OrbitPositions(IPointCollection** positions) = 0;
    virtual HRESULT putref_OrbitPositions(IPointCollection* positions) = 0;
    virtual HRESULT get_OrbitTimes(IDoubleArray** times) = 0;
    virtual HRESULT putref_OrbitTimes(IDoubleArray* times) = 0;
    virtual HRESULT get_OrbitVelocities(IPointCollection** velocities) = 0;
    virtual HRESULT putref_OrbitVelocities(IPointCollection* velocities) = 0;
    virtual HRESULT get_RadarFrequency(double* frequency) = 0;
    virtual HRESULT put_RadarFrequency(double frequency) = 0;
    virtual HRESULT get_InflationHeight(double* height) = 0;
    virtual HRESULT put_InflationHeight(double height) = 0;
    virtual HRESULT get_AzimuthTimeInterval(double* interval) = 0;
    virtual HRESULT put_AzimuthTimeInterval(double interval) = 0;
    virtual HRESULT get_FirstLineTime(double* time) = 0;
    virtual HRESULT put_FirstLineTime(double time) = 0;
    virtual HRESULT get_LastLineTime(double* time) = 0;
    virtual HRESULT put_LastLineTime(double time) = 0;
    virtual HRESULT get_Rows(int32_t* rows) = 0;
    virtual HRESULT put_Rows(int32_t rows) = 0;
    virtual HRESULT get_Cols(int32_t* columns) = 0;
    virtual HRESULT put_Cols(int32_t columns) = 0;
    virtual HRESULT get_RangePixelSpacing(double* spacing) = 0;
    virtual HRESULT get_TargetPosition(IPoint** target) = 0;
    virtual HRESULT putref_TargetPosition(IPoint* target) = 0;
    virtual HRESULT put_RangePixelSpacing(double spacing) = 0;
    // The records that convert slant range to ground range and back. Each has a time, two origins
    // and lists of coefficients.
    virtual HRESULT get_ConversionAzimuthTimes(IDoubleArray** times) = 0;
    virtual HRESULT putref_ConversionAzimuthTimes(IDoubleArray* times) = 0;
    virtual HRESULT get_GroundRangeOrigins(IDoubleArray** origins) = 0;
    virtual HRESULT putref_GroundRangeOrigins(IDoubleArray* origins) = 0;
    virtual HRESULT get_SlantRangeOrigins(IDoubleArray** origins) = 0;
    virtual HRESULT putref_SlantRangeOrigins(IDoubleArray* origins) = 0;
    virtual HRESULT get_SlantToGroundCoefficients(IArray** coefficients) = 0;
    virtual HRESULT putref_SlantToGroundCoefficients(IArray* coefficients) = 0;
    virtual HRESULT get_GroundToSlantCoefficients(IArray** coefficients) = 0;
    virtual HRESULT putref_GroundToSlantCoefficients(IArray* coefficients) = 0;
    virtual HRESULT get_SlantRangeTime(double* time) = 0;  // of the signal, there and back
    virtual HRESULT put_SlantRangeTime(double time) = 0;
    // Reads the model from a dataset's "SAR_Product_" properties.
    virtual HRESULT InitFromKeyProperties(IRasterKeyProperties* properties) = 0;
    virtual HRESULT get_ForwardXform(IGeodataXform** xform) = 0;
    virtual HRESULT putref_ForwardXform(IGeodataXform* xform) = 0;
    virtual HRESULT DefineForwardXform(IEnvelope* extent) = 0;
    virtual HRESULT CreateRPCApproximation(IEnvelope* extent, int32_t count, IGeodataXform** xform) = 0;
    // With `timeAsAzimuth`, points have the time of a line in place of its row.
    virtual HRESULT Transform3DEx(vexaTransformDirection direction, VARIANT_BOOL timeAsAzimuth, int32_t count,
                                  WKSPointZ* points) = 0;
};

// Radar images whose geometry comes as texts: the "SAR_Product_" properties of a dataset, or the metadata record of a
// complex image. Properties that a caller puts replace those of the dataset.
struct ISARXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"F523D2B0-0CB2-4973-8E7B-768562BD0131"};
    virtual HRESULT PrepareFromDataset(BSTR name, IRasterDataset* dataset) = 0;
    virtual HRESULT GetSensorModelProperty(BSTR key, VARIANT* value) = 0;  // E_FAIL and empty when there is none
    virtual HRESULT InitSensorModel(IRasterDataset* dataset) = 0;          // null: the dataset that was set
    virtual HRESULT get_IterPrecision(double* precision) = 0;
    virtual HRESULT put_IterPrecision(double precision) = 0;
    virtual HRESULT PutSensorModelProperty(BSTR key, VARIANT value) = 0;  // an empty value removes it
    virtual HRESULT get_RadarDataset(IRasterDataset** dataset) = 0;
    virtual HRESULT putref_RadarDataset(IRasterDataset* dataset) = 0;  // S_FALSE for null
    virtual HRESULT get_SARFilename(BSTR* name) = 0;
    virtual HRESULT put_SARFilename(BSTR name) = 0;
    virtual HRESULT get_SensorModelName(BSTR* name) = 0;
    virtual HRESULT put_SensorModelName(BSTR name) = 0;
    virtual HRESULT SetSensorModel(void* model, VARIANT_BOOL keep) = 0;  // E_NOTIMPL
};

// Converts complex pixels to real numbers.
struct ISARPixelConverter : IPixelConverter {
    using Base = IPixelConverter;
    static constexpr Guid iid{"20ADDC8C-94DE-495F-ACDC-ED9BED19C00D"};
    virtual HRESULT get_ConversionType(BSTR* type) = 0;
    virtual HRESULT put_ConversionType(BSTR type) = 0;  // "ComplexToAmplitude" or "ComplexToPhase"
};

// Images of line scanners (pushbroom), described by the supplier's "metadata.dim"; ICustomXform::Initialize takes this
// file or its folder. Their map coordinates are always longitude and latitude.
struct ScannerOperations : IGeodataXform {
    virtual HRESULT get_Columns(int32_t* columns) = 0;
    virtual HRESULT get_Rows(int32_t* rows) = 0;
    virtual HRESULT get_SunAzimuth(double* degrees) = 0;
    virtual HRESULT get_SunElevation(double* degrees) = 0;
    virtual HRESULT get_MaxIterations(int32_t* rounds) = 0;  // of the search for image points
    virtual HRESULT put_MaxIterations(int32_t rounds) = 0;
    virtual HRESULT get_InterpolationThreshold(double* pixels) = 0;  // the search ends when its steps are smaller
    virtual HRESULT put_InterpolationThreshold(double pixels) = 0;
    virtual HRESULT GetModelParameters(IVariantArray** parameters) = 0;
};
struct ISPOT5Xform : ScannerOperations {
    using Base = IGeodataXform;
    static constexpr Guid iid{"4A303832-7EE4-491C-8434-84521E353589"};
};
struct IFormosat2Xform : ScannerOperations {
    using Base = IGeodataXform;
    static constexpr Guid iid{"3D66C2C5-FF27-40F0-AAF6-FAF18BC07BD5"};
};

// The pushbroom model for any line scanner, defined by orbit, attitude and camera. The caller chooses the unit of
// times. Positions and velocities are three geocentric numbers for each sample. Attitudes are quaternions of four
// numbers, the scalar last, which turn the satellite's axes to those of the earth. Map coordinates are longitude and
// latitude, with heights above the ellipsoid. RPC blocks are ordered as in IRPCXform; in the block that leads to the
// ground, ground and image coordinates have changed roles.
struct IPushbroomXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"2145493D-C675-470E-8577-1F5D52170F55"};
    virtual HRESULT PutHeightRange(double minimumZ, double maximumZ) = 0;  // sets ConstantZ to the middle
    virtual HRESULT PutEphemeris(int32_t count, double startTime, double interval, IDoubleArray* positions,
                                 IDoubleArray* velocities) = 0;
    virtual HRESULT PutAttitude(int32_t count, double startTime, double interval, IDoubleArray* quaternions) = 0;
    virtual HRESULT PutSensorAlignment(const double* offset, const double* quaternion) = 0;
    virtual HRESULT PutImageTiming(int32_t rows, int32_t columns, double firstLineTime, double lineRate) = 0;
    virtual HRESULT PutCameraGeometry(double focalLength, double pixelSize, double focalPlaneOffsetX,
                                      double focalPlaneOffsetY, double detectorRotation) = 0;
    // Measured times: each pair is a line and its time. Of more than three pairs, only the first, a middle
    // and the last one are kept.
    virtual HRESULT PutLineTimes(int32_t count, double lineTimeBase, const double* pairs) = 0;
    // Fits the RPC blocks. Callers that want the points used for this (three numbers for each ground point, two for
    // each image point; lines count down) pass all three arguments, and release both lists by delete[].
    virtual HRESULT ComputeModel(int32_t* pointCount, double** groundPoints, double** imagePoints) = 0;
    virtual HRESULT CreateRPCXform(IGeodataXform** rpcXform) = 0;
    // `pairs` has room for three pairs.
    virtual HRESULT QueryLineTimes(int32_t* count, double* lineTimeBase, double* pairs) = 0;
    virtual HRESULT QueryHeightRange(double* minimumZ, double* maximumZ) = 0;
    virtual HRESULT QueryEphemeris(int32_t* count, double* startTime, double* interval, IDoubleArray** positions,
                                   IDoubleArray** velocities) = 0;
    virtual HRESULT QueryAttitude(int32_t* count, double* startTime, double* interval, IDoubleArray** quaternions) = 0;
    virtual HRESULT QuerySensorAlignment(double* offset, double* quaternion) = 0;
    virtual HRESULT QueryImageTiming(int32_t* rows, int32_t* columns, double* firstLineTime, double* lineRate) = 0;
    virtual HRESULT QueryCameraGeometry(double* focalLength, double* pixelSize, double* focalPlaneOffsetX,
                                        double* focalPlaneOffsetY, double* detectorRotation) = 0;
    virtual HRESULT QueryRPC(double* groundToImage, double* imageToGround) = 0;
};

// One image of a stereo pair in epipolar geometry: in the plane that both images share, a ground point lies in the same
// row of either image, and its height shows in the difference of its columns (parallax). The transform leads from the
// ground to that plane, whose units are those of the map. Matrices are three rows of four numbers, which lead there
// from (x, y, z, 1) like the projection matrix of a camera; angles are in radians. Heights that ISensorXform sets later
// don't move the plane: the sensor keeps those for which the pair was set up.
struct IEpipolarXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"461761C2-2C6B-4D28-A458-B8B7A5720073"};
    // `first` tells whether this is the transform of the first image or of the second.
    // Extents are in image coordinates.
    virtual HRESULT DefineFromStereoPair(IGeodataXform* xform1, IEnvelope* extent1, IGeodataXform* xform2,
                                         IEnvelope* extent2, VARIANT_BOOL first) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;     // the sensor model
    virtual HRESULT get_AffineTransform(IGeodataXform** xform) = 0;  // from the sensor's image to the plane
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT putref_AffineTransform(IGeodataXform* xform) = 0;
    virtual HRESULT get_TransformMatrix(VARIANT* matrix) = 0;
    virtual HRESULT get_CenterPoint(VARIANT* three) = 0;
    virtual HRESULT get_Resolution(double* resolution) = 0;
    // The difference in height that moves a point by one cell.
    virtual HRESULT get_ElevationResolution(double* resolution) = 0;
    // Fits a projection matrix over an area of the plane. `sampler` leads from the plane to the ground.
    virtual HRESULT ComputeFrameMatrix(IGeodataXform* sampler, IEnvelope* extent, VARIANT* matrix, double* rmse) = 0;
    virtual HRESULT get_FrameMatrixReady(VARIANT_BOOL* ready) = 0;  // whether TransformMatrix is exact
    virtual HRESULT ComputePairFrameMatrix(IEnvelope* extent, IEpipolarXform* other, IEnvelope* otherExtent,
                                           VARIANT* matrix, double* rmse) = 0;
};
struct IEpipolarXform2 : IEpipolarXform {
    using Base = IEpipolarXform;
    static constexpr Guid iid{"508BA9AE-366C-4D7E-A0FD-D12F8E05690B"};
    // Parameters of ADS sensors; E_FAIL for all others.
    virtual HRESULT GetADSSensorParameters(double* focus, double* ccdSize, int32_t* level, double* averageZ, double* l0,
                                           double* b0, double* l1Scale, double* l1Angle, double* xOffset,
                                           double* yOffset) = 0;
    virtual HRESULT GetADSPairArray(int32_t* count, VARIANT* values) = 0;
    virtual HRESULT GetADSRecordArray(int32_t* count, VARIANT* values) = 0;
    virtual HRESULT GetADSRecordArray2(int32_t* count, VARIANT* values) = 0;
};
struct IEpipolarXform3 : IEpipolarXform2 {
    using Base = IEpipolarXform2;
    static constexpr Guid iid{"00E8730C-28B2-43B6-AB46-ED01C3B0DBB5"};
    virtual HRESULT ComputeExtentFrameMatrix(IEnvelope* extent, VARIANT* matrix, double* rmse) = 0;
    virtual HRESULT DefineFromStereoPairEx(IGeodataXform* xform1, IEnvelope* extent1, IGeodataXform* xform2,
                                           IEnvelope* extent2, ISpatialReference* spatialReference,
                                           VARIANT_BOOL first) = 0;
};

// Images of ADS scanners, which fly on aircraft. Only a library of their supplier can read the geometry in their files.
// The setting "ADSLibrary" under "Software\VEXA\Raster" names that library, and sensor/satellite/ads_image.h lists what
// it must offer. Operations that need it answer E_FAIL without it, and E_PENDING before there are files. Map
// coordinates are always longitude and latitude.
struct IADSXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"B0EA5C47-7A98-46C7-8094-BD9A8FCDC5D8"};
    virtual HRESULT GetFiles(BSTR* sup, BSTR* cam, BSTR* odf, BSTR* adj) = 0;
    // Paths of the support, camera, orientation and adjusted orientation files. Without the last
    // one the orientation file is used.
    virtual HRESULT Init(BSTR sup, BSTR cam, BSTR odf, BSTR adj) = 0;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;  // a double; E_INVALIDARG when the image has none
};
struct IADSXform2 : IADSXform {
    using Base = IADSXform;
    static constexpr Guid iid{"4AD69B78-8014-47BE-A7EE-BEA94F497675"};
    // Arrays of doubles, with 12 for each record and 2 for each pair; E_INVALIDARG when there are none.
    virtual HRESULT GetSecondRecordTable(int32_t* count, VARIANT* records) = 0;
    virtual HRESULT GetFirstRecordTable(int32_t* count, VARIANT* records) = 0;
    virtual HRESULT GetPairTable(int32_t* count, VARIANT* pairs) = 0;
};

// Vector functions for sensor models. Vectors are three geocentric doubles in metres; longitudes and latitudes are in
// degrees, rotations in radians.
struct IPushbroomUtilities : IUnknown {
    static constexpr Guid iid{"BFEFEDB3-12CB-42C9-B59B-1092998414BB"};
    // Writes nothing when the vector has no length.
    virtual HRESULT Normalize(const double* vector, double* unit) = 0;
    virtual HRESULT CrossProduct(const double* a, const double* b, double* product) = 0;
    virtual HRESULT VectorToAngles(const double* vector, double* azimuth, double* elevation) = 0;
    // Gives NaN when the ray misses the earth.
    virtual HRESULT IntersectEllipsoid(const double* position, const double* direction, double height,
                                       double* longitude, double* latitude) = 0;
    virtual HRESULT RotateVector(const double* vector, double omega, double phi, double kappa, double* turned) = 0;
    virtual HRESULT GeodeticToGeocentric(double longitude, double latitude, double height, double* x, double* y,
                                         double* z) = 0;
    virtual HRESULT GeocentricToGeodetic(double x, double y, double z, double* longitude, double* latitude,
                                         double* height) = 0;
    // Reads a date and time. With `day`, gives the day and remembers it; without, gives the
    // seconds since the remembered day.
    virtual HRESULT ParseTime(const char* text, int32_t* day, double* seconds) = 0;
};

namespace classes {
// Answers IADSXform2, IItemPaths2, ITransformation, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInfo.
inline constexpr Guid ADSXform{"20097FF5-7C91-4F48-93C5-42816BC0B45D"};
// Answers IEpipolarXform3, ITransformation, IPersistProperties, IGeodataXform2, IRasterXform3, ISensorXform2.
inline constexpr Guid EpipolarXform{"77839EF0-FA5D-4337-AD6E-7D862427B049"};
// Answers IPushbroomXform, ITransformation, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInfo.
inline constexpr Guid PushbroomXform{"10A9C6EF-1B9C-4F41-9882-6F7291C39AB5"};
// Answers IPushbroomUtilities.
inline constexpr Guid PushbroomUtilities{"7612154F-6EE3-4F71-ADA0-04B070FCBD03"};
// Answers ISPOT5Xform, ITransformation, IGeodataXform, IGeodataXform2, IRasterXform3, ISensorXform2, ICustomXform.
inline constexpr Guid SPOT5Xform{"BBC93AE5-459D-4D82-A95F-2FA49E9AE0C7"};
// Answers IFormosat2Xform, ITransformation, IGeodataXform, IGeodataXform2, IRasterXform3, ISensorXform2,
// ICustomXform.
inline constexpr Guid Formosat2Xform{"A334516D-DE73-43BD-9CC5-1CC324705EF8"};
// Answers IRPCXform2, ITransformation, IPersistProperties, IGeodataXform2, IRasterXform3, ISensorXform2,
// IGeodataXformInit.
inline constexpr Guid RPCXform{"7485F1C6-398F-465A-910E-50F69C6F6F79"};
// Answers IRDXform, ITransformation, IGeodataXform2, IRasterXform3, ISensorXform2.
inline constexpr Guid RDXform{"7D8C6766-4BA8-46D2-A874-7466CCBC436C"};
// Answers ISARXform, ITransformation, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInit, ICustomXform.
inline constexpr Guid SARXform{"109616B1-8DF0-45E1-9F71-782602978635"};
// Answers ISARXform, ITransformation, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInit, ICustomXform.
inline constexpr Guid SICDXform{"45A6CE62-2E78-4378-BFF2-D0E1A23BA0E5"};
// Answers ISARPixelConverter.
inline constexpr Guid SARPixelConverter{"0BFEE195-FB5D-4939-804E-BC1C96BF3965"};
}  // namespace classes

}  // namespace vexa

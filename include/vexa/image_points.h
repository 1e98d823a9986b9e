// Points in images: features of one image, matches between two, tie points that several images share, and ground
// control points. Tables of them are the input for the adjustment of a block of images; image_registration.h
// creates and fills these tables.
//
// In pixel positions (column, row), whole numbers are the centres of pixels, and rows count downwards. "Image
// coordinates" (QueryImageCoords, the fields V1 and V2 of tables) are those of the image's own transform: x to the
// right and y *up*, so row 5 is -5. They are DBL_MAX until they have been computed.
#pragma once

#include <vexa/commands.h>

namespace vexa {

struct IEnvelope;
struct IFeatureClass;
struct IGeodataXform;
struct IPnt;
struct IPoint;
struct IQueryFilter;
struct ISpatialReference;
struct ITable;

// A feature of one image. Class ImageFeaturePoint.
struct IImageFeaturePoint : IUnknown {
    static constexpr Guid iid{"313B1AC4-D7EB-4994-BEBE-BD1AE67F8947"};
    virtual HRESULT get_Location(IPoint** location) = 0;  // on the map; null when there is none
    virtual HRESULT putref_Location(IPoint* location) = 0;
    virtual HRESULT get_Signature(VARIANT* signature) = 0;  // the feature's descriptor, an array of bytes
    virtual HRESULT put_Signature(VARIANT signature) = 0;
};
struct IImageFeaturePoint2 : IImageFeaturePoint {
    using Base = IImageFeaturePoint;
    static constexpr Guid iid{"3A542077-8D94-4736-BA76-88E62AF4EB12"};
    virtual HRESULT QueryImageCoords(double* x, double* y) = 0;
    virtual HRESULT PutImageCoords(double x, double y) = 0;
    virtual HRESULT get_FeaturePointID(int32_t* id) = 0;  // unique within one extraction
    virtual HRESULT put_FeaturePointID(int32_t id) = 0;
    virtual HRESULT get_Scale(double* scale) = 0;  // in pixels
    virtual HRESULT put_Scale(double scale) = 0;
};

// The features of one image, and the transforms between its pixels and the map. Class ImageFeaturePoints.
struct IImageFeaturePoints : IUnknown {
    static constexpr Guid iid{"3FD7CB64-F18F-4380-B128-135206147E75"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IImageFeaturePoint** point) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(IImageFeaturePoint* point) = 0;
    virtual HRESULT Insert(int32_t index, IImageFeaturePoint* point) = 0;
    virtual HRESULT get_ImageID(int32_t* id) = 0;  // the image's row in its catalog; -1: none
    virtual HRESULT put_ImageID(int32_t id) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;  // a copy of the image's extent in the map
    virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    virtual HRESULT ToPixel(IImageFeaturePoint* point, double* column, double* row) = 0;
    virtual HRESULT SetPixelLocation(double column, double row, IImageFeaturePoint* point) = 0;
    virtual HRESULT Project(ISpatialReference* reference) = 0;
};
struct IImageFeatures : IUnknown {
    static constexpr Guid iid{"56E4282C-0AC8-4503-9847-9842FA87821A"};
    virtual HRESULT get_ImageID(int32_t* id) = 0;
    virtual HRESULT put_ImageID(int32_t id) = 0;
    // The features in the internal form that an extraction has left. They become elements when somebody asks for one.
    virtual HRESULT putref_NativeFeatures(void* features) = 0;
    virtual HRESULT get_NativeFeatures(void** features) = 0;
    virtual HRESULT QueryPixelSize(int32_t* columns, int32_t* rows) = 0;
    // Converts `coordinates` in place.
    virtual HRESULT TransformPixels(int32_t toPixel, int32_t count, double* coordinates) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Init(IUnknown* raster) = 0;
    virtual HRESULT PrepareSensorXform() = 0;
    virtual HRESULT FinishSensorXform() = 0;
    virtual HRESULT get_ElevationXform(IGeodataXform** xform) = 0;  // supplies heights that are missing
    virtual HRESULT putref_ElevationXform(IUnknown* xform) = 0;
    virtual HRESULT CreateFeaturePoint(IUnknown* mapPoint, IImageFeaturePoint** point) = 0;
};

// Two features that show the same thing. Class ImageMatchPoint.
struct IImageMatchPoint : IUnknown {
    static constexpr Guid iid{"652A79E7-758A-4F83-B7A5-F3FC8507C9DF"};
    virtual HRESULT get_From(IImageFeaturePoint** point) = 0;
    virtual HRESULT putref_From(IImageFeaturePoint* point) = 0;
    virtual HRESULT get_To(IImageFeaturePoint** point) = 0;
    virtual HRESULT putref_To(IImageFeaturePoint* point) = 0;
    virtual HRESULT get_Score(double* score) = 0;  // a distance: smaller is better
    virtual HRESULT put_Score(double score) = 0;
};
// The matches of one pair of images. Class ImageMatchPoints.
struct IImageMatchPoints : IUnknown {
    static constexpr Guid iid{"F690343B-ABBD-418B-B135-0EF2602840FB"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IImageMatchPoint** match) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(IImageMatchPoint* match) = 0;
    virtual HRESULT Insert(int32_t index, IImageMatchPoint* match) = 0;
    virtual HRESULT get_FromImageID(int32_t* id) = 0;
    virtual HRESULT put_FromImageID(int32_t id) = 0;
    virtual HRESULT get_ToImageID(int32_t* id) = 0;
    virtual HRESULT put_ToImageID(int32_t id) = 0;
};

// The measurement of a point in one image. All measurements with the same PointID belong to one
// ground point. Class TiePoint.
struct ITiePoint : IUnknown {
    static constexpr Guid iid{"D022064B-B03A-43F2-9A38-0378E16D7258"};
    virtual HRESULT get_PointID(int32_t* id) = 0;
    virtual HRESULT put_PointID(int32_t id) = 0;
    virtual HRESULT get_ImageID(int32_t* id) = 0;  // 0: the ground position of a control point
    virtual HRESULT put_ImageID(int32_t id) = 0;
    virtual HRESULT get_Location(IPoint** location) = 0;
    virtual HRESULT putref_Location(IPoint* location) = 0;
    virtual HRESULT get_Score(double* score) = 0;
    virtual HRESULT put_Score(double score) = 0;
};
struct ITiePoint2 : ITiePoint {
    using Base = ITiePoint;
    static constexpr Guid iid{"C33F18CF-FFA9-4705-AE10-389D9F5AC009"};
};
struct ITiePoint3 : ITiePoint2 {
    using Base = ITiePoint2;
    static constexpr Guid iid{"ADCCA507-EF9A-4621-8163-B7A024432487"};
    virtual HRESULT IsSamePoint(ITiePoint3* other) = 0;  // S_OK or S_FALSE
    // Measurements in one image that are this close count as the same one. The tolerance isn't stored.
    virtual HRESULT get_Tolerance(double* tolerance) = 0;
    virtual HRESULT put_Tolerance(double tolerance) = 0;
    virtual HRESULT QueryImageCoords(double* x, double* y) = 0;
    virtual HRESULT PutImageCoords(double x, double y) = 0;
    virtual HRESULT ComputeImageCoords(IUnknown* raster) = 0;  // S_FALSE: they exist already
    virtual HRESULT get_FeaturePointID(int32_t* id) = 0;
    virtual HRESULT put_FeaturePointID(int32_t id) = 0;
    virtual HRESULT get_Scale(double* scale) = 0;
    virtual HRESULT put_Scale(double scale) = 0;
};

// The tie points of a table. Class TiePointCollection.
struct ITiePointCollection : IUnknown {
    static constexpr Guid iid{"7467BABC-08F2-4696-97AC-1C3A6798C2F4"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, ITiePoint** point) = 0;
    virtual HRESULT Add(ITiePoint* point) = 0;
    virtual HRESULT putref_Element(int32_t index, ITiePoint* point) = 0;
    virtual HRESULT Insert(int32_t index, ITiePoint* point) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Append(ITiePoint* point) = 0;
};
struct ITiePointOperation : IUnknown {
    static constexpr Guid iid{"3E402866-3F8D-4B54-ADD2-AB6D5BB0F0E8"};
    virtual HRESULT SetTable(IUnknown* table) = 0;
    virtual HRESULT SaveTo(IUnknown* table) = 0;  // null: the table that was set
    virtual HRESULT AddMatchPoints(IImageMatchPoints* matches) = 0;
    virtual HRESULT Reserved() = 0;
    virtual HRESULT SelectByGrid(IEnvelope* extent, int32_t columns, int32_t rows, int32_t pointsPerCell) = 0;
    // Loads any table of points. Survey points, which have no ImageID and PointID, become control points and are
    // numbered after the points that are there; their heights are converted to metres. `elevation` is a raster, a
    // dataset or its name.
    virtual HRESULT LoadFrom(IUnknown* table, IUnknown* filter, BSTR heightField, BSTR tagField,
                             IUnknown* elevation) = 0;
    virtual HRESULT get_Tolerance(double* tolerance) = 0;
    virtual HRESULT put_Tolerance(double tolerance) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT get_NextPointID(int32_t* id) = 0;
    virtual HRESULT put_NextPointID(int32_t id) = 0;
    virtual HRESULT get_UseSurfacePoint(VARIANT_BOOL* use) = 0;
    virtual HRESULT put_UseSurfacePoint(VARIANT_BOOL use) = 0;
};
struct ITiePointOperation2 : ITiePointOperation {
    using Base = ITiePointOperation;
    static constexpr Guid iid{"EF4C3680-BADD-4917-A6DE-6D52F839D110"};
    virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) = 0;
    virtual HRESULT put_CorrectGeoid(VARIANT_BOOL correct) = 0;
};
struct ITiePointOperation3 : ITiePointOperation2 {
    using Base = ITiePointOperation2;
    static constexpr Guid iid{"5AF10F97-676E-453C-8332-74A024D4BD4B"};
    virtual HRESULT get_Options(BSTR* options) = 0;
    virtual HRESULT put_Options(BSTR options) = 0;
};
struct ITiePointOperation4 : ITiePointOperation3 {
    using Base = ITiePointOperation3;
    static constexpr Guid iid{"58052C50-50A9-40C4-A58D-28F35313E723"};
    virtual HRESULT Finish() = 0;
};

// Ground control points -----------------------------------------------------------------------------------------------

// A ground control point, and its measurements in images. Class GCPSet.
struct IGCPSet : IUnknown {
    static constexpr Guid iid{"112405C8-4E08-473F-90EA-4D677FE2C63A"};
    virtual HRESULT get_PointID(int32_t* id) = 0;
    virtual HRESULT put_PointID(int32_t id) = 0;
    virtual HRESULT get_GCPType(int32_t* type) = 0;  // 2: control point, 3: check point, 0: not used
    virtual HRESULT get_Tag(BSTR* tag) = 0;
    virtual HRESULT put_Tag(BSTR tag) = 0;
    virtual HRESULT put_GCPType(int32_t type) = 0;
    virtual HRESULT get_GCP(IPoint** point) = 0;
    virtual HRESULT putref_GCP(IPoint* point) = 0;
    virtual HRESULT get_Accuracy(double* xy, double* z) = 0;  // DBL_MAX: unknown
    virtual HRESULT put_Accuracy(double xy, double z) = 0;
    virtual HRESULT get_ImagePoints(IArray** points) = 0;  // of ITiePoint3; null when there are none
    virtual HRESULT putref_ImagePoints(IArray* points) = 0;
    virtual HRESULT putref_ImagePointSpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT GetImagePointSpatialReference(IUnknown* image, ISpatialReference** reference) = 0;
    virtual HRESULT CreateImagePoint(IPoint* location, IUnknown* image, int32_t imageID, ITiePoint3** point) = 0;
};
// A list of ground control points. Class GCPSets.
struct IGCPSets : IUnknown {
    static constexpr Guid iid{"7B027040-9A6B-48B3-A08A-63EE4B9C2525"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IGCPSet** set) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(IGCPSet* set) = 0;
    virtual HRESULT Insert(int32_t index, IGCPSet* set) = 0;
    virtual HRESULT FromJSON(BSTR pathOrText) = 0;
    virtual HRESULT ToJSON(BSTR* text) = 0;
    virtual HRESULT LoadFromTable(IUnknown* table, IUnknown* filter) = 0;
    virtual HRESULT SaveToTable(ITable* table) = 0;
    virtual HRESULT ToJSONFile(BSTR path) = 0;
};

// Commands that look for points ---------------------------------------------------------------------------------------
//
// The results are commands like all others (commands.h):
//   - ExtractFeaturePoints: Raster [Extent nColumns nRows Parameters]. Returns an IImageFeaturePoints. With
//     ExtractNativeFeatures, OID and ResolutionFactor, the features are those of the whole image in its own pixels, in
//     the form of a table row.
//   - MatchFeaturePoints: Points OtherPoints [Parameters]. Returns an IImageMatchPoints.
//   - ComputeMatchPoints: Rasters ImageIDs Extent [nColumns nRows Parameters ReturnFeaturePoints]. Matches the first
//     image with all others. Returns an IArray with an IArray of IImageMatchPoints, and one of IImageFeaturePoints.
// Parameters are those of the image registration (image_registration.h).
//
//   - LocateFiducials: Raster [TemplateTable TemplateFilter FCS AttributeSet]. Finds the fiducial marks of a film
//     camera in a scanned photo. Each row of the table describes a mark: "CameraID"; "X" and "Y" on the film in
//     millimetres, y up; "Picture", a raster or its path; "PixelSize", the millimetres of film in a pixel of the
//     picture and of the scan. "PictureX" and "PictureY" are the pixel of the mark in the picture, counted from the
//     centre of the first pixel to the right and down; by default it is the picture's centre. FCS is 1 for scans as
//     they are, and 2, 3 or 4 for scans that were rotated counterclockwise by 90, 180 or 270 degrees; by default the
//     rotation is detected. A "CameraID" in the AttributeSet selects the camera.
//     Returns a property set: ImageFiducials (column and negative row), FilmFiducials (X and Y), Scores, Status (0: the
//     mark isn't visible, and its position follows from the others), RMSE in pixels. These are stored with the image.
//     From then on features are searched only between the marks, and without a table the command returns the stored
//     marks, with a ComputeFromRaster that is false. They can define an interior orientation, too
//     (IFrameXform::DefineInteriorOrientation).

// Makes a command for each window of an image, together with the images that overlap it there. Class TiePointCommands.
struct ITiePointCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"F713E070-3B83-46B9-8C0E-684341B8A3B0"};
    virtual HRESULT Init(BSTR name, IPropertySet* pattern, IFeatureClass* catalog, IQueryFilter* filter, IUnknown* mask,
                         IQueryFilter* maskFilter) = 0;
    virtual HRESULT get_SampleBlockCount(int32_t* count) = 0;  // windows per image
    virtual HRESULT put_SampleBlockCount(int32_t count) = 0;
    virtual HRESULT get_SampleBlockSize(int32_t* pixels) = 0;
    virtual HRESULT put_SampleBlockSize(int32_t pixels) = 0;
    virtual HRESULT AddMatchedBlock(int32_t imageID) = 0;
    virtual HRESULT get_ResolutionFactor(double* factor) = 0;
    virtual HRESULT put_ResolutionFactor(double factor) = 0;  // at least 1
    virtual HRESULT get_BlockSelectionMode(int32_t* mode) = 0;
    virtual HRESULT put_BlockSelectionMode(int32_t mode) = 0;
    virtual HRESULT get_MinimumMatchBlocks(int32_t* count) = 0;
    virtual HRESULT put_MinimumMatchBlocks(int32_t count) = 0;
};
// Makes a command for each window that a reference (an image or a catalog) shares with the images of a catalog.
// Class ControlPointCommands.
struct IControlPointCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"4450F8C9-D059-4BE3-BFFE-128AF5D6D0D3"};
    virtual HRESULT Init(BSTR name, IPropertySet* pattern, IFeatureClass* catalog, IQueryFilter* filter,
                         IUnknown* reference) = 0;
    virtual HRESULT get_SampleBlockCount(int32_t* count) = 0;
    virtual HRESULT put_SampleBlockCount(int32_t count) = 0;
    virtual HRESULT get_SampleBlockSize(int32_t* pixels) = 0;
    virtual HRESULT put_SampleBlockSize(int32_t pixels) = 0;
    virtual HRESULT AddMatchedBlock(int32_t commandID) = 0;
    virtual HRESULT get_BlockSelectionMode(int32_t* mode) = 0;
    virtual HRESULT put_BlockSelectionMode(int32_t mode) = 0;
    virtual HRESULT get_MinimumMatchBlocks(int32_t* count) = 0;
    virtual HRESULT put_MinimumMatchBlocks(int32_t count) = 0;
};

namespace classes {
// Answers IImageFeaturePoint2.
inline constexpr Guid ImageFeaturePoint{"A5C64D18-A64A-4CF5-9AA2-F6925B291DDD"};
// Answers IImageFeaturePoints, IImageFeatures, IXMLObjectArrayImpl, IJSONArraySerialize.
inline constexpr Guid ImageFeaturePoints{"3DAEBBA2-FAB8-4E11-A259-1ED658AD2146"};
// Answers IImageMatchPoint.
inline constexpr Guid ImageMatchPoint{"0E2AB92A-B323-4B92-AA1E-7C2BA1C81CEE"};
// Answers IImageMatchPoints, IXMLObjectArrayImpl, IJSONArraySerialize.
inline constexpr Guid ImageMatchPoints{"F4565965-EE18-46DD-A622-4CFBAF10D010"};
// Answers ITiePoint3.
inline constexpr Guid TiePoint{"B7BAD47D-91E4-4228-9457-E8D8EC47A283"};
// Answers ITiePointCollection, ITiePointOperation4.
inline constexpr Guid TiePointCollection{"A76F5CE9-6E37-4B4F-AE17-789EC6499C81"};
// Answers ITiePointCommands.
inline constexpr Guid TiePointCommands{"AE960876-A1EF-481A-B456-5E6246E72440"};
// Answers IControlPointCommands.
inline constexpr Guid ControlPointCommands{"C6618AF5-947B-477D-85D6-6F9CD7EA4D39"};
// Answers IGCPSet.
inline constexpr Guid GCPSet{"C5862DE0-B2DD-4071-8102-2D68CE66D6EF"};
// Answers IGCPSets.
inline constexpr Guid GCPSets{"7C429CF9-BEE4-4262-BB71-F6C52745ECCA"};
}  // namespace classes

}  // namespace vexa

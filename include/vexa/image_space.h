// The space of an image as a spatial reference: geometries can lie in it, and be projected between it and the map.
#pragma once

#include <vexa/pixel.h>
#include <vexa/xform.h>

namespace vexa {

// x follows the columns and y points up, both in the units of the native extent, whose upper left corner is the
// outer corner of the first pixel. When an image was rotated to have north up, its transform begins with that
// rotation, a step named "Topup".
struct IImageCoordinateSystem : ILocalCoordinateSystem {
    using Base = ILocalCoordinateSystem;
    static constexpr Guid iid{"550C91C6-6815-4BDA-BCCF-9CBF1B558C20"};
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Alias(BSTR* alias) = 0;
    virtual HRESULT put_Alias(BSTR alias) = 0;
    virtual HRESULT get_Abbreviation(BSTR* abbreviation) = 0;
    virtual HRESULT put_Abbreviation(BSTR abbreviation) = 0;
    virtual HRESULT get_Remarks(BSTR* remarks) = 0;
    virtual HRESULT put_Remarks(BSTR remarks) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;  // from this space to the map
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;  // of the image in the map
    virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;
    virtual HRESULT putref_NativeExtent(IEnvelope* extent) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    virtual HRESULT PrepareXform(double cellWidth, double cellHeight, IEnvelope* extent) = 0;
    virtual HRESULT get_WorkingXform(IGeodataXform** xform) = 0;  // a simpler transform that approximates a sensor's
    // Columns and rows count from the centre of the first pixel.
    virtual HRESULT ToPixel(double x, double y, double* column, double* row) = 0;
    virtual HRESULT FromPixel(double column, double row, double* x, double* y) = 0;
    virtual HRESULT get_Domain(IEnvelope** domain) = 0;  // the area that the image covers, in this space
    virtual HRESULT putref_Domain(IEnvelope* domain) = 0;
    virtual HRESULT GetPixelXform(IGeodataXform** xform) = 0;  // the transform that ToPixel applies
    virtual HRESULT GetRPCImageOffset(int32_t* column, int32_t* row) = 0;
    // The size of a cell in the map at a point: in the map's units, or as angles in the point's reference.
    virtual HRESULT ComputeCellSizeAt(IGeometry* point, VARIANT_BOOL angular, double* width, double* height) = 0;
};

// Converts an image space to a single text, which is its XML form, and back.
struct IVEXASpatialReference : IUnknown {
    static constexpr Guid iid{"F90E304C-A0F7-4A7D-9F62-25FD2A5C96AF"};
    virtual HRESULT get_Reserved(int32_t* nothing) = 0;  // 0
    virtual HRESULT ImportFromVEXASpatialReference(BSTR text) = 0;
    virtual HRESULT ExportToVEXASpatialReference(BSTR* text, int32_t* bytes) = 0;  // `bytes` includes the terminating 0
};

// Finds the image space of a dataset, and shows rasters in it.
struct IImageCoordinateSystemHelper : IUnknown {
    static constexpr Guid iid{"DCBAFE95-3BC7-48E9-BF48-48FC6D7489D8"};
    virtual HRESULT get_Dataset(IUnknown** dataset) = 0;
    virtual HRESULT putref_Dataset(IUnknown* dataset) = 0;
    virtual HRESULT get_ImageID(int32_t* id) = 0;
    virtual HRESULT put_ImageID(int32_t id) = 0;
    virtual HRESULT ComputeImageCoordinateSystem(ISpatialReference** space) = 0;  // S_FALSE: the dataset has none
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;      // of the dataset
    virtual HRESULT get_HasImageCoordinateSystem(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_Enabled(VARIANT_BOOL* enabled) = 0;
    virtual HRESULT put_Enabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT ApplyToRaster(IUnknown* raster) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    // The angle from north to the image's top, counterclockwise.
    virtual HRESULT ComputeTopAngle(IEnvelope* extent, double* degrees) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Topup(VARIANT_BOOL* topup) = 0;  // true: rotates the image to have north up
    virtual HRESULT put_Topup(VARIANT_BOOL topup) = 0;
    virtual HRESULT get_ConstantElevation(double* elevation) = 0;
    virtual HRESULT put_ConstantElevation(double elevation) = 0;
    virtual HRESULT get_ImageCoordinateSystem(ISpatialReference** space) = 0;
    virtual HRESULT ForceDisable() = 0;
};

namespace classes {
// Answers IImageCoordinateSystem, IVEXASpatialReference.
inline constexpr Guid ImageCoordinateSystem{"F9D34AFC-654E-4632-8EF7-D9DC8E6A492D"};
// Answers IImageCoordinateSystemHelper.
inline constexpr Guid ImageCoordinateSystemHelper{"359173CC-4E8A-4335-A2BD-32335577AFAE"};
}  // namespace classes

}  // namespace vexa

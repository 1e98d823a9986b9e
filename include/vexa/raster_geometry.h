// Georeferencing: moves, rotates, warps and rectifies rasters, and stores the new place with their datasets.
#pragma once

#include <vexa/raster.h>
#include <vexa/raster_dataset.h>

namespace vexa {

// All operations change the raster object that they are given, never its file; only StoreGeoreference writes that. An
// operation that fails leaves the raster as it was.
struct IRasterGeometryProc : IUnknown {
    static constexpr Guid iid{"2B473C3C-B18E-11D3-A650-0008C7DF88A8"};
    virtual HRESULT Flip(IRaster* raster) = 0;    // upside down
    virtual HRESULT Mirror(IRaster* raster) = 0;  // left to right
    virtual HRESULT Shift(double dx, double dy, IRaster* raster) = 0;
    virtual HRESULT Rescale(double x, double y, IRaster* raster) = 0;  // the lower left corner stays
    // Counterclockwise; about the centre when `pivot` is null.
    virtual HRESULT Rotate(IPoint* pivot, double degrees, IRaster* raster) = 0;
    // Fits a transform to control points. Types 1 to 3: polynomials of that order, which fail if the points hardly
    // settle them; -2: shift; -4: similarity (shift, rotation, one scale); -3: projective transform; -1: triangulation
    // and 0: spline, which both meet each point exactly.
    virtual HRESULT Warp(IPointCollection* source, IPointCollection* target, int32_t type, IRaster* raster) = 0;
    virtual HRESULT FitTwoPointSimilarity(IPointCollection* source, IPointCollection* target, IRaster* raster) = 0;
    // Applies only the edits, without the dataset's own transform.
    virtual HRESULT MapPointsThroughEdits(IPointCollection* points, VARIANT_BOOL forward, IRaster* raster,
                                          IPointCollection** moved) = 0;
    // Fits a polynomial without changing any raster. Gives its coefficients, or else a row for each point with
    // source, target and residuals.
    virtual HRESULT FitPolynomialReport(IPointCollection* source, IPointCollection* target, int32_t order,
                                        VARIANT_BOOL forward, VARIANT_BOOL coefficients, VARIANT* result) = 0;
    virtual HRESULT Reset(IRaster* raster) = 0;  // drops all edits
    // Saves all bands of the raster's dataset, even if the raster shows only one of them.
    virtual HRESULT SaveRaster(BSTR path, BSTR format, IRaster* raster) = 0;
    // Stores the place with the dataset. A function raster keeps it in its function chain and that chain's file;
    // rasters that were created from it before can't be used any longer.
    virtual HRESULT StoreGeoreference(IRaster* raster) = 0;
    virtual HRESULT ClipToEnvelope(IEnvelope* envelope, IRaster* raster) = 0;
    virtual HRESULT Reproject(ISpatialReference* reference, rstResamplingTypes method, VARIANT cellSize,
                              IRaster* raster) = 0;
    // Writes a new dataset in the given reference, cell size and format. RectifyMean averages rasters that overlap.
    virtual HRESULT Rectify(BSTR name, IWorkspace* workspace, BSTR format, double cellSize,
                            ISpatialReference* reference, IRaster* raster, IRaster** rectified) = 0;
    virtual HRESULT RectifyMean(BSTR name, IWorkspace* workspace, BSTR format, double cellSize,
                                ISpatialReference* reference, IRaster* raster, IRaster** rectified) = 0;
    virtual HRESULT Resample(rstResamplingTypes method, double cellSize, IRaster* raster) = 0;
    virtual HRESULT IsSimpleGeoreference(IRaster* raster, VARIANT_BOOL* simple) = 0;  // north up, with square cells
};

// The transforms of a raster by level. Level 0 leads from the dataset's pixels to its map; the
// others are applied after it.
struct IRasterGeometryProc2 : IRasterGeometryProc {
    using Base = IRasterGeometryProc;
    static constexpr Guid iid{"9092C7C1-5C8F-4CE8-BB2C-5A98E2574EE7"};
    virtual HRESULT GetLevelCount(IRaster* raster, int32_t* count) = 0;
    virtual HRESULT GetLevelType(IRaster* raster, int32_t level, int32_t* type) = 0;  // as in Warp
    virtual HRESULT GetLevelCoefficients(IRaster* raster, VARIANT_BOOL forward, int32_t level, int32_t* type,
                                         VARIANT* coefficients) = 0;
    virtual HRESULT AddPolynomialLevel(IRaster* raster, VARIANT_BOOL replace, int32_t order, VARIANT coefficients) = 0;
    // Converts between map coordinates and columns and rows, which count from the centre of the upper left cell.
    virtual HRESULT ConvertPoints(int32_t count, const WKSPoint* from, VARIANT_BOOL toPixel, IRaster* raster,
                                  WKSPoint* to) = 0;
};
struct IRasterGeometryProc3 : IRasterGeometryProc2 {
    using Base = IRasterGeometryProc2;
    static constexpr Guid iid{"DED6B7B3-5158-4F28-A970-86529C5D0696"};
    virtual HRESULT ConvertPointCollection(IPointCollection* from, VARIANT_BOOL toPixel, IRaster* raster,
                                           IPointCollection** to) = 0;
};
// The transforms of a raster as a list that can be changed.
struct IRasterGeometryProc4 : IUnknown {
    static constexpr Guid iid{"AFA6418F-CD8D-4553-A8BE-C027ADBF4FE0"};
    virtual HRESULT DescribeTransforms(IRaster* raster, IArray** transforms, IStringArray** names) = 0;
    virtual HRESULT AppendTransform(IRaster* raster, IGeodataXform* transform) = 0;
    virtual HRESULT InsertTransform(IRaster* raster, IGeodataXform* transform, int32_t index) = 0;
    // Removes the last one when there is no such index.
    virtual HRESULT RemoveTransform(IRaster* raster, int32_t index) = 0;
    virtual HRESULT ClearTransforms(IRaster* raster) = 0;
};
// The transform of a dataset, if it was fitted to control points.
struct IDatasetXformOps : IUnknown {
    static constexpr Guid iid{"39850AEE-7A4F-40E8-9DD8-5458E518D408"};
    virtual HRESULT HasControlPointTransform(IRaster* raster, VARIANT_BOOL* has) = 0;
    virtual HRESULT GetControlPoints(IRaster* raster, IPointCollection** source, IPointCollection** target) = 0;
    virtual HRESULT RemoveControlPointTransform(IRaster* raster) = 0;
    virtual HRESULT GetControlPointTransformType(IRaster* raster, int32_t* type) = 0;  // as in Warp
    virtual HRESULT MapPointsThroughControlPointTransform(IPointCollection* points, VARIANT_BOOL forward,
                                                          IRaster* raster, IPointCollection** moved) = 0;
};

namespace classes {
// Answers IRasterGeometryProc3, IRasterGeometryProc4, IDatasetXformOps.
inline constexpr Guid RasterGeometryProc{"2B473C40-B18E-11D3-A650-0008C7DF88A8"};
}  // namespace classes

}  // namespace vexa

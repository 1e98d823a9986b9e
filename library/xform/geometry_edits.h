// The functions behind the object that edits a raster's georeference (geometry_proc.cpp). Each changes the raster, or
// raises and leaves it as it was. S_FALSE: there was nothing to do.
#pragma once

#include <vexa/raster_geometry.h>

#include "platform/com/variant.h"
#include "xform/control_points.h"
#include "xform/transform_chain.h"

namespace vexa {

// Affine edits of the whole raster (affine_edits.cpp).
HRESULT addAffine(IRaster* raster, const Affine& affine);
HRESULT turnOver(IRaster* raster, bool upsideDown);  // flips it; false: left to right
HRESULT rescale(IRaster* raster, double x, double y);
HRESULT rotate(IRaster* raster, IPoint* pivot, double degrees);
HRESULT fitTwoPoints(IRaster* raster, const ControlPoints& points);
HRESULT resetToDataset(IRaster* raster);
HRESULT isSimple(IRaster* raster, bool& simple);
std::optional<Affine> affineOf(IPolynomialXform& xform);  // the way to the map; empty from the second order on

// Fits to control points (warps.cpp).
HRESULT warp(IRaster* raster, IPointCollection* source, IPointCollection* target, int32_t type);
HRESULT polynomialReport(IPointCollection* source, IPointCollection* target, int32_t order, bool forward,
                         bool coefficients, Variant& result);
int32_t typeOf(IGeodataXform* xform);  // the types of IRasterGeometryProc::Warp; 100 for any other transform
// The index of the step in the dataset's chain that may have been fitted to control points; -1: none.
ptrdiff_t controlPointStep(const TransformChain& chain);
HRESULT controlPointsOf(IGeodataXform* xform, Ref<IPointCollection>& source, Ref<IPointCollection>& target);
// The raster's chain without the step that was fitted to control points; the dataset's own chain when there is no such
// step.
TransformChain withoutControlPoints(const EditedRaster& raster);

// Changes of the grid (grid_edits.cpp).
HRESULT clipTo(IRaster* raster, IEnvelope* envelope);
HRESULT reproject(IRaster* raster, ISpatialReference* reference, rstResamplingTypes method, const VARIANT& cellSize);
HRESULT resample(IRaster* raster, rstResamplingTypes method, double cellSize);
HRESULT saveRaster(IRaster* raster, const std::string& path, BSTR format);
HRESULT rectify(IRaster* raster, const std::string& name, IWorkspace* workspace, const std::string& format,
                double cellSize, ISpatialReference* reference, bool mean, Ref<IRaster>& rectified);

// Storing with the dataset (store_georeference.cpp).
HRESULT storeGeoreference(IRaster* raster);

// The steps of the chain as numbered levels, and points transformed by them (transform_levels.cpp).
Ref<IGeodataXform> levelOf(IRaster* raster, int32_t level);  // counted from 1; raises E_INVALIDARG for others
HRESULT levelCoefficients(IRaster* raster, bool forward, int32_t level, int32_t& type, Variant& coefficients);
HRESULT addLevel(IRaster* raster, bool replace, int32_t order, const VARIANT& coefficients);
HRESULT convertPoints(IRaster* raster, std::span<Coord> points, bool toPixel);
HRESULT throughEdits(IRaster* raster, std::span<Coord> points, bool forward);
HRESULT throughControlPoints(IRaster* raster, std::span<Coord> points, bool forward);

}  // namespace vexa

// What the object for a raster's place (geometry_proc.cpp) does, as functions: each changes the raster, or raises and
// leaves it as it was. S_FALSE says that there was nothing to do.
#pragma once

#include <vexa/raster_geometry.h>

#include "platform/com/variant.h"
#include "xform/control_points.h"
#include "xform/transform_chain.h"

namespace vexa {

// Of the whole raster (affine_edits.cpp).
HRESULT addAffine(IRaster* raster, const Affine& affine);
HRESULT turnOver(IRaster* raster, bool upsideDown);  // else left to right
HRESULT rescale(IRaster* raster, double x, double y);
HRESULT rotate(IRaster* raster, IPoint* pivot, double degrees);
HRESULT fitTwoPoints(IRaster* raster, const ControlPoints& points);
HRESULT resetToDataset(IRaster* raster);
HRESULT isSimple(IRaster* raster, bool& simple);

// Onto control points (warps.cpp).
HRESULT warp(IRaster* raster, IPointCollection* source, IPointCollection* target, int32_t type);
HRESULT polynomialReport(IPointCollection* source, IPointCollection* target, int32_t order, bool forward,
                         bool coefficients, Variant& result);
int32_t typeOf(IGeodataXform* xform);  // as in IRasterGeometryProc::Warp; 100 for one of no such type
// The step of the dataset's chain that could have been fitted to control points; -1: none.
ptrdiff_t controlPointStep(const TransformChain& chain);
HRESULT controlPointsOf(IGeodataXform* xform, Ref<IPointCollection>& source, Ref<IPointCollection>& target);
// The raster's chain without the one that was fitted to control points, or the dataset's own when there was none.
TransformChain withoutControlPoints(const EditedRaster& raster);

// The grid (grid_edits.cpp).
HRESULT clipTo(IRaster* raster, IEnvelope* envelope);
HRESULT reproject(IRaster* raster, ISpatialReference* reference, rstResamplingTypes method, const VARIANT& cellSize);
HRESULT resample(IRaster* raster, rstResamplingTypes method, double cellSize);
HRESULT saveRaster(IRaster* raster, const std::string& path, BSTR format);
HRESULT rectify(IRaster* raster, const std::string& name, IWorkspace* workspace, const std::string& format,
                double cellSize, ISpatialReference* reference, bool mean, Ref<IRaster>& rectified);

// With the dataset (store_georeference.cpp).
HRESULT storeGeoreference(IRaster* raster);

// As levels, and points through them (transform_levels.cpp).
Ref<IGeodataXform> levelOf(IRaster* raster, int32_t level);  // from 1 on; raises E_INVALIDARG when there is none
HRESULT levelCoefficients(IRaster* raster, bool forward, int32_t level, int32_t& type, Variant& coefficients);
HRESULT addLevel(IRaster* raster, bool replace, int32_t order, const VARIANT& coefficients);
HRESULT convertPoints(IRaster* raster, std::span<Coord> points, bool toPixel);
HRESULT throughEdits(IRaster* raster, std::span<Coord> points, bool forward);
HRESULT throughControlPoints(IRaster* raster, std::span<Coord> points, bool forward);

}  // namespace vexa

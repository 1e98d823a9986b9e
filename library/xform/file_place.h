// Converts between the transform of a raster and what its file can store. All programs read affine georeferences (six
// numbers), control points and RPC coefficients; only this system reads a transform in its companion file. Code that
// writes a file or changes its georeference asks here which part is stored where. `cells` are those of the file in its
// own coordinates, as in RasterInfo::grid.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "platform/raster_store/georeference/file_place.h"

namespace vexa {

// The transform from the file's own coordinates to the map: the one stored beside it, else the one that follows from
// the file itself. Null when its coordinates are map coordinates.
Ref<IGeodataXform> xformOfFile(const RasterInfo& info);
Ref<IGeodataXform> ownTransform(const RasterInfo& info);  // the one that follows from the file itself

// Whether the transform was fitted to control points, which somebody may want to see or remove again.
bool hasControlPoints(IGeodataXform* xform);

// The affine georeference of the cells, as in RasterInfo::transform. Empty if it would move some place by more than a
// hundredth of a cell.
std::optional<std::array<double, 6>> sixNumbersOf(IGeodataXform* xform, const GridGeometry& cells);

// The georeference for a copy of this file, so that other programs see it where `xform` leads. Empty when the file
// already says the same.
std::optional<FilePlace> placeToWrite(const RasterInfo& file, IGeodataXform* xform);

// The transform that must be stored in the companion file so that the raster lies where `xform` leads from `cells`.
// Null when the file itself says all of that. With `keepsControlPoints`, a transform that was fitted to control points
// is stored in any case, so that the alignment can be undone.
Ref<IGeodataXform> transformForCompanion(const RasterInfo& file, IGeodataXform* xform, const GridGeometry& cells,
                                         bool keepsControlPoints = false);

// Moves the georeference of a new file from its companion into the file itself, as far as the format allows.
void writePlaceIntoFile(const std::string& path);

}  // namespace vexa

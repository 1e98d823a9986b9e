// A raster that a host creates has a mask first, as nobody knows yet which value will stand for no data. Once all of its
// bands have the same value, that takes the mask's place: masked cells get the value, and the mask is deleted. So each
// band has holes of its own, whether the host sets the value before the pixels or after them.
//
// Photos keep their mask, since black in one band is a colour there, and so do lossy files, which would blur the value.
// There the cells become holes that have the value in all bands when it is set.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <optional>
#include <span>
#include <string>

class GDALDataset;

namespace vexa {

class RasterSource;

// True for colours. A new raster of them has all of its blocks from the beginning, as no value will ever mark missing ones.
bool isPhoto(size_t bands, rstPixelType type);

// True for a raster that this process has created until a value for no data marks its holes.
bool hasOpenHoles(const RasterSource& file);

// Call it when the value of a band was set. `oldValue`: the one that it had before. Rasters of other processes keep their
// masks.
void markByNoData(RasterSource& file, std::optional<double> oldValue);

// Call it before pixels are written. GeoPackages have a band of opacity that hosts may not know of. In a new one, cells
// that get a colour become opaque, until the host writes that band itself.
void makeOpaque(RasterSource& file, int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes);

// Call it before a file is closed into which pixels were written. Blocks that a new TIFF file still lacks are written now,
// as many programs can't read it without them. Errors are those of closing it.
void completeBlocks(GDALDataset& file, const std::string& path);

}  // namespace vexa

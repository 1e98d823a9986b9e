// Between where a raster lies and what its file says of that. All programs read six numbers, control points and
// coefficients; a transform in our companion is read by us alone. Whoever writes a file, or changes what one says, asks here
// what belongs where. `cells` are the file's, in its own coordinates, as RasterInfo::grid tells them.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "platform/raster_store/georeference/file_place.h"

namespace vexa {

// From the file's own coordinates to the map: what somebody stored beside it, else what it says itself. Null when its
// coordinates are the map's.
Ref<IGeodataXform> xformOfFile(const RasterInfo& info);
Ref<IGeodataXform> ownWay(const RasterInfo& info);  // what it says itself

// Whether it was fitted to points that somebody may want to see or take away again.
bool hasLinks(IGeodataXform* way);

// The place of the cells as in RasterInfo::transform; none where six numbers put a cell a hundredth of its size off.
std::optional<std::array<double, 6>> sixNumbersOf(IGeodataXform* way, const GridGeometry& cells);

// What a copy of this file says, so that others see it where this way leads; none when that is what the file says itself.
std::optional<FilePlace> toldPlace(const RasterInfo& file, IGeodataXform* way);

// What has to stand in the companion of a file, so that it lies where this way leads from `cells`, whatever else it says;
// null when it says all of that itself. Links stay where somebody may want to undo an alignment by them.
Ref<IGeodataXform> untoldWay(const RasterInfo& file, IGeodataXform* way, const GridGeometry& cells,
                             bool keepsLinks = false);

// Lets a new file that nobody else has seen yet say itself where it lies by its companion, as far as it can.
void tellPlace(const std::string& path);

}  // namespace vexa

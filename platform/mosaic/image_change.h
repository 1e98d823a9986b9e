// Compares an image of a catalog with its file after a change: where it lies now, whether it shows the same, and
// whether a correction of its place still holds. Programs often write files again without a real change, so places are
// compared with a tolerance: an image that seems to have moved loses an adjustment that may have taken days.
#pragma once

#include "platform/mosaic/image_footprint.h"
#include "platform/tables/table.h"

#include <optional>

namespace vexa {

// Tells whether coordinates that were measured in an image now lead elsewhere: it has got another georeference or, if it
// has none, another size. An image that was only cut or extended in its georeferenced grid has kept its coordinates.
bool hasOtherCoordinates(const RasterInfo& oldImage, const RasterInfo& newImage);

// Tells whether another place was written into a photo that only its camera puts into the map. Programs that edit
// photos write the same place in other words: with decimal minutes, rounded to a tenth of a metre.
bool wasTakenElsewhere(const ItemRecord& oldRecord, const ItemRecord& newRecord);
// Copies the place that was written into the old photo.
void keepPhotoPlace(ItemRecord& newRecord, const ItemRecord& oldRecord);

// Tells whether an image still has the pixels and the description that its row had, whatever became of its statistics
// and pyramids. False when in doubt: in most formats, pixels in other files may have changed alone, as may a mask, and
// a function may use the statistics.
bool showsTheSame(ItemRecord oldRecord, ItemRecord newRecord);

// Tells whether a file has changed since a date of the catalog, such as that of a colour correction.
bool hasChangedSince(const Value& date, int64_t secondsOfFile);

// Applies the correction of an image's place in the catalog to its new file, and returns the footprint. A correction
// leads from the file's former place to the map. If the file was georeferenced anew, the correction would misplace it:
// then the result is empty.
std::optional<Footprint> correctAsBefore(ItemRecord& newRecord, const ItemRecord& oldRecord,
                                         const SpatialReference& catalog);

// A function that puts the image where its file says. Rows with a function keep their properties when the image is
// updated, so a function is stored even without a correction.
Variant functionWithoutCorrection(const ItemRecord& image);

}  // namespace vexa

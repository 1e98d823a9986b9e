// Scale and offset of stored pixel values. A file may store heights as whole decimetres, with a scale of 0.1. Pixels
// are read as they are stored; code that measures converts them here.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_store/descriptions.h"

#include <string>

namespace vexa {

struct ValueScale {
    double factor = 1, offset = 0;
    bool isPlain() const { return factor == 1 && offset == 0; }
    bool operator==(const ValueScale&) const = default;
};

std::vector<ValueScale> scalesOf(const std::vector<Description>& told);  // for each band
// Descriptions with other scales. Bands for which there is none get 1.
std::vector<Description> withScales(std::vector<Description> told, const std::vector<ValueScale>& scales);
bool haveSameScales(const RasterInfo& a, const RasterInfo& b);

// The first band of a dataset, raster or band, as a source for which `descriptionsOf` finds its description. Empty if
// there is none.
SourceBands describedBand(const Ref<IUnknown>& object);

// The scale of the first band of a dataset, raster or band; 1 if none is known.
ValueScale scaleOf(const Ref<IUnknown>& shown);

// The same bands with their scale applied.
SourceBands trueValues(const SourceBands& stored, const ValueScale& scale);
// Applies the scales that the bands themselves have, also when a file gets other cells with another scale. The result has
// 32-bit floats if these are precise enough, otherwise 64-bit floats.
std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored);
// The same for callers who know the scales already.
std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored,
                                              const std::vector<ValueScale>& scales);
// The same pixels, whose numbers keep the scale that they have now, also when a file gets other cells with another scale.
// Integers are then rounded, and become invalid where the pixel type can't hold them. If they had no scale, and hardly any
// values would be left, reads raise E_FAIL, and name `image`, whose mosaic dataset has to be updated.
std::shared_ptr<const PixelSource> withFixedScale(std::shared_ptr<const PixelSource> stored, std::string image);
// Converts pixels to the stored numbers of another raster, into which they will be written.
SourceBands storedAs(const SourceBands& pixels, const PixelSource& other);

}  // namespace vexa

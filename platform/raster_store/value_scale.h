// What stored numbers stand for. Files keep heights as whole decimetres, say, and tell a scale of 0.1. Pixels are read as
// they are stored; who measures with them asks here for the values that they mean.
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

std::vector<ValueScale> scalesOf(const std::vector<Description>& told);  // of each band

// The first band that a dataset, a raster or a band shows, where `descriptionsOf` finds what is told of it. No source where
// there is none.
SourceBands toldBand(const Ref<IUnknown>& shown);

// Of the first band that a dataset, a raster or a band shows, as far as its file or what it is made of tells.
ValueScale scaleOf(const Ref<IUnknown>& shown);

// The same bands in the values that are meant.
SourceBands trueValues(const SourceBands& stored, const ValueScale& scale);
// Each band by its own scale, in floats as small as will do.
std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored,
                                              const std::vector<ValueScale>& scales);
std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored);  // as its bands tell
// In the numbers in which another raster, whose pixels they become, stores the same values.
SourceBands storedAs(const SourceBands& pixels, const PixelSource& other);

}  // namespace vexa

// What stored numbers stand for. Files keep heights as whole decimetres, say, and tell a scale of 0.1. Pixels are read as
// they are stored; who measures with them asks here for the values that they mean.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_core/pixel_source_object.h"

#include <string>

namespace vexa {

struct ValueScale {
    double factor = 1, offset = 0;
    bool isPlain() const { return factor == 1 && offset == 0; }
    bool operator==(const ValueScale&) const = default;
};

// Of the first band that a dataset, a raster or a band shows, when it comes from a file as it is. What is computed is taken
// as it comes.
ValueScale scaleOf(const Ref<IUnknown>& shown);

// Tells it of the first band of a file. Raises E_NOTIMPL when the format can't keep it.
void keepScale(const std::string& path, const ValueScale& scale);

// The same bands in the values that are meant.
SourceBands trueValues(const SourceBands& stored, const ValueScale& scale);

}  // namespace vexa

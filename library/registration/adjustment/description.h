// What an engine is asked: the images of a block, how each was taken, the points that they share, and what is known of the ground,
// as one JSON document (".bai"). With the option "bpf" the measured points stand beside it, in a file of numbers (".bpf").
#pragma once

#include <vexa/table.h>

#include "platform/geometry/spatial_reference.h"
#include "registration/base/adjustment_options.h"
#include "registration/base/job.h"

namespace vexa {

struct BlockToAdjust {
    IUnknown* catalog = nullptr;
    IQueryFilter* filter = nullptr;
    ITable* points = nullptr;  // tie points and control points
    IQueryFilter* pointFilter = nullptr;
    IUnknown* orientation = nullptr;  // a table of what is known better than by the images themselves, or null
    std::string type;                 // "Frame" or "Somebody/RPC": see adjustment_options.h
};

struct DescribedBlock {
    int32_t images = 0;
    SpatialReference map;              // that all places count in
    std::vector<std::string> leftOut;  // a text for each image that can't take part
};

DescribedBlock writeDescription(const std::string& path, const BlockToAdjust& block, AdjustmentOptions options,
                                ITrackCancel* cancel);

}  // namespace vexa

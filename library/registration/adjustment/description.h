// What an engine is asked: the images of a block, how each was taken, the points that they share, and what is known of the ground,
// as one JSON document (".bai"). With the option "bpf" the measured points stand beside it, in a file of numbers (".bpf").
#pragma once

#include <vexa/table.h>

#include "platform/geometry/spatial_reference.h"
#include "registration/base/adjustment_options.h"
#include "registration/base/job.h"

#include <set>

namespace vexa {

struct BlockToAdjust {
    IUnknown* catalog = nullptr;
    IQueryFilter* filter = nullptr;
    ITable* points = nullptr;  // tie points and control points
    IQueryFilter* pointFilter = nullptr;
    IUnknown* orientation = nullptr;  // a table of what is known better than by the images themselves, or null
    std::string type;                 // "Frame" or "Somebody/RPC": see adjustment_options.h
    std::set<int32_t> only = {};      // these images, unless it is empty
};

struct DescribedBlock {
    int32_t images = 0;
    SpatialReference map;              // that all places count in
    std::vector<std::string> leftOut;  // a text for each image that can't take part
    // Photos of flights so far away that this map would show them too large; they need one of their own.
    std::set<int32_t> elsewhere;
};

DescribedBlock writeDescription(const std::string& path, const BlockToAdjust& block, AdjustmentOptions options,
                                ITrackCancel* cancel);

}  // namespace vexa

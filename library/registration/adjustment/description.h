// Writes the input of an engine: the images of a block, how each was taken, the points that they share, and what is
// known of the ground. It is a JSON document (".bai"). With the option "bpf" the measurements are in a binary file
// beside it (".bpf").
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
    IUnknown* orientation = nullptr;    // a table of orientations that are better than the images' own, or null
    std::string type;                   // such as "Frame" or "Somebody/RPC": see adjustment_options.h
    std::set<int32_t> onlyImages = {};  // ids of the images that take part; empty: all of them
};

struct DescribedBlock {
    int32_t images = 0;
    SpatialReference map;              // the map of all places in the description
    std::vector<std::string> leftOut;  // a message for each image that can't take part
    // Photos of flights so far away that this map would stretch them. They need a map of their own.
    std::set<int32_t> distantImages;
};

DescribedBlock writeDescription(const std::string& path, const BlockToAdjust& block, AdjustmentOptions options,
                                ITrackCancel* cancel);

}  // namespace vexa

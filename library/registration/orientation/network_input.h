// The frame images of a catalog and what they see of tie points, as plain numbers for a network.
#pragma once

#include "adjustment_engine/block.h"
#include "registration/base/catalog_images.h"
#include "registration/base/job.h"
#include "registration/base/point_table.h"

#include <set>

namespace vexa {

// The map in which all cameras are measured, as in an adjustment: that of the first camera, if it is true to scale.
SpatialReference mapOfCameras(const CatalogImages& images);

struct NetworkInput {
    // Only images and points with sights are in the block, and `images` and `points` hold their ids. Cameras have their
    // recorded places, in mapOfCameras.
    Block block;
    std::vector<int32_t> images, points;
    // The index in the block for an id, or -1.
    int32_t imageOf(int32_t id) const { return indexOf(images, id); }
    int32_t pointOf(int32_t id) const { return indexOf(points, id); }

    struct Camera {
        std::string id;
        double pixel = 0, up = -1;  // size on the film; the direction of the film's y axis relative to that of pixels
    };
    std::vector<Camera> cameras;  // in the order of the block's cameras

    // Raises E_INVALIDARG for a catalog without frame images. `takes` chooses the sights that are read.
    NetworkInput(const Job& job, IUnknown* source, IQueryFilter* filter, const PointTable& tiePoints,
                 const std::function<bool(const PointRow&)>& takes);

private:
    static int32_t indexOf(const std::vector<int32_t>& ids, int32_t id);
};

}  // namespace vexa

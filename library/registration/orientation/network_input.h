// The frame images of a catalog and what they see of tie points, as numbers that a network is built of.
#pragma once

#include "adjustment_engine/block.h"
#include "registration/base/catalog_images.h"
#include "registration/base/job.h"
#include "registration/base/point_table.h"

#include <set>

namespace vexa {

// Where all of them are measured, as in an adjustment: the first camera's own map, unless it doesn't measure as the ground does.
SpatialReference mapOfCameras(const CatalogImages& images);

struct NetworkInput {
    // Images and points that have sights, by their ids. Cameras stand where their images say, in mapOfCameras.
    Block block;
    std::vector<int32_t> images, points;
    // Their places in the block; -1: none.
    int32_t imageOf(int32_t id) const { return indexOf(images, id); }
    int32_t pointOf(int32_t id) const { return indexOf(points, id); }

    struct Camera {
        std::string id;
        double pixel = 0, up = -1;  // on the film; the film's y beside that of pixels
    };
    std::vector<Camera> cameras;  // beside those of the block

    // Raises E_INVALIDARG for a catalog without frame images. Only sights that `takes` are read.
    NetworkInput(const Job& job, IUnknown* source, IQueryFilter* filter, const PointTable& tiePoints,
                 const std::function<bool(const PointRow&)>& takes);

private:
    static int32_t indexOf(const std::vector<int32_t>& ids, int32_t id);
};

}  // namespace vexa

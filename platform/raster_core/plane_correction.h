// Colour correction of single images when a mosaic is read. The mosaic first reads an image at the requested
// resolution, and then passes the planes to the correction, for any area and cell size.
#pragma once

#include <vexa/unknown.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"

#include <memory>
#include <span>

namespace vexa {

struct IRaster;

// Immutable after its construction, so any number of threads may use it.
class PlaneCorrection {
public:
    virtual ~PlaneCorrection() = default;
    // Corrects the planes of the bands from `first` on, which count from 1. `cells` is their grid in the coordinates of
    // `reference`.
    virtual void apply(int32_t first, const GridGeometry& cells, const SpatialReference& reference,
                       std::span<const Plane> planes) const = 0;
};

// Implemented by corrections that identify images by their row in the catalog. Only for use between this system's own
// libraries, as it passes C++ objects.
struct IItemCorrections : IUnknown {
    static constexpr Guid iid{"5D7F0A3C-1B8E-4E63-9C42-7A90D1E6B358"};
    // Called by any thread for each read, so implementations should cache recent results. Null means that the image
    // needs no correction.
    virtual HRESULT CorrectionOf(int64_t row, std::shared_ptr<const PlaneCorrection>* correction) = 0;
    virtual HRESULT RowOf(IRaster* image, int64_t* row) = 0;  // 0 for an unknown image
    virtual uint64_t Revision() { return 0; }  // changes when images are corrected differently, like that of sources
};

}  // namespace vexa

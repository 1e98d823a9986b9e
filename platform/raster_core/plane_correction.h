// Colours of single images that are corrected while a mosaic is read. The mosaic reads an image first, at the size that is
// asked for, and has the planes corrected then, wherever in the map they lie and however coarse their cells are.
#pragma once

#include <vexa/unknown.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"

#include <memory>
#include <span>

namespace vexa {

struct IRaster;

// Read-only once it is made: any number of threads may use one.
class PlaneCorrection {
public:
    virtual ~PlaneCorrection() = default;
    // Changes planes of the bands from `first` on, counted from 1. `cells` are theirs, in the coordinates of `reference`.
    virtual void apply(int32_t first, const GridGeometry& cells, const SpatialReference& reference,
                       std::span<const Plane> planes) const = 0;
};

// Answered by corrections that know images by their rows. Between our own libraries alone: it hands over C++ objects.
struct IItemCorrections : IUnknown {
    static constexpr Guid iid{"5D7F0A3C-1B8E-4E63-9C42-7A90D1E6B358"};
    // From any thread, whenever planes are read: it keeps those that were used last. Null: the image stays as it is.
    virtual HRESULT CorrectionOf(int64_t row, std::shared_ptr<const PlaneCorrection>* correction) = 0;
    virtual HRESULT RowOf(IRaster* image, int64_t* row) = 0;  // 0: it knows no such image
    virtual uint64_t Revision() { return 0; }  // as that of sources: another one when images are corrected anew
};

}  // namespace vexa

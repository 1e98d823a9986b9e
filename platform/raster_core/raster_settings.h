// What somebody said of a raster. All that he didn't say follows from its bands, so none of that stands here: settings can be
// kept, changed and put back as a whole, in any order.
#pragma once

#include <vexa/colormap.h>
#include <vexa/raster.h>
#include <vexa/spatial_reference.h>
#include <vexa/xform.h>

#include "platform/com/variant.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"

#include <optional>

namespace vexa {

struct RasterSettings {
    // In the reference in which it was said; an unknown one is the raster's, whichever that will be.
    struct Area {
        Box2 box;
        SpatialReference reference;
    };
    struct Length {
        double size = 0;
        SpatialReference reference;
    };

    std::optional<SpatialReference> reference;
    std::optional<Area> extent;
    std::optional<int32_t> columns, rows;
    std::optional<Ref<IGeodataXform>> xform;  // from the bands to the map, in place of their own; null: none
    Ref<IGeoTransformationOperationSet> transformations;
    Ref<IRasterColormap> colormap;  // in place of the bands' own
    std::optional<Area> analysisExtent;
    std::optional<Length> analysisWidth, analysisHeight;

    std::optional<rstPixelType> type;
    std::optional<Variant> noData;  // an empty value: no value marks pixels without data
    std::optional<rstResamplingTypes> method;
    int32_t hint = 0;

    RasterSettings withoutPlace() const {
        RasterSettings left;
        left.transformations = transformations;
        left.colormap = colormap;
        left.type = type, left.noData = noData, left.method = method, left.hint = hint;
        return left;
    }
};

// Between our own libraries alone, as IPixelSource is.
struct IRasterSettings : IUnknown {
    static constexpr Guid iid{"5E0C6A1B-93D7-4C55-A3B1-2D6C1F7E8A01"};
    virtual HRESULT GetSettings(RasterSettings* settings) = 0;
    virtual HRESULT PutSettings(const RasterSettings& settings) = 0;  // all of them, or none when no place follows
    virtual HRESULT GetGrid(const RasterSettings& settings, GridGeometry* grid) = 0;  // which would follow
};

}  // namespace vexa

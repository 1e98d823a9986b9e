// The properties of a raster that a caller has set. All others follow from its bands and aren't stored here, so
// settings can be saved, changed and restored as a whole.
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
    // An area with the reference in which it was set. An unknown reference stands for that of the raster, even if it
    // changes.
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
    // The transform from the bands to the map, instead of their own; null for none.
    std::optional<Ref<IGeodataXform>> xform;
    Ref<IGeoTransformationOperationSet> transformations;
    Ref<IRasterColormap> colormap;  // in place of the bands' own
    std::optional<Area> analysisExtent;
    std::optional<Length> analysisWidth, analysisHeight;

    std::optional<rstPixelType> type;
    std::optional<Variant> noData;  // an empty value: the raster has no NoData value
    std::optional<rstResamplingTypes> method;
    int32_t hint = 0;

    RasterSettings withoutPlace() const {
        RasterSettings left;
        left.transformations = transformations;
        left.colormap = colormap;
        left.type = type;
        left.noData = noData;
        left.method = method;
        left.hint = hint;
        return left;
    }
};

// Only for use between this system's own libraries, like IPixelSource.
struct IRasterSettings : IUnknown {
    static constexpr Guid iid{"5E0C6A1B-93D7-4C55-A3B1-2D6C1F7E8A01"};
    virtual HRESULT GetSettings(RasterSettings* settings) = 0;
    // Sets all of them, or none when they give no valid grid.
    virtual HRESULT PutSettings(const RasterSettings& settings) = 0;
    // The grid that these settings would give.
    virtual HRESULT GetGrid(const RasterSettings& settings, GridGeometry* grid) = 0;
};

}  // namespace vexa

/*
 * Fits cell sizes, extents and whole rasters to a fixed grid whose cell sizes halve from level to
 * level, for the spatial reference named World_Cube. The class keeps no state. AdjustRaster reads
 * a raster's size and extent, passes them through AdjustExtent, which works out the cell size and
 * the upper left corner, and writes them back. With another reference the adjusting methods change
 * nothing and return S_FALSE.
 */
#include <vexa/globe_raster.h>
#include <vexa/raster_dataset.h>

#include "dataset/empty_raster.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/text.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/grid_geometry.h"

namespace vexa {
namespace {

// The numbers belong together: the left edge is -2 times the coarsest cell size, and the top is
// 1.5 times it.
constexpr double gridLeft = -20037508.34278924, gridTop = 15028131.257091932, coarsest = 10018754.17139462;

// The grid level for a cell size: the next finer level if the size is at most a fifth larger, else the next coarser
// one.
double levelOf(double size) {
    // Expects a positive size. After the loop the level is at most the size, and more than half of
    // it unless the size lies above the coarsest level.
    double level = coarsest;
    while (size < level) level /= 2;
    // With the levels 2504688.5 and 5009377.1, a size of 3000000 is 0.198 above the finer one and
    // becomes 2504688.5, while 3100000 is 0.238 above it and becomes 5009377.1.
    return (size - level) / level > 0.2 ? 2 * level : level;
}

bool isGlobe(const SpatialReference& reference) { return equalNoCase(reference.name(), "World_Cube"); }

Box2 adjustedExtent(Box2 extent, int32_t& columns, int32_t& rows) {
    double width = extent.width() / columns, height = extent.height() / rows;
    if (!empty_raster::hasCellSize(width, height)) width = height = levelOf(std::min(width, height));
    const double longest = std::max(extent.width(), extent.height());
    if (empty_raster::hasOrigin(extent.xMin, extent.yMax)) {
        extent.xMin = gridLeft;
        extent.yMax = gridTop;
    } else if (!empty_raster::hasCellSize(longest, longest)) {
        const double step = levelOf(longest);
        // A corner within the grid moves left and up to a whole number of steps. Adding 0.01 keeps
        // a corner at 2.995 steps, just short of 3 by rounding, at 3 and not at 2; one at 2.5 goes
        // to 2.
        extent.xMin = std::trunc((extent.xMin - gridLeft) / step + 0.01) * step + gridLeft;
        extent.yMax = gridTop - std::trunc((gridTop - extent.yMax) / step + 0.01) * step;
        // xMin and yMax have moved while xMax and yMin are still the old ones, so the counts are
        // taken up to the old right and lower edges.
        columns = cellsIn(extent.width(), width);
        rows = cellsIn(extent.height(), height);
    }
    return {extent.xMin, extent.yMax - rows * height, extent.xMin + columns * width, extent.yMax};
}

class GlobeRasterDef final : public Object<GlobeRasterDef, IGlobeRasterDef> {
public:
    static constexpr Guid clsid = classes::GlobeRasterDef;
    static constexpr auto className = "GlobeRasterDef";
    static constexpr bool perThread = true;

    HRESULT get_Origin(IPoint** origin) override {
        return guarded([&] { return give(origin, newPoint({gridLeft, gridTop})); });
    }
    HRESULT IsGlobeSpatialReference(ISpatialReference* reference, VARIANT_BOOL* is) override {
        return guarded([&] {
            const bool globe = reference && isGlobe(systemOf(reference));
            const HRESULT given = give(is, globe);
            return given == S_OK && !globe ? S_FALSE : given;
        });
    }
    HRESULT SnapCellSize(ISpatialReference* reference, double* width, double* height) override {
        if (!width || !height) return E_POINTER;
        return guarded([&] {
            if (!reference || !isGlobe(systemOf(reference)) || empty_raster::hasCellSize(*width, *height))
                return S_FALSE;
            *width = *height = levelOf(std::min(*width, *height));
            return S_OK;
        });
    }
    HRESULT AdjustExtent(ISpatialReference* reference, IEnvelope* extent, int32_t* columns, int32_t* rows) override {
        if (!extent || !columns || !rows) return E_POINTER;
        return guarded([&] {
            // Counts below 1 are turned away here because adjustedExtent() divides by them.
            if (!reference || !isGlobe(systemOf(reference)) || *columns < 1 || *rows < 1) return S_FALSE;
            const Box2 box = adjustedExtent(boxIn(extent, reference), *columns, *rows);
            // The new coordinates are in this reference, so the envelope has to carry it too.
            check(extent->putref_SpatialReference(reference));
            return extent->PutCoords(box.xMin, box.yMin, box.xMax, box.yMax);
        });
    }
    HRESULT AdjustRaster(IUnknown* raster, IRasterStorageDef* storage) override {
        const auto properties = queryAs<IRasterProps>(raster);
        if (!properties) return S_FALSE;
        return guarded([&] {
            Ref<ISpatialReference> reference;
            Ref<IEnvelope> extent;
            int32_t columns = 0, rows = 0;
            check(properties->get_SpatialReference(reference.out()));
            if (!reference || !isGlobe(systemOf(reference.get()))) return S_FALSE;
            check(properties->get_Extent(extent.out()));
            check(properties->get_Width(&columns));
            check(properties->get_Height(&rows));
            if (check(AdjustExtent(reference.get(), extent.get(), &columns, &rows)) != S_OK) return S_FALSE;
            check(properties->put_Width(columns));
            check(properties->put_Height(rows));
            check(properties->put_Extent(extent.get()));
            // The storage gets the origin of the grid, not the corner of this raster.
            if (storage) check(storage->put_Origin(newPoint({gridLeft, gridTop}).get()));
            return S_OK;
        });
    }
};
REGISTER_CLASS(GlobeRasterDef);

}  // namespace
}  // namespace vexa

/*
 * Reads and writes the place of a raster as a GridGeometry through its IRasterProps, and fails
 * with E_INVALIDARG when the raster doesn't offer that interface.
 */
#include "platform/raster_core/raster_grid.h"

#include <vexa/raster.h>

#include "platform/com/error.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

Ref<IRasterProps> propertiesOf(IUnknown* raster) {
    auto properties = queryAs<IRasterProps>(raster);
    if (!properties) fail(E_INVALIDARG, "This raster doesn't tell where it lies.");
    return properties;
}

}  // namespace

GridGeometry gridOf(IUnknown* raster) {
    const Ref<IRasterProps> properties = propertiesOf(raster);
    Ref<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    check(properties->get_Extent(extent.out()));
    check(properties->get_Width(&columns));
    check(properties->get_Height(&rows));
    // The raster isn't asked for its cell size: the grid is made from the extent and the counts
    // alone.
    return GridGeometry::divided(boxOf(extent.get()), columns, rows);
}

void setGrid(IUnknown* raster, const GridGeometry& grid) {
    // This comes first, so that a grid without cells leaves the raster as it was.
    if (grid.columns < 1 || grid.rows < 1) fail(E_FAIL, "The area has no cell of this size.");
    const Ref<IRasterProps> properties = propertiesOf(raster);
    check(properties->put_Width(grid.columns));
    check(properties->put_Height(grid.rows));
    check(properties->put_Extent(newEnvelope(grid.extent()).get()));
}

}  // namespace vexa

// What a function finds in one tile of a raster. The rows are the answer, or go into a table.
#include <vexa/double_rect.h>

#include "command/commander.h"
#include "command/open_input.h"
#include "command/raster_sources.h"
#include "learning/classify/prepared_function.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/tables/objects.h"

#include <cmath>

namespace vexa {
namespace {

HRESULT generateTable(const Args& args, Variant& result) {
    const bool inImageSpace = args.flag("ImageSpace");
    const PreparedFunction finder(openInput<IRasterDataset2>(args, "Raster", true));
    const Ref<IRaster> raster = rasterOf(finder.dataset.get(), inImageSpace);
    const Ref<ITable> table = args.has("Table") ? openInput<ITable>(args, "Table", true) : nullptr;
    const auto width = args.number<int32_t>("Width", 0), height = args.number<int32_t>("Height", 0);
    const auto extent = args.object<IEnvelope>("Extent");
    Ref<ISpatialReference> reference;
    check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()));
    const Box2 tile = inImageSpace ? boxOf(extent.get()) : boxIn(extent.get(), reference.get());
    if (width < 1 || height < 1 || !(tile.width() > 0 && tile.height() > 0))
        fail(E_INVALIDARG, "A tile needs an extent, a width and a height.");

    // The function sees the raster in cells of the tile's size, and where in it the tile lies.
    const Box2 whole = gridOf(raster.get()).extent();
    const double cellWidth = tile.width() / width, cellHeight = tile.height() / height;
    const double columns = std::floor(whole.width() / cellWidth + 0.8),
                 rows = std::floor(whole.height() / cellHeight + 0.8);
    if (!(columns >= 1 && rows >= 1 && columns <= INT32_MAX && rows <= INT32_MAX))
        fail(E_INVALIDARG, "The tile's cells don't fit the raster.");
    setGrid(raster.get(), GridGeometry::divided(whole, static_cast<int32_t>(columns), static_cast<int32_t>(rows)));
    const double left = std::floor((tile.xMin - whole.xMin) / cellWidth + 0.5),
                 top = std::floor((whole.yMax - tile.yMax) / cellHeight + 0.5);
    const auto where = create<IRect2>(classes::DblRect);
    check(where->SetCoords(left, top, left + width, top + height));

    Ref<IUnknown> found;
    check(finder.function->Classify(where.get(), raster.get(), found.out()));
    if (!found) return S_FALSE;
    if (table) CopyRows(rowsIn(found).get(), args.object<IPropertySet>("Attributes").get(), table.get());
    else result = Variant(found);
    return S_OK;
}
CommandHandler finding{"GenerateTable", &generateTable,
                       "Raster Extent Width:number Height:number [ImageSpace:flag Table Attributes]"};

}  // namespace
}  // namespace vexa

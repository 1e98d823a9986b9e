#include "learning/classify/prepared_function.h"

#include "platform/com/text.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/core/containers.h"
#include "platform/raster_core/raster_grid.h"

#include <cmath>

namespace vexa {

PreparedFunction::PreparedFunction(const Ref<IUnknown>& raster) : dataset(raster.query<IRasterDataset2>()) {
    if (const auto shown = raster.query<IRaster2>(); shown && !dataset) {
        Ref<IRasterDataset> behind;
        check(shown->get_RasterDataset(behind.out()));
        dataset = behind.query<IRasterDataset2>();
    }
    Ref<IUnknown> found;
    const auto chain = dataset.query<IFunctionRasterDataset>();
    if (chain) check(chain->get_Function(found.out())), check(chain->get_FunctionArguments(arguments.out()));
    if (const auto whole = found.query<IFunctionTemplate>(); whole && !found.query<ITableFunction>())
        check(whole->get_Function(found.out()));
    function = found.query<ITableFunction>();
    if (!function) fail(E_INVALIDARG, "Rows are made of function rasters whose function finds something.");
    const HRESULT told = function->get_Properties(properties.out());
    if (told != E_NOTIMPL) check(told);
}

int32_t PreparedFunction::number(std::string_view name, int32_t otherwise) const {
    return property(properties.get(), name, otherwise);
}

Variant PreparedFunction::argument(std::string_view name) const {
    Variant value;
    if (!arguments || failed(arguments->GetValue(Bstr(name), value.out()))) return {};
    return value;
}

bool PreparedFunction::isTold(std::string_view name) const {
    const Variant value = argument(name);
    return value.type() == VT_BSTR ? equalNoCase(value.text(), "true") : value.type() == VT_BOOL && value.as<bool>();
}

bool PreparedFunction::seesWhole(const GridGeometry& cells) const {
    constexpr int32_t most = 10240;  // a larger image doesn't go through a function as a whole
    return (isTold("Process_Full_Image") || isTold("ProcessFullImage")) && cells.columns < most && cells.rows < most;
}

Ref<IRect> placeTile(IRaster* raster, const Box2& tile, int32_t width, int32_t height) {
    if (width < 1 || height < 1 || !(tile.width() > 0 && tile.height() > 0))
        fail(E_INVALIDARG, "A tile needs an extent, a width and a height.");

    const Box2 whole = gridOf(raster).extent();
    const double cellWidth = tile.width() / width, cellHeight = tile.height() / height;
    const double columns = std::floor(whole.width() / cellWidth + 0.8),
                 rows = std::floor(whole.height() / cellHeight + 0.8);
    if (!(columns >= 1 && rows >= 1 && columns <= INT32_MAX && rows <= INT32_MAX))
        fail(E_INVALIDARG, "The tile's cells don't fit the raster.");
    setGrid(raster, GridGeometry::divided(whole, static_cast<int32_t>(columns), static_cast<int32_t>(rows)));
    const double left = std::floor((tile.xMin - whole.xMin) / cellWidth + 0.5),
                 top = std::floor((whole.yMax - tile.yMax) / cellHeight + 0.5);
    const auto where = create<IRect2>(classes::DblRect);
    check(where->SetCoords(left, top, left + width, top + height));
    return where;
}

Ref<ICursor> rowsIn(const Ref<IUnknown>& found) {
    Ref<ICursor> rows;
    if (const auto records = found.query<IRecordSet>()) check(records->get_Cursor(rows.out()));
    else if (const auto table = found.query<ITable>()) check(table->Search(nullptr, rows.out()));
    else fail(E_FAIL, "A function answered something else than rows.");
    return rows;
}

}  // namespace vexa

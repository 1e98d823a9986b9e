/*
 * Takes apart a function raster to learn which function finds rows in it and with which arguments,
 * and prepares the single steps of a search. PreparedFunction unwraps templates and then answers
 * questions about arguments and properties. SearchedImage finds out which catalog row the input
 * image belongs to. placeTile fits the raster's grid to a tile and gives the tile's place in it,
 * which a function gets for Classify, and rowsIn turns the function's answer into a cursor.
 */
#include "learning/classify/prepared_function.h"

#include <vexa/image_space.h>
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_input.h"
#include "platform/tables/objects.h"

#include <cmath>

namespace vexa {
namespace {

// The template's own arguments, with its variables replaced by the given values.
Ref<IRasterFunctionArguments> filledArguments(IRasterFunctionArguments* ownArguments,
                                              IRasterFunctionArguments* givenArguments) {
    // A new set, so the arguments stored in the template stay untouched. Only names that the
    // template itself has are copied; other given arguments are dropped.
    const auto merged = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
    Ref<IStringArray> names;
    if (ownArguments) check(ownArguments->get_Names(names.out()));
    for (const std::string& name : valuesOf(names.get())) {
        Variant value, chosen;
        check(ownArguments->GetValue(Bstr(name), value.out()));
        if (const auto variable = value.object<IRasterFunctionVariable>()) {
            Bstr called;
            // The variable's own value is read first and serves as the default. A given value
            // replaces it only if one exists under the variable's name, which may differ from the
            // name of the argument.
            check(variable->get_Name(called.out())), check(variable->get_Value(value.out()));
            if (givenArguments && called && givenArguments->GetValue(called, chosen.out()) == S_OK) value = chosen;
        }
        check(merged->PutValue(Bstr(name), value));
    }
    return merged;
}

std::string placeOf(ITable* table) {
    Bstr place;
    const auto dataset = queryAs<IDataset>(table);
    if (dataset) check(newTableName(dataset.get())->get_NameString(place.out()));
    return place.str();
}

}  // namespace

// Accepts a dataset or an open raster; for the latter, the dataset behind it is used.
PreparedFunction::PreparedFunction(const Ref<IUnknown>& raster) : dataset(raster.query<IRasterDataset2>()) {
    if (const auto shown = raster.query<IRaster2>(); shown && !dataset) {
        Ref<IRasterDataset> behind;
        check(shown->get_RasterDataset(behind.out()));
        dataset = behind.query<IRasterDataset2>();
    }
    Ref<IUnknown> functionObject;
    const auto chain = dataset.query<IFunctionRasterDataset>();
    if (chain) check(chain->get_Function(functionObject.out())), check(chain->get_FunctionArguments(arguments.out()));
    // Templates can be nested. Each round goes one level deeper and fills that level's variables
    // from the arguments found so far, so outer values reach the innermost function. A template
    // that is a table function itself ends the loop.
    for (auto whole = functionObject.query<IFunctionTemplate>(); whole && !functionObject.query<ITableFunction>();
         whole = functionObject.query<IFunctionTemplate>()) {
        Ref<IRasterFunctionArguments> own;
        check(whole->get_Function(functionObject.out())), check(whole->get_Arguments(own.out()));
        arguments = filledArguments(own.get(), arguments.get());
    }
    function = functionObject.query<ITableFunction>();
    if (!function) fail(E_INVALIDARG, "Rows are made of function rasters whose function finds something.");
    rasters = functionObject.query<IRasterIterator>();
    // A table function that is also a template may leave the choice of images to the function it
    // holds, so that one is asked too, one level deep.
    if (const auto holder = functionObject.query<IFunctionTemplate>(); holder && !rasters) {
        check(holder->get_Function(functionObject.out()));
        rasters = functionObject.query<IRasterIterator>();
    }
    const HRESULT told = function->get_Properties(properties.out());
    // A function without properties is accepted: `properties` stays null and `number` gives its
    // default.
    if (told != E_NOTIMPL) check(told);
}

int32_t PreparedFunction::number(std::string_view name, int32_t otherwise) const {
    return property(properties.get(), name, otherwise);
}

Variant PreparedFunction::argument(std::string_view name) const {
    Variant value;
    // A missing argument is no error and gives an empty value.
    if (!arguments || failed(arguments->GetValue(Bstr(name), value.out()))) return {};
    return value;
}

bool PreparedFunction::isTold(std::string_view name) const {
    const Variant value = argument(name);
    // "TRUE" as a text and a boolean true count; a number such as 1 doesn't.
    return value.type() == VT_BSTR ? equalNoCase(value.text(), "true") : value.type() == VT_BOOL && value.as<bool>();
}

bool PreparedFunction::processesWholeImage(const GridGeometry& cells) const {
    constexpr int32_t most = 10240;  // larger images are always processed in tiles
    // If "Process_Full_Image" is a text, it takes precedence over "ProcessFullImage", even with the value "false".
    const bool isText = argument("Process_Full_Image").type() == VT_BSTR;
    // The limit is exclusive and holds for both sides: 10239 by 10239 cells may be processed
    // whole, 10240 by 100 may not.
    return isTold(isText ? "Process_Full_Image" : "ProcessFullImage") && cells.columns < most && cells.rows < most;
}

SearchedImage::SearchedImage(const PreparedFunction& finder, ITable* features) {
    const Variant input = finder.argument("Raster");
    if (input.empty()) return;
    const Ref<IUnknown> shownDataset = datasetBehind(openedInput(input));
    // Hosts with their own way to open a catalog's images name the catalog and the row in the function's arguments.
    const FunctionChain below = functionOf(shownDataset.get());
    Variant told;
    if (below.arguments && !failed(below.arguments->GetValue(Bstr("Raster"), told.out())))
        if (const auto item = told.object<IPropertySet>(); property(item.get(), "Catalog").object<IName>()) {
            // Without an "OID" the id is -1, so the image isn't taken for a feature.
            id = property(item.get(), "OID", int64_t{-1});
            isFeature = id >= 0;
            return;
        }
    Ref<IName> name;
    if (const auto dataset = shownDataset.query<IDataset>(); dataset && !failed(dataset->get_FullName(name.out())))
        if (const auto item = name.query<IItemName>()) {
            Ref<ITable> rows;
            check(item->get_ID(&id)), check(item->get_Table(rows.out()));
            // The same table can be open as two different objects, so equal places count as well.
            isFeature = sameObject(rows.get(), features) || placeOf(rows.get()) == placeOf(features);
        }
}

Ref<IRasterInfo> infoInSpace(const Ref<IRasterDataset2>& dataset, IRaster* raster) {
    const auto finder = create<IImageCoordinateSystemHelper>(classes::ImageCoordinateSystemHelper);
    Ref<ISpatialReference> space;
    check(finder->put_Topup(VARIANT_FALSE));
    check(finder->putref_Dataset(dataset.get()));
    // A success code other than S_OK means that no image space was found; the raster's own
    // reference is then used.
    if (check(finder->get_ImageCoordinateSystem(space.out())) != S_OK)
        check(queryAs<IRasterProps>(raster)->get_SpatialReference(space.out()));
    const GridGeometry cells = gridOf(raster);
    const auto info = create<IRasterInfoEdit>(classes::RasterInfo);
    check(info->putref_SpatialReference(space.get()));
    check(info->putref_Extent(newEnvelope(cells.extent(), space.get()).get()));
    check(info->put_CellSize(newPnt(cells.cellWidth, cells.cellHeight).get()));
    return info.query<IRasterInfo>();
}

// Changes the grid of `raster` itself, so the returned rectangle is only valid for this raster
// until its grid is set again.
Ref<IRect> placeTile(IRaster* raster, const Box2& tile, int32_t width, int32_t height) {
    if (width < 1 || height < 1 || !(tile.width() > 0 && tile.height() > 0))
        fail(E_INVALIDARG, "The tile has no extent, width or height.");

    const Box2 rasterExtent = gridOf(raster).extent();
    const double cellWidth = tile.width() / width, cellHeight = tile.height() / height;
    // A rest of at least 0.2 cells gets a column of its own: a width of 1000.3 cells gives 1001
    // columns, one of 1000.1 gives 1000.
    const double columns = std::floor(rasterExtent.width() / cellWidth + 0.8),
                 rows = std::floor(rasterExtent.height() / cellHeight + 0.8);
    // Written as a negation so that NaN fails too. It must come before the casts to int32_t below.
    if (!(columns >= 1 && rows >= 1 && columns <= INT32_MAX && rows <= INT32_MAX))
        fail(E_INVALIDARG, "The tile's cells don't fit the raster.");
    setGrid(raster, GridGeometry::divided(rasterExtent, static_cast<int32_t>(columns), static_cast<int32_t>(rows)));
    // Rounds to the nearest cell, with rows counted down from the upper edge: a tile that begins
    // 25.6 right of the raster's edge starts at column 256 if its cells are 0.1 wide. A tile that
    // begins outside the raster gets a negative start.
    const double left = std::floor((tile.xMin - rasterExtent.xMin) / cellWidth + 0.5),
                 top = std::floor((rasterExtent.yMax - tile.yMax) / cellHeight + 0.5);
    const auto where = create<IRect2>(classes::DblRect);
    check(where->SetCoords(left, top, left + width, top + height));
    return where;
}

// Record sets are tried before tables, and a table is read in full, without a filter.
Ref<ICursor> rowsIn(const Ref<IUnknown>& found) {
    Ref<ICursor> rows;
    if (const auto records = found.query<IRecordSet>()) check(records->get_Cursor(rows.out()));
    else if (const auto table = found.query<ITable>()) check(table->Search(nullptr, rows.out()));
    else fail(E_FAIL, "A function answered something else than rows.");
    return rows;
}

}  // namespace vexa

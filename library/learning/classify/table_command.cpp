// The command that runs a function on one tile of a raster. It returns the found rows, or writes them into a table.
#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "command/raster_sources.h"
#include "learning/classify/prepared_function.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

// Without a table, the function's rows are themselves the result; with one, they are copied into
// it and the result stays untouched. S_FALSE tells that the function returned no rows object, and
// then nothing is written even if a table was given.
HRESULT generateTable(const Args& args, Variant& result) {
    const bool inImageSpace = args.flag("ImageSpace");
    const PreparedFunction finder(openInput<IRasterDataset2>(args, "Raster", true));
    const Ref<IRaster> raster = rasterOf(finder.dataset.get(), inImageSpace);
    const Ref<ITable> table = args.has("Table") ? openTable(args, "Table") : nullptr;
    const auto width = args.number<int32_t>("Width", 0), height = args.number<int32_t>("Height", 0);
    const auto extent = args.object<IEnvelope>("Extent");
    Ref<ISpatialReference> reference;
    check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()));
    const Box2 tile = inImageSpace ? boxOf(extent.get()) : boxIn(extent.get(), reference.get());
    // Resamples the raster in place, so it has to come before Classify, which takes the raster
    // together with the tile's position in it.
    const Ref<IRect> where = placeTile(raster.get(), tile, width, height);
    Ref<IUnknown> rows;
    check(finder.function->Classify(where.get(), raster.get(), rows.out()));
    if (!rows) return S_FALSE;
    if (!table) return result = Variant(rows), S_OK;
    // Works on a copy, so that the RasterInfo added below doesn't end up in the arguments of the
    // command.
    const Ref<IPropertySet> attributes = copyOfValues(args.object<IPropertySet>("Attributes").get());
    if (inImageSpace) setProperty(attributes.get(), "RasterInfo", Variant(infoInSpace(finder.dataset, raster.get())));
    CopyRows(rowsIn(rows).get(), attributes.get(), table.get());
    return S_OK;
}
CommandHandler finding{"GenerateTable", &generateTable,
                       "Raster Extent Width:number Height:number [ImageSpace:flag Table Attributes]"};

}  // namespace
}  // namespace vexa

/*
 * Finds the row of an image and reads or writes the record in its raster field. A place comes from
 * an open row or from a search in a catalog file, or is filled in by its user. The other steps go
 * through row(), which opens the table on first use and leaves it in `rows` for the calls after
 * it.
 */
#include "platform/mosaic/item_place.h"

#include <vexa/dataset.h>
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/image_footprint.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/tables/objects.h"
#include "platform/tables/raster_field.h"

namespace vexa {

ItemPlace ItemPlace::of(IRow* row) {
    ItemPlace place;
    check(row->get_OID(&place.id));
    check(row->get_Table(place.rows.out()));
    const auto dataset = place.rows.query<IDataset>();
    Ref<IWorkspace> home;
    Bstr path, name;
    // A table outside a workspace still gives a usable place: id and rows are set, while the empty
    // catalog makes path() empty.
    if (!dataset || dataset->get_Workspace(home.out()) != S_OK || !home) return place;
    check(home->get_PathName(path.out()));
    check(dataset->get_Name(name.out()));
    if (!path.str().empty()) {
        place.catalog = path.str();
        place.table = name.str();
    }
    return place;
}

ItemPlace ItemPlace::find(const std::string& catalog, const std::string& condition) {
    const MosaicStore store = MosaicStore::open(catalog);
    const Table rows = store.catalog();
    const std::vector<int64_t> ids = rows.idsOf({.where = condition});
    if (ids.empty()) fail(E_FAIL, "There is no image in " + catalog + " with " + condition + ".");
    return {catalog, rows.name(), ids.front(), newTable(rows)};
}

std::string ItemPlace::path() const {
    // An empty table or "City_CAT" gives a path, "Roads" gives none, since the path names only the
    // catalog and the id.
    const bool isElsewhere = !table.empty() && !table.ends_with("_CAT");  // a name may omit the catalog's own table
    return catalog.empty() || isElsewhere ? "" : catalog + "/Raster.OBJECTID=" + std::to_string(id);
}

Ref<IRow> ItemPlace::row() {
    if (id == 0) fail(E_PENDING, "The image's row isn't stored yet.");
    // Only a place without an open table needs the catalog's path.
    if (!rows) {
        if (catalog.empty()) fail(E_FAIL, "The catalog of this image can't be found any more.");
        const MosaicStore store = MosaicStore::open(catalog);
        rows = newTable(table.empty() ? store.catalog() : store.database().table(table));
    }
    Ref<IRow> row;
    check(rows->GetRow(id, row.out()));
    return row;
}

ItemRecord ItemPlace::record() {
    // Has to come first: it sets `rows`, which the next lines use without a test.
    const Ref<IRow> row = this->row();
    int32_t field = -1;
    Variant value;
    check(rows.query<IRasterCatalog>()->get_RasterFieldIndex(&field));
    check(row->get_Value(field, value.out()));
    const auto kept = value.object<IKeptInRow>();
    if (!kept) fail(E_FAIL, "Row " + std::to_string(id) + " has no image any more.");
    ItemRecord record = ItemRecord::unpack(kept->bytes());
    // Adapts the paths to a catalog that was moved, in this copy alone; the row changes only
    // through store().
    record.findFrom(catalog);
    return record;
}

void ItemPlace::store(const ItemRecord& record, bool isMoved) {
    const Ref<IRow> row = this->row();
    int32_t field = -1;
    check(rows.query<IRasterCatalog>()->get_RasterFieldIndex(&field));
    const auto value = create<IKeptInRow>(classes::RasterValue);
    value->read(nullptr, field, record.pack());
    check(row->put_Value(field, Variant(value)));
    // Tables without shapes have no footprint to update. The footprint is computed in the table's
    // spatial reference, which may differ from the image's.
    if (const auto feature = row.query<IFeature>(); feature && isMoved) {
        Ref<ISpatialReference> reference;
        check(rows.query<IGeoDataset>()->get_SpatialReference(reference.out()));
        check(feature->putref_Shape(newGeometry(footprintOf(record, systemOf(reference.get())).shape).get()));
    }
    // Writes the record and the footprint together; until here only the row in memory has changed.
    check(row->Store());
}

}  // namespace vexa

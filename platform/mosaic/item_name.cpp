// The name of an image in a catalog. It contains the image's record, so that another thread or process can open the
// image without the catalog's database, which belongs to the thread that opened it.
#include <vexa/mosaic.h>

#include "platform/core/path.h"
#include "platform/core/persisted.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_store/path_tests.h"

namespace vexa {
namespace {

// Keeps two ways to the image: the packed record, which is enough to describe it without the
// catalog, and the catalog, table and id, from which ItemPlace gets the row. Only State is
// persisted. A name restored from text therefore has no open table, and the methods that need the
// row open the catalog again.
class MosaicItemName final
    : public Object<MosaicItemName, IDatasetName, IName, IItemName, PersistedInText<MosaicItemName>> {
public:
    static constexpr Guid clsid = classes::MosaicItemName;
    static constexpr auto className = "MosaicItemName";
    static constexpr Versions versions{1};
    struct State {
        std::string catalog, table, category = "Raster Dataset";
        int64_t id = 0;
        std::vector<uint8_t> record;  // packed; empty: it is read from the catalog
        void fields(auto& a) {
            a("Catalog", catalog);
            a("Table", table);
            a("Category", category);
            a("ID", id);
            a("Record", record);
        }
    };
    State state;
    Ref<ITable> rows;  // set on the thread that made the name

    // IItemName
    HRESULT put_ID(int64_t id) override {
        // The record describes the row of the old id. Without it, record() reads the new row from
        // the catalog. Setting the same id again keeps the record.
        if (id != state.id) state.record.clear();
        return state.id = id, S_OK;
    }
    HRESULT get_ID(int64_t* id) override { return give(id, state.id); }
    HRESULT get_ItemName(BSTR* name) override {
        if (!name) return E_POINTER;
        return guarded([&] {
            ItemPlace place = this->place();
            const Ref<IRow> row = place.row();
            int32_t field = -1;
            check(place.rows->FindField(Bstr("Name"), &field));
            Variant text;
            if (field >= 0) check(row->get_Value(field, text.out()));
            // A table without a "Name" field, or a row with an empty one, gives the file's name:
            // "tiles/north.tif" becomes "north".
            return give(name, text.empty() ? stemOf(record().raster.path) : text.text());
        });
    }
    HRESULT get_Row(IRow** row) override {
        if (!row) return E_POINTER;
        return guarded([&] { return give(row, place().row()); });
    }
    HRESULT get_Table(ITable** table) override {
        if (!table) return E_POINTER;
        return guarded([&] {
            ItemPlace place = this->place();
            // Called for its effect: it opens the table into place.rows if this name has none, and
            // fails if the row can't be read.
            place.row();
            return give(table, place.rows);
        });
    }

    // IDatasetName, IName
    HRESULT get_Name(BSTR* name) override { return give(name, "Raster.OBJECTID=" + std::to_string(state.id)); }
    HRESULT put_Name(BSTR name) override {
        // The name is relative to the catalog, so the catalog has to be set first:
        // "/data/City.qmd" and "Raster.OBJECTID=7" make "/data/City.qmd/Raster.OBJECTID=7".
        return guarded([&] { take(joinPath(state.catalog, bstrToUtf8(name))); });
    }
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetRaster); }
    PROPERTY(BSTR, Category, state.category);
    HRESULT get_WorkspaceName(IWorkspaceName** name) override {
        return guarded([&] {
            const auto made = create<IWorkspaceName>(classes::WorkspaceName);
            check(made->put_PathName(Bstr(state.catalog)));
            return give(name, made);
        });
    }
    HRESULT putref_WorkspaceName(IWorkspaceName* name) override {
        if (!name) return E_POINTER;
        return guarded([&] {
            Bstr path;
            check(name->get_PathName(path.out()));
            // Record, table and open rows belong to the old catalog and would show its image under
            // the new path. The id stays, so the name then means the row with that id in the new
            // catalog.
            if (path.str() != state.catalog) {
                state.record.clear();
                state.table.clear();
                rows = nullptr;
            }
            state.catalog = path.str();
        });
    }
    HRESULT get_SubsetNames(IEnumDatasetName** names) override { return give(names, Ref<IEnumDatasetName>()); }
    // Empty for a row of a table that isn't a catalog's own, because such a path couldn't tell
    // which table is meant.
    HRESULT get_NameString(BSTR* text) override { return give(text, place().path()); }
    HRESULT put_NameString(BSTR text) override {
        return guarded([&] { take(absolutePath(bstrToUtf8(text))); });
    }
    HRESULT Open(IUnknown** object) override {
        return guarded(object, [&] { return give(object, newItemDataset(record(), place())); });
    }

private:
    // Returns a copy. A table that ItemPlace::row() opens stays in that copy, so a name without
    // `rows` opens the catalog anew for each call.
    ItemPlace place() const { return {state.catalog, state.table, state.id, rows}; }
    ItemRecord record() const {
        if (!state.record.empty()) {
            ItemRecord record = ItemRecord::unpack(state.record);
            record.findFrom(state.catalog);  // tells whether the image is missing beside it
            return record;
        }
        if (state.catalog.empty()) fail(E_PENDING, "The name says no image yet.");
        return MosaicStore::open(state.catalog).item(state.id);
    }
    void take(const std::string& path) {
        const auto parts = mosaicItemPath(path);
        if (!parts) fail(E_INVALIDARG, "An image is named like \"City.qmd/Raster.OBJECTID=7\", not " + path + ".");
        const ItemPlace found = ItemPlace::find(parts->catalog, parts->condition);
        // Reached only after the row was found, so a failed lookup leaves the name as it was. The
        // record stays empty and is read from the catalog when needed; the category is kept.
        state = {found.catalog, found.table, state.category, found.id, {}};
        rows = found.rows;
    }
};
REGISTER_CLASS(MosaicItemName);

}  // namespace

Ref<IName> newItemName(ItemRecord record, ItemPlace place) {
    const Ref<MosaicItemName> made = make<MosaicItemName>();
    // The record is packed now, so the name keeps describing the image as it was at this moment,
    // even if the row changes later.
    made->state = {place.catalog, place.table, made->state.category, place.id, record.pack()};
    made->rows = place.rows;
    return made;
}

}  // namespace vexa

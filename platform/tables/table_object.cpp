// The table object that hosts use.
#include <vexa/attribute_table.h>
#include <vexa/dataset.h>
#include <vexa/raster.h>

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/tables/row_objects.h"

namespace vexa {
namespace {

// One object plays several parts: table, feature class, raster attribute table and raster catalog.
// What a host can reach depends on the schema and name, as answer() decides. Its state is a
// RowHome that is shared and const, so a change of schema puts a new one in home_ rather than
// editing the one already passed to rows and cursors.
class TableObject final
    : public Object<TableObject, IFeatureClass, IObjectClass, IRasterTable, IDataset, IGeoDataset, IRasterCatalog> {
public:
    static constexpr Guid clsid{"2D6CB9CC-C6A0-437F-A431-9C9B7FDC4862"};
    static constexpr auto className = "Table";
    TableObject(const Table& table, const Ref<IFeatureWorkspace>& workspace)
        : home_(std::make_shared<RowHome>(table, workspace)) {}

    HRESULT FindField(BSTR name, int32_t* index) override {
        // Goes through table(), so the index also counts fields that other objects have added
        // since.
        return guarded([&] { return give(index, fieldIndex(table().schema(), bstrToUtf8(name))); });
    }
    HRESULT get_Fields(IFields** fields) override {
        return guarded([&] { return give(fields, newFields(table().schema())); });
    }
    HRESULT get_OIDFieldName(BSTR* name) override { return give(name, home_->table.schema().idName); }
    HRESULT AddField(IField* field) override {
        if (!field) return E_POINTER;
        return guarded([&] {
            // The field passes through a temporary Fields object because schemaOf, which turns a
            // host's field into a stored one, takes a whole set.
            const auto one = create<IFieldsEdit>(classes::Fields);
            check(one->AddField(field));
            const TableSchema added = schemaOf(one.get());
            // schemaOf files an id under idName and a shape under the shape members. Neither lands
            // in fields, so both are refused here.
            if (added.fields.empty()) fail(E_INVALIDARG, "The field holds no plain values, so it can't be added.");
            // A copy is changed, as the table inside a RowHome is const. The new RowHome then
            // carries the added field, with the same workspace as before.
            Table target = table();
            target.addField(added.fields.front());
            home_ = std::make_shared<RowHome>(target, home_->workspace);
            target.database().keep();
        });
    }
    HRESULT AddIndex(BSTR field) override {
        // Needs a temporary copy, as table() lends only a const reference.
        return guarded([&] { Table(table()).addIndex(bstrToUtf8(field)); });
    }
    HRESULT CreateRowBuffer(IRow** row) override {
        return guarded([&] { return give(row, make<RowObject>(rowHome())); });
    }
    HRESULT GetRow(int64_t id, IRow** row) override {
        return guarded(row, [&] {
            Cursor rows = table().rows({id});
            const Ref<RowObject> made = make<RowObject>(rowHome());
            // The cursor covers one id, so a false result from fill means that no such row exists.
            // That is an error here, not an empty answer.
            if (!made->fill(rows))
                fail(E_FAIL, "There is no row " + std::to_string(id) + " in " + table().name() + ".");
            return give(row, made);
        });
    }
    HRESULT GetRows(VARIANT ids, ICursor** cursor) override {
        return guarded(
            [&] { return give(cursor, newCursor(rowHome(), table().rows(Variant(ids).list<int64_t>()), false)); });
    }
    HRESULT RowCount(IQueryFilter* filter, int64_t* count) override {
        return guarded([&] {
            // Holding the RowHome in a local keeps the schema that reads the filter and the table
            // that is counted together.
            const std::shared_ptr<const RowHome> home = rowHome();
            return give(count, home->table.count(queryOf(filter, home->table.schema())));
        });
    }
    HRESULT Search(IQueryFilter* filter, ICursor** cursor) override {
        return guarded([&] {
            std::shared_ptr<const RowHome> home = rowHome();
            Ref<ISpatialReference> output;
            if (filter) check(filter->get_OutputSpatialReference(Bstr(home->table.schema().shapeName), output.out()));
            // A filter may ask for shapes in another spatial reference. Such a search gets a
            // RowHome of its own, and home_ stays as it is, so later calls still use the table's
            // own reference.
            if (output) home = std::make_shared<RowHome>(home->table, home->workspace, output);
            return give(cursor, newCursor(home, home->table.search(queryOf(filter, home->table.schema())), false));
        });
    }
    HRESULT Update(IQueryFilter* filter, ICursor** cursor) override {
        return guarded([&] {
            const std::shared_ptr<const RowHome> home = rowHome();
            // No output reference is taken from the filter here, unlike in Search, so the rows
            // come with the table's own RowHome. The final true marks a cursor for changes; Search
            // and GetRows pass false.
            return give(cursor, newCursor(home, home->table.search(queryOf(filter, home->table.schema())), true));
        });
    }
    HRESULT Insert(ICursor** cursor) override {
        // The empty id list leaves nothing to read, so the cursor serves for inserting only.
        return guarded([&] { return give(cursor, newCursor(rowHome(), table().rows({}), true)); });
    }
    HRESULT UpdateSearchedRows(IQueryFilter* filter, IRow* values) override {
        if (!values) return E_POINTER;
        return guarded([&] {
            const auto rowObject = implementation<RowObject>(values);
            if (!rowObject) fail(E_INVALIDARG, "The row belongs to another table.");
            Table target = table();
            // The commit below is reached only when each update has succeeded, so the matching
            // rows change together.
            Transaction transaction(target.database());
            rowObject->checkTable(target);
            Row row = rowObject->row();
            const std::vector<int> places = rowObject->putPlaces();
            // The ids are gathered once, before the first update. A filter on A = 1 therefore
            // still reaches each match although the updates set A to 2. The same values and places
            // serve for each row, and only the id differs.
            for (const int64_t id : target.idsOf(queryOf(filter, target.schema()))) {
                row.id = id;
                target.update(row, places);
            }
            transaction.commit();
            target.database().keep();
        });
    }
    HRESULT DeleteSearchedRows(IQueryFilter* filter) override {
        return guarded([&] {
            Table target = table();
            target.remove(queryOf(filter, target.schema()));
            target.database().keep();
        });
    }
    HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) override {
        return guarded([&] {
            const auto made = create<ISelectionSetInit>(classes::SelectionSet);
            check(made->Init(this, filter));
            return give(selection, made.query<ISelectionSet>());
        });
    }

    HRESULT get_ShapeType(vexaGeometryType* type) override {
        if (!type) return E_POINTER;
        return guarded([&] {
            Ref<IField> field;
            Ref<IGeometryDef> definition;
            // Field 0 is the id, so the shape is field 1. This relies on answer() refusing
            // IFeatureClass where the table has no shapes.
            check(newFields(table().schema())->get_Field(1, field.out()));
            check(field->get_GeometryDef(definition.out()));
            return definition->get_GeometryType(type);
        });
    }
    HRESULT get_ShapeFieldName(BSTR* name) override { return give(name, home_->table.schema().shapeName); }

    HRESULT get_SpatialReference(ISpatialReference** reference) override { return give(reference, home_->reference); }
    HRESULT get_Extent(IEnvelope** extent) override {
        return guarded([&] {
            const std::shared_ptr<const RowHome> home = rowHome();
            return give(extent, newEnvelope(home->table.extent(), home->reference.get()));
        });
    }

    HRESULT get_RasterFieldName(BSTR* name) override {
        const TableSchema& schema = home_->table.schema();
        // A negative place would become a huge index in this cast. answer() prevents that by
        // giving out IRasterCatalog only if findRaster isn't negative.
        return give(name, schema.fields[static_cast<size_t>(schema.findRaster())].name);
    }
    HRESULT get_RasterFieldIndex(int32_t* index) override {
        return give(index, rasterFieldIndex(home_->table.schema()));
    }
    HRESULT GetRasterDataset(int64_t id, IRasterDataset** dataset) override {
        return guarded(dataset, [&] {
            Ref<IRow> row;
            check(GetRow(id, row.out()));
            return row.query<IRasterCatalogItem>()->get_RasterDataset(dataset);
        });
    }

    HRESULT get_ValueMapping(int32_t* mapping) override { return give(mapping, 1); }
    HRESULT get_ValueFieldIndex(int32_t* index) override {
        // A negative valueField_ means that the host has chosen none, and the field named Value is
        // looked up instead. Putting a negative index brings that lookup back.
        return valueField_ < 0 ? FindField(Bstr("Value"), index) : give(index, valueField_);
    }
    HRESULT put_ValueFieldIndex(int32_t index) override { return valueField_ = index, S_OK; }

    HRESULT get_Name(BSTR* name) override { return give(name, home_->table.name()); }
    HRESULT get_FullName(IName** name) override {
        return guarded([&] { return give(name, newTableName(this)); });
    }
    HRESULT get_DisplayName(BSTR* name) override { return get_Name(name); }
    HRESULT put_DisplayName(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Type(vexaDatasetType* type) override {
        return give(type, hasShapes() ? DatasetFeatureClass : DatasetTable);
    }
    HRESULT get_Category(BSTR* category) override {
        // Shapes are tested first, so a table with shapes counts as a feature class even if its
        // name ends in .vat.
        return give(category, hasShapes() ? "Feature Class" : isValueTable() ? "Raster VAT" : "Table");
    }
    HRESULT get_Subsets(IEnumDataset** subsets) override { return give(subsets, Ref<IEnumDataset>()); }
    HRESULT get_Workspace(IWorkspace** workspace) override {
        return guarded([&] { return give(workspace, home().query<IWorkspace>()); });
    }
    HRESULT get_PropertySet(IPropertySet** properties) override { return give(properties, Ref<IPropertySet>()); }
    HRESULT CanCopy(VARIANT_BOOL* can) override { return give(can, true); }
    HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) override {
        return guarded(copy, [&] {
            const auto workspace = queryAs<IFeatureWorkspace>(target);
            if (!workspace) fail(E_INVALIDARG, "The workspace holds no tables.");
            Ref<ITable> copiedTable;
            // Stays outside the try block: if the creation fails, the clean-up must not run, as it
            // deletes by name whatever table bears it.
            check(workspace->CreateTable(name, newFields(table().schema()).get(), copiedTable.out()));
            try {
                Ref<ICursor> rows;
                check(Search(nullptr, rows.out()));
                CopyRows(rows.get(), nullptr, copiedTable.get());
            } catch (...) {
                // Drops the reference to the new table before that table is deleted. The cursor is
                // gone by then, as it was local to the try block.
                copiedTable = nullptr;
                (void)workspace->DeleteTable(name);  // reports the first error, not that of the clean-up
                throw;
            }
            return give(copy, copiedTable.query<IDataset>());
        });
    }
    HRESULT CanDelete(VARIANT_BOOL* can) override { return give(can, true); }
    HRESULT Delete() override {
        return guarded([&] { return home()->DeleteTable(Bstr(table().name())); });
    }
    HRESULT CanRename(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }

    // The reference points into the current home_, which a later call may replace. Take a copy, or
    // hold the RowHome, to keep a table across calls.
    const Table& table() { return rowHome()->table; }

protected:
    void* answer(const Guid& id) override {
        // Interfaces that this table can't serve are refused before the general lookup. Several
        // methods above count on these tests and don't repeat them.
        if ((id == IFeatureClass::iid || id == IGeoDataset::iid) && !hasShapes()) return nullptr;
        if (id == IRasterCatalog::iid && home_->table.schema().findRaster() < 0) return nullptr;
        if (id == IRasterTable::iid && !isValueTable()) return nullptr;
        return Object::answer(id);
    }

private:
    bool hasShapes() const { return home_->table.schema().shape != ShapeKind::none; }
    bool isValueTable() const { return home_->table.name().ends_with(".vat"); }  // the attribute table of a raster band
    // Other objects may have added fields to the table since.
    const std::shared_ptr<const RowHome>& rowHome() {
        if (!home_->table.isCurrent()) {
            // Refreshes a copy and wraps it in a new RowHome, so holders of the old one keep the
            // schema they started with. The workspace is carried over.
            Table now = home_->table;
            now.refresh();
            home_ = std::make_shared<RowHome>(now, home_->workspace);
        }
        return home_;
    }
    // The same workspace object each time, as it knows which transactions are active.
    const Ref<IFeatureWorkspace>& home() {
        // A table made without a workspace gets one on first need. It is stored in home_, so that
        // the next call finds the same object.
        if (!home_->workspace) home_ = std::make_shared<RowHome>(table(), newWorkspace(table().database()));
        return home_->workspace;
    }
    std::shared_ptr<const RowHome> home_;
    int32_t valueField_ = -1;  // chosen by the host
};

}  // namespace

Ref<ITable> newTable(const Table& table, const Ref<IFeatureWorkspace>& workspace) {
    return make<TableObject>(table, workspace);
}
Table tableBehind(IUnknown* object) {
    const auto known = implementation<TableObject>(object);
    if (!known) fail(E_INVALIDARG, "This is no table of a workspace.");
    // Returns a copy, brought up to date by table(), so it outlives later changes of home_.
    return known->table();
}

}  // namespace vexa

/*
 * Wraps the native database, table and cursor types in COM objects for hosts. The factory opens a
 * database as a workspace, the workspace hands out tables, and tables hand out rows, selections
 * and cursors. Schemas cross over through fieldsOf and schemaOf, single values through variantOf
 * and valueOf. Hosts count the id as field 0, then the shape if there is one, then the plain
 * fields, while stored rows number only the plain ones. Changes made through a cursor wait for
 * Flush, and a workspace keeps its open transactions as a stack.
 */
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/tables/dbf.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {
namespace {

// Read in both directions: schemaOf goes from geometry type to kind, fieldsOf and get_ShapeType
// from kind to type. fieldsOf relies on finding an entry for each kind except none, so a new
// ShapeKind needs one here.
constexpr std::pair<vexaGeometryType, ShapeKind> shapeKinds[] = {{GeometryPoint, ShapeKind::point}, {GeometryMultipoint, ShapeKind::multipoint},
                                                                 {GeometryPolyline, ShapeKind::line}, {GeometryPolygon, ShapeKind::polygon}};

// The plain data of one field, held by FieldObject and by the list in FieldsObject, so a field
// moves between them by copying this struct. The names in fields() label the persisted values and
// must stay the same for stored text to be readable.
struct FieldState {
    std::string name;
    vexaFieldType type = FieldString;
    int32_t length = 0;
    bool nullable = true, hasZ = false;
    // Geometry, reference and hasZ count only for a field of type FieldGeometry; plainField leaves
    // them out.
    vexaGeometryType geometry = GeometryPolygon;
    Ref<ISpatialReference> reference;
    void fields(auto& a) {
        a("Name", name);
        a("FieldType", type);
        a("Length", length);
        a("IsNullable", nullable);
        a("HasZ", hasZ);
        a("GeometryType", geometry);
        a("SpatialReference", reference, {.shared = true});
    }
};

// Setters take their values one at a time and in any order, without comparing them with each
// other. Whether a geometry type can be stored is decided later, in schemaOf.
class FieldObject final : public Object<FieldObject, IField, PersistedInText<FieldObject>> {
public:
    static constexpr Guid clsid = classes::Field;
    static constexpr auto className = "Field";
    static constexpr Versions versions{1};
    using State = FieldState;
    State state;

    HRESULT get_Name(BSTR* name) override { return give(name, state.name); }
    HRESULT put_Name(BSTR name) override {
        return guarded([&] { state.name = bstrToUtf8(name); });
    }
    HRESULT get_Type(vexaFieldType* type) override { return type ? (*type = state.type, S_OK) : E_POINTER; }
    HRESULT put_Type(vexaFieldType type) override { return state.type = type, S_OK; }
    HRESULT get_Length(int32_t* length) override { return give(length, state.length); }
    HRESULT put_Length(int32_t length) override { return length < 0 ? E_INVALIDARG : (state.length = length, S_OK); }
    HRESULT get_IsNullable(VARIANT_BOOL* nullable) override { return give(nullable, state.nullable); }
    // Any value but 0 counts as true, not just VARIANT_TRUE, which is -1.
    HRESULT put_IsNullable(VARIANT_BOOL nullable) override { return state.nullable = nullable != 0, S_OK; }
    HRESULT get_GeometryType(vexaGeometryType* type) override { return type ? (*type = state.geometry, S_OK) : E_POINTER; }
    HRESULT put_GeometryType(vexaGeometryType type) override { return state.geometry = type, S_OK; }
    HRESULT get_HasZ(VARIANT_BOOL* hasZ) override { return give(hasZ, state.hasZ); }
    HRESULT put_HasZ(VARIANT_BOOL hasZ) override { return state.hasZ = hasZ != 0, S_OK; }
    HRESULT get_SpatialReference(ISpatialReference** reference) override { return give(reference, state.reference); }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override { return state.reference = Ref(reference), S_OK; }
};
REGISTER_CLASS(FieldObject);

// Holds its fields by value. AddField copies the state in and get_Field copies it out, so changing
// a field object before or after doesn't alter the list; a changed field has to be added to a new
// list.
class FieldsObject final : public Object<FieldsObject, IFields, PersistedInText<FieldsObject>> {
public:
    static constexpr Guid clsid = classes::Fields;
    static constexpr auto className = "Fields";
    static constexpr Versions versions{1};
    struct State {
        std::vector<FieldState> all;
        void fields(auto& a) { a("Fields", all); }
    };
    State state;

    HRESULT get_FieldCount(int32_t* count) override { return give(count, state.all.size()); }
    HRESULT get_Field(int32_t index, IField** field) override {
        if (index < 0 || static_cast<size_t>(index) >= state.all.size()) return E_INVALIDARG;
        return guarded([&] {
            const Ref<FieldObject> made = make<FieldObject>();
            made->state = state.all[static_cast<size_t>(index)];
            return give(field, made);
        });
    }
    HRESULT FindField(BSTR name, int32_t* index) override {
        return guarded([&] { return give(index, find(bstrToUtf8(name))); });
    }
    HRESULT AddField(IField* field) override {
        const auto behind = implementation<FieldObject>(field);
        // Only FieldObject has a state to copy, so a field of another implementation is an invalid
        // argument, while null is a pointer error.
        if (!behind) return field ? E_INVALIDARG : E_POINTER;
        return guarded([&] { state.all.push_back(behind->state); });
    }
    // Gives the first match, ignoring case, or -1. On a list from fieldsOf the result is an index
    // as hosts count, ready for RowObject::get_Value.
    int32_t find(std::string_view name) const {
        for (size_t i = 0; i < state.all.size(); ++i)
            if (equalNoCase(state.all[i].name, name)) return static_cast<int32_t>(i);
        return -1;
    }
};
REGISTER_CLASS(FieldsObject);

// The fields as hosts count them: the id, the shape where there is one, then the others.
Ref<FieldsObject> fieldsOf(const TableSchema& schema) {
    const Ref<FieldsObject> fields = make<FieldsObject>();
    // With a shape and plain fields A and B the result is id 0, shape 1, A 2, B 3; without a shape
    // A is 1 and B is 2. RowObject::at undoes this count, so the two must change together.
    fields->state.all.push_back({.name = schema.idName, .type = FieldOID, .nullable = false});
    if (schema.shape != ShapeKind::none) {
        const auto* type = std::find_if(std::begin(shapeKinds), std::end(shapeKinds), [&](const auto& k) { return k.second == schema.shape; });
        fields->state.all.push_back({.name = schema.shapeName, .type = FieldGeometry, .hasZ = schema.hasZ, .geometry = type->first, .reference = newReference(schema.reference)});
    }
    for (const Field& field : schema.fields)
        fields->state.all.push_back({.name = field.name, .type = static_cast<vexaFieldType>(field.type), .length = field.length, .nullable = field.nullable});
    return fields;
}

// The cast, like the opposite one in fieldsOf, needs both enumerations to use the same numbers for
// the plain types.
Field plainField(const FieldState& field) { return {field.name, static_cast<FieldType>(field.type), field.length, field.nullable}; }

// The reverse of fieldsOf. Fields are told apart by type and not by place, so the id and the shape
// may stand anywhere in the list, and the plain ones keep their order. Without an id field the
// schema keeps its default idName.
TableSchema schemaOf(IFields* fields) {
    const auto behind = implementation<FieldsObject>(fields);
    if (!behind) fail(fields ? E_INVALIDARG : E_POINTER, "A table needs fields.");
    TableSchema schema;
    for (const FieldState& field : behind->state.all) {
        if (field.type == FieldOID) {
            schema.idName = field.name;
        } else if (field.type == FieldGeometry) {
            for (const auto& [type, kind] : shapeKinds)
                if (type == field.geometry) schema.shape = kind;
            // A geometry type that shapeKinds doesn't list sets no kind, and none would mean a
            // table without shapes, so it is refused.
            if (schema.shape == ShapeKind::none) fail(E_INVALIDARG, "A table can't hold shapes of this kind.");
            schema.shapeName = field.name;
            schema.hasZ = field.hasZ;
            schema.reference = systemOf(field.reference.get());
        } else {
            schema.fields.push_back(plainField(field));
        }
    }
    return schema;
}

// A row in memory together with the table it is stored through. Putting values changes only the
// memory; they reach the table by Store or by a cursor's UpdateRow or InsertRow. An id of 0 marks
// a row not stored yet. The cursor, the table and the sort fill the public row directly.
class RowObject final : public Object<RowObject, IFeature> {
public:
    static constexpr Guid clsid{"7A566981-C114-11D2-8A28-006097AFF44E"};
    static constexpr auto className = "Row";
    // Makes one slot for each plain field, so that values can be put into a new buffer by index
    // straight away.
    explicit RowObject(const Table& table) : table(table) { row.values.resize(table.schema().fields.size()); }
    static bool hides(const Guid&) { return false; }

    HRESULT get_Value(int32_t field, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        // detach passes the contents on to the caller, who then has to clear the VARIANT. Field 1
        // is the shape or the first plain field, depending on the table.
        return guarded([&] {
            if (field == 0) *value = Variant(row.id).detach();
            else if (isShape(field)) *value = Variant(shape()).detach();
            else *value = variantOf(at(field)).detach();
        });
    }
    HRESULT put_Value(int32_t field, VARIANT value) override {
        return guarded([&] {
            const Variant given(value);
            // The id comes from table.insert in Store and from nowhere else.
            if (field == 0) fail(E_INVALIDARG, "The id of a row can't be set.");
            // Uses putref_Shape, so a shape put by index meets the same checks as one set
            // directly.
            if (isShape(field)) check(putref_Shape(given.object<IGeometry>().get()));
            else at(field) = valueOf(given);
        });
    }
    HRESULT get_Fields(IFields** fields) override {
        return guarded([&] { return give(fields, fieldsOf(table.schema())); });
    }
    HRESULT get_OID(int64_t* id) override { return give(id, row.id); }
    HRESULT Store() override {
        return guarded([&] {
            // The new id is kept, so a second Store updates the same row and doesn't insert
            // another.
            if (row.id == 0) row.id = table.insert(row);
            else table.update(row);
        });
    }
    HRESULT Delete() override {
        return guarded([&] { table.remove(row.id); });
    }
    HRESULT get_Shape(IGeometry** out) override {
        return guarded([&] { return give(out, shape()); });
    }
    HRESULT putref_Shape(IGeometry* geometry) override {
        return guarded([&] {
            if (table.schema().shape == ShapeKind::none) fail(E_INVALIDARG, "The table " + table.name() + " holds no shapes.");
            Shape given = shapeIn(geometry, table.schema().reference);
            // An empty shape passes whatever its kind, which lets a host clear the shape. The row
            // is assigned only after this test, so a refused shape leaves the old one in place.
            if (!given.isEmpty() && given.kind != table.schema().shape) fail(E_INVALIDARG, "The table " + table.name() + " holds shapes of another kind.");
            row.shape = std::move(given);
        });
    }

    Table table;
    Row row;

protected:
    void* answer(const Guid& id) override {
        // Rows of a table without shapes refuse IFeature, so a host can tell the two apart by
        // asking for that interface.
        return id == IFeature::iid && table.schema().shape == ShapeKind::none ? nullptr : Object::answer(id);
    }

private:
    bool isShape(int32_t field) const { return field == 1 && table.schema().shape != ShapeKind::none; }
    Ref<IGeometry> shape() const { return newGeometry(row.shape, newReference(table.schema().reference).get()); }
    Value& at(int32_t field) {
        // Takes off 1 for the id and 1 more for a shape: field 3 is value 1 in a table with shapes
        // and value 2 in one without. The id and the shape themselves come out negative and are
        // refused below, so callers deal with them first.
        const int32_t index = field - 1 - (table.schema().shape != ShapeKind::none);
        if (index < 0 || static_cast<size_t>(index) >= row.values.size()) fail(E_INVALIDARG, "There is no field " + std::to_string(field) + ".");
        return row.values[static_cast<size_t>(index)];
    }
};

// Reads rows through cursor_ and writes through table_. One transaction gathers the changes; it
// starts with the first change and ends with Flush, after which the next change starts another. A
// cursor made without a database only reads.
class CursorObject final : public Object<CursorObject, ICursor> {
public:
    // Changes wait in a transaction of their own until they are flushed.
    CursorObject(const Table& table, Cursor cursor, const Database* changes) : table_(table), cursor_(std::move(cursor)) {
        // Copies the database, so the pointer is needed only during construction; callers pass the
        // address of a local.
        if (changes) base_ = *changes;
    }

    HRESULT get_Fields(IFields** fields) override {
        return guarded([&] { return give(fields, fieldsOf(table_.schema())); });
    }
    HRESULT FindField(BSTR name, int32_t* index) override {
        return guarded([&] { return give(index, fieldsOf(table_.schema())->find(bstrToUtf8(name))); });
    }
    HRESULT NextRow(IRow** row) override {
        if (!row) return E_POINTER;
        *row = nullptr;
        return guarded([&] {
            // Each call makes a new row object, so rows handed out earlier keep their values. At
            // the end the caller gets S_FALSE and a null row.
            const Ref<RowObject> made = make<RowObject>(table_);
            if (!cursor_.next(made->row)) return S_FALSE;
            // Remembered for DeleteRow. Reaching the end doesn't reset it, so the last row read
            // can still be deleted then.
            last_ = made->row.id;
            return give(row, made);
        });
    }
    HRESULT UpdateRow(IRow* row) override {
        // The row is found by its own id, so it needn't be the one read last.
        return change(row, [&](RowObject& given) { table_.update(given.row); });
    }
    HRESULT DeleteRow() override {
        return guarded([&] {
            // Tested before begin(), so a call that comes too early opens no transaction.
            if (last_ == 0) fail(E_UNEXPECTED, "There is no row to delete yet.");
            begin();
            table_.remove(last_);
        });
    }
    HRESULT InsertRow(IRow* row, int64_t* id) override {
        return change(row, [&](RowObject& given) {
            // Inserts a copy with the id cleared. One buffer can thus be inserted many times, and
            // a row that was read from a table becomes a new one. The caller's row keeps its id;
            // the new id goes out through the optional argument.
            Row fresh = given.row;
            fresh.id = 0;
            const int64_t made = table_.insert(fresh);
            if (id) *id = made;
        });
    }
    HRESULT Flush() override {
        return guarded([&] {
            // If the commit throws, the reset is skipped and the transaction stays open. Without
            // any change there is nothing to commit, and the call succeeds.
            if (open_) open_->commit();
            open_.reset();
        });
    }

private:
    void begin() {
        // base_ is set only for cursors meant for changes, so its absence is what makes a cursor
        // read-only.
        if (!base_) fail(E_ACCESSDENIED, "A search cursor only reads.");
        if (!open_) open_ = std::make_unique<Transaction>(*base_);
    }
    template<class Change>
    HRESULT change(IRow* row, Change&& work) {
        // The common path of UpdateRow and InsertRow. The row is checked first, so a null or
        // foreign one is turned away before a transaction starts.
        const auto given = implementation<RowObject>(row);
        if (!given) return row ? E_INVALIDARG : E_POINTER;
        return guarded([&] {
            begin();
            work(*given);
        });
    }

    Table table_;
    Cursor cursor_;
    std::optional<Database> base_;
    // Declared after base_ so that it is destroyed first. A cursor released without Flush lets its
    // transaction go without a commit.
    std::unique_ptr<Transaction> open_;
    int64_t last_ = 0;
};

// A table and a set of ids chosen from it. The ids are fixed when it is made, except for what Add
// or the set from get_IDs brings in. Search and Select both narrow the filter to these ids through
// within().
class SelectionSet final : public Object<SelectionSet, ISelectionSet> {
public:
    SelectionSet(const Table& table, std::vector<int64_t> ids) : table_(table), ids_(newFIDSet(std::move(ids))) {}
    HRESULT get_Target(ITable** table) override {
        return guarded([&] { return give(table, newTable(table_)); });
    }
    HRESULT get_Count(int64_t* count) override { return ids_->get_Count(count); }
    HRESULT get_IDs(IFIDSet** ids) override { return give(ids, ids_); }
    HRESULT Add(int64_t id) override { return ids_->Add(id); }
    HRESULT Search(IQueryFilter* filter, ICursor** cursor) override {
        return guarded([&] { return give(cursor, make<CursorObject>(table_, table_.search(within(filter)), nullptr)); });
    }
    HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) override {
        return guarded([&] {
            std::vector<int64_t> ids;
            Cursor rows = table_.search(within(filter));
            // Only the ids are kept, so the new selection stands apart from this one and later
            // additions to either don't show in the other.
            for (Row row; rows.next(row);) ids.push_back(row.id);
            return give(selection, make<SelectionSet>(table_, std::move(ids)));
        });
    }

private:
    Query within(IQueryFilter* filter) const {
        Query query = queryOf(filter, table_.schema());
        std::vector<int64_t> own = idsOf(ids_.get());
        // If the filter lists ids too, only those in both lists stay: own ids 1, 2, 3 and a filter
        // with 2, 3, 4 leave 2, 3. Each own id is looked up in the whole list, so the cost grows
        // with the product of both lengths.
        if (query.ids) std::erase_if(own, [&](int64_t id) { return std::find(query.ids->begin(), query.ids->end(), id) == query.ids->end(); });
        // The list is set even if it is empty, as an absent list would put no limit on the ids.
        // The filter's other conditions stay in the query.
        query.ids = std::move(own);
        return query;
    }
    Table table_;
    Ref<IFIDSet> ids_;
};

// Puts a native table behind the host's interface. The schema is read from the table on each call
// and not kept separately, so an added field shows in the next one. Rows, cursors and selections
// get a Table of their own from here.
class TableObject final : public Object<TableObject, IFeatureClass> {
public:
    static constexpr Guid clsid{"2D6CB9CC-C6A0-437F-A431-9C9B7FDC4862"};
    static constexpr auto className = "Table";
    explicit TableObject(const Table& table) : table(table) {}

    HRESULT get_Name(BSTR* name) override { return give(name, table.name()); }
    HRESULT get_Fields(IFields** fields) override {
        return guarded([&] { return give(fields, fieldsOf(table.schema())); });
    }
    HRESULT FindField(BSTR name, int32_t* index) override {
        return guarded([&] { return give(index, fieldsOf(table.schema())->find(bstrToUtf8(name))); });
    }
    HRESULT AddField(IField* field) override {
        const auto given = implementation<FieldObject>(field);
        if (!given) return field ? E_INVALIDARG : E_POINTER;
        return guarded([&] { table.addField(plainField(given->state)); });
    }
    HRESULT AddIndex(BSTR field) override {
        return guarded([&] { table.addIndex(bstrToUtf8(field)); });
    }
    HRESULT CreateRowBuffer(IRow** row) override {
        // Nothing is written yet. The buffer has no id until Store inserts it; InsertRow leaves
        // its id alone.
        return guarded([&] { return give(row, make<RowObject>(table)); });
    }
    HRESULT GetRow(int64_t id, IRow** row) override {
        return guarded([&] {
            const std::optional<Row> found = table.get(id);
            if (!found) fail(E_FAIL, "There is no row " + std::to_string(id) + " in " + table.name() + ".");
            const Ref<RowObject> made = make<RowObject>(table);
            made->row = *found;
            return give(row, made);
        });
    }
    HRESULT RowCount(IQueryFilter* filter, int64_t* count) override {
        return guarded([&] { return give(count, table.count(queryOf(filter, table.schema()))); });
    }
    HRESULT Search(IQueryFilter* filter, ICursor** cursor) override { return walk(filter, cursor, false); }
    HRESULT Update(IQueryFilter* filter, ICursor** cursor) override { return walk(filter, cursor, true); }
    HRESULT Insert(ICursor** cursor) override {
        return guarded([&] {
            const Database base = table.database();
            // Nothing is searched, so the cursor gets an empty Cursor, and the database is passed
            // to allow changes.
            return give(cursor, make<CursorObject>(table, Cursor(), &base));
        });
    }
    HRESULT DeleteSearchedRows(IQueryFilter* filter) override {
        return guarded([&] {
            // The commit comes only after the whole removal has returned, so an error partway
            // leaves it out.
            Transaction all(table.database());
            table.remove(queryOf(filter, table.schema()));
            all.commit();
        });
    }
    HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) override {
        // The filter is applied now and only the ids are kept, so rows that come to match later
        // don't join the selection.
        return guarded([&] { return give(selection, make<SelectionSet>(table, table.idsOf(queryOf(filter, table.schema())))); });
    }
    HRESULT get_ShapeType(vexaGeometryType* type) override {
        if (!type) return E_POINTER;
        *type = GeometryNull;
        // A table without shapes has a kind that isn't listed, so the type stays GeometryNull.
        for (const auto& [geometry, kind] : shapeKinds)
            if (kind == table.schema().shape) *type = geometry;
        return S_OK;
    }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return guarded([&] { return give(reference, newReference(table.schema().reference)); });
    }
    HRESULT get_Extent(IEnvelope** extent) override {
        return guarded([&] { return give(extent, newEnvelope(table.extent(), newReference(table.schema().reference).get())); });
    }

    Table table;

protected:
    void* answer(const Guid& id) override {
        // IFeatureClass is refused for a table without shapes, as RowObject refuses IFeature.
        return id == IFeatureClass::iid && table.schema().shape == ShapeKind::none ? nullptr : Object::answer(id);
    }

private:
    HRESULT walk(IQueryFilter* filter, ICursor** cursor, bool changes) {
        return guarded([&] {
            const Database base = table.database();
            // The database decides whether the cursor may write: Update passes it, Search passes
            // null. CursorObject copies it, so the address of this local is enough.
            return give(cursor, make<CursorObject>(table, table.search(queryOf(filter, table.schema())), changes ? &base : nullptr));
        });
    }
};

// Holds the database that its tables are made from, and the transactions that the host has started
// and not ended. Starts may be nested, and each commit or abort ends the innermost.
class Workspace final : public Object<Workspace, IFeatureWorkspace> {
public:
    explicit Workspace(const Database& base) : base_(base) {}
    HRESULT get_PathName(BSTR* path) override { return give(path, base_.path()); }
    HRESULT get_TableNames(IStringArray** names) override {
        return guarded([&] { return give(names, newStringArray(base_.tables())); });
    }
    HRESULT OpenTable(BSTR name, ITable** table) override {
        return guarded([&] { return give(table, newTable(base_.table(bstrToUtf8(name)))); });
    }
    HRESULT CreateTable(BSTR name, IFields* fields, ITable** table) override {
        return guarded([&] { return give(table, newTable(base_.createTable(bstrToUtf8(name), schemaOf(fields)))); });
    }
    HRESULT DeleteTable(BSTR name) override {
        return guarded([&] { base_.dropTable(bstrToUtf8(name)); });
    }
    HRESULT StartTransaction() override {
        return guarded([&] { open_.push_back(std::make_unique<Transaction>(base_)); });
    }
    HRESULT CommitTransaction() override { return end(true); }
    HRESULT AbortTransaction() override { return end(false); }

private:
    HRESULT end(bool keep) {
        return guarded([&] {
            if (open_.empty()) fail(E_UNEXPECTED, "There is no transaction to end.");
            // Taken off the stack before the commit, so even a failing commit ends this
            // transaction and the next call reaches the one outside it. To abort is simply to
            // destroy it without a commit.
            const auto last = std::move(open_.back());
            open_.pop_back();
            if (keep) last->commit();
        });
    }
    Database base_;
    // The innermost is last. Standing after base_, the list is destroyed before the database it
    // was made from.
    std::vector<std::unique_ptr<Transaction>> open_;
};

class TableWorkspaceFactory final : public Object<TableWorkspaceFactory, ITableWorkspaceFactory> {
public:
    static constexpr Guid clsid = classes::TableWorkspaceFactory;
    static constexpr auto className = "TableWorkspaceFactory";
    HRESULT Open(BSTR path, VARIANT_BOOL create, IFeatureWorkspace** workspace) override {
        return guarded([&] {
            const std::string name = bstrToUtf8(path);
            // An empty path gives a database in memory, whatever create says. For a real path
            // create selects between Database::create and Database::write.
            return give(workspace, newWorkspace(name.empty() ? Database::inMemory() : Database::open(name, create ? Database::create : Database::write)));
        });
    }
    HRESULT OpenDbf(BSTR path, ITable** table) override {
        return guarded([&] { return give(table, newTable(readDbf(bstrToUtf8(path)))); });
    }
    HRESULT SaveDbf(BSTR path, ITable* table) override {
        // tableOf refuses a table of another implementation, and as an argument it is evaluated
        // before writeDbf runs.
        return guarded([&] { writeDbf(bstrToUtf8(path), tableOf(table)); });
    }
};
REGISTER_CLASS(TableWorkspaceFactory);

// Sorts the ids of the matching rows by one or more fields. Set the table and the fields, then any
// directions, then call Sort before get_Rows. Only ids are kept, so get_Rows reads the rows
// afresh, while their order dates from the last Sort.
class TableSort final : public Object<TableSort, ITableSort> {
public:
    static constexpr Guid clsid = classes::TableSort;
    static constexpr auto className = "TableSort";
    HRESULT putref_Table(ITable* table) override { return table_ = Ref(table), S_OK; }
    HRESULT putref_QueryFilter(IQueryFilter* filter) override { return filter_ = Ref(filter), S_OK; }
    HRESULT put_Fields(BSTR names) override {
        return guarded([&] {
            // Starts a new list in which each key is ascending, so directions have to be put again
            // after each change of fields.
            keys_.clear();
            std::string text = bstrToUtf8(names);
            for (size_t at = 0; at <= text.size();) {
                const size_t end = std::min(text.find(',', at), text.size());
                const size_t first = text.find_first_not_of(' ', at), last = text.find_last_not_of(' ', end - 1);
                // Spaces around a name are cut and empty parts skipped: "A, ,B" gives the keys A
                // and B. For a blank part first lies at or beyond end, which also covers an empty
                // text.
                if (first < end) keys_.push_back({text.substr(first, last - first + 1)});
                at = end + 1;
            }
        });
    }
    HRESULT put_Ascending(BSTR field, VARIANT_BOOL ascending) override {
        // Looks only among the keys from put_Fields, so that call has to come first. The new
        // direction takes effect with the next Sort.
        for (Key& key : keys_)
            if (equalNoCase(key.name, bstrToUtf8(field))) return key.ascending = ascending != 0, S_OK;
        return E_INVALIDARG;
    }
    HRESULT putref_Compare(ITableSortCallBack* callBack) override { return callBack_ = Ref(callBack), S_OK; }
    HRESULT Sort() override {
        return guarded([&] {
            const Table table = tableOf(table_.get());
            const Ref<FieldsObject> fields = fieldsOf(table.schema());
            // The key values are read once for each row, so that comparing needs no further access
            // to the table.
            struct Line {
                int64_t id;
                std::vector<Variant> keys;
            };
            std::vector<Line> lines;
            Cursor rows = table.search(queryOf(filter_.get(), table.schema()));
            // One row object is refilled for each row, as only the id and the key values are kept.
            const Ref<RowObject> row = make<RowObject>(table);
            for (const Key& key : keys_)
                if (fields->find(key.name) < 0) fail(E_INVALIDARG, "There is no field " + key.name + " to sort by.");
            while (rows.next(row->row)) {
                Line line{row->row.id, {}};
                for (const Key& key : keys_) {
                    Variant value;
                    check(row->get_Value(fields->find(key.name), value.out()));
                    line.keys.push_back(std::move(value));
                }
                lines.push_back(std::move(line));
            }
            // The first key that differs decides. A descending key turns the test round instead of
            // reversing the result, so equal rows keep their search order either way. With A
            // ascending and B descending, (1, 7) comes before (1, 5).
            std::stable_sort(lines.begin(), lines.end(), [&](const Line& a, const Line& b) {
                for (size_t i = 0; i < keys_.size(); ++i)
                    if (const int order = compare(a.keys[i], b.keys[i], fields->find(keys_[i].name), i); order != 0) return keys_[i].ascending ? order < 0 : order > 0;
                return false;
            });
            // The old ids are replaced only after reading and comparing have succeeded, so a
            // failed Sort leaves the earlier result usable.
            ids_.clear();
            for (const Line& line : lines) ids_.push_back(line.id);
            sorted_ = true;
        });
    }
    HRESULT get_Rows(ICursor** rows) override {
        return guarded([&] {
            // The flag is needed because an empty ids_ can also be the proper result of a sort
            // that matched no rows.
            if (!sorted_) fail(E_PENDING, "Nothing is sorted yet.");
            const Table table = tableOf(table_.get());
            // The null in the last place makes the cursor read-only.
            return give(rows, make<CursorObject>(table, table.rows(ids_), nullptr));
        });
    }

private:
    struct Key {
        std::string name;
        bool ascending = true;
    };
    // Negative if a comes first, positive if b does, 0 for a tie. The direction isn't applied here
    // but in Sort.
    int compare(const Variant& a, const Variant& b, int32_t field, size_t place) const {
        int32_t order = 0;
        if (callBack_) {
            // A callback replaces all the rules below, including those for empty values. It gets
            // the field index as hosts count it and the place of the key, and a failure stops the
            // sort.
            check(callBack_->Compare(a.get(), b.get(), field, static_cast<int32_t>(place), &order));
            return order;
        }
        // Two empty values tie, and one empty value comes before any other. Empty rows thus come
        // first in ascending order and last in descending order.
        if (a.empty() || b.empty()) return a.empty() - b.empty() == 0 ? 0 : a.empty() ? -1 : 1;
        // Numbers compare by value, so 2 comes before 10; as text, "10" would come before "2".
        if (a.isNumber() && b.isNumber()) {
            const double x = a.as<double>(), y = b.as<double>();
            return x < y ? -1 : x > y;
        }
        // Anything else compares as text, character by character, so case matters here although it
        // doesn't in field names.
        return a.text().compare(b.text());
    }
    Ref<ITable> table_;
    Ref<IQueryFilter> filter_;
    Ref<ITableSortCallBack> callBack_;
    std::vector<Key> keys_;
    std::vector<int64_t> ids_;
    bool sorted_ = false;
};
REGISTER_CLASS(TableSort);

}  // namespace

Variant variantOf(const Value& value) {
    // Whole numbers that fit go out as 32 bits: 5 becomes a 32-bit variant, 3000000000 a 64-bit
    // one. The type depends on the value and not on the field, so rows of one field can differ in
    // it.
    if (const auto* whole = std::get_if<int64_t>(&value)) return *whole >= INT32_MIN && *whole <= INT32_MAX ? Variant(static_cast<int32_t>(*whole)) : Variant(*whole);
    if (const auto* real = std::get_if<double>(&value)) return *real;
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* bytes = std::get_if<Blob>(&value)) {
        const Ref<IBlobStream> blob = newMemoryStream();
        check(blob->SetBuffer(bytes->data(), static_cast<uint32_t>(bytes->size())));
        return blob;
    }
    // A value that holds none of the types above becomes an empty variant, which valueOf turns
    // back into an empty value.
    return {};
}

Value valueOf(const Variant& value) {
    if (value.empty()) return {};
    // Arrays and blob streams both become bytes and are dealt with first, as the switch below only
    // tells plain types apart.
    if (value.isArray()) return value.list<uint8_t>();
    if (const auto blob = value.object<IBlobStream>()) {
        const uint8_t* bytes = nullptr;
        uint32_t count = 0;
        check(blob->GetBuffer(&bytes, &count));
        // Copies the bytes, so the value doesn't depend on the stream afterwards. An empty stream
        // gives an empty blob, not an empty value.
        return Blob(bytes, bytes + count);
    }
    switch (value.type()) {
        case VT_BSTR: return value.text();
        // Stored as 1 or 0, although VARIANT_TRUE itself is -1.
        case VT_BOOL: return int64_t{value.as<bool>()};
        case VT_R4:
        case VT_R8:
        // A date is stored as its number of days, and variantOf returns it as a plain double, no
        // longer marked as a date.
        case VT_DATE: return value.as<double>();
        // All remaining types are converted to a whole number, among them the shorter integers.
        default: return value.as<int64_t>();
    }
}

// The way from a host's table back to the native one, used by the sort and by SaveDbf. It returns
// a copy of the Table, and fails with E_POINTER for null and E_INVALIDARG for a table of another
// class.
Table tableOf(ITable* table) {
    const auto behind = implementation<TableObject>(table);
    if (!behind) fail(table ? E_INVALIDARG : E_POINTER, "A table is needed.");
    return behind->table;
}
Ref<ITable> newTable(const Table& table) { return make<TableObject>(table); }
Ref<IFeatureWorkspace> newWorkspace(const Database& base) { return make<Workspace>(base); }

}  // namespace vexa

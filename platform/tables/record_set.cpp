// A table in memory that is stored and copied as one object with all its rows.
#include "platform/core/persisted.h"
#include "platform/tables/gpkg_shape.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

// Copying creates an independent table.
struct Records {
    // Stays empty until `start` or `loadValue` fills it; `RecordSet::table` turns that state into
    // an error.
    std::optional<Table> table;

    Records() = default;
    Records(Records&&) = default;
    Records& operator=(Records&&) = default;
    Records(const Records& other) {
        if (!other.table) return;
        // `start` opens a new database in memory, so the copy shares no storage with the other
        // table.
        start(other.table->schema());
        // Inserting all rows in one transaction makes the spatial index much faster.
        Transaction all(table->database());
        Cursor rows = other.table->search();
        for (Row row; rows.readNext(row);) table->insert(row);
        all.commit();
    }
    // Each call makes a database of its own, so the fixed table name can't clash. A table that was
    // there before is replaced together with its rows.
    void start(const TableSchema& schema) { table = Database::inMemory().createTable("Records", schema); }
};

// Writes the fields, the number of rows, and then for each row its id, its values and its shape.
// `loadValue` reads in exactly this order, so both must change together. A null object in place of
// the fields stands for a missing table, and nothing follows it.
void storeValue(StreamWriter& out, const Records& records) {
    out.object(records.table ? newFields(records.table->schema()).get() : nullptr);
    if (!records.table) return;
    const std::vector<Field>& fields = records.table->schema().fields;
    Cursor rows = records.table->search();
    out.put(static_cast<int64_t>(rows.size()));
    for (Row row; rows.readNext(row);) {
        out.put(row.id);
        for (size_t i = 0; i < fields.size(); ++i) out.variant(variantOf(row.values[i], fields[i].type));
        // A missing shape is written as an empty variant, which `loadValue` turns back into an
        // empty `Shape`.
        const Value shape = packShape(row.shape, 0);
        out.variant(isNull(shape) ? Variant() : Variant(std::get<Blob>(shape)));
    }
}

void loadValue(StreamReader& in, Records& records) {
    const auto fields = in.object<IFields>();
    // Dropped before the check below, so that a stream without fields leaves no old rows behind.
    records.table.reset();
    if (!fields) return;
    records.start(schemaOf(fields.get()));
    Transaction transaction(records.table->database());
    Row row;
    // The stream doesn't repeat the number of values per row; it follows from the fields. One row
    // object is reused, and each pass overwrites all of its parts.
    row.values.resize(records.table->schema().fields.size());
    for (size_t left = in.checkedCount(in.get<int64_t>(), sizeof row.id); left > 0; --left) {
        row.id = in.get<int64_t>();
        for (Value& value : row.values) value = valueOf(in.variant());
        const Variant shape = in.variant();
        row.shape = shape.empty() ? Shape() : unpackShape(shape.list<uint8_t>());
        records.table->insert(row);
    }
    transaction.commit();
}

class RecordSet final : public Object<RecordSet, IRecordSet, IRecordSetInit, Persisted<RecordSet>> {
public:
    static constexpr Guid clsid = classes::RecordSet;
    static constexpr auto className = "RecordSet";
    static constexpr Versions versions{1};
    struct State {
        Records records;
        void fields(auto& a) { a("Records", records); }
    };
    State state;

    HRESULT get_Fields(IFields** fields) override {
        return guarded([&] { return give(fields, newFields(table().schema())); });
    }
    HRESULT get_Cursor(ICursor** cursor) override {
        return guarded([&] { return newTable(table())->Search(nullptr, cursor); });
    }
    HRESULT get_Table(ITable** out) override {
        return guarded([&] { return give(out, newTable(table())); });
    }
    HRESULT CreateTable(IFields* fields) override {
        return guarded([&] { state.records.start(schemaOf(fields)); });
    }
    HRESULT SetSourceTable(ITable* source, IQueryFilter* filter) override {
        if (!source) return E_POINTER;
        return guarded([&] {
            Ref<IFields> fields;
            Ref<ICursor> rows;
            check(source->get_Fields(fields.out())), check(source->Search(filter, rows.out()));
            // Filled aside and moved into the state at the end, so a failure on the way leaves the
            // present rows as they were. It also allows the source to be this record set's own
            // table.
            Records copy;
            copy.start(schemaOf(fields.get()));
            // The table object made here works on the table in `copy`, so the rows inserted
            // through it arrive there.
            CopyRows(rows.get(), nullptr, newTable(*copy.table).get());
            state.records = std::move(copy);
        });
    }

private:
    const Table& table() const {
        if (!state.records.table) fail(E_PENDING, "The record set has no fields yet.");
        return *state.records.table;
    }
};
REGISTER_CLASS(RecordSet);

}  // namespace
}  // namespace vexa

/*
 * Gives hosts row and cursor objects on top of `Table` and `Cursor`. A `RowObject` holds a row's
 * values in memory; setting a value or the shape only changes this copy and marks the place in
 * `put_`, until `Store` or a cursor's `UpdateRow` or `InsertRow` writes it. The cursor fills row
 * objects one after another, and both reach their table through a shared `RowHome`. `variantOf`
 * and `valueOf` translate between stored values and those of hosts.
 */
#include "platform/tables/row_objects.h"

#include "platform/com/activation.h"
#include "platform/core/pack.h"
#include "platform/geometry/objects.h"
#include "platform/tables/feature_cursor.h"
#include "platform/tables/gpkg.h"

#include <cmath>
#include <numeric>

namespace vexa {

RowHome::RowHome(const Table& table, const Ref<IFeatureWorkspace>& workspace, const Ref<ISpatialReference>& output)
    : table(table), workspace(workspace), output(output) {
    // Stays null for tables without shapes, where no geometry is ever made.
    if (table.schema().shape != ShapeKind::none) reference = newReference(table.schema().reference);
}

RowObject::RowObject(std::shared_ptr<const RowHome> home) : home_(std::move(home)) {
    row_ = table().newRow();
    // The extra entry at the end is the mark of the shape, so `put_.back()` is valid even for a
    // table without fields.
    put_.resize(row_.values.size() + 1);
}

// The class implements the interfaces for shapes and rasters for every table, but a row admits to
// them only if its table has such a field.
void* RowObject::answer(const Guid& id) {
    const TableSchema& schema = table().schema();
    if (id == IFeature::iid && schema.shape == ShapeKind::none) return nullptr;
    if (id == IRasterCatalogItem::iid && schema.findRaster() < 0) return nullptr;
    return Object::answer(id);
}

// Turns a field index of hosts into an index of `row_.values`. Hosts count the id as 0 and the
// shape, if the table has one, as 1. So with shapes field 2 is place 2 - 1 - 1 = 0, and without
// them field 1 is. The id and the shape have no place, so callers must handle them first.
size_t RowObject::placeOf(int32_t field) const {
    const int32_t place = field - 1 - (table().schema().shape != ShapeKind::none);
    if (place < 0 || static_cast<size_t>(place) >= row_.values.size())
        fail(E_INVALIDARG, "There is no field " + std::to_string(field) + ".");
    return static_cast<size_t>(place);
}

HRESULT RowObject::get_Value(int32_t field, VARIANT* value) {
    if (!value) return E_POINTER;
    *value = {};
    return guarded([&] {
        if (field == 0) {
            *value = Variant(row_.id).detach();
        } else if (isShape(field)) {
            // Taken from `get_Shape`, so that the shape comes in the output reference here too.
            // Without a shape the value stays empty.
            Ref<IGeometry> shape;
            check(get_Shape(shape.out()));
            if (shape) *value = Variant(shape).detach();
        } else {
            const size_t place = placeOf(field);
            const FieldType type = table().schema().fields[place].type;
            const auto* bytes = std::get_if<Blob>(&row_.values[place]);
            Ref<IKeptInRow> raster;
            // Bytes of a raster field are wrapped in an object that is told which row and field
            // they come from. A raster field that is null goes through `variantOf` and gives an
            // empty value.
            if (type == FieldType::raster && bytes) {
                raster = create<IKeptInRow>(classes::RasterValue);
                raster->read(Ref<IRow>(this), field, *bytes);
            }
            *value = (raster ? Variant(raster) : variantOf(row_.values[place], type)).detach();
        }
    });
}
HRESULT RowObject::put_Value(int32_t field, VARIANT value) {
    return guarded([&] {
        const Variant newValue(value);
        if (field == 0) fail(E_INVALIDARG, "The id of a row can't be set.");
        if (isShape(field)) return putref_Shape(newValue.object<IGeometry>().get());
        const size_t place = placeOf(field);
        row_.values[place] = valueOf(newValue);
        // A text field gets a date as readable text instead of a number of days. Whole days lose
        // the time: 36526.0 becomes the 10 characters 2000-01-01, while 36526.5 keeps its time.
        if (newValue.type() == VT_DATE && table().schema().fields[place].type == FieldType::text) {
            const double days = newValue.as<double>();
            row_.values[place] = dateText(days).substr(0, days == std::floor(days) ? 10 : std::string::npos);
        }
        // Reached only after the conversion has succeeded, so a refused value doesn't mark the
        // field for writing.
        put_[place] = true;
        return S_OK;
    });
}
HRESULT RowObject::get_Fields(IFields** fields) {
    return guarded([&] { return give(fields, newFields(table().schema())); });
}
HRESULT RowObject::get_Table(ITable** out) {
    return guarded([&] { return give(out, newTable(table(), home_->workspace)); });
}

HRESULT RowObject::get_Shape(IGeometry** out) {
    return guarded([&] {
        if (row_.shape.kind == ShapeKind::none) return give(out, Ref<IGeometry>());
        const Ref<IGeometry> shape = newGeometry(row_.shape, home_->reference.get());
        // The geometry is first made in the table's own reference, since the stored coordinates
        // are in it, and only then projected.
        if (home_->output) check(shape->Project(home_->output.get()));
        return give(out, shape);
    });
}
HRESULT RowObject::putref_Shape(IGeometry* geometry) {
    return guarded([&] {
        const TableSchema& schema = table().schema();
        if (schema.shape == ShapeKind::none) fail(E_INVALIDARG, "The table " + table().name() + " holds no shapes.");
        // A null geometry gives an empty shape, which removes the one that the row had.
        Shape given = geometry ? shapeIn(geometry, home_->reference.get()) : Shape();
        // A single point is accepted as a multipoint with one point; only the kind has to be
        // changed.
        if (given.kind == ShapeKind::point && schema.shape == ShapeKind::multipoint) given.kind = schema.shape;
        if (given.kind != ShapeKind::none && given.kind != schema.shape && !hasAnyShapes(table()))
            fail(E_INVALIDARG, "The table " + table().name() + " holds shapes of another kind.");
        row_.shape = std::move(given);
        put_.back() = true;
    });
}

HRESULT RowObject::get_RasterDataset(IRasterDataset** dataset) {
    return guarded(dataset, [&] {
        Variant value;
        check(get_Value(rasterFieldIndex(table().schema()), value.out()));
        const auto raster = value.object<IRasterValue>();
        // A row whose raster field is empty is no error, but gives `S_FALSE`.
        return raster ? raster->get_RasterDataset(dataset) : S_FALSE;
    });
}

// The first call for a new row inserts it and takes over the id that it got; later calls, and
// those for rows from a cursor, update it.
HRESULT RowObject::Store() {
    return guarded([&] {
        Table target = table();
        if (isStored_) {
            update(target);
        } else {
            row_.id = insertInto(target);
            isStored_ = true;
            std::fill(put_.begin(), put_.end(), false);
        }
        // A row that is stored or deleted by itself has no cursor that would do this later.
        target.database().keep();
    });
}
HRESULT RowObject::Delete() {
    return guarded([&] {
        Table target = table();
        target.remove(row_.id);
        target.database().keep();
    });
}

bool RowObject::fill(Cursor& cursor) {
    if (!cursor.readNext(row_)) return false;
    // A cursor may reuse the object, so marks of the previous row must not lead to writes in this
    // one.
    std::fill(put_.begin(), put_.end(), false);
    return isStored_ = isRead_ = true;
}

// Compares the name and the fields rather than the objects, so a row from one cursor can be
// written through another on the same table.
void RowObject::checkTable(const Table& other) const {
    if (other.name() != table().name() || other.schema().fields != table().schema().fields)
        fail(E_INVALIDARG, "The row belongs to another table.");
}

int64_t RowObject::insertInto(Table& target) const {
    checkTable(target);
    Row newRow = row_;
    // The copy gives up its id so that the table assigns a new one. This row keeps its own id;
    // `Store` takes over the new one.
    newRow.id = 0;
    std::vector<int> places = putPlaces();
    // A row that was read can be inserted as a copy, which needs its unchanged values too. With
    // three fields of which only the second was set, the places {1} become {0, 1, 2}.
    if (isRead_) {
        places.resize(row_.values.size());
        std::iota(places.begin(), places.end(), 0);
    }
    return target.insert(newRow, places);
}

// Writes only the fields that were set. Others may have been changed by somebody else, or not been read by the search.
void RowObject::update(Table& target) {
    checkTable(target);
    target.update(row_, putPlaces());
    // Happens after the write, so that the marks survive a failure and the next attempt writes the
    // same fields.
    std::fill(put_.begin(), put_.end(), false);
}

std::vector<int> RowObject::putPlaces() const {
    std::vector<int> places;
    // Runs over the values, not over `put_`, whose last entry isn't a field. With two fields,
    // marks {0, 1, 1} give place 1 and `shapePlace`.
    for (size_t i = 0; i < row_.values.size(); ++i)
        if (put_[i]) places.push_back(static_cast<int>(i));
    if (put_.back()) places.push_back(Table::shapePlace);
    return places;
}

namespace {

// Reads rows in one direction. Only a cursor made with `changes_` writes; its changes are kept
// when the rows end or at the last release, not after each row.
class CursorObject final : public Object<CursorObject, FeatureCursor> {
public:
    CursorObject(std::shared_ptr<const RowHome> home, Cursor rows, bool changes)
        : home_(std::move(home)), table_(home_->table), rows_(std::move(rows)), changes_(changes) {}

    HRESULT FindField(BSTR name, int32_t* index) override {
        return guarded([&] { return give(index, fieldIndex(table_.schema(), bstrToUtf8(name))); });
    }
    HRESULT get_Fields(IFields** fields) override {
        return guarded([&] { return give(fields, newFields(table_.schema())); });
    }
    HRESULT NextRow(IRow** row) override {
        return guarded(row, [&] {
            // The row object is reused only while nobody but the cursor holds it. Otherwise a host
            // that collects rows would see the values of an earlier one change with the next call.
            if (!row_ || row_->references() > 1) row_ = make<RowObject>(home_);
            if (!row_->fill(rows_)) {
                if (changes_) table_.database().keep();  // errors can still be reported here, but not at the release
                return S_FALSE;
            }
            lastId_ = row_->row().id;
            return give(row, row_);
        });
    }
    HRESULT UpdateRow(IRow* row) override {
        return change(row, [&](RowObject& given) { given.update(table_); });
    }
    HRESULT DeleteRow() override {
        if (!changes_) return refuse();
        return guarded([&] {
            // The id is set by `NextRow`, so a row must have been read before.
            if (!lastId_) fail(E_UNEXPECTED, "There is no row to delete yet.");
            table_.remove(*lastId_);
        });
    }
    HRESULT InsertRow(IRow* row, int64_t* id) override {
        return change(row, [&](RowObject& given) {
            const int64_t made = given.insertInto(table_);
            if (id) *id = made;
        });
    }
    HRESULT Flush() override {
        if (!changes_) return refuse();
        return guarded([&] { table_.database().flush(); });
    }

protected:
    // Writes changes of callers that don't call Flush, or stop before the end.
    void lastRelease() override {
        if (changes_) guarded([&] { table_.database().keep(); });
    }

private:
    HRESULT refuse() {
        return guarded(
            [] { fail(E_READ_ONLY_CURSOR, "This cursor only reads; Update and Insert give those that write."); });
    }
    // Common checks of `UpdateRow` and `InsertRow`. Rows of a host's own class are refused here,
    // because the work needs the marks and values inside a `RowObject`; whether the table matches
    // is checked by `checkTable` later.
    template<class Change> HRESULT change(IRow* row, Change&& work) {
        if (!row) return E_POINTER;
        if (!changes_) return refuse();
        return guarded([&] {
            const auto given = implementation<RowObject>(row);
            if (!given) fail(E_INVALIDARG, "The row belongs to another table.");
            work(*given);
        });
    }

    // Must be declared before `table_`, whose initializer reads this member after the
    // constructor's argument was moved away.
    const std::shared_ptr<const RowHome> home_;
    Table table_;
    Cursor rows_;
    const bool changes_;
    Ref<RowObject> row_;
    // Remains at the last row when the end is reached, so that row can still be deleted.
    std::optional<int64_t> lastId_;
};

}  // namespace

Ref<ICursor> newCursor(std::shared_ptr<const RowHome> home, Cursor rows, bool changes) {
    return make<CursorObject>(std::move(home), std::move(rows), changes);
}

Variant variantOf(const Value& value, FieldType type) {
    if (const auto* text = std::get_if<std::string>(&value)) {
        double days;
        // Text in a date field that can't be read as a date is passed on as text instead of being
        // lost.
        return type == FieldType::date && readDate(*text, days) ? Variant(days).convertedTo(VT_DATE) : Variant(*text);
    }
    if (const auto* bytes = std::get_if<Blob>(&value)) return newBlobStream(*bytes);
    if (isNull(value)) return {};
    // Texts, bytes and null have been handled above, so the value is either a whole number, at
    // index 1, or a double.
    const Variant number = value.index() == 1 ? Variant(std::get<int64_t>(value)) : Variant(std::get<double>(value));
    // Hosts get the number in the type that the field declares: a stored 7 becomes `VT_I2` in a
    // small integer field, but stays 64 bits wide in a big one.
    switch (type) {
        case FieldType::smallInteger: return number.convertedTo(VT_I2);
        case FieldType::integer: return number.convertedTo(VT_I4);
        case FieldType::single: return number.convertedTo(VT_R4);
        case FieldType::real: return number.convertedTo(VT_R8);
        case FieldType::date: return number.convertedTo(VT_DATE);
        default: return number;
    }
}

Value valueOf(const Variant& value) {
    if (value.empty()) return {};
    if (value.isArray()) return value.list<uint8_t>();
    if (value.type() == VT_UNKNOWN) {
        // Rasters are tried first, as they supply their bytes themselves; any other object must be
        // a blob stream.
        if (const auto raster = value.object<IKeptInRow>()) return raster->bytes();
        const auto blob = value.object<IBlobStream>();
        if (!blob) fail(DISP_E_TYPEMISMATCH, "An object that is no blob can't be a value of a table.");
        const std::span<const uint8_t> bytes = bytesIn(*blob);
        return Blob(bytes.begin(), bytes.end());
    }
    switch (value.type()) {
        case VT_BSTR: return value.text();
        case VT_BOOL: return int64_t{value.as<bool>()};
        case VT_R4:
        case VT_R8:
        // Dates become plain numbers of days here, as the field is unknown; `put_Value` corrects
        // this for text fields.
        case VT_DATE: return value.as<double>();
        default: return value.as<int64_t>();
    }
}

}  // namespace vexa

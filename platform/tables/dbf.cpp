/*
 * Turns the bytes of a dBASE file into a table in memory, and a table into the bytes of a new
 * file. openDbf reads the file and gives the table's database three functions, which save changed
 * rows, fetch changes by others before use, and check single values. The three share one
 * DbfChanges, which finds a record by its row id. Therefore tableOf numbers the rows like the
 * records and lets deleted ones take up an id too.
 */
#include "platform/tables/dbf.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/tables/code_page.h"
#include "platform/tables/dbf_changes.h"
#include "platform/tables/field_names.h"
#include "platform/tables/locked_file.h"

#include <cmath>
#include <ctime>
#include <filesystem>
#include <iterator>
#include <optional>

namespace vexa {
namespace {

// The columns of a new file, with names that can be written in its code page.
DbfLayout layoutFor(const Table& table) {
    // The width starts at 1 because each record begins with its deletion mark. An integer column
    // of 11 and a real one of 24 thus start at 1 and 12, and the record has 36 bytes.
    DbfLayout layout{.width = 1, .codePage = Recoder::utf8};
    FieldNames names(longestDbfName);
    for (const Field& field : table.schema().fields)
        layout.columns.push_back(dbfColumnFor(field, names.reserve(field.name)));
    for (DbfColumn& column : layout.columns) {
        column.start = layout.width;
        layout.width += static_cast<size_t>(column.width);
    }
    // The head has 32 bytes for the file, 32 for each column and one for the closing mark, so two
    // columns make 97.
    layout.headSize = 33 + 32 * layout.columns.size();
    // Both sizes are stored in two bytes of the head, which end at 65535.
    if (layout.width > 65535 || layout.headSize > 65535 || layout.columns.empty())
        fail(E_INVALIDARG, "The table is too wide for dBASE, or has no fields.");
    return layout;
}

// The rows are counted while they are appended, so their number is put into the head last. The
// cells follow the order of the schema's fields, as layoutFor makes one column for each.
std::string fileBytes(const Table& table) {
    const DbfLayout layout = layoutFor(table);
    std::string bytes(layout.headSize, 0);
    bytes[0] = 3;
    dateDbf(bytes);
    putNumber(bytes, 8, layout.headSize, 2);
    putNumber(bytes, 10, layout.width, 2);
    for (size_t i = 0; i < layout.columns.size(); ++i)
        describeDbfColumn(bytes, 32 + 32 * i, layout.columns[i], layout.columns[i].name);
    bytes.back() = '\r';
    const Recoder plain(Recoder::utf8, Recoder::utf8);
    size_t count = 0;
    Cursor rows = table.search();
    for (Row row; rows.readNext(row); ++count) {
        bytes += ' ';
        for (size_t i = 0; i < layout.columns.size(); ++i) bytes += layout.columns[i].cellOf(row.values[i], plain);
    }
    if (count > UINT32_MAX) fail(E_INVALIDARG, "The table has too many rows for dBASE.");
    putNumber(bytes, 4, count, 4);
    return bytes + '\x1a';
}

// The inner extension decides: "soil.tif.vat.dbf" has the stem "soil.tif.vat", whose extension is
// ".vat".
bool isOfRaster(const std::string& path) {
    return equalNoCase(std::filesystem::path(path).stem().extension().string(), ".vat");
}
// Values that aren't reals, such as nulls, count as whole, so that they don't keep a column from
// becoming an integer one. The limit of 2^31 makes the later conversion fit 32 bits, and NaN fails
// the comparison.
bool isWhole(const Value& value) {
    const auto* real = std::get_if<double>(&value);
    return !real || (std::abs(*real) < 0x1p31 && *real == std::trunc(*real));
}

Table tableOf(const std::string& path, std::string_view bytes, const DbfLayout& layout,
              std::span<const Field> fields = {}) {
    // The head may promise more records than the file has bytes for, so the smaller number counts.
    const size_t count = std::min(layout.count, layout.recordsIn(bytes.size()));
    const auto record = [&](size_t i) { return bytes.substr(layout.placeOf(i), layout.width); };
    TableSchema schema;
    FieldNames names;
    const Recoder toUtf8(layout.codePage, Recoder::utf8);
    std::optional<size_t> ofPixels;
    for (const DbfColumn& column : layout.columns) {
        Field field = column.field();
        const bool isValue = equalNoCase(column.name, "Value"), isCount = equalNoCase(column.name, "Count");
        // Some programs make these columns just wide enough for the present classes of the raster. As pixels may get
        // others, the field is read as a wider integer.
        if (field.type == FieldType::smallInteger && (isValue || isCount) && isOfRaster(path))
            field.type = FieldType::integer;
        // Some programs store all numbers of a raster's attribute table as reals. Pixel values are integers, and are
        // selected as such.
        if (field.type == FieldType::real && isValue && isOfRaster(path)) {
            // A single fraction or too large number ends the loop early, and the column stays
            // real.
            size_t row = 0;
            while (row < count && isWhole(column.read(record(row), toUtf8))) ++row;
            if (row == count) {
                ofPixels = schema.fields.size();
                field.type = FieldType::integer;
            }
        }
        // Columns for large integers mostly hold small ones: use 32 bits if all rows fit.
        if (field.type == FieldType::bigInteger && column.width < 12) {
            const auto fits = [&](size_t row) {
                int64_t whole = 0;
                readInteger(column.cell(record(row)), whole);
                // A number that doesn't fit changes in the conversion: 3000000000 would become
                // -1294967296, so the column keeps its 64 bits.
                return whole == static_cast<int32_t>(whole);
            };
            size_t row = 0;
            while (row < count && fits(row)) ++row;
            if (row == count) field.type = FieldType::integer;
        }
        const size_t at = schema.fields.size();
        // The caller's names belong to the columns by position. Columns beyond them keep the name
        // from the file.
        field.name = names.reserve(at < fields.size() ? fields[at].name : column.name);
        schema.fields.push_back(field);
    }
    schema.idName = names.reserve(schema.idName);  // last, so that the file's own fields keep their names
    Database base = Database::inMemory();
    Table table = base.createTable(std::filesystem::path(path).stem().string(), schema);
    Transaction transaction(base);
    Row row;
    for (size_t i = 0; i < count; ++i) {
        const std::string_view cells = record(i);
        // Record 0 becomes row 1. DbfChanges finds the record of a row as id - 1 unless it has
        // noted another one.
        row.id = static_cast<int64_t>(i) + 1;
        row.values.clear();
        for (const DbfColumn& column : layout.columns) row.values.push_back(column.read(cells, toUtf8));
        // The values are still read as reals, so they are converted to suit the changed field
        // type. Nulls stay as they are.
        if (ofPixels)
            if (const auto* real = std::get_if<double>(&row.values[*ofPixels]))
                row.values[*ofPixels] = static_cast<int64_t>(*real);
        table.insert(row);
        // A deleted row is inserted and removed, so that its id isn't used again.
        if (cells[0] == DbfLayout::deletedMark) table.remove(row.id);
    }
    transaction.commit();
    return table;
}

}  // namespace

void writeDbf(const std::string& path, const Table& table) {
    // The bytes are complete before either file is touched, so a table that dBASE can't hold
    // raises without harming an existing file.
    const std::string bytes = fileBytes(table);
    replaceFile(cpgOf(path), Recoder::utf8);
    replaceFile(path, bytes);
}

Table openDbf(const std::string& path, std::function<void(const Table*)> afterSave, std::span<const Field> fields,
              std::function<bool(Table, const std::function<void()>&)> beforeUse) {
    // The stamp is taken before the bytes are read. If somebody writes in between, the stamp is
    // out of date, and the next renewal reads the file again.
    const FileStamp stamp = stampOf(path);
    std::string bytes = readDbfBytes(path);
    const DbfLayout layout = DbfLayout::of(path, bytes);
    const Table table = tableOf(path, bytes, layout, fields);
    const auto changes = std::make_shared<DbfChanges>(path, std::move(bytes), layout, stamp);
    const auto isKept = std::make_shared<bool>(true);  // whether `beforeUse` could write its additions
    // The functions are owned by the connection, so they must not own it: a cycle would never be freed.
    table.database().keepBy(
        [changes, isKept, name = table.name(), path, then = std::move(afterSave)](const Database& base,
                                                                                  std::set<int64_t> rows) {
            std::optional<Table> left;
            if (base.has(name)) {
                left = base.table(name);
                // It isn't known which rows `beforeUse` failed to write, so all are passed on. The
                // flag is set again only after `keep` has returned, so a failed attempt is
                // repeated with all rows.
                if (!*isKept) std::ranges::copy(left->idsOf({}), std::inserter(rows, rows.end()));
                changes->keep(*left, rows);
                *isKept = true;
            } else removeDbf(path);
            if (then) then(left ? &*left : nullptr);
        },
        [changes, isKept, name = table.name(), asked = std::move(beforeUse)](const Database& base) {
            if (!base.has(name)) return;
            const auto renew = [&] { changes->renew(base.table(name)); };
            // Changes by others are read first, so that `beforeUse` adds to the current rows.
            renew();
            if (asked && !asked(base.table(name), renew)) *isKept = false;
        },
        [changes](int64_t row, size_t field, const Value& value) { changes->check(row, field, value); });
    return table;
}

// The size of the head is a two-byte number, so 65536 bytes hold any head.
void checkDbf(const std::string& path) { DbfLayout::of(path, LockedFile(path, LockedFile::read).bytes(65536)); }

void removeDbf(const std::string& path) {
    removeFile(path);
    removeFile(cpgOf(path));
}

}  // namespace vexa

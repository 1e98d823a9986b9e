#include "raster/value_table.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/file_stamp.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/core/trace.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/turns.h"
#include "platform/raster_store/write_claim.h"
#include "platform/tables/dbf.h"
#include "platform/tables/field_names.h"
#include "platform/tables/objects.h"
#include "statistics/pixel_counts.h"

#include <vexa/statistics.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>
#include <set>
#include <unistd.h>

namespace vexa {
namespace {

std::string besideOf(const RasterSource& file) { return file.path() + ".vat.dbf"; }

// Whether the table beside the raster belongs to this band. There is only one such file, which can't serve several
// bands; where the bands are slices, it is the first band's and holds the values of all.
bool ownsPlaceBeside(const RasterSource& file, int32_t band) {
    return file.info()->bands.size() == 1 || (band == 1 && slicesOfBands(file));
}
bool hasPlaceBeside(const RasterSource& file, int32_t band) {
    return fileExists(file.path()) && ownsPlaceBeside(file, band);
}
bool hasTableBeside(const RasterSource& file, int32_t band) {
    return stampOf(besideOf(file)).size > 0 && mayRead(besideOf(file)) && ownsPlaceBeside(file, band);
}

const BandInfo& infoOf(const RasterInfo& info, int32_t band) { return info.bands.at(static_cast<size_t>(band - 1)); }

size_t rowsOf(const AttributeTable& table) {
    return table.empty() ? 0 : std::visit([](const auto& cells) { return cells.size(); }, table.front().cells);
}

bool isOfColorTable(const AttributeColumn& column) {
    return std::ranges::any_of(std::array{"Value", "Red", "Green", "Blue", "Opacity"},
                               [&](const char* usual) { return equalNoCase(column.name, usual); });
}

bool isDescribed(const AttributeTable& table, size_t row) {
    return std::ranges::any_of(table, [&](const AttributeColumn& column) {
        const auto isFilled = [&](const auto& cells) { return cells[row] != std::decay_t<decltype(cells[row])>(); };
        return !isOfColorTable(column) && std::visit(isFilled, column.cells);
    });
}

// Drops rows at the end of a table that have no pixels, and only a colour. Some formats store a histogram as their table,
// with a row for each possible value.
void dropEmptyRowsAtEnd(AttributeTable& table) {
    const auto counts = std::ranges::find_if(
        table, [](const AttributeColumn& column) { return equalNoCase(column.name, "Histogram"); });
    if (counts == table.end() || columnNamed(table, "Count")) return;
    counts->name = "Count";
    size_t usedRowCount = rowsOf(table);
    while (usedRowCount > 0 && !isDescribed(table, usedRowCount - 1)) --usedRowCount;
    if (usedRowCount > 0)
        for (AttributeColumn& column : table)
            std::visit([&](auto& cells) { cells.resize(usedRowCount); }, column.cells);
}

AttributeTable withValues(AttributeTable table) {
    dropEmptyRowsAtEnd(table);
    for (AttributeColumn& column : table) {
        if (!equalNoCase(column.name, "Value")) continue;
        // Some programs write all numbers as floating point. Pixel values are whole, and selections compare them as
        // such.
        if (const auto* real = std::get_if<std::vector<double>>(&column.cells);
            real &&
            std::ranges::all_of(*real, [](double one) { return std::abs(one) < 0x1p53 && one == std::trunc(one); }))
            column.cells = std::vector<int64_t>(real->begin(), real->end());
        return table;
    }
    std::vector<int64_t> values(rowsOf(table));  // without a column of values, the row number is the value
    std::iota(values.begin(), values.end(), 0);
    table.insert(table.begin(), {"Value", std::move(values)});
    return table;
}

// `like`: columns hold dates as texts, so these fields of a former table tell which ones are dates.
Table tableOf(const std::string& name, const AttributeTable& columns, const TableSchema& like = {}) {
    TableSchema schema;
    FieldNames names;
    for (const AttributeColumn& column : columns) {
        FieldType type = FieldType::text;
        if (std::holds_alternative<std::vector<double>>(column.cells)) type = FieldType::real;
        if (const auto* cells = std::get_if<std::vector<int64_t>>(&column.cells))
            type = std::ranges::all_of(*cells, [](int64_t cell) { return cell == static_cast<int32_t>(cell); })
                       ? FieldType::integer
                       : FieldType::bigInteger;
        else if (const int known = like.find(column.name);
                 known >= 0 && like.fields[static_cast<size_t>(known)].type == FieldType::date)
            type = FieldType::date;
        schema.fields.push_back({.name = names.reserve(column.name), .type = type});
    }
    schema.idName = names.reserve(schema.idName);  // last, so that the table's own fields keep their names
    Database base = Database::inMemory();
    Table table = base.createTable(name, schema);
    Transaction transaction(base);
    Row row;
    for (size_t i = 0; i < rowsOf(columns); ++i) {
        row.values.clear();
        for (const AttributeColumn& column : columns) {
            Value& cell =
                row.values.emplace_back(std::visit([i](const auto& cells) { return Value(cells[i]); }, column.cells));
            const auto* number = std::get_if<double>(&cell);
            const bool isDate = schema.fields[row.values.size() - 1].type == FieldType::date;
            if ((number && std::isnan(*number)) || (isDate && textOf(cell).empty())) cell = Value();
        }
        table.insert(row);
    }
    transaction.commit();
    return table;
}

// Stores the table in the raster's file, too. A format may have no place for tables; the one beside the file is enough
// then.
void storeInFile(RasterSource& file, int32_t band, const AttributeTable& columns) {
    try {
        file.setTable(band, columns);
    } catch (const Failure& failure) {
        if (failure.code() != E_NOTIMPL) throw;
    }
}

}  // namespace

const AttributeColumn* columnNamed(const AttributeTable& table, std::string_view name) {
    const auto found =
        std::ranges::find_if(table, [&](const AttributeColumn& column) { return equalNoCase(column.name, name); });
    return found == table.end() ? nullptr : &*found;
}

AttributeTable countValues(const SourceBands& band) {
    constexpr int32_t tileWidth = 4096, tileHeight = 256;
    const size_t maxValues = mostTableValues();
    ValueCounts valueCounts;
    PixelCounts(valueCounts, 0, maxValues).addAll(band, tileWidth, tileHeight);
    if (valueCounts.size() > maxValues) fail(E_TOO_MANY_VALUES, errorMessage(E_TOO_MANY_VALUES));

    std::vector<int64_t> values, counts;
    for (const ValueCounts::Entry& entry : valueCounts.entries()) {
        values.push_back(static_cast<int64_t>(entry.value.as<double>()));
        counts.push_back(static_cast<int64_t>(entry.count));
    }
    return {{"Value", std::move(values)}, {"Count", std::move(counts)}};
}

std::map<int64_t, int64_t> countsIn(IUnknown* uniqueValues) {
    const auto values = queryAs<IUniqueValues2>(uniqueValues);
    if (!values) fail(E_INVALIDARG, "These are no unique values.");
    std::map<int64_t, int64_t> counts;
    int32_t size = 0;
    check(values->get_UniqueCount(&size));
    for (int32_t i = 0; i < size; ++i) {
        Variant value;
        double count = 0;
        check(values->get_UniqueValue(i, value.out()));
        check(values->get_ValueCountDouble(i, &count));
        counts[value.as<int64_t>()] += static_cast<int64_t>(count);
    }
    return counts;
}

AttributeTable tableOf(const std::map<int64_t, int64_t>& counts) {
    std::vector<int64_t> values, times;
    for (const auto& [value, count] : counts) {
        values.push_back(value);
        times.push_back(count);
    }
    return {{"Value", std::move(values)}, {"Count", std::move(times)}};
}

AttributeTable columnsOf(const Table& table) {
    AttributeTable columns;
    std::vector<size_t> places;
    const std::vector<Field>& fields = table.schema().fields;
    for (size_t i = 0; i < fields.size(); ++i) {
        AttributeColumn column{fields[i].name, {}};
        switch (fields[i].type) {
            case FieldType::smallInteger:
            case FieldType::integer:
            case FieldType::bigInteger: column.cells = std::vector<int64_t>(); break;
            case FieldType::single:
            case FieldType::real: column.cells = std::vector<double>(); break;
            case FieldType::text:
            case FieldType::date:
            case FieldType::guid: column.cells = std::vector<std::string>(); break;
            default: continue;  // such files have no binary fields
        }
        columns.push_back(std::move(column));
        places.push_back(i);
    }
    Cursor rows = table.search();
    for (Row row; rows.readNext(row);)
        for (size_t i = 0; i < columns.size(); ++i)
            std::visit(
                [&](auto& cells) {
                    using Cell = typename std::decay_t<decltype(cells)>::value_type;
                    const Value& value = row.values[places[i]];
                    if constexpr (std::is_same_v<Cell, std::string>) cells.push_back(textOf(value));
                    else if (const auto* whole = std::get_if<int64_t>(&value))
                        cells.push_back(static_cast<Cell>(*whole));
                    else if (std::is_same_v<Cell, double> && isNull(value) && !isCountColumn(columns[i].name))
                        cells.push_back(static_cast<Cell>(NAN));
                    else cells.push_back(static_cast<Cell>(numberOf(value)));
                },
                columns[i].cells);
    return columns;
}

constexpr std::pair<const char*, uint8_t ColorEntry::*> colorChannels[]{{"Red", &ColorEntry::red},
                                                                        {"Green", &ColorEntry::green},
                                                                        {"Blue", &ColorEntry::blue},
                                                                        {"Opacity", &ColorEntry::alpha}};

// The columns as they are stored. Hosts leave the colour of a class that they add empty. Such a class keeps the colour
// that its value has in the file; it is opaque if it has none, or if only its opacity is missing. Files have a
// transparent black for values without a colour.
AttributeTable coloredColumnsOf(const Table& table, const Colors& colors) {
    AttributeTable columns = columnsOf(table);
    const int value = table.schema().find("Value");
    if (value < 0 || table.schema().find("Opacity") < 0) return columns;
    Cursor rows = table.search();
    Row row;
    for (size_t i = 0; rows.readNext(row); ++i) {
        const auto isEmpty = [&](const auto& channel) {
            const int field = table.schema().find(channel.first);
            return field >= 0 && isNull(row.values[static_cast<size_t>(field)]);
        };
        const double number = numberOf(row.values[static_cast<size_t>(value)]);
        const bool isInFile = number >= 0 && number < static_cast<double>(colors.size()) &&
                              colors[static_cast<size_t>(number)] != ColorEntry{0, 0, 0, 0};
        const ColorEntry color = isInFile && std::ranges::all_of(colorChannels, isEmpty)
                                     ? colors[static_cast<size_t>(number)]
                                     : ColorEntry();
        for (const auto& channel : colorChannels)
            for (AttributeColumn& column : columns)
                if (auto* cells = std::get_if<std::vector<int64_t>>(&column.cells);
                    cells && equalNoCase(column.name, channel.first) && isEmpty(channel))
                    (*cells)[i] = color.*channel.second;
    }
    return columns;
}

Table copyInMemory(ITable* table) {
    Ref<IFields> fields;
    Ref<ICursor> rows;
    check(table->get_Fields(fields.out()));
    check(table->Search(nullptr, rows.out()));
    const Table copy = Database::inMemory().createTable("Values", schemaOf(fields.get()));
    CopyRows(rows.get(), nullptr, newTable(copy).get());
    return copy;
}

bool hasValueTable(const RasterSource& file, int32_t band) {
    const std::shared_ptr<const RasterInfo> info = file.info();
    const BandInfo& own = infoOf(*info, band);
    return isInteger(own.type) && (own.hasTable || hasTableBeside(file, band));
}

namespace {

// Whether the counts are missing from the columns: this driver stores them as the file's histogram and drops the
// column. Colour tables never had counts.
bool lostItsCounts(const RasterSource& file, const AttributeTable& table) {
    return file.info()->driver == "HFA" && !columnNamed(table, "Count") && !std::ranges::all_of(table, isOfColorTable);
}

AttributeTable tableInFile(const RasterSource& file, int32_t band) {
    AttributeTable table = withValues(file.table(band));
    if (lostItsCounts(file, table)) table.push_back({"Count", std::vector<int64_t>(rowsOf(table))});
    return table;
}

std::vector<int64_t> valuesOf(const AttributeTable& columns) {
    std::vector<int64_t> values;
    std::visit(
        [&](const auto& cells) {
            for (const auto& cell : cells) values.push_back(static_cast<int64_t>(numberOf(Value(cell))));
        },
        columnNamed(columns, "Value")->cells);
    return values;
}

bool isSameCell(const AttributeColumn& one, size_t row, const AttributeColumn& other, size_t otherRow) {
    return std::visit(
        [&](const auto& cells) {
            const auto* const others = std::get_if<std::decay_t<decltype(cells)>>(&other.cells);
            if (!others) return false;
            const auto &a = cells[row], &b = (*others)[otherRow];
            return a == b || (a != a && b != b);  // not-a-number is no value
        },
        one.cells);
}

// Takes changes of the stored table into an open one. Rows are matched by their value. An open table keeps its fields,
// as its user relies on them. Cells that were changed in it since `oldColumns` aren't in the file yet, and stay.
void takeOver(Table table, const Table& storedTable, const AttributeTable& oldColumns) {
    struct Place {  // of a field that both tables have
        size_t ownField, storedField;
        const AttributeColumn *currentColumn, *oldColumn;
    };
    const AttributeTable now = columnsOf(table);
    std::vector<Place> places;
    for (size_t i = 0; i < storedTable.schema().fields.size(); ++i) {
        const std::string& name = storedTable.schema().fields[i].name;
        if (const int own = table.schema().find(name); own >= 0)
            places.push_back({static_cast<size_t>(own), i, columnNamed(now, name), columnNamed(oldColumns, name)});
    }
    const auto value = static_cast<size_t>(storedTable.schema().find("Value")),
               ownValue = static_cast<size_t>(table.schema().find("Value"));
    std::multimap<int64_t, Row> storedRows;
    Cursor theirs = storedTable.search();
    for (Row row; theirs.readNext(row);) storedRows.emplace(static_cast<int64_t>(numberOf(row.values[value])), row);
    std::multimap<int64_t, size_t> knownRows;
    for (const int64_t number : valuesOf(oldColumns)) knownRows.emplace(number, knownRows.size());

    Transaction change(table.database());
    Cursor rows = table.search();
    size_t number = 0;
    for (Row row; rows.readNext(row); ++number) {
        const auto storedRow = storedRows.find(static_cast<int64_t>(numberOf(row.values[ownValue])));
        const auto oldRow = knownRows.extract(
            storedRow == storedRows.end() ? static_cast<int64_t>(numberOf(row.values[ownValue])) : storedRow->first);
        if (storedRow == storedRows.end()) {
            if (oldRow) table.remove(row.id);  // the row was deleted in the file; without `oldRow` it is new here
            continue;
        }
        const std::vector<Value> oldValues = row.values;
        for (const Place& place : places) {
            // Rows and fields that were added in both tables have no earlier cells to compare with.
            const bool isTheirs = oldRow && place.currentColumn && place.oldColumn
                                      ? isSameCell(*place.currentColumn, number, *place.oldColumn, oldRow.mapped())
                                      : isNull(row.values[place.ownField]);
            if (isTheirs) row.values[place.ownField] = storedRow->second.values[place.storedField];
        }
        if (row.values != oldValues) table.update(row);
        storedRows.erase(storedRow);
    }
    for (const auto& [number, from] : storedRows) {
        if (knownRows.contains(number)) continue;  // the row was deleted here
        Row row = table.newRow();
        for (const Place& place : places) row.values[place.ownField] = from.values[place.storedField];
        table.insert(row);
    }
    change.commit();
}

// Adds the fields that others have added to the stored table since this one was opened. Values that the stored table
// lacks keep their colour in the file, or are opaque.
void addFields(AttributeTable& table, const AttributeTable& stored, const Colors& colors) {
    std::map<int64_t, size_t> rows;
    for (const AttributeColumn& column : stored) {
        if (columnNamed(table, column.name)) continue;
        if (rows.empty())
            for (const int64_t value : valuesOf(stored)) rows.emplace(value, rows.size());
        const auto channel =
            std::ranges::find_if(colorChannels, [&](const auto& one) { return equalNoCase(one.first, column.name); });
        const auto colorOf = [&](int64_t value) {
            const bool isInFile = value >= 0 && value < static_cast<int64_t>(colors.size());
            return (isInFile ? colors[static_cast<size_t>(value)] : ColorEntry()).*channel->second;
        };
        AttributeColumn newColumn{column.name, {}};
        std::visit(
            [&](const auto& cells) {
                std::decay_t<decltype(cells)> newCells;
                for (const int64_t value : valuesOf(table)) {
                    const auto row = rows.find(value);
                    auto& cell = newCells.emplace_back();
                    if (row != rows.end()) cell = cells[row->second];
                    else if constexpr (std::is_same_v<decltype(newCells), std::vector<int64_t>>)
                        if (channel != std::end(colorChannels)) cell = colorOf(value);
                }
                newColumn.cells = std::move(newCells);
            },
            column.cells);
        table.push_back(std::move(newColumn));
    }
}

// Adds values that no pixel has any more, with counts of 0, if the stored table describes them. Files with a palette list
// all 256 values.
void addGoneValues(AttributeTable& countedValues, const AttributeTable& stored) {
    const std::vector<int64_t> values = valuesOf(countedValues), known = valuesOf(stored);
    std::set<int64_t> there(values.begin(), values.end());
    for (size_t row = 0; row < known.size(); ++row) {
        if (!isDescribed(stored, row) || !there.insert(known[row]).second) continue;
        for (AttributeColumn& column : countedValues)
            std::visit([](auto& cells) { cells.emplace_back(); }, column.cells);
        std::get<std::vector<int64_t>>(countedValues[0].cells).back() = known[row];
    }
}

std::optional<Table> storedTable(const std::shared_ptr<RasterSource>& file, int32_t band,
                                 std::shared_ptr<void> companion, Completion complete) {
    if (!hasValueTable(*file, band)) return std::nullopt;
    if (hasTableBeside(*file, band)) {
        const Table table = openDbf(
            besideOf(*file),
            [file, band, companion](const Table* changed) {
                storeInFile(*file, band, changed ? coloredColumnsOf(*changed, file->colors(band)) : AttributeTable());
            },
            {}, complete);
        if (table.schema().find("Value") >= 0) return table;  // a table without values can't belong to the pixels
    }
    if (!infoOf(*file->info(), band).hasTable) return std::nullopt;
    return newValueTable(file, band, tableInFile(*file, band), std::move(companion), std::move(complete));
}

// The extension of the file that holds the table, if another program has written pixels since without updating it. Null
// for a file that can't be written: it would be counted anew at each request.
const char* outdatedCompanion(const RasterSource& file, int32_t band) {
    const char* const companion = hasTableBeside(file, band) ? ".vat.dbf" : ".aux.xml";
    const std::string path = file.path() + companion;
    if (!isAuxOutdated(file.path(), companion) || ::access(path.c_str(), W_OK) != 0) return nullptr;
    std::string text;  // or the table is in the raster's own file
    const bool isThere = hasTableBeside(file, band) ||
                         (readFileIfThere(path, text) && text.find("<GDALRasterAttributeTable") != text.npos);
    return isThere ? companion : nullptr;
}

bool awaitsCounts(const Table& table, bool isOutdated) {
    const int count = table.schema().find("Count");
    return count >= 0 && table.count() > 0 &&
           (isOutdated ||
            table.count({.where = table.schema().fields[static_cast<size_t>(count)].name + " <> 0"}) == 0);
}

void countAnew(Table& table, const AttributeTable& counted) {
    const auto& values = std::get<std::vector<int64_t>>(counted[0].cells);
    const auto& numbers = std::get<std::vector<int64_t>>(counted[1].cells);
    std::map<int64_t, int64_t> counts;
    for (size_t i = 0; i < values.size(); ++i) counts.emplace(values[i], numbers[i]);

    const int value = table.schema().find("Value"), count = table.schema().find("Count");
    const bool saysMore = table.schema().fields.size() > 2;
    const auto valueAt = [](Row& row, int place) -> Value& { return row.values[static_cast<size_t>(place)]; };
    Transaction transaction(table.database());
    Cursor rows = table.search();
    for (Row row; rows.readNext(row);) {
        const auto found = counts.extract(static_cast<int64_t>(numberOf(valueAt(row, value))));
        valueAt(row, count) = found ? found.mapped() : 0;
        if (found || saysMore) table.update(row, {count});
        else table.remove(row.id);
    }
    for (const auto& [number, times] : counts) {
        Row row = table.newRow();
        valueAt(row, value) = number;
        valueAt(row, count) = times;
        table.insert(row);
    }
    transaction.commit();
}

// Brings the counts of a table up to date. False when they couldn't be stored in the file.
bool completeCounts(const std::shared_ptr<RasterSource>& file, int32_t band, Table& table,
                    const std::function<void()>& renew) {
    const char* const outdatedFile = outdatedCompanion(*file, band);
    renew();  // the time of a file doesn't tell whether rows in memory are old
    if (!awaitsCounts(table, outdatedFile)) return true;
    file->flush();  // whatever is written after this removes the counts again
    const auto revision = [&] {
        RasterSource::open(file->path());  // updates the file's state, even if it was checked a moment ago
        return file->revision();
    };
    try {
        // A file that was just written gets another revision on the second look, with the same pixels: hence two
        // attempts.
        for (int counts = 0; counts < 2; ++counts) {
            const uint64_t oldRevision = revision();
            const AttributeTable countedValues = countValues({file, band, 1});
            // Others may have counted at the same time: the later one finds their rows and adds none twice.
            const auto turn = file->turn();
            std::optional<WriteTurn> amongProcesses;
            if (::access(besideOf(*file).c_str(), W_OK) == 0) amongProcesses.emplace(besideOf(*file));
            renew();
            countAnew(table, countedValues);
            if (revision() != oldRevision) continue;
            table.database().keep();
            if (outdatedFile) renewAux(file->path(), outdatedFile);  // the old counts may have been right
            return true;
        }
        return false;
    } catch (const Failure& failure) {
        if (failure.code() == E_CANCELLED) throw;
        if (traces(1)) writeTrace("raster.value_table", failure.text());  // the table may be readable all the same
        return false;
    }
}

}  // namespace

std::optional<Table> storedValueTable(const std::shared_ptr<RasterSource>& file, int32_t band,
                                      std::shared_ptr<void> companion) {
    return storedTable(file, band, std::move(companion), {});
}

std::optional<Table> openValueTable(const std::shared_ptr<RasterSource>& file, int32_t band,
                                    std::shared_ptr<void> companion) {
    return storedTable(file, band, std::move(companion),
                       [file, band, isDone = false](Table table, const std::function<void()>& renew) mutable {
                           if (isDone) return true;
                           const bool isKept = completeCounts(file, band, table, renew);
                           isDone = true;  // unless somebody has stopped it
                           return isKept;
                       });
}

Table tableInMemory(const AttributeTable& columns) { return tableOf("Values", columns); }

Table newValueTable(const std::shared_ptr<RasterSource>& file, int32_t band, const AttributeTable& columns,
                    std::shared_ptr<void> companion, Completion complete) {
    Table table = tableOf(splitPath(file->path()).name + ".vat", columns);
    // Others may have changed the table in the file since: each caller who asks the band gets a table object of its
    // own.
    struct Seen {
        std::shared_ptr<const RasterInfo> info;
        AttributeTable ownColumns;     // the columns as they were then
        AttributeTable storedColumns;  // the columns that others have stored
    };
    const auto lastSeen = std::make_shared<Seen>(file->info(), columnsOf(table));
    const auto look = [file, band, lastSeen, name = table.name()](const Database& base, bool isNeeded) {
        const std::shared_ptr<const RasterInfo> currentInfo = file->info();
        if (currentInfo == lastSeen->info && !isNeeded) return false;
        const bool isThere = base.has(name) && infoOf(*currentInfo, band).hasTable;
        if (isThere) {
            const Table stored = tableOf(name, tableInFile(*file, band));
            takeOver(base.table(name), stored, lastSeen->ownColumns);
            lastSeen->storedColumns = columnsOf(stored);
        }
        lastSeen->info = currentInfo;
        return isThere;
    };
    table.database().keepBy(
        [file, band, lastSeen, look, name = table.name(), companion = std::move(companion)](const Database& base,
                                                                                            const std::set<int64_t>&) {
            const auto turn = file->turn();
            std::optional<WriteTurn> amongProcesses;
            if (::access(file->path().c_str(), W_OK) == 0) amongProcesses.emplace(file->path());
            RasterSource::open(file->path());  // updates the file's state, even if it was checked a moment ago
            // Others may have stored a table first, while a cursor went through this one, or may have a field that is
            // new here.
            look(base,
                 base.has(name) && std::ranges::any_of(lastSeen->storedColumns, [&](const AttributeColumn& column) {
                     return !columnNamed(lastSeen->ownColumns, column.name) &&
                            base.table(name).schema().find(column.name) >= 0;
                 }));
            AttributeTable own, now;
            if (base.has(name)) {
                own = columnsOf(base.table(name));
                now = coloredColumnsOf(base.table(name), file->colors(band));
                addFields(now, lastSeen->storedColumns, file->colors(band));
            }
            file->setTable(band, now);
            lastSeen->info = file->info();
            lastSeen->ownColumns = std::move(own);
        },
        [file, lastSeen, look, name = table.name(), complete = std::move(complete)](const Database& base) {
            const auto renew = [&] {
                if (look(base, false)) lastSeen->ownColumns = columnsOf(base.table(name));
            };
            file->follow();
            renew();
            if (complete && base.has(name))
                complete(base.table(name),
                         [&] { RasterSource::open(file->path()), renew(); });  // updates the file's state first
        });
    return table;
}

void writeValueTable(RasterSource& file, int32_t band, const Table& table) {
    const AttributeTable columns = coloredColumnsOf(table, file.colors(band));
    if (!hasPlaceBeside(file, band)) return file.setTable(band, columns);
    checkMayRead(besideOf(file));
    writeDbf(besideOf(file), table);
    storeInFile(file, band, columns);
}

void writeCounts(const std::shared_ptr<RasterSource>& file, int32_t band, AttributeTable countedValues) {
    const std::optional<Table> storedTable = storedValueTable(file, band);
    if (storedTable) {
        AttributeTable before = columnsOf(*storedTable);
        std::erase_if(before, [](const AttributeColumn& column) { return isCountColumn(column.name); });
        addGoneValues(countedValues, before);
        addFields(countedValues, before, file->colors(band));
    }
    writeValueTable(*file, band, tableOf("Values", countedValues, storedTable ? storedTable->schema() : TableSchema()));
}

void dropValueTable(RasterSource& file, int32_t band) {
    if (hasTableBeside(file, band)) removeDbf(besideOf(file));
    if (infoOf(*file.info(), band).hasTable) file.setTable(band, {});
}

}  // namespace vexa

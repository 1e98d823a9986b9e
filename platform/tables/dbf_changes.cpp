/*
 * Writes changed rows of a table in memory back to a dBASE file that other programs may change
 * too, and reads their changes. `keep` first tries to write only the changed cells in place; when
 * a column is too narrow, a field is new or a text needs UTF-8, it replaces the whole file.
 * `renew` goes the other way and matches the table's rows to the records of the file. Both rest on
 * what was last known: the bytes with their layout, the records noted since, and the stamp that
 * shows whether the file has changed.
 */
#include "platform/tables/dbf_changes.h"

#include "platform/core/file.h"
#include "platform/tables/code_page.h"
#include "platform/tables/dbf.h"
#include "platform/tables/field_names.h"
#include "platform/tables/locked_file.h"

#include <ctime>
#include <filesystem>

namespace vexa {
namespace {

// Two different values still count as the same if they give the same cell, as a number may lose
// digits when written. Texts are compared by value alone, and a null differs from anything but a
// null.
bool isSame(const DbfColumn& column, const Value& old, const Value& now) {
    if (old == now) return true;
    if (column.type == 'C' || !column.canBeWritten() || isNull(old) || isNull(now)) return false;
    const Recoder plain(Recoder::utf8, Recoder::utf8);
    return column.cellOf(old, plain) == column.cellOf(now, plain);
}

// Rewrites the whole file with columns for new fields, with at least the given column widths, and in UTF-8 if asked.
std::string rebuilt(const std::string& bytes, const DbfLayout& oldLayout, std::span<const Field> newFields, bool inUtf8,
                    const std::map<size_t, int>& widths = {}) {
    const size_t count = std::min(oldLayout.count, oldLayout.recordsIn(bytes.size()));
    const auto record = [&](size_t i) { return std::string_view(bytes).substr(oldLayout.placeOf(i), oldLayout.width); };
    const Recoder toUtf8(oldLayout.codePage, Recoder::utf8),
        fromUtf8(Recoder::utf8, inUtf8 ? Recoder::utf8 : oldLayout.codePage);
    // Only texts depend on the code page. All other cells are copied byte for byte.
    const auto isRecoded = [&](const DbfColumn& column) { return inUtf8 && column.type == 'C'; };
    const auto recoded = [&](const DbfColumn& column, std::string_view cells) {
        return textOf(column.read(cells, toUtf8));
    };
    std::vector<DbfColumn> columns = oldLayout.columns;
    // A name is cut to the bytes it takes in the file's code page and then converted back, so that
    // names are kept unique in the form in which they are written.
    FieldNames names(longestDbfName, [&](const std::string& name, size_t most) {
        std::string cut = name;
        if (!fromUtf8.convert(cut, most))
            fail(E_FAIL, "The field name \"" + name + "\" has letters that the file's code page lacks.");
        Recoder(inUtf8 ? Recoder::utf8 : oldLayout.codePage, Recoder::utf8).convert(cut);
        return cut;
    });
    for (DbfColumn& column : columns) {
        column.name = names.reserve(column.name);
        // Letters can take more bytes in UTF-8: ten times "é" fills 10 bytes in code page 1252,
        // but needs a width of 20. All records are measured, including deleted ones, because their
        // texts are copied too.
        for (size_t i = 0; isRecoded(column) && i < count; ++i)
            column.width = std::max(column.width, static_cast<int>(recoded(column, record(i)).size()));
        // The limit applies only to columns that grow here, so a file that already has wider ones
        // can still be rewritten.
        if (column.width > oldLayout.columns[static_cast<size_t>(&column - columns.data())].width && column.width > 254)
            fail(E_INVALIDARG, "The texts of the field " + column.name + " are too long for UTF-8.");
    }
    for (const auto& [column, width] : widths) columns[column].width = std::max(columns[column].width, width);
    for (const Field& field : newFields) columns.push_back(dbfColumnFor(field, names.reserve(field.name)));

    // The new descriptions go between the old ones and the rest of the head, which is kept. With
    // two columns and a head of 97 bytes, one new field is inserted at 96 and the head grows to
    // 129.
    const size_t oldEnd = 32 + 32 * oldLayout.columns.size(), headSize = oldLayout.headSize + 32 * newFields.size();
    std::string head = bytes.substr(0, oldEnd) + std::string(32 * newFields.size(), 0) +
                       bytes.substr(oldEnd, oldLayout.headSize - oldEnd);
    // Some files store each column's place in its description, and the first place is never 0
    // there. Such places must be computed anew, as columns may have become wider.
    const bool tellsPlaces = bytes.compare(32 + 12, 4, std::string(4, 0)) != 0;
    size_t width = 1;
    for (size_t i = 0; i < columns.size(); ++i) {
        std::string name = columns[i].name;
        fromUtf8.convert(name);
        describeDbfColumn(head, 32 + 32 * i, columns[i], name);
        if (tellsPlaces) putNumber(head, 32 + 32 * i + 12, width, 4);
        width += static_cast<size_t>(columns[i].width);
    }
    if (width > 65535 || headSize > 65535) fail(E_INVALIDARG, "The table is too wide for dBASE.");
    dateDbf(head);
    putNumber(head, 4, count, 4);
    putNumber(head, 8, headSize, 2);
    putNumber(head, 10, width, 2);
    // This byte marks the old code page, which no longer holds for the texts. replaceBehindLinks
    // writes the .cpg file that names the new one.
    if (inUtf8) head[29] = 0;
    for (size_t i = 0; i < count; ++i) {
        // The deletion mark is copied, and deleted records stay in the file, so no record changes
        // its number.
        head += record(i)[0];
        for (size_t k = 0; k < columns.size(); ++k) {
            const auto size = static_cast<size_t>(columns[k].width);
            if (k >= oldLayout.columns.size()) {
                head += columns[k].cellOf({}, fromUtf8);
            } else if (isRecoded(columns[k])) {
                const std::string text = recoded(oldLayout.columns[k], record(i));
                // The size can't be less than the text's, because the column was widened above for
                // the same texts.
                head += text + std::string(size - text.size(), ' ');
            } else {
                const std::string_view cell = oldLayout.columns[k].cell(record(i));
                // The spaces go before the cell, so numbers stay at the right: "  42" in a column
                // widened from 4 to 6 becomes "    42".
                head += std::string(size - cell.size(), ' ').append(cell);
            }
        }
    }
    return head + '\x1a';
}

// Follows symbolic links and replaces their target, so that all names lead to the same new file.
void replaceBehindLinks(const std::string& path, const std::string& newContent, bool inUtf8) {
    const auto behind = [](const std::string& name) { return std::filesystem::weakly_canonical(name).string(); };
    const std::string real = behind(path);
    // The .cpg is written beside the link and beside its target, so the code page is found by
    // either name. The set drops the second path if both are the same.
    if (inUtf8)
        for (const std::string& page : std::set{behind(cpgOf(path)), behind(cpgOf(real))})
            replaceFile(page, Recoder::utf8);
    replaceFile(real, newContent);
}

}  // namespace

std::string readDbfBytes(const std::string& path) { return LockedFile(path, LockedFile::read).bytes(); }

void recodeDbf(const std::string& path) {
    const LockedFile file(path, LockedFile::write);
    const std::string bytes = file.bytes();
    // Converting from a guessed code page could garble the existing texts for good, so the user
    // has to name it first.
    if (codePageOf(path, bytes).isGuess)
        fail(E_INVALIDARG, "The new texts have letters that " + path +
                               " may lack, as nothing tells its code page. Write that to " + cpgOf(path) +
                               ", for example 1252, and try again.");
    replaceBehindLinks(path, rebuilt(bytes, DbfLayout::of(path, bytes), {}, true), true);
}

// The integer widths have room for the sign: -32768 takes 6 characters and -2147483648 takes 11. A
// text without a length gets 254, and one of length 300 is limited to 254 as well.
DbfColumn dbfColumnFor(const Field& field, std::string name) {
    switch (field.type) {
        case FieldType::smallInteger: return {std::move(name), 'N', 6};
        case FieldType::integer: return {std::move(name), 'N', 11};
        case FieldType::bigInteger: return {std::move(name), 'N', 18};
        case FieldType::single:
        case FieldType::real: return {std::move(name), 'F', 24, 15};
        case FieldType::date: return {std::move(name), 'D', 8};
        case FieldType::blob:
        case FieldType::raster: fail(E_INVALIDARG, "A dBASE table can't hold the bytes of " + field.name + ".");
        default: return {std::move(name), 'C', std::clamp(field.length > 0 ? field.length : 254, 1, 254)};
    }
}

// The name is filled up with zeros to 11 bytes, so one of 10 characters still ends with a zero. A
// text column has no decimals, so their byte holds the upper part of its width: 300 is stored as
// 44 and 1.
void describeDbfColumn(std::string& head, size_t offset, const DbfColumn& column, std::string_view writtenName) {
    std::string name(writtenName);
    name.resize(11);
    head.replace(offset, 11, name);
    head[offset + 11] = column.type;
    head[offset + 16] = static_cast<char>(column.width);
    head[offset + 17] = static_cast<char>(column.type == 'C' ? column.width / 256 : column.decimals);
}

void dateDbf(std::string& head) {
    const std::time_t now = std::time(nullptr);
    std::tm day{};
    gmtime_r(&now, &day);
    // The year is stored as the years since 1900, which is just what tm_year holds, so 2024
    // becomes 124. Months are counted from 0 in tm_mon, but from 1 in the file.
    head[1] = static_cast<char>(day.tm_year);
    head[2] = static_cast<char>(day.tm_mon + 1);
    head[3] = static_cast<char>(day.tm_mday);
}

// The bytes to write at each offset of the file; adjacent ones are joined.
struct DbfChanges::Pieces {
    // The parts are written in the order in which they were added, and piecesFor relies on that.
    std::vector<std::pair<size_t, std::string>> parts;
    std::map<size_t, int> widths;  // required widths of columns that are too narrow
    void add(size_t at, std::string_view bytes) {
        if (!parts.empty() && parts.back().first + parts.back().second.size() == at) parts.back().second += bytes;
        else parts.emplace_back(at, bytes);
    }
};

// Both layouts start out equal. `origin_` keeps describing `bytes_`, while `layout_` follows the
// file when `keep` rewrites it with other columns.
DbfChanges::DbfChanges(std::string path, std::string bytes, DbfLayout layout, const FileStamp& stamp)
    : path_(std::move(path)), bytes_(std::move(bytes)), origin_(layout), layout_(std::move(layout)), stamp_(stamp) {}

// Gives what the file was last known to hold for a row. Noted records come first, as they are
// newer than `bytes_`; a note without a value says that the row has no record. Otherwise row id 1
// stands for record 0, and so on.
std::optional<DbfChanges::Known> DbfChanges::recordOf(int64_t id) const {
    if (const auto found = syncedRecords_.find(id); found != syncedRecords_.end()) return found->second;
    const auto record = static_cast<size_t>(id - 1);
    // The record must lie in the bytes up to its end, since a head can promise more than is there.
    if (id < 1 || record >= origin_.count || origin_.placeOf(record + 1) > bytes_.size()) return std::nullopt;
    const std::string_view cells = std::string_view(bytes_).substr(origin_.placeOf(record), origin_.width);
    Known known{record, {}, cells[0] == DbfLayout::deletedMark};
    const Recoder toUtf8(origin_.codePage, Recoder::utf8);
    for (const DbfColumn& column : origin_.columns) known.values.push_back(column.read(cells, toUtf8));
    return known;
}

// Only collects what has to be written, so `keep` can drop the result and start over. `count` is a
// copy that grows with each new row, and `newRecords` takes effect only when `keep` adopts it.
DbfChanges::Pieces DbfChanges::piecesFor(const Table& table, const std::set<int64_t>& rows, const DbfLayout& fileLayout,
                                         size_t count, std::map<int64_t, std::optional<Known>>& newRecords) const {
    Pieces pieces;
    const size_t oldCount = count;
    const Recoder fromUtf8(Recoder::utf8, fileLayout.codePage);
    for (const int64_t id : rows) {
        std::optional<Row> row = table.get(id);
        std::optional<Known> oldRecord = recordOf(id);
        if (!row) {
            // The row was added and removed between two saves, or its record is already marked as
            // deleted.
            if (!oldRecord || oldRecord->isDeleted) continue;
            pieces.add(fileLayout.placeOf(oldRecord->record), {&DbfLayout::deletedMark, 1});
            oldRecord->isDeleted = true;
            newRecords[id] = std::move(*oldRecord);
            continue;
        }
        // New rows go behind the last record. With 5 records, the first new row gets record 5,
        // counted from 0, the next gets 6, and the count ends at 7.
        const size_t record = oldRecord ? oldRecord->record : count++, offset = fileLayout.placeOf(record);
        if (!oldRecord || oldRecord->isDeleted) pieces.add(offset, " ");
        for (size_t i = 0; i < fileLayout.columns.size(); ++i) {
            const DbfColumn& column = fileLayout.columns[i];
            const Value& value = row->values[i];
            // The search goes on after a narrow column, so that a single rewrite can widen all of
            // them to the largest width needed.
            if (const int width = column.widthFor(value); width > column.width) {
                pieces.widths[i] = std::max(pieces.widths[i], width);
                continue;
            }
            // A record from before a field was added has no value for it, which counts as null.
            // All cells of a new record are written, as nothing is there yet.
            if (!oldRecord || !isSame(column, i < oldRecord->values.size() ? oldRecord->values[i] : Value(), value))
                pieces.add(offset + column.start, column.cellOf(value, fromUtf8));
        }
        newRecords[id] = Known{record, std::move(row->values)};
    }
    if (count > UINT32_MAX) fail(E_INVALIDARG, "The table has too many rows for dBASE.");
    if (count > oldCount) {
        // The first new record overwrites the old end mark, so another is put behind the last one.
        pieces.add(fileLayout.placeOf(count), "\x1a");
        std::string head = bytes_.substr(0, 8);
        dateDbf(head);
        putNumber(head, 4, count, 4);
        pieces.add(1, std::string_view(head).substr(1));  // last: the new records count only from here on
    }
    return pieces;
}

// The column is made as wide as the value needs, because `keep` widens narrow columns. Only a
// value that can't be written at any width is refused. Fields that the file doesn't have yet
// aren't checked.
void DbfChanges::check(int64_t row, size_t field, const Value& value) const {
    if (field >= layout_.columns.size() || layout_.columns[field].type == 'C') return;  // texts are cut to fit
    DbfColumn column = layout_.columns[field];
    column.width = column.widthFor(value);
    try {
        column.cellOf(value, Recoder(Recoder::utf8, Recoder::utf8));
    } catch (const Failure&) {
        const std::optional<Known> old = recordOf(row);
        // A value that doesn't fit its column is accepted if it is unchanged, because only changed values are written.
        if (!old || old->values.size() <= field || old->values[field] != value) throw;
    }
}

void DbfChanges::keep(const Table& table, const std::set<int64_t>& rows) {
    // If another program has deleted the file, it isn't created again.
    if (!fileExists(path_)) fail(E_FAIL, "The table " + path_ + " has been deleted.");
    std::map<size_t, int> widths;
    // Each pass opens and examines the file anew. A pass that finds a missing letter or a narrow
    // column has written nothing yet; it notes the need in `inUtf8` or `widths`, and the next pass
    // rewrites the whole file accordingly.
    for (bool inUtf8 = false;;) {
        LockedFile file(path_, LockedFile::write);
        // This must be known before anything is written, as writing changes the stamp.
        const bool isOurs = stampOf(path_) == stamp_;
        DbfLayout fileLayout = DbfLayout::of(path_, file.bytes(65536));
        if (!fileLayout.sameColumns(layout_))
            fail(E_FAIL, "The table " + path_ + " has got other fields since it was opened.");
        // This counts the records that the file has room for, whatever its head says. Further down
        // the smaller of both numbers decides where new records go.
        const size_t count = fileLayout.recordsIn(file.size());
        if (count < layout_.recordsIn(stamp_.size))
            fail(E_FAIL, "The table " + path_ + " has lost records since it was opened: the others have moved.");
        const std::vector<Field>& fields = table.schema().fields;
        std::string newContent;  // the new content, when the file is rewritten as a whole
        if (inUtf8 || !widths.empty() || fields.size() > fileLayout.columns.size()) {
            newContent =
                rebuilt(file.bytes(), fileLayout, std::span(fields).subspan(fileLayout.columns.size()), inUtf8, widths);
            fileLayout = DbfLayout::of(path_, newContent);
            // The .cpg file is written only together with the new content, so the layout can't
            // have learned the new code page from it.
            if (inUtf8) fileLayout.codePage = Recoder::utf8;
        }
        std::map<int64_t, std::optional<Known>> newRecords;
        Pieces pieces;
        try {
            pieces = piecesFor(table, rows, fileLayout, std::min(fileLayout.count, count), newRecords);
        } catch (const Failure& failure) {
            if (failure.code() != E_FAIL || fileLayout.codePage == Recoder::utf8) throw;
            inUtf8 = true;  // the text has characters that the file's code page lacks
            continue;
        }
        if (!pieces.widths.empty()) {
            widths = std::move(pieces.widths);
            continue;
        }
        if (newContent.empty()) {
            // The head with the new count comes last. If writing stops before it, the head still
            // gives the old number of records.
            for (const auto& [at, bytes] : pieces.parts) file.put(at, bytes);
            if (!pieces.parts.empty()) file.sync();
        } else {
            for (const auto& [at, bytes] : pieces.parts) {
                // Pieces may reach beyond the end, as new records do, and std::string::replace
                // raises for an offset behind the end.
                newContent.resize(std::max(newContent.size(), at + bytes.size()));
                newContent.replace(at, bytes.size(), bytes);
            }
            replaceBehindLinks(path_, newContent, inUtf8);
            layout_ = fileLayout;
        }
        // If somebody else had written before, the old stamp stays, so that the next `renew`
        // notices the difference and reads their changes.
        if (isOurs) stamp_ = stampOf(path_);
        // merge leaves out the ids that are already there, so the records just written win over
        // older notes.
        newRecords.merge(syncedRecords_);
        syncedRecords_ = std::move(newRecords);
        return;
    }
}

void DbfChanges::renew(Table table) {
    // The stamp is older than the bytes read below, so a write in between shows up as a difference
    // next time.
    const FileStamp stamp = stampOf(path_);
    if (stamp == stamp_) return;
    std::string bytes = readDbfBytes(path_);
    DbfLayout fileLayout = DbfLayout::of(path_, bytes);
    if (!fileLayout.sameColumns(layout_))
        fail(E_FAIL, "The table " + path_ + " has got other fields since it was opened.");

    const auto cellsOf = [&](size_t record) {
        return std::string_view(bytes).substr(fileLayout.placeOf(record), fileLayout.width);
    };
    // Row id for each record; 0 for new records.
    std::vector<int64_t> ids(std::min(fileLayout.count, fileLayout.recordsIn(bytes.size())));
    Transaction transaction(table.database());
    // Finds the record of each row. Rows whose record is gone or marked as deleted are removed
    // from the table.
    for (const int64_t id : table.idsOf({})) {
        const auto synced = syncedRecords_.find(id);
        const size_t record = synced == syncedRecords_.end() ? static_cast<size_t>(id - 1) : synced->second->record;
        if (record < ids.size() && cellsOf(record)[0] != DbfLayout::deletedMark) ids[record] = id;
        else table.remove(id);
    }
    std::map<int64_t, std::optional<Known>> newRecords;
    const Recoder toUtf8(fileLayout.codePage, Recoder::utf8);
    for (size_t record = 0; record < ids.size(); ++record) {
        const std::string_view cells = cellsOf(record);
        if (cells[0] == DbfLayout::deletedMark) continue;
        Row row{.id = ids[record]};
        for (const DbfColumn& column : fileLayout.columns) row.values.push_back(column.read(cells, toUtf8));
        if (row.id == 0) row.id = table.insert(row);
        else if (const auto old = recordOf(row.id); !old || old->values != row.values) table.update(row);
        const auto number = static_cast<int64_t>(record) + 1;
        // A row whose id is its record's number needs no note, as recordOf finds it by itself. If
        // record 7, counted from 0, gets the row id 12, one note leads from 12 to record 7, and
        // another says that row 8 isn't there.
        if (row.id == number) continue;
        newRecords[row.id] = Known{record, std::move(row.values)};
        newRecords.try_emplace(number);  // the row with this id isn't in this record
    }
    transaction.commit();
    // What is known of the file changes only after the commit. If anything above raises, the old
    // stamp remains and the next call tries again.
    bytes_ = std::move(bytes);
    origin_ = layout_ = std::move(fileLayout);
    syncedRecords_ = std::move(newRecords);
    stamp_ = stamp;
}

}  // namespace vexa

#include "platform/tables/dbf.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/com/numbers.h"
#include "platform/tables/field_names.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>

namespace vexa {
namespace {

constexpr const char* utf8 = "UTF-8";

struct Column {
    std::string name;
    char type = 'C';
    int width = 0, decimals = 0;
};

std::string cpgOf(const std::string& path) { return std::filesystem::path(path).replace_extension(".cpg").string(); }

// The code page by the file beside the table, else by the table's own mark; what says nothing is Latin-1.
std::string codePageOf(const std::string& path, uint8_t mark) {
    std::string name;
    if (readFileIfThere(cpgOf(path), name)) {
        name.erase(name.find_last_not_of(" \t\r\n") + 1);
        if (!name.empty() && name.find_first_not_of("0123456789") == std::string::npos)
            name.insert(0, name.size() > 4 ? "" : "CP");
        if (equalNoCase(name, "UTF8") || name == "65001") return utf8;
        if (!name.empty()) return name;
    }
    switch (mark) {
        case 0x01: return "CP437";
        case 0x02: return "CP850";
        case 0x57:
        case 0x03: return "CP1252";
        case 0xC8: return "CP1250";
        case 0xC9: return "CP1251";
        default: return "ISO-8859-1";
    }
}

class Recoder {
public:
    Recoder(const std::string& from, const std::string& to) : plain_(equalNoCase(from, to)) {
        if (plain_) return;
        handle_ = iconv_open(to.c_str(), from.c_str());
        if (handle_ == reinterpret_cast<iconv_t>(-1))
            fail(E_FAIL, "The code page " + (to == utf8 ? from : to) + " is unknown.");
    }
    ~Recoder() {
        if (!plain_) iconv_close(handle_);
    }
    Recoder(const Recoder&) = delete;
    // False, and the text as it was, when it has letters that the other page lacks. What needs more than `most` bytes
    // is cut, never inside a character.
    bool convert(std::string& text, size_t most = std::string::npos) const {
        if (plain_) {
            if (most >= text.size()) return true;
            while (most > 0 && (text[most] & 0xC0) == 0x80) --most;
            return text.resize(most), true;
        }
        std::string out(std::min(text.size() * 4 + 4, most), 0);
        char *in = text.data(), *to = out.data();
        size_t left = text.size(), room = out.size();
        const size_t result = iconv(handle_, &in, &left, &to, &room);
        const bool isCut = result == static_cast<size_t>(-1) && errno == E2BIG && out.size() == most;
        iconv(handle_, nullptr, nullptr, nullptr, nullptr);
        if (result != 0 && !isCut) return false;
        out.resize(out.size() - room);
        text = std::move(out);
        return true;
    }

private:
    bool plain_;
    iconv_t handle_{};
};

std::string trimmed(std::string text) {
    text.erase(text.find_last_not_of(std::string_view(" \0", 2)) + 1);
    return text;
}

Field fieldOf(const Column& column) {
    switch (column.type) {
        case 'N':
        case 'F':
            if (column.decimals > 0 || column.type == 'F' || column.width > 18) return {column.name, FieldType::real};
            return {column.name, column.width < 5    ? FieldType::smallInteger
                                 : column.width < 10 ? FieldType::integer
                                                     : FieldType::bigInteger};
        case 'L': return {column.name, FieldType::smallInteger};
        case 'D': return {column.name, FieldType::date};
        default: return {column.name, FieldType::text, column.width};
    }
}

Value valueOf(const Column& column, const std::string& cell, const Recoder& toUtf8) {
    if (column.type == 'C') {
        std::string text = trimmed(cell);
        toUtf8.convert(text);
        return text.empty() ? Value() : Value(text);
    }
    if (column.type == 'L') {
        if (std::strchr("TtYy", cell[0]) && cell[0]) return int64_t{1};
        return std::strchr("FfNn", cell[0]) && cell[0] ? Value(int64_t{0}) : Value();
    }
    if (column.type == 'D') {
        if (cell.size() < 8 || cell.find_first_not_of("0123456789") != std::string::npos) return {};
        const std::string date = cell.substr(0, 4) + "-" + cell.substr(4, 2) + "-" + cell.substr(6, 2);
        double days;
        return date >= "0100" && readDate(date, days) ? Value(date) : Value();  // many write zeros for no date
    }
    int64_t whole;
    double real;
    if (column.decimals == 0 && readInteger(cell, whole))
        return column.type == 'F' || column.width > 18 ? Value(static_cast<double>(whole)) : Value(whole);
    return readNumber(cell, real) ? Value(real) : Value();  // blanks and asterisks say nothing
}

// With names as the code page writes them.
std::vector<Column> columnsFor(const Table& table, const std::string& codePage) {
    std::vector<Column> columns;
    const Recoder fromUtf8(utf8, codePage), toUtf8(codePage, utf8);
    const auto written = [&](std::string name, size_t most = longestDbfName) {
        if (!fromUtf8.convert(name, most))
            fail(E_FAIL, "The field name \"" + name + "\" has letters that the file's code page lacks.");
        return name;
    };
    FieldNames names(longestDbfName, [&](const std::string& name, size_t most) {
        std::string cut = written(name, most);
        toUtf8.convert(cut);
        return cut;
    });
    for (size_t i = 0; i < table.schema().fields.size(); ++i) {
        const Field& field = table.schema().fields[i];
        Column column{.name = written(names.take(field.name))};
        switch (field.type) {
            case FieldType::smallInteger: column.type = 'N', column.width = 6; break;
            case FieldType::integer: column.type = 'N', column.width = 11; break;
            case FieldType::bigInteger: column.type = 'N', column.width = 18; break;
            case FieldType::single:
            case FieldType::real: column.type = 'F', column.width = 24, column.decimals = 15; break;
            case FieldType::date: column.type = 'D', column.width = 8; break;
            case FieldType::blob: fail(E_INVALIDARG, "A dBASE table can't hold the bytes of " + field.name + ".");
            default: column.width = std::clamp(field.length > 0 ? field.length : 254, 1, 254);
        }
        columns.push_back(column);
    }
    return columns;
}

std::string cellOf(const Column& column, const Value& value, const Field& field, const Recoder& fromUtf8) {
    std::string cell;
    if (column.type == 'D') {
        for (const char c : textOf(value).substr(0, 10))
            if (c != '-') cell += c;
    } else if (column.type == 'F' && !isNull(value)) {
        const double number = numberOf(value);
        cell = numberText(number);  // the shortest that reads back the same; it always fits
    } else {
        cell = textOf(value);
        if (const auto* real = std::get_if<double>(&value); real && column.type == 'N')
            cell = numberText(static_cast<int64_t>(std::llround(*real)));
    }
    const auto width = static_cast<size_t>(column.width);
    if (!fromUtf8.convert(cell, column.type == 'C' ? width : std::string::npos))
        fail(E_FAIL, "The text \"" + cell + "\" has letters that the file's code page lacks.");
    if (cell.size() > width) fail(E_INVALIDARG, "The value " + cell + " doesn't fit the field " + field.name + ".");
    return column.type == 'C' || column.type == 'D' ? cell + std::string(width - cell.size(), ' ')
                                                    : std::string(width - cell.size(), ' ') + cell;
}

}  // namespace

Table readDbf(const std::string& path) {
    const std::string bytes = readFile(path);
    const auto number = [&](size_t at, size_t size) {
        uint32_t value = 0;
        std::memcpy(&value, bytes.data() + at, size);
        return size_t{value};
    };
    const auto damaged = [&] { fail(E_FAIL, path + " is no dBASE table, or a damaged one."); };
    if (bytes.size() < 33) damaged();
    const size_t head = number(8, 2), width = number(10, 2);
    size_t count = number(4, 4);
    if (head < 33 || head > bytes.size() || width < 1) damaged();
    const Recoder toUtf8(codePageOf(path, static_cast<uint8_t>(bytes[29])), utf8);
    std::vector<Column> columns;
    size_t total = 1;
    for (size_t at = 32; at + 32 <= head && bytes[at] != '\r'; at += 32) {
        Column column{trimmed(std::string(bytes.data() + at, strnlen(bytes.data() + at, 11))), bytes[at + 11],
                      static_cast<uint8_t>(bytes[at + 16]), static_cast<uint8_t>(bytes[at + 17])};
        if (column.type == 'C') column.width += column.decimals * 256, column.decimals = 0;
        if (column.width == 0) damaged();
        toUtf8.convert(column.name);
        total += static_cast<size_t>(column.width);
        columns.push_back(column);
    }
    if (total > width || columns.empty()) damaged();
    count = std::min(count, (bytes.size() - head) / width);

    TableSchema schema;
    FieldNames names;
    size_t start = head + 1;
    for (const Column& column : columns) {
        Field field = fieldOf(column);
        // Wide columns mostly hold small numbers; the rows tell.
        if (field.type == FieldType::bigInteger && column.width < 12) {
            const auto fits = [&](size_t row) {
                int64_t whole = 0;
                readInteger(std::string_view(bytes).substr(start + row * width, static_cast<size_t>(column.width)),
                            whole);
                return whole == static_cast<int32_t>(whole);
            };
            size_t row = 0;
            while (row < count && fits(row)) ++row;
            if (row == count) field.type = FieldType::integer;
        }
        start += static_cast<size_t>(column.width);
        field.name = names.take(column.name);
        schema.fields.push_back(field);
    }
    schema.idName = names.take(schema.idName);  // last, so that the file's own fields keep their names
    Database base = Database::inMemory();
    Table table = base.createTable(std::filesystem::path(path).stem().string(), schema);
    Transaction all(base);
    Row row;
    for (size_t i = 0; i < count; ++i) {
        size_t at = head + i * width;
        row.id = static_cast<int64_t>(i) + 1;
        row.values.clear();
        if (bytes[at++] == '*') continue;  // deleted
        for (const Column& column : columns) {
            row.values.push_back(valueOf(column, bytes.substr(at, static_cast<size_t>(column.width)), toUtf8));
            at += static_cast<size_t>(column.width);
        }
        table.insert(row);
    }
    all.commit();
    return table;
}

namespace {

std::string fileBytes(const Table& table, const std::string& codePage, uint8_t mark) {
    const std::vector<Column> columns = columnsFor(table, codePage);
    size_t width = 1;
    for (const Column& column : columns) width += static_cast<size_t>(column.width);
    const size_t head = 33 + 32 * columns.size();
    if (width > 65535 || head > 65535 || columns.empty())
        fail(E_INVALIDARG, "The table is too wide for dBASE, or has no fields.");

    std::string bytes(head, 0);
    const auto put = [&](size_t at, size_t value, size_t size) { std::memcpy(bytes.data() + at, &value, size); };
    const std::time_t now = std::time(nullptr);
    std::tm day{};
    gmtime_r(&now, &day);
    bytes[0] = 3;
    bytes[1] = static_cast<char>(day.tm_year), bytes[2] = static_cast<char>(day.tm_mon + 1),
    bytes[3] = static_cast<char>(day.tm_mday);
    put(8, head, 2), put(10, width, 2), put(29, mark, 1);
    for (size_t i = 0; i < columns.size(); ++i) {
        const size_t at = 32 + 32 * i;
        columns[i].name.copy(bytes.data() + at, 10);
        bytes[at + 11] = columns[i].type;
        bytes[at + 16] = static_cast<char>(columns[i].width), bytes[at + 17] = static_cast<char>(columns[i].decimals);
    }
    bytes[head - 1] = '\r';
    const Recoder fromUtf8(utf8, codePage);
    size_t count = 0;
    Cursor rows = table.search();
    for (Row row; rows.next(row); ++count) {
        bytes += ' ';
        for (size_t i = 0; i < columns.size(); ++i)
            bytes += cellOf(columns[i], row.values[i], table.schema().fields[i], fromUtf8);
    }
    if (count > UINT32_MAX) fail(E_INVALIDARG, "The table has too many rows for dBASE.");
    put(4, count, 4);
    return bytes + '\x1a';
}

}  // namespace

void writeDbf(const std::string& path, const Table& table) {
    std::ifstream old(path, std::ios::binary);
    char head[32];
    if (old.read(head, sizeof head)) {
        const uint8_t mark = static_cast<uint8_t>(head[29]);
        const std::string codePage = codePageOf(path, mark);
        if (codePage != utf8) {
            std::string bytes;
            try {
                bytes = fileBytes(table, codePage, mark);
            } catch (const Failure& failure) {
                if (failure.code() != E_FAIL) throw;
            }
            if (!bytes.empty()) return replaceFile(path, bytes);
        }
    }
    const std::string bytes = fileBytes(table, utf8, 0);
    replaceFile(cpgOf(path), utf8);
    replaceFile(path, bytes);
}

Table openDbf(const std::string& path) {
    const Table table = readDbf(path);
    // The connection holds the way, so the way must not hold the connection.
    table.database().keepBy([path, name = table.name()](const Database& base) {
        if (!fileExists(path)) fail(E_FAIL, "The table " + path + " has been deleted.");  // it stays so
        writeDbf(path, base.table(name));
    });
    return table;
}

void removeDbf(const std::string& path) {
    removeFile(path);
    removeFile(cpgOf(path));
}

}  // namespace vexa

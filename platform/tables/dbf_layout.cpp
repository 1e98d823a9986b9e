/*
 * Turns the header of a dBASE file into columns with offsets, and converts single cells between
 * their bytes and values. `DbfLayout::of` also settles the code page; after that, `read` and
 * `cellOf` work on one record or value with a recoder for that page. When a whole number is too
 * long, `widthFor` tells how wide its column has to become, and until then `cellOf` refuses the
 * number. Binary numbers are copied as they lie in memory, which matches the file on little-endian
 * machines.
 */
#include "platform/tables/dbf_layout.h"

#include "platform/com/numbers.h"
#include "platform/tables/code_page.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace vexa {
namespace {

std::string trimmed(std::string_view text) { return std::string(text.substr(0, text.find_last_not_of(' ') + 1)); }

// `size` may be at most 4. Bytes that aren't copied stay zero, so a number of two bytes gives its
// plain value.
size_t numberAt(std::string_view bytes, size_t at, size_t size) {
    uint32_t value = 0;
    std::memcpy(&value, bytes.data() + at, size);
    return value;
}

template<class Number> Number numberFromBytes(std::string_view cell) {
    Number number;
    std::memcpy(&number, cell.data(), sizeof number);
    return number;
}
template<class Number> std::string bytesOfNumber(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

// The result may be longer than the column, so callers compare the sizes. A whole number in a
// column with decimals goes through double to get them: 10 becomes "10.00" with two. If the fixed
// form is too wide, the shortest is returned: 12345678.5 with 11 decimals takes 20 characters, so
// a column of 19 gets "12345678.5".
std::string numberCell(const DbfColumn& column, const Value& value) {
    const auto* const whole = std::get_if<int64_t>(&value);
    if (whole && column.decimals > 0) return numberCell(column, static_cast<double>(*whole));
    const auto* number = std::get_if<double>(&value);
    if (!number) return textOf(value);
    const std::string shortest = numberText(*number);  // the shortest text that gives the same number
    const auto width = static_cast<size_t>(column.width);
    if (column.type == 'F' && shortest.size() <= width) return shortest;
    // The largest double has 309 digits before the point. If many decimals overflow the buffer,
    // to_chars returns its end, which counts as 400 characters and leads to the shortest text.
    char fixed[400];
    const auto end = std::to_chars(fixed, fixed + sizeof fixed, *number, std::chars_format::fixed, column.decimals).ptr;
    return static_cast<size_t>(end - fixed) <= width ? std::string(fixed, end) : shortest;
}

}  // namespace

void putNumber(std::string& bytes, size_t at, size_t value, size_t size) {
    std::memcpy(bytes.data() + at, &value, size);
}

bool DbfColumn::canBeWritten() const {
    return (type == 'I' && width == 4) || (type == 'B' && width == 8) || std::strchr("CNFDL", type);
}

// Example: -30000 in a column of width 5 with two decimals needs 6 + 1 + 2 = 9 characters, so 11
// is returned. A number that needs more than `most` gets the present width, and `cellOf` then
// refuses it.
int DbfColumn::widthFor(const Value& value) const {
    const auto* const whole = std::get_if<int64_t>(&value);
    const auto* const real = std::get_if<double>(&value);
    const bool isWhole = whole || (real && *real == std::trunc(*real) && std::abs(*real) < 1e18);
    if (!isWhole || (type != 'N' && type != 'F')) return width;
    if (numberCell(*this, value).size() <= static_cast<size_t>(width)) return width;
    const std::string digits = std::to_string(whole ? *whole : static_cast<int64_t>(*real));
    const int size = static_cast<int>(digits.size()) + (decimals > 0 ? 1 + decimals : 0);
    const int most = type == 'N' && decimals == 0 ? 18 : 24;  // other programs read wider integer columns as reals
    for (const int enough : {11, 18, most})                   // the widths that new files use
        if (size <= enough) return std::max(enough, width);
    return width;
}

Field DbfColumn::field() const {
    // The limits keep the largest number within its type: 9999 fits 16 bits, 999999999 fits 32,
    // and 18 digits fit 64.
    switch (type) {
        case 'N':
        case 'F':
            if (decimals > 0 || type == 'F' || width > 18) return {name, FieldType::real};
            return {name, width < 5    ? FieldType::smallInteger
                          : width < 10 ? FieldType::integer
                                       : FieldType::bigInteger};
        case 'I': return {name, FieldType::integer};
        case 'L': return {name, FieldType::smallInteger};
        case 'D': return {name, FieldType::date};
        case 'B':
            if (width == 8) return {name, FieldType::real};
            [[fallthrough]];
        default: return {name, FieldType::text, width};
    }
}

Value DbfColumn::read(std::string_view record, const Recoder& toUtf8) const {
    std::string_view cell = this->cell(record);
    // Binary cells come first because the cut at a zero byte below would shorten them.
    if (type == 'I' && width == 4) return int64_t{numberFromBytes<int32_t>(cell)};
    if (type == 'B' && width == 8) return numberFromBytes<double>(cell);
    if (type == 'L') {
        const bool isTrue = std::string_view("TtYy").find(cell[0]) != std::string_view::npos;
        return isTrue || std::string_view("FfNn").find(cell[0]) != std::string_view::npos ? Value(int64_t{isTrue})
                                                                                          : Value();
    }
    cell = cell.substr(0, cell.find('\0'));  // some programs write garbage after a zero byte
    if (type == 'C') {
        std::string text = trimmed(cell);
        toUtf8.convert(text);
        return text.empty() ? Value() : Value(text);
    }
    if (type == 'D') {
        if (cell.size() < 8 || cell.find_first_not_of("0123456789") != std::string_view::npos) return {};
        // As the year has four digits, comparing the texts compares the years, and "0000-00-00"
        // falls below "0100".
        const std::string digits(cell),
            date = digits.substr(0, 4) + "-" + digits.substr(4, 2) + "-" + digits.substr(6, 2);
        double days;
        // Many programs write zeros for a missing date, so these are read as null.
        return date >= "0100" && readDate(date, days) ? Value(date) : Value();
    }
    if (type != 'N' && type != 'F') {  // other types can't be read; memos hold a position in another file
        std::string text = trimmed(cell);
        text.erase(0, text.find_first_not_of(' '));
        return text.empty() || text.find_first_not_of("0123456789") != std::string::npos ? Value() : Value(text);
    }
    int64_t whole;
    double real;
    // The types match those of `field`, which calls F columns and those wider than 18 real. Text
    // that is no integer, such as 1.5 in a column without decimals, is tried as a real next.
    if (decimals == 0 && readInteger(cell, whole))
        return type == 'F' || width > 18 ? Value(static_cast<double>(whole)) : Value(whole);
    return readNumber(cell, real) ? Value(real) : Value();  // blanks and asterisks mean null
}

std::string DbfColumn::cellOf(const Value& value, const Recoder& fromUtf8) const {
    const auto size = static_cast<size_t>(width);
    const auto refuse = [&] {
        fail(E_INVALIDARG, "The value " + textOf(value) + " doesn't fit the field " + name + ".");
    };
    // A record needs bytes for these columns too, so null gives an empty cell instead of an error.
    if (!canBeWritten()) {
        if (!isNull(value)) fail(E_INVALIDARG, "The field " + name + " can't be changed here.");
        return std::string(size, type == 'M' ? ' ' : '\0');
    }
    std::string cell;
    switch (type) {
        case 'I': {
            // This type has no mark for null, so null is stored as 0 and is read back as 0.
            const int64_t whole = isNull(value) ? 0 : std::llround(numberOf(value));
            // The cast drops the upper bits: 2147483648 becomes -2147483648, so the comparison
            // fails.
            if (whole != static_cast<int32_t>(whole)) refuse();
            return bytesOfNumber(static_cast<int32_t>(whole));
        }
        case 'B': return bytesOfNumber(isNull(value) ? 0 : numberOf(value));
        case 'L':
            return std::string(isNull(value) ? "?" : numberOf(value) != 0 ? "T" : "F") + std::string(size - 1, ' ');
        case 'D':
            for (const char c : textOf(value).substr(0, 10))
                if (c != '-') cell += c;
            break;
        case 'C':
            cell = textOf(value);
            if (!fromUtf8.convert(cell, size))
                fail(E_FAIL, "The text \"" + cell + "\" has letters that the file's code page lacks.");
            break;
        default: cell = isNull(value) ? "" : numberCell(*this, value);
    }
    if (cell.size() > size) refuse();
    const std::string blanks(size - cell.size(), ' ');
    return type == 'C' || type == 'D' ? cell + blanks : blanks + cell;
}

bool DbfLayout::sameColumns(const DbfLayout& other) const {
    // Offsets aren't compared, as a widened number column moves those after it.
    return std::ranges::equal(columns, other.columns, [](const DbfColumn& one, const DbfColumn& two) {
        const bool isAlike = one.name == two.name && one.type == two.type && one.decimals == two.decimals;
        return isAlike && (one.width == two.width || one.type == 'N' || one.type == 'F');
    });
}

DbfLayout DbfLayout::of(const std::string& path, std::string_view head) {
    const auto failDamaged = [&] { fail(E_FAIL, path + " is no dBASE table, or a damaged one."); };
    if (head.size() < 33) failDamaged();
    DbfLayout layout{.headSize = numberAt(head, 8, 2), .width = numberAt(head, 10, 2), .count = numberAt(head, 4, 4)};
    if (layout.headSize < 33 || layout.headSize > head.size() || layout.width < 1) failDamaged();
    // Whoever has only the beginning of the file has to find the same code page.
    layout.codePage = codePageOf(path, head.substr(0, 65536)).name;
    if (layout.codePage.empty()) layout.codePage = "ISO-8859-1";
    const Recoder toUtf8(layout.codePage, Recoder::utf8);
    // The first byte of a record is its deletion mark.
    size_t start = 1;
    for (size_t at = 32; at + 32 <= layout.headSize && head[at] != '\r'; at += 32) {
        DbfColumn column{trimmed({head.data() + at, strnlen(head.data() + at, 11)}), head[at + 11],
                         static_cast<uint8_t>(head[at + 16]), static_cast<uint8_t>(head[at + 17]), start};
        // Wide text columns keep the upper byte of their width in place of the decimals: 44 and 1
        // give 44 + 256 = 300.
        if (column.type == 'C') {
            column.width += column.decimals * 256;
            column.decimals = 0;
        }
        // `read` looks at the first byte of a logical cell, so a column needs at least one.
        if (column.width == 0) failDamaged();
        toUtf8.convert(column.name);
        start += static_cast<size_t>(column.width);
        layout.columns.push_back(column);
    }
    // A record may be longer than its columns together, but in a shorter one the last cells would
    // reach into the next record.
    if (start > layout.width || layout.columns.empty()) failDamaged();
    return layout;
}

}  // namespace vexa

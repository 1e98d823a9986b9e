#include "platform/tables/clause.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

Value truth(bool yes) { return int64_t{yes}; }

// Of whole numbers the result is whole as long as it fits; a division by nothing gives nothing.
Value calculated(const Value& a, char sign, const Value& b) {
    const bool isWhole = a.index() == 1 && b.index() == 1;
    const double p = numberOf(a), q = numberOf(b);
    if (sign == '%') {
        const auto cut = [](double real) {
            return real >= 0x1p63 ? INT64_MAX : real <= -0x1p63 ? INT64_MIN : static_cast<int64_t>(real);
        };
        const int64_t x = a.index() == 1 ? std::get<int64_t>(a) : cut(p),
                      y = b.index() == 1 ? std::get<int64_t>(b) : cut(q);
        if (y == 0) return {};
        const int64_t rest = y == -1 ? 0 : x % y;
        return isWhole ? Value(rest) : Value(static_cast<double>(rest));
    }
    if (sign == '/' && q == 0) return {};
    if (isWhole) {
        const int64_t x = std::get<int64_t>(a), y = std::get<int64_t>(b);
        int64_t result = 0;
        const bool fits = sign == '+'   ? !__builtin_add_overflow(x, y, &result)
                          : sign == '-' ? !__builtin_sub_overflow(x, y, &result)
                          : sign == '*' ? !__builtin_mul_overflow(x, y, &result)
                                        : !(x == INT64_MIN && y == -1) && (result = x / y, true);
        if (fits) return result;
    }
    const double result = sign == '+' ? p + q : sign == '-' ? p - q : sign == '*' ? p * q : p / q;
    return std::isnan(result) ? Value() : result;  // infinity less infinity is nothing that is known
}

// A whole number against a real one, without rounding either.
int orderOfMixed(int64_t whole, double real) {
    if (std::isnan(real) || real < -9223372036854775808.0) return 1;
    if (real >= 9223372036854775808.0) return -1;
    const auto cut = static_cast<int64_t>(real);
    if (whole != cut) return whole < cut ? -1 : 1;
    const double rest = real - static_cast<double>(cut);
    return rest > 0 ? -1 : rest < 0 ? 1 : 0;
}

// Numbers before texts before bytes; within them by size.
int orderOf(const Value& a, const Value& b) {
    const auto rank = [](const Value& v) { return isNumber(v) ? 0 : v.index() == 3 ? 1 : 2; };
    if (rank(a) != rank(b)) return rank(a) < rank(b) ? -1 : 1;
    const auto order = [](const auto& x, const auto& y) { return x < y ? -1 : y < x ? 1 : 0; };
    if (const auto* x = std::get_if<int64_t>(&a), *y = std::get_if<int64_t>(&b); x || y) {
        if (x && y) return order(*x, *y);
        return x ? orderOfMixed(*x, std::get<double>(b)) : -orderOfMixed(*y, std::get<double>(a));
    }
    if (isNumber(a)) return order(std::get<double>(a), std::get<double>(b));
    if (a.index() == 3) return order(std::get<std::string>(a), std::get<std::string>(b));
    return order(std::get<Blob>(a), std::get<Blob>(b));
}

size_t characters(std::string_view text) {
    return static_cast<size_t>(std::count_if(text.begin(), text.end(), [](char c) { return (c & 0xC0) != 0x80; }));
}

// % stands for any text, _ for one character; letters A to Z match in both cases. Goes back only to the last %.
bool isLike(std::string_view text, std::string_view pattern, char escape) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    const auto next = [](std::string_view t, size_t i) {
        do ++i;
        while (i < t.size() && (t[i] & 0xC0) == 0x80);
        return i;
    };
    size_t t = 0, p = 0, backText = 0, backPattern = std::string_view::npos;
    while (t < text.size()) {
        const bool escaped = p < pattern.size() && escape && pattern[p] == escape && p + 1 < pattern.size();
        if (p < pattern.size() && !escaped && pattern[p] == '%') {
            backPattern = ++p, backText = t;
        } else if (p < pattern.size() && !escaped && pattern[p] == '_') {
            t = next(text, t), ++p;
        } else if (p < pattern.size() && lower(pattern[p + escaped]) == lower(text[t])) {
            ++t, p += 1 + escaped;
        } else if (backPattern != std::string_view::npos) {
            p = backPattern, t = backText = next(text, backText);
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == '%') ++p;
    return p == pattern.size();
}

}  // namespace

Clause::Type Clause::typeOf(int index) const {
    const Node& node = nodes_[static_cast<size_t>(index)];
    switch (node.op) {
        case Op::column: return types_[node.column];
        case Op::literal:
            return node.isDate            ? Type::date
                   : isNumber(node.value) ? Type::number
                   : isNull(node.value)   ? Type::unknown
                                          : Type::text;
        case Op::negate:
        case Op::plus:
        case Op::minus:
        case Op::times:
        case Op::divide:
        case Op::modulo:
        case Op::abs:
        case Op::length: return Type::number;
        case Op::join:
        case Op::upper:
        case Op::lower: return Type::text;
        default: return Type::truth;
    }
}

void Clause::settleTypes() {
    types_.assign(columns_.size(), Type::unknown);
    for (const Node& node : nodes_) {
        Type type = Type::unknown;
        switch (node.op) {
            case Op::negate:
            case Op::plus:
            case Op::minus:
            case Op::times:
            case Op::divide:
            case Op::modulo:
            case Op::abs: type = Type::number; break;
            case Op::join:
            case Op::upper:
            case Op::lower:
            case Op::like:
            case Op::notLike: type = Type::text; break;
            case Op::logicalNot:
            case Op::logicalAnd:
            case Op::logicalOr: type = Type::truth; break;
            case Op::isNull:
            case Op::isNotNull:
            case Op::length: continue;
            default:  // comparisons: what one side is, the others are
                for (size_t i = 0; i < node.parts.size() && type == Type::unknown; ++i) type = typeOf(node.parts[i]);
        }
        for (const int part : node.parts)
            if (const Node& column = nodes_[static_cast<size_t>(part)];
                column.op == Op::column && types_[column.column] == Type::unknown)
                types_[column.column] = type;
    }
}

void Clause::readDates(const std::function<bool(size_t)>& isDate) {
    for (const Node& node : nodes_) {
        if (node.op < Op::equal || node.op > Op::notBetween) continue;
        const auto at = [&](int part) -> Node& { return nodes_[static_cast<size_t>(part)]; };
        if (std::none_of(node.parts.begin(), node.parts.end(),
                         [&](int part) { return at(part).op == Op::column && isDate(at(part).column); }))
            continue;
        for (const int part : node.parts)
            if (double days; at(part).op == Op::literal && at(part).value.index() == 3 && !at(part).isDate &&
                             readDate(std::get<std::string>(at(part).value), days))
                at(part).value = dateText(days), at(part).isDate = true;
    }
}

bool Clause::holds(const Columns& row) const {
    if (isEmpty()) return true;
    const Value result = evaluate(root_, row);
    return !isNull(result) && numberOf(result) != 0;
}

Value Clause::compare(Op op, int a, int b, const Columns& row, bool inList) const {
    Value x = evaluate(a, row), y = evaluate(b, row);
    if (isNull(x) || isNull(y)) return {};
    // A column decides how a number meets a text: one of numbers reads the text, one of texts writes the number.
    const bool ofColumnX = nodes_[static_cast<size_t>(a)].op == Op::column,
               ofColumnY = !inList && nodes_[static_cast<size_t>(b)].op == Op::column;
    const auto adapt = [](Value& number, Value& text, bool numberRules, bool textRules) {
        if (!isNumber(number) || text.index() != 3) return;
        double read;
        int64_t whole;
        if (numberRules && readInteger(std::get<std::string>(text), whole)) text = whole;
        else if (numberRules && readNumber(std::get<std::string>(text), read)) text = read;
        else if (!numberRules && textRules) number = textOf(number);
    };
    adapt(x, y, ofColumnX, ofColumnY);
    adapt(y, x, ofColumnY, ofColumnX);
    const int order = orderOf(x, y);
    switch (op) {
        case Op::equal: return truth(order == 0);
        case Op::unequal: return truth(order != 0);
        case Op::less: return truth(order < 0);
        case Op::lessOrEqual: return truth(order <= 0);
        case Op::greater: return truth(order > 0);
        default: return truth(order >= 0);
    }
}

Value Clause::evaluate(int index, const Columns& row) const {
    const Node& node = nodes_[static_cast<size_t>(index)];
    const auto part = [&](size_t i) { return evaluate(node.parts[i], row); };
    const auto inverted = [](const Value& v) { return isNull(v) ? Value() : truth(numberOf(v) == 0); };
    switch (node.op) {
        case Op::literal: return node.value;
        case Op::column: return row(node.column);
        case Op::isNull: return truth(isNull(part(0)));
        case Op::isNotNull: return truth(!isNull(part(0)));
        case Op::logicalNot: return inverted(part(0));
        case Op::logicalAnd:
        case Op::logicalOr: {
            const bool decides = node.op == Op::logicalOr;  // one such side settles it, whatever the other is
            const Value a = part(0);
            if (!isNull(a) && (numberOf(a) != 0) == decides) return truth(decides);
            const Value b = part(1);
            if (!isNull(b) && (numberOf(b) != 0) == decides) return truth(decides);
            return isNull(a) || isNull(b) ? Value() : truth(!decides);
        }
        case Op::in:
        case Op::notIn: {
            Value found = truth(false);
            for (size_t i = 1; i < node.parts.size() && (isNull(found) || numberOf(found) == 0); ++i) {
                const Value same = compare(Op::equal, node.parts[0], node.parts[i], row, true);
                if (isNull(same) || numberOf(same) != 0) found = same;
            }
            return node.op == Op::in ? found : inverted(found);
        }
        case Op::between:
        case Op::notBetween: {
            const Value low = compare(Op::greaterOrEqual, node.parts[0], node.parts[1], row),
                        high = compare(Op::lessOrEqual, node.parts[0], node.parts[2], row);
            const bool outside = (!isNull(low) && numberOf(low) == 0) || (!isNull(high) && numberOf(high) == 0);
            const Value inside = outside ? truth(false) : isNull(low) || isNull(high) ? Value() : truth(true);
            return node.op == Op::between ? inside : inverted(inside);
        }
        case Op::like:
        case Op::notLike: {
            const Value text = part(0), pattern = part(1),
                        escape = node.parts.size() > 2 ? part(2) : Value(std::string());
            if (isNull(text) || isNull(pattern) || isNull(escape)) return {};
            const std::string sign = textOf(escape);
            if (sign.size() > 1) fail(E_INVALID_CLAUSE, "ESCAPE takes a single character.");
            return truth(isLike(textOf(text), textOf(pattern), sign.empty() ? '\0' : sign[0]) == (node.op == Op::like));
        }
        case Op::upper:
        case Op::lower: {
            const Value value = part(0);
            if (isNull(value)) return {};
            std::string text = textOf(value);
            for (char& c : text) {
                if (node.op == Op::lower && c >= 'A' && c <= 'Z') c = static_cast<char>(c + 32);
                if (node.op == Op::upper && c >= 'a' && c <= 'z') c = static_cast<char>(c - 32);
            }
            return text;
        }
        case Op::length: {
            const Value value = part(0);
            if (isNull(value)) return {};
            if (const auto* bytes = std::get_if<Blob>(&value)) return static_cast<int64_t>(bytes->size());
            return static_cast<int64_t>(characters(textOf(value)));
        }
        case Op::abs:
        case Op::negate: {
            const Value value = part(0);
            if (isNull(value)) return {};
            if (const auto* whole = std::get_if<int64_t>(&value); whole && *whole != INT64_MIN)
                return node.op == Op::negate || *whole < 0 ? -*whole : *whole;
            const double number = numberOf(value);
            return node.op == Op::negate ? -number : std::fabs(number);
        }
        case Op::join: {
            const Value a = part(0), b = part(1);
            return isNull(a) || isNull(b) ? Value() : Value(textOf(a) + textOf(b));
        }
        case Op::plus:
        case Op::minus:
        case Op::times:
        case Op::divide:
        case Op::modulo: {
            const Value given = part(0), other = part(1);
            if (isNull(given) || isNull(other)) return {};
            const auto which = static_cast<size_t>(node.op) - static_cast<size_t>(Op::plus);
            return calculated(numericOf(given), "+-*/%"[which], numericOf(other));
        }
        default: return compare(node.op, node.parts[0], node.parts[1], row);
    }
}

std::string Clause::toSql(const std::function<std::string(size_t)>& name, std::vector<Value>& values) const {
    std::string sql;
    if (isEmpty()) return "1";
    write(root_, sql, name, values);
    return sql;
}

void Clause::write(int index, std::string& sql, const std::function<std::string(size_t)>& name,
                   std::vector<Value>& values) const {
    const Node& node = nodes_[static_cast<size_t>(index)];
    const auto part = [&](size_t i) { write(node.parts[i], sql, name, values); };
    const auto infix = [&](const char* sign) { sql += '(', part(0), sql += sign, part(1), sql += ')'; };
    const auto function = [&](const char* word) { sql += word, sql += '(', part(0), sql += ')'; };
    const auto inverted = [&](Op op) {
        return op == Op::notIn || op == Op::notBetween || op == Op::notLike ? " NOT " : " ";
    };
    switch (node.op) {
        case Op::literal: sql += '?', values.push_back(node.value); return;
        case Op::column: sql += name(node.column); return;
        case Op::negate: sql += "(-", part(0), sql += ')'; return;
        case Op::plus: return infix("+");
        case Op::minus: return infix("-");
        case Op::times: return infix("*");
        case Op::divide: return infix("/");
        case Op::modulo: return infix("%");
        case Op::join: return infix("||");
        case Op::equal: return infix("=");
        case Op::unequal: return infix("<>");
        case Op::less: return infix("<");
        case Op::lessOrEqual: return infix("<=");
        case Op::greater: return infix(">");
        case Op::greaterOrEqual: return infix(">=");
        case Op::logicalAnd: return infix(" AND ");
        case Op::logicalOr: return infix(" OR ");
        case Op::logicalNot: sql += "(NOT ", part(0), sql += ')'; return;
        case Op::isNull: sql += '(', part(0), sql += " IS NULL)"; return;
        case Op::isNotNull: sql += '(', part(0), sql += " IS NOT NULL)"; return;
        case Op::upper: return function("UPPER");
        case Op::lower: return function("LOWER");
        case Op::abs: return function("ABS");
        case Op::length: return function("LENGTH");
        case Op::between:
        case Op::notBetween:
            sql += '(', part(0), sql += inverted(node.op), sql += "BETWEEN ", part(1), sql += " AND ", part(2),
                sql += ')';
            return;
        case Op::like:
        case Op::notLike:
            sql += '(', part(0), sql += inverted(node.op), sql += "LIKE ", part(1);
            if (node.parts.size() > 2) sql += " ESCAPE ", part(2);
            sql += ')';
            return;
        case Op::in:
        case Op::notIn:
            sql += '(', part(0), sql += inverted(node.op), sql += "IN (";
            for (size_t i = 1; i < node.parts.size(); ++i) {
                if (i > 1) sql += ',';
                part(i);
            }
            sql += "))";
            return;
    }
}

}  // namespace vexa

/*
 * Works on a parsed clause: a flat list of nodes that name their parts by index, starting at
 * root_. The parser calls settleTypes once the list is complete. readDates may then rewrite text
 * literals, so it has to run before rows are tested or SQL is written. After that the nodes are
 * only read: holds walks them for a row through evaluate and compare, and toSql walks the same
 * nodes through write. Truth has three values here, the integers 1 and 0 and NULL for unknown, and
 * NULL is passed upwards until holds turns it into false.
 */
#include "platform/tables/clause.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/tables/value_rules.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vexa {
namespace {

Value truth(bool yes) { return int64_t{yes}; }

}  // namespace

// For a column this reads types_, so the answer can change while settleTypes is still filling it.
// A date literal is stored as text, so its flag has to be checked before its value.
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

// A column keeps the first type it gets, and guesses travel from left to right. In "A = 1 AND A =
// B" the first comparison makes A a number, and the second passes this on to B. In "B = A AND A =
// 1" nothing is known yet when B is visited, so B stays unknown.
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
            default:  // comparisons: both sides have the same type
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
        // This relies on the order of Op: the range spans the comparisons, IS NULL, IN and
        // BETWEEN, but leaves out LIKE, whose pattern has to stay as it was typed.
        if (node.op < Op::equal || node.op > Op::notBetween) continue;
        const auto nodeAt = [&](int part) -> Node& { return nodes_[static_cast<size_t>(part)]; };
        // One date column among the parts is enough, on either side, and then each text of an IN
        // list is converted.
        if (std::none_of(node.parts.begin(), node.parts.end(),
                         [&](int part) { return nodeAt(part).op == Op::column && isDate(nodeAt(part).column); }))
            continue;
        for (const int part : node.parts)
            if (double days; nodeAt(part).op == Op::literal && nodeAt(part).value.index() == 3 &&
                             !nodeAt(part).isDate && readDate(std::get<std::string>(nodeAt(part).value), days)) {
                nodeAt(part).value = dateText(days);
                // The flag makes typeOf report a date, and a second call skips this literal.
                nodeAt(part).isDate = true;
            }
    }
}

bool Clause::holds(const Columns& row) const {
    if (isEmpty()) return true;
    const Value result = evaluate(root_, row);
    // NULL counts as false only here, at the root: a row whose A is NULL matches neither "A = 5"
    // nor "NOT A = 5".
    return !isNull(result) && numberOf(result) != 0;
}

Value Clause::compare(Op op, int a, int b, const Columns& row, bool inList) const {
    Value x = evaluate(a, row), y = evaluate(b, row);
    if (isNull(x) || isNull(y)) return {};
    // When a number is compared with a text, the column's type decides: a numeric column converts the text to a number,
    // a text column converts the number to a text.
    const bool ofColumnX = nodes_[static_cast<size_t>(a)].op == Op::column,
               ofColumnY = !inList && nodes_[static_cast<size_t>(b)].op == Op::column;
    // Does nothing unless the first argument is a number and the second a text, so at most one of
    // the two calls below has an effect. If both sides are columns, the numeric one wins. If
    // neither is, both values stay as they are. A numeric column that holds 5 equals '5.0', while
    // a text column that holds '5.0' differs from 5, because it is compared with the text of 5.
    const auto adapt = [](Value& number, Value& text, bool numberRules, bool textRules) {
        if (!isNumber(number) || text.index() != 3) return;
        double read;
        int64_t whole;
        // Integers are tried first, because a double can't hold every integer beyond 2^53 exactly.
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
    // The opposite of unknown is still unknown. If NULL became true, NOT IN and NOT BETWEEN would
    // accept rows with missing values.
    const auto inverted = [](const Value& v) { return isNull(v) ? Value() : truth(numberOf(v) == 0); };
    switch (node.op) {
        case Op::literal: return node.value;
        case Op::column: return row(node.column);
        case Op::isNull: return truth(isNull(part(0)));
        case Op::isNotNull: return truth(!isNull(part(0)));
        case Op::logicalNot: return inverted(part(0));
        case Op::logicalAnd:
        case Op::logicalOr: {
            // A single side with this value decides the result, even when the other is NULL.
            const bool decides = node.op == Op::logicalOr;
            const Value a = part(0);
            if (!isNull(a) && (numberOf(a) != 0) == decides) return truth(decides);
            const Value b = part(1);
            if (!isNull(b) && (numberOf(b) != 0) == decides) return truth(decides);
            return isNull(a) || isNull(b) ? Value() : truth(!decides);
        }
        case Op::in:
        case Op::notIn: {
            Value found = truth(false);
            // A NULL is remembered, but the search goes on, because a later match still wins: 3 IN
            // (NULL, 3) is true, whereas 3 IN (1, NULL) is NULL. An empty list gives false.
            for (size_t i = 1; i < node.parts.size() && (isNull(found) || numberOf(found) == 0); ++i) {
                // With `inList` set, the left side alone decides how numbers and texts are
                // matched, even if the item is a column too.
                Value same = compare(Op::equal, node.parts[0], node.parts[i], row, true);
                if (isNull(same) || numberOf(same) != 0) found = std::move(same);
            }
            return node.op == Op::in ? found : inverted(found);
        }
        case Op::between:
        case Op::notBetween: {
            const Value low = compare(Op::greaterOrEqual, node.parts[0], node.parts[1], row),
                        high = compare(Op::lessOrEqual, node.parts[0], node.parts[2], row);
            // One failed bound settles the result even if the other is NULL: 5 BETWEEN 7 AND NULL
            // is false, but 5 BETWEEN 1 AND NULL is NULL.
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
            if (sign.size() > 1) fail(E_INVALID_CLAUSE, "ESCAPE isn't followed by a single character.");
            return truth(isLike(textOf(text), textOf(pattern), sign.empty() ? '\0' : sign[0]) == (node.op == Op::like));
        }
        case Op::upper:
        case Op::lower: {
            const Value value = part(0);
            if (isNull(value)) return {};
            std::string text = textOf(value);
            // Only ASCII letters change; 32 is the distance between their cases. The bytes of
            // other UTF-8 characters lie outside these ranges and stay intact.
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
            // The lowest 64-bit integer has no positive counterpart, so negating it would
            // overflow. It goes on as a double instead.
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
            // The sign is found by the distance from Op::plus, so these five operations must stay
            // together in the order of the string: Op::times gives 2, which is '*'.
            const auto which = static_cast<size_t>(node.op) - static_cast<size_t>(Op::plus);
            return resultOf(numericOf(given), "+-*/%"[which], numericOf(other));
        }
        default: return compare(node.op, node.parts[0], node.parts[1], row);
    }
}

std::string Clause::toSql(const std::function<std::string(size_t)>& name, std::vector<Value>& values) const {
    std::string sql;
    // An empty clause has no root to write. 1 is true in SQL, so the result still works as a
    // condition, and `values` stays as it was.
    if (isEmpty()) return "1";
    write(root_, sql, name, values);
    return sql;
}

void Clause::write(int index, std::string& sql, const std::function<std::string(size_t)>& name,
                   std::vector<Value>& values) const {
    const Node& node = nodes_[static_cast<size_t>(index)];
    const auto part = [&](size_t i) { write(node.parts[i], sql, name, values); };
    // The comma operator fixes the order of the writes, which keeps `values` in the order of the
    // question marks. Each operation gets its own parentheses, so the database's precedence rules
    // can't regroup the tree.
    const auto infix = [&](const char* sign) { sql += '(', part(0), sql += sign, part(1), sql += ')'; };
    const auto function = [&](const char* word) { sql += word, sql += '(', part(0), sql += ')'; };
    const auto inverted = [&](Op op) {
        return op == Op::notIn || op == Op::notBetween || op == Op::notLike ? " NOT " : " ";
    };
    switch (node.op) {
        case Op::literal: sql += '?', values.push_back(node.value); return;
        case Op::column: sql += name(node.column); return;
        // The parentheses also keep two minus signs apart: a double negation becomes (-(-x)),
        // whereas -- would begin a comment in SQL.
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
            sql += '(';
            part(0);
            sql += inverted(node.op);
            sql += "BETWEEN ";
            part(1);
            sql += " AND ";
            part(2);
            sql += ')';
            return;
        case Op::like:
        case Op::notLike:
            sql += '(';
            part(0);
            sql += inverted(node.op);
            sql += "LIKE ";
            part(1);
            if (node.parts.size() > 2) {
                sql += " ESCAPE ";
                part(2);
            }
            sql += ')';
            return;
        case Op::in:
        case Op::notIn:
            sql += '(';
            part(0);
            sql += inverted(node.op);
            sql += "IN (";
            // Part 0 is the value to look for, so the list begins at 1: two items become (?,?),
            // and both are added to `values`.
            for (size_t i = 1; i < node.parts.size(); ++i) {
                if (i > 1) sql += ',';
                part(i);
            }
            sql += "))";
            return;
    }
}

}  // namespace vexa

// Where clauses, parsed once and evaluated for each row. Clauses come from people and files, so their text is never put
// into SQL: `toSql` writes the parsed clause with verified column names, and passes the values as parameters.
//
// The syntax is that of SQL: comparisons, AND, OR, NOT, IS [NOT] NULL, [NOT] IN (...), [NOT] BETWEEN, [NOT] LIKE with
// ESCAPE, arithmetic, ||, DATE '2024-02-29', and the functions UPPER, LOWER, ABS and LENGTH. Names are plain, in
// "quotes" or in [brackets]; their letter case doesn't matter. Comparisons with NULL are neither true nor false.
#pragma once

#include "platform/tables/value.h"

#include <functional>
#include <string_view>

namespace vexa {

class Clause {
public:
    enum class Type { unknown = -1, truth = 0, number = 1, date = 2, text = 3, bytes = 4 };

    Clause() = default;                      // true for every row
    explicit Clause(std::string_view text);  // raises E_INVALID_CLAUSE with the position of the error

    bool isEmpty() const { return nodes_.empty(); }
    // Names of the columns in the clause, without duplicates.
    const std::vector<std::string>& columns() const { return columns_; }
    // The types of the columns, guessed from what they are compared with.
    const std::vector<Type>& columnTypes() const { return types_; }

    // Converts texts that are compared with date columns to dates in the stored format.
    void readDates(const std::function<bool(size_t column)>& isDate);

    using Columns = std::function<Value(size_t column)>;  // gives a row's value by the index in columns()
    bool holds(const Columns& row) const;

    // Writes the clause as SQL with a ? for each value. `name` gives the quoted name of a column.
    std::string toSql(const std::function<std::string(size_t column)>& name, std::vector<Value>& values) const;

private:
    friend class ClauseParser;
    friend class CellClause;  // evaluates clauses for the cells of rasters, thousands at a time
    enum class Op {
        literal,
        column,
        negate,
        plus,
        minus,
        times,
        divide,
        modulo,
        join,
        equal,
        unequal,
        less,
        lessOrEqual,
        greater,
        greaterOrEqual,
        isNull,
        isNotNull,
        in,
        notIn,
        between,
        notBetween,
        like,
        notLike,
        logicalNot,
        logicalAnd,
        logicalOr,
        upper,
        lower,
        abs,
        length
    };
    struct Node {
        Op op;
        Value value;          // of a literal
        bool isDate = false;  // for a literal: whether its text is a date
        size_t column = 0;
        std::vector<int> parts;
        int height = 1;
    };
    Value evaluate(int node, const Columns& row) const;
    Value compare(Op op, int a, int b, const Columns& row, bool inList = false) const;
    Type typeOf(int node) const;
    void settleTypes();
    void write(int node, std::string& sql, const std::function<std::string(size_t)>& name,
               std::vector<Value>& values) const;

    std::vector<Node> nodes_;
    std::vector<std::string> columns_;
    std::vector<Type> types_;
    int root_ = -1;
};

}  // namespace vexa

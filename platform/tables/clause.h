// Where clauses: read once, then asked of each row. They come from people and files, so they never become part of an
// SQL text; `toSql` writes a clause anew, with names that were checked and values apart.
//
// What they may say is what SQL says: comparisons, AND, OR, NOT, IS [NOT] NULL, [NOT] IN (...), [NOT] BETWEEN, [NOT]
// LIKE with ESCAPE, arithmetic, ||, DATE '2024-02-29', and the functions UPPER, LOWER, ABS and LENGTH. Names stand
// plain, in "quotes" or in [brackets]; letter case in them doesn't matter. What nobody knows (NULL) makes a comparison
// neither true nor false.
#pragma once

#include "platform/tables/value.h"

#include <functional>
#include <string_view>

namespace vexa {

class Clause {
public:
    enum class Type { unknown = -1, truth = 0, number = 1, date = 2, text = 3, bytes = 4 };

    Clause() = default;                      // holds for every row
    explicit Clause(std::string_view text);  // raises E_INVALID_CLAUSE and says where the fault is

    bool isEmpty() const { return nodes_.empty(); }
    const std::vector<std::string>& columns() const { return columns_; }  // that it asks for, each once
    const std::vector<Type>& columnTypes() const { return types_; }       // as what it is compared with lets expect

    // Texts that are compared with a column of dates are dates, too, however they are written.
    void readDates(const std::function<bool(size_t column)>& isDate);

    using Columns = std::function<Value(size_t column)>;  // by the place in columns()
    bool holds(const Columns& row) const;

    // The clause as SQL with a ? for each value. `name` gives the quoted name of a column.
    std::string toSql(const std::function<std::string(size_t column)>& name, std::vector<Value>& values) const;

private:
    friend class ClauseParser;
    friend class CellClause;  // asks the cells of rasters, thousands at once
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
        bool isDate = false;  // a literal's text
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

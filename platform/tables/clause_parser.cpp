// Parses where clauses into nodes.
#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/com/numbers.h"
#include "platform/tables/clause.h"

#include <algorithm>

namespace vexa {

// A recursive descent parser; each level of the grammar calls the next.
class ClauseParser {
public:
    // Reads the first token at once: kind_ and token_ describe the token that comes next, and a
    // rule that accepts it calls advance(). The text must outlive the parser, which keeps only a
    // view of it.
    ClauseParser(std::string_view text, Clause& clause) : text_(text), clause_(clause) { advance(); }

    // Types are settled last because they need the complete list of nodes. Without the check for
    // the end, "A = 1 B" would pass as "A = 1".
    void parse() {
        clause_.root_ = disjunction();
        if (kind_ != Kind::end) complain("something follows that doesn't belong here");
        clause_.settleTypes();
    }

private:
    using Op = Clause::Op;
    // Quoted names are kept apart from words, so that [NULL] or "AND" in quotes is a column and
    // not a keyword.
    enum class Kind { end, word, quotedName, text, number, symbol };

    [[noreturn]] void complain(const std::string& what) const {
        fail(E_INVALID_CLAUSE,
             "The clause can't be read at character " + std::to_string(start_ + 1) + ": " + what + ".");
    }

    void advance() {
        while (position_ < text_.size() && std::isspace(static_cast<unsigned char>(text_[position_]))) ++position_;
        start_ = position_;
        token_.clear();
        kind_ = Kind::end;
        if (position_ >= text_.size()) return;
        const char c = text_[position_];
        if (c == '\'' || c == '"' || c == '[' || c == '`')
            return readQuoted(c == '[' ? ']' : c, c == '\'' ? Kind::text : Kind::quotedName);
        // A dot belongs to the name, so "t.A" is one word. So do bytes from 0x80, which keeps
        // UTF-8 letters together.
        const auto isName = [](char c) {
            return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '.' || c == '$' || (c & 0x80);
        };
        if (std::isdigit(static_cast<unsigned char>(c)) ||
            (c == '.' && position_ + 1 < text_.size() &&
             std::isdigit(static_cast<unsigned char>(text_[position_ + 1])))) {
            kind_ = Kind::number;
            // A sign belongs to the number only right after an e: "1e-5" is one token, "1-5" is
            // three. The first character is a digit or a dot, so position_ - 1 is read only from
            // the second one on. Letters are taken too, so "12ab" isn't split into a number and a
            // name.
            while (position_ < text_.size() &&
                   (isName(text_[position_]) ||
                    ((text_[position_] == '+' || text_[position_] == '-') && (text_[position_ - 1] | 32) == 'e')))
                ++position_;
        } else if (isName(c)) {
            kind_ = Kind::word;
            while (position_ < text_.size() && isName(text_[position_])) ++position_;
        } else {
            kind_ = Kind::symbol;
            ++position_;
            // Pairs have to be taken whole, otherwise "<=" would be read as "<" followed by "=".
            const std::string_view two = text_.substr(start_, 2);
            if (two == "<>" || two == "!=" || two == "<=" || two == ">=" || two == "||" || two == "==") ++position_;
        }
        token_ = text_.substr(start_, position_ - start_);
    }
    void readQuoted(char end, Kind kind) {
        kind_ = kind;
        for (++position_;; ++position_) {
            if (position_ >= text_.size()) complain("a closing quote is missing");
            // A quote ends the token unless it is doubled: 'it''s' gives it's. Brackets have no
            // such rule, so the first closing one ends the name.
            if (text_[position_] == end && (position_ + 1 >= text_.size() || text_[position_ + 1] != end || end == ']'))
                break;
            if (text_[position_] == end) ++position_;  // a doubled quote stands for one
            token_ += text_[position_];
        }
        ++position_;
        if (token_.empty() && kind == Kind::quotedName) complain("a name is empty");
    }

    bool isWord(const char* word) const { return kind_ == Kind::word && equalNoCase(token_, word); }
    bool takeWord(const char* word) { return isWord(word) && (advance(), true); }
    bool isSymbol(const char* symbol) const { return kind_ == Kind::symbol && token_ == symbol; }
    bool takeSymbol(const char* symbol) { return isSymbol(symbol) && (advance(), true); }
    void need(const char* symbol) {
        if (!takeSymbol(symbol)) complain(std::string("\"") + symbol + "\" is missing");
    }

    // Nodes refer to their parts by index, because the list can move in memory as it grows. Parts
    // must be added first. The height bounds the recursion of evaluating and writing, which depth_
    // can't do: a chain like 1+1+1 is parsed in a loop, yet gets one level higher with each term,
    // so 401 terms are refused.
    int add(Op op, std::vector<int> parts, Value value = {}) {
        int height = 1;
        for (const int part : parts) height = std::max(height, clause_.nodes_[static_cast<size_t>(part)].height + 1);
        if (height > 400) complain("it nests too deeply");
        clause_.nodes_.push_back({.op = op, .value = std::move(value), .parts = std::move(parts), .height = height});
        return static_cast<int>(clause_.nodes_.size()) - 1;
    }
    // Clauses with thousands of conditions in a row are common ("ID = 1 OR ID = 2 ..."). They are joined as a balanced
    // tree, so that the evaluation doesn't recurse too deeply.
    int joinBalanced(Op op, std::vector<int> conditions) {
        // Neighbours are paired in each round and an odd one is carried over, which keeps their
        // order: 5 conditions become 3, then 2, then 1. A thousand simple comparisons reach a
        // height of 12 instead of about 1000. Callers pass at least one condition.
        while (conditions.size() > 1) {
            std::vector<int> pairs;
            for (size_t i = 0; i + 1 < conditions.size(); i += 2)
                pairs.push_back(add(op, {conditions[i], conditions[i + 1]}));
            if (conditions.size() % 2 == 1) pairs.push_back(conditions.back());
            conditions = std::move(pairs);
        }
        return conditions.front();
    }

    int disjunction() {
        std::vector<int> all{conjunction()};
        while (takeWord("OR")) all.push_back(conjunction());
        return joinBalanced(Op::logicalOr, std::move(all));
    }
    int conjunction() {
        std::vector<int> all{negation()};
        while (takeWord("AND")) all.push_back(negation());
        return joinBalanced(Op::logicalAnd, std::move(all));
    }
    int negation() {
        // Limits the recursion of the parser itself, before a node exists whose height could be
        // checked. Each parenthesis costs two levels, one here and one in operand(), so 99 of them
        // can be nested.
        if (++depth_ > 200) complain("it nests too deeply");
        // NOT binds looser than comparisons but tighter than AND: "NOT A = 1 AND B = 2" means (NOT
        // (A = 1)) AND (B = 2).
        const int result = takeWord("NOT") ? add(Op::logicalNot, {negation()}) : comparison();
        --depth_;
        return result;
    }
    int comparison() {
        int left = sum();
        for (;;) {
            if (takeWord("IS")) {
                const bool isNot = takeWord("NOT");
                if (!takeWord("NULL")) complain("NULL is missing");
                left = add(isNot ? Op::isNotNull : Op::isNull, {left});
                continue;
            }
            const bool isNot = takeWord("NOT");
            if (takeWord("IN")) {
                need("(");
                std::vector<int> parts{left};
                if (!isSymbol(")")) do
                        parts.push_back(sum());
                    while (takeSymbol(","));
                need(")");
                left = add(isNot ? Op::notIn : Op::in, std::move(parts));
            } else if (takeWord("BETWEEN")) {
                // The bounds are sums, so the first AND belongs to BETWEEN. In "A BETWEEN 1 AND 5
                // AND B = 2" the second one is left to conjunction().
                const int low = sum();
                if (!takeWord("AND")) complain("AND is missing");
                left = add(isNot ? Op::notBetween : Op::between, {left, low, sum()});
            } else if (takeWord("LIKE")) {
                std::vector<int> parts{left, sum()};
                if (takeWord("ESCAPE")) parts.push_back(sum());
                left = add(isNot ? Op::notLike : Op::like, std::move(parts));
            } else if (isNot) {
                complain("IN, BETWEEN or LIKE is missing");
            } else {
                constexpr std::pair<const char*, Op> symbols[] = {
                    {"=", Op::equal}, {"==", Op::equal},       {"<>", Op::unequal}, {"!=", Op::unequal},
                    {"<", Op::less},  {"<=", Op::lessOrEqual}, {">", Op::greater},  {">=", Op::greaterOrEqual}};
                const auto* found = std::find_if(std::begin(symbols), std::end(symbols),
                                                 [&](const auto& s) { return isSymbol(s.first); });
                if (found == std::end(symbols)) return left;
                advance();
                left = add(found->second, {left, sum()});
            }
        }
    }
    int sum() {
        // The loop groups from the left: 10-4-3 is (10-4)-3 = 3. A recursion on the right side
        // would give 10-(4-3) = 9.
        int left = product();
        for (;;) {
            if (takeSymbol("+")) left = add(Op::plus, {left, product()});
            else if (takeSymbol("-")) left = add(Op::minus, {left, product()});
            else return left;
        }
    }
    int product() {
        int left = texts();
        for (;;) {
            if (takeSymbol("*")) left = add(Op::times, {left, texts()});
            else if (takeSymbol("/")) left = add(Op::divide, {left, texts()});
            else if (takeSymbol("%")) left = add(Op::modulo, {left, texts()});
            else return left;
        }
    }
    // Joining binds tighter than arithmetic: "A + B || C" joins B and C first.
    int texts() {
        int left = operand();
        while (takeSymbol("||")) left = add(Op::join, {left, operand()});
        return left;
    }
    int operand() {
        if (++depth_ > 200) complain("it nests too deeply");
        const int result = innerOperand();
        --depth_;
        return result;
    }
    int innerOperand() {
        if (takeSymbol("-")) return add(Op::negate, {operand()});
        if (takeSymbol("+")) return operand();
        if (takeSymbol("(")) {
            const int inside = disjunction();
            need(")");
            return inside;
        }
        // advance() overwrites the token, so it is copied before. Its start is kept too, because
        // messages about this token put the position back to it.
        const std::string token = token_;
        const Kind kind = kind_;
        if (kind == Kind::end || kind == Kind::symbol) complain("a value or a name is missing");
        const size_t start = start_;
        advance();
        if (kind == Kind::text) return add(Op::literal, {}, token);
        if (kind == Kind::number) {
            int64_t whole;
            double real;
            if (readInteger(token, whole)) return add(Op::literal, {}, whole);
            start_ = start;
            if (!readNumber(token, real)) complain("this is no number");
            return add(Op::literal, {}, real);
        }
        if (kind == Kind::word) {
            if (equalNoCase(token, "NULL")) return add(Op::literal, {});
            if (equalNoCase(token, "TRUE")) return add(Op::literal, {}, int64_t{1});
            if (equalNoCase(token, "FALSE")) return add(Op::literal, {}, int64_t{0});
            // DATE is special only before a text, so a column may have this name. `kind_` already
            // belongs to the next token, `kind` to this one.
            if ((equalNoCase(token, "DATE") || equalNoCase(token, "TIMESTAMP")) && kind_ == Kind::text) {
                double days;
                if (!readDate(token_, days)) complain("this is no date");
                advance();
                const int date = add(Op::literal, {}, dateText(days));
                clause_.nodes_.back().isDate = true;
                return date;
            }
            // Function names aren't reserved either: LENGTH without a parenthesis is a column.
            if (takeSymbol("(")) {
                constexpr std::pair<const char*, Op> functions[] = {
                    {"UPPER", Op::upper}, {"LOWER", Op::lower}, {"ABS", Op::abs}, {"LENGTH", Op::length}};
                for (const auto& [name, op] : functions)
                    if (equalNoCase(token, name)) {
                        const int argument = disjunction();
                        need(")");
                        return add(op, {argument});
                    }
                start_ = start;
                complain("there is no function " + token);
            }
        }
        auto& columns = clause_.columns_;
        // The first spelling is kept, and "id" after "ID" gets the same index. That index is taken
        // before push_back, which can invalidate `known`. For a new name it equals the old size,
        // which is where the name is put.
        const auto known = std::find_if(columns.begin(), columns.end(),
                                        [&](const std::string& name) { return equalNoCase(name, token); });
        const auto column = static_cast<size_t>(known - columns.begin());
        if (known == columns.end()) columns.push_back(token);
        const int node = add(Op::column, {});
        clause_.nodes_.back().column = column;
        return node;
    }

    std::string_view text_;
    Clause& clause_;
    size_t position_ = 0, start_ = 0;
    Kind kind_ = Kind::end;
    std::string token_;
    int depth_ = 0;
};

Clause::Clause(std::string_view text) {
    // Blank text leaves the list of nodes empty, which holds() treats as true. Errors leave the
    // constructor as exceptions, so a partly parsed clause never reaches the caller.
    if (text.find_first_not_of(" \t\r\n") != std::string_view::npos) ClauseParser(text, *this).parse();
}

}  // namespace vexa

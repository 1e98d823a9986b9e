/*
 * Clears the marks of cells for which a parsed clause isn't true. The constructor decides once,
 * through `settleWholeNumbers`, whether doubles can stand in for the clause's own values, and
 * `unmark` picks the evaluation accordingly. The fast one computes a column of doubles per node
 * and block of cells, with not-a-number for unknown; the slow one hands single values to the
 * clause. Both only ever clear marks, so a caller can combine several filters on the same array.
 */
#include "dataset/pixel_table/cell_clause.h"

#include "platform/raster_core/vectorized.h"

#include <cmath>

namespace vexa {
namespace {

constexpr size_t cellsAtOnce = 1024;  // a few columns of this size fit into the L1 cache
constexpr double unknownValue = std::numeric_limits<double>::quiet_NaN();
constexpr double maxExactInteger = 0x1p53;  // below it a double holds every whole number exactly

// out[i] = work(a[i], b[i]), also in place. Unknown values are not-a-number, and so is every result computed from them.
template<class Work> void forEachCell(size_t count, double* out, const double* a, const double* b, Work work) {
    vectorized([=] {
#pragma GCC ivdep
        for (size_t i = 0; i < count; ++i) out[i] = work(a[i], b[i]);
    });
}
template<class Test> void compare(size_t count, double* out, const double* a, const double* b, Test test) {
    forEachCell(count, out, a, b, [=](double x, double y) {
        const double answer = test(x, y) ? 1.0 : 0.0;
        // The test alone isn't enough: for not-a-number, `!=` yields true and the other
        // comparisons false, where the answer has to be unknown. The single `&` avoids a branch in
        // the loop.
        return (x == x) & (y == y) ? answer : unknownValue;
    });
}
// AND of three-valued logic: false if either side is false, even if the other is unknown.
void andOf(size_t count, double* out, const double* a, const double* b) {
    forEachCell(count, out, a, b, [](double x, double y) {
        const double answer = (x == x) & (y == y) ? 1.0 : unknownValue;
        // Not-a-number equals nothing, so an unknown side never passes for false here. 0 and
        // unknown give 0, while 1 and unknown give unknown.
        return (x == 0) | (y == 0) ? 0.0 : answer;
    });
}
void notOf(size_t count, double* out, const double* a) {
    forEachCell(count, out, a, a, [](double x, double) {
        const double answer = x == 0 ? 1.0 : 0.0;
        return x == x ? answer : unknownValue;
    });
}
void orOf(size_t count, double* out, const double* a, const double* b) {
    forEachCell(count, out, a, b, [](double x, double y) {
        // Not-a-number differs from 0, so without the tests `x == x` and `y == y` an unknown side
        // would count as true.
        const bool yes = ((x == x) & (x != 0)) | ((y == y) & (y != 0));
        const double answer = (x == x) & (y == y) ? 0.0 : unknownValue;
        return yes ? 1.0 : answer;
    });
}

}  // namespace

void readCells(const Plane& plane, size_t first, size_t count, double* values) {
    visitPlane(plane, [&](auto view) {
        const auto* cells = view.pixels + first * static_cast<size_t>(view.elements);
        const auto step = static_cast<size_t>(view.elements);  // the real part of complex numbers
        // Adjacent pixels get a loop of their own, without the multiplication by the step, which
        // is simpler to turn into vector code.
        if (step == 1)
            vectorized([=] {
                for (size_t i = 0; i < count; ++i) values[i] = static_cast<double>(cells[i]);
            });
        else
            for (size_t i = 0; i < count; ++i) values[i] = static_cast<double>(cells[i * step]);
    });
    // Has to follow the conversion, which also writes values for invalid pixels. Runs are given as
    // places in the plane: with `first` = 1024, a run from 1030 to 1033 overwrites values[6] to
    // values[8].
    plane.mask.forEachRun(false, first, first + count, [&](size_t begin, size_t end) {
        std::fill(values + (begin - first), values + (end - first), unknownValue);
    });
}

double readCell(const Plane& plane, size_t place) {
    if (!plane.mask.isValid(place)) return unknownValue;
    return visitPlane(
        plane, [&](auto view) { return static_cast<double>(view.pixels[place * static_cast<size_t>(view.elements)]); });
}

CellClause::CellClause(Clause clause, std::vector<int32_t> bands, const GridGeometry& grid)
    : clause_(std::move(clause)), bands_(std::move(bands)), grid_(grid) {
    ofNumbers_ = settleWholeNumbers();
}

// Whether doubles give the same answers as the clause itself: it contains no texts, and no whole number can become too
// large for a double.
bool CellClause::settleWholeNumbers() {
    using Op = Clause::Op;
    std::vector<double> maxValues;  // the largest whole number that each node can give; 0: it may be a fraction
    for (const Clause::Node& node : clause_.nodes_) {
        const auto part = [&](size_t i) { return maxValues[static_cast<size_t>(node.parts[i])]; };
        // Comparisons and logic, which reach the default case, give 0 or 1.
        double size = 1;
        switch (node.op) {
            case Op::literal:
                if (node.value.index() > 2) return false;
                // At least 1, because a bound of 0 for the literal 0 would mark it as a possible
                // fraction.
                size = node.value.index() == 1 ? std::max(1.0, std::fabs(numberOf(node.value))) : 0;
                break;
            case Op::column:
                // On a grid of 1000 by 1000 cells, the square of a cell number stays near 1e12 and
                // passes, but its cube nears 1e18 and sends the clause to `evaluateOneByOne`. Band
                // values count as possible fractions; both evaluations read them as doubles
                // anyway.
                size = bands_[node.column] == number ? static_cast<double>(grid_.cellCount()) + 1 : 0;
                break;
            case Op::negate:
            case Op::abs: size = part(0); break;
            case Op::plus:
            // A sum needs the test of both parts, since a bound of 0 would vanish in it. In a
            // product it carries over by itself.
            case Op::minus: size = part(0) > 0 && part(1) > 0 ? part(0) + part(1) : 0; break;
            case Op::times: size = part(0) * part(1); break;
            case Op::divide:
            // A whole divisor other than 0 is at least 1 in size, so the result can't exceed the
            // dividend.
            case Op::modulo: size = part(1) > 0 ? part(0) : 0; break;
            case Op::like:
            case Op::notLike:
            case Op::join:
            case Op::upper:
            case Op::lower:
            case Op::length: return false;
            default: break;
        }
        // Tested for each node, not just the root, because a large intermediate result would
        // already be rounded.
        if (size >= maxExactInteger) return false;
        maxValues.push_back(size);
    }
    isWhole_.assign(maxValues.begin(), maxValues.end());
    return true;
}

void CellClause::unmark(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const {
    if (isEmpty()) return;
    if (ofNumbers_) evaluateTogether(window, first, planes, marks);
    else evaluateOneByOne(window, first, planes, marks);
}

// Writes the numbers of `count` cells, beginning with cell `first` of the window. Numbers rise by
// one within a row, so `idOf` is asked once per stretch of a row. With 1000 columns and `first` =
// 1024, it starts at column 24 of row 1, writes 976 numbers, then goes on with row 2.
void CellClause::countCells(const CellWindow& window, size_t first, size_t count, double* ids) const {
    const auto columns = static_cast<size_t>(window.columns);
    for (size_t cell = 0; cell < count;) {
        const size_t column = (first + cell) % columns, row = (first + cell) / columns;
        auto id = static_cast<double>(
            grid_.idOf(window.column + static_cast<int64_t>(column), window.row + static_cast<int64_t>(row)));
        for (const size_t end = std::min(count, cell + columns - column); cell < end; ++cell, ++id) ids[cell] = id;
    }
}

// Evaluates the clause for `cellsAtOnce` cells at a time. Each node has its results for these cells; the parts of a
// node come before the node.
void CellClause::evaluateTogether(const CellWindow& window, int32_t first, std::span<const Plane> planes,
                                  uint8_t* marks) const {
    using Op = Clause::Op;
    const std::vector<Clause::Node>& nodes = clause_.nodes_;
    // One column per node and a spare one for the second operand of `in` and `between`. A node
    // writes only to its own column and the spare, so the results of its parts stay intact.
    std::vector<double> memory((nodes.size() + 1) * cellsAtOnce);
    double* const spare = &memory[nodes.size() * cellsAtOnce];
    const auto of = [&](int node) { return &memory[static_cast<size_t>(node) * cellsAtOnce]; };
    // Literals are the same for every block, so they are filled in once and skipped in the loop
    // below.
    for (size_t i = 0; i < nodes.size(); ++i)
        if (nodes[i].op == Op::literal)
            std::fill_n(&memory[i * cellsAtOnce], cellsAtOnce,
                        isNull(nodes[i].value) ? unknownValue : numberOf(nodes[i].value));

    const auto cells = static_cast<size_t>(window.columns * window.rows);
    for (size_t begin = 0; begin < cells; begin += cellsAtOnce) {
        const size_t count = std::min(cellsAtOnce, cells - begin);
        for (size_t i = 0; i < nodes.size(); ++i) {
            const Clause::Node& node = nodes[i];
            double* const out = &memory[i * cellsAtOnce];
            const double *a = node.parts.empty() ? nullptr : of(node.parts[0]),
                         *b = node.parts.size() < 2 ? nullptr : of(node.parts[1]);
            const auto isEqual = [](double x, double y) { return x == y; };
            const auto isAtLeast = [](double x, double y) { return x >= y; };
            const auto atMost = [](double x, double y) { return x <= y; };
            switch (node.op) {
                case Op::literal: break;
                case Op::column:
                    // `planes` begins with band `first`: if that is 3, band 5 is planes[2].
                    if (const int32_t band = bands_[node.column]; band == number) countCells(window, begin, count, out);
                    else readCells(planes[static_cast<size_t>(band - first)], begin, count, out);
                    break;
                case Op::negate: forEachCell(count, out, a, a, [](double x, double) { return -x; }); break;
                case Op::abs: forEachCell(count, out, a, a, [](double x, double) { return std::fabs(x); }); break;
                case Op::plus: forEachCell(count, out, a, b, [](double x, double y) { return x + y; }); break;
                case Op::minus: forEachCell(count, out, a, b, [](double x, double y) { return x - y; }); break;
                case Op::times: forEachCell(count, out, a, b, [](double x, double y) { return x * y; }); break;
                case Op::divide:
                    // Division by zero is unknown; plain doubles would give an infinity, which
                    // would then compare as a known value.
                    forEachCell(count, out, a, b, [](double x, double y) { return y == 0 ? unknownValue : x / y; });
                    if (isWhole_[i]) forEachCell(count, out, out, out, [](double x, double) { return std::trunc(x); });
                    break;
                case Op::modulo:  // modulo works on whole numbers, whatever it is given
                    // A divisor that truncates to 0, such as 0.5, makes `fmod` return
                    // not-a-number, thus unknown.
                    for (size_t cell = 0; cell < count; ++cell)
                        out[cell] = std::fmod(std::trunc(a[cell]), std::trunc(b[cell]));
                    break;
                case Op::equal: compare(count, out, a, b, isEqual); break;
                case Op::unequal: compare(count, out, a, b, [](double x, double y) { return x != y; }); break;
                case Op::less: compare(count, out, a, b, [](double x, double y) { return x < y; }); break;
                case Op::lessOrEqual: compare(count, out, a, b, atMost); break;
                case Op::greater: compare(count, out, a, b, [](double x, double y) { return x > y; }); break;
                case Op::greaterOrEqual: compare(count, out, a, b, isAtLeast); break;
                case Op::isNull:
                    forEachCell(count, out, a, a, [](double x, double) { return x == x ? 0.0 : 1.0; });
                    break;
                case Op::isNotNull:
                    forEachCell(count, out, a, a, [](double x, double) { return x == x ? 1.0 : 0.0; });
                    break;
                case Op::in:
                case Op::notIn:
                    // Starts as false and is joined by OR with each comparison; parts[0] is the
                    // value looked for. 5 in (3, null) becomes 0, then unknown, and `notIn` leaves
                    // it unknown. 5 in (5, null) is 1.
                    std::fill_n(out, count, 0.0);
                    for (size_t item = 1; item < node.parts.size(); ++item) {
                        compare(count, spare, a, of(node.parts[item]), isEqual);
                        orOf(count, out, out, spare);
                    }
                    if (node.op == Op::notIn) notOf(count, out, out);
                    break;
                case Op::between:
                case Op::notBetween:
                    // An unknown limit doesn't always make the answer unknown: for 7 between 10
                    // and null, the first comparison is 0, so the result is 0, and 1 for
                    // `notBetween`.
                    compare(count, out, a, b, isAtLeast);
                    compare(count, spare, a, of(node.parts[2]), atMost);
                    andOf(count, out, out, spare);
                    if (node.op == Op::notBetween) notOf(count, out, out);
                    break;
                case Op::logicalNot: notOf(count, out, a); break;
                case Op::logicalAnd: andOf(count, out, a, b); break;
                case Op::logicalOr: orOf(count, out, a, b); break;
                default: fail(E_UNEXPECTED);  // text operations are evaluated cell by cell
            }
        }
        const double* const answer = of(clause_.root_);
        uint8_t* const marked = marks + begin;
        vectorized([=] {
            // Unknown counts as not true, and any known value but 0 as true. The `&=` keeps just
            // the lowest bit, so marks have to come in as 0 or 1.
            for (size_t i = 0; i < count; ++i)
                marked[i] &= static_cast<uint8_t>((answer[i] == answer[i]) & (answer[i] != 0));
        });
    }
}

void CellClause::evaluateOneByOne(const CellWindow& window, int32_t first, std::span<const Plane> planes,
                                  uint8_t* marks) const {
    const auto cells = static_cast<size_t>(window.columns * window.rows);
    // Cells whose mark is already cleared are skipped without evaluating the clause, which matters
    // as this is the slow way.
    for (size_t cell = 0; cell < cells; ++cell)
        marks[cell] = marks[cell] && clause_.holds([&](size_t column) -> Value {
            const auto at = static_cast<int64_t>(cell);
            if (bands_[column] == number)
                return grid_.idOf(window.column + at % window.columns, window.row + at / window.columns);
            const double value = readCell(planes[static_cast<size_t>(bands_[column] - first)], cell);
            // Not-a-number becomes a null value, so that the clause applies its own rules for
            // unknown values.
            return std::isnan(value) ? Value() : Value(value);
        });
}

}  // namespace vexa

#include "dataset/pixel_table/cell_clause.h"

#include "platform/raster_core/vectorized.h"

#include <cmath>

namespace vexa {
namespace {

constexpr size_t together = 1024;  // cells; a few columns of so many stay in the nearest cache
constexpr double unknown = std::numeric_limits<double>::quiet_NaN();
constexpr double exact = 0x1p53;  // below it a double holds every whole number

// out[i] = work(a[i], b[i]), also in place. What isn't known is no number, and stays none in any calculation.
template<class Work> void each(size_t count, double* out, const double* a, const double* b, Work work) {
    vectorized([=] {
#pragma GCC ivdep
        for (size_t i = 0; i < count; ++i) out[i] = work(a[i], b[i]);
    });
}
template<class Test> void compare(size_t count, double* out, const double* a, const double* b, Test test) {
    each(count, out, a, b, [=](double x, double y) {
        const double answer = test(x, y) ? 1.0 : 0.0;
        return (x == x) & (y == y) ? answer : unknown;
    });
}
// One side that says no settles it, whatever the other is.
void both(size_t count, double* out, const double* a, const double* b) {
    each(count, out, a, b, [](double x, double y) {
        const double answer = (x == x) & (y == y) ? 1.0 : unknown;
        return (x == 0) | (y == 0) ? 0.0 : answer;
    });
}
void inverted(size_t count, double* out, const double* a) {
    each(count, out, a, a, [](double x, double) {
        const double answer = x == 0 ? 1.0 : 0.0;
        return x == x ? answer : unknown;
    });
}
void either(size_t count, double* out, const double* a, const double* b) {
    each(count, out, a, b, [](double x, double y) {
        const bool yes = ((x == x) & (x != 0)) | ((y == y) & (y != 0));
        const double answer = (x == x) & (y == y) ? 0.0 : unknown;
        return yes ? 1.0 : answer;
    });
}

}  // namespace

void readCells(const Plane& plane, size_t first, size_t count, double* values) {
    visitPlane(plane, [&](auto view) {
        const auto* from = view.pixels + first * static_cast<size_t>(view.elements);
        const auto step = static_cast<size_t>(view.elements);  // of complex numbers the real part counts
        if (step == 1)
            vectorized([=] {
                for (size_t i = 0; i < count; ++i) values[i] = static_cast<double>(from[i]);
            });
        else
            for (size_t i = 0; i < count; ++i) values[i] = static_cast<double>(from[i * step]);
    });
    plane.valid.forEachRun(false, first, first + count, [&](size_t begin, size_t end) {
        std::fill(values + (begin - first), values + (end - first), unknown);
    });
}

double readCell(const Plane& plane, size_t place) {
    if (!plane.valid.isValid(place)) return unknown;
    return visitPlane(
        plane, [&](auto view) { return static_cast<double>(view.pixels[place * static_cast<size_t>(view.elements)]); });
}

CellClause::CellClause(Clause clause, std::vector<int32_t> bands, const GridGeometry& grid)
    : clause_(std::move(clause)), bands_(std::move(bands)), grid_(grid) {
    ofNumbers_ = settleWholeNumbers();
}

// Answers whether doubles give what the clause itself would: there are no texts in it, and no whole number can become too
// large.
bool CellClause::settleWholeNumbers() {
    using Op = Clause::Op;
    std::vector<double> most;  // how large the whole number of each node can become; 0: it needn't be whole
    for (const Clause::Node& node : clause_.nodes_) {
        const auto part = [&](size_t i) { return most[static_cast<size_t>(node.parts[i])]; };
        double size = 1;
        switch (node.op) {
            case Op::literal:
                if (node.value.index() > 2) return false;
                size = node.value.index() == 1 ? std::max(1.0, std::fabs(numberOf(node.value))) : 0;
                break;
            case Op::column:
                size = bands_[node.column] == number ? static_cast<double>(grid_.cellCount()) + 1 : 0;
                break;
            case Op::negate:
            case Op::abs: size = part(0); break;
            case Op::plus:
            case Op::minus: size = part(0) > 0 && part(1) > 0 ? part(0) + part(1) : 0; break;
            case Op::times: size = part(0) * part(1); break;
            case Op::divide:
            case Op::modulo: size = part(1) > 0 ? part(0) : 0; break;
            case Op::like:
            case Op::notLike:
            case Op::join:
            case Op::upper:
            case Op::lower:
            case Op::length: return false;
            default: break;
        }
        if (size >= exact) return false;
        most.push_back(size);
    }
    isWhole_.assign(most.begin(), most.end());
    return true;
}

void CellClause::unmark(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const {
    if (isEmpty()) return;
    if (ofNumbers_) askTogether(window, first, planes, marks);
    else askOneByOne(window, first, planes, marks);
}

void CellClause::countCells(const CellWindow& window, size_t first, size_t count, double* ids) const {
    const auto columns = static_cast<size_t>(window.columns);
    for (size_t cell = 0; cell < count;) {
        const size_t column = (first + cell) % columns, row = (first + cell) / columns;
        auto id = static_cast<double>(
            grid_.idOf(window.column + static_cast<int64_t>(column), window.row + static_cast<int64_t>(row)));
        for (const size_t end = std::min(count, cell + columns - column); cell < end; ++cell, ++id) ids[cell] = id;
    }
}

// Each node has its numbers for the cells of one round. Parts come before the nodes that they are parts of.
void CellClause::askTogether(const CellWindow& window, int32_t first, std::span<const Plane> planes,
                             uint8_t* marks) const {
    using Op = Clause::Op;
    const std::vector<Clause::Node>& nodes = clause_.nodes_;
    std::vector<double> memory((nodes.size() + 1) * together);
    double* const spare = &memory[nodes.size() * together];
    const auto of = [&](int node) { return &memory[static_cast<size_t>(node) * together]; };
    for (size_t i = 0; i < nodes.size(); ++i)
        if (nodes[i].op == Op::literal)
            std::fill_n(&memory[i * together], together, isNull(nodes[i].value) ? unknown : numberOf(nodes[i].value));

    const auto cells = static_cast<size_t>(window.columns * window.rows);
    for (size_t begin = 0; begin < cells; begin += together) {
        const size_t count = std::min(together, cells - begin);
        for (size_t i = 0; i < nodes.size(); ++i) {
            const Clause::Node& node = nodes[i];
            double* const out = &memory[i * together];
            const double *a = node.parts.empty() ? nullptr : of(node.parts[0]),
                         *b = node.parts.size() < 2 ? nullptr : of(node.parts[1]);
            const auto equal = [](double x, double y) { return x == y; };
            const auto atLeast = [](double x, double y) { return x >= y; };
            const auto atMost = [](double x, double y) { return x <= y; };
            switch (node.op) {
                case Op::literal: break;
                case Op::column:
                    if (const int32_t band = bands_[node.column]; band == number) countCells(window, begin, count, out);
                    else readCells(planes[static_cast<size_t>(band - first)], begin, count, out);
                    break;
                case Op::negate: each(count, out, a, a, [](double x, double) { return -x; }); break;
                case Op::abs: each(count, out, a, a, [](double x, double) { return std::fabs(x); }); break;
                case Op::plus: each(count, out, a, b, [](double x, double y) { return x + y; }); break;
                case Op::minus: each(count, out, a, b, [](double x, double y) { return x - y; }); break;
                case Op::times: each(count, out, a, b, [](double x, double y) { return x * y; }); break;
                case Op::divide:
                    each(count, out, a, b, [](double x, double y) { return y == 0 ? unknown : x / y; });
                    if (isWhole_[i]) each(count, out, out, out, [](double x, double) { return std::trunc(x); });
                    break;
                case Op::modulo:  // of whole numbers, whatever it is given
                    for (size_t cell = 0; cell < count; ++cell)
                        out[cell] = std::fmod(std::trunc(a[cell]), std::trunc(b[cell]));
                    break;
                case Op::equal: compare(count, out, a, b, equal); break;
                case Op::unequal: compare(count, out, a, b, [](double x, double y) { return x != y; }); break;
                case Op::less: compare(count, out, a, b, [](double x, double y) { return x < y; }); break;
                case Op::lessOrEqual: compare(count, out, a, b, atMost); break;
                case Op::greater: compare(count, out, a, b, [](double x, double y) { return x > y; }); break;
                case Op::greaterOrEqual: compare(count, out, a, b, atLeast); break;
                case Op::isNull: each(count, out, a, a, [](double x, double) { return x == x ? 0.0 : 1.0; }); break;
                case Op::isNotNull: each(count, out, a, a, [](double x, double) { return x == x ? 1.0 : 0.0; }); break;
                case Op::in:
                case Op::notIn:
                    std::fill_n(out, count, 0.0);
                    for (size_t item = 1; item < node.parts.size(); ++item) {
                        compare(count, spare, a, of(node.parts[item]), equal);
                        either(count, out, out, spare);
                    }
                    if (node.op == Op::notIn) inverted(count, out, out);
                    break;
                case Op::between:
                case Op::notBetween:
                    compare(count, out, a, b, atLeast);
                    compare(count, spare, a, of(node.parts[2]), atMost);
                    both(count, out, out, spare);
                    if (node.op == Op::notBetween) inverted(count, out, out);
                    break;
                case Op::logicalNot: inverted(count, out, a); break;
                case Op::logicalAnd: both(count, out, a, b); break;
                case Op::logicalOr: either(count, out, a, b); break;
                default: fail(E_UNEXPECTED);  // of texts: these are asked one by one
            }
        }
        const double* const answer = of(clause_.root_);
        uint8_t* const marked = marks + begin;
        vectorized([=] {
            for (size_t i = 0; i < count; ++i)
                marked[i] &= static_cast<uint8_t>((answer[i] == answer[i]) & (answer[i] != 0));
        });
    }
}

void CellClause::askOneByOne(const CellWindow& window, int32_t first, std::span<const Plane> planes,
                             uint8_t* marks) const {
    const auto cells = static_cast<size_t>(window.columns * window.rows);
    for (size_t cell = 0; cell < cells; ++cell)
        marks[cell] = marks[cell] && clause_.holds([&](size_t column) -> Value {
            const auto at = static_cast<int64_t>(cell);
            if (bands_[column] == number)
                return grid_.idOf(window.column + at % window.columns, window.row + at / window.columns);
            const double value = readCell(planes[static_cast<size_t>(bands_[column] - first)], cell);
            return std::isnan(value) ? Value() : Value(value);
        });
}

}  // namespace vexa

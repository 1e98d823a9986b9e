// Evaluates a where clause on the cells of a raster. Its columns are the cell numbers and the values of bands.
//
// Conditions on numbers are evaluated for a thousand cells at once, as vector code; conditions on texts cell by cell.
// The answers are the same. Any number of threads may use one object.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"
#include "platform/tables/clause.h"

#include <span>

namespace vexa {

class CellClause {
public:
    static constexpr int32_t number = 0;  // the column of cell numbers, which count from 1, row by row

    CellClause() = default;  // true for every cell
    // `bands`: the band of each column of the clause, from 1 on, or `number`.
    CellClause(Clause clause, std::vector<int32_t> bands, const GridGeometry& grid);

    bool isEmpty() const { return clause_.isEmpty(); }
    bool isSlow() const { return !isEmpty() && !ofNumbers_; }

    // Clears the marks of the cells in the window for which the clause isn't true. The planes cover the window,
    // beginning with band `first`.
    void unmark(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const;

private:
    bool settleWholeNumbers();
    void countCells(const CellWindow& window, size_t first, size_t count, double* ids) const;
    void evaluateTogether(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const;
    void evaluateOneByOne(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const;

    Clause clause_;
    std::vector<int32_t> bands_;
    GridGeometry grid_;
    std::vector<char> isWhole_;  // for each node
    bool ofNumbers_ = false;
};

// Converts pixels from `first` on to the numbers of table rows. Invalid pixels become not-a-number.
void readCells(const Plane& plane, size_t first, size_t count, double* values);
double readCell(const Plane& plane, size_t place);

}  // namespace vexa

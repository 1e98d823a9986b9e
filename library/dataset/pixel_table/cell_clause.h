// A where clause asked of the cells of a raster, whose columns are the numbers of the cells and the values of bands.
//
// Conditions on numbers run over a thousand cells at once, as vector code; whatever deals with texts asks cell by cell.
// The answers are the same. Any number of threads may ask at once.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"
#include "platform/tables/clause.h"

#include <span>

namespace vexa {

class CellClause {
public:
    static constexpr int32_t number = 0;  // the column that counts the cells from 1 on, row by row

    CellClause() = default;  // holds for every cell
    // `bands`: for each column of the clause its band, from 1 on, or `number`.
    CellClause(Clause clause, std::vector<int32_t> bands, const GridGeometry& grid);

    bool isEmpty() const { return clause_.isEmpty(); }
    bool isSlow() const { return !isEmpty() && !ofNumbers_; }

    // Takes the mark off those cells of the window for which it doesn't hold. The planes are those of the window, the
    // first of them of band `first`.
    void unmark(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const;

private:
    bool settleWholeNumbers();
    void countCells(const CellWindow& window, size_t first, size_t count, double* ids) const;
    void askTogether(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const;
    void askOneByOne(const CellWindow& window, int32_t first, std::span<const Plane> planes, uint8_t* marks) const;

    Clause clause_;
    std::vector<int32_t> bands_;
    GridGeometry grid_;
    std::vector<char> isWhole_;  // for each node
    bool ofNumbers_ = false;
};

// Values of a plane from a cell on, as they stand in a row of a table: without a value there is no number.
void readCells(const Plane& plane, size_t first, size_t count, double* values);
double readCell(const Plane& plane, size_t place);

}  // namespace vexa

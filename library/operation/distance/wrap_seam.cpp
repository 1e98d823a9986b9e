/*
 * Interpolates an empty first or last column linearly across the seam, row by row, when the object
 * is made; fill later copies the result into any box that contains the column. If both columns
 * have data, nothing is stored and fill changes nothing.
 */
#include "operation/distance/wrap_seam.h"

#include <cmath>

namespace vexa {

WrapSeam::WrapSeam(const PlaneView<double>& west, const PlaneView<double>& east, double gap, bool directions) {
    const auto isEmpty = [](const PlaneView<double>& columns, int32_t column) {
        for (int32_t row = 0; row < columns.height; ++row)
            if (columns.isValid(column, row)) return false;
        return true;
    };
    const bool firstEmpty = isEmpty(west, 0), lastEmpty = isEmpty(east, 1);
    if (!firstEmpty && !lastEmpty) return;
    const int32_t fromEast = lastEmpty ? 0 : 1, fromWest = firstEmpty ? 1 : 0;
    // Distances in cells from the eastern column with data. If both edge columns are empty and the
    // gap is 0, they are 1, 2 and 3, so the last column lies at 1/3 of the way and the first at
    // 2/3.
    const double toLast = 1 - fromEast, toFirst = toLast + 1 + gap, fullGap = toFirst + fromWest;
    const auto at = [&](double part) {
        std::vector<double> column;
        for (int32_t row = 0; row < west.height; ++row) {
            double value = NAN;
            if (east.isValid(fromEast, row) && west.isValid(fromWest, row)) {
                const double start = east.at(fromEast, row), end = west.at(fromWest, row);
                // Negative values mean that there is no direction.
                const bool angles = directions && start >= 0 && end >= 0;
                // The remainder lies between -180 and 180: from 350 to 10 degrees it is 20, not
                // -340. Halfway from 5 to 345 is -5, which the next line turns into 355.
                value = start + part * (angles ? std::remainder(end - start, 360) : end - start);
                if (angles) value = std::fmod(value + 360, 360);
            }
            column.push_back(value);
        }
        return column;
    };
    if (firstEmpty) firstColumn_ = at(toFirst / fullGap);
    if (lastEmpty) lastColumn_ = at(toLast / fullGap);
}

void WrapSeam::fill(const fmm::Box& box, const fmm::Box& raster, const PlaneView<double>& cells) const {
    const auto put = [&](const std::vector<double>& column, int32_t at) {
        if (column.empty() || at < box.column || at >= box.endColumn()) return;
        for (int32_t row = 0; row < box.height; ++row) {
            // The column counts rows from the top of the raster, the box from its own.
            const double value = column[static_cast<size_t>(box.row - raster.row + row)];
            cells.at(at - box.column, row) = value;
            cells.mask.put(static_cast<size_t>(box.at(at, box.row + row)), !std::isnan(value));
        }
    };
    put(firstColumn_, raster.column);
    put(lastColumn_, raster.endColumn() - 1);
}

}  // namespace vexa

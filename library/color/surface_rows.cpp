/*
 * Reads values of coarse surfaces at fine cells, one fine row at a time. start() finds where a row
 * lies and must come before readRow(), which can then read several surfaces of the same grid
 * there. In the same reference, columns are placed once, and surface rows interpolated across are
 * kept and blended downwards. In another reference every cell has its own place and blends four
 * surface values.
 */
#include "color/surface_rows.h"

#include "platform/raster_core/vectorized.h"
#include "raster/band_place.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vexa {

// Positions count from the grid's edge, so cell centres lie at halves. With 10 cells, 3.7 gives
// cell 3 and share 0.2, while 9.9 gives cell 8 and share 1, so that a next cell still exists.
// Not-a-number fails the comparison and ends at the first centre.
SurfaceRows::Place SurfaceRows::placeOf(double at, int32_t cells) {
    const double inside = at > 0.5 ? std::min(at - 0.5, cells - 1.0) : 0;
    const int32_t before = std::clamp(static_cast<int32_t>(inside), 0, std::max(cells - 2, 0));
    return {before, static_cast<float>(inside - before)};
}

SurfaceRows::SurfaceRows(const GridGeometry& surface, const SpatialReference& own, const MapCells& cells,
                         const SpatialReference& map)
    : surface_(surface), cells_(cells) {
    if (moves(own, map)) {
        places_.emplace(surface, own, cells, map);
        columns_.resize(static_cast<size_t>(cells.window.columns));
        rows_.resize(columns_.size());
        return;
    }
    // A column's place is the same in all rows here, so row 0 stands for them.
    for (int64_t x = 0; x < cells.window.columns; ++x) {
        const Place place = placeOf(surface.cellsAt(cells.centreOf(x, 0)).x, surface.columns);
        columnsBefore_.push_back(place.cell);
        shares_.push_back(place.share);
    }
    rows_.resize(1);
}

void SurfaceRows::start(int32_t row) {
    if (!places_) {
        rows_[0] = placeOf(surface_.cellsAt(cells_.centreOf(0, row)).y, surface_.rows);
        return;
    }
    surfacePlaces_ = places_->row(row);
    for (size_t x = 0; x < surfacePlaces_.size(); ++x) {
        columns_[x] = placeOf(surfacePlaces_[x].x, surface_.columns);
        rows_[x] = placeOf(surfacePlaces_[x].y, surface_.rows);
    }
}

// Values of one surface row at all fine columns. Kept, as neighbouring fine rows use the same two surface rows.
const std::vector<float>& SurfaceRows::valuesAcross(std::span<const double> surface, int32_t row) {
    // Surfaces are told apart by address alone, so their values must stay in place and unchanged
    // between rows.
    auto known = std::ranges::find(recentRows_, surface.data(), &Known::surface);
    if (known == recentRows_.end()) known = recentRows_.insert(known, {surface.data(), {-1, -1}, {}});
    // Neighbouring rows differ in parity, so going from rows 4 and 5 to 5 and 6 replaces only row
    // 4, and readRow() can hold both at once.
    const auto place = static_cast<size_t>(row % 2);
    std::vector<float>& values = known->values[place];
    if (std::exchange(known->rows[place], row) == row) return values;
    values.resize(columnsBefore_.size());
    const double* at = surface.data() + static_cast<size_t>(row) * static_cast<size_t>(surface_.columns);
    line_.assign(at, at + surface_.columns);
    // Lets the next cell be read even where the surface has a single column.
    line_.push_back(line_.back());
    vectorized([count = values.size(), line = line_.data(), before = columnsBefore_.data(), shares = shares_.data(),
                out = values.data()] {
        for (size_t x = 0; x < count; ++x) {
            const float a = line[before[x]], b = line[before[x] + 1];
            out[x] = a + (b - a) * shares[x];
        }
    });
    return values;
}

void SurfaceRows::readRow(std::span<const double> surface, std::span<float> values) {
    const auto width = static_cast<size_t>(surface_.columns);
    // With a single row or column the step is 0, so the same cell is read twice instead of one
    // beyond the surface.
    const size_t stepDown = surface_.rows > 1 ? width : 0, stepRight = surface_.columns > 1 ? 1 : 0;
    const auto interpolated = [](double a, double b, float share) { return a + (b - a) * share; };
    if (places_) {
        for (size_t x = 0; x < values.size(); ++x) {
            const double* at = surface.data() + static_cast<size_t>(rows_[x].cell) * width + columns_[x].cell;
            values[x] = static_cast<float>(
                interpolated(interpolated(at[0], at[stepRight], columns_[x].share),
                             interpolated(at[stepDown], at[stepDown + stepRight], columns_[x].share), rows_[x].share));
        }
        return;
    }
    const int32_t row = rows_[0].cell;
    const std::vector<float>&above = valuesAcross(surface, row),
          &under = stepDown > 0 ? valuesAcross(surface, row + 1) : above;
    vectorized(
        [count = values.size(), a = above.data(), b = under.data(), share = rows_[0].share, out = values.data()] {
            for (size_t x = 0; x < count; ++x) out[x] = a[x] + (b[x] - a[x]) * share;
        });
}

}  // namespace vexa

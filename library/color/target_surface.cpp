/*
 * Computes the target's means or deviations for one row of map cells at a time. The constructor
 * chooses between grid, constant and polynomial; start() then sets the row's coordinates, and
 * readRow() evaluates one band of it. For grids and polynomials, start() has to come first, but
 * several bands can follow it.
 */
#include "color/target_surface.h"

#include "platform/raster_core/vectorized.h"
#include "raster/band_place.h"

#include <algorithm>
#include <array>

namespace vexa {

TargetRows::TargetRows(const TargetSurface& surface, const SpatialReference& surfaceReference, const MapCells& cells,
                       const SpatialReference& map)
    : surface_(surface), cells_(cells), unit_(surfaceReference.isGeographic() ? 1e-5 : 1) {
    const LocalSurface& grid = surface.values;
    if (surface.isGrid()) grid_.emplace(grid.grid, grid.reference, cells, map);
    if (surface.terms <= 1) return;
    for (int64_t x = 0; x < cells.window.columns; ++x) x_.push_back(cells.centreOf(x, 0).x);
    y_.resize(x_.size());
    if (moves(surfaceReference, map))
        places_.emplace(GridGeometry{0, 0, unit_, unit_, 1, 1}, surfaceReference, cells, map);
}

void TargetRows::start(int32_t row) {
    if (grid_) return grid_->start(row);
    if (!places_) return std::ranges::fill(y_, cells_.centreOf(0, row).y), void();
    // Places are counted in cells of `unit_` from the origin, with y pointing down. Scaling and
    // the changed sign turn them back into coordinates.
    for (size_t i = 0; const Coord& place : places_->row(row)) {
        x_[i] = place.x * unit_;
        y_[i++] = -place.y * unit_;
    }
}

void TargetRows::readRow(const std::vector<double>& terms, const std::vector<double>& grid, int32_t band,
                         std::span<float> values) {
    if (grid_) return grid_->readRow(surface_.values.of(grid, band), values);
    const double* own = terms.data() + static_cast<size_t>(band) * static_cast<size_t>(surface_.terms);
    if (surface_.terms == 1) return void(std::ranges::fill(values, static_cast<float>(own[0])));
    // Coefficients beyond the degree stay 0, so one cubic formula serves all: with 3 terms, c[0] +
    // c[1] x + c[2] y is left.
    std::array<double, 10> c{};
    std::copy_n(own, surface_.terms, c.begin());
    vectorized([=, across = x_.data(), down = y_.data(), out = values.data(), count = values.size()] {
        for (size_t i = 0; i < count; ++i) {
            const double x = across[i], y = down[i];
            out[i] = static_cast<float>(c[0] + x * (c[1] + x * (c[3] + x * c[6])) +
                                        y * (c[2] + x * (c[4] + x * c[7]) + y * (c[5] + x * c[8] + y * c[9])));
        }
    });
}

}  // namespace vexa

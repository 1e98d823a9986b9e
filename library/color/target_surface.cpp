#include "color/target_surface.h"

#include "raster/band_place.h"

#include <algorithm>

namespace vexa {

TargetRows::TargetRows(const TargetSurface& surface, const GridGeometry& cells, const SpatialReference& map)
    : surface_(surface), cells_(cells) {
    const LocalSurface& grid = surface.values;
    if (surface.isGrid()) grid_.emplace(grid.grid, grid.reference, cells, map);
    else if (moves(grid.reference, map)) way_.emplace(GridGeometry{0, 0, 1, 1, 1, 1}, grid.reference, nullptr, map);
}

void TargetRows::start(int32_t row) {
    if (grid_) return grid_->start(row);
    if (surface_.terms == 1) return;
    places_.clear();
    for (int32_t x = 0; x < cells_.columns; ++x) places_.push_back(cells_.centreOf(x, row));
    if (!way_) return;
    way_->toCells(places_);
    for (Coord& place : places_) place.y = -place.y;
}

void TargetRows::read(const std::vector<double>& terms, const std::vector<double>& grid, int32_t band,
                      std::span<float> values) {
    if (grid_) return grid_->read(surface_.values.of(grid, band), values);
    const double* c = terms.data() + static_cast<size_t>(band) * static_cast<size_t>(surface_.terms);
    const int32_t count = surface_.terms;
    if (count == 1) return void(std::ranges::fill(values, static_cast<float>(c[0])));
    for (size_t i = 0; i < values.size(); ++i) {
        const double x = places_[i].x, y = places_[i].y;
        double value = c[0];
        if (count >= 3) value += c[1] * x + c[2] * y;
        if (count >= 6) value += c[3] * x * x + c[4] * x * y + c[5] * y * y;
        if (count >= 10) value += c[6] * x * x * x + c[7] * x * x * y + c[8] * x * y * y + c[9] * y * y * y;
        values[i] = static_cast<float>(value);
    }
}

}  // namespace vexa

// How bright the whole mosaic shall be around each place: one value a band, a polynomial of the map's coordinates, or a
// grid.
#pragma once

#include "color/local_surface.h"
#include "color/surface_rows.h"

#include <optional>

namespace vexa {

struct TargetSurface {
    int32_t type = 1;     // a ColorSurfaceType
    LocalSurface values;  // of a grid, whose holes are filled
    // Of other types: the terms 1, x, y, xx, xy, yy, xxx, xxy, xyy, yyy of each band, as many as the order asks for.
    int32_t terms = 0;
    std::vector<double> means, deviations;

    static int32_t termsOf(int32_t type) { return type > 1 ? type * (type + 1) / 2 : 1; }
    bool isGrid() const { return terms == 0; }
    int32_t bands() const { return isGrid() ? values.bands : static_cast<int32_t>(means.size()) / terms; }
};

// Its values for row after row of other cells.
class TargetRows {
public:
    // Polynomials have the reference of the images' own surfaces, `own`.
    TargetRows(const TargetSurface& surface, const SpatialReference& own, const MapCells& cells,
               const SpatialReference& map);
    void start(int32_t row);
    void means(int32_t band, std::span<float> values) { read(surface_.means, surface_.values.means, band, values); }
    void deviations(int32_t band, std::span<float> values) {
        read(surface_.deviations, surface_.values.deviations, band, values);
    }

private:
    void read(const std::vector<double>& terms, const std::vector<double>& grid, int32_t band, std::span<float> values);
    const TargetSurface& surface_;
    const MapCells cells_;
    std::optional<SurfaceRows> grid_;
    const double unit_;                // of the places, below which no polynomial shows a difference
    std::optional<PlaceRows> places_;  // none: both have the same coordinates
    std::vector<double> x_, y_;        // of a row's cells, where polynomials count from
};

}  // namespace vexa

// The target brightness over a whole mosaic: a constant for each band, a polynomial of the map coordinates, or a grid.
#pragma once

#include "color/local_surface.h"
#include "color/surface_rows.h"

#include <optional>

namespace vexa {

struct TargetSurface {
    int32_t type = 1;     // a ColorSurfaceType
    LocalSurface values;  // for a grid; gaps are filled
    // For the other types: coefficients of 1, x, y, xx, xy, yy, xxx, xxy, xyy, yyy for each band, as many as the degree
    // needs.
    int32_t terms = 0;
    std::vector<double> means, deviations;

    static int32_t termsOf(int32_t type) { return type > 1 ? type * (type + 1) / 2 : 1; }
    bool isGrid() const { return terms == 0; }
    int32_t bands() const { return isGrid() ? values.bands : static_cast<int32_t>(means.size()) / terms; }
};

// Evaluates a target surface for rows of cells.
class TargetRows {
public:
    // `surfaceReference` is the reference of the images' local surfaces, in which polynomials are defined.
    TargetRows(const TargetSurface& surface, const SpatialReference& surfaceReference, const MapCells& cells,
               const SpatialReference& map);
    void start(int32_t row);
    void means(int32_t band, std::span<float> values) { readRow(surface_.means, surface_.values.means, band, values); }
    void deviations(int32_t band, std::span<float> values) {
        readRow(surface_.deviations, surface_.values.deviations, band, values);
    }

private:
    void readRow(const std::vector<double>& terms, const std::vector<double>& grid, int32_t band,
                 std::span<float> values);
    const TargetSurface& surface_;
    const MapCells cells_;
    std::optional<SurfaceRows> grid_;
    const double unit_;                // step of the coordinates, too small to change a polynomial visibly
    std::optional<PlaceRows> places_;  // only needed when the references differ
    std::vector<double> x_, y_;        // coordinates of a row's cells in the polynomial's reference
};

}  // namespace vexa

// Bilinear interpolation in a coarse grid for rows of much finer cells, also in another spatial reference. Beyond the
// outermost cell centres their values continue.
#pragma once

#include "color/place_rows.h"

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

class SurfaceRows {
public:
    SurfaceRows(const GridGeometry& surface, const SpatialReference& own, const MapCells& cells,
                const SpatialReference& map);
    void start(int32_t row);  // of the fine cells
    void readRow(std::span<const double> surface, std::span<float> values);
    // Columns and rows of the surface at the cells of the present row; empty if both have the same reference.
    std::span<const Coord> places() const { return surfacePlaces_; }

private:
    struct Place {
        int32_t cell;  // the nearest cell before the position
        float share;   // weight of the next cell
    };
    struct Known {  // two rows of a surface, interpolated at each fine column
        const double* surface;
        std::array<int32_t, 2> rows;
        std::array<std::vector<float>, 2> values;
    };
    static Place placeOf(double at, int32_t cells);
    const std::vector<float>& valuesAcross(std::span<const double> surface, int32_t row);

    const GridGeometry surface_;
    const MapCells cells_;
    std::optional<PlaceRows> places_;  // only needed when the references differ
    std::span<const Coord> surfacePlaces_;
    // For each fine cell; the rows hold a single value if they are equal in all columns.
    std::vector<Place> columns_, rows_;
    std::vector<int32_t> columnsBefore_;
    std::vector<float> shares_, line_;
    std::vector<Known> recentRows_;
};

}  // namespace vexa

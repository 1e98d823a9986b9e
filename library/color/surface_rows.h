// Values on a coarse grid, at the centres of its cells, for row after row of much finer cells somewhere else: evenly between
// neighbours, and beyond the outermost as they are. What lies in another reference is found through the map.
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
    void read(std::span<const double> surface, std::span<float> values);

private:
    struct Place {
        int32_t cell;  // the neighbour before
        float share;   // of the one behind it
    };
    struct Known {  // two rows of a surface, at each fine column
        const double* surface;
        std::array<int32_t, 2> rows;
        std::array<std::vector<float>, 2> values;
    };
    static Place placeOf(double at, int32_t cells);
    const std::vector<float>& across(std::span<const double> surface, int32_t row);

    const GridGeometry surface_;
    const MapCells cells_;
    std::optional<PlaceRows> places_;    // none: both have the same coordinates
    std::vector<Place> columns_, rows_;  // of each fine cell; of the one row when they are alike in all columns
    std::vector<int32_t> before_;
    std::vector<float> shares_, line_;
    std::vector<Known> known_;
};

}  // namespace vexa

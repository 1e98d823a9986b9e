// Thins points to one for each cell of the ground: the one nearest to the cell's middle. The clouds of all pairs then
// have points in nearly the same places, so that their heights can be compared even on steep ground.
#pragma once

#include "dense/generate/match_pair.h"

#include <memory>
#include <map>

namespace vexa {

class GroundCells {
public:
    explicit GroundCells(double cell) : cell_(cell) {}

    void add(const MatchedPoint& point);
    size_t count() const { return count_; }
    void forEach(const std::function<void(const MatchedPoint& point)>& take) const;

private:
    static constexpr int64_t tileSize = 64;  // cells
    // Small, as there are as many cells as pixels.
    struct Cell {
        float height;
        uint8_t x, y;  // within the cell
        std::array<uint8_t, 3> color;
        bool isFilled;
    };
    struct Tile {
        double level;  // heights are stored as differences from it
        std::array<Cell, tileSize * tileSize> cells;
    };

    const double cell_;
    size_t count_ = 0;
    std::map<std::pair<int64_t, int64_t>, std::unique_ptr<Tile>> tiles_;  // by row and column
    std::pair<int64_t, int64_t> lastPlace_{INT64_MAX, INT64_MAX};
    Tile* last_ = nullptr;
};

}  // namespace vexa

#include "pixel/shown_blocks.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Smaller blocks are read as quickly as they are examined. Maps of the whole earth would have millions of them.
constexpr int32_t smallestSide = 256, mostBlocksAlongSide = 512;
// Blocks are examined once they are such a part of the map. In larger ones, the whole earth could lie between two
// samples. Where the map ends, its outermost pixels may lie anywhere.
constexpr int64_t leastBlocks = 1 << 8, leastBlocksAtEnds = 1 << 18;

bool isNowhere(Coord place) { return !std::isfinite(place.x + place.y); }

class Search {
public:
    Search(const MapWay& way, const GridGeometry& grid)
        : way_(way),
          grid_(grid),
          smallestSide_(std::max(smallestSide, std::max(grid.columns, grid.rows) / mostBlocksAlongSide + 1)) {}

    void addBlocks(const CellWindow& block, const std::vector<Box2>& areas) {
        if (!isPartOfMap(block, leastBlocks)) return divide(block, areas);
        const std::vector<Coord> places = placesAround(block);
        Box2 shownArea;
        for (const Coord& place : places)
            if (!isNowhere(place)) shownArea.add(place);
        if (shownArea.isEmpty()) return;
        const bool hasEnd = std::ranges::any_of(places, isNowhere);
        if (hasEnd && !isPartOfMap(block, leastBlocksAtEnds)) return divide(block, areas);

        const double margin = hasEnd ? 3 : 1;
        shownArea = shownArea.grown(shownArea.width() * margin, shownArea.height() * margin);
        std::vector<Box2> touchedAreas;
        std::ranges::copy_if(areas, std::back_inserter(touchedAreas),
                             [&](const Box2& area) { return area.touches(shownArea); });
        if (touchedAreas.empty()) return;
        const bool isFilled = std::ranges::all_of(places, [&](Coord place) {
            return std::ranges::any_of(touchedAreas, [&](const Box2& area) { return area.contains(place); });
        });
        if (isFilled) blocks_.push_back(block);
        else divide(block, touchedAreas);
    }
    std::vector<CellWindow> takeBlocks() { return std::move(blocks_); }

private:
    bool isPartOfMap(const CellWindow& block, int64_t count) const {
        return block.columns * block.rows <= grid_.cellCount() / count;
    }
    // Places in a block and half its size around it, in columns and rows of the source.
    std::vector<Coord> placesAround(const CellWindow& block) const {
        constexpr int samples = 5;
        const auto sample = [](int64_t start, int64_t size, int32_t end, int i) {
            return std::clamp<int64_t>(start + size * (i - 1) / 2, 0, end - 1);
        };
        std::vector<Coord> places;
        for (int y = 0; y < samples; ++y)
            for (int x = 0; x < samples; ++x)
                places.push_back(grid_.centreOf(sample(block.column, block.columns, grid_.columns, x),
                                                sample(block.row, block.rows, grid_.rows, y)));
        way_.toCells(places);
        return places;
    }
    void divide(const CellWindow& block, const std::vector<Box2>& areas) {
        if (std::max(block.columns, block.rows) <= smallestSide_) return blocks_.push_back(block);
        CellWindow first = block, second = block;
        if (block.columns > block.rows) {
            first.columns /= 2;
            second.column += first.columns;
            second.columns -= first.columns;
        } else {
            first.rows /= 2;
            second.row += first.rows;
            second.rows -= first.rows;
        }
        addBlocks(first, areas);
        addBlocks(second, areas);
    }

    const MapWay& way_;
    const GridGeometry& grid_;
    const int64_t smallestSide_;
    std::vector<CellWindow> blocks_;
};

}  // namespace

std::vector<CellWindow> blocksShowing(const MapWay& way, const GridGeometry& grid, const std::vector<Box2>& areas) {
    Search search(way, grid);
    if (!areas.empty()) search.addBlocks({0, 0, grid.columns, grid.rows}, areas);
    return search.takeBlocks();
}

}  // namespace vexa

#include "pixel/shown_blocks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <memory>

namespace vexa {
namespace {

constexpr int64_t smallestSide = 256;  // smaller blocks are read as quickly as they are examined
// On maps of the whole earth, the edges of a thousand images would cross millions of small blocks.
constexpr size_t mostBlocks = 1 << 14;
// Blocks are examined once they are such a part of the map. In larger ones, the whole earth could lie between two
// samples. Where the map ends, its outermost pixels may lie anywhere.
constexpr int64_t leastBlocks = 1 << 8, leastBlocksAtEnds = 1 << 18;

constexpr int samples = 5;  // along each side of a block; the outermost lie around it

bool isNowhere(Coord place) { return !std::isfinite(place.x + place.y); }

class Search {
public:
    Search(const MapWay& way, const GridGeometry& grid) : way_(way), grid_(grid) {}

    std::vector<CellWindow> blocksShowing(const std::vector<Box2>& areas) {
        waitingBlocks_.push_back({{0, 0, grid_.columns, grid_.rows}, std::make_shared<const std::vector<Box2>>(areas)});
        for (; !waitingBlocks_.empty(); waitingBlocks_.pop_front()) examine(waitingBlocks_.front());
        return std::move(blocks_);
    }

private:
    struct Block {
        CellWindow window;
        std::shared_ptr<const std::vector<Box2>> areas;  // those that it may show
    };

    void examine(const Block& block) {
        if (!isPartOfMap(block.window, leastBlocks)) return divide(block);
        const std::vector<Coord> places = placesAround(block.window);
        if (std::ranges::all_of(places, isNowhere)) return;
        const bool hasEnd = std::ranges::any_of(places, isNowhere);
        if (hasEnd && !isPartOfMap(block.window, leastBlocksAtEnds)) return divide(block);

        const Box2 shownArea = hasEnd ? areaAtEnd(places) : areaBetween(places);
        std::vector<Box2> touchedAreas;
        std::ranges::copy_if(*block.areas, std::back_inserter(touchedAreas),
                             [&](const Box2& area) { return meet(area, shownArea); });
        if (touchedAreas.empty()) return;
        const bool isFilled = std::ranges::all_of(places, [&](Coord place) {
            return std::ranges::any_of(touchedAreas, [&](const Box2& area) {
                return meet(area, {place.x, place.y, place.x, place.y});
            });
        });
        if (isFilled || blocks_.size() + waitingBlocks_.size() > mostBlocks) blocks_.push_back(block.window);
        else divide({block.window, std::make_shared<const std::vector<Box2>>(std::move(touchedAreas))});
    }
    bool isPartOfMap(const CellWindow& block, int64_t count) const {
        return block.columns * block.rows <= grid_.cellCount() / count;
    }
    // Whether an area of the source lies in a shown one, in whatever turn of longitude that is.
    bool meet(const Box2& area, const Box2& shown) const {
        const double turn = way_.turn();
        return std::ranges::any_of(std::array{0.0, -turn, turn}, [&](double shift) {
            return area.touches({shown.xMin + shift, shown.yMin, shown.xMax + shift, shown.yMax});
        });
    }
    // Places in a block and half its size around it, in columns and rows of the source. They stay together where the
    // source's turn of longitude ends.
    std::vector<Coord> placesAround(const CellWindow& block) const {
        const auto sample = [](int64_t start, int64_t size, int32_t end, int i) {
            return std::clamp<int64_t>(start + size * (i - 1) / 2, 0, end - 1);
        };
        std::vector<Coord> places;
        for (int y = 0; y < samples; ++y)
            for (int x = 0; x < samples; ++x)
                places.push_back(grid_.centreOf(sample(block.column, block.columns, grid_.columns, x),
                                                sample(block.row, block.rows, grid_.rows, y)));
        way_.toCells(places);
        const double middle = places[places.size() / 2].x, turn = way_.turn();
        if (turn > 0 && std::isfinite(middle))
            for (Coord& place : places) place.x = middle + std::remainder(place.x - middle, turn);
        return places;
    }
    static Box2 areaAtEnd(const std::vector<Coord>& places) {
        Box2 area;
        for (const Coord& place : places)
            if (!isNowhere(place)) area.add(place);
        return area.grown(area.width() * 3, area.height() * 3);
    }
    // The area that a block shows. Between its samples, the way may bend as much as it does from one to the next.
    static Box2 areaBetween(const std::vector<Coord>& places) {
        Box2 area;
        Coord bend{0, 0};
        const auto addBend = [&](size_t i, size_t step) {
            bend.x = std::max(bend.x, std::abs(places[i - step].x + places[i + step].x - 2 * places[i].x));
            bend.y = std::max(bend.y, std::abs(places[i - step].y + places[i + step].y - 2 * places[i].y));
        };
        for (size_t y = 0; y < samples; ++y)
            for (size_t x = 0; x < samples; ++x) {
                const size_t i = y * samples + x;
                const bool isBetweenX = x > 0 && x + 1 < samples, isBetweenY = y > 0 && y + 1 < samples;
                if (isBetweenX && isBetweenY) area.add(places[i]);
                if (isBetweenX) addBend(i, 1);
                if (isBetweenY) addBend(i, samples);
            }
        return area.grown(bend.x, bend.y);
    }
    // Halves wait behind all larger blocks, so that each part of the map is examined as closely as the others.
    void divide(const Block& block) {
        if (std::max(block.window.columns, block.window.rows) <= smallestSide) return blocks_.push_back(block.window);
        CellWindow first = block.window, second = block.window;
        if (first.columns > first.rows) {
            first.columns /= 2;
            second.column += first.columns;
            second.columns -= first.columns;
        } else {
            first.rows /= 2;
            second.row += first.rows;
            second.rows -= first.rows;
        }
        for (const CellWindow& half : {first, second}) waitingBlocks_.push_back({half, block.areas});
    }

    const MapWay& way_;
    const GridGeometry& grid_;
    std::deque<Block> waitingBlocks_;
    std::vector<CellWindow> blocks_;
};

}  // namespace

std::vector<CellWindow> blocksShowing(const MapWay& way, const GridGeometry& grid, const std::vector<Box2>& areas) {
    if (areas.empty()) return {};
    return Search(way, grid).blocksShowing(areas);
}

}  // namespace vexa

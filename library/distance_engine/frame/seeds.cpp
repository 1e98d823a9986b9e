/*
 * Fills the queue with which a run starts, from states that neighbouring blocks hand over and from
 * values that the block holds already. A better offer goes into the cell and the queue together,
 * because a queue entry counts only while its value equals the cell's. If several strips improve
 * the same cell, its older entries stay in the queue and are skipped when the run reaches them.
 */
#include "distance_engine/frame/seeds.h"

#include <algorithm>
#include <tuple>

namespace vexa::fmm {

std::int64_t SeedSources(Tiles& tiles, std::span<const StatePixels* const> neighbours, CellQueue& queue) {
    std::int64_t count = 0;
    const auto takeOver = [&](const StatePixels& strip, int shift) {
        Box placed = strip.box;
        placed.column += shift;
        const Box common = intersection(tiles.box(), placed);
        tiles.forEachCell(common, [&](CellIndex cell, std::int64_t, Position at) {
            const std::int64_t i = placed.at(at.column, at.row);
            CellState offer = strip.cells[i];
            if (offer.source == 0 || !(offer.value < tiles.cells[cell].value)) return;
            // The number in a strip belongs to another block's list of sources, so the id is
            // looked up to get the number used here.
            offer.source = tiles.sources.numberOf(strip.sourceIds[i]);
            tiles.put(cell, offer);
            queue.push(offer.value, cell);
            // A cell counts again if a later strip improves it: offers of 5 and then 3 add 2.
            ++count;
        });
    };
    // Among equal offers the first one counts. Strips are sorted by position, so that the result doesn't depend on when
    // they arrived.
    std::vector<const StatePixels*> ordered(neighbours.begin(), neighbours.end());
    std::ranges::stable_sort(ordered, {}, [](const StatePixels* strip) {
        const Box& box = strip->box;
        return std::tuple(box.row, box.column, box.height, box.width);
    });
    for (const StatePixels* neighbour : ordered) {
        takeOver(*neighbour, 0);
        if (tiles.settings().wrapAround) {
            // With 100 columns, a strip at column 98 is also tried at -2 and 198, where the block
            // may hold copies.
            takeOver(*neighbour, -tiles.settings().raster.width);
            takeOver(*neighbour, tiles.settings().raster.width);
        }
    }
    return count;
}

void seedReached(Tiles& tiles, CellQueue& queue) {
    tiles.passOver([&](CellIndex cell) {
        const Cell& reached = tiles.cells[cell];
        if (reached.source != 0 && reached.value != closed && reached.value < notReached)
            queue.push(reached.value, cell);
    });
}

}  // namespace vexa::fmm

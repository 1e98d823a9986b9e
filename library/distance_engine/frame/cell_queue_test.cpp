/*
 * Checks the order in which the queue returns cells, and that it can be refilled after running
 * empty. The queue compares its entries with the values in the plane of cells, so both tests store
 * a value there before they push it. Entries that are outdated by a lower value are skipped by the
 * caller.
 */
#include "distance_engine/frame/cell_queue.h"

#include "distance_engine/frame/memory_run.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace vexa::fmm {
namespace {

// Compares with an ordered set. Many values are equal or close together, as in a front before a barrier.
TEST(CellQueue, GivesCellsByValueAndThenInReadingOrder) {
    DistanceCase request;
    request.settings.raster = {0, 0, 400, 400};
    DistanceResults unused;
    MemoryHost host(request, unused);
    request.bind(Input::source, {std::vector<double>(160000), std::vector<std::uint8_t>(160000)});
    Tiles tiles(request.settings, host, request.settings.raster);
    CreateEngineBlock(tiles);

    std::mt19937 random(7);
    // Gives zero, small whole numbers, a cluster near 1000 or a fraction below 4, so that bins
    // fill unevenly and ties are frequent.
    const auto step = [&] {
        switch (random() % 4) {
            case 0: return 0.0;
            case 1: return static_cast<double>(random() % 8);
            case 2: return 1000.0 + random() % 3;
            default: return random() / 0x1p30;
        }
    };
    CellQueue queue(tiles);
    std::set<std::pair<double, CellIndex>> expected;
    const auto push = [&](CellIndex cell, double value) {
        // Only a lower value is pushed, so a cell that was popped can't return. The old pair must
        // leave the set before the plane forgets its value.
        if (!(value < tiles.cells[cell].value)) return;
        expected.erase({tiles.cells[cell].value, cell});
        tiles.cells[cell].value = value;
        queue.push(value, cell);
        expected.insert({value, cell});
    };
    const auto anyCell = [&] { return tiles.indexOf(random() % 400, random() % 400); };
    for (int i = 0; i < 5000; ++i) push(anyCell(), -3 + step());
    for (int pops = 0; !expected.empty(); ++pops) {
        while (!queue.empty() && tiles.cells[queue.topCell()].value != queue.topValue()) queue.pop();
        // A cell pushed with 5 and then 2 still has an entry for 5, which no longer matches the
        // plane.
        ASSERT_FALSE(queue.empty());
        ASSERT_EQ(std::pair(queue.topValue(), queue.topCell()), *expected.begin()) << "after " << pops;
        const double value = queue.topValue();
        expected.erase(expected.begin());
        queue.pop();
        // About one push follows each pop at first; after 60000 pops the queue only drains.
        for (int i = pops < 60000 ? random() % 3 : 0; i > 0; --i) push(anyCell(), value + step());
    }
}

// A wide front that shrinks to a single cell: from then on, cells are pushed into an empty queue.
TEST(CellQueue, GoesOnAfterItWasEmpty) {
    DistanceCase request;
    request.settings.raster = {0, 0, 100, 100};
    DistanceResults unused;
    MemoryHost host(request, unused);
    Tiles tiles(request.settings, host, request.settings.raster);
    CellQueue queue(tiles);
    const auto push = [&](int column, int row, double value) {
        const CellIndex cell = tiles.indexOf(column, row);
        tiles.cells[cell].value = value;
        queue.push(value, cell);
    };
    // Far more than the 512 entries of a usual heap, so bins are in use before the queue is
    // drained.
    for (int i = 0; i < 5000; ++i) push(i % 100, i / 100, 1 + i / 5000.0);
    while (!queue.empty()) queue.pop();
    for (int i = 0; i < 100; ++i) {
        push(i, 99, 10 + i);
        ASSERT_FALSE(queue.empty()) << i;
        ASSERT_EQ(queue.topCell(), tiles.indexOf(i, 99));
        queue.pop();
    }
}

}  // namespace
}  // namespace vexa::fmm

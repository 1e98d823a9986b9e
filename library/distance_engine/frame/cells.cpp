/*
 * Lays out the cells of one block in memory, fills them with inputs and keeps track of what its
 * neighbours can see. The constructor first finds out whether the planes fit into memory. The
 * order of the cells and the stride follow from that, so the steps, the closed border and the
 * marks for neighbours can only come afterwards. `readInputs` then fills the box tile by tile.
 * During runs, changes are counted for each neighbour that sees them, and `stateFor` cuts out the
 * cells that such a neighbour takes over.
 */
#include "distance_engine/frame/cells.h"

#include "platform/core/in_order.h"
#include "platform/core/usable_memory.h"

#include <algorithm>
#include <stdexcept>

namespace vexa::fmm {

// --- sources ---------------------------------------------------------------------------------------------------------

SourceTable::SourceTable(const DistanceSettings& settings)
    : settings_(settings), sources_{{0, &settings.defaultCharacteristics}} {}

std::uint32_t SourceTable::numberOf(std::int64_t id) {
    // Repeated requests for one id skip the hash map. Number 0 must not match here, because its
    // entry has the id 0, which a real source may have too. Even a known id can change
    // `lastNumber_`, so concurrent calls need a lock.
    if (lastNumber_ != 0 && sources_[lastNumber_].id == id) return lastNumber_;
    const auto [known, isNew] = numbers_.try_emplace(id, static_cast<std::uint32_t>(sources_.size()));
    if (isNew) {
        if (sources_.size() > std::numeric_limits<std::uint32_t>::max())
            throw std::length_error("a block has more sources than can be numbered");
        sources_.push_back({id, &settings_.characteristicsOf(id)});
    }
    return lastNumber_ = known->second;
}

// --- layout ----------------------------------------------------------------------------------------------------------

namespace {

// Tiles are aligned with the core of a block, so that they match the tiles of the raster. The margin gets tiles of its
// own.
int firstTileEdge(int blockStart, int margin, int tileSize) {
    // The margin is rounded up to whole tiles, so the first edge is never after the start of the
    // block. For a block from 90 with a margin of 10 and tiles of 16, the core starts at 100 and
    // the first edge is 84; `readInputs` cuts that tile to 90 to 99.
    const int core = blockStart + margin;
    return margin > 0 ? core - (margin + tileSize - 1) / tileSize * tileSize : core;
}

}  // namespace

Tiles::Tiles(const DistanceSettings& settings, Host& host, const Box& block)
    : sources(settings),
      settings_(settings),
      host_(host),
      block_(block),
      box_(intersection(block, settings.heldCells())),
      wraps_(settings.wrapAround && block.width >= settings.raster.width + 2 * settings.margin) {
    const Box core = intersection(block.grown(-settings.margin), settings.raster);
    if (core.width < std::min(settings.margin, settings.raster.width) ||
        core.height < std::min(settings.margin, settings.raster.height))
        throw std::invalid_argument("a block is narrower than its margin");
    const std::int64_t budget = settings.memoryBudget > 0 ? settings.memoryBudget : usableMemory() / 2;
    memory_.bytesForOthers = settings.bytesForOthers;
    memory_.folder = settings.scratchFolder;
    // The second attempt is for blocks that exceed the budget or whose planes didn't all get
    // memory. The new order must be set first, since the stride depends on it, and a `mostBytes`
    // of 0 keeps `makePlanes` from reporting another failure. Only a single block still gets the
    // budget for planes in memory.
    if (bytesFor(settings, block) > budget || !makePlanes(memory_.mostBytes)) {
        memory_.order = CellOrder::inSquares(widthOf(box_));
        memory_.mostBytes = 0;
        makePlanes(settings.singleBlock ? static_cast<std::size_t>(budget) : 0);
    }
    for (Direction d = 0; d < directions; ++d) steps_[d] = rowStep[d] * stride_ + columnStep[d];
    nearNeighbour_.resize((size_ >> stretchShift) + 1);
    closeFrame();
    watchNeighbours();
}

bool Tiles::makePlanes(std::size_t bytesInMemory) {
    stride_ = memory_.order.strideFor(widthOf(box_));
    size_ = heightOf(box_) * stride_;
    forEachPlane(settings_, [&](auto plane, bool) { this->*plane = {}; });
    bool fits = true;
    forEachPlane(settings_, [&](auto plane, bool wanted) {
        if (!wanted || !fits) return;
        CellMemory memory = memory_;
        memory.mostBytes = bytesInMemory;
        this->*plane = {size_, memory};
        // The planes use up the budget in the order of `forEachPlane`, so `cells` comes first. The
        // minimum keeps the unsigned rest from wrapping around below 0.
        bytesInMemory -= std::min(bytesInMemory, static_cast<std::size_t>(size_) * sizeof(this->*plane)[0]);
        fits = memory_.mostBytes == 0 || (this->*plane).isInMemory();
    });
    return fits;
}

std::int64_t Tiles::bytesFor(const DistanceSettings& settings, const Box& block) {
    std::size_t bytesACell = 1;  // for the marks of changed cells
    forEachPlane(settings, [&]<class T>(CellPlane<T> Tiles::*, bool wanted) { bytesACell += wanted ? sizeof(T) : 0; });
    if (!settings.sourceCharacteristics.empty()) bytesACell += sizeof(CellState);  // the best of several rounds
    const Box box = intersection(block, settings.heldCells());
    return widthOf(box) * heightOf(box) * static_cast<std::int64_t>(bytesACell);
}

void Tiles::closeFrame() {
    for (const Box& side : SubtractBoxInto(box_.grown(reach), box_))
        forEachCell(side, [&](CellIndex cell, std::int64_t, Position) { cells[cell] = {closed, 1, 0}; });
}

// --- changes ---------------------------------------------------------------------------------------------------------

namespace {

// The sides of a block at which a cell also lies in the margin of the neighbour.
struct Sides {
    bool west, north, east, south;
};

// Adjacent blocks overlap by two margins, one from each. With a margin of 4 and a core from column
// 100, the box starts at 96 and the western neighbour sees up to column 103, hence the limit 96 +
// 8. Where the core touches the edge of the raster there is no neighbour, except sidewards if the
// raster wraps around and this block doesn't cover its whole width.
Sides sidesNear(const Tiles& tiles, Position p) {
    const Box &box = tiles.box(), &raster = tiles.settings().raster;
    const int margin = tiles.settings().margin, strip = 2 * margin;
    const Box core = tiles.block().grown(-margin);
    const bool sidewards = tiles.settings().wrapAround && !tiles.wraps();
    const bool west = (sidewards || core.column > raster.column) && p.column < box.column + strip;
    const bool north = core.row > raster.row && p.row < box.row + strip;
    const bool east = (sidewards || core.endColumn() < raster.endColumn()) && p.column >= box.endColumn() - strip;
    const bool south = core.endRow() < raster.endRow() && p.row >= box.endRow() - strip;
    return {west, north, east, south};
}

}  // namespace

// Marks those stretches of memory in which a change may concern a neighbour. Changes elsewhere need no further check.
void Tiles::watchNeighbours() {
    const int strip = 2 * settings_.margin;
    const Box inner = box_.grown(-strip);
    for (const Box& side : SubtractBoxInto(box_, inner))
        for (int row = side.row; row < side.endRow(); ++row) {
            // The marks may cover too much, since `countChange` checks the cell itself, but not
            // too little, since `put` skips the count elsewhere. So a row that is near a neighbour
            // at either end is marked over the whole width of the side.
            const Sides near = sidesNear(*this, {side.column, row}),
                        far = sidesNear(*this, {side.endColumn() - 1, row});
            if (near.west || near.north || near.south || far.east)
                for (CellIndex s = indexOf(side.column, row) >> stretchShift;
                     s <= indexOf(side.endColumn() - 1, row) >> stretchShift; ++s)
                    nearNeighbour_[s] = 1;
        }
}

void Tiles::countChange(CellIndex cell) {
    const Sides nearSides = sidesNear(*this, positionOf(cell));
    // The order has to be that of `blocksAround`. A change in a corner counts for three
    // neighbours, for example for the western, the northern and the one diagonally between them.
    changes_[0] += nearSides.west;
    changes_[1] += nearSides.north;
    changes_[2] += nearSides.east;
    changes_[3] += nearSides.south;
    changes_[4] += nearSides.west && nearSides.north;
    changes_[5] += nearSides.east && nearSides.north;
    changes_[6] += nearSides.east && nearSides.south;
    changes_[7] += nearSides.west && nearSides.south;
}

// --- reading ---------------------------------------------------------------------------------------------------------

void Tiles::readInputs() {
    const int width = settings_.tileWidth, height = settings_.tileHeight;
    std::vector<Box> tiles;
    for (int row = firstTileEdge(block_.row, settings_.margin, height); row < box_.endRow(); row += height)
        for (int column = firstTileEdge(block_.column, settings_.margin, width); column < box_.endColumn();
             column += width)
            if (const Box tile = intersection(box_, {column, row, width, height}); !tile.empty()) tiles.push_back(tile);
    const auto read = [&](std::size_t i) {
        readTile(tiles[i]);
        return true;
    };
    // When other threads read, the host can't cancel them directly, because its caller waits on this thread.
    const std::size_t threads = settings_.threads > 1 ? settings_.threads : 0;
    inOrder(tiles.size(), threads, read, [&](std::size_t, bool) {
        if (threads > 0) host_.progress(-1);
    });
}

void Tiles::readTile(const Box& tile) {
    ReadEngineInputs(tile);
    if (settings_.geodesic) placeOnSpheroid(tile);
    std::int64_t validCells = 0, destinationCells = 0;
    forEachCell(tile, [&](CellIndex cell, std::int64_t, Position) {
        validCells += cells[cell].value != closed;
        destinationCells += destination && destination[cell];
    });
    // Counting is done by now, so threads hold the lock only to add two sums for each tile.
    const std::lock_guard lock(loading_);
    validCells_ += validCells;
    destinationCells_ += destinationCells;
}

StatePixels Tiles::stateFor(std::size_t neighbour) const {
    StatePixels state{box_, {}, {}};
    // Along an axis on which the neighbour is displaced, keeps only the strip on its side. Of 108
    // columns from 96, with a margin of 4, an eastern neighbour gets the 8 from 196 and a western
    // one the 8 from 96.
    const auto cut = [strip = 2 * settings_.margin](int towards, int& start, int& size) {
        if (towards == 0) return;
        const int all = std::exchange(size, std::min(strip, size));
        if (towards > 0) start += all - size;
    };
    cut(blocksAround[neighbour].column, state.box.column, state.box.width);
    cut(blocksAround[neighbour].row, state.box.row, state.box.height);
    forEachCell(state.box, [&](CellIndex cell, std::int64_t, Position) {
        state.cells.push_back(stateOf(cell));
        state.sourceIds.push_back(sources[cells[cell].source].id);
    });
    return state;
}

}  // namespace vexa::fmm

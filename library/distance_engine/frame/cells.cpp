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
    if (last_ != 0 && sources_[last_].id == id) return last_;
    const auto [known, isNew] = numbers_.try_emplace(id, static_cast<std::uint32_t>(sources_.size()));
    if (isNew) {
        if (sources_.size() > std::numeric_limits<std::uint32_t>::max())
            throw std::length_error("a block has more sources than can be numbered");
        sources_.push_back({id, &settings_.characteristicsOf(id)});
    }
    return last_ = known->second;
}

// --- layout ----------------------------------------------------------------------------------------------------------

namespace {

// Tiles are aligned with the core of a block, so that they match the tiles of the raster. The margin gets tiles of its
// own.
int firstTileEdge(int blockStart, int margin, int tileSize) {
    const int core = blockStart + margin;
    return margin > 0 ? core - (margin + tileSize - 1) / tileSize * tileSize : core;
}

}  // namespace

Tiles::Tiles(const DistanceSettings& settings, Host& host, const Box& block, Origin origin)
    : sources(settings),
      settings_(settings),
      host_(host),
      block_(block),
      box_(intersection(block, settings.heldCells())),
      origin_(origin),
      wraps_(settings.wrapAround && block.width >= settings.raster.width + 2 * settings.margin),
      stride_(CellIndex{box_.width} + reach),
      size_((CellIndex{box_.height} + 2 * reach) * stride_ + reach) {
    const Box core = intersection(block.grown(-settings.margin), settings.raster);
    if (core.width < std::min(settings.margin, settings.raster.width) ||
        core.height < std::min(settings.margin, settings.raster.height))
        throw std::invalid_argument("a block is narrower than its margin");
    for (Direction d = 0; d < directions; ++d) steps_[d] = rowStep[d] * stride_ + columnStep[d];

    const BoundInputs& in = settings.inputs;
    const WantedOutputs& out = settings.outputs;
    const auto forEachWanted = [&](auto use) {
        use(cells, true);
        use(surface, in.surface);
        use(horizontal, in.horizontal);
        use(vertical, in.vertical);
        use(destination, in.destinations);
        use(surfacePoint, settings.geodesic);
        use(verticalPoint, settings.geodesic && in.vertical);
        use(sourceLocation, out.anySourceLocation());
        use(localDirection, out.anyLocalDirection());
        use(backLink, out.backlink);
        use(growth, settings.costsGrow());
    };
    std::int64_t bytes = 0;
    forEachWanted([&](const auto& plane, bool wanted) { bytes += wanted ? size_ * CellIndex{sizeof plane[0]} : 0; });
    memory_.scratchFile = bytes > (settings.memoryBudget > 0 ? settings.memoryBudget : usableMemory() / 2);
    memory_.folder = settings.scratchFolder;
    forEachWanted([&](auto& plane, bool wanted) {
        if (wanted) plane = {size_, memory_};
    });
    stretches_ = {(size_ >> stretchShift) + 1, CellMemory{}};

    tileOrigin_ = {firstTileEdge(block.column, settings.margin, settings.tileWidth),
                   firstTileEdge(block.row, settings.margin, settings.tileHeight)};
    if (!box_.empty()) {
        const Position first{(box_.column - tileOrigin_.column) / settings.tileWidth,
                             (box_.row - tileOrigin_.row) / settings.tileHeight};
        tiles_ = {first.column, first.row,
                  (box_.endColumn() - 1 - tileOrigin_.column) / settings.tileWidth + 1 - first.column,
                  (box_.endRow() - 1 - tileOrigin_.row) / settings.tileHeight + 1 - first.row};
    }
    tileStates_.assign(tiles_.cells(), TileState::unread);
    unreadTiles_ = tiles_.cells();
    closeFrame();
    watchNeighbours();
}

void Tiles::closeFrame() {
    const auto close = [&](CellIndex from, CellIndex count) {
        std::fill_n(cells.data() + from, count, Cell{closed, 1, 0});
    };
    close(0, reach * stride_);
    // The closed cells at the right end of a row also serve as the left border of the next row.
    for (CellIndex row = 0; row <= box_.height; ++row) close((row + reach) * stride_, reach);
    close((CellIndex{box_.height} + reach) * stride_, reach * stride_ + reach);
}

// --- changes ---------------------------------------------------------------------------------------------------------

namespace {

// The sides of a block at which a cell also lies in the margin of the neighbour.
struct Sides {
    bool west, north, east, south;
};

Sides sidesNear(const Tiles& tiles, Position p) {
    const Box &box = tiles.box(), &raster = tiles.settings().raster;
    const int margin = tiles.settings().margin, strip = 2 * margin;
    const Box core = tiles.block().grown(-margin);
    const bool sidewards = tiles.settings().wrapAround && !tiles.wraps();
    return {
        (sidewards || core.column > raster.column) && p.column<box.column + strip, core.row> raster.row &&
            p.row < box.row + strip,
        (sidewards || core.endColumn() < raster.endColumn()) && p.column >= box.endColumn() - strip,
        core.endRow() < raster.endRow() && p.row >= box.endRow() - strip,
    };
}

}  // namespace

// Marks those stretches of memory in which a change may concern a neighbour. Changes elsewhere need no further check.
void Tiles::watchNeighbours() {
    const int strip = 2 * settings_.margin;
    const Box inner = box_.grown(-strip);
    for (const Box& side : SubtractBoxInto(box_, inner))
        for (int row = side.row; row < side.endRow(); ++row) {
            const Sides near = sidesNear(*this, {side.column, row}),
                        far = sidesNear(*this, {side.endColumn() - 1, row});
            if (near.west || near.north || near.south || far.east)
                for (CellIndex s = indexOf(side.column, row) >> stretchShift;
                     s <= indexOf(side.endColumn() - 1, row) >> stretchShift; ++s)
                    stretches_[s] |= nearNeighbour;
        }
}

void Tiles::countChange(CellIndex cell) {
    const Sides near = sidesNear(*this, positionOf(cell));
    changes_[0] += near.west;
    changes_[1] += near.north;
    changes_[2] += near.east;
    changes_[3] += near.south;
    changes_[4] += near.west && near.north;
    changes_[5] += near.east && near.north;
    changes_[6] += near.east && near.south;
    changes_[7] += near.west && near.south;
}

bool Tiles::anyChange(const Box& tile) const {
    for (int row = tile.row; row < tile.endRow(); ++row) {
        const CellIndex first = indexOf(tile.column, row), last = first + tile.width - 1;
        for (CellIndex s = first >> stretchShift; s <= last >> stretchShift; ++s)
            if (stretches_[s] & changed) return true;
    }
    return false;
}

// --- tiles -----------------------------------------------------------------------------------------------------------

Box Tiles::tileBox(int tileColumn, int tileRow) const {
    const int width = settings_.tileWidth, height = settings_.tileHeight;
    return intersection(box_,
                        {tileOrigin_.column + tileColumn * width, tileOrigin_.row + tileRow * height, width, height});
}

void Tiles::LoadBox(const Box& wanted) {
    const Box box = intersection(wanted, box_);
    if (unreadTiles_ == 0 || box.empty()) return;
    const Position first{(box.column - tileOrigin_.column) / settings_.tileWidth,
                         (box.row - tileOrigin_.row) / settings_.tileHeight};
    std::vector<Position> unread;
    for (int row = first.row; tileOrigin_.row + row * settings_.tileHeight < box.endRow(); ++row)
        for (int column = first.column; tileOrigin_.column + column * settings_.tileWidth < box.endColumn(); ++column)
            if (tileAt(column, row) == TileState::unread) unread.push_back({column, row});
    const auto load = [&](std::size_t i) {
        loadTile(unread[i].column, unread[i].row);
        return true;
    };
    // When other threads read, the host can't cancel them directly, because its caller waits on this thread.
    const std::size_t threads = settings_.threads > 1 ? settings_.threads : 0;
    inOrder(unread.size(), threads, load, [&](std::size_t, bool) {
        if (threads > 0) host_.progress(-1);
    });
}

void Tiles::loadTile(int column, int row) {
    const Box held = tileBox(column, row);
    if (origin_ == Origin::inputs) {
        ReadEngineInputs(held);
    } else {
        StatePixels state;
        host_.loadState(held, state);
        const std::lock_guard lock(loading_);
        putState(state);
    }
    if (settings_.geodesic) placeOnSpheroid(held);
    std::int64_t valid = 0, destinations = 0;
    forEachCell(held, [&](CellIndex cell, std::int64_t, Position) {
        valid += cells[cell].value != closed;
        destinations += destination && destination[cell];
    });
    const std::lock_guard lock(loading_);
    tileAt(column, row) = origin_ == Origin::inputs ? TileState::dirty : TileState::clean;
    validCells_ += valid;
    destinationCells_ += destinations;
    --unreadTiles_;
}

void Tiles::FlushDirtyTiles() {
    for (int row = tiles_.row; row < tiles_.endRow(); ++row)
        for (int column = tiles_.column; column < tiles_.endColumn(); ++column) {
            TileState& tile = tileAt(column, row);
            const Box held = tileBox(column, row);
            if (tile == TileState::dirty || (tile == TileState::clean && anyChange(held))) host_.saveState(state(held));
        }
    for (TileState& tile : tileStates_)
        if (tile == TileState::dirty) tile = TileState::clean;
    for (CellIndex s = 0; s <= size_ >> stretchShift; ++s) stretches_[s] &= static_cast<std::uint8_t>(~changed);
}

// --- lasting state ---------------------------------------------------------------------------------------------------

StatePixels Tiles::state(const Box& wanted) {
    StatePixels state;
    state.box = intersection(wanted, box_);
    LoadBox(state.box);

    const std::size_t count = state.box.cells();
    state.value.resize(count);
    state.cost.resize(count);
    state.sourceId.resize(count);
    state.valid.resize(count);
    state.reached.resize(count);
    forEachCell(state.box, [&](CellIndex from, std::int64_t i, Position) {
        const Cell& cell = cells[from];
        state.valid[i] = cell.value != closed;
        state.value[i] = state.valid[i] ? cell.value : notReached;
        state.cost[i] = cell.cost;
        state.reached[i] = cell.source != 0;
        state.sourceId[i] = packSourceId(sources[cell.source].id);
    });
    const auto copy = [&](const auto& plane, auto& pixels) {
        if (plane) {
            pixels.resize(count);
            forEachCell(state.box, [&](CellIndex from, std::int64_t i, Position) { pixels[i] = plane[from]; });
        }
    };
    copy(surface, state.surface);
    copy(horizontal, state.horizontal);
    copy(vertical, state.vertical);
    copy(destination, state.destination);
    copy(sourceLocation, state.sourceLocation);
    copy(localDirection, state.localDirection);
    copy(backLink, state.backLink);
    copy(growth, state.growth);
    return state;
}

void Tiles::putState(const StatePixels& state) {
    forEachCell(state.box, [&](CellIndex to, std::int64_t i, Position) {
        cells[to].value = state.valid[i] ? state.value[i] : closed;
        cells[to].cost = static_cast<float>(state.cost[i]);
        cells[to].source = state.reached[i] ? sources.numberOf(unpackSourceId(state.sourceId[i])) : 0;
    });
    const auto copy = [&](const auto& pixels, const auto& plane) {
        if (plane)
            forEachCell(state.box, [&](CellIndex to, std::int64_t i, Position) {
                plane[to] = static_cast<std::remove_reference_t<decltype(plane[to])>>(pixels[i]);
            });
    };
    copy(state.surface, surface);
    copy(state.horizontal, horizontal);
    copy(state.vertical, vertical);
    copy(state.destination, destination);
    copy(state.sourceLocation, sourceLocation);
    copy(state.localDirection, localDirection);
    copy(state.backLink, backLink);
    copy(state.growth, growth);
}

}  // namespace vexa::fmm

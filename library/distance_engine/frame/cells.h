#pragma once
// The cells of one block, with their values and inputs.
//
// The indices of cells run row by row, so each neighbour is at a fixed offset. Where the cells are stored is up to the
// CellOrder. The block is surrounded by closed cells, so loops don't need to check for its edges.
//
//     closed   -infinity   no data here, or outside the block: never a source, a target or a neighbour
//     a value              the accumulated cost so far
//     notReached           the largest number: open, but nothing has come here yet
//
// So a single comparison tells whether an offer helps a neighbour: its value must be greater than the offer.

#include "distance_engine/frame/cell_plane.h"
#include "distance_engine/frame/host.h"
#include "distance_engine/frame/settings.h"

#include <array>
#include <cstdint>
#include <limits>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

namespace vexa::fmm {

inline constexpr double closed = -std::numeric_limits<double>::infinity();

// The data that loops need for every cell. Four cells fit into a cache line.
struct Cell {
    double value;          // as described above
    float cost;            // 1 without a cost raster
    std::uint32_t source;  // index in the SourceTable; 0: none
};

// The value of a cell and its origin. Members that the run doesn't compute keep their defaults.
struct CellState {
    double value;
    std::uint32_t source;
    std::uint8_t backLink = 0;
    float localDirection = 0;
    std::uint64_t sourceLocation = 0;
    double growth = 1;
};

// The cells in a box, row by row, as a block passes them to its neighbours.
struct StatePixels {
    Box box;
    std::vector<CellState> cells;
    std::vector<std::int64_t> sourceIds;  // each block numbers its sources differently
};

// The sources in a block. Cells refer to them by a short number, which avoids lookups by id.
class SourceTable {
public:
    struct Source {
        std::int64_t id;
        const SourceCharacteristicsEntry* characteristics;
    };
    explicit SourceTable(const DistanceSettings& settings);
    // The number of a source, which is assigned when it is first requested.
    std::uint32_t numberOf(std::int64_t id);
    const Source& operator[](std::uint32_t number) const { return sources_[number]; }

private:
    const DistanceSettings& settings_;
    std::vector<Source> sources_;  // the first entry means "no source" and has the default characteristics
    std::unordered_map<std::int64_t, std::uint32_t> numbers_;
    std::uint32_t lastNumber_ = 0;
};

// Geocentric coordinates of a cell's centre, in metres.
struct GeocentricPoint {
    double x, y, z;
};

class InputReader;

class Tiles {
public:
    // The greatest distance at which loops look at other cells. The closed border around the block has this width.
    static constexpr int reach = 5;

    // Doesn't read anything yet. `block` includes its margins; parts outside of the raster are left out. The settings
    // and the host must outlive this object.
    Tiles(const DistanceSettings& settings, Host& host, const Box& block);
    Tiles(const Tiles&) = delete;
    Tiles& operator=(const Tiles&) = delete;

    const DistanceSettings& settings() const { return settings_; }
    Host& host() const { return host_; }
    const Box& block() const { return block_; }  // as passed to the constructor
    const Box& box() const { return box_; }      // the part of it that exists
    // Whether the block covers all longitudes, so that its outer columns exist twice.
    bool wraps() const { return wraps_; }

    CellIndex size() const { return size_; }  // number of indices, including the border
    // The memory for all planes of a block, with those that callers may add.
    static std::int64_t bytesFor(const DistanceSettings& settings, const Box& block);
    CellIndex indexOf(int column, int row) const {
        return (CellIndex{row} - box_.row + reach) * stride_ + (column - box_.column) + reach;
    }
    Position positionOf(CellIndex cell) const {
        return {static_cast<int>(cell % stride_) - reach + box_.column,
                static_cast<int>(cell / stride_) - reach + box_.row};
    }
    // Calls `use(cell, i, position)` for every cell of a box. `i` is its index in arrays of the box.
    template<class Use> void forEachCell(const Box& box, Use use) const {
        std::int64_t i = 0;
        for (int row = box.row; row < box.endRow(); ++row) {
            const CellIndex first = indexOf(box.column, row);
            for (int c = 0; c < box.width; ++c) use(first + c, i++, Position{box.column + c, row});
        }
    }
    // Calls `use` for every cell of the block, and asks the host before each row whether to go on.
    template<class Use> void passOver(Use use) const {
        for (int row = box_.row; row < box_.endRow(); ++row) {
            host_.progress(-1);
            forEachCell({box_.column, row, box_.width, 1}, [&](CellIndex cell, std::int64_t, Position) { use(cell); });
        }
    }
    const CellOrder& order() const { return memory_.order; }
    // Where all planes have a cell: saves time where several of them are used.
    CellPlace placeOf(CellIndex cell) const { return memory_.order.placeOf(cell); }
    CellIndex stride() const { return stride_; }  // offset to the cell below
    // The offset to the neighbour in each direction.
    const std::array<CellIndex, directions>& steps() const { return steps_; }
    // Calls `use` for the other copies of a cell in a block that wraps around: usually one at most, but more in a very
    // narrow raster.
    template<class Use> void forEachTwin(CellIndex cell, Use use) const {
        const Position p = positionOf(cell);
        const int width = settings_.raster.width;
        for (int column = box_.column + (p.column - box_.column) % width; column < box_.endColumn(); column += width)
            if (column != p.column) use(indexOf(column, p.row));
    }

    // The planes. Those that this run doesn't need convert to false.
    CellPlane<Cell> cells;
    // Heights are in map units in planar runs, in metres on the spheroid.
    CellPlane<double> surface, horizontal, vertical;
    CellPlane<std::uint8_t> destination;
    // For geodesic runs: the geocentric positions of the cell centres, at the heights of `surface` and of `vertical`,
    // or at height 0 without these planes.
    CellPlane<GeocentricPoint> surfacePoint, verticalPoint;
    CellPlane<std::uint64_t> sourceLocation;  // see packLocation
    CellPlane<float> localDirection;          // direction back to where the value came from, above 0 to 360
    CellPlane<std::uint8_t> backLink;         // for network distance: see backLink()
    CellPlane<double> growth;                 // accumulated growth factor of the cost since the source

    // Releases the planes' addresses between two runs of the block, see CellPlane.
    void releaseAddresses() {
        forEachPlane(settings_, [&](auto plane, bool) { (this->*plane).releaseAddresses(); });
    }
    void wake() {
        forEachPlane(settings_, [&](auto plane, bool) { (this->*plane).wake(); });
    }
    void expectJumps(bool jumps) {
        forEachPlane(settings_, [&](auto plane, bool) { (this->*plane).expectJumps(jumps); });
    }

    SourceTable sources;

    // The memory from which callers take additional planes of `size()` cells.
    const CellMemory& memory() const { return memory_; }

    void readInputs();  // tile by tile, with several threads if the settings allow it
    CellState stateOf(CellIndex index) const {
        const CellPlace cell = placeOf(index);
        CellState state{cells[cell].value, cells[cell].source};
        if (sourceLocation) state.sourceLocation = sourceLocation[cell];
        if (localDirection) state.localDirection = localDirection[cell];
        if (backLink) state.backLink = backLink[cell];
        if (growth) state.growth = growth[cell];
        return state;
    }
    void put(CellIndex index, const CellState& state) {
        const CellPlace cell = placeOf(index);
        cells[cell].value = state.value;
        cells[cell].source = state.source;
        if (sourceLocation) sourceLocation[cell] = state.sourceLocation;
        if (localDirection) localDirection[cell] = state.localDirection;
        if (backLink) backLink[cell] = state.backLink;
        if (growth) growth[cell] = state.growth;
        if (nearNeighbour_[index >> stretchShift]) countChange(index);
    }
    // Number of changes since the last call that each of `blocksAround` can see.
    std::array<std::int64_t, 8> takeChanges() { return std::exchange(changes_, {}); }
    // The cells that one of `blocksAround` sees: a strip along a side, or a corner, twice as wide as the margin.
    StatePixels stateFor(std::size_t neighbour) const;

    // Number of source cells that were ignored because they have no cost. Cells in the margin are counted by the
    // neighbour.
    std::int64_t sourcesDropped() const { return sourcesDropped_; }
    // Number of open cells, and of destinations.
    std::int64_t validCells() const { return validCells_; }
    std::int64_t destinationCells() const { return destinationCells_; }

private:
    static constexpr int stretchShift = 8;

    // Calls `use` with each plane's member pointer, and whether the settings need it.
    template<class Use> static void forEachPlane(const DistanceSettings& settings, Use use) {
        const BoundInputs& inputs = settings.inputs;
        const WantedOutputs& out = settings.outputs;
        use(&Tiles::cells, true);
        use(&Tiles::surface, inputs.surface);
        use(&Tiles::horizontal, inputs.horizontal);
        use(&Tiles::vertical, inputs.vertical);
        use(&Tiles::destination, inputs.destinations);
        use(&Tiles::surfacePoint, settings.geodesic);
        use(&Tiles::verticalPoint, settings.geodesic && inputs.vertical);
        use(&Tiles::sourceLocation, out.anySourceLocation());
        use(&Tiles::localDirection, out.anyLocalDirection());
        use(&Tiles::backLink, out.backlink);
        use(&Tiles::growth, settings.costsGrow());
    }
    // With the closed border.
    static CellIndex widthOf(const Box& box) { return CellIndex{box.width} + 2 * reach; }
    static CellIndex heightOf(const Box& box) { return CellIndex{box.height} + 2 * reach; }
    // Returns false as soon as a plane that should be in memory doesn't fit there.
    bool makePlanes(std::size_t bytesInMemory);
    void readTile(const Box& tile);
    void closeFrame();
    void watchNeighbours();
    void countChange(CellIndex cell);
    void ReadEngineInputs(const Box& tile);
    InputPixels readSources(InputReader& reader) const;
    void readCosts(InputReader& reader, const Box& tile, const InputPixels& sourcePixels);
    void readTerrain(InputReader& reader, const Box& tile);
    void startSources(const InputReader& reader, const Box& tile, const InputPixels& sourcePixels);
    void placeOnSpheroid(const Box& tile);

    const DistanceSettings& settings_;
    Host& host_;
    Box block_, box_;
    bool wraps_;
    CellIndex stride_, size_;
    std::array<CellIndex, directions> steps_;
    CellMemory memory_;
    std::mutex loading_;  // protects the sources and counters while tiles are read
    // For each stretch of 256 cells: whether some of them also lie in the margin of a neighbouring block.
    std::vector<std::uint8_t> nearNeighbour_;
    std::array<std::int64_t, 8> changes_{};
    std::int64_t sourcesDropped_ = 0, validCells_ = 0, destinationCells_ = 0;
};

}  // namespace vexa::fmm

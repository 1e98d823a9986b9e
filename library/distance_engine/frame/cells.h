#pragma once
// The cells of one block.
//
// They lie in one address space, row by row, so a neighbour is a fixed number of places away. A frame of closed cells
// surrounds the block: loops look at neighbours without asking whether there are any. Cells are read in tiles, each
// when it is first needed (a loop says where it is about to look), and only tiles that changed are written back.
//
//     closed   -infinity   no data here, or outside the block: never a source, a target or a neighbour
//     a value              the accumulated cost so far
//     notReached           the largest number: open, but nothing has come here yet
//
// So "is there anything to gain from going there?" is one comparison: the neighbour's value is greater than the offer.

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

// Place of a cell in the planes of its block. Cells in reading order have rising indices.
using CellIndex = std::int64_t;

inline constexpr double closed = -std::numeric_limits<double>::infinity();

// What the loops need of every cell they look at, four to a cache line.
struct Cell {
    double value;          // see above
    float cost;            // 1 without a cost raster
    std::uint32_t source;  // its place in the SourceTable; 0: none
};

// The sources that a block has met. Cells name them by a short number, which saves looking up their characteristics.
class SourceTable {
public:
    struct Source {
        std::int64_t id;
        const SourceCharacteristicsEntry* characteristics;
    };
    explicit SourceTable(const DistanceSettings& settings);
    // The number of a source, given to it when it is first asked for.
    std::uint32_t numberOf(std::int64_t id);
    const Source& operator[](std::uint32_t number) const { return sources_[number]; }

private:
    const DistanceSettings& settings_;
    std::vector<Source> sources_;  // the first stands for "none" and has the default characteristics
    std::unordered_map<std::int64_t, std::uint32_t> numbers_;
    std::uint32_t last_ = 0;
};

// Centre of a cell in metres from the centre of the earth.
struct GeocentricPoint {
    double x, y, z;
};

class Tiles {
public:
    // Where the cells come from when they are first needed: the input rasters, or the state that an earlier run left.
    enum class Origin { inputs, state };

    // Cells that a loop may look at beyond the one it works on. The frame around the block is as wide.
    static constexpr int reach = 5;

    // Reads nothing yet. `block` is the block with its margins; what lies outside the raster is left out. The settings
    // and the host must outlive the cells.
    Tiles(const DistanceSettings& settings, Host& host, const Box& block, Origin origin);
    Tiles(const Tiles&) = delete;
    Tiles& operator=(const Tiles&) = delete;

    const DistanceSettings& settings() const { return settings_; }
    Host& host() const { return host_; }
    const Box& block() const { return block_; }  // as given
    const Box& box() const { return box_; }      // the cells that are held
    // The block spans a raster around the world: its outer columns exist twice.
    bool wraps() const { return wraps_; }

    CellIndex size() const { return size_; }  // places in a plane, the frame included
    CellIndex indexOf(int column, int row) const {
        return (CellIndex{row} - box_.row + reach) * stride_ + (column - box_.column) + reach;
    }
    Position positionOf(CellIndex cell) const {
        return {static_cast<int>(cell % stride_) - reach + box_.column,
                static_cast<int>(cell / stride_) - reach + box_.row};
    }
    // Calls `use(cell, i, position)` for every cell of a box, `i` being its place in arrays of the box.
    template<class Use> void forEachCell(const Box& box, Use use) const {
        std::int64_t i = 0;
        for (int row = box.row; row < box.endRow(); ++row) {
            const CellIndex first = indexOf(box.column, row);
            for (int c = 0; c < box.width; ++c) use(first + c, i++, Position{box.column + c, row});
        }
    }
    CellIndex stride() const { return stride_; }  // from a cell to the one below it
    // From a cell to its neighbour in each direction.
    const std::array<CellIndex, directions>& steps() const { return steps_; }
    // The other copies of a cell on a block that wraps: one for most cells that have any, more on a very narrow raster.
    template<class Use> void forEachTwin(CellIndex cell, Use use) const {
        const Position p = positionOf(cell);
        const int width = settings_.raster.width;
        for (int column = box_.column + (p.column - box_.column) % width; column < box_.endColumn(); column += width)
            if (column != p.column) use(indexOf(column, p.row));
    }

    // The planes. Those without a use in this run are false.
    CellPlane<Cell> cells;
    CellPlane<double> surface, horizontal, vertical;  // heights in map units on planar runs, in metres on the spheroid
    CellPlane<std::uint8_t> destination;
    CellPlane<GeocentricPoint> surfacePoint, verticalPoint;  // geodesic runs: at the heights of the two rasters, or 0
    CellPlane<std::uint64_t> sourceLocation;                 // see packLocation
    CellPlane<float> localDirection;                         // back to where the value came from, above 0 to 360
    CellPlane<std::uint8_t> backLink;                        // network distance: see backLink()
    CellPlane<double> growth;                                // product of the growth of the costs since the source

    // Between two runs of a block: see CellPlane.
    void rest() {
        forEachPlane([](auto& plane) { plane.rest(); });
    }
    void wake() {
        forEachPlane([](auto& plane) { plane.wake(); });
    }

    SourceTable sources;

    // For planes of one's own beside these, of `size()` cells.
    const CellMemory& memory() const { return memory_; }

    // Reads the tiles that lie within some cells of a cell, before a loop looks there.
    void LoadAround(CellIndex cell, int cells) {
        if (unreadTiles_ > 0) {
            const Position p = positionOf(cell);
            LoadBox(Box{p.column, p.row, 1, 1}.grown(cells));
        }
    }
    void LoadBox(const Box& box);  // on all threads of the settings
    // Must be called for every cell whose results change.
    void markChanged(CellIndex cell) {
        std::uint8_t& stretch = stretches_[cell >> stretchShift];
        stretch |= changed;
        if (stretch & nearNeighbour) countChange(cell);
    }
    // Changes since the last call that a neighbouring block can see, by its side: see RunReport.
    std::array<std::int64_t, 8> takeChanges() { return std::exchange(changes_, {}); }
    // Hands every tile that changed to the host.
    void FlushDirtyTiles();

    // The lasting state of some of the cells, read first if need be; for neighbours and for the host.
    StatePixels state(const Box& box);

    // Cells of sources without a cost, which were passed over; those of the margin count elsewhere.
    std::int64_t sourcesDropped() const { return sourcesDropped_; }
    // Open cells and destinations among the tiles that have been read.
    std::int64_t validCells() const { return validCells_; }
    std::int64_t destinationCells() const { return destinationCells_; }

private:
    // Changes are noted for stretches of 256 places, so that a loop need not know the tile of a cell.
    static constexpr int stretchShift = 8;
    static constexpr std::uint8_t changed = 1, nearNeighbour = 2;
    enum class TileState : std::uint8_t { unread, clean, dirty };

    template<class Use> void forEachPlane(Use use) {
        use(cells), use(surface), use(horizontal), use(vertical), use(destination), use(surfacePoint),
            use(verticalPoint), use(sourceLocation), use(localDirection), use(backLink), use(growth);
    }
    void loadTile(int tileColumn, int tileRow);
    Box tileBox(int tileColumn, int tileRow) const;
    TileState& tileAt(int tileColumn, int tileRow) { return tileStates_[tiles_.at(tileColumn, tileRow)]; }
    void closeFrame();
    void watchNeighbours();
    void countChange(CellIndex cell);
    bool anyChange(const Box& tile) const;
    void ReadEngineInputs(const Box& tile);
    void putState(const StatePixels& state);
    void placeOnSpheroid(const Box& tile);

    const DistanceSettings& settings_;
    Host& host_;
    Box block_, box_;
    Origin origin_;
    bool wraps_;
    CellIndex stride_, size_;
    std::array<CellIndex, directions> steps_;
    CellMemory memory_;
    Position tileOrigin_;  // corner of tile (0, 0)
    Box tiles_;            // the tiles that the held cells need, by tile column and row
    std::vector<TileState> tileStates_;
    std::int64_t unreadTiles_ = 0;
    std::mutex loading_;  // guards the sources and the counts while tiles are read
    CellPlane<std::uint8_t> stretches_;
    std::array<std::int64_t, 8> changes_{};
    std::int64_t sourcesDropped_ = 0, validCells_ = 0, destinationCells_ = 0;
};

}  // namespace vexa::fmm

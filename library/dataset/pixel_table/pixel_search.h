// Searches the cells of a raster as if they were rows of a table, block by block. Nothing is stored: the cells of a
// block are read when it is searched, and only the bands that the query needs.
//
//     const PixelSearch search(pixelsOf(raster), schema, {.fields = "PixelID", .where = "Height > 1000"});
//     search.count();
#pragma once

#include "dataset/pixel_table/cell_clause.h"
#include "dataset/pixel_table/cell_relation.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"

namespace vexa {

// A block of cells with the results of the search.
struct CellBlock {
    CellWindow window;
    std::vector<uint8_t> marks;  // 1 for each cell that was found; empty: all were found
    int32_t firstBand = 1;       // the band of the first plane
    std::vector<OwnedPlane> planes;

    size_t size() const { return static_cast<size_t>(window.columns * window.rows); }
    size_t nextFound(size_t cell) const;  // the next cell that was found, from `cell` on; size() when there is none
};

class PixelSearch {
public:
    // The schema has a field for each band, in the order of the bands.
    PixelSearch(const SourceBands& pixels, const TableSchema& schema, const Query& query);

    int64_t count() const;

    size_t blockCount() const;
    // Searches a block. Any number of threads may do so. Passing a block that was used before reuses its memory.
    void searchBlock(size_t index, CellBlock& block) const;
    // How many blocks to search together: enough to keep all cores busy, without taking much memory.
    size_t blocksAtOnce() const;

private:
    size_t threads() const;
    bool readsBands() const { return lastBand_ > 0; }
    void needBand(int32_t band);
    void addBlocksOf(const std::vector<int64_t>& ids);
    CellWindow windowOf(size_t index) const;

    SourceBands pixels_;
    GridGeometry grid_;
    CellClause clause_;
    std::shared_ptr<const CellRelation> relation_;
    int32_t firstBand_ = 0, lastBand_ = 0;  // the bands that are read; 0: none
    CellWindow window_;                     // the window that is searched, in blocks of this size:
    int64_t blockColumns_ = 1, blockRows_ = 1;
    std::optional<std::vector<CellWindow>> ofIds_;  // replaces the blocks of the window if the query names its cells
    int64_t idCount_ = 0;
};

// The cell with this number. Numbers beyond the raster are accepted if they fit into 32 bits; others raise
// E_NOT_IN_32_BITS.
CellWindow cellOfRow(const GridGeometry& grid, int64_t id);

}  // namespace vexa

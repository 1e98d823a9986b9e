// The cells of a raster as rows of a table: which of them a query finds, block by block, and what their bands hold. Nothing
// is stored; cells are read when their block is asked for, and only the bands that the query needs.
//
//     const PixelSearch search(pixelsOf(raster), schema, {.fields = "PixelID", .where = "Height > 1000"});
//     search.count();
#pragma once

#include "dataset/pixel_table/cell_clause.h"
#include "dataset/pixel_table/cell_relation.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"

namespace vexa {

// Cells that were looked at together.
struct CellBlock {
    CellWindow window;
    std::vector<uint8_t> marks;  // 1 for each that was found; none: all of them were
    int32_t first = 1;           // the band of the first plane
    std::vector<OwnedPlane> planes;

    size_t size() const { return static_cast<size_t>(window.columns * window.rows); }
    size_t nextFound(size_t cell) const;  // from this one on; size() when there is none
};

class PixelSearch {
public:
    // A field of the schema for each band, in their order.
    PixelSearch(const SourceBands& pixels, const TableSchema& schema, const Query& query);

    int64_t count() const;

    size_t blockCount() const;
    // Any number of threads may look at blocks. One that was another before lends its memory.
    void look(size_t index, CellBlock& block) const;
    // That keep all cores busy where this pays, without taking much memory.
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
    int32_t firstBand_ = 0, lastBand_ = 0;  // that are read; 0: none
    CellWindow window_;                     // where cells are looked for, in blocks of
    int64_t blockColumns_ = 1, blockRows_ = 1;
    std::optional<std::vector<CellWindow>> ofIds_;  // instead, when the query names its cells
    int64_t idCount_ = 0;
};

// The cell of a number. Numbers that fit into 32 bits may also count on beyond the raster; others raise E_NOT_IN_32_BITS.
CellWindow cellOfRow(const GridGeometry& grid, int64_t id);

}  // namespace vexa

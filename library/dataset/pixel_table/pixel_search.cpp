/*
 * Turns a query into blocks of cells and marks the cells that match in each. The constructor finds
 * out which bands are needed, prepares the clause and the area, and lays out the blocks, either
 * over the window of the area or from the cells that the query names. Searching a block applies
 * the area first, and reads pixels for the clause only if a cell is left. Searching changes
 * nothing in the search itself, so threads can share it as long as each has a block of its own.
 */
#include "dataset/pixel_table/pixel_search.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/in_order.h"
#include "platform/core/path.h"
#include "platform/core/usable_cores.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/vectorized.h"

#include <algorithm>
#include <atomic>

namespace vexa {
namespace {

constexpr int64_t blockSide = 512, cellsAtOnce = blockSide * blockSide;

int64_t countOf(const std::vector<uint8_t>& marks) {
    // Marks are 0 or 1, so their sum is the count; 512 * 512 of them fit easily into 32 bits. The
    // loop adds to a local variable because a write through the pointer could, for the compiler,
    // change the bytes being read.
    uint32_t sum = 0, *const out = &sum;
    const uint8_t* const all = marks.data();
    const size_t count = marks.size();  // at most the cells of a block
    vectorized([=] {
        uint32_t set = 0;
        for (size_t i = 0; i < count; ++i) set += all[i];
        *out = set;
    });
    return sum;
}

}  // namespace

size_t CellBlock::nextFound(size_t cell) const {
    // Without marks every cell was found, so the cell itself is the answer. A cell at or past the
    // end is returned as it is, which callers see as not below size().
    if (marks.empty() || cell >= marks.size()) return cell;
    const void* const found = std::memchr(marks.data() + cell, 1, marks.size() - cell);
    return found ? static_cast<size_t>(static_cast<const uint8_t*>(found) - marks.data()) : marks.size();
}

CellWindow cellOfRow(const GridGeometry& grid, int64_t id) {
    if (id < 1 || id > grid.cellCount()) in32Bits(id);
    // `behind` makes the division round down for numbers below 1, too.
    const int64_t place = id - 1, behind = place < 0 ? grid.columns - 1 : 0;
    // With 100 columns, number 0 has place -1 and gives (-1 - 99) / 100 = row -1, column 99. Plain
    // division would give row 0 and column -1.
    const int64_t row = (place - behind) / grid.columns;
    return {place - row * grid.columns, row, 1, 1};
}

PixelSearch::PixelSearch(const SourceBands& pixels, const TableSchema& schema, const Query& query)
    : pixels_(pixels), grid_(pixels.source->shape()->grid) {
    const std::vector<std::string> fields = splitList(query.fields, ",");
    const bool all = fields.empty() || std::find(fields.begin(), fields.end(), "*") != fields.end();
    // needBand() keeps a range, so naming both ends covers all bands between them.
    if (all && pixels.count > 0) {
        needBand(1);
        needBand(pixels.count);
    }
    for (const std::string& field : fields)
        if (const int place = schema.find(field); place >= 0) needBand(place + 1);

    Clause clause(query.where);
    std::vector<int32_t> bands;
    for (const std::string& column : clause.columns()) {
        const int place = schema.find(column);
        if (place < 0 && !equalNoCase(column, schema.idName))
            fail(E_NO_SUCH_FIELD, "There is no field " + column + " that can be compared.");
        // The entries must stay in the order of the clause's columns, as they are matched by
        // position.
        bands.push_back(place < 0 ? CellClause::number : place + 1);
        if (place >= 0) needBand(place + 1);
    }
    clause_ = CellClause(std::move(clause), std::move(bands), grid_);

    window_ = {0, 0, grid_.columns, grid_.rows};
    if (query.area) {
        relation_ = std::make_shared<const CellRelation>(query, grid_);
        window_ = relation_->window();
    }
    if (query.ids) addBlocksOf(*query.ids);
    // If no band has to be read, a block is several whole rows or a part of one, so cells come in the order
    // of their ids.
    blockColumns_ = std::clamp<int64_t>(window_.columns, 1, readsBands() ? blockSide : cellsAtOnce);
    // With bands, blocks are 512 by 512. Without, a window 70000 wide gives blocks of 3 whole rows
    // (262144 / 70000), and one 300000 wide gives parts of a single row. The lower limits of 1
    // keep the divisions valid for an empty window.
    blockRows_ =
        std::min(std::max<int64_t>(window_.rows, 1), readsBands()                      ? blockSide
                                                     : blockColumns_ < window_.columns ? 1
                                                                                       : cellsAtOnce / blockColumns_);
}

void PixelSearch::needBand(int32_t band) {
    // Bands 2 and 5 make the range 2 to 5, so 3 and 4 are read along with them. 0 means that no
    // band was needed yet.
    firstBand_ = firstBand_ ? std::min(firstBand_, band) : band;
    lastBand_ = std::max(lastBand_, band);
}

// Neighbouring cells of a row are read as one block, and so are successive rows with the same columns.
void PixelSearch::addBlocksOf(const std::vector<int64_t>& ids) {
    idCount_ = static_cast<int64_t>(ids.size());
    std::vector<CellWindow>& blocks = ofIds_.emplace();
    for (const int64_t id : ids) {
        const CellWindow cell = cellOfRow(grid_, id);
        // Only a block of one row may grow sideways; otherwise the cell would add a whole column.
        // A repeated number isn't a neighbour of itself, so it gets its own block and is found
        // twice.
        if (!blocks.empty() && blocks.back().rows == 1 && blocks.back().row == cell.row &&
            blocks.back().column + blocks.back().columns == cell.column && blocks.back().columns < blockSide)
            ++blocks.back().columns;
        else blocks.push_back(cell);
        if (blocks.size() < 2) continue;
        CellWindow &above = blocks[blocks.size() - 2], &last = blocks.back();
        // With 100 columns, 1, 2, 101, 102 first give the blocks 1-2 and 101. Once 102 widens the
        // second, both have the same columns and become one block of two rows, which still yields
        // the cells in the order asked.
        if (above.column == last.column && above.columns == last.columns && above.row + above.rows == last.row &&
            last.rows == 1 && above.rows < blockSide) {
            ++above.rows;
            blocks.pop_back();
        }
    }
}

size_t PixelSearch::blockCount() const {
    if (ofIds_) return ofIds_->size();
    if (window_.isEmpty()) return 0;
    // Rounds up: 1100 columns in blocks of 512 need 1099 / 512 + 1 = 3.
    return static_cast<size_t>(((window_.columns - 1) / blockColumns_ + 1) * ((window_.rows - 1) / blockRows_ + 1));
}

CellWindow PixelSearch::windowOf(size_t index) const {
    if (ofIds_) return (*ofIds_)[index];
    const int64_t across = (window_.columns - 1) / blockColumns_ + 1, place = static_cast<int64_t>(index);
    // The last blocks of a row or column reach over the window and are cut to it.
    return CellWindow{window_.column + place % across * blockColumns_, window_.row + place / across * blockRows_,
                      blockColumns_, blockRows_}
        .intersection(window_);
}

// Threads pay only if pixels are computed or the clause is slow: fetching and comparing is done before threads have
// started.
size_t PixelSearch::threads() const {
    const bool isSlow = pixels_.source->isCostly() || clause_.isSlow();
    return isSlow && !pixels_.source->isSerial() ? usableCores() : 0;
}

size_t PixelSearch::blocksAtOnce() const {
    const int32_t bands = readsBands() ? lastBand_ - firstBand_ + 1 : 0;
    // One band allows 32 blocks at once, three allow 16, and 64 or more still allow one.
    return threads() == 0 || ofIds_ ? 1 : static_cast<size_t>(std::clamp(64 / (bands + 1), 1, 32));
}

void PixelSearch::searchBlock(size_t index, CellBlock& block) const {
    const CellWindow& window = block.window = windowOf(index);
    block.marks.clear();
    if (relation_ || !clause_.isEmpty()) block.marks.assign(static_cast<size_t>(window.columns * window.rows), 1);
    if (relation_) {
        relation_->unmark(window, block.marks.data());
        // Nothing is left to find, so reading is spared. The planes keep what an earlier block
        // left in them, which is harmless only because no cell is marked.
        if (std::find(block.marks.begin(), block.marks.end(), 1) == block.marks.end()) return;
    }
    if (!readsBands()) return clause_.unmark(window, 1, {}, block.marks.data());

    block.firstBand = firstBand_;
    const auto columns = static_cast<int32_t>(window.columns), rows = static_cast<int32_t>(window.rows);
    // The planes may still have the size of an earlier block, as blocks that need no bands don't set them.
    if (block.planes.empty() || block.planes[0].plane().width != columns || block.planes[0].plane().height != rows) {
        // All planes have one size, so checking the first is enough. Bands and types aren't
        // compared: a block may be reused only with the same search.
        block.planes.clear();
        const std::shared_ptr<const SourceShape> shape = pixels_.source->shape();
        // Both band numbers start at 1 and the index at 0: band 1 of a table that begins at source
        // band 3 has index 3 + 1 - 2 = 2.
        for (int32_t band = firstBand_; band <= lastBand_; ++band)
            block.planes.emplace_back(columns, rows,
                                      shape->bands[static_cast<size_t>(pixels_.firstBand + band - 2)].type);
    }
    std::vector<Plane> planes;
    for (const OwnedPlane& plane : block.planes) planes.push_back(plane.plane());
    pixels_.source->read(pixels_.firstBand + firstBand_ - 1, asArea(window), planes);
    clause_.unmark(window, firstBand_, planes, block.marks.data());
}

int64_t PixelSearch::count() const {
    const bool all = clause_.isEmpty() && !relation_;
    if (ofIds_ && all) return idCount_;
    // Named cells can't use this shortcut, as they may lie outside of the window.
    if (!ofIds_ && (all || (clause_.isEmpty() && relation_->fillsWindow()))) return window_.columns * window_.rows;
    std::atomic<size_t> nextBlock = 0;
    // Not atomic: the sums of the workers must be added one at a time.
    int64_t cellCount = 0;
    inOrder(
        std::max<size_t>(threads(), 1), threads(),
        [&](size_t) {
            CellBlock block;  // reused, as allocating memory would cost more than the comparison
            int64_t cells = 0;
            try {
                // The shared counter gives each block to exactly one worker, so a slow block
                // doesn't hold up the others.
                for (size_t i; (i = nextBlock++) < blockCount();) {
                    searchBlock(i, block);
                    cells += countOf(block.marks);
                }
            } catch (...) {
                nextBlock = blockCount();  // stops the other threads
                throw;
            }
            return cells;
        },
        [&](size_t, int64_t cells) { cellCount += cells; });
    return cellCount;
}

}  // namespace vexa

/*
 * Hands the cells of a raster to hosts as read-only table rows, and steps through the cells that a
 * search found. The cursor has blocks of cells searched ahead, picks the marked cells in turn and
 * fills a row with the number of the cell and its block. The row takes its values from the planes
 * of that block and goes to the raster for a band that the block lacks. Cursor and rows share the
 * blocks, so the memory of a block is used again only when no row holds it any more.
 */
#include "dataset/pixel_table/pixel_rows.h"

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/in_order.h"
#include "platform/core/usable_cores.h"
#include "platform/geometry/objects.h"
#include "platform/tables/feature_cursor.h"

#include <cmath>

namespace vexa {
namespace {

constexpr int32_t idField = 0, shapeField = 1, firstBandField = 2;

class PixelRow final : public Object<PixelRow, IFeature, IRow64> {
public:
    static constexpr auto className = "PixelTableRow";
    explicit PixelRow(std::shared_ptr<const PixelHome> home) : home_(std::move(home)) {}

    // `place`: the index of the cell in the block with which it was read, if there is one.
    void fill(int64_t id, const std::shared_ptr<const CellBlock>& block, size_t place) {
        id_ = id;
        place_ = place;
        if (block_ != block) block_ = block;
        shape_ = nullptr;
    }

    HRESULT get_Value(int32_t field, VARIANT* value) override {
        return guarded(value, [&] {
            if (field == idField) {
                // A number that survives the cast is given as 32 bits, others as 64: 4900000000
                // would turn into 605032704, which differs, so the wide one is returned.
                const auto id = static_cast<int32_t>(id_);
                *value = (id == id_ ? Variant(id) : Variant(id_)).detach();
            } else if (field == shapeField) {
                *value = Variant(centre()).detach();
            } else {
                // Field 2 asks for band 1. Not-a-number stands for a cell without a value, which a
                // host gets as null.
                const double found = valueOf(field - firstBandField + 1);
                if (std::isnan(found)) value->vt = VT_NULL;
                else *value = Variant(found).detach();
            }
        });
    }
    HRESULT get_OID(int64_t* id) override { return give(id, id_); }
    HRESULT get_Fields(IFields** fields) override { return home_->table->get_Fields(fields); }
    HRESULT get_Table(ITable** table) override { return give(table, home_->table); }
    HRESULT get_Shape(IGeometry** shape) override {
        // The point is kept until the row is filled again. It is stored only after it was
        // projected, so a failed projection leaves nothing behind and the next call tries again.
        return guarded(shape, [&] {
            if (!shape_) {
                Ref<IGeometry> made = centre();
                if (home_->output) check(made->Project(home_->output.get()));
                shape_ = std::move(made);
            }
            return give(shape, shape_);
        });
    }

    HRESULT put_Value(int32_t, VARIANT) override { return E_NOTIMPL; }
    HRESULT Store() override { return E_NOTIMPL; }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT putref_Shape(IGeometry*) override { return E_NOTIMPL; }

private:
    Ref<IGeometry> centre() const {
        const CellWindow cell = cellOfRow(home_->grid, id_);
        return newPoint(home_->grid.centreOf(cell.column, cell.row), home_->reference.get()).query<IGeometry>();
    }
    double valueOf(int32_t band) const {
        if (band < 1 || band > home_->pixels.count)
            fail(E_INVALIDARG, "There is no field " + std::to_string(band - 1 + firstBandField) + ".");
        // A band before the first one of the block gives a negative difference, which is huge as
        // size_t, so one comparison rejects both ends: in a block of bands 3 and 4, band 2 fails
        // as band 5 does.
        if (block_)
            if (const auto place = static_cast<size_t>(band - block_->firstBand); place < block_->planes.size())
                return readCell(block_->planes[place].plane(), place_);
        // Without a block that has the band, a single cell is read, anew for each call.
        const CellWindow cell = cellOfRow(home_->grid, id_);
        const OwnedPlane plane(1, 1, PT_F64);
        home_->pixels.source->read(home_->pixels.firstBand + band - 1,
                                   {static_cast<double>(cell.column), static_cast<double>(cell.row), 1, 1},
                                   plane.plane());
        return readCell(plane.plane(), 0);
    }

    const std::shared_ptr<const PixelHome> home_;
    int64_t id_ = 0;
    std::shared_ptr<const CellBlock> block_;
    size_t place_ = 0;
    Ref<IGeometry> shape_;
};

class PixelCursor final : public Object<PixelCursor, FeatureCursor> {
public:
    static constexpr auto className = "PixelTableCursor";
    PixelCursor(std::shared_ptr<const PixelHome> home, const PixelSearch& search)
        : home_(std::move(home)), search_(search) {}

    HRESULT FindField(BSTR name, int32_t* index) override { return home_->table->FindField(name, index); }
    HRESULT get_Fields(IFields** fields) override { return home_->table->get_Fields(fields); }
    HRESULT NextRow(IRow** row) override {
        return guarded(row, [&] {
            if (!advance()) return S_FALSE;
            // The row is filled again only if the cursor alone holds it; a host that kept the last
            // one would otherwise see it change.
            if (!row_ || row_->references() > 1) row_ = make<PixelRow>(home_);
            const std::shared_ptr<CellBlock>& block = blocks_[currentBlock_];
            // Place 1030 in a block 512 wide is column 6 of row 2.
            const auto width = static_cast<uint32_t>(block->window.columns), place = static_cast<uint32_t>(nextCell_);
            row_->fill(home_->grid.idOf(block->window.column + place % width, block->window.row + place / width), block,
                       nextCell_);
            ++nextCell_;
            return give(row, row_);
        });
    }
    HRESULT UpdateRow(IRow*) override { return E_READ_ONLY_CURSOR; }
    HRESULT DeleteRow() override { return E_READ_ONLY_CURSOR; }
    HRESULT InsertRow(IRow*, int64_t*) override { return E_READ_ONLY_CURSOR; }
    HRESULT Flush() override { return E_READ_ONLY_CURSOR; }

private:
    // Moves to the next cell that was found.
    bool advance() {
        for (;;) {
            // Both are 0 at the start, so the first call searches too. At the end lookAhead()
            // leaves them equal, and later calls find nothing again.
            if (currentBlock_ == searchedCount_) {
                if (!lookAhead()) return false;
            } else if (nextCell_ = blocks_[currentBlock_]->nextFound(nextCell_);
                       nextCell_ < blocks_[currentBlock_]->size()) {
                return true;
            } else {
                ++currentBlock_;
                nextCell_ = 0;
            }
        }
    }
    // Searches the next blocks on all cores, twice as many each time. Blocks after one that can't be read are still
    // searched.
    bool lookAhead() {
        const size_t count = std::min(step_, search_.blockCount() - nextBlock_);
        currentBlock_ = nextCell_ = searchedCount_ = 0;
        if (count == 0) return false;
        // Starting with one block gives the first row soon; the number then doubles up to the
        // limit of the search.
        step_ = std::min(step_ * 2, search_.blocksAtOnce());
        // The cursor's own row would keep its block in use, and the check below would then
        // allocate a new one.
        if (row_ && row_->references() == 1) row_->fill(0, nullptr, 0);
        blocks_.resize(std::max(blocks_.size(), count));
        for (std::shared_ptr<CellBlock>& block : blocks_)
            if (block.use_count() != 1) block = std::make_shared<CellBlock>();  // rows still hold the old block
        try {
            inOrder(
                count, count == 1 ? 0 : usableCores(),
                [&](size_t i) { return search_.searchBlock(nextBlock_ + i, *blocks_[i]), true; },
                [&](size_t, bool) { ++searchedCount_; });
        } catch (...) {
            // A block that fails alone is passed over before the error goes out, so the next call
            // goes on behind it.
            if (count == 1) {
                ++nextBlock_;
                throw;
            }
            step_ = 1;  // the next calls go block by block and find the one that fails
            // Blocks before the failing one are handed out first: if the third of four fails, two
            // are kept and the next call tries the third alone. If the first fails, it is tried
            // alone at once; count is then 1, so this goes no deeper.
            if (searchedCount_ == 0) return lookAhead();
        }
        nextBlock_ += searchedCount_;
        return true;
    }

    const std::shared_ptr<const PixelHome> home_;
    const PixelSearch search_;
    std::vector<std::shared_ptr<CellBlock>> blocks_;  // the blocks that were searched together
    size_t currentBlock_ = 0, searchedCount_ = 0;     // index of the current block, and number of searched blocks
    size_t nextCell_ = 0;                             // the next cell in the current block
    size_t nextBlock_ = 0, step_ = 1;                 // the next block of the search, and how many to search at once
    Ref<PixelRow> row_;
};

}  // namespace

Ref<IRow> newPixelRow(const std::shared_ptr<const PixelHome>& home, int64_t id) {
    // Called for its error alone: such a number is refused here and not when a value is asked for.
    cellOfRow(home->grid, id);  // raises for some numbers
    const Ref<PixelRow> row = make<PixelRow>(home);
    row->fill(id, nullptr, 0);
    return row;
}
Ref<ICursor> newPixelCursor(const std::shared_ptr<const PixelHome>& home, const PixelSearch& search) {
    return make<PixelCursor>(home, search);
}

}  // namespace vexa

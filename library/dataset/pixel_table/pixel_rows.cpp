#include "dataset/pixel_table/pixel_rows.h"

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/in_order.h"
#include "platform/geometry/objects.h"

#include <cmath>
#include <deque>

namespace vexa {
namespace {

constexpr int32_t idField = 0, shapeField = 1, firstBandField = 2;

class PixelRow final : public Object<PixelRow, IFeature> {
public:
    static constexpr auto className = "PixelTableRow";
    explicit PixelRow(std::shared_ptr<const PixelHome> home) : home_(std::move(home)) {}

    // `place`: of the cell in the block that it was read with, if any.
    void fill(int64_t id, const std::shared_ptr<const CellBlock>& block, size_t place) {
        id_ = id, place_ = place;
        if (block_ != block) block_ = block;
        shape_ = nullptr;
    }

    HRESULT get_Value(int32_t field, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        return guarded([&] {
            if (field == idField) {
                const auto id = static_cast<int32_t>(id_);
                *value = (id == id_ ? Variant(id) : Variant(id_)).detach();
            } else if (field == shapeField) {
                *value = Variant(centre()).detach();
            } else {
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
        if (!shape) return E_POINTER;
        *shape = nullptr;
        return guarded([&] {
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
        double value;
        if (block_)
            if (const auto place = static_cast<size_t>(band - block_->first); place < block_->planes.size()) {
                readCells(block_->planes[place].plane(), place_, 1, &value);
                return value;
            }
        const CellWindow cell = cellOfRow(home_->grid, id_);
        const OwnedPlane plane(1, 1, PT_F64);
        home_->pixels.source->read(home_->pixels.first + band - 1,
                                   {static_cast<double>(cell.column), static_cast<double>(cell.row), 1, 1},
                                   plane.plane());
        readCells(plane.plane(), 0, 1, &value);
        return value;
    }

    const std::shared_ptr<const PixelHome> home_;
    int64_t id_ = 0;
    std::shared_ptr<const CellBlock> block_;
    size_t place_ = 0;
    Ref<IGeometry> shape_;
};

class PixelCursor final : public Object<PixelCursor, ICursor> {
public:
    static constexpr auto className = "PixelTableCursor";
    PixelCursor(std::shared_ptr<const PixelHome> home, const PixelSearch& search)
        : home_(std::move(home)), search_(search) {}

    HRESULT FindField(BSTR name, int32_t* index) override { return home_->table->FindField(name, index); }
    HRESULT get_Fields(IFields** fields) override { return home_->table->get_Fields(fields); }
    HRESULT NextRow(IRow** row) override {
        if (!row) return E_POINTER;
        *row = nullptr;
        return guarded([&] {
            if (!advance()) return S_FALSE;
            if (!row_ || row_->references() > 1) row_ = make<PixelRow>(home_);
            const CellWindow& window = block_->window;
            const auto place = static_cast<int64_t>(next_);
            row_->fill(home_->grid.idOf(window.column + place % window.columns, window.row + place / window.columns),
                       block_, next_);
            ++next_;
            return give(row, row_);
        });
    }
    HRESULT UpdateRow(IRow*) override { return E_READ_ONLY_CURSOR; }
    HRESULT DeleteRow() override { return E_READ_ONLY_CURSOR; }
    HRESULT InsertRow(IRow*, int64_t*) override { return E_READ_ONLY_CURSOR; }
    HRESULT Flush() override { return E_READ_ONLY_CURSOR; }

private:
    // To the next cell that was found.
    bool advance() {
        for (;;) {
            const size_t cells = block_ ? static_cast<size_t>(block_->window.columns * block_->window.rows) : 0;
            while (next_ < cells && !block_->isFound(next_)) ++next_;
            if (next_ < cells) return true;
            block_ = nullptr, next_ = 0;
            if (ahead_.empty() && !lookAhead()) return false;
            block_ = std::move(ahead_.front());
            ahead_.pop_front();
        }
    }
    // Who goes on asking gets more and more blocks read at once, by all cores. Those behind one that can't be read are
    // still to be had.
    bool lookAhead() {
        const size_t count = std::min(step_, search_.blockCount() - nextBlock_);
        const bool alone = count == 1 || search_.namesCells() || home_->pixels.source->isSerial();
        step_ = std::min<size_t>(step_ * 2, 32);
        try {
            inOrder(
                count, alone ? 0 : std::thread::hardware_concurrency(),
                [&, first = nextBlock_](size_t i) { return search_.block(first + i); },
                [&](size_t, std::shared_ptr<const CellBlock> block) {
                    ++nextBlock_;
                    ahead_.push_back(std::move(block));
                });
        } catch (...) {
            if (count == 1) {
                ++nextBlock_;
                throw;
            }
            step_ = 1;  // the next calls find out which it was
            if (ahead_.empty()) return lookAhead();
        }
        return !ahead_.empty();
    }

    const std::shared_ptr<const PixelHome> home_;
    const PixelSearch search_;
    std::shared_ptr<const CellBlock> block_;
    size_t next_ = 0;  // cell in it
    std::deque<std::shared_ptr<const CellBlock>> ahead_;
    size_t nextBlock_ = 0, step_ = 1;  // to read
    Ref<PixelRow> row_;
};

}  // namespace

Ref<IRow> newPixelRow(const std::shared_ptr<const PixelHome>& home, int64_t id) {
    cellOfRow(home->grid, id);  // refuses some
    const Ref<PixelRow> row = make<PixelRow>(home);
    row->fill(id, nullptr, 0);
    return row;
}
Ref<ICursor> newPixelCursor(const std::shared_ptr<const PixelHome>& home, const PixelSearch& search) {
    return make<PixelCursor>(home, search);
}

}  // namespace vexa

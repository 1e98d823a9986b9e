// Operations that give cells what is known of the nearest source cell, by straight lines between centres. The answer is
// exact: first each cell looks up and down its column, then along its row for the column that knows best. A block
// is therefore as wide as the raster, and only what is above and below crosses its edges.
#pragma once

#include "operation/engine/operation.h"

namespace vexa {

class NearestSourceOperation : public StateOperation {
public:
    BlockGrid grid(const Box2* extent = nullptr) const override;

protected:
    NearestSourceOperation() { shared = 2; }

    // What NoData counts as where it spreads; less than every other value.
    static constexpr double noValue = -std::numeric_limits<double>::infinity();

    struct Source {
        int32_t column, rows;  // in cells of the raster, and how many rows it lies below the cell that asks
        double value;
    };
    static constexpr int32_t unreached = 1 << 30;  // the rows of a source that isn't there

    // Of equally near sources the one with the least value counts; or first the one that is fewer steps away along rows
    // and columns. Equal values leave it to the upper one, then to the left one.
    bool fewestStepsFirst = false;
    // All lengths are in widths of a cell.
    double cellLength = 1;                                   // from a row to the next one
    double reach = std::numeric_limits<double>::infinity();  // cells farther away have no source

    // addSource(column, row, value) for the cells of the block.
    virtual void findSources(const Block& block, const std::function<void(size_t cell, double value)>& addSource) = 0;
    // `nearest`, over the block's own cells: the value of each one's source, where it has one.
    virtual void writeNearest(const Block&, const Plane& /*nearest*/) {}
    // Who wants to know more than the values overrides this, and asks for the sources of each row's cells.
    void writeResults(const Block& block) override;
    void findNearest(const Block& block, int32_t row, std::span<Source> nearest) const;

    std::vector<rstPixelType> layout() const override { return {PT_S32, PT_F64}; }
    void create(Block& block) override;
    void relax(Block& block) override;

private:
    enum : size_t { below, value };  // how many rows the source in the same column lies below
};

}  // namespace vexa

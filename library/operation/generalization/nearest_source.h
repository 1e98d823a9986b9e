// Operations that give cells the value of the nearest source cell, by straight lines between centres, counted in cells. The
// answer is exact: first each cell looks up and down its column, then along its row for the column that knows best. A block
// is therefore as wide as the raster, and only what is above and below crosses its edges.
#pragma once

#include "operation/engine/operation.h"

namespace vexa {

class NearestSourceOperation : public StateOperation {
public:
    BlockGrid grid(const Box2* extent = nullptr) const override;

protected:
    // What NoData counts as where it spreads; less than every other value.
    static constexpr double noValue = -std::numeric_limits<double>::infinity();

    // Of equally near sources the one with the least value counts; or first the one that is fewer steps away along rows
    // and columns.
    bool fewestStepsFirst = false;
    int64_t reach = 1 << 30;  // cells farther away have no source

    // addSource(column, row, value) for the cells of the block.
    virtual void findSources(const Block& block, const std::function<void(size_t cell, double value)>& addSource) = 0;
    // `nearest`, over the block's own cells: the value of each one's source, where it has one.
    virtual void writeNearest(const Block& block, const Plane& nearest) = 0;

private:
    enum : size_t { away, value };  // rows to the source in the same column
    std::vector<rstPixelType> layout() const override { return {PT_S32, PT_F64}; }
    void create(Block& block) override;
    void relax(Block& block) override;
    void writeResults(const Block& block) override;
};

}  // namespace vexa

// Operations that give cells what is known of the nearest source cell, by straight lines between centres. The answer is
// exact: first each cell looks up and down its column, then along its row for the column that knows best. A block
// is therefore as wide as the raster. All of them tell their first and last source in each column; then each has all that
// it needs, and looks at its sources once more: that takes less time and memory than to keep them.
#pragma once

#include "operation/framework/operation.h"

namespace vexa {

class NearestSourceOperation : public Operation {
public:
    BlockGrid grid(const Box2* extent = nullptr) const override;
    void prepare(const BlockGrid& grid) override;
    std::vector<int32_t> run(int32_t block, bool first) override;
    bool nextStage() override;
    void save(int32_t block) override;

protected:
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

    // addSource(cell, value) for the cells of the block. It is asked twice.
    virtual void findSources(const OperationBlock& block,
                             const std::function<void(size_t cell, double value)>& addSource) = 0;
    // `nearest`: the value of each cell's source, where it has one.
    virtual void writeNearest(const OperationBlock&, const Plane& /*nearest*/) {}
    // Who wants to know more than the values overrides this, and asks for the sources of each row's cells.
    virtual void writeResults(const OperationBlock& block);
    void findNearest(const OperationBlock& block, int32_t row, std::span<Source> nearest) const;

    // What a block's planes hold: how many rows the source in the same column lies below, and its value. In `sourcesOf` only
    // the sources themselves have one.
    enum : size_t { rowsBelow, sourceValue };
    OperationBlock sourcesOf(int32_t index);

private:
    struct Edge {
        int32_t row = unreached;
        double value = 0;
    };
    struct Edges {
        std::vector<Edge> above, below;  // of each column: the nearest source on either side of the block
    };
    void lookUpAndDown(OperationBlock& block, const Edges& edges) const;

    std::vector<Edges> edges_;
};

}  // namespace vexa

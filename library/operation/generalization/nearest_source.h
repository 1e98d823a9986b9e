// The base class of operations that assign the nearest source to each cell, by exact Euclidean distance. It works in
// two passes (Meijster et al. 2000): first along the columns, then along each row, where it combines the columns'
// results. Therefore a block is as wide as the raster. Blocks first exchange the outermost source of each column. Then
// each block computes its columns again, which is faster than to store them.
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
    // The value of NoData where it expands like a zone; lower than any other value.
    static constexpr double noValue = -std::numeric_limits<double>::infinity();

    struct Source {
        int32_t column, rows;  // column in the raster, and number of rows below the current cell
        double value;
    };
    static constexpr int32_t rowsIfMissing = 1 << 30;  // `rows` of a missing source

    // Of equally near sources, the one with the lowest value wins, then the upper one, then the left one. If this is
    // set, the number of steps along rows and columns decides before the value.
    bool fewestStepsFirst = false;
    // Lengths are in cell widths.
    double cellLength = 1;                                   // height of a cell
    double reach = std::numeric_limits<double>::infinity();  // cells farther away get no source

    // Calls addSource(cell, value) for the sources in the block. It is called twice for each block.
    virtual void findSources(const OperationBlock& block,
                             const std::function<void(size_t cell, double value)>& addSource) = 0;
    // `nearest` contains the value of each cell's nearest source.
    virtual void writeNearest(const OperationBlock&, const Plane& /*nearest*/) {}
    // Operations that need more than the value override this, and call findNearest for each row.
    virtual void writeResults(const OperationBlock& block);
    void findNearest(const OperationBlock& block, int32_t row, std::span<Source> nearest) const;

    // Planes of a block: the number of rows to the nearest source in the same column, and its value. In the result of
    // `sourcesOf`, only the sources themselves have valid cells.
    enum : size_t { rowsBelow, sourceValue };
    OperationBlock sourcesOf(int32_t index);

private:
    struct Edge {
        int32_t row = rowsIfMissing;
        double value = 0;
    };
    struct Edges {
        std::vector<Edge> sourcesAbove, sourcesBelow;  // by column: the nearest source beyond the block's edge
    };
    void lookUpAndDown(OperationBlock& block, const Edges& edges) const;

    std::vector<Edges> edges_;
};

}  // namespace vexa

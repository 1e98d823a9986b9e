// The base class of operations that label each cell by the end of its flow path: sinks, basins, stream links.
//
// Each cell either names the next cell of its path or is an end. A block follows the paths inside of it, and records
// the cell where a path continues in another block. When all blocks are done, the pieces are joined. Labels count from
// 1 in the order of their first cells, row by row, so they don't depend on the blocks.
#pragma once

#include "operation/framework/edge_cells.h"
#include "operation/framework/operation.h"

namespace vexa {

class DisjointSets;

class LabelOperation : public StateOperation {
protected:
    enum : int8_t {    // the next cell of a path: a direction from 0 to 7, or one of these
        nothing = -1,  // the cell gets no label
        end = -2,      // the path ends here; adjoining ends share a label
        ownEnd = -3,   // the path ends here; shares its label only with adjoining cells marked `end`
    };
    LabelOperation() {
        margin = 1;
        sharedPlaneCount = 0;
    }

    // Sets the directions to the next cell of each path, for the block's own cells and for ends beside them. A path that
    // leads to a cell with `nothing` gets no label.
    virtual void trace(const OperationBlock& block, std::vector<int8_t>& directions) = 0;
    // The label of an end, if labels aren't counted.
    virtual double labelOf(const OperationBlock&, size_t) { return 0; }

    bool givesLabels = false;    // labels come from `labelOf`
    bool keepsLoops = true;      // loops get labels, too
    bool hasLongLabels = false;  // labels may exceed 32 bits
    std::string result;          // name of the output

private:
    std::vector<rstPixelType> layout() const override { return {PT_S32}; }
    void prepare(const BlockGrid& grid) override;
    void create(OperationBlock& block) override;
    void relax(OperationBlock&) override {}
    bool nextStage() override;
    void writeResults(const OperationBlock& block) override;

    void joinEnds(OperationBlock& block, const std::vector<int8_t>& directions, DisjointSets& sets);
    void followPaths(OperationBlock& block, const std::vector<int8_t>& directions, DisjointSets& sets);
    void numberPieces(OperationBlock& block, const std::vector<int8_t>& directions, size_t ends, DisjointSets& sets);

    struct Piece {  // cells with a common label within a block
        int64_t firstCell = -1;
        bool ends = false;
        double label = 0;
    };
    struct Join {
        int32_t piece, column, row;  // a piece, and the cell of another block that belongs to it
    };
    struct Part {
        std::vector<Piece> pieces;
        std::vector<Join> joins;
        int32_t firstPiece = 0;  // global number of the block's first piece
    };
    std::vector<Part> parts_;
    std::unique_ptr<EdgeCells<int32_t>> edges_;
    std::vector<std::optional<double>> labels_;  // by global number of the piece
};

}  // namespace vexa

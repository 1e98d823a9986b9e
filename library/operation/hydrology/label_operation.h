// Operations that give cells the label of the place where a way from them ends: sinks, basins, links of streams.
//
// Each cell says where its way goes on, or that it ends there. A block follows the ways inside of it; where one leaves the
// block it notes with which cell it goes on, and when all blocks are through, the pieces are put together once. Labels count
// from 1, in the order in which their first cells lie in the raster, row by row: they don't depend on how it was cut.
#pragma once

#include "operation/framework/edge_cells.h"
#include "operation/framework/operation.h"

namespace vexa {

class DisjointSets;

class LabelOperation : public StateOperation {
protected:
    enum : int8_t {    // where a way goes on, beside the directions 0 to 7
        nothing = -1,  // the cell has no label
        end = -2,      // it ends here, and is one with the ends beside it
        ownEnd = -3,   // it ends here, and is one only with those ends beside it that join everybody
    };
    LabelOperation() {
        margin = 1;
        shared = 0;
    }

    // For the block's own cells, and for ends beside them. Where a way leads to a cell without one, there is no label.
    virtual void trace(const OperationBlock& block, std::vector<int8_t>& ways) = 0;
    // The label of a way's end, where they aren't counted.
    virtual double labelOf(const OperationBlock&, size_t) { return 0; }

    bool givesLabels = false;    // by `labelOf`
    bool keepsLoops = true;      // ways that never end have a label, too
    bool hasLongLabels = false;  // they need more than 32 bits
    std::string result;          // the name of the output

private:
    std::vector<rstPixelType> layout() const override { return {PT_S32}; }
    void prepare(const BlockGrid& grid) override;
    void create(OperationBlock& block) override;
    void relax(OperationBlock&) override {}
    bool nextStage() override;
    void writeResults(const OperationBlock& block) override;

    void joinEnds(OperationBlock& block, const std::vector<int8_t>& ways, DisjointSets& sets);
    void followWays(OperationBlock& block, const std::vector<int8_t>& ways, DisjointSets& sets);
    void numberPieces(OperationBlock& block, const std::vector<int8_t>& ways, size_t ends, DisjointSets& sets);

    struct Piece {  // of one label, in one block
        int64_t firstCell = -1;
        bool ends = false;
        double label = 0;
    };
    struct Join {
        int32_t piece, column, row;  // with what this cell of another block belongs to
    };
    struct Part {
        std::vector<Piece> pieces;
        std::vector<Join> joins;
        int32_t first = 0;  // number of its first piece among all
    };
    std::vector<Part> parts_;
    std::unique_ptr<EdgeCells<int32_t>> edges_;
    std::vector<std::optional<double>> labels_;  // of all pieces
};

}  // namespace vexa

// The base class for filling and for finding depressions. A block has planes for the height of the pit that each cell
// drains to (only used with a limit), the cell's height, its level and its basin (see flood.h). After the first stage,
// `findLevels` computes the final levels.
#pragma once

#include "operation/hydrology/flood.h"
#include "operation/framework/operation.h"

namespace vexa {

class FloodedSurface : public StateOperation {
protected:
    enum : size_t { bottoms, heights, levels, basins };

    void bindSurface(InputKind kind);
    // Reads the heights in a box, without those that the mask excludes.
    void readSurface(const Box& box, const Plane& surface) const;
    void prepare(const BlockGrid& grid) override;
    void relax(OperationBlock& block) override;
    bool nextStage() override;
    // Computes the final levels of the block's own cells; cells that aren't filled get their height. Returns whether
    // any cell was raised.
    bool findLevels(const OperationBlock& block) const;

    const OperationInput *surface_ = nullptr, *mask_ = nullptr;
    bool hasDoubles_ = false;  // planes contain doubles instead of floats
    std::optional<double> limit_;

private:
    std::vector<rstPixelType> layout() const override;
    void create(OperationBlock& block) override;
    template<class Number> void flood(OperationBlock& block);
    template<class Number> bool levelsOf(const OperationBlock& block) const;
    // Converts a basin number within a block to a global one.
    int32_t basinOf(int32_t block, int32_t basin) const {
        return basin > 0 ? basin + firstBasin_[static_cast<size_t>(block)] : basin;
    }

    struct Edge {
        int32_t basin, block;
        double level;
    };
    std::unique_ptr<EdgeCells<Edge>> edges_;
    std::vector<std::vector<Saddle>> saddles_;
    std::vector<int32_t> firstBasin_;
    std::vector<double> basinLevels_;
};

}  // namespace vexa

// What stands on the level of water on a surface: filling depressions and finding them. A block's planes hold the bottom
// that each cell drains to (when there is a limit), its height, its level and its basin (flood.h); after the first stage
// `findLevels` gives the level that counts.
#pragma once

#include "operation/hydrology/flood.h"
#include "operation/framework/operation.h"

namespace vexa {

class FloodedSurface : public StateOperation {
protected:
    enum : size_t { bottoms, heights, levels, basins };

    void bindSurface(InputKind kind);
    void prepare(const BlockGrid& grid) override;
    void relax(OperationBlock& block) override;
    bool nextStage() override;
    // The levels of the block's own cells: their heights where nothing is to be filled. Whether any is higher.
    bool findLevels(const OperationBlock& block) const;

    const OperationInput *surface_ = nullptr, *mask_ = nullptr;
    bool wide_ = false;  // planes hold doubles, not floats
    std::optional<double> limit_;

private:
    std::vector<rstPixelType> layout() const override;
    void create(OperationBlock& block) override;
    template<class Number> void flood(OperationBlock& block);
    template<class Number> bool levelsOf(const OperationBlock& block) const;
    // Each block has counted its basins from 1.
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

/*
 * Computes the levels of a flooded surface block by block, for operations that derive from it.
 * create reads a block and floods it on its own; relax finds the pit below each cell if there is a
 * limit; nextStage joins the basins of the blocks into one graph and solves it; findLevels then
 * finishes the cells. The blocks must be created before nextStage, which uses up their saddles and
 * edges. findLevels needs the basin levels from nextStage and, with a limit, the bottoms from
 * relax.
 */
#include "operation/hydrology/flooded_surface.h"

#include <algorithm>
#include <numeric>

namespace vexa {
namespace {

// Finds the lowest pit that each cell of a block can reach without going uphill. Cells around the block hold the result
// of its neighbours. Cells from which water leaves the surface get the lowest possible number.
template<class Number>
void findBottoms(const OperationBlock& block, const Number* heights, const BitMask& mask, Number* bottoms) {
    // One marks cells without a result yet and the other is the least number, so that sorting puts
    // the sources at outlets first.
    constexpr Number unknownBottom = std::numeric_limits<Number>::max(), off = std::numeric_limits<Number>::lowest();
    ptrdiff_t steps[8];
    for (int k = 0; k < 8; ++k) steps[k] = block.step(k);

    std::vector<std::pair<Number, uint32_t>> sources;
    const auto isOwn = [&, width = static_cast<size_t>(block.box.width)](size_t i) {
        return block.ownCells.contains(block.box.column + static_cast<int32_t>(i % width),
                                       block.box.row + static_cast<int32_t>(i / width));
    };
    for (size_t i = 0; i < mask.size(); ++i)  // results of the neighbours
        if (mask.isValid(i) && !isOwn(i) && bottoms[i] != unknownBottom) sources.push_back({bottoms[i], uint32_t(i)});
    block.forEachOwn([&](size_t i) {
        if (!mask.isValid(i)) return;
        bool outlet = false, hasLower = false;
        for (const ptrdiff_t step : steps) {
            const size_t n = i + static_cast<size_t>(step);
            if (!mask.isValid(n)) outlet = true;
            else hasLower |= heights[n] < heights[i];
        }
        // Own results are rebuilt on each call; just those around the block carry over.
        bottoms[i] = unknownBottom;
        if (outlet) sources.push_back({off, uint32_t(i)});
        else if (!hasLower) sources.push_back({heights[i], uint32_t(i)});
    });
    // The lowest bottoms go first, so the first one to reach an own cell is final. In a row of
    // heights 3, 3, 1, the left cell is a source too, as it has no lower neighbour, but bottom 1
    // reaches it first and its own 3 is skipped.
    std::ranges::sort(sources);
    std::vector<uint32_t> openCells;
    for (const auto& [bottom, source] : sources) {
        if (isOwn(source)) {
            if (bottoms[source] <= bottom) continue;
            bottoms[source] = bottom;
        }
        openCells.push_back(source);
        while (!openCells.empty()) {
            const uint32_t i = openCells.back();
            openCells.pop_back();
            for (const ptrdiff_t step : steps) {
                const size_t n = i + static_cast<size_t>(step);
                // The size check must come before the reads: from a cell around the block, a step
                // can leave the planes, and a negative position wraps to a huge one. Lower
                // neighbours are left out, since they can't reach this cell without going uphill.
                if (n >= mask.size() || !mask.isValid(n) || bottoms[n] <= bottom || heights[n] < heights[i] ||
                    !isOwn(n))
                    continue;
                bottoms[n] = bottom;
                openCells.push_back(static_cast<uint32_t>(n));
            }
        }
    }
}

}  // namespace

void FloodedSurface::bindSurface(InputKind kind) {
    surface_ = &input("Surface", kind);
    mask_ = optionalInput("Mask");
    const rstPixelType type = surface_->info().type;
    if (!isReal(type)) fail(E_NOTIMPL, "The surface holds complex numbers.");
    hasDoubles_ =
        type == PT_U32 || type == PT_S32 || type == PT_F64;  // floats represent integers exactly up to 24 bits
    // The division brings the limit into the units of the stored cell values.
    limit_ = argument("ZLIMIT").empty() ? std::optional<double>() : argument("ZLIMIT", 0.0) / surface_->scale.factor;
    // Without a limit, relax does nothing, so blocks have no bottoms to share.
    sharedPlaneCount = limit_ ? 1 : 0;
}

std::vector<rstPixelType> FloodedSurface::layout() const {
    const rstPixelType number = hasDoubles_ ? PT_F64 : PT_F32;
    return {number, number, number, PT_S32};
}

void FloodedSurface::prepare(const BlockGrid& grid) {
    StateOperation::prepare(grid);
    edges_ = std::make_unique<EdgeCells<Edge>>(grid);
    saddles_.assign(static_cast<size_t>(grid.count()), {});
    // There is one entry more than blocks: flood puts the count of block i at i + 1, and nextStage
    // sums these up.
    firstBasin_.assign(static_cast<size_t>(grid.count()) + 1, 0);
}

template<class Number> void FloodedSurface::flood(OperationBlock& block) {
    const Plane& surface = block.planes[heights].plane();
    // The flood overwrites heights with levels, so it works on a copy; findBottoms and levelsOf
    // still need the surface itself.
    copyPart(surface, 0, 0, block.planes[levels].plane(), 0, 0, surface.width, surface.height);
    std::fill_n(block.cells<Number>(bottoms), surface.size(), std::numeric_limits<Number>::max());
    BlockFlood<Number> flood;
    Number* const level = block.cells<Number>(levels);
    int32_t* const basin = block.cells<int32_t>(basins);
    flood.run(block.ownCells, block.box, level, surface.mask, basin);
    const auto index = static_cast<size_t>(block.index);
    saddles_[index] = std::move(flood.saddles);
    // Basin 0 is common to the blocks and therefore isn't counted.
    firstBasin_[index + 1] = flood.basins - 1;
    edges_->fill(block.index, [&](int32_t column, int32_t row) {
        const size_t i = block.indexOf(column, row);
        return Edge{basin[i], block.index, static_cast<double>(level[i])};
    });
}

void FloodedSurface::readSurface(const Box& box, const Plane& surface) const {
    readCells(*surface_, box, surface);
    if (!mask_) return;
    const OwnedPlane mask = readCells(*mask_, box, PT_U8);
    mask.plane().mask.forEachRun(true, 0, surface.size(),
                                 [&](size_t first, size_t end) { surface.mask.fill(first, end - first, false); });
}

void FloodedSurface::create(OperationBlock& block) {
    readSurface(block.box, block.planes[heights].plane());
    hasDoubles_ ? flood<double>(block) : flood<float>(block);
}
void FloodedSurface::relax(OperationBlock& block) {
    if (!limit_) return;
    const BitMask& valid = block.maskOf(heights);
    if (hasDoubles_) findBottoms(block, block.cells<double>(heights), valid, block.cells<double>(bottoms));
    else findBottoms(block, block.cells<float>(heights), valid, block.cells<float>(bottoms));
}

bool FloodedSurface::nextStage() {
    // Counts 0, 3, 2 become offsets 0, 3, 5; together with basin 0, that makes 6 basins.
    std::partial_sum(firstBasin_.begin(), firstBasin_.end(), firstBasin_.begin());
    std::vector<Saddle> allSaddles;
    for (size_t block = 0; block < saddles_.size(); ++block)
        for (const Saddle& saddle : std::exchange(saddles_[block], {}))
            allSaddles.push_back({basinOf(int32_t(block), saddle.a), basinOf(int32_t(block), saddle.b), saddle.height});
    // Water passes between two blocks at the higher level of two touching edge cells. Cells
    // without data have basin -1 and are skipped.
    edges_->forEachPair([&](const Edge& a, const Edge& b) {
        if (a.basin >= 0 && b.basin >= 0)
            allSaddles.push_back({basinOf(a.block, a.basin), basinOf(b.block, b.basin), std::max(a.level, b.level)});
    });
    edges_ = nullptr;
    basinLevels_ = basinLevels(static_cast<size_t>(firstBasin_.back()) + 1, allSaddles);
    return false;
}

bool FloodedSurface::findLevels(const OperationBlock& block) const {
    return hasDoubles_ ? levelsOf<double>(block) : levelsOf<float>(block);
}
template<class Number> bool FloodedSurface::levelsOf(const OperationBlock& block) const {
    Number* const level = block.cells<Number>(levels);
    const Number *const height = block.cells<Number>(heights), *const bottom = block.cells<Number>(bottoms);
    const int32_t* const basin = block.cells<int32_t>(basins);
    bool hasRaised = false;
    block.forEachOwn([&](size_t i) {
        if (basin[i] < 0) return;
        // In basin 0, the level found within the block is final already.
        if (basin[i] > 0)
            level[i] = std::max(level[i],
                                static_cast<Number>(basinLevels_[static_cast<size_t>(basinOf(block.index, basin[i]))]));
        if (level[i] == height[i]) return;
        // The depth is measured from the lowest pit that the cell can reach. With limit 5 and
        // bottom 4, level 8 stays, while level 9 is exactly at the limit, so the cell gets its
        // height back.
        if (limit_ && !(static_cast<double>(level[i]) - static_cast<double>(bottom[i]) < *limit_)) level[i] = height[i];
        else hasRaised = true;
    });
    return hasRaised;
}

}  // namespace vexa

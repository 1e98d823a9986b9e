// Fills depressions up to the level at which water would overflow. Cells at the edge of the data keep their height.
#include "operation/framework/operation_object.h"
#include "operation/hydrology/flooded_surface.h"
#include "platform/core/messages.h"

#include <atomic>

namespace vexa {
namespace {

// Writes the flooded surface as a raster like its input, and remembers across the blocks whether a
// cell was raised, for the warning at the end. The flag is reset in prepare, set in writeResults
// and read in finish.
class Fill final : public FloodedSurface {
    void bindInputs() override {
        withoutResult = E_OUTPUT_RASTER;
        bindSurface(InputKind::numbers);
        defineFrom(*surface_);
        const SourceBand& band = surface_->info();
        std::optional<double> noData = band.noData;
        // A band of real numbers without a nodata value gets the minimum of the 32-bit float
        // range, which doubles can hold too; an integer band stays without one.
        if (!noData && !isInteger(band.type)) noData = rangeOf(PT_F32).minimum;
        output("Fill", {.type = band.type, .noData = noData, .histogram = binsLike(*surface_), .like = surface_});
    }
    void prepare(const BlockGrid& grid) override {
        FloodedSurface::prepare(grid);
        hasRaised_ = false;
    }
    void writeResults(const OperationBlock& block) override {
        // findLevels completes the levels in place, so it must run before they are written. Blocks
        // just set the flag and don't clear it, so their order doesn't matter.
        if (findLevels(block)) hasRaised_ = true;
        write("Fill", block, block.planes[levels].plane());
    }
    void finish() override {
        FloodedSurface::finish();
        if (!hasRaised_) warn(limit_ ? message::nothingToFillWithinLimit : message::nothingToFill);
    }

    std::atomic<bool> hasRaised_ = false;
};

struct FillOperation final : OperationObject<FillOperation, Fill> {
    static constexpr Guid clsid = classes::FillOperation;
    static constexpr auto className = "FillOperation";
    static constexpr auto purpose = "raises the cells of depressions until water leaves them";
    static constexpr auto usage = "Surface [Mask ZLIMIT] -> Fill";
    static constexpr auto details =
        "  Mask                    cells that have data in this raster are left out\n"
        "  ZLIMIT=5                depressions of this depth or more aren't filled, nor are most pits in them\n";
};
REGISTER_CLASS(FillOperation);

}  // namespace
}  // namespace vexa

// Expands zones over the surrounding cells, or shrinks them by expanding all other zones and NoData over them. Where
// two zones are equally near, the one with the lower value wins.
#include "operation/framework/operation_object.h"
#include "operation/generalization/nearest_source.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Supplies the base class with sources and takes the nearest ones back. Growing and shrinking
// differ only in which cells are sources: the listed zones, or everything else.
class Expand final : public NearestSourceOperation {
    void bindInputs() override {
        withoutResult = E_OUTPUT_RASTER;
        raster_ = &input("Raster");
        defineFrom(*raster_);
        if (!isReal(raster_->info().type)) fail(E_NOTIMPL, "The zones aren't real numbers.");
        zones_ = numbers("ZoneList");
        if (zones_.empty()) fail(E_INVALIDARG, "\"ZoneList\" names no zone.");
        // findSources looks zones up by binary search, which needs them in order.
        std::ranges::sort(zones_);
        grow_ = argument("Expand", false);
        // Read as a floating-point number first, so that a fraction is noticed instead of being
        // cut off. The default of -1 makes a missing argument fail the same test.
        const auto cells = argument("NumCells", -1.0);
        if (isWritten() && !(cells >= 0 && cells == std::trunc(cells)))
            fail(E_INVALIDARG, "\"NumCells\" is a whole number from 0 on: by how many cells zones grow or shrink.");
        // The limit stays below rowsIfMissing. As a cell's height is left at 1, the reach is in
        // cells: with 2, a source one row and one column away counts (1 + 1 <= 4), but not one
        // that is two columns and one row away (4 + 1 > 4).
        reach = std::clamp(argument("NumCells", int32_t{0}), 0, (1 << 30) - 1);
        output("OutputDataset", {.type = raster_->info().type,
                                 .noData = raster_->info().noData,
                                 .histogram = binsLike(*raster_),
                                 .like = raster_});
    }

    void findSources(const OperationBlock& block, const std::function<void(size_t, double)>& addSource) override {
        const OwnedPlane owned = readCells(*raster_, block.box);
        const PlaneView<double> zones = owned.plane().as<double>();
        block.forEachOwn([&](size_t i) {
            if (!zones.mask.isValid(i)) {
                // NoData is a source only when zones shrink, so that it can move into them. When
                // they grow, it is merely overrun.
                if (!grow_) addSource(i, noValue);
            } else if (std::ranges::binary_search(zones_, zones.pixels[i]) == grow_) {
                // Listed zones are sources when growing, all others when shrinking.
                addSource(i, zones.pixels[i]);
            }
        });
    }
    // Cells without a source in reach keep what they have. If zone 3 shrinks by one cell in the
    // row 3 3 3 5, the third cell lies next to the 5 and becomes 5, while the first two stay.
    // Sources find themselves at distance 0 and so don't change.
    void writeNearest(const OperationBlock& block, const Plane& nearest) override {
        const OwnedPlane zonePlane = readCells(*raster_, block.ownCells);
        const PlaneView<double> zones = zonePlane.plane().as<double>(), found = nearest.as<double>();
        for (size_t i = 0; i < zones.size(); ++i) {
            if (!found.mask.isValid(i)) continue;
            zones.pixels[i] = found.pixels[i];
            // Overrunning works both ways: a zone gives data to an empty cell, and noValue takes
            // it away.
            zones.mask.put(i, found.pixels[i] != noValue);
        }
        Operation::write("OutputDataset", block.ownCells, block.ownCells, zonePlane.plane());
    }

    const OperationInput* raster_ = nullptr;
    std::vector<double> zones_;
    bool grow_ = false;
};

struct ExpandOperation final : OperationObject<ExpandOperation, Expand> {
    static constexpr Guid clsid = classes::ExpandOperation;
    static constexpr auto className = "ExpandOperation";
    static constexpr auto purpose = "lets zones grow or shrink by some cells";
    static constexpr auto usage = "Raster ZoneList NumCells [Expand] -> OutputDataset";
    static constexpr auto details =
        "  ZoneList=\"3, 5\"         the values of the zones\n"
        "  NumCells=2              how far their edges move\n"
        "  Expand=true             lets them grow; by default, they shrink\n";
};
REGISTER_CLASS(ExpandOperation);

}  // namespace
}  // namespace vexa

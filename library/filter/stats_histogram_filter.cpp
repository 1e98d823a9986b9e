// StatsHistogramFilter: leaves pixels unchanged and passes each block to objects that compute statistics, so that
// reading a raster once is enough.
#include "filter/basic_filter.h"
#include "filter/filter_reach.h"
#include "filter/phase_option.h"

#include "platform/com/activation.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_plane.h"

#include <vexa/pixel_filters.h>

namespace vexa {
namespace {

// The phases of a complex block; any other block as it is.
Ref<IPixelBlock> phasesOf(const Ref<IPixelBlock>& block) {
    BlockShape shape = shapeOf(block.get());
    // Other blocks come back as the same object rather than a copy, so the result must only be
    // read: writing to it would change the pixels that the filter has to leave as they are.
    if (!isComplex(shape.type) || elementCount(shape.type) != 1) return block;
    shape.type = PT_F64;
    const Ref<IPixelBlock> phases = newPixelBlock(shape);
    const std::vector<Plane> from = planesOf(block.get()), to = planesOf(phases.get());
    for (size_t i = 0; i < from.size(); ++i) {
        // ComputePhase gets the pixels but no mask. The mask is therefore copied separately, or
        // the new block would lose track of which pixels are NoData.
        ComputePhase(from[i].pixels, static_cast<double*>(to[i].pixels), from[i].type, from[i].size());
        std::memcpy(to[i].mask.data(), from[i].mask.data(), BitMask::bytesFor(from[i].size()));
    }
    return phases;
}

// Copies the inner part of each plane to a smaller block, so the incoming block keeps its size and
// pixels. With a margin of 2 on all sides, 260 x 260 pixels become 256 x 256, and pixel (2, 2)
// becomes (0, 0).
Ref<IPixelBlock> withoutMargin(const Ref<IPixelBlock>& block, const FilterReach& margin) {
    if (margin == FilterReach()) return block;
    BlockShape shape = shapeOf(block.get());
    shape.width -= margin.left + margin.right;
    shape.height -= margin.top + margin.bottom;
    const Ref<IPixelBlock> inner = newPixelBlock(shape);
    const std::vector<Plane> from = planesOf(block.get()), to = planesOf(inner.get());
    for (size_t i = 0; i < from.size(); ++i)
        copyPart(from[i], margin.left, margin.top, to[i], 0, 0, shape.width, shape.height);
    return inner;
}

// The targets are set as properties, and one that is null is skipped. Calculators are created anew
// for each block, so whatever has to last from block to block must be in the targets.
class StatsHistogramFilter final
    : public Object<StatsHistogramFilter, BasicFilter, IStatsHistogramFilter, IFilterAccess, IFilterMargin> {
public:
    static constexpr Guid clsid = classes::StatsHistogramFilter;
    static constexpr auto className = "StatsHistogramFilter";

    PROPERTY_OBJECT(IArray, StatsHistograms, histograms_);
    PROPERTY_OBJECT(IUniqueValues, UniqueValues, values_);
    PROPERTY_OBJECT(IPropertySet, Properties, properties_);
    PROPERTY(vexaFilterAccessType, Access, access_);
    HRESULT put_Margin(const FilterReach& margin) override { return margin_ = margin, S_OK; }

protected:  // no source over another one, because the sums depend on the order of the blocks
    HRESULT filterBlock(IPixelBlock* block) override {
        // Leaving here avoids copying the inner part of the block when nobody wants results.
        if (!histograms_ && !values_) return S_OK;
        const Ref<IPixelBlock> incoming = withoutMargin(Ref(block), margin_);
        if (histograms_) {
            // Only the histograms can get phases; the unique values below are taken from
            // `incoming`, even if it is complex. Cutting the margin first also saves computing
            // phases that don't count.
            const Ref<IPixelBlock> measured = wantsPhase(properties_.get()) ? phasesOf(incoming) : incoming;
            const auto calculator = create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
            check(calculator->ComputeFromPixelBlock(measured.get(), VARIANT_TRUE, histograms_.get()));
        }
        if (values_) {
            const auto calculator = create<IRasterCalcUniqueValues3>(classes::RasterCalcUniqueValues);
            check(calculator->AddFromPixelBlock(incoming.get(), 0, values_.get()));
        }
        return S_OK;
    }

private:
    Ref<IArray> histograms_;
    Ref<IUniqueValues> values_;
    Ref<IPropertySet> properties_;
    // Only stored for the Access property; filterBlock doesn't consult it.
    vexaFilterAccessType access_ = 0;
    FilterReach margin_;
};
REGISTER_CLASS(StatsHistogramFilter);

}  // namespace
}  // namespace vexa

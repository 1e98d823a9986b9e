// Stacks the bands of several rasters into one raster.
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"

namespace vexa {
namespace {

class BandCompositeFunctionArguments final
    : public FunctionArguments<BandCompositeFunctionArguments, IBandCompositeFunctionArguments> {
public:
    static constexpr Guid clsid = classes::BandCompositeFunctionArguments;
    static constexpr auto className = "BandCompositeFunctionArguments";

    ARGUMENT_OBJECT(IArray, Rasters);
};
REGISTER_CLASS(BandCompositeFunctionArguments);

class JoinedBands final : public DerivedSource {
public:
    JoinedBands(SourceShape shape, const std::vector<Pixels>& inputs) : DerivedSource(std::move(shape), inputs) {
        for (const Pixels& input : inputs_) below_.emplace_back(input, *shape_);
    }

private:
    SourceBands keptBand(int32_t band) const override {
        for (const Pixels& input : inputs_) {
            const auto bands = static_cast<int32_t>(input->shape()->bands.size());
            if (band <= bands) return {input, band, 1};
            band -= bands;
        }
        return {};
    }
    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        auto skipped = static_cast<size_t>(first - 1);
        for (size_t i = 0; i < inputs_.size() && !planes.empty(); ++i) {
            const size_t bands = inputs_[i]->shape()->bands.size();
            if (skipped >= bands) {
                skipped -= bands;
                continue;
            }
            const size_t count = std::min(bands - skipped, planes.size());
            below_[i].read(static_cast<int32_t>(skipped + 1), area, planes.first(count), resampling);
            planes = planes.subspan(count);
            skipped = 0;
        }
    }
    std::vector<SourceBelow> below_;
};

class BandCompositeFunction final : public RasterFunction<BandCompositeFunction> {
public:
    static constexpr Guid clsid = classes::BandCompositeFunction;
    static constexpr auto className = "BandCompositeFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const std::vector<Pixels> rasters = inputs.rastersInMap("Rasters");
        if (rasters.empty()) fail(E_INVALIDARG, "There are no rasters to take bands from.");
        SourceShape shape = *rasters[0]->shape();
        for (size_t i = 1; i < rasters.size(); ++i) {
            const auto more = rasters[i]->shape();
            shape.bands.insert(shape.bands.end(), more->bands.begin(), more->bands.end());
        }
        return std::make_shared<JoinedBands>(std::move(shape), rasters);
    }
};
REGISTER_CLASS(BandCompositeFunction);

}  // namespace
}  // namespace vexa

// Stretches the values of each band linearly to one range. Without given statistics, the minimum and maximum of each
// band come from at most a million of its pixels. They are computed when the function is bound, and again when the
// pixels have changed.
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/raster_core/vectorized.h"
#include "platform/raster_store/filled_windows.h"

#include <cmath>

namespace vexa {
namespace {

class StretchFunctionArguments final : public FunctionArguments<StretchFunctionArguments, IStretchFunctionArguments> {
public:
    static constexpr Guid clsid = classes::StretchFunctionArguments;
    static constexpr auto className = "StretchFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Raster);
    ARGUMENT_NUMBER(int32_t, StretchType, StretchMinimumMaximum);
    ARGUMENT_NUMBER(double, Minimum, 0);
    ARGUMENT_NUMBER(double, Maximum, 255);
    ARGUMENT_OBJECT(IRasterStatisticsArray, Statistics);
    ARGUMENT_OBJECT(IRasterHistogramArray, Histograms);
    ARGUMENT_FLAG(StatisticsOption1);
    ARGUMENT_FLAG(StatisticsOption2);
};
REGISTER_CLASS(StretchFunctionArguments);

struct Span {
    double minimum = INFINITY, maximum = -INFINITY;
};

// Clamps the result to the range: a pixel may lie beyond the statistics, which come from a sample.
template<class T> void stretchPlane(const Plane& plane, const Span& from, const Span& to) {
    const double width = from.maximum - from.minimum, gain = width > 0 ? (to.maximum - to.minimum) / width : 0;
    const double inputMinimum = from.minimum, start = to.minimum;
    const double lowLimit = std::min(to.minimum, to.maximum), highLimit = std::max(to.minimum, to.maximum);
    T* const values = static_cast<T*>(plane.pixels);
    const size_t count = plane.size();
    vectorized([=] {
        for (size_t i = 0; i < count; ++i) {
            const double value = (static_cast<double>(values[i]) - inputMinimum) * gain + start;
            values[i] = static_cast<T>(value < lowLimit ? lowLimit : value > highLimit ? highLimit : value);
        }
    });
}

class StretchedSource final : public DerivedSource, public PartlyFilled {
public:
    StretchedSource(SourceShape shape, const Pixels& source, std::vector<Span> from, Span to)
        : DerivedSource(std::move(shape), {source}),
          type_(workType(*source->shape())),
          inputSpans_(std::move(from)),
          outputSpan_(to) {}

    int32_t colorRole(int32_t band) const override { return roleOfOthers(colorRoleOf(*inputs_[0], band)); }
    std::optional<std::vector<CellWindow>> filledWindows() const override { return filledWindowsOf(*inputs_[0]); }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        if (type_ == PT_F32) return stretch<float>(firstBand, area, planes, resampling);
        const OwnedPlanes exact(planes[0].width, planes[0].height, planes.size(), type_);
        stretch<double>(firstBand, area, exact, resampling);
        exact.convertTo(planes);
    }
    template<class T>
    void stretch(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const {
        inputs_[0]->read(first, area, planes, resampling);
        for (size_t i = 0; i < planes.size(); ++i)
            stretchPlane<T>(planes[i], inputSpans_[static_cast<size_t>(first - 1) + i], outputSpan_);
    }

    const rstPixelType type_;  // in which values are computed
    const std::vector<Span> inputSpans_;
    const Span outputSpan_;
};

std::vector<Span> spansSeen(const PixelSource& source) {
    const auto shape = source.shape();
    const GridGeometry& grid = shape->grid;
    std::vector<Span> spans(shape->bands.size());
    const OwnedPlane sampledPixels(std::min(grid.columns, 1024), std::min(grid.rows, 1024), PT_F64);
    for (size_t i = 0; i < spans.size(); ++i) {
        source.read(static_cast<int32_t>(i + 1),
                    {0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)}, sampledPixels.plane());
        sampledPixels.plane().as<double>().forEachValid([&](double value) {
            if (!std::isfinite(value)) return;
            spans[i].minimum = std::min(spans[i].minimum, value);
            spans[i].maximum = std::max(spans[i].maximum, value);
        });
        if (spans[i].minimum > spans[i].maximum) spans[i] = {0, 0};  // no valid pixel was seen
    }
    return spans;
}

std::vector<Span> spansOf(IRasterStatisticsArray* statistics, size_t bands) {
    std::vector<Span> spans;
    for (size_t i = 0; i < bands; ++i) {
        Ref<IRasterStatistics> band;
        Span& span = spans.emplace_back();
        if (failed(statistics->get_Element(static_cast<int32_t>(i), band.out())) || !band)
            fail(E_INVALIDARG, "A stretch needs statistics of each band, or none at all.");
        check(band->get_Minimum(&span.minimum));
        check(band->get_Maximum(&span.maximum));
    }
    return spans;
}

class StretchFunction final : public RasterFunction<StretchFunction> {
public:
    static constexpr Guid clsid = classes::StretchFunction;
    static constexpr auto className = "StretchFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        const auto type = inputs.number<int32_t>("StretchType", StretchMinimumMaximum);
        if (type == StretchNone) return source;
        if (type != StretchMinimumMaximum) fail(E_NOTIMPL, "There is no stretch of type " + std::to_string(type) + ".");
        const auto statistics = inputs.object<IRasterStatisticsArray>("Statistics");
        SourceShape shape = *source->shape();
        if (!statistics) inputs.noteDerivedSettings();
        std::vector<Span> from = statistics ? spansOf(statistics.get(), shape.bands.size()) : spansSeen(*source);
        for (SourceBand& band : shape.bands) band = {PT_F32, std::nullopt};
        return std::make_shared<StretchedSource>(std::move(shape), source, std::move(from),
                                                 Span{inputs.number("Minimum", 0.0), inputs.number("Maximum", 255.0)});
    }
};
REGISTER_CLASS(StretchFunction);

}  // namespace
}  // namespace vexa

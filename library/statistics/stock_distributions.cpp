// StockFrequencyDistributionHistogram: ready-made histograms for histogram matching. Their counts are fractions of 1.
// They are computed on demand, which is faster than copying stored tables.
#include "statistics/raster_histogram.h"

#include "platform/com/class_entry.h"
#include "platform/com/give.h"

#include <cmath>
#include <numbers>

namespace vexa {
namespace {

class StockFrequencyDistributionHistogram final
    : public Object<StockFrequencyDistributionHistogram, IStockFrequencyDistributionHistogram> {
public:
    static constexpr Guid clsid = classes::StockFrequencyDistributionHistogram;
    static constexpr auto className = "StockFrequencyDistributionHistogram";
    static constexpr bool perThread = true;

    HRESULT GetGaussianHistogram(int32_t bins, double mean, double deviation, IRasterHistogram** histogram) override {
        if (bins < 1) return E_INVALIDARG;
        if (!histogram) return E_POINTER;
        // The condition is negated as a whole so that NaN is rejected too, as each comparison with
        // it is false. A negative mean is accepted; the bins then hold only the upper side of the
        // curve.
        if (!(mean < bins && deviation < bins && deviation > 0)) return E_INVALIDARG;
        return of(bins, histogram, [&](double bin) {
            const double distance = bin - mean;
            // The density at the bin's index is its count. With mean 2 and deviation 1, bin 2 gets
            // 0.3989, and bins 1 and 3 get 0.2420 each.
            return std::exp(-distance * distance / (2 * deviation * deviation)) /
                   (std::sqrt(2 * std::numbers::pi) * deviation);
        });
    }
    HRESULT GetUniformHistogram(int32_t bins, IRasterHistogram** histogram) override {
        if (bins < 1) return E_INVALIDARG;
        if (!histogram) return E_POINTER;
        return of(bins, histogram, [&](double) { return 1.0 / bins; });
    }

private:
    // Calls `share` with the indexes 0 to `bins` - 1. Callers have to make sure that `bins` is at
    // least 1, because a negative number would become a huge size in the cast.
    template<class Share> HRESULT of(int32_t bins, IRasterHistogram** histogram, Share share) {
        return guarded([&] {
            std::vector<double> counts(static_cast<size_t>(bins));
            for (size_t i = 0; i < counts.size(); ++i) counts[i] = share(static_cast<double>(i));
            return give(histogram, newHistogram(counts));
        });
    }
};
REGISTER_CLASS(StockFrequencyDistributionHistogram);

}  // namespace
}  // namespace vexa

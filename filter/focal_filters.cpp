// Filters that replace each pixel by a statistic of its surroundings.
#include <vexa/focal_filters.h>

#include "filter/focal_statistics.h"
#include "platform/core/progress.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {
namespace {

template<class Lead>
struct FocalPart : BasicFilter, Lead {
    using Interfaces = Answers<BasicFilter, Lead>;
    FocalPart() { window = FilterWindow::centred(3, 3); }
    HRESULT SetSize(int32_t columns, int32_t rows) override {
        if (columns < 1 || rows < 1) return E_INVALIDARG;
        window = FilterWindow::centred(columns, rows);
        return S_OK;
    }
};

class FocalMeanFilter final : public Object<FocalMeanFilter, FocalPart<IFocalMeanFilter>> {
public:
    static constexpr Guid clsid = classes::FocalMeanFilter;
    static constexpr auto className = "FocalMeanFilter";

private:
    // What lies too near the edge for a whole window becomes invalid.
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type)) return;
        std::vector<uint8_t> bits(BitMask::bytesFor(plane.size()));
        const BitMask valid(bits.data(), plane.size());
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            focalStatistics<T>(view, window, FocalStatistic::mean, [&](const FocalRow<T>& row) {
                const size_t first = view.index(window.column, row.y + window.row);
                for (int32_t x = 0; x < row.count; ++x) {
                    if (!row.defined[x]) continue;
                    view.pixels[first + static_cast<size_t>(x)] = row.results[x];
                    valid.set(first + static_cast<size_t>(x));
                }
            });
        });
        plane.valid.copy(0, valid, 0, plane.size());
    }
};
REGISTER_CLASS(FocalMeanFilter);

class FocalStatisticsFilter final : public Object<FocalStatisticsFilter, FocalPart<IFocalStatisticsFilter2>> {
public:
    static constexpr Guid clsid = classes::FocalStatisticsFilter;
    static constexpr auto className = "FocalStatisticsFilter";

    HRESULT get_StatisticsType(vexaFocalStatistic* type) override { return give(type, type_); }
    HRESULT put_StatisticsType(vexaFocalStatistic type) override { return type_ = type, S_OK; }
    HRESULT get_FillNoDataOnly(VARIANT_BOOL* only) override { return give(only, fillOnly_); }
    HRESULT put_FillNoDataOnly(VARIANT_BOOL only) override { return fillOnly_ = only, S_OK; }

private:
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type) || type_ < FocalMinimum || type_ > FocalMinority) return;
        visitPlane(plane, [&](auto view) { type_ <= FocalStandardDeviation ? fill(view) : replace(plane, view); });
    }

    // The edge, and pixels with nothing valid around them, stay as they are.
    template<class T>
    void fill(const PlaneView<T>& view) {
        focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_), [&](const FocalRow<T>& row) {
            const size_t first = view.index(window.column, row.y + window.row);
            if (!fillOnly_ && !std::memchr(row.defined, 0, static_cast<size_t>(row.count))) {
                std::copy_n(row.results, row.count, view.pixels + first);
                view.valid.fill(first, static_cast<size_t>(row.count), true);
                return;
            }
            for (int32_t x = 0; x < row.count; ++x) {
                const size_t i = first + static_cast<size_t>(x);
                if (!row.defined[x] || (fillOnly_ && view.valid.isValid(i))) continue;
                view.pixels[i] = row.results[x];
                view.valid.set(i);
            }
        });
    }

    // A new plane in place of the old one, with nothing at its edge. Where two values are equally frequent the old one stays.
    template<class T>
    void replace(const Plane& plane, const PlaneView<T>& view) {
        const OwnedPlane fresh(plane.width, plane.height, plane.type);
        const PlaneView<T> result = fresh.plane().as<T>();
        std::fill_n(result.pixels, result.size(), T{});
        result.valid.clearAll();
        RasterStatusHelper status;
        focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_), [&](const FocalRow<T>& row) {
            status.FireSteps();  // a cancelled filter leaves the plane as it was
            const size_t first = view.index(window.column, row.y + window.row);
            for (int32_t x = 0; x < row.count; ++x) {
                const size_t i = first + static_cast<size_t>(x);
                const bool tie = !row.defined[x] && type_ != FocalMedian;
                if (!row.defined[x] && !tie) continue;
                result.pixels[i] = tie ? view.pixels[i] : row.results[x];
                result.valid.put(i, !tie || view.valid.isValid(i));
            }
        });
        copyPart(fresh.plane(), 0, 0, plane, 0, 0, plane.width, plane.height);
    }

    vexaFocalStatistic type_ = FocalMean;
    VARIANT_BOOL fillOnly_ = VARIANT_FALSE;
};
REGISTER_CLASS(FocalStatisticsFilter);

}  // namespace
}  // namespace vexa

// Filters that replace each pixel by a statistic of its surroundings.
#include <vexa/focal_filters.h>

#include "filter/focal_statistics.h"
#include "platform/core/progress.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/vectorized.h"

namespace vexa {
namespace {

// Puts the defined results into the plane, from pixel `first` on. `valid` has a 1 for each pixel that is valid there.
template <class T>
void put(const FocalRow<T>& row, const PlaneView<T>& plane, size_t first, std::vector<uint8_t>& valid,
         bool onlyHoles = false) {
    const auto count = static_cast<size_t>(row.count);
    const T* results = row.results;
    const uint8_t *defined = row.defined, kept = onlyHoles;
    T* pixels = plane.pixels + first;
    uint8_t* there = valid.data();
    vectorized([=] {
        for (size_t x = 0; x < count; ++x) {
            pixels[x] = defined[x] > (there[x] & kept) ? results[x] : pixels[x];
            there[x] |= defined[x];
        }
    });
    bytesToMask(there, count, plane.valid, first);
}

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
        std::vector<uint8_t> bits(BitMask::bytesFor(plane.size())), valid(static_cast<size_t>(plane.width));
        const BitMask results(bits.data(), plane.size());
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            const PlaneView<T> result{view.pixels, results, view.width, view.height};
            focalStatistics<T>(view, window, FocalStatistic::mean, [&](const FocalRow<T>& row) {
                std::fill(valid.begin(), valid.end(), uint8_t{0});
                put(row, result, view.index(window.column, row.y + window.row), valid);
            });
        });
        plane.valid.copy(0, results, 0, plane.size());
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
        std::vector<uint8_t> valid(static_cast<size_t>(view.width));
        const bool holes = !view.valid.allValid();
        if (fillOnly_ && !holes) return;
        focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_), [&](const FocalRow<T>& row) {
            const size_t first = view.index(window.column, row.y + window.row);
            if (!holes) {
                std::copy_n(row.results, row.count, view.pixels + first);
                return;
            }
            maskToBytes(view.valid, first, static_cast<size_t>(row.count), valid.data(), 1);
            put(row, view, first, valid, fillOnly_);
        });
    }

    // Nothing is left at the edge. Where two values are equally frequent the old one stays.
    template<class T>
    void replace(const Plane& plane, const PlaneView<T>& view) {
        const OwnedPlane before(plane.width, plane.height, plane.type);
        copyPart(plane, 0, 0, before.plane(), 0, 0, plane.width, plane.height);
        const bool holes = !view.valid.allValid();
        std::vector<uint8_t> valid(static_cast<size_t>(view.width));
        RasterStatusHelper status;
        try {
            focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_), [&](const FocalRow<T>& row) {
                status.FireSteps();
                const size_t first = view.index(window.column, row.y + window.row);
                const auto count = static_cast<size_t>(row.count);
                if (type_ != FocalMedian) {
                    maskToBytes(view.valid, first, count, valid.data(), 1);
                } else if (holes) {
                    std::fill_n(valid.begin(), count, uint8_t{0});
                    std::fill_n(view.pixels + first, count, T{});
                } else {
                    std::copy_n(row.results, count, view.pixels + first);
                    return;
                }
                put(row, view, first, valid);
            });
        } catch (...) {
            copyPart(before.plane(), 0, 0, plane, 0, 0, plane.width,
                     plane.height);  // a cancelled filter changes nothing
            throw;
        }
        clearEdge(view);
    }
    template<class T>
    void clearEdge(const PlaneView<T>& view) {
        const auto clear = [&](int32_t x, int32_t y, int32_t count) {
            std::fill_n(view.pixels + view.index(x, y), count, T{});
            view.valid.fill(view.index(x, y), static_cast<size_t>(count), false);
        };
        const int32_t columns = view.width - window.columns + 1, rows = view.height - window.rows + 1;
        for (int32_t y = 0; y < view.height; ++y)
            if (columns < 1 || y < window.row || y >= window.row + rows) {
                clear(0, y, view.width);
            } else {
                clear(0, y, window.column);
                clear(window.column + columns, y, view.width - window.column - columns);
            }
    }

    vexaFocalStatistic type_ = FocalMean;
    VARIANT_BOOL fillOnly_ = VARIANT_FALSE;
};
REGISTER_CLASS(FocalStatisticsFilter);

}  // namespace
}  // namespace vexa

// Filters that replace each pixel by a statistic of its neighbourhood.
#include <vexa/focal_filters.h>

#include "filter/focal_statistics.h"
#include "platform/core/progress.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/vectorized.h"

#include <atomic>
#include <memory>

namespace vexa {
namespace {

// Writes results into a plane and marks these pixels as valid.
template<class T> class ResultsInto {
public:
    ResultsInto(const PlaneView<T>& plane, const FilterWindow& window, bool onlyHoles = false)
        : plane_(plane), way_(plane.index(window.column, window.row)), onlyHoles_(onlyHoles) {}

    void operator()(const FocalRow<T>& row) {
        const size_t first = plane_.index(0, row.y), end = first + static_cast<size_t>(row.count);
        if (!row.resultMask) {
            std::copy_n(row.results, row.count, plane_.pixels + first + way_);
            return;
        }
        size_t i = first;
        for (int runs = 0; runs < 8 && !onlyHoles_; ++runs) {
            const size_t start = row.resultMask->nextValid(i, end);
            if (start == end) return;
            i = row.resultMask->nextInvalid(start, end);
            std::copy_n(row.results + (start - first), i - start, plane_.pixels + start + way_);
            plane_.mask.fill(start + way_, i - start, true);
        }
        putScattered(row.results + (i - first), *row.resultMask, i, end - i);
    }

private:
    // With many short runs of results, testing each pixel is faster than handling each run.
    void putScattered(const T* results, const BitMask& defined, size_t first, size_t count) {
        hasResult_.resize(count);
        isValid_.resize(count);
        maskToBytes(defined, first, count, hasResult_.data(), 1);
        maskToBytes(plane_.mask, first + way_, count, isValid_.data(), 1);
        vectorized([=, pixels = plane_.pixels + first + way_, found = hasResult_.data(), valid = isValid_.data(),
                    kept = static_cast<uint8_t>(onlyHoles_)] {
            for (size_t x = 0; x < count; ++x) {
                pixels[x] = found[x] > (valid[x] & kept) ? results[x] : pixels[x];
                valid[x] |= found[x];
            }
        });
        bytesToMask(isValid_.data(), count, plane_.mask, first + way_);
    }

    const PlaneView<T> plane_;
    const size_t way_;  // offset from a window's first pixel to the pixel that gets its result
    const bool onlyHoles_;
    std::vector<uint8_t> hasResult_, isValid_;
};

// Calls work(first, end) for each run of pixels whose window isn't completely inside the plane.
template<class Work> void forEachEdge(const Plane& plane, const FilterWindow& window, Work&& work) {
    const auto width = static_cast<size_t>(plane.width), positions = width - static_cast<size_t>(window.columns) + 1;
    size_t first = 0;
    for (int32_t y = window.row; window.fits(plane) && y <= plane.height - window.rows + window.row; ++y) {
        const size_t inner = static_cast<size_t>(y) * width + static_cast<size_t>(window.column);
        work(first, inner);
        first = inner + positions;
    }
    work(first, plane.size());
}

template<class Self, class Lead> struct FocalPart : FilterOf<Self>, Lead {
    using Interfaces = Answers<BasicFilter, Lead>;
    using FilterOf<Self>::window;
    FocalPart() { window = FilterWindow::centredOn(3, 3); }
    HRESULT SetSize(int32_t columns, int32_t rows) override {
        if (columns < 1 || rows < 1) return E_INVALIDARG;
        window = FilterWindow::centredOn(columns, rows);
        return this->changed();
    }
};

class FocalMeanFilter final : public Object<FocalMeanFilter, FocalPart<FocalMeanFilter, IFocalMeanFilter>> {
public:
    static constexpr Guid clsid = classes::FocalMeanFilter;
    static constexpr auto className = "FocalMeanFilter";

private:
    // Pixels whose window isn't completely inside the plane become NoData.
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type)) return;
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            focalStatistics<T>(view, window, FocalStatistic::mean, ResultsInto<T>(view, window));
        });
        forEachEdge(plane, window, [&](size_t first, size_t end) { plane.mask.fill(first, end - first, false); });
    }
};
REGISTER_CLASS(FocalMeanFilter);

class SparePlane {
public:
    SparePlane() = default;
    SparePlane(const SparePlane&) {}  // copies of a filter don't share the buffer
    ~SparePlane() { keep(nullptr); }
    std::unique_ptr<OwnedPlane> take() { return std::unique_ptr<OwnedPlane>(plane_.exchange(nullptr)); }
    void keep(std::unique_ptr<OwnedPlane> plane) { delete plane_.exchange(plane.release()); }

private:
    std::atomic<OwnedPlane*> plane_ = nullptr;
};

class FocalStatisticsFilter final
    : public Object<FocalStatisticsFilter, FocalPart<FocalStatisticsFilter, IFocalStatisticsFilter2>> {
public:
    static constexpr Guid clsid = classes::FocalStatisticsFilter;
    static constexpr auto className = "FocalStatisticsFilter";

    FILTER_SETTING(vexaFocalStatistic, StatisticsType, type_);
    FILTER_SETTING(VARIANT_BOOL, FillNoDataOnly, fillOnly_);

private:
    Kept keptMeaning() const override { return type_ == FocalStandardDeviation ? Kept::role : Kept::values; }
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type) || type_ < FocalMinimum || type_ > FocalMinority) return;
        visitPlane(plane, [&](auto view) { type_ <= FocalStandardDeviation ? fill(view) : replace(plane, view); });
    }

    // Pixels at the edge, and pixels without valid neighbours, keep their state.
    template<class T> void fill(const PlaneView<T>& view) {
        if (fillOnly_ && view.mask.allValid()) return;
        focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_), ResultsInto<T>(view, window, fillOnly_));
    }

    // Pixels at the edge become NoData. On a tie in majority or minority the old value is kept.
    template<class T> void replace(const Plane& plane, const PlaneView<T>& view) {
        std::unique_ptr<OwnedPlane> oldPlane = copyOf(plane);
        const auto clear = [&](size_t first, size_t end) {
            std::fill(view.pixels + first, view.pixels + end, T{});
            view.mask.fill(first, end - first, false);
        };
        ResultsInto<T> put(view, window);
        RasterStatusHelper status;
        try {
            focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_), [&](const FocalRow<T>& row) {
                status.FireSteps();
                const size_t first = view.index(window.column, row.y + window.row);
                if (type_ == FocalMedian && row.resultMask) clear(first, first + static_cast<size_t>(row.count));
                put(row);
            });
        } catch (...) {  // a cancelled filter leaves the plane unchanged
            copyPart(oldPlane->plane(), 0, 0, plane, 0, 0, plane.width, plane.height);
            throw;
        }
        forEachEdge(plane, window, clear);
        spare_.keep(std::move(oldPlane));
    }

    // A copy of the plane in the buffer of the last call. Blocks mostly have the same size, and allocating a large
    // buffer takes longer than the filter. If another thread is using the buffer, a new one is made.
    std::unique_ptr<OwnedPlane> copyOf(const Plane& plane) {
        std::unique_ptr<OwnedPlane> copy = spare_.take();
        const auto fits = [&](const Plane& last) {
            return last.width == plane.width && last.height == plane.height && last.type == plane.type;
        };
        if (!copy || !fits(copy->plane())) {
            copy.reset();
            copy = std::make_unique<OwnedPlane>(plane.width, plane.height, plane.type);
        }
        copyPart(plane, 0, 0, copy->plane(), 0, 0, plane.width, plane.height);
        return copy;
    }

    vexaFocalStatistic type_ = FocalMean;
    VARIANT_BOOL fillOnly_ = VARIANT_FALSE;
    SparePlane spare_;
};
REGISTER_CLASS(FocalStatisticsFilter);

}  // namespace
}  // namespace vexa

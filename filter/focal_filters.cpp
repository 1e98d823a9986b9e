// Filters that replace each pixel by a statistic of its surroundings.
#include <vexa/focal_filters.h>

#include "filter/focal_statistics.h"
#include "platform/core/progress.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {
namespace {

// Puts the results into the plane, which is valid there from now on.
template <class T>
void put(const FocalRow<T>& row, const PlaneView<T>& plane, const FilterWindow& window, bool onlyHoles = false) {
    // The windows of a row are told by their top row `row.y`, but a result belongs to the window's
    // centre, `window.row` rows further down and `window.column` columns to the right.
    const size_t first = plane.index(window.column, row.y + window.row), end = first + static_cast<size_t>(row.count);
    // Without a mask all results of the row count: they are copied whole, and the plane's mask is
    // not touched.
    if (!row.defined) {
        std::copy_n(row.results, row.count, plane.pixels + first);
        return;
    }
    // `defined` is indexed by the place where a window starts, the plane by its centre, and `way`
    // leads from one to the other. In a plane 10 wide, a centre at column 1 and row 1 makes it 1 *
    // 10 + 1 = 11, so bits 20 to 23 of `defined` belong to pixels 31 to 34.
    const size_t firstWindow = plane.index(0, row.y), way = first - firstWindow;
    const auto putDefined = [&](size_t from, size_t to) {
        row.defined->forEachRun(true, from - way, to - way, [&](size_t i, size_t stop) {
            std::copy_n(row.results + (i - firstWindow), stop - i, plane.pixels + i + way);
            plane.valid.fill(i + way, stop - i, true);
        });
    };
    // Only the runs that are still invalid are offered, so valid pixels keep their values.
    if (onlyHoles) plane.valid.forEachRun(false, first, end, putDefined);
    else putDefined(first, end);
}

// work(first, end) for each run of pixels that lie too near the edge for a whole window.
template<class Work>
void forEachEdge(const Plane& plane, const FilterWindow& window, Work&& work) {
    // A run joins the right edge of one row to the left edge of the next. For 10 x 5 pixels and a
    // 3 x 3 window with its centre at 1, 1 there are 8 positions, and the runs are 0-11, 19-21,
    // 29-31 and 39-50, ends excluded. A window of one column gives empty runs, which `work` must
    // bear.
    const auto width = static_cast<size_t>(plane.width), positions = width - static_cast<size_t>(window.columns) + 1;
    size_t first = 0;
    // Where the window doesn't fit, the loop is skipped and the whole plane is one run.
    // `positions` may have wrapped around then, but nothing uses it.
    for (int32_t y = window.row; window.fits(plane) && y <= plane.height - window.rows + window.row; ++y) {
        const size_t inner = static_cast<size_t>(y) * width + static_cast<size_t>(window.column);
        work(first, inner);
        first = inner + positions;
    }
    work(first, plane.size());
}

template<class Lead>
struct FocalPart : BasicFilter, Lead {
    using Interfaces = Answers<BasicFilter, Lead>;
    FocalPart() { window = FilterWindow::centred(3, 3); }
    HRESULT SetSize(int32_t columns, int32_t rows) override {
        // A refused size leaves the window as it was.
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
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            focalStatistics<T>(view, window, FocalStatistic::mean,
                               [&](const FocalRow<T>& row) { put(row, view, window); });
        });
        // Must come last: the windows of inner pixels reach into the edge and need its values to
        // be valid until then.
        forEachEdge(plane, window, [&](size_t first, size_t end) { plane.valid.fill(first, end - first, false); });
    }
};
REGISTER_CLASS(FocalMeanFilter);

class FocalStatisticsFilter final : public Object<FocalStatisticsFilter, FocalPart<IFocalStatisticsFilter2>> {
public:
    static constexpr Guid clsid = classes::FocalStatisticsFilter;
    static constexpr auto className = "FocalStatisticsFilter";

    HRESULT get_StatisticsType(vexaFocalStatistic* type) override { return give(type, type_); }
    // Takes any number. One outside the known range makes `filterPlane` leave the plane alone.
    HRESULT put_StatisticsType(vexaFocalStatistic type) override { return type_ = type, S_OK; }
    HRESULT get_FillNoDataOnly(VARIANT_BOOL* only) override { return give(only, fillOnly_); }
    HRESULT put_FillNoDataOnly(VARIANT_BOOL only) override { return fillOnly_ = only, S_OK; }

private:
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type) || type_ < FocalMinimum || type_ > FocalMinority) return;
        // The order of the enumeration decides here. Types behind FocalStandardDeviation go to
        // `replace`, which pays no heed to `fillOnly_`.
        visitPlane(plane, [&](auto view) { type_ <= FocalStandardDeviation ? fill(view) : replace(plane, view); });
    }

    // The edge, and pixels with nothing valid around them, stay as they are.
    template<class T>
    void fill(const PlaneView<T>& view) {
        if (fillOnly_ && view.valid.allValid()) return;
        focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_),
                           [&](const FocalRow<T>& row) { put(row, view, window, fillOnly_); });
    }

    // Nothing is left at the edge. Where two values are equally frequent the old one stays.
    template<class T>
    void replace(const Plane& plane, const PlaneView<T>& view) {
        // Results go into the plane row by row, so going back takes a full copy, made before the
        // first write. Whatever is thrown in the loop, not only by a cancellation, restores it and
        // is passed on.
        const OwnedPlane before(plane.width, plane.height, plane.type);
        copyPart(plane, 0, 0, before.plane(), 0, 0, plane.width, plane.height);
        const auto clear = [&](size_t first, size_t end) {
            std::fill(view.pixels + first, view.pixels + end, T{});
            view.valid.fill(first, end - first, false);
        };
        RasterStatusHelper status;
        try {
            focalStatistics<T>(view, window, static_cast<FocalStatistic>(type_), [&](const FocalRow<T>& row) {
                status.FireSteps();
                const size_t first = view.index(window.column, row.y + window.row);
                // A pixel without a median becomes zero and invalid, whereas the other types leave
                // it alone. This has to precede `put`, which makes the defined ones valid again.
                if (type_ == FocalMedian && row.defined) clear(first, first + static_cast<size_t>(row.count));
                put(row, view, window);
            });
        } catch (...) {
            copyPart(before.plane(), 0, 0, plane, 0, 0, plane.width,
                     plane.height);  // a cancelled filter changes nothing
            throw;
        }
        forEachEdge(plane, window, clear);
    }

    vexaFocalStatistic type_ = FocalMean;
    VARIANT_BOOL fillOnly_ = VARIANT_FALSE;
};
REGISTER_CLASS(FocalStatisticsFilter);

}  // namespace
}  // namespace vexa

// BackgroundFilter: turns the background at the edges into NoData. In each row and column, it removes pixels from both
// ends up to the first valid pixel with another value. The edges are those of the raster if the filter knows it, or
// else those of the block.
#include <vexa/focal_filters.h>

#include "filter/basic_filter.h"
#include "platform/com/variant.h"
#include "platform/raster_core/read_tiles.h"

#include <mutex>

namespace vexa {
namespace {

// For each row and column, the first and last pixel that isn't background.
struct Frame {
    std::vector<int32_t> left, right, top, bottom;

    Frame(int32_t columns, int32_t rows)
        : left(static_cast<size_t>(rows), columns),
          right(static_cast<size_t>(rows), -1),
          top(static_cast<size_t>(columns), rows),
          bottom(static_cast<size_t>(columns), -1) {}

    template<class T> void add(const PlaneView<T>& view, int32_t column, int32_t row, double value) {
        // For float planes, the background value is rounded to single precision, as the pixels are.
        const double background = std::is_same_v<T, float> ? static_cast<double>(static_cast<float>(value)) : value;
        const auto stops = [&](int32_t x, int32_t y) {
            return view.isValid(x, y) && static_cast<double>(view.at(x, y)) != background;
        };
        const auto widen = [](int32_t& first, int32_t& last, int32_t begin, int32_t count, auto&& stopsAt) {
            int32_t from = 0, to = count - 1;
            while (from <= to && !stopsAt(from)) ++from;
            if (from > to) return;
            while (!stopsAt(to)) --to;
            first = std::min(first, begin + from);
            last = std::max(last, begin + to);
        };
        for (int32_t y = 0; y < view.height; ++y)
            widen(left[static_cast<size_t>(row + y)], right[static_cast<size_t>(row + y)], column, view.width,
                  [&](int32_t x) { return stops(x, y); });
        for (int32_t x = 0; x < view.width; ++x)
            widen(top[static_cast<size_t>(column + x)], bottom[static_cast<size_t>(column + x)], row, view.height,
                  [&](int32_t y) { return stops(x, y); });
    }

    // Marks pixels outside of the frame as NoData. The block may extend beyond the raster, where nothing is valid
    // anyway.
    void clearOutside(const Plane& plane, int32_t column, int32_t row) const {
        const int32_t rows = static_cast<int32_t>(left.size()), columns = static_cast<int32_t>(top.size());
        for (int32_t y = std::max(-row, 0); y < std::min(plane.height, rows - row); ++y) {
            const int32_t line = row + y;
            const int32_t first = left[static_cast<size_t>(line)], last = right[static_cast<size_t>(line)];
            const size_t begin = static_cast<size_t>(y) * static_cast<size_t>(plane.width);
            for (int32_t x = std::max(-column, 0); x < std::min(plane.width, columns - column); ++x) {
                const auto post = static_cast<size_t>(column + x);
                if (column + x < first || column + x > last || line < top[post] || line > bottom[post])
                    plane.mask.clear(begin + static_cast<size_t>(x));
            }
        }
    }
};

// The whole raster is read before the first pixel is returned, because the frame depends on all of it.
class WithoutBackground final : public OpenOver {
public:
    WithoutBackground(OpenPixels source, double value) : OpenOver(std::move(source)), value_(value) {}

    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const override {
        const std::shared_ptr<const std::vector<Frame>> frames = this->frames();
        source_->readFrom(first, column, row, planes);
        for (const Plane& plane : planes)
            if (const auto band = static_cast<size_t>(first++ - 1); isReal(plane.type))
                frames->at(band).clearOutside(plane, static_cast<int32_t>(column), static_cast<int32_t>(row));
    }

private:
    std::shared_ptr<const std::vector<Frame>> frames() const {
        const std::lock_guard lock(mutex_);
        const uint64_t revision = source_->revision();
        if (frames_ && framesRevision_ == revision) return frames_;
        const auto shape = source_->shape();
        std::vector<Frame> newFrames(shape->bands.size(), Frame(shape->grid.columns, shape->grid.rows));
        readTiles(*source_, 4096, 256, [&](const CellWindow& tile, std::span<const Plane> planes) {
            for (size_t band = 0; band < planes.size(); ++band)
                if (isReal(planes[band].type))
                    visitPlane(planes[band], [&](auto view) {
                        newFrames[band].add(view, static_cast<int32_t>(tile.column), static_cast<int32_t>(tile.row),
                                            value_);
                    });
        });
        framesRevision_ = revision;
        return frames_ = std::make_shared<const std::vector<Frame>>(std::move(newFrames));
    }

    const double value_;
    mutable std::mutex mutex_;
    mutable std::shared_ptr<const std::vector<Frame>> frames_;  // one frame for each band
    mutable uint64_t framesRevision_ = 0;
};

class BackgroundFilter final : public Object<BackgroundFilter, BasicFilter, IBackgroundFilter> {
public:
    static constexpr Guid clsid = classes::BackgroundFilter;
    static constexpr auto className = "BackgroundFilter";

    HRESULT get_BackgroundValue(VARIANT* value) override { return give(value, value_); }
    HRESULT put_BackgroundValue(VARIANT value) override {
        return guarded([&] {
            Variant given(value);
            if (!given.empty() && !given.isNumber()) fail(E_INVALIDARG, "The background isn't a number.");
            value_ = std::move(given);
            changed();
        });
    }
    OpenPixels Over(const OpenPixels& source, rstResamplingTypes) override {
        return value_.empty() ? source : std::make_shared<WithoutBackground>(source, value_.as<double>());
    }

private:
    std::optional<HRESULT> resultIfIdle(int32_t, rstPixelType) override {
        return value_.empty() ? std::optional(S_FALSE) : std::nullopt;
    }
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type)) return;
        Frame frame(plane.width, plane.height);
        visitPlane(plane, [&](auto view) { frame.add(view, 0, 0, value_.as<double>()); });
        frame.clearOutside(plane, 0, 0);
    }

    Variant value_;
};
REGISTER_CLASS(BackgroundFilter);

}  // namespace
}  // namespace vexa

// Takes the background away that lies at the edges: along each row and column, from both ends up to the first valid pixel
// of another value. The edges are those of the raster where the filter is told of it; of a block that comes alone, its own.
#include <vexa/focal_filters.h>

#include "filter/basic_filter.h"
#include "platform/com/variant.h"

#include <mutex>

namespace vexa {
namespace {

// Where the first and the last pixel of each row and column lies that isn't background.
struct Frame {
    std::vector<int32_t> left, right, top, bottom;

    Frame(int32_t columns, int32_t rows)
        : left(static_cast<size_t>(rows), columns),
          right(static_cast<size_t>(rows), -1),
          top(static_cast<size_t>(columns), rows),
          bottom(static_cast<size_t>(columns), -1) {}

    template<class T> void add(const PlaneView<T>& view, int32_t column, int32_t row, double value) {
        // A 32-bit plane holds the background with as many digits as it has.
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

    // A block may reach beyond the raster, where nothing is valid.
    void clearOutside(const Plane& plane, int32_t column, int32_t row) const {
        const int32_t rows = static_cast<int32_t>(left.size()), columns = static_cast<int32_t>(top.size());
        for (int32_t y = std::max(-row, 0); y < std::min(plane.height, rows - row); ++y) {
            const int32_t line = row + y;
            const int32_t first = left[static_cast<size_t>(line)], last = right[static_cast<size_t>(line)];
            const size_t begin = static_cast<size_t>(y) * static_cast<size_t>(plane.width);
            for (int32_t x = std::max(-column, 0); x < std::min(plane.width, columns - column); ++x) {
                const auto post = static_cast<size_t>(column + x);
                if (column + x < first || column + x > last || line < top[post] || line > bottom[post])
                    plane.valid.clear(begin + static_cast<size_t>(x));
            }
        }
    }
};

class BackgroundFilter final : public Object<BackgroundFilter, BasicFilter, IBackgroundFilter> {
public:
    static constexpr Guid clsid = classes::BackgroundFilter;
    static constexpr auto className = "BackgroundFilter";

    HRESULT get_BackgroundValue(VARIANT* value) override { return give(value, value_); }
    HRESULT put_BackgroundValue(VARIANT value) override {
        return guarded([&] {
            Variant given(value);
            if (!given.empty() && !given.isNumber()) fail(E_INVALIDARG, "The background is a number.");
            const std::lock_guard lock(mutex_);
            value_ = std::move(given);
            known_.clear();
        });
    }
    HRESULT FilterAt(const BlockPlace& place, IPixelBlock* block) override {
        if (value_.empty() || !place.readBefore) return Filter(block);
        return guarded([&] {
            const std::shared_ptr<const Raster> raster = framesOf(place, shapeOf(block));
            size_t band = 0;
            for (const Plane& plane : planesOf(block))
                if (isReal(plane.type)) raster->frames.at(band++).clearOutside(plane, place.column, place.row);
        });
    }

private:
    HRESULT filterBlock(IPixelBlock* block) override {
        return value_.empty() ? S_FALSE : BasicFilter::filterBlock(block);
    }

    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type)) return;
        Frame frame(plane.width, plane.height);
        visitPlane(plane, [&](auto view) { frame.add(view, 0, 0, value_.as<double>()); });
        frame.clearOutside(plane, 0, 0);
    }

    // All of a raster has to be seen before the first of its blocks is ready.
    struct Raster {
        std::weak_ptr<const void> pixels;
        uint64_t revision = 0;
        rstPixelType type = PT_U8;
        std::vector<Frame> frames;  // one for each band
    };
    std::shared_ptr<const Raster> framesOf(const BlockPlace& place, const BlockShape& shape) {
        // The filter may stand twice in a chain; then it is asked for what it makes of the raster while it looks at it.
        const std::lock_guard lock(mutex_);
        std::erase_if(known_, [](const auto& raster) { return raster->pixels.expired(); });
        for (const auto& raster : known_)
            if (!raster->pixels.owner_before(place.pixels) && !place.pixels.owner_before(raster->pixels) &&
                raster->revision == place.revision && raster->type == shape.type)
                return raster;
        const int32_t columns = place.raster.columns, rows = place.raster.rows;
        Raster fresh{place.pixels, place.revision, shape.type, {}};
        fresh.frames.assign(static_cast<size_t>(shape.planes), Frame(columns, rows));
        forEachTile(columns, rows, 4096, 256, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
            const Ref<IPixelBlock> tile = newPixelBlock({shape.planes, width, height, shape.type});
            place.readBefore(x, y, tile.get());
            size_t band = 0;
            for (const Plane& plane : planesOf(tile.get()))
                if (isReal(plane.type))
                    visitPlane(plane, [&](auto view) { fresh.frames[band++].add(view, x, y, value_.as<double>()); });
        });
        return known_.emplace_back(std::make_shared<const Raster>(std::move(fresh)));
    }

    std::recursive_mutex mutex_;
    std::vector<std::shared_ptr<const Raster>> known_;
    Variant value_;
};
REGISTER_CLASS(BackgroundFilter);

}  // namespace
}  // namespace vexa

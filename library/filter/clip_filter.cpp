// Keeps what lies inside of polygons, or outside: every other pixel becomes invalid and 0.
#include <vexa/focal_filters.h>

#include "filter/basic_filter.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/polygon_rasterizer.h"

#include <cmath>
#include <memory>
#include <mutex>

namespace vexa {
namespace {

class ClipFilter final : public Object<ClipFilter, BasicFilter, IPixelFilter2, IClipFilter2> {
public:
    static constexpr Guid clsid = classes::ClipFilter;
    static constexpr auto className = "ClipFilter";

    HRESULT Add(IUnknown* geometry) override {
        if (!geometry) return E_INVALIDARG;
        return guarded([&] {
            const auto shape = queryAs<IGeometry>(geometry);
            const Shape area = shape ? shapeOf(shape.get()) : Shape();
            if (!shape || (area.kind != ShapeKind::polygon && !queryAs<IGeometryCollection>(geometry)))
                fail(E_INVALIDARG, "Rasters are clipped to areas.");
            const std::lock_guard lock(mutex_);
            shapes_.push_back(copyOf(shape));  // hosts go on with theirs
            prepared_.reset();
            next_ = {};
        });
    }
    HRESULT Clear() override {
        const std::lock_guard lock(mutex_);
        return shapes_.clear(), prepared_.reset(), S_OK;
    }
    HRESULT get_ClipType(int32_t* type) override { return give(type, outside_ ? 2 : 1); }
    HRESULT put_ClipType(int32_t type) override {
        return type == 1 || type == 2 ? (outside_ = type == 2, S_OK) : E_INVALIDARG;
    }

    HRESULT PrepareRaster(int32_t columns, int32_t rows, IEnvelope* extent) override {
        if (!extent || columns < 1 || rows < 1) return E_INVALIDARG;
        return guarded([&] {
            Ref<ISpatialReference> reference;
            check(extent->get_SpatialReference(reference.out()));
            next_ = {.raster = GridGeometry::divided(boxOf(extent), columns, rows),
                     .reference = systemOf(reference.get())};
            areasIn(next_);
        });
    }
    HRESULT PrepareBlock(IPnt* topLeft, int32_t, int32_t) override {
        if (!topLeft) return E_INVALIDARG;
        if (next_.raster.columns == 0) return E_FAIL;
        return guarded([&] {
            const auto [x, y] = coordsOf(topLeft);
            next_.column = static_cast<int32_t>(std::floor(x + 0.5));
            next_.row = static_cast<int32_t>(std::floor(y + 0.5));
        });
    }
    HRESULT FilterAt(const BlockPlace& place, IPixelBlock* block) override {
        return guarded([&] { clip(place, block); });
    }

private:
    // The areas as they lie in a raster's map.
    struct Areas {
        SpatialReference reference;
        std::vector<Shape> shapes;
    };

    HRESULT filterBlock(IPixelBlock* block) override {
        if (next_.raster.columns == 0) fail(E_FAIL, "The filter doesn't know where the block lies.");
        clip(next_, block);
        return S_OK;
    }

    std::shared_ptr<const Areas> areasIn(const BlockPlace& place) {
        const std::lock_guard lock(mutex_);
        if (prepared_ && prepared_->reference == place.reference) return prepared_;
        Areas areas{place.reference, {}};
        const Ref<ISpatialReference> reference = newReference(place.reference);
        for (const auto& shape : shapes_) areas.shapes.push_back(shapeIn(shape.get(), reference.get()));
        return prepared_ = std::make_shared<const Areas>(std::move(areas));
    }

    void clip(const BlockPlace& place, IPixelBlock* block) {
        const std::shared_ptr<const Areas> areas = areasIn(place);
        const BlockShape shape = shapeOf(block);
        const size_t count = static_cast<size_t>(shape.width) * static_cast<size_t>(shape.height);
        std::vector<uint8_t> bits(BitMask::bytesFor(count));
        const BitMask kept(bits.data(), count);
        if (outside_) kept.setAll();
        // Blocks may begin above and left of the raster, when filters after this one look around.
        const CellWindow window{place.column, place.row, shape.width, shape.height};
        for (const Shape& area : areas->shapes) {
            PolygonRasterizer cells(place.raster, window);  // each has its own: where two areas overlap is no hole
            cells.add(area);
            for (PolygonRasterizer::Run run; cells.next(run);) {
                const int32_t first = std::max(run.first - place.column, 0),
                              last = std::min(run.last - place.column, shape.width - 1), y = run.row - place.row;
                if (first <= last && y >= 0 && y < shape.height)
                    kept.fill(static_cast<size_t>(y) * static_cast<size_t>(shape.width) + static_cast<size_t>(first),
                              static_cast<size_t>(last - first + 1), !outside_);
            }
        }
        for (const Plane& plane : planesOf(block)) {
            plane.valid.keepCommon(kept);
            if (isReal(plane.type)) fillInvalid(plane, 0);
        }
    }

    std::mutex mutex_;
    std::vector<Ref<IGeometry>> shapes_;
    std::shared_ptr<const Areas> prepared_;
    bool outside_ = false;
    BlockPlace next_;  // for hosts, who tell it before they filter
};
REGISTER_CLASS(ClipFilter);

}  // namespace
}  // namespace vexa

// Keeps what lies inside of polygons, or outside: every other pixel becomes invalid and 0.
#include <vexa/focal_filters.h>

#include "filter/basic_filter.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/polygon_rasterizer.h"

#include <cmath>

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
            shapes_.push_back(copyOf(shape));  // hosts go on with theirs
            areas_.clear();
        });
    }
    HRESULT Clear() override { return shapes_.clear(), areas_.clear(), S_OK; }
    HRESULT get_ClipType(int32_t* type) override { return give(type, outside_ ? 2 : 1); }
    HRESULT put_ClipType(int32_t type) override {
        return type == 1 || type == 2 ? (outside_ = type == 2, S_OK) : E_INVALIDARG;
    }

    HRESULT PrepareRaster(int32_t columns, int32_t rows, IEnvelope* extent) override {
        if (!extent || columns < 1 || rows < 1) return E_INVALIDARG;
        return guarded([&] {
            const GridGeometry grid = GridGeometry::divided(boxOf(extent), columns, rows);
            Ref<ISpatialReference> reference;
            check(extent->get_SpatialReference(reference.out()));
            const SpatialReference system = systemOf(reference.get());
            // Rasters that share this filter say before each block which of them it is.
            if (grid == grid_ && system == system_ && areas_.size() == shapes_.size()) return;
            grid_ = grid, system_ = system;
            areas_.clear();
            for (const auto& shape : shapes_) areas_.push_back(shapeIn(shape.get(), reference.get()));
        });
    }
    HRESULT PrepareBlock(IPnt* topLeft, int32_t, int32_t) override {
        if (!topLeft) return E_INVALIDARG;
        if (grid_.columns == 0) return E_FAIL;
        return guarded([&] {
            const auto [x, y] = coordsOf(topLeft);
            column_ = static_cast<int32_t>(std::floor(x + 0.5)), row_ = static_cast<int32_t>(std::floor(y + 0.5));
        });
    }

private:
    HRESULT filterBlock(IPixelBlock* block) override {
        // Chains don't hand on that the areas couldn't be brought to the raster: without them all would be cut away.
        if (grid_.columns == 0 || areas_.size() != shapes_.size())
            fail(E_FAIL, "The filter doesn't know where the block lies.");
        const BlockShape shape = shapeOf(block);
        const size_t count = static_cast<size_t>(shape.width) * static_cast<size_t>(shape.height);
        std::vector<uint8_t> bits(BitMask::bytesFor(count));
        const BitMask kept(bits.data(), count);
        if (outside_) kept.setAll();
        // Blocks may begin above and left of the raster, when filters after this one look around.
        const CellGrid grid{grid_.left, grid_.top, grid_.cellWidth, grid_.cellHeight,
                            column_,    row_,      shape.width,     shape.height};
        for (const Shape& area : areas_) {
            PolygonRasterizer cells(grid);  // each has its own: where two areas overlap is no hole
            cells.add(area);
            for (PolygonRasterizer::Run run; cells.next(run);) {
                const int32_t first = std::max(run.first - column_, 0),
                              last = std::min(run.last - column_, shape.width - 1), y = run.row - row_;
                if (first <= last && y >= 0 && y < shape.height)
                    kept.fill(static_cast<size_t>(y) * static_cast<size_t>(shape.width) + static_cast<size_t>(first),
                              static_cast<size_t>(last - first + 1), !outside_);
            }
        }
        for (const Plane& plane : planesOf(block)) {
            plane.valid.keepCommon(kept);
            if (isReal(plane.type)) fillInvalid(plane, 0);
        }
        return S_OK;
    }

    std::vector<Ref<IGeometry>> shapes_;
    std::vector<Shape> areas_;  // the same in the reference of the raster
    bool outside_ = false;
    GridGeometry grid_;  // of the raster, in this reference
    SpatialReference system_;
    int32_t column_ = 0, row_ = 0;
};
REGISTER_CLASS(ClipFilter);

}  // namespace
}  // namespace vexa

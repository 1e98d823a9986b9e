// ClipFilter: keeps pixels inside or outside of polygons. All others become NoData with the value 0.
#include <vexa/focal_filters.h>

#include "filter/basic_filter.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/polygon_rasterizer.h"

#include <cmath>
#include <optional>

namespace vexa {
namespace {

// The polygons, in the map coordinates of a raster.
struct Clipping {
    GridGeometry raster;
    std::vector<Shape> areas;
    bool keepsOutside;

    // `cells` may begin above and to the left of the raster, if later filters need a margin.
    void operator()(const CellWindow& cells, std::span<const Plane> planes) const {
        const auto width = static_cast<int32_t>(cells.columns), height = static_cast<int32_t>(cells.rows);
        const size_t count = static_cast<size_t>(width) * static_cast<size_t>(height);
        std::vector<uint8_t> bits(BitMask::bytesFor(count));
        const BitMask keptPixels(bits.data(), count);
        // The bits start at 0, so nothing is kept until a polygon sets it; if the outside is kept,
        // all bits start set and polygons clear them. Without polygons, the first case keeps no
        // pixel and the second keeps all.
        if (keepsOutside) keptPixels.setAll();
        for (const Shape& area : areas) {
            // One rasterizer for each polygon, because overlapping polygons in one would cancel out.
            PolygonRasterizer runs(raster, cells);
            runs.add(area);
            for (PolygonRasterizer::Run run; runs.nextRun(run);) {
                // Turns raster columns into columns of the block and cuts them to its width. If
                // the cells start at column -2 and row -1 and are 10 columns wide, a run over
                // columns 3 to 20 in row 4 becomes 5 to 9 in row 5, which is 5 bits from index 55.
                const int64_t first = std::max<int64_t>(run.firstColumn - cells.column, 0),
                              last = std::min<int64_t>(run.lastColumn - cells.column, width - 1),
                              y = run.row - cells.row;
                if (first <= last && y >= 0 && y < height)
                    keptPixels.fill(static_cast<size_t>(y * width + first), static_cast<size_t>(last - first + 1),
                                    !keepsOutside);
            }
        }
        for (const Plane& plane : planes) {
            plane.mask.keepCommon(keptPixels);
            if (isReal(plane.type)) fillInvalid(plane, 0);
        }
    }
};

// Works in two ways. A host that filters blocks calls PrepareRaster, then PrepareBlock for the
// position, then Filter; these share nextClipping_ and block_. Over needs none of these calls, as
// it builds a Clipping of its own from the grid and reference of the source.
class ClipFilter final : public Object<ClipFilter, BasicFilter, IPixelFilter2, IClipFilter2> {
public:
    static constexpr Guid clsid = classes::ClipFilter;
    static constexpr auto className = "ClipFilter";

    HRESULT Add(IUnknown* geometry) override {
        if (!geometry) return E_INVALIDARG;
        return guarded([&] {
            const auto shape = queryAs<IGeometry>(geometry);
            // An object that also has points is taken as one shape and isn't split into its
            // members.
            const auto bag = queryAs<IPointCollection>(geometry) ? nullptr : queryAs<IGeometryCollection>(geometry);
            if (bag) {  // members of a bag that aren't polygons are ignored
                int32_t count = 0;
                check(bag->get_GeometryCount(&count));
                for (int32_t i = 0; i < count; ++i) {
                    Ref<IGeometry> one;
                    check(bag->get_Geometry(i, one.out()));
                    // Nested bags are walked the same way. The result is dropped, so a member that
                    // is refused doesn't stop the rest, and a bag can succeed without adding
                    // anything.
                    Add(one.get());
                }
                return;
            }
            Shape area = shape ? shapeOf(shape.get()) : Shape();
            if (isRing(area)) area.kind = ShapeKind::polygon;
            if (area.kind != ShapeKind::polygon) fail(E_INVALIDARG, "The shape to clip the raster to has no area.");
            Ref<ISpatialReference> reference;
            check(shape->get_SpatialReference(reference.out()));
            shapes_.push_back(newGeometry(area, reference.get()));  // a copy, because hosts may change theirs
            // The prepared areas lack the new shape, so the host has to call PrepareRaster again;
            // until then, PrepareBlock and Filter fail.
            nextClipping_.reset();
            changed();
        });
    }
    HRESULT Clear() override {
        // Unlike Add, this keeps the prepared raster, because its grid still holds and only the
        // areas go.
        if (nextClipping_) nextClipping_->areas.clear();
        return shapes_.clear(), changed();
    }
    HRESULT get_ClipType(int32_t* type) override { return give(type, keepsOutside_ ? 2 : 1); }
    HRESULT put_ClipType(int32_t type) override {
        // Other types are refused before the setting or the revision changes.
        return type == 1 || type == 2 ? (keepsOutside_ = type == 2, changed()) : E_INVALIDARG;
    }

    HRESULT PrepareRaster(int32_t columns, int32_t rows, IEnvelope* extent) override {
        if (!extent || columns < 1 || rows < 1) return E_INVALIDARG;
        return guarded([&] {
            Ref<ISpatialReference> reference;
            check(extent->get_SpatialReference(reference.out()));
            // Brings the polygons into the raster's reference once, so that each block only needs
            // rasterizing.
            nextClipping_ = clippingIn(GridGeometry::divided(boxOf(extent), columns, rows), reference.get());
        });
    }
    HRESULT PrepareBlock(IPnt* topLeft, int32_t, int32_t) override {
        if (!topLeft) return E_INVALIDARG;
        if (!nextClipping_) return E_FAIL;
        return guarded([&] {
            const auto [x, y] = coordsOf(topLeft);
            // Rounds halves upwards on both sides of zero: 2.5 becomes 3 and -2.5 becomes -2,
            // where llround alone would give -3. The size stays 0, because filterBlock takes it
            // from the block itself.
            block_ = {std::llround(std::floor(x + 0.5)), std::llround(std::floor(y + 0.5)), 0, 0};
        });
    }
    OpenPixels Over(const OpenPixels& source, rstResamplingTypes) override {
        const auto shape = source->shape();
        // The lambda owns the polygons and the clip type as they are now, so later changes to the
        // filter don't reach a source that was already returned.
        return changedBy(
            [clipping = clippingIn(shape->grid, newReference(shape->reference).get())](
                int32_t, const CellWindow& cells, std::span<const Plane> planes) { clipping(cells, planes); },
            source);
    }

private:
    // Each part has to end where it starts and have at least 4 points, as a triangle has with its
    // first corner repeated. An empty line is refused first, because a loop over no parts would
    // accept it.
    static bool isRing(const Shape& line) {
        if (line.kind != ShapeKind::line || line.isEmpty()) return false;
        for (size_t i = 0; i < line.partCount(); ++i)
            if (line.part(i).size() < 4 || line.part(i).front() != line.part(i).back()) return false;
        return true;
    }
    Clipping clippingIn(const GridGeometry& raster, ISpatialReference* reference) const {
        Clipping clipping{raster, {}, keepsOutside_};
        for (const auto& shape : shapes_) clipping.areas.push_back(shapeIn(shape.get(), reference));
        return clipping;
    }
    // Replaces the loop over single planes, so that the polygons are rasterized once for all
    // bands.
    HRESULT filterBlock(IPixelBlock* block) override {
        if (!nextClipping_) fail(E_FAIL, "The filter doesn't know where the block lies.");
        const BlockShape size = shapeOf(block);
        // put_ClipType doesn't touch the prepared clipping, so the latest setting is copied here.
        nextClipping_->keepsOutside = keepsOutside_;
        (*nextClipping_)({block_.column, block_.row, size.width, size.height}, planesOf(block));
        return S_OK;
    }

    // Kept with their own spatial reference, from which clippingIn converts them anew for each
    // raster.
    std::vector<Ref<IGeometry>> shapes_;
    bool keepsOutside_ = false;
    std::optional<Clipping> nextClipping_;  // set by the host before it calls the filter
    // Only the position is used.
    CellWindow block_;
};
REGISTER_CLASS(ClipFilter);

}  // namespace
}  // namespace vexa

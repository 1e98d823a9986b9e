// A mosaic operator that feathers each raster into those before it.
#include <vexa/mosaic_raster.h>

#include "mosaic/overlap.h"
#include "mosaic/seams.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {
namespace {

// For each source, the caller sets the plane, calls BeginSource and then combines pixels one at a
// time. BeginSource leaves the place, the size and the weights that blend reads. Plane 0 of a
// source has to come before its other planes, since they reuse its weights.
class BlendMosaicker final
    : public Object<BlendMosaicker, IBlendMosaicker, IMosaicOperator, IMosaicOperator2, IMosaicOperator3> {
public:
    static constexpr Guid clsid = classes::BlendMosaicker;
    static constexpr auto className = "BlendMosaicker";

    // IBlendMosaicker
    HRESULT SetFootprint(int32_t width, int32_t height, IEnvelope* area, IGeometry* footprint) override {
        return guarded([&] {
            // The old footprint goes first, so that a call that fails or returns S_FALSE leaves
            // none behind, and BeginSource then takes the weights from the seams.
            footprint_.clear();
            if (zone_ < 1) return S_FALSE;
            const Box2 box = boxOf(area);
            const Shape shape = footprint ? shapeOf(footprint) : Shape();
            // Written as a negated comparison, the test also refuses extents that are NaN. A
            // missing footprint leaves an empty shape, which is refused as well.
            if (width < 1 || height < 1 || !(box.width() > 0 && box.height() > 0) || shape.kind != ShapeKind::polygon)
                fail(E_INVALIDARG, "The footprint is no polygon with an area.");
            footprint_ =
                footprintWeights(shape, GridGeometry::divided(box, width, height), {0, 0, width, height}, zone());
            return S_OK;
        });
    }
    PROPERTY(int32_t, BlendWidth, zone_);
    PROPERTY(int32_t, Value, value_);

    // IMosaicOperator
    HRESULT get_Properties(IPropertySet** properties) override {
        if (!properties) return E_POINTER;
        return guarded([&] {
            const Ref<IPropertySet> all = newPropertySet();
            check(all->SetProperty(Bstr("BlendingZone"), Variant(zone_)));
            return give(properties, all);
        });
    }
    HRESULT put_Properties(IPropertySet* properties) override {
        return guarded([&] {
            const auto zone = properties ? findProperty(properties, "BlendingZone") : std::nullopt;
            if (!zone) fail(E_INVALIDARG, "The blending zone is missing.");
            zone_ = zone->as<int32_t>();
        });
    }
    // The footprint for the next source is kept, so it may be set before Init.
    HRESULT Init(int32_t, int32_t, int32_t) override { return weights_.clear(), S_OK; }
    HRESULT put_Plane(int32_t plane) override { return plane_ = plane, S_OK; }
    HRESULT BeginSource(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* destination) override {
        if (!source || !destination) return E_INVALIDARG;
        return guarded([&] {
            const Plane image = planeOf(source, 0);
            x_ = x;
            y_ = y;
            width_ = image.width;
            height_ = image.height;
            if (plane_ != 0) return;  // the weights are computed for the first plane and used for all
            // The footprint serves one source and is then used up. If none was set, or its size
            // differs from that of the image, the seams with the mosaic so far give the weights.
            weights_ = std::exchange(footprint_, {});
            if (weights_.size() != image.size()) weights_ = seamWeights(image, planeOf(destination, 0), x, y, zone());
        });
    }
    HRESULT Combine(int32_t x, int32_t y, int32_t value, int32_t* pixel) override { return blend(x, y, value, pixel); }
    HRESULT CombineDouble(int32_t x, int32_t y, double value, double* pixel) override {
        return blend(x, y, value, pixel);
    }

private:
    // A zone of 0 or less becomes 0.001, so that its width stays positive.
    BlendZone zone() const { return {std::max<double>(zone_, 1e-3), std::max<double>(zone_, 1e-3)}; }
    // Changes the pixel in the mosaic; it stays as it is if the image has no seam.
    template<class T> HRESULT blend(int32_t x, int32_t y, T value, T* pixel) {
        if (!pixel) return E_POINTER;
        // From here on, the position counts from the corner of the source. With a corner at x =
        // 100 and a width of 50, columns 100 to 149 are accepted.
        x -= x_;
        y -= y_;
        if (x < 0 || y < 0 || x >= width_ || y >= height_) return E_INVALIDARG;
        // The weights lie row by row: with a width of 50, column 3 of row 2 has index 2 * 50 + 3 =
        // 103.
        if (!weights_.empty())
            *pixel = blended(*pixel, value,
                             weights_[static_cast<size_t>(y) * static_cast<size_t>(width_) + static_cast<size_t>(x)]);
        return S_OK;
    }

    std::vector<double> weights_, footprint_;  // of the current source; of the next one
    int32_t zone_ = 10, value_ = 1, plane_ = 0;
    int32_t x_ = 0, y_ = 0, width_ = 0, height_ = 0;
};
REGISTER_CLASS(BlendMosaicker);

}  // namespace
}  // namespace vexa

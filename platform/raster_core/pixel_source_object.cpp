/*
 * Turns a band or raster object into a range of bands that can be read by area. An object that
 * implements IPixelSource hands over its own source; another one is wrapped in an adapter. The
 * adapter asks for grid, reference, pixel type and NoData once, when it is made, and afterwards
 * answers each read through a temporary block whose planes are converted to the caller's types.
 */
#include "platform/raster_core/pixel_source_object.h"

#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/raster_grid.h"

#include <vexa/raster_dataset.h>

#include <mutex>

namespace vexa {
namespace {

// Reads a band or a raster of a host, which only gives whole cells and supports one thread at a time.
class ForeignSource final : public CellSource {
public:
    explicit ForeignSource(IUnknown* object) : band_(queryAs<IRawPixels>(object)), raster_(queryAs<IRaster>(object)) {
        const auto properties = queryAs<IRasterProps>(object);
        if ((!band_ && !raster_) || !properties) fail(E_FAIL, "This object doesn't give its pixels.");
        int32_t bands = 1;
        Ref<ISpatialReference> reference;
        rstPixelType type = PT_U8;
        Variant noData;
        check(properties->get_SpatialReference(reference.out()));
        check(properties->get_PixelType(&type));
        check(properties->get_NoDataValue(noData.out()));
        // A band keeps the count of 1, even if its object also offers IRasterImpl.
        if (const auto more = queryAs<IRasterImpl>(object); more && !band_) check(more->get_BandCount(&bands));
        SourceShape shape{gridOf(object), systemOf(reference.get()), {}};
        // The type is asked once for the whole object, so all bands share it, while NoData is
        // looked up by an index from 0.
        for (int32_t i = 0; i < bands; ++i) shape.bands.push_back({type, noDataOf(noData, i)});
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    bool isSerial() const override { return raster_ && !band_; }  // a host's raster may have filters that accumulate

private:
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override {
        const auto count = static_cast<int32_t>(shape_->bands.size());
        // Needs at least one plane, since the first gives the block its size and type. The block
        // has room for all bands, so `firstBand` 2 fills planes[0] from its plane 1.
        const Ref<IPixelBlock> block = newPixelBlock({count, planes[0].width, planes[0].height, planes[0].type});
        const Ref<IPnt> corner = newPnt(static_cast<double>(window.column), static_cast<double>(window.row));
        {
            // Only the host's Read needs the lock. The block belongs to this call, so threads can
            // convert their pixels side by side.
            const std::lock_guard lock(mutex_);
            check(band_ ? band_->Read(corner.get(), block.get()) : raster_->Read(corner.get(), block.get()));
        }
        const std::vector<Plane> read = planesOf(block.get());
        for (size_t i = 0; i < planes.size(); ++i)
            convertPlane(read.at(static_cast<size_t>(firstBand - 1) + i), planes[i]);
    }

    const Ref<IRawPixels> band_;
    const Ref<IRaster> raster_;
    std::shared_ptr<const SourceShape> shape_;
    mutable std::mutex mutex_;
};

}  // namespace

SourceShape SourceBands::shape() const {
    SourceShape shape = *source->shape();
    // Bands count from 1: `firstBand` 2 and `count` 3 keep the elements 1 to 3.
    shape.bands = {shape.bands.begin() + (firstBand - 1), shape.bands.begin() + (firstBand - 1 + count)};
    return shape;
}

SourceBands pixelsOf(IUnknown* bandOrRaster) {
    SourceBands bands;
    if (const auto own = queryAs<IPixelSource>(bandOrRaster)) {
        check(own->GetPixelSource(&bands));
        return bands;
    }
    bands.source = std::make_shared<ForeignSource>(bandOrRaster);
    bands.count = static_cast<int32_t>(bands.source->shape()->bands.size());
    return bands;
}

}  // namespace vexa

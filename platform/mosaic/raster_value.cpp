// The value of the raster field in the rows of a catalog.
#include <vexa/empty_raster.h>
#include <vexa/mosaic.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/tables/raster_field.h"

namespace vexa {
namespace {

// A raster whose pixels are yet to be written.
class NoPixels final : public PixelSource {
public:
    explicit NoPixels(SourceShape shape) : shape_(std::make_shared<const SourceShape>(std::move(shape))) {}
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }

private:
    void readInside(int32_t, const CellArea&, std::span<const Plane> planes, Resampling) const override {
        for (const Plane& plane : planes) clearPlane(plane);
    }
    const std::shared_ptr<const SourceShape> shape_;
};

// Turns what a loader tells into a pixel source. Without a pixel block the source has the full
// shape but no pixels behind it; with one, the planes are converted into memory of the source's
// own.
std::shared_ptr<const PixelSource> pixelsFrom(IRasterLoaderHelper& loader) {
    int32_t columns = 0, rows = 0, bands = 0;
    rstPixelType type = PT_U8;
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    Ref<IUnknown> pixels;
    check(loader.get_ColumnCount(&columns));
    check(loader.get_RowCount(&rows));
    check(loader.get_BandCount(&bands));
    check(loader.get_PixelType(&type));
    check(loader.get_Extent(extent.out()));
    check(loader.get_SpatialReference(reference.out()));
    check(loader.get_Pixels(pixels.out()));
    if (!extent || columns < 1 || rows < 1 || bands < 1) fail(E_INVALIDARG, "The loader tells of no raster.");
    // The cell size follows from the extent and the counts: an extent 1000 wide with 100 columns
    // has cells 10 wide. All bands get the one pixel type that the loader names.
    SourceShape shape{GridGeometry::divided(boxOf(extent.get()), columns, rows), systemOf(reference.get()),
                      std::vector<SourceBand>(static_cast<size_t>(bands), {type})};
    const auto block = pixels.query<IPixelBlock>();
    if (!block) return std::make_shared<NoPixels>(std::move(shape));
    const std::vector<Plane> planes = planesOf(block.get());
    // The number of planes has to be compared first. It then equals `bands`, which is at least 1,
    // so planes[0] exists.
    if (planes.size() != static_cast<size_t>(bands) || planes[0].width != columns || planes[0].height != rows)
        fail(E_INVALIDARG, "The loader's pixels aren't those of its raster.");
    const auto made = std::make_shared<MemorySource>(std::move(shape));
    // Bands count from 1, planes from 0. The block may have another pixel type than the loader
    // names, as the test above compares sizes alone; hence a conversion for each band.
    for (int32_t band = 1; band <= bands; ++band)
        convertPlane(planes[static_cast<size_t>(band - 1)], made->plane(band));
    return made;
}

// Keeps the value as the packed bytes of an ItemRecord. The setters replace these bytes, and the
// getters unpack them anew for each call, so no dataset or name object is held between calls.
class RasterValue final : public Object<RasterValue, IRasterValue, IRasterValueLoading, IKeptInRow> {
public:
    static constexpr Guid clsid = classes::RasterValue;
    static constexpr auto className = "RasterValue";

    HRESULT get_RasterDataset(IRasterDataset** dataset) override { return giveNew(dataset, newItemDataset); }
    HRESULT get_DatasetName(IName** name) override { return giveNew(name, newItemName); }
    HRESULT putref_RasterDataset(IRasterDataset* dataset) override {
        if (!dataset) return E_POINTER;
        return guarded([&] {
            Bstr path;
            check(dataset->get_CompleteName(path.out()));
            if (isComputedRaster(path.str()))
                fail(E_INVALIDARG,
                     "A computed raster has to be saved before a catalog can hold it: it ends with the process.");
            // Assigned after the record has been packed, so a failure on the way leaves the
            // earlier value in place.
            bytes_ = ItemRecord::of(path.str()).pack();
        });
    }

    HRESULT putref_Raster(IRaster* raster) override {
        if (!raster) return E_POINTER;
        return guarded([&] { bytes_ = ItemRecord::holding(pixelsOf(raster)).pack(); });
    }
    HRESULT putref_Loader(IRasterLoaderHelper* loader) override {
        if (!loader) return E_POINTER;
        return guarded([&] {
            const auto pixels = pixelsFrom(*loader);
            bytes_ = ItemRecord::holding({pixels, 1, static_cast<int32_t>(pixels->shape()->bands.size())}).pack();
        });
    }

    // Takes the bytes without unpacking them, so a damaged record shows up when a getter is
    // called, not while rows are read. The row is kept because giveNew derives the item's place
    // from it.
    void read(const Ref<IRow>& row, int32_t, const Blob& bytes) override {
        row_ = row;
        bytes_ = bytes;
    }
    Blob bytes() override { return bytes_; }

private:
    // Shared by both getters, which differ in the function that makes the result. An empty value
    // is no error: it gives S_FALSE and no object.
    template<class I> HRESULT giveNew(I** out, Ref<I> (*make)(ItemRecord, ItemPlace)) {
        return guarded(out, [&] {
            if (bytes_.empty()) return S_FALSE;
            // A value that was never read from a row has none, and gets a default place.
            const ItemPlace place = row_ ? ItemPlace::of(row_.get()) : ItemPlace();
            ItemRecord item = ItemRecord::unpack(bytes_);
            // Has to happen before the record is moved into `make`.
            item.findFrom(place.catalog);
            return give(out, make(std::move(item), place));
        });
    }

    Ref<IRow> row_;
    Blob bytes_;
};
REGISTER_CLASS(RasterValue);

}  // namespace
}  // namespace vexa

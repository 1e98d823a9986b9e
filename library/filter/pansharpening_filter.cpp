// PansharpeningFilter: sharpens multispectral blocks with a panchromatic raster. This raster, and the infrared one if
// there is any, are set to the grid of the block, so that their pixels coincide. Rasters of this library are read by
// many threads, those of hosts block by block.
#include "filter/basic_filter.h"
#include "filter/pansharpening.h"

#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_core/stored_raster.h"

#include <algorithm>
#include <mutex>

namespace vexa {
namespace {

// Sharpens blocks along two paths that meet in sharpenPlanes. In the block path, PrepareRaster
// sets the caller's own rasters to the grid of the read, PrepareBlock notes position and size, and
// filterBlock then reads the matching blocks, so these calls must come in this order. In the other
// path, Over lays copies of the rasters over a source and returns a new source that holds its own
// method, weights and rasters. GetRevision reports changes inside the two rasters as changes of
// the filter.
class PansharpeningFilter final
    : public Object<PansharpeningFilter, BasicFilter, IPansharpeningFilter2, IPixelFilter2, IPixelFilter3,
                    StreamForm<PansharpeningFilter>, VersionForm<PansharpeningFilter>> {
public:
    static constexpr Guid clsid = classes::PansharpeningFilter;
    static constexpr auto className = "PansharpeningFilter";
    static constexpr Versions versions = Versions::from(5);
    using VersionWord = int32_t;

    struct State {
        Ref<IRaster> pan, infrared;
        int32_t method = SharpenDifference;
        BandWeights weights;
        void fields(auto& a) {
            a("PanchromaticRaster", StoredRaster{pan});
            a("InfraredRaster", StoredRaster{infrared});
            a("Method", method);
            a("Weights", weights);
        }
    };
    State state;
    // The reference is noted here because PrepareRaster later replaces the one in the raster
    // itself.
    void afterStateChange() { panReference_ = referenceOf(state.pan), changed(); }

    HRESULT get_PanchromaticRaster(IRaster** raster) override { return give(raster, state.pan); }
    HRESULT putref_PanchromaticRaster(IRaster* raster) override {
        // Setting the same raster again must not reach afterStateChange: by then the raster may
        // carry the reference of some block, which would overwrite the noted one.
        if (sameObject(raster, state.pan.get())) return S_OK;
        state.pan = Ref(raster);
        afterStateChange();
        return S_OK;
    }
    HRESULT get_InfraredRaster(IRaster** raster) override { return give(raster, state.infrared); }
    HRESULT putref_InfraredRaster(IRaster* raster) override { return state.infrared = Ref(raster), changed(); }
    FILTER_SETTING(int32_t, SharpeningMethod, state.method);
    HRESULT GetWeights(double* red, double* green, double* blue, double* infrared) override {
        // All pointers are tested before anything is written, so a failing call leaves the outputs
        // as they were.
        if (!red || !green || !blue || !infrared) return E_POINTER;
        const BandWeights& weights = state.weights;
        *red = weights.red;
        *green = weights.green;
        *blue = weights.blue;
        *infrared = weights.infrared;
        return S_OK;
    }
    HRESULT PutWeights(double red, double green, double blue, double infrared) override {
        const double sum = red + green + blue + infrared;
        // The negated comparison also refuses a sum that is not-a-number. A sum of 0 is refused
        // because of the division below.
        if (red < 0 || green < 0 || blue < 0 || infrared < 0 || !(sum > 0)) return E_INVALIDARG;
        // Weights are kept as shares of 1: 1, 1, 1, 1 becomes 0.25 each.
        state.weights = {red / sum, green / sum, blue / sum, infrared / sum};
        return changed();
    }
    FILTER_SETTING(double, CellSizeThreshold, threshold_);

    HRESULT SharpenPixel(double pan, double* red, double* green, double* blue, double* infrared) override {
        // Only infrared may be null; the pixel is then sharpened from three bands.
        if (!red || !green || !blue) return E_POINTER;
        constexpr double greatest = 2028;
        return guarded([&] {
            // The results replace the inputs, clamped to 0 to 2028.
            sharpenPixel(state.method, state.weights, {0, greatest, greatest}, {red, green, blue, infrared, &pan});
        });
    }

    // Uses copies of the other rasters, set to the grid of the source, so that the caller's rasters aren't changed.
    OpenPixels Over(const OpenPixels& source, rstResamplingTypes method) override {
        needPan();
        // Both rasters must offer IPixelSource, otherwise null is returned and no source is made.
        for (const Ref<IRaster>& inner : {state.pan, state.infrared})
            if (inner && !inner.query<IPixelSource>()) return nullptr;
        const auto shape = source->shape();
        const Ref<ISpatialReference> reference = newReference(shape->reference);
        const Ref<IEnvelope> extent = newEnvelope(shape->grid.extent(), reference.get());
        // If the cells are too coarse for the threshold, the source itself is the result.
        if (!isFineEnough(shape->grid.columns, shape->grid.rows, extent.get(), reference.get())) return source;
        const auto laidOver = [&](const Ref<IRaster>& raster) -> OpenPixels {
            if (!raster) return nullptr;
            const Ref<IRaster> laid = copyOf(raster);
            check(propertiesOf(laid)->put_SpatialReference(reference.get()));
            setGrid(laid.get(), shape->grid);
            check(laid->put_ResampleMethod(method));
            auto open = std::dynamic_pointer_cast<const OpenSource>(pixelsOf(laid.get()).source);
            if (!open) fail(E_NOTIMPL, "This raster can't be laid over another one.");
            return open;
        };
        Variant noData;
        // Read once here, so the source keeps using this NoData value for its range.
        check(propertiesOf(state.pan)->get_NoDataValue(noData.out()));
        return changedBy(
            [pan = laidOver(state.pan), infrared = laidOver(state.infrared), noData, how = state.method,
             weights = state.weights](int32_t, const CellWindow& cells, std::span<const Plane> planes) {
                // Buffers belong to the call, so simultaneous reads don't share them. Without an
                // infrared raster, `extra` is only a 1 by 1 placeholder.
                const OwnedPlane grey(planes[0].width, planes[0].height, planes[0].type),
                    extra(infrared ? planes[0].width : 1, infrared ? planes[0].height : 1, planes[0].type);
                pan->readFrom(1, cells.column, cells.row, {&grey.plane(), 1});
                if (infrared) infrared->readFrom(1, cells.column, cells.row, {&extra.plane(), 1});
                sharpenPlanes(how, weights, planes, grey.plane(), infrared ? extra.plane() : Plane(),
                              rangeFor(planes[0].type, noData));
            },
            source, {}, FilteredBands::together, Kept::scale);
    }
    uint64_t GetRevision() override {
        // The mutex is recursive so that a raster whose own filters lead back here on the same
        // thread gets in and meets the test below, instead of waiting for itself. Other threads
        // wait until the look is over.
        const std::lock_guard lock(looking_);
        // The other rasters ask for the revisions of their own filters in turn.
        if (isLooking_) fail(E_INVALIDARG, "A raster can't be sharpened with itself.");
        for (size_t i = 0; i < 2; ++i) {
            const Ref<IRaster>& inner = i ? state.infrared : state.pan;
            if (!inner || !inner.query<IPixelSource>()) continue;
            isLooking_ = true;
            SourceBands pixels;
            const HRESULT result = inner.query<IPixelSource>()->GetPixelSource(&pixels);
            // Reset before check, because check may leave the function, and a flag left set would
            // make every later call fail.
            isLooking_ = false;
            check(result);
            // Sources are compared by address. That is reliable because lastSources_ keeps the
            // previous source alive, so a new one can't take its address.
            if (auto now = pixels.source; now != lastSources_[i]) {
                lastSources_[i] = std::move(now);
                changed();
            }
        }
        return BasicFilter::GetRevision();
    }
    HRESULT Prepare(IRaster* raster) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] {
            // The rasters take over the resampling of the raster that is about to be read.
            rstResamplingTypes method = ResampleNearest;
            check(raster->get_ResampleMethod(&method));
            for (const Ref<IRaster>& inner : {state.pan, state.infrared})
                if (inner) check(inner->put_ResampleMethod(method));
        });
    }
    // Remembers a failure until the next block is filtered, because chains ignore it: blocks of different grids must
    // not be combined.
    HRESULT PrepareRaster(int32_t columns, int32_t rows, IEnvelope* extent) override {
        if (!state.pan) return E_PENDING;
        // Cleared first, so that neither a failure nor cells that are too coarse leave the filter
        // active from an earlier read.
        active_ = false;
        return preparation_ = guarded([&] {
                   if (!extent || columns < 1 || rows < 1) fail(E_INVALIDARG, "The grid of the read is needed.");
                   Ref<ISpatialReference> reference;
                   check(extent->get_SpatialReference(reference.out()));
                   // The preparation counts as successful but active_ stays false, so filterBlock
                   // returns the blocks unchanged.
                   if (!isFineEnough(columns, rows, extent, reference.get())) return;
                   for (const Ref<IRaster>& inner : {state.pan, state.infrared}) {
                       if (!inner) continue;
                       const auto grid = propertiesOf(inner);
                       check(grid->put_SpatialReference(reference.get()));
                       check(grid->put_Width(columns));
                       check(grid->put_Height(rows));
                       check(grid->put_Extent(extent));
                   }
                   rstPixelType type = PT_U8;
                   // Starts with the panchromatic raster's own type, which the infrared one has to
                   // follow. filterBlock switches both if the block has another type.
                   check(propertiesOf(state.pan)->get_PixelType(&type));
                   readAs(type);
                   active_ = true;
               });
    }
    HRESULT PrepareBlock(IPnt* topLeft, int32_t columns, int32_t rows) override {
        return guarded([&] {
            const auto [x, y] = coordsOf(topLeft);
            // A new point is made, so the filter doesn't depend on what the caller does with its
            // own.
            origin_ = newPnt(x, y);
            columns_ = columns;
            rows_ = rows;
        });
    }

protected:
    HRESULT filterBlock(IPixelBlock* block) override {
        needPan();
        // Raises the failure kept by PrepareRaster. This comes before the test of active_, which
        // is false after a failure too and would pass the block on unsharpened.
        check(preparation_);
        if (!active_) return S_OK;
        const std::vector<Plane> planes = planesOf(block);
        if (planes[0].width != columns_ || planes[0].height != rows_)
            fail(E_INVALIDARG, "The block isn't the one that was announced.");
        // Must happen before the rasters are read, since readInner insists on type_, and the
        // planes are all accessed with the type of the first.
        if (planes[0].type != type_) readAs(planes[0].type);

        const Ref<IPixelBlock> panBlock = readInner(state.pan),
                               infraredBlock = state.infrared ? readInner(state.infrared) : nullptr;
        sharpenPlanes(state.method, state.weights, planes, planeOf(panBlock.get(), 0),
                      infraredBlock ? planeOf(infraredBlock.get(), 0) : Plane(), range_);
        return S_OK;
    }

private:
    static void sharpenPlanes(int32_t method, const BandWeights& weights, std::span<const Plane> planes,
                              const Plane& pan, const Plane& extra, const OutputRange& range) {
        if (planes.size() < 3) fail(E_INVALIDARG, "Red, green and blue are needed.");
        // A separate infrared raster takes precedence over the fourth band. That band's pixels
        // then stay as they are, and the sharpened infrared goes no further than the buffer in
        // `extra`. With neither, the infrared plane is empty and its pixels are null.
        const Plane infrared = extra.pixels || planes.size() < 4 ? extra : planes[3];
        // A pixel that is NoData in one band becomes NoData in all of them.
        const BitMask commonMask = planes[0].mask;
        // Planes without pixels, such as a missing infrared, are left out. A pixel that is NoData
        // only in the panchromatic raster becomes NoData in the block.
        for (const Plane* other : {&planes[1], &planes[2], &pan, &infrared})
            if (other->pixels) commonMask.keepCommon(other->mask);
        // The common mask works on the memory of plane 0, so copying begins with plane 1. Planes
        // after the fourth keep their masks.
        for (size_t i = 1; i < std::min<size_t>(planes.size(), 4); ++i)
            std::memcpy(planes[i].mask.data(), commonMask.data(), BitMask::bytesFor(commonMask.size()));
        sharpen(method, weights, range,
                {planes[0].pixels, planes[1].pixels, planes[2].pixels, infrared.pixels, pan.pixels}, planes[0].type,
                commonMask);
    }

    void needPan() const {
        if (!state.pan) fail(E_PENDING, "The filter has no panchromatic raster.");
    }
    static Ref<IRasterProps> propertiesOf(const Ref<IRaster>& raster) {
        const auto properties = raster.query<IRasterProps>();
        if (!properties) fail(E_NOINTERFACE, "The raster has no grid that can be set.");
        return properties;
    }
    static Ref<ISpatialReference> referenceOf(const Ref<IRaster>& raster) {
        Ref<ISpatialReference> reference;
        // Unlike propertiesOf, this doesn't raise an error if the raster has no properties; the
        // reference is then null.
        if (const auto properties = raster.query<IRasterProps>()) properties->get_SpatialReference(reference.out());
        return reference;
    }

    // Only rasters whose cells are smaller than the threshold in at least one direction are sharpened.
    bool isFineEnough(int32_t columns, int32_t rows, IEnvelope* extent, ISpatialReference* reference) const {
        // A threshold of 0 or less means that every raster is sharpened.
        if (!(threshold_ > 0)) return true;
        double width = threshold_, height = threshold_;
        // The threshold is in the units of the panchromatic raster's original reference, and so is
        // converted to that of the read before comparing.
        ProjectCellSize(width, height, systemOf(panReference_.get()), systemOf(reference));
        const Box2 box = boxOf(extent);
        // With a threshold of 10 and an extent 1000 wide, 200 columns make cells of 5, which is
        // fine enough; 50 columns make cells of 20, and then the height decides.
        return width > box.width() / columns || height > box.height() / rows;
    }

    // The range of output values, without the NoData value.
    static OutputRange rangeFor(rstPixelType type, const Variant& noData) {
        OutputRange range;
        // The scale stays the type's greatest value even if the maximum is lowered below.
        range.scale = range.maximum = rangeOf(type).maximum;
        range.minimum = 0;
        for (size_t i = 0; i < countOf(noData); ++i) {
            const std::optional<double> value = noDataOf(noData, static_cast<int32_t>(i));
            // Keeps sharpened pixels from being clamped to a value that means NoData: for PT_U8,
            // NoData 0 gives the range 1 to 255, and NoData 255 gives 0 to 254.
            if (value && *value == range.minimum) ++range.minimum;
            if (value && *value == range.maximum) --range.maximum;
        }
        return range;
    }
    // Makes the panchromatic and infrared rasters return this pixel type.
    void readAs(rstPixelType type) {
        for (const Ref<IRaster>& inner : {state.pan, state.infrared}) {
            if (!inner) continue;
            rstPixelType current = PT_U8;
            check(propertiesOf(inner)->get_PixelType(&current));
            // Set only if it differs, so a raster that already has the type isn't touched.
            if (current != type) check(propertiesOf(inner)->put_PixelType(type));
        }
        Variant noData;
        // Read after the type was set, so the range fits the raster as it will be read.
        check(propertiesOf(state.pan)->get_NoDataValue(noData.out()));
        range_ = rangeFor(type, noData);
        type_ = type;  // set last, so that a failure is tried again with the next block
    }

    Ref<IPixelBlock> readInner(const Ref<IRaster>& raster) const {
        Ref<IPixelBlock> block;
        check(raster->CreatePixelBlock(newPnt(columns_, rows_).get(), block.out()));
        check(raster->Read(origin_.get(), block.get()));
        const BlockShape shape = shapeOf(block.get());
        // Someone else holding the raster may have changed its grid or type since the preparation;
        // pixels of another shape must not be combined with the block.
        if (shape.width != columns_ || shape.height != rows_ || shape.type != type_)
            fail(E_UNEXPECTED, "The raster doesn't follow the grid of the read.");
        return block;
    }

    Ref<ISpatialReference> panReference_;  // its reference before it was set to the grid of a block
    double threshold_ = 0;
    // True only between a successful PrepareRaster with fine enough cells and the start of the
    // next one.
    bool active_ = false;
    // The result of the last PrepareRaster; S_OK before the first.
    HRESULT preparation_ = S_OK;
    Ref<IPnt> origin_;
    int32_t columns_ = 0, rows_ = 0;
    // The type both rasters were last set to; range_ always belongs to it once readAs has
    // succeeded.
    rstPixelType type_ = PT_U8;
    OutputRange range_;
    std::recursive_mutex looking_;
    // True while GetRevision asks one of the rasters for its source; guarded by looking_.
    bool isLooking_ = false;
    std::shared_ptr<const PixelSource>
        lastSources_[2];  // the sources of the other rasters at the last call of GetRevision
};
REGISTER_CLASS(PansharpeningFilter);

}  // namespace
}  // namespace vexa

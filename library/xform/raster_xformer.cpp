// Reads a raster's bands through a transform into any grid. The pixels are read like those of every other raster; this
// object holds the grid and the transform, which callers may change between two blocks.
#include <vexa/raster_xformer.h>
#include <vexa/xforms.h>

#include "pixel/masked_source.h"
#include "pixel/viewed_bands.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"

namespace vexa {
namespace {

// The pixels of a host's reader at its finest level. It serves one thread at a time.
class ReaderSource final : public CellSource {
public:
    // Asks the reader once for everything that describes it and keeps the answers as the shape.
    // Later reads rely on that shape, so a reader whose extent or bands change needs a new source.
    explicit ReaderSource(IPixelReader* reader) : reader_(reader) {
        Ref<IEnvelope> extent;
        Ref<IPnt> size;
        Ref<ISpatialReference> reference;
        rstPixelType type = PT_U8;
        // The levels start at -1 so that a reader that reports success without setting them is
        // refused below.
        int32_t bands = 0, minLevel = -1, maxLevel = -1;
        check(reader->get_Extent(extent.out()));
        check(reader->get_CellSize(size.out()));
        check(reader->get_MinLevel(&minLevel));
        check(reader->get_MaxLevel(&maxLevel));
        check(reader->get_PixelType(&type));
        check(reader->get_BandCount(&bands));
        const auto [width, height] = coordsOf(size.get());
        if (!(width > 0 && height > 0) || minLevel < 0 || maxLevel < 0 || boxOf(extent.get()).isEmpty())
            fail(E_INVALIDARG, "The reader doesn't tell what it reads.");
        check(extent->get_SpatialReference(reference.out()));
        // All bands share the reader's one pixel type. A negative count is raised to 0, as it
        // would turn into a huge size in the cast.
        shape_ = std::make_shared<const SourceShape>(
            SourceShape{GridGeometry::fitted(boxOf(extent.get()), width, height), systemOf(reference.get()),
                        std::vector<SourceBand>(static_cast<size_t>(std::max(bands, 0)), {type, {}})});
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }

private:
    // `firstBand` counts from 1. The block has all bands of the reader, even if fewer are wanted,
    // and the wanted ones are picked afterwards: with firstBand 2 and two planes, the planes 1 and
    // 2 of the block are converted. The first plane gives the block its size and type.
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override {
        const auto bands = static_cast<int32_t>(shape_->bands.size());
        const Ref<IPixelBlock> block = newPixelBlock({bands, planes[0].width, planes[0].height, planes[0].type});
        {
            // The level is state of the reader, so setting it and reading must happen under one
            // lock. It is set for each block because callers hold the same reader and may have
            // chosen another level.
            const std::lock_guard lock(mutex_);
            check(reader_->put_Level(0));
            check(reader_->Read(newPnt(static_cast<double>(window.column), static_cast<double>(window.row)).get(),
                                block.get()));
        }
        const std::vector<Plane> read = planesOf(block.get());
        for (size_t i = 0; i < planes.size(); ++i)
            convertPlane(read.at(static_cast<size_t>(firstBand - 1) + i), planes[i]);
    }

    const Ref<IPixelReader> reader_;
    std::shared_ptr<const SourceShape> shape_;
    mutable std::mutex mutex_;
};

// `bands_` has a source for each band, and `views_` has the same length, with the view of each
// band through the present grid, transform and method. A view copies these settings when it is
// made, so a setter that affects them goes through `withNewState`, which drops the views. `Read`
// makes them again when needed.
class RasterXformer final : public Object<RasterXformer, IRasterXformer2> {
public:
    static constexpr Guid clsid = classes::RasterXformer;
    static constexpr auto className = "RasterXformer";
    static constexpr bool raisesErrors = true;

    // A raster without bands is accepted but changes nothing, so a new object still answers
    // E_PENDING to `Read` afterwards.
    HRESULT Init(IUnknown* raster) override {
        const auto bands = queryAs<IRasterBandCollection>(raster);
        if (!bands) return E_INVALIDARG;
        return guarded([&] {
            int32_t count = 0;
            check(bands->get_Count(&count));
            if (count == 0) return;
            // COM promises one pointer per object only for IUnknown, so both this and the
            // comparison in `Update` query for it. No reference is kept.
            raster_ = queryAs<IUnknown>(raster).get();
            refresh(*queryAs<IRaster>(raster));
        });
    }
    // Accepts only the raster given to `Init`. The extent, cell size, transform or reader that
    // callers have put since are replaced by what the raster says now.
    HRESULT Update(IRaster* raster) override {
        if (!raster || queryAs<IUnknown>(raster).get() != raster_) return E_UNEXPECTED;
        return guarded([&] { refresh(*raster); });
    }
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override {
        if (!block) return E_POINTER;
        if (bands_.empty() || extent_.isEmpty()) return E_PENDING;
        return guarded([&] {
            const auto [column, row] = coordsOf(topLeft);
            const std::vector<Plane> planes = planesOf(block);
            // A block may have more or fewer planes than there are bands: with 3 planes and 2
            // bands, the third plane stays as it was.
            for (size_t i = 0; i < std::min(planes.size(), bands_.size()); ++i) {
                // Made on the first read of the band, so several changes of the settings in a row
                // cost nothing, and bands that nobody reads get no view.
                if (!views_[i]) views_[i] = std::make_unique<ViewedBands>(bands_[i], view());
                // The band is 1 for each view, because each entry of `bands_` stands for a single
                // band.
                views_[i]->read(
                    1, {column, row, static_cast<double>(planes[i].width), static_cast<double>(planes[i].height)},
                    {&planes[i], 1});
            }
        });
    }

    HRESULT get_Extent(IEnvelope** extent) override {
        if (!extent) return E_POINTER;
        return extent_.isEmpty() ? E_PENDING : guarded([&] { return give(extent, newEnvelope(extent_)); });
    }
    // Takes only the box. The reference system stays the raster's, and the cell size stays too, so
    // the width and height change with the extent.
    HRESULT put_Extent(IEnvelope* extent) override {
        if (!extent) return E_INVALIDARG;
        return withNewState([&] { extent_ = boxOf(extent); });
    }
    HRESULT get_Width(int32_t* width) override { return giveSize(width, &GridGeometry::columns); }
    HRESULT get_Height(int32_t* height) override { return giveSize(height, &GridGeometry::rows); }
    HRESULT get_CellSize(IPnt** size) override {
        return guarded([&] { return give(size, newPnt(width_, height_)); });
    }
    HRESULT put_CellSize(IPnt* size) override {
        if (!size) return E_INVALIDARG;
        return withNewState([&] {
            const auto [width, height] = coordsOf(size);
            // Written as negations so that not-a-number is refused as well. Failing here, before
            // the assignments, keeps the old size and the views.
            if (!(width > 0) || !(height > 0)) fail(E_INVALIDARG, "The size of the cells isn't above 0.");
            width_ = width;
            height_ = height;
        });
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override { return give(xform, xform_); }
    HRESULT putref_GeodataXform(IGeodataXform* xform) override {
        // S_FALSE tells that nothing changed, and the views are kept.
        if (sameObject(xform, xform_.get())) return S_FALSE;
        return withNewState([&] { xform_ = Ref(xform); });
    }
    HRESULT get_PixelResampler(IPixelResampler** resampler) override { return give(resampler, resampler_); }
    HRESULT putref_PixelResampler(IPixelResampler* resampler) override {
        if (sameObject(resampler, resampler_.get())) return S_FALSE;
        return withNewState([&] { resampler_ = Ref(resampler); });
    }
    HRESULT get_ToleranceFactor(double* factor) override { return give(factor, tolerance_); }
    HRESULT put_ToleranceFactor(double factor) override {
        // Not-a-number fails the comparison and is refused like a negative factor.
        return factor >= 0 ? (tolerance_ = factor, S_OK) : E_INVALIDARG;
    }

    HRESULT get_PixelReader(IPixelReader2** reader) override {
        if (!reader) return E_POINTER;
        return guarded([&] {
            // Without a reader put by the caller, one is made from the raster's bands and kept
            // until the next `refresh`. Making it leaves `bands_` alone, so `Read` goes on using
            // the bands directly.
            if (!reader_ && !givenBands_.empty()) {
                const auto native = create<IRaster>(classes::Raster);
                const auto bands = native.query<IRasterBandCollection>();
                for (const auto& band : givenBands_) check(bands->AppendBand(band.get()));
                // The identity keeps this raster from applying a transform of its own, so the
                // reader delivers the pixels before any transform.
                check(native.query<IRaster2>()->put_GeodataXform(create<IGeodataXform>(classes::IdentityXform).get()));
                const auto made = create<ISimplePixelReader>(classes::SimplePixelReader);
                check(made->putref_Raster(native.get()));
                // Assigned last, so that a failure above leaves no half-made reader behind.
                reader_ = made;
            }
            return give(reader, reader_.query<IPixelReader2>());
        });
    }
    HRESULT putref_PixelReader(IPixelReader* reader) override {
        if (sameObject(reader, reader_.get())) return S_FALSE;
        return withNewState([&] {
            // The source is made before any member changes, so a reader that it refuses leaves the
            // old one in use.
            const auto source = reader ? std::make_shared<ReaderSource>(reader) : nullptr;
            const auto count = source ? static_cast<int32_t>(source->shape()->bands.size()) : 0;
            reader_ = Ref(reader);
            bands_.clear();
            // A reader of 3 bands gives three entries that share one source, with first bands 1, 2
            // and 3. Taking away the reader leaves no entries, and `Read` then answers E_PENDING
            // until `Update` or another reader brings bands.
            for (int32_t band = 1; band <= count; ++band) bands_.push_back({source, band, 1});
        });
    }

private:
    GridGeometry grid() const { return GridGeometry::fitted(extent_, width_, height_); }
    View view() const {
        constexpr int32_t fullResolution = 4;
        return {.grid = grid(),
                .reference = reference_,
                .xform = xform_,
                .method = method(),
                .ignoresPyramids = hint_ == fullResolution};
    }
    // Asks the resampler through whichever of the two interfaces it has. One that has neither
    // counts as nearest neighbour.
    rstResamplingTypes method() const {
        rstResamplingTypes method = ResampleNearest;
        if (const auto told = resampler_.query<IPixelResampler2>()) check(told->get_ResamplingMethod(&method));
        else if (const auto colors = resampler_.query<IRGB32PixelResampler>())
            check(colors->get_ResamplingMethod(&method));
        return method;
    }
    HRESULT giveSize(int32_t* size, int32_t GridGeometry::*member) {
        if (!size) return E_POINTER;
        // Testing the width is enough, as both sizes of a cell are set together.
        if (extent_.isEmpty() || !(width_ > 0)) return E_PENDING;
        return guarded([&] { *size = grid().*member; });
    }
    template<class Change> HRESULT withNewState(Change&& change) {
        return guarded([&] {
            // If the change raises an error, `forget` isn't reached and the views stay.
            change();
            forget();
        });
    }
    void forget() {
        // Clearing first matters: with an unchanged number of bands, resizing alone would keep the
        // old views.
        views_.clear();
        views_.resize(bands_.size());
    }
    void refresh(IRaster& raster) {
        const auto props = queryAs<IRasterProps>(&raster);
        Ref<ISpatialReference> reference;
        Ref<IEnvelope> extent;
        Ref<IPnt> cell;
        Variant noData;
        rstResamplingTypes method = ResampleNearest;
        check(props->get_SpatialReference(reference.out()));
        check(props->get_Extent(extent.out()));
        check(props->MeanCellSize(cell.out()));
        check(raster.get_ResampleMethod(&method));
        check(props->get_NoDataValue(noData.out()));
        check(queryAs<IRaster2>(&raster)->get_GeodataXform(xform_.out()));
        reference_ = systemOf(reference.get());
        extent_ = boxOf(extent.get());
        std::tie(width_, height_) = coordsOf(cell.get());
        // The resampler object survives a refresh, but takes over the raster's method if it can be
        // told one.
        if (const auto told = resampler_.query<IPixelResampler2>()) check(told->put_ResamplingMethod(method));
        // Reset first, as a raster without this interface would otherwise inherit the hint of an
        // earlier refresh.
        hint_ = 0;
        if (const auto control = queryAs<IRasterResamplingControl>(&raster)) check(control->get_ResamplingHint(&hint_));
        bands_.clear();
        // Dropped because it delivers the former bands; `get_PixelReader` makes a new one on
        // demand.
        reader_ = nullptr;
        givenBands_ = bandsIn(&raster);
        // `i` counts from 0 to find each band's own NoData value.
        for (int32_t i = 0; const Ref<IRasterBand>& band : givenBands_)
            bands_.push_back(withNoData(pixelsOf(band.get()), noDataOf(noData, i++)));
        // Must follow the filling of `bands_`, whose size it takes.
        forget();
    }

    const void* raster_ = nullptr;  // only compared, as the raster may be gone
    std::vector<Ref<IRasterBand>> givenBands_;
    Ref<IPixelReader> reader_;
    std::vector<SourceBands> bands_;
    // An entry is null until its band is first read.
    std::vector<std::unique_ptr<ViewedBands>> views_;
    SpatialReference reference_;
    Box2 extent_;
    double width_ = 0, height_ = 0, tolerance_ = 0.5;
    int32_t hint_ = 0;
    Ref<IGeodataXform> xform_;
    Ref<IPixelResampler> resampler_ = create<IPixelResampler>(classes::SimplePixelResampler);
};
REGISTER_CLASS(RasterXformer);

}  // namespace
}  // namespace vexa

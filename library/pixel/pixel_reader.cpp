// Reads a raster at the cell size of a level, by giving the raster itself larger cells.
#include <vexa/pixel_access.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

#include <cmath>

namespace vexa {
namespace {

// putref_Raster asks the raster for its cell size, extent, type, bands and levels. put_Level then
// gives the raster a new width, height and extent that match the cells of the level, and Read just
// passes the call on. The raster itself is changed, so others who use the same object see the new
// size too.
class SimplePixelReader final : public Object<SimplePixelReader, ISimplePixelReader, IPixelReader2> {
public:
    static constexpr Guid clsid = classes::SimplePixelReader;
    static constexpr auto className = "SimplePixelReader";
    static constexpr bool raisesErrors = true;

    PROPERTY(rstPixelType, PixelType, type_);
    PROPERTY(int32_t, BandCount, bands_);
    HRESULT get_Extent(IEnvelope** extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] { return give(extent, newEnvelope(extent_, reference_.get())); });
    }
    HRESULT get_CellSize(IPnt** size) override {
        if (!size) return E_POINTER;
        return guarded([&] { return give(size, newPnt(cellWidth_, cellHeight_)); });
    }
    PROPERTY(int32_t, MaxLevel, maxLevel_);
    PROPERTY(int32_t, MinLevel, minLevel_);
    HRESULT get_Level(int32_t* level) override { return give(level, level_); }

    HRESULT put_Extent(IEnvelope* extent) override {
        if (!extent) return E_INVALIDARG;
        return guarded([&] { takeExtent(extent); });
    }
    // Changes the base from which levels are computed. The raster isn't touched until put_Level
    // resizes it.
    HRESULT put_CellSize(IPnt* size) override {
        if (!size) return E_INVALIDARG;
        return guarded([&] { std::tie(cellWidth_, cellHeight_) = coordsOf(size); });
    }
    HRESULT putref_ReadSource(IRaster* source) override { return source_ = Ref(source), S_OK; }

    HRESULT putref_Raster(IRaster* raster) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] {
            // Forgets everything about an earlier raster.
            raster_ = nullptr;  // stays null until the new raster has answered all questions
            levels_ = nullptr;
            // No level has been applied to the new raster yet, so put_Level(3) resizes it even if
            // the earlier one was at level 3.
            level_ = -1;
            maxLevel_ = 30;
            minLevel_ = 1;

            const auto properties = queryAs<IRasterProps>(raster);
            const auto shape = queryAs<IRasterImpl>(raster);
            if (!properties || !shape) fail(E_FAIL, "This raster doesn't tell what it is.");
            Ref<IPnt> cellSize;
            check(properties->MeanCellSize(cellSize.out()));
            std::tie(cellWidth_, cellHeight_) = coordsOf(cellSize.get());
            Ref<IEnvelope> extent;
            check(properties->get_Extent(extent.out()));
            takeExtent(extent.get());
            check(properties->get_PixelType(&type_));
            check(shape->get_BandCount(&bands_));

            Ref<IRasterDataset> dataset;
            // The result isn't checked, because a dataset is optional: without one the level
            // limits stay at 1 and 30 and cell sizes are computed.
            if (const auto bands = queryAs<IRaster2>(raster)) bands->get_RasterDataset(dataset.out());
            if (const auto own = dataset.query<IRasterStorage>()) {
                check(own->get_MaxLevel(&maxLevel_));
                check(own->get_MinLevel(&minLevel_));
                Ref<IUnknown> levels;
                check(own->get_Levels(levels.out()));
                levels_ = levels.query<IRasterLODInfos2>();
            }
            raster_ = Ref(raster);
        });
    }

    // A resolution stored with the raster comes first. Otherwise the cell doubles with each level:
    // a cell of 10 becomes 10 * 8 = 80 at level 3, and level 0 gives the cell itself.
    HRESULT QueryLevelCellSize(int32_t level, double* cellWidth, double* cellHeight) override {
        if (!cellWidth || !cellHeight) return E_POINTER;
        if (levels_ && levels_->GetResolution(level, cellWidth, cellHeight) == S_OK) return S_OK;
        *cellWidth = std::ldexp(cellWidth_, level);
        *cellHeight = std::ldexp(cellHeight_, level);
        return S_OK;
    }

    HRESULT put_Level(int32_t level) override {
        if (cellWidth_ == 0 || cellHeight_ == 0) return E_PENDING;
        return guarded([&] {
            const auto options = raster_.query<IRasterOption>();
            // Below 42 a level that is already set causes no resize; from 42 on the raster is
            // resized each time.
            if (raster_ && (level != level_ || level >= 42)) resize(level, options.get() != nullptr);
            VARIANT_BOOL direct = VARIANT_FALSE;
            double width = 0, height = 0;
            if (options && options->PutOptionValue(&direct) == S_OK && direct)
                options->DirectOperation(&width, &height);
            // Noted only after everything has succeeded, so when a resize fails, the same level
            // can be set again and is really tried.
            level_ = level;
        });
    }

    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override {
        // The read source serves only while there is no raster, which includes the time after a
        // putref_Raster that failed. Levels don't affect it.
        const Ref<IRaster>& from = raster_ ? raster_ : source_;
        return from ? from->Read(topLeft, block) : E_FAIL;
    }
    HRESULT FindLevel(double cellWidth, double cellHeight, int32_t* level) override {
        return SelectLevel(cellWidth, cellHeight, 0, level);
    }
    // Works only with levels stored in the dataset; nothing is computed in their place. Any answer
    // but S_OK becomes E_FAIL.
    HRESULT SelectLevel(double cellWidth, double cellHeight, int32_t hint, int32_t* level) override {
        if (!level) return E_POINTER;
        return levels_ && levels_->GetLevelEx(cellWidth, cellHeight, hint, level) == S_OK ? S_OK : E_FAIL;
    }

private:
    void takeExtent(IEnvelope* extent) {
        Ref<ISpatialReference> reference;
        // Box and reference are stored only after both have been obtained, so a failure can't pair
        // a new box with an old reference.
        check(extent->get_SpatialReference(reference.out()));
        extent_ = boxOf(extent);
        reference_ = reference;
    }

    // Fits whole cells to the extent, from the upper left corner on. A rest of less than a twentieth of a cell gets
    // none.
    void resize(int32_t level, bool clip) {
        double width = 0, height = 0;
        check(QueryLevelCellSize(level, &width, &height));
        // Adding 0.95 and cutting off the fraction rounds up unless the rest is small: a length of
        // 1030 with cells of 100 gives 11.25 and so 11, while 1003 gives 10.98 and so 10. The
        // clamp keeps at least one cell and a value that fits int32_t.
        const auto cells = [](double length, double size) {
            return static_cast<int32_t>(std::clamp(length / size + 0.95, 1.0, 2147483647.0));
        };
        const int32_t columns = cells(extent_.xMax - extent_.xMin, width),
                      rows = cells(extent_.yMax - extent_.yMin, height);
        // The upper left corner stays fixed, so the box can reach past the right and lower edges:
        // 11 cells of 100 cover 1100 of a length of 1030.
        Box2 box{extent_.xMin, extent_.yMax - rows * height, extent_.xMin + columns * width, extent_.yMax};
        // Clipping cuts the box but not the number of cells, so they become a little smaller: 1030
        // / 11 is about 93.6 instead of 100. A box that is already shorter than the extent stays
        // as it is.
        if (clip) {
            box.xMax = std::min(box.xMax, extent_.xMax);
            box.yMin = std::max(box.yMin, extent_.yMin);
        }
        const auto properties = raster_.query<IRasterProps>();
        check(properties->put_Width(columns));
        check(properties->put_Height(rows));
        check(properties->put_Extent(newEnvelope(box, reference_.get()).get()));
    }

    // The default extent, in pixel coordinates. It applies until there is a raster, or a caller sets another one.
    Box2 extent_{0, -1073741824.0, 1073741824.0, 0};
    Ref<ISpatialReference> reference_;
    double cellWidth_ = 1, cellHeight_ = 1;
    int32_t bands_ = 1;
    rstPixelType type_ = PT_U8;
    int32_t maxLevel_ = 30, minLevel_ = 1, level_ = -1;
    // raster_ is the one that is resized and preferred for reading; source_ is only read from.
    Ref<IRaster> raster_, source_;
    Ref<IRasterLODInfos2> levels_;
};
REGISTER_CLASS(SimplePixelReader);

}  // namespace
}  // namespace vexa

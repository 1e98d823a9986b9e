/*
 * Wraps the bands of one image in pixel sources that alter what a read delivers: the values,
 * through a colour correction or a host's filter, or just the NoData mask. The classes hold the
 * image and do their work when a read passes through them, so they can be stacked. Results are
 * handed out as bands 1 to the image's count, while the image itself may start at a later band of
 * its source, an offset that the readers have to add. A colour correction is first taken out of
 * its filter, and then works on whole rasters under a lock, or on rows of a catalog.
 */
#include "mosaic/member_filters.h"

#include "filter/filter_over.h"
#include "platform/com/object.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/owned_planes.h"
#include "raster/raster_band.h"
#include "raster/raster_view.h"

namespace vexa {
namespace {

// Runs a correction that is told the raster it works on. It uses the cells of the member itself,
// so it has to be applied before the image is brought into another grid.
class CorrectedPixels final : public CellSource {
public:
    CorrectedPixels(const SourceBands& image, rstPixelType type, const std::shared_ptr<ColorCorrection>& correction,
                    const Ref<IRaster>& member)
        : image_(image), correction_(correction), member_(member) {
        SourceShape shape = image.shape();
        // A pixel block has one type for all its bands, so all bands here take the type that
        // readCells gives to the block.
        for (SourceBand& band : shape.bands) band.type = type;
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    // Bands count from 1 on both sides: with firstBand 3, band 2 here is band 4 of the source.
    Origin originOf(int32_t band) const override { return {image_.source, image_.firstBand - 1 + band, Kept::role}; }
    uint64_t revision() const override { return image_.source->revision(); }
    bool isSerial() const override { return image_.source->isSerial(); }
    bool isCostly() const override { return true; }

private:
    // Reads all bands of the image into one block, lets the correction change it, and hands out
    // the planes that were asked for. Reading a single band therefore costs about as much as
    // reading all.
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override {
        const Ref<IPixelBlock> block = newPixelBlock({image_.count, static_cast<int32_t>(window.columns),
                                                      static_cast<int32_t>(window.rows), shape_->bands[0].type});
        const std::vector<Plane> blockPlanes = planesOf(block.get());
        image_.read(asArea(window), blockPlanes);
        {
            // The lock covers the correction but not the read above, so that several threads can
            // still read the image at once.
            const std::lock_guard lock(correction_->mutex);
            const Ref<IPnt> corner = newPnt(static_cast<double>(window.column), static_cast<double>(window.row));
            check(correction_->object->CorrectNamedRasterBlock(member_.get(), corner.get(), block.get()));
        }
        // With firstBand 2 and two planes, the block's planes 1 and 2 are converted, counted from
        // 0.
        for (size_t i = 0; i < planes.size(); ++i)
            convertPlane(blockPlanes.at(static_cast<size_t>(firstBand - 1) + i), planes[i]);
    }

    const SourceBands image_;
    const std::shared_ptr<ColorCorrection> correction_;
    const Ref<IRaster> member_;
    std::shared_ptr<const SourceShape> shape_;
};

// Corrects pixels that are already in the mosaic's grid. As the cells are no longer those of the
// item, the correction is told where on the ground they lie.
class CorrectedItem final : public PixelSource {
public:
    CorrectedItem(const SourceBands& image, Ref<IItemCorrections> corrections, int64_t row, double turned)
        : image_(image),
          corrections_(std::move(corrections)),
          row_(row),
          longitudeShift_(turned),
          shape_(std::make_shared<const SourceShape>(image.shape())) {}
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t band) const override { return {image_.source, image_.firstBand - 1 + band, Kept::role}; }
    uint64_t revision() const override { return std::max(image_.source->revision(), corrections_->Revision()); }
    bool isSerial() const override { return image_.source->isSerial(); }
    bool isCostly() const override { return true; }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // The correction works in place, so the planes are filled first. It is looked up at each
        // read; if the row has none, the pixels stay as they were read.
        image_.source->read(image_.firstBand - 1 + firstBand, area, planes, resampling);
        std::shared_ptr<const PlaneCorrection> correction;
        check(corrections_->CorrectionOf(row_, &correction));
        if (!correction || planes.empty()) return;
        const GridGeometry& grid = shape_->grid;
        // The grid of the planes, in the longitudes that the item had before it was moved. With
        // left 200, cells 2 wide, a shift of 360 and 40 columns from column 10 read into 20
        // pixels, it begins at 200 - 360 + 20 = -140 and its cells are 4 wide.
        const GridGeometry cells{grid.left - longitudeShift_ + area.column * grid.cellWidth,
                                 grid.top - area.row * grid.cellHeight,
                                 grid.cellWidth * (area.columns / planes[0].width),
                                 grid.cellHeight * (area.rows / planes[0].height),
                                 planes[0].width,
                                 planes[0].height};
        correction->apply(firstBand, cells, shape_->reference, planes);
    }

    const SourceBands image_;
    const Ref<IItemCorrections> corrections_;
    const int64_t row_;
    const double longitudeShift_;
    const std::shared_ptr<const SourceShape> shape_;
};

// An image with another NoData mask.
class RemaskedImage : public PixelSource {
public:
    // The shape is fixed here. Derived classes change masks but not the grid, the bands or their
    // types.
    explicit RemaskedImage(const SourceBands& image)
        : image_(image), shape_(std::make_shared<const SourceShape>(image.shape())) {}
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t band) const override { return {image_.source, image_.firstBand - 1 + band}; }
    uint64_t revision() const override { return image_.source->revision(); }
    bool isSerial() const override { return image_.source->isSerial(); }
    bool isCostly() const override { return image_.source->isCostly(); }

protected:
    const SourceBands image_;
    const std::shared_ptr<const SourceShape> shape_;
};

class AlphaMaskedImage final : public RemaskedImage {
public:
    AlphaMaskedImage(const SourceBands& image, int32_t opacity) : RemaskedImage(image), opacity_(opacity) {}
    bool keepsFractions() const override { return true; }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        image_.source->read(image_.firstBand - 1 + firstBand, area, planes, resampling);
        // The mask is set on the opacity band's own plane, if that is among those read. With
        // opacity_ 4, a read from band 3 finds it in plane 1, and a read of bands 1 to 3 leaves
        // the masks alone.
        const int32_t plane = opacity_ - firstBand;
        if (plane >= 0 && plane < static_cast<int32_t>(planes.size()))
            maskNoData(planes[static_cast<size_t>(plane)], 0);
    }
    const int32_t opacity_;
};

// Whether a pixel is valid depends on all bands here, so each read needs all of them, however few
// were asked for.
class WholePixels final : public RemaskedImage {
public:
    using RemaskedImage::RemaskedImage;

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        std::optional<OwnedPlanes> ownPlanes;
        // A read of all bands goes straight into the caller's planes; otherwise separate planes
        // take them, and the wanted ones are copied out below.
        if (planes.size() < shape_->bands.size()) ownPlanes.emplace(planes[0].width, planes[0].height, shape_->bands);
        const std::span<const Plane> allPlanes = ownPlanes ? *ownPlanes : planes;
        image_.read(area, allPlanes, resampling);
        // Must be taken before the loop, which replaces the masks of the caller's planes, and
        // these may be the very planes it is taken from.
        const OwnedMask validAnywhere = validInAny(allPlanes);
        for (size_t i = 0; i < planes.size(); ++i) {
            const Plane& plane = planes[i];
            const size_t band = static_cast<size_t>(firstBand - 1) + i;
            if (ownPlanes) copyPart(allPlanes[band], 0, 0, plane, 0, 0, plane.width, plane.height);
            // Has to come before the new mask, while the old one still tells which cells this band
            // lacks. If red is NoData with value 0 but green is valid, red becomes a true 0. Cells
            // that no band has are set to 0 after the mask is replaced.
            if (const auto& noData = shape_->bands[band].noData) fillInvalid(plane, *noData);
            plane.mask.copy(0, validAnywhere, 0, validAnywhere.size());
            fillInvalid(plane, 0);
        }
    }
};

}  // namespace

SourceBands withWholePixels(const SourceBands& image) { return {std::make_shared<WholePixels>(image), 1, image.count}; }
SourceBands withoutTransparent(const SourceBands& image, int32_t opacity) {
    return {std::make_shared<AlphaMaskedImage>(image, opacity), 1, image.count};
}
std::vector<int32_t> colorRolesOf(IRaster* raster) {
    std::vector<int32_t> roles;
    for (const Ref<IRasterBand>& band : bandsIn(raster)) {
        const auto own = implementation<RasterBand>(band.get());
        // The list keeps one entry for each band, so that places in it match band numbers; a band
        // that isn't a RasterBand gives 0.
        roles.push_back(own ? own->info().colorRole : 0);
    }
    return roles;
}

SourceBands throughFilter(const SourceBands& image, rstPixelType type, const Ref<IPixelFilter>& filter) {
    const auto shape = image.source->shape();
    std::vector<BandOfRaster> bands;
    for (int32_t i = image.firstBand; i < image.firstBand + image.count; ++i)
        bands.push_back({SourceBands{image.source, i, 1}, std::nullopt, nullptr, shape});
    // The view has the image's own grid and reference, so the filter gets the cells without
    // resampling.
    const View view{shape->grid, shape->reference, nullptr, ResampleNearest};
    const auto plain = std::make_shared<RasterView>(view, std::move(bands), type);
    const OpenPixels over = sourceOver(plain, filter.get(), ResampleNearest);
    // If there is no source made for this filter, the filter itself is called on blocks of the
    // view.
    return {over ? over : blocksThrough(filter.get(), plain), 1, image.count};
}

std::shared_ptr<ColorCorrection> takeCorrection(IPixelFilter* filter) {
    auto holder = queryAs<IColorCorrectionFilter>(filter);
    // A list is searched only if the filter isn't a correction itself. Later entries replace
    // earlier ones in holder.
    if (const auto list = holder ? nullptr : queryAs<IPixelFilterCollection>(filter)) {
        int32_t count = 0;
        check(list->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IPixelFilter> one;
            check(list->get_Filter(i, one.out()));
            if (auto own = one.query<IColorCorrectionFilter>()) holder = std::move(own);
        }
    }
    if (!holder) return nullptr;
    auto correction = std::make_shared<ColorCorrection>();
    // The object is fetched before the filter loses its raster. A filter that holds no correction
    // object gives null in the end, like a filter of another kind.
    check(holder->get_ColorCorrection(correction->object.out()));
    check(holder->put_Raster(nullptr));
    correction->items = correction->object.query<IItemCorrections>();
    return correction->object ? correction : nullptr;
}

SourceBands correctedImage(const SourceBands& image, rstPixelType type,
                           const std::shared_ptr<ColorCorrection>& correction, const Ref<IRaster>& member) {
    return {std::make_shared<CorrectedPixels>(image, type, correction, member), 1, image.count};
}
SourceBands correctedItem(const SourceBands& image, const Ref<IItemCorrections>& corrections, int64_t row,
                          double turned) {
    return {std::make_shared<CorrectedItem>(image, corrections, row, turned), 1, image.count};
}

}  // namespace vexa

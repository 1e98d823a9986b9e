// Reads many rasters as one. They lie in a common grid of cells, each at its place. Where several have a pixel, a rule
// decides:
//
//     const std::vector<SourceBands> images = ...;
//     MosaicSource all(shape, images, {Overlap::last});
//
// A read opens only the images that the window touches, and reads only what may show. A pixel is the same whatever
// window it is read with. Rasters of other grids or references are brought into the common grid first (RasterView).
#pragma once

#include <vexa/mosaic_raster.h>

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/filled_windows.h"

#include <mutex>
#include <vector>

namespace vexa {

// How images that overlap are combined, in the order of the list.
enum class Overlap {
    first = 1,
    last,
    least,
    greatest,
    mean,   // rounded to the nearest integer for integer pixels
    blend,  // the next image is feathered in from its edges where others continue; without such edges it lies below
    sum,
    custom = 64,
};
struct MosaicRule {
    Overlap overlap = Overlap::first;
    double blendWidth = 10;           // cells from an image's edge to where it alone shows
    Ref<IMosaicOperator> custom;      // called by one thread at a time, which holds `operating`
    Colors colors;                    // the colormap of a mosaic with one band
    std::vector<Shape> footprints;    // of the images, empty for those without one; in the mosaic's reference
    std::vector<int32_t> colorRoles;  // of the bands, as in BandInfo
    bool isOneGrid = true;            // no image is resampled into the mosaic's cells
    bool tellsAllLevels = true;       // claims all pyramid levels, else only those of the shape
    std::vector<Description> descriptions = {};
    // Copies of a mosaic share it with the operator.
    std::shared_ptr<std::recursive_mutex> operating = std::make_shared<std::recursive_mutex>();
};

// For each band the smallest pixel type that holds the values of all images. Raises E_INVALIDARG when there is none, or
// when the images differ in their number of bands.
std::vector<SourceBand> bandsOfAll(std::span<const SourceBands> images);

// Whether the mosaic is a picture. Pictures are resampled image by image, which is faster: the edges aren't visible in
// them.
bool isPicture(const SourceShape& mosaic, std::span<const int32_t> colorRoles);

class MosaicSource final : public ColoredSource, public PartlyFilled {
public:
    // Images without a source are skipped. Raises E_INVALIDARG for an image whose cells or number of bands differ from
    // the shape.
    MosaicSource(SourceShape shape, std::vector<SourceBands> images, MosaicRule rule);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override;
    bool isCostly() const override {  // reading unpacks several files at the same time
        return images_.size() > 1 || (images_.size() == 1 && images_[0].pixels.source->isCostly());
    }
    // Operators of hosts expect the mosaic's own type, which also limits sums.
    bool keepsFractions() const override { return overlap_ < Overlap::sum; }
    uint64_t revision() const override;
    std::optional<std::vector<CellWindow>> filledWindows() const override;
    Colors colors(int32_t) const override { return colors_; }
    int32_t colorRole(int32_t band) const override {
        const auto place = static_cast<size_t>(band) - 1;
        return place < colorRoles_.size() ? colorRoles_[place] : 0;
    }
    std::vector<Description> descriptions() const override { return descriptions_; }

private:
    struct Image {
        SourceBands pixels;
        CellWindow place;  // in the grid
        Shape footprint;
    };
    struct Part;  // the part of a plane that an image fills

    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
    void readCells(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;
    std::vector<Part> partsIn(const CellArea& area, int32_t width, int32_t height) const;
    bool isSharedWork(std::span<const Part> parts, std::span<const Plane> planes) const;
    void readOnTop(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;
    void readBlended(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;
    void readByOperator(int32_t first, const CellArea& area, std::span<const Plane> planes,
                        Resampling resampling) const;
    bool hasSeams(const Image& image) const;
    void readMerged(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;

    const std::shared_ptr<const SourceShape> shape_;
    const Overlap overlap_;
    const double blendWidth_;
    const Ref<IMosaicOperator> custom_;
    const Colors colors_;
    const std::vector<int32_t> colorRoles_;
    const bool isOneGrid_;
    const std::vector<Description> descriptions_;
    const std::shared_ptr<std::recursive_mutex> operating_;
    std::vector<Image> images_;
    bool servesCoarser_ = false;   // some image has a cheaper way to read coarse cells than reading all pixels
    uint32_t commonLevels_ = ~0U;  // pyramid levels that fit all images (see levelsAt): bits 2, 4, 8, ...
    // The bounding window of each group of successive images, which are often neighbours. It lets a read skip most
    // groups, even with a hundred thousand images.
    static constexpr size_t groupSize = 64;
    std::vector<CellWindow> groups_;
};

}  // namespace vexa

// Many rasters read as one. They lie in one grid of cells, each at its place; where several have a pixel, a rule says what
// becomes of them:
//
//     const std::vector<SourceBands> images = ...;
//     MosaicSource all(shape, images, {Overlap::last});
//
// A window reads only the images that it touches, and of these only what may show. It gets the same pixels whatever the
// window is. Rasters of other grids or references are brought into this one first (RasterView).
#pragma once

#include <vexa/mosaic_raster.h>

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"

#include <mutex>
#include <vector>

namespace vexa {

// Images come one after the other, in the order of the list.
enum class Overlap {
    first = 1,
    last,
    least,
    greatest,
    mean,   // of whole numbers to the nearest one
    blend,  // the next image gains weight from its edges inwards, where others go on; without such edges it lies below
    sum,
    custom = 64,
};
struct MosaicRule {
    Overlap overlap = Overlap::first;
    double blendWidth = 10;           // cells from an image's edge to where it counts alone
    Ref<IMosaicOperator> custom;      // asked by one thread at a time
    Colors colors;                    // for which the values of the only band stand
    std::vector<Shape> footprints;    // of the images, as far as they have some; in the mosaic's reference
    std::vector<int32_t> colorRoles;  // of the bands, as BandInfo has them
    bool isOneGrid = true;            // the images lie in the mosaic's cells as they are
    bool tellsAllLevels = true;       // as if each image had all pyramids; else those of the shape
    std::vector<Description> descriptions = {};
};

// The smallest pixel types that hold all values of the images. Raises E_INVALIDARG when there is none, or when they differ in
// their number of bands.
std::vector<SourceBand> bandsOfAll(std::span<const SourceBands> images);

// In pictures nobody sees the edges of images, where these are resampled one by one, and they are drawn all the time.
bool isPicture(const SourceShape& mosaic, std::span<const int32_t> colorRoles);

class MosaicSource final : public ColoredSource {
public:
    // Images without a source are passed over. Raises E_INVALIDARG for one that has other cells or another number of bands
    // than the shape.
    MosaicSource(SourceShape shape, std::vector<SourceBands> images, MosaicRule rule);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override;
    bool isCostly() const override {  // several files are unpacked at the same time
        return images_.size() > 1 || (images_.size() == 1 && images_[0].pixels.source->isCostly());
    }
    uint64_t revision() const override;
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
    struct Part;  // of a plane that is being filled

    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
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
    mutable std::mutex operating_;
    std::vector<Image> images_;
    bool servesCoarser_ = false;   // some image needn't read all of its pixels for coarse cells
    uint32_t commonLevels_ = ~0U;  // of the images' pyramids, whose cells end where the images do: a bit each, 2, 4, 8
    // The cells around each so many images that follow each other, as neighbours often do: of a hundred thousand few are
    // looked at.
    static constexpr size_t groupSize = 64;
    std::vector<CellWindow> groups_;
};

}  // namespace vexa

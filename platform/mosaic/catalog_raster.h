// All images of a catalog as one raster. An image is opened when its pixels are first read (item_source.h).
#pragma once

#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/pixel_source.h"

namespace vexa {

// The raster lies in the catalog's reference. The definition of the mosaic dataset says which image lies on top, and
// how overlaps are combined. Images that are excluded, or whose bands don't match those of the first image, are left
// out. Raises E_FAIL when no image remains.
std::shared_ptr<const PixelSource> newCatalogSource(const MosaicStore& store);

// Counts bands with and without opacity. Images with an alpha band can be shown beside images without one. Many
// programs also mark infrared as alpha if it is the fourth band. So images with the same number of bands match,
// whatever their last band is called.
struct BandCount {
    BandCount(int32_t bands, std::span<const int32_t> colorRoles);
    int32_t total, colors;
    bool isCompatibleWith(const BandCount& other) const { return total == other.total || colors == other.colors; }
    bool differsInOpacityFrom(const BandCount& other) const { return total == other.total && colors != other.colors; }
    auto operator<=>(const BandCount&) const = default;
};

// Images that are left out for their number of bands, or whose values are shown as something else, with a sentence
// about each.
std::vector<MosaicStore::Refused> imagesOfOtherKinds(const MosaicStore& store);

}  // namespace vexa

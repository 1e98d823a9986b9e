// All images of a catalog as one raster. None is opened before its pixels are read (item_source.h).
#pragma once

#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/pixel_source.h"

namespace vexa {

// In the catalog's reference; the dataset's definition tells which image lies over which, and what becomes of overlaps.
// Images that are set aside or don't go with the first one stay out. Raises E_FAIL when none is left.
std::shared_ptr<const PixelSource> newCatalogSource(const MosaicStore& store);

// A band that tells how opaque the pixels are is no colour: images with one lie beside others without. But many programs call
// infrared so, as the fourth band: images with as many bands lie beside each other whatever these are called.
struct BandCount {
    BandCount(int32_t bands, std::span<const int32_t> colorRoles);
    int32_t all, colors;
    bool goesWith(const BandCount& other) const { return all == other.all || colors == other.colors; }
    bool isAtOddsWith(const BandCount& other) const { return all == other.all && colors != other.colors; }
    auto operator<=>(const BandCount&) const = default;
};

// Those that stay out for their bands, or whose values are taken for something else, with a sentence about each.
std::vector<MosaicStore::Refused> imagesOfOtherKinds(const MosaicStore& store);

}  // namespace vexa

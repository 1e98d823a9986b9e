// The record that a catalog keeps of each image, packed into its row: where the pixels are, and all descriptions. Code
// that goes through a catalog of 100,000 images opens no file, and gets the same answers when the images can't be
// reached.
#pragma once

#include <vexa/raster.h>

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/descriptions.h"

#include <span>

namespace vexa {

struct ItemRecord {
    RasterInfo raster;     // its path leads to the pixels
    std::string seenFrom;  // the same path relative to the folder of the catalog; empty if it is unknown
    // A histogram for each band, reduced to 256 bins to keep the rows short.
    std::vector<std::optional<BandHistogram>> histograms;
    // Only texts, numbers and arrays of them; other properties stay in the file.
    std::map<std::string, Variant> properties;
    Variant xform;  // from the image's own coordinates to the map, packed; empty when they are the same
    // The raster function that places the image, packed. Empty until it is changed. Its raster is the image, unless the
    // arguments name another one.
    Variant function;
    std::string groundFrom;  // the path of the function's elevation model relative to the folder of the catalog
    Colors colors;           // the palette of an image with a single band
    std::vector<Description> descriptions;  // of the image, then of each band; empty in older rows
    // The stamp of the image's files when they were described. 0: changes of the files can't be detected by it.
    int64_t stamp = 0;
    // `content` and `time` identify the image's own file after it was moved: a hash of its size and some of its bytes, and the
    // time of its last change in nanoseconds. 0: there is no such file, or the row is an older one.
    int64_t content = 0, time = 0;
    std::optional<double> date;  // date of acquisition; stored in a field of its own, so it isn't packed
    std::vector<uint8_t> file;   // a GeoTIFF with the pixels, if the row holds them itself; `raster.path` is empty then

    static ItemRecord of(const std::string& image);        // opens the image
    static ItemRecord holding(const SourceBands& pixels);  // holds a copy of the pixels

    // The stamp if it detects every change of the image. 0 for virtual rasters, whose pixels come from other files:
    // they have to be described each time.
    int64_t stampOfPixels() const { return raster.driver == "VRT" ? 0 : stamp; }

    // Tells whether the item shows the unchanged pixels of the image, only placed by `xform`. A function may compute
    // other pixels, or show another raster.
    bool showsImageItself() const;

    // Tells whether statistics can be stored with the image's file. For function rasters, parts of products and images
    // in archives they are lost with the open dataset, unless the row keeps them.
    bool keepsOwnStatistics() const;
    // Reads statistics that were computed since the row was written, and are stored with the image's file. Statistics
    // from before the file changed are dropped.
    void loadNewerStatistics();
    bool hasStatistics() const;  // of all bands, with histograms

    // `storeRelativePath` makes the path relative to a catalog. `findFrom` finds the image again for a catalog that was
    // moved or copied together with it; images that weren't moved are found where they were.
    void storeRelativePath(const std::string& catalog);
    void findFrom(const std::string& catalog);
    // The folders of an image before it came along with the catalog, the latest first. A catalog may be moved repeatedly.
    std::vector<std::string> cameFrom;
    // For an image that isn't there as seen from the catalog, though it was when the row was written: where it would be.
    // `raster.path` still leads to the old place. Both aren't stored.
    std::string missingAt, movedCatalog;
    // Whether another file has taken the place of the image. Statistics and other companions don't count.
    bool isReplaced() const;
    // The same for the function's elevation model. This takes longer, as the function has to be unpacked.
    void storeGroundPath(const std::string& catalog);
    void findGround(const std::string& catalog);

    void moveTo(const std::string& path);  // also updates the transform's and function's paths into the moved folder
    // Updates the paths in the transform and the function after a folder was moved.
    void followFolder(const std::string& from, const std::string& to);
    Variant ground() const;  // the function's elevation model

    std::vector<uint8_t> pack() const;
    static ItemRecord unpack(std::span<const uint8_t> bytes);  // raises E_FAIL for a damaged record
};

}  // namespace vexa

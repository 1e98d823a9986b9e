// What a catalog keeps of each of its images: where the pixels are and all that is said of them, packed into the row. So
// whoever goes through a catalog of 100,000 images opens no file, and gets the same answers when the images are out of
// reach.
#pragma once

#include <vexa/raster.h>

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/descriptions.h"

#include <span>

namespace vexa {

struct ItemRecord {
    RasterInfo raster;     // its path leads to the pixels
    std::string seenFrom;  // the same path, from the folder of the catalog; empty where nobody said it
    // A histogram for each band, of at most 256 bins: longer ones would make the rows too long.
    std::vector<std::optional<BandHistogram>> histograms;
    std::map<std::string, Variant> properties;  // texts, numbers and arrays of them; the file has the others
    Variant xform;  // from the image's own coordinates to the map, packed; empty when these are the map's
    // The raster function that puts the image into its place, packed. Empty until somebody has changed that; its raster is
    // the image unless it says another.
    Variant function;
    Colors colors;                          // for which the values of the only band stand
    std::vector<Description> descriptions;  // the image's own, then each band's; none in older rows
    int64_t stamp = 0;  // that the image's files had when they were described; 0: nobody can tell by them
    // Of the image's own file, which keeps them wherever it goes: of its size and some of its bytes; and when it was changed
    // last, in nanoseconds. 0: there is none, or the row is an older one.
    int64_t content = 0, time = 0;
    struct Place {
        std::string path;
        int64_t time = 0;
        bool hasFile() const;  // still the same one
    };
    std::vector<Place> elsewhere;  // where the same file lay before; it may be there still, on a disk that was away
    int64_t twin = 0;  // the row of another image of the same name and place, which is shown while this one is gone
    std::optional<double> date;  // when it was taken; stands in a field of its own, and isn't packed
    std::vector<uint8_t> file;   // a GeoTIFF with the pixels, when the row holds them itself; there is no path then

    static ItemRecord of(const std::string& image);        // opens it
    static ItemRecord holding(const SourceBands& pixels);  // a copy of them

    // The stamp, while its files say all of an image; 0 where these show other files, and it has to be described each time.
    int64_t stampOfPixels() const { return raster.driver == "VRT" ? 0 : stamp; }

    // Whether it shows the pixels of the image itself, where `xform` puts them. A function may do more, or show another one.
    bool showsImageItself() const;

    // Whether what is computed from the pixels can stand with the image's file. That of function rasters, parts of products and
    // images in archives is lost with the open dataset, unless the row keeps it.
    bool keepsOwnStatistics() const;
    // Takes over what was computed from the pixels since then, and stands in the image's file. What was known of them before
    // the file changed is forgotten.
    void learnStatistics();
    bool hasStatistics() const;  // with histograms, of all bands

    // For a catalog at this path. One that was moved or copied together with its images finds them there, and others where
    // they were.
    void leadFrom(const std::string& catalog);
    void findFrom(const std::string& catalog);
    bool liesAsBefore(const std::string& catalog) const;  // beside it

    // Whether there is nothing where its file was, nor a link. The disk may also be away.
    bool isGone() const;
    void moveTo(const std::string& path);  // what else lay in the folder has moved along
    // What a row knows of other places of its image, and of its twin.
    void rememberPlaces(const ItemRecord& before);

    std::vector<uint8_t> pack() const;
    static ItemRecord unpack(std::span<const uint8_t> bytes);  // raises E_FAIL for what is damaged

private:
    void moveWith(const std::string& catalog);
};

}  // namespace vexa

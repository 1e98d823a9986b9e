// Items of STAC catalogs, versions 1.0 and 1.1. A GeoJSON feature describes a scene whose bands are in several files,
// its assets. An item opens like a file by its path ("scene/item.json"), with the bands of all assets that hold data.
//
// An item may come from strangers. Its links can only lead to web servers or, from an item on the disk, to other files
// there, and only images are opened.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

struct StacBand {
    std::string name, unit;
    // GDAL's name of the pixel type; empty if the item doesn't say
    std::string type;
    std::optional<double> noData, scale, offset, wavelength, width;  // the last two in micrometres
    bool isMasked = false;                                           // the file has a mask and no NoData value
};
struct StacAsset {
    std::string key, address;  // a path or a URL
    int32_t columns = 0, rows = 0;
    std::optional<std::array<double, 6>> transform;  // GDAL's geotransform
    std::string reference;                           // a code, WKT or PROJJSON
    std::string groundPoints;                        // for radar images: XML as in GDAL's virtual rasters
    std::vector<StacBand> bands;

    // True if the item describes the asset completely, so that its file isn't opened before pixels are read.
    bool isTold() const;
};
struct StacItemInfo {
    std::string address, date;
    std::vector<StacAsset> assets;  // those with data, in the item's order; at least one
};

// Raises E_FAIL when the text is no item, or has no readable asset.
StacItemInfo GetSTACItemInfo(const std::string& text, const std::string& address);

void registerStac();

}  // namespace vexa

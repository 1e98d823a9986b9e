// Items of STAC catalogs, versions 1.0 and 1.1: a GeoJSON feature tells of one scene, whose bands lie in several files, its
// assets. An item opens like a file, by its path ("scene/item.json"); its bands are those of all assets that hold data.
//
// An item is somebody else's text: its links count only where they lead to web servers or, from an item on the disk, to other
// files there, and then to images alone.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

struct StacBand {
    std::string name, unit;
    std::string type;                                                // GDAL's name for it; empty: the item doesn't tell
    std::optional<double> noData, scale, offset, wavelength, width;  // the last two in micrometres
    bool isMasked = false;                                           // the file has a mask, and no value for holes
};
struct StacAsset {
    std::string key, address;  // a path or a URL
    int32_t columns = 0, rows = 0;
    std::optional<std::array<double, 6>> transform;  // as GDAL has it
    std::string reference;                           // a code, WKT or PROJJSON
    std::string groundPoints;                        // what places a radar image, as GDAL's virtual rasters have it
    std::vector<StacBand> bands;

    bool isTold() const;  // all of it, so that nobody has to open the file before he reads its pixels
};
struct StacItemInfo {
    std::string address, date;
    std::vector<StacAsset> assets;  // those that hold data, in their order; never none
};

// Raises E_FAIL when this is no item, or has nothing that can be read.
StacItemInfo GetSTACItemInfo(const std::string& text, const std::string& address);

void registerStac();

}  // namespace vexa

// What somebody wrote into a raster about it and its bands: properties, names and units. It stays true when the pixels
// change, so it goes along when a raster is made anew.
#pragma once

#include "platform/raster_store/raster_source.h"

#include <map>

namespace vexa {

struct Description {
    std::map<std::string, std::string> items;
    std::string name, unit;
    bool empty() const { return items.empty() && name.empty() && unit.empty(); }
};

std::vector<Description> descriptionsOf(const RasterSource& source);  // the raster's own, then each band's
// To a raster of as many bands, as far as its format can keep them.
void writeDescriptions(const std::vector<Description>& all, const std::string& path);

}  // namespace vexa

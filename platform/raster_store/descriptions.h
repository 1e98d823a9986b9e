// What somebody wrote into a raster about it and its bands: properties, names, units, what numbers stand for, and classes. It
// stays true when the pixels are put elsewhere, so it goes along wherever a band stays the same one.
#pragma once

#include "platform/raster_store/raster_info.h"

#include <map>

class GDALDataset;

namespace vexa {

class PixelSource;

struct Description {
    std::map<std::string, std::string> items;
    std::string name, unit;
    double scale = 1, offset = 0;         // from stored numbers to those that are meant
    std::vector<std::string> classNames;  // of the values 0, 1, 2, ...
    AttributeTable table;

    bool hasScale() const { return scale != 1 || offset != 0; }
    bool empty() const { return items.empty() && name.empty() && unit.empty() && !hasScale(); }
};

// The raster's own, then each band's. None when the source tells nothing.
std::vector<Description> descriptionsOf(const PixelSource& source);

// To a raster of as many bands, as far as its format can keep them. Classes go their own ways: only bands of whole numbers
// have any, and files keep their tables in several forms.
void writeDescriptions(const std::vector<Description>& all, const std::string& path);
// To one that is being written: what it can't keep is passed over.
void tellDescriptions(const std::vector<Description>& all, GDALDataset& dataset);

}  // namespace vexa

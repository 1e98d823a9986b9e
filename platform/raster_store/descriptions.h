// What somebody wrote into a raster about it and its bands: properties, names, units, what numbers stand for, and classes. It
// stays true when the pixels are put elsewhere, so it goes along wherever a band stays the same one.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_info.h"

#include <map>

class GDALDataset;

namespace vexa {

struct Description {
    std::map<std::string, std::string> items;
    std::string name, unit;
    double scale = 1, offset = 0;         // from stored numbers to those that are meant
    std::vector<std::string> classNames;  // of the values 0, 1, 2, ...
    AttributeTable table;

    bool hasScale() const { return scale != 1 || offset != 0; }
    bool empty() const { return items.empty() && name.empty() && unit.empty() && !hasScale(); }
};

// Leaves of the items what others say, too.
void keepCommon(std::map<std::string, std::string>& items, const std::map<std::string, std::string>& others);

// The raster's own, then each band's. None when the source tells nothing.
std::vector<Description> descriptionsOf(const PixelSource& source);

// Of a raster that is made of others. Each band tells what the one tells whose values it keeps; without a source it has other
// values. The raster tells what all say that it is made of: where they were taken on one day, it was, too.
std::vector<Description> descriptionsOver(std::vector<std::shared_ptr<const PixelSource>> inputs,
                                          const std::vector<SourceBands>& kept);

// To a raster of as many bands, as far as its format can keep them. Classes go their own ways: only bands of whole numbers
// have any, and files keep their tables in several forms.
void writeDescriptions(const std::vector<Description>& all, const std::string& path);
// To one that is being written: what it can't keep is passed over.
void tellDescriptions(const std::vector<Description>& all, GDALDataset& dataset);

}  // namespace vexa

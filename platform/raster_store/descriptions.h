// The description of a raster and its bands that users or suppliers wrote: properties, names, units, scales and
// classes. It doesn't depend on the georeference, and is passed on with each band whose meaning stays the same.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_info.h"

#include <map>

class GDALDataset;

namespace vexa {

struct Description {
    std::map<std::string, std::string> items;
    std::string name, unit;
    double scale = 1, offset = 0;         // value = stored number * scale + offset
    std::vector<std::string> classNames;  // of the values 0, 1, 2, ...
    AttributeTable table;

    bool hasScale() const { return scale != 1 || offset != 0; }
    bool empty() const { return items.empty() && name.empty() && unit.empty() && !hasScale(); }
};

// Removes items that `others` doesn't have, or has with another value.
void keepCommon(std::map<std::string, std::string>& items, const std::map<std::string, std::string>& others);

// The description of the raster, then that of each band. Empty when the source has none.
std::vector<Description> descriptionsOf(const PixelSource& source);

// Descriptions for a raster that is computed from others. Each band gets the description of the band in `bandOrigins` whose
// values it has unchanged; an empty source means new values. The raster gets the items that all inputs agree on, such
// as a common date of acquisition.
std::vector<Description> descriptionsOver(std::vector<std::shared_ptr<const PixelSource>> inputs,
                                          const std::vector<SourceBands>& bandOrigins);

// Writes descriptions to a raster with the same number of bands, as far as its format can hold them. Classes are
// written elsewhere: only integer bands have any, and formats store them in several forms.
void writeDescriptions(const std::vector<Description>& descriptions, const std::string& path);
// Writes descriptions to a dataset that isn't finished yet. Items that it can't hold are skipped.
void writeDescriptionsTo(const std::vector<Description>& all, GDALDataset& dataset);

}  // namespace vexa

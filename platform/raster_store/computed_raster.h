// Rasters that are computed while they are read. They get names by which they open like files, so all code for files
// works on them. Pixels go directly from the source to the reader; GDAL only gets the description of the raster.
//
//     const auto raster = RasterSource::open(nameOf(source));
//
// A name is valid as long as anyone holds the source. Everyone who has opened the name holds it.
#pragma once

#include "platform/raster_core/pixel_source.h"
#include "platform/raster_store/descriptions.h"

#include <string>
#include <string_view>

class GDALDataset;

namespace vexa {

// A source that knows the colours, roles and descriptions of its bands. Other sources inherit them from the source of
// their pixels.
class ColoredSource : public PixelSource {
public:
    Origin originOf(int32_t) const final { return {}; }
    virtual Colors colors(int32_t band) const = 0;          // the palette; empty if values are no codes
    virtual int32_t colorRole(int32_t) const { return 0; }  // see BandInfo::colorRole
    virtual std::vector<Description> descriptions() const { return {}; }
};
Colors colorsOf(const PixelSource& source, int32_t band);  // also for files
inline constexpr int32_t opacityRole = 6;                  // see BandInfo::colorRole
int32_t colorRoleOf(const PixelSource& source, int32_t band);
// The role of a band after its values were changed. It is no longer a palette index or opacity: as opacity, the new
// values would hide pixels.
int32_t roleOfOthers(int32_t role);

std::string nameOf(const std::shared_ptr<const PixelSource>& source);  // a new name at each call
// The path of GDAL's .aux.xml file in memory for such a raster. A file that is written before the raster is opened sets
// its statistics and descriptions.
std::string auxFileInMemory(const std::string& name);
bool isComputedRaster(std::string_view path);  // tells whether a path is such a name

inline constexpr auto computedRasterDriver = "FunctionRaster";
std::shared_ptr<const PixelSource> sourceBehind(GDALDataset& dataset);  // null if the dataset belongs to another driver
void registerComputedRasters();

}  // namespace vexa

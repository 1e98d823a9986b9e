// Rasters that are computed while they are read, under names by which they open like files: whatever works on files works
// on them, too. Their pixels go straight from the source to who reads them; GDAL only learns what the raster is.
//
//     const auto raster = RasterSource::open(nameOf(source));
//
// A name is good as long as somebody holds the source, which everybody does who has opened it.
#pragma once

#include "platform/raster_core/pixel_source.h"
#include "platform/raster_store/descriptions.h"

#include <string>
#include <string_view>

class GDALDataset;

namespace vexa {

// Of sources that know themselves what their bands are and stand for, and don't leave it to whose pixels they hand on.
class ColoredSource : public PixelSource {
public:
    Origin originOf(int32_t) const final { return {}; }
    virtual Colors colors(int32_t band) const = 0;          // none: its values are no such
    virtual int32_t colorRole(int32_t) const { return 0; }  // of a band, as BandInfo has it
    virtual std::vector<Description> descriptions() const { return {}; }
};
Colors colorsOf(const PixelSource& source, int32_t band);  // also of files
int32_t colorRoleOf(const PixelSource& source, int32_t band);
// Of a band that has other values by now: they are no codes of a palette, and pixels would vanish by what isn't their opacity.
int32_t roleOfOthers(int32_t role);

std::string nameOf(const std::shared_ptr<const PixelSource>& source);  // another one each time
// The file in memory where GDAL keeps what is said of such a raster. Who writes it before the raster is opened has said it.
std::string notesOn(const std::string& name);
bool isComputedRaster(std::string_view path);  // whether it is such a name

inline constexpr auto computedRasterDriver = "FunctionRaster";
std::shared_ptr<const PixelSource> sourceBehind(GDALDataset& dataset);  // null for the dataset of any other driver
void registerComputedRasters();

}  // namespace vexa

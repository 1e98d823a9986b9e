// What a new raster file has to hold, whatever its driver says of it.
#pragma once

#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"

#include <cpl_string.h>

namespace vexa {

// Raises E_INVALIDARG for a name that stands for what is made of other rasters.
void checkHoldsPixels(const std::string& path);

// The type that the format has for these pixels; raises an error where it has none.
rstPixelType storedType(const RasterFormat& format, rstPixelType type);
bool holdsAll(rstPixelType type, rstPixelType values);
// A value that the pixels can't have marks none of them.
std::optional<double> usableNoData(std::optional<double> value, rstPixelType type);

struct FileSize {
    int64_t columns, rows;
    size_t bands;
    bool hasPlainBands = false;  // it is known that the last one isn't opacity
};
// The caller's options come last and win.
CPLStringList creationOptions(const RasterFormat& format, rstPixelType type, const FileSize& size,
                              const std::vector<std::string>& more);
// Raises E_INVALIDARG where the packing of a TIFF file can't hold such pixels: JPEG has none of 16 bits. Whoever writes asks
// before the file is begun, as GDAL's threads would neither stop nor say whose file it was.
void checkPacking(const RasterFormat& format, rstPixelType type, const FileSize& size, const CPLStringList& options);
// Whether files made with these options give back other values: none of them can tell of holes then.
bool changesPixels(const RasterFormat& format, const CPLStringList& options);

struct WantedFile {
    int32_t columns = 0, rows = 0;
    rstPixelType type = PT_U8;
    std::optional<std::array<double, 6>> transform;
    SpatialReference reference;
    std::vector<std::optional<double>> noData;  // of each band
    Colors colors;
    bool hasPlainBands = false;  // as in FileSize
    std::vector<std::string> classNames;
    std::vector<Description> descriptions;
};

// Some drivers answer "done" and have changed the pixels, split the raster or dropped what tells of its holes or its place.
// What only lacks a place in the file goes into its companion. `hasHoles` answers for a band, from 0.
void checkWritten(const std::string& target, const std::string& written, const WantedFile& wanted,
                  const std::function<bool(size_t band)>& hasHoles);

// Where the format can't, the pixels are worth more.
void keepColors(RasterSource& raster, const Colors& colors);
void keepClassNames(RasterSource& raster, const std::vector<std::string>& names);
void keepStatistics(RasterSource& raster, const std::vector<StatisticsOfBand>& known);

}  // namespace vexa

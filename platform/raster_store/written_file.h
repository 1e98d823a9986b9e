// Makes sure that a new raster file holds everything that it should, because drivers may lose data without an error.
#pragma once

#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"

#include <cpl_string.h>

namespace vexa {

// Raises E_INVALIDARG for the name of a catalog or function raster, which hold no pixels of their own.
void checkHoldsPixels(const std::string& path);

// The type in which the format stores such pixels; raises an error if it has none.
rstPixelType storedType(const RasterFormat& format, rstPixelType type);
bool holdsAll(rstPixelType type, rstPixelType values);
// Empty if pixels of this type can't have the value: it then marks none of them.
std::optional<double> usableNoData(std::optional<double> value, rstPixelType type);

struct FileSize {
    int64_t columns, rows;
    size_t bands;
    bool hasPlainBands = false;  // it is known that the last band isn't opacity
};
// Options in `more` override the others.
CPLStringList creationOptions(const RasterFormat& format, rstPixelType type, const FileSize& size,
                              const std::vector<std::string>& more);
// COG files always have pyramids. By default, GDAL would make them by cubic interpolation, which spreads not-a-number and
// mixes classes. Unless `options` say how they are made, this adds what suits the pixels.
void choosePyramids(const RasterFormat& format, rstPixelType type, GDALDataset& pixels, CPLStringList& options);
// GDAL's name of the method by which pyramids are made.
const char* pyramidMethod(Resampling resampling);
// Raises E_INVALIDARG if the compression of a TIFF file doesn't support such pixels; JPEG has no 16-bit pixels, for
// example. Call it before the file is begun: GDAL's compression threads neither stop at an error nor say which file it
// was.
void checkPacking(const RasterFormat& format, rstPixelType type, const FileSize& size, const CPLStringList& options);
// True for lossy compression.
bool changesPixels(const RasterFormat& format, const CPLStringList& options);
// True if the compression also changes a NoData value, and pixels beside it become equal to it. A mask has to mark the
// holes then.
bool blursNoData(const RasterFormat& format, const CPLStringList& options);

struct WantedFile {
    int32_t columns = 0, rows = 0;
    rstPixelType type = PT_U8;
    std::optional<std::array<double, 6>> transform;
    SpatialReference reference;
    std::vector<std::optional<double>> noData;  // for each band
    Colors colors;
    bool hasPlainBands = false;  // see FileSize
    std::vector<std::string> classNames;
    std::vector<Description> descriptions;
};

// Reads the finished file and raises an error if data was lost. Some drivers report success although they changed
// pixels, split the raster, or dropped its NoData values or georeference. What the file lacks is added to its companion
// if possible. `hasHoles` tells whether a band (from 0) has invalid pixels.
void checkWritten(const std::string& target, const std::string& writtenPath, const WantedFile& expectedFile,
                  const std::function<bool(size_t band)>& hasHoles);

// Colours, class names and statistics are written if the format can hold them. Errors are ignored, because the pixels
// are more important.
void keepColors(RasterSource& raster, const Colors& colors);
void keepClassNames(RasterSource& raster, const std::vector<std::string>& names);
void keepStatistics(RasterSource& raster, const std::vector<StatisticsOfBand>& known);

}  // namespace vexa

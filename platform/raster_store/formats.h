// Raster formats by their names: the names that hosts use, the GDAL driver behind each, and the files that it writes.
#pragma once

#include <vexa/packings.h>
#include <vexa/pixel_type.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

struct RasterFormat {
    std::string name;                  // "TIFF", "IMAGINE Image"; GDAL's name if hosts have none
    std::string driver;                // GDAL's short name
    std::string extension;             // without a dot; empty for folders without one
    std::vector<std::string> options;  // make the driver write this variant of the format, without loss
    bool isFolder = false;
    bool canCreate = false;  // can be written block by block
    bool canCopy = false;    // can be written from a finished raster
    bool canEdit = false;    // can change pixels of an existing file; others are written as a whole
    bool hasNoData = false;  // files contain a NoData value, and few programs look for a mask beside them
    bool isWritable() const { return canCreate || canCopy; }
};

// Finds a format by name, extension or driver, ignoring letter case; empty when there is none.
std::optional<RasterFormat> findFormat(std::string_view name);
std::optional<RasterFormat> formatOfPath(std::string_view path);  // by the extension
RasterFormat formatNamed(std::string_view name);                  // raises E_INVALIDARG
std::string formatNameOf(std::string_view driver);
// True if the format has a validity mask for each band. Most formats have one mask for all bands.
bool hasMaskForEachBand(std::string_view driver);
// True if all bands have the same value for no data, and no companion can tell another one.
bool hasOneNoData(std::string_view driver);
inline constexpr auto formatWithMaskForEachBand = "CRF";
// The path at which a raster with this name is written. MRF files need their extension, because the pixels are in files
// named by the stem.
std::string pathIn(const RasterFormat& format, const std::string& path);
std::string driverOf(
    const std::string& path);  // the driver that recognises the file by its content; empty when none does

// The smallest pixel type of the format that holds every value of `type`; empty when it has none.
std::optional<rstPixelType> storableType(const RasterFormat& format, rstPixelType type);

}  // namespace vexa

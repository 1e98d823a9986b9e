// The formats of raster files by their names: what hosts call them, which driver stands behind each, and which
// files they make.
#pragma once

#include <vexa/packings.h>
#include <vexa/pixel_type.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

struct RasterFormat {
    std::string name;                  // "TIFF", "IMAGINE Image"; for formats that hosts have no name for, GDAL's
    std::string driver;                // GDAL's short name
    std::string extension;             // without a dot; empty for folders without one
    std::vector<std::string> options;  // that make the driver write this format, and without loss
    bool isFolder = false;
    bool canCreate = false;  // block by block
    bool canCopy = false;    // from a finished raster
    bool canEdit = false;    // pixels of a file that is there; others are written as a whole
    bool hasNoData = false;  // its files name a value for holes, and few programs look for a mask beside them
    bool isWritable() const { return canCreate || canCopy; }
};

// By a name, an extension or a driver, in any letter case; none when there is no such format.
std::optional<RasterFormat> findFormat(std::string_view name);
std::optional<RasterFormat> formatOfPath(std::string_view path);  // by its extension
RasterFormat formatNamed(std::string_view name);                  // raises E_INVALIDARG
std::string formatNameOf(std::string_view driver);
// In files of most formats one mask tells of the holes of all bands.
bool hasMaskForEachBand(std::string_view driver);
inline constexpr auto formatWithMaskForEachBand = "CRF";
// Where a raster of this name is written. Files of MRF need their extension: what stands before it names their pixels.
std::string pathIn(const RasterFormat& format, const std::string& path);
std::string driverOf(
    const std::string& path);  // the one that claims the file, after a look into it; empty when none does

// The smallest type that the format stores and that holds every value of `type`; none when it has no such type.
std::optional<rstPixelType> storableType(const RasterFormat& format, rstPixelType type);

}  // namespace vexa

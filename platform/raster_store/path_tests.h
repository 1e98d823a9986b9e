// Tells what a name or a path stands for. Most functions only look at the name and the folder; those that open the file
// say so.
#pragma once

#include <vexa/types.h>

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace vexa {

bool IsDatasetURL(std::string_view name);    // a web address, or a path in a cloud store
bool IsCloudStorage(std::string_view path);  // "/vsis3/..." and its like, "s3://..."

// The possible extensions of the file with the pixels of an MRF file.
inline constexpr std::array<std::string_view, 7> besideMrf{".idx", ".ppg", ".pjg", ".pzp", ".ptf", ".til", ".lrc"};

// One raster of a file that holds several, such as NETCDF:"file.nc":temperature.
bool IsSubDataset(std::string_view name);
std::string ExtractFileName(std::string_view name);  // the file in such a name; any other name unchanged

// Tells whether a path can be a raster: an existing file or folder that isn't just a companion of another raster, or
// one raster of a file that holds several. The content isn't checked.
bool isRasterPath(const std::string& path);
bool IsRasterFile(const std::string& path);  // opens the file: true if a format recognises it

bool IsVexaGrid(const std::string& path);   // a folder with hdr.adf, the header of a grid
bool IsCRF(std::string_view formatOrPath);  // the name of the format, or a folder that is a block store
bool IsVEXACacheDataset(const std::string& path);
bool IsMosaicDataset(std::string_view path);  // by the extension; false for a folder with such a name

// The path of an image in a mosaic dataset: "City.qmd/Raster.OBJECTID=7".
struct MosaicItemPath {
    std::string catalog, condition;
};
std::optional<MosaicItemPath> mosaicItemPath(std::string_view path);

// The class of dataset that opens this path: mosaic datasets, their images and function rasters have classes of their
// own.
Guid datasetClass(std::string_view path);

}  // namespace vexa

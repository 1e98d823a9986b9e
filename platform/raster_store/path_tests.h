// What a name or a path stands for. Most answers come from the name and a look at the folder; the file itself is opened
// only where that is said.
#pragma once

#include <vexa/types.h>

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace vexa {

bool IsDatasetURL(std::string_view name);    // a web address, or a path in a cloud store
bool IsCloudStorage(std::string_view path);  // "/vsis3/..." and its like, "s3://..."

// Where the pixels of an MRF file lie, in place of its own ending.
inline constexpr std::array<std::string_view, 7> besideMrf{".idx", ".ppg", ".pjg", ".pzp", ".ptf", ".til", ".lrc"};

// One raster out of a file that holds several: NETCDF:"file.nc":temperature.
bool IsSubDataset(std::string_view name);
std::string ExtractFileName(std::string_view name);  // the file in such a name; any other name as it is

// Whether it can be a raster at all: a file or folder that is there and not merely the companion of another raster, or
// one out of several. What it holds is seen when it is opened.
bool IsRasterPath(const std::string& path);
bool IsRasterFile(const std::string& path);  // looks into the file: some format claims it

bool IsVexaGrid(const std::string& path);   // a folder with a grid
bool IsCRF(std::string_view formatOrPath);  // the format's name, or a folder of raster blocks
bool IsVEXACacheDataset(const std::string& path);
bool IsMosaicDataset(std::string_view path);  // by its name, which a folder may have, too

// One image of a mosaic dataset: "City.qmd/Raster.OBJECTID=7".
struct MosaicItemPath {
    std::string catalog, condition;
};
std::optional<MosaicItemPath> mosaicItemPath(std::string_view path);

// Of the dataset that opens this path: catalogs, their images and function rasters have their own.
Guid datasetClass(std::string_view path);

}  // namespace vexa

// Lists the datasets in folders, lists and containers: texts, each with the kind of thing that it names. The kind is
// found out here, once, so that handing an entry out later opens nothing.
#pragma once

#include <vexa/dataset.h>

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

enum class EntryKind {
    raster,       // a file or folder in its workspace
    cache,        // a folder of tiles
    mosaic,       // a file that describes a mosaic of others
    product,      // a folder or file of a sensor's delivery
    productPart,  // "product/part"
    variable,     // "file\variable"
    band,         // "dataset\band"
};
struct DatasetEntry {
    EntryKind kind;
    std::string text;
};

// The datasets of a folder, by their names. The pattern is that of file names ("*.tif"); an empty one takes all. A host
// that cancels gets the entries found until then.
std::vector<DatasetEntry> datasetsOfFolder(const std::string& folder, vexaDatasetType type,
                                           std::string_view pattern = {});
// The datasets among these files and folders of `folder`.
std::vector<DatasetEntry> datasetsAmong(const std::string& folder, std::span<const std::string> names,
                                        vexaDatasetType type);
// The dataset at this path; for a text file, the datasets whose paths it lists, one a line.
std::vector<DatasetEntry> datasetsOfList(const std::string& path);
// The rasters of a sensor product, or the variables in a file. Empty for a dataset that is a single raster.
std::vector<DatasetEntry> rastersIn(IDatasetName* dataset);
// The same as `rastersIn`; for a single raster, its bands.
std::vector<DatasetEntry> partsOf(IDatasetName* dataset);

bool isFolder(const std::string& path);  // false, too, if the path can't be read
// All visible files and folders, by full paths; folders end with a separator.
std::vector<std::string> pathsInFolder(const std::string& folder, std::string_view pattern = {});

}  // namespace vexa

// What is found in folders, lists and datasets: texts, each with the kind of thing that it names. All is decided here,
// once, so that handing it out later opens nothing.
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
// that cancels gets what was found until then.
std::vector<DatasetEntry> datasetsOfFolder(const std::string& folder, vexaDatasetType type,
                                           std::string_view pattern = {});
// Of these files and folders in it only.
std::vector<DatasetEntry> datasetsAmong(const std::string& folder, std::span<const std::string> names,
                                        vexaDatasetType type);
// The dataset of this path, or those whose paths stand in this text file, one a line.
std::vector<DatasetEntry> datasetsOfList(const std::string& path);
// A sensor's rasters or variables in a file or folder; none for one that is a single raster.
std::vector<DatasetEntry> rastersIn(IDatasetName* dataset);
// Those, or the bands of a dataset.
std::vector<DatasetEntry> partsOf(IDatasetName* dataset);

bool isFolder(const std::string& path);  // one that can't be looked at is none
// All that isn't hidden, by full paths; folders end with a separator.
std::vector<std::string> pathsInFolder(const std::string& folder, std::string_view pattern = {});

}  // namespace vexa

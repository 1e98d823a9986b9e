/*
 * Turns folders, path lists and dataset names into entries that pair a kind with a text. Folder
 * listings go from the sorted names through kindOf, which applies the wanted type, while path
 * lists run similar tests without a type. For a dataset name, rastersIn gives product parts or
 * variables, and partsOf falls back to opening the dataset and naming its bands. The order of the
 * tests decides the kind when a path would pass more than one. What the text is relative to
 * differs: names for folders, full paths for product parts and variables, and paths as given for
 * lists.
 */
#include "dataset/dataset_entries.h"

#include <vexa/function_raster.h>

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/products/sensor_product.h"
#include "platform/raster_store/slices/variable_path.h"

#include <algorithm>
#include <filesystem>
#include <fnmatch.h>
#include <optional>
#include <set>

namespace vexa {
namespace {

std::vector<std::string> namesInFolder(const std::string& folder, std::string_view pattern) {
    const std::string wanted(pattern == "*.*" ? "" : pattern);  // hosts mean all files by "*.*", with or without a dot
    std::vector<std::string> names;
    std::error_code none;
    // With the error code, a folder that can't be opened gives an iterator already at its end, and
    // so an empty list instead of an exception.
    for (const auto& entry : std::filesystem::directory_iterator(folder, none)) {
        const std::string name = entry.path().filename().string();
        // fnmatch returns 0 for a match. It minds the case here: "*.tif" takes "a.tif" but not
        // "a.TIF".
        if (!name.starts_with('.') && (wanted.empty() || fnmatch(wanted.c_str(), name.c_str(), 0) == 0))
            names.push_back(name);
    }
    // The file system promises no order, so sorting makes the listing repeatable.
    std::sort(names.begin(), names.end());
    return names;
}

std::optional<EntryKind> rasterKind(const std::string& path) {
    // Products are tested first, so a path that can also be read as a raster is still listed as a
    // product.
    if (isSensorProduct(path)) return EntryKind::product;
    const bool isFunction = datasetClass(path) == classes::FunctionRasterDataset && fileExists(path);
    return isFunction || IsRasterFile(path) ? std::optional(EntryKind::raster) : std::nullopt;
}

std::optional<EntryKind> kindOf(const std::string& path, vexaDatasetType type) {
    const bool isMosaic = IsMosaicDataset(path);
    // A mosaic never reaches the raster tests. Asked for DatasetRaster it gives nothing, rather
    // than being listed as a plain raster; asked for DatasetMosaic, whatever isn't a mosaic gives
    // nothing. Other types let both through.
    if (type != DatasetMosaic && !isMosaic) {
        if (isFolder(path) && IsVEXACacheDataset(path)) return EntryKind::cache;
        if (const auto kind = rasterKind(path)) return kind;
    }
    return isMosaic && type != DatasetRaster ? std::optional(EntryKind::mosaic) : std::nullopt;
}

}  // namespace

bool isFolder(const std::string& path) {
    std::error_code none;
    return std::filesystem::is_directory(path, none);
}

std::vector<DatasetEntry> datasetsAmong(const std::string& folder, std::span<const std::string> names,
                                        vexaDatasetType type) {
    std::vector<DatasetEntry> entries;
    RasterStatusHelper status;
    for (const std::string& name : names) {
        if (status.IsCancelled()) break;
        // Callers may pass full paths; only the last part counts, and it is looked up in `folder`.
        // The entry keeps this short name, so it has meaning only together with the folder.
        const std::string own = splitPath(name).name;
        if (const auto kind = kindOf(joinPath(folder, own), type)) entries.push_back({*kind, own});
    }
    return entries;
}

std::vector<DatasetEntry> datasetsOfFolder(const std::string& folder, vexaDatasetType type, std::string_view pattern) {
    return datasetsAmong(folder, namesInFolder(folder, pattern), type);
}

std::vector<std::string> pathsInFolder(const std::string& folder, std::string_view pattern) {
    std::vector<std::string> paths;
    for (const std::string& name : namesInFolder(folder, pattern)) {
        const std::string path = joinPath(folder, name);
        // Joining with an empty name adds the closing separator that tells folders from files.
        paths.push_back(isFolder(path) ? joinPath(path, "") : path);
    }
    return paths;
}

std::vector<DatasetEntry> datasetsOfList(const std::string& path) {
    std::vector<std::string> paths{path};
    std::string text;
    // The file is read as a list only after these tests fail. If it can't be read, the path itself
    // stays as the single candidate.
    if (!IsMosaicDataset(path) && !IsRasterFile(path) && !isFolder(path) && readFileIfThere(path, text))
        paths = splitList(text, "\r\n");
    std::vector<DatasetEntry> entries;
    for (const std::string& one : paths) {
        // Skips empty lines and those of one character, which name no dataset here.
        if (one.size() < 2) continue;
        if (IsMosaicDataset(one)) entries.push_back({EntryKind::mosaic, one});
        else if (isFolder(one) && IsVEXACacheDataset(one)) entries.push_back({EntryKind::cache, one});
        else if (const auto kind = rasterKind(one)) entries.push_back({*kind, one});
    }
    return entries;
}

std::vector<DatasetEntry> rastersIn(IDatasetName* dataset) {
    Ref<IWorkspaceName> workspace;
    Bstr folder, name;
    check(dataset->get_WorkspaceName(workspace.out()));
    // A name without a workspace leaves the folder empty, and the dataset's name then has to serve
    // as the path.
    if (workspace) check(workspace->get_PathName(folder.out()));
    check(dataset->get_Name(name.out()));
    const std::string path = joinPath(folder.str(), name.str());
    std::vector<DatasetEntry> entries;
    if (isSensorProduct(path)) {
        for (const std::string& part : namesInProduct(path))
            entries.push_back({EntryKind::productPart, path + "/" + part});
        return entries;
    }
    const auto [file, variable] = splitVariablePath(path);
    // A path that already names a variable is a single raster, so the list stays empty instead of
    // naming its neighbours.
    if (variable.empty())
        for (const std::string& one : variableNames(file)) entries.push_back({EntryKind::variable, file + "\\" + one});
    return entries;
}

std::vector<DatasetEntry> partsOf(IDatasetName* dataset) {
    if (!dataset) fail(E_POINTER);
    const bool isContainer = !!queryAs<IRasterDatasetContainerName>(dataset);
    // A container returns its rasters even when there are none. Any other dataset needs at least
    // two: a file with one variable is treated as a single raster and gives its bands.
    if (auto rasters = rastersIn(dataset); isContainer || rasters.size() > 1) return rasters;
    const auto name = queryAs<IName>(dataset);
    Ref<IUnknown> openedDataset;
    Bstr text;
    if (!name) fail(E_FAIL, "The name can't be opened.");
    check(name->Open(openedDataset.out()));
    check(dataset->get_Name(text.out()));
    if (!openedDataset.query<IRasterBandCollection>()) fail(E_FAIL, "The dataset has no bands.");
    std::vector<DatasetEntry> entries;
    std::set<std::string> names;
    int32_t number = 0;
    for (const Ref<IRasterBand>& band : bandsIn(openedDataset.get())) {
        ++number;
        Bstr own;
        check(band->get_BandName(own.out()));
        // Band names may repeat, and a repeated one would open the first band again. Of two bands
        // called "B", the first keeps "B" and the second gets numberedBand(2), as numbers count
        // from 1 over all bands.
        const bool isFirst = names.insert(own.str()).second;  // the one that this name opens
        entries.push_back({EntryKind::band, text.str() + "\\" + (isFirst ? own.str() : numberedBand(number))});
    }
    return entries;
}

}  // namespace vexa

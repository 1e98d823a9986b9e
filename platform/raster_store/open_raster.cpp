#include "platform/raster_store/open_raster.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal_gaps/cut_file.h"
#include "platform/raster_store/gdal_gaps/imagine_file.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_stamp.h"
#include "platform/raster_store/slices/variable_path.h"

#include <cpl_minixml.h>
#include <cpl_string.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>

namespace vexa {
namespace {

// Tells whether a folder has more files than GDAL's limit. GDAL would list a part of such a folder for each raster,
// give up, and then look for companions by name.
bool isCrowded(const std::string& folder) {
    constexpr size_t mostFolders = 1000;
    struct Known {
        FileStamp stamp;
        bool isCrowded = false;
    };
    static std::mutex& mutex = *new std::mutex;
    // Remembers several folders, whose rasters may be opened in turn.
    static auto& folders = *new std::map<std::string, Known>;
    const FileStamp stamp = stampOf(folder);
    if (stamp == FileStamp{}) return false;
    {
        const std::lock_guard lock(mutex);
        if (const auto known = folders.find(folder); known != folders.end() && known->second.stamp == stamp)
            return known->second.isCrowded;
    }
    // The lock is released here: threads that open rasters elsewhere don't wait for this folder's disk.
    const int most = atoi(CPLGetConfigOption("GDAL_READDIR_LIMIT_ON_OPEN", "1000"));
    const CPLStringList names(VSIReadDirEx(folder.c_str(), most));
    const bool is = most > 0 && names.size() > most;
    const std::lock_guard lock(mutex);
    if (folders.size() >= mostFolders && !folders.contains(folder)) folders.clear();
    folders[folder] = {stamp, is};
    return is;
}

// True for an MRF file that caches another raster in its own files. These are then its only pixels if the other raster
// is gone, and reading adds to them. The MRF file could also name any other file as its cache, or have a symbolic link
// there: such caches aren't used.
bool cachesImagesBeside(const std::string& path) {
    std::error_code none;
    if (!hasExtension(path, ".mrf") || isWholeName(path) || !(std::filesystem::file_size(path, none) < 1 << 20))
        return false;
    const std::string text = lowerCase(readFile(path)), stem = path.substr(0, path.size() - 4);
    return text.find("cachedsource") != text.npos && text.find("datafile") == text.npos &&
           text.find("indexfile") == text.npos && std::ranges::none_of(besideMrf, [&](std::string_view end) {
               return std::filesystem::is_symlink(std::filesystem::symlink_status(stem + std::string(end)));
           });
}

// True for a web map in offline mode. It shows only images that were cached before, and adds none.
bool showsCachedImages(GDALDataset& dataset) {
    if (!EQUAL(dataset.GetDriverName(), "WMS")) return false;
    const char* const text = dataset.GetMetadataItem("XML", "WMS");
    const CPLXMLTreeCloser map(text ? CPLParseXMLString(text) : nullptr);
    return map && CPLTestBool(CPLGetXMLValue(map.get(), "=GDAL_WMS.OfflineMode", "NO"));
}

DatasetHandle openWithFewListings(const std::string& path, unsigned flags) {
    constexpr const char* listsNone = "GDAL_DISABLE_READDIR_ON_OPEN";
    const std::string folder = splitPath(path).folder;
    const char* const asked = CPLGetConfigOption(listsNone, nullptr);
    // People set EMPTY_DIR for rasters on servers. On the disk, GDAL would then miss companions, such as world files.
    const bool spares =
        asked ? EQUAL(asked, "EMPTY_DIR") && !isWholeName(path) : isCrowded(folder.empty() ? "." : folder);
    const ThreadOption option(listsNone, spares ? "TRUE" : nullptr);
    const bool caches = cachesImagesBeside(path);
    const ThreadOption pictures("MRF_BYPASSCACHING", caches ? "NO" : nullptr),  // from GDAL 3.13.2 on the other one
        laterPictures("MRF_ENABLE_CACHING", caches ? "YES" : nullptr);
    DatasetHandle dataset = openByContent(files::gdalName(path), flags);
    if (!dataset || !showsCachedImages(*dataset)) return dataset;
    dataset.reset();
    const ThreadOption maps("GDAL_ENABLE_WMS_CACHE", "YES");
    return openByContent(files::gdalName(path), flags);
}

// Only large blocks are worth further threads: small ones are decompressed faster than another thread wakes up.
bool hasLargeBlocks(GDALDataset& dataset) {
    if (dataset.GetRasterCount() == 0) return false;
    GDALRasterBand& band = *dataset.GetRasterBand(1);
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    return int64_t{width} * height * GDALGetDataTypeSizeBytes(band.GetRasterDataType()) *
               (holdsBandsTogether(dataset) ? dataset.GetRasterCount() : 1) >=
           1 << 14;
}

// Sets the NoData value of Sentinel-2 products, which GDAL only gives as metadata: without it their black margins would
// cover neighbours. Masks and quality bands have valid zeros, but GDAL also returns zeros for those whose files weren't
// downloaded; these are set to NoData.
void setMissingNoData(GDALDataset& dataset) {
    if (!EQUAL(dataset.GetDriverName(), "SENTINEL2")) return;
    const char* const value = dataset.GetMetadataItem("SPECIAL_VALUE_NODATA");
    const std::vector<bool> lost = qualitiesWithoutFile(dataset);
    for (int i = 1; i <= dataset.GetRasterCount(); ++i) {
        GDALRasterBand& band = *dataset.GetRasterBand(i);
        if (lost[static_cast<size_t>(i - 1)]) band.SetNoDataValue(0);
        else if (value && band.GetMetadataItem("WAVELENGTH")) band.SetNoDataValue(CPLAtof(value));
    }
}

// GDAL loads files with RPC coefficients when metadata is first asked for. If the user may not read such a file, the
// error would be attributed to the current task, such as saving the raster. So the file is loaded here, and its errors
// are ignored.
void ignoreUnreadableTexts(const std::string& path, GDALDataset& dataset) {
    if (isWholeName(path)) return;
    const std::string stem = joinPath(splitPath(path).folder, stemOf(path));
    if (std::ranges::all_of(coefficientTexts, [&](const char* end) { return mayRead(stem + end); })) return;
    const GdalErrors unheard(path);
    dataset.GetMetadata("RPC");
}

}  // namespace

DatasetHandle openRasterFile(const std::string& path, FileUse use) {
    setUpGdal();
    if (!isRasterPath(path)) {
        if (!fileExists(path) && !IsSubDataset(path) && !IsCloudStorage(path))
            fail(STG_E_FILENOTFOUND, "There is no " + path + ".");
        fail(E_FAIL, path + " is not a raster.");
    }
    const GdalErrors errors(path);
    std::string name = path;
    std::optional<ChangesBeside> changeGuard;
    if (use == FileUse::change && !isWholeName(path)) {
        name = ownImagineFiles(path);
        changeGuard.emplace(ExtractFileName(name));
    }
    const unsigned flags =
        GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR | (use == FileUse::change ? GDAL_OF_UPDATE : GDAL_OF_READONLY);
    DatasetHandle dataset = [&] {
        const PackingThreads none(false);
        const ThreadOption pastCache("GTIFF_DIRECT_IO", use == FileUse::readOnce ? "YES" : nullptr);
        return openWithFewListings(name, flags);
    }();
    // Threads only help with much data in compressed blocks. JPEG gains little from them, and a damaged JPEG file would
    // end the process.
    const bool isLarge = dataset && int64_t{dataset->GetRasterXSize()} * dataset->GetRasterYSize() > 1 << 20;
    // On servers GDAL's threads give up at the first answer 500 or 503, whatever GDAL_HTTP_MAX_RETRY says.
    const bool isRemote = IsDatasetURL(ExtractFileName(path));
    const char* packing = use != FileUse::read && isLarge && !isRemote && hasLargeBlocks(*dataset)
                              ? dataset->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE")
                              : nullptr;
    if (packing && !strstr(packing, "JPEG") && EQUAL(dataset->GetDriverName(), "GTiff")) {
        dataset.reset();
        const PackingThreads all;
        dataset = openWithFewListings(name, flags);
    }
    // GDAL would open the mask file only on first use, when `changeGuard` no longer checks it. So it is opened now.
    if (changeGuard && dataset && dataset->GetRasterCount() > 0 && fileExists(path + ".msk"))
        dataset->GetRasterBand(1)->GetMaskBand();
    if (changeGuard && !changeGuard->refusedPath().empty())
        fail(STG_E_ACCESSDENIED, path + " can't be changed: it would change " + changeGuard->refusedPath() +
                                     ", which lies in another folder. Copy it first.");
    const bool hasRaster = dataset && dataset->GetRasterCount() > 0;
    if (!hasRaster && hasExtension(path, ".zip") && fileExists(path))  // satellite products are downloaded like this
        fail(E_FAIL, path + " is an archive. Unpack it first.");
    if (!dataset) {
        forgetRemote(path);
        errors.raise("can't be opened as a raster");
    }
    if (!hasRaster) {
        CSLConstList parts = dataset->GetMetadata("SUBDATASETS");
        fail(E_FAIL, path + (parts && parts[0] ? " holds several rasters; name one of them, such as " +
                                                     std::string(strchr(parts[0], '=') + 1) + "."
                                               : " holds no raster."));
    }
    setMissingNoData(*dataset);
    ignoreUnreadableTexts(path, *dataset);
    makeRoomFor(*dataset);
    return dataset;
}

}  // namespace vexa

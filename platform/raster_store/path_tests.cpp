#include "platform/raster_store/path_tests.h"

#include <vexa/function_raster.h>
#include <vexa/mosaic.h>

#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/block_store.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal.h"

#include <cpl_string.h>

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace {

bool startsNoCase(std::string_view text, std::string_view start) {
    return equalNoCase(text.substr(0, start.size()), start);
}
bool endsNoCase(std::string_view text, std::string_view end) {
    return text.size() > end.size() && equalNoCase(text.substr(text.size() - end.size()), end);
}

// The driver of a name like "DRIVER:rest", if it can find several rasters in one file; null for any other name.
GDALDriver* driverOf(std::string_view name) {
    const size_t colon = name.find(':');
    if (colon == std::string_view::npos || colon < 2) return nullptr;  // a single letter is a disk drive
    setUpGdal();
    std::string start(name.substr(0, colon));
    // Some prefixes consist of the driver's name and the kind of part: GTIFF_DIR, HDF4_SDS, NITF_IM.
    for (; !start.empty(); start.erase(start.rfind('_'))) {
        GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(start.c_str());
        for (const auto& [name, own] : {std::pair("HDF5", "HDF5Image"), {"SENTINEL1", "SAFE"}, {"RADARSAT_2", "RS2"}})
            if (!driver && equalNoCase(start, name)) driver = GetGDALDriverManager()->GetDriverByName(own);
        if (driver) {
            if (equalNoCase(driver->GetDescription(), "SAFE")) return driver;  // this driver doesn't declare it
            const char* parts = driver->GetMetadataItem(GDAL_DMD_SUBDATASETS);
            return parts && CPLTestBool(parts) ? driver : nullptr;
        }
        if (start.find('_') == std::string::npos) break;
    }
    return nullptr;
}

}  // namespace

bool IsCloudStorage(std::string_view path) {
    for (const std::string_view start : {"/vsis3/", "/vsigs/", "/vsiaz/", "/vsiadls/", "/vsioss/", "/vsiswift/",
                                         "/vsihdfs/", "/vsiwebhdfs/", "s3://", "gs://", "az://"})
        if (startsNoCase(path, start)) return true;
    return false;
}

bool IsDatasetURL(std::string_view name) {
    return startsNoCase(name, "http://") || startsNoCase(name, "https://") || startsNoCase(name, "/vsicurl/") ||
           IsCloudStorage(name);
}

std::string ExtractFileName(std::string_view name) {
    const size_t colon = name.find(':');
    if (!driverOf(name)) return std::string(name);
    std::string_view remainder = name.substr(colon + 1);
    if (const size_t quote = remainder.find('"'); quote != std::string_view::npos) {
        remainder.remove_prefix(quote + 1);
        return std::string(remainder.substr(0, remainder.find('"')));
    }
    // The path of the file may be surrounded by numbers and names of parts. It is the longest piece that exists: a
    // folder may contain files whose names are such a number.
    std::string file;
    for (size_t from = 0; from != std::string_view::npos; from = remainder.find(':', from) == std::string_view::npos
                                                                     ? std::string_view::npos
                                                                     : remainder.find(':', from) + 1)
        for (size_t to = remainder.size(); to != std::string_view::npos && to > from + file.size();
             to = remainder.rfind(':', to - 1))
            if (std::string piece(remainder.substr(from, to - from)); fileExists(piece)) file = std::move(piece);
    if (!file.empty()) return file;
    const size_t slash = remainder.find('/');  // the file may no longer exist
    return slash == std::string_view::npos ? std::string(name)
                                           : std::string(remainder.substr(slash, remainder.find(':', slash) - slash));
}

bool IsSubDataset(std::string_view name) {
    if (!driverOf(name)) return false;
    const std::string file = ExtractFileName(name);
    return file != name && (fileExists(file) || IsDatasetURL(file) || (isWholeName(file) && files::exists(file)));
}

bool isRasterPath(const std::string& path) {
    if (IsDatasetURL(path) || IsSubDataset(path) || isComputedRaster(path)) return true;
    // A whole name may be that of a file in an archive.
    if (isWholeName(path) ? !files::exists(path) : !fileExists(path)) return false;
    std::error_code none;
    if (isDraft(path) || std::filesystem::is_fifo(path, none)) return false;  // a pipe would wait for its writer
    // Companions aren't rasters. If there is a header for raw pixels with the same stem, GDAL would read any of them
    // as pixels.
    for (const std::string_view companion : {".aux.xml", ".ovr", ".msk", ".rrd", ".aux", ".vat.dbf", ".dbf", ".stk",
                                             ".prj", ".stx", ".part", ".clr", ".wld"})
        if (endsNoCase(path, companion)) return false;
    const std::string extension = lowerCase(extensionOf(path));
    const bool isList =
        extension == ".til" && !files::exists(withExtension(path, "mrf"));  // lists the tiles of a satellite image
    if (!isList && std::ranges::count(besideMrf, extension) > 0) return false;
    if (extension.size() != 4 || extension.back() != 'w' || extension == ".raw") return true;
    // A size in bytes. World files such as .tfw are smaller; larger files with such extensions are maps, such as .rsw.
    constexpr uint64_t mostOfPlace = 1000;
    const auto facts = files::facts(path);
    return facts && facts->size > mostOfPlace;
}

bool IsRasterFile(const std::string& path) {
    // A .til file only lists tiles, which are rasters themselves.
    if (!isRasterPath(path) || hasExtension(path, ".til")) return false;
    setUpGdal();
    const GdalErrors errors(path);
    const auto* driver = static_cast<GDALDriver*>(GDALIdentifyDriverEx(path.c_str(), GDAL_OF_RASTER, nullptr, nullptr));
    if (!driver) return false;
    // A GeoPackage may hold only tables, and GDAL takes most texts with numbers for grids of heights until it opens them.
    // Files called .xyz are meant as such grids: a damaged one shall be refused with its reason, not passed over.
    const std::string_view name = driver->GetDescription();
    const bool mayBeTable = name == "GPKG" || (name == "XYZ" && !hasExtension(path, ".xyz"));
    return !mayBeTable || GDALDatasetUniquePtr(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER)) != nullptr;
}

bool IsVexaGrid(const std::string& path) { return fileExists(path + "/hdr.adf"); }
bool IsCRF(std::string_view formatOrPath) {
    return equalNoCase(formatOrPath, "CRF") || BlockStore::isOne(std::string(formatOrPath));
}
bool IsVEXACacheDataset(const std::string& path) {
    return fileExists(path + "/conf.metadata.xml") || fileExists(path + "/conf.xml");
}
bool IsMosaicDataset(std::string_view path) {
    std::error_code none;
    return endsNoCase(path, ".qmd") && !std::filesystem::is_directory(path, none);
}

std::optional<MosaicItemPath> mosaicItemPath(std::string_view path) {
    constexpr std::string_view inside = ".qmd/", mark = "/raster.";
    const std::string plain = lowerCase(normalPath(path));
    for (size_t end = plain.find(inside); end != std::string::npos; end = plain.find(inside, end + 1)) {
        const size_t condition = plain.find(mark, end);
        const std::string_view catalog = path.substr(0, end + 4);
        if (condition != std::string::npos && IsMosaicDataset(catalog))
            return MosaicItemPath{std::string(catalog), std::string(path.substr(condition + mark.size()))};
    }
    return {};
}

Guid datasetClass(std::string_view path) {
    if (mosaicItemPath(path)) return classes::MosaicItem;
    // A mosaic dataset may also be named by its name inside of the file: "City.qmd/City".
    if (IsMosaicDataset(path) || IsMosaicDataset(splitPath(path).folder)) return classes::MosaicDataset;
    const bool isFunction = hasExtension(path, ".qfr") || hasExtension(path, ".qfrx");
    return isFunction ? classes::FunctionRasterDataset : classes::RasterDataset;
}

}  // namespace vexa

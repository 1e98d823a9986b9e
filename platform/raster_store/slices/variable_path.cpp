#include "platform/raster_store/slices/variable_path.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/gdal_gaps/picture_tiles.h"
#include "platform/raster_store/slices/dimensions.h"
#include "platform/raster_store/gdal_driver.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/products/sensor_product.h"
#include "platform/raster_store/stac/stac_address.h"

#include <gdal_utils.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace vexa {
namespace {

constexpr std::string_view prefix = "VARIABLE:";

struct Part {
    std::string name, variable;  // the name by which it opens, and the one that people use
    double cells = 1;
};

// The variable of a band in a GRIB file, where variables are bands of one raster.
std::string variableOf(GDALRasterBand& band) {
    const char* const element = band.GetMetadataItem("GRIB_ELEMENT");
    const char* const level = band.GetMetadataItem("GRIB_SHORT_NAME");
    return element && level ? std::string(element) + "_" + level : "";
}

// GDAL puts names with spaces into quotation marks, which a shell would take away.
std::string withoutQuotes(const std::string& name) {
    const bool isQuoted = name.size() > 1 && name.starts_with('"') && name.ends_with('"');
    return isQuoted ? name.substr(1, name.size() - 2) : name;
}

std::string variableIn(std::string name) {  // takes names like NETCDF:"a.nc"://forecast/temp
    name.erase(0, name.rfind(':') + 1);
    return withoutQuotes(name.erase(0, name.find_first_not_of('/')));
}

std::vector<Part> partsOf(const std::string& path, GDALDataset& file) {
    std::vector<Part> parts;
    CSLConstList texts = file.GetMetadata("SUBDATASETS");
    for (int i = 1; const char* name = CSLFetchNameValue(texts, CPLSPrintf("SUBDATASET_%d_NAME", i)); ++i) {
        Part part{name, variableIn(name)};
        // The description is a text like "[12x180x360] temp (32-bit floating-point)".
        const char* told = CSLFetchNameValueDef(texts, CPLSPrintf("SUBDATASET_%d_DESC", i), "");
        for (const std::string& size : splitList(std::string_view(told).substr(0, strcspn(told, "]")), "[x"))
            part.cells *= CPLAtof(size.c_str());
        parts.push_back(std::move(part));
    }
    for (int band = 1; band <= file.GetRasterCount(); ++band)
        if (const std::string own = variableOf(*file.GetRasterBand(band));
            !own.empty() && std::ranges::find(parts, own, &Part::variable) == parts.end())
            parts.push_back({std::string(prefix) + "\"" + path + "\":" + own, own});
    return parts;
}

// Tells by the first four bytes whether a file can hold several variables. This is called for each raster that is
// opened. `isWhole`: GRIB files don't count, because they also open as a whole. The rasters of a GeoPackage are like
// variables, but it doesn't tell their sizes: as a whole it opens as the first.
bool mayHoldVariables(const std::string& file, bool isWhole = false) {
    char start[4] = {};
    std::error_code none;
    if (!std::filesystem::is_regular_file(file, none)) return false;
    std::ifstream(file, std::ios::binary).read(start, 4);
    const std::string_view bytes(start, 4);
    return bytes == "\x89HDF" || bytes == "\x0e\x03\x13\x01" || bytes.starts_with("CDF") ||
           (bytes == "GRIB" && !isWhole) || (bytes == "SQLi" && hasExtension(file, ".gpkg"));
}

DatasetHandle openQuietly(const std::string& file) {
    setUpGdal();
    const GdalErrors errors(file);
    return openByContent(file, GDAL_OF_RASTER);
}

int identify(GDALOpenInfo* info) { return STARTS_WITH_CI(info->pszFilename, prefix.data()); }

// Opens the bands of one variable of a GRIB file as a raster.
GDALDataset* open(GDALOpenInfo* info) {
    if (!identify(info) || info->eAccess == GA_Update) return nullptr;
    const std::string name = info->pszFilename, file = ExtractFileName(name);
    const std::string variable = name.substr(name.rfind(':') + 1);
    const KeepingNoPictures none;
    const DatasetHandle gribFile(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER));
    if (!gribFile) return nullptr;
    CPLStringList arguments;
    for (const char* word : {"-of", "VRT"}) arguments.AddString(word);
    for (int band = 1; band <= gribFile->GetRasterCount(); ++band)
        if (variableOf(*gribFile->GetRasterBand(band)) == variable)
            for (const std::string& word : {std::string("-b"), std::to_string(band)}) arguments.AddString(word.c_str());
    if (arguments.size() == 2) {
        CPLError(CE_Failure, CPLE_OpenFailed, "%s has no such variable.", file.c_str());
        return nullptr;
    }
    GDALTranslateOptions* const options = GDALTranslateOptionsNew(arguments.List(), nullptr);
    const DatasetHandle bands(GDALDataset::FromHandle(GDALTranslate("", gribFile.get(), options, nullptr)));
    GDALTranslateOptionsFree(options);
    CSLConstList const description = bands ? bands->GetMetadata("xml:VRT") : nullptr;
    return description ? GDALDataset::Open(description[0], GDAL_OF_RASTER) : nullptr;
}

}  // namespace

VariablePath splitVariablePath(const std::string& path) {
    if (IsSubDataset(path) || isWholeName(path)) return {};
    std::error_code error;
    std::string file = normalPath(path), variable;
    while (!std::filesystem::exists(file, error)) {
        const auto [folder, name] = splitPath(file);
        if (folder.empty() || folder == file) return {};
        variable = variable.empty() ? name : name + "/" + variable;
        file = folder;
    }
    return std::filesystem::is_regular_file(file, error) ? VariablePath{file, variable} : VariablePath();
}

std::vector<std::string> variableNames(const std::string& file) {
    std::vector<std::string> names;
    if (!mayHoldVariables(file)) return names;
    if (const DatasetHandle whole = openQuietly(file))
        for (Part& part : partsOf(file, *whole)) names.push_back(std::move(part.variable));
    if (names.empty()) try {
            for (Variable& variable : variablesIn(file)) names.push_back(std::move(variable.name));
        } catch (const Failure&) {}
    return names;
}

std::string rasterNamed(const std::string& path) {
    if (!fileExists(path) && fileExists(path + ".mrf")) return path + ".mrf";
    if (std::string item = stacItemNamed(path); item != path) return item;
    if (std::string part = productRasterNamed(path); part != path) return part;
    const auto [file, variable] = splitVariablePath(path);
    if (!mayHoldVariables(file, variable.empty())) return path;
    const DatasetHandle whole = openQuietly(file);
    const std::vector<Part> parts = whole ? partsOf(file, *whole) : std::vector<Part>();
    if (variable.empty() || equalNoCase(variable, "Container")) {
        const auto largest = std::ranges::max_element(parts, {}, &Part::cells);
        return parts.empty() || whole->GetRasterCount() > 0 ? file : largest->name;
    }
    const auto part = std::ranges::find(parts, withoutQuotes(variable), &Part::variable);
    if (part != parts.end()) return part->name;
    const std::vector<std::string> names = parts.empty() ? variableNames(file) : std::vector<std::string>();
    const bool isAll = names.size() == 1 && names[0] == variable;
    return isAll ? file : std::string(prefix) + "\"" + file + "\":" + variable;
}

std::string nameInFolder(const std::string& path) {
    const bool isVariable = path.find("\":") != std::string::npos && IsSubDataset(path);
    return isVariable ? splitPath(ExtractFileName(path)).name + "\\" + variableIn(path) : splitPath(path).name;
}

DatasetHandle openByContent(const std::string& name, unsigned flags) {
    constexpr const char* ofFunctions[]{computedRasterDriver, nullptr};  // other drivers would examine the name, too
    if (isComputedRaster(name)) return DatasetHandle(GDALDataset::Open(name.c_str(), flags, ofFunctions));
    // GDAL 3.8 and later refuse to change cloud-optimised TIFF files, which lose their order of blocks by that. In
    // GeoPackages, it would pack changed tiles with losses. Drivers that don't know an option with @ ignore it.
    constexpr const char* forChanges[]{"@IGNORE_COG_LAYOUT_BREAK=YES", "@TILE_FORMAT=PNG", "@ZLEVEL=1", nullptr};
    const bool isToChange = flags & GDAL_OF_UPDATE;
    DatasetHandle file(GDALDataset::Open(name.c_str(), flags, nullptr, isToChange ? forChanges : nullptr));
    // As PNG, the pyramids of a photo that is packed as JPEG would take more room than the photo itself.
    if (file && isToChange && hasLossyTiles(*file)) {
        file.reset();
        file.reset(GDALDataset::Open(name.c_str(), flags));
    }
    // TIFF files are never netCDF variables, and asking them would make GDAL read all of their metadata and companions.
    const bool isHidden = file && !EQUAL(file->GetDriverName(), "GTiff") && !EQUAL(file->GetDriverName(), "netCDF") &&
                          file->GetMetadataItem("_NCProperties") && !IsSubDataset(name);
    if (!isHidden) return file;
    const std::string whole = "NETCDF:\"" + name + "\"";
    file.reset(GDALDataset::Open(whole.c_str(), flags));
    // The raster is opened as a variable of the file, so that its metadata stays in the file's own companion.
    const char* only =
        file && file->GetRasterCount() > 0 ? file->GetRasterBand(1)->GetMetadataItem("NETCDF_VARNAME") : nullptr;
    if (only) file.reset(GDALDataset::Open((whole + ":" + only).c_str(), flags));
    return file;
}

void registerVariables() {
    GDALDriver* const driver = newDriver("VARIABLE", "One variable of a file with several", identify, open);
    driver->SetMetadataItem(GDAL_DMD_SUBDATASETS, "YES");
    GetGDALDriverManager()->RegisterDriver(driver);
}

}  // namespace vexa

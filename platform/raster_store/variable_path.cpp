/*
 * Lets one variable of a file with several be opened by a path such as /data/a.nc/group/temp.
 * splitVariablePath() separates file and variable, and rasterNamed() turns the path into a name
 * for GDAL: the file, a part that GDAL lists itself, or VARIABLE:"file":name. The last kind goes
 * to the driver that registerVariables() adds, so this has to be called before such names are
 * opened. That driver finds the variable through GDAL's multidimensional interface.
 */
#include "platform/raster_store/variable_path.h"

#include "platform/com/text.h"
#include "platform/core/path.h"
#include "platform/raster_store/dimensions.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace vexa {
namespace {

constexpr std::string_view prefix = "VARIABLE:";

// Those that GDAL finds by itself: it knows more of their places than the variables tell.
struct KnownPart {
    std::string name, variable;
    double cells;
};
std::vector<KnownPart> partsOf(GDALDataset& file) {
    std::vector<KnownPart> parts;
    char** texts = file.GetMetadata("SUBDATASETS");
    for (int i = 1; const char* name = CSLFetchNameValue(texts, CPLSPrintf("SUBDATASET_%d_NAME", i)); ++i) {
        KnownPart part{name, name, 1};
        // NETCDF:"a.nc":temp leaves temp, and HDF5:"a.h5"://group/temp leaves group/temp, as a
        // path would name it.
        part.variable.erase(0, part.variable.rfind(':') + 1);
        part.variable.erase(0, part.variable.find_first_not_of('/'));
        // "[12x180x360] temp (32-bit floating-point)"
        const char* told = CSLFetchNameValueDef(texts, CPLSPrintf("SUBDATASET_%d_DESC", i), "");
        // The example gives 12 * 180 * 360 = 777600 cells.
        for (const std::string& size : splitList(std::string_view(told).substr(0, strcspn(told, "]")), "[x"))
            part.cells *= CPLAtof(size.c_str());
        parts.push_back(std::move(part));
    }
    return parts;
}

// Whether it is of a kind that can hold several: asked for each raster that is opened, so only its first bytes are read.
bool mayHoldVariables(const std::string& file) {
    // Zeros stand in for the bytes that a shorter file lacks.
    char start[4] = {};
    std::error_code none;
    if (!std::filesystem::is_regular_file(file, none)) return false;
    std::ifstream(file, std::ios::binary).read(start, 4);
    const std::string_view bytes(start, 4);
    return bytes == "\x89HDF" || bytes == "\x0e\x03\x13\x01" || bytes.starts_with("CDF") || bytes == "GRIB";
}

DatasetHandle openQuietly(const std::string& file) {
    setUpGdal();
    const GdalErrors errors(file);
    return DatasetHandle(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER));
}

int identify(GDALOpenInfo* info) { return STARTS_WITH_CI(info->pszFilename, prefix.data()); }

GDALDataset* open(GDALOpenInfo* info) {
    if (!identify(info) || info->eAccess == GA_Update) return nullptr;
    const std::string name = info->pszFilename, file = ExtractFileName(name);
    // For VARIABLE:"/a.nc":temp this is 9 + 5 + 3 = 17, where temp begins.
    const size_t behind = prefix.size() + file.size() + 3;  // VARIABLE:"file":name
    const DatasetHandle whole(GDALDataset::Open(file.c_str(), GDAL_OF_MULTIDIM_RASTER));
    const auto root = whole ? whole->GetRootGroup() : nullptr;
    const auto array =
        root && behind < name.size() ? root->OpenMDArrayFromFullname("/" + name.substr(behind)) : nullptr;
    const size_t dimensions = array ? array->GetDimensionCount() : 0;
    if (dimensions < 2) {
        CPLError(CE_Failure, CPLE_OpenFailed, "%s has no such variable.", file.c_str());
        return nullptr;
    }
    // The last dimension becomes the columns and the one before it the rows; others, such as time,
    // become bands.
    DatasetHandle raster(array->AsClassicDataset(dimensions - 1, dimensions - 2));
    double place[6];
    if (raster && raster->GetGeoTransform(place) == CE_None && place[5] > 0) {  // its rows begin in the south
        // Turns the rows alone, so that the first one is the northernmost. If this fails, the
        // result is null.
        const auto turned = array->GetView("[...,::-1,:]");
        raster.reset(turned ? turned->AsClassicDataset(dimensions - 1, dimensions - 2) : nullptr);
    }
    return raster.release();
}

}  // namespace

VariablePath splitVariablePath(const std::string& path) {
    if (IsSubDataset(path) || isWholeName(path)) return {};
    std::error_code none;
    std::string file = normalPath(path), variable;
    // Moves names from the end of the path into the variable until the rest exists:
    // /data/a.nc/group/temp gives /data/a.nc and group/temp. A rest that is a folder gives an
    // empty result.
    while (!std::filesystem::exists(file, none)) {
        const auto [folder, name] = splitPath(file);
        if (folder.empty() || folder == file) return {};
        variable = variable.empty() ? name : name + "/" + variable;
        file = folder;
    }
    return std::filesystem::is_regular_file(file, none) ? VariablePath{file, variable} : VariablePath();
}

std::vector<std::string> variableNames(const std::string& file) {
    std::vector<std::string> names;
    if (!mayHoldVariables(file)) return names;
    // A file whose variables can't be read counts as one without any.
    try {
        for (Variable& variable : variablesIn(file)) names.push_back(std::move(variable.name));
    } catch (const Failure&) {}
    return names;
}

std::string rasterNamed(const std::string& path) {
    const auto [file, variable] = splitVariablePath(path);
    // Paths that splitVariablePath() can't split have an empty file here and are returned
    // unchanged.
    if (!mayHoldVariables(file)) return path;
    const DatasetHandle whole = openQuietly(file);
    const std::vector<KnownPart> parts = whole ? partsOf(*whole) : std::vector<KnownPart>();
    if (variable.empty() || equalNoCase(variable, "Container")) {
        const auto largest = std::ranges::max_element(parts, {}, &KnownPart::cells);
        // parts.empty() comes first, as it also covers a file that couldn't be opened, for which
        // `whole` is null.
        return parts.empty() || whole->GetRasterCount() > 0 ? file : largest->name;
    }
    const auto known = std::ranges::find(parts, variable, &KnownPart::variable);
    if (known != parts.end()) return known->name;
    // GDAL may open a netCDF file with one variable directly, without listing parts, and its band
    // then tells the name.
    const char* only =
        whole && whole->GetRasterCount() > 0 ? whole->GetRasterBand(1)->GetMetadataItem("NETCDF_VARNAME") : nullptr;
    // Whether the variable exists is found out when the name is opened.
    return only && only == variable ? file : std::string(prefix) + "\"" + file + "\":" + variable;
}

void registerVariables() {
    auto* driver = new GDALDriver;
    driver->SetDescription("VARIABLE");
    driver->SetMetadataItem(GDAL_DCAP_RASTER, "YES");
    driver->SetMetadataItem(GDAL_DMD_SUBDATASETS, "YES");
    driver->SetMetadataItem(GDAL_DMD_LONGNAME, "One variable of a file with several");
    driver->pfnIdentify = identify;
    driver->pfnOpen = open;
    GetGDALDriverManager()->RegisterDriver(driver);
}

}  // namespace vexa

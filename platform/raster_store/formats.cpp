#include "platform/raster_store/formats.h"

#include "platform/com/text.h"
#include "platform/core/path.h"
#include "platform/raster_store/gdal.h"

#include <cpl_string.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <span>

namespace vexa {
namespace {

struct Row {
    const char* name;
    const char* driver;
    const char* extension;
    const char* otherNames;  // each between bars
    const char* options;     // GDAL's creation options, separated by blanks
};
// The first row of a driver gives the name of its format.
constexpr Row rows[] = {
    {"TIFF", "GTiff", "tif", "|TIF|GTIFF|TFF|", "BIGTIFF=IF_SAFER"},
    {"COG", "COG", "tif", "", "BIGTIFF=IF_SAFER COMPRESS=LZW"},
    {"IMAGINE Image", "HFA", "img", "|IMG|HFA|Temporary Image|", ""},
    {"GRID", "AIG", "", "", ""},
    {"CRF", "CRF", "crf", "", ""},
    {"JPEG", "JPEG", "jpg", "|JPG|JFIF|", ""},
    {"JP2", "JP2OpenJPEG", "jp2", "|JPEG2000|JP2KAK|J2K|", "QUALITY=100 REVERSIBLE=YES"},
    {"PNG", "PNG", "png", "", ""},
    {"GIF", "GIF", "gif", "", ""},
    {"BMP", "BMP", "bmp", "", ""},
    {"WEBP", "WEBP", "webp", "", "LOSSLESS=YES EXACT=1"},
    {"ENVI", "ENVI", "dat", "|DAT|", ""},
    {"BIL", "EHdr", "bil", "", ""},
    {"BIP", "ENVI", "bip", "", "INTERLEAVE=BIP"},
    {"BSQ", "ENVI", "bsq", "", "INTERLEAVE=BSQ"},
    {"ASC", "AAIGrid", "asc", "|ASCII|", ""},
    {"NITF", "NITF", "ntf", "|NTF|", ""},
    {"DTED", "DTED", "dt2", "|DT0|DT1|DT2|", ""},
    {"HDF", "HDF4Image", "hdf", "", ""},
    {"RST", "RST", "rst", "", ""},
    {"GPKG", "GPKG", "gpkg", "", "TILE_FORMAT=PNG"},
    {"MRF", "MRF", "mrf", "", "COMPRESS=DEFLATE"},
    {"PCIDSK", "PCIDSK", "pix", "", "INTERLEAVING=NOZERO"},  // by bands; else GDAL fills 256 MB with zeros for any file
    {"GRIB", "GRIB", "grb2", "|GRB|GRIB2|", "DATA_ENCODING=COMPLEX_PACKING NBITS=8"},
    {"MEM", "MEM", "", "", ""},
    {"ASRP or USRP Image", "SRP", "img", "", ""},
};

// Drivers that can write, but not reliably. The first two store references to other files instead of pixels. The next
// ones use some valid values as NoData. The last ones end the process.
constexpr std::string_view unsound[] = {"VRT",  "DERIVED", "XPM",  "ISIS2", "ISIS3",   "RMF",
                                        "FITS", "GS7BG",   "GSBG", "GTX",   "CTable2", "MBTiles"};
// Drivers that need the whole raster before they begin to write; SAGA, to learn which value is free for NoData, and HDF,
// because GDAL can't read a block that it has written, to complete it.
constexpr std::string_view copyOnly[] = {"COG", "HDF4Image", "NITF", "MRF", "netCDF", "SAGA"};
// Drivers that write block by block can usually change a file as well, with two exceptions. Some can't change a closed
// file, or lose the other bands of a block when one band gets new pixels. Others can change files, but not create them.
constexpr std::string_view closedForGood[] = {"BAG", "COG", "HDF4Image", "ILWIS", "ISIS3", "MRF", "Zarr"};
constexpr std::string_view changeOnly[] = {"DTED", "SIGDEM", "SRTMHGT"};
// Drivers that write a NoData value into the header. All others write pictures, or have masks.
constexpr std::string_view withNoData[] = {"AAIGrid", "EHdr", "ENVI",   "ERS",     "GPKG", "GRIB", "GSAG",  "HDF4Image",
                                           "HFA",     "MRF",  "PCIDSK", "RRASTER", "RST",  "SAGA", "netCDF"};
// Drivers that round integers of more than 8 bits, or cut them off.
constexpr std::string_view bytesOnly[] = {"GRIB", "JPEG"};
// Drivers that store signed bytes. Later versions of GDAL have more of them, but the same copy shall have the same
// pixel type with every version.
constexpr std::string_view signedBytes[] = {"CRF", "EHdr", "ERS", "GTiff", "HFA", "RRASTER", "netCDF"};

bool isOneOf(std::span<const std::string_view> names, std::string_view name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

std::optional<RasterFormat> describe(const Row* row, GDALDriver* driver) {
    if (!driver) return std::nullopt;
    const auto says = [&](const char* item) {
        return CPLTestBool(driver->GetMetadataItem(item) ? driver->GetMetadataItem(item) : "NO");
    };
    if (!says(GDAL_DCAP_RASTER)) return std::nullopt;
    RasterFormat format;
    format.driver = driver->GetDescription();
    format.name = row ? row->name : format.driver;
    const char* extension = driver->GetMetadataItem(GDAL_DMD_EXTENSION);
    if (!extension) extension = driver->GetMetadataItem(GDAL_DMD_EXTENSIONS);  // the most common one comes first
    const std::string known = extension ? extension : "";
    format.extension = row ? row->extension : known.substr(0, known.find(' '));
    // Text formats such as XYZ list no pixel types.
    const bool isSound = !isOneOf(unsound, format.driver) && driver->GetMetadataItem(GDAL_DMD_CREATIONDATATYPES);
    format.canCreate = isSound && says(GDAL_DCAP_CREATE) && !isOneOf(copyOnly, format.driver);
    format.canCopy = isSound && (says(GDAL_DCAP_CREATECOPY) || says(GDAL_DCAP_CREATE));
    format.canEdit =
        says(GDAL_DCAP_CREATE) ? !isOneOf(closedForGood, format.driver) : isOneOf(changeOnly, format.driver);
    format.hasNoData = isOneOf(withNoData, format.driver);
    format.isFolder = format.driver == "AIG" || format.driver == "CRF" || format.driver == "Zarr";
    if (row) {
        const CPLStringList options(CSLTokenizeString(row->options));
        for (int i = 0; i < options.size(); ++i) format.options.emplace_back(options[i]);
    }
    return format;
}

}  // namespace

std::optional<RasterFormat> findFormat(std::string_view name) {
    setUpGdal();
    if (name.starts_with('.')) name.remove_prefix(1);
    if (name.empty()) return std::nullopt;
    const std::string delimitedName = "|" + std::string(name) + "|";
    const auto find = [&](auto&& matches) -> std::optional<RasterFormat> {
        for (const Row& row : rows)
            if (matches(row)) return describe(&row, GetGDALDriverManager()->GetDriverByName(row.driver));
        return std::nullopt;
    };
    if (auto format = find([&](const Row& row) { return equalNoCase(row.name, name); })) return format;
    if (auto format = find([&](const Row& row) {
            return equalNoCase(row.driver, name) || equalNoCase(row.extension, name) ||
                   lowerCase(row.otherNames).find(lowerCase(delimitedName)) != std::string::npos;
        }))
        return format;
    return describe(nullptr, GetGDALDriverManager()->GetDriverByName(std::string(name).c_str()));
}

bool hasMaskForEachBand(std::string_view driver) { return driver == formatWithMaskForEachBand; }
bool hasOneNoData(std::string_view driver) { return driver == "EHdr" || driver == "ERS" || driver == "RRASTER"; }

std::string pathIn(const RasterFormat& format, const std::string& path) {
    return format.driver != "MRF" || hasExtension(path, ".mrf") ? path : path + ".mrf";
}

std::optional<RasterFormat> formatOfPath(std::string_view path) {
    setUpGdal();
    std::string extension = std::filesystem::path(path).extension().string();
    if (extension.size() < 2) return std::nullopt;
    extension.erase(0, 1);
    for (const Row& row : rows)
        if (equalNoCase(row.extension, extension) ||
            lowerCase(row.otherNames).find("|" + lowerCase(extension) + "|") != std::string::npos)
            return findFormat(row.name);
    GDALDriverManager& drivers = *GetGDALDriverManager();
    for (int i = 0; i < drivers.GetDriverCount(); ++i) {
        GDALDriver& driver = *drivers.GetDriver(i);
        const char* known = driver.GetMetadataItem(GDAL_DMD_EXTENSIONS);
        if (known && driver.GetMetadataItem(GDAL_DCAP_RASTER) &&
            CPLStringList(CSLTokenizeString(known)).FindString(extension.c_str()) >= 0)
            return describe(nullptr, &driver);
    }
    return std::nullopt;
}

RasterFormat formatNamed(std::string_view name) {
    if (auto format = findFormat(name)) return *std::move(format);
    fail(E_INVALIDARG, "There is no raster format \"" + std::string(name) + "\".");
}

std::string formatNameOf(std::string_view driver) {
    for (const Row& row : rows)
        if (row.driver == driver) return row.name;
    return std::string(driver);
}

std::string driverOf(const std::string& path) {
    setUpGdal();
    const GdalErrors errors(path);
    const auto* driver = static_cast<GDALDriver*>(GDALIdentifyDriverEx(path.c_str(), GDAL_OF_RASTER, nullptr, nullptr));
    return driver ? driver->GetDescription() : "";
}

std::optional<rstPixelType> storableType(const RasterFormat& format, rstPixelType type) {
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(format.driver.c_str());
    const char* list = driver ? driver->GetMetadataItem(GDAL_DMD_CREATIONDATATYPES) : nullptr;
    if (!list || type < PT_U1 || type > PT_CS32) return std::nullopt;
    const CPLStringList types(CSLTokenizeString(list));
    const char* known = driver->GetMetadataItem(GDAL_DMD_CREATIONOPTIONLIST);
    const std::string options = known ? known : "";
    const auto stores = [&](rstPixelType candidate) {
        if (types.FindString(GDALGetDataTypeName(gdalTypeOf(candidate))) < 0) return false;
        if (candidate != PT_U8 && isInteger(candidate) && isOneOf(bytesOnly, format.driver)) return false;
        if (candidate <= PT_U8 && format.driver == "PCRaster") return false;  // values would become 0 and 1
        if (candidate == PT_S8) return isOneOf(signedBytes, format.driver);
        if (candidate < PT_U8)
            return options.find("'NBITS'") != std::string::npos || options.find("\"NBITS\"") != std::string::npos;
        return true;
    };
    // From small to large; of two types with the same size, the requested one is tried first.
    constexpr std::array order{PT_U1,  PT_U2,  PT_U4,  PT_U8,   PT_S8,   PT_U16,  PT_S16, PT_U32,
                               PT_S32, PT_F32, PT_F64, PT_CS16, PT_CS32, PT_CF32, PT_CF64};
    if (stores(type)) return type;
    for (const rstPixelType candidate : order)
        if (isComplex(candidate) == isComplex(type) && typeHolding(candidate, type) == candidate && stores(candidate))
            return candidate;
    return std::nullopt;
}

}  // namespace vexa

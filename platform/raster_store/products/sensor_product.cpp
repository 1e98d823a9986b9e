/*
 * Finds the rasters within a satellite product and translates between their short names and the
 * full names that GDAL opens. fileOf decides whether a path is a product and which file describes
 * it, and partsOf opens that file and lists its subdatasets. The public functions build on these
 * two: they test a path, list the short names, or look one up again. Listing and looking up both
 * rely on nameWithin, so a change there changes the paths by which rasters are found.
 */
#include "platform/raster_store/products/sensor_product.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace fs = std::filesystem;
namespace {

// The list must end with a null pointer. NITF isn't in it, because fileOf returns such files
// before it asks GDAL.
constexpr const char* drivers[] = {"SENTINEL2", "SAFE", "DIMAP", "RS2", nullptr};

bool hasOneOf(const std::string& path, std::initializer_list<std::string_view> extensions) {
    return std::ranges::any_of(extensions, [&](std::string_view one) { return hasExtension(path, one); });
}

// The file by which GDAL opens a product; empty if it isn't one. This is called for each raster that is opened, so
// names are checked before any content.
std::string fileOf(const std::string& path) {
    // With an error code, the tests for folders and files answer false for a path that can't be
    // examined, instead of throwing.
    std::error_code error;
    std::string file = path;
    if (fs::is_directory(path, error)) {
        const auto holds = [&](const char* name) { return fileExists(joinPath(path, name)); };
        if (!holds("manifest.safe") && !holds("METADATA.DIM") && !holds("VOL_PHR.XML") && !holds("product.xml"))
            return "";
        // If the folder holds a metadata file of Sentinel-2, GDAL is asked about this file instead
        // of the folder.
        for (const fs::directory_entry& entry : fs::directory_iterator(path, error))
            if (const std::string name = entry.path().filename();
                name.starts_with("MTD_MSI") && hasExtension(name, ".xml"))
                file = entry.path();
    } else if (hasOneOf(path, {".ntf", ".nitf", ".nsf"})) {
        // A NITF file is returned without asking GDAL. Whether it has several images is left to
        // isSensorProduct.
        return fs::is_regular_file(path, error) ? path : "";
    } else if (!hasOneOf(path, {".xml", ".safe", ".dim"}) || !fs::is_regular_file(path, error)) {
        return "";
    }
    setUpGdal();
    const GdalErrors errors(path);
    return GDALIdentifyDriverEx(file.c_str(), GDAL_OF_RASTER, drivers, nullptr) ? file : "";
}

struct Part {
    std::string name, gdalName;
};

// "SENTINEL2_L1C:/data/scene.SAFE/MTD_MSIL1C.xml:10m:EPSG_32632" is named 10m:EPSG_32632.
std::string nameWithin(const std::string& gdalName) {
    std::string name = gdalName;
    const std::string file = ExtractFileName(gdalName);
    // The file is cut out before the split, or a colon in its path, as after a drive letter, would
    // make further words.
    if (const size_t at = name.find(file); at != std::string::npos) name.erase(at, file.size());
    const std::vector<std::string> words = splitList(name, ":\"");
    std::string within;
    // The first word is the prefix of GDAL's driver and is skipped. The others are joined by
    // colons again.
    for (size_t i = 1; i < words.size(); ++i) within += (i > 1 ? ":" : "") + words[i];
    return within;
}

std::vector<Part> partsOf(const std::string& file) {
    std::vector<Part> parts;
    setUpGdal();
    const GdalErrors errors(file);
    // An empty name, which fileOf gives for a path that is no product, leads to a null handle and
    // so to an empty list.
    const DatasetHandle whole(file.empty() ? nullptr : GDALDataset::Open(file.c_str(), GDAL_OF_RASTER));
    CSLConstList const texts = whole ? whole->GetMetadata("SUBDATASETS") : nullptr;
    // GDAL numbers subdatasets from 1, and the first missing number ends the list.
    for (int i = 1; const char* name = CSLFetchNameValue(texts, CPLSPrintf("SUBDATASET_%d_NAME", i)); ++i)
        parts.push_back({nameWithin(name), name});
    return parts;
}

}  // namespace

bool isSensorProduct(const std::string& path) {
    const std::string file = fileOf(path);
    // A NITF file with a single image is an ordinary raster. partsOf has to open the file, so it
    // is called for this format only.
    return !file.empty() && (!hasOneOf(file, {".ntf", ".nitf", ".nsf"}) || partsOf(file).size() > 1);
}

std::vector<std::string> namesInProduct(const std::string& product) {
    std::vector<std::string> names;
    for (Part& part : partsOf(fileOf(product))) names.push_back(std::move(part.name));
    return names;
}

std::string productRasterNamed(const std::string& path) {
    if (isWholeName(path) || IsSubDataset(path)) return path;
    const std::string cleanPath = normalPath(path);
    if (fileExists(cleanPath)) {
        const std::string file = fileOf(cleanPath);  // a metadata file beside its rasters is no raster itself
        const std::vector<Part> parts = hasExtension(file, ".xml") && splitPath(file).name.starts_with("MTD_")
                                            ? partsOf(file)
                                            : std::vector<Part>();
        return parts.empty() ? path : parts.front().gdalName;
    }
    // The path doesn't exist as a file, so its last part may be a name within a product:
    // "scene.SAFE/10m:EPSG_32632" is split into the product and "10m:EPSG_32632".
    const auto [product, name] = splitPath(cleanPath);
    const std::string file = product.empty() ? "" : fileOf(product);
    if (file.empty()) return path;
    if (equalNoCase(name, "Container")) return productRasterNamed(product);
    const std::vector<Part> parts = partsOf(file);
    const auto part = std::ranges::find(parts, name, &Part::name);
    return part == parts.end() ? path : part->gdalName;
}

}  // namespace vexa

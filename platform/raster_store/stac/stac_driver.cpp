// Opens a STAC item as one raster: a GDAL virtual raster (VRT) of the bands of its assets.
#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal_driver.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_stamp.h"
#include "platform/raster_store/stac/stac_address.h"
#include "platform/raster_store/stac/stac_item.h"

#include <cpl_string.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <span>

namespace vexa {
namespace {

// Names with this prefix reach openAsset through the driver STACASSET, so its list of formats also
// holds when the virtual raster opens a web asset later.
constexpr std::string_view assetPrefix = "STACASSET:";

// ---- assets: only these image formats are opened, because others may read any file that their text names

constexpr const char* images[] = {"GTiff", "JP2OpenJPEG", "JPEG", "PNG", nullptr};
// An image that names another file for its pyramids is refused, because that could be any file of this computer.
constexpr const char* foreignPyramids = "The image says that its pyramids lie in another file.";

// The name by which GDAL opens an asset. Files on the disk keep their own names, so that GDAL lists them as files of
// the item.
std::string nameOf(const StacAsset& asset) {
    return isWholeName(asset.address) ? std::string(assetPrefix) + asset.address : asset.address;
}

int isAsset(GDALOpenInfo* info) { return std::string_view(info->pszFilename).starts_with(assetPrefix); }

// Opens a web asset for GDAL, which becomes the owner of the result. Null means that the name
// isn't meant for this driver, that writing was asked for, or that the image can't be used.
GDALDataset* openAsset(GDALOpenInfo* info) {
    if (!isAsset(info) || info->eAccess == GA_Update) return nullptr;
    const std::string name = files::gdalName(info->pszFilename + assetPrefix.size());
    // Without this, GDAL would ask a web server for each companion file by name.
    const ThreadOption alone("GDAL_DISABLE_READDIR_ON_OPEN", name.starts_with("/vsicurl/") ? "EMPTY_DIR" : nullptr);
    stampOfRaster(name, std::chrono::seconds(2));  // clears GDAL's cache if the file has been replaced
    // The handle closes the image on each path that doesn't release it, such as the refusal below.
    DatasetHandle image(GDALDataset::Open(name.c_str(), GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR, images));
    if (!image) forgetRemote(name);
    if (!image || !namesOtherPyramids(*image)) return image.release();
    CPLError(CE_Failure, CPLE_OpenFailed, "%s", foreignPyramids);
    return nullptr;
}

// Asks all formats, because some recognise their own content inside of image files.
bool isImage(const std::string& name) {
    // The first driver that claims the file decides. A virtual raster that is named b4.tif is
    // identified as VRT, which isn't in the list, and so it is refused.
    GDALDriverH const driver = GDALIdentifyDriverEx(name.c_str(), GDAL_OF_RASTER, nullptr, nullptr);
    return driver && CSLFindString(const_cast<char**>(images), GDALGetDescription(driver)) >= 0;
}

// Texts of an item may contain quotes or "<", which would otherwise end an attribute or start an
// element of the virtual raster. GDAL allocates the escaped text, so it has to be freed with
// CPLFree.
std::string xmlText(const std::string& text) {
    char* const escaped = CPLEscapeString(text.c_str(), -1, CPLES_XML);
    const std::string result = escaped;
    CPLFree(escaped);
    return result;
}
std::string element(const std::string& name, const std::string& text) {
    return "<" + name + ">" + xmlText(text) + "</" + name + ">";
}
// A missing value writes no element at all, because an element with 0 would be taken as a real
// value.
std::string element(const std::string& name, const std::optional<double>& value) {
    return value ? element(name, numberText(*value)) : "";
}
std::string attribute(const char* name, const std::string& value) {
    return std::string(" ") + name + "=\"" + xmlText(value) + "\"";
}

std::string groundPointsOf(GDALDataset& file) {
    const OGRSpatialReference* reference = file.GetGCPSpatialRef();
    // Points without a reference can't be placed on a map, so they count as none.
    if (file.GetGCPCount() == 0 || !reference) return "";
    std::string text = "<GCPList" + attribute("Projection", wktOf(*reference)) + ">";
    for (const GDAL_GCP& point : std::span(file.GetGCPs(), static_cast<size_t>(file.GetGCPCount())))
        text += "<GCP" + attribute("Id", point.pszId) + attribute("Pixel", numberText(point.dfGCPPixel)) +
                attribute("Line", numberText(point.dfGCPLine)) + attribute("X", numberText(point.dfGCPX)) +
                attribute("Y", numberText(point.dfGCPY)) + attribute("Z", numberText(point.dfGCPZ)) + "/>";
    return text + "</GCPList>";
}

// Reads from the file what the item doesn't say.
void addFactsFromFile(StacAsset& asset) {
    // Works in two steps: first it checks that the asset may be used, then it fills in the facts.
    // An asset that already tells everything skips the second step, and on the web also the first.
    const std::string name = nameOf(asset);
    const GdalErrors errors(asset.address);
    const bool isHere = name == asset.address;
    // The virtual raster opens a file on the disk by its own name, past openAsset and its list of
    // formats. So the format is checked here, even if the item tells everything about the file.
    if (isHere && !isImage(name)) fail(E_FAIL, name + (files::exists(name) ? " is no image." : " isn't there."));
    // This saves a request for each asset: one that is fully described isn't opened until its
    // cells are read.
    if (!isHere && asset.isTold()) return;
    // No list of formats is needed here, because isImage has checked a file on the disk, and
    // openAsset applies the list to all others.
    const DatasetHandle file(GDALDataset::Open(name.c_str(), GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR));
    if (!file) errors.raise("can't be opened");
    if (isHere && namesOtherPyramids(*file)) fail(E_FAIL, name + " can't be used. " + foreignPyramids);
    if (asset.isTold()) return;
    // From here on the file is believed more than the item: size and transform are replaced, and
    // the reference too if the file has one.
    asset.columns = file->GetRasterXSize();
    asset.rows = file->GetRasterYSize();
    asset.transform = geoTransformOf(*file);
    // Ground points are kept only without a transform, so an asset has at most one of the two.
    if (!asset.transform) asset.groundPoints = groundPointsOf(*file);
    if (const OGRSpatialReference* reference = file->GetSpatialRef()) asset.reference = wktOf(*reference);
    // A copy and not a reference, because push_back below may move the bands in memory. There is a
    // first band, since assetOf makes at least one.
    const StacBand first = asset.bands.front();
    // Decided before the loop, which changes the number of bands. If the item lists one band
    // "visual" and the file has three, they become visual_1, visual_2 and visual_3, and the added
    // ones start as copies of the first.
    const bool namesAll = asset.bands.size() == static_cast<size_t>(file->GetRasterCount());
    for (int i = 1; i <= file->GetRasterCount(); ++i) {
        if (asset.bands.size() < static_cast<size_t>(i)) asset.bands.push_back(first);
        StacBand& band = asset.bands[static_cast<size_t>(i - 1)];
        GDALRasterBand& gdalBand = *file->GetRasterBand(i);
        if (!namesAll) band.name = asset.key + "_" + std::to_string(i);
        band.type = GDALGetDataTypeName(gdalBand.GetRasterDataType());
        // Fills a value only if the item gave none and the file has one. GDAL reports through the
        // flag whether the returned number means anything.
        const auto take = [](std::optional<double>& value, double (GDALRasterBand::*get)(int*), GDALRasterBand& from) {
            int has = FALSE;
            const double found = (from.*get)(&has);
            if (!value && has) value = found;
        };
        take(band.noData, &GDALRasterBand::GetNoDataValue, gdalBand);
        take(band.scale, &GDALRasterBand::GetScale, gdalBand);
        take(band.offset, &GDALRasterBand::GetOffset, gdalBand);
        // Notes a mask of the file, such as an alpha band. With a noData value it isn't needed,
        // because that value already marks the empty cells.
        band.isMasked = !band.noData && !(gdalBand.GetMaskFlags() & GMF_ALL_VALID);
    }
    // Removes bands that the item lists but the file doesn't have; the virtual raster would
    // otherwise name sources that don't exist.
    asset.bands.resize(static_cast<size_t>(file->GetRasterCount()));
}

// ---- the raster of all assets

struct Grid {
    // In GDAL's order: left edge, cell width, turn, top edge, turn, cell height. The height is
    // negative if rows run from north to south.
    std::array<double, 6> transform;
    int32_t columns, rows;
};

// The grid has the cells of the finest asset, and covers all assets.
Grid gridOf(const StacItemInfo& item) {
    // Widths are compared as plain numbers, which makes sense only in one map. So compositeText
    // compares the references before it calls gridOf.
    const auto cell = [](const StacAsset& asset) { return asset.transform ? std::abs((*asset.transform)[1]) : 1; };
    const StacAsset& finest = *std::ranges::min_element(item.assets, {}, cell);
    Grid grid{finest.transform.value_or(std::array<double, 6>{0, 1, 0, 0, 0, 1}), finest.columns, finest.rows};
    // Assets that match exactly need no common grid to be computed. This is also how turned
    // images, and those with ground points or no place at all, get through; the loop below would
    // refuse them.
    const bool allAlike = std::ranges::all_of(item.assets, [&](const StacAsset& asset) {
        return asset.transform == finest.transform && asset.groundPoints == finest.groundPoints &&
               asset.columns == finest.columns && asset.rows == finest.rows;
    });
    if (allAlike) return grid;
    // The edges are counted in cells of the finest asset, from its upper left corner, and grow to
    // include the other assets.
    double left = 0, top = 0, right = grid.columns, bottom = grid.rows;
    for (const StacAsset& asset : item.assets) {
        // A missing transform becomes all zeros and fails the test of t[1]. The tests are written
        // with "!" so that NaN fails them too.
        const auto t = asset.transform.value_or(std::array<double, 6>());
        if (t[2] != 0 || t[4] != 0 || !(t[1] > 0) || !(t[5] < 0))
            fail(E_FAIL, "The assets of " + item.address + " don't lie in one grid: " + asset.key +
                             " is turned, or has no place.");
        // Say the grid starts at 500000 with cells of 10, and an asset of 100 columns starts at
        // 499980 with cells of 20. Then x is -2 and its right edge is -2 + 100 * 20 / 10 = 198.
        const double x = (t[0] - grid.transform[0]) / grid.transform[1],
                     y = (t[3] - grid.transform[3]) / grid.transform[5];
        left = std::min(left, x);
        right = std::max(right, x + asset.columns * t[1] / grid.transform[1]);
        top = std::min(top, y);
        bottom = std::max(bottom, y + asset.rows * t[5] / grid.transform[5]);
    }
    // Keeps rounding errors from adding a row or column: a left edge of -0.0005 gives
    // floor(0.0005) = 0, where floor alone would give -1.
    constexpr double rounded = 1e-3;  // of a cell
    left = std::floor(left + rounded);
    top = std::floor(top + rounded);
    const double columns = std::ceil(right - rounded) - left, rows = std::ceil(bottom - rounded) - top;
    // Tested before the casts, because casting a double that doesn't fit into int32_t is
    // undefined. NaN fails here as well.
    if (!(columns <= INT32_MAX && rows <= INT32_MAX))
        fail(E_FAIL, "The assets of " + item.address + " lie too far apart.");
    // The origin moves only now, since the loop above measured from the old one. With left = -2
    // and cells of 10, 500000 becomes 499980.
    grid.transform[0] += left * grid.transform[1];
    grid.transform[3] += top * grid.transform[5];
    grid.columns = static_cast<int32_t>(columns);
    grid.rows = static_cast<int32_t>(rows);
    return grid;
}

OGRSpatialReference referenceOf(const std::string& text) {
    OGRSpatialReference reference;
    // Keeps x as the easting or longitude, the order that transforms and ground points use, even
    // where an authority defines latitude first.
    reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    // An empty text gives an empty reference and no failure. The limitations matter because the
    // text may come from a document: without them GDAL would also accept the name of a file or a
    // URL here and read it.
    if (!text.empty() &&
        reference.SetFromUserInput(text.c_str(), OGRSpatialReference::SET_FROM_USER_INPUT_LIMITATIONS) != OGRERR_NONE)
        fail(E_FAIL, "There is no such reference as " + text + ".");
    return reference;
}

// Writes one band of an asset as a source, placed in cells of the grid. The text in band is a band
// number, or "mask," and a number for that band's mask. SourceProperties tell GDAL the size and
// type, so that it needn't open the asset until cells are read.
std::string sourceOf(const StacAsset& asset, const std::string& band, const StacBand& bandInfo, const Grid& grid) {
    const auto area = [&](const char* name, double x, double y, double width, double height) {
        return std::string("<") + name + attribute("xOff", numberText(x)) + attribute("yOff", numberText(y)) +
               attribute("xSize", numberText(width)) + attribute("ySize", numberText(height)) + "/>";
    };
    // These values place an asset without a transform at the corner, cell on cell. That is right
    // because gridOf accepts such assets only if all are alike.
    double x = 0, y = 0, columnStep = 1, rowStep = 1;
    if (asset.transform) {
        const auto &assetTransform = *asset.transform, &gridTransform = grid.transform;
        if (assetTransform != gridTransform) {
            x = (assetTransform[0] - gridTransform[0]) / gridTransform[1];
            y = (assetTransform[3] - gridTransform[3]) / gridTransform[5];
        }
        // A step is the size of an asset's cell in cells of the grid. An asset of 100 columns with
        // cells of 20 has a step of 2 in a grid of 10, and so fills 200 columns.
        columnStep = assetTransform[1] / gridTransform[1];
        rowStep = assetTransform[5] / gridTransform[5];
    }
    // With a shared dataset, threads that read the item would wait for each other.
    return "<SimpleSource><SourceFilename relativeToVRT=\"0\" shared=\"0\">" + xmlText(nameOf(asset)) +
           "</SourceFilename><SourceBand>" + band + "</SourceBand><SourceProperties" +
           attribute("RasterXSize", numberText(asset.columns)) + attribute("RasterYSize", numberText(asset.rows)) +
           attribute("DataType", bandInfo.type) + attribute("BlockXSize", "256") + attribute("BlockYSize", "256") +
           "/>" + area("SrcRect", 0, 0, asset.columns, asset.rows) +
           area("DstRect", x, y, asset.columns * columnStep, asset.rows * rowStep) + "</SimpleSource>";
}

// number counts from 0 as in asset.bands, while GDAL counts the bands of a file from 1.
std::string bandText(const StacAsset& asset, size_t number, const Grid& grid) {
    const StacBand& band = asset.bands[number];
    const std::string source = std::to_string(number + 1);
    std::string text = "<VRTRasterBand dataType=\"" + band.type + "\">" + element("Description", band.name) +
                       element("UnitType", band.unit) + element("NoDataValue", band.noData) +
                       element("Offset", band.offset) + element("Scale", band.scale);
    if (band.wavelength) {
        const auto item = [](const char* name, double value) {
            return std::string("<MDI key=\"") + name + "\">" + numberText(value) + "</MDI>";
        };
        text += "<Metadata>" + item("wavelength", *band.wavelength);
        // The width is that of the whole band, so half of it lies on each side: 0.665 with a width
        // of 0.038 gives 0.646 to 0.684.
        if (band.width)
            text += item("WavelengthMin", *band.wavelength - *band.width / 2) +
                    item("WavelengthMax", *band.wavelength + *band.width / 2);
        text += "</Metadata>";
    }
    text += sourceOf(asset, source, band, grid);
    // An asset of the grid's size is taken to fill it. A smaller one leaves cells without data,
    // and if no noData value marks them, a mask has to; otherwise they would be read as zeros.
    const bool isAll = asset.columns == grid.columns && asset.rows == grid.rows && !band.isMasked;
    if (!band.noData && !isAll)
        text += "<MaskBand><VRTRasterBand dataType=\"Byte\">" +
                sourceOf(asset, "mask," + source, {.type = "Byte"}, grid) + "</VRTRasterBand></MaskBand>";
    return text + "</VRTRasterBand>";
}

// The text of the virtual raster.
std::string compositeText(StacItemInfo item) {
    // Has to be found out before addFactsFromFile, which fills the gaps, so that afterwards assets
    // may look told that weren't.
    const bool isToldAfar = std::ranges::all_of(
        item.assets, [](const StacAsset& asset) { return asset.isTold() && isWholeName(asset.address); });
    std::ranges::for_each(item.assets, addFactsFromFile);
    const StacAsset& firstAsset = item.assets.front();
    // References are compared as objects and not as texts, because one asset may say EPSG:32633
    // and another may spell out the same map as WKT.
    const OGRSpatialReference reference = referenceOf(firstAsset.reference);
    for (const StacAsset& asset : item.assets)
        if (const OGRSpatialReference own = referenceOf(asset.reference); !own.IsSame(&reference))
            fail(E_FAIL, "The assets of " + item.address + " lie in different maps: " + firstAsset.key + " and " +
                             asset.key + ".");
    const Grid grid = gridOf(item);
    std::string text = "<VRTDataset rasterXSize=\"" + numberText(grid.columns) + "\" rasterYSize=\"" +
                       numberText(grid.rows) + "\"><Metadata><MDI key=\"wavelength_units\">um</MDI></Metadata>";
    if (!item.date.empty())  // the domain in which GDAL's drivers for other products store it
        text +=
            "<Metadata domain=\"IMAGERY\"><MDI key=\"ACQUISITIONDATETIME\">" + xmlText(item.date) + "</MDI></Metadata>";
    // Ground points bring their own reference in the GCPList, so SRS is written only without them.
    if (!firstAsset.groundPoints.empty()) text += firstAsset.groundPoints;
    else if (!firstAsset.reference.empty()) text += element("SRS", wktOf(reference));
    if (firstAsset.transform) {
        std::string numbers;
        for (const double number : grid.transform) numbers += (numbers.empty() ? "" : ", ") + numberText(number);
        text += element("GeoTransform", numbers);
    }
    // Remote assets usually have pyramids. To count their levels, all of them would have to be opened, so four levels
    // are assumed.
    if (isToldAfar) text += "<OverviewList resampling=\"nearest\">2 4 8 16</OverviewList>";
    // Bands are numbered through all assets in their order: if the first has three bands and the
    // second has one, that one is band 4.
    for (const StacAsset& asset : item.assets)
        for (size_t band = 0; band < asset.bands.size(); ++band) text += bandText(asset, band, grid);
    return text + "</VRTDataset>";
}

// GDAL's VRT driver accepts the XML itself in place of a file name, so no file has to be written.
DatasetHandle CreateCompositeBandDataset(const std::string& text) {
    return DatasetHandle(GDALDataset::Open(text.c_str(), GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR));
}

// ---- items

bool mayBeItem(GDALOpenInfo* info) {
    const auto has = [&](const char* word) {
        return std::strstr(reinterpret_cast<const char*>(info->pabyHeader), word);
    };
    // GDAL has no header for names that it can't read as files, and pabyHeader may be null then,
    // so the count is tested first.
    if (info->nHeaderBytes == 0 ||
        info->pabyHeader[std::strspn(reinterpret_cast<const char*>(info->pabyHeader), " \r\n\t")] != '{')
        return false;
    // Looks first at the bytes that GDAL has already read, and reads up to 1 MiB only if the word
    // isn't among them. That may move the header, which is why has() takes the pointer from info
    // each time.
    return has("\"stac_version\"") || (info->TryToIngest(1 << 20) && has("\"stac_version\""));
}
int isItem(GDALOpenInfo* info) {
    // A name with the prefix is enough. Nothing is fetched from the web just to identify it.
    if (!addressOfStacItem(info->pszFilename).empty()) return TRUE;
    // The answer of a search holds whole items, and so the same words, but it is a list and not
    // one item.
    return mayBeItem(info) && std::strstr(reinterpret_cast<const char*>(info->pabyHeader), "\"assets\"") &&
           !std::strstr(reinterpret_cast<const char*>(info->pabyHeader), "\"FeatureCollection\"");
}

// The text of an item on the web, cached for 10 minutes. Any thread may read an item, but only the one that opened it
// first may have the credentials. It isn't kept longer because signed links of some catalogs expire after an hour.
std::string textOfWebItem(const std::string& name, const std::string& address) {
    using Clock = std::chrono::steady_clock;
    struct Known {
        std::string text;
        Clock::time_point time;
    };
    static std::mutex& mutex = *new std::mutex;  // never destroyed: threads may outlive main
    static auto& knownItems = *new std::map<std::string, Known>;
    constexpr auto good = std::chrono::minutes(10);
    constexpr size_t maxCount = 10000;
    // The entry is copied under the lock and used without it, so that a slow server doesn't hold
    // up threads that want other items. Two threads may then fetch the same item, and the later
    // one replaces the entry.
    Known knownItem;
    {
        const std::lock_guard lock(mutex);
        if (const auto found = knownItems.find(address); found != knownItems.end()) knownItem = found->second;
    }
    if (!knownItem.text.empty() && Clock::now() - knownItem.time < good) return knownItem.text;
    try {
        StacItemInfo item = GetSTACItemInfo(readStacDocument(address), address);
        std::vector<std::string> files;
        // The addresses are collected first, because the next line moves the item away.
        for (const StacAsset& asset : item.assets) files.push_back(asset.address);
        knownItem = {compositeText(std::move(item)), Clock::now()};
        noteAssets(name, std::move(files));
    } catch (const Failure&) {
        // If the item can't be fetched or read again, the old text is still served, whatever its
        // age. Its time isn't renewed, so the next call tries again. Without an old text the
        // failure goes on to the caller.
        if (knownItem.text.empty()) throw;
        return knownItem.text;
    }
    const std::lock_guard lock(mutex);
    // Keeps the map from growing without end. Dropping everything costs no more than fetching the
    // items again when they are next opened.
    if (knownItems.size() >= maxCount) knownItems.clear();
    knownItems[address] = knownItem;
    return knownItem.text;
}

GDALDataset* openItem(GDALOpenInfo* info) {
    if (!isItem(info) || info->eAccess == GA_Update) return nullptr;
    const std::string name = info->pszFilename, address = addressOfStacItem(name);
    // Declared outside of the call, so that it is still empty, and null is returned, if the work
    // inside doesn't get as far as a dataset.
    DatasetHandle dataset;
    callForGdal([&] {
        dataset =
            CreateCompositeBandDataset(!address.empty() ? textOfWebItem(name, address)
                                                        : compositeText(GetSTACItemInfo(readStacDocument(name), name)));
    });
    return dataset.release();
}

// GDAL appends a registered driver to its list and asks the drivers in that order, so the order of
// the calls in registerStac matters.
void add(const char* name, const char* about, int (*identify)(GDALOpenInfo*), GDALDataset* (*open)(GDALOpenInfo*)) {
    GDALDriver* const driver = newDriver(name, about, identify, open);
    driver->SetMetadataItem(GDAL_DMD_SUBDATASETS, "YES");  // names may contain a file or a URL
    GetGDALDriverManager()->RegisterDriver(driver);
}

}  // namespace

void registerStac() {
    add("STACASSET", "An image that an item of a STAC catalog names", isAsset, openAsset);
    // GDAL's own driver STACIT is for lists of items, but also accepts single items. It is registered again at the end,
    // so that it is asked later.
    GDALDriverManager& all = *GetGDALDriverManager();
    // Null if this GDAL was built without STACIT. DeregisterDriver only takes the driver off the
    // list and doesn't delete it, so the pointer can be registered again.
    GDALDriver* const lists = all.GetDriverByName("STACIT");
    if (lists) all.DeregisterDriver(lists);
    add("STAC", "Items of STAC catalogs", isItem, openItem);
    if (lists) all.RegisterDriver(lists);
}

}  // namespace vexa

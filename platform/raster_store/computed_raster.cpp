/*
 * Gives a PixelSource a name that GDAL can open like a file, so that code which expects a dataset
 * gets its size, georeference, colours and descriptions. nameOf() enters the source in a table
 * under a new number, and open() finds it there and wraps it in a ComputedDataset. Pixels can't be
 * read that way: sourceBehind() leads from the dataset back to the source. The table holds weak
 * pointers only, so somebody else must keep the source alive until it is opened.
 */
#include "platform/raster_store/computed_raster.h"

#include "platform/com/module.h"
#include "platform/raster_store/gdal_classes.h"
#include "platform/raster_store/gdal_driver.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_source.h"

#include <gdal_rat.h>

#include <charconv>
#include <map>
#include <mutex>

namespace vexa {
namespace {

// A number follows it: source 7 is "/vsifunction/7", and its file in memory "/vsimem/function7".
constexpr std::string_view prefix = "/vsifunction/";

// Never destroyed: sources may outlive main.
std::mutex& namesMutex = *new std::mutex;
// Guarded by namesMutex. An entry whose source is gone stays until forgetExpiredSources() runs, so
// finding a number doesn't mean that its source still exists.
auto& names = *new std::map<uint64_t, std::weak_ptr<const PixelSource>>;

// The file in memory for which GDAL keeps a raster's .aux.xml, shared by all who open it.
std::string memoryFileOf(std::string_view number) { return "/vsimem/function" + std::string(number); }

void forgetExpiredSources() {  // call it with the mutex locked
    std::erase_if(names, [](const auto& name) {
        const bool isOver = name.second.expired();
        // Nothing else deletes this file here, and it would take up memory until the process ends.
        if (isOver) VSIUnlink((memoryFileOf(std::to_string(name.first)) + ".aux.xml").c_str());
        return isOver;
    });
}

// Expired sources are forgotten before a class library is unloaded: the code that frees their memory belongs to it.
const Keeper keeper([] {
    const std::lock_guard lock(namesMutex);
    forgetExpiredSources();
});

// Needs a path that starts with the prefix. Without digits, or with too many for 64 bits, the
// number stays 0, which is never given out, so the result is null.
std::shared_ptr<const PixelSource> sourceNamed(std::string_view path) {
    uint64_t number = 0;
    const std::string_view digits = path.substr(prefix.size());
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    const std::lock_guard lock(namesMutex);
    const auto found = names.find(number);
    // lock() gives null if the source has expired but its entry is still there.
    return found == names.end() ? nullptr : found->second.lock();
}

// Holds its source for as long as it is open, whatever happens to other owners. The bands copy
// what they need from it when they are made.
class ComputedDataset final : public OwnDataset {
public:
    ComputedDataset(std::shared_ptr<const PixelSource> pixels, const char* path);

    CPLErr GetGeoTransform(GDALGeoTransform& transform) const override {
        const GridGeometry& grid = shape->grid;
        // A raster without georeference has this grid in pixel coordinates, and gets no geotransform.
        if (grid == GridGeometry{-0.5, 0.5, 1, 1, grid.columns, grid.rows}) return CE_Failure;
        // GDAL's order, with a negative height because rows run downwards. With left 500, top 2000
        // and cells of 10, the corner of column 3 and row 2 is at 500 + 3 * 10 = 530 and 2000 - 2
        // * 10 = 1980.
        const double numbers[] = {grid.left, grid.cellWidth, 0, grid.top, 0, -grid.cellHeight};
        std::copy_n(numbers, 6, transform.data());
        return CE_None;
    }
    const OGRSpatialReference* GetSpatialRef() const override { return reference_.IsEmpty() ? nullptr : &reference_; }

    const std::shared_ptr<const PixelSource> source;
    const std::shared_ptr<const SourceShape> shape;
    // Entry 0 describes the raster and entry n band n. The list may be empty or end before the
    // last band.
    const std::vector<Description> descriptions;

private:
    const OGRSpatialReference reference_;
};

// Describes a band. Its pixels never go through GDAL.
class ComputedBand final : public GDALPamRasterBand {
public:
    ComputedBand(ComputedDataset& owner, int band)
        : shape_(owner.shape->bands[static_cast<size_t>(band - 1)]),
          colors_(gdalColorsOf(shape_.type > PT_U16 ? Colors() : colorsOf(*owner.source, band))),
          role_(static_cast<GDALColorInterp>(colorRoleOf(*owner.source, band))) {
        poDS = &owner;
        nBand = band;
        nRasterXSize = owner.shape->grid.columns;
        nRasterYSize = owner.shape->grid.rows;
        eDataType = gdalTypeOf(shape_.type);
        // Only tells a block size, at most 512 and never more than the raster has. No block is
        // ever delivered.
        nBlockXSize = std::min(nRasterXSize, 512);
        nBlockYSize = std::min(nRasterYSize, 512);
        if (static_cast<size_t>(band) < owner.descriptions.size())
            takeOver(owner.descriptions[static_cast<size_t>(band)]);
        // Set through GDALMajorObject, past the PAM classes, so that it doesn't count as a change
        // to be saved in the .aux.xml. The same holds for the other items set this way.
        if (shape_.type < PT_U8)
            GDALMajorObject::SetMetadataItem("NBITS", std::to_string(bitsPerPixel(shape_.type)).c_str(),
                                             "IMAGE_STRUCTURE");
        if (shape_.type == PT_S8 && marksSignedBytes)
            GDALMajorObject::SetMetadataItem("PIXELTYPE", "SIGNEDBYTE", "IMAGE_STRUCTURE");
    }
    // Whoever needs pixels has to take them from the source.
    CPLErr IReadBlock(int, int, void*) override { return CE_Failure; }
    // Without a no-data value it returns 0, which could be a real pixel, so callers have to look
    // at `found`.
    double GetNoDataValue(int* found) override {
        if (found) *found = shape_.noData.has_value();
        return shape_.noData.value_or(0);
    }
    GDALColorTable* GetColorTable() override { return colors_.GetColorEntryCount() ? &colors_ : nullptr; }
    GDALColorInterp GetColorInterpretation() override {
        // A palette role without a colour table would point to nothing, so it becomes undefined.
        return GetColorTable() ? GCI_PaletteIndex : role_ == GCI_PaletteIndex ? GCI_Undefined : role_;
    }
    // Changes that were made after opening take precedence. GDAL's .aux.xml contains a scale of 1 as soon as it has any
    // entry, so 1 and an offset of 0 count as not set.
    double GetScale(int* isTold) override {
        // If the description has a scale of 0.1, a stored 1 gives 0.1 and a stored 0.5 gives 0.5.
        const double scale = GDALPamRasterBand::GetScale(nullptr);
        if (isTold) *isTold = scale != 1 || description_.hasScale();
        return scale != 1 ? scale : description_.scale;
    }
    double GetOffset(int* isTold) override {
        const double offset = GDALPamRasterBand::GetOffset(nullptr);
        // Scale and offset share hasScale(), so a description that has a scale makes its offset
        // count as told, even if it is 0.
        if (isTold) *isTold = offset != 0 || description_.hasScale();
        return offset != 0 ? offset : description_.offset;
    }
    const char* GetUnitType() override {
        const char* const unit = GDALPamRasterBand::GetUnitType();
        // An empty unit counts as not set. The text belongs to the band and mustn't be used after
        // it.
        return unit && *unit ? unit : description_.unit.c_str();
    }
    char** GetCategoryNames() override {
        char** const names = GDALPamRasterBand::GetCategoryNames();
        return names ? names : classNames_.List();
    }
    GDALRasterAttributeTable* GetDefaultRAT() override {
        GDALRasterAttributeTable* const table = GDALPamRasterBand::GetDefaultRAT();
        return table ? table : table_.get();
    }
    // GMF_ALL_VALID isn't set, so callers can't take all pixels for valid.
    int GetMaskFlags() override { return 0; }

private:
    void takeOver(const Description& told) {
        description_ = told;
        GDALMajorObject::SetDescription(told.name.c_str());
        for (const auto& [name, value] : told.items) GDALMajorObject::SetMetadataItem(name.c_str(), value.c_str());
        for (const std::string& name : told.classNames) classNames_.AddString(name.c_str());
        if (!told.table.empty()) table_ = gdalTableOf(told.table);
    }

    const SourceBand shape_;
    GDALColorTable colors_;
    const GDALColorInterp role_;
    Description description_;
    CPLStringList classNames_;
    std::unique_ptr<GDALRasterAttributeTable> table_;
};

// The order of the fields matters: shape, descriptions and reference_ are made from `source`, as
// `pixels` is empty after the move. The bands are made in the body because they read these fields
// of their owner.
ComputedDataset::ComputedDataset(std::shared_ptr<const PixelSource> pixels, const char* path)
    : source(std::move(pixels)),
      shape(source->shape()),
      descriptions(descriptionsOf(*source)),
      reference_(gdalReferenceOf(shape->reference)) {
    nRasterXSize = shape->grid.columns;
    nRasterYSize = shape->grid.rows;
    // SetBand takes ownership of the band.
    for (int band = 1; band <= static_cast<int>(shape->bands.size()); ++band)
        SetBand(band, new ComputedBand(*this, band));
    if (!descriptions.empty())
        for (const auto& [name, value] : descriptions[0].items)
            GDALMajorObject::SetMetadataItem(name.c_str(), value.c_str());
    SetDescription(path);
    SetPhysicalFilename(memoryFileOf(std::string_view(path).substr(prefix.size())).c_str());
    // Comes last: it finds the .aux.xml by the physical file name, and its entries go to bands
    // that must exist by then. What it loads is laid over the descriptions set before.
    TryLoadXML();
}

int identify(GDALOpenInfo* info) { return isComputedRaster(info->pszFilename); }

GDALDataset* open(GDALOpenInfo* info) {
    // Null tells GDAL that this driver doesn't open the file. Opening for changes is refused like
    // this, too.
    if (!identify(info) || info->eAccess == GA_Update) return nullptr;
    GDALDataset* dataset = nullptr;
    callForGdal([&] {
        auto source = sourceNamed(info->pszFilename);
        if (!source) fail(E_FAIL, "Nobody holds this raster any more.");
        // Assigned last, so the result is still null if the source is gone or the constructor
        // throws.
        dataset = new ComputedDataset(std::move(source), info->pszFilename);
    });
    return dataset;
}

}  // namespace

// Follows the origins down to a file or a source with colours of its own. A step that doesn't keep
// the values ends the search without colours, since a colour table belongs to exact values.
Colors colorsOf(const PixelSource& source, int32_t band) {
    if (const auto* file = dynamic_cast<const RasterSource*>(&source)) return file->colors(band);
    if (const auto* colored = dynamic_cast<const ColoredSource*>(&source)) return colored->colors(band);
    const Origin origin = source.originOf(band);
    return origin.source && origin.keptProperties == Kept::values ? colorsOf(*origin.source, origin.band) : Colors();
}

// Searches like colorsOf(), but a step that changes the values doesn't end it: the role then goes
// through roleOfOthers(), so red stays red.
int32_t colorRoleOf(const PixelSource& source, int32_t band) {
    if (const auto* file = dynamic_cast<const RasterSource*>(&source))
        return file->info()->bands.at(static_cast<size_t>(band) - 1).colorRole;
    if (const auto* colored = dynamic_cast<const ColoredSource*>(&source)) return colored->colorRole(band);
    const Origin origin = source.originOf(band);
    const int32_t role = origin.source ? colorRoleOf(*origin.source, origin.band) : 0;
    return origin.keptProperties == Kept::values ? role : roleOfOthers(role);
}

// Palette indices and opacity lose their meaning when values change, so these roles become 0,
// which is undefined.
int32_t roleOfOthers(int32_t role) { return role == GCI_PaletteIndex || role == GCI_AlphaBand ? 0 : role; }

// Each call gives a new name, even for the same source. The caller has to keep the source, or the
// name leads nowhere. Expired entries are removed here, so the table doesn't grow with every
// source there ever was.
std::string nameOf(const std::shared_ptr<const PixelSource>& source) {
    static uint64_t last = 0;
    const std::lock_guard lock(namesMutex);
    forgetExpiredSources();
    // Raised before use, so the first number is 1 and 0 stays free for paths without a valid
    // number.
    names[++last] = source;
    return std::string(prefix) + std::to_string(last);
}

// Takes only names made by nameOf(), as it cuts off the prefix without checking it.
std::string auxFileInMemory(const std::string& name) {
    return memoryFileOf(std::string_view(name).substr(prefix.size())) + ".aux.xml";
}

bool isComputedRaster(std::string_view path) { return path.starts_with(prefix); }

// Null for datasets of other drivers. Otherwise the caller shares the source and may close the
// dataset.
std::shared_ptr<const PixelSource> sourceBehind(GDALDataset& dataset) {
    const auto* computed = dynamic_cast<ComputedDataset*>(&dataset);
    return computed ? computed->source : nullptr;
}

void registerComputedRasters() {
    GetGDALDriverManager()->RegisterDriver(
        newDriver(computedRasterDriver, "Rasters that are computed while they are read", identify, open));
}

}  // namespace vexa

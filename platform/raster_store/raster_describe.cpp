/*
 * Translates between GDAL's objects and this library's own descriptions. describeRaster gathers
 * the properties of an opened dataset in one record, calling describeBand for each band and small
 * readers for single properties. Its order matters: the reference is settled before the last check
 * of the geotransform, because a known reference decides whether a default placement is kept. The
 * other functions convert references, attribute tables and colours in both directions. Texts and
 * arrays that GDAL allocates for the caller are copied and then freed here.
 */
#include "platform/raster_store/raster_describe.h"

#include "platform/com/text.h"
#include "platform/core/path.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/gdal_gaps/imagine_file.h"
#include "platform/raster_store/gdal_gaps/tiff_file.h"
#include "platform/raster_store/georeference/datum_shift.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/written_file.h"

#include <gdal_pam.h>
#include <gdal_rat.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

namespace vexa {

namespace {

// GDAL returns null for a text that isn't there, and a std::string must not be made from null.
std::string textOf(const char* text) { return text ? text : ""; }

}  // namespace

std::optional<double> noDataOf(GDALRasterBand& band) {
    int has = FALSE;
    // GetNoDataValue returns a number even if none is set. Only the flag tells the difference, so
    // 0 remains possible as a real NoData value.
    const double value = band.GetNoDataValue(&has);
    return has ? std::optional(value) : std::nullopt;
}
// Tells whether there is a NoData value that GDAL's mask flags don't account for. For PT_S8 any
// NoData value counts. For PT_F32 it counts only if GDAL calls all cells valid and the value is
// finite as a 32-bit number, so NaN gives false.
bool isNoDataUnseen(std::optional<double> noData, rstPixelType type, int maskFlags) {
    if (!noData) return false;
    return type == PT_S8 || (type == PT_F32 && maskFlags & GMF_ALL_VALID && std::isfinite(static_cast<float>(*noData)));
}
std::optional<BandHistogram> histogramOf(GDALRasterBand& band) {
    BandHistogram histogram;
    int bins = 0;
    GUIntBig* counts = nullptr;
    // FALSE stands for not forcing: GDAL returns a histogram that is already stored, but computes
    // none from the pixels.
    const bool any = band.GetDefaultHistogram(&histogram.minimum, &histogram.maximum, &bins, &counts, FALSE, nullptr,
                                              nullptr) == CE_None;
    if (any) histogram.counts.assign(counts, counts + bins);
    // GDAL allocated the counts, so they are freed once they are copied. CPLFree also accepts the
    // null that remains if there is no histogram.
    CPLFree(counts);
    return any ? std::optional(std::move(histogram)) : std::nullopt;
}
std::string itemOf(GDALMajorObject& object, const std::string& name) {
    return textOf(object.GetMetadataItem(name.c_str()));
}

std::string unitOf(GDALRasterBand& band) {
    const std::string unit = textOf(band.GetUnitType());
    const GDALDataset* const file = band.GetDataset();
    if (!unit.empty() || !file || !EQUAL(const_cast<GDALDataset*>(file)->GetDriverName(), "GPKG")) return unit;
    // GDAL stores a unit that was set in a GeoPackage, but tells only that of the standard's own grids.
    auto* const stored = dynamic_cast<GDALPamRasterBand*>(&band);
    // The qualified call bypasses the override in the GeoPackage band and asks the base class,
    // which keeps the stored unit. An ordinary call would return the same empty text as before.
    return stored ? textOf(stored->GDALPamRasterBand::GetUnitType()) : "";
}

std::pair<double, double> scaleAndOffsetOf(GDALRasterBand& band) {
    const double scale = band.GetScale(), offset = band.GetOffset();
    // A scale of 0 would turn all cells into the same value. One bad number discards both, since
    // they only have a meaning together: scale 2 with an offset of NaN gives 1 and 0, not 2 and 0.
    return std::isfinite(scale) && scale != 0 && std::isfinite(offset) ? std::pair(scale, offset) : std::pair(1.0, 0.0);
}

std::optional<std::array<double, 6>> geoTransformOf(GDALDataset& dataset) {
    std::array<double, 6> transform;
    // GDAL may fill in a default transform even when it reports a failure, so only the returned
    // code tells whether the raster has a place.
    return dataset.GetGeoTransform(transform.data()) == CE_None ? std::optional(transform) : std::nullopt;
}

namespace {

std::optional<StoredStatistics> statisticsOf(GDALRasterBand& band) {
    StoredStatistics statistics;
    // TRUE accepts approximate statistics, and FALSE keeps GDAL from scanning the pixels to
    // compute missing ones. It then returns a code other than CE_None, and the band has no
    // statistics.
    if (band.GetStatistics(TRUE, FALSE, &statistics.minimum, &statistics.maximum, &statistics.mean,
                           &statistics.standardDeviation) != CE_None)
        return std::nullopt;
    // Reads a number from the band's metadata. The default is also the lower limit: a count of -3
    // becomes 0, and a skip factor of 0 becomes 1.
    const auto told = [&](const char* name, double otherwise) {
        const char* text = band.GetMetadataItem(name);
        return text ? std::clamp(CPLAtof(text), otherwise, 9e15) : otherwise;
    };
    statistics.count = told("STATISTICS_COUNT", 0);
    // The limit of 1e9 is applied before the cast, because 9e15, which the function above allows,
    // doesn't fit into 32 bits.
    statistics.skipX = static_cast<int32_t>(std::min(told("STATISTICS_SKIPFACTORX", 1), 1e9));
    statistics.skipY = static_cast<int32_t>(std::min(told("STATISTICS_SKIPFACTORY", 1), 1e9));
    statistics.excludedValues = itemOf(band, "STATISTICS_EXCLUDEDVALUES");
    const std::string median = itemOf(band, "STATISTICS_MEDIAN");
    // If GDAL doesn't know the median and the mode, it writes 0 for both into IMAGINE files. Only in a band of zeros this
    // is surely true.
    const bool isPlaceholder =
        median == "0" && itemOf(band, "STATISTICS_MODE") == "0" && (statistics.minimum != 0 || statistics.maximum != 0);
    // With median and mode "0", a minimum of 3 and a maximum of 9, the median stays unknown. If
    // minimum and maximum are 0 as well, it is kept as 0.
    if (!median.empty() && median != "nan" && !isPlaceholder) statistics.median = CPLAtof(median.c_str());
    for (const std::string& value : splitList(itemOf(band, "STATISTICS_COVARIANCES"), ","))
        statistics.covariances.push_back(CPLAtof(value.c_str()));
    // The item's presence alone counts, whatever its text says.
    statistics.isApproximate = band.GetMetadataItem("STATISTICS_APPROXIMATE") != nullptr;
    return statistics;
}

BandInfo describeBand(GDALRasterBand& band, int number) {
    BandInfo info;
    info.type = pixelTypeOf(band);
    info.name = textOf(band.GetDescription());
    if (info.name.empty()) info.name = numberedBand(number);
    info.noData = noDataOf(band);
    const int mask = band.GetMaskFlags();
    // GDAL also counts values that no pixel can have, such as 255 with 4 bits.
    const bool isUnusable = mask & GMF_NODATA && info.noData && !usableNoData(info.noData, info.type);
    // The first matching case counts. If GDAL reports a NoData mask but noDataOf found no value,
    // the band ends up with byMask. Alpha bands, and NoData that the mask flags don't account for,
    // replace this result further down.
    info.validity = mask & GMF_ALL_VALID || isUnusable ? BandInfo::Validity::all
                    : mask & GMF_NODATA && info.noData ? BandInfo::Validity::byNoData
                                                       : BandInfo::Validity::byMask;
    band.GetBlockSize(&info.blockWidth, &info.blockHeight);
    // GetOverview may return null, which isLevelOf refuses, so each level that gets into the list
    // can be asked for its size.
    for (int i = 0; i < band.GetOverviewCount(); ++i)
        if (GDALRasterBand* level = band.GetOverview(i); isLevelOf(band, level))
            info.pyramids.emplace_back(level->GetXSize(), level->GetYSize());
    info.statistics = statisticsOf(band);
    info.colorRole = band.GetColorInterpretation();
    info.isAlpha = info.colorRole == GCI_AlphaBand;
    // In an alpha band, the NoData value of the colours is an ordinary opacity.
    if (info.isAlpha) info.validity = BandInfo::Validity::all;
    else if (isNoDataUnseen(info.noData, info.type, mask)) info.validity = BandInfo::Validity::byNoData;
    info.hasColors = band.GetColorTable() != nullptr;
    const GDALRasterAttributeTable* const table = band.GetDefaultRAT();  // some formats return a table without rows
    info.hasTable = table && table->GetRowCount() > 0 && table->GetColumnCount() > 0;
    // The histogram is read only to learn whether there is one. Its counts don't become part of
    // the description.
    info.hasHistogram = histogramOf(band).has_value();
    info.unit = unitOf(band);
    std::tie(info.scale, info.offset) = scaleAndOffsetOf(band);
    return info;
}

// Climate files may only say by the units of their axes that these are longitude and latitude. GDAL's metadata contains
// the units of axes, but not of coordinates that are given for each cell.
bool hasDegreesAsAxes(GDALDataset& dataset) {
    if (!EQUAL(dataset.GetDriverName(), "netCDF")) return false;
    bool east = false, north = false;
    for (CSLConstList item = dataset.GetMetadata(); item && *item; ++item) {
        // Each item is a text of the form name=value, such as "lon#units=degrees_east". Lower case
        // lets one comparison cover the different spellings.
        const std::string text = lowerCase(*item);
        if (text.find("#grid_mapping_name=rotated") != text.npos) return false;  // a rotated pole
        const size_t unit = text.find("#units=degree");  // "degrees_east", "degree_E", "degreesE"
        if (unit == text.npos) continue;
        // "#units=degree" has 13 characters. Behind it, "degrees_east" leaves "s_east", and
        // without the "s" and the "_" this is "east". Plain "degrees" leaves nothing and counts
        // for neither direction.
        std::string_view side = std::string_view(text).substr(unit + 13);
        if (side.starts_with('s')) side.remove_prefix(1);
        if (side.starts_with('_')) side.remove_prefix(1);
        east |= side == "east" || side == "e";
        north |= side == "north" || side == "n";
    }
    // One axis isn't enough: a section along latitude and height has no longitude.
    return east && north;
}

}  // namespace

bool isLevelOf(GDALRasterBand& whole, GDALRasterBand* level) {
    constexpr double mostRounded = 2;  // cells, since each level is computed from the one before
    if (!level) return false;
    // While a GeoPackage is open for writing, GDAL also lists levels without pixels. Others were dropped by then.
    if (GDALDataset* const dataset = whole.GetDataset();
        dataset && dataset->GetAccess() == GA_Update && EQUAL(dataset->GetDriverName(), "GPKG"))
        return false;
    const double width = level->GetXSize(), height = level->GetYSize();
    // One of the two comparisons is enough, because rounding weighs heavily on the short side of a
    // narrow raster. For 1000 x 10 cells, a level of 125 x 2 is 0.75 cells off in height (2
    // instead of 1.25), but 75 cells off in width (125 instead of 200). A level of 100 x 100 for
    // 1000 x 500 cells fails both.
    return std::abs(height - width * whole.GetYSize() / whole.GetXSize()) <= mostRounded ||
           std::abs(width - height * whole.GetXSize() / whole.GetYSize()) <= mostRounded;
}

bool hasLevelsBeside(GDALRasterBand& band) {
    GDALRasterBand* const level = band.GetOverviewCount() > 0 ? band.GetOverview(0) : nullptr;
    // GDAL names a separate pyramid file after the raster, as in dem.tif and dem.tif.ovr. Only the
    // first level is examined, and the checks for null come before the names are read.
    return level && level->GetDataset() && band.GetDataset() &&
           level->GetDataset()->GetDescription() == std::string(band.GetDataset()->GetDescription()) + ".ovr";
}

std::string compressionOf(GDALDataset& dataset) {
    const char *const item = "COMPRESSION", *const domain = "IMAGE_STRUCTURE";
    // A dataset can be without bands, for example if it only lists subdatasets, so their number is
    // checked before the first band is asked.
    const std::string ofAll = textOf(dataset.GetMetadataItem(item, domain));
    // IMAGINE files have the compression with their bands.
    return ofAll.empty() && dataset.GetRasterCount() > 0
               ? textOf(dataset.GetRasterBand(1)->GetMetadataItem(item, domain))
               : ofAll;
}

RasterInfo describeRaster(const std::string& path, GDALDataset& dataset) {
    const GdalErrors errors(path);
    RasterInfo info;
    info.path = path;
    info.driver = dataset.GetDriverName();
    info.format = formatNameOf(info.driver);
    info.compression = compressionOf(dataset);
    info.isInOneStrip = info.driver == "GTiff" && !info.compression.empty() && isInOneStrip(dataset);
    info.columns = dataset.GetRasterXSize();
    info.rows = dataset.GetRasterYSize();
    for (int i = 1; i <= dataset.GetRasterCount(); ++i)
        info.bands.push_back(describeBand(*dataset.GetRasterBand(i), i));
    // The auxiliary file's age matters only if a band has numbers that may come from it, so
    // isAuxOutdated isn't called otherwise. If the file is outdated, the statistics and histograms
    // of all bands are dropped, not just those of one.
    const auto isCounted = [](const BandInfo& band) { return band.statistics || band.hasHistogram; };
    if (std::ranges::any_of(info.bands, isCounted) && isAuxOutdated(path))
        for (BandInfo& band : info.bands) {
            band.statistics.reset();
            band.hasHistogram = false;
        }

    info.transform = geoTransformOf(dataset);
    // The transform from auxTransform replaces the file's own only if isRoundedForm or
    // isHeaderUnchanged confirms that the two belong together. Otherwise the rough one is kept.
    if (info.isPlacedRoughly())
        if (const auto exact = auxTransform(path);
            exact && (isRoundedForm(dataset, *exact) || isHeaderUnchanged(path, dataset)))
            info.transform = exact;
    const GDAL_GCP* points = dataset.GetGCPs();
    const double first = info.driver == "SAFE" ? 0.5 : 0;  // in SAFE products, points refer to the centres of pixels
    for (int i = 0; i < dataset.GetGCPCount(); ++i)
        info.groundPoints.push_back({first + points[i].dfGCPPixel, first + points[i].dfGCPLine, points[i].dfGCPX,
                                     points[i].dfGCPY, points[i].dfGCPZ});
    // The order is one of precedence: what the dataset says itself, then what is found beside it,
    // and last the degrees that the units of its axes suggest.
    info.reference = ownReferenceOf(dataset);
    if (!info.reference.isKnown()) info.reference = referenceBeside(path, dataset);
    // GDAL writes degrees for rasters without a reference, too. They lie beyond the poles, or this library placed them by
    // their pixels.
    constexpr std::array<double, 6> inPixels{-0.5, 1, 0, 0.5, 0, -1};
    // In this transform the centre of a cell has its column and its negative row as coordinates:
    // the cell in column 3 and row 2 lies at 3, -2. The metadata item is required as well, since
    // the numbers alone could be a real place.
    const bool isUnplaced = info.transform == inPixels && dataset.GetMetadataItem("NC_GLOBAL#GDAL");
    // Element 3 is the top edge. The limit lies above 90 because cells that are centred on the
    // pole reach beyond it: with cells of 2.5 degrees the edge is at 91.25.
    const bool mayBeDegrees = info.transform && !isUnplaced && std::abs((*info.transform)[3]) < 100;
    if (!info.reference.isKnown() && mayBeDegrees && hasDegreesAsAxes(dataset))
        info.reference = SpatialReference::fromCode(4326);
    // With a known reference, this geotransform is taken to be real: the raster may begin at 0 degrees.
    if (info.transform == untoldPlace && (!info.reference.isKnown() || !info.groundPoints.empty()))
        info.transform.reset();
    return info;
}

std::string wktOf(const OGRSpatialReference& reference) {
    char* text = nullptr;
    const char* const options[] = {"FORMAT=WKT2_2019", nullptr};
    // If the export fails, the result is an empty text, which referenceOf treats like a missing
    // reference.
    const std::string wkt = reference.exportToWkt(&text, options) == OGRERR_NONE ? textOf(text) : "";
    // The text belongs to the caller, so it is freed after copying, whether the export succeeded
    // or not.
    CPLFree(text);
    return wkt;
}

SpatialReference referenceOf(const OGRSpatialReference* reference) {
    // GDAL shows an unnamed local reference for TIFFs that have none, if their cells are points.
    const bool isNone =
        !reference || reference->IsEmpty() || (reference->IsLocal() && EQUAL(reference->GetName(), "unnamed"));
    const std::string wkt = isNone ? "" : wktOf(*reference);
    if (wkt.empty()) return {};
    try {
        return SpatialReference::fromText(wkt);
    } catch (const Failure&) {
        return {};  // an unsupported kind of reference; the pixels are still readable
    }
}

SpatialReference ownReferenceOf(GDALDataset& dataset) {
    // The reference of the ground control points is used only if the dataset has none of its own.
    const OGRSpatialReference* const told =
        dataset.GetSpatialRef() ? dataset.GetSpatialRef() : dataset.GetGCPSpatialRef();
    // HFA is GDAL's driver for IMAGINE files. Other formats need none of the steps that follow.
    if (!told || !EQUAL(dataset.GetDriverName(), "HFA")) return referenceOf(told);
    const SpatialReference reference = withoutUsualShift(*told, geoTransformOf(dataset));
    // A compound reference already includes heights, so the file needn't be read for them.
    if (told->IsCompound()) return reference;
    OGRSpatialReference withHeights;
    // The text from imagineReference serves only for the code of its heights, and the horizontal
    // part stays that of `reference`. A text that is empty or can't be imported gives 0, which
    // leaves the reference without heights.
    const std::string text = imagineReference(dataset.GetDescription());
    const bool isRead = !text.empty() && withHeights.importFromWkt(text.c_str()) == OGRERR_NONE;
    const int32_t heights = isRead ? referenceOf(&withHeights).verticalCode() : 0;
    return heights > 0 ? reference.withVertical(heights) : reference;
}

OGRSpatialReference gdalReferenceOf(const SpatialReference& reference) {
    OGRSpatialReference made;
    // Coordinates are to be taken as x before y, so longitude comes before latitude even where the
    // reference's definition has them the other way round. Geotransforms count in this order, too.
    made.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    // An unknown reference isn't a failure: the import is skipped and an empty object is returned.
    if (reference.isKnown() && made.importFromWkt(reference.text().c_str()) != OGRERR_NONE)
        fail(E_INVALIDARG, "The reference \"" + reference.name() + "\" can't be written to raster files.");
    // Files store the codes of the map and of its heights. Where both have a code together, the text tells only that.
    if (made.IsCompound() && made.GetAuthorityCode(nullptr) && !made.GetAuthorityCode("VERT_CS") &&
        reference.code() > 0 && reference.verticalCode() > 0)
        if (const auto parts = SpatialReference::fromCode(reference.code(), reference.verticalCode());
            parts == reference)
            made.importFromWkt(parts.text().c_str());
    return made;
}

AttributeTable attributesOf(const GDALRasterAttributeTable* table) {
    AttributeTable columns;
    if (!table) return columns;
    const int rows = table->GetRowCount();
    for (int c = 0; c < table->GetColumnCount(); ++c) {
        AttributeColumn column{table->GetNameOfCol(c), {}};
        // The empty vector passed as `cells` fixes the type of the column, and `cellAt` reads one
        // row. The filled vector is then moved into the variant, which takes on that type.
        const auto fill = [&](auto cells, auto&& cellAt) {
            for (int row = 0; row < rows; ++row) cells.push_back(cellAt(row));
            column.cells = std::move(cells);
        };
        switch (table->GetTypeOfCol(c)) {
            case GFT_Integer:
                fill(std::vector<int64_t>(), [&](int row) { return int64_t{table->GetValueAsInt(row, c)}; });
                break;
            case GFT_Real: fill(std::vector<double>(), [&](int row) { return table->GetValueAsDouble(row, c); }); break;
            default:  // texts, and the types that later versions of GDAL add, such as dates
                fill(std::vector<std::string>(), [&](int row) { return textOf(table->GetValueAsString(row, c)); });
                break;
        }
        columns.push_back(std::move(column));
    }
    // Some tables have no column of values: these follow from the row number (linear binning).
    const bool named =
        std::ranges::any_of(columns, [](const AttributeColumn& column) { return equalNoCase(column.name, "Value"); });
    double first = 0, step = 1;
    // Columns that give a minimum or a maximum already tell which values a row stands for, so the
    // binning is used only without them. With first = 10 and step = 5, the rows 0, 1 and 2 get the
    // values 10, 15 and 20.
    if (rows > 0 && !named && table->GetLinearBinning(&first, &step) && table->GetColOfUsage(GFU_MinMax) < 0 &&
        table->GetColOfUsage(GFU_Min) < 0) {
        std::vector<double> values;
        for (int row = 0; row < rows; ++row) values.push_back(first + row * step);
        // Whole numbers below 1e15 can be converted to integers without loss. A single other value
        // makes the whole column real, as with 0.5, 1.5 and 2.5.
        if (std::ranges::all_of(values,
                                [](double value) { return value == std::floor(value) && std::abs(value) < 1e15; }))
            columns.insert(columns.begin(), {"Value", std::vector<int64_t>(values.begin(), values.end())});
        else columns.insert(columns.begin(), {"Value", std::move(values)});
    }
    return columns;
}

namespace {

// What a column tells, by which other programs find names and colours.
GDALRATFieldUsage useOf(const AttributeColumn& column, const GDALRasterAttributeTable* former) {
    // The order is one of precedence: the two fixed names come first, then the use that a column
    // of the same name had in the former table, and last the names of colours.
    if (equalNoCase(column.name, "Value")) return GFU_MinMax;
    if (equalNoCase(column.name, "Count")) return GFU_PixelCount;
    // `former` may be null, in which case the loop ends before it asks for a column.
    for (int c = 0; former && c < former->GetColumnCount(); ++c)
        if (column.name == former->GetNameOfCol(c)) return former->GetUsageOfCol(c);
    // Colour names count for whole numbers only, so a column of texts named "Red" stays generic
    // unless the former table knew it.
    if (std::holds_alternative<std::vector<int64_t>>(column.cells))
        for (const auto& [name, use] :
             {std::pair("Red", GFU_Red), {"Green", GFU_Green}, {"Blue", GFU_Blue}, {"Opacity", GFU_Alpha}})
            if (equalNoCase(column.name, name)) return use;
    return GFU_Generic;
}

}  // namespace

std::unique_ptr<GDALRasterAttributeTable> gdalTableOf(const AttributeTable& table,
                                                      const GDALRasterAttributeTable* former) {
    auto gdalTable = std::make_unique<GDALDefaultRasterAttributeTable>();
    for (size_t c = 0; c < table.size(); ++c) {
        const auto& [name, cells] = table[c];
        const GDALRATFieldUsage use = useOf(table[c], former);
        std::visit(
            [&](const auto& values) {
                using T = typename std::decay_t<decltype(values)>::value_type;
                // The code below is compiled once for each type of cell. These constants let "if
                // constexpr" leave out calls that a type doesn't support, such as c_str() on a
                // number.
                constexpr bool isText = std::is_same_v<T, std::string>, isReal = std::is_same_v<T, double>;
                // GDAL's attribute tables have 32-bit integers, so columns with larger ones are stored as reals.
                const bool fits = !isText && !isReal && std::ranges::all_of(values, [](const T& value) {
                    // A number fits if it survives the way to 32 bits and back: 3000000000 becomes
                    // -1294967296 and so doesn't. An integer column without cells counts as
                    // fitting.
                    if constexpr (std::is_same_v<T, int64_t>) return value == static_cast<int32_t>(value);
                    else return false;
                });
                gdalTable->CreateColumn(name.c_str(), isText ? GFT_String : fits ? GFT_Integer : GFT_Real, use);
                // SetValue adds a row if the index equals the present number of rows. Counting up
                // from 0 therefore lets the table grow with its first column.
                for (size_t row = 0; row < values.size(); ++row) {
                    const int at = static_cast<int>(row), column = static_cast<int>(c);
                    if constexpr (isText) gdalTable->SetValue(at, column, values[row].c_str());
                    else if (fits) gdalTable->SetValue(at, column, static_cast<int>(values[row]));
                    else gdalTable->SetValue(at, column, static_cast<double>(values[row]));
                }
            },
            cells);
    }
    return gdalTable;
}

Colors colorsOf(const GDALColorTable* table) {
    Colors colors;
    // Without a table, the loop ends at once and the list of colours is empty.
    for (int i = 0; table && i < table->GetColorEntryCount(); ++i) {
        GDALColorEntry entry;
        table->GetColorEntryAsRGB(i, &entry);
        // GDAL keeps the parts of a colour as short integers. Values from 0 to 255 pass the cast
        // unchanged.
        colors.push_back({static_cast<uint8_t>(entry.c1), static_cast<uint8_t>(entry.c2),
                          static_cast<uint8_t>(entry.c3), static_cast<uint8_t>(entry.c4)});
    }
    return colors;
}

GDALColorTable gdalColorsOf(const Colors& colors) {
    GDALColorTable table;
    for (size_t i = 0; i < colors.size(); ++i) {
        // The order must be that of the fields c1 to c4, which are red, green, blue and opacity in
        // an RGB table.
        const GDALColorEntry entry{colors[i].red, colors[i].green, colors[i].blue, colors[i].alpha};
        // The table grows as entries are set, and a colour keeps its position, because cells refer
        // to colours by this number.
        table.SetColorEntry(static_cast<int>(i), &entry);
    }
    return table;
}

}  // namespace vexa

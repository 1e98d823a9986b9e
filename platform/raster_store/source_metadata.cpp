// Functions of RasterSource that change metadata, or pyramids, but not pixels.
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/scratch.h"
#include "platform/core/path.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/companion_draft.h"
#include "platform/raster_store/database_change.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/file_change.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/gdal_gaps/plain_header.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/gdal_gaps/pyramid_build.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/gdal_gaps/tiff_pyramids.h"
#include "platform/raster_store/written_file.h"

#include <cpl_string.h>
#include <gdal_pam.h>
#include <gdal_rat.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <functional>
#include <limits>
#include <numeric>

namespace vexa {
namespace {

GDALRasterBand& bandOf(GDALDataset& dataset, int32_t band) {
    if (band < 1 || band > dataset.GetRasterCount())
        fail(E_INVALIDARG, "There is no band " + std::to_string(band) + ".");
    return *dataset.GetRasterBand(band);
}

// Compares with a tolerance, because texts and narrower types round numbers.
bool closeTo(double a, double b) {
    return a == b || (std::isnan(a) && std::isnan(b)) || std::abs(a - b) <= 1e-7 * std::max(std::abs(a), std::abs(b));
}

bool sameCells(const AttributeColumn& a, const AttributeColumn& b) {
    return std::visit(
        [](const auto& left, const auto& right) {
            using Left = std::decay_t<decltype(left)>;
            if constexpr (!std::is_same_v<Left, std::decay_t<decltype(right)>>) return left.size() == right.size();
            else if constexpr (std::is_same_v<Left, std::vector<double>>)
                return std::ranges::equal(left, right, closeTo);
            else return left == right;
        },
        a.cells, b.cells);
}

}  // namespace

namespace {

// What a JPEG file itself has from its camera, whatever its companion says.
std::map<std::string, std::string> cameraItemsOf(const std::string& photo) {
    const GdalErrors errors(photo);
    const ThreadOption withoutCompanions("GDAL_PAM_ENABLED", "NO");
    constexpr const char* drivers[]{"JPEG", nullptr};
    const GDALDatasetUniquePtr dataset(GDALDataset::Open(photo.c_str(), GDAL_OF_RASTER, drivers));
    std::map<std::string, std::string> items;
    CSLConstList list = dataset ? dataset->GetMetadata() : nullptr;
    for (int i = 0; list && list[i]; ++i)
        if (const std::string_view item = list[i]; item.starts_with("EXIF_") && item.find('=') != item.npos)
            items.emplace(item.substr(0, item.find('=')), item.substr(item.find('=') + 1));
    return items;
}

}  // namespace

std::map<std::string, std::string> RasterSource::metadata(const std::string& domain, int32_t band) const {
    std::map<std::string, std::string> items;
    use([&](GDALDataset& dataset) {
        GDALMajorObject& object = band == 0 ? static_cast<GDALMajorObject&>(dataset) : bandOf(dataset, band);
        const auto add = [&](CSLConstList list) {
            for (int i = 0; list && list[i]; ++i) {
                const std::string_view item = list[i];
                const size_t equals = item.find('=');
                if (equals == std::string_view::npos) items.emplace("", item);  // a single text, such as XML
                else items.emplace(item.substr(0, equals), item.substr(equals + 1));
            }
        };
        add(object.GetMetadata(domain.c_str()));
        // What a camera tells is among the other items for JPEG files, but in a domain of its own for TIFF files.
        if (domain.empty() && band == 0) add(object.GetMetadata("EXIF"));
    });
    // With the statistics of a JPEG file, GDAL stores what the camera told. It would hide what was corrected since.
    if (domain.empty() && band == 0 && info()->driver == "JPEG" && isAuxOutdated(path()))
        for (const auto& [name, value] : cameraItemsOf(path())) items[name] = value;
    return items;
}

Colors RasterSource::colors(int32_t band) const {
    Colors colors;
    use([&](GDALDataset& dataset) { colors = colorsOf(bandOf(dataset, band).GetColorTable()); });
    return colors;
}

namespace {

std::vector<std::string> classNamesOf(GDALRasterBand& band) {
    std::vector<std::string> names;
    band.GetMetadata();  // for TIFF files, GDAL reads the companion only now
    for (char** name = band.GetCategoryNames(); name && *name; ++name) names.emplace_back(*name);
    return names;
}

}  // namespace

std::vector<std::string> RasterSource::classNames(int32_t band) const {
    std::vector<std::string> names;
    use([&](GDALDataset& dataset) { names = classNamesOf(bandOf(dataset, band)); });
    return names;
}
void RasterSource::setClassNames(int32_t band, const std::vector<std::string>& names) {
    CPLStringList list;
    for (const std::string& name : names) list.AddString(name.c_str());
    change({.make = [&](GDALDataset& dataset) { return bandOf(dataset, band).SetCategoryNames(list.List()); },
            .isThere = [&](GDALDataset& dataset) { return classNamesOf(bandOf(dataset, band)) == names; }});
}

AttributeTable RasterSource::table(int32_t band) const {
    AttributeTable table;
    use([&](GDALDataset& dataset) { table = attributesOf(bandOf(dataset, band).GetDefaultRAT()); });
    return table;
}

std::optional<BandHistogram> RasterSource::histogram(int32_t band) const {
    std::optional<BandHistogram> histogram;
    if (!info()->bands.at(static_cast<size_t>(band) - 1).hasHistogram) return histogram;
    use([&](GDALDataset& dataset) {
        const GdalErrors errors(path());
        histogram = histogramOf(bandOf(dataset, band));
    });
    return histogram;
}

void RasterSource::setMetadata(const std::string& name, const std::optional<std::string>& value, int32_t band) {
    const auto object = [band](GDALDataset& dataset) -> GDALMajorObject& {
        if (band == 0) return dataset;
        return bandOf(dataset, band);
    };
    change({.make =
                [&](GDALDataset& dataset) {
                    return object(dataset).SetMetadataItem(name.c_str(), value ? value->c_str() : nullptr);
                },
            .isThere =
                [&](GDALDataset& dataset) {
                    const char* found = object(dataset).GetMetadataItem(name.c_str());
                    return value ? found && *value == found : !found;
                },
            // Each of many items would copy other files. In TIFFs whose cells become points, GDAL moves ground control
            // points by a cell.
            .staysBeside = info()->driver != "GTiff" || (name == "AREA_OR_POINT" && !info()->groundPoints.empty())});
}

namespace {

// The statistics and histogram must live until the change is made, because the lambdas refer to them.
FileChange statisticsChange(int32_t band, const StoredStatistics& s) {
    return {.make =
                [band, &s](GDALDataset& dataset) {
                    GDALRasterBand& target = bandOf(dataset, band);
                    target.SetMetadataItem("STATISTICS_APPROXIMATE", s.isApproximate ? "YES" : nullptr);
                    const auto tell = [&](const char* name, double value, double usual) {
                        target.SetMetadataItem(name, value > usual ? numberText(value).c_str() : nullptr);
                    };
                    tell("STATISTICS_COUNT", s.count, 0);
                    // Beside GDAL's own statistics of an IMAGINE file, the text "0" would mean an unknown median.
                    const std::string median = !s.median ? "nan" : *s.median == 0 ? "0.0" : numberText(*s.median);
                    // An old median may be in the file itself, and would show again if it were only removed.
                    if (s.median || target.GetMetadataItem("STATISTICS_MEDIAN"))
                        target.SetMetadataItem("STATISTICS_MEDIAN", median.c_str());
                    target.SetMetadataItem("STATISTICS_EXCLUDEDVALUES",
                                           s.excludedValues.empty() ? nullptr : s.excludedValues.c_str());
                    std::string covariances;
                    for (const double value : s.covariances)
                        covariances += (covariances.empty() ? "" : ",") + numberText(value);
                    target.SetMetadataItem("STATISTICS_COVARIANCES",
                                           covariances.empty() ? nullptr : covariances.c_str());
                    tell("STATISTICS_SKIPFACTORX", s.skipX, 1);
                    tell("STATISTICS_SKIPFACTORY", s.skipY, 1);
                    CPLErr result = target.SetStatistics(s.minimum, s.maximum, s.mean, s.standardDeviation);
                    // SetStatistics writes 14 digits, so the minimum could be rounded to above the least pixel. The exact
                    // numbers replace its texts.
                    const std::pair<const char*, double> exact[] = {{"STATISTICS_MINIMUM", s.minimum},
                                                                    {"STATISTICS_MAXIMUM", s.maximum},
                                                                    {"STATISTICS_MEAN", s.mean},
                                                                    {"STATISTICS_STDDEV", s.standardDeviation}};
                    for (const auto& [name, value] : exact)
                        if (result == CE_None) result = target.SetMetadataItem(name, numberText(value).c_str());
                    return result;
                },
            .isThere =
                [band, &s](GDALDataset& dataset) {
                    double minimum = 0, maximum = 0, mean = 0, deviation = 0;
                    const CPLErr found =
                        bandOf(dataset, band).GetStatistics(TRUE, FALSE, &minimum, &maximum, &mean, &deviation);
                    return found == CE_None && closeTo(minimum, s.minimum) && closeTo(maximum, s.maximum) &&
                           closeTo(mean, s.mean) && closeTo(deviation, s.standardDeviation);
                }};
}

FileChange histogramChange(int32_t band, const BandHistogram& histogram) {
    return {.make =
                [band, &histogram](GDALDataset& dataset) {
                    std::vector<GUIntBig> counts(histogram.counts.begin(), histogram.counts.end());
                    return bandOf(dataset, band)
                        .SetDefaultHistogram(histogram.minimum, histogram.maximum, static_cast<int>(counts.size()),
                                             counts.data());
                },
            .isThere =
                [band, &histogram](GDALDataset& dataset) {
                    const auto found = histogramOf(bandOf(dataset, band));
                    return found && found->counts == histogram.counts;
                }};
}

// Removes old histograms first: GDAL appends the new one, but then still returns the first.
std::function<void(const std::string&)> roomForHistograms(std::vector<int32_t> bands) {
    return [bands = std::move(bands)](const std::string& path) { dropAuxHistograms(path, bands); };
}

}  // namespace

void RasterSource::setStatistics(const std::vector<StatisticsOfBand>& bands) {
    std::vector<FileChange> changes;
    std::vector<int32_t> bandNumbers;
    for (const StatisticsOfBand& one : bands) {
        changes.push_back(statisticsChange(one.band, one.statistics));
        if (!one.histogram) continue;
        changes.push_back(histogramChange(one.band, *one.histogram));
        bandNumbers.push_back(one.band);
    }
    change({.make =
                [&](GDALDataset& dataset) {
                    for (const FileChange& one : changes)
                        if (const CPLErr made = one.make(dataset); made != CE_None) return made;
                    for (const StatisticsOfBand& one : bands) {
                        const std::string mark = markOfCounted(path(), one.statistics.mean);
                        bandOf(dataset, one.band)
                            .SetMetadataItem("STATISTICS_FILE", mark.empty() ? nullptr : mark.c_str());
                    }
                    return CE_None;
                },
            .isThere =
                [&](GDALDataset& dataset) {
                    return std::ranges::all_of(changes, [&](const FileChange& one) { return one.isThere(dataset); });
                },
            .staysBeside = true,
            .prepare = roomForHistograms(bandNumbers)});
}

void RasterSource::setHistogram(int32_t band, const BandHistogram& histogram) {
    FileChange changed = histogramChange(band, histogram);
    changed.staysBeside = true;
    changed.prepare = roomForHistograms({band});
    change(changed);
}

namespace {

uint8_t ColorEntry::*channelOf(const AttributeColumn& column) {  // null: it isn't a column of colours
    return equalNoCase(column.name, "Red")       ? &ColorEntry::red
           : equalNoCase(column.name, "Green")   ? &ColorEntry::green
           : equalNoCase(column.name, "Blue")    ? &ColorEntry::blue
           : equalNoCase(column.name, "Opacity") ? &ColorEntry::alpha
                                                 : nullptr;
}

// The colours of the first `count` values: those in the rows of a table, and for other values those of the file.
Colors colorsWithRows(Colors colors, size_t count, const AttributeTable& table, const std::vector<int64_t>& values) {
    colors.resize(count, {0, 0, 0, 0});
    for (size_t i = 0; i < values.size(); ++i) {
        ColorEntry color;
        for (const AttributeColumn& column : table)
            if (const auto* cells = std::get_if<std::vector<int64_t>>(&column.cells); cells && channelOf(column))
                color.*channelOf(column) = static_cast<uint8_t>((*cells)[i]);
        colors[static_cast<size_t>(values[i])] = color;
    }
    return colors;
}

// In IMAGINE files, colours are columns of the attribute table, in which a row's number is its value. So a table for a
// band with colours, or with some of its own, gets a row for each value. Colours that it doesn't tell stay.
AttributeTable withRowsOfColors(const AttributeTable& table, const Colors& colors) {
    const auto valueColumn =
        std::ranges::find_if(table, [](const AttributeColumn& column) { return equalNoCase(column.name, "Value"); });
    const auto* values = valueColumn == table.end() ? nullptr : std::get_if<std::vector<int64_t>>(&valueColumn->cells);
    if (!values || values->empty() || std::ranges::min(*values) < 0 || std::ranges::max(*values) > UINT16_MAX)
        return table;
    const size_t rows = std::max(colors.size(), static_cast<size_t>(std::ranges::max(*values)) + 1);
    const Colors allColors = colorsWithRows(colors, rows, table, *values);
    AttributeTable spread;
    for (const AttributeColumn& column : table) {
        uint8_t ColorEntry::*const channel = channelOf(column);
        const bool isFraction = channel && !std::holds_alternative<std::vector<int64_t>>(column.cells);
        if (isFraction && !colors.empty()) continue;
        std::visit(
            [&](const auto& cells) {
                std::decay_t<decltype(cells)> all(rows);
                if constexpr (std::is_same_v<decltype(all), std::vector<int64_t>>)
                    if (&column == &*valueColumn) std::iota(all.begin(), all.end(), 0);
                for (size_t row = 0; row < cells.size(); ++row) all[static_cast<size_t>((*values)[row])] = cells[row];
                if constexpr (std::is_same_v<decltype(all), std::vector<int64_t>>)
                    for (size_t row = 0; channel && row < rows; ++row) all[row] = allColors[row].*channel;
                spread.push_back({column.name, std::move(all)});
            },
            column.cells);
    }
    return spread;
}

}  // namespace

void RasterSource::setTable(int32_t band, const AttributeTable& table) {
    const bool hasColorsInTable =
        info()->driver == "HFA" &&
        (info()->bands.at(static_cast<size_t>(band) - 1).hasColors ||
         std::ranges::any_of(table, [](const AttributeColumn& column) { return equalNoCase(column.name, "Red"); }));
    const AttributeTable columns = hasColorsInTable ? withRowsOfColors(table, colors(band)) : table;
    const AttributeTable targetTable = attributesOf(gdalTableOf(columns).get());
    change({.make =
                [&](GDALDataset& dataset) {
                    GDALRasterBand& target = bandOf(dataset, band);
                    const auto made = gdalTableOf(columns, target.GetDefaultRAT());
                    const auto* const newTable = table.empty() ? nullptr : made.get();
                    // From GDAL 3.12 on, TIFF files hold tables. A file that is open for reading would lose the new one
                    // without an error, so it goes into the companion, which comes first.
                    auto* const companion = dynamic_cast<GDALPamRasterBand*>(&target);
                    if (!companion || dataset.GetAccess() != GA_ReadOnly || !EQUAL(dataset.GetDriverName(), "GTiff"))
                        return target.SetDefaultRAT(newTable);
                    target.GetDefaultRAT();  // reads the companion, which would be emptied otherwise
                    return companion->GDALPamRasterBand::SetDefaultRAT(newTable);
                },
            .isThere =
                [&](GDALDataset& dataset) {
                    const AttributeTable found = attributesOf(bandOf(dataset, band).GetDefaultRAT());
                    if (!hasColorsInTable || table.empty()) return std::ranges::equal(targetTable, found, sameCells);
                    return std::ranges::all_of(targetTable, [&](const AttributeColumn& column) {
                        return std::ranges::any_of(found, std::bind_front(sameCells, column));
                    });
                },
            .staysBeside = true});
}

namespace {

// Names the classes of an ENVI file, which stores only as many colours as it has class names. A class without a name is
// named by its value.
void nameClasses(GDALRasterBand& band, const Colors& colors) {
    const auto rest =
        std::find_if(colors.rbegin(), colors.rend(), [&](const auto& one) { return one != colors.back(); });
    const auto count = std::min<size_t>(colors.size(), static_cast<size_t>(colors.rend() - rest) + 1);
    std::vector<std::string> names = classNamesOf(band);
    if (names.size() >= count) return;
    while (names.size() < count) names.push_back(std::to_string(names.size()));
    CPLStringList list;
    for (const std::string& name : names) list.AddString(name.c_str());
    band.SetCategoryNames(list.List());
}

}  // namespace

void RasterSource::setColors(int32_t band, const Colors& colors) {
    Colors storedColors = colors;
    if (info()->driver == "HFA" && colors.size() > 1) {
        // The IMAGINE driver drops colours at the end that repeat the last one, so another colour is appended. It also
        // writes nothing if the old palette had exactly one colour less, so that is replaced first.
        const ColorEntry last = colors.back();
        if (colors.size() < 256 && colors[colors.size() - 2] == last)
            storedColors.push_back({static_cast<uint8_t>(~last.red), last.green, last.blue, 0});
        if (this->colors(band).size() + 1 == storedColors.size())
            setColors(band, storedColors.size() > 2 ? Colors(1) : Colors{{0}, {1}, {2}, {3}});
    }
    GDALColorTable table = gdalColorsOf(storedColors);
    change({.make =
                [&](GDALDataset& dataset) {
                    GDALRasterBand& target = bandOf(dataset, band);
                    if (!colors.empty() && EQUAL(dataset.GetDriverName(), "ENVI")) nameClasses(target, colors);
                    return target.SetColorTable(colors.empty() ? nullptr : &table);
                },
            .isThere =
                [&](GDALDataset& dataset) {
                    const Colors found = colorsOf(bandOf(dataset, band).GetColorTable());
                    if (found.empty() || colors.empty()) return found.empty() == colors.empty();
                    const auto rest = std::mismatch(colors.begin(), colors.end(), found.begin(), found.end()).first;
                    return std::all_of(rest, colors.end(), [&](const ColorEntry& one) {
                        return colors.size() > found.size() && one == found.back();
                    });
                },
            // In TIFF files, 65,536 colours take 400 kB, with each later change again, and few programs read them.
            .staysBeside = info()->driver == "GTiff" && info()->type() > PT_U8});
}

void RasterSource::setNoData(int32_t band, std::optional<double> value) {
    const auto info = this->info();
    // GDAL would store the lowest value in place of any other one.
    if (info->driver == "GPKG" && info->type() == PT_S16 && value.value_or(INT16_MIN) != INT16_MIN)
        fail(E_NOTIMPL, "Signed integers in " + path() + " can only have -32768 for no data.");
    if (value && info->type() == PT_F32) value = roundedTo32Bits(*value);
    // Few formats hold a value for each band, so the file itself gets it once all bands have it.
    bool isForAll = true;
    for (int32_t other = 1; other <= static_cast<int32_t>(info->bands.size()); ++other)
        isForAll &= band == 0 || other == band || sameNoData(info->bands[static_cast<size_t>(other) - 1].noData, value);
    const auto bandsIn = [&](GDALDataset& dataset) {
        std::vector<GDALRasterBand*> bands;
        if (!isForAll) bands.push_back(&bandOf(dataset, band));
        else
            for (GDALRasterBand* const one : dataset.GetBands()) bands.push_back(one);
        return bands;
    };
    const auto put = [&](GDALRasterBand& target) {
        const CPLErr result = value ? target.SetNoDataValue(*value) : target.DeleteNoDataValue();
        // The value of a single band of a TIFF file is in the companion, which comes first. GDAL leaves it there if the
        // file itself has the new value already.
        int hasOwnValue = FALSE;
        auto* const companion = dynamic_cast<GDALPamRasterBand*>(&target);
        if (value && companion && EQUAL(info->driver.c_str(), "GTiff"))
            companion->GDALPamRasterBand::GetNoDataValue(&hasOwnValue);
        return hasOwnValue ? companion->GDALPamRasterBand::SetNoDataValue(*value) : result;
    };
    change({.make =
                [&](GDALDataset& dataset) {
                    // The other bands have the value already, but maybe only in the companion.
                    const bool isInside = dataset.GetAccess() == GA_Update;
                    CPLErr result = CE_None;
                    for (GDALRasterBand* const target : bandsIn(dataset))
                        if (isInside || band == 0 || target->GetBand() == band) result = std::max(result, put(*target));
                    // GDAL reports a failure for GeoPackages also when the value was stored; `isThere` finds out.
                    return DatabaseChange::canHold(dataset.GetDriverName()) ? CE_None : result;
                },
            .isThere =
                [&](GDALDataset& dataset) {
                    return std::ranges::all_of(bandsIn(dataset), [&](GDALRasterBand* one) {
                        const std::optional<double> found = noDataOf(*one);
                        return value ? found && closeTo(*found, *value) : !found;
                    });
                },
            .dropsDerivedData = true,
            .staysBeside = !isForAll,
            .correct = [&](const std::string& path) { value ? correctNoData(path, *value, true) : dropNoData(path); }});
    if (value && correctNoData(path(), *value)) refresh();
}

namespace {

void writeIntoPrjFile(const std::string& raster, const SpatialReference& reference) {
    const bool isRemoved = !reference.isKnown();
    if (isRemoved && !referenceBeside(raster).isKnown()) return;  // there may be a project file of another program
    const std::string file = isRemoved ? prjFileOf(raster) : withExtension(raster, "prj");
    ScratchFileHelper scratch;
    const std::string made = joinPath(scratch.makeFolder(), splitPath(file).name);
    replaceFile(made, reference.prjText());
    checkCompanions(raster, {{file, made}});
    isRemoved ? removeFile(file) : replaceFile(file, reference.prjText());
}

// The reference as it is read again from an IMAGINE file, which describes references in its own terms.
SpatialReference asReadFromImagine(const OGRSpatialReference& reference, const FilePlace& place) {
    ScratchFileHelper scratch;
    const std::string path = joinPath(scratch.makeFolder(), "a.img");
    const GdalErrors errors(path);
    DatasetHandle made(
        GetGDALDriverManager()->GetDriverByName("HFA")->Create(path.c_str(), 1, 1, 1, GDT_Byte, nullptr));
    if (!made) errors.raise("writing a reference");
    if (place.transform) made->SetGeoTransform(const_cast<double*>(place.transform->data()));
    made->SetSpatialRef(&reference);
    closeChecked(std::move(made), errors);
    return ownReferenceOf(*openRasterFile(path));
}

}  // namespace

void RasterSource::setReference(const SpatialReference& reference) {
    // GDAL writes a .prj file for this format only together with the pixels, so it is written here.
    if (info()->driver == "AAIGrid") return writeIntoPrjFile(path(), reference), refresh();
    std::string prjFile;
    use([&](GDALDataset& dataset) {
        if (!ownReferenceOf(dataset).isKnown() && referenceBeside(path(), dataset).isKnown())
            prjFile = prjFileOf(path());
    });
    const bool isShared = !prjFile.empty() && vexa::isShared(path(), prjFile);
    if (!reference.isKnown() && isShared) fail(E_FAIL, prjFile + " also tells the reference of others.");
    if (isShared) prjFile.clear();
    const bool isImagine = info()->driver == "HFA";
    FilePlace place = FilePlace::of(*this);
    place.reference = reference;
    // Ground control points have a reference of their own.
    const bool isByPoints = !place.transform && !place.groundPoints.empty();
    const OGRSpatialReference text =
        gdalReferenceOf(isImagine ? place.inHeader(formatNamed("IMG")).reference : reference);
    const SpatialReference inItsWords = isImagine && reference.isKnown() ? asReadFromImagine(text, place) : reference;
    change(
        {.make =
             [&](GDALDataset& dataset) {
                 if (isByPoints) place.writeTo(dataset);
                 if (isByPoints && !dataset.GetSpatialRef()) return CE_None;
                 return dataset.SetSpatialRef(reference.isKnown() ? &text : nullptr);
             },
         .isThere =
             [&](GDALDataset& dataset) {
                 const SpatialReference found = ownReferenceOf(dataset);
                 return reference.isKnown() ? found.sameAs(reference) || found.sameAs(inItsWords) : !found.isKnown();
             },
         // If the cells of a TIFF are points, GDAL moves ground control points by a cell, and puts an unnamed reference
         // in the place of one that is removed.
         .staysBeside = isByPoints || !reference.isKnown(),
         .tellBeside =
             [&](const std::string& path) {
                 if (reference.isKnown()) setAuxReference(path, wktOf(gdalReferenceOf(reference)));
                 else setAuxElement(path, "SRS", std::nullopt);
             },
         .correct = [&](const std::string& path) { correctFeet(path, reference.unitFactor()); }});
    // the old .prj file would contradict the new reference
    if (!prjFile.empty()) {
        removeFile(prjFile);
        refresh();
    }
}

namespace {

// ILWIS maps of one area name the same .grf file, whose place is that of all of them.
bool tellsPlaceOfOthers(const std::string& grf) {
    const std::string reference = "GeoRef=" + splitPath(grf).name;
    const auto isOther = [&](const std::filesystem::directory_entry& entry) {
        const std::string map = entry.path();
        return hasExtension(map, ".mpr") && splitPath(withExtension(map, "grf")).name != splitPath(grf).name &&
               readFile(map).find(reference) != std::string::npos;
    };
    return std::ranges::any_of(std::filesystem::directory_iterator(std::filesystem::absolute(grf).parent_path()),
                               isOther);
}

}  // namespace

void RasterSource::setTransform(const std::array<double, 6>& transform) {
    if (const std::string grf = withExtension(path(), "grf"); info()->driver == "ILWIS" && tellsPlaceOfOthers(grf))
        fail(E_FAIL, grf + " also tells the place of others.");
    bool hasReference = false;
    use([&](GDALDataset& dataset) { hasReference = ownReferenceOf(dataset).isKnown(); });
    const auto isThere = [&](GDALDataset& dataset) {
        const auto found = geoTransformOf(dataset);
        return found && areSamePlace(transform, *found, dataset.GetRasterXSize(), dataset.GetRasterYSize()) &&
               (!hasReference || ownReferenceOf(dataset).isKnown());  // an ILWIS file would lose it
    };
    const auto isMeant = [&](GDALDataset& dataset) { return isRoundedForm(dataset, transform); };
    const auto make = [&](GDALDataset& dataset) {
        // If the cells of a TIFF are points, GDAL writes its reference anew, and loses one that it hasn't read yet.
        if (!dataset.GetSpatialRef()) dataset.GetGCPSpatialRef();
        return dataset.SetGeoTransform(const_cast<double*>(transform.data()));
    };
    if (!info()->isPlacedRoughly()) return change({.make = make, .isThere = isThere});
    const auto oldTransform = auxTransform(path());
    setAuxTransform(path(), transform);
    storeHeaderTransform(path(), std::nullopt);
    refresh();
    bool isTold = false;
    std::optional<std::array<double, 6>> inHeader;
    use([&](GDALDataset& dataset) {
        isTold = isMeant(dataset);
        inHeader = geoTransformOf(dataset);
    });
    if (!isTold) try {  // other programs read only the header
            change({.make = make, .isThere = isMeant});
        } catch (const Failure& failure) {
            // The header can't be written. The exact geotransform then counts until the header changes.
            if (inHeader && failure.code() != STG_E_MEDIUMFULL)
                return storeHeaderTransform(path(), inHeader), refresh();
            oldTransform ? setAuxTransform(path(), *oldTransform) : setAuxElement(path(), "GeoTransform", std::nullopt);
            refresh();
            throw;
        }
}

namespace {

// Tells whether the format computes pyramid levels itself. They can't be removed, but other levels can replace them.
bool showsOwnLevels(const RasterInfo& info) {
    constexpr std::string_view drivers[] = {"JPEG", "JP2OpenJPEG", "JPEGXL"};
    return std::ranges::find(drivers, info.driver) != std::end(drivers);
}

// The default compression of pyramids: that of the raster, if TIFF has it. JPEG would change NoData values, so it isn't
// used with them.
std::string defaultCompression(const RasterInfo& info) {
    if (info.driver == "JP2OpenJPEG" || info.driver == "PNG") return "DEFLATE";
    const bool bytes = std::ranges::all_of(info.bands, [](const BandInfo& band) { return band.type == PT_U8; });
    const bool hasMarks =
        std::ranges::any_of(info.bands, [](const BandInfo& band) { return band.isAlpha || band.noData; });
    if (info.driver == "JPEG" || info.compression.find("JPEG") != std::string::npos)
        return bytes && !hasMarks ? "JPEG" : "DEFLATE";
    for (const std::string_view known : losslessPackings)
        if (known != "RLE" && info.compression.find(known) != std::string::npos) return std::string(known);
    return "";
}

// Tells whether GDAL can average pixels of this band. It can't if it misses the NoData value: in signed bytes, and
// where the lowest float was rounded in a text. Nor can it average amplitudes: the mean of complex pixels is near 0.
bool canAverage(const BandInfo& band) {
    const bool isBelowAll = band.noData && std::isfinite(static_cast<float>(*band.noData)) &&
                            std::abs(*band.noData) > std::numeric_limits<float>::max();
    return band.type != PT_S8 && !isComplex(band.type) && !(band.type == PT_F32 && isBelowAll);
}

void removeLevelsBeside(const std::string& path) {
    for (const char* end : {".ovr", ".msk.ovr"}) checkMayRead(path + end);
    for (const char* end : {".ovr", ".msk.ovr"}) removeFile(path + end);
}

}  // namespace

void RasterSource::forgetPyramidsOfOthers() {
    bool any = false;
    use([&](GDALDataset& dataset) { any = namesOtherPyramids(dataset); });
    if (any)
        change({.make = forgetOtherPyramids,
                .isThere = [](GDALDataset& dataset) { return !namesOtherPyramids(dataset); }});
}

// Pyramids are written to another file and then moved, since incomplete levels would be read as valid.
void RasterSource::buildPyramids(Resampling resampling, int32_t levels, const std::string& compression, int32_t quality,
                                 bool skipFirst) {
    flush();
    forgetPyramidsOfOthers();
    const std::shared_ptr<const RasterInfo> info = this->info();
    std::vector<int> factors;
    const int32_t longer = std::max(info->columns, info->rows);
    const auto isWanted = [&](int factor) {
        if (levels < 0) return longer / (factor / 2) >= 512;
        // GDAL confuses the last levels of rasters that are higher than wide: it crashes, or leaves out their masks.
        const bool isConfused = info->columns < info->rows && info->columns < factor && info->rows < 2 * factor;
        return factor <= 1 << std::min(levels, 29) && factor / 2 < longer && !isConfused;
    };
    for (int factor = 2; isWanted(factor); factor *= 2)
        if (factor > 2 || !skipFirst) factors.push_back(factor);
    const bool inside = !fileExists(path() + ".ovr") && !info->bands[0].pyramids.empty() && !showsOwnLevels(*info);
    if (levels == 0 || (inside && !factors.empty())) dropPyramids();
    if (factors.empty()) return refresh();
    // There is nothing between two classes.
    const auto canMix = [&] { return classNames(1).empty() && std::ranges::all_of(info->bands, canAverage); };
    const bool mixes = resampling == Resampling::bilinear || resampling == Resampling::cubic;
    if (mixes && !canMix()) resampling = Resampling::nearest;
    // GDAL's cubic interpolation spreads holes that floats can only hold as infinity or not-a-number.
    const auto isSpread = [](const BandInfo& band) {
        return !isInteger(band.type) && band.noData && !std::isfinite(static_cast<float>(*band.noData));
    };
    if (resampling == Resampling::cubic && std::ranges::any_of(info->bands, isSpread))
        resampling = Resampling::bilinear;
    const char* const method = pyramidMethod(resampling);
    const std::string qualityText = std::to_string(quality);
    std::string packed = compression.empty() ? defaultCompression(*info) : compression;
    if (packed.empty()) packed = CPLGetConfigOption("COMPRESS_OVERVIEW", "");
    const bool isPhoto = equalNoCase(packed, "JPEG") && info->bands.size() == 3;
    // People export the variables of the last two for other programs. With them, GDAL would refuse most rasters, or
    // write pyramids where nobody looks for them.
    const ThreadOption packing("COMPRESS_OVERVIEW", packed.empty() ? nullptr : packed.c_str()),
        loss("JPEG_QUALITY_OVERVIEW", quality > 0 ? qualityText.c_str() : nullptr),
        together("INTERLEAVE_OVERVIEW", isPhoto ? "PIXEL" : nullptr),
        colors("PHOTOMETRIC_OVERVIEW", isPhoto ? "YCBCR" : ""), inAuxFile("USE_RRD", "NO");
    if (info->driver == "GPKG") {
        return change({.make = [&](GDALDataset& dataset) { return buildLevelsInside(dataset, method, factors); },
                       .isThere = [](GDALDataset& dataset) { return bandOf(dataset, 1).GetOverviewCount() > 0; }});
    } else if (IsSubDataset(path())) {  // GDAL would write some, but never read them
        fail(E_NOTIMPL, path() + " is one of several rasters in a file, which can't have pyramids.");
    } else if (showsOtherFiles(path())) {
        removeLevelsBeside(path());  // GDAL would write into existing files, whatever they hold
        try {
            buildLevels(path(), method, std::move(factors));
        } catch (...) {  // incomplete levels would be read as valid
            removeLevelsBeside(path());
            refresh();
            throw;
        }
    } else {
        CompanionDraft pyramids(path(), ".ovr");
        buildLevels(pyramids.linkedPath(), method, std::move(factors));
        pyramids.publish();
    }
    refresh();
}

void RasterSource::dropPyramids() {
    removeLevelsBeside(path());
    refresh();
    forgetPyramidsOfOthers();
    if (info()->bands[0].pyramids.empty() || showsOwnLevels(*info())) return;
    change({.make =
                [](GDALDataset& dataset) {
                    if (dataset.GetAccess() == GA_Update && dropTiffPyramids(dataset.GetDescription())) return CE_None;
                    return dropOwnPyramids(dataset);
                },
            .isThere = [](GDALDataset& dataset) { return dataset.GetRasterBand(1)->GetOverviewCount() == 0; }});
}

}  // namespace vexa

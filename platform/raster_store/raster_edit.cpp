// What can be changed of a raster beside its pixels.
#include "platform/core/file.h"
#include "platform/raster_store/companion_draft.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_source.h"

#include <cpl_string.h>

#include <algorithm>

namespace vexa {
namespace {

// Bands count from 1, as in GDAL, whose GetRasterBand gives null for numbers out of range. Testing
// the number first gives callers an error instead of a reference made from null.
GDALRasterBand& bandOf(GDALDataset& dataset, int32_t band) {
    if (band < 1 || band > dataset.GetRasterCount())
        fail(E_INVALIDARG, "There is no band " + std::to_string(band) + ".");
    return *dataset.GetRasterBand(band);
}

// Compares with CE_None alone, so a mere CE_Warning fails, too.
void expect(CPLErr result, const std::string& path) {
    if (result != CE_None) fail(STG_E_WRITEFAULT, path + " can't keep this.");
}

}  // namespace

// Band 0 stands for the dataset itself, which bandOf would refuse. The items are copied inside the
// callback, because the list belongs to GDAL's object.
std::map<std::string, std::string> RasterSource::metadata(const std::string& domain, int32_t band) const {
    std::map<std::string, std::string> items;
    use([&](GDALDataset& dataset) {
        GDALMajorObject& object = band == 0 ? static_cast<GDALMajorObject&>(dataset) : bandOf(dataset, band);
        char** list = object.GetMetadata(domain.c_str());
        // GDAL gives null instead of a list if the domain has no items; otherwise a null pointer
        // ends the list.
        for (int i = 0; list && list[i]; ++i) {
            const std::string_view item = list[i];
            // The first equals sign splits the item, so "A=b=c" becomes the name A with the value
            // "b=c". emplace keeps the first item of a name and ignores later ones.
            const size_t equals = item.find('=');
            if (equals == std::string_view::npos) items.emplace("", item);  // a whole text, such as XML
            else items.emplace(item.substr(0, equals), item.substr(equals + 1));
        }
    });
    return items;
}

// The colour table belongs to the band, so it is turned into plain values while the dataset is in
// use. table() does the same.
Colors RasterSource::colors(int32_t band) const {
    Colors colors;
    use([&](GDALDataset& dataset) { colors = colorsOf(bandOf(dataset, band).GetColorTable()); });
    return colors;
}

AttributeTable RasterSource::table(int32_t band) const {
    AttributeTable table;
    use([&](GDALDataset& dataset) { table = attributesOf(bandOf(dataset, band).GetDefaultRAT()); });
    return table;
}

std::optional<BandHistogram> RasterSource::histogram(int32_t band) const {
    std::optional<BandHistogram> histogram;
    use([&](GDALDataset& dataset) {
        const GdalErrors errors(path());
        BandHistogram found;
        int bins = 0;
        GUIntBig* counts = nullptr;
        // FALSE forbids GDAL to count pixels. Without a stored histogram it doesn't return
        // CE_None, and the result stays empty.
        if (bandOf(dataset, band)
                .GetDefaultHistogram(&found.minimum, &found.maximum, &bins, &counts, FALSE, nullptr, nullptr) ==
            CE_None) {
            found.counts.assign(counts, counts + bins);
            histogram = std::move(found);
        }
        // GDAL allocates the counts and leaves them to the caller. Freeing null does nothing, so
        // this also serves the case without a histogram.
        CPLFree(counts);
    });
    return histogram;
}

// Without a value, GDAL gets null and removes the item. An empty text still counts as a value.
void RasterSource::setMetadata(const std::string& name, const std::optional<std::string>& value, int32_t band) {
    change(
        [&](GDALDataset& dataset) {
            GDALMajorObject& object = band == 0 ? static_cast<GDALMajorObject&>(dataset) : bandOf(dataset, band);
            expect(object.SetMetadataItem(name.c_str(), value ? value->c_str() : nullptr), path());
        },
        false);
}

void RasterSource::setStatistics(int32_t band, const StoredStatistics& s) {
    change(
        [&](GDALDataset& dataset) {
            GDALRasterBand& target = bandOf(dataset, band);
            // SetStatistics writes only the four numbers, so a mark left by earlier statistics
            // would otherwise stay and describe the new ones.
            target.SetMetadataItem("STATISTICS_APPROXIMATE", nullptr);
            expect(target.SetStatistics(s.minimum, s.maximum, s.mean, s.standardDeviation), path());
        },
        false);
    // A companion file that can't be written is only worth a warning to GDAL.
    if (!info()->bands[static_cast<size_t>(band - 1)].statistics)
        fail(STG_E_ACCESSDENIED, "The statistics of " + path() + " can't be stored.");
}

void RasterSource::setHistogram(int32_t band, const BandHistogram& histogram) {
    change(
        [&](GDALDataset& dataset) {
            // GUIntBig and uint64_t can be different types of the same size, and GDAL wants a
            // pointer to changeable numbers, so the counts are copied.
            std::vector<GUIntBig> counts(histogram.counts.begin(), histogram.counts.end());
            expect(bandOf(dataset, band)
                       .SetDefaultHistogram(histogram.minimum, histogram.maximum, static_cast<int>(counts.size()),
                                            counts.data()),
                   path());
        },
        false);
    // As with statistics, success of the call doesn't prove that anything was kept. The index is
    // in range, because bandOf has refused other bands.
    if (!info()->bands[static_cast<size_t>(band - 1)].hasHistogram)
        fail(STG_E_ACCESSDENIED, "The histogram of " + path() + " can't be stored.");
}

void RasterSource::setColors(int32_t band, const Colors& colors) {
    GDALColorTable table = gdalColorsOf(colors);
    change(
        [&](GDALDataset& dataset) {
            // An empty list means no colours: null tells GDAL to drop the table.
            expect(bandOf(dataset, band).SetColorTable(colors.empty() ? nullptr : &table), path());
        },
        true);
}

void RasterSource::setNoData(int32_t band, std::optional<double> value) {
    change(
        [&](GDALDataset& dataset) {
            GDALRasterBand& target = bandOf(dataset, band);
            // A missing value deletes the mark. No number could stand for that, since 0 and NaN
            // are ordinary no-data values.
            expect(value ? target.SetNoDataValue(*value) : target.DeleteNoDataValue(), path());
        },
        true);
}

void RasterSource::setReference(const SpatialReference& reference) {
    // Converted before the change begins, so an error in the conversion comes before the dataset
    // is touched.
    const OGRSpatialReference text = gdalReferenceOf(reference);
    change([&](GDALDataset& dataset) { expect(dataset.SetSpatialRef(&text), path()); }, true);
}

void RasterSource::setTransform(const std::array<double, 6>& transform) {
    change(
        [&](GDALDataset& dataset) { expect(dataset.SetGeoTransform(const_cast<double*>(transform.data())), path()); },
        true);
}

// Half of the levels would be read as if they were whole, so they are made aside.
void RasterSource::buildPyramids(Resampling resampling, int32_t levels) {
    flush();
    const std::shared_ptr<const RasterInfo> info = this->info();
    std::vector<int> factors;
    // Negative levels choose the number by size: each level halves the one before while its
    // shorter side is at least 512. With 2048 rows and more columns, that gives 2, 4 and 8.
    // Otherwise, levels = 3 gives the same factors, but stops early once a level is down to one
    // pixel. The cap of 29 keeps the shift and the last doubling within 32 bits.
    for (int factor = 2;
         levels < 0 ? std::min(info->columns, info->rows) / (factor / 2) >= 512
                    : factor <= 1 << std::min(levels, 29) && factor / 2 < std::max(info->columns, info->rows);
         factor *= 2)
        factors.push_back(factor);
    // Only an explicit 0 removes existing pyramids. A raster that is too small for automatic
    // levels keeps the file it may have.
    if (factors.empty()) {
        if (levels == 0) removeFile(path() + ".ovr");
        return refresh();
    }
    const auto build = [&](GDALDataset& dataset) {
        const char* how = resampling == Resampling::nearest    ? "NEAREST"
                          : resampling == Resampling::majority ? "MODE"
                          : resampling == Resampling::cubic    ? "CUBIC"
                                                               : "AVERAGE";
        const auto count = static_cast<int>(factors.size());
        // A count of 0 with a null list means all bands to GDAL.
        expect(dataset.BuildOverviews(how, count, factors.data(), 0, nullptr, nullptr, nullptr), path());
    };
    if (showsOtherFiles(path())) return change(build, false);
    CompanionDraft pyramids(path(), ".ovr");
    // If building fails with an error, publish isn't reached. The refresh comes last, so that it
    // finds the published levels.
    pyramids.write(build);
    pyramids.publish();
    refresh();
}

}  // namespace vexa

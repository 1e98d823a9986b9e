/*
 * Reads what is stored about raster bands, such as statistics, colours, names and table fields,
 * and computes statistics on request. Stored and newly computed values end up in the same
 * Statistics struct, which text and json turn into output, with numberText writing the numbers.
 * computeStatistics first tries to store the results with the dataset and falls back to computing
 * them without storing, so a read-only raster still gets an answer. Absent data gives an empty
 * result, while failed calls throw, mostly through check with a phrase that says what was being
 * done.
 */
#include "host/bands.h"

#include <vexa/dataset_edit.h>
#include <vexa/function_raster.h>
#include <vexa/mosaic.h>
#include <vexa/statistics.h>
#include <vexa/table.h>

#include "host/bar.h"
#include "host/command.h"
#include "host/values.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace host {
namespace {

using namespace vexa;

// An array of another type, or no array, gives an empty vector. The upper bound is the last index
// and not the count, so -1 stands for no elements and 255 for 256 of them. Indices are taken to
// start at 0.
std::vector<int32_t> numbersIn(const VARIANT& array) {
    std::vector<int32_t> numbers;
    int32_t last = -1;
    if (array.vt == (VT_ARRAY | VT_I4)) check(SafeArrayGetUBound(array.array, 1, &last), "reading colours");
    for (int32_t i = 0; i <= last; ++i)
        check(SafeArrayGetElement(array.array, &i, &numbers.emplace_back()), "reading colours");
    return numbers;
}

// Shared by the stored and the unstored way, so both fill the same fields. The range of the median
// isn't set here and stays 0 to 0, which text treats as unknown.
Statistics valuesOf(const Ref<IRasterStatistics>& source) {
    Statistics result;
    check(source->get_Minimum(&result.minimum), "reading the statistics");
    check(source->get_Maximum(&result.maximum), "reading the statistics");
    check(source->get_Mean(&result.mean), "reading the statistics");
    check(source->get_StandardDeviation(&result.deviation), "reading the statistics");
    check(source->get_Median(&result.median), "reading the statistics");
    check(source.query<IRasterStatistics3>()->get_Count(&result.count), "reading the statistics");
    return result;
}

}  // namespace

std::optional<Statistics> statisticsOf(const Ref<IRasterBand>& band) {
    VARIANT_BOOL isKnown = VARIANT_FALSE;
    Ref<IRasterStatistics> stored;
    check(band->HasStatistics(&isKnown), "looking for statistics");
    // HasStatistics alone isn't enough: reading can also succeed with another code than S_OK, and
    // that counts as no statistics.
    if (!isKnown || check(band->get_Statistics(stored.out()), "reading the statistics") != S_OK) return std::nullopt;
    Statistics result = valuesOf(stored);
    check(band.query<IRasterBandImpl>()->HasHistogram(&isKnown), "looking for a histogram");
    Ref<IRasterHistogram> histogram;
    // The histogram is a substitute, so it is read just when the median is unknown and a histogram
    // is stored.
    if (std::isnan(result.median) && isKnown) check(band->get_Histogram(histogram.out()), "reading the histogram");
    if (const auto bins = histogram.query<IRasterHistogramImpl>()) {
        check(bins->put_LeadingSkipLimit(0), "reading the histogram");
        // Cutting half of the pixels from each end leaves the bin where the median lies, given by
        // its two edges.
        check(bins->ComputePercentClip(50, 50, &result.medianFrom, &result.medianTo), "reading the histogram");
        // For example, with a minimum of 3 and a first bin from 0 to 5, the range starts at 3 and
        // not at 0.
        result.medianFrom = std::max(result.medianFrom, result.minimum);  // the first and last bins may be wider
        result.medianTo = std::min(result.medianTo, result.maximum);
    }
    return result;
}

std::string text(const Statistics& s) {
    std::string line = "from " + numberText(s.minimum) + " to " + numberText(s.maximum) + ", mean " +
                       numberText(s.mean) + ", deviation " + numberText(s.deviation);
    // A known median wins over the range. With an unknown one and a range from 10 to 11, the line
    // says "median between 10 and 11"; a range without width is left out.
    if (!std::isnan(s.median)) line += ", median " + numberText(s.median);
    else if (s.medianFrom < s.medianTo)
        line += ", median between " + numberText(s.medianFrom) + " and " + numberText(s.medianTo);
    if (s.count > 0) line += ", of " + numberText(s.count) + " pixels";
    return line;
}

// The keys are the same for all bands, and unknown values become null. The median is tested here
// because json(double) would write not-a-number as a quoted text. The range from a histogram isn't
// given.
std::string json(const std::optional<Statistics>& s) {
    if (!s) return "null";
    return "{\"minimum\": " + json(s->minimum) + ", \"maximum\": " + json(s->maximum) + ", \"mean\": " + json(s->mean) +
           ", \"standardDeviation\": " + json(s->deviation) +
           ", \"median\": " + (std::isnan(s->median) ? "null" : json(s->median)) +
           ", \"count\": " + (s->count > 0 ? json(s->count) : "null") + "}";
}

std::vector<Color> colorsOf(const Ref<IRasterBand>& band) {
    VARIANT_BOOL any = VARIANT_FALSE;
    Ref<IRasterColormap> map;
    check(band->HasColormap(&any), "looking for colours");
    // A band without a colormap gives an empty list and isn't an error.
    if (!any || check(band->get_Colormap(map.out()), "reading the colours") != S_OK) return {};
    return colorsOf(map);
}

std::vector<Color> colorsOf(const Ref<IRasterColormap>& map) {
    Value packed, values;
    check(map->get_Colors(packed.out()), "reading the colours");
    check(map.query<IRasterColormap3>()->get_Values(values.out()), "reading the colours");
    // The two arrays are parallel: entry i is the colour of value given[i]. Where no value is
    // given, the position itself is used, so a missing array of values means 0, 1, 2 and so on.
    const std::vector<int32_t> entries = numbersIn(packed), given = numbersIn(values);
    std::vector<Color> colors;
    for (size_t i = 0; i < entries.size(); ++i) {
        const int32_t value = i < given.size() ? given[i] : static_cast<int32_t>(i);
        // The entry is made unsigned first, because an opacity of 128 or more makes it negative
        // and the shift would then bring in sign bits. For example, -16744193 is 0xFF0080FF: red
        // 255, green 128, blue 0, opacity 255.
        const auto byte = [&](int place) {
            return static_cast<int32_t>(static_cast<uint32_t>(entries[i]) >> place & 255);
        };
        colors.push_back({value, byte(0), byte(8), byte(16), byte(24)});
    }
    return colors;
}

std::vector<Ref<IRasterBand>> bandsOf(const Ref<IUnknown>& raster) {
    const auto bands = raster.query<IRasterBandCollection>();
    if (const auto dataset = raster.query<IRasterDataset>(); !bands && dataset) {  // a mosaic dataset without images
        // This raster isn't used afterwards; the call is made for the error it raises, which can
        // tell why there are no bands.
        Ref<IRaster> none;
        check(dataset->CreateDefaultRaster(none.out()), "reading the bands");
    }
    int32_t count = 0;
    check(bands->get_Count(&count), "counting the bands");
    // The vector keeps the order of the bands, counted from 0. Messages to users count from 1.
    std::vector<Ref<IRasterBand>> all(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) check(bands->Item(i, all[static_cast<size_t>(i)].out()), "reading a band");
    return all;
}

std::string nameOf(const Ref<IRasterBand>& band) {
    Bstr name;
    // A band that isn't a dataset has no name to ask for, and gives an empty text.
    if (const auto named = band.query<IDataset>()) check(named->get_Name(name.out()), "reading a band's name");
    return name.str();
}

bool hasMask(const Ref<IRasterBand>& band) {
    // The initial value is the answer for bands that can't tell their validity: they count as
    // having no mask. Other kinds of validity than a mask also give false.
    vexaBandValidity validity = AllCellsValid;
    if (const auto file = band.query<IRasterBandValidity>()) check(file->get_Validity(&validity), "looking for a mask");
    return validity == ValidByMask;
}

std::vector<std::string> tableFieldsOf(const Ref<IRasterBand>& band) {
    VARIANT_BOOL any = VARIANT_FALSE;
    Ref<ITable> table;
    check(band->HasTable(&any), "looking for an attribute table");
    // The result is empty without a table, but also for a table that has just its row id, so
    // callers can't tell these apart.
    if (!any || check(band->get_AttributeTable(table.out()), "opening the attribute table") != S_OK) return {};
    Ref<IFields> fields;
    int32_t count = 0;
    check(table->get_Fields(fields.out()), "reading the table's fields");
    check(fields->get_FieldCount(&count), "reading the table's fields");
    std::vector<std::string> names;
    for (int32_t i = 1; i < count; ++i) {  // the first field is the row id
        Ref<IField> field;
        Bstr name;
        check(fields->get_Field(i, field.out()), "reading the table's fields");
        check(field->get_Name(name.out()), "reading the table's fields");
        names.push_back(name.str());
    }
    return names;
}

namespace {

// Empty for a band without valid pixels, which has no statistics to store.
std::optional<Statistics> computed(const Ref<IRasterBand>& band) {
    try {
        check(band->ComputeStatsAndHist(), "computing the statistics");
        return statisticsOf(band);
    } catch (const Error& problem) {
        Ref<IRasterStatistics> none;
        // E_FAIL alone could have many causes, so the band is asked whether it has statistics;
        // S_FALSE confirms that there are none. This call isn't passed to check, so its own
        // failure can't replace the first error, which is thrown on unchanged.
        if (problem.code == E_FAIL && band->get_Statistics(none.out()) == S_FALSE) return std::nullopt;
        throw;
    }
}

std::vector<std::optional<Statistics>> computeAndStore(const Ref<IRasterDataset>& dataset) {
    // Files often interleave bands, so computing them together is faster. If it fails, single bands show which one
    // fails or has no pixels.
    const auto together = dataset.query<IRasterDatasetEdit>();
    // A dataset that doesn't offer this interface is treated like one where it failed: each band
    // is computed singly below.
    const bool done = together && succeeded(together->ComputeStatistics(0));
    std::vector<std::optional<Statistics>> statistics;
    for (const auto& band : bandsOf(dataset)) {
        try {
            // After the joint computation the values are just read back from where they were
            // stored.
            statistics.push_back(done ? statisticsOf(band) : computed(band));
        } catch (const std::exception& problem) {
            // Nothing was added for the failing band, so the size plus one is its number: with two
            // results in the vector, the error names band 3.
            throw std::runtime_error("band " + std::to_string(statistics.size() + 1) + ": " + problem.what());
        }
    }
    return statistics;
}

// Reads the pixels through a raster and keeps the results in memory. It returns one entry per
// band, in the same form as computeAndStore, so the caller can swap one for the other.
std::vector<std::optional<Statistics>> computeWithoutStoring(const Ref<IRasterDataset>& dataset) {
    Ref<IRaster> raster;
    Ref<IArray> bands;
    int32_t count = 0;
    check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()), "reading the raster");
    check(create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram)
              ->ComputeStatsHistograms(raster.get(), VARIANT_FALSE, bands.out()),
          "computing the statistics");
    check(bands->get_Count(&count), "reading the statistics");
    std::vector<std::optional<Statistics>> statistics;
    for (int32_t i = 0; i < count; ++i) {
        Ref<IUnknown> band;
        Ref<IRasterStatistics> values;
        VARIANT_BOOL isValid = VARIANT_FALSE;
        check(bands->get_Element(i, band.out()), "reading the statistics");
        check(band.query<IStatsHistogram>()->get_IsValid(&isValid), "reading the statistics");
        check(band.query<IStatsHistogram3>()->ToRasterStatistics(values.out()), "reading the statistics");
        // A band without valid pixels keeps its place as an empty entry, so later bands don't
        // change their numbers.
        statistics.push_back(isValid ? std::optional(valuesOf(values)) : std::nullopt);
    }
    return statistics;
}

}  // namespace

void computeStatistics(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a raster is needed");
    const auto dataset = openRaster(arguments.words[0]);
    std::vector<std::optional<Statistics>> statistics;
    std::string notKept;
    {
        // The inner block ends the life of the bar before the results are printed.
        const Bar bar;
        // Saving the catalog is inside the try as well, so if that fails the statistics are
        // computed again without storing and are still shown.
        try {
            statistics = computeAndStore(dataset);
            if (const auto catalog = dataset.query<IMemberDatasets>())  // or an image in a catalog
                check(catalog->Save(), "keeping the statistics");
            else if (dataset.query<IFunctionRasterDataset>())
                notKept = arguments.words[0] + " is computed while it is read.";
        } catch (const std::exception& problem) {
            // Without the right to write, or with a full disk, the statistics are still printed.
            try {
                statistics = computeWithoutStoring(dataset);
            } catch (const std::exception&) {
                // The first error is reported, not that of the second attempt, since it tells what
                // went wrong with the way that was tried first.
                throw std::runtime_error(problem.what());
            }
            notKept = problem.what();
        }
    }
    std::string answer;
    // In JSON a band without statistics is written as null, so the position in the array is the
    // band's number less one.
    for (size_t i = 0; i < statistics.size(); ++i)
        if (arguments.json) answer += (i > 0 ? ",\n " : "") + json(statistics[i]);
        else
            answer += "band " + std::to_string(i + 1) + ": " +
                      (statistics[i] ? text(*statistics[i]) : "no valid pixels") + "\n";
    std::printf(arguments.json ? "[%s]\n" : "%s", answer.c_str());
    // The note goes to stderr, so that stdout holds nothing but the statistics and JSON stays
    // readable for programs.
    if (!notKept.empty()) std::fprintf(stderr, "The statistics aren't kept. %s\n", notKept.c_str());
}

std::string numberText(double value) {
    char text[40];
    // Seventeen digits are enough for any double, and fewer are tried first: 0.1 is done at 15
    // digits, a third needs 16. Not-a-number equals nothing, so it runs through all rounds and
    // keeps the last text.
    for (int digits = 15; digits <= 17; ++digits) {
        std::snprintf(text, sizeof text, "%.*g", digits, value);
        if (std::strtod(text, nullptr) == value) break;
    }
    return text;
}
std::string numberText(double value, double step) {
    // Written as a negation so that a step that is not-a-number is caught too. Such steps give no
    // number of decimals, and the value is written in full.
    if (!(step > 0) || !std::isfinite(step)) return numberText(value);
    char text[400];
    // The step's power of ten gives the decimals. A step of 0.02 has the logarithm -1.7, rounded
    // down to -2, so 3.14159 becomes 3.14; a step of 30 gives no decimals, and 1234.56 becomes
    // 1235. Writing the result again below drops trailing zeros, so 2.50 becomes 2.5.
    std::snprintf(text, sizeof text, "%.*f", std::max(0, static_cast<int>(-std::floor(std::log10(step)))), value);
    return numberText(std::strtod(text, nullptr) + 0.0);  // the sum of -0 and 0 is 0
}
// JSON has no numbers for infinity and not-a-number, so without the quotes the output couldn't be
// parsed.
std::string json(double value) { return std::isfinite(value) ? numberText(value) : quoted(numberText(value)); }
std::string json(const std::string& text) { return quoted(text); }

}  // namespace host

#include "host/bands.h"

#include <vexa/colormap.h>
#include <vexa/dataset_edit.h>
#include <vexa/mosaic.h>
#include <vexa/statistics.h>
#include <vexa/table.h>

#include "host/bar.h"
#include "host/command.h"

#include <cmath>
#include <cstdio>

namespace host {
namespace {

using namespace vexa;

std::vector<int32_t> numbersIn(VARIANT& array) {
    std::vector<int32_t> numbers;
    int32_t last = -1;
    if (array.vt == (VT_ARRAY | VT_I4)) check(SafeArrayGetUBound(array.array, 1, &last), "reading colours");
    for (int32_t i = 0; i <= last; ++i)
        check(SafeArrayGetElement(array.array, &i, &numbers.emplace_back()), "reading colours");
    VariantClear(&array);
    return numbers;
}

}  // namespace

std::optional<Statistics> statisticsOf(const Ref<IRasterBand>& band) {
    VARIANT_BOOL known = VARIANT_FALSE;
    Ref<IRasterStatistics> stored;
    check(band->HasStatistics(&known), "looking for statistics");
    if (!known || check(band->get_Statistics(stored.out()), "reading the statistics") != S_OK) return std::nullopt;
    Statistics found;
    check(stored->get_Minimum(&found.minimum), "reading the statistics");
    check(stored->get_Maximum(&found.maximum), "reading the statistics");
    check(stored->get_Mean(&found.mean), "reading the statistics");
    check(stored->get_StandardDeviation(&found.deviation), "reading the statistics");
    check(stored->get_Median(&found.median), "reading the statistics");
    check(stored.query<IRasterStatistics3>()->get_Count(&found.count), "reading the statistics");
    check(band.query<IRasterBandImpl>()->HasHistogram(&known), "looking for a histogram");
    Ref<IRasterHistogram> histogram;
    if (std::isnan(found.median) && known) check(band->get_Histogram(histogram.out()), "reading the histogram");
    if (const auto bins = histogram.query<IRasterHistogramImpl>()) {
        check(bins->put_LeadingSkipLimit(0), "reading the histogram");
        check(bins->ComputePercentClip(50, 50, &found.medianFrom, &found.medianTo), "reading the histogram");
    }
    return found;
}

std::string text(const Statistics& s) {
    return "from " + number(s.minimum) + " to " + number(s.maximum) + ", mean " + number(s.mean) + ", deviation " +
           number(s.deviation) +
           (!std::isnan(s.median)       ? ", median " + number(s.median)
            : s.medianFrom < s.medianTo ? ", median between " + number(s.medianFrom) + " and " + number(s.medianTo)
                                        : "") +
           (s.count > 0 ? ", of " + number(s.count) + " pixels" : "");
}

std::vector<Color> colorsOf(const Ref<IRasterBand>& band) {
    VARIANT_BOOL any = VARIANT_FALSE;
    Ref<IRasterColormap> map;
    check(band->HasColormap(&any), "looking for colours");
    if (!any || check(band->get_Colormap(map.out()), "reading the colours") != S_OK) return {};
    VARIANT packed{}, values{};
    check(map->get_Colors(&packed), "reading the colours");
    check(map.query<IRasterColormap3>()->get_Values(&values), "reading the colours");
    const std::vector<int32_t> entries = numbersIn(packed), given = numbersIn(values);
    std::vector<Color> colors;
    for (size_t i = 0; i < entries.size(); ++i) {
        const int32_t value = i < given.size() ? given[i] : static_cast<int32_t>(i);
        const auto byte = [&](int place) {
            return static_cast<int32_t>(static_cast<uint32_t>(entries[i]) >> place & 255);
        };
        colors.push_back({value, byte(0), byte(8), byte(16), byte(24)});
    }
    return colors;
}

std::vector<std::string> tableFieldsOf(const Ref<IRasterBand>& band) {
    VARIANT_BOOL any = VARIANT_FALSE;
    Ref<ITable> table;
    check(band->HasTable(&any), "looking for an attribute table");
    if (!any || check(band->get_AttributeTable(table.out()), "opening the attribute table") != S_OK) return {};
    Ref<IFields> fields;
    int32_t count = 0;
    check(table->get_Fields(fields.out()), "reading the table's fields");
    check(fields->get_FieldCount(&count), "reading the table's fields");
    std::vector<std::string> names;
    for (int32_t i = 1; i < count; ++i) {  // the first one is the row's number
        Ref<IField> field;
        Bstr name;
        check(fields->get_Field(i, field.out()), "reading the table's fields");
        check(field->get_Name(name.out()), "reading the table's fields");
        names.push_back(name.str());
    }
    return names;
}

// None of a band without a valid pixel, which has nothing to keep.
static std::optional<Statistics> computed(const Ref<IRasterBand>& band) {
    try {
        check(band->ComputeStatsAndHist(), "computing the statistics");
        return statisticsOf(band);
    } catch (const Error& problem) {
        Ref<IRasterStatistics> none;
        if (problem.code == E_FAIL && band->get_Statistics(none.out()) == S_FALSE) return std::nullopt;
        throw;
    }
}

void computeStatistics(const Arguments& arguments) {
    if (arguments.words.size() != 1) throw Usage("one raster is needed");
    const auto dataset = openRaster(arguments.words[0]);
    const auto bands = dataset.query<IRasterBandCollection>();
    int32_t count = 0;
    check(bands->get_Count(&count), "counting the bands");
    std::vector<std::optional<Statistics>> all;
    {
        const Bar bar;
        // Files often hold the bands of a pixel side by side. One by one it shows which of them fails, or has no pixels.
        const auto together = dataset.query<IRasterDatasetEdit>();
        const bool done = together && succeeded(together->ComputeStatistics(0));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IRasterBand> band;
            check(bands->Item(i, band.out()), "reading a band");
            try {
                all.push_back(done ? statisticsOf(band) : computed(band));
            } catch (const std::exception& problem) {
                throw std::runtime_error("band " + std::to_string(i + 1) + ": " + problem.what());
            }
        }
    }
    std::string answer;
    for (size_t i = 0; i < all.size(); ++i) {
        const auto& s = all[i];
        if (!arguments.json)
            answer += "band " + std::to_string(i + 1) + ": " + (s ? text(*s) : "no valid pixels") + "\n";
        else
            answer += (i > 0 ? ",\n " : "") +
                      (s ? "{\"min\": " + json(s->minimum) + ", \"max\": " + json(s->maximum) +
                               ", \"mean\": " + json(s->mean) + ", \"stddev\": " + json(s->deviation) +
                               ", \"median\": " + json(s->median) + ", \"count\": " + json(s->count) + "}"
                         : "null");
    }
    std::printf(arguments.json ? "[%s]\n" : "%s", answer.c_str());
    if (dataset.query<IMosaicDataset>()) check(dataset.query<IMemberDatasets>()->Save(), "keeping the statistics");
}

std::string number(double value) {
    char text[40];
    for (int digits = 15; digits <= 17; ++digits) {
        std::snprintf(text, sizeof text, "%.*g", digits, value);
        if (std::strtod(text, nullptr) == value) break;
    }
    return text;
}
std::string json(double value) { return std::isfinite(value) ? number(value) : quoted(number(value)); }

}  // namespace host

#include "platform/raster_store/slices/band_slices.h"

#include "platform/com/text.h"
#include "platform/core/date.h"
#include "platform/core/path.h"
#include "platform/raster_store/raster_describe.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <map>

namespace vexa {
namespace {

using namespace std::chrono;
constexpr sys_days zero = year{1899} / 12 / 30;

// In the 365-day calendar of many climate models, which has no leap days: the real date that lies so many model days
// after the start.
double withoutLeapDays(int32_t start, double days) {
    const auto isBehindLeapDay = [](year of, int day) { return of.is_leap() && day >= 59; };
    const sys_days begin = zero + std::chrono::days(start);
    const year_month_day date = begin;
    int day = static_cast<int>((begin - sys_days(date.year() / 1 / 1)).count());
    day -= isBehindLeapDay(date.year(), day);
    const double passed = day + days, years = std::floor(passed / 365);
    if (!(std::abs(years) < 10000)) return start + days;  // no date at all
    const int left = static_cast<int>(passed - years * 365);
    const year now = date.year() + std::chrono::years(static_cast<int>(years));
    return static_cast<double>((sys_days(now / 1 / 1) - zero).count()) + left + isBehindLeapDay(now, left);
}

// By how many days a date of the Julian calendar is later than the same date of the Gregorian one.
double julianDelay(double day) {
    if (!(std::abs(day) < 4'000'000)) return 0;  // no date at all
    const year_month_day date = zero + std::chrono::days(static_cast<int>(day));
    const double centuryYear = static_cast<int>(date.year()) - (date.month() <= February);
    return std::floor(centuryYear / 100) - std::floor(centuryYear / 400) - 2;
}

// The date that lies so many days after the start. A date of the Julian calendar, which precipitation data and some
// climate models have, becomes the real date of that name.
double dateAfter(int32_t start, double days, const std::string& calendar) {
    if (equalNoCase(calendar, "noleap") || equalNoCase(calendar, "365_day")) return withoutLeapDays(start, days);
    if (equalNoCase(calendar, "julian")) {
        const double day = start + julianDelay(start) + days;
        return day - julianDelay(day - julianDelay(day));
    }
    // The standard calendar is the Julian one until October 1582. It has no year 0.
    constexpr int32_t yearOne = (sys_days(year{1} / 1 / 1) - zero).count(),
                      reform = (sys_days(year{1582} / 10 / 15) - zero).count();
    const bool isJulian = start >= yearOne && start < reform && !equalNoCase(calendar, "proleptic_gregorian");
    return start + (isJulian ? julianDelay(start) : 0) + days;
}

// Converts times such as "hours since 1950-01-01" into days since 1899-12-30. Other units, and calendars with days that
// don't exist (such as 360_day), are left as they are.
void turnIntoDays(std::vector<double>& values, const std::string& unit, const std::string& calendar) {
    static constexpr std::pair<std::string_view, double> steps[] = {
        {"|d|day|", 86400},           {"|h|hr|hour|", 3600},   {"|min|minute|", 60},  {"|s|sec|second|", 1},
        {"|msec|millisecond|", 1e-3}, {"|microsecond|", 1e-6}, {"|nanosecond|", 1e-9}};
    static constexpr std::string_view calendars[] = {"",       "standard", "gregorian", "proleptic_gregorian",
                                                     "noleap", "365_day",  "julian"};
    const std::string lowerUnit = lowerCase(unit);
    const size_t since = lowerUnit.find(" since ");
    const auto isOwn = [&](std::string_view name) { return equalNoCase(calendar, name); };
    if (since == std::string::npos || std::ranges::none_of(calendars, isOwn)) return;
    std::string step = lowerUnit.substr(0, since), date = unit.substr(since + 7);
    if (step.size() > 1 && step.ends_with('s')) step.pop_back();
    for (const std::string_view zone : {" UTC", " GMT", " Z"})  // times without a zone are in UTC anyway
        if (date.ends_with(zone)) date.resize(date.size() - zone.size());
    for (const std::string_view sign : {" +", " -"})  // "1970-01-01 00:00:00 +0:00"
        if (const size_t blank = date.find(sign); blank != date.npos) date.erase(blank, 1);
    Moment start;
    if (!readMoment(date, start)) return;
    for (const auto& [names, seconds] : steps)
        if (names.find("|" + step + "|") != names.npos)
            for (double& value : values) {
                // By whole milliseconds, the same time is the same number whatever it is counted from. Otherwise,
                // ranges would miss the slices at their ends.
                constexpr double inDay = 86'400'000;
                const double passed = std::round((start.seconds + value * seconds) * 1000);
                const double days = std::floor(passed / inDay);
                value = dateAfter(start.day, days, calendar) + (passed - days * inDay) / inDay;
            }
}

// Dimensions with texts for values, such as the names of models, have no numbers yet: their steps are counted from 1.
void countTexts(Slices& slices, size_t count) {
    for (SliceDimension& dimension : slices.dimensions) {
        if (dimension.values.size() == count) continue;
        dimension.values.clear();
        std::map<std::vector<double>, double> steps;  // for each place along the other dimensions
        for (size_t slice = 0; slice < count; ++slice) {
            std::vector<double> place;
            for (const SliceDimension& other : slices.dimensions)
                if (other.values.size() == count) place.push_back(other.values[slice]);
            dimension.values.push_back(++steps[place]);
        }
    }
}

constexpr int lastClassicType = 6;  // of the classic netCDF format: 64-bit floats

std::vector<std::string> unwritableDimensions(GDALDataset& dataset) {
    std::vector<std::string> names = splitList(itemOf(dataset, "NETCDF_DIM_EXTRA"), "{,}");
    std::erase_if(names, [&](const std::string& name) {
        const std::vector<std::string> sizeAndType = splitList(itemOf(dataset, "NETCDF_DIM_" + name + "_DEF"), "{,}");
        return sizeAndType.size() == 2 && std::atoi(sizeAndType[1].c_str()) <= lastClassicType;
    });
    return names;
}

}  // namespace

std::optional<Slices> slicesOfBands(const RasterSource& file) {
    if (file.info()->driver != "netCDF") return std::nullopt;
    std::optional<Slices> slices;
    file.use([&](GDALDataset& dataset) {
        const std::string names = itemOf(dataset, "NETCDF_DIM_EXTRA");  // "{time,depth}"
        if (names.size() < 3 || names == "{band}") return;              // an ordinary file with several bands
        slices.emplace().variable = itemOf(*dataset.GetRasterBand(1), "NETCDF_VARNAME");
        for (const std::string& name : splitList(names, "{,}")) {
            std::vector<double> values;
            for (int band = 1; band <= dataset.GetRasterCount(); ++band)
                if (const std::string value = itemOf(*dataset.GetRasterBand(band), "NETCDF_DIM_" + name);
                    !value.empty())
                    values.push_back(CPLAtof(value.c_str()));
            turnIntoDays(values, itemOf(dataset, name + "#units"), itemOf(dataset, name + "#calendar"));
            slices->dimensions.push_back({name, std::move(values)});
        }
        countTexts(*slices, static_cast<size_t>(dataset.GetRasterCount()));
    });
    return slices;
}

bool areDimensionsWritable(GDALDataset& dataset) { return unwritableDimensions(dataset).empty(); }

void makeDimensionsWritable(GDALDataset& dataset) {
    for (const std::string& name : unwritableDimensions(dataset)) {
        const std::string key = "NETCDF_DIM_" + name;
        std::vector<std::string> values = splitList(itemOf(dataset, key + "_VALUES"), "{,}");
        if (values.empty())
            for (GDALRasterBand* const band : dataset.GetBands())
                if (std::string value = itemOf(*band, key); std::ranges::count(values, value) == 0)
                    values.push_back(std::move(value));
        std::string list;
        for (const std::string& value : values) list += (list.empty() ? "" : ",") + value;
        const std::string sizeAndType = std::to_string(values.size()) + "," + std::to_string(lastClassicType);
        dataset.SetMetadataItem((key + "_DEF").c_str(), ("{" + sizeAndType + "}").c_str());
        dataset.SetMetadataItem((key + "_VALUES").c_str(), ("{" + list + "}").c_str());
    }
}

}  // namespace vexa

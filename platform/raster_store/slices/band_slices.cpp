#include "platform/raster_store/slices/band_slices.h"

#include "platform/com/text.h"
#include "platform/core/date.h"
#include "platform/core/path.h"
#include "platform/raster_store/raster_describe.h"

#include <chrono>
#include <cmath>

namespace vexa {
namespace {

// Dates in the 365-day calendar of many climate models, which has no leap days: the real date that lies so many model
// days after the start.
double dateWithoutLeapDays(const Moment& start, double days) {
    using namespace std::chrono;
    constexpr sys_days zero = year{1899} / 12 / 30;
    const auto isBehindLeapDay = [](year of, int day) { return of.is_leap() && day >= 59; };
    const sys_days begin = zero + std::chrono::days(start.day);
    const year_month_day date = begin;
    int day = static_cast<int>((begin - sys_days(date.year() / 1 / 1)).count());
    day -= isBehindLeapDay(date.year(), day);
    const double passed = day + start.seconds / 86400 + days, years = std::floor(passed / 365);
    if (!(std::abs(years) < 10000)) return start.day + days;  // no date at all
    const double left = passed - years * 365;
    const year now = date.year() + std::chrono::years(static_cast<int>(years));
    return static_cast<double>((sys_days(now / 1 / 1) - zero).count()) + left +
           isBehindLeapDay(now, static_cast<int>(left));
}

// Converts times such as "hours since 1950-01-01" into days since 1899-12-30. Other units, and calendars with days that
// don't exist (such as 360_day), are left as they are.
void turnIntoDays(std::vector<double>& values, const std::string& unit, const std::string& calendar) {
    static constexpr std::pair<std::string_view, double> steps[] = {
        {"|d|day|", 1}, {"|h|hr|hour|", 24}, {"|min|minute|", 1440}, {"|s|sec|second|", 86400}};
    const std::string lowerUnit = lowerCase(unit);
    const size_t since = lowerUnit.find(" since ");
    const bool isReal = calendar.empty() || equalNoCase(calendar, "standard") || equalNoCase(calendar, "gregorian") ||
                        equalNoCase(calendar, "proleptic_gregorian");
    const bool hasLeapDays = !equalNoCase(calendar, "noleap") && !equalNoCase(calendar, "365_day");
    if (since == std::string::npos || (!isReal && hasLeapDays)) return;
    std::string step = lowerUnit.substr(0, since), date = unit.substr(since + 7);
    if (step.size() > 1 && step.ends_with('s')) step.pop_back();
    for (const std::string_view zone : {" UTC", " GMT", " Z"})  // times without a zone are in UTC anyway
        if (date.ends_with(zone)) date.resize(date.size() - zone.size());
    Moment start;
    if (!readMoment(date, start)) return;
    for (const auto& [names, inDay] : steps)
        if (names.find("|" + step + "|") != names.npos)
            for (double& value : values)
                value = hasLeapDays ? start.day + start.seconds / 86400 + value / inDay
                                    : dateWithoutLeapDays(start, value / inDay);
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
                values.push_back(CPLAtof(itemOf(*dataset.GetRasterBand(band), "NETCDF_DIM_" + name).c_str()));
            turnIntoDays(values, itemOf(dataset, name + "#units"), itemOf(dataset, name + "#calendar"));
            slices->dimensions.push_back({name, std::move(values)});
        }
    });
    return slices;
}

}  // namespace vexa

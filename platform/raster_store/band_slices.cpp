/*
 * Finds out which variable of a netCDF file the bands show, and at which point of its further
 * dimensions each band lies. The dataset's metadata names the dimensions and their units; the
 * numbers come from the metadata of each band. Every list of values runs in step with the bands,
 * so values[0] belongs to band 1.
 */
#include "platform/raster_store/band_slices.h"

#include "platform/com/text.h"
#include "platform/core/date.h"
#include "platform/core/path.h"
#include "platform/raster_store/gdal.h"

namespace vexa {
namespace {

std::string itemOf(GDALMajorObject& object, const std::string& name) {
    const char* text = object.GetMetadataItem(name.c_str());
    return text ? text : "";
}

// "hours since 1950-01-01" as days, by any of the names that the steps have. Numbers of other units, and days of calendars that only
// models have, stay as they are.
void turnIntoDays(std::vector<double>& values, const std::string& unit, const std::string& calendar) {
    // The bars on both sides let only whole names match: "|ho|" isn't found in "|h|hr|hour|".
    static constexpr std::pair<std::string_view, double> steps[] = {
        {"|d|day|", 1}, {"|h|hr|hour|", 24}, {"|min|minute|", 1440}, {"|s|sec|second|", 86400}};
    const std::string plain = lowerCase(unit);
    const size_t since = plain.find(" since ");
    const bool isReal = calendar.empty() || equalNoCase(calendar, "standard") || equalNoCase(calendar, "gregorian") ||
                        equalNoCase(calendar, "proleptic_gregorian");
    if (since == std::string::npos || !isReal) return;
    std::string step = plain.substr(0, since), date = unit.substr(since + 7);
    // "hours" becomes "hour", while a lone "s" has to stay, as it means seconds.
    if (step.size() > 1 && step.ends_with('s')) step.pop_back();
    for (const std::string_view zone : {" UTC", " GMT", " Z"})  // which it is anyway
        if (date.ends_with(zone)) date.resize(date.size() - zone.size());
    Moment start;
    if (!readMoment(date, start)) return;
    // 36 with "hours since 1950-01-01" becomes the day of 1950-01-01 plus 36 / 24 = 1.5.
    for (const auto& [names, inDay] : steps)
        if (names.find("|" + step + "|") != names.npos)
            for (double& value : values) value = start.day + start.seconds / 86400 + value / inDay;
}

}  // namespace

std::optional<Slices> slicesOfBands(const RasterSource& file) {
    if (file.info()->driver != "netCDF") return std::nullopt;
    std::optional<Slices> slices;
    file.use([&](GDALDataset& dataset) {
        const std::string names = itemOf(dataset, "NETCDF_DIM_EXTRA");  // "{time,depth}"
        // Shorter than 3 is empty or "{}", which names no dimension.
        if (names.size() < 3 || names == "{band}") return;              // bands that are no more than that
        slices.emplace().variable = itemOf(*dataset.GetRasterBand(1), "NETCDF_VARNAME");
        for (const std::string& name : splitList(names, "{,}")) {
            std::vector<double> values;
            // A band without this item gets 0 rather than being left out, which would shift the
            // values of all later bands.
            for (int band = 1; band <= dataset.GetRasterCount(); ++band)
                values.push_back(CPLAtof(itemOf(*dataset.GetRasterBand(band), "NETCDF_DIM_" + name).c_str()));
            turnIntoDays(values, itemOf(dataset, name + "#units"), itemOf(dataset, name + "#calendar"));
            slices->dimensions.push_back({name, std::move(values)});
        }
    });
    return slices;
}

}  // namespace vexa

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

// "hours since 1950-01-01" as days. Numbers of other units, and days of calendars that only models have, stay as they are.
void turnIntoDays(std::vector<double>& values, const std::string& unit, const std::string& calendar) {
    static constexpr std::pair<std::string_view, double> steps[] = {
        {"day", 1}, {"hour", 24}, {"minute", 1440}, {"second", 86400}};
    const size_t since = unit.find(" since ");
    const bool isReal = calendar.empty() || equalNoCase(calendar, "standard") || equalNoCase(calendar, "gregorian") ||
                        equalNoCase(calendar, "proleptic_gregorian");
    Moment start;
    if (since == std::string::npos || !isReal || !readMoment(unit.substr(since + 7), start)) return;
    for (const auto& [step, inDay] : steps)
        if (unit.starts_with(step))
            for (double& value : values) value = start.day + start.seconds / 86400 + value / inDay;
}

}  // namespace

std::optional<Slices> slicesOfBands(const RasterSource& file) {
    if (file.info()->driver != "netCDF") return std::nullopt;
    std::optional<Slices> slices;
    file.use([&](GDALDataset& dataset) {
        const std::string names = itemOf(dataset, "NETCDF_DIM_EXTRA");  // "{time,depth}"
        if (names.size() < 3 || names == "{band}") return;              // bands that are no more than that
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

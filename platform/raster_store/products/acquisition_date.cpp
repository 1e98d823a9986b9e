/*
 * Looks for a date in the metadata of an image, trying one supplier's item after another, and
 * returns the first text that readDate accepts. The overload for a RasterSource only fetches three
 * metadata domains and passes them to the overload on maps. Missing items become empty texts, so
 * the order of the candidates decides. The camera's own date is the last resort, through
 * photoDate.
 */
#include "platform/raster_store/products/acquisition_date.h"

#include "platform/core/date.h"

#include <algorithm>

namespace vexa {

std::optional<double> acquisitionDate(const RasterSource& image) {
    return acquisitionDate(image.metadata(""), image.metadata("IMAGERY"), image.metadata("IMD"));
}

std::optional<double> acquisitionDate(const Metadata& ownItems, const Metadata& companionItems,
                                      const Metadata& landsat) {
    const auto told = [&](const auto& items, const char* name) {
        const auto found = items.find(name);
        return found == items.end() ? std::string() : found->second;
    };
    std::string seconds = told(ownItems, "NITF_IDATIM");  // 20081203184207
    if (seconds.size() == 14) {
        // The insertions run from the back, so that each position still counts digits of the
        // original text: 20081203184207 becomes 2008-12-03T18:42:07.
        seconds.insert(12, ":").insert(10, ":").insert(8, "T").insert(6, "-").insert(4, "-");
    } else {
        seconds.clear();
    }
    // The names of Landsat's metadata begin with groups that differ between collections. GDAL also computes a date from
    // them, but it is often missing or 1970.
    const auto inAnyGroup = [&](std::string_view name) {
        const auto found = std::ranges::find_if(landsat, [&](const auto& item) { return item.first.ends_with(name); });
        std::string text = found == landsat.end() ? "" : found->second;
        std::erase(text, '"');
        return text;
    };
    const auto joined = [](const std::string& day, const std::string& time) {
        return time.empty() ? day : day + "T" + time;
    };
    const std::string day = told(ownItems, "IMAGING_DATE"),  // SPOT and others in DIMAP
        landsatDay = inAnyGroup(".DATE_ACQUIRED");
    double date = 0;
    // A day joined with its time stands before the same day alone, which remains as the fallback
    // if the joined text can't be read.
    for (const std::string& text :
         {told(ownItems, "DATATAKE_1_DATATAKE_SENSING_START"),
          told(ownItems, "ACQUISITION_START_TIME"),  // Sentinel, RADARSAT
          joined(landsatDay, inAnyGroup(".SCENE_CENTER_TIME")), landsatDay, told(companionItems, "ACQUISITIONDATETIME"),
          joined(day, told(ownItems, "IMAGING_TIME")), day, seconds})
        if (readDate(text, date)) return date;
    return photoDate(told(ownItems, photoDateProperty));
}

std::optional<double> photoDate(std::string told) {
    // The length covers date and time to whole seconds, and it also makes the positions 4, 7 and
    // 10 valid.
    if (told.size() < 19 || told[4] != ':' || told[7] != ':') return {};
    told[4] = told[7] = '-';
    told[10] = 'T';
    double date = 0;
    return readDate(told.substr(0, 19), date) ? std::optional(date) : std::nullopt;
}

}  // namespace vexa

/*
 * Reads what was written about a raster and its bands, passes it on to computed rasters, and
 * writes it into files. In the lists of descriptions, index 0 is the raster and index n is band n.
 * For computed sources, descriptionsOf goes through inheritedDescriptions and descriptionsOver,
 * which calls descriptionsOf again for the inputs, so chains are followed down to their files.
 * writeDescriptions compares with the file first, then has writeDescriptionsTo change it, and
 * tolerates some failures as long as the scale is right.
 */
#include "platform/raster_store/descriptions.h"

#include "platform/core/trace.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/file_change.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_source.h"

#include <algorithm>
#include <tuple>

namespace vexa {
namespace {

// Band 0 is the raster itself. Its name is left out, because that is the path of its file.
Description descriptionOf(GDALDataset& dataset, int band) {
    Description result;
    GDALMajorObject& object = band == 0 ? static_cast<GDALMajorObject&>(dataset) : *dataset.GetRasterBand(band);
    CSLConstList list = object.GetMetadata();
    const bool isNetCdf = EQUAL(dataset.GetDriverName(), "netCDF");
    constexpr std::string_view inNetCdf = "NC_GLOBAL#GDAL_";  // prefix of metadata that GDAL has written
    // In a netCDF file, NC_GLOBAL#GDAL_DATE=x is read as DATE=x, so that it equals the same item
    // from another format.
    for (int i = 0; list && list[i]; ++i) {
        const std::string item =
            list[i] + (isNetCdf && std::string_view(list[i]).starts_with(inNetCdf) ? inNetCdf.size() : 0);
        const size_t equals = item.find('=');
        // Some items of the metadata don't apply to copies: statistics describe the old pixels, and the kind of pixel
        // place (AREA_OR_POINT) and NoData values are passed on separately.
        const auto isAbout = [&](std::string_view what) { return item.starts_with(what); };
        if (equals == std::string::npos || isAbout("STATISTICS_") || isAbout("AREA_OR_POINT") ||
            isAbout("NODATA_VALUES="))
            continue;
        // The first equals sign separates, so a=b=c gives the name a and the value b=c. If two
        // items have the same name once the prefix is cut off, emplace keeps the first.
        result.items.emplace(item.substr(0, equals), item.substr(equals + 1));
    }
    if (band == 0) return result;
    GDALRasterBand& numbers = *dataset.GetRasterBand(band);
    result.name = object.GetDescription();
    // A long_name belongs to a netCDF variable, whose bands would all share it, so it names a band
    // only if there is just one.
    if (const char* name = object.GetMetadataItem("long_name");
        name && isNetCdf && result.name.empty() && dataset.GetRasterCount() == 1)
        result.name = name;
    result.unit = unitOf(numbers);
    std::tie(result.scale, result.offset) = scaleAndOffsetOf(numbers);
    return result;
}

bool sameScale(const Description& there, const Description& wanted) {
    return there.scale == wanted.scale && there.offset == wanted.offset;
}
// Items that only the dataset has don't matter: {A=1} is held by {A=1, B=2}, but not by {A=2}.
// std::includes needs both sides sorted, which std::map ensures. Classes and tables aren't
// compared.
bool holds(const Description& there, const Description& wanted) {
    return there.name == wanted.name && there.unit == wanted.unit && sameScale(there, wanted) &&
           std::includes(there.items.begin(), there.items.end(), wanted.items.begin(), wanted.items.end());
}
// `all` may have at most one entry more than the dataset has bands, because descriptionOf uses the
// band without a check for null.
bool areIn(GDALDataset& dataset, const std::vector<Description>& all, decltype(holds)& agree) {
    for (size_t band = 0; band < all.size(); ++band)
        if (!agree(descriptionOf(dataset, static_cast<int>(band)), all[band])) return false;
    return true;
}

// Descriptions for a source that takes its bands from others, and has none itself.
std::vector<Description> inheritedDescriptions(const PixelSource& source) {
    std::vector<std::shared_ptr<const PixelSource>> inputs;
    std::vector<SourceBands> bandOrigins;
    std::vector<bool> areMixed;
    for (size_t band = 1; band <= source.shape()->bands.size(); ++band) {
        const Origin origin = source.originOf(static_cast<int32_t>(band));
        // Even a band that keeps only its role adds its source to the inputs, which must agree on
        // the raster's items. Its own description stays empty, though.
        if (origin.source) inputs.push_back(origin.source);
        bandOrigins.push_back(origin.keptProperties == Kept::role ? SourceBands()
                                                                  : SourceBands{origin.source, origin.band, 1});
        areMixed.push_back(origin.keptProperties != Kept::values);
    }
    if (inputs.empty()) return {};
    std::vector<Description> result = descriptionsOver(std::move(inputs), bandOrigins);
    for (size_t band = 1; band < result.size(); ++band)
        if (areMixed[band - 1]) {
            // Class names and tables explain single pixel values, so they are valid only where the
            // values are kept unchanged. Name, unit and scale remain.
            result[band].classNames.clear();
            result[band].table.clear();
        }
    return result;
}

}  // namespace

void keepCommon(std::map<std::string, std::string>& items, const std::map<std::string, std::string>& others) {
    std::erase_if(items, [&](const auto& item) {
        const auto same = others.find(item.first);
        return same == others.end() || same->second != item.second;
    });
}

std::vector<Description> descriptionsOver(std::vector<std::shared_ptr<const PixelSource>> inputs,
                                          const std::vector<SourceBands>& bandOrigins) {
    // Sources named only by a band are added, since the bands are looked up among the inputs
    // below. The copied list also keeps the sources alive while the map uses their plain pointers
    // as keys.
    for (const SourceBands& band : bandOrigins)
        if (band.source) inputs.push_back(band.source);
    std::map<const PixelSource*, std::vector<Description>> inputDescriptions;
    for (const auto& input : inputs)
        if (auto& told = inputDescriptions[input.get()]; told.empty()) told = descriptionsOf(*input);
    std::vector<Description> result(bandOrigins.size() + 1);
    // Without a value, no input has been seen yet; an empty map means that nothing is common. The
    // first input supplies the items, and the others can only remove some. An input without
    // descriptions removes all of them.
    std::optional<std::map<std::string, std::string>> commonItems;
    for (const auto& [input, told] : inputDescriptions) {
        const auto items = told.empty() ? std::map<std::string, std::string>() : told[0].items;
        if (!commonItems) commonItems = items;
        keepCommon(*commonItems, items);
    }
    result[0].items = commonItems.value_or(std::map<std::string, std::string>());
    // Bands count from 1 and entry 0 is the raster, so firstBand is the index without a shift. A
    // band with an empty source isn't found and keeps the default description.
    for (size_t i = 0; i < bandOrigins.size(); ++i)
        if (const auto found = inputDescriptions.find(bandOrigins[i].source.get());
            found != inputDescriptions.end() && !found->second.empty())
            result[i + 1] = found->second.at(static_cast<size_t>(bandOrigins[i].firstBand));
    return result;
}

void writeDescriptionsTo(const std::vector<Description>& all, GDALDataset& dataset) {
    // A finished netCDF file has its dimensions, and would keep a second description of them.
    const bool isNetCdf = EQUAL(dataset.GetDriverName(), "netCDF");
    for (size_t i = 0; i < all.size() && i <= static_cast<size_t>(dataset.GetRasterCount()); ++i) {
        const Description& description = all[i];
        GDALRasterBand* const band = i == 0 ? nullptr : dataset.GetRasterBand(static_cast<int>(i));
        GDALMajorObject& object = band ? static_cast<GDALMajorObject&>(*band) : dataset;
        for (const auto& [name, value] : description.items)
            if (!isNetCdf || !name.starts_with("NETCDF_DIM_")) object.SetMetadataItem(name.c_str(), value.c_str());
        if (!band) continue;
        // An empty name is written only to clear one that the band already has.
        if (!description.name.empty() || *band->GetDescription()) band->SetDescription(description.name.c_str());
        if (!description.unit.empty()) band->SetUnitType(description.unit.c_str());
        if (description.hasScale()) {
            band->SetScale(description.scale);
            band->SetOffset(description.offset);
        }
    }
}

std::vector<Description> descriptionsOf(const PixelSource& source) {
    if (const auto* told = dynamic_cast<const ColoredSource*>(&source)) return told->descriptions();
    const auto* file = dynamic_cast<const RasterSource*>(&source);
    if (!file) return inheritedDescriptions(source);
    std::vector<Description> result;
    file->use([&](GDALDataset& dataset) {
        for (int band = 0; band <= dataset.GetRasterCount(); ++band) result.push_back(descriptionOf(dataset, band));
    });
    for (const auto& [name, value] : file->metadata())  // GDAL may have those of a camera elsewhere
        if (name.starts_with("EXIF_")) result[0].items[name] = value;
    const auto info = file->info();
    // Entry 0 is skipped, as classes belong to bands. The bands in `info` count from 0, hence band
    // - 1, while classNames and table take numbers from 1.
    for (size_t band = 1; band < result.size() && band <= info->bands.size(); ++band) {
        if (!isInteger(info->bands[band - 1].type)) continue;
        result[band].classNames = file->classNames(static_cast<int32_t>(band));
        if (info->bands[band - 1].hasTable) result[band].table = file->table(static_cast<int32_t>(band));
    }
    return result;
}

void writeDescriptions(const std::vector<Description>& descriptions, const std::string& path) {
    // The file stays untouched if there is nothing to write or it holds everything already.
    // Descriptions with nothing but classes count as empty here.
    if (std::ranges::all_of(descriptions, &Description::empty) || areIn(*openRasterFile(path), descriptions, holds))
        return;
    const auto make = [&](GDALDataset& dataset) {
        // Items of a netCDF file that is only open for reading are lost without an error.
        if (dataset.GetAccess() == GA_ReadOnly && EQUAL(dataset.GetDriverName(), "netCDF")) return CE_Failure;
        writeDescriptionsTo(descriptions, dataset);
        return CE_None;
    };
    try {
        // Only the scale is compared, since a format may be unable to hold some items or names.
        changeFile(path, {.make = make,
                          .isThere = [&](GDALDataset& dataset) { return areIn(dataset, descriptions, sameScale); }});
    } catch (const Failure& failure) {
        // Other errors go to the caller. After these two, the file is opened anew to see which
        // scale it really has: if 0.1 was wanted and it has 1, a stored 250 would be read as 250
        // instead of 25. If the scale is right, the loss of other items is only traced.
        if (failure.code() != E_NOTIMPL && failure.code() != E_FAIL) throw;
        // Other items may be lost, but without the scale all values would be wrong.
        if (!areIn(*openRasterFile(path), descriptions, sameScale)) fail(E_NOTIMPL, "the scale of its numbers.");
        if (traces(1)) writeTrace("raster_store.descriptions", failure.text());
    }
}

}  // namespace vexa

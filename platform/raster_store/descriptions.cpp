#include "platform/raster_store/descriptions.h"

#include "platform/core/trace.h"
#include "platform/raster_store/file_change.h"

#include <cpl_string.h>

namespace vexa {
namespace {

// Band 0 stands for the raster, whose own name is that of its file.
Description descriptionOf(GDALDataset& dataset, int band) {
    Description found;
    GDALMajorObject& object = band == 0 ? static_cast<GDALMajorObject&>(dataset) : *dataset.GetRasterBand(band);
    char** list = object.GetMetadata();
    for (int i = 0; list && list[i]; ++i) {
        const std::string item = list[i];
        const size_t equals = item.find('=');
        // Statistics are of the old pixels, and the place of the cells is told by itself.
        if (equals == std::string::npos || item.starts_with("STATISTICS_") || item.starts_with("AREA_OR_POINT"))
            continue;
        found.items.emplace(item.substr(0, equals), item.substr(equals + 1));
    }
    if (band == 0) return found;
    found.name = object.GetDescription();
    found.unit = dataset.GetRasterBand(band)->GetUnitType();
    return found;
}

bool holds(const Description& there, const Description& wanted) {
    return there.name == wanted.name && there.unit == wanted.unit &&
           std::includes(there.items.begin(), there.items.end(), wanted.items.begin(), wanted.items.end());
}

}  // namespace

std::vector<Description> descriptionsOf(const RasterSource& source) {
    std::vector<Description> all;
    source.use([&](GDALDataset& dataset) {
        for (int band = 0; band <= dataset.GetRasterCount(); ++band) all.push_back(descriptionOf(dataset, band));
    });
    return all;
}

void writeDescriptions(const std::vector<Description>& all, const std::string& path) {
    const auto isThere = [&](GDALDataset& dataset) {
        for (size_t band = 0; band < all.size(); ++band)
            if (!holds(descriptionOf(dataset, static_cast<int>(band)), all[band])) return false;
        return true;
    };
    if (std::ranges::all_of(all, &Description::empty)) return;
    try {
        changeFile(path,
                   {.make =
                        [&](GDALDataset& dataset) {
                            CPLErr result = CE_None;
                            for (size_t i = 0; i < all.size(); ++i) {
                                const auto band = static_cast<int>(i);
                                GDALMajorObject& object =
                                    band == 0 ? static_cast<GDALMajorObject&>(dataset) : *dataset.GetRasterBand(band);
                                for (const auto& [name, value] : all[i].items)
                                    result = std::max(result, object.SetMetadataItem(name.c_str(), value.c_str()));
                                if (band == 0) continue;
                                object.SetDescription(all[i].name.c_str());
                                if (!all[i].unit.empty())
                                    result =
                                        std::max(result, dataset.GetRasterBand(band)->SetUnitType(all[i].unit.c_str()));
                            }
                            return result;
                        },
                    .isThere = isThere});
    } catch (const Failure& failure) {  // the pixels are worth more
        if (failure.code() != E_NOTIMPL) throw;
        if (traces(1)) writeTrace("raster_store.descriptions", failure.text());
    }
}

}  // namespace vexa

#include "platform/raster_store/derived_data.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/imagine_file.h"

#include <cpl_string.h>

#include <filesystem>

namespace vexa {

bool dropDerivedCompanions(const std::string& path) {
    if (isWholeName(path)) return false;
    bool any = dropAuxStatistics(path);
    const std::string ofHeader = std::filesystem::path(path).replace_extension(".stx").string();
    for (const std::string& file : {path + ".ovr", path + ".msk.ovr", ofHeader}) {
        if (!fileExists(file)) continue;
        removeFile(file);
        any = true;
    }
    return any;
}

bool dropDerivedUnopened(const std::string& path) {
    const bool beside = dropDerivedCompanions(path);
    return dropImagineStatistics(path) || beside;
}

bool dropDerivedData(GDALDataset& dataset) {
    const GdalErrors errors(dataset.GetDescription());
    bool any = false, pyramids = false;
    for (int i = 1; i <= dataset.GetRasterCount(); ++i) {
        GDALRasterBand& band = *dataset.GetRasterBand(i);
        pyramids = pyramids || band.GetOverviewCount() > 0;
        const CPLStringList items(CSLDuplicate(band.GetMetadata()));
        for (int item = 0; item < items.size(); ++item) {
            const std::string name(items[item], strcspn(items[item], "="));
            if (!name.starts_with("STATISTICS_")) continue;
            band.SetMetadataItem(name.c_str(), nullptr);
            any = true;
        }
    }
    if (pyramids && dataset.BuildOverviews("NONE", 0, nullptr, 0, nullptr, nullptr, nullptr) != CE_None)
        errors.raise("can't be freed of its pyramids");
    return any || pyramids;
}

bool hasDerivedData(GDALDataset& dataset) {
    for (int i = 1; i <= dataset.GetRasterCount(); ++i)
        if (GDALRasterBand& band = *dataset.GetRasterBand(i);
            band.GetOverviewCount() > 0 || band.GetMetadataItem("STATISTICS_MEAN"))
            return true;
    return false;
}

}  // namespace vexa

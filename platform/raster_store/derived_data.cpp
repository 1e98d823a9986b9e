#include "platform/raster_store/derived_data.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/aux_file.h"

#include <cpl_string.h>

namespace vexa {

bool dropDerivedCompanions(const std::string& path) {
    if (isWholeName(path)) return false;
    bool any = dropAuxStatistics(path);
    for (const char* end : {".ovr", ".msk.ovr"}) {
        if (!fileExists(path + end)) continue;
        removeFile(path + end);
        any = true;
    }
    return any;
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

}  // namespace vexa

#include "raster/pixel_change.h"
#include "raster/value_table.h"

#include <vexa/packings.h>

#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/raster_store/database_change.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/fixed_file.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/turns.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

int32_t levelsOf(const RasterInfo& info) {
    size_t levels = 0;
    for (const BandInfo& band : info.bands) levels = std::max(levels, band.pyramids.size());
    return static_cast<int32_t>(levels);
}

bool isFixed(const RasterSource& raster) {
    bool isIt = false;
    raster.use([&](GDALDataset& dataset) { isIt = !whyFixed(*raster.info(), dataset).empty(); });
    return isIt;
}

}  // namespace

std::vector<std::string> packingOf(const RasterInfo& info) {
    if (info.compression.empty()) return {};
    if (info.driver == "HFA") return {"COMPRESSED=YES"};
    if (info.driver != "GTiff") return {};
    return {"COMPRESS=" + (isLossless(info.compression) ? info.compression : "DEFLATE")};
}

void changePixels(const std::shared_ptr<RasterSource>& file, Resampling pyramids,
                  const std::function<void(RasterSource& copy)>& write, const std::function<HolePlan()>& plan) {
    const auto turn = file->turn();
    auto fileLock = file->exclusiveLock();
    file->flush();
    // Other programs may have a database open, and go on writing to it.
    if (DatabaseChange::canHold(file->info()->driver))
        if (const HolePlan holes = plan ? plan() : HolePlan(); !holes.needsOwnMasks) {
            const int32_t levels = levelsOf(*file->info());
            if (holes.noData) file->setNoData(1, holes.noData);
            file->writeTogether([&] {
                write(*file);
                if (levels > 0) file->buildPyramids(pyramids, levels);
            });
            return file->refresh();
        }
    file->checkIsWhole();
    // The raster may be one of several in its file, which are copied together.
    const std::string path = file->path(), wholeFile = ExtractFileName(path);
    // The file is locked while it is copied and while it is replaced; in between, others may write. If one did, the
    // work starts again with the lock held throughout.
    int turns = 0;
    editRasterFiles(wholeFile, [&](const std::string& copy) {
        if (++turns == 1) fileLock.unlock();
        std::shared_ptr<RasterSource> target =
            RasterSource::open(std::string(path).replace(path.find(wholeFile), wholeFile.size(), copy));
        const int32_t levels = levelsOf(*target->info());  // also those beside a file that `path` links to
        const auto info = file->info();
        HolePlan holes;
        if (plan) holes = plan();
        const bool isMadeAnew = holes.needsOwnMasks || isFixed(*file);
        if (isMadeAnew && path != wholeFile) fail(E_NOTIMPL, path + " can't be changed without the rest of its file.");
        ScratchFileHelper scratch;
        if (isMadeAnew) {
            const RasterFormat format = formatNamed(holes.needsOwnMasks ? formatWithMaskForEachBand : "TIFF");
            target = saveRaster(*file, joinPath(scratch.makeFolder(), "edited." + format.extension), format);
        }
        if (holes.noData) target->setNoData(0, holes.noData);
        write(*target);
        target->flush();
        if (isMadeAnew) {
            removeRasterFiles(copy);
            target =
                saveRaster(*target, copy, formatNamed(info->format), {.options = packingOf(*info), .replace = true});
            const auto newInfo = target->info();
            if (plan && (newInfo->type() != info->type() || newInfo->bands.size() != info->bands.size()))
                fail(E_NOTIMPL, path + " can't keep which of its pixels hold no data.");
            // Not every copy gets the attribute table, and none gets the one beside the raster.
            for (int32_t band = 1; band <= static_cast<int32_t>(info->bands.size()); ++band)
                if (const std::optional<Table> stored = storedValueTable(file, band)) {
                    Table table = copyInMemory(newTable(*stored).get());
                    dropCounts(table);
                    writeValueTable(*target, band, table);
                }
        }
        const bool hasOwn = !target->info()->bands[0].pyramids.empty();  // the format can't do without pyramids
        if (levels > 0 && !hasOwn) target->buildPyramids(pyramids, levels);
        if (!fileLock.owns_lock()) fileLock.lock();
        file->flush();  // what was written into it meanwhile
    });
    file->refresh();
}

}  // namespace vexa

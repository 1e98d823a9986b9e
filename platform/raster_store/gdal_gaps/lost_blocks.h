// Finds blocks of a TIFF file that lie beyond its end, because it was truncated or its directory is damaged. If GDAL
// wrote to such a file, all lost pixels would become valid zeros. A full disk also leaves blocks that have an offset
// but no size; these count as lost, too.
#pragma once

#include "platform/raster_store/gdal.h"

#include <memory>
#include <string>

namespace vexa {

bool hasLostBlocks(GDALDataset& dataset);

// Removes lost blocks from the directory before the file is changed. They then count as never written: new ones are
// appended to the file, and the others are NoData. `dataset` is opened again. Returns false when no block is lost.
// Raises E_FAIL, and changes nothing, if the file can't mark invalid pixels.
bool makeHolesOfLostBlocks(DatasetHandle& dataset, const std::string& path);

// The positions of a compressed file's blocks before it is changed. A block that has grown is appended to the file,
// where it may be lost on a full disk. The old version stays where it was, and can be restored.
class KeptBlocks {
public:
    explicit KeptBlocks(GDALDataset& dataset);
    ~KeptBlocks();
    KeptBlocks(const KeptBlocks&) = delete;
    // Call it when the file is closed. It restores old blocks only if a write has failed. Errors are only traced.
    void restoreLost(const std::string& path) const;

private:
    struct Tables;
    std::unique_ptr<Tables> tables_;
    std::unique_ptr<class ImagineBlocks> ofImagine_;
};

}  // namespace vexa

// Blocks of a TIFF file that reach beyond its end: it was cut, or its directory is damaged. GDAL would write there, and all
// that was lost in between would be valid zeros. So are blocks to it that have a place and no pixels, which a full disk leaves.
#pragma once

#include "platform/raster_store/gdal.h"

#include <memory>
#include <string>

namespace vexa {

bool hasLostBlocks(GDALDataset& dataset);

// Strikes them out of the directory, before anybody writes to the file. They are then blocks that were never written: new ones
// go to the end of the file, and the others are holes. `dataset` is opened anew. Raises E_FAIL, and changes nothing, where the
// file can't tell holes. False when no block is lost.
bool makeHolesOfLostBlocks(DatasetHandle& dataset, const std::string& path);

// Where the blocks of a packed file lie before somebody writes. One that has grown goes to the end of the file, which may be lost
// on a full disk. The old one is still where it was, and counts again.
class KeptBlocks {
public:
    explicit KeptBlocks(GDALDataset& dataset);
    ~KeptBlocks();
    KeptBlocks(const KeptBlocks&) = delete;
    // When the writer is closed. Does nothing unless something couldn't be written; what can't be restored is lost.
    void restoreLost(const std::string& path) const;

private:
    struct Tables;
    std::unique_ptr<Tables> tables_;
    std::unique_ptr<class ImagineBlocks> ofImagine_;
};

}  // namespace vexa

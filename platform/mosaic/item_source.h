// The pixels of an image that a catalog describes. Its file is opened when somebody reads them, and only those that were
// read last stay open: a mosaic of 100,000 images neither waits for them all nor runs out of file handles.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include "platform/mosaic/item_record.h"
#include "platform/raster_store/raster_source.h"

#include <span>

namespace vexa {

// A function raster is read as what it computes.
std::shared_ptr<RasterSource> openImage(const std::string& path);
std::shared_ptr<RasterSource> openImage(std::span<const uint8_t> file);  // in memory, as long as it is read

// For files that GDAL alone sees.
struct MemoryFolder {
    MemoryFolder();
    ~MemoryFolder();
    MemoryFolder(const MemoryFolder&) = delete;
    const std::string path;
};

// Reading raises E_FAIL when the file was another raster when it was opened; one that moves later stays where the row has it.
std::shared_ptr<const PixelSource> newItemSource(ItemRecord item);
// The same for all who read this row at the moment: a catalog of 100,000 images may be open many times. `packed` is what the row
// holds, so that one who finds it changed gets another.
std::shared_ptr<const PixelSource> sharedItemSource(ItemRecord item, std::span<const uint8_t> packed);
uint64_t imagesFoundElsewhere();  // so many until now: whoever shows a catalog follows its images then
// As a dataset, without a place in any workspace.
Ref<IRasterDataset2> newItemPixels(ItemRecord item);

}  // namespace vexa

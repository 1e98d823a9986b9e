// The pixels of an image that a catalog describes. The file is opened when pixels are first read, and only the most
// recently opened files stay open: a mosaic of 100,000 images opens at once and doesn't run out of file handles.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include "platform/mosaic/item_record.h"
#include "platform/raster_store/raster_source.h"

#include <span>

namespace vexa {

// Opens an image. A function raster or a catalog is opened as the pixels that it computes.
std::shared_ptr<RasterSource> openImage(const std::string& path);
// Opens a file in memory, which exists as long as the source.
std::shared_ptr<RasterSource> openImage(std::span<const uint8_t> file);

// A temporary folder in GDAL's memory file system.
struct MemoryFolder {
    MemoryFolder();
    ~MemoryFolder();
    MemoryFolder(const MemoryFolder&) = delete;
    const std::string path;
};

// Whether another catalog or a function raster among the images now has another grid or other bands than the item tells, or
// other scales, classes or colours. Its file doesn't tell this: that of a catalog changes whenever statistics are stored,
// for example, and that of a function raster stays when something below it moves.
bool isComputedOtherwise(const ItemRecord& item, bool waits);

// Reading raises E_FAIL if the file's grid or bands aren't those of the row when it is opened. If the file is
// georeferenced anew later, the image stays where the row has it.
std::shared_ptr<const PixelSource> newItemSource(ItemRecord item);
// A source that is shared by all current readers of the row: a catalog of 100,000 images may be open many times.
// `packed` is the content of the row; after a change of the row, readers get a new source.
std::shared_ptr<const PixelSource> sharedItemSource(ItemRecord item, std::span<const uint8_t> packed);
// Counts the images that were found to differ from their rows. When it grows, code that shows a catalog updates its
// images.
uint64_t imagesFoundElsewhere();
// The image as a dataset that isn't registered in any workspace.
Ref<IRasterDataset2> newItemPixels(ItemRecord item);

}  // namespace vexa

// Writes blocks straight to a file, without leaving them in GDAL's cache, which all threads share. While that is full, GDAL
// looks for the place of each new block among the changed blocks of all other files, and nobody else can use the cache
// meanwhile. It may also let any other thread write the changed blocks.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

namespace vexa {

// All return false after an error. The blocks hold no other bands, except in the last function.

// Blocks that the part doesn't cover stay in the cache, as later parts mostly complete them. So do packed blocks that are
// written again, since the file grows each time. Call it while a HeldBlocks of the part lives, or another thread could still
// write older cells over these.
bool writeCells(GDALRasterBand& band, const CellWindow& part, void* cells, GDALDataType type);
// GDAL doesn't wait for threads that write blocks of a mask, to make room, before it changes or closes the file. It would
// crash. So blocks of masks are never left to others: incomplete ones are held until `completeMasks`, which has to be called
// before the dataset is flushed or closed.
bool writeMaskCells(GDALDataset& dataset, GDALRasterBand& mask, const CellWindow& part, uint8_t* cells);
bool completeMasks(GDALDataset& dataset);
bool fillMask(GDALRasterBand& mask);  // a new one: all cells become valid

// Writes the blocks that a TIFF file lacks, as they are read: with the value for no data, or zeros. GDAL only does so for
// files that it has just created. No changed block may be waiting in the cache.
bool writeMissingBlocks(GDALDataset& file);

}  // namespace vexa

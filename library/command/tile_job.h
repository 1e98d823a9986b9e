// Common functions of commands that work on one tile: the source as a raster over the tile, and the place of the tile
// in an existing output.
#pragma once

#include <vexa/raster_dataset.h>

#include "command/args.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_source.h"

#include <optional>

namespace vexa {

// Makes a raster of the source with the tile's reference, extent, size and resampling: "Raster", "Extent", "Width",
// "Height", "ResamplingType". "SourceMdDef" selects slices, else "MdDef" if there are any. "LOD" selects a pyramid
// level. With "xf" as "COPY" or "DROP", the tile is in the image's own pixels, without its transform. The raster belongs
// to the command.
inline constexpr char tileArguments[] =
    "Raster Extent Width:number Height:number [ResamplingType:-1=own|0=nearest|1=bilinear|2=cubic|3=majority|"
    "4=bilinear|5=blurred|6=blurred SourceMdDef MdDef LOD:number xf:KEEP|COPY|DROP]";
Ref<IRaster> rasterOfTile(const Args& args);

// A part of an output dataset that several workers write at once. Threads of one process share the file's RasterSource;
// other processes wait for their turn.
struct OutputTile {
    std::shared_ptr<RasterSource> file;
    // The grid of the whole output; the source is read in it, so that the result doesn't depend on the division into
    // tiles.
    GridGeometry grid;
    CellWindow cells;            // the tile's cells
    std::vector<int32_t> bands;  // all bands, or those of the slices that "MdDef" selects
    rstPixelType type = PT_U8;

    Ref<IPixelBlock> readPart(const CellWindow& part) const;
    void write(const CellWindow& part, std::span<const Plane> planes) const;

    // Changes valid pixels that have the file's NoData value to the next value, so that they stay valid. Only classes
    // become NoData.
    void keepValid(std::span<const Plane> planes) const;
    void fillHoles(std::span<const Plane> planes, const CellWindow& part) const;  // with the output's present pixels
};
// The tile's part of the dataset "OutputURI", which the thread keeps open. Empty when the tile lies outside the output.
std::optional<OutputTile> outputOfTile(const Args& args);

// Reads the cells of all bands into a new block.
Ref<IPixelBlock> readBlock(const SourceBands& pixels, const CellWindow& cells, rstPixelType type);

}  // namespace vexa

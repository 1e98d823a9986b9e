// What the commands that work tile by tile share: the source as a raster over the tile, and the place of the tile in an
// output that is there already.
#pragma once

#include <vexa/raster_dataset.h>

#include "command/args.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_source.h"

#include <optional>

namespace vexa {

// The source's raster in the tile's reference, with the tile's extent, size and resampling: "Raster", "Extent", "Width",
// "Height", "ResamplingType", and of its slices those that "SourceMdDef" chooses, or "MdDef". "LOD" takes the pixels of a
// pyramid level; with "xf" as "COPY" or "DROP" the tile lies in the image's own pixels, without its transform. The raster is
// the command's own.
inline constexpr char tileArguments[] =
    "Raster Extent Width:number Height:number [ResamplingType:-1=own|0=nearest|1=bilinear|2=cubic|3=majority|"
    "4=bilinear|5=blurred|6=blurred SourceMdDef MdDef LOD:number xf:KEEP|COPY|DROP]";
Ref<IRaster> rasterOfTile(const Args& args);

// An output dataset that several workers write at once: all of a process share its file's one source, and other
// processes wait for their turn.
struct OutputTile {
    std::shared_ptr<RasterSource> file;
    GridGeometry grid;  // of all its cells: the source is shown in them, so that a result never tells how it was cut
    CellWindow cells;   // below the tile
    std::vector<int32_t> bands;  // all, or the slices that "MdDef" chooses
    rstPixelType type = PT_U8;

    Ref<IPixelBlock> read(const CellWindow& part) const;
    void write(const CellWindow& part, std::span<const Plane> planes) const;

    // Valid pixels that have the value by which the file marks holes step aside: they would be lost.
    void keepValid(std::span<const Plane> planes) const;
    void fillHoles(std::span<const Plane> planes, const CellWindow& part) const;  // with what it has there
};
// Of "OutputURI"; the thread keeps it open. Empty when the tile lies beside the output.
std::optional<OutputTile> outputOfTile(const Args& args);

// Blocks with the pixels of a raster, one below the other.
Ref<IPixelBlock> readBlock(const SourceBands& pixels, const CellWindow& cells, rstPixelType type);

}  // namespace vexa

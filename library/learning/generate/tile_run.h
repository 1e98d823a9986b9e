// Runs a command for each selected tile of a raster, on the calling thread or on workers.
#pragma once

#include <vexa/multidimensional.h>
#include <vexa/raster_dataset.h>
#include <vexa/spatial_reference.h>
#include <vexa/table.h>
#include <vexa/xform.h>

#include "command/run_commands.h"
#include "learning/tile_grid.h"

namespace vexa {

struct TileRun {
    std::string command = "GenerateRaster";
    TileGrid tiles;
    std::vector<TilePlace> places;
    std::vector<CellWindow> parts;  // the requested cells; empty: all
    // The slices to process, one after the other, each for all places; empty: all slices at once.
    std::vector<Ref<IMultidimensionalDefinition>> slices;
    Ref<ISpatialReference> reference;  // of the tiles
    // From the tiles' coordinates to the map. Null: they are map coordinates.
    Ref<IGeodataXform> transform;
    Ref<IPropertySet> commonArguments;  // arguments common to all commands

    CellWindow cellsOf(TilePlace place) const;  // the part of a tile that covers the requested cells
};

// A dataset as an argument for commands. `stays` is set if only the calling thread can use it: because it can't be
// stored, or because its file lacks the edits made in memory.
struct TileSource {
    explicit TileSource(const Ref<IRasterDataset>& dataset);
    Variant value;
    bool stays = false;
};
// A table as an argument for commands. Tables in memory and hosts' own tables can be used by the calling thread only.
struct TableSource {
    explicit TableSource(const Ref<ITable>& table);
    Variant value;
    bool stays = true;
};

// The workers that execute the commands of an object: its own, or those of another executor.
struct Workers {
    int32_t count = 0;  // 0: the calling thread does the work
    Ref<ICommandExecution> executor;
    Ref<IUnknown> options;  // for the object's own workers

    // All workers release `raster` at the end.
    CommandOptions commandOptions(const Variant& raster, bool stays, ITrackCancel* cancel) const;
};

// Copies those options that concern GPUs and inference into the arguments of the commands.
void passOn(IPropertySet* options, IPropertySet* commonArguments);

// The cells of a raster in an area. If the area crosses the end of the raster's longitudes, as from 179 to 181 degrees,
// it has two parts. The returned windows don't overlap.
std::vector<CellWindow> windowsIn(IEnvelope* area, ISpatialReference* reference, const GridGeometry& cells,
                                  CellRounding rounding = CellRounding::covering);

Ref<IRasterCommand> newTileCommand(const TileRun& run, const CellWindow& cells, int32_t id, size_t slice = 0);
void runTiles(const TileRun& run, CommandOptions terms,
              const std::function<void(TilePlace, size_t slice, CommandResult&)>& take);

}  // namespace vexa

// Runs one command for each of the chosen tiles of a raster: here or on workers.
#pragma once

#include <vexa/multidimensional.h>
#include <vexa/raster_dataset.h>
#include <vexa/spatial_reference.h>
#include <vexa/table.h>

#include "command/run_commands.h"
#include "learning/tile_grid.h"

namespace vexa {

struct TileRun {
    std::string command = "GenerateRaster";
    TileGrid tiles;
    std::vector<TilePlace> places;
    std::vector<CellWindow> parts;                         // of the cells that are wanted; none: all
    std::vector<Ref<IMultidimensionalDefinition>> slices;  // one after the other, each in all places; none: all at once
    Ref<ISpatialReference> reference;                      // of the tiles
    Ref<IPropertySet> common;                              // what all commands are given

    CellWindow cellsOf(TilePlace place) const;  // of a tile, without those beside all wanted parts
};

// A dataset as commands take it. One that can't be stored, or of whose edits and places its file doesn't know, `stays` on
// the calling thread.
struct TileSource {
    explicit TileSource(const Ref<IRasterDataset>& dataset);
    Variant value;
    bool stays = false;
};
// Likewise a table; one in memory, or of the host's own kind, belongs to this thread.
struct TableSource {
    explicit TableSource(const Ref<ITable>& table);
    Variant value;
    bool stays = true;
};

// Who runs the commands of a host's object: workers of its own, or somebody else's.
struct Workers {
    int32_t count = 0;  // below 1: the calling thread
    Ref<ICommandExecution> executor;
    Ref<IUnknown> options;  // for workers that are started here

    // `raster` is let go of by all of them at the end.
    CommandOptions commandOptions(const Variant& raster, bool stays, ITrackCancel* cancel) const;
};

// What the options of such an object tell commands about processors and models.
void passOn(IPropertySet* options, IPropertySet* common);

// A raster's cells in an area, which may lie on both sides of it: those of 179 to 181 degrees do. None of them is told twice.
std::vector<CellWindow> windowsIn(IEnvelope* area, ISpatialReference* reference, const GridGeometry& cells,
                                  CellCount count = CellCount::covering);

Ref<IRasterCommand> newTileCommand(const TileRun& run, const CellWindow& cells, int32_t id, size_t slice = 0);
void runTiles(const TileRun& run, CommandOptions terms,
              const std::function<void(TilePlace, size_t slice, CommandResult&)>& take);

}  // namespace vexa

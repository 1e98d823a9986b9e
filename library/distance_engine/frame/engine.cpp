#include "distance_engine/frame/engine.h"

#include "distance_engine/fastmarch/fast_march.h"
#include "distance_engine/frame/seeds.h"
#include "distance_engine/network/network_run.h"

namespace vexa::fmm {

void CreateEngineBlock(Tiles& tiles) { tiles.LoadBox(tiles.box()); }

RunReport RunDistance(Tiles& tiles, const RunRequest& request) {
    const DistanceSettings& settings = tiles.settings();
    CellQueue seeds(tiles);
    const std::int64_t imported = SeedSources(tiles, request.changedNeighbours, seeds);
    tiles.takeChanges();  // the neighbours know what came from them
    if (request.first) {
        seedReached(tiles, tiles.box(), seeds);
    } else if (request.changedNeighbours.empty() || request.centre) {
        // All other cells have made their offers in an earlier run.
        for (const Box& seam : seamsOf(tiles, request.centre)) seedReached(tiles, seam, seeds);
    }
    if (seeds.empty()) return {};

    // With several blocks the way to a destination elsewhere may lead through this one: it runs to the end.
    const bool stops = request.first && settings.singleBlock;
    FmmRunState run(tiles, request.first ? tiles.validCells() : 0, stops ? tiles.destinationCells() : 0);
    run.queue = std::move(seeds);
    if (!request.first) run.changed = {tiles.size(), tiles.memory()};
    const bool network = settings.networkDistance && !settings.geodesic;
    if (network) PropagateNetworkDistance(run);
    else PropagateFastMarching(run);

    // Sources alone are a change too, except where fast marching follows the ground.
    const bool flat = !settings.geodesic && !settings.inputs.surface && !settings.hasFactors();
    const bool changed = run.stored > 0 || imported > 0 || (request.first && (network || flat));
    return {changed, run.end, run.valueWarning, tiles.takeChanges()};
}

}  // namespace vexa::fmm

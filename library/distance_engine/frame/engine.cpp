#include "distance_engine/frame/engine.h"

#include "distance_engine/fastmarch/fast_march.h"
#include "distance_engine/frame/seeds.h"
#include "distance_engine/frame/turns.h"
#include "distance_engine/network/network_run.h"

namespace vexa::fmm {

void CreateEngineBlock(Tiles& tiles) { tiles.readInputs(); }

namespace {

bool isNetwork(const DistanceSettings& settings) { return settings.networkDistance && !settings.geodesic; }

// Before and after, cells are used in order. In further runs of a block, most of its pages come back from the disk, and
// are there sooner if the system reads many at once.
void propagate(FmmRunState& run) {
    const bool isFirstRun = !run.changedCells;
    run.tiles.expectJumps(isFirstRun);
    if (isNetwork(run.tiles.settings())) PropagateNetworkDistance(run);
    else propagateFastMarching(run);
    run.tiles.expectJumps(false);
}

// The first run of a block with sources that have different characteristics.
RunReport runInTurns(Tiles& tiles) {
    RunReport report{.hasChanged = true};
    std::vector<Arrival> sources = takeArrivals(tiles);
    CellPlane<CellState> bestStates;  // of all previous rounds, if there are any
    std::size_t round = 0, finishedTurns = 0;
    const std::vector<Turn> turns = turnsOf(tiles, sources);
    for (const Turn& turn : turns) {
        if (turn.round != round) {
            if (!bestStates) bestStates = {tiles.size(), tiles.memory()};
            moveBetterStates(tiles, bestStates);
            round = turn.round;
        }
        FmmRunState run(tiles, 0, 0);
        for (const Arrival& source : turn.sources)
            if (putArrival(tiles, source)) run.queue.push(source.value, source.cell);
        propagate(run);
        report.valueWarning |= run.valueWarning;
        tiles.host().progress(static_cast<double>(++finishedTurns) / static_cast<double>(turns.size()));
    }
    if (bestStates) putBetterStates(tiles, bestStates);
    report.changes = tiles.takeChanges();
    return report;
}

}  // namespace

RunReport runEngineBlock(Tiles& tiles, const RunRequest& request) {
    const DistanceSettings& settings = tiles.settings();
    if (request.isFirstRun && request.changedNeighbours.empty() && !settings.sourceCharacteristics.empty())
        return runInTurns(tiles);
    CellQueue seeds(tiles);
    const std::int64_t importedCount = SeedSources(tiles, request.changedNeighbours, seeds);
    tiles.takeChanges();  // discards changes that came from the neighbours themselves
    if (request.isFirstRun) seedReached(tiles, seeds);
    if (seeds.empty()) return {};

    // With several blocks, the shortest path to a destination elsewhere may lead through this one, so the run must be
    // complete.
    const bool stops = request.isFirstRun && settings.singleBlock;
    FmmRunState run(tiles, request.isFirstRun ? tiles.validCells() : 0, stops ? tiles.destinationCells() : 0);
    run.queue = std::move(seeds);
    if (!request.isFirstRun) run.changedCells = {tiles.size(), tiles.memory()};
    propagate(run);

    // In the first run, the sources themselves count as a change, except for fast marching with a surface or factors.
    const bool flat = !settings.geodesic && !settings.inputs.surface && !settings.hasFactors();
    const bool changed =
        run.improvementCount > 0 || importedCount > 0 || (request.isFirstRun && (isNetwork(settings) || flat));
    return {changed, run.valueWarning, tiles.takeChanges()};
}

}  // namespace vexa::fmm

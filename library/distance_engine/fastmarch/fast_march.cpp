#include "distance_engine/fastmarch/fast_march.h"

#include "distance_engine/fastmarch/factor_rule.h"
#include "distance_engine/fastmarch/flat_rule.h"
#include "distance_engine/fastmarch/triangle_rule.h"

#include <vector>

namespace vexa::fmm {

namespace {

// In runs after the first, only changed cells make offers. An offer that depends on two cells is made by the more
// expensive one, which may be unchanged. So the more expensive neighbours of each changed cell make their offers again,
// too.
class RepeatedCells {
public:
    explicit RepeatedCells(FmmRunState& run) : run_(run) {
        if (!run.changedCells) return;
        std::vector<CellIndex> seeds;
        for (; !run.queue.empty(); run.queue.pop()) seeds.push_back(run.queue.topCell());
        for (const CellIndex seed : seeds) {
            run.changedCells[seed] = 1;
            run.queue.push(run.tiles.cells[seed].value, seed);
        }
    }

    void repeatAround(const Taken& taken) {
        if (!run_.changedCells || !run_.changedCells[taken.cell]) return;
        run_.changedCells[taken.cell] = 0;
        for (const CellIndex step : run_.tiles.steps()) {
            const CellIndex neighbour = taken.cell + step;
            const Cell& cell = run_.tiles.cells[neighbour];
            if (cell.value >= taken.value && cell.value < notReached && !run_.changedCells[neighbour])
                run_.queue.push(cell.value, neighbour);
        }
    }

private:
    FmmRunState& run_;
};

// The fast marching loop. The rule makes the offers of each cell whose value has become final.
template<class Rule, class PlaceOf> void march(FmmRunState& run, Rule rule, PlaceOf placeOf) {
    Tiles& tiles = run.tiles;
    RepeatedCells echoes(run);
    bool valueWarning = false;
    while (rule.settle(run, valueWarning), run.PopCheapest()) {
        const Cell& cell = tiles.cells[run.cell];
        const Taken taken{run.cell, cell.value, cell.source, *tiles.sources[cell.source].characteristics};
        rule.offer(run, taken, placeOf, valueWarning);
        echoes.repeatAround(taken);
    }
    run.valueWarning = valueWarning;
}

}  // namespace

void propagateFastMarching(FmmRunState& run) {
    const DistanceSettings& settings = run.tiles.settings();
    run.tiles.order().choose([&](auto placeOf) {
        if (settings.hasFactors()) march(run, FactorRule(run.tiles), placeOf);
        else if (settings.geodesic || settings.inputs.surface) march(run, TriangleRule(run.tiles), placeOf);
        else march(run, FlatRule(run.tiles), placeOf);
    });
}

}  // namespace vexa::fmm

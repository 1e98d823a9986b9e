#pragma once
// The state of one run over one block, common to fast marching and network distance: the cells, the queue, and what is
// updated together with a value. Both run the same loop and differ only in the offers that a cell makes to those around
// it:
//
//     while (run.PopCheapest())
//         for each cell around run.cell: if an offer is better than its value, run.improve(...)

#include "distance_engine/frame/cell_queue.h"
#include "distance_engine/frame/cells.h"

#include <chrono>
#include <cmath>
#include <cstdint>

namespace vexa::fmm {

// Reports the run's progress to the host every few thousand steps. Where steps wait for scratch files, that would take
// minutes, so the clock counts, too.
class StepProgress {
public:
    // `total` is the expected number of steps, or 0 if unknown.
    StepProgress(Host& host, std::int64_t total) : host_(host), total_(total) {}
    void Step() {
        if (++count_ % clockInterval == 0 && (count_ % interval == 0 || Clock::now() - lastReport_ > longestSilence))
            report();
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::int64_t interval = 4096, clockInterval = 64;
    static constexpr std::chrono::milliseconds longestSilence{100};
    void report() {
        lastReport_ = Clock::now();
        host_.progress(total_ > 0 ? std::min(1.0, static_cast<double>(count_) / static_cast<double>(total_)) : -1);
    }
    Host& host_;
    std::int64_t total_, count_ = 0;
    Clock::time_point lastReport_ = Clock::now();
};

// How a value reached a cell. Each member belongs to an optional result, and is ignored if the run doesn't compute that.
struct Trace {
    float localDirection = 0;  // direction back to where the value came from, above 0 to 360
    std::uint8_t backLink = 0;
    double growth = 1;
};

class FmmRunState {
public:
    FmmRunState(Tiles& tiles, std::int64_t expectedSteps, std::int64_t destinations)
        : tiles(tiles), queue(tiles), destinationsLeft_(destinations), progress_(tiles.host(), expectedSteps) {}

    Tiles& tiles;
    CellQueue queue;      // contains the seeds at the beginning of a run
    CellIndex cell = -1;  // the cell that was taken last
    // Used in all runs of a block except the first one, as these only process changed cells: marks each changed cell
    // until it is taken.
    CellPlane<std::uint8_t> changedCells;
    // The number of improved values; a cell is counted each time. If it stays 0, the run reports that the block hasn't
    // changed.
    std::int64_t improvementCount = 0;
    // Set if costs weren't positive, or too small to distinguish a cell from the previous one.
    bool valueWarning = false;

    // The value of the next cell; infinite if none is waiting.
    double nextValue() {
        // Skips outdated entries: cells whose value has improved since, and cells that were pushed twice with the same
        // value.
        while (!queue.empty() && (tiles.cells[queue.topCell()].value != queue.topValue() || queue.topCell() == cell))
            queue.pop();
        return queue.empty() ? std::numeric_limits<double>::infinity() : queue.topValue();
    }

    // Takes the cheapest cell, whose value is final now. Returns false at the end of the run: when no cell is waiting,
    // or when the last destination is final. Cells beyond it keep provisional values then.
    bool PopCheapest() {
        if (nextValue(); queue.empty()) return false;
        const CellIndex top = queue.topCell();
        progress_.Step();
        if (destinationsLeft_ > 0 && tiles.destination[top] && --destinationsLeft_ == 0) return false;
        queue.pop();
        cell = top;
        return true;
    }

    // Assigns `target` a better value, which comes from the source of `from`. In a block that wraps around, the other
    // copies of the cell get the same value.
    void improve(CellIndex target, CellIndex from, double value, const Trace& trace) {
        write(target, from, value, trace);
        if (tiles.wraps()) tiles.forEachTwin(target, [&](CellIndex twin) { write(twin, from, value, trace); });
    }

private:
    void write(CellIndex target, CellIndex from, double value, const Trace& trace) {
        tiles.put(target, {value, tiles.cells[from].source, trace.backLink, trace.localDirection,
                           tiles.sourceLocation ? tiles.sourceLocation[from] : 0, trace.growth});
        if (changedCells) changedCells[target] = 1;
        queue.push(value, target);
        ++improvementCount;
    }

    std::int64_t destinationsLeft_;  // 0: the run is completed in any case
    StepProgress progress_;
};

// Results are stored in single precision, and each cell must remain more expensive there than the one from which it was
// reached. An offer that isn't is raised to the next higher number, with a warning.
inline double raisedAbove(double value, double offer, bool& raised) {
    if (!(static_cast<float>(value) >= static_cast<float>(offer))) return offer;
    raised = true;
    return std::nextafter(static_cast<float>(value), std::numeric_limits<float>::infinity());
}

}  // namespace vexa::fmm

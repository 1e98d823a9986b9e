#pragma once
// One run over one block, as both ways of spreading distance see it: the cells, those that wait, and what a better
// value brings with it. A run is this loop, whatever it offers to the cells around the one that it takes:
//
//     while (run.PopCheapest())
//         for each cell around run.cell: if an offer is better than its value, run.improve(...)

#include "distance_engine/frame/cell_queue.h"
#include "distance_engine/frame/cells.h"

#include <cmath>
#include <cstdint>

namespace vexa::fmm {

// Tells the host now and then how far the run is.
class StepProgress {
public:
    // `total` is the number of steps to come, or 0 when nobody knows.
    StepProgress(Host& host, std::int64_t total) : host_(host), total_(total) {}
    void Step() {
        if (++count_ % interval == 0) tell();
    }

private:
    static constexpr std::int64_t interval = 4096;
    void tell() const {
        host_.progress(total_ > 0 ? std::min(1.0, static_cast<double>(count_) / static_cast<double>(total_)) : -1);
    }
    Host& host_;
    std::int64_t total_, count_ = 0;
};

// How a value came to a cell, for the results that tell it. Planes that the run doesn't have are left alone.
struct Trace {
    float localDirection = 0;  // azimuth back to where the value came from, above 0 to 360
    std::uint8_t backLink = 0;
    double growth = 1;
};

class FmmRunState {
public:
    FmmRunState(Tiles& tiles, std::int64_t expectedSteps, std::int64_t destinations)
        : tiles(tiles), queue(tiles), destinationsLeft_(destinations), progress_(tiles.host(), expectedSteps) {}

    Tiles& tiles;
    CellQueue queue;      // holds the seeds when a run begins
    CellIndex cell = -1;  // the one that was taken last
    // Set for the runs after a block's first, which take only cells that changed: what changes is marked here until it
    // has been taken.
    CellPlane<std::uint8_t> changed;
    // Cells written, a cell counting as often as it was improved. A run that leaves it at 0 reports an unchanged block.
    std::int64_t stored = 0;
    // Costs were not positive, or too small to tell a cell from the one before it.
    bool valueWarning = false;

    // The value of the cell to be taken next; infinite when none waits.
    double nextValue() {
        // Out of date are cells improved since they were pushed, and those pushed twice with one value: they come
        // twice.
        while (!queue.empty() && (tiles.cells[queue.topCell()].value != queue.topValue() || queue.topCell() == cell))
            queue.pop();
        return queue.empty() ? std::numeric_limits<double>::infinity() : queue.topValue();
    }

    // Takes the cheapest cell: its value is final. False ends the run: nothing waits any more, or the last destination
    // has its final value, and cells behind it keep provisional ones.
    bool PopCheapest() {
        if (nextValue(); queue.empty()) return false;
        const CellIndex top = queue.topCell();
        progress_.Step();
        if (destinationsLeft_ > 0 && tiles.destination[top] && --destinationsLeft_ == 0) return false;
        queue.pop();
        cell = top;
        return true;
    }

    // Gives `target` a value that is better than its own, which it owes to the source of `from`. On a block that wraps
    // the other copies of the target get the same.
    void improve(CellIndex target, CellIndex from, double value, const Trace& trace) {
        write(target, from, value, trace);
        if (tiles.wraps())
            tiles.forEachTwin(target, [&](CellIndex twin) {
                tiles.LoadAround(twin, 0);  // reading its tile later would undo this
                write(twin, from, value, trace);
            });
    }

private:
    void write(CellIndex target, CellIndex from, double value, const Trace& trace) {
        Cell& cell = tiles.cells[target];
        cell.value = value;
        cell.source = tiles.cells[from].source;
        if (tiles.sourceLocation) tiles.sourceLocation[target] = tiles.sourceLocation[from];
        if (tiles.localDirection) tiles.localDirection[target] = trace.localDirection;
        if (tiles.backLink) tiles.backLink[target] = trace.backLink;
        if (tiles.growth) tiles.growth[target] = trace.growth;
        tiles.markChanged(target);
        if (changed) changed[target] = 1;
        queue.push(value, target);
        ++stored;
    }

    std::int64_t destinationsLeft_;  // 0: the run goes on to the end
    StepProgress progress_;
};

// Results are stored in single precision, and every cell must stay dearer there than the one it was reached from. An
// offer that does not is raised to the next number above, with a warning.
inline double raisedAbove(double value, double offer, bool& raised) {
    if (!(static_cast<float>(value) >= static_cast<float>(offer))) return offer;
    raised = true;
    return std::nextafter(static_cast<float>(value), std::numeric_limits<float>::infinity());
}

}  // namespace vexa::fmm

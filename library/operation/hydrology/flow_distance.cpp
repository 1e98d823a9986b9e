// The distance from each cell to the sink that it drains to, measured along the flow, horizontally or vertically. With
// divided flow, it is the minimum, maximum or mean over all paths.
#include "operation/distance/source_table.h"
#include "operation/framework/edge_cells.h"
#include "operation/framework/operation_object.h"
#include "operation/hydrology/flow_estimate.h"
#include "operation/hydrology/flow_field.h"
#include "platform/core/messages.h"

#include <deque>

namespace vexa {
namespace {

// Starts at the sinks, whose distance is known from the outset, and lets distances spread
// upstream. create marks the sinks and turns the flow into direction bits; relax works out a cell
// from the neighbours it drains to and, when its value changes, looks again at the cells that
// drain to it. A distance is thus one step plus the neighbour's own distance, and no path is
// followed as a whole.
class FlowDistance final : public StateOperation {
    enum class Statistic { least, greatest, mean };

    void bindInputs() override {
        withoutInput = E_INVALIDARG;
        sinks_ = &input("Sink", InputKind::places);
        surface_ = &input("Surface", InputKind::surface);
        directions_ = &input("Direction");
        choosePlaces(*sinks_, keepChosenBy(*sinks_, argument("QueryFilter")));
        defineFrom(*surface_);
        const std::string type = word("Type", {"VERTICAL", "HORIZONTAL"}),
                          statistic = word("StatisticsType", {"MINIMUM", "MAXIMUM", "WEIGHTED_MEAN"});
        vertical_ = type.empty() || equalNoCase(type, "VERTICAL");
        // An empty word selects the default, and what is neither MINIMUM nor WEIGHTED_MEAN is
        // taken as MAXIMUM.
        statistic_ = statistic.empty() || equalNoCase(statistic, "MINIMUM") ? Statistic::least
                     : equalNoCase(statistic, "WEIGHTED_MEAN")              ? Statistic::mean
                                                                            : Statistic::greatest;
        // 0 is a real distance, that of the sinks, so the lowest float marks cells without one.
        output("Distance", {.type = PT_F32, .noData = rangeOf(PT_F32).minimum});
    }
    void prepare(const BlockGrid& grid) override {
        StateOperation::prepare(grid);
        // Horizontal distances add up cell sizes, which are degrees in a geographic reference;
        // vertical ones depend on heights alone.
        if (!vertical_ && shape().reference.isGeographic()) warn(message::notProjected);
    }
    // Planes: distances, heights, the directions of each own cell's flow (a bit for each; 0 for sinks), and the flow
    // itself.
    std::vector<rstPixelType> layout() const override {
        // The other methods address planes by number, so this order is binding: the flow begins at
        // plane 3, as flowPlanes expects, and takes one plane or eight.
        std::vector<rstPixelType> planes{PT_F64, PT_F64, PT_U8};
        std::ranges::copy(FlowField::layout(*directions_), std::back_inserter(planes));
        return planes;
    }
    static std::span<OwnedPlane> flowPlanes(OperationBlock& block) { return std::span(block.planes).subspan(3); }

    void create(OperationBlock& block) override {
        readCells(*surface_, block.box, block.planes[1].plane());
        const OwnedPlane sinks = readCells(*sinks_, block.box);
        const BitMask &known = block.maskOf(0), &surface = block.maskOf(1);
        // Sinks only get their bit in the mask. Their distance is what the plane already holds,
        // which therefore has to be 0. Sinks without a height drop out, for horizontal distances
        // too.
        known.copy(0, sinks.plane().mask, 0, known.size());
        known.keepCommon(surface);

        FlowField::readPlanes(*this, *directions_, block.box, flowPlanes(block));
        const FlowField flow(*directions_, flowPlanes(block));
        uint8_t* const directions = block.cells<uint8_t>(2);
        block.forEachOwn([&](size_t i) {
            // Sinks get no direction bits even if water flows on from them, so that distanceOf
            // finds nothing for them and their 0 stays. Cells around the own ones keep 0 bits as
            // well: relax reads their distances but doesn't queue them.
            if (!surface.isValid(i) || !flow.mask().isValid(i) || sinks.plane().mask.isValid(i)) return;
            // Flow that is split between directions 0 and 3 gives 1 + 8 = 9.
            for (int k = 0; k < 8; ++k) directions[i] |= static_cast<uint8_t>((flow.share(i, k) != 0) << k);
        });
    }

    void relax(OperationBlock& block) override {
        const FlowField flow(*directions_, flowPlanes(block));
        double* const distances = block.cells<double>(0);
        const double* const heights = block.cells<double>(1);
        const uint8_t* const directions = block.cells<uint8_t>(2);
        const BitMask &knownDistances = block.maskOf(0), &surface = block.maskOf(1);
        std::array<double, 8> lengths;
        for (int k = 0; k < 8; ++k) lengths[size_t(k)] = stepLength(k, cellWidth(), cellHeight());

        // Combines the neighbours downstream whose distance is known so far; the result is
        // provisional while others are missing, and is worked out again when they change. For a
        // cell at height 50 that sends 0.75 to a neighbour at height 45 and distance 10, and 0.25
        // to one at height 48 and distance 20, the ways are 15 and 22, and their mean is 16.75.
        const auto distanceOf = [&](size_t i) -> std::optional<double> {
            double shortest = std::numeric_limits<double>::infinity(), longest = -shortest, sum = 0, whole = 0;
            for (int k = 0; k < 8; ++k) {
                // A negative step becomes a huge unsigned number, and the sum wraps around to the
                // right cell.
                const size_t n = i + size_t(block.step(k));
                if (!flowsTo(directions, i, k) || !surface.isValid(n) || !knownDistances.isValid(n)) continue;
                const double share = statistic_ == Statistic::mean ? flow.share(i, k) : 1;
                const double far = distances[n] + (vertical_ ? heights[i] - heights[n] : lengths[size_t(k)]);
                shortest = std::min(shortest, far);
                longest = std::max(longest, far);
                sum += far * share;
                whole += share;
            }
            // No neighbour downstream has a distance yet, or the cell has no flow. Dividing by the
            // sum of shares, not by 1, keeps the mean right while some neighbours are left out.
            if (whole == 0) return std::nullopt;
            return statistic_ == Statistic::least      ? shortest
                   : statistic_ == Statistic::greatest ? longest
                                                       : sum / whole;
        };
        // An exact comparison is enough, since the same inputs give the same result again. A
        // missing result isn't news, so a known distance is not withdrawn.
        const auto isNews = [&](size_t i, const std::optional<double>& distance) {
            return distance && !(knownDistances.isValid(i) && distances[i] == *distance);
        };

        std::vector<State> state(knownDistances.size());
        const auto changes = [&](size_t i) { return isNews(i, distanceOf(i)); };
        // cellsToUpdate marks its cells as queued in the state, which inOrderOfFlow and the loop
        // below then rely on.
        std::deque<size_t> queue =
            inOrderOfFlow(block, cellsToUpdate(block, directions, changes, state), directions, state);
        uint64_t looks = 0;
        // On a loop with a way out, the longest path grows with every round, so the loop below
        // needs a limit. For a million cells it is 1,001,000,000 looks; with a few million cells
        // the product would no longer fit into 32 bits.
        const uint64_t mostLooks = 1000 * uint64_t{knownDistances.size()} + 1000000;
        while (!queue.empty()) {
            const size_t i = queue.front();
            queue.pop_front();
            // Reset before the cell is worked out, so that a later change downstream can queue it
            // again.
            state[i] = State::idle;
            if (++looks % 1048576 == 0) stopIfCancelled();
            if (looks > mostLooks) fail(E_FAIL, "The flow goes round in circles: its distances have no end.");
            const std::optional<double> distance = distanceOf(i);
            // Nothing changes for the cells upstream either, so the spreading stops here.
            if (!isNews(i, distance)) continue;
            distances[i] = *distance;
            knownDistances.set(i);
            for (int k = 0; k < 8; ++k) {
                const size_t n = i + size_t(block.step(k));
                // A neighbour flows here if its bit for the opposite direction is set. One that is
                // queued already will read the new distance when its turn comes.
                if (state[n] != State::idle || !flowsTo(directions, n, fmm::opposite(k))) continue;
                state[n] = State::queued;
                queue.push_back(n);
            }
        }
    }

    enum class State : uint8_t { idle, queued };

    // Whether some of a cell's flow goes to its neighbour k.
    static bool flowsTo(const uint8_t* directions, size_t i, int k) { return (directions[i] >> k & 1) != 0; }

    // The cells of which one downstream has changed, in rising order: all cells with flow at first, later those
    // upstream of edge cells with new values.
    static std::vector<size_t> cellsToUpdate(const OperationBlock& block, const uint8_t* directions, auto&& changes,
                                             std::vector<State>& state) {
        std::vector<size_t> cells;
        const auto list = [&](size_t i) {
            // The exchange lists a cell once, however many ways lead to it.
            if (std::exchange(state[i], State::queued) == State::idle) cells.push_back(i);
        };
        if (block.isFirstRun) {
            block.forEachOwn([&](size_t i) {
                if (directions[i] != 0) list(i);
            });
            return cells;
        }
        EdgeCells<char>::forEach(block.ownCells, [&](int32_t column, int32_t row) {
            const size_t i = block.indexOf(column, row);
            if (changes(i)) list(i);
        });
        // Goes by index because list appends to the same vector, which may move its contents. The
        // cells added are visited in turn, until nothing further upstream is left.
        for (size_t next = 0; next < cells.size(); ++next)
            for (int k = 0; k < 8; ++k)
                if (const size_t n = cells[next] + size_t(block.step(k)); flowsTo(directions, n, fmm::opposite(k)))
                    list(n);
        std::ranges::sort(cells);
        return cells;
    }

    // Puts each cell after those downstream of it. Cells on loops come last.
    static std::deque<size_t> inOrderOfFlow(const OperationBlock& block, const std::vector<size_t>& cells,
                                            const uint8_t* directions, const std::vector<State>& state) {
        // Can't be mistaken for a count, as a cell has at most 8 neighbours ahead.
        constexpr uint8_t doneMark = 255;
        std::deque<size_t> queue;
        std::vector<uint8_t> cellsAhead(state.size());
        const auto enqueue = [&](size_t i) {
            cellsAhead[i] = doneMark;
            queue.push_back(i);
        };
        // Counts only neighbours that wait for an update themselves; the distances of others
        // already stand.
        for (const size_t i : cells)
            for (int k = 0; k < 8; ++k)
                cellsAhead[i] += state[i + size_t(block.step(k))] == State::queued && flowsTo(directions, i, k);
        for (const size_t i : cells)
            if (cellsAhead[i] == 0) enqueue(i);
        // The queue grows while it is read. If A flows to B and B to a sink, the counts are 1 and
        // 0: B is queued first, and passing it brings A down to 0. Without loops, relax then needs
        // just one look at each cell.
        for (size_t next = 0; next < queue.size(); ++next)
            for (int k = 0; k < 8; ++k) {
                const size_t n = queue[next] + size_t(block.step(k));
                if (state[n] == State::queued && cellsAhead[n] != doneMark &&
                    flowsTo(directions, n, fmm::opposite(k)) && --cellsAhead[n] == 0)
                    enqueue(n);
            }
        // Counts that never reached 0 belong to cells on loops or upstream of them. They have to
        // be queued all the same, and relax repeats them until they settle.
        for (const size_t i : cells)
            if (cellsAhead[i] != doneMark) enqueue(i);
        return queue;
    }

    void writeResults(const OperationBlock& block) override { write("Distance", block, block.planes[0].plane()); }

    // Set by bindInputs and only read afterwards, in create and relax for the directions.
    const OperationInput *sinks_ = nullptr, *surface_ = nullptr, *directions_ = nullptr;
    bool vertical_ = true;
    Statistic statistic_ = Statistic::least;
};

struct FlowDistanceOperation final : OperationObject<FlowDistanceOperation, FlowDistance> {
    static constexpr Guid clsid = classes::FlowDistanceOperation;
    static constexpr auto className = "FlowDistanceOperation";
    static constexpr auto purpose = "measures how far water flows until it reaches a stream";
    static constexpr auto usage = "Sink Surface Direction [Type StatisticsType QueryFilter] -> Distance";
    static constexpr auto details =
        "  Sink                    all its cells with data are sinks, also a background of 0\n"
        "  Type=HORIZONTAL         the length of the path; by default VERTICAL, how far it descends\n"
        "  StatisticsType=MAXIMUM  or WEIGHTED_MEAN of all paths, where flow is split; by default MINIMUM\n"
        "  QueryFilter=\"Value > 0\" the sinks that count, by their values or other fields of their table\n";
};
REGISTER_CLASS(FlowDistanceOperation);

}  // namespace
}  // namespace vexa

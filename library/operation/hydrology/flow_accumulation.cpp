// Flow accumulation: the summed weight of all cells that drain into each cell.
//
// If every cell has a single flow direction (D8), a block first sums up its inner flow, and records for each inflow at
// its edge where it leaves the block again. That determines the inflow of all blocks, and each block then sums up
// again. With divided flow, blocks exchange their sums until nothing changes, and only update the cells downstream of a
// change. Cells on a loop don't contribute to each other.
#include "operation/framework/edge_cells.h"
#include "operation/framework/operation_object.h"
#include "operation/hydrology/flow_field.h"
#include "platform/com/numbers.h"

namespace vexa {
namespace {

class FlowAccumulation final : public StateOperation {
    void bindInputs() override {
        directions_ = &input("Direction");
        weights_ = optionalInput("Raster", InputKind::amounts);
        if (weights_ && !isReal(weights_->info().type)) fail(E_NOTIMPL, "The weights aren't real numbers.");
        defineFrom(*directions_);
        oneWay_ = FlowField::kindOf(*directions_) == FlowField::codes;
        sharedPlaneCount = oneWay_ ? 0 : 1;
        const auto type = argument<rstPixelType>("PIXELTYPE", PT_F64);
        if (type != PT_S32 && type != PT_F32 && type != PT_F64)
            fail(E_NOTIMPL, "The pixel type can't hold accumulations: 32-bit integers and floating-point numbers do.");
        OperationOutput sums{.type = type, .noData = type == PT_S32 ? -1.0 : rangeOf(PT_F32).minimum};
        if (isInteger(directions_->info().type)) sums.histogram = IntegerBins();
        output("Accumulation", sums);
    }
    std::vector<rstPixelType> layout() const override {
        if (oneWay_) return {};
        std::vector<rstPixelType> planes{PT_F64, PT_U8};
        std::ranges::copy(FlowField::layout(*directions_), std::back_inserter(planes));
        if (weights_) planes.push_back(PT_F64);
        return planes;
    }
    void prepare(const BlockGrid& grid) override {
        StateOperation::prepare(grid);
        edges_ = std::make_unique<EdgeCells<Edge>>(grid);
    }

    // The contribution of each cell itself; 0 where the weight raster has no positive value.
    std::vector<double> weightsOf(const Box& box) const {
        std::vector<double> weights(static_cast<size_t>(box.cells()), weights_ ? 0.0 : 1.0);
        if (!weights_) return weights;
        const OwnedPlane plane = readCells(*weights_, box);
        plane.plane().mask.forEachRun(true, 0, weights.size(), [&](size_t first, size_t last) {
            for (size_t i = first; i < last; ++i) {
                const double weight = static_cast<const double*>(plane.plane().pixels)[i];
                if (weight > 0) weights[i] = weight;
            }
        });
        return weights;
    }

    // Single flow directions

    struct Edge {
        double out = 0;       // outflow of the cell, without inflow from other blocks
        double inflow = 0;    // inflow from other blocks
        int32_t leaves = -1;  // column and row where inflow at this cell leaves the block again
        int32_t leavesRow = -1;
        int8_t direction = -1;       // flow direction, if it leads into another block
        bool onLoop = false;         // the flow returns through other blocks
        int32_t unknownInflows = 0;  // number of inflows that are still unknown
    };

    // The cells of a block, with the flow inside of it.
    struct BlockFlow {
        BlockFlow(const FlowAccumulation& operation, const Box& ownCells)
            : ownCells(ownCells),
              plane(d8::readCodes(operation, *operation.directions_, ownCells)),
              weights(operation.weightsOf(ownCells)),
              sums(weights.size()) {}

        int direction(size_t i) const {
            return mask().isValid(i) ? d8::directionOf(static_cast<const uint8_t*>(plane.plane().pixels)[i]) : -1;
        }
        const BitMask& mask() const { return plane.plane().mask; }
        // The next cell downstream; `none` if the flow leaves the block or ends.
        static constexpr size_t none = ~size_t{0};
        size_t nextCell(size_t i) const {
            const int k = direction(i);
            if (k < 0) return none;
            const auto width = static_cast<size_t>(ownCells.width);
            const int32_t column = static_cast<int32_t>(i % width) + fmm::columnStep[static_cast<size_t>(k)],
                          row = static_cast<int32_t>(i / width) + fmm::rowStep[static_cast<size_t>(k)];
            if (column < 0 || row < 0 || column >= ownCells.width || row >= ownCells.height) return none;
            const size_t n = static_cast<size_t>(row) * width + static_cast<size_t>(column);
            return mask().isValid(n) ? n : none;
        }
        // Sums up the flow from upstream to downstream. Cells marked in `isCut` pass nothing on within the block.
        void addUp(const std::vector<bool>& isCut = {}) {
            std::vector<uint8_t> openInflows(sums.size());
            for (size_t i = 0; i < sums.size(); ++i)
                if (const size_t n = nextCell(i); n != none && (isCut.empty() || !isCut[i])) ++openInflows[n];
            constexpr uint8_t doneMark = 255;
            for (size_t start = 0; start < sums.size(); ++start)
                for (size_t i = start; openInflows[i] == 0;) {
                    openInflows[i] = doneMark;
                    const size_t n = nextCell(i);
                    if (n == none || (!isCut.empty() && isCut[i])) break;
                    sums[n] += weights[i] + sums[i];
                    --openInflows[n];
                    i = n;
                }
            onLoop.resize(sums.size());
            for (size_t i = 0; i < sums.size(); ++i) onLoop[i] = openInflows[i] != doneMark;
        }

        Box ownCells;
        OwnedPlane plane;
        std::vector<double> weights, sums;
        std::vector<bool> onLoop;
    };

    void create(OperationBlock& block) override {
        if (!oneWay_) return SplitFlow(*this, block).create(*this);
        const Box& ownCells = block.ownCells;
        BlockFlow flow(*this, ownCells);
        flow.addUp();
        const auto width = static_cast<size_t>(ownCells.width);
        const auto leaves = [&](int k, const fmm::Position& at) {
            return k >= 0 &&
                   !ownCells.contains(at.column + fmm::columnStep[size_t(k)], at.row + fmm::rowStep[size_t(k)]);
        };
        edges_->fill(block.index, [&](int32_t column, int32_t row) {
            Edge edge;
            size_t i = static_cast<size_t>(ownCells.at(column, row));
            if (!flow.mask().isValid(i)) return edge;
            edge.out = flow.weights[i] + flow.sums[i];
            const int k = flow.direction(i);
            if (leaves(k, {column, row})) edge.direction = static_cast<int8_t>(k);
            while (!flow.onLoop[i]) {
                const size_t n = flow.nextCell(i);
                if (n != BlockFlow::none) {
                    i = n;
                    continue;
                }
                const fmm::Position last{ownCells.column + static_cast<int32_t>(i % width),
                                         ownCells.row + static_cast<int32_t>(i / width)};
                if (leaves(flow.direction(i), last)) {
                    edge.leaves = last.column;
                    edge.leavesRow = last.row;
                }
                break;
            }
            return edge;
        });
    }

    bool nextStage() override {
        if (!oneWay_) return false;
        const auto target = [&](int32_t column, int32_t row, const Edge& edge) -> std::optional<fmm::Position> {
            if (edge.direction < 0) return std::nullopt;
            const fmm::Position to{column + fmm::columnStep[size_t(edge.direction)],
                                   row + fmm::rowStep[size_t(edge.direction)]};
            return blocks().area.contains(to.column, to.row) ? std::optional(to) : std::nullopt;
        };
        const auto forAll = [&](auto&& work) {
            for (int32_t block = 0; block < blocks().count(); ++block)
                EdgeCells<Edge>::forEach(blocks().block(block), work);
        };
        // Follows the flow into cell `to` through its block. Returns the edge cell where it leaves the block again;
        // null when it ends there.
        const auto leaves = [&](const fmm::Position& to) -> Edge* {
            const Edge& inflowEdge = edges_->cellAt(to.column, to.row);
            return inflowEdge.leaves < 0 ? nullptr : &edges_->cellAt(inflowEdge.leaves, inflowEdge.leavesRow);
        };
        forAll([&](int32_t column, int32_t row) {
            if (const auto to = target(column, row, edges_->cellAt(column, row)))
                if (Edge* const out = leaves(*to)) ++out->unknownInflows;
        });
        forAll([&](int32_t column, int32_t row) {
            fmm::Position position{column, row};
            while (edges_->cellAt(position.column, position.row).unknownInflows == 0) {
                Edge& edge = edges_->cellAt(position.column, position.row);
                edge.unknownInflows = -1;
                const auto to = target(position.column, position.row, edge);
                if (!to) break;
                Edge& targetEdge = edges_->cellAt(to->column, to->row);
                targetEdge.inflow += edge.out;
                Edge* const out = leaves(*to);
                if (!out) break;
                out->out += edge.out;
                --out->unknownInflows;
                position = {targetEdge.leaves, targetEdge.leavesRow};
            }
        });
        forAll([&](int32_t column, int32_t row) {
            const Edge& edge = edges_->cellAt(column, row);
            if (edge.unknownInflows <= 0) return;
            if (const auto to = target(column, row, edge)) edges_->cellAt(to->column, to->row).onLoop = true;
        });
        return false;
    }

    void writeResults(const OperationBlock& block) override {
        if (!oneWay_) return put(block.ownCells, block.box, block.planes[0].plane());
        BlockFlow flow(*this, block.ownCells);
        std::vector<bool> isCut;
        EdgeCells<Edge>::forEach(block.ownCells, [&](int32_t column, int32_t row) {
            const Edge& edge = edges_->cellAt(column, row);
            size_t i = static_cast<size_t>(block.ownCells.at(column, row));
            flow.sums[i] += edge.inflow;
            if (!edge.onLoop) return;
            isCut.resize(flow.sums.size());
            for (; i != BlockFlow::none && !isCut[i]; i = flow.nextCell(i)) isCut[i] = true;
        });
        flow.addUp(isCut);
        const OwnedPlane result(block.ownCells.width, block.ownCells.height, PT_F64);
        std::ranges::copy(flow.sums, static_cast<double*>(result.plane().pixels));
        result.plane().mask.copy(0, flow.mask(), 0, flow.sums.size());
        put(block.ownCells, block.ownCells, result.plane());
    }
    // For integer results, fractions are truncated, because writing would round them.
    void put(const Box& ownCells, const Box& box, const Plane& sums) {
        if (argument<rstPixelType>("PIXELTYPE", PT_F64) == PT_S32)
            sums.as<double>().forEachValid([](double& sum) {
                sum = std::trunc(sum);
                if (sum > INT32_MAX)
                    fail(E_OUTPUT_RASTER, "An accumulation of " + numberText(sum) +
                                              " doesn't fit into 32-bit whole numbers; PIXELTYPE=10 holds it.");
            });
        Operation::write("Accumulation", ownCells, box, sums);
    }

    // Divided flow

    // The planes of a block: the sums, the neighbours that contribute to each of its own cells (a bit for each
    // direction), the flow, and the weights.
    struct SplitFlow {
        SplitFlow(const FlowAccumulation& operation, OperationBlock& block)
            : block(block),
              sums(block.cells<double>(0)),
              givers(block.cells<uint8_t>(1)),
              flowPlanes(std::span(block.planes).subspan(2, FlowField::layout(*operation.directions_).size())),
              flow(*operation.directions_, flowPlanes),
              weights(operation.weights_ ? block.cells<double>(2 + flowPlanes.size()) : nullptr) {}

        void create(const FlowAccumulation& operation) {
            FlowField::readPlanes(operation, *operation.directions_, block.box, flowPlanes);
            block.maskOf(0).copy(0, flow.mask(), 0, flow.mask().size());
            if (weights) std::ranges::copy(operation.weightsOf(block.box), weights);
            // Two cells that flow into each other don't contribute to each other.
            block.forEachOwn([&](size_t i) {
                if (!flow.mask().isValid(i)) return;
                for (int k = 0; k < 8; ++k)
                    if (flow.share(i + size_t(block.step(k)), fmm::opposite(k)) > 0 && flow.share(i, k) == 0)
                        givers[i] |= static_cast<uint8_t>(1 << k);
            });
        }

        double sumOf(size_t i) const {
            double sum = 0;
            for (unsigned left = givers[i]; left != 0; left &= left - 1) {
                const int k = std::countr_zero(left);
                const size_t n = i + size_t(block.step(k));
                sum += ((weights ? weights[n] : 1) + sums[n]) * flow.share(n, fmm::opposite(k));
            }
            return sum;
        }
        // Calls work(cell) for each of the block's own cells that receives flow from this one.
        template<class Work> void forEachTaker(size_t i, Work&& work) const {
            for (int k = 0; k < 8; ++k) {
                const size_t n = i + size_t(block.step(k));
                if (givers[n] >> fmm::opposite(k) & 1) work(n);
            }
        }

        OperationBlock& block;
        double* const sums;
        uint8_t* const givers;
        const std::span<OwnedPlane> flowPlanes;
        const FlowField flow;
        double* const weights;  // null: all weights are 1
    };

    void relax(OperationBlock& block) override {
        if (oneWay_) return;
        const SplitFlow split(*this, block);
        // For each cell to update: `listedMark`, plus the number of contributing cells that must be updated first.
        constexpr uint8_t listedMark = 16;
        std::vector<uint8_t> openContributors(split.flow.mask().size());
        std::vector<size_t> cells;
        const auto list = [&](size_t i) {
            if (openContributors[i] != 0) return;
            openContributors[i] = listedMark;
            cells.push_back(i);
        };
        if (block.isFirstRun) {
            block.forEachOwn([&](size_t i) {
                if (split.flow.mask().isValid(i)) list(i);
            });
        } else {
            EdgeCells<Edge>::forEach(block.ownCells, [&](int32_t column, int32_t row) {
                const size_t i = block.indexOf(column, row);
                if (split.sumOf(i) != split.sums[i]) list(i);
            });
        }
        for (size_t next = 0; next < cells.size(); ++next)
            split.forEachTaker(cells[next], [&](size_t taker) {
                list(taker);
                ++openContributors[taker];
            });

        std::vector<size_t> readyCells;
        for (const size_t i : cells)
            if (openContributors[i] == listedMark) readyCells.push_back(i);
        while (!readyCells.empty()) {
            const size_t i = readyCells.back();
            readyCells.pop_back();
            split.sums[i] = split.sumOf(i);
            openContributors[i] = 0;
            split.forEachTaker(i, [&](size_t taker) {
                if (--openContributors[taker] == listedMark) readyCells.push_back(taker);
            });
        }
        if (!block.isFirstRun) return;
        // Cells that are still waiting lie on a loop or downstream of one.
        std::erase_if(cells, [&](size_t i) { return openContributors[i] == 0; });
        for (const size_t i : cells)
            for (int k = 0; k < 8; ++k)
                if (openContributors[i + size_t(block.step(k))] != 0)
                    split.givers[i] &= static_cast<uint8_t>(~(1 << k));
        for (const size_t i : cells) split.sums[i] = split.sumOf(i);
    }

    const OperationInput *directions_ = nullptr, *weights_ = nullptr;
    bool oneWay_ = true;
    std::unique_ptr<EdgeCells<Edge>> edges_;
};

struct FlowAccumulationOperation final : OperationObject<FlowAccumulationOperation, FlowAccumulation> {
    static constexpr Guid clsid = classes::FlowAccumulationOperation;
    static constexpr auto className = "FlowAccumulationOperation";
    static constexpr auto purpose = "counts the cells that drain through each cell";
    static constexpr auto usage = "Direction [Raster PIXELTYPE] -> Accumulation";
    static constexpr auto details =
        "  Direction               also \"Dinfinity\" or \"Partition\" of FlowDirection, where flow is split\n"
        "  Raster                  the weight of each cell; by default 1\n"
        "  PIXELTYPE=9             of the result: 8 whole numbers, 9 or 10 (default) floats of 32 or 64 bits\n";
};
REGISTER_CLASS(FlowAccumulationOperation);

}  // namespace
}  // namespace vexa

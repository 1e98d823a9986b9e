// Finds the depressions of a surface, with their size, their depth, and the place to which their water would continue.
// Depressions that are too shallow, too small or too far from a road are filtered out.
//
// The stages: flood the surface; mark the cells below water and remove thin marks; join marked cells that share a side
// into depressions, numbered from 0 by their first cell, row by row; measure each depression; then find the nearest
// road, the nearest cell below its bottom, and the nearest other depression.
#include "operation/framework/mapped_cells.h"
#include "operation/framework/operation_object.h"
#include "operation/generalization/zone_smoothing.h"
#include "operation/hydrology/depressions/nearest_outside.h"
#include "operation/hydrology/depressions/outputs.h"
#include "operation/hydrology/disjoint_sets.h"
#include "operation/hydrology/flooded_surface.h"
#include "platform/core/messages.h"

#include <cmath>

namespace vexa {
namespace {

constexpr double unlimited = Depression::unknown;

// Numbers of the progress messages.
enum : int32_t {
    findingDepressions = 691,
    findingRoads = 753,
    cleaningBoundaries,
    numberingDepressions,
    measuringDepressions,
    findingDownstreamPoints,
    findingClosestDepressions = 759
};

class LocateDepressions final : public FloodedSurface {
    enum class Stage { flood, mark, gather, number, measure, roads, descend, relate };
    static constexpr size_t mark = bottoms;  // reuses the plane after the flood; neighbours receive it

public:
    LocateDepressions() { margin = 4; }

private:
    void bindInputs() override {
        withoutResult = E_OUTPUT_RASTER;
        bindSurface(InputKind::amounts);
        shared = 1;
        roads_ = optionalInput("Roads", InputKind::places);
        defineFrom(*surface_);
        const auto limit = [&](const char* name) {
            const double given = argument(name, unlimited);
            return given < 0 ? unlimited : given;
        };
        depth_ = argument("MinDepth", 0.0);
        area_ = argument("MinArea", 0.0);
        heightUnit_ = argument("ZUnit", 1.0);
        fromRoads_ = limit("MaxRoadDistance");
        if (!roads_) fromRoads_ = unlimited;
        toConnection_ = limit("MaxConnectionDistance");
        if (!(heightUnit_ > 0)) fail(E_INVALIDARG, "\"ZUnit\" has to be above 0.");
        const SpatialReference& reference = shape().reference;
        double unit = reference.unitFactor();
        if (reference.isGeographic()) {  // mean of both directions at the centre of the raster
            const double latitude = shape().grid.extent().centre().y * unit;
            unit *= reference.semiMajorAxis() * (1 + std::cos(latitude)) / 2;
        }
        cell_ = unit * (cellWidth() + cellHeight()) / 2;
        tables_ = {{argument("Depressions"), "Depressions"}, {argument("ConnectionPoints"), "ConnectionPoints"}};
        if (tables_.depressions.path.empty())
            fail(E_INVALIDARG, "The operation needs \"Depressions\", the path of a table.");
        tables_.check();
        output("Fill", {.type = PT_S32, .noData = rangeOf(PT_S32).least, .histogram = IntegerBins()});
    }

    void prepare(const BlockGrid& grid) override {
        FloodedSurface::prepare(grid);
        tables_.tryOut();  // fail early if they can't be written
        go(Stage::flood);
        ids_ = std::make_unique<MappedCells>(grid.area);
        pieces_.assign(static_cast<size_t>(grid.count()), {});
        found_.clear();
        parts_.clear();
        tiles_ = {grid.area, 256, 256};
        lowest_.assign(static_cast<size_t>(tiles_.count()), std::numeric_limits<double>::infinity());
        hasRoad_.assign(lowest_.size(), false);
    }

    void relax(OperationBlock& block) override {
        if (stage_ == Stage::flood) return FloodedSurface::relax(block);
        if (!block.first) return;
        switch (stage_) {
            case Stage::mark: return markCells(block);
            case Stage::gather: return gather(block);
            case Stage::number: return number(block);
            case Stage::measure: return measure(block);
            default: return connect(block);
        }
    }

    bool nextStage() override {
        switch (stage_) {
            case Stage::flood: FloodedSurface::nextStage(); return go(Stage::mark);
            case Stage::mark: return go(Stage::gather);
            case Stage::gather: join(); return go(Stage::number);
            case Stage::number: return go(Stage::measure);
            case Stage::measure:
                mergeParts();
                if (roads_) return go(Stage::roads);
                filter();
                return go(Stage::descend);
            case Stage::roads: filter(); return go(Stage::descend);
            case Stage::descend: filterUnconnected(); return go(Stage::relate);
            case Stage::relate: break;
        }
        return false;
    }
    bool go(Stage stage) {
        const int32_t before = std::exchange(text_, textOf(stage));
        stage_ = stage;
        if (text_ != before || stage == Stage::flood) addNotice(text_, {});
        return true;
    }
    static int32_t textOf(Stage stage) {
        switch (stage) {
            case Stage::flood: return findingDepressions;
            case Stage::mark: return cleaningBoundaries;
            case Stage::gather:
            case Stage::number: return numberingDepressions;
            case Stage::measure: return measuringDepressions;
            case Stage::roads: return findingRoads;
            case Stage::descend: return findingDownstreamPoints;
            default: return findingClosestDepressions;
        }
    }
    int32_t stages() const override { return roads_ ? 8 : 7; }
    std::string stageText() const override { return messageText(text_); }

    double heightAt(const OperationBlock& block, size_t i) const {
        return wide_ ? block.cells<double>(heights)[i] : static_cast<double>(block.cells<float>(heights)[i]);
    }

    void markCells(OperationBlock& block) {
        findLevels(block);
        const BitMask& valid = block.valid(heights);
        const double least = 0.05 / heightUnit_;
        const auto marks = [&](auto* mark, const auto* level, const auto* height) {
            block.forEachOwn([&](size_t i) {
                const bool deep =
                    valid.isValid(i) && static_cast<double>(level[i]) - static_cast<double>(height[i]) > least;
                mark[i] = deep ? 1 : 0;
            });
        };
        if (wide_) marks(block.cells<double>(mark), block.cells<double>(levels), block.cells<double>(heights));
        else marks(block.cells<float>(mark), block.cells<float>(levels), block.cells<float>(heights));

        // For the searches later: the lowest height in each tile, and whether it contains a road.
        const OwnedPlane roads(block.own.width, block.own.height, PT_U8);
        if (roads_) read(*roads_, block.own, roads.plane());
        std::vector<std::pair<double, bool>> seen(size_t(tiles_.count()),
                                                  {std::numeric_limits<double>::infinity(), false});
        for (int32_t row = block.own.row; row < block.own.endRow(); ++row)
            for (int32_t column = block.own.column; column < block.own.endColumn(); ++column) {
                auto& [low, road] = seen[size_t(tiles_.blockOf(column, row))];
                const size_t i = block.at(column, row);
                if (valid.isValid(i)) low = std::min(low, heightAt(block, i));
                road = road || (roads_ && roads.plane().valid.isValid(size_t(block.own.at(column, row))));
            }
        const std::lock_guard lock(mutex_);
        tiles_.forEachIn(block.own, [&](int32_t tile) {
            lowest_[size_t(tile)] = std::min(lowest_[size_t(tile)], seen[size_t(tile)].first);
            hasRoad_[size_t(tile)] = hasRoad_[size_t(tile)] || seen[size_t(tile)].second;
        });
    }

    // Smooths the marks, and labels the connected areas within the block, counted from 1.
    void gather(OperationBlock& block) {
        const BitMask& valid = block.valid(heights);
        Zones marks{block.box, blocks().area, std::vector<double>(valid.size()), std::vector<uint8_t>(valid.size())};
        for (size_t i = 0; i < valid.size(); ++i) {
            marks.valid[i] = valid.isValid(i);
            marks.values[i] = wide_ ? block.cells<double>(mark)[i] : static_cast<double>(block.cells<float>(mark)[i]);
        }
        marks.growAndShrinkBack();
        marks.shrinkAndGrowBack();

        DisjointSets sets(1);
        const Box& own = block.own;
        for (int32_t row = own.row; row < own.endRow(); ++row)
            for (int32_t column = own.column; column < own.endColumn(); ++column) {
                const size_t i = block.at(column, row);
                if (!marks.valid[i] || marks.values[i] == 0 || !valid.isValid(i)) continue;
                const int32_t left = column > own.column ? ids_->at(column - 1, row) : 0,
                              up = row > own.row ? ids_->at(column, row - 1) : 0;
                if (left && up) sets.join(left, up);
                ids_->at(column, row) = left ? left : up ? up : sets.add();
            }
        std::vector<int32_t> numbers(sets.size());
        auto& firstCells = pieces_[size_t(block.index)];
        for (int32_t row = own.row; row < own.endRow(); ++row)
            for (int32_t column = own.column; column < own.endColumn(); ++column) {
                int32_t& id = ids_->at(column, row);
                if (!id) continue;
                int32_t& number = numbers[size_t(sets.find(id))];
                if (!number) {
                    firstCells.push_back(int64_t{row} * shape().grid.columns + column);
                    number = int32_t(firstCells.size());
                }
                id = number;
            }
    }

    // Joins the areas that continue across block edges, and assigns each to a depression.
    void join() {
        int32_t count = 0;
        firstPiece_.clear();
        for (const auto& pieces : pieces_) {
            firstPiece_.push_back(count);
            count += int32_t(pieces.size());
        }
        DisjointSets sets{size_t(count)};
        const Box& area = blocks().area;
        const auto pieceAt = [&](int32_t column, int32_t row) {
            const int32_t id = ids_->at(column, row);
            return id ? firstPiece_[size_t(blocks().blockOf(column, row))] + id - 1 : -1;
        };
        const auto touch = [&](int32_t a, int32_t b) {
            if (a >= 0 && b >= 0) sets.join(a, b);
        };
        for (int32_t row = area.row + blocks().blockHeight; row < area.endRow(); row += blocks().blockHeight)
            for (int32_t column = area.column; column < area.endColumn(); ++column)
                touch(pieceAt(column, row - 1), pieceAt(column, row));
        for (int32_t column = area.column + blocks().blockWidth; column < area.endColumn();
             column += blocks().blockWidth)
            for (int32_t row = area.row; row < area.endRow(); ++row)
                touch(pieceAt(column - 1, row), pieceAt(column, row));

        std::vector<int64_t> first(size_t(count), std::numeric_limits<int64_t>::max());
        int32_t piece = 0;
        for (auto& pieces : pieces_)
            for (const int64_t cell : std::exchange(pieces, {})) {
                int64_t& least = first[size_t(sets.find(piece++))];
                least = std::min(least, cell);
            }
        std::vector<int32_t> order;
        for (int32_t i = 0; i < count; ++i)
            if (sets.find(i) == i) order.push_back(i);
        std::ranges::sort(order, {}, [&](int32_t i) { return first[size_t(i)]; });
        depressionOf_.assign(size_t(count), 0);
        for (size_t i = 0; i < order.size(); ++i) depressionOf_[size_t(order[i])] = int32_t(i);
        for (int32_t i = 0; i < count; ++i) depressionOf_[size_t(i)] = depressionOf_[size_t(sets.find(i))];
        found_.assign(order.size(), {});
    }

    // Replaces the area labels in the cells by depression numbers, counted from 1.
    void number(OperationBlock& block) {
        const int32_t first = firstPiece_[size_t(block.index)];
        for (int32_t row = block.own.row; row < block.own.endRow(); ++row)
            for (int32_t column = block.own.column; column < block.own.endColumn(); ++column)
                if (int32_t& id = ids_->at(column, row)) id = depressionOf_[size_t(first + id - 1)] + 1;
    }

    void measure(OperationBlock& block) {
        std::map<int32_t, Depression> found;
        const BitMask& valid = block.valid(heights);
        block.forEachOwn([&, width = size_t(block.box.width)](size_t i) {
            const int32_t column = block.box.column + int32_t(i % width), row = block.box.row + int32_t(i / width);
            const int32_t id = ids_->at(column, row);
            if (!id) return;
            Depression cell;
            cell.count = 1;
            cell.sum = cell.least = cell.greatest = heightAt(block, i) * heightUnit_;
            cell.box = {column, row, 1, 1};
            cell.lowest = {column, row};
            for (int k = 0; k < 8; ++k) {
                const size_t n = i + size_t(block.step(k));
                if (valid.isValid(n) &&
                    ids_->get(column + fmm::columnStep[size_t(k)], row + fmm::rowStep[size_t(k)]) != id)
                    cell.rim = std::min(cell.rim, heightAt(block, n) * heightUnit_);
            }
            found[id - 1].add(cell);
        });
        const std::lock_guard lock(mutex_);
        for (const auto& [id, part] : found) parts_[{id, block.index}] = part;
    }

    void filter() {
        size_t left = 0;
        for (Depression& one : found_) {
            const double depth = one.rim == unlimited ? unlimited : std::max(one.rim, one.greatest) - one.least;
            one.counts = depth >= depth_ && static_cast<double>(one.count) * cell_ * cell_ >= area_ &&
                         !(one.toRoad > fromRoads_);
            left += one.counts;
        }
        if (found_.empty()) return warn(message::noDepressionsFound);
        addNotice(message::depressionsFound, {std::to_string(found_.size())});
        if (left == 0) return warn(message::noDepressionsLeft);
        std::vector<int32_t> limits;  // message numbers of the limits in use
        if (depth_ > 0) limits.push_back(message::minimumDepth);
        if (area_ > 0) limits.push_back(message::minimumArea);
        if (fromRoads_ != unlimited) limits.push_back(message::maximumRoadDistance);
        std::string names;
        for (size_t i = 0; i < limits.size(); ++i) {
            if (i > 0) names += messageText(i + 1 < limits.size() ? message::commaBetween : message::andBetween);
            names += messageText(limits[i]);
        }
        if (!limits.empty()) addNotice(message::depressionsLeft, {names, std::to_string(left)});
        else if (toConnection_ == unlimited) addNotice(message::noConstraints, {});
    }
    void filterUnconnected() {
        const auto counts = [&] { return std::ranges::count_if(found_, &Depression::counts); };
        const auto before = counts();
        for (Depression& one : found_) one.counts = one.counts && one.toConnection != unlimited;
        const auto left = counts();
        if (left > 0)
            addNotice(toConnection_ == unlimited ? message::downstreamPointsFound : message::leftByConnection,
                      {std::to_string(left)});
        else if (before > 0) warn(message::noDepressionsLeft);
    }
    // Merges the parts in the order of the blocks, so that sums don't depend on the threads' speed.
    void mergeParts() {
        for (const auto& [key, part] : std::exchange(parts_, {})) found_[size_t(key.first)].add(part);
    }

    // Runs the searches for all depressions whose lowest cell lies in the block.
    void connect(const OperationBlock& block) {
        for (size_t i = 0; i < found_.size(); ++i) {
            Depression& one = found_[i];
            if (!one.counts || !block.own.contains(one.lowest.column, one.lowest.row)) continue;
            stopIfCancelled();
            reportProgress(static_cast<double>(i) / static_cast<double>(found_.size()));
            const auto id = int32_t(i) + 1;
            Rim rim(one.box);
            int64_t toEdge = std::numeric_limits<int64_t>::max();
            for (int32_t row = one.box.row; row < one.box.endRow(); ++row)
                for (int32_t column = one.box.column; column < one.box.endColumn(); ++column) {
                    if (ids_->at(column, row) != id) continue;
                    bool edge = false;
                    for (size_t k = 0; k < 8; ++k)
                        edge |= ids_->get(column + fmm::columnStep[k], row + fmm::rowStep[k]) != id;
                    if (!edge) continue;
                    rim.add(column, row);
                    const int64_t x = column - one.lowest.column, y = row - one.lowest.row;
                    toEdge = std::min(toEdge, x * x + y * y);
                }
            const auto metres = [&](int64_t squared) { return std::sqrt(static_cast<double>(squared)) * cell_; };
            if (stage_ == Stage::roads) {
                if (const auto road = nearestRoad(rim, id)) one.toRoad = metres(road->distance);
            } else if (stage_ == Stage::descend) {
                const auto lower = nearestLower(rim, one);
                if (!lower) continue;
                one.toConnection = metres(lower->distance);
                one.connection = {lower->column, lower->row};
                const int64_t x = lower->column - one.lowest.column, y = lower->row - one.lowest.row;
                one.betweenPoints = metres(x * x + y * y);
            } else {
                one.toEdge = metres(toEdge);
                const auto other = findNearest(rim, tiles_, most, [&](int32_t tile, const FoundCell& found) {
                    const Box cells = tiles_.block(tile);
                    for (int32_t row = cells.row; row < cells.endRow(); ++row)
                        for (int32_t column = cells.column; column < cells.endColumn(); ++column)
                            if (const int32_t there = ids_->at(column, row);
                                there && there != id && found_[size_t(there - 1)].counts)
                                found(column, row);
                });
                one.toOther = other ? metres(other->distance) : -1;
                one.other = other ? ids_->at(other->column, other->row) - 1 : -1;
            }
        }
    }
    static constexpr int64_t most = std::numeric_limits<int64_t>::max();

    std::optional<NearestCell> nearestRoad(const Rim& rim, int32_t id) const {
        std::optional<NearestCell> inside;
        const auto outside = findNearest(rim, tiles_, most, [&](int32_t tile, const FoundCell& found) {
            if (!hasRoad_[size_t(tile)] || inside) return;
            const Box cells = tiles_.block(tile);
            const OwnedPlane roads = read(*roads_, cells, PT_U8);
            for (int32_t row = cells.row; row < cells.endRow(); ++row)
                for (int32_t column = cells.column; column < cells.endColumn(); ++column) {
                    if (!roads.plane().valid.isValid(size_t(cells.at(column, row)))) continue;
                    if (ids_->at(column, row) == id) inside = NearestCell{0, column, row};
                    else found(column, row);
                }
        });
        return inside ? inside : outside;
    }
    std::optional<NearestCell> nearestLower(const Rim& rim, Depression& one) const {
        const double cells = toConnection_ / cell_;
        const int64_t farthest = cells < 2e9 ? int64_t(cells * cells + 0.5) : most;
        const auto nearest = findNearest(rim, tiles_, farthest, [&](int32_t tile, const FoundCell& found) {
            if (!(lowest_[size_t(tile)] * heightUnit_ < one.least)) return;
            const Box cells = tiles_.block(tile);
            const OwnedPlane plane = read(*surface_, cells);
            const PlaneView<double> surface = plane.plane().as<double>();
            for (int32_t row = cells.row; row < cells.endRow(); ++row)
                for (int32_t column = cells.column; column < cells.endColumn(); ++column) {
                    const size_t i = size_t(cells.at(column, row));
                    if (surface.valid.isValid(i) && surface.pixels[i] * heightUnit_ < one.least) found(column, row);
                }
        });
        if (nearest) {
            const OwnedPlane plane = read(*surface_, {nearest->column, nearest->row, 1, 1});
            one.connectionHeight = *static_cast<const double*>(plane.plane().pixels) * heightUnit_;
        }
        return nearest;
    }

    void writeResults(const OperationBlock& block) override {
        const OwnedPlane owned(block.own.width, block.own.height, PT_S32);
        const PlaneView<int32_t> result = owned.plane().as<int32_t>();
        result.valid.clearAll();
        for (int32_t y = 0; y < result.height; ++y)
            for (int32_t x = 0; x < result.width; ++x) {
                const int32_t id = ids_->at(block.own.column + x, block.own.row + y);
                if (!id || !found_[size_t(id - 1)].counts) continue;
                result.at(x, y) = id - 1;
                result.valid.set(result.index(x, y));
            }
        Operation::write("Fill", block.own, block.own, owned.plane());
    }
    void finish() override {
        ids_ = nullptr;
        FloodedSurface::finish();
        tables_.write(found_, shape(), cell_, roads_ != nullptr);
    }

    const OperationInput* roads_ = nullptr;
    double depth_ = 0, area_ = 0, heightUnit_ = 1, fromRoads_ = unlimited, toConnection_ = unlimited;
    double cell_ = 1;  // cell size in metres
    DepressionTables tables_{{{}, "Depressions"}, {{}, "ConnectionPoints"}};

    Stage stage_ = Stage::flood;
    int32_t text_ = 0;  // number of the current progress message
    std::unique_ptr<MappedCells> ids_;
    std::vector<std::vector<int64_t>> pieces_;  // first cell of each connected area, by block
    std::vector<int32_t> firstPiece_, depressionOf_;
    std::vector<Depression> found_;
    std::map<std::pair<int32_t, int32_t>, Depression> parts_;  // by depression and block
    BlockGrid tiles_;
    std::vector<double> lowest_;  // lowest height in each tile
    std::vector<uint8_t> hasRoad_;
    std::mutex mutex_;
};

struct LocateDepressionsOperation final : OperationObject<LocateDepressionsOperation, LocateDepressions> {
    static constexpr Guid clsid = classes::LocateDepressionsOperation;
    static constexpr auto className = "LocateDepressionsOperation";
    static constexpr auto purpose = "finds depressions as areas, and where roads cut off their water";
    static constexpr auto usage =
        "Surface [Mask Roads] Depressions [ConnectionPoints MinDepth MinArea ZUnit MaxRoadDistance "
        "MaxConnectionDistance ZLIMIT] -> Fill";
    static constexpr auto details =
        "  Depressions=a.gpkg      a table to be made, with the size and depth of each; \"Fill\" has their numbers\n"
        "  ConnectionPoints=b.gpkg points to be made, where their water would go on\n"
        "  MinDepth, MinArea       of those that count: metres, square metres\n"
        "  ZUnit=0.3048            metres in a unit of the heights\n"
        "  MaxRoadDistance         in metres, to the next cell with data in \"Roads\"\n"
        "  MaxConnectionDistance   in metres, to the next lower cell\n";
};
REGISTER_CLASS(LocateDepressionsOperation);

}  // namespace
}  // namespace vexa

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
#include "operation/hydrology/flooded_surface.h"
#include "platform/core/disjoint_sets.h"
#include "platform/core/messages.h"
#include "platform/geometry/geodesy.h"

#include <cmath>
#include <numbers>

namespace vexa {
namespace {

// Doubles as "no limit" and "nothing found": an unset limit, a depression without a known rim and
// a search without a result hold this same value, and the filters compare with it by ==. It has to
// be passed on unchanged, as a scaled or rounded copy would no longer be recognised.
constexpr double anyDistance = Depression::unknownDistance;

// Numbers of the progress messages.
enum : int32_t {
    findingDepressions = 691,
    findingRoads = 753,
    // The names without a value count on from the one before, here 754 to 757. A name inserted
    // among them would shift the message numbers after it.
    cleaningBoundaries,
    numberingDepressions,
    measuringDepressions,
    findingDownstreamPoints,
    findingClosestDepressions = 759
};

// Runs in sweeps over the blocks, one for each stage after the flood. Blocks work on their own
// cells and pass results on through ids_, pieces_, parts_ and depressions_; nextStage then
// combines them before the next sweep starts. A depression is first an area within a block, then a
// set of areas joined across block edges, and finally an entry in depressions_ whose index is its
// number. Filtered depressions stay in that list with `counts` unset, so that the numbers in the
// cells remain right.
class LocateDepressions final : public FloodedSurface {
    enum class Stage { flood, mark, gather, number, measure, roads, descend, relate };
    // Planes that only the flood needed are used again. Neighbours receive `mark`.
    static constexpr size_t mark = bottoms, road = basins;

public:
    // Cells beyond the block are needed twice: gather smooths the marks over the whole box before
    // it labels the block's own cells, and measure looks at the eight neighbours of each own cell.
    LocateDepressions() { margin = 4; }

private:
    void bindInputs() override {
        withoutResult = E_OUTPUT_RASTER;
        bindSurface(InputKind::amounts);
        sharedPlaneCount = 1;
        roads_ = optionalInput("Roads", InputKind::places);
        defineFrom(*surface_);
        // A negative limit means none, but 0 is a real limit: with a MaxRoadDistance of 0, a
        // depression has to contain a road cell.
        const auto limit = [&](const char* name) {
            const double given = argument(name, anyDistance);
            return given < 0 ? anyDistance : given;
        };
        depth_ = argument("MinDepth", 0.0);
        area_ = argument("MinArea", 0.0);
        heightUnit_ = argument("ZUnit", 1.0);
        fromRoads_ = limit("MaxRoadDistance");
        // Without a raster of roads no distance is ever measured, so a limit would have nothing to
        // compare with.
        if (!roads_) fromRoads_ = anyDistance;
        toConnection_ = limit("MaxConnectionDistance");
        // Written as a negation so that NaN is refused too. Later code divides by the unit and
        // relies on it to keep the order of the heights.
        if (!(heightUnit_ > 0)) fail(E_INVALIDARG, "\"ZUnit\" has to be above 0.");
        tables_ = {{argument("Depressions"), "Depressions"}, {argument("ConnectionPoints"), "ConnectionPoints"}};
        if (tables_.depressions.path.empty())
            fail(E_INVALIDARG, "The operation needs \"Depressions\", the path of a table.");
        tables_.check();
        // Depressions are numbered from 0, so 0 can't stand for NoData here. The smallest 32-bit
        // integer can, as no number is negative.
        output("Fill", {.type = PT_S32, .noData = rangeOf(PT_S32).minimum, .histogram = IntegerBins()});
    }

    void prepare(const BlockGrid& grid) override {
        FloodedSurface::prepare(grid);
        tables_.tryOut();  // fail early if they can't be written
        go(Stage::flood);
        // gather writes to marked cells and leaves the others alone, while later stages read 0 as
        // "no depression". Each run therefore starts with a new map.
        ids_ = std::make_unique<MappedCells>(grid.area);
        pieces_.assign(static_cast<size_t>(grid.count()), {});
        depressions_.clear();
        parts_.clear();
        tiles_ = {grid.area, 64, 64};  // most depressions lie close to others, and tiles are searched whole
        // Infinity stays in tiles without any valid height. As it isn't below any depression,
        // nearestLower passes over such tiles without reading them.
        lowestHeights_.assign(static_cast<size_t>(tiles_.count()), std::numeric_limits<double>::infinity());
        hasRoad_.assign(lowestHeights_.size(), false);
    }

    // The flood may visit a block repeatedly until the water settles. The later stages must handle
    // each block once: number, for example, would take its own results for labels if it ran again.
    void relax(OperationBlock& block) override {
        if (stage_ == Stage::flood) return FloodedSurface::relax(block);
        if (!block.isFirstRun) return;
        switch (stage_) {
            case Stage::mark: return markCells(block);
            case Stage::gather: return gather(block);
            case Stage::number: return number(block);
            case Stage::measure: return measure(block);
            default: return connect(block);
        }
    }

    // Runs between the sweeps. The steps that concern the whole raster are done here without the
    // mutex, so they rely on no block being processed meanwhile. Returns false once no stage is
    // left.
    bool nextStage() override {
        switch (stage_) {
            case Stage::flood: FloodedSurface::nextStage(); return go(Stage::mark);
            case Stage::mark: return go(Stage::gather);
            case Stage::gather: join(); return go(Stage::number);
            case Stage::number: return go(Stage::measure);
            case Stage::measure:
                mergeParts();
                // filter compares the distances to roads, so with roads it has to wait until their
                // stage is over. Without them it can follow the merging at once.
                if (roads_) return go(Stage::roads);
                filter();
                return go(Stage::descend);
            case Stage::roads: filter(); return go(Stage::descend);
            // Has to come before the last stage, which accepts as neighbours just those
            // depressions that still count.
            case Stage::descend: filterUnconnected(); return go(Stage::relate);
            case Stage::relate: break;
        }
        return false;
    }
    bool go(Stage stage) {
        const int32_t before = std::exchange(text_, textOf(stage));
        stage_ = stage;
        // Gathering and numbering share a text, so the second of them adds no notice. The flood
        // announces itself regardless of what an earlier run left in text_.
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
    // One for each value of Stage; the stage for roads is skipped if there are none.
    int32_t stages() const override { return roads_ ? 8 : 7; }
    std::string stageText() const override { return messageText(text_); }

    // In the raster's own unit. Callers multiply by heightUnit_ where they need metres.
    double heightAt(const OperationBlock& block, size_t i) const {
        return hasDoubles_ ? block.cells<double>(heights)[i] : static_cast<double>(block.cells<float>(heights)[i]);
    }

    // Marks the cells that lie noticeably below the water, and collects per tile what the later
    // searches need in order to skip tiles. The levels are found first, because the marks then
    // overwrite the plane of the bottoms.
    void markCells(OperationBlock& block) {
        findLevels(block);
        const BitMask& mask = block.maskOf(heights);
        // 5 cm, converted to the unit of the heights. With a ZUnit of 0.3048 this is about 0.164:
        // water 0.1 units deep (3 cm) leaves no mark, 0.2 units (6 cm) do.
        const double least = 0.05 / heightUnit_;
        // Generic over the cell type, since the planes hold either doubles or floats. The
        // difference is taken in double precision in both cases.
        const auto marks = [&](auto* mark, const auto* level, const auto* height) {
            block.forEachOwn([&](size_t i) {
                const bool deep =
                    mask.isValid(i) && static_cast<double>(level[i]) - static_cast<double>(height[i]) > least;
                mark[i] = deep ? 1 : 0;
            });
        };
        if (hasDoubles_) marks(block.cells<double>(mark), block.cells<double>(levels), block.cells<double>(heights));
        else marks(block.cells<float>(mark), block.cells<float>(levels), block.cells<float>(heights));

        // For the searches later: the lowest height in each tile, and whether it contains a road.
        const OwnedPlane roads(block.ownCells.width, block.ownCells.height, PT_U8);
        if (roads_) readCells(*roads_, block.ownCells, roads.plane());
        tiles_.forEachIn(block.ownCells, [&](int32_t tile) {
            // A block edge may cut through a tile, so a block covers just its share of the tile's
            // cells.
            const Box cells = fmm::intersection(tiles_.block(tile), block.ownCells);
            double low = std::numeric_limits<double>::infinity();
            bool hasRoad = false;
            for (int32_t row = cells.row; row < cells.endRow(); ++row)
                for (int32_t column = cells.column; column < cells.endColumn(); ++column) {
                    const size_t i = block.indexOf(column, row);
                    if (mask.isValid(i)) low = std::min(low, heightAt(block, i));
                    const bool isRoad = roads_ && roads.plane().mask.isValid(size_t(block.ownCells.at(column, row)));
                    // Written even if there are no roads: the plane still holds what the flood
                    // stored there, and measure would take any value but 0 for a road.
                    block.cells<int32_t>(road)[i] = isRoad;
                    hasRoad |= isRoad;
                }
            // Blocks that share a tile may get here at the same time. Minimum and "or" give the
            // same result in whatever order they arrive.
            const std::lock_guard lock(mutex_);
            lowestHeights_[size_t(tile)] = std::min(lowestHeights_[size_t(tile)], low);
            hasRoad_[size_t(tile)] = hasRoad_[size_t(tile)] || hasRoad;
        });
    }

    // Smooths the marks, and labels the connected areas within the block, counted from 1.
    void gather(OperationBlock& block) {
        const BitMask& mask = block.maskOf(heights);
        Zones marks{block.box, blocks().area, std::vector<double>(mask.size()), std::vector<uint8_t>(mask.size())};
        for (size_t i = 0; i < mask.size(); ++i) {
            marks.hasData[i] = mask.isValid(i);
            marks.values[i] =
                hasDoubles_ ? block.cells<double>(mark)[i] : static_cast<double>(block.cells<float>(mark)[i]);
        }
        // Growing comes first, so that narrow gaps can close before the second step removes thin
        // marks.
        marks.growAndShrinkBack();
        marks.shrinkAndGrowBack();

        // Starts with one set, which takes up label 0. New labels thus begin at 1, and 0 remains
        // free for cells outside of depressions.
        DisjointSets sets(1);
        const Box& ownCells = block.ownCells;
        for (int32_t row = ownCells.row; row < ownCells.endRow(); ++row)
            for (int32_t column = ownCells.column; column < ownCells.endColumn(); ++column) {
                const size_t i = block.indexOf(column, row);
                // The mask is asked again after the smoothing, so that no cell without a height
                // gets a label, whatever the smoothing did there.
                if (!marks.hasData[i] || marks.values[i] == 0 || !mask.isValid(i)) continue;
                // Looks no further than the block's own cells. Those beyond belong to other
                // blocks, which count their labels from 1 independently; join connects them later.
                const int32_t left = column > ownCells.column ? ids_->cellAt(column - 1, row) : 0,
                              up = row > ownCells.row ? ids_->cellAt(column, row - 1) : 0;
                if (left && up) sets.join(left, up);
                ids_->cellAt(column, row) = left ? left : up ? up : sets.add();
            }
        std::vector<int32_t> numbers(sets.size());
        auto& firstCells = pieces_[size_t(block.index)];
        for (int32_t row = ownCells.row; row < ownCells.endRow(); ++row)
            for (int32_t column = ownCells.column; column < ownCells.endColumn(); ++column) {
                int32_t& id = ids_->cellAt(column, row);
                if (!id) continue;
                int32_t& number = numbers[size_t(sets.find(id))];
                if (!number) {
                    // The cell's position in the whole raster, not in the block, so that join can
                    // compare areas of different blocks. It has 64 bits because large rasters have
                    // more cells than an int32_t can count.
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
            // With 2, 0 and 3 areas in three blocks, the entries are 0, 2 and 2. Label 3 in the
            // third block is then piece 2 + 3 - 1 = 4.
            firstPiece_.push_back(count);
            count += int32_t(pieces.size());
        }
        DisjointSets sets{size_t(count)};
        const Box& area = blocks().area;
        const auto pieceAt = [&](int32_t column, int32_t row) {
            const int32_t id = ids_->cellAt(column, row);
            return id ? firstPiece_[size_t(blocks().blockOf(column, row))] + id - 1 : -1;
        };
        const auto touch = [&](int32_t a, int32_t b) {
            if (a >= 0 && b >= 0) sets.join(a, b);
        };
        // Checks pairs of cells on both sides of each edge between blocks. As within blocks, a
        // shared side is needed; cells that touch at a corner stay apart.
        for (int32_t row = area.row + blocks().blockHeight; row < area.endRow(); row += blocks().blockHeight)
            for (int32_t column = area.column; column < area.endColumn(); ++column)
                touch(pieceAt(column, row - 1), pieceAt(column, row));
        for (int32_t column = area.column + blocks().blockWidth; column < area.endColumn();
             column += blocks().blockWidth)
            for (int32_t row = area.row; row < area.endRow(); ++row)
                touch(pieceAt(column - 1, row), pieceAt(column, row));

        std::vector<int64_t> firstCells(size_t(count), std::numeric_limits<int64_t>::max());
        int32_t piece = 0;
        for (auto& pieces : pieces_)
            for (const int64_t cell : std::exchange(pieces, {})) {
                int64_t& least = firstCells[size_t(sets.find(piece++))];
                least = std::min(least, cell);
            }
        std::vector<int32_t> order;
        // One piece stands for each joined set, so this picks one entry per depression. Their
        // first cells differ, which makes the order after sorting unambiguous.
        for (int32_t i = 0; i < count; ++i)
            if (sets.find(i) == i) order.push_back(i);
        std::ranges::sort(order, {}, [&](int32_t i) { return firstCells[size_t(i)]; });
        depressionOf_.assign(size_t(count), 0);
        for (size_t i = 0; i < order.size(); ++i) depressionOf_[size_t(order[i])] = int32_t(i);
        // Copies the number from the piece that stands for the set, so those pieces must have
        // theirs already. They find themselves and keep it.
        for (int32_t i = 0; i < count; ++i) depressionOf_[size_t(i)] = depressionOf_[size_t(sets.find(i))];
        depressions_.assign(order.size(), {});
    }

    // Replaces the area labels in the cells by depression numbers, counted from 1.
    void number(OperationBlock& block) {
        const int32_t first = firstPiece_[size_t(block.index)];
        // Shifted by 1, because 0 still means "no depression" in the cells. Depression 0 is stored
        // as 1.
        for (int32_t row = block.ownCells.row; row < block.ownCells.endRow(); ++row)
            for (int32_t column = block.ownCells.column; column < block.ownCells.endColumn(); ++column)
                if (int32_t& id = ids_->cellAt(column, row)) id = depressionOf_[size_t(first + id - 1)] + 1;
    }

    // Treats each cell as a depression of one cell and lets add() combine them, first within the
    // block and later, in mergeParts, across blocks.
    void measure(OperationBlock& block) {
        std::map<int32_t, Depression> measuredParts;
        const BitMask& mask = block.maskOf(heights);
        block.forEachOwn([&, width = size_t(block.box.width)](size_t i) {
            const int32_t column = block.box.column + int32_t(i % width), row = block.box.row + int32_t(i / width);
            const int32_t id = ids_->cellAt(column, row);
            if (!id) return;
            Depression cell;
            cell.count = 1;
            cell.sum = cell.minHeight = cell.maxHeight = heightAt(block, i) * heightUnit_;
            cell.box = {column, row, 1, 1};
            cell.lowestCell = {column, row};
            if (block.cells<int32_t>(road)[i]) cell.toRoad = 0;
            // The rim is the lowest height among neighbours outside the depression. Neighbours
            // without data are ignored, so a depression surrounded by them keeps an unknown rim.
            for (int k = 0; k < 8; ++k) {
                const size_t n = i + size_t(block.step(k));
                if (mask.isValid(n) &&
                    ids_->get(column + fmm::columnStep[size_t(k)], row + fmm::rowStep[size_t(k)]) != id)
                    cell.rim = std::min(cell.rim, heightAt(block, n) * heightUnit_);
            }
            measuredParts[id - 1].add(cell);
        });
        const std::lock_guard lock(mutex_);
        // With the block in the key, parts of the same depression don't overwrite each other, and
        // the map keeps them in a fixed order. The lock is held just for this copying.
        for (const auto& [id, part] : measuredParts) parts_[{id, block.index}] = part;
    }

    // Needs the size of the cells from mergeParts, as the area depends on it. Depressions that
    // fail a limit are unmarked, not removed.
    void filter() {
        size_t left = 0;
        for (Depression& one : depressions_) {
            // Smoothing can add cells that are higher than the lowest neighbour, so the higher of
            // both values counts: with a rim at 10, a highest cell at 10.4 and a bottom at 8, the
            // depth is 2.4. Without a known rim, the depression passes any minimum depth.
            const double depth =
                one.rim == anyDistance ? anyDistance : std::max(one.rim, one.maxHeight) - one.minHeight;
            one.counts = depth >= depth_ && one.area() >= area_ && !(one.toRoad > fromRoads_);
            left += one.counts;
        }
        if (depressions_.empty()) return warn(message::noDepressionsFound);
        addNotice(message::depressionsFound, {std::to_string(depressions_.size())});
        if (left == 0) return warn(message::noDepressionsLeft);
        std::vector<int32_t> limits;  // message numbers of the limits in use
        if (depth_ > 0) limits.push_back(message::minimumDepth);
        if (area_ > 0) limits.push_back(message::minimumArea);
        if (fromRoads_ != anyDistance) limits.push_back(message::maximumRoadDistance);
        std::string names;
        for (size_t i = 0; i < limits.size(); ++i) {
            // Three names are joined by a comma and then "and"; two by "and" alone.
            if (i > 0) names += messageText(i + 1 < limits.size() ? message::commaBetween : message::andBetween);
            names += messageText(limits[i]);
        }
        if (!limits.empty()) addNotice(message::depressionsLeft, {names, std::to_string(left)});
        else if (toConnection_ == anyDistance) addNotice(message::noConstraints, {});
    }
    void filterUnconnected() {
        const auto counts = [&] { return std::ranges::count_if(depressions_, &Depression::counts); };
        const auto oldCount = counts();
        const double lowest = std::ranges::min(lowestHeights_) * heightUnit_;
        // Counted before the next step unmarks them. Comparing with == works, as both sides are
        // the same raster value multiplied by the same unit.
        const auto deepest = std::ranges::count_if(
            depressions_, [&](const Depression& one) { return one.counts && one.minHeight == lowest; });
        // The distance is still unknown where the search found no lower cell, or none within the
        // limit.
        for (Depression& one : depressions_) one.counts = one.counts && one.toConnection != anyDistance;
        const auto left = counts();
        if (left > 0)
            addNotice(toConnection_ == anyDistance ? message::downstreamPointsFound : message::leftByConnection,
                      {std::to_string(left)});
        else if (oldCount > 0) warn(message::noDepressionsLeft);
        if (deepest > 0)
            notice("Depressions that were left out, as no cell of the raster lies lower: " + std::to_string(deepest));
    }
    // Merges the parts in the order of the blocks, so that sums don't depend on the threads' speed.
    void mergeParts() {
        for (const auto& [key, part] : std::exchange(parts_, {})) depressions_[size_t(key.first)].add(part);
        // Each depression is assigned to exactly one block, the one with its lowest cell. connect
        // can therefore write to its depressions without a lock.
        depressionsIn_.assign(size_t(blocks().count()), {});
        for (size_t i = 0; i < depressions_.size(); ++i) {
            measureCells(depressions_[i]);
            const auto [column, row] = depressions_[i].lowestCell;
            depressionsIn_[size_t(blocks().blockOf(column, row))].push_back(int32_t(i));
        }
    }

    // In degrees, cells become narrower towards the poles. Those in the middle of a depression stand for all around it.
    void measureCells(Depression& depression) const {
        const SpatialReference& reference = shape().reference;
        // For projected rasters the factor turns map units into metres, and this is the result.
        // For geographic ones it gives radians, so the values are replaced below.
        depression.cellWidth = cellWidth() * reference.unitFactor();
        depression.cellHeight = cellHeight() * reference.unitFactor();
        if (!reference.isGeographic()) return;
        const double degrees = reference.unitFactor() * 180 / std::numbers::pi, width = cellWidth() * degrees,
                     half = cellHeight() * degrees / 2, row = depression.box.row + depression.box.height / 2.0;
        // Centres of cells may even lie on a pole, where they would have no width.
        const double latitude = std::clamp((shape().grid.top - row * cellHeight()) * degrees, std::min(half - 90, 0.0),
                                           std::max(90 - half, 0.0));
        const auto metres = [&](Coord from, Coord to) {
            return geodesicBetween(from, to, reference.ellipsoid()).distance;
        };
        // At a latitude of 60 degrees, a cell as wide as high in degrees is only about half as
        // wide as high in metres.
        depression.cellWidth = metres({0, latitude}, {width, latitude});
        depression.cellHeight = metres({0, latitude - half}, {0, latitude + half});
    }

    // Runs the searches for all depressions whose lowest cell lies in the block.
    void connect(const OperationBlock& block) {
        const std::vector<int32_t>& all = depressionsIn_[size_t(block.index)];
        for (size_t done = 0; done < all.size(); ++done) {
            Depression& depression = depressions_[size_t(all[done])];
            if (!depression.counts || (stage_ == Stage::roads && depression.toRoad == 0)) continue;
            stopIfCancelled();
            reportProgress(static_cast<double>(done) / static_cast<double>(all.size()));
            const int32_t id = all[done] + 1;
            // Distances are measured in cell widths, with rows stretched by this ratio. For cells
            // 30 m wide and 60 m high, 3 columns and 2 rows give 9 + 16 = 25, and metres() turns
            // that into 5 * 30 = 150.
            Rim rim(depression.box, depression.cellHeight / depression.cellWidth);
            double toEdge = std::numeric_limits<double>::max();
            for (int32_t row = depression.box.row; row < depression.box.endRow(); ++row)
                for (int32_t column = depression.box.column; column < depression.box.endColumn(); ++column) {
                    if (ids_->cellAt(column, row) != id) continue;
                    bool edge = false;
                    for (size_t k = 0; k < 8; ++k)
                        edge |= ids_->get(column + fmm::columnStep[k], row + fmm::rowStep[k]) != id;
                    // Inner cells can be left out: the way from any of them to a place outside
                    // leads past an edge cell, which is closer.
                    if (!edge) continue;
                    rim.add(column, row);
                    toEdge = std::min(
                        toEdge, rim.squared(column - depression.lowestCell.column, row - depression.lowestCell.row));
                }
            const auto metres = [&](double squared) { return std::sqrt(squared) * depression.cellWidth; };
            if (stage_ == Stage::roads) {
                if (const auto found = nearestRoad(rim)) depression.toRoad = metres(found->distance);
            } else if (stage_ == Stage::descend) {
                const auto lower = nearestLower(rim, depression);
                // toConnection keeps its unknown value, by which filterUnconnected recognises the
                // depression.
                if (!lower) continue;
                depression.toConnection = metres(lower->distance);
                depression.connection = {lower->column, lower->row};
                depression.betweenPoints = metres(
                    rim.squared(lower->column - depression.lowestCell.column, lower->row - depression.lowestCell.row));
            } else {
                // Distance from the lowest cell to the closest edge cell of its own depression; 0
                // if it lies on the edge itself.
                depression.toEdge = metres(toEdge);
                const auto other = findNearest(rim, tiles_, anyDistance, [&](int32_t tile, const FoundCell& offerCell) {
                    const Box cells = tiles_.block(tile);
                    for (int32_t row = cells.row; row < cells.endRow(); ++row)
                        for (int32_t column = cells.column; column < cells.endColumn(); ++column)
                            if (const int32_t there = ids_->cellAt(column, row);
                                there && there != id && depressions_[size_t(there - 1)].counts)
                                offerCell(column, row);
                });
                // If no other depression counts, both the distance and the number are -1, since 0
                // would be a valid value for either.
                depression.toOther = other ? metres(other->distance) : -1;
                depression.nearestOther = other ? ids_->cellAt(other->column, other->row) - 1 : -1;
            }
        }
    }

    std::optional<NearestCell> nearestRoad(const Rim& rim) const {
        return findNearest(rim, tiles_, anyDistance, [&](int32_t tile, const FoundCell& offerCell) {
            // Avoids reading the raster again for tiles in which markCells saw no road.
            if (!hasRoad_[size_t(tile)]) return;
            const Box cells = tiles_.block(tile);
            const OwnedPlane roads = readCells(*roads_, cells, PT_U8);
            for (int32_t row = cells.row; row < cells.endRow(); ++row)
                for (int32_t column = cells.column; column < cells.endColumn(); ++column)
                    if (roads.plane().mask.isValid(size_t(cells.at(column, row)))) offerCell(column, row);
        });
    }
    // Finds the nearest cell that is lower than the depression's bottom, and also stores its
    // height in the depression. The distance is left to the caller.
    std::optional<NearestCell> nearestLower(const Rim& rim, Depression& depression) const {
        constexpr double slack = 1 + 1e-9;  // a cell at exactly the greatest distance counts
        const double cells = toConnection_ / depression.cellWidth * slack;
        // Squared, as the search compares squared distances. The minimum keeps a search without a
        // limit from going beyond the value that stands for "any distance".
        const double farthest = std::min(cells * cells, anyDistance);
        const auto nearest = findNearest(rim, tiles_, farthest, [&](int32_t tile, const FoundCell& offerCell) {
            // Strictly lower, as in the test of the single cells below: water doesn't go on to a
            // place at the same height.
            if (!(lowestHeights_[size_t(tile)] * heightUnit_ < depression.minHeight)) return;
            const Box cells = tiles_.block(tile);
            const OwnedPlane plane(cells.width, cells.height, PT_F64);
            readSurface(cells, plane.plane());
            const PlaneView<double> surface = plane.plane().as<double>();
            for (int32_t row = cells.row; row < cells.endRow(); ++row)
                for (int32_t column = cells.column; column < cells.endColumn(); ++column) {
                    const size_t i = size_t(cells.at(column, row));
                    if (surface.mask.isValid(i) && surface.pixels[i] * heightUnit_ < depression.minHeight)
                        offerCell(column, row);
                }
        });
        if (nearest) {
            const OwnedPlane plane = readCells(*surface_, {nearest->column, nearest->row, 1, 1});
            depression.connectionHeight = *static_cast<const double*>(plane.plane().pixels) * heightUnit_;
        }
        return nearest;
    }

    // Numbers aren't closed up after filtering. If depressions 0 and 2 of three are left, the
    // cells hold 0 and 2, and those of depression 1 become NoData.
    void writeResults(const OperationBlock& block) override {
        const OwnedPlane resultPlane(block.ownCells.width, block.ownCells.height, PT_S32);
        const PlaneView<int32_t> result = resultPlane.plane().as<int32_t>();
        result.mask.clearAll();
        for (int32_t y = 0; y < result.height; ++y)
            for (int32_t x = 0; x < result.width; ++x) {
                const int32_t id = ids_->cellAt(block.ownCells.column + x, block.ownCells.row + y);
                if (!id || !depressions_[size_t(id - 1)].counts) continue;
                result.at(x, y) = id - 1;
                result.mask.set(result.index(x, y));
            }
        Operation::write("Fill", block.ownCells, block.ownCells, resultPlane.plane());
    }
    void finish() override {
        // Frees the map, which may be as large as the raster. writeResults reads it, so it has to
        // last until the blocks are written.
        ids_ = nullptr;
        FloodedSurface::finish();
        tables_.write(depressions_, shape(), roads_ != nullptr);
    }

    const OperationInput* roads_ = nullptr;
    // Distances in metres, the area in square metres; heightUnit_ is the number of metres in a
    // unit of the heights.
    double depth_ = 0, area_ = 0, heightUnit_ = 1, fromRoads_ = anyDistance, toConnection_ = anyDistance;
    DepressionTables tables_{{{}, "Depressions"}, {{}, "ConnectionPoints"}};

    Stage stage_ = Stage::flood;
    int32_t text_ = 0;  // number of the current progress message
    // One value per cell of the raster, with a meaning that changes by stage: provisional labels,
    // then areas counted from 1 within each block, and after the stage `number` the depression's
    // number plus 1. 0 means "none" throughout.
    std::unique_ptr<MappedCells> ids_;
    std::vector<std::vector<int64_t>> pieces_;  // first cell of each connected area, by block
    // firstPiece_ has the number of each block's first area in the common sequence; depressionOf_
    // leads from such a number to the depression.
    std::vector<int32_t> firstPiece_, depressionOf_;
    std::vector<Depression> depressions_;
    std::vector<std::vector<int32_t>> depressionsIn_;          // by the block with their lowest cell
    std::map<std::pair<int32_t, int32_t>, Depression> parts_;  // by depression and block
    // Independent of the blocks, so a tile may lie in several of them.
    BlockGrid tiles_;
    std::vector<double> lowestHeights_;  // lowest height in each tile
    std::vector<uint8_t> hasRoad_;
    // Guards what blocks write jointly: lowestHeights_, hasRoad_ and parts_.
    std::mutex mutex_;
};

// The names in these texts have to agree with those that bindInputs asks for, as users learn them
// from here.
struct LocateDepressionsOperation final : OperationObject<LocateDepressionsOperation, LocateDepressions> {
    static constexpr Guid clsid = classes::LocateDepressionsOperation;
    static constexpr auto className = "LocateDepressionsOperation";
    static constexpr auto purpose = "finds depressions, their depth, and where their water would go on";
    static constexpr auto usage =
        "Surface [Mask Roads] Depressions [ConnectionPoints MinDepth MinArea ZUnit MaxRoadDistance "
        "MaxConnectionDistance ZLIMIT] -> Fill";
    static constexpr auto details =
        "  Depressions=a.gpkg      a table to be made, with the size and depth of each; \"Fill\" has their numbers\n"
        "  ConnectionPoints=b.gpkg points to be made, where their water would go on\n"
        "  Mask                    cells that have data in this raster are left out\n"
        "  MinDepth, MinArea       of those that count: metres, square metres\n"
        "  ZUnit=0.3048            metres in a unit of the heights\n"
        "  MaxRoadDistance         in metres, to the next cell with data in \"Roads\"\n"
        "  MaxConnectionDistance   in metres, to the next lower cell\n"
        "  ZLIMIT=5                depressions of this depth or more aren't found, nor are most pits in them\n"
        "The depression with the raster's lowest cell is left out, as its water can't go on.\n";
};
REGISTER_CLASS(LocateDepressionsOperation);

}  // namespace
}  // namespace vexa

// Distance, direction and id of the nearest source for each cell. Sources are the cells of "Source" with data. "Value"
// may assign other values to them; sources without a value there get 0.
#include "operation/distance/ground_search.h"
#include "operation/distance/source_characteristics.h"
#include "operation/distance/source_table.h"
#include "operation/framework/operation_object.h"
#include "operation/generalization/nearest_source.h"
#include "platform/core/messages.h"

#include <array>
#include <cmath>

namespace vexa {
namespace {

// Both search modes fill rows of GroundSearch::Found, so writeResults() composes the results
// without knowing which search ran. In planar mode the base class runs the search and
// findInPlane() converts its answers. In geodesic mode run() collects the sources in one
// GroundSearch, nextStage() prepares it once they are all in, and findOnGround() asks it.
class Distance final : public NearestSourceOperation {
    // The values that are computed for each cell, from which the results are composed.
    enum Fact : size_t { distance, direction, wholeDirection, value, sourceRow, sourceColumn, facts };

    void bindInputs() override {
        withoutInput = E_INVALIDARG;
        withoutResult = E_OUTPUT_RASTER;
        resultsKeepPlaces = true;
        sources_ = &input("Source", InputKind::places);
        values_ = optionalInput("Value");
        const OperationInput& values = values_ ? *values_ : *sources_;
        if (!isReal(values.info().type)) fail(E_NOTIMPL, "The values of the sources aren't real numbers.");
        // The tolerance allows for rounding differences between equally long paths.
        maxDistance_ = readSourceCharacteristics(*this, *sources_).defaults.capacity * (1 + 1e-12);
        // With "Value" the table of the sources isn't read, and ids_ stays empty, so findSources()
        // passes on the cell's own value.
        ids_ = values_ ? std::nullopt : readSourceIds(*sources_, argument("ValueField"), {});
        choosePlaces(*sources_, keepChosenBy(*sources_, argument("Source.QueryFilter")), values_);
        defineFrom(values);
        // The planar search counts in cell widths. Cells 10 wide and 30 high have a cellLength of
        // 3, and a maximum distance of 500 becomes a reach of 50. This needs maxDistance_, which
        // is set above.
        cellLength = cellHeight() / cellWidth();
        reach = maxDistance_ / cellWidth();

        // The method's name is case-sensitive for hosts. Any unknown value means planar.
        const std::string method = word("DistanceMethod", {"PLANAR", "GEODESIC"});
        const bool seamless = argument("WrapAroundSupport", true);
        ground_ = nullptr;
        if (method == "GEODESIC") {
            if (!shape().reference.isGeographic() && !shape().reference.isProjected())
                fail(E_FAIL, "The raster has no coordinate system, which distances on the ground need.");
            ground_ = std::make_unique<GroundSearch>(shape(), seamless);
        }

        // Binding again starts from an empty list, otherwise writeResults() would write results of
        // the previous binding too.
        results_.clear();
        // Only results for which output() returns true are listed. The order of the facts is the
        // order of the bands, and their number must match what.bands.
        const auto result = [&](const std::string& name, OperationOutput what, std::vector<Fact> bands) {
            what.bands = static_cast<int32_t>(bands.size());
            if (output(name, what)) results_.push_back({name, std::move(bands)});
        };
        const bool directionAsBand = isThere("LocalDirectionAsBand"), placeAsBand = isThere("SourceLocationAsBand");
        const rstPixelType type = ids_ ? typeOf(*ids_, values.info().type) : values.info().type;
        if (ids_ && !isInteger(type)) fail(E_FAIL, "The numbers of the sources need more than 32 bits.");
        // Distances are written only if they are at least 0, so this lower end of the range can't
        // be mistaken for one.
        const double nothing = rangeOf(PT_F32).minimum;
        result("Distance", {.type = PT_F32, .noData = nothing},
               directionAsBand ? std::vector{distance, direction} : std::vector{distance});
        result("LocalDirection", {.type = PT_F32, .noData = nothing}, {direction});
        // All bands of "Allocation" share one type. Integer values keep theirs, but rows and
        // columns may exceed it: row 300 doesn't fit into 8 bits. Real values become 32-bit
        // integers, as findSources() cuts off their fractions.
        allocationType_ = isInteger(type) && !placeAsBand ? type : PT_S32;
        result("Allocation", ofSources(values, ids_, allocationType_, 1),
               placeAsBand ? std::vector{value, sourceRow, sourceColumn} : std::vector{value});
        // Whole directions run from 0 for a source to 360, so -1 is free to mark missing data. A
        // direction of 0.3 at some distance from the source becomes 360, not 0.
        result("GlobalDirection", {.type = PT_S16, .noData = -1}, {wholeDirection});
    }

    void prepare(const BlockGrid& grid) override {
        NearestSourceOperation::prepare(grid);
        // An operation may run several times. Sources of an earlier run, perhaps from another part
        // of the raster, would otherwise still be found.
        if (ground_) ground_->clear();
        if (!ground_ && !shape().reference.isProjected()) warn(message::notProjected);
    }

    // Reports the valid cells of the block's own part, by their index in the block, with the
    // number that "Allocation" shows for them.
    void findSources(const OperationBlock& block, const std::function<void(size_t, double)>& addSource) override {
        const OwnedPlane sources = readCells(*sources_, block.box);
        block.forEachOwn([&](size_t i) {
            if (!sources.plane().mask.isValid(i)) return;
            // Cuts towards zero: 2.9 becomes 2 and -2.9 becomes -2. The lookup in ids_ needs a
            // whole number as well.
            double sourceId = std::trunc(static_cast<const double*>(sources.plane().pixels)[i]);
            if (ids_) {  // sources whose value isn't in the table get id 0
                const auto id = ids_->find(static_cast<int64_t>(sourceId));
                sourceId = id == ids_->end() ? 0 : static_cast<double>(id->second);
            }
            // Checked only if the numbers are written: distances and directions don't depend on
            // them, so a number that is too large does no harm there.
            if (wants("Allocation") && !rangeOf(allocationType_).holds(sourceId))
                fail(E_FAIL, "The values of the sources don't fit into \"Allocation\".");
            addSource(i, sourceId);
        });
    }

    // In geodesic mode the sources of all blocks go into a single search. Sources that are surrounded by others are
    // left out, as they are never the nearest.
    std::vector<int32_t> run(int32_t index, bool first) override {
        if (!ground_) return NearestSourceOperation::run(index, first);
        const OperationBlock block = sourcesOf(index);
        const int32_t* const rows = block.cells<int32_t>(rowsBelow);
        std::vector<GroundSearch::Source> outerSources;
        for (int32_t row = block.ownCells.row; row < block.ownCells.endRow(); ++row)
            for (int32_t column = block.ownCells.column; column < block.ownCells.endColumn(); ++column) {
                const size_t i = block.indexOf(column, row);
                // An offset of 0 rows marks a source, as the nearest source in its column is the
                // cell itself.
                if (rows[i] != 0) continue;
                // Cells at the rim of the block's own part are always kept, as not all their
                // neighbours belong to it. If all of 5 x 5 own cells are sources, the 16 at the
                // rim are kept and the 9 inside are dropped.
                bool open = row == block.ownCells.row || row + 1 == block.ownCells.endRow() ||
                            column == block.ownCells.column || column + 1 == block.ownCells.endColumn();
                // An inner cell is kept as soon as one of its eight neighbours isn't a source. The
                // test of "open" comes first, so no neighbours are read for cells at the rim.
                for (int k = 0; k < 8 && !open; ++k) open = rows[i + static_cast<size_t>(block.step(k))] != 0;
                if (open) outerSources.push_back({column, row, block.cells<double>(sourceValue)[i]});
            }
        ground_->add(outerSources);
        return {};
    }
    // The ground search can be prepared only after run() has added the sources of the blocks, and
    // must be before findOnGround() asks it.
    bool nextStage() override {
        if (ground_) ground_->prepare();
        else NearestSourceOperation::nextStage();
        return false;
    }

    void findOnGround(const OperationBlock& block, int32_t row, bool directed,
                      std::span<GroundSearch::Found> found) const {
        ground_->find(block.ownCells.column, row, directed, found);
        const size_t first = block.indexOf(block.ownCells.column, row);
        for (size_t i = 0; i < found.size(); ++i) {
            // run() leaves out surrounded sources, so the search would give such a cell a source
            // at the rim and a distance above 0. Each source is therefore set to be its own
            // nearest, with distance and direction 0.
            if (block.cells<int32_t>(rowsBelow)[first + i] == 0)
                found[i] = {
                    {block.ownCells.column + static_cast<int32_t>(i), row, block.cells<double>(sourceValue)[first + i]},
                    0,
                    0};
            // A negative distance tells writeResults() to leave the cell without data.
            if (found[i].distance > maxDistance_) found[i].distance = -1;
        }
    }
    void findInPlane(const OperationBlock& block, int32_t row, bool withDirections,
                     std::span<GroundSearch::Found> found) const {
        std::vector<Source> nearest(found.size());
        findNearest(block, row, nearest);
        for (size_t i = 0; i < found.size(); ++i) {
            const Source& source = nearest[i];
            // The caller reuses the same row of results, so what the previous row left must go
            // even if no source is found.
            found[i] = {};
            if (source.rows == rowsIfMissing) continue;
            // A source has an absolute column but a row relative to the cell. For the cell in
            // column 10 and row 5, a source with column 13 and rows -4 lies 30 east and 40 north
            // if cells are 10 x 10. That makes a distance of 50 and a source in row 1.
            const double east = (source.column - block.ownCells.column - static_cast<int32_t>(i)) * cellWidth(),
                         south = source.rows * cellHeight();
            found[i] = {{source.column, row + source.rows, source.value}, std::sqrt(east * east + south * south), 0};
            if (withDirections) found[i].direction = bearing(east, south);
        }
    }

    void writeResults(const OperationBlock& block) override {
        std::array<std::optional<OwnedPlane>, facts> planes;
        for (const Result& result : results_)
            for (const Fact fact : result.bands)
                if (!planes[fact]) {
                    // One plane for each fact that is needed, even if two results contain it:
                    // "LocalDirection" and the second band of "Distance" share theirs. Cells start
                    // without data, and put() makes them valid.
                    planes[fact].emplace(block.ownCells.width, block.ownCells.height, PT_F64);
                    planes[fact]->plane().mask.clearAll();
                }
        size_t cell = 0;
        // Facts that no result contains have no plane and are dropped here, so the loop below can
        // offer all of them.
        const auto put = [&](Fact fact, double what) {
            if (!planes[fact]) return;
            static_cast<double*>(planes[fact]->plane().pixels)[cell] = what;
            planes[fact]->plane().mask.set(cell);
        };
        const bool withDirections = planes[direction] || planes[wholeDirection];
        std::vector<GroundSearch::Found> row(static_cast<size_t>(block.ownCells.width));
        for (int32_t r = block.ownCells.row; r < block.ownCells.endRow(); ++r) {
            if (ground_) {  // a block may take half a minute
                stopIfCancelled();
                reportProgress(static_cast<double>(r - block.ownCells.row) / block.ownCells.height);
            }
            if (ground_) findOnGround(block, r, withDirections, row);
            else findInPlane(block, r, withDirections, row);
            for (const GroundSearch::Found& nearest : row) {
                if (nearest.distance >= 0) {
                    put(distance, nearest.distance);
                    put(direction, nearest.direction);
                    // 0 is reserved for the sources themselves.
                    put(wholeDirection,
                        nearest.distance > 0 && nearest.direction < 0.5 ? 360 : std::round(nearest.direction));
                    put(value, nearest.source.value);
                    put(sourceRow, nearest.source.row);
                    put(sourceColumn, nearest.source.column);
                }
                // Cells without a source count too, or all later values would move to wrong
                // places.
                ++cell;
            }
        }
        for (const Result& result : results_) {
            std::vector<Plane> bands;
            for (const Fact fact : result.bands) bands.push_back(planes[fact]->plane());
            Operation::write(result.name, block.ownCells, block.ownCells, bands);
        }
    }
    // Degrees clockwise from north, where north is 360: 0 marks the sources.
    static double bearing(double east, double south) {
        // Without this line a source would get 180, as atan2 of 0 and negative 0 is pi.
        if (east == 0 && south == 0) return 0;
        // South is negated because atan2 is to give 0 for north. A source due east gives 90, one
        // due west gives -90, which becomes 270, and one due north gives 0, which becomes 360.
        const double degrees = std::atan2(east, -south) * fmm::degreesPerRadian;
        return degrees <= 0 ? degrees + 360 : degrees;
    }

    struct Result {
        std::string name;
        std::vector<Fact> bands;
    };
    const OperationInput *sources_ = nullptr, *values_ = nullptr;
    std::optional<SourceIds> ids_;  // ids of the sources, by value
    rstPixelType allocationType_ = PT_S32;
    // The requested results, with the facts that make up their bands in order.
    std::vector<Result> results_;
    double maxDistance_ = 0;                // the maximum distance from a source, in map units
    std::unique_ptr<GroundSearch> ground_;  // null in planar mode
};

struct DistanceOperation final : OperationObject<DistanceOperation, Distance> {
    static constexpr Guid clsid = classes::DistanceOperation;
    static constexpr auto className = "DistanceOperation";
    static constexpr auto purpose = "measures how far the nearest source is";
    static constexpr auto usage =
        "Source [Value MaximumDistance DistanceMethod ValueField Source.QueryFilter WrapAroundSupport "
        "LocalDirectionAsBand SourceLocationAsBand] -> Distance, LocalDirection, Allocation, GlobalDirection";
    static constexpr auto details =
        "  Source                  all its cells with data are sources, also a background of 0\n"
        "  Value                   a raster that gives the sources other values; the results have its cells\n"
        "  DistanceMethod=GEODESIC measures on the ellipsoid; by default PLANAR, on the map\n"
        "  ValueField=Zone         a field of the sources' table with their numbers\n"
        "  Source.QueryFilter=\"Value > 0\"\n"
        "                          the sources that count, by their values or other fields of their table\n"
        "  WrapAroundSupport=false distances don't cross the edge of a world map; only with GEODESIC\n"
        "  LocalDirectionAsBand, SourceLocationAsBand=true\n"
        "                          further bands of \"Distance\", and row and column of the source in \"Allocation\"\n";
};
REGISTER_CLASS(DistanceOperation);

}  // namespace
}  // namespace vexa

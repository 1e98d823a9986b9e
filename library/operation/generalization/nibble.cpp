// Replaces the cells outside of a mask by the nearest cell inside of it. Among equally near cells, the one with fewer
// steps along rows and columns is used, then the one with the lower value.
#include "operation/distance/source_table.h"
#include "operation/framework/operation_object.h"
#include "operation/generalization/nearest_source.h"
#include "platform/core/scratch_memory.h"

#include <bit>

namespace vexa {
namespace {

// Works in two ways. Without zones, the base class finds the nearest sources by straight distance.
// With zones, sources spread from cell to cell within their zone, in a single block. Both ways end
// in writeNearest, which decides which cells are replaced.
class Nibble final : public NearestSourceOperation {
    void bindInputs() override {
        withoutResult = E_OUTPUT_RASTER;
        raster_ = &input("Raster");
        mask_ = &input("Mask");
        zones_ = optionalInput("Zone");
        defineFrom(*raster_);
        if (!isReal(raster_->info().type)) fail(E_NOTIMPL, "The cells of \"Raster\" aren't real numbers.");
        spreadNoData_ = argument("UseNoData", true);
        replaceNoData_ = argument("NibbleNoData", false);
        // Only matters between columns: within one column, equal distance means an equal number of
        // steps.
        fewestStepsFirst = true;
        keepChosen_ = keepChosenBy(*raster_, argument("Raster.QueryFilter"));
        output("Nibble", {.type = raster_->info().type,
                          .noData = raster_->info().noData,
                          .histogram = binsLike(*raster_),
                          .like = raster_});
    }
    // With zones, the nearest cell depends on paths through the zone, which may cross many blocks. So there is a single
    // block.
    BlockGrid grid(const Box2* extent) const override {
        if (!zones_) return NearestSourceOperation::grid(extent);
        const Box area = Operation::grid(extent).area;
        // Even an empty area gets a block size of at least 1.
        return {area, std::max(1, area.width), std::max(1, area.height)};
    }

    std::vector<int32_t> run(int32_t index, bool first) override {
        // With zones there is only one block, so there are no edges to collect.
        return zones_ ? std::vector<int32_t>() : NearestSourceOperation::run(index, first);
    }
    void save(int32_t index) override {
        if (!zones_) return NearestSourceOperation::save(index);
        // The cells are kept in the raster's own type, so that the temporary files take no more
        // room per value than it needs.
        visitElement(raster_->info().type,
                     [&]<class Number>(std::type_identity<Number>) { nibbleInZones<Number>(blocks().block(index)); });
    }

    void findSources(const OperationBlock& block, const std::function<void(size_t, double)>& addSource) override {
        const OwnedPlane values(block.box.width, block.box.height, PT_F64), mask = readCells(*mask_, block.box, PT_U8);
        readChosen(*this, *raster_, keepChosen_, block.box, values.plane());
        block.forEachOwn([&](size_t i) {
            // What counts is whether the mask has data in a cell, not its value.
            if (!mask.plane().mask.isValid(i)) return;
            // A hole inside the mask becomes a source with noValue. As this is lower than any
            // number, NoData wins ties that are left to the value.
            if (values.plane().mask.isValid(i)) addSource(i, static_cast<const double*>(values.plane().pixels)[i]);
            else if (spreadNoData_) addSource(i, noValue);
        });
    }

    // Uses only block.ownCells, which lets nibbleInZones call it with strips instead of real
    // blocks.
    void writeNearest(const OperationBlock& block, const Plane& nearest) override {
        const OwnedPlane resultPlane(block.ownCells.width, block.ownCells.height, PT_F64),
            mask = readCells(*mask_, block.ownCells, PT_U8);
        readChosen(*this, *raster_, keepChosen_, block.ownCells, resultPlane.plane());
        const PlaneView<double> values = resultPlane.plane().as<double>(), found = nearest.as<double>();
        for (size_t i = 0; i < values.size(); ++i) {
            // Cells inside the mask never change. Holes outside it are left alone unless
            // NibbleNoData is set.
            if (mask.plane().mask.isValid(i) || (!replaceNoData_ && !values.mask.isValid(i))) continue;
            const bool has = found.mask.isValid(i) && found.pixels[i] != noValue;
            if (has) values.pixels[i] = found.pixels[i];
            // A cell outside the mask loses its data if its nearest source is a hole, or if it has
            // no source at all, as in a zone that the mask doesn't touch.
            values.mask.put(i, has);
        }
        Operation::write("Nibble", block.ownCells, block.ownCells, resultPlane.plane());
    }

    // The way from a cell to its source. Offsets are stored instead of values, because the exact
    // distance has to be computed anew for each cell that takes the source over.
    struct SourceOffset {
        static constexpr int32_t unreached = 1 << 30;
        int32_t columns = unreached, rows = unreached;
        bool isReached() const { return columns != unreached; }
        // Computed in 64 bits, since the square of a long offset exceeds 32 bits.
        int64_t squaredLength() const { return int64_t{columns} * columns + int64_t{rows} * rows; }
        int64_t steps() const { return std::abs(int64_t{columns}) + std::abs(int64_t{rows}); }
        bool operator==(const SourceOffset&) const = default;
    };
    // Limits how much of the raster is held in planes at once: 600 rows are handled as 256, 256
    // and 88.
    static void forEachStrip(const Box& box, const std::function<void(const Box& strip)>& work) {
        constexpr int32_t rows = 256;
        for (int32_t row = box.row; row < box.endRow(); row += rows) {
            stopIfCancelled();
            work({box.column, row, box.width, std::min(rows, box.endRow() - row)});
        }
    }

    // Repeatedly takes over the nearest source of neighbours in the same zone, until nothing changes. All that is known
    // of the cells lies in temporary files, as it may not fit into the main memory.
    template<class Number> void nibbleInZones(const Box& box) {
        const auto count = static_cast<size_t>(box.cells());
        const ScratchMemory valueMemory(count * sizeof(Number)), maskMemory(BitMask::bytesFor(count) + 8),
            offsetMemory(count * sizeof(SourceOffset)), giverMemory(count);
        const PlaneView<Number> values{
            valueMemory.as<Number>().data(), {maskMemory.as<uint8_t>().data(), count}, box.width, box.height};
        const std::span<SourceOffset> sourceOffsets = offsetMemory.as<SourceOffset>();
        // The neighbours from which a cell takes sources, a bit for each: those in its zone, and none inside the mask.
        const std::span<uint8_t> givers = giverMemory.as<uint8_t>();
        // Has to finish for all strips before the passes start, as these look at neighbours across
        // the strips' borders.
        forEachStrip(box, [&](const Box& strip) { readStrip(box, strip, values, sourceOffsets, givers); });

        const auto valueFrom = [&](size_t i, const SourceOffset& offset) {
            // A negative offset wraps around as size_t, but the sum is right again: in a box 100
            // cells wide, 1 column back and 2 rows down add 199.
            const size_t source = i + static_cast<size_t>(offset.rows * int64_t{box.width} + offset.columns);
            return values.mask.isValid(source) ? static_cast<double>(values.pixels[source]) : noValue;
        };
        // Ranks by distance, then steps, then value. Only a real improvement counts, so two
        // equally good sources can't replace each other forever and the passes come to an end.
        const auto isBetter = [&](size_t i, const SourceOffset& offer, const SourceOffset& current) {
            if (!current.isReached()) return true;
            // Saves two look-ups of values in the temporary files for a source that the cell
            // already has.
            if (offer == current) return false;
            const std::pair offerRank(offer.squaredLength(), offer.steps()),
                currentRank(current.squaredLength(), current.steps());
            return offerRank != currentRank ? offerRank < currentRank : valueFrom(i, offer) < valueFrom(i, current);
        };
        bool hasChanged = true;
        // The two lowest bits of `pass` turn the direction: right and down, left and down, right
        // and up, left and up. As offsets are changed in place, a source can cross many cells in
        // one pass if it lies in the right direction. The last pass is the one that finds nothing
        // to change.
        for (unsigned pass = 0; hasChanged; ++pass) {
            hasChanged = false;
            for (int32_t y = 0; y < box.height; ++y) {
                if (y % 64 == 0) {
                    stopIfCancelled();
                    // The number of passes is unknown; each counts as a quarter of the remaining progress.
                    const double part = static_cast<double>(y) / box.height;
                    reportProgress(1 - std::pow(0.75, pass) * (1 - part / 4));
                }
                for (int32_t x = 0; x < box.width; ++x) {
                    const int32_t column = pass & 1 ? box.width - 1 - x : x, row = pass & 2 ? box.height - 1 - y : y;
                    const size_t i = values.index(column, row);
                    // Visits the set bits from the lowest up, clearing one each time: 0b10100
                    // gives neighbours 2 and 4. Cells inside the mask have no bits, so their
                    // sources stay as they are.
                    for (unsigned left = givers[i]; left != 0; left &= left - 1) {
                        const auto k = static_cast<size_t>(std::countr_zero(left));
                        // Needs no test of the bounds, because readStrip sets bits only for
                        // neighbours inside the box.
                        const SourceOffset& giver =
                            sourceOffsets[values.index(column + fmm::columnStep[k], row + fmm::rowStep[k])];
                        // Must come before the addition, or a step added to `unreached` would look
                        // like a real offset.
                        if (!giver.isReached()) continue;
                        // The step to the neighbour plus the neighbour's own way: if the one to
                        // the right has its source at 2 columns and -1 rows, this cell's is at 3
                        // and -1.
                        const SourceOffset offer{giver.columns + fmm::columnStep[k], giver.rows + fmm::rowStep[k]};
                        if (!isBetter(i, offer, sourceOffsets[i])) continue;
                        sourceOffsets[i] = offer;
                        hasChanged = true;
                    }
                }
            }
        }

        forEachStrip(box, [&](const Box& strip) {
            const OwnedPlane nearest(strip.width, strip.height, PT_F64);
            const PlaneView<double> found = nearest.plane().as<double>();
            // Strips are as wide as the box, so the cells of a strip follow each other without
            // gaps and one index serves both.
            const auto first = static_cast<size_t>(box.at(strip.column, strip.row));
            for (size_t i = 0; i < found.size(); ++i) {
                const SourceOffset& offset = sourceOffsets[first + i];
                found.mask.put(i, offset.isReached());
                // The values haven't been changed by the passes, so a source may lie in any strip,
                // even one that is already written.
                if (offset.isReached()) found.pixels[i] = valueFrom(first + i, offset);
            }
            writeNearest({0, strip, strip, true, {}}, nearest.plane());
        });
    }

    template<class Number>
    void readStrip(const Box& box, const Box& strip, const PlaneView<Number>& values,
                   std::span<SourceOffset> sourceOffsets, std::span<uint8_t> givers) {
        const OwnedPlane raster(strip.width, strip.height, PT_F64), mask = readCells(*mask_, strip, PT_U8);
        readChosen(*this, *raster_, keepChosen_, strip, raster.plane());
        const PlaneView<double> chosen = raster.plane().as<double>();
        // One more row on each side, as far as the box reaches, shows the zones of neighbours in
        // the adjoining strips. Without it, no source could cross from strip to strip.
        const Box around = fmm::intersection(strip.grown(1), box);
        const OwnedPlane zonePlane = readCells(*zones_, around);
        const PlaneView<double> zones = zonePlane.plane().as<double>();
        // Cells without a zone form a zone of their own, so sources spread among them but not into
        // the others.
        const auto sameZone = [&](size_t a, size_t b) {
            return zones.mask.isValid(a) ? zones.mask.isValid(b) && zones.pixels[a] == zones.pixels[b]
                                         : !zones.mask.isValid(b);
        };
        size_t i = 0;
        for (int32_t row = strip.row; row < strip.endRow(); ++row)
            for (int32_t column = strip.column; column < strip.endColumn(); ++column, ++i) {
                const auto cell = static_cast<size_t>(box.at(column, row));
                // The number behind an invalid cell has no meaning and might not fit the type, so
                // 0 is stored.
                values.pixels[cell] = static_cast<Number>(chosen.mask.isValid(i) ? chosen.pixels[i] : 0);
                values.mask.put(cell, chosen.mask.isValid(i));
                const bool isMasked = mask.plane().mask.isValid(i);
                const bool isSource = isMasked && (chosen.mask.isValid(i) || spreadNoData_);
                // If holes don't spread, a hole inside the mask gets neither a source nor givers.
                // It stays unreached, so paths can't lead through it.
                sourceOffsets[cell] = isSource ? SourceOffset{0, 0} : SourceOffset{};
                // Bits are only added, so the memory of the givers has to start as zeros.
                for (size_t k = 0; k < 8 && !isMasked; ++k) {
                    const int32_t c = column + fmm::columnStep[k], r = row + fmm::rowStep[k];
                    if (around.contains(c, r) &&
                        sameZone(static_cast<size_t>(around.at(column, row)), static_cast<size_t>(around.at(c, r))))
                        givers[cell] |= static_cast<uint8_t>(1 << k);
                }
            }
    }

    // zones_ is null if no zones are given, and this alone decides which of the two ways grid, run
    // and save take.
    const OperationInput *raster_ = nullptr, *mask_ = nullptr, *zones_ = nullptr;
    std::function<void(const Plane&)> keepChosen_;  // by value; other cells count as NoData
    bool spreadNoData_ = true, replaceNoData_ = false;
};

struct NibbleOperation final : OperationObject<NibbleOperation, Nibble> {
    static constexpr Guid clsid = classes::NibbleOperation;
    static constexpr auto className = "NibbleOperation";
    static constexpr auto purpose = "replaces cells outside of a mask by their nearest neighbours";
    static constexpr auto usage = "Raster Mask [Zone UseNoData NibbleNoData Raster.QueryFilter] -> Nibble";
    static constexpr auto details =
        "  Mask                    cells with data in it stay as they are\n"
        "  Zone                    others take only what lies in their own zone\n"
        "  UseNoData=false         holes inside of the mask don't spread\n"
        "  NibbleNoData=true       holes outside of it are filled, too\n"
        "  Raster.QueryFilter=\"Value > 3\"\n"
        "                          the values that count, by the raster's table; others are holes\n";
};
REGISTER_CLASS(NibbleOperation);

}  // namespace
}  // namespace vexa

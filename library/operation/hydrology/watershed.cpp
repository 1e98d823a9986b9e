// Labels each cell with the place that it drains to. With a raster "Sink", that is the first sink cell on its path;
// otherwise the sink or outlet where the path ends.
#include "operation/distance/source_table.h"
#include "operation/framework/operation_object.h"
#include "operation/hydrology/d8.h"
#include "operation/hydrology/label_operation.h"

namespace vexa {
namespace {

// With sinks, trace stores their labels in a second plane, and labelOf hands them to the base
// class; without sinks, the base class counts the ends. Which way is taken is settled in
// bindInputs, and layout has to match it.
class Watershed final : public LabelOperation {
    void bindInputs() override {
        directions_ = &input("Direction");
        sinks_ = optionalInput("Sink", InputKind::places);
        ids_ = sinks_ ? readSourceIds(*sinks_, argument("ValueField"), {}) : std::nullopt;
        const rstPixelType numbers = sinks_ ? typeForNumbers(*sinks_, ids_, true) : PT_S32;
        hasLongLabels = numbers != PT_S32;
        defineFrom(*directions_);
        givesLabels = sinks_ != nullptr;
        // A loop that meets no sink drains to none of the given places and gets no label; without
        // given sinks, it is a basin.
        keepsLoops = !givesLabels;
        OperationOutput basins{.type = numbers, .noData = rangeOf(numbers).minimum};
        if (sinks_ && !ids_ && isInteger(sinks_->info().type) && sinks_->info().type != PT_U32)
            basins = {.type = sinks_->info().type, .noData = sinks_->info().noData, .like = sinks_};
        basins.histogram = sinks_ ? binsLike(*sinks_, ids_) : IntegerBins();
        output(result = "Watershed", basins);
    }

    void trace(const OperationBlock& block, std::vector<int8_t>& directions) override {
        constexpr int mostOnLoop = 13;  // larger loops are basins of their own, separate from adjoining sinks
        // A path of 13 cells that returns to its start gets at most 13 / 2 = 6 cells away from it.
        // With one more cell, the codes are read 7 cells beyond the box.
        const d8::Codes codes(*this, *directions_, block.box.grown(mostOnLoop / 2 + 1));
        std::optional<OwnedPlane> sinks;
        if (sinks_) readCells(*sinks_, block.box, sinks.emplace(block.box.width, block.box.height, PT_F64).plane());
        for (int32_t row = block.box.row; row < block.box.endRow(); ++row)
            for (int32_t column = block.box.column; column < block.box.endColumn(); ++column) {
                const size_t i = block.indexOf(column, row);
                // Sinks are tested before the codes, so a sink cell keeps its label even where its
                // code is missing. ownEnd keeps adjoining sinks with different values apart.
                if (sinks && sinks->plane().mask.isValid(i)) {
                    directions[i] = ownEnd;
                    const double value = static_cast<double*>(sinks->plane().pixels)[i];
                    block.cells<double>(1)[i] = ids_ ? idOf(value) : std::trunc(value);
                    continue;
                }
                if (!codes.isValid(column, row)) continue;
                const int k = codes.direction(column, row);
                // Without a direction, the target is the cell itself.
                const int32_t toColumn = column + (k < 0 ? 0 : fmm::columnStep[static_cast<size_t>(k)]),
                              toRow = row + (k < 0 ? 0 : fmm::rowStep[static_cast<size_t>(k)]);
                if (sinks) {
                    // A path that stops without a sink, or runs out of the area, leaves its cells
                    // without a label.
                    if (k >= 0 && blocks().area.contains(toColumn, toRow)) directions[i] = static_cast<int8_t>(k);
                } else if (codes.isSink(column, row) || codes.isOnLoop(column, row, mostOnLoop)) {
                    directions[i] = end;
                } else {
                    // Where the next cell has no valid code, water leaves here. ownEnd makes such
                    // an outlet a basin of its own, even beside another outlet.
                    directions[i] = codes.isValid(toColumn, toRow) ? static_cast<int8_t>(k) : int8_t{ownEnd};
                }
            }
    }
    // 0 for values that aren't in the table.
    double idOf(double value) const {
        // The fraction is cut off before the lookup: 3.7 finds the id of 3.
        const auto id = ids_->find(static_cast<int64_t>(value));
        return id == ids_->end() ? 0 : static_cast<double>(id->second);
    }
    double labelOf(const OperationBlock& block, size_t i) override { return block.cells<double>(1)[i]; }
    // Plane 1, where trace writes and labelOf reads, exists only with sinks.
    std::vector<rstPixelType> layout() const override {
        return sinks_ ? std::vector<rstPixelType>{PT_S32, PT_F64} : std::vector<rstPixelType>{PT_S32};
    }

    const OperationInput *directions_ = nullptr, *sinks_ = nullptr;
    std::optional<SourceIds> ids_;  // ids of the sinks, if a field contains them
};

struct WatershedOperation final : OperationObject<WatershedOperation, Watershed> {
    static constexpr Guid clsid = classes::WatershedOperation;
    static constexpr auto className = "WatershedOperation";
    static constexpr auto purpose = "finds the cells that drain to each place";
    static constexpr auto usage = "Direction [Sink ValueField] -> Watershed";
    static constexpr auto details =
        "  Sink                    all its cells with data are places, so a background of 0 has to be NoData\n"
        "  ValueField=Zone         a field of its table with the number of each place; by default, the cell values\n";
};
REGISTER_CLASS(WatershedOperation);

}  // namespace
}  // namespace vexa

// Labels sinks, the cells from which no water flows on. Adjoining sinks share a label.
#include "operation/framework/operation_object.h"
#include "operation/hydrology/d8.h"
#include "operation/hydrology/label_operation.h"

namespace vexa {
namespace {

// trace marks each sink cell with end and leaves the other cells as they came. The base class then
// joins adjoining ends and counts them, so labels start at 1.
class Sink final : public LabelOperation {
    void bindInputs() override {
        directions_ = &input("Direction");
        defineFrom(*directions_);
        output(result = "Sink", {.type = PT_S32, .noData = rangeOf(PT_S32).minimum, .histogram = IntegerBins()});
    }
    void trace(const OperationBlock& block, std::vector<int8_t>& directions) override {
        const d8::Codes codes(*this, *directions_, block.box.grown(3));
        // The loops cover the whole box, not just ownCells as in StreamLink: a sink beside the
        // block has to be marked as well, or its pieces in two blocks couldn't be joined.
        for (int32_t row = block.box.row; row < block.box.endRow(); ++row)
            for (int32_t column = block.box.column; column < block.box.endColumn(); ++column)
                if (codes.isSink(column, row)) directions[block.indexOf(column, row)] = end;
    }
    const OperationInput* directions_ = nullptr;
};

struct SinkOperation final : OperationObject<SinkOperation, Sink> {
    static constexpr Guid clsid = classes::SinkOperation;
    static constexpr auto className = "SinkOperation";
    static constexpr auto purpose = "finds cells that water can't leave";
    static constexpr auto usage = "Direction -> Sink";
};
REGISTER_CLASS(SinkOperation);

}  // namespace
}  // namespace vexa

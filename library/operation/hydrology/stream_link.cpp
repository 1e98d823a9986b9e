// Divides streams into links. A link begins at a spring or at a confluence, and ends where the next link begins.
#include "operation/framework/operation_object.h"
#include "operation/hydrology/d8.h"
#include "operation/hydrology/label_operation.h"

#include <cmath>

namespace vexa {
namespace {

// Follows streams upwards: trace points each stream cell at the neighbour that flows into it, so a
// path ends at the top cell of its link, and the cells of a link share the label of that end.
class StreamLink final : public LabelOperation {
    void bindInputs() override {
        streams_ = &input("Raster", InputKind::amounts);
        directions_ = &input("Direction");
        defineFrom(*streams_);
        const rstPixelType type = streams_->info().type;
        if (!isReal(type)) fail(E_NOTIMPL, "The raster of streams holds complex numbers.");
        minFlow_ = argument("Value", 1.0);
        // In a raster of integers, a Value of 2.9 counts as 2, so cells of 2 are streams already.
        if (isInteger(type)) minFlow_ = std::trunc(minFlow_);
        keepsLoops = false;
        output(result = "Stream",
               {.type = PT_S32, .noData = rangeOf(PT_S32).minimum, .histogram = IntegerBins{0, 65536}});
    }
    void trace(const OperationBlock& block, std::vector<int8_t>& directions) override {
        const d8::Codes codes(*this, *directions_, block.box);
        const OwnedPlane owned = readCells(*streams_, block.box);
        const Plane& streams = owned.plane();
        const auto isStream = [&](int32_t column, int32_t row) {
            const size_t i = block.indexOf(column, row);
            return codes.isValid(column, row) && streams.mask.isValid(i) &&
                   static_cast<const double*>(streams.pixels)[i] >= minFlow_;
        };
        for (int32_t row = block.ownCells.row; row < block.ownCells.endRow(); ++row)
            for (int32_t column = block.ownCells.column; column < block.ownCells.endColumn(); ++column) {
                if (!isStream(column, row)) continue;
                int inflowDirection = -1, count = 0;
                // k leads from this cell to a neighbour, whose water arrives if its code points
                // the opposite way. Counting down leaves the lowest such k, which matters at cells
                // without a direction that have several inflows.
                for (int k = 7; k >= 0; --k) {
                    const int32_t c = column + fmm::columnStep[static_cast<size_t>(k)],
                                  r = row + fmm::rowStep[static_cast<size_t>(k)];
                    if (isStream(c, r) && codes.direction(c, r) == fmm::opposite(k)) {
                        inflowDirection = k;
                        ++count;
                    }
                }
                int8_t& direction = directions[block.indexOf(column, row)];
                // A spring (count 0) or a confluence (count 2 or more) starts a link; ownEnd keeps
                // it apart from the ends of other links beside it. With one inflow, the cell
                // belongs to the link above. A cell without a direction starts no link: it joins
                // an inflow, or keeps its entry if there is none.
                if (codes.direction(column, row) >= 0 && count != 1) direction = ownEnd;
                else if (count > 0) direction = static_cast<int8_t>(inflowDirection);
            }
    }

    const OperationInput *streams_ = nullptr, *directions_ = nullptr;
    double minFlow_ = 1;
};

struct StreamLinkOperation final : OperationObject<StreamLinkOperation, StreamLink> {
    static constexpr Guid clsid = classes::StreamLinkOperation;
    static constexpr auto className = "StreamLinkOperation";
    static constexpr auto purpose = "numbers the sections of streams between confluences";
    static constexpr auto usage = "Raster Direction [Value] -> Stream";
    static constexpr auto details =
        "  Value=100               cells of \"Raster\" from this value on are streams; else 1\n";
};
REGISTER_CLASS(StreamLinkOperation);

}  // namespace
}  // namespace vexa

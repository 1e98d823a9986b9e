#include "operation/hydrology/d8.h"

namespace vexa::d8 {

OwnedPlane readCodes(const Operation& operation, const OperationInput& input, const Box& box) {
    const rstPixelType type = input.info().type;
    if (!isInteger(type))
        fail(E_INVALIDARG, "\"" + input.name + "\" holds no flow directions: they are whole numbers.");
    OwnedPlane codes(box.width, box.height, PT_U8);
    if (type <= PT_U8) {
        operation.read(input, box, codes.plane());
        return codes;
    }
    const OwnedPlane wide(box.width, box.height, PT_S32);
    operation.read(input, box, wide.plane());
    const int32_t* const values = static_cast<const int32_t*>(wide.plane().pixels);
    for (size_t i = 0; i < wide.plane().size(); ++i)
        static_cast<uint8_t*>(codes.plane().pixels)[i] =
            static_cast<uint8_t>(values[i] >= 0 && values[i] < 256 ? values[i] : 0);
    codes.plane().valid.copy(0, wide.plane().valid, 0, wide.plane().size());
    return codes;
}

bool Codes::isSink(int32_t column, int32_t row) const {
    if (!isValid(column, row)) return false;
    int32_t c = column, r = row;
    for (int steps = 0; steps < 3; ++steps) {
        const int k = direction(c, r);
        if (k < 0) return steps == 0;
        c += fmm::columnStep[static_cast<size_t>(k)];
        r += fmm::rowStep[static_cast<size_t>(k)];
        if (c == column && r == row) return true;
    }
    return false;
}

}  // namespace vexa::d8

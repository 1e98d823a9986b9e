#include "operation/hydrology/d8.h"

namespace vexa::d8 {

void checkDirections(const OperationInput& input, const Plane& values, double greatest) {
    visitPlane(values, [&](const auto& view) {
        double beyond = greatest;
        view.forEachValid([&](const auto& cell) {
            const auto value = static_cast<double>(cell);
            if (!(value > greatest) || value == beyond) return;
            if (beyond != greatest)
                fail(E_INVALIDARG,
                     "\"" + input.name + "\" holds no flow directions. FlowDirection makes them of heights.");
            beyond = value;
        });
    });
}

OwnedPlane readCodes(const Operation& operation, const OperationInput& input, const Box& box) {
    const rstPixelType type = input.info().type;
    if (!isInteger(type))
        fail(E_INVALIDARG, "\"" + input.name + "\" holds no flow directions: they are whole numbers.");
    const size_t bands = input.shape->bands.size();
    if (type == PT_U8 && input.band == 1 && (bands == 8 || bands == 10))  // a part of the flow could pass for a code
        fail(E_INVALIDARG, "\"" + input.name + "\" holds how flow is split, and not " +
                               (bands == 8 ? "in a form that is followed: \"Partition\" or \"Dinfinity\" are."
                                           : "one direction for each cell, as it has to here."));
    OwnedPlane codes(box.width, box.height, PT_U8);
    if (type <= PT_U8) {
        operation.read(input, box, codes.plane());
        return codes;
    }
    const OwnedPlane wide(box.width, box.height, type);
    operation.read(input, box, wide.plane());
    checkDirections(input, wide.plane(), 255);
    visitPlane(wide.plane(), [to = static_cast<uint8_t*>(codes.plane().pixels)](const auto& view) {
        for (size_t i = 0; i < view.size(); ++i)
            to[i] = static_cast<uint8_t>(view.pixels[i] >= 0 && view.pixels[i] <= 255 ? view.pixels[i] : 0);
    });
    codes.plane().valid.copy(0, wide.plane().valid, 0, wide.plane().size());
    return codes;
}

Codes::Codes(const Operation& operation, const OperationInput& input, const Box& box)
    : box_(box), plane_(readCodes(operation, input, box)), directions_(static_cast<int8_t*>(plane_.plane().pixels)) {
    std::array<int8_t, 256> known;
    for (size_t code = 0; code < known.size(); ++code)
        known[code] = static_cast<int8_t>(directionOf(static_cast<uint8_t>(code)));
    const BitMask& valid = plane_.plane().valid;
    for (size_t i = 0; i < valid.size(); ++i)
        directions_[i] = valid.isValid(i) ? known[static_cast<uint8_t>(directions_[i])] : int8_t{-1};
    for (size_t k = 0; k < steps_.size(); ++k) steps_[k] = fmm::rowStep[k] * int64_t{box.width} + fmm::columnStep[k];
}

}  // namespace vexa::d8

/*
 * Reads rasters of flow codes, refuses those that seem to hold something else, and turns the codes
 * into direction numbers. Codes gets its plane from readCodes, which brings wider integers down to
 * bytes after checkDirections has seen them, and lets checkNoHeights judge the bytes. The
 * constructor then replaces each code by its direction in the same memory. Rasters of angles have
 * a check of their own, checkAngles, which shares the test for values out of range. Refusals are
 * E_INVALIDARG with the name of the input.
 */
#include "operation/hydrology/d8.h"

#include <algorithm>

namespace vexa::d8 {
namespace {

[[noreturn]] void refuse(const OperationInput& input) {
    fail(E_INVALIDARG, "\"" + input.name + "\" holds no flow directions. FlowDirection makes them of heights.");
}

[[noreturn]] void refuseFractions(const OperationInput& input) {
    fail(E_INVALIDARG, "\"" + input.name + "\" holds no flow directions: they are whole numbers.");
}

// Refuses the heights of low land, all of which could be flow codes. Only a few such values are single directions, but
// that is also true for the codes of flat areas. The difference: codes vary strongly from cell to cell, while heights
// fill a range and change gradually.
void checkNoHeights(const OperationInput& input, const Plane& codes) {
    const auto isTold = [](uint8_t code) { return code != 0 && code != undecidedCode; };
    const auto view = codes.as<uint8_t>();
    std::array<size_t, 256> counts{};
    view.forEachValid([&](uint8_t code) { ++counts[code]; });
    double cells = 0, singleDirections = 0, sum = 0, squares = 0;
    int leastCode = 255, greatestCode = 0, differentCodes = 0;
    for (int code = 1; code < undecidedCode; ++code) {
        const auto count = static_cast<double>(counts[static_cast<size_t>(code)]);
        if (count == 0) continue;
        cells += count;
        sum += count * code;
        squares += count * code * code;
        if (directionOf(static_cast<uint8_t>(code)) >= 0) singleDirections += count;
        leastCode = std::min(leastCode, code);
        greatestCode = code;
        ++differentCodes;
    }
    // Plain codes leave here: 1, 2, 4 and so on to 128 are 8 values over a span of 127, and 16 <=
    // 127. Without any codes it returns too, so `cells` isn't zero in the division below.
    if (differentCodes < 8 || 2 * differentCodes <= greatestCode - leastCode || 4 * singleDirections > cells) return;
    double steps = 0, stepSquares = 0;
    for (size_t i = 1; i < view.size(); ++i) {
        const uint8_t before = view.pixels[i - 1], here = view.pixels[i];
        // Compares neighbours within a row; the first cell of a row has none before it.
        if (i % static_cast<size_t>(codes.width) == 0 || !view.mask.isValid(i - 1) || !view.mask.isValid(i) ||
            !isTold(before) || !isTold(here))
            continue;
        ++steps;
        stepSquares += (here - before) * (here - before);
    }
    const double variance = squares / cells - sum / cells * (sum / cells);
    // Heights of 10 to 39 rising by 1 have a variance of about 75 and a mean squared step of 1,
    // and 4 < 75 refuses them. Unrelated neighbours have a mean squared step of about twice the
    // variance and pass.
    if (steps > 0 && 4 * stepSquares / steps < variance) refuse(input);
}

}  // namespace

void checkDirections(const OperationInput& input, const Plane& values, double greatestValue) {
    visitPlane(values, [&](const auto& view) {
        // Equal to the limit as long as nothing beyond it was found. One such value may fill many
        // cells, as a marker does, but a second one is refused: with a limit of 255, 65535 passes
        // alone, but not along with 300. NaN is ignored.
        double beyond = greatestValue;
        view.forEachValid([&](const auto& cell) {
            const auto value = static_cast<double>(cell);
            if (!(value > greatestValue) || value == beyond) return;
            if (beyond != greatestValue) refuse(input);
            beyond = value;
        });
    });
}

void checkAngles(const OperationInput& input, const Plane& angles) {
    checkDirections(input, angles, 360);
    size_t cells = 0, singleDirections = 0;
    unsigned foundCodes = 0;
    angles.as<float>().forEachValid([&](float angle) {
        if (!(angle >= 0) || angle == undecidedCode) return;
        ++cells;
        // Larger angles become 0 first, since converting a float that doesn't fit into uint8_t is
        // undefined.
        const auto code = static_cast<uint8_t>(angle < undecidedCode ? angle : 0);
        if (static_cast<float>(code) == angle && directionOf(code) >= 0) {
            ++singleDirections;
            foundCodes |= code;
        }
    });
    // One code alone may be the angle of an even slope. Codes 1 and 4 together give 5, which has
    // two bits, and are refused if such cells are the majority.
    if (2 * singleDirections > cells && !std::has_single_bit(foundCodes)) refuseFractions(input);
}

OwnedPlane readCodes(const Operation& operation, const OperationInput& input, const Box& box) {
    const rstPixelType type = input.info().type;
    if (!isInteger(type)) refuseFractions(input);
    const size_t bands = input.shape->bands.size();
    // Refuses bands with the shares of divided flow, as their values would be taken for codes.
    if (type == PT_U8 && input.band == 1 && (bands == 8 || bands == 10))
        fail(E_INVALIDARG, "\"" + input.name + "\" holds how flow is split, and not " +
                               (bands == 8 ? "in a form that is followed: \"Partition\" or \"Dinfinity\" are."
                                           : "one direction for each cell, as it has to here."));
    if (type <= PT_U8) {
        OwnedPlane codes = operation.readCells(input, box, PT_U8);
        checkNoHeights(input, codes.plane());
        return codes;
    }
    const OwnedPlane widePlane = operation.readCells(input, box, type);
    // Has to see the wide values, as those out of range become 0 below.
    checkDirections(input, widePlane.plane(), 255);
    OwnedPlane codes(box.width, box.height, PT_U8);
    visitPlane(widePlane.plane(), [to = static_cast<uint8_t*>(codes.plane().pixels)](const auto& view) {
        // Without the test of the range, 257 would wrap to 1 and pass for a code.
        for (size_t i = 0; i < view.size(); ++i)
            to[i] = static_cast<uint8_t>(view.pixels[i] >= 0 && view.pixels[i] <= 255 ? view.pixels[i] : 0);
    });
    codes.plane().mask.copy(0, widePlane.plane().mask, 0, widePlane.plane().size());
    checkNoHeights(input, codes.plane());
    return codes;
}

// directions_ points to the pixels of plane_, so plane_ has to be initialised first.
Codes::Codes(const Operation& operation, const OperationInput& input, const Box& box)
    : box_(box), plane_(readCodes(operation, input, box)), directions_(static_cast<int8_t*>(plane_.plane().pixels)) {
    std::array<int8_t, 256> known;
    for (size_t code = 0; code < known.size(); ++code)
        known[code] = static_cast<int8_t>(directionOf(static_cast<uint8_t>(code)));
    const BitMask& valid = plane_.plane().mask;
    // Works in place, so it can run just once. The cast back to uint8_t keeps code 128 from
    // becoming the index -128. Cells without data get -1.
    for (size_t i = 0; i < valid.size(); ++i)
        directions_[i] = valid.isValid(i) ? known[static_cast<uint8_t>(directions_[i])] : int8_t{-1};
    // Index offsets: with a width of 100, one row down and one column left is 99. They don't
    // notice the edge of the box, which callers have to check.
    for (size_t k = 0; k < steps_.size(); ++k) steps_[k] = fmm::rowStep[k] * int64_t{box.width} + fmm::columnStep[k];
}

}  // namespace vexa::d8

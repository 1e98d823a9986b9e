// Flow directions in the D8 model (O'Callaghan and Mark 1984), as stored in rasters. Direction k (0 to 7, clockwise
// from east) has the code 2^k. Any other value, such as a sum of codes, means that the flow direction is undecided.
#pragma once

#include "operation/framework/operation.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstdlib>

namespace vexa::d8 {

inline constexpr uint8_t undecidedCode = 255;  // code of cells without a lower neighbour

// The direction for a code; -1 for all other values.
inline int directionOf(uint8_t code) { return std::has_single_bit(code) ? std::countr_zero(code) : -1; }
inline uint8_t codeOf(int direction) { return static_cast<uint8_t>(1u << direction); }

// The angle of a direction, in degrees counterclockwise from east.
inline double angleOf(int direction) { return direction == 0 ? 0 : (8 - direction) * 45; }

// Raises E_INVALIDARG if part of a raster obviously contains no flow directions, but heights, for example. A single
// value above `greatestValue` is accepted, as it may be an undeclared NoData value; several aren't.
void checkDirections(const OperationInput& input, const Plane& values, double greatestValue);
// The same check for angles in degrees. Also refuses D8 codes that were stored as floating-point numbers, which would
// be misread as angles.
void checkAngles(const OperationInput& input, const Plane& angles);

// Reads the codes in part of a raster of any integer type. Values outside of 1 to 255 become 0.
OwnedPlane readCodes(const Operation& operation, const OperationInput& input, const Box& box);

class Codes {
public:
    Codes(const Operation& operation, const OperationInput& input, const Box& box);

    bool isValid(int32_t column, int32_t row) const {
        return box_.contains(column, row) && plane_.plane().mask.isValid(static_cast<size_t>(box_.at(column, row)));
    }
    // -1 if the direction is undecided or the cell has no data.
    int direction(int32_t column, int32_t row) const {
        return box_.contains(column, row) ? directions_[box_.at(column, row)] : -1;
    }
    // Whether the cell's direction is undecided, or it lies on a loop of two or three cells. The box must contain the
    // two cells beside this one.
    bool isSink(int32_t column, int32_t row) const {
        const int64_t i = box_.at(column, row);
        if (directions_[i] < 0) return plane_.plane().mask.isValid(static_cast<size_t>(i));
        int64_t n = i + steps_[directions_[i]];
        for (int more = 0; more < 2; ++more) {
            if (directions_[n] < 0) return false;
            n += steps_[directions_[n]];
            if (n == i) return true;
        }
        return false;
    }

    // Whether the flow from a cell returns to it within `most` cells. The box must contain half as many cells on each
    // side.
    bool isOnLoop(int32_t column, int32_t row, int most) const {
        int64_t i = box_.at(column, row);
        for (int left = most - 1, east = 0, south = 0; left >= 0; --left) {
            const int8_t k = directions_[i];
            if (k < 0) return false;
            east += fmm::columnStep[static_cast<size_t>(k)];
            south += fmm::rowStep[static_cast<size_t>(k)];
            if (east == 0 && south == 0) return true;
            if (std::max(std::abs(east), std::abs(south)) > left) return false;
            i += steps_[static_cast<size_t>(k)];
        }
        return false;
    }

private:
    Box box_;
    OwnedPlane plane_;
    int8_t* directions_;  // stored in the memory of the codes
    std::array<int64_t, 8> steps_;
};

}  // namespace vexa::d8

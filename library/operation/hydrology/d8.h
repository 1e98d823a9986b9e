// Flow directions as rasters hold them. A direction k (0 to 7, clockwise from east) has the code 2^k. Any other value, such
// as a sum of codes, says that the cell has no single way out.
#pragma once

#include "operation/framework/operation.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstdlib>

namespace vexa::d8 {

inline constexpr uint8_t undecided = 255;  // what cells get from which no way leads down

// The direction of a code; -1 for what is none.
inline int directionOf(uint8_t code) { return std::has_single_bit(code) ? std::countr_zero(code) : -1; }
inline uint8_t codeOf(int direction) { return static_cast<uint8_t>(1u << direction); }

// Degrees counterclockwise from east.
inline double angleOf(int direction) { return direction == 0 ? 0 : (8 - direction) * 45; }

// Raises E_INVALIDARG for a part of a raster that holds heights, say, which would be followed to somewhere. One value beyond the
// greatest direction may mark holes that its file doesn't tell of; several don't.
void checkDirections(const OperationInput& input, const Plane& values, double greatest);
// The same for angles in degrees. Codes that were stored as fractions are refused, too: as angles they lead elsewhere.
void checkAngles(const OperationInput& input, const Plane& angles);

// The codes of a part of a raster, whatever integers it holds: what isn't one of 1 to 255 becomes 0.
OwnedPlane readCodes(const Operation& operation, const OperationInput& input, const Box& box);

class Codes {
public:
    Codes(const Operation& operation, const OperationInput& input, const Box& box);

    bool isValid(int32_t column, int32_t row) const {
        return box_.contains(column, row) && plane_.plane().valid.isValid(static_cast<size_t>(box_.at(column, row)));
    }
    // -1 where there is no single one, or no data.
    int direction(int32_t column, int32_t row) const {
        return box_.contains(column, row) ? directions_[box_.at(column, row)] : -1;
    }
    // Without a single way out, or in a loop of two or three cells. The box has to hold the two cells beside this one.
    bool isSink(int32_t column, int32_t row) const {
        const int64_t i = box_.at(column, row);
        if (directions_[i] < 0) return plane_.plane().valid.isValid(static_cast<size_t>(i));
        int64_t n = i + steps_[directions_[i]];
        for (int more = 0; more < 2; ++more) {
            if (directions_[n] < 0) return false;
            n += steps_[directions_[n]];
            if (n == i) return true;
        }
        return false;
    }

    // Whether the way from a cell comes back to it after so many cells at most. The box has to hold half as many around it.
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
    int8_t* directions_;  // in place of the codes
    std::array<int64_t, 8> steps_;
};

}  // namespace vexa::d8

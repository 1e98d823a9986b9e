// The flow out of each cell, in any of the forms in which flow directions are stored: a D8 code, an angle (32-bit
// float) that divides the flow between two neighbours, or ten bands with the shares of all eight neighbours.
#pragma once

#include "operation/hydrology/d8.h"

#include <cmath>

namespace vexa {

class FlowField {
public:
    enum Kind { codes, angles, shares };
    static Kind kindOf(const OperationInput& input) {
        if (input.shape->bands.size() == 10 && input.info().type == PT_U8) return shares;
        return isInteger(input.info().type) ? codes : angles;
    }

    // Types of the planes that store the flow in a box, for operations that keep them.
    static std::vector<rstPixelType> layout(const OperationInput& input) {
        const Kind kind = kindOf(input);
        return std::vector<rstPixelType>(kind == shares ? 8 : 1, kind == angles ? PT_F32 : PT_U8);
    }
    static void readPlanes(const Operation& operation, const OperationInput& input, const Box& box,
                           std::span<OwnedPlane> planes) {
        const Kind kind = kindOf(input);
        if (kind == codes) {
            planes[0] = d8::readCodes(operation, input, box);
            return;
        }
        OperationInput band = input;
        for (OwnedPlane& plane : planes) {
            operation.readCells(band, box, plane.plane());
            if (kind == angles) {
                d8::checkAngles(input, plane.plane());
                straighten(plane.plane());
            }
            ++band.band;
        }
    }

    FlowField(const OperationInput& input, std::span<const OwnedPlane> planes)
        : kind_(kindOf(input)), planes_(planes) {}
    FlowField(const Operation& operation, const OperationInput& input, const Box& box) : kind_(kindOf(input)) {
        for (const rstPixelType type : layout(input)) ownPlanes_.emplace_back(box.width, box.height, type);
        readPlanes(operation, input, box, ownPlanes_);
        planes_ = ownPlanes_;
    }

    const BitMask& mask() const { return planes_[0].plane().mask; }
    // The share of a cell's flow that goes to its neighbour in a direction.
    double share(size_t i, int direction) const {
        if (!mask().isValid(i)) return 0;
        if (kind_ == codes) return cells<uint8_t>(0)[i] == d8::codeOf(direction);
        if (kind_ == shares) return cells<uint8_t>(static_cast<size_t>(direction))[i] / 200.0;
        const double angle = static_cast<double>(cells<float>(0)[i]);
        if (!(angle >= 0)) return 0;
        const double apart = fromZero(angle - d8::angleOf(direction));
        return apart < 45 ? 1 - apart / 45 : 0;
    }

private:
    // Angles may have been rounded since, as radians or by a compression with losses. A hair beside the direction of a
    // neighbour, a cell would also send a trace of its water to the next one. If that one flows back, both lie on a loop,
    // and a whole river ends there.
    static void straighten(const Plane& angles) {
        constexpr float hair = 0.0051F;  // for angles with two decimals
        angles.as<float>().forEachValid([](float& angle) {
            const float direction = std::round(angle / 45) * 45;
            if (std::abs(angle - direction) < hair) angle = direction;
        });
    }
    template<class T> const T* cells(size_t plane) const {
        return static_cast<const T*>(planes_[plane].plane().pixels);
    }
    // The absolute value of std::remainder(degrees, 360), which is much slower.
    static double fromZero(double degrees) {
        const double size = std::abs(degrees);
        return size <= 180 ? size : std::abs(size <= 540 ? size - 360 : std::remainder(size, 360));
    }

    Kind kind_;
    Planes ownPlanes_;
    std::span<const OwnedPlane> planes_;
};

}  // namespace vexa

// Where the water of each cell goes, whatever raster tells of it: codes of one direction each, angles (32-bit floats) that
// split the flow between two neighbours, or ten bands with the shares of all eight, as flow direction writes them.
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

    FlowField(const Operation& operation, const OperationInput& input, const Box& box) : kind_(kindOf(input)) {
        if (kind_ == codes) {
            planes_.push_back(d8::readCodes(operation, input, box));
            return;
        }
        OperationInput band = input;
        for (int32_t i = 0; i < (kind_ == shares ? 8 : 1); ++i) {
            band.band = i + 1;
            planes_.emplace_back(box.width, box.height, kind_ == shares ? PT_U8 : PT_F32);
            operation.read(band, box, planes_.back().plane());
            if (kind_ == angles) d8::checkAngles(input, planes_.back().plane());
        }
    }

    const BitMask& valid() const { return planes_[0].plane().valid; }
    // Which part of a cell's flow goes to its neighbour in a direction.
    double share(size_t i, int direction) const {
        if (!valid().isValid(i)) return 0;
        if (kind_ == codes) return cells<uint8_t>(0)[i] == d8::codeOf(direction);
        if (kind_ == shares) return cells<uint8_t>(static_cast<size_t>(direction))[i] / 200.0;
        const double angle = static_cast<double>(cells<float>(0)[i]);
        if (!(angle >= 0)) return 0;
        const double apart = std::abs(std::remainder(angle - d8::angleOf(direction), 360));
        return apart < 45 ? 1 - apart / 45 : 0;
    }

private:
    template<class T> const T* cells(size_t plane) const {
        return static_cast<const T*>(planes_[plane].plane().pixels);
    }
    Kind kind_;
    Planes planes_;
};

}  // namespace vexa

#include "sensor/radar/range_scale.h"

#include "platform/com/error.h"

#include <cmath>

namespace vexa {

RangeScale::RangeScale(const Record& record, double slantRange, double groundLength)
    : factors_(record.toSlant.empty() ? record.toGround : record.toSlant),
      origin_(record.toSlant.empty() ? record.slantOrigin : 0),
      groundOrigin_(record.groundOrigin),
      ownIsSlant_(!record.toSlant.empty()) {
    const auto endAt = [&](double x) {
        const auto [y, slope] = valueAndSlope(x);
        return End{x, y, slope};
    };
    if (ownIsSlant_) {
        sourceScale_ = endAt(record.groundOrigin);
        targetScale_ = endAt(record.groundOrigin + groundLength);
    } else {
        // The slope of ground range over slant range decreases, so Newton's steps approach the end and never pass it.
        sourceScale_ = endAt(slantRange);
        double x = slantRange;
        for (int i = 0; i < 50; ++i) {
            const auto [y, slope] = valueAndSlope(x);
            const double step = (record.groundOrigin + groundLength - y) / slope;
            x += step;
            if (!(std::fabs(step) > 1e-6)) break;
        }
        targetScale_ = endAt(x);
    }
    if (!(sourceScale_.slope > 0 && targetScale_.slope > 0 && targetScale_.x > sourceScale_.x &&
          targetScale_.y > sourceScale_.y))
        fail(E_FAIL, "The conversion between slant and ground range doesn't grow with the range.");
}

std::pair<double, double> RangeScale::valueAndSlope(double x) const {
    double value = 0, slope = 0;
    for (size_t i = factors_.size(); i-- > 0;) {
        slope = slope * (x - origin_) + value;
        value = value * (x - origin_) + factors_[i];
    }
    return {value, slope};
}

double RangeScale::forward(double x) const {
    if (x < sourceScale_.x) return sourceScale_.y + (x - sourceScale_.x) * sourceScale_.slope;
    if (x > targetScale_.x) return targetScale_.y + (x - targetScale_.x) * targetScale_.slope;
    return valueAndSlope(x).first;
}

double RangeScale::reverse(double y) const {
    if (!(y > sourceScale_.y)) return sourceScale_.x + (y - sourceScale_.y) / sourceScale_.slope;
    if (y > targetScale_.y) return targetScale_.x + (y - targetScale_.y) / targetScale_.slope;
    double x =
        sourceScale_.x + (targetScale_.x - sourceScale_.x) * (y - sourceScale_.y) / (targetScale_.y - sourceScale_.y);
    for (int i = 0; i < 20; ++i) {
        const auto [value, slope] = valueAndSlope(x);
        const double step = (y - value) / slope;
        x += step;
        if (!(std::fabs(step) > 1e-6)) break;  // a micrometre
    }
    return x;
}

}  // namespace vexa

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
        from_ = endAt(record.groundOrigin);
        to_ = endAt(record.groundOrigin + groundLength);
    } else {
        // The slope of ground range over slant range decreases, so Newton's steps approach the end and never pass it.
        from_ = endAt(slantRange);
        double x = slantRange;
        for (int i = 0; i < 50; ++i) {
            const auto [y, slope] = valueAndSlope(x);
            const double step = (record.groundOrigin + groundLength - y) / slope;
            x += step;
            if (!(std::fabs(step) > 1e-6)) break;
        }
        to_ = endAt(x);
    }
    if (!(from_.slope > 0 && to_.slope > 0 && to_.x > from_.x && to_.y > from_.y))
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
    if (x < from_.x) return from_.y + (x - from_.x) * from_.slope;
    if (x > to_.x) return to_.y + (x - to_.x) * to_.slope;
    return valueAndSlope(x).first;
}

double RangeScale::reverse(double y) const {
    if (!(y > from_.y)) return from_.x + (y - from_.y) / from_.slope;
    if (y > to_.y) return to_.x + (y - to_.y) / to_.slope;
    double x = from_.x + (to_.x - from_.x) * (y - from_.y) / (to_.y - from_.y);
    for (int i = 0; i < 20; ++i) {
        const auto [value, slope] = valueAndSlope(x);
        const double step = (y - value) / slope;
        x += step;
        if (!(std::fabs(step) > 1e-6)) break;  // a micrometre
    }
    return x;
}

}  // namespace vexa

#include "sensor/radar/range_doppler.h"

#include "platform/com/error.h"
#include "sensor/radar/range_contour.h"

#include <algorithm>
#include <cmath>

namespace vexa {

RangeDopplerModel::RangeDopplerModel(RangeDopplerScene scene) : scene_(std::move(scene)) {
    const auto known = [](double value) { return std::isfinite(value) && value != 0; };
    if (scene_.lines < 1 || scene_.samples < 1 || !known(scene_.lineInterval) || !std::isfinite(scene_.firstLineTime) ||
        !(scene_.sampleSpacing > 0) || !known(scene_.sampleSpacing) || !std::isfinite(scene_.slantRange))
        fail(E_FAIL, "The radar image lacks its size, its times or its ranges.");
    // Products with the latest line first may list these records in the same order.
    if (auto& records = scene_.groundScales; !records.empty() && records.front().time > records.back().time)
        std::ranges::reverse(records);
    for (const auto& record : scene_.groundScales)
        scales_.emplace_back(record, scene_.slantRange, scene_.samples * scene_.sampleSpacing);
    for (size_t i = 1; i < scene_.groundScales.size(); ++i)
        if (!(scene_.groundScales[i].time > scene_.groundScales[i - 1].time))
            fail(E_FAIL, "The records of ground ranges don't follow each other in time.");
    middle_ = timeOf((scene_.lines - 1) / 2.0);
    const auto [first, last] = std::minmax({timeOf(-1), timeOf(scene_.lines)});
    earliest_ = std::min(first, scene_.orbit.startTime());
    latest_ = std::max(last, scene_.orbit.endTime());
}

// The record nearest in time is used without interpolation, as producers do when they place the pixels. Interpolated
// records would be off by a pixel or two.
const RangeScale& RangeDopplerModel::scaleAt(double time) const {
    const auto& records = scene_.groundScales;
    const auto after = std::ranges::upper_bound(records, time, {}, &RangeScale::Record::time);
    auto best = static_cast<size_t>(after - records.begin());
    if (best > 0 && (best == records.size() || time - records[best - 1].time <= records[best].time - time)) --best;
    return scales_[best];
}

double RangeDopplerModel::slantRangeOf(double sample, double time) const {
    if (scales_.empty()) return scene_.slantRange + sample * scene_.sampleSpacing;
    return scaleAt(time).toSlant(sample * scene_.sampleSpacing);
}

RangeDopplerModel::Pixel RangeDopplerModel::toImage(const Geocentric& ground, double& nearestTime) const {
    constexpr double noValue = std::numeric_limits<double>::quiet_NaN();
    // Newton's method for the time of closest approach. It is safe, because the satellite passes each place once and
    // its speed towards the place falls steadily.
    double time = nearestTime;
    Orbit::State state;
    Geocentric toPlace;
    for (int i = 0;; ++i) {
        state = scene_.orbit.stateAt(time);
        toPlace = minus(ground, state.position);
        const double step =
            dot(toPlace, state.velocity) / (dot(state.velocity, state.velocity) - dot(toPlace, state.acceleration));
        // A search can't work far outside of the orbit's vectors. But these may cover only a part of the image.
        const double next = std::clamp(time + step, earliest_, latest_);
        const double moved = std::fabs(next - time);
        time = next;
        if (moved < std::fabs(scene_.lineInterval) * 1e-6) break;
        if (!(moved < 1e9) || i == 30) return {noValue, noValue, noValue, noValue};
    }
    const double line = (time - scene_.firstLineTime) / scene_.lineInterval;
    constexpr double edge = 0.51;  // in lines: half a line, and the rounding error of a way to the ground and back
    if (!(line >= -edge && line <= scene_.lines - 1 + edge)) return {noValue, noValue, noValue, noValue};
    // A place at the same distance on the other side of the orbit has the same time and range, but isn't in the image.
    if (scene_.looksRight && *scene_.looksRight != (dot(toPlace, cross(state.velocity, state.position)) > 0))
        return {noValue, noValue, noValue, noValue};
    nearestTime = time;
    const double range = lengthOf(toPlace);
    const double along = scales_.empty() ? range - scene_.slantRange : scaleAt(time).toGround(range);
    return {line, along / scene_.sampleSpacing, time, range};
}

std::optional<Geodetic> RangeDopplerModel::toGround(double line, double sample, double height) const {
    const double time = timeOf(line);
    return toGroundAt(time, slantRangeOf(sample, time), height);
}

std::optional<Geodetic> RangeDopplerModel::toGroundAt(double time, double slantRange, double height) const {
    const Orbit::State state = scene_.orbit.stateAt(time);
    return groundOnContour({state.position, state.velocity, slantRange, 0, scene_.looksRight.value_or(true)}, height);
}

}  // namespace vexa

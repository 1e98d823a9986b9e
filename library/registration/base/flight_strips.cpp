#include "registration/base/flight_strips.h"

#include "platform/com/error.h"

namespace vexa {
namespace {

constexpr double still = 0.001;  // closer places count as one
constexpr double sharp = 0.15 * std::numbers::pi, slight = 0.06 * std::numbers::pi;
// A strip ends at a step that is longer than this many times the average: `farStep` by itself, `farStepInTurn` together
// with a slight turn.
constexpr double farStep = 6, farStepInTurn = 3;

}  // namespace

std::vector<StripPlace> flightStrips(std::span<const Coord> places) {
    if (places.size() < 2) fail(E_FAIL, "There are fewer than two images to find strips in.");
    std::vector<StripPlace> stripPlaces;
    int32_t strip = 1;
    size_t imagesInStrip = 0,
           withoutHeading = 0;  // images in the strip so far; the last of them that still lack a heading
    double total = 0, steps = 0, lastHeading = NAN;
    for (size_t i = 0; i < places.size(); ++i) {
        const bool isLast = i + 1 == places.size();
        double heading = lastHeading, step = 0;
        if (!isLast) {
            const double dx = places[i + 1].x - places[i].x, dy = places[i + 1].y - places[i].y;
            if (std::fabs(dx) < still && std::fabs(dy) < still) {
                if (imagesInStrip == 0) lastHeading = heading = NAN;
            } else {
                step = std::hypot(dx, dy);
                lastHeading = std::atan2(dy, dx);
                if (imagesInStrip == withoutHeading) heading = lastHeading;  // the strip has no heading yet
            }
        }
        stripPlaces.push_back({strip, heading});
        ++imagesInStrip;
        if (std::isnan(heading)) {
            ++withoutHeading;
        } else {
            for (; withoutHeading > 0; --withoutHeading) stripPlaces[i - withoutHeading].heading = heading;
        }
        bool ends = isLast;
        if (step > 0) {
            const double turn = std::isnan(heading) ? 0 : angleBetween(heading, lastHeading),
                         average = total / steps;  // NaN at first
            ends = turn >= sharp || step > farStep * average || (turn >= slight && step > farStepInTurn * average);
            if (!ends) {
                total += step;
                ++steps;
            }
        }
        if (!ends) continue;
        if (imagesInStrip > 1) ++strip;
        else stripPlaces.back().strip = 0;
        imagesInStrip = withoutHeading = 0;
    }
    return stripPlaces;
}

}  // namespace vexa

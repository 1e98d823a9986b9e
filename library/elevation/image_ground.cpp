// The outline begins with the four sides of the image. Where an oblique image shows the horizon between two corners, an
// additional side is inserted that follows the line where the visible ground ends.
#include "elevation/image_ground.h"

#include "platform/com/error.h"
#include "platform/geometry/vector3.h"

namespace vexa {
namespace {

Coord operator+(Coord a, Coord b) { return {a.x + b.x, a.y + b.y}; }
Coord operator-(Coord a, Coord b) { return {a.x - b.x, a.y - b.y}; }
Coord operator*(Coord a, double by) { return {a.x * by, a.y * by}; }
double squaredLength(Coord a) { return a.x * a.x + a.y * a.y; }

// One component is enough, as points without ground have NaN in the first.
bool isGround(const Geocentric& point) { return std::isfinite(point[0]); }

struct Side {
    Coord start, end;             // image coordinates
    Geocentric ground;            // the ground point at `start`
    bool followsHorizon = false;  // follows the end of the visible ground
    double weight = 0;
};

}  // namespace

Geocentric ImageRays::directionOf(Coord at) const {
    return unit(plus(plus(scaled(axisU, at.x), scaled(axisV, at.y)), axisW));
}

Geocentric ImageGround::groundAt(Coord image) const {
    const Geocentric direction = image_.directionOf(image);
    // A ray without a finite distance misses the ground and gives NaN, which isGround detects.
    const double distance = distance_(direction), none = std::numeric_limits<double>::quiet_NaN();
    return std::isfinite(distance) ? plus(image_.position, scaled(direction, distance)) : Geocentric{none, none, none};
}

// Finds the border of the visible ground by bisection. `seeing` must show ground and `blind` must
// not. Both move towards each other, and callers use `seeing` afterwards as the image position of
// the last ground.
Geocentric ImageGround::lastGround(Coord& seeing, Coord& blind) const {
    for (int halves = 0; halves < 64 && squaredLength(seeing - blind) > exactness_ * exactness_; ++halves) {
        const Coord middle = (seeing + blind) * 0.5;
        (isAt(middle) ? seeing : blind) = middle;
    }
    return groundAt(seeing);
}

// Moves from a point along `step`, which doubles each time, until visible ground begins or ends there.
Geocentric ImageGround::groundBeside(Coord from, Coord step) const {
    const bool sees = isAt(from);
    // The stretches are 1, 2, 4 and so on times `step`, and `from` follows, so the border lies
    // within the latest stretch once visibility changes.
    for (int probe = 0; probe <= 20; ++probe, step = step * 2) {
        Coord next = from + step;
        if (isAt(next) != sees) return sees ? lastGround(from, next) : lastGround(next, from);
        from = next;
    }
    fail(E_FAIL, "The line up to which the image shows ground can't be followed.");
}

std::vector<Geocentric> ImageGround::outline(const Box2& area, int32_t pointCount) const {
    // In this order {step.y, -step.x} points into the image on all four sides, on which the search
    // for ground below relies.
    const Coord corners[] = {
        {area.xMax, area.yMin}, {area.xMin, area.yMin}, {area.xMin, area.yMax}, {area.xMax, area.yMax}};
    Geocentric seen[4];
    for (size_t i = 0; i < 4; ++i) seen[i] = groundAt(corners[i]);
    std::vector<Side> sides;
    // A side with ground at neither corner is dropped. If no corner sees ground, the outline stays
    // empty.
    for (size_t i = 0; i < 4; ++i)
        if (const size_t next = (i + 1) % 4; isGround(seen[i]) || isGround(seen[next]))
            sides.push_back({corners[i], corners[next], seen[i]});

    for (size_t i = 0; i < sides.size(); ++i) {
        const size_t next = (i + 1) % sides.size();
        // A blind start means that ground ends on this side and begins again on the next one. If
        // only the first two corners see ground, three sides remain, and the horizon goes between
        // the second and the third.
        if (isGround(sides[next].ground)) continue;
        Side& before = sides[i];
        Side& after = sides[next];
        Coord leaving = before.start, returning = after.end;
        const Geocentric end = lastGround(leaving, before.end), begin = lastGround(returning, after.start);
        before.end = leaving;
        after.start = returning;
        after.ground = begin;
        // Must come last, as inserting invalidates `before` and `after`. The side behind the
        // horizon has ground at its start by now, so it isn't handled twice.
        sides.insert(sides.begin() + static_cast<ptrdiff_t>(i) + 1, {leaving, returning, end, true});
    }

    std::vector<Geocentric> outline;
    double totalWeight = 0;
    for (size_t i = 0; i < sides.size(); ++i) {  // weighted by the area between the side and the point below the camera
        const Geocentric& next = sides[(i + 1) % sides.size()].ground;
        sides[i].weight =
            std::fabs(dot(image_.position, cross(sides[i].ground, next))) * (sides[i].followsHorizon ? 3 : 1);
        totalWeight += sides[i].weight;
    }
    for (const Side& side : sides) {
        outline.push_back(side.ground);
        // Each side takes its share of the points still left, so what rounding drops passes to
        // later sides. With 20 points and four equal sides the first gets 20 / 4 = 5, its start
        // and four more, and the second 15 / 3 = 5.
        const double left = pointCount - static_cast<double>(outline.size() - 1),
                     share = left * side.weight / totalWeight;
        totalWeight -= side.weight;
        // The negated comparison also catches a share of NaN, which a total weight of zero gives;
        // such a side adds just its start.
        if (pointCount <= 5 || !(share >= 2)) continue;
        const double count = std::floor(std::min(share, left));
        const Coord step = (side.end - side.start) * (1 / count);
        const Coord inwards = Coord{step.y, -step.x} * std::sqrt(squaredLength(step));
        for (double i = 1; i < count; ++i) {
            const Coord point = side.start + step * i;
            // The straight line between the ends of a horizon side isn't the border itself, so NaN
            // forces a search there.
            Geocentric ground = side.followsHorizon ? Geocentric{std::nan("")} : groundAt(point);
            // From a horizon point that sees ground the border lies outwards, from a blind one
            // inwards. Blind points on a side of the image search inwards too.
            if (!isGround(ground))
                ground = groundBeside(point, side.followsHorizon && isAt(point) ? inwards * -1 : inwards);
            if (isGround(ground)) outline.push_back(ground);
        }
    }
    return outline;
}

}  // namespace vexa

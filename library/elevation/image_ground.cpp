// The outline of an image on the ground. It starts with the four sides of the image; where the view leaves the ground
// between two corners, a side is put in that follows the line up to which ground is seen.
#include "elevation/terrain.h"

#include "platform/com/error.h"

namespace vexa {
namespace {

Coord operator+(Coord a, Coord b) { return {a.x + b.x, a.y + b.y}; }
Coord operator-(Coord a, Coord b) { return {a.x - b.x, a.y - b.y}; }
Coord operator*(Coord a, double by) { return {a.x * by, a.y * by}; }
double squared(Coord a) { return a.x * a.x + a.y * a.y; }

bool isGround(const Geocentric& point) { return std::isfinite(point[0]); }

struct Side {
    Coord start, end;     // in the image
    Geocentric ground;    // that is seen at the start
    bool across = false;  // put in where the view leaves the ground
    double weight = 0;
};

class View {
public:
    View(const TerrainHelper& terrain, const ImageRays& image, double maxDistance)
        : terrain_(terrain), image_(image), maxDistance_(maxDistance) {}

    bool seesGround(Coord at) const { return terrain_.IsOccluded(image_.position, ray(at), maxDistance_); }
    Geocentric groundAt(Coord at) const {
        const Geocentric direction = ray(at);
        const double distance = terrain_.Intersect(image_.position, direction, maxDistance_);
        Geocentric point;
        for (size_t i = 0; i < 3; ++i)
            point[i] = distance < maxDistance_ ? image_.position[i] + distance * direction[i]
                                               : std::numeric_limits<double>::quiet_NaN();
        return point;
    }

    // The last ground on the way from a point that sees some to one that sees none; both move there.
    Geocentric lastGround(Coord& seeing, Coord& blind) const {
        while (squared(seeing - blind) > 0.1) {
            const Coord middle = (seeing + blind) * 0.5;
            (seesGround(middle) ? seeing : blind) = middle;
        }
        return groundAt(seeing);
    }

    // From a point on, along `step` and its doubles, up to the line where ground begins or ends.
    Geocentric groundBeside(Coord from, Coord step) const {
        const bool sees = seesGround(from);
        for (int probe = 0; probe <= 20; ++probe, step = step * 2) {
            Coord next = from + step;
            if (seesGround(next) != sees) return sees ? lastGround(from, next) : lastGround(next, from);
            from = next;
        }
        fail(E_FAIL, "The line up to which the image shows ground can't be followed.");
    }

    // How much of the outline lies between two points: as the camera sees it from the earth's centre.
    double weight(const Geocentric& a, const Geocentric& b) const {
        const Geocentric& c = image_.position;
        return std::fabs(c[0] * (a[1] * b[2] - a[2] * b[1]) + c[1] * (a[2] * b[0] - a[0] * b[2]) +
                         c[2] * (a[0] * b[1] - a[1] * b[0]));
    }

private:
    Geocentric ray(Coord at) const {
        Geocentric direction;
        for (size_t i = 0; i < 3; ++i) direction[i] = at.x * image_.axisU[i] + at.y * image_.axisV[i] + image_.axisW[i];
        const double length = std::hypot(direction[0], direction[1], direction[2]);
        for (double& part : direction) part /= length;
        return direction;
    }

    const TerrainHelper& terrain_;
    const ImageRays& image_;
    const double maxDistance_;
};

}  // namespace

std::vector<Geocentric> TerrainHelper::ComputeFootprint(const ImageRays& image, const Box2& area, int32_t pointCount,
                                                        double maxDistance) const {
    const View view(*this, image, maxDistance);
    const Coord corners[] = {
        {area.xMax, area.yMin}, {area.xMin, area.yMin}, {area.xMin, area.yMax}, {area.xMax, area.yMax}};
    Geocentric seen[4];
    for (size_t i = 0; i < 4; ++i) seen[i] = view.groundAt(corners[i]);
    std::vector<Side> sides;
    for (size_t i = 0; i < 4; ++i)
        if (const size_t next = (i + 1) % 4; isGround(seen[i]) || isGround(seen[next]))
            sides.push_back({corners[i], corners[next], seen[i]});

    for (size_t i = 0; i < sides.size(); ++i) {
        const size_t next = (i + 1) % sides.size();
        if (isGround(sides[next].ground)) continue;
        Side& before = sides[i];
        Side& after = sides[next];
        Coord leaving = before.start, returning = after.end;
        const Geocentric last = view.lastGround(leaving, before.end), first = view.lastGround(returning, after.start);
        before.end = leaving, after.start = returning, after.ground = first;
        sides.insert(sides.begin() + static_cast<ptrdiff_t>(i) + 1, {leaving, returning, last, true});
    }

    std::vector<Geocentric> outline;
    double whole = 0;
    for (size_t i = 0; i < sides.size(); ++i) {
        sides[i].weight =
            view.weight(sides[i].ground, sides[(i + 1) % sides.size()].ground) * (sides[i].across ? 3 : 1);
        whole += sides[i].weight;
    }
    for (const Side& side : sides) {
        outline.push_back(side.ground);
        const double left = pointCount - static_cast<double>(outline.size() - 1), share = left * side.weight / whole;
        whole -= side.weight;
        if (pointCount <= 5 || !(share >= 2)) continue;
        const double count = std::floor(std::min(share, left));
        const Coord step = (side.end - side.start) * (1 / count);
        const Coord inwards = Coord{step.y, -step.x} * std::sqrt(squared(step));
        for (double i = 1; i < count; ++i) {
            const Coord at = side.start + step * i;
            Geocentric point = side.across ? Geocentric{std::nan("")} : view.groundAt(at);
            if (!isGround(point))
                point = view.groundBeside(at, side.across && view.seesGround(at) ? inwards * -1 : inwards);
            if (isGround(point)) outline.push_back(point);
        }
    }
    return outline;
}

}  // namespace vexa

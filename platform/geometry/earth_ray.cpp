#include "platform/geometry/earth_ray.h"

#include <cmath>

namespace vexa {

std::optional<Coord> groundOf(const Geocentric& from, const Geocentric& ray, double height) {
    const Ellipsoid earth;
    const double a = earth.semiMajorAxis + height, b = earth.semiMajorAxis * (1 - earth.flattening) + height;
    const auto product = [&](const Geocentric& u, const Geocentric& v) {
        return (u[0] * v[0] + u[1] * v[1]) / (a * a) + u[2] * v[2] / (b * b);
    };
    const double square = product(ray, ray), half = product(from, ray), rest = product(from, from) - 1;
    const double way = (-half - std::sqrt(half * half - square * rest)) / square;
    if (!(way > 0)) return std::nullopt;
    const Geodetic place = toGeodetic({from[0] + way * ray[0], from[1] + way * ray[1], from[2] + way * ray[2]});
    return Coord{place.longitude, place.latitude};
}

}  // namespace vexa

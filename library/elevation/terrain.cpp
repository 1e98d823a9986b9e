/*
 * Turns heights into points in space, and wraps the ray intersection as the distance function that
 * an image's ground search calls.
 */
#include "elevation/terrain.h"

namespace vexa {

Geocentric TerrainHelper::GetSurfacePoint(Coord place) const {
    const double height = GetHeight(place), none = std::numeric_limits<double>::quiet_NaN();
    return std::isfinite(height) ? toGeocentric({place.x, place.y, height}) : Geocentric{none, none, none};
}

ImageGround TerrainHelper::groundIn(const ImageRays& image, double maxDistance) const {
    const auto distance = [this, position = image.position, maxDistance](const Geocentric& direction) {
        const double found = Intersect(position, direction, maxDistance);
        // Intersect reports a miss as maxDistance, which may be finite; infinity makes the miss
        // fail the isfinite tests.
        return found < maxDistance ? found : anyDistance;
    };
    return {image, distance, 0.3};
}

}  // namespace vexa

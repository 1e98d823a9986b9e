#include "elevation/terrain.h"

namespace vexa {

void TerrainHelper::GetHeights(std::span<const Coord> places, double* heights) const {
    for (size_t i = 0; i < places.size(); ++i) heights[i] = posts_.heightAt(places[i]);
}

Geocentric TerrainHelper::GetSurfacePoint(Coord place) const {
    const double height = GetHeight(place), none = std::numeric_limits<double>::quiet_NaN();
    return std::isfinite(height) ? toGeocentric({place.x, place.y, height}) : Geocentric{none, none, none};
}

}  // namespace vexa

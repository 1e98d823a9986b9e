/*
 * Moves points between image and map in place, by way of longitude and latitude in degrees. Map
 * coordinates are projected to degrees first, the range and Doppler model then converts point by
 * point, and results on the map are projected back. A geocoded product has map coordinates on both
 * sides, so it goes through both projections.
 */
#include "sensor/radar/radar_image.h"

#include <cmath>

namespace vexa {
namespace {

void project(const std::optional<Projection>& projection, std::span<WKSPointZ> points) {
    if (!projection) return;
    std::vector<Coord> coords;
    coords.reserve(points.size());
    for (const WKSPointZ& p : points) coords.push_back({p.x, p.y});
    projection->apply(coords);
    for (size_t i = 0; i < points.size(); ++i) {
        points[i].x = coords[i].x;
        points[i].y = coords[i].y;
    }
}

}  // namespace

// The model must be built from the member, as the parameter has already been moved from; this
// relies on product_ being declared before model_.
RadarImage::RadarImage(SarProduct product, const SpatialReference& map)
    : product_(std::move(product)), model_(product_.scene()) {
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    // Without the two projections, project() leaves the points in degrees.
    if (!map.isKnown() || map.sameAs(degrees, SpatialReference::exceptHeights)) return;
    fromDegrees_.emplace(degrees, map);
    toDegrees_.emplace(map, degrees);
}

void RadarImage::move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
    const bool forward = direction == TransformForward;
    // One time is handed by reference from point to point, starting at the middle of the model's
    // times.
    double near = model_.middleTime();
    if (!forward || product_.isGeocoded()) project(toDegrees_, points);
    for (WKSPointZ& p : points) p = forward ? toMap(p, near) : toImage(p, near);
    if (forward || product_.isGeocoded()) project(fromDegrees_, points);
}

WKSPointZ RadarImage::atOtherHeight(const WKSPointZ& place, double from, double to, double& near) const {
    const auto pixel = model_.toImage(toGeocentric({place.x, place.y, from}), near);
    // If either step fails, x and y become NaN and the height stays, so the other points are still
    // converted.
    const auto there = pixel.isKnown() ? model_.toGroundAt(pixel.time, pixel.range, to) : std::nullopt;
    return there ? WKSPointZ{there->longitude, there->latitude, place.z} : WKSPointZ{NAN, NAN, place.z};
}

WKSPointZ RadarImage::toImage(const WKSPointZ& place, double& near) const {
    if (product_.isGeocoded()) return atOtherHeight(place, place.z, product_.inflationHeight, near);
    const auto pixel = model_.toImage(toGeocentric({place.x, place.y, place.z}), near);
    if (product_.isSicd()) return {pixel.line, -pixel.sample, place.z};
    // Mirroring is its own inverse, so toMap uses the same formula: with 100 columns, sample 0 is
    // column 99 and column 99 is sample 0.
    return {product_.isMirrored() ? product_.columns - 1 - pixel.sample : pixel.sample, -pixel.line, place.z};
}

WKSPointZ RadarImage::toMap(const WKSPointZ& pixel, double& near) const {
    if (product_.isGeocoded()) return atOtherHeight(pixel, product_.inflationHeight, pixel.z, near);
    double line = -pixel.y, sample = product_.isMirrored() ? product_.columns - 1 - pixel.x : pixel.x;
    if (product_.isSicd()) {
        line = pixel.x;
        sample = -pixel.y;
    }
    const auto place = model_.toGround(line, sample, pixel.z);
    return place ? WKSPointZ{place->longitude, place->latitude, pixel.z} : WKSPointZ{NAN, NAN, pixel.z};
}

}  // namespace vexa

/*
 * Measures the angle between two views by lifting a place: each view shifts it along its own ray,
 * and the distance between the two shifted places, divided by the rise, is taken as the tangent.
 * hasStereoPair runs this at the centroid of an overlap once the cheaper tests have passed, and
 * stops at the first pair within the limits.
 */
#include "registration/base/stereo_angle.h"

#include "platform/com/text.h"
#include "platform/core/progress.h"
#include "platform/geometry/projection.h"
#include "registration/base/ground_units.h"
#include "registration/base/overlaps.h"
#include "xform/through.h"

#include <numbers>

namespace vexa {
namespace {

// The place that is so many metres higher on the ray to a place on the ground. Not-a-number above the sensor.
Coord placeAbove(const SensorView& view, Coord place, double rise) {
    const Coord pixel = view.pixelAt({place.x, place.y, noHeight});
    // The rise in metres becomes units of the view's heights: 10 m are about 32.8 in feet.
    const WKSPointZ above = view.groundAt(pixel, view.groundAt(pixel).z + rise / view.heightUnit());
    return {above.x, above.y};
}

}  // namespace

std::optional<double> stereoAngle(const SensorView& first, const SensorView& second, Coord place) {
    if (!first.model() || !second.model()) return std::nullopt;
    const SpatialReference& map = first.map();
    // The models of satellites aren't exact enough for small rises, but heaps and plants are photographed from nearby.
    for (const double rise : {10.0, 1.0, 0.1}) {
        const Coord here = placeAbove(first, place, rise);
        Coord there = placeAbove(second, place, rise);
        there.x += turnsTo(here.x, there.x, map);
        const double apart = metresBetween(map, here, there) / rise;
        // A result that isn't finite, as above a low camera, leads to the next smaller rise.
        // Places 5.77 m apart at a rise of 10 m give atan(0.577), about 30 degrees.
        if (std::isfinite(apart)) return std::atan(apart) * 180 / std::numbers::pi;
    }
    return std::nullopt;
}

bool hasStereoPair(const CatalogImages& images, const StereoOptions& options, ITrackCancel* cancel) {
    std::vector<Shape> footprints;
    for (const CatalogImage& image : images) footprints.push_back(image.footprint);
    const Overlaps overlaps(std::move(footprints));
    std::vector<std::optional<SensorView>> views(images.size());
    const auto viewOf = [&](size_t i) -> const SensorView& {
        // Views are made when first needed and then kept. The vector never changes its size, so a
        // reference to one view stays valid while the next is made.
        return views[i] ? *views[i] : views[i].emplace(images[i].view());
    };
    RasterStatusHelper status(cancel);
    for (size_t i = 0; i < images.size(); ++i) {
        const std::string sensor = textOf(images[i].value("SensorID"));
        const bool isScannerLine = equalNoCase(sensor, "FWD") || equalNoCase(sensor, "BWD");
        const double area = areaOf(images[i].footprint);
        for (const Overlaps::Common& common : overlaps.of(images[i].footprint, i + 1)) {
            status.FirePosition(static_cast<int64_t>(i));
            // FWD pairs with BWD, but not with another FWD. Both tests come before the views are
            // made.
            if (common.area < options.minimumOverlap * area ||
                (isScannerLine && equalNoCase(sensor, textOf(images[common.index].value("SensorID")))))
                continue;
            const auto angle = stereoAngle(viewOf(i), viewOf(common.index), centroidOf(common.shape));
            if (angle && *angle >= options.minimumAngle && *angle <= options.maximumAngle) return true;
        }
    }
    return false;
}

}  // namespace vexa

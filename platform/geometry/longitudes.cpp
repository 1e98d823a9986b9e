/*
 * Shifts longitudes by whole turns of 360 degrees, so that shapes stay connected across the date
 * line. Independent points are wrapped one by one, while lines, boxes and rings are moved by turns
 * that suit their neighbours or their centre. Only polygons that still stick out of the range are
 * cut and put together again.
 */
#include "platform/geometry/longitudes.h"

#include "platform/com/error.h"
#include "platform/geometry/shape_algebra.h"

#include <algorithm>

namespace vexa {
namespace {

double centreLongitude(std::span<const Coord> ring) {
    const auto [least, most] =
        std::minmax_element(ring.begin(), ring.end(), [](Coord a, Coord b) { return a.x < b.x; });
    return (least->x + most->x) / 2;
}

}  // namespace

double wrappedLongitude(double longitude, double left) {
    if (longitude >= left && longitude < left + 360) return longitude;
    // From 190, one turn is subtracted, giving -170. The range excludes its upper end, so 180
    // becomes -180.
    return longitude - 360 * std::floor((longitude - left) / 360);
}

double longitudeNear(double longitude, double other) { return longitude + 360 * std::round((other - longitude) / 360); }

void unwrapLongitudes(std::span<Coord> line) {
    double last = std::numeric_limits<double>::quiet_NaN();
    for (Coord& p : line) {
        if (std::isnan(p.x)) continue;
        // After a gap of not-a-number points, the line continues from the last usable longitude.
        if (!std::isnan(last)) p.x = longitudeNear(p.x, last);
        last = p.x;
    }
}

Box2 folded(const Box2& box, double left) {
    if (box.width() >= 360) return {left, box.yMin, left + 360, box.yMax};
    // Only the centre is brought into the range: with `left` at -180, a box from 170 to 200
    // becomes -190 to -160.
    const double turns = wrappedLongitude(box.centre().x, left) - box.centre().x;
    return {box.xMin + turns, box.yMin, box.xMax + turns, box.yMax};
}

void wrapLongitudes(std::span<Coord> points, double left) {
    for (Coord& p : points) p.x = wrappedLongitude(p.x, left);
}

Shape folded(const Shape& polygon, double left) {
    Shape result = polygon;
    if (polygon.kind != ShapeKind::polygon) return wrapLongitudes(result.points, left), result;
    double near = left + 180;
    for (size_t i = 0; i < polygon.partCount(); ++i) {
        const std::span<Coord> ring(result.points.data() + result.parts[i], polygon.part(i).size());
        // Each ring moves as a whole. If the outer ring spans 160 to 196, a hole from -178 to -176
        // is moved to 182 to 184, inside it.
        const double turns = 360 * std::round((near - centreLongitude(ring)) / 360);
        for (Coord& p : ring) p.x += turns;
        if (i == 0) near = centreLongitude(ring);  // holes are moved to the outer ring, which comes first
    }
    const Box2 extent = extentOf(result);
    if (extent.isEmpty() || (extent.xMin >= left && extent.xMax <= left + 360)) return result;
    if (extent.width() > 360e5) fail(E_INVALIDARG, "The shape goes round the earth too many times.");
    std::vector<Shape> pieces;
    // Cuts out one window of 360 degrees after another and moves it back. With `left` at -180, a
    // ring from 160 to 196 yields 160 to 180 and -180 to -164.
    for (double turn = 360 * std::floor((extent.xMin - left) / 360); left + turn < extent.xMax; turn += 360) {
        Shape piece = intersectionOf(result, polygonOf({left + turn, extent.yMin, left + turn + 360, extent.yMax}));
        for (Coord& p : piece.points) p.x -= turn;
        if (!piece.isEmpty()) pieces.push_back(std::move(piece));
    }
    return pieces.size() == 1 ? pieces[0] : unionOf(pieces);
}

}  // namespace vexa

/*
 * Divides each measured value by the height of the upper hull at its wavelength. The points are
 * sorted by wavelength, one pass builds the hull as a stack, and a second pass walks along points
 * and hull together to interpolate between vertices.
 */
#include "spectral/continuum.h"

#include "spectral/spectrum.h"

#include <algorithm>

namespace vexa {

// `wavelengths` needs at least as many elements as `values`.
std::vector<double> removeContinuum(const std::vector<double>& values, const std::vector<double>& wavelengths) {
    struct Point {
        double x, y;
        size_t channel;
    };
    std::vector<Point> points, hull;
    for (size_t i = 0; i < values.size(); ++i)
        if (isMeasured(values[i]) && isMeasured(wavelengths[i])) points.push_back({wavelengths[i], values[i], i});
    std::ranges::sort(points, [](const Point& a, const Point& b) { return a.x != b.x ? a.x < b.x : a.y > b.y; });

    for (const Point& point : points) {
        if (!hull.empty() && hull.back().x == point.x) continue;  // at equal wavelengths the highest point comes first
        const auto isBelow = [&](const Point& a, const Point& b) {
            // Compares the slopes from a to b and from a to the new point without a division. For
            // (0, 0), (1, 1) and (2, 4), 1 * 2 <= 4 * 1 holds, so the middle point goes.
            return (b.y - a.y) * (point.x - a.x) <= (point.y - a.y) * (b.x - a.x);
        };
        while (hull.size() > 1 && isBelow(hull[hull.size() - 2], hull.back())) hull.pop_back();
        hull.push_back(point);
    }

    std::vector<double> relativeValues = values;
    size_t right = 0;  // the hull's first vertex at or behind the point
    for (const Point& point : points) {
        while (hull[right].x < point.x) ++right;
        const Point& b = hull[right];
        // The first point is itself a vertex, so hull[right - 1] isn't read while `right` is 0.
        const Point& a = b.x == point.x ? b : hull[right - 1];
        const double continuum = b.x == point.x ? b.y : a.y + (b.y - a.y) * ((point.x - a.x) / (b.x - a.x));
        // Without any reflectance the ratio is undefined.
        relativeValues[point.channel] = continuum > 0 ? std::min(point.y / continuum, 1.0) : 1;
    }
    return relativeValues;
}

}  // namespace vexa

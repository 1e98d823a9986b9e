/*
 * Interpolates between values given at moments, and rotates vectors by three angles in turn, for
 * the models of line scanners.
 */
#include "sensor/satellite/line_scanner.h"

namespace vexa {

double valueAt(std::span<const double> times, std::span<const double> values, double time) {
    // Needs ascending times. It finds the first one later than time, so times[i] - times[i - 1] is
    // above 0 even where a moment stands twice in the list.
    const auto after = std::ranges::upper_bound(times, time);
    if (after == times.begin()) return values.front();
    if (after == times.end()) return values.back();
    const auto i = static_cast<size_t>(after - times.begin());
    return values[i - 1] + (values[i] - values[i - 1]) * (time - times[i - 1]) / (times[i] - times[i - 1]);
}

Geocentric turned(const Geocentric& v, double omega, double phi, double kappa) {
    const double ck = std::cos(kappa), sk = std::sin(kappa), cp = std::cos(phi), sp = std::sin(phi),
                 co = std::cos(omega), so = std::sin(omega);
    const Geocentric a{ck * v[0] - sk * v[1], sk * v[0] + ck * v[1], v[2]};
    const Geocentric b{cp * a[0] + sp * a[2], a[1], cp * a[2] - sp * a[0]};
    return {b[0], co * b[1] - so * b[2], so * b[1] + co * b[2]};
}

}  // namespace vexa

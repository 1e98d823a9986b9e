/*
 * Samples factor functions into 1024 line segments, so that their cost arises once before a run
 * and not on each move. For a factor table, `stretchesBetween` first groups the rows into
 * stretches without forbidden rows, and the constructor then samples these. An interval that no
 * stretch reaches keeps an infinite value.
 */
#include "distance_engine/frame/factor_table.h"

#include <algorithm>
#include <cmath>

namespace vexa::fmm {

TableFactorFunctionUniform::TableFactorFunctionUniform(double lo, double hi, std::span<const Stretch> stretches)
    : entries_(samples), lo_(lo), scale_((samples - 1) / (hi - lo)) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    // Arguments are computed from moves and limits from angles, so equal values may differ by rounding.
    const double slack = 4 * std::numeric_limits<double>::epsilon() * std::max(std::abs(lo), std::abs(hi));
    const auto abscissa = [&](int k) { return k >= samples - 1 ? hi : lo + k * ((hi - lo) / (samples - 1)); };

    for (int k = 0; k < samples; ++k) {
        const double x = abscissa(k), nextX = abscissa(k + 1);
        Entry& entry = entries_[k] = {x, infinity, 0, -infinity, infinity};
        for (const Stretch& stretch : stretches) {
            const double first = std::max(x, stretch.from), last = std::min(nextX, stretch.to);
            // A stretch that begins exactly at the next sample is left to that sample's entry,
            // except at the upper end, where an argument rounded to just below `hi` still falls
            // into the last interval.
            if (!(first <= last) || (first == nextX && nextX != hi)) continue;
            const double value = stretch.factor(first), end = stretch.factor(last);
            // An unbounded factor, such as the secant at 90 degrees, closes its whole interval,
            // since no line can lead to it.
            if (!std::isfinite(value) || !std::isfinite(end)) break;
            const double slope = first == last                 ? 0
                                 : first == x && last == nextX ? (end - value) * scale_
                                                               : (end - value) / (last - first);
            // A limit is set only where the stretch starts or stops inside the interval. In a
            // curve from 0 to 180, a table starting at 30 degrees begins in interval 170 (29.91 to
            // 30.09), so the line starts at 30 and smaller angles are refused.
            entry = {first, value, slope, first > x ? first - slack : -infinity,
                     last < nextX ? last + slack : infinity};
            break;
        }
    }
}

std::vector<TableFactorFunctionUniform::Stretch> stretchesBetween(const std::vector<FactorPoint>& points,
                                                                  const std::function<double(double)>& angleOf,
                                                                  const std::function<double(double)>& abscissaOf) {
    const auto open = [](const FactorPoint& point) { return std::isfinite(point.factor); };
    std::vector<TableFactorFunctionUniform::Stretch> stretches;
    for (auto begin = points.begin(); begin != points.end();) {
        begin = std::find_if(begin, points.end(), open);
        const auto end = std::find_if_not(begin, points.end(), open);
        if (end - begin >= 2) {
            // The rows are copied because the function is kept in the stretch and may outlive
            // `points`.
            const auto factor = [rows = std::vector(begin, end), angleOf](double x) {
                const double angle = angleOf(x);
                if (angle >= rows.back().angle) return rows.back().factor;
                const auto atOrAbove = [](const FactorPoint& row, double a) { return row.angle < a; };
                // Searching from the second row keeps `next - 1` valid, even if rounding puts the
                // angle just below the first row.
                const auto next = std::lower_bound(rows.begin() + 1, rows.end(), angle, atOrAbove);
                const auto row = next - 1;
                if (!(next->angle > row->angle)) return next->factor;
                const double gradient = (next->factor - row->factor) / (next->angle - row->angle);
                return row->factor + (angle - row->angle) * gradient;
            };
            stretches.push_back({abscissaOf(begin->angle), abscissaOf((end - 1)->angle), factor});
        }
        begin = end;
    }
    return stretches;
}

}  // namespace vexa::fmm

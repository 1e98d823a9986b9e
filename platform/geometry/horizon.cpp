/*
 * Works out where on the earth a projection can be used, by projecting sample points with PROJ and
 * comparing the results. The origin read from the projection's parameters gives the meridian
 * opposite to it, and from there findHorizon lays its grid over 360 degrees. The turn, the range
 * of x for a full circle, comes from five points near the origin and decides which of the two
 * raster tests can succeed. Horizon, turn and the origin behind leftLongitudeOf are cached by the
 * reference's id, while isTornAround projects its points anew on each call.
 */
#include "platform/geometry/horizon.h"

#include "platform/geometry/proj_context.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"

#include <numbers>

namespace vexa {

Coord originOf(const SpatialReference& reference) {
    PJ_CONTEXT* proj = projContext();
    const SpatialReference flat = reference.withVertical(0);
    // Systems with a datum shift (bound CRS) would return that shift instead of the projection, so the system inside is
    // used.
    const PjPtr inner(proj_get_type(flat.handle()) == PJ_TYPE_BOUND_CRS ? proj_get_source_crs(proj, flat.handle())
                                                                        : nullptr);
    const PjPtr conversion(proj_crs_get_coordoperation(proj, inner ? inner.get() : flat.handle()));
    const int count = conversion ? proj_coordoperation_get_param_count(proj, conversion.get()) : 0;
    // The first letter is left out of the search text so that both spellings, with a capital or a
    // small letter, match. The first matching parameter wins, and 0 stands in when none matches or
    // there is no conversion.
    const auto firstOf = [&](std::string_view kind) {
        for (int i = 0; i < count; ++i) {
            const char* name = nullptr;
            double value = 0, factor = 0;
            if (proj_coordoperation_get_param(proj, conversion.get(), i, &name, nullptr, nullptr, &value, nullptr,
                                              &factor, nullptr, nullptr, nullptr, nullptr) &&
                std::string_view(name).find(kind) != std::string_view::npos)
                return value * factor * 180 / std::numbers::pi;
        }
        return 0.0;
    };
    return {firstOf("ongitude"), firstOf("atitude")};
}

namespace {

// Tests the world in cells of two degrees. A cell is valid when its corners can be projected there and back, and their
// mean lies close to the projected centre.
Horizon findHorizon(const SpatialReference& reference) {
    constexpr int columns = 180, rows = 90, width = columns + 1;
    constexpr double edge = 1e-7;  // keeps the first and the last meridian apart, which are the same line on the earth
    const Horizon fullHorizon{leftLongitudeOf(reference)};
    const SpatialReference flat = reference.withVertical(0);
    const Projection projection(flat.geographic().inDegrees(), flat);
    // Converts grid positions to degrees: column 0 is the left meridian, column 180 the same
    // meridian one turn later, row 0 the south pole. Longitudes may exceed 180, as they count on
    // from the left.
    const auto place = [&](double column, double row) {
        return Coord{fullHorizon.left + std::clamp(2 * column, edge, 360 - edge),
                     std::clamp(-90 + 2 * row, -90 + edge, 90 - edge)};
    };
    // Projects a grid of places and returns the results, with x set to not-a-number where the way
    // back misses the start. A shift of 0 gives the cells' corners, 0.5 their centres.
    const auto reach = [&](double shift, int across, int up) {
        std::vector<Coord> start;
        for (int row = 0; row < up; ++row)
            for (int column = 0; column < across; ++column) start.push_back(place(column + shift, row + shift));
        std::vector<Coord> targets = start;
        projection.apply(targets);
        std::vector<Coord> back = targets;
        projection.apply(back, nullptr, TransformReverse);
        for (size_t i = 0; i < start.size(); ++i) {
            // The remainder ignores whole turns, so 180 and -180 count as equal, and the cosine
            // shrinks the longitude difference towards the poles, where meridians converge.
            const double off =
                std::hypot(std::remainder(back[i].x - start[i].x, 360) * std::cos(start[i].y * std::numbers::pi / 180),
                           back[i].y - start[i].y);
            // Written as a negation so that a not-a-number distance is rejected too.
            if (!(off < 1e-3) || std::hypot(targets[i].x, targets[i].y) * flat.unitFactor() > 1e8)
                targets[i].x = std::numeric_limits<double>::quiet_NaN();
        }
        return targets;
    };
    const std::vector<Coord> corners = reach(0, width, rows + 1), middles = reach(0.5, columns, rows);
    const auto reached = [&](int column, int row) {
        const auto corner = [&](int x, int y) { return corners[static_cast<size_t>((row + y) * width + column + x)]; };
        const Coord a = corner(0, 0), b = corner(1, 0), c = corner(0, 1), d = corner(1, 1),
                    middle = middles[static_cast<size_t>(row * columns + column)];
        // The longer diagonal measures the cell on the map. If a cell 2 wide has its right corners
        // thrown 100 too far, the mean lies 50 from the centre, but only about 25.5 is allowed, so
        // the torn cell is dropped.
        const double size = std::max(std::hypot(d.x - a.x, d.y - a.y), std::hypot(c.x - b.x, c.y - b.y));
        return std::hypot((a.x + b.x + c.x + d.x) / 4 - middle.x, (a.y + b.y + c.y + d.y) / 4 - middle.y) <
               size / 4;  // false for not-a-number
    };
    std::vector<Shape> runs;
    // Joins neighbouring valid cells of a row into one rectangle. With cells 3 to 7 valid, column
    // 8 ends the run and yields 6 to 16 degrees from the left. The extra pass at column 180 closes
    // a run that reaches the row's end, and mustn't look up a cell.
    for (int row = 0; row < rows; ++row)
        for (int column = 0, runStart = 0; column <= columns; ++column) {
            if (column < columns && reached(column, row)) continue;
            if (column > runStart) {
                const Coord low = place(runStart, row), high = place(column, row + 1);
                runs.push_back(polygonOf({low.x, low.y, high.x, high.y}));
            }
            runStart = column + 1;
        }
    return {fullHorizon.left, generalized(unionOf(runs), 1e-9)};
}

using Turn = std::optional<std::pair<double, double>>;

Turn findTurn(const SpatialReference& reference) {
    // In projections on an upright cylinder, equal steps of longitude are equal steps of x, and parallels have constant
    // y.
    const SpatialReference flat = reference.withVertical(0);
    const Projection projection(flat.geographic().inDegrees(), flat);
    const double middle = originOf(reference).x;
    Coord p[] = {{middle, 0}, {middle + 30, 0}, {middle + 60, 0}, {middle, 50}, {middle + 60, 50}};
    projection.apply(p);
    // The tolerance is a millionth of the step for 30 degrees. A step of zero or not-a-number
    // fails the strict comparison, so such projections get no turn.
    const double step = p[1].x - p[0].x, close = std::fabs(step) * 1e-6;
    const auto near = [&](double a, double b) { return std::fabs(a - b) < close; };
    if (!near(p[2].x - p[1].x, step) || !near(p[3].x, p[0].x) || !near(p[4].x, p[2].x) || !near(p[0].y, p[2].y) ||
        !near(p[3].y, p[4].y))
        return std::nullopt;
    // Six steps of 30 degrees make half a turn. The absolute value keeps the range ascending when
    // x grows westwards.
    return std::pair(p[0].x - 6 * std::fabs(step), p[0].x + 6 * std::fabs(step));
}

}  // namespace

Horizon horizonOf(const SpatialReference& reference) {
    return reference.isProjected() ? cached(reference.id(), [&] { return findHorizon(reference); }) : Horizon();
}

double leftLongitudeOf(const SpatialReference& reference) {
    // A central meridian of 9 gives -171, and one of -177 gives -357, which is wrapped to 3.
    // References that aren't projected get -180.
    const double middle = reference.isProjected() ? cached(reference.id(), [&] { return originOf(reference); }).x : 0;
    return wrappedLongitude(middle - 180);
}

Turn turnOf(const SpatialReference& reference) {
    if (reference.isGeographic()) {
        const double half = std::numbers::pi / reference.unitFactor();
        return std::pair(-half, half);
    }
    return reference.isProjected() ? cached(reference.id(), [&] { return findTurn(reference); }) : std::nullopt;
}

bool wrapsAround(const SpatialReference& reference, double xMin, double xMax, double cellWidth) {
    const auto turn = turnOf(reference);
    // Compares widths only, so 0 to 360 passes as well as -180 to 180. A raster that lacks a whole
    // column doesn't pass.
    return turn && std::fabs((xMax - xMin) - (turn->second - turn->first)) < cellWidth;
}

bool isTornAround(const SpatialReference& reference, double xMin, double xMax, double cellWidth) {
    if (!reference.isProjected() || turnOf(reference)) return false;
    const SpatialReference flat = reference.withVertical(0);
    const double middle = originOf(reference).x;
    constexpr double edge = 1e-7;
    Coord ends[] = {{middle - 180 + edge, 0}, {middle + 180 - edge, 0}, {middle - 90, 0}, {middle + 90, 0}};
    Projection(flat.geographic().inDegrees(), flat).apply(ends);
    const double width = ends[1].x - ends[0].x;
    // The points at 90 degrees must lie between the ends, which rules out projections that fold
    // back along the equator. Ends that can't be projected fail as not-a-number.
    return ends[0].x < ends[2].x && ends[3].x < ends[1].x && std::fabs((xMax - xMin) - width) < cellWidth;
}

}  // namespace vexa

#include "platform/geometry/projection.h"

#include "platform/core/median.h"
#include "platform/core/trace.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/horizon.h"
#include "platform/geometry/proj_context.h"
#include "platform/geometry/shape_algebra.h"

#include <algorithm>
#include <array>
#include <numbers>
#include <numeric>

namespace vexa {
namespace {

PjPtr operationBetween(const SpatialReference& from, const SpatialReference& to, const char* option) {
    const char* const options[] = {option, nullptr};
    const PjPtr plain(proj_create_crs_to_crs_from_pj(projContext(), from.handle(), to.handle(), nullptr, options));
    return PjPtr(plain ? proj_normalize_for_visualization(projContext(), plain.get()) : nullptr);
}

// PROJ also lists operations that it can't carry out, such as those that need a date. These fail for every point.
bool canBeCarriedOut(PJ* operation) {
    proj_trans(operation, PJ_FWD, proj_coord(0, 0, 0, HUGE_VAL));
    return proj_errno(operation) != PROJ_ERR_OTHER_NO_INVERSE_OP;
}

PJ* operationOf(const SpatialReference& from, const SpatialReference& to) {
    static thread_local ThreadValue<PjCache<std::pair<uint64_t, uint64_t>>> known;
    return known->get({from.id(), to.id()}, [&] { return bestOperations(from, to); });
}

// As "WGS 84 + EGM96 height": between two kinds of heights, the maps are often the same.
std::string nameWithHeights(const SpatialReference& reference) {
    if (reference.verticalCode() == 0) return reference.name();
    const PjPtr heights(proj_crs_get_sub_crs(projContext(), reference.handle(), 1));  // null above the ellipsoid
    return reference.name() + " + " + (heights ? proj_get_name(heights.get()) : "ellipsoidal height");
}

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

}  // namespace

PjPtr bestOperations(const SpatialReference& from, const SpatialReference& to) {
    PjPtr operation = operationBetween(from, to, "ALLOW_BALLPARK=NO");
    if (operation && !canBeCarriedOut(operation.get())) operation.reset();
    if (!operation && worksWithoutDatumShift(from, to)) {
        operation = operationBetween(from.withVertical(0), to.withVertical(0), "ALLOW_BALLPARK=YES");
        if (traces(1))
            writeTrace("geometry.projection", "No transformation from " + from.name() + " to " + to.name() +
                                                  " can be carried out: places are taken over without a shift.");
    }
    if (!operation) failWithoutTransformation(from, to);
    return operation;
}

Projection::Projection(const SpatialReference& from, const SpatialReference& to)
    : source_(from), target_(to), identity_(from.sameAs(to)) {
    if (identity_) return;
    if (!from.isKnown() || !to.isKnown())
        fail(E_FAIL, "Nothing can be projected into or out of an unknown coordinate system.");
    // Heights stay unchanged when one of the references has no vertical system.
    if (from.verticalCode() == 0 || to.verticalCode() == 0) {
        source_ = from.withVertical(0);
        target_ = to.withVertical(0);
        identity_ = source_.sameAs(target_);
    }
    if (!identity_) operationOf(source_, target_);
}

void failWithoutTransformation(const SpatialReference& from, const SpatialReference& to) {
    fail(E_FAIL, "There is no transformation from " + nameWithHeights(from) + " to " + nameWithHeights(to) +
                     " with the grids that are installed.");
}

bool worksWithoutDatumShift(const SpatialReference& from, const SpatialReference& to) {
    const int heights = from.verticalCode();
    return heights == to.verticalCode() && heights >= 0 && heights != SpatialReference::ellipsoidalHeights;
}

void transformPoints(PJ* operation, vexaTransformDirection direction, double* x, double* y, double* z, size_t step,
                     size_t count) {
    const auto after = [step](double* first, size_t i) {
        return reinterpret_cast<double*>(reinterpret_cast<char*>(first) + i * step);
    };
    // Small blocks, which are still in the processor's cache when the results are checked.
    constexpr size_t most = 4096;
    for (size_t begin = 0; begin < count; begin += most) {
        const size_t pieceSize = std::min(most, count - begin);
        double *const xs = after(x, begin), *const ys = after(y, begin), *const zs = z ? z + begin : nullptr;
        // PROJ fails for points with a missing height, so they are projected with height 0.
        std::array<double, most> heights;
        const bool lacksHeights =
            z && std::any_of(zs, zs + pieceSize, [](double height) { return std::isnan(height); });
        if (lacksHeights)
            std::transform(zs, zs + pieceSize, heights.begin(),
                           [](double height) { return std::isnan(height) ? 0 : height; });
        proj_trans_generic(operation, direction == TransformForward ? PJ_FWD : PJ_INV, xs, step, pieceSize, ys, step,
                           pieceSize, lacksHeights ? heights.data() : zs, sizeof(double), z ? pieceSize : 0, nullptr, 0,
                           0);
        for (size_t i = 0; lacksHeights && i < pieceSize; ++i)
            if (!std::isnan(zs[i])) zs[i] = heights[i];
        for (size_t i = 0; i < pieceSize; ++i)
            if (!std::isfinite(*after(xs, i)) || !std::isfinite(*after(ys, i))) {
                *after(xs, i) = *after(ys, i) = nan;
                if (zs) zs[i] = nan;
            }
    }
}

void Projection::apply(std::span<Coord> points, double* z, vexaTransformDirection direction) const {
    if (!identity_) transformPoints(operationOf(source_, target_), direction, points, z);
}
void Projection::apply(double* x, double* y, double* z, size_t count, vexaTransformDirection direction) const {
    if (!identity_) transformPoints(operationOf(source_, target_), direction, x, y, z, sizeof(double), count);
}
Coord Projection::apply(Coord point, vexaTransformDirection direction) const {
    apply(std::span(&point, 1), nullptr, direction);
    return point;
}

ReturnTest::ReturnTest(const SpatialReference& map)
    : unit_(map.isGeographic() ? map.degreesPerUnit() : 0), tolerance_(unit_ > 0 ? 0.01 : 1000 / map.unitFactor()) {
    if (const auto turn = turnOf(map)) turn_ = turn->second - turn->first;
    isNeeded_ = map.isProjected() && turn_ == 0;
}

void ReturnTest::apply(std::span<const Coord> places, std::span<const Coord> back, std::span<Coord> results) const {
    for (size_t i = 0; i < places.size(); ++i) {
        double x = std::fabs(back[i].x - places[i].x);
        const double y = std::fabs(back[i].y - places[i].y);
        if (turn_ > 0 && x > turn_ / 2) x = std::fabs(std::remainder(x, turn_));
        // Near the poles, a difference of longitude is a short distance on the ground, so it counts for less.
        if (unit_ > 0) x *= unit_ * std::cos(places[i].y * unit_ * std::numbers::pi / 180);
        if (!(x < tolerance_ && y < tolerance_)) results[i] = {nan, nan};
    }
}

namespace {

// Projects the points of an area. Between geographic systems, longitudes hardly change, but may jump by 360 degrees at
// the date line, and are unstable close to the poles. Both are corrected, so that the area stays in one piece.
void projectArea(const Projection& projection, std::span<Coord> points, double* z) {
    const bool degreesToDegrees = projection.source().isGeographic() && projection.target().isGeographic() &&
                                  projection.source().unitFactor() == projection.target().unitFactor();
    const std::vector<Coord> old(points.begin(), degreesToDegrees ? points.end() : points.begin());
    projection.apply(points, z);
    for (size_t i = 0; i < old.size(); ++i)
        if (!std::isnan(points[i].x))
            points[i].x = std::fabs(old[i].y) > 89.9 ? old[i].x : longitudeNear(points[i].x, old[i].x);
}

// Whether an area in degrees may go beyond the projection's valid area (horizon.h). Most areas lie within its area of
// use, which is quick to test.
bool mayLeaveHorizon(const Box2& degrees, const Projection& projection) {
    if (!projection.source().isGeographic() || !projection.target().isProjected()) return false;
    const auto area = projection.target().areaOfUse();
    return !area || !area->holds(degrees);
}

void scale(Shape& shape, double factor) {
    if (factor != 1)
        for (Coord& p : shape.points) p = {p.x * factor, p.y * factor};
}
void scale(Box2& box, double factor) {
    box = {box.xMin * factor, box.yMin * factor, box.xMax * factor, box.yMax * factor};
}
template<class Area> Area scaled(Area area, double factor) {
    scale(area, factor);
    return area;
}

bool isInDegrees(const Projection& projection) {
    return projection.source().degreesPerUnit() == 1 && projection.target().degreesPerUnit() == 1;
}
template<class Area> Area projectedInDegrees(const Area& area, const Projection& projection, double leftLongitude) {
    const SpatialReference &from = projection.source(), &to = projection.target();
    const Area moved =
        projected(scaled(area, from.degreesPerUnit()), Projection(from.inDegrees(), to.inDegrees()), leftLongitude);
    return scaled(to.isGeographic() ? folded(moved, leftLongitude) : moved, 1 / to.degreesPerUnit());
}

// Whether a box in a map contains a pole. `projection` leads from the map to degrees.
bool holdsPole(const Box2& box, const Projection& projection, double pole) {
    const Coord place = projection.apply({0, pole}, TransformReverse);
    return box.contains(place) && std::fabs(projection.apply(place).y - pole) <= 1e-6;
}

// Projects areas from degrees to a map with another datum, when they end at the meridian where the map is cut. The
// datum shift could move their edge across the cut, and thus to the opposite end of the map.
class ProjectionToCut {
public:
    static std::optional<ProjectionToCut> of(const Projection& projection, const Box2& area) {
        constexpr double most = 0.1;  // greater than any datum shift, in degrees
        const SpatialReference &from = projection.source(), &to = projection.target();
        if (!from.isGeographic() || !to.isProjected()) return std::nullopt;
        const double middle = area.centre().x, own = leftLongitudeOf(to),
                     left = own + middle - wrappedLongitude(middle, own);
        if ((area.xMin > left + most && area.xMax < left + 360 - most) || from.sameDatum(to)) return std::nullopt;
        return ProjectionToCut(projection, left);
    }
    void operator()(std::span<Coord> points, double* z) const {
        constexpr double inside = 1e-9;
        const std::vector<Coord> before(points.begin(), points.end());
        projectArea(shift_, points, z);
        for (size_t i = 0; i < points.size(); ++i)
            if (before[i].x >= left_ && before[i].x <= left_ + 360 && !std::isnan(points[i].x))
                points[i].x = std::clamp(points[i].x, left_ + inside, left_ + 360 - inside);
        up_.apply(points, z);
    }

private:
    ProjectionToCut(const Projection& projection, double left)
        : shift_(projection.source(), projection.target().geographic()),
          up_(shift_.target(), projection.target()),
          left_(left) {}
    Projection shift_, up_;
    double left_;
};

// Projects an area, and sets points to not-a-number whose result doesn't lead back to them (ReturnTest).
class CheckedProjection {
public:
    CheckedProjection(const Projection& projection, const Box2& area)
        : projection_(projection), toCut_(ProjectionToCut::of(projection, area)), test_(projection.source()) {
        if (!test_.isNeeded()) return;
        // When all corners lead back, everything between them does, since the outlines of maps are convex.
        Coord corners[] = {
            {area.xMin, area.yMin}, {area.xMin, area.yMax}, {area.xMax, area.yMin}, {area.xMax, area.yMax}};
        isTested_ = true;
        (*this)(corners);
        isTested_ = std::ranges::any_of(corners, [](Coord p) { return std::isnan(p.x); });
    }
    void operator()(std::span<Coord> points, double* z = nullptr) const {
        if (toCut_) return (*toCut_)(points, z);
        if (!isTested_) return projectArea(projection_, points, z);
        const std::vector<Coord> before(points.begin(), points.end());
        projectArea(projection_, points, z);
        std::vector<Coord> back(points.begin(), points.end());
        projection_.apply(back, nullptr, TransformReverse);
        test_.apply(before, back, points);
    }

private:
    const Projection projection_;
    const std::optional<ProjectionToCut> toCut_;
    const ReturnTest test_;
    bool isTested_ = false;
};

// Finds the edge of the earth's disc in maps that show the earth as from a satellite. Wherever one of two neighbours in
// a grid lies beside the earth, bisection finds the last point on the earth between them.
struct EarthEdge {
    std::vector<Coord> places;
    std::vector<size_t> neighbours;  // for each place, the index of its neighbour on the earth
};
EarthEdge rimIn(std::span<const Coord> grid, std::span<const Coord> onEarth, size_t row,
                const CheckedProjection& toEarth) {
    std::vector<Coord> earth(onEarth.begin(), onEarth.end());
    EarthEdge rim;
    std::vector<Coord> neighbours;
    for (size_t i = 0; i < grid.size(); ++i)
        for (const size_t next : {i % row + 1 < row ? i + 1 : i, i + row < grid.size() ? i + row : i}) {
            if (std::isnan(earth[i].x) == std::isnan(earth[next].x)) continue;
            const size_t on = std::isnan(earth[i].x) ? next : i;
            rim.neighbours.push_back(on);
            rim.places.push_back(grid[on]);
            neighbours.push_back(grid[i + next - on]);
        }
    for (int round = 0; round < 20; ++round) {
        std::vector<Coord> middles = rim.places;
        for (size_t i = 0; i < middles.size(); ++i)
            middles[i] = {std::midpoint(middles[i].x, neighbours[i].x), std::midpoint(middles[i].y, neighbours[i].y)};
        earth = middles;
        toEarth(earth);
        for (size_t i = 0; i < middles.size(); ++i) (std::isnan(earth[i].x) ? neighbours : rim.places)[i] = middles[i];
    }
    return rim;
}

// Between the places of a grid, an area in degrees may reach beyond their `extent`, as parallels do on polar maps. Returns
// its places there: the peaks of parabolas through three neighbours. What adds less than a ten-thousandth isn't worth it.
std::vector<Coord> peaksIn(std::span<const Coord> source, std::span<const Coord> grid, size_t row, const Box2& extent,
                           const CheckedProjection& move) {
    const Box2 limits = extent.grown(extent.width() * 1e-4, extent.height() * 1e-4);
    std::vector<Coord> peaks;
    const auto look = [&](size_t i, size_t step, double Coord::*axis, double least, double most) {
        const double before = grid[i - step].*axis, here = grid[i].*axis, after = grid[i + step].*axis;
        const double part = (before - after) / (2 * (before + after - 2 * here));  // of the way to the next place
        const double peak = here + part * (after - before) / 4;
        if (!(std::fabs(part) <= 1 && (peak < least || peak > most))) return;
        const Coord next = source[i + step];
        Coord place{std::lerp(source[i].x, next.x, part), std::lerp(source[i].y, next.y, part)};
        move({&place, 1});
        peaks.push_back(place);
    };
    for (size_t i = 0; i < grid.size(); ++i)
        for (const size_t step : {size_t{1}, row}) {
            const size_t position = step == 1 ? i % row : i / row;
            if (position == 0 || position + 1 == row) continue;
            look(i, step, &Coord::x, limits.xMin, limits.xMax);
            look(i, step, &Coord::y, limits.yMin, limits.yMax);
        }
    return peaks;
}

std::vector<Coord> edgeOf(const Box2& box) {
    constexpr int steps = 8;
    const std::vector<Coord> corners = polygonOf(box).points;
    std::vector<Coord> edge;
    for (size_t side = 0; side < 4; ++side)
        for (int i = 0; i <= steps; ++i) {
            const double part = static_cast<double>(i) / steps;
            edge.push_back({std::lerp(corners[side].x, corners[side + 1].x, part),
                            std::lerp(corners[side].y, corners[side + 1].y, part)});
        }
    return edge;
}

// Handles a projected area that crosses the meridian at which the target map is cut, or contains a pole that the target
// map shows as a line. Such areas reach to the ends of the map, which a grid of points would miss. The result is empty
// for all other areas.
Box2 acrossCut(const Box2& box, const Projection& projection) {
    const SpatialReference degrees = projection.source().geographic().inDegrees();
    const Projection toDegrees(projection.source().withVertical(0), degrees),
        fromDegrees(degrees, projection.target().withVertical(0));
    const double left = leftLongitudeOf(projection.target());
    const bool hasPole = holdsPole(box, toDegrees, 90) || holdsPole(box, toDegrees, -90);
    const CheckedProjection move(toDegrees, box);
    std::vector<Coord> edge = edgeOf(box);
    move(edge);
    // The area is partly outside the valid area of the first map.
    if (std::ranges::any_of(edge, [](Coord p) { return std::isnan(p.x); })) {
        constexpr double close = 1e-6;
        const Box2 there = projected(box, toDegrees);
        const bool isCut = wrappedLongitude(there.xMin + close, left) + there.width() > left + 360 + 2 * close;
        return hasPole || isCut ? projected(there, fromDegrees) : Box2();
    }
    wrapLongitudes(edge, left);
    const auto isFar = [](Coord a, Coord b) { return std::fabs(b.x - a.x) > 180; };
    if (!hasPole && std::ranges::adjacent_find(edge, isFar) == edge.end()) return {};
    return extentOf(projected(moved(polygonOf(box), move, true), fromDegrees));
}

}  // namespace

Shape folded(const Shape& shape, const SpatialReference& reference, double leftLongitude) {
    const double unit = reference.degreesPerUnit();
    return scaled(folded(scaled(shape, unit), leftLongitude), 1 / unit);
}
Box2 folded(const Box2& box, const SpatialReference& reference, double leftLongitude) {
    const double unit = reference.degreesPerUnit();
    return scaled(folded(scaled(box, unit), leftLongitude), 1 / unit);
}

Shape inTurnOf(const Box2& area, const Shape& shape, const SpatialReference& reference) {
    if (!reference.isGeographic() || shape.isEmpty()) return shape;
    const Box2 degrees = scaled(area, reference.degreesPerUnit());
    constexpr double close = 1e-6;
    if (degrees.xMin >= -180 - close && degrees.xMax <= 180 + close) return shape;
    return folded(shape, reference, degrees.centre().x - 180);
}

void projectPoints(Shape& shape, const Projection& projection, double leftLongitude) {
    projection.apply(shape.points, shape.hasZ() ? shape.z.data() : nullptr);
    if (!projection.target().isGeographic() || projection.isIdentity()) return;
    const double unit = projection.target().degreesPerUnit();
    scale(shape, unit);
    wrapLongitudes(shape.points, leftLongitude);
    scale(shape, 1 / unit);
}

Shape projected(const Shape& shape, const Projection& projection, double leftLongitude) {
    if (projection.isIdentity()) return shape;
    if (shape.kind != ShapeKind::polygon) {
        Shape result = shape;
        projectPoints(result, projection, leftLongitude);
        return result;
    }
    if (!isInDegrees(projection)) return projectedInDegrees(shape, projection, leftLongitude);
    const bool toLongitudes = projection.target().isGeographic();
    Shape visiblePart = shape;
    if (mayLeaveHorizon(extentOf(shape), projection)) {
        const Horizon horizon = horizonOf(projection.target());
        const Shape turned = folded(shape, horizon.left);
        if (turned.partCount() != shape.partCount() || !isRelated(horizon.degrees, Relation::contains, turned))
            visiblePart = intersectionOf(turned, horizon.degrees);
    }
    const Shape result = moved(visiblePart, CheckedProjection(projection, extentOf(shape)), toLongitudes);
    if (toLongitudes) return folded(result, leftLongitude);
    // An area across the cut of the target map becomes two pieces at its opposite ends, not a band across the whole
    // map.
    if (const auto turn = projection.source().isProjected() ? turnOf(projection.target()) : std::nullopt;
        turn && extentOf(result).width() > (turn->second - turn->first) / 2 &&
        !acrossCut(extentOf(shape), projection).isEmpty()) {
        const SpatialReference degrees = projection.target().geographic().inDegrees();
        return projected(projected(shape, Projection(projection.source().withVertical(0), degrees)),
                         Projection(degrees, projection.target().withVertical(0)));
    }
    return result;
}

Box2 projected(const Box2& box, const Projection& projection, double leftLongitude) {
    if (projection.isIdentity() || box.isEmpty()) return box;
    if (!isInDegrees(projection)) return projectedInDegrees(box, projection, leftLongitude);
    // Points and lines have no area that could be cut at the horizon.
    if (box.width() > 0 && box.height() > 0 && mayLeaveHorizon(box, projection))
        return extentOf(projected(polygonOf(box), projection));
    constexpr size_t steps = 20, row = steps + 1;
    std::vector<Coord> grid;
    for (size_t i = 0; i <= steps; ++i)
        for (size_t k = 0; k <= steps; ++k)
            grid.push_back({std::lerp(box.xMin, box.xMax, static_cast<double>(k) / steps),
                            std::lerp(box.yMin, box.yMax, static_cast<double>(i) / steps)});
    const std::vector<Coord> source = grid;
    const CheckedProjection move(projection, box);
    move(grid);
    const bool toLongitudes = projection.target().isGeographic();
    double begin = nan;  // longitude at which the previous row of the grid begins
    for (size_t i = 0; toLongitudes && i <= steps; ++i) {
        const std::span<Coord> places = std::span(grid).subspan(i * row, row);
        const auto first = std::ranges::find_if(places, [](Coord p) { return !std::isnan(p.x); });
        if (first == places.end()) continue;
        if (!std::isnan(begin)) first->x = longitudeNear(first->x, begin);
        begin = first->x;
        unwrapLongitudes(places);
    }
    Box2 result;
    constexpr double farthest = 1e8;  // metres; a pole that projections put farther away isn't part of the map
    const double metres = toLongitudes ? 0 : projection.target().unitFactor();
    const auto add = [&](std::span<const Coord> places) {
        for (const Coord p : places)
            if (!(std::hypot(p.x, p.y) * metres > farthest)) result.add(p);
    };
    add(grid);
    // Not for areas of other maps: around a pole, Mercator maps would reach almost infinitely far.
    if (projection.source().isGeographic() && !toLongitudes) add(peaksIn(source, grid, row, result, move));
    if (projection.source().isProjected() && std::ranges::any_of(grid, [](Coord p) { return std::isnan(p.x); })) {
        EarthEdge rim = rimIn(source, grid, row, move);
        projection.apply(rim.places);
        for (size_t i = 0; i < rim.places.size(); ++i) {
            Coord& place = rim.places[i];
            if (toLongitudes) place.x = longitudeNear(place.x, grid[rim.neighbours[i]].x);
            result.add(place);
        }
    }
    if (!toLongitudes && projection.source().isProjected()) result.add(acrossCut(box, projection));
    if (!toLongitudes || result.isEmpty()) return result;
    if (projection.source().isProjected())
        for (const double pole : {-90.0, 90.0}) {
            if (!holdsPole(box, projection, pole)) continue;
            result.add(Coord{leftLongitude, pole});
            result.xMin = leftLongitude;
            result.xMax = leftLongitude + 360;
        }
    return folded(result, leftLongitude);
}

double distanceIn(const SpatialReference& reference, Coord a, Coord b) {
    if (!reference.isGeographic()) return std::hypot(b.x - a.x, b.y - a.y);
    const double degrees = reference.unitFactor() * 180 / std::numbers::pi;
    return geodesicBetween({a.x * degrees, a.y * degrees}, {b.x * degrees, b.y * degrees}, reference.ellipsoid())
        .distance;
}

double metresBetween(const SpatialReference& map, Coord a, Coord b) {
    if (!map.isProjected()) return distanceIn(map, a, b) * (map.isGeographic() ? 1 : map.unitFactor());
    const Projection down(map.withVertical(0), map.geographic());
    return distanceIn(down.target(), down.apply(a), down.apply(b));
}

namespace {

// Whether a map shows the surroundings of a pole without distortion, as polar projections do. In other projections the
// pole is a line, a sharp corner or infinitely far away.
bool isPlainAround(const SpatialReference& map, double pole) {
    if (!map.isProjected()) return false;
    const double latitude = std::copysign(89, pole);
    Coord p[] = {{0, latitude}, {90, latitude}, {180, latitude}, {-90, latitude}};
    Projection(map.geographic().inDegrees(), map.withVertical(0)).apply(p);
    const double across = std::hypot(p[0].x - p[2].x, p[0].y - p[2].y);  // the distance across two degrees of latitude
    return across * map.unitFactor() < 1e7 &&
           std::hypot(p[0].x + p[2].x - p[1].x - p[3].x, p[0].y + p[2].y - p[1].y - p[3].y) <
               0.1 * across;  // false for not-a-number
}

// Measures a cell of one map in another map, by the distances between the midpoints of its opposite sides.
class ProjectedCells {
public:
    ProjectedCells(const Projection& projection, double width, double height)
        : projection_(projection), width_(width), height_(height) {}

    bool isOnEarth(Coord place) const {
        CheckedProjection(projection_, {place.x, place.y, place.x, place.y})({&place, 1});
        return !std::isnan(place.x);
    }
    // `isWhole` is false when the date line or the cut of the target map runs through the cell.
    struct Cell {
        Coord size;
        bool isWhole;
    };
    Cell cellAt(Coord place) const {
        Coord p[] = {{place.x - width_ / 2, place.y},
                     {place.x + width_ / 2, place.y},
                     {place.x, place.y - height_ / 2},
                     {place.x, place.y + height_ / 2},
                     place};
        projection_.apply(p);
        const auto between = [&](int a, int b) { return std::hypot(p[b].x - p[a].x, p[b].y - p[a].y); };
        const auto isWhole = [&](int a, int b) {
            return between(a, b) > 0 && between(a, b) <= 8 * std::min(between(a, 4), between(4, b));
        };
        Cell cell{{between(0, 1), between(2, 3)}, isWhole(0, 1) && isWhole(2, 3)};
        if (!cell.isWhole || !projection_.source().isProjected() || !projection_.target().isGeographic()) return cell;
        // Close to the edge of some maps, cells are long, thin and sheared in degrees. Their length says nothing about
        // the resolution there, so the cell size is computed from their area and width.
        const double area = std::fabs((p[1].x - p[0].x) * (p[3].y - p[2].y) - (p[1].y - p[0].y) * (p[3].x - p[2].x));
        if (area > 0 && area < cell.size.x * cell.size.y / 8)
            cell.size.x = cell.size.y = area / std::min(cell.size.x, cell.size.y);
        return cell;
    }

private:
    const Projection& projection_;
    const double width_, height_;
};

// The area in which a reference is used, in degrees; xMax may be above 180. Maps that users define don't tell it: for
// them it is a region around the origin of their projection, but not around a pole, where degrees of longitude have no
// length. The region is larger than most countries, as such a map may also show the whole earth.
Box2 usedArea(const SpatialReference& system) {
    constexpr Box2 earth{-180, -90, 180, 90};
    if (auto area = system.areaOfUse()) {
        if (area->xMax < area->xMin) area->xMax += 360;
        return *area;
    }
    if (!system.isProjected()) return earth;
    const Coord origin = originOf(system);
    const double latitude = std::clamp(origin.y, -75.0, 75.0);
    return {origin.x - 20, latitude - 20, origin.x + 20, latitude + 20};
}

// The centre of the smaller area of use, for callers without an extent. Both references are valid there, as a rule.
Coord placeInBoth(const SpatialReference& from, const SpatialReference& to) {
    Box2 least;
    for (const SpatialReference& system : {from, to}) {
        const Box2 area = usedArea(system);
        if (least.isEmpty() || area.width() * area.height() < least.width() * least.height()) least = area;
    }
    const Coord centre{wrappedLongitude(least.centre().x), least.centre().y};
    return Projection(from.geographic().inDegrees(), from.withVertical(0)).apply(centre);
}

// Sample places for cell sizes: a grid over a projected map; for geographic extents a row at the middle latitude, which
// their cell size refers to.
std::vector<Coord> samplePlacesIn(const Box2& extent, const Projection& toDegrees) {
    constexpr int columns = 5;
    std::vector<Coord> places;
    for (int i = 0; i < columns * columns; ++i) {
        const double column = (i % columns + 0.5) / columns, row = (i / columns + 0.5) / columns;
        if (toDegrees.source().isProjected())
            places.push_back({std::lerp(extent.xMin, extent.xMax, column), std::lerp(extent.yMin, extent.yMax, row)});
        else
            places.push_back({std::lerp(extent.xMin, extent.xMax, (i + 0.5) / (columns * columns)), extent.centre().y});
    }
    if (toDegrees.source().isProjected())  // in case only a corner of the extent lies on the earth
        places.push_back(toDegrees.apply(projected(extent, toDegrees).centre(), TransformReverse));
    return places;
}

}  // namespace

// The cell in the middle of the extent is measured. The median over many cells is taken instead when the middle lies
// outside the earth or at a cut, or when the extent contains a pole, near which degrees of longitude are too short to
// be meaningful.
bool ProjectCellSize(double& width, double& height, const SpatialReference& from, const SpatialReference& to,
                     const Box2& extent) {
    if (from.sameAs(to, SpatialReference::exceptHeights)) return true;
    if (!from.isKnown() || !to.isKnown()) return false;
    try {
        const Projection projection(from.withVertical(0), to.withVertical(0));
        const ProjectedCells cells(projection, width, height);
        const Coord middle = extent.isEmpty() ? placeInBoth(from, to) : extent.centre();
        const auto [first, isWhole] = cells.cellAt(middle);
        Coord size = first;
        if (!extent.isEmpty()) {
            const Projection toDegrees(from.withVertical(0), from.geographic().inDegrees());
            const auto goesRound = [&](double pole) {
                return from.isProjected() && holdsPole(extent, toDegrees, pole) && !isPlainAround(to, pole);
            };
            if (!isWhole || !cells.isOnEarth(middle) || goesRound(90) || goesRound(-90)) {
                std::vector<double> widths, heights;
                for (const Coord place : samplePlacesIn(extent, toDegrees))
                    if (const auto cell = cells.cellAt(place); cell.isWhole && cells.isOnEarth(place)) {
                        widths.push_back(cell.size.x);
                        heights.push_back(cell.size.y);
                    }
                if (!widths.empty()) size = {upperMedian(widths), upperMedian(heights)};
            }
        }
        if (!(size.x > 0) || !(size.y > 0)) return false;
        width = size.x;
        height = size.y;
        return true;
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace vexa

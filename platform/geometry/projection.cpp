#include "platform/geometry/projection.h"

#include "platform/core/middle.h"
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

// PROJ also names operations that it can't carry out, such as those that need a date. They move no point at all.
bool canBeCarriedOut(PJ* operation) {
    proj_trans(operation, PJ_FWD, proj_coord(0, 0, 0, HUGE_VAL));
    return proj_errno(operation) != PROJ_ERR_OTHER_NO_INVERSE_OP;
}

PJ* operationOf(const SpatialReference& from, const SpatialReference& to) {
    static thread_local ThreadValue<PjCache<std::pair<uint64_t, uint64_t>>> known;
    return known->get({from.id(), to.id()}, [&] {
        PjPtr found = operationBetween(from, to, "ALLOW_BALLPARK=NO");
        if (found && !canBeCarriedOut(found.get())) found.reset();
        if (!found && goesWithoutShift(from, to)) {
            found = operationBetween(from.withVertical(0), to.withVertical(0), "ALLOW_BALLPARK=YES");
            if (traces(1))
                writeTrace("geometry.projection", "No transformation from " + from.name() + " to " + to.name() +
                                                      " can be carried out: places are taken over without a shift.");
        }
        if (!found)
            fail(E_FAIL, "There is no transformation from " + from.name() + " to " + to.name() +
                             " with the grids that are installed.");
        return found;
    });
}

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

}  // namespace

Projection::Projection(const SpatialReference& from, const SpatialReference& to)
    : from_(from), to_(to), identity_(from.sameAs(to)) {
    if (identity_) return;
    if (!from.isKnown() || !to.isKnown())
        fail(E_FAIL, "Nothing can be projected into or out of an unknown coordinate system.");
    // Heights without a meaning in one of the two stay as they are.
    if (from.verticalCode() == 0 || to.verticalCode() == 0) {
        from_ = from.withVertical(0);
        to_ = to.withVertical(0);
        identity_ = from_.sameAs(to_);
    }
    if (!identity_) operationOf(from_, to_);
}

bool goesWithoutShift(const SpatialReference& from, const SpatialReference& to) {
    const int heights = from.verticalCode();
    return heights == to.verticalCode() && heights >= 0 && heights != SpatialReference::ellipsoidalHeights;
}

void transformPoints(PJ* operation, vexaTransformDirection direction, double* x, double* y, double* z, size_t step,
                     size_t count) {
    const auto after = [step](double* first, size_t i) {
        return reinterpret_cast<double*>(reinterpret_cast<char*>(first) + i * step);
    };
    constexpr size_t most = 4096;  // so that what comes back is still at hand when it is looked through
    for (size_t begin = 0; begin < count; begin += most) {
        const size_t here = std::min(most, count - begin);
        double *const xs = after(x, begin), *const ys = after(y, begin), *const zs = z ? z + begin : nullptr;
        // A height that isn't there must not take the place with it.
        std::array<double, most> heights;
        const bool missing = z && std::any_of(zs, zs + here, [](double height) { return std::isnan(height); });
        if (missing)
            std::transform(zs, zs + here, heights.begin(),
                           [](double height) { return std::isnan(height) ? 0 : height; });
        proj_trans_generic(operation, direction == TransformForward ? PJ_FWD : PJ_INV, xs, step, here, ys, step, here,
                           missing ? heights.data() : zs, sizeof(double), z ? here : 0, nullptr, 0, 0);
        for (size_t i = 0; missing && i < here; ++i)
            if (!std::isnan(zs[i])) zs[i] = heights[i];
        for (size_t i = 0; i < here; ++i)
            if (!std::isfinite(*after(xs, i)) || !std::isfinite(*after(ys, i))) {
                *after(xs, i) = *after(ys, i) = nan;
                if (zs) zs[i] = nan;
            }
    }
}

void Projection::apply(std::span<Coord> points, double* z, vexaTransformDirection direction) const {
    if (!identity_) transformPoints(operationOf(from_, to_), direction, points, z);
}
void Projection::apply(double* x, double* y, double* z, size_t count, vexaTransformDirection direction) const {
    if (!identity_) transformPoints(operationOf(from_, to_), direction, x, y, z, sizeof(double), count);
}
Coord Projection::apply(Coord point, vexaTransformDirection direction) const {
    apply(std::span(&point, 1), nullptr, direction);
    return point;
}

ReturnTest::ReturnTest(const SpatialReference& map)
    : unit_(map.isGeographic() ? map.degreesPerUnit() : 0), most_(unit_ > 0 ? 0.01 : 1000 / map.unitFactor()) {
    if (const auto turn = turnOf(map)) turn_ = turn->second - turn->first;
    needed_ = map.isProjected() && turn_ == 0;
}

void ReturnTest::apply(std::span<const Coord> places, std::span<const Coord> back, std::span<Coord> there) const {
    for (size_t i = 0; i < places.size(); ++i) {
        double x = std::fabs(back[i].x - places[i].x);
        const double y = std::fabs(back[i].y - places[i].y);
        if (turn_ > 0 && x > turn_ / 2) x = std::fabs(std::remainder(x, turn_));
        if (unit_ > 0) x *= unit_ * std::cos(places[i].y * unit_ * std::numbers::pi / 180);  // all are one at a pole
        if (!(x < most_ && y < most_)) there[i] = {nan, nan};
    }
}

namespace {

// Between two datums longitudes change by next to nothing; but they may pass the end of the turn, and close to a pole
// they mean little. What was an area must stay one.
void projectArea(const Projection& projection, std::span<Coord> points, double* z) {
    const bool degreesToDegrees = projection.from().isGeographic() && projection.to().isGeographic() &&
                                  projection.from().unitFactor() == projection.to().unitFactor();
    const std::vector<Coord> old(points.begin(), degreesToDegrees ? points.end() : points.begin());
    projection.apply(points, z);
    for (size_t i = 0; i < old.size(); ++i)
        if (!std::isnan(points[i].x))
            points[i].x =
                std::fabs(old[i].y) > 89.9 ? old[i].x : points[i].x + 360 * std::round((old[i].x - points[i].x) / 360);
}

// Whether an area in degrees may go beyond what the projection reaches. Nearly all lie where it is meant to be used.
bool mayLeaveHorizon(const Box2& degrees, const Projection& projection) {
    if (!projection.from().isGeographic() || !projection.to().isProjected()) return false;
    const auto area = projection.to().areaOfUse();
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
    return projection.from().degreesPerUnit() == 1 && projection.to().degreesPerUnit() == 1;
}
template<class Area> Area projectedInDegrees(const Area& area, const Projection& projection, double leftLongitude) {
    const SpatialReference &from = projection.from(), &to = projection.to();
    const Area moved =
        projected(scaled(area, from.degreesPerUnit()), Projection(from.inDegrees(), to.inDegrees()), leftLongitude);
    return scaled(to.isGeographic() ? folded(moved, leftLongitude) : moved, 1 / to.degreesPerUnit());
}

// Of an area that is projected to degrees.
bool holdsPole(const Box2& box, const Projection& projection, double pole) {
    const Coord place = projection.apply({0, pole}, TransformReverse);
    return box.contains(place) && std::fabs(projection.apply(place).y - pole) <= 1e-6;
}

// Degrees into a map of another datum, whose cut the area ends at: the shift between the datums would carry its edge across,
// to the map's other end.
class MoveToCut {
public:
    static std::optional<MoveToCut> of(const Projection& projection, const Box2& area) {
        constexpr double most = 0.1;  // degrees that a shift may move
        const SpatialReference &from = projection.from(), &to = projection.to();
        if (!from.isGeographic() || !to.isProjected()) return std::nullopt;
        const double middle = area.centre().x, own = leftLongitudeOf(to),
                     left = own + middle - wrappedLongitude(middle, own);
        if ((area.xMin > left + most && area.xMax < left + 360 - most) || from.sameDatum(to)) return std::nullopt;
        return MoveToCut(projection, left);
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
    MoveToCut(const Projection& projection, double left)
        : shift_(projection.from(), projection.to().geographic()), up_(shift_.to(), projection.to()), left_(left) {}
    Projection shift_, up_;
    double left_;
};

// The way of an area, on which what doesn't lead back becomes not-a-number.
class TrueMove {
public:
    TrueMove(const Projection& projection, const Box2& area)
        : projection_(projection), toCut_(MoveToCut::of(projection, area)), test_(projection.from()) {
        if (!test_.isNeeded()) return;
        // Where the corners lead back, all between them does: the outlines of maps bend outwards.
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
    const std::optional<MoveToCut> toCut_;
    const ReturnTest test_;
    bool isTested_ = false;
};

// The last places of the earth between neighbours in a square grid, one of which lies beside it: the rim of its disc, as a
// satellite sees it.
struct Rim {
    std::vector<Coord> places;
    std::vector<size_t> neighbours;  // of each, the one on the earth
};
Rim rimIn(std::span<const Coord> grid, std::span<const Coord> onEarth, size_t row, const TrueMove& toEarth) {
    std::vector<Coord> earth(onEarth.begin(), onEarth.end());
    Rim rim;
    std::vector<Coord> beside;
    for (size_t i = 0; i < grid.size(); ++i)
        for (const size_t next : {i % row + 1 < row ? i + 1 : i, i + row < grid.size() ? i + row : i}) {
            if (std::isnan(earth[i].x) == std::isnan(earth[next].x)) continue;
            const size_t on = std::isnan(earth[i].x) ? next : i;
            rim.neighbours.push_back(on);
            rim.places.push_back(grid[on]);
            beside.push_back(grid[i + next - on]);
        }
    for (int round = 0; round < 20; ++round) {
        std::vector<Coord> middles = rim.places;
        for (size_t i = 0; i < middles.size(); ++i)
            middles[i] = {std::midpoint(middles[i].x, beside[i].x), std::midpoint(middles[i].y, beside[i].y)};
        earth = middles;
        toEarth(earth);
        for (size_t i = 0; i < middles.size(); ++i) (std::isnan(earth[i].x) ? beside : rim.places)[i] = middles[i];
    }
    return rim;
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

// An area between two maps, the second of which cuts it along a meridian, or tears the pole in it apart: what lies at the
// cut comes to the ends of the map, and between the places of a grid it would be missed. Empty for all others.
Box2 acrossCut(const Box2& box, const Projection& projection) {
    const SpatialReference degrees = projection.from().geographic().inDegrees();
    const Projection down(projection.from().withVertical(0), degrees), up(degrees, projection.to().withVertical(0));
    const double left = leftLongitudeOf(projection.to());
    const bool hasPole = holdsPole(box, down, 90) || holdsPole(box, down, -90);
    const TrueMove move(down, box);
    std::vector<Coord> edge = edgeOf(box);
    move(edge);
    if (std::ranges::any_of(edge, [](Coord p) { return std::isnan(p.x); })) {  // the first map ends inside of it
        constexpr double close = 1e-6;
        const Box2 there = projected(box, down);
        const bool isCut = wrappedLongitude(there.xMin + close, left) + there.width() > left + 360 + 2 * close;
        return hasPole || isCut ? projected(there, up) : Box2();
    }
    wrapLongitudes(edge, left);
    const auto isFar = [](Coord a, Coord b) { return std::fabs(b.x - a.x) > 180; };
    if (!hasPole && std::ranges::adjacent_find(edge, isFar) == edge.end()) return {};
    return extentOf(projected(moved(polygonOf(box), move, true), up));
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
    if (!projection.to().isGeographic() || projection.isIdentity()) return;
    const double unit = projection.to().degreesPerUnit();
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
    const bool toLongitudes = projection.to().isGeographic();
    Shape within = shape;
    if (mayLeaveHorizon(extentOf(shape), projection)) {
        const Horizon horizon = horizonOf(projection.to());
        const Shape turned = folded(shape, horizon.left);
        if (turned.partCount() != shape.partCount() || !related(horizon.degrees, Relation::contains, turned))
            within = intersectionOf(turned, horizon.degrees);
    }
    const Shape result = moved(within, TrueMove(projection, extentOf(shape)), toLongitudes);
    if (toLongitudes) return folded(result, leftLongitude);
    // What lies across the end of a map that goes round comes to both of its ends, and not all along between them.
    if (const auto turn = projection.from().isProjected() ? turnOf(projection.to()) : std::nullopt;
        turn && extentOf(result).width() > (turn->second - turn->first) / 2 &&
        !acrossCut(extentOf(shape), projection).isEmpty()) {
        const SpatialReference degrees = projection.to().geographic().inDegrees();
        return projected(projected(shape, Projection(projection.from().withVertical(0), degrees)),
                         Projection(degrees, projection.to().withVertical(0)));
    }
    return result;
}

Box2 projected(const Box2& box, const Projection& projection, double leftLongitude) {
    if (projection.isIdentity() || box.isEmpty()) return box;
    if (!isInDegrees(projection)) return projectedInDegrees(box, projection, leftLongitude);
    if (mayLeaveHorizon(box, projection)) return extentOf(projected(polygonOf(box), projection));
    constexpr size_t steps = 20, row = steps + 1;
    std::vector<Coord> grid;
    for (size_t i = 0; i <= steps; ++i)
        for (size_t k = 0; k <= steps; ++k)
            grid.push_back({std::lerp(box.xMin, box.xMax, static_cast<double>(k) / steps),
                            std::lerp(box.yMin, box.yMax, static_cast<double>(i) / steps)});
    const std::vector<Coord> source = grid;
    const TrueMove move(projection, box);
    move(grid);
    const bool toLongitudes = projection.to().isGeographic();
    double begin = nan;  // of the row before, where the earth begins in it
    for (size_t i = 0; toLongitudes && i <= steps; ++i) {
        const std::span<Coord> places = std::span(grid).subspan(i * row, row);
        const auto first = std::ranges::find_if(places, [](Coord p) { return !std::isnan(p.x); });
        if (first == places.end()) continue;
        if (!std::isnan(begin)) first->x += 360 * std::round((begin - first->x) / 360);
        begin = first->x;
        unwrapLongitudes(places);
    }
    Box2 result;
    constexpr double farthest = 1e8;  // metres; a pole that lies at no end of the map has no place there
    const double metres = toLongitudes ? 0 : projection.to().unitFactor();
    for (const Coord p : grid)
        if (!(std::hypot(p.x, p.y) * metres > farthest)) result.add(p);
    if (projection.from().isProjected() && std::ranges::any_of(grid, [](Coord p) { return std::isnan(p.x); })) {
        Rim rim = rimIn(source, grid, row, move);
        projection.apply(rim.places);
        for (size_t i = 0; i < rim.places.size(); ++i) {
            Coord& place = rim.places[i];
            if (toLongitudes) place.x += 360 * std::round((grid[rim.neighbours[i]].x - place.x) / 360);
            result.add(place);
        }
    }
    if (!toLongitudes && projection.from().isProjected()) result.add(acrossCut(box, projection));
    if (!toLongitudes || result.isEmpty()) return result;
    if (projection.from().isProjected())
        for (const double pole : {-90.0, 90.0}) {
            if (!holdsPole(box, projection, pole)) continue;
            result.add(Coord{leftLongitude, pole});
            result.xMin = leftLongitude, result.xMax = leftLongitude + 360;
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
    return distanceIn(down.to(), down.apply(a), down.apply(b));
}

namespace {

// Maps that look down on a pole show it as any other place. Elsewhere it is a line or a sharp corner, or lies nowhere.
bool isPlainAround(const SpatialReference& map, double pole) {
    if (!map.isProjected()) return false;
    const double latitude = std::copysign(89, pole);
    Coord p[] = {{0, latitude}, {90, latitude}, {180, latitude}, {-90, latitude}};
    Projection(map.geographic().inDegrees(), map.withVertical(0)).apply(p);
    const double across = std::hypot(p[0].x - p[2].x, p[0].y - p[2].y);  // two degrees
    return across * map.unitFactor() < 1e7 &&
           std::hypot(p[0].x + p[2].x - p[1].x - p[3].x, p[0].y + p[2].y - p[1].y - p[3].y) <
               0.1 * across;  // false for not-a-number
}

}  // namespace

namespace {

// A cell around a place as another map shows it: the lengths of its middle lines there.
class CellsElsewhere {
public:
    CellsElsewhere(const Projection& projection, double width, double height)
        : projection_(projection), width_(width), height_(height) {}

    bool isOnEarth(Coord place) const {
        TrueMove(projection_, {place.x, place.y, place.x, place.y})({&place, 1});
        return !std::isnan(place.x);
    }
    // Whole: not torn apart by the end of the longitudes, nor by the map's.
    struct Cell {
        Coord size;
        bool isWhole;
    };
    Cell at(Coord place) const {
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
        if (!cell.isWhole || !projection_.from().isProjected() || !projection_.to().isGeographic()) return cell;
        // Close to the outline of some maps cells are long splinters in degrees, which lie side by side: their length says
        // nothing of how finely they show the earth.
        const double area = std::fabs((p[1].x - p[0].x) * (p[3].y - p[2].y) - (p[1].y - p[0].y) * (p[3].x - p[2].x));
        if (area > 0 && area < cell.size.x * cell.size.y / 8)
            cell.size.x = cell.size.y = area / std::min(cell.size.x, cell.size.y);
        return cell;
    }

private:
    const Projection& projection_;
    const double width_, height_;
};

// Where somebody uses the map, for those who don't say which part of it they mean.
Coord usualPlace(const SpatialReference& from, const SpatialReference& to) {
    const auto area = (from.isProjected() ? from : to).areaOfUse();
    const Coord place = area ? Coord{wrappedLongitude(area->xMin + wrappedLongitude(area->xMax - area->xMin, 0) / 2),
                                     (area->yMin + area->yMax) / 2}
                             : Coord{};
    return Projection(from.geographic().inDegrees(), from.withVertical(0)).apply(place);
}

// Of a map; all over it, or along the middle of degrees, whose cells are told for there.
std::vector<Coord> placesAllOver(const Box2& extent, const Projection& down) {
    constexpr int across = 5;
    std::vector<Coord> places;
    for (int i = 0; i < across * across; ++i) {
        const double column = (i % across + 0.5) / across, row = (i / across + 0.5) / across;
        if (down.from().isProjected())
            places.push_back({std::lerp(extent.xMin, extent.xMax, column), std::lerp(extent.yMin, extent.yMax, row)});
        else places.push_back({std::lerp(extent.xMin, extent.xMax, (i + 0.5) / (across * across)), extent.centre().y});
    }
    if (down.from().isProjected())  // perhaps only a corner lies on the earth
        places.push_back(down.apply(projected(extent, down).centre(), TransformReverse));
    return places;
}

}  // namespace

// The cell in the middle tells it. Where that lies beside the earth or is torn, or the area goes round a pole, close to which
// degrees mean little, the usual one of many all over the area does.
bool ProjectCellSize(double& width, double& height, const SpatialReference& from, const SpatialReference& to,
                     const Box2& extent) {
    if (from.sameAs(to, SpatialReference::exceptHeights)) return true;
    if (!from.isKnown() || !to.isKnown()) return false;
    try {
        const Projection projection(from.withVertical(0), to.withVertical(0));
        const CellsElsewhere cells(projection, width, height);
        const Coord middle = extent.isEmpty() ? usualPlace(from, to) : extent.centre();
        const auto [first, isWhole] = cells.at(middle);
        Coord size = first;
        if (!extent.isEmpty()) {
            const Projection down(from.withVertical(0), from.geographic().inDegrees());
            const auto goesRound = [&](double pole) {
                return from.isProjected() && holdsPole(extent, down, pole) && !isPlainAround(to, pole);
            };
            if (!isWhole || !cells.isOnEarth(middle) || goesRound(90) || goesRound(-90)) {
                std::vector<double> widths, heights;
                for (const Coord place : placesAllOver(extent, down))
                    if (const auto cell = cells.at(place); cell.isWhole && cells.isOnEarth(place))
                        widths.push_back(cell.size.x), heights.push_back(cell.size.y);
                if (!widths.empty()) size = {middleOf(widths), middleOf(heights)};
            }
        }
        if (!(size.x > 0) || !(size.y > 0)) return false;
        width = size.x, height = size.y;
        return true;
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace vexa

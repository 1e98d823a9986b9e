/*
 * Moves control points between COM point collections and plain vectors, and residuals between
 * columns and two-dimensional arrays. Two collections are read whole and paired by index, and a
 * pair with a value that isn't finite is dropped from both lists, so index i means the same point
 * in each. Residuals come from two equally long lists and leave as a table with one row for each
 * point. Failed calls raise through check() or fail(); the `give` for pairs turns that into a
 * result code through guarded().
 */
#include "xform/control_points.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/geometry/planar.h"

namespace vexa {

std::vector<Coord> pointsOf(IPointCollection* points) {
    int32_t count = 0;
    check(points->get_PointCount(&count));
    // The vector gets its full size first, because QueryPoints writes straight into its memory.
    // The cast needs Coord to have the layout of WKSPoint, x before y as two doubles, so a new
    // member in Coord would break it.
    std::vector<Coord> all(static_cast<size_t>(count));
    if (count) check(points->QueryPoints(0, count, reinterpret_cast<WKSPoint*>(all.data())));
    return all;
}

std::vector<WKSPointZ> highPointsOf(IPointCollection* points) {
    const auto high = queryAs<IPointCollectionZ>(points);
    if (!high) fail(E_INVALIDARG, "The points can't hold heights.");
    int32_t count = 0;
    check(high->get_PointCount(&count));
    std::vector<WKSPointZ> all(static_cast<size_t>(count));
    if (count) check(high->QueryPoints(0, count, all.data()));
    return all;
}

Ref<IPointCollection> newPoints(std::span<const Coord> points) {
    const auto made = create<IPointCollection>(classes::Multipoint);
    check(made->SetPoints(static_cast<int32_t>(points.size()), reinterpret_cast<const WKSPoint*>(points.data())));
    return made;
}

ControlPoints ControlPoints::of(IPointCollection* from, IPointCollection* to) {
    const std::vector<Coord> fromPoints = pointsOf(from), toPoints = pointsOf(to);
    if (fromPoints.size() != toPoints.size())
        fail(E_INVALIDARG, "Each control point needs a place in the image and in the map.");
    ControlPoints finitePoints;
    for (size_t i = 0; i < fromPoints.size(); ++i) {
        // One sum tests four values: a NaN or an infinity in one of them stays in the sum, and
        // opposite infinities add up to NaN. The pair is skipped in both lists, which keeps them
        // in step.
        if (!std::isfinite(fromPoints[i].x + fromPoints[i].y + toPoints[i].x + toPoints[i].y)) continue;
        finitePoints.from.push_back(fromPoints[i]);
        finitePoints.to.push_back(toPoints[i]);
    }
    return finitePoints;
}

ControlPoints ControlPoints::of(const Box2& from, const Box2& to) {
    const auto corners = [](const Box2& b) {
        return std::vector<Coord>{{b.xMin, b.yMax}, {b.xMax, b.yMax}, {b.xMax, b.yMin}, {b.xMin, b.yMin}};
    };
    return {corners(from), corners(to)};
}

HRESULT give(IPointCollection** from, IPointCollection** to, const ControlPoints& points) {
    // Returns before either output is touched, so the caller's pointers keep what they held.
    if (!points.size()) return S_FALSE;
    return guarded([&] {
        if (from) give(from, newPoints(points.from));
        if (to) give(to, newPoints(points.to));
    });
}

// Needs a target for each point, as the loop runs over `points` and indexes both. The sign is
// point minus target: (5, 7) against (2, 3) gives x 3, y 4 and distance 5.
Residuals Residuals::fromDifferences(std::span<const Coord> points, std::span<const Coord> targets) {
    Residuals result;
    for (size_t i = 0; i < points.size(); ++i) {
        result.x.push_back(points[i].x - targets[i].x);
        result.y.push_back(points[i].y - targets[i].y);
        result.distance.push_back(std::hypot(result.x.back(), result.y.back()));
    }
    result.rms = rootMeanSquare(result.distance);
    return result;
}
Variant Residuals::table() const { return tableOf({x, y, distance}); }

// Needs at least one column, whose length sets the number of rows. The first dimension runs
// fastest in a SAFEARRAY, so the columns lie one after another: three columns of 4 values make a 4
// by 3 array of 12 doubles, with the second column starting at element 4.
Variant tableOf(std::initializer_list<std::span<const double>> columns) {
    const SAFEARRAYBOUND bounds[]{{static_cast<uint32_t>(columns.begin()->size()), 0},
                                  {static_cast<uint32_t>(columns.size()), 0}};
    SafeArray array(SafeArrayCreate(VT_R8, 2, bounds));
    if (!array) fail(E_OUTOFMEMORY);
    auto* place = static_cast<double*>(array.get()->data);
    for (const std::span<const double> column : columns) place = std::copy(column.begin(), column.end(), place);
    return Variant(std::move(array));
}

std::vector<std::vector<double>> columnsOf(const VARIANT& table) {
    const SAFEARRAY* array = arrayOf(table);
    if (!array || array->dimensions != 2) return {};
    const std::span<const double> all = elementsOf<double>(array);
    const size_t rows = array->bounds[1].count;  // bounds are stored in reverse order, so this is the first dimension
    std::vector<std::vector<double>> columns;
    // The test of `rows` keeps an array without rows from looping, as the step would be 0. With 12
    // values and 4 rows the columns start at 0, 4 and 8.
    for (size_t first = 0; rows && first < all.size(); first += rows)
        columns.emplace_back(all.begin() + static_cast<ptrdiff_t>(first),
                             all.begin() + static_cast<ptrdiff_t>(first + rows));
    return columns;
}

Ref<ISpatialReference> knownReferenceOf(IUnknown* geometry) {
    Ref<ISpatialReference> reference;
    if (const auto placed = queryAs<IGeometry>(geometry)) check(placed->get_SpatialReference(reference.out()));
    // An object that isn't a geometry leaves `reference` null and ends here too.
    return reference && !reference.query<IUnknownCoordinateSystem>() ? reference : nullptr;
}

}  // namespace vexa

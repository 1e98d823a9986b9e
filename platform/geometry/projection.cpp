#include "platform/geometry/projection.h"

#include "platform/geometry/proj_context.h"

#include <algorithm>
#include <map>

namespace vexa {
namespace {

// Operations are dear to find and belong to one thread: it keeps those it has met.
PJ* operationOf(const SpatialReference& from, const SpatialReference& to) {
    static thread_local std::map<std::pair<uint64_t, uint64_t>, PjPtr> known;
    projContext();  // ends after the operations
    PjPtr& found = known[{from.id(), to.id()}];
    if (found) return found.get();
    const char* const options[] = {"ALLOW_BALLPARK=NO", nullptr};
    PjPtr plain(proj_create_crs_to_crs_from_pj(projContext(), from.handle(), to.handle(), nullptr, options));
    if (plain) found.reset(proj_normalize_for_visualization(projContext(), plain.get()));
    if (!found) {
        known.erase({from.id(), to.id()});
        fail(E_FAIL, "There is no transformation from " + from.name() + " to " + to.name() + " with the grids that are installed.");
    }
    return found.get();
}

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

}  // namespace

Projection::Projection(const SpatialReference& from, const SpatialReference& to) : from_(from), to_(to), identity_(from.sameAs(to)) {
    if (identity_) return;
    if (!from.isKnown() || !to.isKnown()) fail(E_FAIL, "Nothing can be projected into or out of an unknown coordinate system.");
    // Heights without a meaning in one of the two stay as they are.
    if (from.verticalCode() == 0 || to.verticalCode() == 0) {
        from_ = from.withVertical(0);
        to_ = to.withVertical(0);
        identity_ = from_.sameAs(to_);
    }
    if (!identity_) operationOf(from_, to_);
}

void Projection::apply(double* x, double* y, double* z, size_t step, size_t count, Direction direction) const {
    if (identity_ || count == 0) return;
    PJ* operation = operationOf(from_, to_);
    proj_errno_reset(operation);
    proj_trans_generic(operation, direction == Direction::forward ? PJ_FWD : PJ_INV, x, step, count, y, step, count, z, sizeof(double),
                       z ? count : 0, nullptr, 0, 0);
    if (proj_errno(operation) == 0) return;
    const auto at = [step](double* first, size_t i) -> double& { return *reinterpret_cast<double*>(reinterpret_cast<char*>(first) + i * step); };
    for (size_t i = 0; i < count; ++i)
        if (!std::isfinite(at(x, i)) || !std::isfinite(at(y, i))) at(x, i) = at(y, i) = nan;
}
void Projection::apply(std::span<Coord> points, double* z, Direction direction) const {
    if (!points.empty()) apply(&points[0].x, &points[0].y, z, sizeof(Coord), points.size(), direction);
}
void Projection::apply(double* x, double* y, double* z, size_t count, Direction direction) const {
    apply(x, y, z, sizeof(double), count, direction);
}
Coord Projection::apply(Coord point, Direction direction) const {
    apply(std::span(&point, 1), nullptr, direction);
    return point;
}

Shape projected(const Shape& shape, const Projection& projection, Direction direction) {
    if (projection.isIdentity() || shape.isEmpty()) return shape;
    const Box2 extent = extentOf(shape);
    const double size = std::max(extent.width(), extent.height());
    Shape result = shape.partCount() > 0 && size > 0 ? densified(shape, size / 64) : shape;
    projection.apply(result.points, result.hasZ() ? result.z.data() : nullptr, direction);
    if (result.partCount() == 0) return result;
    // What was only added to follow the bend goes again where there was none.
    const Box2 after = extentOf(result);
    return generalized(result, std::max(after.width(), after.height()) * 1e-7);
}

Box2 projected(const Box2& box, const Projection& projection, Direction direction) {
    if (projection.isIdentity() || box.isEmpty()) return box;
    constexpr int steps = 20;
    std::vector<Coord> grid;
    for (int i = 0; i <= steps; ++i)
        for (int k = 0; k <= steps; ++k)
            grid.push_back({std::lerp(box.xMin, box.xMax, k / double{steps}), std::lerp(box.yMin, box.yMax, i / double{steps})});
    projection.apply(grid, nullptr, direction);
    Box2 result;
    for (const Coord p : grid) result.add(p);
    return result;
}

bool ProjectCellSize(double& width, double& height, const SpatialReference& from, const SpatialReference& to, const Box2& extent) {
    if (from.sameAs(to, SpatialReference::exceptHeights)) return true;
    if (!from.isKnown() || !to.isKnown()) return false;
    try {
        const Projection projection(from.withVertical(0), to.withVertical(0));
        Coord middle = extent.centre();
        if (extent.isEmpty()) {
            const auto area = (from.isProjected() ? from : to).areaOfUse();
            const Coord place = area ? Coord{wrappedLongitude(area->xMin + wrappedLongitude(area->xMax - area->xMin, 0) / 2), (area->yMin + area->yMax) / 2} : Coord{};
            middle = Projection(from.geographic(), from.withVertical(0)).apply(place);
        }
        Coord corners[] = {{middle.x - width / 2, middle.y}, {middle.x + width / 2, middle.y}, {middle.x, middle.y - height / 2}, {middle.x, middle.y + height / 2}};
        projection.apply(corners);
        const double newWidth = std::hypot(corners[1].x - corners[0].x, corners[1].y - corners[0].y);
        const double newHeight = std::hypot(corners[3].x - corners[2].x, corners[3].y - corners[2].y);
        if (!(newWidth > 0) || !(newHeight > 0)) return false;
        width = newWidth;
        height = newHeight;
        return true;
    } catch (const Failure&) {
        return false;
    }
}

double wrappedLongitude(double longitude, double left) {
    if (longitude >= left && longitude < left + 360) return longitude;
    return longitude - 360 * std::floor((longitude - left) / 360);
}

}  // namespace vexa

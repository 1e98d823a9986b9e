/*
 * Prepares areas near the end of a map for comparison, and finds which of many areas overlap a
 * given one. The constructor sorts the areas into a binary tree of boxes, stored in one array.
 * Queries walk that tree to find candidates by extent, and only for these is the costly
 * intersection of shapes computed. Nothing changes after construction.
 */
#include "registration/base/overlaps.h"

#include "platform/geometry/horizon.h"
#include "platform/geometry/longitudes.h"
#include "platform/geometry/shape_algebra.h"
#include "registration/base/ground_units.h"

#include <algorithm>
#include <bit>
#include <functional>

namespace vexa {

std::vector<Shape> besideEachOther(const std::vector<Shape>& areas, const SpatialReference& map) {
    const auto turn = turnOf(map);
    const auto first = std::ranges::find_if(areas, [](const Shape& area) { return !area.isEmpty(); });
    // Maps that don't go around the earth, and lists with nothing but empty areas, need no moving.
    if (!turn || first == areas.end()) return areas;
    const double nearLongitude = first->points[0].x, length = turn->second - turn->first;
    std::vector<Shape> movedAreas = areas;
    Box2 commonExtent;
    bool isMoved = false, isWorld = false;
    for (Shape& shape : movedAreas) {
        if (shape.isEmpty()) continue;
        const double width = extentOf(shape).width();
        // Moves each point by itself, because outlines that were traced in pixels may jump across the end of the map.
        for (Coord& p : shape.points) {
            // With a first longitude of 179, a point at -179 moves by 360 to 181, while one at 178
            // stays.
            const double by = turnsTo(nearLongitude, p.x, map);
            isMoved = isMoved || by != 0;
            p.x += by;
        }
        const Box2 extent = extentOf(shape);
        // An area around the whole earth loses its width here, because both of its ends move to the same longitude.
        isWorld = isWorld || (width > length / 2 && extent.width() < 1e-9 * length);
        commonExtent.add(extent);
    }
    // When the moved areas still span half a turn or more, they don't lie together around the end
    // of the map, and the originals are returned.
    if (!isMoved || isWorld || commonExtent.width() >= length / 2) return areas;
    // Moving single points can change how an outline runs, so the shapes are made simple again
    // before others measure or intersect them.
    for (Shape& shape : movedAreas)
        if (!shape.isEmpty()) shape = madeSimple(shape);
    return movedAreas;
}

Shape inOneTurn(const Shape& area, const SpatialReference& map) {
    const auto turn = turnOf(map);
    const Box2 extent = extentOf(area);
    if (!turn || (extent.xMin >= turn->first && extent.xMax <= turn->second)) return area;
    // Folding is done in units of which a turn has 360. On a map from -20000000 to 20000000 the
    // unit is 0.000009, and the west end becomes -180.
    const double unit = 360 / (turn->second - turn->first);
    const auto scaled = [](Shape shape, double by) {
        for (Coord& p : shape.points) {
            p.x *= by;
            p.y *= by;
        }
        return shape;
    };
    return scaled(folded(scaled(area, unit), turn->first * unit), 1 / unit);
}

Overlaps::Overlaps(std::vector<Shape> areas) : areas_(std::move(areas)) {
    std::vector<Box2> extents;
    // Each area has an extent, so that indexes agree, but only those with a nonempty one become
    // leaves.
    for (size_t i = 0; i < areas_.size(); ++i)
        if (extents.push_back(extentOf(areas_[i])); !extents.back().isEmpty()) leaves_.push_back(i);
    // Builds a bounding volume hierarchy: cuts the areas in half across their longer side, down to single areas.
    const std::function<void(size_t, size_t)> sort = [&](size_t first, size_t last) {
        if (last - first < 2) return;
        Box2 all;
        for (size_t i = first; i < last; ++i) all.add(extents[leaves_[i]].centre());
        const bool isWide = all.width() > all.height();
        // The first part gets a power of two, so that the halves match the nodes of the array:
        // five areas are split into 4 and 1, not 2 and 3.
        const size_t middle = first + std::bit_ceil(last - first) / 2;
        std::nth_element(leaves_.begin() + static_cast<ptrdiff_t>(first),
                         leaves_.begin() + static_cast<ptrdiff_t>(middle),
                         leaves_.begin() + static_cast<ptrdiff_t>(last), [&](size_t a, size_t b) {
                             const Coord p = extents[a].centre(), q = extents[b].centre();
                             return isWide ? p.x < q.x : p.y < q.y;
                         });
        sort(first, middle);
        sort(middle, last);
    };
    sort(0, leaves_.size());
    // Five leaves give a width of 8: they take boxes 8 to 12, and 13 to 15 stay empty. Without
    // leaves, box 1 is an empty root.
    width_ = std::bit_ceil(std::max<size_t>(leaves_.size(), 1));
    boxes_.resize(2 * width_);
    for (size_t i = 0; i < leaves_.size(); ++i) boxes_[width_ + i] = extents[leaves_[i]];
    // Goes backwards, because both children must be complete before their parent is.
    for (size_t i = width_ - 1; i > 0; --i) {
        boxes_[i] = boxes_[2 * i];
        boxes_[i].add(boxes_[2 * i + 1]);
    }
}

std::vector<size_t> Overlaps::areasNear(const Box2& box, size_t from) const {
    std::vector<size_t> areas, openNodes{1};
    while (!openNodes.empty()) {
        const size_t node = openNodes.back();
        openNodes.pop_back();
        if (!boxes_[node].touches(box)) continue;  // empty boxes touch nothing
        if (node < width_) {
            openNodes.push_back(2 * node);
            openNodes.push_back(2 * node + 1);
        } else if (const size_t area = leaves_[node - width_]; area >= from) areas.push_back(area);
    }
    // The walk finds leaves in the order of the tree, but callers get ascending indexes.
    std::ranges::sort(areas);
    return areas;
}

std::vector<Overlaps::Common> Overlaps::of(const Shape& area, size_t from) const {
    std::vector<Common> found;
    for (const size_t i : areasNear(extentOf(area), from)) {
        Shape common = intersectionOf(area, areas_[i]);
        // Areas that merely share an edge or a corner have a common area of 0 and are left out.
        if (const double size = areaOf(common); size > 0) found.push_back({i, std::move(common), size});
    }
    return found;
}

}  // namespace vexa

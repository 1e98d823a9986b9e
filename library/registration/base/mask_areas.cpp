/*
 * Reads polygons from a table, brings them into one map and merges them into an area to keep and
 * an area to cut out. Shapes given to clip must be in that same map.
 */
#include "registration/base/mask_areas.h"

#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "registration/base/records.h"

namespace vexa {
namespace {

struct Area {
    int32_t mask = 0;
    Shape shape;
    void fields(auto& a) { a("Mask", mask), a("Shape", shape); }
};

}  // namespace

MaskAreas MaskAreas::of(IUnknown* table, IQueryFilter* filter, const SpatialReference& map) {
    if (!table) return {};
    const Records<Area> rows(table);
    const SpatialReference& tableReference = rows.table().schema().reference;
    // When either reference is unknown, coordinates are taken as they are.
    const bool moves = tableReference.isKnown() && map.isKnown() && !(tableReference == map);
    std::vector<Shape> insideAreas, outsideAreas;
    for (Area& area : rows.allRecords(queryOf(filter, rows.table().schema()))) {
        if (area.shape.kind != ShapeKind::polygon) continue;
        (area.mask == 2 ? insideAreas : outsideAreas)
            .push_back(moves ? projected(area.shape, Projection(tableReference, map)) : std::move(area.shape));
    }
    return {unionOf(insideAreas), unionOf(outsideAreas)};
}

Shape MaskAreas::clip(const Shape& area) const {
    // An empty inside area sets no limit, rather than leaving nothing. What lies in areas of both
    // kinds is cut out.
    const Shape kept = insideArea.isEmpty() ? area : intersectionOf(area, insideArea);
    return outsideArea.isEmpty() ? kept : differenceOf(kept, outsideArea);
}

}  // namespace vexa

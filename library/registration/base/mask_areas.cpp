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
    const SpatialReference& own = rows.table().schema().reference;
    const bool moves = own.isKnown() && map.isKnown() && !(own == map);
    std::vector<Shape> inside, outside;
    for (Area& area : rows.all(queryOf(filter, rows.table().schema()))) {
        if (area.shape.kind != ShapeKind::polygon) continue;
        (area.mask == 2 ? inside : outside)
            .push_back(moves ? projected(area.shape, Projection(own, map)) : std::move(area.shape));
    }
    return {unionOf(inside), unionOf(outside)};
}

Shape MaskAreas::clip(const Shape& area) const {
    const Shape kept = inside.isEmpty() ? area : intersectionOf(area, inside);
    return outside.isEmpty() ? kept : differenceOf(kept, outside);
}

}  // namespace vexa

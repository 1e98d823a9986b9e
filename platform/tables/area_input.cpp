/*
 * Anything but text is unpacked as an object, while text is opened as a table whose polygon rows
 * are gathered in memory and merged.
 */
#include "platform/tables/area_input.h"

#include "platform/core/pack.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/tables/objects.h"

namespace vexa {

Ref<IGeometry> areaFromInput(const Variant& input) {
    if (input.type() != VT_BSTR) return UnpackObject(input).query<IGeometry>();
    const std::string path = input.text();
    if (path.empty()) return nullptr;
    const Table table = tableBehind(openTable(path, ShapeKind::polygon).get());
    std::vector<Shape> shapes;
    Cursor rows = table.search();
    // Rows without a polygon are skipped, so a table that has none ends in the error below.
    for (Row row; rows.readNext(row);)
        if (row.shape.kind == ShapeKind::polygon) shapes.push_back(std::move(row.shape));
    if (shapes.empty()) fail(E_INVALIDARG, path + " holds no polygons.");
    return newGeometry(unionOf(shapes), newReference(table.schema().reference).get());
}

}  // namespace vexa

#include "platform/tables/area_input.h"

#include "platform/com/activation.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

Table polygonsAt(const std::string& path) {
    if (!Database::isOne(path)) {
        const auto name = create<IName>(classes::TableName);
        Ref<IUnknown> table;
        check(name->put_NameString(Bstr(absolutePath(path))));
        check(name->Open(table.out()));
        return tableBehind(table.get());
    }
    const Database base = Database::ofThread(path, Database::read);
    for (const std::string& name : base.tables())
        if (Table table = base.table(name); table.schema().shape == ShapeKind::polygon) return table;
    fail(E_INVALIDARG, path + " holds no polygons.");
}

}  // namespace

Ref<IGeometry> areaFromInput(const Variant& input) {
    if (input.type() != VT_BSTR) return UnpackObject(input).query<IGeometry>();
    const std::string path = input.text();
    if (path.empty()) return nullptr;
    const Table table = polygonsAt(path);
    std::vector<Shape> shapes;
    Cursor rows = table.search();
    for (Row row; rows.readNext(row);)
        if (row.shape.kind == ShapeKind::polygon) shapes.push_back(std::move(row.shape));
    if (shapes.empty()) fail(E_INVALIDARG, path + " holds no polygons.");
    return newGeometry(unionOf(shapes), newReference(table.schema().reference).get());
}

}  // namespace vexa

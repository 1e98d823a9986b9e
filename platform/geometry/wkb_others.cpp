// Converts geometry types that Shape doesn't support: curves become lines of short segments, surfaces become polygons,
// and of a collection only the parts with the highest dimension are kept.
#include "platform/com/error.h"
#include "platform/geometry/wkb.h"

#include <cpl_error.h>
#include <ogr_api.h>

#include <memory>

namespace vexa {
namespace {

struct Destroy {
    void operator()(OGRGeometryH geometry) const { OGR_G_DestroyGeometry(geometry); }
};
using Geometry = std::unique_ptr<std::remove_pointer_t<OGRGeometryH>, Destroy>;

// Merges a part into the collection, relying on the order of ShapeKind for the dimensions. After a
// point, a line replaces everything gathered; a further point is then ignored, and a further line
// is appended.
void add(Shape& collection, const Shape& part) {
    const auto dimension = [](ShapeKind kind) { return kind == ShapeKind::multipoint ? ShapeKind::point : kind; };
    if (part.isEmpty() || dimension(part.kind) < dimension(collection.kind)) return;
    if (dimension(part.kind) > dimension(collection.kind)) {
        collection = part;
        return;
    }
    if (collection.kind == ShapeKind::point) collection.kind = ShapeKind::multipoint;
    // There must be a height for each point or none at all, so one part without heights costs the
    // whole collection its own.
    if (collection.hasZ() != part.hasZ()) collection.z.clear();
    else collection.z.insert(collection.z.end(), part.z.begin(), part.z.end());
    // Has to happen before the points are appended, as their present number is the offset: after
    // 10 points, parts that begin at 0 and 4 begin at 10 and 14.
    for (const int32_t begin : part.parts)
        collection.parts.push_back(static_cast<int32_t>(collection.points.size()) + begin);
    collection.points.insert(collection.points.end(), part.points.begin(), part.points.end());
}

// Descends through nested collections and surfaces down to single geometries, and sends each
// through fromWkb by way of ISO binary.
void gather(OGRGeometryH geometry, Shape& collection) {
    const OGRwkbGeometryType type = wkbFlatten(OGR_G_GetGeometryType(geometry));
    if (type == wkbGeometryCollection || type == wkbPolyhedralSurface || type == wkbTIN) {
        for (int i = 0; i < OGR_G_GetGeometryCount(geometry); ++i)
            gather(OGR_G_GetGeometryRef(geometry, i), collection);
        return;
    }
    // OGR_G_ForceTo takes over the geometry it is given, while the member still belongs to its
    // collection. Hence the clone; plain frees the result.
    const Geometry plain(OGR_G_ForceTo(OGR_G_Clone(geometry), type == wkbTriangle ? wkbPolygon : type, nullptr));
    std::vector<uint8_t> bytes(static_cast<size_t>(OGR_G_WkbSize(plain.get())));
    if (OGR_G_ExportToIsoWkb(plain.get(), wkbNDR, bytes.data()) != OGRERR_NONE)
        fail(E_FAIL, "A stored shape is damaged.");
    add(collection, fromWkb(bytes));
}

}  // namespace

Shape fromOtherWkb(std::span<const uint8_t> bytes) {
    const CPLErrorHandlerPusher quiet(CPLQuietErrorHandler);  // errors are raised, not printed
    OGRGeometryH read = nullptr;
    if (OGR_G_CreateFromWkb(bytes.data(), nullptr, &read, static_cast<int>(bytes.size())) != OGRERR_NONE)
        fail(E_FAIL, "The stored shape is damaged or of an unknown kind.");
    // given takes ownership at once, so the geometry is freed even if a later step fails. It must
    // be declared before straight, which is made from it as a separate geometry.
    const Geometry given(read), straight(OGR_G_GetLinearGeometry(given.get(), 0, nullptr));
    if (!straight) fail(E_FAIL, "The stored shape is damaged.");
    Shape whole;
    gather(straight.get(), whole);
    return whole;
}

}  // namespace vexa

/*
 * Converts shapes and boxes to plain JSON values and back, and wraps both directions in a class
 * that hosts can create. Writing walks the parts of a shape and turns its points into small
 * arrays. Reading checks the layout as it goes and appends to one growing shape, so that part
 * starts and heights stay in step with the points. Numbers that JSON can't hold are written as
 * null and come back as not-a-number. Input of the wrong form ends in fail with E_INVALIDARG.
 */
#include "platform/geometry/shape_json.h"

#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();
// toPlainJson and boxFromPlainJson pair these names with the values of a Box2 by index, so the
// order must stay that of its fields. The first name also tells a rectangle from rings.
constexpr const char* sides[] = {"xmin", "ymin", "xmax", "ymax"};

// Any kind but multipoint and line gets the name for polygons, so points have to be dealt with
// before this is asked.
const char* listNameOf(ShapeKind kind) {
    return kind == ShapeKind::multipoint ? "points" : kind == ShapeKind::line ? "paths" : "rings";
}

// JSON knows neither infinity nor not-a-number, so both become null. An infinite value therefore
// comes back as not-a-number.
Json numberOrNull(double value) { return std::isfinite(value) ? Json(value) : Json(); }
double number(const Json& json) {
    if (json.is_null()) return nan;
    if (!json.is_number()) fail(E_INVALIDARG, "A coordinate in the JSON text is no number.");
    return json.get<double>();
}
// A missing member reads the same as null. Callers that insist on the member must look for it
// first.
double member(const Json& json, const char* name) {
    const auto found = json.find(name);
    return found == json.end() ? nan : number(*found);
}

// The index counts through the points of the whole shape, not of one part, as the heights are
// indexed in the same way.
Json placeOf(const Shape& shape, size_t i) {
    Json place{numberOrNull(shape.points[i].x), numberOrNull(shape.points[i].y)};
    if (shape.hasZ()) place.push_back(numberOrNull(shape.z[i]));
    return place;
}

// nlohmann::json also lets loops run over objects and single numbers, so without this check those
// would pass for lists. The argument is returned so that the check fits into an expression.
const Json& checkedList(const Json& json) {
    if (!json.is_array()) fail(E_INVALIDARG, "The JSON text isn't that of a shape: a list is missing.");
    return json;
}

// Heights may be given for some points only; the others get not-a-number.
void addPlace(Shape& shape, const Json& place) {
    if (checkedList(place).size() < 2) fail(E_INVALIDARG, "A place in the JSON text needs two numbers.");
    shape.points.push_back({number(place[0]), number(place[1])});
    if (place.size() > 2) {
        // The new point is already counted, hence the minus one. If the third place is the first
        // with a height, say 5, z is filled up with two not-a-numbers and then gets the 5: three
        // heights for three points.
        shape.z.resize(shape.points.size() - 1, nan);
        shape.z.push_back(number(place[2]));
    } else if (shape.hasZ()) shape.z.push_back(nan);
}

}  // namespace

Json toPlainJson(const Shape& shape) {
    if (shape.kind == ShapeKind::point) {
        // An empty point keeps both members as null, because shapeFromPlainJson insists on them
        // and turns such a pair into an empty point again.
        Json json{{"x", shape.isEmpty() ? Json() : numberOrNull(shape.points[0].x)},
                  {"y", shape.isEmpty() ? Json() : numberOrNull(shape.points[0].y)}};
        if (shape.hasZ()) json["z"] = numberOrNull(shape.z[0]);
        return json;
    }
    // Made an array explicitly, so that a shape without points yields [] and not null, which
    // checkedList would refuse.
    Json parts = Json::array();
    if (shape.kind == ShapeKind::multipoint) {
        for (size_t i = 0; i < shape.points.size(); ++i) parts.push_back(placeOf(shape, i));
    } else {
        for (size_t part = 0; part < shape.partCount(); ++part) {
            Json places = Json::array();
            // A part is stored as the index of its first point, which turns positions within the
            // part into positions within the shape.
            const auto first = static_cast<size_t>(shape.parts[part]);
            for (size_t i = 0; i < shape.part(part).size(); ++i) places.push_back(placeOf(shape, first + i));
            parts.push_back(std::move(places));
        }
    }
    Json json = Json::object();
    json[listNameOf(shape.kind)] = std::move(parts);
    return json;
}

Json toPlainJson(const Box2& box) {
    Json json = Json::object();
    const double values[] = {box.xMin, box.yMin, box.xMax, box.yMax};
    for (size_t i = 0; i < 4; ++i) json[sides[i]] = numberOrNull(values[i]);
    return json;
}

Shape shapeFromPlainJson(const Json& json, ShapeKind kind) {
    if (!json.is_object()) fail(E_INVALIDARG, "The JSON text isn't that of a shape.");
    Shape shape{.kind = kind};
    if (kind == ShapeKind::point) {
        if (!json.contains("x") || !json.contains("y")) fail(E_INVALIDARG, "The JSON text isn't that of a point.");
        const Coord place{member(json, "x"), member(json, "y")};
        // One null coordinate is enough to make the point empty; its height is then dropped too.
        if (std::isnan(place.x) || std::isnan(place.y)) return shape;
        shape.points = {place};
        if (json.contains("z")) shape.z = {member(json, "z")};
        return shape;
    }
    // Tested before the rings, so a rectangle wins if both are there. One side is enough to choose
    // this way; boxFromPlainJson then demands the other three.
    if (kind == ShapeKind::polygon && json.contains(sides[0])) return polygonOf(boxFromPlainJson(json));
    const auto found = json.find(listNameOf(kind));
    if (found == json.end())
        fail(E_INVALIDARG,
             std::string("The JSON text has no \"") + listNameOf(kind) + "\", as this kind of shape does.");
    for (const Json& part : checkedList(*found)) {
        if (kind == ShapeKind::multipoint) {
            addPlace(shape, part);
            continue;
        }
        // Skipped because a part without points would start at the same index as the next one, and
        // because closing a ring needs a first place.
        if (checkedList(part).empty()) continue;
        const size_t first = shape.points.size();
        // Taken before the places are added: two paths of two places each give the starts 0 and 2.
        shape.parts.push_back(static_cast<int32_t>(first));
        for (const Json& place : part) addPlace(shape, place);
        // An open ring gets its first place again, with its height: three different corners become
        // four points.
        if (kind == ShapeKind::polygon && !(shape.points.back() == shape.points[first])) addPlace(shape, part.front());
    }
    return shape;
}

Box2 boxFromPlainJson(const Json& json) {
    if (!json.is_object()) fail(E_INVALIDARG, "The JSON text isn't that of a rectangle.");
    double values[4];
    for (size_t i = 0; i < 4; ++i) {
        if (!json.contains(sides[i])) fail(E_INVALIDARG, "The JSON text isn't that of a rectangle.");
        // The side must be present but may be null, which gives not-a-number.
        values[i] = member(json, sides[i]);
    }
    return {values[0], values[1], values[2], values[3]};
}

namespace {

class GeometryJSONConverter final : public Object<GeometryJSONConverter, IGeometryJSONConverter> {
public:
    static constexpr Guid clsid = classes::GeometryJSONConverter;
    static constexpr auto className = "GeometryJSONConverter";

    HRESULT WriteGeometry(IGeometry* geometry, VARIANT_BOOL withReference, IJSONObject* json) override {
        if (!geometry || !json) return E_POINTER;
        return guarded([&] {
            const auto envelope = queryAs<IEnvelope>(geometry);
            // An envelope is written as a rectangle with four sides. The JSON is built apart and
            // moved to the caller's object last, so a failure before that leaves the object as it
            // was.
            Json written = envelope ? toPlainJson(boxOf(envelope.get())) : toPlainJson(shapeOf(geometry));
            Ref<ISpatialReference> reference;
            check(geometry->get_SpatialReference(reference.out()));
            if (withReference && reference) JsonElement(written).set(referenceName, reference.get());
            jsonOf(json) = std::move(written);
        });
    }
    HRESULT ReadGeometry(IJSONObject* json, vexaGeometryType type, ISpatialReference* reference,
                         IGeometry** geometry) override {
        if (!json || !geometry) return E_POINTER;
        *geometry = nullptr;
        return guarded([&] {
            const Json& source = jsonOf(json);
            Ref<IUnknown> own;
            // The reference in the JSON counts only if the caller gives none. Either way the
            // coordinates are taken as they stand, without projection.
            if (!reference) JsonElement(jsonOf(json)).get(referenceName, own, "SpatialReference");
            const Ref<ISpatialReference> effectiveReference =
                reference ? Ref(reference) : own.query<ISpatialReference>();
            if (type == GeometryEnvelope)
                return give(geometry, newEnvelope(boxFromPlainJson(source), effectiveReference.get()));
            const ShapeKind kind = type == GeometryPoint        ? ShapeKind::point
                                   : type == GeometryMultipoint ? ShapeKind::multipoint
                                   : type == GeometryPolyline   ? ShapeKind::line
                                   : type == GeometryPolygon    ? ShapeKind::polygon
                                                                : ShapeKind::none;
            if (kind == ShapeKind::none) fail(E_INVALIDARG, "Shapes of this kind have no plain JSON form.");
            return give(geometry, newGeometry(shapeFromPlainJson(source, kind), effectiveReference.get()));
        });
    }
    HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) override {
        if (!reference || !json) return E_POINTER;
        // Here the reference becomes the JSON object itself, whereas WriteGeometry puts it into a
        // member.
        return guarded([&] { JsonElement(jsonOf(json)).setObject(reference); });
    }
    HRESULT ReadSpatialReference(IJSONObject* json, ISpatialReference** reference) override {
        if (!json || !reference) return E_POINTER;
        *reference = nullptr;
        return guarded([&] {
            return give(reference, JsonElement(jsonOf(json)).object("SpatialReference").query<ISpatialReference>());
        });
    }

private:
    static constexpr auto referenceName = "SpatialReference";
};
REGISTER_CLASS(GeometryJSONConverter);

}  // namespace
}  // namespace vexa

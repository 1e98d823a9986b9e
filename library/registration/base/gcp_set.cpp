/*
 * Keeps a control point with its place on the ground, its accuracies, its tag and the tie points
 * that show it in images, and turns all this into JSON and back. The methods share one State.
 * Reading works on a copy of it, which replaces the old one once withMembers has returned; write
 * goes the other way. What the coordinates of image points refer to is told by imageReference and
 * places together, so these two have to change together. labelIn stands apart and reads the label
 * out of a tag's text.
 */
#include <vexa/image_points.h>
#include <vexa/image_space.h>

#include "platform/com/numbers.h"
#include "platform/core/json.h"
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "registration/base/point_table.h"

#include <nlohmann/json.hpp>

#include <cfloat>

namespace vexa {
namespace {

// The order matters, as write compares with > inReference to find the two that lie in the image
// itself. unspecified comes from withMembers, when neither the JSON nor its points settle the
// question.
enum PlacesOfImagePoints { unspecified = -1, inReference = 0, inImageTopUp = 1, inImage = 2 };

bool isDefined(ISpatialReference* reference) { return reference && !queryAs<IUnknownCoordinateSystem>(reference); }

// In JSON, a tag that is an object with photos is split up: its label is the tag, and the photos are a member of their
// own.
void writeTag(Json& json, const std::string& tag) {
    if (tag.empty()) return;
    Json inner;
    try {
        inner = parseJson(tag);
    } catch (const Failure&) {}  // most tags are plain texts
    const Json& photos = listIn(inner, "photos");
    // inner is still null if the parsing failed, so plain text goes to the else branch. The tag
    // {"label":"A","photos":[7]} becomes a tag of A and photos of [7].
    if (inner.is_object() && inner.contains("photos") && inner["photos"].is_array()) {
        json["tag"] = textIn(inner, "label");
        json["photos"] = photos;
    } else {
        json["tag"] = tag;
    }
}
// Undoes writeTag by joining label and photos into one JSON text. Without a tag the old one stays,
// even if there are photos.
void readTag(const Json& json, std::string& tag) {
    if (!json.contains("tag")) return;
    tag = textIn(json, "tag");
    if (json.contains("photos") && json["photos"].is_array())
        tag = Json{{"label", tag}, {"photos", json["photos"]}}.dump();
}

// An empty result, unlike 0, tells that there is no such number, so a coordinate of 0 counts as
// given.
std::optional<double> numberIn(Json& json, const char* name) {
    double number = 0;
    return JsonElement(json).get(name, number) ? std::optional(number) : std::nullopt;
}

// The stored forms have no tag and no reference of places in images. Copies have them by `CloneForm`.
class GCPSet final : public Object<GCPSet, IGCPSet, StreamForm<GCPSet>, CloneForm<GCPSet>, VersionForm<GCPSet>,
                                   XmlForm<GCPSet>, IJSONRasterSerialize> {
public:
    static constexpr Guid clsid = classes::GCPSet;
    static constexpr auto className = "GCPSet";
    static constexpr Versions versions = Versions::from(9);

    struct State {
        int32_t pointID = 0, type = 2;
        Ref<IPoint> ground;
        // DBL_MAX stands for an accuracy that isn't known; write leaves it out.
        double xyAccuracy = DBL_MAX, zAccuracy = DBL_MAX;
        Ref<IArray> imagePoints;
        std::string tag;
        Ref<ISpatialReference> imageReference;
        int32_t places = inImageTopUp;
        void fields(auto& a) {
            a("PointID", pointID);
            a("GCPType", type);
            a("GCP", ground, {.type = "Point"});
            a("XYAccuracy", xyAccuracy);
            a("ZAccuracy", zAccuracy);
            a("ImagePoints", imagePoints, {.type = "Multipoint"});
        }
    };
    State state;

    PROPERTY(int32_t, PointID, state.pointID);
    PROPERTY(int32_t, GCPType, state.type);
    PROPERTY(BSTR, Tag, state.tag);
    PROPERTY_OBJECT(IPoint, GCP, state.ground);
    HRESULT get_Accuracy(double* xy, double* z) override {
        if (!xy || !z) return E_POINTER;
        return *xy = state.xyAccuracy, *z = state.zAccuracy, S_OK;
    }
    HRESULT put_Accuracy(double xy, double z) override { return state.xyAccuracy = xy, state.zAccuracy = z, S_OK; }
    PROPERTY_OBJECT(IArray, ImagePoints, state.imagePoints);

    // Null and an unknown reference both drop the earlier reference and go back to inImageTopUp.
    HRESULT putref_ImagePointSpatialReference(ISpatialReference* reference) override {
        const bool defined = isDefined(reference);
        state.imageReference = defined ? Ref(reference) : nullptr;
        state.places = defined ? inReference : inImageTopUp;
        return S_OK;
    }
    HRESULT GetImagePointSpatialReference(IUnknown* image, ISpatialReference** reference) override {
        if (state.places == inReference) return give(reference, state.imageReference);
        if (!reference) return E_POINTER;
        // Without a common reference the answer depends on the image. unspecified is treated like
        // inImage here, as only inImageTopUp asks for the top-up.
        return guarded([&] {
            const auto space = create<IImageCoordinateSystemHelper>(classes::ImageCoordinateSystemHelper);
            check(space->putref_Dataset(image));
            check(space->put_Topup(state.places == inImageTopUp ? VARIANT_TRUE : VARIANT_FALSE));
            return space->get_ImageCoordinateSystem(reference);
        });
    }
    HRESULT CreateImagePoint(IPoint* location, IUnknown* image, int32_t imageID, ITiePoint3** point) override {
        if (!location) return E_INVALIDARG;
        if (!point) return E_POINTER;
        return guarded([&] {
            const auto tiePoint = create<ITiePoint3>(classes::TiePoint);
            check(tiePoint->put_ImageID(imageID));
            check(tiePoint->put_PointID(state.pointID));
            check(tiePoint->putref_Location(location));
            // A point that the image doesn't see only keeps its place on the ground.
            if (image) tiePoint->ComputeImageCoords(image);
            *point = Ref(tiePoint).detach();
        });
    }

    HRESULT get_TypeName(BSTR* name) override { return give(name, className); }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* object) override {
        return object ? guarded([&] { write(jsonOf(object), options); }) : E_INVALIDARG;
    }
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* object) override {
        // withMembers gets a copy, and the assignment happens only if it returns. The copy shares
        // its objects with the old state, so withMembers has to put new objects in their place
        // rather than change them.
        return object ? guarded([&] { state = withMembers(jsonOf(object), options, state); }) : E_INVALIDARG;
    }

private:
    void write(Json& json, IPropertySet* options) const;
    static State withMembers(Json& json, IPropertySet* options, State state);
};
REGISTER_CLASS(GCPSet);

void GCPSet::write(Json& json, IPropertySet* options) const {
    JsonElement element(json, options);
    element.set("PointID", int64_t{state.pointID});
    // Type 2 is what a new State begins with, so it can be left out. Reading such JSON into a set
    // of another type keeps that type.
    if (state.type != 2) element.set("GCPType", int64_t{state.type});
    if (state.ground) {
        Coord place{};
        double z = 0;
        Ref<ISpatialReference> reference;
        check(state.ground->QueryCoords(&place.x, &place.y));
        check(state.ground->get_Z(&z));
        check(state.ground->get_SpatialReference(reference.out()));
        element.set("x", place.x);
        element.set("y", place.y);
        element.set("z", z);
        if (isDefined(reference.get())) element.set("SpatialReference", reference.get());
    }
    if (state.xyAccuracy < DBL_MAX) element.set("xyAccuracy", state.xyAccuracy);
    if (state.zAccuracy < DBL_MAX) element.set("ZAccuracy", state.zAccuracy);
    writeTag(json, state.tag);
    if (!state.imagePoints) return;
    // A defined reference goes first. Otherwise inImageTopUp gives a topup of true and inImage one
    // of false, and unspecified writes nothing. withMembers knows this form by its member ics
    // being a text.
    if (isDefined(state.imageReference.get())) element.set("imagePointSpatialReference", state.imageReference.get());
    else if (state.places > inReference)
        json["imagePointSpatialReference"] = {{"ics", ""}, {"topup", state.places != inImage}};
    Json& points = json[asJsonName("ImagePoints")] = Json::array();
    for (const auto& item : objectsOf<ITiePoint3>(state.imagePoints.get())) {
        JsonElement point(points.emplace_back(Json::object()), options);
        int32_t image = 0;
        Ref<IPoint> location;
        double u = 0, v = 0, score = 0;
        check(item->get_ImageID(&image));
        check(item->get_Location(location.out()));
        check(item->QueryImageCoords(&u, &v));
        check(item->get_Score(&score));
        point.set("ImageID", int64_t{image});
        if (location) {
            Coord place{};
            check(location->QueryCoords(&place.x, &place.y));
            point.set("x", place.x);
            point.set("y", place.y);
        }
        if (u < DBL_MAX && v < DBL_MAX) {
            point.set("u", u);
            point.set("v", v);
        }
        point.set("score", score);
    }
}

// Members that are missing keep their values. A text that is refused changes nothing.
GCPSet::State GCPSet::withMembers(Json& json, IPropertySet* options, State state) {
    const JsonElement element(json, options);
    // The id is read first because the image points below are given it too.
    if (int64_t id; element.get("PointID", id)) state.pointID = in32Bits(id, "point id");
    if (int64_t type; element.get("GCPType", type)) state.type = in32Bits(type, "type of a point");
    // A place needs both x and y, or the old one stays whole. A height that is missing becomes
    // -9999.
    if (const auto x = numberIn(json, "x"), y = numberIn(json, "y"); x && y) {
        Ref<IUnknown> reference;
        element.get("SpatialReference", reference, "SpatialReference");
        const auto found = reference.query<ISpatialReference>();
        state.ground =
            newPoint({*x, *y}, numberIn(json, "z").value_or(-9999), isDefined(found.get()) ? found.get() : nullptr);
    }
    element.get("xyAccuracy", state.xyAccuracy);
    element.get("ZAccuracy", state.zAccuracy);
    readTag(json, state.tag);

    // Unlike other members this one starts afresh. If the JSON doesn't settle it, the first point
    // that has a place does: x and y make it inImageTopUp, u and v alone make it inImage.
    state.places = unspecified;
    if (const Json& places = objectIn(json, "imagePointSpatialReference"); places.is_object()) {
        if (places.contains("ics") && places["ics"].is_string()) {
            const auto topUp = places.find("topup");
            // Just a topup of false gives inImage; true, a missing member or a value of another
            // type gives inImageTopUp.
            state.places = topUp != places.end() && *topUp == Json(false) ? inImage : inImageTopUp;
        } else {
            Ref<IUnknown> reference;
            element.get("imagePointSpatialReference", reference, "SpatialReference");
            state.imageReference = reference.query<ISpatialReference>();
            if (isDefined(state.imageReference.get())) state.places = inReference;
        }
    }
    const std::string name = asJsonName("ImagePoints");
    // The points that were there before stay if the JSON has no such member; otherwise a new array
    // replaces theirs and isn't added to it.
    if (!json.contains(name)) return state;
    const auto points = create<IArray>(classes::Array);
    for (Json& item : json[name]) {
        if (!item.is_object()) continue;
        int64_t image = 0;
        // Ids run from 1 to INT32_MAX, as image 0 marks the points on the ground in a table of tie
        // points.
        if (!JsonElement(item).get("ImageID", image) || image <= 0 || image > INT32_MAX)
            fail(E_INVALIDARG, "A point in an image lacks the image's id.");
        const auto point = create<ITiePoint3>(classes::TiePoint);
        check(point->put_ImageID(static_cast<int32_t>(image)));
        check(point->put_PointID(state.pointID));
        Ref<IPoint> location = create<IPoint>(classes::Point);
        const auto x = numberIn(item, "x"), y = numberIn(item, "y"), u = numberIn(item, "u"), v = numberIn(item, "v");
        if (x && y) {
            if (state.places == unspecified) state.places = inImageTopUp;
            location = newPoint({*x, *y}, numberIn(item, "z").value_or(-9999),
                                state.places == inReference ? state.imageReference.get() : nullptr);
        }
        if (u && v) {
            check(point->PutImageCoords(*u, *v));
            // u and v can serve as the location only when places are in the image without top-up.
            // Otherwise they would mix with coordinates of another system, so the item is refused.
            // In a list without a reference, a first item with x and y makes a second one with
            // just u and v fail.
            if (!(x && y)) {
                if (state.places == inImageTopUp || isDefined(state.imageReference.get()))
                    fail(E_INVALIDARG, "A point in an image has no place in the reference that all are given in.");
                state.places = inImage;
                location = newPoint({*u, *v}, -9999);
            }
        }
        check(point->putref_Location(location.get()));
        if (const auto score = numberIn(item, "score")) check(point->put_Score(*score));
        check(points->Add(point.get()));
    }
    state.imagePoints = points;
    return state;
}

}  // namespace

std::string labelIn(const std::string& tag) {
    // The first character spares plain texts the parsing. Text that starts with a brace but isn't
    // JSON ends in the catch and has no label either.
    if (!tag.starts_with('{')) return {};
    try {
        return textIn(parseJson(tag), "label");
    } catch (const Failure&) {  // the tag is any other text
        return {};
    }
}

}  // namespace vexa

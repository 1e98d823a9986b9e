// Control points together with the places where images show them: in memory, as JSON and as rows of a table of tie
// points.
#include <vexa/image_points.h>

#include "platform/com/text.h"
#include "platform/core/collection.h"
#include "platform/core/file.h"
#include "platform/geometry/objects.h"
#include "registration/base/ground_units.h"
#include "registration/base/point_table.h"

#include <cfloat>
#include <map>
#include <set>

namespace vexa {
namespace {

struct GroundRow : PointRow {
    GroundRow() { type = controlPoint; }
};

// Gives the place in the map's reference. A null or empty point gives NaN throughout, and a point
// without a height has NaN as z.
WKSPointZ placeOf(IPoint* point, const SpatialReference& map) {
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    if (point) check(point->get_IsEmpty(&isEmpty));
    if (isEmpty) return {NAN, NAN, NAN};
    const Shape shape = shapeIn(queryAs<IGeometry>(point).get(), map);
    return {shape.points.at(0).x, shape.points.at(0).y, shape.hasZ() ? shape.z[0] : NAN};
}

// withUsualLetterCase drops what isn't listed here, so a member that GCPSet comes to read must be
// added, in the spelling it is read by.
constexpr std::string_view membersOfPoint[] = {"type",
                                               "pointID",
                                               "gCPType",
                                               "x",
                                               "y",
                                               "z",
                                               "spatialReference",
                                               "xyAccuracy",
                                               "zAccuracy",
                                               "tag",
                                               "photos",
                                               "imagePoints",
                                               "imagePointSpatialReference"},
                           membersOfSight[] = {"imageID", "x", "y", "z", "u", "v", "score"};

// Brings the names of members into the usual letter case, as people write these files by hand.
Json withUsualLetterCase(const Json& original, std::span<const std::string_view> names,
                         std::set<std::string>& unknown) {
    if (!original.is_object()) return original;
    Json object = Json::object();
    for (const auto& [name, value] : original.items()) {
        const auto known = std::ranges::find_if(names, [&](std::string_view one) { return equalNoCase(one, name); });
        // The usual spelling wins over its variants: {"pointid":1,"pointID":2} keeps 2.
        if (known == names.end()) unknown.insert(name);
        else if (name == *known || !original.contains(*known)) object[std::string(*known)] = value;
    }
    return object;
}

// References may be named as elsewhere, such as "EPSG:32632", or have their code alone.
void spellOutReference(Json& point) {
    std::string name = textIn(point, "spatialReference");
    // A bare code of 32632 becomes EPSG:32632, which is then replaced by the full JSON form like
    // other names.
    if (const auto code = point.find("spatialReference"); code != point.end() && code->is_number())
        name = "EPSG:" + code->dump();
    if (!name.empty())
        point["spatialReference"] = parseJson(toJson(newReference(SpatialReference::fromText(name)).get()));
}

class GCPSets final : public Object<GCPSets, Collection<GCPSets, IGCPSets, IGCPSet>> {
public:
    static constexpr Guid clsid = classes::GCPSets;
    static constexpr auto className = "GCPSets";
    static constexpr auto elementName = "GCPSet";
    static constexpr auto typeName = "ArrayOfGCPSet";
    static constexpr Versions versions = Versions::from(9);

    HRESULT FromJSON(BSTR source) override {
        if (!source || !*source) return E_INVALIDARG;
        return guarded([&] {
            const std::string given = bstrToUtf8(source);
            // The name of an existing file is read as that file; other text is taken as the JSON
            // itself.
            Json list = parseJson(fileExists(given) ? readFile(given) : given);
            if (!list.is_array()) fail(E_INVALIDARG, "The control points aren't a JSON array.");
            std::set<std::string> unknownNames;
            for (Json& point : list) {
                point = withUsualLetterCase(point, membersOfPoint, unknownNames);
                spellOutReference(point);
                if (const auto sights = point.find("imagePoints"); sights != point.end())
                    for (Json& sight : *sights) sight = withUsualLetterCase(sight, membersOfSight, unknownNames);
            }
            // The collection is touched only after the whole list has been prepared, so a bad
            // reference in a later point leaves it alone.
            check(DeserializeJSONArray(nullptr, newJsonArray(std::move(list)).get()));
            std::string left;
            for (const std::string& name : unknownNames) left += (left.empty() ? "\"" : ", \"") + name + '"';
            // The call still succeeds. Its error text lists the names that were dropped, sorted
            // and without repeats, or is empty when there are none.
            setErrorText(S_OK, left.empty() ? left : "Not known, and so not read: " + left + ".");
        });
    }
    HRESULT ToJSON(BSTR* text) override {
        if (!text) return E_POINTER;
        return guarded([&] { return give(text, json()); });
    }
    HRESULT ToJSONFile(BSTR path) override {
        if (!path || !*path) return E_INVALIDARG;
        // The text is complete before the file is touched, so a set that can't be written as JSON
        // leaves the old file in place.
        return guarded([&] { replaceFile(bstrToUtf8(path), json()); });
    }
    HRESULT LoadFromTable(IUnknown* table, IUnknown* filter) override {
        return table ? guarded([&] { load(table, queryAs<IQueryFilter>(filter).get()); }) : E_INVALIDARG;
    }
    HRESULT SaveToTable(ITable* table) override {
        if (!table) return E_INVALIDARG;
        return guarded([&] { return save(table); });
    }

private:
    std::string json() {
        const Ref<IJSONArray> list = newJsonArray(Json::array());
        check(SerializeJSONArray(nullptr, list.get()));
        return jsonOf(list.get()).dump();
    }
    void load(IUnknown* table, IQueryFilter* filter);
    HRESULT save(ITable* table);
};
REGISTER_CLASS(GCPSets);

void GCPSets::load(IUnknown* table, IQueryFilter* filter) {
    // Takes two passes over the table: rows of ImageID 0 make the sets, then rows of photos are
    // added to the sets of the same PointID. The new list replaces the old one at the end, so a
    // failure on the way keeps the old items.
    const Records<GroundRow> ground(table, {"PointID", "ImageID", "V1", "V2"});
    const TableSchema& schema = ground.table().schema();
    if (schema.shape == ShapeKind::none) fail(E_INVALIDARG, ground.table().name() + " has no places.");
    const Query all = queryOf(filter, schema);
    const auto only = [&](const char* rows) {
        Query query = all;
        // The brackets keep a filter with OR together: Rays > 3 OR Type = 2 becomes ( Rays > 3 OR
        // Type = 2 ) AND ( ImageID = 0 ).
        query.where = all.where.empty() ? rows : "( " + all.where + " ) AND ( " + rows + " )";
        return query;
    };
    const Ref<ISpatialReference> reference = newReference(schema.reference);
    const auto pointAt = [&](const WKSPointZ& place) {
        if (std::isnan(place.x)) return Ref<IPoint>();
        return newPoint({place.x, place.y}, place.z, reference.get());
    };
    std::vector<Ref<IGCPSet>> sets;
    // A multimap, as several rows on the ground may share a PointID; each of their sets then gets
    // the photos.
    std::multimap<int32_t, Ref<IArray>> photos;
    for (const GroundRow& row : ground.allRecords(only("ImageID = 0"))) {
        const auto set = create<IGCPSet>(classes::GCPSet);
        check(set->put_PointID(row.point));
        check(set->putref_GCP(pointAt(row.place).get()));
        // A Status of 0 overrides the row's Type.
        check(set->put_GCPType(row.status == 0 ? 0 : row.type));
        const auto told = [](double accuracy) { return std::isnan(accuracy) ? DBL_MAX : accuracy; };
        // V1 and V2 are accuracies in rows of ImageID 0, but coordinates in the image in rows of
        // photos. NaN in the table and DBL_MAX in a set both mean unknown; groundRowOf turns them
        // back.
        check(set->put_Accuracy(told(row.v1), told(row.v2)));
        check(set->put_Tag(Bstr(row.tag)));
        check(set->putref_ImagePointSpatialReference(reference.get()));
        // The set takes the array while it is empty, and the second pass fills it through the map,
        // so both must hold the same object.
        check(set->putref_ImagePoints(photos.emplace(row.point, newArray())->second.get()));
        sets.push_back(set);
    }
    PointRow row;
    for (auto rows = PointTable(ground.table()).search(only("ImageID > 0")); rows.nextRecord(row);) {
        // Photos whose point on the ground wasn't loaded, perhaps because of the filter, are
        // passed over, as are those with a Status of 0.
        const auto [first, last] = photos.equal_range(row.point);
        if (first == last || row.status == 0) continue;
        const auto photo = create<ITiePoint3>(classes::TiePoint);
        check(photo->put_ImageID(row.image));
        check(photo->put_PointID(row.point));
        check(photo->putref_Location(pointAt(row.place).get()));
        if (!std::isnan(row.score)) check(photo->put_Score(row.score));
        // The sum is NaN if either value is, so half a place in the image isn't taken over.
        if (!std::isnan(row.v1 + row.v2)) check(photo->PutImageCoords(row.v1, row.v2));
        for (auto point = first; point != last; ++point) check(point->second->Add(photo.get()));
    }
    state.items = std::move(sets);
    changed = true;
}

// The row of a point on the ground.
PointRow groundRowOf(IGCPSet& set, const SpatialReference& map) {
    PointRow ground;
    Ref<IPoint> place;
    Bstr tag;
    check(set.get_PointID(&ground.point));
    check(set.get_GCPType(&ground.type));
    check(set.get_GCP(place.out()));
    check(set.get_Accuracy(&ground.v1, &ground.v2));
    check(set.get_Tag(tag.out()));
    for (double* accuracy : {&ground.v1, &ground.v2})  // maps have no heights, and no accuracy of them
        if (!(*accuracy < DBL_MAX)) *accuracy = NAN;
    ground.place = placeOf(place.get(), map);
    double x = NAN, y = NAN;
    if (place) check(place->QueryCoords(&x, &y));
    // Finite coordinates that turn into NaN on the map are refused. A null point keeps x and y at
    // NaN and passes, giving a row without a place.
    if (std::isfinite(x + y) && std::isnan(ground.place.x))
        fail(E_INVALIDARG, "Point " + numberText(ground.point) + " lies nowhere on the map of the table.");
    ground.tag = tag.str();
    return ground;
}

// The row of a point in a photo, without the point's id.
PointRow photoRowOf(ITiePoint3& photo, const SpatialReference& map) {
    PointRow row;
    Ref<IPoint> location;
    check(photo.get_ImageID(&row.image));
    check(photo.get_Location(location.out()));
    check(photo.get_Score(&row.score));
    check(photo.QueryImageCoords(&row.v1, &row.v2));
    if (!(row.v1 < DBL_MAX && row.v2 < DBL_MAX)) row.v1 = row.v2 = NAN;
    row.place = placeOf(location.get(), map);
    return row;
}

// The closest point within half a metre; null if there is none.
const PointRow* nearestTo(const PointRow& ground, const std::vector<PointRow>& known, const SpatialReference& map) {
    // Scales differences on the map to metres along each axis, so that the half metre holds
    // whatever units the map has.
    const Coord unit = groundUnits(map, {ground.place.x, ground.place.y});
    const PointRow* nearestRow = nullptr;
    double least = 0.5;
    for (const PointRow& one : known) {
        const double off = std::hypot((one.place.x - ground.place.x) * unit.x, (one.place.y - ground.place.y) * unit.y);
        // A point at exactly 0.5 counts, and of equally close ones the first stays. A place of NaN
        // fails both comparisons, so a point without one matches nothing.
        if (off < least || (off == least && !nearestRow)) {
            nearestRow = &one;
            least = off;
        }
    }
    return nearestRow;
}

// A point replaces a control point of the table that lies within half a metre, with all its rows, and takes its id.
// Other points get ids above all that are there. No two points ever share an id.
HRESULT GCPSets::save(ITable* table) {
    if (state.items.empty()) return S_FALSE;
    PointTable rows(table, {"ImageID", "PointID", "Rays", "Type", "Status"});
    const SpatialReference& map = rows.table().schema().reference;
    // From here on nobody else can add points, which would get the same ids.
    TableChange change(rows);
    std::vector<PointRow> knownPoints = rows.allRecords({.where = "ImageID = 0 AND Type IN (0, 2, 3)"});
    // If nextPointID gives 41, base is 40 and a new point with PointID 3 gets 43. A second one
    // with 3 gets 44, one above the highest so far.
    const int64_t base = nextPointID(rows.table()) - 1;
    int64_t highestID = base;
    std::set<int64_t> takenIDs;

    // A group holds the row on the ground and then those of the photos. Inserting waits until the
    // groups are complete, so the input is converted and the ids are given before the first new
    // row.
    std::vector<std::vector<PointRow>> groups;
    for (const Ref<IGCPSet>& set : state.items) {
        if (!set) continue;
        PointRow ground = groundRowOf(*set, map);
        Ref<IArray> photos;
        check(set->get_ImagePoints(photos.out()));
        if (!ground.tag.empty() && !rows.has("Tag")) fail(E_INVALIDARG, rows.table().name() + " has no field Tag.");

        const PointRow* const nearest = nearestTo(ground, knownPoints, map);
        int64_t id = base + ground.point;
        if (nearest && nearest->point > 0) {
            id = nearest->point;
            rows.table().remove(ofPoint(id));
            // Once replaced, a point can't be matched again. A second set at the same place gets
            // an id of its own instead of removing the point once more. The id was copied before,
            // as nearest points into this vector.
            std::erase_if(knownPoints, [&](const PointRow& one) { return one.point == id; });
        } else if (ground.point < 1 || takenIDs.contains(id)) {
            id = highestID + 1;
        }
        takenIDs.insert(id);
        highestID = std::max(highestID, id);
        // The sums are made in 64 bits, so an id that has grown too large is refused here instead
        // of wrapping around.
        ground.point = in32Bits(id, "point id");

        std::vector<PointRow>& own = groups.emplace_back(1, ground);
        for (const auto& photo : objectsOf<ITiePoint3>(photos.get())) {
            if (!photo) continue;
            own.push_back(photoRowOf(*photo, map));
            // The photo's own PointID isn't used, as the id of the set may have changed above.
            own.back().point = ground.point;
        }
    }
    for (std::vector<PointRow>& own : groups)
        for (PointRow& row : own) {
            // The row on the ground counts as well: a point in two photos gives 3 in its three
            // rows.
            row.rays = static_cast<int32_t>(own.size());
            rows.insert(row);
        }
    change.commit();
    return S_OK;
}

}  // namespace
}  // namespace vexa

// Turns matches into tie points, and tie points into rows of a table. With the option "FeatureGraph" points are
// followed over all images and written at the end (tracks.h). Without it they are kept here until they are saved.
#include <vexa/image_points.h>
#include <vexa/raster.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/persisted.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/raster_input.h"
#include "platform/tables/objects.h"
#include "registration/base/ground_units.h"
#include "registration/base/job.h"
#include "registration/base/point_table.h"
#include "registration/base/registration_tables.h"
#include "registration/tie_points/matched_image.h"
#include "registration/tie_points/tracks.h"
#include "xform/ground.h"
#include "xform/through.h"

#include <cfloat>
#include <map>
#include <set>

namespace vexa {
namespace {

// A point of the list, with further values from its table.
struct Entry {
    // Type and tag stay empty for points that callers or matches add. Just `load` fills them, and
    // reading a stored collection drops them.
    Ref<ITiePoint> point;
    std::optional<int32_t> type;
    std::string tag;
};

// A row of a survey. Without a type, it is a control point if it lies on the ground, and a tie point in an image.
struct SurveyRow : PointRow {
    // Marks a row whose table tells no type. `load` replaces it before the row becomes an entry.
    static constexpr int32_t noType = -1;
    SurveyRow() { type = noType; }
    Value id;  // in place of `point`: a number or a name
    // Passes on the fields of PointRow, but binds the column PointID to `id`, which can hold a
    // number or a text, where `point` takes numbers alone.
    void fields(auto& a) {
        const auto field = [&](const char* name, auto& value) {
            if (std::string_view(name) == "PointID") a(name, id);
            else a(name, value);
        };
        PointRow::fields(field);
    }
};

// Points with names get ids from here on, behind the numbers of other points, also of tables that are loaded later.
constexpr int32_t firstNamedID = 100'000'001;

int32_t idOf(ITiePoint* point) {
    int32_t id = 0;
    check(point->get_PointID(&id));
    return id;
}

PointRow rowOf(const Entry& entry) {
    // Objects that lack ITiePoint3 keep the defaults of PointRow for image coordinates, feature
    // and scale.
    PointRow row{.tag = entry.tag};
    Ref<IPoint> location;
    check(entry.point->get_ImageID(&row.image));
    check(entry.point->get_PointID(&row.point));
    check(entry.point->get_Score(&row.score));
    check(entry.point->get_Location(location.out()));
    if (location) {
        check(location->QueryCoords(&row.place.x, &row.place.y));
        // A height that can't be read becomes NAN, the mark for a missing one.
        if (failed(location->get_Z(&row.place.z))) row.place.z = NAN;
    }
    row.type = entry.type.value_or(row.image < 1 ? controlPoint : tiePoint);
    if (const auto whole = entry.point.query<ITiePoint3>()) {
        int32_t feature = -1;
        check(whole->QueryImageCoords(&row.v1, &row.v2));
        check(whole->get_FeaturePointID(&feature));
        check(whole->get_Scale(&row.scale));
        // Written as a negation so that NAN is caught along with DBL_MAX. One missing coordinate
        // makes both missing.
        if (!(row.v1 < DBL_MAX && row.v2 < DBL_MAX)) row.v1 = row.v2 = NAN;
        if (feature >= 0) row.feature = feature;
        if (row.scale < 0) row.scale = NAN;
    }
    return row;
}

// The way back from rowOf. A missing score or image place leaves what the point already holds,
// which matters when `join` refills a point, whereas a missing feature or scale is overwritten
// with -1. Type, tag and status have no place in the object.
void fill(ITiePoint3* point, const PointRow& row, ISpatialReference* map) {
    check(point->put_ImageID(row.image));
    check(point->put_PointID(row.point));
    check(point->putref_Location(newPoint({row.place.x, row.place.y}, row.place.z, map).get()));
    if (!std::isnan(row.score)) check(point->put_Score(row.score));
    if (!std::isnan(row.v1) && !std::isnan(row.v2)) check(point->PutImageCoords(row.v1, row.v2));
    check(point->put_FeaturePointID(row.feature.value_or(-1)));
    check(point->put_Scale(std::isnan(row.scale) ? -1 : row.scale));
}

// An index of sightings, which finds what an image shows near a place, or of a given point. Of several, it returns the
// one that was added first.
class Sightings {
public:
    // Cells are as wide as the tolerance, so all places within reach lie in the cell of a place or
    // in one next to it. A tolerance of 0 needs some other width, as cellOf divides by it; then
    // just equal places are found.
    explicit Sightings(double tolerance) : tolerance_(tolerance), cell_(tolerance > 0 ? tolerance : 1e-6) {}

    void add(const PointRow& row, size_t index) {
        placesAround(row).push_back({row.place.x, row.place.y, index});
        // A second sighting of the same point in the same image doesn't replace the first index.
        byPoint_.try_emplace({row.image, row.point}, index);
    }
    void move(const PointRow& from, const PointRow& to, size_t index) {
        // The old cell is computed from `from`, so this must have the place under which the index
        // was added. The entry in byPoint_ stays right as long as image and point are the same in
        // both rows.
        std::erase_if(placesAround(from), [&](const Place& at) { return at.index == index; });
        add(to, index);
    }
    std::optional<size_t> find(const PointRow& row) const {
        size_t firstIndex = SIZE_MAX;
        // Searches three by three cells. With a tolerance of 2, the places 3.9 and 5.1 lie in
        // cells 1 and 2, though they are just 1.2 apart.
        const int64_t column = cellOf(row.place.x), line = cellOf(row.place.y);
        for (int64_t x = column - 1; x <= column + 1; ++x)
            for (int64_t y = line - 1; y <= line + 1; ++y)
                if (const auto cell = byPlace_.find({row.image, x, y}); cell != byPlace_.end())
                    for (const Place& at : cell->second)
                        if (std::hypot(at.x - row.place.x, at.y - row.place.y) <= tolerance_)
                            firstIndex = std::min(firstIndex, at.index);
        // Rows with a negative point are looked up by place alone. For others, a sighting of the
        // same point counts at any distance, and the lowest index of both searches wins.
        if (row.point >= 0)
            if (const auto known = byPoint_.find({row.image, row.point}); known != byPoint_.end())
                firstIndex = std::min(firstIndex, known->second);
        return firstIndex == SIZE_MAX ? std::nullopt : std::optional(firstIndex);
    }

private:
    // Rounds down, also below zero, so cells are equally wide everywhere: with a width of 2, -0.5
    // falls into cell -1 and 0.5 into cell 0.
    int64_t cellOf(double at) const { return static_cast<int64_t>(std::floor(at / cell_)); }
    struct Place {
        double x, y;
        size_t index;
    };
    std::vector<Place>& placesAround(const PointRow& row) {
        return byPlace_[{row.image, cellOf(row.place.x), cellOf(row.place.y)}];
    }
    const double tolerance_, cell_;
    std::map<std::tuple<int32_t, int64_t, int64_t>, std::vector<Place>> byPlace_;
    std::map<std::pair<int32_t, int32_t>, size_t> byPoint_;
};

// Projects places from any references into a common one.
class CommonMap {
public:
    explicit CommonMap(const SpatialReference& map) : map(map) {}
    // Projects the row's place. Without a known reference it stays as it is.
    void take(PointRow& row, const SpatialReference& from) {
        if (!from.isKnown() || !map.isKnown() || from == map) return;
        // One projection is kept for each source reference, by its text, and made when it is first
        // needed.
        const Projection& projection = projections_.try_emplace(from.text(), from, map).first->second;
        Coord at{row.place.x, row.place.y};
        // The null pointer keeps a missing height out of the projection.
        projection.apply({&at, 1}, isHeight(row.place.z) ? &row.place.z : nullptr);
        row.place.x = at.x;
        row.place.y = at.y;
    }
    // Constant, because the kept projections lead to it. For another map, a new CommonMap has to
    // be made.
    const SpatialReference map;

private:
    std::map<std::string, Projection> projections_;
};

// Entries are single sightings, and those with the same point id form one tie point. Sightings_
// refers to entries by position, so whatever inserts, replaces or removes entries must reset it;
// addMatches builds it again when it is missing. Ids in the list are local: `write` adds the
// table's next id to them on the way out. The tracks of "FeatureGraph" live apart from the list.
class TiePointCollection final
    : public Object<TiePointCollection, ITiePointCollection, ITiePointOperation4, StreamForm<TiePointCollection>,
                    VersionForm<TiePointCollection>, XmlForm<TiePointCollection>> {
public:
    static constexpr Guid clsid = classes::TiePointCollection;
    static constexpr auto className = "TiePointCollection";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions{-1, -1, -1, -1, -1, 1};

    struct State {
        Ref<ISpatialReference> map;
        std::vector<Entry> entries;
        void fields(auto& a) {
            std::vector<Ref<ITiePoint>> points;
            // Writing collects the bare points first. Reading fills the same vector and then
            // builds the entries anew, leaving out null points.
            if (!a.reading)
                for (const Entry& entry : entries) points.push_back(entry.point);
            a("SpatialReference", map, {.type = "SpatialReference"});
            a("TiePoints", points, {.type = "TiePoint"});
            if (!a.reading) return;
            entries.clear();
            for (const Ref<ITiePoint>& point : points)
                if (point) entries.push_back({point, {}, {}});
        }
    };
    State state;
    // What was derived from the former entries no longer fits the ones just read.
    void afterStateChange() { forgetPoints(); }

    // Counts sightings: a point seen in three images counts three times.
    HRESULT get_Count(int32_t* count) override { return give(count, state.entries.size()); }
    HRESULT get_Element(int32_t index, ITiePoint** point) override {
        if (!point) return E_POINTER;
        return has(index) ? give(point, state.entries[static_cast<size_t>(index)].point) : E_INVALIDARG;
    }
    HRESULT Add(ITiePoint* point) override { return Insert(-1, point); }
    HRESULT Append(ITiePoint* point) override { return Insert(-1, point); }
    HRESULT putref_Element(int32_t index, ITiePoint* point) override {
        if (!has(index) || !point) return E_INVALIDARG;
        // The index still knows the old point's place and id. The new entry starts without a type
        // and a tag.
        sightings_.reset();
        return state.entries[static_cast<size_t>(index)] = {Ref(point), {}, {}}, S_OK;
    }
    HRESULT Insert(int32_t index, ITiePoint* point) override {
        // Any negative index means the end, and so does one equal to the count.
        if (!point || (index >= 0 && static_cast<size_t>(index) > state.entries.size())) return E_INVALIDARG;
        return guarded([&] {
            const auto place = index < 0 ? state.entries.end() : state.entries.begin() + index;
            state.entries.insert(place, {Ref(point), {}, {}});
            // Entries behind the new one have moved by one, so the indexed positions no longer
            // hold.
            sightings_.reset();
        });
    }
    HRESULT Remove(int32_t index) override {
        if (!has(index)) return E_INVALIDARG;
        sightings_.reset();
        return state.entries.erase(state.entries.begin() + index), S_OK;
    }
    // The tracks, the table and the next id in the table stay as they are.
    HRESULT RemoveAll() override { return forgetPoints(), state.entries.clear(), S_OK; }

    HRESULT SetTable(IUnknown* table) override {
        return guarded([&] { bind(table); });
    }
    HRESULT Reserved() override { return S_OK; }
    HRESULT Clear() override { return RemoveAll(); }
    HRESULT get_Tolerance(double* tolerance) override { return give(tolerance, tolerance_); }
    HRESULT put_Tolerance(double tolerance) override {
        if (tolerance != tolerance_) sightings_.reset();  // they were found by the old one
        return tolerance_ = tolerance, S_OK;
    }
    // Setting 0 makes firstID look up the next id in the table again.
    PROPERTY(int32_t, NextPointID, nextID_);
    PROPERTY(VARIANT_BOOL, UseSurfacePoint, useSurfacePoint_);
    PROPERTY(VARIANT_BOOL, CorrectGeoid, correctGeoid_);
    PROPERTY(BSTR, Options, options_);

    HRESULT AddMatchPoints(IImageMatchPoints* matches) override {
        if (!matches) return E_INVALIDARG;
        return guarded([&] {
            PairMatches pairMatches = matchesOf(matches);
            // This has to come before referencesOf, which searches until it meets a match.
            if (pairMatches.matches.empty()) return;
            const auto references = referencesOf(matches);
            const SpatialReference fromReference = systemOf(references[0].get()),
                                   toReference = systemOf(references[1].get());
            // The first matches after a start or a clearing decide the common map, so that places
            // of later pairs can be compared with them under one tolerance.
            const bool isFirst = followsFeatures() ? tracks_.size() == 0 : state.entries.empty();
            if (isFirst || !matchesMap_) {
                matchesMap_.emplace(fromReference);
                matchesReference_ = references[0];
            }
            for (PairMatches::Match& match : pairMatches.matches) {
                matchesMap_->take(match.from, fromReference);
                // Both images may have maps of their own, so each end is projected from its own
                // reference.
                matchesMap_->take(match.to, toReference);
            }
            if (!followsFeatures()) return addMatches(pairMatches, matchesReference_.get());
            for (const PairMatches::Match& match : pairMatches.matches) tracks_.add(match.from, match.to);
        });
    }
    HRESULT SelectByGrid(IEnvelope* extent, int32_t columns, int32_t rows, int32_t most) override {
        // Points that are followed over the images aren't in the list, so there is nothing to
        // select from.
        if (followsFeatures()) return S_FALSE;
        if (!extent || columns < 1 || rows < 1) return E_INVALIDARG;
        // Just notes the choice. The entries stay in the list until `save` applies it.
        return guarded([&] { selectByGrid(extent, columns, rows, most); });
    }
    HRESULT LoadFrom(IUnknown* table, IUnknown* filter, BSTR heightField, BSTR tagField, IUnknown* elevation) override {
        return guarded([&] {
            // Uses openTable and not `bind`, since a survey may lack the fields for image and
            // point. Without a table in the call, the one already open is read.
            if (table && !isBound(table)) openTable(table);
            if (!table_) return E_PENDING;
            load(queryAs<IQueryFilter>(filter), bstrToUtf8(heightField), bstrToUtf8(tagField), elevation);
            return S_OK;
        });
    }

    HRESULT SaveTo(IUnknown* table) override {
        return guarded([&] {
            if (table && !isBound(table)) {
                // Must come before `bind`, whose call of firstID would otherwise keep the next id
                // of the former table.
                nextID_ = 0;
                bind(table);
            }
            if (!table_) return E_PENDING;
            // With "FeatureGraph" this just binds the table, and the rows are written by Finish.
            // Saved entries stay in the list, so a second call writes them again under new ids.
            if (!followsFeatures() && !state.entries.empty()) save();
            return S_OK;
        });
    }
    HRESULT Finish() override {
        // Empties the list without writing it, so entries that are to be kept need a call of
        // SaveTo before.
        check(Clear());
        if (!followsFeatures()) return S_OK;
        return guarded([&] {
            if (!table_) fail(E_INVALIDARG, "The tie points have no table.");
            saveTracks();
            // Reached when saving has succeeded. After an error the tracks are still there.
            tracks_.clear();
        });
    }

private:
    bool has(int32_t index) const { return index >= 0 && static_cast<size_t>(index) < state.entries.size(); }
    // Options are separated by semicolons and compared by whole name, without regard to case, so
    // "GCPSET" doesn't count as "GCP". What follows a "=" is ignored: "GCP=0" sets the option too.
    bool hasOption(std::string_view name) const {
        for (size_t from = 0; from <= options_.size();) {
            // Without a further semicolon the item ends with the text. Then `from` becomes one
            // more than the length, which ends the loop.
            const size_t end = std::min(options_.find(';', from), options_.size());
            const std::string_view item = std::string_view(options_).substr(from, end - from);
            if (equalNoCase(item.substr(0, item.find('=')), name)) return true;
            from = end + 1;
        }
        return false;
    }
    bool followsFeatures() const { return hasOption("FeatureGraph"); }

    bool isBound(IUnknown* table) const {
        const auto wanted = queryAs<ITable>(table);
        return table_ && wanted && sameObject(table_.get(), wanted.get());
    }
    // Any table with places can be read.
    Table openTable(IUnknown* table) {
        table_ = tableFrom(table);
        if (!table_.query<IFeatureClass>()) {
            // Leaves no table bound when the check fails, so later calls don't work with an
            // unsuitable one.
            table_ = nullptr;
            fail(E_INVALIDARG, "Tie points need a table of points.");
        }
        const Table rows = tableBehind(table_.get());
        // The list takes over the table's reference, and `load` hands it to the points it makes.
        state.map = newReference(rows.schema().reference);
        return rows;
    }
    void bind(IUnknown* table) {
        const Table rows = openTable(table);
        for (const char* name : {"ImageID", "PointID"})
            if (rows.schema().find(name) < 0) fail(E_INVALIDARG, rows.name() + " has no field " + name + ".");
        // Looks up the next id at once, so that NextPointID is known before the first row is
        // written.
        firstID();
    }
    // The table is asked just while nextID_ is 0 or less; after that the stored number counts on.
    int32_t firstID() { return nextID_ > 0 ? nextID_ : nextID_ = nextPointID(tableBehind(table_.get())); }
    const SpatialReference mapOfTable() const { return tableBehind(table_.get()).schema().reference; }

    // The references of both images, which may have maps of their own.
    static std::array<Ref<ISpatialReference>, 2> referencesOf(IImageMatchPoints* matches) {
        Ref<IImageMatchPoint> match;
        // Skips null elements. The reference of the first real match stands for the whole set.
        for (int32_t i = 0; !match; ++i) check(matches->get_Element(i, match.out()));
        Ref<IImageFeaturePoint> from, to;
        check(match->get_From(from.out()));
        check(match->get_To(to.out()));
        std::array<Ref<ISpatialReference>, 2> references;
        for (const size_t end : {0, 1}) {
            Ref<IPoint> location;
            check((end ? to : from)->get_Location(location.out()));
            check(location->get_SpatialReference(references[end].out()));
        }
        return references;
    }

    // These members belong together: the sets and names refer to local ids, so counting may begin
    // at 0 again just because they are emptied in the same step.
    void forgetPoints() {
        sightings_.reset();
        chosenPoints_.reset();
        excludedPoints_.clear();
        knownPoints_.clear();
        idsByName_.clear();
        nextLocalID_ = 0;
    }
    // Ids of new points come after those of all points that are there.
    void updateNextLocalID() {
        // Adds in 64 bits, so that the highest possible id doesn't wrap before in32Bits checks it.
        for (const Entry& entry : state.entries)
            nextLocalID_ = std::max(nextLocalID_, in32Bits(int64_t{idOf(entry.point.get())} + 1, "point id"));
    }

    // The id of a point that its table tells. Tables that were imported from text files have numbers as texts. Other texts
    // are names, which stand for the same point in all tables.
    int32_t pointNamed(const Value& id) {
        int64_t whole = 0;
        // A text counts as a number when it lies strictly between the two limits, so "57" becomes
        // 57, while "100000001" is taken as a name.
        if (const auto* text = std::get_if<std::string>(&id);
            text && !(readInteger(*text, whole) && -firstNamedID < whole && whole < firstNamedID)) {
            // With nextLocalID_ at 1, the first new name gets 100000001 and the second 100000002.
            // A name met before gets its old id, also from another table.
            const auto [entry, isNew] = idsByName_.try_emplace(*text, std::max(nextLocalID_, firstNamedID));
            if (isNew) nextLocalID_ = entry->second + 1;
            return entry->second;
        }
        int32_t number = 0;
        record::read(id, number);
        return number;
    }

    // Adds matches. When an image has already shown something at that place, the match belongs to the same point.
    void addMatches(const PairMatches& pairMatches, ISpatialReference* map) {
        // The index is built from the whole list when matches arrive after a change, and then
        // grows with `append`. Counting ids must catch up too, as callers may have added points
        // with ids of their own.
        if (!sightings_) {
            sightings_.emplace(tolerance_);
            for (size_t i = 0; i < state.entries.size(); ++i) sightings_->add(rowOf(state.entries[i]), i);
            updateNextLocalID();
        }
        const auto append = [&](const PointRow& row) {
            const auto point = create<ITiePoint3>(classes::TiePoint);
            fill(point.get(), row, map);
            check(point->put_Tolerance(tolerance_));
            // Must come before push_back, while the size is still the position of the new entry.
            sightings_->add(row, state.entries.size());
            state.entries.push_back({point, {}, {}});
        };
        // When one image sees a point twice, the better sighting stays. When both sightings lie apart, the point is
        // excluded.
        const auto join = [&](const PointRow& row, size_t index) {
            const PointRow knownPoint = rowOf(state.entries[index]);
            if (std::hypot(row.place.x - knownPoint.place.x, row.place.y - knownPoint.place.y) > tolerance_) {
                // This excludes the id, and so the sightings in all images. The entries stay in
                // the list, but selectByGrid and `save` pass over them.
                excludedPoints_.insert(knownPoint.point);
            } else if (row.score < knownPoint.score) {
                PointRow better = row;
                // The better sighting takes over the id and the position of the old one, so the
                // other images keep their link. A lower score is better, and on a tie the old one
                // stays.
                better.point = knownPoint.point;
                fill(state.entries[index].point.query<ITiePoint3>().get(), better, map);
                sightings_->move(knownPoint, better, index);
            }
        };
        // Works on copies, since ids and coordinates are changed below.
        for (auto [a, b] : pairMatches.matches) {
            a.image = pairMatches.from;
            b.image = pairMatches.to;
            // An end without an image lies on the ground and has no image coordinates.
            for (PointRow* row : {&a, &b})
                if (row->image < 1) row->v1 = row->v2 = NAN;
            // The second image is searched just when the first knows nothing there. If images 1
            // and 2 gave point 7 and a match of 2 and 3 starts at the same place in image 2, the
            // sighting in image 3 becomes point 7 as well.
            const auto inA = sightings_->find(a), inB = inA ? std::nullopt : sightings_->find(b);
            if (inA || inB) {
                PointRow& other = inA ? b : a;
                other.point = idOf(state.entries[inA ? *inA : *inB].point.get());
                // The id is already set here, so the search also finds an earlier sighting of this
                // point elsewhere in the image, which `join` then treats as lying apart.
                if (const auto known = sightings_->find(other)) join(other, *known);
                else append(other);
            } else {
                // Neither end is known, so both become the first sightings of a new point.
                a.point = b.point = nextLocalID_++;
                append(a);
                append(b);
            }
        }
    }

    // The number of images that see each point.
    std::map<int32_t, int32_t> rays() const {
        std::map<int32_t, int32_t> counts;
        for (const Entry& entry : state.entries) {
            int32_t image = 0;
            check(entry.point->get_ImageID(&image));
            // Ground points add 0 but still create an entry, so `at` finds each id of the list in
            // the result. Two sightings in one image count as two.
            counts[idOf(entry.point.get())] += image > 0;
        }
        return counts;
    }

    // Keeps in each part of the area the points that most images see, and of equal ones the best.
    void selectByGrid(IEnvelope* extent, int32_t columns, int32_t rows, int32_t maxPoints) {
        Ref<ISpatialReference> reference;
        check(extent->get_SpatialReference(reference.out()));
        const Box2 area = boxOf(extent);
        const std::map<int32_t, int32_t> counts = rays();
        // Each call starts a new choice, which replaces that of an earlier call.
        chosenPoints_.emplace();
        struct Candidate {
            int32_t rays, id;
            double score;
            size_t index;
        };
        std::map<std::pair<int32_t, int32_t>, std::vector<Candidate>> cells;
        for (size_t i = 0; i < state.entries.size(); ++i) {
            const PointRow row = rowOf(state.entries[i]);
            Ref<IPoint> location;
            check(state.entries[i].point->get_Location(location.out()));
            if (!location || excludedPoints_.contains(row.point)) continue;
            // Points may have references of their own, so places are brought into that of the
            // extent before they are compared with it.
            const Coord at = shapeIn(location.query<IGeometry>().get(), reference.get()).points.at(0);
            // Points outside the area count for the nearest border cell. With a width of 1000 and
            // 10 columns, 999 gives column 9, 1000 would give 10 and is held at 9, and -50 gives
            // 0. An area without width has just column 0.
            const auto part = [](double from, double size, int32_t count) {
                const double place = size > 0 ? std::floor(from / size * count) : 0;
                return static_cast<int32_t>(std::clamp(place, 0.0, count - 1.0));
            };
            cells[{part(at.y - area.yMin, area.height(), rows), part(at.x - area.xMin, area.width(), columns)}]
                .push_back({counts.at(row.point), row.point, row.score, i});
        }
        for (auto& [place, cell] : cells) {
            // Negated rays put the points seen most often first. Then the lower score wins, and
            // then the earlier entry, which keeps the result repeatable.
            std::ranges::sort(cell, {}, [](const Candidate& c) { return std::tuple(-c.rays, c.score, c.index); });
            // Counts points, not sightings: an id that is already chosen, here or in another cell,
            // uses up nothing. With a limit of 2, candidates 5, 5, 8 and 9 give 5 and 8.
            int32_t left = maxPoints;
            for (const Candidate& candidate : cell)
                if (left > 0 && chosenPoints_->insert(candidate.id).second) --left;
        }
        // Notes which ids took part, so that `save` doesn't drop points that were added after the
        // selection.
        for (const auto& [id, count] : counts) knownPoints_.insert(id);
    }

    // Writes so many rows of points into the table, with ids behind those that are there. `work` passes on each row, with
    // the reference of its place.
    template<class Work> void write(size_t count, Work&& work) {
        PointTable table(table_.get(), {"ImageID", "PointID", "Type", "Status"});
        CommonMap map(mapOfTable());
        const int32_t base = firstID();
        // Counted in a local variable and stored after the commit, so an error on the way doesn't
        // use up ids.
        int32_t nextID = nextID_;
        RasterStatusHelper status;
        status.FireStart(static_cast<int64_t>(count));
        std::optional<TableChange> transaction;
        // A transaction within the caller's would take several times as long.
        if (!hasOption("NoTransaction")) transaction.emplace(table);
        const auto add = [&](PointRow row, const SpatialReference& from) {
            status.FireSteps();
            map.take(row, from);
            // More than 255 rays are stored as 255.
            row.rays = std::min(row.rays, 255);
            // Local ids are shifted as a block, so sightings of one point stay together. With 120
            // as the next id, local ids 0 and 3 become 120 and 123, and 124 is next.
            row.point = in32Bits(int64_t{row.point} + base, "point id");
            nextID = std::max(nextID, in32Bits(int64_t{row.point} + 1, "point id"));
            table.insert(row);
        };
        cancellable([&] { work(add); });
        // Reached just when `work` has passed on all its rows; an error or a cancellation leaves
        // before.
        if (transaction) transaction->commit();
        nextID_ = nextID;
    }

    void save() {
        const std::map<int32_t, int32_t> counts = rays();
        // Ids of names are stored without the gap before them: those of the table would soon run out.
        const auto firstNamed = counts.lower_bound(firstNamedID);
        // If 5 is the highest plain number, the gap is 99999995 and the first name, 100000001, is
        // stored as 6 plus the base. With names alone, they begin at 1 plus the base.
        const int32_t highestNumber = firstNamed == counts.begin() ? 0 : std::max(std::prev(firstNamed)->first, 0),
                      gap = firstNamedID - highestNumber - 1;
        write(state.entries.size(), [&](auto&& add) {
            for (const Entry& entry : state.entries) {
                PointRow row = rowOf(entry);
                if (excludedPoints_.contains(row.point)) continue;
                // A point is held back if it took part in a selection and wasn't chosen. With
                // UseSurfacePoint it is written all the same, but with status 2.
                if (chosenPoints_ && knownPoints_.contains(row.point) && !chosenPoints_->contains(row.point)) {
                    if (!useSurfacePoint_) continue;
                    row.status = 2;
                }
                Ref<IPoint> location;
                Ref<ISpatialReference> own;
                check(entry.point->get_Location(location.out()));
                // Entries may come from tables and matches with different maps, so each row is
                // passed on with its own reference.
                if (location) check(location->get_SpatialReference(own.out()));
                row.rays = counts.at(row.point);
                // This has to follow the lookups above, which use the local id.
                if (row.point >= firstNamedID) row.point -= gap;
                add(std::move(row), systemOf(own.get()));
            }
        });
    }

    void saveTracks() {
        const Trace trace(100, "TiePointCollection.Finish",
                          [&] { return "Save " + std::to_string(tracks_.size()) + " tie points."; });
        // The tracks are already in the map of the matches. It is read per row, and rows exist
        // just after AddMatchPoints has set it.
        write(tracks_.size(),
              [&](auto&& add) { tracks_.forEach([&](const PointRow& row) { add(row, matchesMap_->map); }); });
    }

    void load(const Ref<IQueryFilter>& filter, const std::string& heightField, const std::string& tagField,
              IUnknown* elevation) {
        const Table table = tableBehind(table_.get());
        const TableSchema& schema = table.schema();
        const bool hasIDs = schema.find("ImageID") >= 0 && schema.find("PointID") >= 0;
        const bool hasScore = schema.find("Score") >= 0;
        // Without a field PointID this falls back to 0, a valid index whose value isn't used then.
        const auto idPlace = static_cast<size_t>(std::max(schema.find("PointID"), 0));
        // Ids have to be made up when the table has none or may have names, so counting must first
        // pass those already in the list. It starts at 1 or later.
        if (!hasIDs || schema.fields[idPlace].type == FieldType::text) {
            updateNextLocalID();
            nextLocalID_ = std::max(nextLocalID_, 1);
        }
        Query query = queryOf(filter.get(), schema);
        query.fields.clear();
        const auto with = [&](const std::string& condition) {
            // The brackets keep an OR of the caller together: "A OR B" becomes "POINTID IS NOT
            // NULL AND ( A OR B )".
            query.where = query.where.empty() ? condition : condition + " AND ( " + query.where + " )";
        };
        if (hasIDs) with("POINTID IS NOT NULL");
        std::optional<std::set<int32_t>> wantedPoints;  // ids of the points that are wanted; empty: all
        if (hasIDs && hasOption("GCP")) {
            with("IMAGEID = 0");
        } else if (hasIDs && hasOption("GCPSET")) {
            // Needs a pass of its own: the points on the ground tell the ids, and the main pass
            // then also takes their sightings in images. The caller's filter doesn't narrow this
            // first pass.
            wantedPoints.emplace();
            Row row;
            for (Cursor rows = table.search({.fields = "PointID", .where = "ImageID = 0 AND PointID IS NOT NULL"});
                 rows.readNext(row);)
                wantedPoints->insert(pointNamed(row.values[idPlace]));
        }
        // -1 stands for a field that wasn't asked for.
        const int height = heightField.empty() ? -1 : schema.find(heightField),
                  tag = tagField.empty() ? -1 : schema.find(tagField);
        // Surveys may have heights in feet. Tables of tie points keep them in the unit of sensors, whatever the map.
        const double unit = hasIDs ? 1 : metresPerHeight(schema.reference);
        // Heights are multiplied by `unit` below, so the reference set by openTable, with the
        // table's own vertical system, no longer describes them.
        if (unit != 1) state.map = newReference(schema.reference.withVertical(0));
        const Ref<IRaster> heights = elevation ? rasterBehind(Variant(Ref(elevation))) : nullptr;
        Ref<ISpatialReference> heightsReference;
        if (heights) check(heights.query<IRasterProps>()->get_SpatialReference(heightsReference.out()));
        // Applies when the caller asks for the correction, unless the raster's reference already
        // has ellipsoidal heights.
        const bool aboveSea =
            correctGeoid_ != VARIANT_FALSE && !hasEllipsoidalHeights(systemOf(heightsReference.get()));
        const Ref<ISpatialReference> map = newReference(schema.reference);
        Grounds grounds;
        // Heights are read around each point: over a whole country, cells would be huge.
        const auto groundAt = [&](Coord place) {
            const auto read = [&](const Box2& area) {
                return Ground::readArea(heights.get(), area, {0, 0}, map.get(), {.aboveSea = aboveSea});
            };
            return grounds.groundFor({place.x, place.y, place.x, place.y}, {0, 0}, read)->heightAt(place);
        };

        const Records<SurveyRow> records(table);
        // Collected apart from the list, so that an error halfway leaves the entries as they were.
        std::vector<Entry> newEntries;
        Records<SurveyRow>::Search rows = records.search(query);
        for (SurveyRow row; rows.nextRecord(row);) {
            // The record has just the fixed fields. The whole row is fetched a second time when a
            // height or tag field of the caller's choice is needed.
            const std::optional<Row> completeRow = height >= 0 || tag >= 0 ? table.get(rows.id()) : std::nullopt;
            // A row without a place can't become a point.
            if (std::isnan(row.place.x)) continue;
            if (!hasScore) row.score = 0;
            if (hasIDs) row.point = pointNamed(row.id);
            else {
                // Each row of a survey without ids is a point of its own.
                row.point = nextLocalID_++;
                if (row.image == 0 && row.type != checkPoint)
                    row.type = controlPoint;  // surveys have types of their own
            }
            // Names give the same ids here as in the first pass, since pointNamed remembers them.
            if (wantedPoints && !wantedPoints->contains(row.point)) continue;
            if (row.type == SurveyRow::noType) row.type = row.image != 0 ? tiePoint : controlPoint;
            double& z = row.place.z;
            if (isHeight(z)) z *= unit;
            // On the ground, a height of 0 counts as missing. The field named by the caller is
            // asked first, in the table's unit, and then the elevation raster. If neither helps, a
            // 0 stays 0 and a missing height stays missing.
            if (row.image == 0 && (!isHeight(z) || z == 0)) {
                double told = NAN;
                if (height >= 0 && completeRow) record::read(completeRow->values[static_cast<size_t>(height)], told);
                if (std::isfinite(told)) z = told * unit;
                else if (heights) z = groundAt({row.place.x, row.place.y});
            }
            if (!isHeight(z)) z = NAN;
            const auto point = create<ITiePoint3>(classes::TiePoint);
            // Features and scales of the table aren't taken over, so `fill` writes -1 for both.
            row.feature.reset();
            row.scale = NAN;
            fill(point.get(), row, state.map.get());
            // The type is kept with the entry, because the object can't hold it and rowOf would
            // otherwise guess it from the image.
            Entry& entry = newEntries.emplace_back(Entry{point, row.type, {}});
            if (tag >= 0 && completeRow) entry.tag = textOf(completeRow->values[static_cast<size_t>(tag)]);
        }
        std::ranges::move(newEntries, std::back_inserter(state.entries));
        // The new entries aren't indexed yet. The next matches rebuild the index and move
        // nextLocalID_ past the loaded ids.
        sightings_.reset();
    }

    Ref<ITable> table_;
    double tolerance_ = 0;
    int32_t nextID_ = 0;  // id of the next point in the table; 0: not known yet
    VARIANT_BOOL useSurfacePoint_ = VARIANT_FALSE, correctGeoid_ = VARIANT_FALSE;
    std::string options_ = "ALL";
    Tracks tracks_;

    std::optional<Sightings> sightings_;  // of the entries, as long as only matches are added
    Ref<ISpatialReference> matchesReference_;
    std::optional<CommonMap> matchesMap_;             // the map of the first match; tolerances are in its units
    std::map<std::string, int32_t> idsByName_;        // of points whose tables have names instead of numbers
    int32_t nextLocalID_ = 0;                         // keeps counting while the sets below refer to ids
    std::set<int32_t> excludedPoints_, knownPoints_;  // excluded points; those from which some were chosen
    std::optional<std::set<int32_t>> chosenPoints_;   // empty: all
};
REGISTER_CLASS(TiePointCollection);

}  // namespace
}  // namespace vexa

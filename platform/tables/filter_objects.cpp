// Query filters and sets of row ids.
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {
namespace {

// Keeps row ids as ascending lists without duplicates and carries query conditions from COM filter
// objects to the table layer. Whole lists enter a set through newFIDSet, which puts them in order,
// so that binary searches and the standard set algorithms can rely on it. stateOf copies a
// filter's settings into one FilterState, whatever class the filter has. queryOf turns that state
// into a Query, while CombineQueryFilters and filterWithin build a new SpatialFilter from it.
std::vector<int64_t> sorted(std::vector<int64_t> ids) {
    std::sort(ids.begin(), ids.end());
    ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
    return ids;
}

// Both lists must already be sorted, because std::set_intersection walks them side by side: {1, 3,
// 5} and {3, 4, 5} give {3, 5}. Unsorted input would lose ids without an error.
std::vector<int64_t> intersection(const std::vector<int64_t>& a, const std::vector<int64_t>& b) {
    std::vector<int64_t> both;
    std::set_intersection(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(both));
    return both;
}

// Lookups, iteration, the stored text and the set operations all share the ascending order of one
// vector. The place of the iteration lies outside State, so it isn't persisted.
class FIDSet final : public Object<FIDSet, IFIDSet, IFIDSetOperations, PersistedInText<FIDSet>> {
public:
    static constexpr Guid clsid = classes::FIDSet;
    static constexpr auto className = "FIDSet";
    static constexpr Versions versions{1};
    struct State {
        std::vector<int64_t> ids;  // sorted and without duplicates
        void fields(auto& a) { a("IDs", ids); }
        void check() const {
            // Finds the first neighbours where the left id isn't smaller than the right one, so
            // {5, 2} and {3, 3} are both refused. The binary searches of the other methods would
            // miss ids in such a list.
            if (std::adjacent_find(ids.begin(), ids.end(), std::greater_equal<>()) != ids.end())
                fail(E_FAIL, "The stored ids are damaged.");
        }
    };
    State state;

    HRESULT Add(int64_t id) override {
        return guarded([&] {
            // The place found is also where the id belongs: adding 7 to {2, 5, 9} inserts it
            // before 9, and adding 5 changes nothing.
            if (const auto place = std::lower_bound(state.ids.begin(), state.ids.end(), id);
                place == state.ids.end() || *place != id)
                state.ids.insert(place, id);
        });
    }
    HRESULT Remove(int64_t id) override {
        const auto place = std::lower_bound(state.ids.begin(), state.ids.end(), id);
        // S_FALSE is a success code, so removing an id that isn't there doesn't count as an error.
        if (place == state.ids.end() || *place != id) return S_FALSE;
        state.ids.erase(place);
        return S_OK;
    }
    HRESULT Find(int64_t id, VARIANT_BOOL* found) override {
        return give(found, std::binary_search(state.ids.begin(), state.ids.end(), id));
    }
    HRESULT get_Count(int64_t* count) override { return give(count, state.ids.size()); }
    HRESULT AddList(VARIANT ids) override {
        return guarded([&] {
            // The list is converted before the set is touched, so a conversion that throws leaves
            // the ids as they were.
            std::vector<int64_t> more = Variant(ids).list<int64_t>();
            more.insert(more.end(), state.ids.begin(), state.ids.end());
            state.ids = sorted(std::move(more));
        });
    }
    // Continues after the last id rather than at an index, so that the set may change during the iteration.
    HRESULT Next(int64_t* id) override {
        if (!id) return E_POINTER;
        // With {2, 5, 9}, once 5 was given, removing 5 and adding 7 makes the next call give 7.
        // Ids added below the last one wait for a Reset. The flag is needed because 0, the initial
        // lastId_, may itself be an id.
        const auto place =
            isStarted_ ? std::upper_bound(state.ids.begin(), state.ids.end(), lastId_) : state.ids.begin();
        // The end changes neither field, so a greater id that is added later is still given by the
        // next call.
        if (place == state.ids.end()) return S_FALSE;
        isStarted_ = true;
        *id = lastId_ = *place;
        return S_OK;
    }
    HRESULT Reset() override { return isStarted_ = false, S_OK; }
    HRESULT SetEmpty() override { return state.ids.clear(), isStarted_ = false, S_OK; }

    HRESULT Union(IFIDSet* other, IFIDSet** result) override {
        return combine(other, result, [](auto... range) { return std::set_union(range...); });
    }
    HRESULT Intersect(IFIDSet* other, IFIDSet** result) override {
        return combine(other, result, [](auto... range) { return std::set_intersection(range...); });
    }
    HRESULT Difference(IFIDSet* other, IFIDSet** result) override {
        return combine(other, result, [](auto... range) { return std::set_difference(range...); });
    }

private:
    // The other set may be of a foreign class or this very set, since idsOf returns a list of its
    // own. Both inputs are ascending, as the algorithms demand, and the result is a new set. Order
    // matters for Difference: {1, 2, 3} without {2, 4} is {1, 3}.
    template<class Combine> HRESULT combine(IFIDSet* other, IFIDSet** result, Combine combination) {
        if (!other || !result) return E_POINTER;
        return guarded([&] {
            const std::vector<int64_t> theirs = idsOf(other);
            std::vector<int64_t> ids;
            combination(state.ids.begin(), state.ids.end(), theirs.begin(), theirs.end(), std::back_inserter(ids));
            return give(result, newFIDSet(std::move(ids)));
        });
    }
    int64_t lastId_ = 0;
    bool isStarted_ = false;
};
REGISTER_CLASS(FIDSet);

// Both filter classes persist these same fields. The defaults set no condition: all fields, no
// text, no shape. A null set of ids means no limit by id, which differs from a set that is empty.
struct FilterState {
    std::string subFields = "*", where, postfix, matrix;
    Ref<IFIDSet> ids;
    Ref<IGeometry> shape;
    Ref<ISpatialReference> output;
    vexaSpatialRelation relation = SpatialIntersects;
    void fields(auto& a) {
        a("SubFields", subFields);
        a("WhereClause", where);
        a("PostfixClause", postfix);
        a("IDs", ids);
        a("Geometry", shape);
        a("SpatialRel", relation);
        a("SpatialRelDescription", matrix);
        a("OutputSpatialReference", output, {.shared = true});
    }
};

// Lead is the interface that tells the two classes apart. The state has a shape, a relation and a
// matrix in either case, but only SpatialFilter adds properties for them.
template<class Self, class Lead>
struct BasicQueryFilter : Lead, IQueryFilterDefinition, IIDFilter, PersistedInText<Self> {
    OBJECT_PART(Lead, IQueryFilterDefinition, IIDFilter, PersistedInText<Self>);
    static constexpr Versions versions{1};
    using State = FilterState;
    State state;

    PROPERTY(BSTR, SubFields, state.subFields);
    PROPERTY(BSTR, WhereClause, state.where);
    HRESULT get_OutputSpatialReference(BSTR, ISpatialReference** reference) override {
        return give(reference, state.output);
    }
    HRESULT putref_OutputSpatialReference(BSTR, ISpatialReference* reference) override {
        return state.output = Ref(reference), S_OK;
    }
    PROPERTY(BSTR, PostfixClause, state.postfix);
    PROPERTY_OBJECT(IFIDSet, FIDSet, state.ids);
};

class QueryFilter final : public Object<QueryFilter, BasicQueryFilter<QueryFilter, IQueryFilter>> {
public:
    static constexpr Guid clsid = classes::QueryFilter;
    static constexpr auto className = "QueryFilter";
};
REGISTER_CLASS(QueryFilter);

class SpatialFilter final : public Object<SpatialFilter, BasicQueryFilter<SpatialFilter, ISpatialFilter>> {
public:
    static constexpr Guid clsid = classes::SpatialFilter;
    static constexpr auto className = "SpatialFilter";
    PROPERTY_OBJECT(IGeometry, Geometry, state.shape);
    HRESULT get_SpatialRel(vexaSpatialRelation* relation) override {
        return relation ? (*relation = state.relation, S_OK) : E_POINTER;
    }
    HRESULT put_SpatialRel(vexaSpatialRelation relation) override {
        // Both ends are allowed. The test relies on the enumeration running from SpatialNone to
        // SpatialRelation.
        if (relation < SpatialNone || relation > SpatialRelation) return E_INVALIDARG;
        return state.relation = relation, S_OK;
    }
    PROPERTY(BSTR, SpatialRelDescription, state.matrix);
};
REGISTER_CLASS(SpatialFilter);

// Reads the filter through its interfaces, since hosts may pass filters of their own classes.
FilterState stateOf(IQueryFilter* filter) {
    FilterState state;
    // No filter means no conditions, so callers may pass null and get the defaults.
    if (!filter) return state;
    Bstr text;
    check(filter->get_SubFields(text.out())), state.subFields = text.str();
    check(filter->get_WhereClause(text.out())), state.where = text.str();
    check(filter->get_OutputSpatialReference(nullptr, state.output.out()));
    // This interface and the two below are optional. A filter that lacks one keeps the defaults
    // for its part of the state.
    if (const auto definition = queryAs<IQueryFilterDefinition>(filter))
        check(definition->get_PostfixClause(text.out())), state.postfix = text.str();
    if (const auto ids = queryAs<IIDFilter>(filter)) check(ids->get_FIDSet(state.ids.out()));
    if (const auto spatial = queryAs<ISpatialFilter>(filter)) {
        check(spatial->get_Geometry(state.shape.out())), check(spatial->get_SpatialRel(&state.relation));
        check(spatial->get_SpatialRelDescription(text.out())), state.matrix = text.str();
    }
    return state;
}

}  // namespace

Ref<IFIDSet> newFIDSet(std::vector<int64_t> ids) {
    const Ref<FIDSet> made = make<FIDSet>();
    made->state.ids = sorted(std::move(ids));
    return made;
}
// Sets of this file's class hand over their list directly. Others are walked through their
// interface, which moves their iteration, and are sorted afterwards because their order is
// unknown.
std::vector<int64_t> idsOf(IFIDSet* ids) {
    if (const auto behind = implementation<FIDSet>(ids)) return behind->state.ids;
    std::vector<int64_t> all;
    if (!ids) return all;
    // The caller may have stopped halfway through the set, so the walk has to start over.
    check(ids->Reset());
    for (int64_t id; check(ids->Next(&id)) == S_OK;) all.push_back(id);
    return sorted(std::move(all));
}

Query queryOf(IQueryFilter* filter, const TableSchema& schema) {
    const FilterState state = stateOf(filter);
    Query query{.fields = state.subFields, .where = state.where, .orderBy = state.postfix};
    // Assigned even if the set is empty, so that an empty set isn't mistaken for a missing one.
    if (state.ids) query.ids = idsOf(state.ids.get());
    // SpatialNone switches the shape off even if the filter has one.
    if (!state.shape || state.relation == SpatialNone) return query;
    query.area = shapeIn(state.shape.get(), schema.reference);
    // SpatialIntersects isn't listed: it takes the default branch and keeps the relation that
    // Query starts with.
    switch (state.relation) {
        case SpatialEnvelopeIntersects:
        case SpatialIndexIntersects: query.extentsOnly = true; break;
        case SpatialTouches: query.relation = Relation::touches; break;
        case SpatialOverlaps: query.relation = Relation::overlaps; break;
        case SpatialCrosses: query.relation = Relation::crosses; break;
        case SpatialWithin: query.relation = Relation::within; break;
        case SpatialContains: query.relation = Relation::contains; break;
        case SpatialRelation:
            if (state.matrix.empty()) query.area.reset();  // without a matrix there is no condition on the shapes
            query.matrix = state.matrix;
            break;
        default: break;
    }
    return query;
}

Ref<IQueryFilter> newQueryFilter(std::string_view where, std::string_view orderBy, std::string_view subFields) {
    const Ref<QueryFilter> made = make<QueryFilter>();
    made->state.where = where;
    made->state.postfix = orderBy;
    made->state.subFields = subFields;
    return made;
}

Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* a, IQueryFilter* b) {
    const FilterState one = stateOf(a), two = stateOf(b);
    if (one.shape && two.shape) fail(E_INVALIDARG, "Two areas have no common filter.");
    const Ref<SpatialFilter> result = make<SpatialFilter>();
    // The shape's relation, matrix, fields and output reference come along with the state picked
    // here. The first filter's state is used unless only the second has a shape.
    result->state = one.shape || !two.shape ? one : two;
    // Two sets narrow each other: {1, 2, 3} and {2, 3, 4} leave {2, 3}. If one filter has no set,
    // the other's is taken over as it is, and if neither has one, the result stays unlimited.
    if (one.ids && two.ids) result->state.ids = newFIDSet(intersection(idsOf(one.ids.get()), idsOf(two.ids.get())));
    else result->state.ids = one.ids ? one.ids : two.ids;
    result->state.postfix = one.postfix.empty() ? two.postfix : one.postfix;
    // The parentheses keep an OR inside its own clause: "a OR b" and "c" become "(a OR b) AND
    // (c)". Without them, AND would bind first and let through rows that fail c.
    result->state.where = one.where.empty()   ? two.where
                          : two.where.empty() ? one.where
                                              : "(" + one.where + ") AND (" + two.where + ")";
    return result;
}

Ref<IQueryFilter> filterWithin(IQueryFilter* filter, const std::vector<int64_t>& ids) {
    const Ref<SpatialFilter> made = make<SpatialFilter>();
    made->state = stateOf(filter);
    // The intersection needs the ids sorted here, while newFIDSet sorts them itself in the other
    // case. A filter with its own set can only shrink the result, and an empty list of ids gives
    // an empty set, not an unlimited one.
    made->state.ids = newFIDSet(made->state.ids ? intersection(sorted(ids), idsOf(made->state.ids.get())) : ids);
    return made;
}

}  // namespace vexa

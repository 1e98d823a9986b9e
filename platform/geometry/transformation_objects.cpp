/*
 * Wraps DatumTransformation values in COM objects that can be stored, and keeps such objects in an
 * ordered set that is searched by a pair of spatial references. The transformation object holds
 * one value and replaces it as a whole when it is renamed or extended. The set guards its lists,
 * its enumeration position and its two caches with one mutex: changes drop the caches, Find fills
 * one with matches, and snapshot() fills the other with a copy for readers who need a fixed state.
 * transformationOf and newTransformation lead from object to value and back.
 */
#include "platform/com/activation.h"
#include "platform/core/persisted.h"
#include "platform/geometry/basic_transformation.h"
#include "platform/geometry/transformation_choice.h"

#include <map>
#include <mutex>

namespace vexa {
namespace {

class DatumTransformationObject final
    : public Object<DatumTransformationObject, BasicTransformation<IDatumTransformation>, ITransformation3D,
                    ICompositeDatumTransformation, PersistedInText<DatumTransformationObject>> {
public:
    static constexpr Guid clsid = classes::DatumTransformation;
    static constexpr auto className = "DatumTransformation";
    static constexpr Versions versions{1};
    struct State {
        DatumTransformation transformation;
        // Serves both reading and writing: the locals are filled from the present value, passed to
        // the archive and, when reading, made into a new value. That runs the constructor, so a
        // stored step that PROJ can't use fails here.
        void fields(auto& a) {
            std::string name = transformation.name();
            Ref<ISpatialReference> from = newReference(transformation.source()),
                                   to = newReference(transformation.target());
            std::vector<std::string> steps = transformation.steps();
            a("Name", name);
            a("From", from);
            a("To", to);
            a("Steps", steps);
            if constexpr (std::remove_cvref_t<decltype(a)>::reading)
                transformation = {name, systemOf(from.get()), systemOf(to.get()), steps};
        }
    };
    State state;

    HRESULT TransformPointsFF(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                              WKSPoint* to) override {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        return guarded([&] {
            // apply works in place, so the input is copied to `to` first. The cast relies on
            // WKSPoint and Coord having the same layout.
            std::copy_n(from, count, to);
            state.transformation.apply({reinterpret_cast<Coord*>(to), static_cast<size_t>(count)}, nullptr, direction);
        });
    }
    HRESULT TransformPoints3D(vexaTransformDirection direction, int32_t count, const WKSPointZ* from,
                              WKSPointZ* to) override {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        return guarded([&] {
            std::vector<Coord> points;
            std::vector<double> z;
            for (int32_t i = 0; i < count; ++i) {
                points.push_back({from[i].x, from[i].y});
                z.push_back(from[i].z);
            }
            state.transformation.apply(points, z.data(), direction);
            // `to` is written only once apply has succeeded, and `from` has been read completely
            // by then, so the two arrays may overlap.
            for (size_t i = 0; i < z.size(); ++i) to[i] = {points[i].x, points[i].y, z[i]};
        });
    }
    HRESULT get_Name(BSTR* name) override { return give(name, state.transformation.name()); }
    HRESULT GetSpatialReferences(ISpatialReference** from, ISpatialReference** to) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            give(from, newReference(state.transformation.source()));
            give(to, newReference(state.transformation.target()));
        });
    }
    HRESULT put_Name(BSTR name) override {
        return guarded([&] {
            state.transformation = {bstrToUtf8(name), state.transformation.source(), state.transformation.target(),
                                    state.transformation.steps()};
        });
    }
    HRESULT Add(vexaTransformDirection direction, IDatumTransformation* transformation) override {
        if (!transformation) return E_POINTER;
        return guarded([&] {
            // The result keeps this object's name. It is assigned only after followedBy succeeds,
            // so a failure there leaves the value as it was.
            state.transformation = state.transformation.followedBy(transformationOf(transformation), direction,
                                                                   state.transformation.name());
        });
    }
};
REGISTER_CLASS(DatumTransformationObject);

// The process shares a single set, so this class must be safe for several threads, unlike others.
class TransformationSet final
    : public Object<TransformationSet, IGeoTransformationOperationSet, PersistedInText<TransformationSet>> {
public:
    static constexpr Guid clsid = classes::TransformationSet;
    static constexpr auto className = "TransformationSet";
    static constexpr Versions versions{1};
    struct State {
        // Parallel lists: entry i of one belongs to entry i of the other, so additions and
        // removals must touch both.
        std::vector<int32_t> directions;
        std::vector<Ref<IDatumTransformation>> transformations;
        void fields(auto& a) {
            a("Directions", directions);
            a("Transformations", transformations);
        }
        void check() const {
            if (directions.size() != transformations.size())
                fail(E_FAIL, "The stored set of transformations is damaged.");
        }
    };
    State state;

    HRESULT Set(vexaTransformDirection direction, IDatumTransformation* transformation) override {
        if (!transformation) return E_POINTER;
        return runLocked([&] {
            // A duplicate is ignored and the caches stay. The direction is part of the comparison,
            // so the same transformation can be present once for each direction.
            if (indexOf(direction, transformation) != notFound) return;
            state.directions.push_back(direction);
            state.transformations.push_back(Ref(transformation));
            afterStateChange();
        });
    }
    HRESULT Find(ISpatialReference* from, ISpatialReference* to, vexaTransformDirection* direction,
                 IDatumTransformation** transformation) override {
        if (!direction || !transformation) return E_POINTER;
        *transformation = nullptr;
        return runLocked([&] {
            if (state.transformations.empty()) return;
            const SpatialReference source = systemOf(from), target = systemOf(to);
            // The ids as given are the key, so a repeated question skips deriving the geographic
            // systems and comparing them. Misses are kept too, as an entry whose index is
            // notFound.
            const std::pair key(source.id(), target.id());
            auto known = matches_.find(key);
            if (known == matches_.end())
                known = matches_.emplace(key, findBetween(source.geographic(), target.geographic())).first;
            // The caller recognizes a miss by the null transformation; `direction` then keeps its
            // old content.
            if (known->second.index == notFound) return;
            *direction = known->second.direction;
            give(transformation, state.transformations[static_cast<size_t>(known->second.index)]);
        });
    }
    HRESULT Contains(vexaTransformDirection direction, IDatumTransformation* transformation,
                     VARIANT_BOOL* contained) override {
        if (!transformation) return E_POINTER;
        return runLocked([&] { return give(contained, indexOf(direction, transformation) != notFound); });
    }
    HRESULT Remove(vexaTransformDirection direction, IDatumTransformation* transformation) override {
        if (!transformation) return E_POINTER;
        return runLocked([&] {
            const ptrdiff_t index = indexOf(direction, transformation);
            if (index == notFound) return S_FALSE;
            state.directions.erase(state.directions.begin() + index);
            state.transformations.erase(state.transformations.begin() + index);
            // Entries behind the removed one move down, and the position follows. With nextIndex_
            // at 3, removing entry 1 makes it 2, which is the same entry as before; removing entry
            // 3 leaves it at 3, where the following entry now stands.
            if (static_cast<ptrdiff_t>(nextIndex_) > index) --nextIndex_;
            afterStateChange();
            return S_OK;
        });
    }
    HRESULT Next(vexaTransformDirection* direction, IDatumTransformation** transformation) override {
        if (!direction || !transformation) return E_POINTER;
        *transformation = nullptr;
        return runLocked([&] {
            // The end is reported with S_FALSE and a null transformation. The set has one
            // position, shared by whoever enumerates it. Set appends, so an entry added during the
            // loop is still reached.
            if (nextIndex_ >= state.transformations.size()) return S_FALSE;
            *direction = static_cast<vexaTransformDirection>(state.directions[nextIndex_]);
            return give(transformation, state.transformations[nextIndex_++]);
        });
    }
    HRESULT Reset() override {
        return runLocked([&] { nextIndex_ = 0; });
    }
    HRESULT get_Count(int32_t* count) override {
        return runLocked([&] { return give(count, state.transformations.size()); });
    }
    // Must run under lock_. Matches hold indexes that a removal shifts, and an addition can turn a
    // miss into a hit. Dropping the snapshot releases only this set's reference; those who already
    // hold it keep it.
    void afterStateChange() {
        matches_.clear();
        snapshot_ = nullptr;
    }
    // The set as it is now; shared by all who ask until it changes.
    Ref<IGeoTransformationOperationSet> snapshot() {
        const std::lock_guard guard(lock_);
        if (!snapshot_) {
            // The copy is a separate object with its own lists and position, but it refers to the
            // same transformation objects.
            const Ref<TransformationSet> copy = make<TransformationSet>();
            copy->state = state;
            snapshot_ = copy;
        }
        return snapshot_;
    }

private:
    static constexpr ptrdiff_t notFound = -1;
    struct Found {
        ptrdiff_t index = notFound;
        vexaTransformDirection direction = TransformForward;
    };
    // Comparing datums is slow, so what this finds is kept. A transformation that somebody chose comes before one that
    // leaves the choice to each place, and nothing leads from a system to itself.
    Found findBetween(const SpatialReference& source, const SpatialReference& target) const {
        Found bestMatch;
        if (source == target) return bestMatch;
        for (size_t i = 0; i < state.transformations.size(); ++i) {
            const DatumTransformation candidate = transformationOf(state.transformations[i].get());
            // A match that is best everywhere is only provisional. If entry 0 is one and entries 1
            // and 2 were chosen for an area, all of them fitting, 0 is noted, 1 replaces it and
            // the loop ends before 2.
            if (bestMatch.index != notFound && isBestEverywhere(candidate)) continue;
            const SpatialReference a = candidate.source().geographic(), b = candidate.target().geographic();
            // The direction follows from how the ends fit, not from the one stored with the entry.
            const bool forward = a == source && b == target;
            if (!forward && !(b == source && a == target)) continue;
            bestMatch = {static_cast<ptrdiff_t>(i), forward ? TransformForward : TransformReverse};
            if (!isBestEverywhere(candidate)) break;
        }
        return bestMatch;
    }
    // Compares by value, since a stored transformation is loaded as another object.
    ptrdiff_t indexOf(vexaTransformDirection direction, IDatumTransformation* transformation) const {
        const DatumTransformation wanted = transformationOf(transformation);
        for (size_t i = 0; i < state.transformations.size(); ++i) {
            const DatumTransformation own = transformationOf(state.transformations[i].get());
            if (state.directions[i] == direction && own.name() == wanted.name() && own.steps() == wanted.steps())
                return static_cast<ptrdiff_t>(i);
        }
        return notFound;
    }
    // The lock is taken before guarded and released after it, so it covers the whole body.
    // std::mutex isn't recursive, so a body must not call a method that locks again.
    template<class Body> HRESULT runLocked(Body&& body) {
        const std::lock_guard guard(lock_);
        return guarded(std::forward<Body>(body));
    }
    std::mutex lock_;
    size_t nextIndex_ = 0;
    std::map<std::pair<uint64_t, uint64_t>, Found> matches_;  // by the ids of two references
    Ref<IGeoTransformationOperationSet> snapshot_;
};
REGISTER_CLASS(TransformationSet);

}  // namespace

// Returns a copy, so later changes to the object don't reach the caller. Objects of another class
// are refused even if they implement the interface.
DatumTransformation transformationOf(IDatumTransformation* transformation) {
    const Ref<DatumTransformationObject> behind = implementation<DatumTransformationObject>(transformation);
    if (!behind) fail(E_INVALIDARG, "The transformation is of another kind than can be used here.");
    return behind->state.transformation;
}
Ref<IDatumTransformation> newTransformation(const DatumTransformation& transformation) {
    const Ref<DatumTransformationObject> made = make<DatumTransformationObject>();
    made->state.transformation = transformation;
    return made;
}
Ref<IGeoTransformationOperationSet> presentTransformations(const Ref<IGeoTransformationOperationSet>& set) {
    Ref<IGeoTransformationOperationSet> asked = set;
    if (!asked)
        check(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)
                  ->get_DefaultTransformations(asked.out()));
    // Only this class has snapshot(); a set implemented by another class is returned as it is.
    const Ref<TransformationSet> own = implementation<TransformationSet>(asked.get());
    return own ? own->snapshot() : asked;
}

}  // namespace vexa

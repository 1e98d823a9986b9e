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
        void fields(auto& a) {
            std::string name = transformation.name();
            Ref<ISpatialReference> from = newReference(transformation.from()), to = newReference(transformation.to());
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
        if (count < 0 || (count > 0 && (!from || !to))) return E_INVALIDARG;
        return guarded([&] {
            std::copy_n(from, count, to);
            state.transformation.apply({reinterpret_cast<Coord*>(to), static_cast<size_t>(count)}, nullptr, direction);
        });
    }
    HRESULT TransformPoints3D(vexaTransformDirection direction, int32_t count, const WKSPointZ* from,
                              WKSPointZ* to) override {
        if (count < 0 || (count > 0 && (!from || !to))) return E_INVALIDARG;
        return guarded([&] {
            std::vector<Coord> points;
            std::vector<double> z;
            for (int32_t i = 0; i < count; ++i) {
                points.push_back({from[i].x, from[i].y});
                z.push_back(from[i].z);
            }
            state.transformation.apply(points, z.data(), direction);
            for (size_t i = 0; i < z.size(); ++i) to[i] = {points[i].x, points[i].y, z[i]};
        });
    }
    HRESULT get_Name(BSTR* name) override { return give(name, state.transformation.name()); }
    HRESULT GetSpatialReferences(ISpatialReference** from, ISpatialReference** to) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            give(from, newReference(state.transformation.from()));
            give(to, newReference(state.transformation.to()));
        });
    }
    HRESULT put_Name(BSTR name) override {
        return guarded([&] {
            state.transformation = {bstrToUtf8(name), state.transformation.from(), state.transformation.to(),
                                    state.transformation.steps()};
        });
    }
    HRESULT Add(vexaTransformDirection direction, IDatumTransformation* transformation) override {
        if (!transformation) return E_POINTER;
        return guarded([&] {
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
        return locked([&] {
            if (indexOf(direction, transformation) != none) return;
            state.directions.push_back(direction);
            state.transformations.push_back(Ref(transformation));
            afterStateChange();
        });
    }
    HRESULT Find(ISpatialReference* from, ISpatialReference* to, vexaTransformDirection* direction,
                 IDatumTransformation** transformation) override {
        if (!direction || !transformation) return E_POINTER;
        *transformation = nullptr;
        return locked([&] {
            if (state.transformations.empty()) return;
            const SpatialReference source = systemOf(from), target = systemOf(to);
            const std::pair key(source.id(), target.id());
            auto known = found_.find(key);
            if (known == found_.end())
                known = found_.emplace(key, between(source.geographic(), target.geographic())).first;
            if (known->second.index == none) return;
            *direction = known->second.direction;
            give(transformation, state.transformations[static_cast<size_t>(known->second.index)]);
        });
    }
    HRESULT Contains(vexaTransformDirection direction, IDatumTransformation* transformation,
                     VARIANT_BOOL* contained) override {
        if (!transformation) return E_POINTER;
        return locked([&] { return give(contained, indexOf(direction, transformation) != none); });
    }
    HRESULT Remove(vexaTransformDirection direction, IDatumTransformation* transformation) override {
        if (!transformation) return E_POINTER;
        return locked([&] {
            const ptrdiff_t index = indexOf(direction, transformation);
            if (index == none) return S_FALSE;
            state.directions.erase(state.directions.begin() + index);
            state.transformations.erase(state.transformations.begin() + index);
            if (static_cast<ptrdiff_t>(next_) > index) --next_;
            afterStateChange();
            return S_OK;
        });
    }
    HRESULT Next(vexaTransformDirection* direction, IDatumTransformation** transformation) override {
        if (!direction || !transformation) return E_POINTER;
        *transformation = nullptr;
        return locked([&] {
            if (next_ >= state.transformations.size()) return S_FALSE;
            *direction = static_cast<vexaTransformDirection>(state.directions[next_]);
            return give(transformation, state.transformations[next_++]);
        });
    }
    HRESULT Reset() override {
        return locked([&] { next_ = 0; });
    }
    HRESULT get_Count(int32_t* count) override {
        return locked([&] { return give(count, state.transformations.size()); });
    }
    void afterStateChange() {
        found_.clear();
        present_ = nullptr;
    }
    // The set as it is now; shared by all who ask until it changes.
    Ref<IGeoTransformationOperationSet> present() {
        const std::lock_guard guard(lock_);
        if (!present_) {
            const Ref<TransformationSet> copy = make<TransformationSet>();
            copy->state = state;
            present_ = copy;
        }
        return present_;
    }

private:
    static constexpr ptrdiff_t none = -1;
    struct Found {
        ptrdiff_t index = none;
        vexaTransformDirection direction = TransformForward;
    };
    // Comparing datums is slow, so what this finds is kept. A transformation that somebody chose comes before one that
    // leaves the choice to each place, and nothing leads from a system to itself.
    Found between(const SpatialReference& source, const SpatialReference& target) const {
        Found best;
        if (source == target) return best;
        for (size_t i = 0; i < state.transformations.size(); ++i) {
            const DatumTransformation candidate = transformationOf(state.transformations[i].get());
            if (best.index != none && isBestEverywhere(candidate)) continue;
            const SpatialReference a = candidate.from().geographic(), b = candidate.to().geographic();
            const bool forward = a == source && b == target;
            if (!forward && !(b == source && a == target)) continue;
            best = {static_cast<ptrdiff_t>(i), forward ? TransformForward : TransformReverse};
            if (!isBestEverywhere(candidate)) break;
        }
        return best;
    }
    // Compares by value, since a stored transformation is loaded as another object.
    ptrdiff_t indexOf(vexaTransformDirection direction, IDatumTransformation* transformation) const {
        const DatumTransformation wanted = transformationOf(transformation);
        for (size_t i = 0; i < state.transformations.size(); ++i) {
            const DatumTransformation own = transformationOf(state.transformations[i].get());
            if (state.directions[i] == direction && own.name() == wanted.name() && own.steps() == wanted.steps())
                return static_cast<ptrdiff_t>(i);
        }
        return none;
    }
    template<class Body> HRESULT locked(Body&& body) {
        const std::lock_guard guard(lock_);
        return guarded(std::forward<Body>(body));
    }
    std::mutex lock_;
    size_t next_ = 0;
    std::map<std::pair<uint64_t, uint64_t>, Found> found_;  // by the ids of two references
    Ref<IGeoTransformationOperationSet> present_;
};
REGISTER_CLASS(TransformationSet);

}  // namespace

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
    const Ref<TransformationSet> own = implementation<TransformationSet>(asked.get());
    return own ? own->present() : asked;
}

}  // namespace vexa

// Finds transformations between datums, and adds them to the process's default ones for as long as it runs.
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/scratch.h"
#include "platform/core/stream.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

using Operations = Ref<IGeoTransformationOperationSet>;
// One step between two datums: a transformation and the direction to apply it in. An empty
// `transformation` means that nothing was found, which is what callers test.
struct Operation {
    vexaTransformDirection direction = TransformForward;
    Ref<IDatumTransformation> transformation;
};

// Copies the operations out before the caller acts on them, so changing a set can't disturb the
// walk. AddOperations, for one, may be handed the very set that `add` writes to. The set keeps its
// own reading position, hence the Reset.
std::vector<Operation> operationsOf(IGeoTransformationOperationSet& set) {
    std::vector<Operation> all;
    check(set.Reset());
    for (Operation next; set.Next(&next.direction, next.transformation.out()) == S_OK;) all.push_back(next);
    return all;
}
// A missing set or reference gives an empty result, not an error, so callers can pass
// `ownOperations_` or `pivot_` without testing them first.
Operation findOperation(const Operations& set, ISpatialReference* from, ISpatialReference* to) {
    Operation result;
    if (set && from && to) check(set->Find(from, to, &result.direction, result.transformation.out()));
    return result;
}
Operations newSet() { return create<IGeoTransformationOperationSet>(classes::TransformationSet); }

// Puts operations into the default set, which outlives the helper, and notes in `addedOperations_`
// exactly those it put there, so that Clear can take them back. `ownOperations_` is the host's set
// and is never emptied here. `defaults_` stays null until Initialize, and until then nothing can
// be resolved or added.
class GeoTransformationHelper final : public Object<GeoTransformationHelper, IGeoTransformationHelper2> {
public:
    static constexpr Guid clsid = classes::GeoTransformationHelper;
    static constexpr auto className = "GeoTransformationHelper";
    static constexpr int32_t storedVersion = 1;

    // May be called again: Clear first withdraws what the last use added and makes the empty
    // `addedOperations_` that `add` relies on. Both arguments may be null; without a pivot,
    // `byPivot` finds nothing. The host's operations are added with `false` because they are in
    // its own set already.
    HRESULT Initialize(IGeoTransformationOperationSet* ownOperations, ISpatialReference* pivot) override {
        return guarded([&] {
            check(Clear());
            if (!defaults_)
                check(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)
                          ->get_DefaultTransformations(defaults_.out()));
            pivot_ = Ref(pivot);
            ownOperations_ = Ref(ownOperations);
            if (ownOperations)
                for (const Operation& one : operationsOf(*ownOperations)) add(one, false);
        });
    }
    // Without `to`, every target reference set before is resolved in turn.
    HRESULT ResolveTransformation(ISpatialReference* from, ISpatialReference* to, VARIANT_BOOL addToOwn) override {
        if (!from) return S_FALSE;
        return guarded([&] { return to ? resolve(from, to, addToOwn != 0) : resolveAll(from, addToOwn != 0); });
    }
    // Removes only what this helper added; operations that were defaults before stay. The fresh
    // set at the end makes a second Clear harmless to the defaults. The host's set and the pivot
    // are kept.
    HRESULT Clear() override {
        return guarded([&] {
            if (addedOperations_ && defaults_)
                for (const Operation& one : operationsOf(*addedOperations_))
                    check(defaults_->Remove(one.direction, one.transformation.get()));
            addedOperations_ = newSet();
        });
    }
    HRESULT putref_TargetSpatialReferences(IUnknown* references) override { return targets_ = Ref(references), S_OK; }
    HRESULT get_TargetSpatialReferences(IUnknown** references) override {
        const HRESULT result = give(references, targets_);
        // S_FALSE tells the host that no targets have been set, although the call itself worked.
        return result == S_OK && !targets_ ? S_FALSE : result;
    }
    HRESULT AddOperation(vexaTransformDirection direction, IDatumTransformation* transformation,
                         VARIANT_BOOL addToOwn) override {
        if (!transformation) return E_INVALIDARG;
        return guarded([&] { add({direction, Ref(transformation)}, addToOwn != 0); });
    }
    HRESULT AddOperations(IGeoTransformationOperationSet* operations) override {
        if (!operations) return E_INVALIDARG;
        return guarded([&] {
            for (const Operation& one : operationsOf(*operations)) add(one, true);
        });
    }
    // The set exists from the first Initialize or Clear on; before that the answer is E_PENDING.
    HRESULT get_AddedOperations(IGeoTransformationOperationSet** operations) override {
        return addedOperations_ ? give(operations, addedOperations_) : E_PENDING;
    }
    // Writes the version, the number of operations, then for each its direction as 32 bits and the
    // transformation object. LoadOperations reads in the same order, so a change to either needs
    // the other changed and a new `storedVersion`.
    HRESULT SaveOperations(IStream* stream, IGeoTransformationOperationSet* operations) override {
        if (!stream || !operations) return E_INVALIDARG;
        return guarded([&] {
            StreamWriter out(stream);
            const std::vector<Operation> all = operationsOf(*operations);
            out.put(storedVersion);
            out.count(all.size());
            for (const Operation& one : all) {
                out.put(static_cast<int32_t>(one.direction));
                out.object(one.transformation.get());
            }
        });
    }
    // Only fills a new set. Neither the defaults nor the host's set change until the host passes
    // the result to AddOperations or Initialize.
    HRESULT LoadOperations(IStream* stream, IGeoTransformationOperationSet** operations) override {
        if (!stream) return E_INVALIDARG;
        return guarded(operations, [&] {
            StreamReader in(stream);
            if (in.get<int32_t>() != storedVersion) fail(E_FAIL, "The stored transformations are of another version.");
            const Operations set = newSet();
            for (size_t left = in.count(sizeof(int32_t)); left > 0; --left) {
                const auto direction = static_cast<vexaTransformDirection>(in.get<int32_t>());
                check(set->Set(direction, in.object<IDatumTransformation>().get()));
            }
            return give(operations, set);
        });
    }

private:
    // Without this the added operations would remain among the defaults after the helper is gone.
    void lastRelease() override { Clear(); }

    void add(const Operation& operation, bool toOwn) {
        // Starts as true so that nothing is added as long as there is no default set.
        VARIANT_BOOL known = VARIANT_TRUE;
        if (defaults_) check(defaults_->Contains(operation.direction, operation.transformation.get(), &known));
        if (!known) {
            check(defaults_->Set(operation.direction, operation.transformation.get()));
            // Reached only for operations that were not defaults yet. If one was there already, it
            // isn't noted, and Clear leaves it in place.
            check(addedOperations_->Set(operation.direction, operation.transformation.get()));
        }
        if (toOwn && ownOperations_) check(ownOperations_->Set(operation.direction, operation.transformation.get()));
    }
    // Looks in the defaults, then in the host's set, then for a way through the pivot, and asks
    // the factory last. S_FALSE means that a system is unknown, both share a datum, or nothing was
    // found.
    HRESULT resolve(ISpatialReference* from, ISpatialReference* to, bool toOwn) {
        const SpatialReference a = systemOf(from).geographic(), b = systemOf(to).geographic();
        if (!a.isKnown() || !b.isKnown() || a.sameDatum(b)) return S_FALSE;
        // Comes after the datum test, so even a helper that isn't initialized answers S_FALSE for
        // two systems of one datum.
        if (!defaults_) return E_PENDING;
        Operation operation = findOperation(defaults_, from, to);
        if (operation.transformation) {
            nameComposite(*operation.transformation);
            // The operation is a default already, so it goes to the host's set alone and not to
            // `addedOperations_`; otherwise Clear would remove it.
            if (toOwn && ownOperations_)
                check(ownOperations_->Set(operation.direction, operation.transformation.get()));
            return S_OK;
        }
        // The host's set can hold operations that the defaults lack, for example after Clear,
        // which empties only the defaults of them. `add` below then makes them defaults again.
        operation = findOperation(ownOperations_, from, to);
        if (!operation.transformation) operation = byPivot(from, to);
        if (!operation.transformation) {
            const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
            if (factory->FindTransformation(newReference(a).get(), newReference(b).get(), nullptr,
                                            operation.transformation.out()) != S_OK)
                return S_FALSE;
            // The factory was asked for the way from `a` to `b`, so its result is applied forward.
            operation.direction = TransformForward;
        }
        add(operation, toOwn);
        return S_OK;
    }
    // Gives a composite transformation a name of its own, as hosts tell them apart by name.
    static void nameComposite(IDatumTransformation& transformation) {
        Bstr name;
        check(transformation.get_Name(name.out()));
        const auto composite = queryAs<ICompositeDatumTransformation>(&transformation);
        // A composite that already has a name keeps it.
        if (composite && name.str().empty()) check(composite->put_Name(Bstr(GetUniqueName())));
    }
    // Joins two known halves: `from` to pivot out of the host's set, pivot to `to` out of the
    // defaults. With 4326 as pivot, 23031 to 25830 becomes 23031 to 4326 followed by 4326 to
    // 25830. If either half is missing, the result is empty.
    Operation byPivot(ISpatialReference* from, ISpatialReference* to) {
        const Operation first = findOperation(ownOperations_, from, pivot_.get()),
                        second = findOperation(defaults_, pivot_.get(), to);
        if (!first.transformation || !second.transformation) return {};
        const auto both = create<ICompositeDatumTransformation>(classes::DatumTransformation);
        check(both->Add(first.direction, first.transformation.get()));
        check(both->Add(second.direction, second.transformation.get()));
        // Each half carries its own direction inside the composite, so the whole is applied
        // forward.
        return {TransformForward, both.query<IDatumTransformation>()};
    }
    // No targets, an object that is no array and an empty array all give E_INVALIDARG. Elements
    // that can't be read or aren't spatial references are skipped. The first failure ends the
    // loop, but what earlier targets added stays. Otherwise the last target decides the result:
    // S_OK followed by S_FALSE returns S_FALSE.
    HRESULT resolveAll(ISpatialReference* from, bool toOwn) {
        const auto list = targets_.query<IArray>();
        int32_t count = 0;
        if (!list || list->get_Count(&count) != S_OK || count == 0) return E_INVALIDARG;
        HRESULT lastResult = S_FALSE;
        for (int32_t i = 0; i < count; ++i) {
            Ref<IUnknown> target;
            if (list->get_Element(i, target.out()) != S_OK) continue;
            if (const auto reference = target.query<ISpatialReference>())
                lastResult = resolve(from, reference.get(), toOwn);
            if (failed(lastResult)) return lastResult;
        }
        return lastResult;
    }

    Ref<ISpatialReference> pivot_;
    Operations ownOperations_, defaults_, addedOperations_;
    // Kept as the host gave it; only `resolveAll` looks at it as an array.
    Ref<IUnknown> targets_;
};
REGISTER_CLASS(GeoTransformationHelper);

}  // namespace
}  // namespace vexa

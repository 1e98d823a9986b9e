// A chain of transforms, such as a sensor model, a correction, and a projection into the map's reference.
#include "xform/forwarding_xform.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// Looks through nested chains to any depth. This ends because checkMember keeps chains from
// containing themselves. Anything that isn't a chain leaves the count at 0.
bool holds(IGeodataXform* xform, IUnknown* searchedMember) {
    if (sameObject(xform, searchedMember)) return true;
    const auto chain = queryAs<ICompositeXform>(xform);
    int32_t count = 0;
    if (chain) check(chain->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGeodataXform> member;
        check(chain->get_Xform(i, member.out()));
        if (holds(member.get(), searchedMember)) return true;
    }
    return false;
}

// Passes the reference that each member ends in to the next one, if that one projects. A
// projecting first member keeps its own input.
void chainReferences(const std::vector<Ref<IGeodataXform>>& members) {
    Ref<ISpatialReference> reference;
    for (const auto& member : members) {
        if (const auto projecting = member.query<ICoordinateXform2>(); projecting && reference)
            check(projecting->putref_InputSpatialReference(reference.get()));
        // Read after the input was set, and then serves as the input of the next member.
        check(member->get_SpatialReference(reference.out()));
    }
}

struct CompositeState : MembersState {
    // Streams hold the members as one unnamed list; the text forms hold one numbered entry for
    // each instead.
    void fields(auto& a) {
        a("", members, {.forms = inStream});
        if (a.text) textMembers(a);
        a("RequireDEM", as<int16_t>(requireDem), {.since = 2});
    }
    // A null member would be dereferenced later, for instance in chainReferences.
    void check() const {
        if (std::any_of(members.begin(), members.end(), [](const auto& member) { return !member; }))
            fail(E_FAIL, "The stored chain lacks one of its transforms.");
    }

private:
    void textMembers(auto& a) {
        if (a.reading) members.clear();
        // No count is stored. Reading asks for XF_0, XF_1 and so on until one is absent, so the
        // numbers must run without a gap; whatever follows a gap isn't read.
        for (size_t i = 0; a.reading || i < members.size(); ++i) {
            Ref<IGeodataXform> member = a.reading ? nullptr : members[i];
            const std::string name = (a.json ? "xf_" : "XF_") + std::to_string(i);
            if (!a(name.c_str(), member, {.type = "GeodataXform"})) break;
            if (a.reading) members.push_back(member);
        }
    }
};

// Edits the list of members that points go through from first to last. New members pass
// checkMember before the list changes, so a refused one leaves the chain intact.
class CompositeXform final : public Object<CompositeXform, ForwardingXform<CompositeXform, ICompositeXform2>,
                                           StoredXform<CompositeXform>, IPersistProperties> {
public:
    static constexpr Guid clsid = classes::CompositeXform;
    static constexpr auto className = "CompositeXform";
    static constexpr Versions versions{-1, -1, 1, 2};
    using VersionWord = int32_t;
    using State = CompositeState;
    State state;

    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(state.members.size())); }
    HRESULT get_Xform(int32_t index, IGeodataXform** xform) override {
        if (!xform) return E_POINTER;
        if (index < 0 || static_cast<size_t>(index) >= state.members.size()) return E_INVALIDARG;
        return give(xform, state.members[static_cast<size_t>(index)]);
    }
    HRESULT get_First(IGeodataXform** xform) override {
        // An empty chain gives null here, while get_Xform refuses an index without a member.
        return give(xform, state.members.empty() ? Ref<IGeodataXform>() : state.members.front());
    }
    HRESULT get_Last(IGeodataXform** xform) override {
        return give(xform, state.members.empty() ? Ref<IGeodataXform>() : state.members.back());
    }
    HRESULT Add(IGeodataXform* xform) override { return Insert(-1, xform); }
    HRESULT Insert(int32_t index, IGeodataXform* xform) override {
        return guarded([&] {
            // A negative index appends. In a chain of two, 0 to 2 are valid places, 2 being the
            // end, and 3 is refused; unlike in Remove and Replace, it doesn't fall back to the
            // last member.
            const size_t count = state.members.size(), place = index < 0 ? count : static_cast<size_t>(index);
            if (place > count) fail(E_INVALIDARG, "The chain isn't that long.");
            checkMember(xform);
            state.members.insert(state.members.begin() + static_cast<ptrdiff_t>(place), Ref(xform));
            // The flag belonged to the previous list; Remove and Replace reset it likewise.
            state.requireDem = false;
        });
    }
    HRESULT Remove(int32_t index) override {
        // placeOf would give -1 for an empty chain, and erasing there is undefined.
        if (state.members.empty()) return E_INVALIDARG;
        state.members.erase(state.members.begin() + placeOf(index));
        return state.requireDem = false, S_OK;
    }
    HRESULT RemoveAll() override { return state = {}, S_OK; }
    HRESULT ChainSpatialReferences() override {
        return guarded([&] { chainReferences(state.members); });
    }
    // Compares by value through IClone, so an equal transform is found even if it is another
    // object. The first of several equal members wins. If there is none, the index is -1 and the
    // result S_FALSE.
    HRESULT Find(IGeodataXform* xform, int32_t* index) override {
        if (!index) return E_POINTER;
        *index = -1;
        const auto wanted = queryAs<IClone>(xform);
        if (!wanted) return E_INVALIDARG;
        for (size_t i = 0; i < state.members.size(); ++i) {
            VARIANT_BOOL equal = VARIANT_FALSE;
            const auto member = state.members[i].query<IClone>();
            if (member && wanted->IsEqual(member.get(), &equal) == S_OK && equal)
                return *index = static_cast<int32_t>(i), S_OK;
        }
        return S_FALSE;
    }
    HRESULT Replace(int32_t index, IGeodataXform* xform) override {
        if (state.members.empty()) return E_INVALIDARG;
        return guarded([&] {
            checkMember(xform);
            *(state.members.begin() + placeOf(index)) = Ref(xform);
            state.requireDem = false;
        });
    }

    // A flat chain of the members' simplified forms; the members of nested chains are inserted one by one.
    HRESULT Simplify(IGeodataXform** simplified) override {
        if (!simplified) return E_POINTER;
        return guarded([&] {
            // The result is a new chain, so this one keeps its members. Members that can't be
            // simplified are shared between the two, not copied.
            const Ref<CompositeXform> flat = make<CompositeXform>();
            for (const auto& member : state.members) {
                Ref<IGeodataXform> simple = member;
                // A nested CompositeXform comes back already flat, so unpacking one level below is
                // enough for any depth.
                if (const auto high = member.query<IGeodataXform2>()) check(high->Simplify(simple.out()));
                const auto chain = simple.query<ICompositeXform>();
                int32_t count = 0;
                if (chain) check(chain->get_Count(&count));
                else if (simple) check(flat->Add(simple.get()));
                // `chain` holds its own reference, so `simple` can be reused for the members. For
                // anything but a chain the count is 0 and the loop doesn't run.
                for (int32_t i = 0; i < count; ++i) {
                    check(chain->get_Xform(i, simple.out()));
                    check(flat->Add(simple.get()));
                }
            }
            return give(simplified, Ref<IGeodataXform>(flat));
        });
    }

    // Declared here for property sets, which hides the stream versions; the using-declarations
    // make them visible again.
    HRESULT Save(IPropertySet* properties) override { return eachStored(properties, &IPersistProperties::Save); }
    HRESULT Load(IPropertySet* properties) override { return eachStored(properties, &IPersistProperties::Load); }
    using StreamForm<CompositeXform>::Save;
    using StreamForm<CompositeXform>::Load;

    // Once the text has been read without failure, projecting members get their input reference
    // from the member before them. The JSON form does the same.
    HRESULT Deserialize(IXMLSerializeData* data) override {
        const HRESULT result = XmlForm::Deserialize(data);
        return failed(result) ? result : ChainSpatialReferences();
    }
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* object) override {
        const HRESULT result = JsonForm::DeserializeJSONObject(options, object);
        return failed(result) ? result : ChainSpatialReferences();
    }

private:
    // Any index without a member means the last one: in a chain of three, both -1 and 7 give 2. An
    // empty chain gives -1, so callers must refuse that case first.
    ptrdiff_t placeOf(int32_t index) const {
        const auto count = static_cast<ptrdiff_t>(state.members.size());
        return index >= 0 && index < count ? index : count - 1;
    }
    void checkMember(IGeodataXform* xform) {
        if (!xform) fail(E_INVALIDARG, "A chain needs transforms.");
        // Also catches a chain that holds this one further down, which would close a circle just
        // the same.
        if (holds(xform, innerObject())) fail(E_INVALIDARG, "A chain can't hold itself.");
    }
};
REGISTER_CLASS(CompositeXform);

}  // namespace
}  // namespace vexa

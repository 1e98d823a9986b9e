/*
 * Tests the collection template with a small element class and a collection of it. One test
 * follows the mark for changes through inserting, saving and removing; the other sends a
 * collection with a null element through its stored forms and loads texts into an existing
 * collection. The latter goes through a helper class that hands the data on to a target set
 * beforehand.
 */
#include "platform/core/collection.h"

#include "platform/core/test_persisted.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

struct IThing : IUnknown {
    static constexpr Guid iid{"00000000-0000-0000-0000-000000000021"};
    virtual HRESULT get_Weight(double* out) = 0;
};
struct IThings : IUnknown {
    static constexpr Guid iid{"00000000-0000-0000-0000-000000000022"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IThing** element) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(IThing* element) = 0;
    virtual HRESULT Insert(int32_t index, IThing* element) = 0;
};

// The smallest element that can be stored: one number. Its class name equals the collection's
// `elementName`, under which JSON elements without a type are created.
class Thing final : public Object<Thing, IThing, PersistedInText<Thing>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000D1"};
    static constexpr auto className = "Thing";
    static constexpr Versions versions{1};
    struct State {
        double weight = 0;
        void fields(auto& a) { a("Weight", weight); }
    };
    State state;
    HRESULT get_Weight(double* out) override { return give(out, state.weight); }
};
REGISTER_CLASS(Thing);

class Things final : public Object<Things, Collection<Things, IThings, IThing>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000D2"};
    static constexpr auto className = "Things";
    static constexpr auto elementName = "Thing";
    static constexpr auto typeName = "ArrayOfThing";
    static constexpr Versions versions = Versions::from(9);
};
REGISTER_CLASS(Things);

// Loads a text into an existing object.
class Into final : public Object<Into, IXMLSerialize> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000D3"};
    static constexpr auto className = "Into";
    // Isn't owned. It must be set before a text with the type "Into" is read, and the object must
    // still exist then.
    static inline IXMLSerialize* target = nullptr;
    HRESULT Serialize(IXMLSerializeData*) override { return E_NOTIMPL; }
    HRESULT Deserialize(IXMLSerializeData* data) override { return target->Deserialize(data); }
};
REGISTER_CLASS(Into);

Ref<IThing> thing(double weight) {
    const Ref<Thing> made = make<Thing>();
    made->state.weight = weight;
    return made;
}

TEST(Collection, ChangesAndTellsIt) {
    const Ref<Things> all = make<Things>();
    const Ref<IThing> one = thing(1), two = thing(2);
    EXPECT_EQ(all->IsDirty(), S_FALSE);
    EXPECT_EQ(all->GetSizeMax(nullptr), E_NOTIMPL);
    EXPECT_EQ(all->Insert(-1, two.get()), S_OK);
    EXPECT_EQ(all->Insert(0, one.get()), S_OK);
    // With two elements, index 2 would still append, so 3 is the first one refused. Below 0 only
    // -1 has a meaning.
    EXPECT_EQ(all->Insert(3, one.get()), E_INVALIDARG);
    EXPECT_EQ(all->Insert(-2, one.get()), E_INVALIDARG);
    // The detour through IUnknown picks the overload that asks for the element's interface, which
    // a collection doesn't have.
    EXPECT_EQ(all->Add(Ref<IUnknown>(Ref<IThings>(make<Things>())).get()), E_NOINTERFACE);
    EXPECT_EQ(all->IsDirty(), S_OK);

    const Ref<IBlobStream> memory = newMemoryStream();
    EXPECT_EQ(all->Save(memory.get(), 1), S_OK);
    // Saving with 1 as second argument clears the mark, so the next S_OK must come from the
    // removal.
    EXPECT_EQ(all->IsDirty(), S_FALSE);
    EXPECT_EQ(all->Remove(Ref<IUnknown>(one).get()), S_OK);
    EXPECT_EQ(all->Remove(Ref<IUnknown>(one).get()), S_FALSE);
    EXPECT_EQ(all->IsDirty(), S_OK);
    Ref<IThing> left;
    EXPECT_EQ(all->get_Element(0, left.out()), S_OK);
    EXPECT_EQ(left, two);
    EXPECT_EQ(all->get_Element(1, left.out()), E_INVALIDARG);
}

TEST(Collection, PersistsWithItsNulls) {
    const Ref<Things> all = make<Things>();
    EXPECT_EQ(recordOf(Ref<IThings>(all).get()).size(), 20u + 6u);
    all->Add(thing(0.1).get());
    // The cast chooses between the overloads for IThing and IUnknown; a bare nullptr would fit
    // both.
    all->Add(static_cast<IThing*>(nullptr));
    all->Add(thing(3).get());
    checkPersisted(Ref<IThings>(all), false);
    EXPECT_NE(toXml(Ref<IThings>(all).get()).find("<ArrayOfThing"), std::string::npos);
    // Three elements went in, but the text has two, as the null is left out.
    EXPECT_EQ(toJson(Ref<IThings>(all).get()), R"([{"type":"Thing","weight":0.1},{"type":"Thing","weight":3.0}])");

    // Clears the mark for changes, so that the check after loading shows that loading sets it.
    EXPECT_EQ(all->Save(newMemoryStream().get(), 1), S_OK);
    Into::target = all.get();
    fromXml(R"(<Things xsi:type="Into"/>)");
    EXPECT_EQ(all->state.items.size(), 0u);
    EXPECT_EQ(all->IsDirty(), S_OK);

    const Ref<IJSONArray> array = newJsonArray(parseJson(R"([{"weight":5},{"type":"Unheard"},null])"));
    // The first element is fine, the other two aren't. Without the option a single bad one fails
    // the whole text; with it, as below, just the first is kept.
    EXPECT_TRUE(failed(all->DeserializeJSONArray(nullptr, array.get())));
    EXPECT_TRUE(failed(all->DeserializeJSONArray(nullptr, newJsonArray(parseJson("[null]")).get())));
    const Ref<IPropertySet> options = newPropertySet();
    setProperty(options.get(), "IgnoreMissingArrayElements", true);
    EXPECT_EQ(all->DeserializeJSONArray(options.get(), array.get()), S_OK);
    EXPECT_EQ(all->state.items.size(), 1u);
}

}  // namespace
}  // namespace vexa

/*
 * Checks property sets, arrays, JSON objects and metadata through their COM interfaces, so result
 * codes and out values are tested along with the contents. Several tests start from `sample`, a
 * set that packs nested containers, nulls and numbers at the edge of their range into one object,
 * and then read it back, persist it, clone it or compare it. HostSet and HostArray play containers
 * that the library didn't make. Tests share no objects, so they can run in any order.
 */
#include "platform/core/containers.h"

#include <vexa/dataset.h>
#include <vexa/geometry.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/metadata_set.h"
#include "platform/core/test_persisted.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vexa {

// Calls the interface as hosts in other languages do, with a pointer that may be null.
struct IUIDByPointer : IUnknown {
    // Calls go through the vtable by position, so these two methods have to stay in the order in
    // which IUID has them.
    virtual HRESULT get_Value(Guid* value) = 0;
    virtual HRESULT put_Value(const Guid* value) = 0;
};

namespace {

// A change here reaches the tests that rely on details: "Scale" has to be the second property set,
// the null the second element of "Objects", and "Inner" has to hold a "Depth" of UINT64_MAX.
Ref<IPropertySet> sample() {
    const Ref<IPropertySet> inner = newPropertySet();
    setProperty(inner.get(), "Depth", UINT64_MAX);
    const Ref<IArray> objects = newArray();
    objects->Add(newDoubleArray(std::vector{0.1, 1e300}).get());
    objects->Add(nullptr);
    SafeArray mixed(SafeArrayCreateVector(VT_VARIANT, 0, 2));
    // `detach` hands the value over to the array, which frees it along with its other elements. A
    // plain copy of the VARIANT would be freed twice.
    static_cast<VARIANT*>(mixed.get()->data)[0] = Variant("one").detach();
    static_cast<VARIANT*>(mixed.get()->data)[1] = Variant(std::vector<float>{0.5f}).detach();

    const auto places = create<IGeometryArray>(classes::GeometryArray);  // a list in JSON, without its type
    places->Add(create<IGeometry>(classes::Point).get());

    const Ref<IPropertySet> set = newPropertySet();
    setProperty(set.get(), "Name", "caf\xC3\xA9");
    setProperty(set.get(), "Scale", 0.1);
    setProperty(set.get(), "Flag", true);
    // "Nothing" is a property that exists with an empty value, "Null" one that holds an object
    // pointer without an object. Neither may be mistaken for a missing property.
    setProperty(set.get(), "Nothing", Variant());
    setProperty(set.get(), "Null", Ref<IUnknown>());
    setProperty(set.get(), "Texts", Variant(std::vector<int16_t>{-1, 2}));
    setProperty(set.get(), "Large", Variant(std::vector{UINT64_MAX, uint64_t{1}}));
    setProperty(set.get(), "Inner", inner);
    setProperty(set.get(), "Objects", objects);
    setProperty(set.get(), "Mixed", Variant(std::move(mixed)));
    setProperty(set.get(), "Places", places);
    return set;
}

// Names are found whatever their case: "name" and "SCALE" reach "Name" and "Scale".
TEST(PropertySet, KeepsAllThatItHolds) {
    const Ref<IPropertySet> set = sample();
    EXPECT_EQ(property(set.get(), "name").text(), "caf\xC3\xA9");
    EXPECT_EQ(property<double>(set.get(), "SCALE", 0), 0.1);
    EXPECT_EQ(property<int32_t>(set.get(), "Missing", 7), 7);
    EXPECT_TRUE(findProperty(set.get(), "Nothing"));
    EXPECT_FALSE(findProperty(set.get(), "Missing"));
    VARIANT value;
    // `value` starts uninitialized, so the next check shows that a failed call still writes an
    // empty VARIANT that callers can clear.
    EXPECT_EQ(set->GetProperty(Bstr("Missing"), &value), E_FAIL);
    EXPECT_EQ(value.vt, VT_EMPTY);
    checkPersisted(set, false);
    check(property(set.get(), "Objects").object<IArray>()->Remove(1));  // the null element, which texts leave out
    checkPersisted(set);
}

// Uses enough properties that a lookup structure, if there is one, has to stay right while
// properties go. Names are written as "Name5", read as "NAME5" and removed as "name5", which also
// covers case.
TEST(PropertySet, FindsAllOfMany) {
    const Ref<IPropertySet> set = newPropertySet();
    const auto expectAll = [](const Ref<IPropertySet>& of, int32_t from) {
        for (int32_t i = 0; i < 120; ++i)
            EXPECT_EQ(property<int32_t>(of.get(), "NAME" + std::to_string(i), -1), i < from ? -1 : i);
    };
    for (int32_t i = 0; i < 120; ++i) setProperty(set.get(), "Name" + std::to_string(i), Variant(i));
    expectAll(set, 0);
    checkPersisted(set);
    expectAll(copyOf(set), 0);
    // Each round removes the first name left and overwrites one further on. If positions were
    // stale after a removal, "name70" would change a neighbour or be added twice. In the round
    // with i = 0, NAME0 has to give -1 and NAME1 to NAME119 their own numbers.
    for (int32_t i = 0; i < 20; ++i) {
        check(set.query<IPropertySet2>()->RemoveProperty(Bstr("name" + std::to_string(i))));
        setProperty(set.get(), "name70", Variant(70));
        expectAll(set, i + 1);
    }
}

TEST(PropertySet, ComparesByContentAndCopiesDeeply) {
    const Ref<IPropertySet> one = sample();
    Ref<IClone> cloned;
    ASSERT_EQ(one.query<IClone>()->Clone(cloned.out()), S_OK);
    const auto two = cloned.query<IPropertySet2>();
    VARIANT_BOOL equal = VARIANT_FALSE;
    two->IsEqual(one.get(), &equal);
    EXPECT_TRUE(equal);
    // Changes the set inside the copy. A shallow copy would share "Inner" with the original, whose
    // depth would then become 1 too.
    setProperty(property(two.get(), "Inner").object<IPropertySet>().get(), "Depth", 1);
    EXPECT_EQ(property(property(one.get(), "Inner").object<IPropertySet>().get(), "Depth").as<uint64_t>(), UINT64_MAX);
    two->IsEqual(one.get(), &equal);
    EXPECT_FALSE(equal);
    EXPECT_EQ(two->RemoveProperty(Bstr("inner")), S_OK);
    // S_FALSE is a success code: removing what isn't there is no error, but the caller can tell.
    EXPECT_EQ(two->RemoveProperty(Bstr("inner")), S_FALSE);
}

// NaN differs from itself under ==, so a comparison of plain numbers would call a set with such a
// value unequal to its own copy. The array of objects has to be compared by what the objects hold.
TEST(PropertySet, EqualsItsCopyWhateverItHolds) {
    const Ref<IPropertySet> one = newPropertySet();
    setProperty(one.get(), "NoData", std::numeric_limits<double>::quiet_NaN());
    SafeArray objects(SafeArrayCreateVector(VT_UNKNOWN, 0, 1));
    static_cast<IUnknown**>(objects.get()->data)[0] = newDoubleArray(std::vector{0.5}).detach();
    setProperty(one.get(), "Objects", Variant(std::move(objects)));
    Ref<IClone> copy;
    ASSERT_EQ(one.query<IClone>()->Clone(copy.out()), S_OK);
    VARIANT_BOOL equal = VARIANT_FALSE;
    one.query<IPropertySet2>()->IsEqual(copy.query<IPropertySet>().get(), &equal);
    EXPECT_TRUE(equal);
}

// Walking down such a set would never end, so cloning and comparing have to give an error instead
// of exhausting the stack. `equal` starts as true to show that the failed comparison resets it.
TEST(PropertySet, ThatHoldsItselfIsNoTrap) {
    const Ref<IPropertySet> one = newPropertySet(), two = newPropertySet();
    for (const auto& set : {one, two}) setProperty(set.get(), "Self", set);
    Ref<IClone> copy;
    EXPECT_EQ(one.query<IClone>()->Clone(copy.out()), E_FAIL);
    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(one.query<IPropertySet2>()->IsEqual(two.get(), &equal), E_FAIL);
    EXPECT_FALSE(equal);
    // A set that holds a reference to itself is never released. Emptying the property breaks the
    // cycle so that both sets are freed.
    for (const auto& set : {one, two}) setProperty(set.get(), "Self", Variant());
}

TEST(PropertySet, IsNotReadFromEndlessText) {
    std::string text =
        "<PropertySet xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
        "xsi:type=\"PropertySet\"><Properties><Value>";
    for (int i = 0; i < 200000; ++i) text += "<Kind>12</Kind><Items>";
    // Each opened element is closed again, so the failure expected below isn't owed to a missing
    // end tag but to the 200000 levels of nesting.
    for (int i = 0; i < 200000; ++i) text += "</Items>";
    EXPECT_THROW(fromXml(text + "</Value></Properties></PropertySet>"), Failure);
}

// The larger number is 2^64 - 1, which neither a signed 64-bit integer nor a double can hold
// exactly; the other is the least signed one. Both have to come back with every digit. An array as
// the outermost value is refused, since the object needs names.
TEST(JSONObject, GivesLargeNumbersAsTheyAre) {
    const auto object = create<IJSONObject>(classes::JSONObject);
    ASSERT_EQ(object->ParseString(Bstr(R"({"all":18446744073709551615,"most":-9223372036854775808})")), S_OK);
    Variant all, most;
    object->GetValue(Bstr("all"), all.out(), nullptr);
    object->GetValue(Bstr("most"), most.out(), nullptr);
    EXPECT_TRUE(all == Variant(UINT64_MAX));
    EXPECT_TRUE(most == Variant(INT64_MIN));
    EXPECT_EQ(object->ParseString(Bstr("[1]")), E_FAIL);
}

TEST(PropertySet, GivesAndTakesAllAtOnce) {
    Variant names, values;
    const Ref<IPropertySet> one = sample(), two = newPropertySet();
    ASSERT_EQ(one->GetAllProperties(names.out(), values.out()), S_OK);
    // Properties come in the order in which they were set, so index 1 is the second one of
    // `sample`.
    EXPECT_EQ(elementOf(names.get(), 1).text(), "Scale");
    ASSERT_EQ(two->SetProperties(names.get(), values.get()), S_OK);
    EXPECT_EQ(recordOf(one.get()), recordOf(two.get()));
    // Names and values have to be two arrays; a single number in place of the values is refused.
    EXPECT_EQ(two->SetProperties(names.get(), Variant(1).get()), E_INVALIDARG);
}

// A host may bring containers of its own.
class HostSet final : public Object<HostSet, IPropertySet> {
    HRESULT get_Count(int32_t* count) override { return give(count, 1); }
    // Answers a missing name just as the library's own set does, with an empty value and E_FAIL.
    // `findProperty` has to turn that into "no property" and not into an exception.
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        *value = bstrToUtf8(name) == "Size" ? Variant(7).detach() : VARIANT();
        return value->vt == VT_EMPTY ? E_FAIL : S_OK;
    }
    // The methods left out show what the library may ask of a foreign set: reading and comparing
    // have to manage with the count and single lookups.
    HRESULT GetAllProperties(VARIANT*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT SetProperty(BSTR, VARIANT) override { return E_NOTIMPL; }
    HRESULT SetProperties(VARIANT, VARIANT) override { return E_NOTIMPL; }
};
class HostArray final : public Object<HostArray, IDoubleArray> {
    HRESULT get_Count(int32_t* count) override { return give(count, 2); }
    HRESULT get_Element(int32_t index, double* value) override { return give(value, index + 0.5); }
    HRESULT put_Element(int32_t, double) override { return E_NOTIMPL; }
    HRESULT Add(double) override { return E_NOTIMPL; }
    HRESULT Insert(int32_t, double) override { return E_NOTIMPL; }
    HRESULT Remove(int32_t) override { return E_NOTIMPL; }
    HRESULT RemoveAll() override { return E_NOTIMPL; }
};
TEST(Containers, OfHostsServeToo) {
    const auto set = make<HostSet>();
    EXPECT_EQ(property<int32_t>(set.get(), "Size", 0), 7);
    EXPECT_FALSE(findProperty(set.get(), "Missing"));
    EXPECT_EQ(valuesOf(make<HostArray>().get()), (std::vector{0.5, 1.5}));
    const Ref<IPropertySet> same = newPropertySet();
    setProperty(same.get(), "Size", 7);
    VARIANT_BOOL equal = VARIANT_FALSE;
    // The library's set is the one asked, because HostSet doesn't offer IPropertySet2. One
    // property on each side, with the value 7, makes them equal.
    same.query<IPropertySet2>()->IsEqual(set.get(), &equal);
    EXPECT_TRUE(equal);
}

TEST(Arrays, AnswerByIndexAndPersist) {
    const Ref<IStringArray> texts = newStringArray(std::vector<std::string>{"a", "c"});
    EXPECT_EQ(texts->Insert(1, Bstr("b")), S_OK);
    // With three elements by now, index 4 lies beyond the end and is refused without changing the
    // array, as the values read below confirm.
    EXPECT_EQ(texts->Insert(4, Bstr("x")), E_INVALIDARG);
    EXPECT_EQ(texts->Remove(-1), E_INVALIDARG);
    EXPECT_EQ(valuesOf(texts.get()), (std::vector<std::string>{"a", "b", "c"}));
    Bstr text;
    EXPECT_EQ(texts->get_Element(3, text.out()), E_INVALIDARG);
    checkPersisted(texts);
    checkPersisted(newLongArray(std::vector{1, -2}));
    checkPersisted(create<IVariantArray>(classes::VariantArray));
    // The cast selects the overload; a bare nullptr would fit all three.
    EXPECT_EQ(valuesOf(static_cast<IDoubleArray*>(nullptr)).size(), 0u);
}

TEST(Containers, AreEmptyAfterReadingAnEmptyOne) {
    const Ref<IPropertySet> set = sample();
    const Ref<IArray> array = newArray();
    array->Add(set.get());
    // Writes the empty container as JSON and reads that into a filled one. Reading has to replace
    // the old contents, even when the text has no elements that would overwrite them.
    const auto read = [](const Ref<IUnknown>& into, const Ref<IUnknown>& empty) {
        const Ref<IJSONObject> json = newJsonObject(parseJson(toJson(empty.get())));
        return into.query<IJSONObjectSerialize>()->DeserializeJSONObject(nullptr, json.get());
    };
    // Starting at -1 tells a count of zero from one that was never written.
    int32_t properties = -1, objects = -1;
    EXPECT_EQ(read(array, newArray()), S_OK);
    EXPECT_EQ(read(set, newPropertySet()), S_OK);
    array->get_Count(&objects);
    set->get_Count(&properties);
    EXPECT_EQ(std::pair(objects, properties), std::pair(0, 0));
}

TEST(Containers, RefuseNull) {
    const auto metadata = create<IPersistStream>(classes::MetadataPropertySet);
    EXPECT_EQ(metadata->Load(nullptr), E_POINTER);
    EXPECT_EQ(metadata->Save(nullptr, 0), E_POINTER);
    const Ref<IUID> uid = newUID(classes::UID);
    // A cast and not a query, as the same object is to be called with other parameter types. It
    // adds no reference, so `uid` has to outlive this pointer.
    auto* byPointer = reinterpret_cast<IUIDByPointer*>(uid.get());
    EXPECT_EQ(byPointer->put_Value(nullptr), E_POINTER);
    EXPECT_EQ(byPointer->put_Value(&classes::Array), S_OK);
    Guid id;
    EXPECT_EQ(uid->get_Value(&id), S_OK);
    EXPECT_EQ(id, classes::Array);
}

TEST(Metadata, KeepsWhatItsAuthorsWroteAroundIt) {
    const std::string before = "<?xml-stylesheet href=\"fgdc.xsl\"?>", remark = "<!-- licence: ask us -->";
    // The byte F6 is "ö" only in the declared encoding. Read as UTF-8 it would be invalid, so the
    // check below proves that the declaration is followed.
    const auto metadata = metadataFrom("<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?>" + before + "<metadata>" +
                                       remark + "<place><!--near--> K\xF6ln</place></metadata>");
    EXPECT_EQ(property(metadata.get(), "place").text(), " K\u00F6ln");
    setProperty(metadata.get(), "place", "Bonn");
    const std::string after = documentOf(metadata.get());
    for (const std::string& part : {before, remark, std::string("Bonn")})
        EXPECT_NE(after.find(part), after.npos) << after;
    // The old encoding mustn't be declared any more, and "ln", the end of the replaced name, shows
    // that none of the old text stayed behind.
    for (const char* part : {"8859", "ln"}) EXPECT_EQ(after.find(part), after.npos) << after;
    EXPECT_EQ(documentOf(metadata.get(), true).find("fgdc"), after.npos)
        << "it wouldn't be XML inside of another document";
}

// Both arrays hold host objects with the same numbers, yet the comparison succeeds with the answer
// false: content that can't be stored can't be shown to be equal.
TEST(Arrays, WithWhatCantBeStoredEqualNothing) {
    const Ref<IArray> one = newArray(), two = newArray();
    for (const auto& array : {one, two}) array->Add(make<HostArray>()->innerObject());
    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(one.query<IClone>()->IsEqual(two.query<IClone>().get(), &equal), S_OK);
    EXPECT_FALSE(equal);
}

}  // namespace
}  // namespace vexa

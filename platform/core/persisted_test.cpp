// Tests with three typical persisted classes: a transform with a shared base and fields added in later versions, a
// filter, and an object that holds others.
#include "platform/core/persisted.h"

#include "platform/core/test_persisted.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <cmath>
#include <limits>

namespace vexa {
namespace {

// The interface by which Holder refers to its objects; of the classes here, Transform answers it.
struct IProbe : IUnknown {
    static constexpr Guid iid{"00000000-0000-0000-0000-000000000011"};
    virtual HRESULT get_Name(BSTR* out) = 0;
};

// The part of Transform's state that comes from a base. Infinity as the default makes each form
// carry a number that isn't finite.
struct BasicState {
    std::string name;
    double minimum = -std::numeric_limits<double>::infinity();
    void fields(auto& a) {
        // The order of these calls is the order in the stream. Before version 3 the name isn't
        // stored, and a loaded object keeps the empty default.
        a("Name", name, {.since = 3});
        a("MinimumZ", minimum);
    }
};

class Transform final : public Object<Transform, IProbe, PersistedInText<Transform>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000C1"};
    static constexpr auto className = "Transform";
    // One entry for each document version from 0 on, the last one holding for all later documents:
    // document 4 stores version 2, document 330 version 3. With -1 the object can't be stored.
    static constexpr Versions versions{-1, -1, 1, 1, 2, 3};
    using VersionWord = int32_t;

    enum class Kind : int32_t { plain, curved };
    struct State : BasicState {
        // NaN doesn't equal itself, so a comparison value by value would call a copy different;
        // IsEqual compares the stored bytes instead.
        std::array<double, 3> centre{1, 2.5, std::numeric_limits<double>::quiet_NaN()};
        std::vector<double> terms;
        std::vector<int32_t> bands;
        Kind kind = Kind::curved;
        bool exact = true;
        void fields(auto& a) {
            // The base's fields must come first, as their place in the stream depends on it.
            BasicState::fields(a);
            a("Centre", centre);
            a("Terms", terms);
            a("Bands", bands, {.since = 2});
            a("Kind", kind);
            a("Exact", as<int16_t>(exact));
        }
        // Runs on the fresh state after reading, before it replaces the old one. An enum read from
        // a number can hold values without a name, such as 7.
        void check() const {
            if (kind != Kind::plain && kind != Kind::curved) fail(E_FAIL, "no such kind");
        }
    };
    State state;
    HRESULT get_Name(BSTR* out) override { return give(out, state.name); }
};
REGISTER_CLASS(Transform);

// Covers objects within objects: one that is set, one that stays null, one that is shared, a list
// of them, and a list of plain structs with fields of their own.
class Holder final : public Object<Holder, PersistedInText<Holder>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000C2"};
    static constexpr auto className = "Holder";
    static constexpr Versions versions = Versions::from(4);
    struct Entry {
        std::string title;
        float weight = 0;
        void fields(auto& a) {
            a("Title", title);
            a("Weight", weight);
        }
    };
    struct State {
        Ref<IProbe> first, none;
        Ref<IProbe> common;
        std::vector<Ref<IProbe>> more;
        std::vector<Entry> entries;
        void fields(auto& a) {
            a("First", first);
            a("None", none);
            // Clone and Assign leave a shared field pointing to the same object, whereas the other
            // references get copies.
            a("Common", common, {.shared = true});
            a("More", more);
            a("Entries", entries);
        }
    };
    State state;
    // With this member IsDirty gives a real answer: Load, and Save with clearDirty, reset it,
    // while Assign sets it. Transform and Camera lack it and always count as changed.
    bool changed = false;
};
REGISTER_CLASS(Holder);

// Uses all features of field lists: stored forms that begin and end with a version, one of them without a version word;
// lists whose length is stored elsewhere; fields that depend on a flag; differences between forms; options of the
// caller.
class Camera final : public Object<Camera, PersistedInText<Camera>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000C3"};
    static constexpr auto className = "Camera";
    // Pairs of a document version and the stored version that begins there: document 204 stores
    // version 1, 205 version 2 and 360 version 3. From 361 on, Save fails.
    static constexpr Versions versions = Versions::since({{0, 1}, {205, 2}, {321, 3}, {361, Versions::none}});
    // Texts go their own way: version 3 from document 203 on, without an end.
    static constexpr Versions textVersions = Versions::from(203, 3);
    using VersionWord = void;
    struct State {
        std::vector<WKSPoint> image, ground;
        std::vector<double> errors;
        std::vector<std::string> names;
        std::array<float, 5> few{};
        double scale = 1;
        Ref<IPersistStream> inner;
        void fields(auto& a) {
            // A local copy, so a number read from the stream is dropped again. Only streams of
            // version 1 hold it.
            int32_t document = a.document;
            a("Document", document, {.until = 1, .forms = inStream});
            // When writing, the counts come from the lists. When reading, the fresh lists are
            // empty and the three calls below replace these values, so they must stay ahead of the
            // lists that use them.
            auto count = static_cast<int32_t>(image.size());
            auto nameCount = static_cast<int16_t>(names.size());
            bool fitted = !errors.empty();
            a("Count", count, {.forms = inStream});
            a("NameCount", nameCount, {.forms = inStream});
            a("Fitted", as<int32_t>(fitted), {.forms = inStream});
            // The option only leaves points out of what is written; reading goes through both
            // fields regardless.
            if (a.reading || !a.option("NoPoints")) {
                a("Image", counted(image, count));
                a("Ground", counted(ground, count));
            }
            // A stream holds errors only if the flag said so, three for each point. The product is
            // taken in 64 bits because a count near INT32_MAX would overflow 32.
            if (fitted || a.text) a("Errors", counted(errors, int64_t{count} * 3));
            a("Names", counted(names, nameCount));
            a("Few", few, {.until = 2, .forms = inStream | inJson});
            // The JSON name differs from the one in XML. A stream of version 1 lacks the field,
            // and scale stays 1.
            a(a.json ? "scale" : "Factor", scale, {.since = 2});
            a("Inner", inner, {.since = 3});
        }
        // Refuses image points without a partner on the ground before the state that was read
        // reaches the object.
        void check() const {
            if (image.size() != ground.size()) fail(E_FAIL, "points without their like");
        }
    };
    State state;
};
REGISTER_CLASS(Camera);

Ref<Transform> sample(const char* name) {
    Ref<Transform> made = make<Transform>();
    made->state.name = name;
    // Values that a text form easily spoils: 0.1 has no exact binary form, and -0.0 equals 0.0 but
    // differs in its bytes.
    made->state.terms = {0.1, 1e300, -0.0};
    made->state.bands = {3, 2, 1};
    return made;
}

TEST(Persisted, SurvivesEveryForm) {
    // The name has characters that XML and JSON must escape, a letter beyond ASCII and a line end;
    // an XML parser would turn a bare "\r\n" into "\n".
    checkPersisted(Ref<IProbe>(sample("a <name> & \"more\" \xC3\xA9\r\n ")));

    const Ref<Holder> holder = make<Holder>();
    holder->state.first = sample("first");
    holder->state.common = sample("common");
    holder->state.more = {sample("x"), sample("y")};
    holder->state.entries = {{"one", 1.5f}, {"two", 2}};
    checkPersisted(Ref<IPersistStream>(holder));

    Ref<IClone> copy;
    ASSERT_EQ(holder->Clone(copy.out()), S_OK);
    const auto& state = implementation<Holder>(copy.get())->state;
    // The shared object is the same in both holders; the others must be new objects, or a change
    // to the copy would reach the original.
    EXPECT_EQ(state.common, holder->state.common);
    EXPECT_NE(state.first, holder->state.first);
    EXPECT_NE(state.more[1], holder->state.more[1]);
}

TEST(Persisted, FollowsTheVersionOfTheDocument) {
    const Ref<Transform> transform = sample("kept");
    struct {
        vexaQuorinVersion document;
        int version;
        const char* name;
        size_t bands;
    } cases[] = {{0, -1, "", 0}, {1, -1, "", 0}, {2, 1, "", 0}, {4, 2, "", 3}, {5, 3, "kept", 3}, {330, 3, "kept", 3}};
    // Document 4 has the bands but not yet the name, which shows that each field follows its own
    // first version.
    for (const auto& [document, version, name, bands] : cases) {
        VARIANT_BOOL supported = VARIANT_TRUE;
        transform->IsSupportedAtVersion(document, &supported);
        // Transform has no textVersions, so streams and texts are supported at the same documents.
        EXPECT_EQ(supported != 0, version > 0) << document;
        const Ref<IBlobStream> memory = newMemoryStream(document);
        uint64_t size = 0;
        if (version < 0) {
            // The version is checked before the first byte is put, so a refused Save leaves the
            // stream empty.
            EXPECT_EQ(transform->Save(memory.get(), 0), E_FAIL);
            memory->GetSize(&size);
            EXPECT_EQ(size, 0u) << "nothing may be written";
            continue;
        }
        ASSERT_EQ(transform->Save(memory.get(), 0), S_OK);
        // Saving leaves the position at the end, and loading reads from the current one.
        memory->Seek(0, IStream::FromStart, nullptr);
        const Ref<Transform> loaded = make<Transform>();
        ASSERT_EQ(loaded->Load(memory.get()), S_OK);
        EXPECT_EQ(loaded->state.name, name);
        EXPECT_EQ(loaded->state.bands.size(), bands);
    }
}

// Two points call for six errors. The scale differs from its default of 1, so a loaded camera
// shows whether it was stored.
Ref<Camera> camera() {
    Ref<Camera> made = make<Camera>();
    made->state.image = {{1, 2}, {3, 4}};
    made->state.ground = {{10, 20}, {30, 40.5}};
    made->state.errors = {1, 2, 3, 4, 5, 6};
    made->state.names = {"a", "b", "c"};
    made->state.scale = 2;
    return made;
}

TEST(Persisted, TakesAwkwardForms) {
    const Ref<Camera> outer = camera();
    outer->state.inner = camera();
    checkPersisted(Ref<IPersistStream>(outer));
    // Without errors the flag is false, and the stream must leave the list out on both ways.
    outer->state.errors.clear();
    checkPersisted(Ref<IPersistStream>(outer));
    // Two points announce six errors, but the list has one.
    outer->state.errors = {1};
    EXPECT_EQ(outer->Save(newMemoryStream().get(), 0), E_FAIL) << "not as many as announced";
    outer->state.errors.clear();

    struct {
        vexaQuorinVersion document;
        uint64_t bytes;
        double scale;
    } cases[] = {{204, 4 + 10 + 64 + 18 + 20, 1}, {205, 10 + 64 + 18 + 20 + 8, 2}, {360, 10 + 64 + 18 + 8 + 20, 2}};
    outer->state.inner = nullptr;
    for (const auto& [document, bytes, scale] : cases) {
        const Ref<IBlobStream> memory = newMemoryStream(document);
        uint64_t size = 0;
        ASSERT_EQ(outer->Save(memory.get(), 0), S_OK);
        check(memory->GetSize(&size));
        EXPECT_EQ(size, bytes) << document;
        check(memory->Seek(0, IStream::FromStart, nullptr));
        const Ref<Camera> loaded = make<Camera>();
        ASSERT_EQ(loaded->Load(memory.get()), S_OK);
        // The last coordinate of the points comes out right only if everything before it was read
        // with the right width.
        EXPECT_EQ(loaded->state.ground[1].y, 40.5);
        EXPECT_EQ(loaded->state.names, outer->state.names);
        EXPECT_EQ(loaded->state.scale, scale);
    }
    EXPECT_EQ(outer->Save(newMemoryStream(361).get(), 0), E_FAIL) << "streams ended there";
    EXPECT_NE(toXml(Ref<IPersistStream>(outer).get(), 361).find("<Factor>2</Factor>"), std::string::npos)
        << "texts didn't";
    EXPECT_THROW(toXml(Ref<IPersistStream>(outer).get(), 202), Failure);

    const Ref<IBlobStream> hostile = newMemoryStream();
    StreamWriter out(hostile.get());
    // One huge number and then the end of the stream. Loading must fail, and the two points from
    // before stay, since reading goes into a fresh state.
    out.put(INT32_MAX);
    check(hostile->Seek(0, IStream::FromStart, nullptr));
    EXPECT_EQ(outer->Load(hostile.get()), E_FAIL);
    EXPECT_EQ(outer->state.image.size(), 2u);
}

TEST(Persisted, HandsOptionsToAllObjects) {
    const Ref<Camera> outer = camera();
    outer->state.inner = camera();
    const auto count = [](const std::string& text, std::string_view word) {
        size_t found = 0;
        for (size_t at = text.find(word); at != std::string::npos; at = text.find(word, at + 1)) ++found;
        return found;
    };
    const Ref<IPersistStream> object = outer;
    const Ref<IPropertySet> options = newPropertySet();
    // One "ground" from the outer camera and one from the inner; the option has to reach both to
    // bring the count to 0.
    EXPECT_EQ(count(toJson(object.get(), options.get()), "\"ground\""), 2u);
    setProperty(options.get(), "NoPoints", true);
    EXPECT_EQ(count(toJson(object.get(), options.get()), "\"ground\""), 0u);

    // The converter takes its options through a property, another way by which they must arrive.
    const auto converter = create<IObjectJSONConverter>(classes::JSONObjectConverter);
    check(converter->putref_Options(options.get()));
    Ref<IJSONObject> json;
    check(converter->ToJSONObject(object.get(), json.out()));
    EXPECT_EQ(count(jsonOf(json.get()).dump(), "\"ground\""), 0u);
}

TEST(Persisted, KeepsItsStateWhenReadingFails) {
    const Ref<Transform> transform = sample("whole");
    const Ref<IBlobStream> memory = newMemoryStream();
    StreamWriter out(memory.get());
    // A valid version and a name, then the stream ends where MinimumZ should follow. "half" has
    // been read by then but must not show in the object.
    out.put(int32_t{3});
    out.text("half");
    memory->Seek(0, IStream::FromStart, nullptr);
    EXPECT_EQ(transform->Load(memory.get()), E_FAIL);
    EXPECT_EQ(transform->state.name, "whole");
    EXPECT_EQ(transform->Load(nullptr), E_POINTER);

    const Ref<IUnknown> fromText = fromJson(R"({"type":"Transform","name":"n","kind":1})");
    EXPECT_EQ(implementation<Transform>(fromText.get())->state.name, "n");
    // 7 fits the type and is refused by State::check; 1e300 fits no 32-bit integer at all.
    EXPECT_THROW(fromJson(R"({"type":"Transform","kind":7})"), Failure);
    EXPECT_THROW(fromJson(R"({"type":"Transform","kind":1e300})"), Failure);
    // 4294967297 is 2^32 + 1 and would become 1 if cut to 32 bits.
    EXPECT_THROW(fromJson(R"({"type":"Transform","bands":[1,4294967297]})"), Failure)
        << "no other number than the text says";
    EXPECT_THROW(fromJson(R"({"type":"Unheard"})"), Failure);
    EXPECT_THROW(fromXml("<a"), Failure);
    // A parser that calls itself for each bracket could run out of stack at this depth, so the
    // text must be refused by an exception.
    std::string deep(100000, '[');
    EXPECT_ANY_THROW(parseJson(deep));
    // 1e999 lies beyond the range of a double, which ends near 1.8e308.
    EXPECT_THROW(parseJson("[1e999]"), Failure);
    // The text begins with a quote and a backslash, both escaped by dump. Whoever counts brackets
    // must follow these escapes, or takes the string to have ended and the rest for nesting.
    const std::string brackets = Json("\"\\" + deep).dump();
    EXPECT_EQ(parseJson(brackets).dump(), brackets) << "brackets in a text don't nest";
}

TEST(Persisted, CutsNoCount) {
    const Ref<IBlobStream> memory = newMemoryStream();
    StreamWriter out(memory.get());
    EXPECT_THROW(out.count(size_t{1} << 31), Failure);
    // Cut to 32 bits, 2^32 is 0.
    EXPECT_THROW(out.count(size_t{1} << 32), Failure) << "it would read as none";
    out.count((size_t{1} << 31) - 1);
    uint64_t size = 0;
    check(memory->GetSize(&size));
    // Only the accepted count was written; the two refused ones left no bytes.
    EXPECT_EQ(size, 4u);
}

TEST(Persisted, ComparesAndAssigns) {
    const Ref<Transform> one = sample("one"), two = sample("two");
    // Starts as true, so that the answer below can't be a value left untouched.
    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(one->IsEqual(two.get(), &equal), S_OK);
    EXPECT_EQ(equal, VARIANT_FALSE);
    EXPECT_EQ(one->Assign(two.get()), S_OK);
    one->IsEqual(two.get(), &equal);
    EXPECT_EQ(equal, VARIANT_TRUE);
    EXPECT_EQ(one->Assign(make<Holder>().get()), E_FAIL);
    EXPECT_EQ(one->Assign(nullptr), E_INVALIDARG);
    // After Assign the two are equal in content but remain two objects, and IsIdentical asks for
    // the same object.
    EXPECT_EQ(one->IsIdentical(two.get(), &equal), S_FALSE);
    EXPECT_EQ(one->IsIdentical(one.get(), &equal), S_OK);
}

TEST(Record, RefusesWhatNestsWithoutEnd) {
    Ref<Holder> outer = make<Holder>();
    const std::vector<uint8_t> record = recordOf(Ref<IPersistStream>(outer).get());
    EXPECT_TRUE(fromRecord(record));
    std::vector<uint8_t> unknown = record;
    // Changes the beginning of the record, so that it no longer names a known class.
    unknown[0] ^= 0xFF;
    EXPECT_FALSE(fromRecord(unknown));
    std::vector<uint8_t> endless;
    for (int i = 0; i < 100000; ++i) {
        // Repeats the beginning of a Holder's record. Its first field is an object again, so each
        // round is meant to open another one inside the last, 100000 deep; reading must give up
        // with null instead of exhausting the stack.
        endless.insert(endless.end(), record.begin(), record.begin() + 16);
        endless.insert(endless.end(), {0, 0, 0, 0, 1, 0});
    }
    EXPECT_FALSE(fromRecord(endless));
}

}  // namespace
}  // namespace vexa

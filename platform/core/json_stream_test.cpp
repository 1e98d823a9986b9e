/*
 * Checks the streaming JSON writer and reader through their interfaces, with blob streams in
 * memory. The writer's text is compared byte by byte with the expected one, compact and indented,
 * with refused calls in between that must leave no trace. The reader walks a long text member by
 * member and element by element, and is then held against `parseJson` on short texts, well-formed
 * and malformed.
 */
#include <vexa/json_stream.h>

#include "platform/com/activation.h"
#include "platform/core/json.h"
#include "platform/core/stream.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// The bytes are copied by their count, so the result may hold zeros and outlives the stream.
std::string textIn(const Ref<IBlobStream>& stream) {
    const uint8_t* bytes = nullptr;
    uint32_t count = 0;
    check(stream->GetBuffer(&bytes, &count));
    return {reinterpret_cast<const char*>(bytes), count};
}
// `answer` is what SetStream should return. A difference is only recorded, so the caller still
// gets a reader and its test goes on.
Ref<IJSONReader> readerOf(const std::string& text, HRESULT answer = S_OK) {
    const Ref<IBlobStream> stream = newMemoryStream();
    check(stream->SetBuffer(reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size())));
    const auto reader = create<IJSONReader>(classes::JSONReader);
    EXPECT_EQ(reader->SetStream(stream.get()), answer) << text;
    return reader;
}

TEST(JSONWriter, WritesValueByValue) {
    const auto writer = create<IJSONWriter>(classes::JSONWriter);
    EXPECT_EQ(writer->StartObject(nullptr), E_PENDING);
    // Both passes use one writer: in the second, setting a new stream has to start a new text
    // although the one before is complete.
    for (const bool indented : {false, true}) {
        const Ref<IBlobStream> stream = newMemoryStream();
        check(writer->SetStream(stream.get()));
        check(writer->put_Indented(indented ? VARIANT_TRUE : VARIANT_FALSE));
        check(writer->StartObject(nullptr));
        // This call and the next are refused. If either left a comma or a bracket behind, the
        // comparison at the end would show it.
        EXPECT_EQ(writer->WriteLong(nullptr, 1), E_INVALIDARG) << "a member needs a name";
        EXPECT_EQ(writer->EndArray(), E_INVALIDARG);
        check(writer->WriteString(Bstr("a \"b\""), Bstr("caf\xC3\xA9\n")));
        check(writer->StartArray(Bstr("list")));
        check(writer->WriteDoubleElement(0.1));
        // JSON has no number for this, so the text "nan" is expected.
        check(writer->WriteDoubleElement(NAN));
        check(writer->WriteStringElement(Bstr("\xE9")));  // not UTF-8, as some files' names
        // The object stays compact, as {"x":1}, even in the indented pass.
        check(writer->WriteObject(nullptr, newJsonObject({{"x", 1}}).get()));
        EXPECT_EQ(writer->WriteLong(Bstr("n"), 1), E_INVALIDARG) << "an element has none";
        check(writer->EndArray());
        check(writer->StartArray(Bstr("none")));
        check(writer->EndArray());
        // The text is far shorter than a block, so nothing may reach the stream before the
        // outermost object ends.
        EXPECT_EQ(textIn(stream), "");
        check(writer->EndObject());
        EXPECT_EQ(writer->StartObject(nullptr), E_INVALIDARG) << "the text is complete";
        EXPECT_EQ(
            textIn(stream),
            indented
                ? "{\n \"a \\\"b\\\"\": \"caf\xC3\xA9\\n\",\n"
                  " \"list\": [\n  0.1,\n  \"nan\",\n  \"\xEF\xBF\xBD\",\n  {\"x\":1}\n ],\n \"none\": []\n}"
                : "{\"a \\\"b\\\"\":\"caf\xC3\xA9\\n\",\"list\":[0.1,\"nan\",\"\xEF\xBF\xBD\",{\"x\":1}],\"none\":[]}");
    }
}

// The text is longer than a block, and only one element at a time is in memory.
TEST(JSONReader, ReadsElementByElement) {
    // The inner "images" must be passed over with "skipped" and not be taken for the outer list.
    // The 20000 elements make about 289,000 bytes.
    std::string text = R"({"name": "a", "skipped": {"images": [1, {}]}, "images": [)";
    for (int i = 0; i < 20000; ++i) text += (i ? ", " : "") + std::string("{\"id\": ") + std::to_string(i) + "}";
    const auto reader = readerOf(text + R"(], "end": "b"})");
    VARIANT_BOOL is = VARIANT_FALSE;
    check(reader->get_IsObjectStart(&is));
    ASSERT_TRUE(is);
    check(reader->Advance());
    EXPECT_EQ(reader->Advance(), E_INVALIDARG) << "a name comes first";
    std::string names;
    int32_t count = 0;
    for (Bstr name; check(reader->NextMember(name.out())) == S_OK;) {
        names += name.str() + " ";
        if (name.str() != "images") {
            Variant value;
            check(reader->ReadValue(value.out()));
            continue;
        }
        check(reader->get_IsArrayStart(&is));
        ASSERT_TRUE(is);
        // Steps past the opening bracket first. ReadValue then takes one element and leaves the
        // reader at the next one or at the closing bracket, so `is` is asked before each element.
        for (check(reader->Advance()); check(reader->get_IsArrayEnd(&is)) == S_OK && !is; ++count) {
            Variant element;
            int32_t id = -1;
            check(reader->ReadValue(element.out()));
            check(element.object<IJSONObject>()->GetLong(Bstr("id"), &id, nullptr));
            ASSERT_EQ(id, count);
        }
        // Steps over the closing bracket, so that NextMember can find "end".
        check(reader->Advance());
    }
    EXPECT_EQ(names, "name skipped images end ");
    EXPECT_EQ(count, 20000);
    EXPECT_EQ(reader->Advance(), E_INVALIDARG) << "nothing is left";
}

// Reading value by value gives the same values as parsing the whole text, and refuses the same texts.
TEST(JSONReader, AgreesWithWholeTexts) {
    for (const std::string text : {"[]",
                                   "{}",
                                   "[1, -2, 2.5, true, null, \"x\"]",
                                   "{\"a\": {\"b\": [[], {}]}, \"c\": \"d\"}",
                                   "\xEF\xBB\xBF[1]",
                                   "",
                                   "[",
                                   "[1,]",
                                   "[,1]",
                                   "[1 2]",
                                   "{\"a\"}",
                                   "{\"a\": }",
                                   "{\"a\": 1,}",
                                   "{1: 2}",
                                   "{\"a\": 1]",
                                   "[1}",
                                   "[1] 2",
                                   "]",
                                   "[\"\xFF\"]",
                                   "[01]"}) {
        // Both start as "refused", so a text that both ways refuse counts as agreement.
        std::string whole = "refused", parts = "refused";
        try {
            whole = parseJson(text).dump();
        } catch (const Failure&) {}
        const auto reader = create<IJSONReader>(classes::JSONReader);
        const Ref<IBlobStream> stream = newMemoryStream();
        check(stream->SetBuffer(reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size())));
        Variant value;
        // A text may be refused by either call: the test doesn't care whether the mistake shows at
        // once or only while reading.
        if (reader->SetStream(stream.get()) == S_OK && reader->ReadValue(value.out()) == S_OK) {
            const auto object = value.object<IJSONObject>();
            parts = (object ? jsonOf(object.get()) : jsonOf(value.object<IJSONArray>().get())).dump();
        }
        EXPECT_EQ(parts, whole) << text;
    }
    // 100000 open brackets must come back as an error; a reader that recursed once for each could
    // run out of stack.
    const auto deep = readerOf(std::string(100000, '['));
    Variant value;
    EXPECT_EQ(deep->ReadValue(value.out()), E_FAIL);
}

}  // namespace
}  // namespace vexa

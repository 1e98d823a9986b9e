/*
 * Wraps property sets in one another and passes them through writing and reading in each stored
 * form. The first test deepens a chain until `DepthGuard` refuses it, then tries a set that
 * contains itself. The second builds deeply nested texts by hand, so no writer can refuse them
 * first, and reads them on a small thread.
 */
#include "platform/core/depth.h"

#include "platform/core/containers.h"
#include "platform/core/json.h"
#include "platform/core/test_persisted.h"
#include "platform/core/test_thread.h"
#include "platform/core/xml.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Counts the innermost, empty set as a level: `nested(1)` is one set without properties,
// `nested(3)` wraps it twice, and `depthOf` returns 3 for that.
Ref<IPropertySet> nested(int deep) {
    Ref<IPropertySet> all = newPropertySet();
    for (int i = 1; i < deep; ++i) {
        const Ref<IPropertySet> outer = newPropertySet();
        setProperty(outer.get(), "Inside", Variant(all));
        all = outer;
    }
    return all;
}
int depthOf(Ref<IPropertySet> all) {
    int deep = 0;
    for (; all; ++deep) all = property(all.get(), "Inside").object<IPropertySet>();
    return deep;
}

const std::pair<const char*, Ref<IUnknown> (*)(IUnknown*)> forms[] = {
    {"stream", [](IUnknown* object) { return fromRecord(recordOf(object)); }},
    {"XML", [](IUnknown* object) { return fromXml(toXml(object)); }},
    {"JSON", [](IUnknown* object) { return fromJson(toJson(object)); }}};

}  // namespace

TEST(DepthGuard, WhatIsWrittenCanBeRead) {
    for (const auto& [name, again] : forms) {
        // Declared outside the `try`, so that after a refusal it still holds the depth that was
        // refused. If nothing is refused, it reaches 300 and the check below fails.
        int deep = 100;
        try {
            for (; deep < 300; ++deep)
                ASSERT_EQ(depthOf(again(nested(deep).get()).query<IPropertySet>()), deep) << name;
        } catch (const Failure& failure) {
            EXPECT_EQ(failure.text(), "The objects stand in one another too deeply.") << name;
        }
        EXPECT_LT(deep, 300) << name;
        const Ref<IPropertySet> circle = newPropertySet();
        for (const char* twice : {"A", "B"}) setProperty(circle.get(), twice, Variant(circle));
        EXPECT_THROW(again(circle.get()), Failure) << name;
        // The set holds references to itself, so it would never be freed unless these were
        // emptied.
        for (const char* twice : {"A", "B"}) setProperty(circle.get(), twice, Variant());
    }
}

// Malicious documents, nested so deeply that they would overflow the stack.
TEST(DepthGuard, RefusesWhatAThreadHasNoRoomFor) {
    // With `times` = 2 this gives start, open, open, close, close; the caller closes whatever
    // `start` opened.
    const auto deep = [](std::string start, std::string_view open, std::string_view close, int times) {
        for (int i = 0; i < times; ++i) start += open;
        for (int i = 0; i < times; ++i) start += close;
        return start;
    };
    const std::string xml =
        deep("<Object xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' xsi:type='vexa:PropertySet'>",
             "<Properties><Name>A</Name><Value><Kind>13</Kind><Object xsi:type='vexa:PropertySet'>",
             "</Object></Value></Properties>", 100000) +
        "</Object>";
    const std::string json =
        deep("", R"({"type":"PropertySet","properties":[{"name":"A","value":[{"kind":13,"object":)", "}]}]}", 180);
    onSmallThread(160, [&] {
        EXPECT_THROW(fromXml(xml), Failure);
        EXPECT_THROW(fromJson(json), Failure);
    });
}

}  // namespace vexa

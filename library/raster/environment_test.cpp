/*
 * Checks where raster settings come from and how long they last: settings of a thread before
 * environment variables, shared objects until shutdown, and scoped changes until the end of their
 * block. The tests act on state of the thread or the whole process, so the order of calls within
 * each matters.
 */
#include <vexa/environment.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/raster_core/scoped_settings.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

namespace vexa {
namespace {

TEST(RasterEnvironment, AnswersSettingsThenVariables) {
    const auto environment = create<IRasterEnvironment>(classes::RasterEnvironment);
    // 259 characters is the longest value that is still found; 260 counts as missing.
    setenv("VEXA_TEST_LONG", std::string(259, 'x').c_str(), 1);
    setenv("VEXA_TEST_TOO_LONG", std::string(260, 'x').c_str(), 1);
    setenv("VEXA_TEST_SWITCH", "on", 1);
    for (const auto& [name, value] : {std::pair{"text", Variant("yes")}, {"no", Variant("0")}, {"number", Variant(2)}})
        ASSERT_EQ(environment->SetProperty(Bstr(name), value), S_OK);

    const struct {
        const char* name;
        HRESULT asBool;
        Variant boolean;
        HRESULT asText;
        Variant text;
    } cases[] = {
        {"text", S_OK, true, S_OK, "yes"},
        {"no", S_OK, false, S_OK, "0"},
        {"number", S_OK, true, S_OK, 2},
        {"VEXA_TEST_SWITCH", S_OK, true, S_OK, "on"},
        {"VEXA_TEST_LONG", S_OK, false, S_OK, std::string(259, 'x')},
        {"VEXA_TEST_TOO_LONG", S_FALSE, {}, E_FAIL, {}},
        {"VEXA_TEST_NOTHING", S_FALSE, {}, E_FAIL, {}},
    };
    // Both getters are asked for the same name, as they differ in conversion and in the result for
    // a missing one: S_FALSE for a truth value, E_FAIL for text.
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        Variant value;
        EXPECT_EQ(environment->GetBoolProperty(Bstr(one.name), value.out()), one.asBool);
        EXPECT_EQ(value, one.boolean);
        EXPECT_EQ(environment->GetStringProperty(Bstr(one.name), value.out()), one.asText);
        EXPECT_EQ(value, one.text);
    }
    Variant value;
    // Plain GetProperty doesn't fall back to environment variables, though this one is set.
    EXPECT_EQ(environment->GetProperty(Bstr("VEXA_TEST_SWITCH"), value.out()), E_FAIL);
    // Another thread gets its own environment object, in which "text" was not set.
    std::thread([&] {
        Variant other;
        EXPECT_EQ(create<IRasterEnvironment>(classes::RasterEnvironment)->GetProperty(Bstr("text"), other.out()),
                  E_FAIL);
    }).join();
    EXPECT_EQ(environment->RemoveProperty(Bstr("text")), S_OK);
    EXPECT_EQ(environment->GetProperty(Bstr("text"), value.out()), E_FAIL);
}

// A single test, as an object that is shut down stays so for the whole process.
TEST(SharedRasterProperties, SharesObjectsUntilItIsShutDown) {
    // Compared again at the end, when the references and the lock of the first creation must have
    // been given back.
    const auto locks = thisModule.liveCount.load();
    // Taken from the class entry without creating anything, so the object is still idle and
    // Shutdown gives S_FALSE.
    Ref<IClassFactory> factory(&ClassEntry::find(classes::SharedRasterProperties)->factory());
    EXPECT_EQ(factory.query<ISharedRasterProperties>()->Shutdown(), S_FALSE);
    {
        const auto shared = create<ISharedRasterProperties>(classes::SharedRasterProperties);
        EXPECT_TRUE(sameObject(shared.get(), factory.get()));
        const Ref<IPropertySet> set = newPropertySet();
        // Starts as true to show that the call resets it even when the key is unknown.
        VARIANT_BOOL has = VARIANT_TRUE;
        EXPECT_EQ(shared->HasStatsHistogram(u"key", &has), S_FALSE);
        EXPECT_EQ(has, VARIANT_FALSE);
        ASSERT_EQ(shared->SetProperty(u"key", set.get()), S_OK);
        EXPECT_EQ(shared->HasStatsHistogram(u"key", &has), S_FALSE);
        setProperty(set.get(), "StatsHistogram", 1);
        // The objects are shared between threads, unlike the settings above. join() comes before
        // has is read.
        std::thread([&] { EXPECT_EQ(shared->HasStatsHistogram(u"key", &has), S_OK); }).join();
        EXPECT_EQ(has, VARIANT_TRUE);

        // Serves as a marker and is not dereferenced: for a key in the wrong case the pointer must
        // come back unchanged.
        auto* untouched = reinterpret_cast<IUnknown*>(&has);
        EXPECT_EQ(shared->GetProperty(u"Key", &untouched), S_FALSE);
        EXPECT_EQ(untouched, reinterpret_cast<IUnknown*>(&has));

        EXPECT_EQ(shared->Shutdown(), S_OK);
        EXPECT_EQ(shared->Shutdown(), S_OK);
        Ref<IUnknown> found;
        EXPECT_EQ(shared->GetProperty(u"key", found.out()), S_FALSE);
        void* again = nullptr;
        // After Shutdown no new reference can be had through the factory, not even to IUnknown.
        EXPECT_EQ(factory->CreateInstance(nullptr, IUnknown::iid, &again), E_NOINTERFACE);
        EXPECT_EQ(shared->SetProperty(u"late", set.get()), S_OK);  // callers that hold the object can still use it
        EXPECT_EQ(shared->GetProperty(u"late", found.out()), S_OK);
        EXPECT_TRUE(sameObject(found.get(), set.get()));
    }
    // This is the last reference, and its release after Shutdown also frees the map that holds
    // "late".
    factory = nullptr;
    EXPECT_EQ(thisModule.liveCount, locks);
}

TEST(ScopedSettings, AreAsBefore) {
    const auto environment = create<IRasterEnvironment>(classes::RasterEnvironment);
    const auto valueOf = [&](const char* name) {
        Variant value;
        return environment->GetProperty(Bstr(name), value.out()) == S_OK ? value.text() : "none";
    };
    check(environment->SetProperty(Bstr("AllowQuickOpen"), Variant("no")));
    {
        ScopedRasterEnvironmentSetting settings("AllowQuickOpen", int16_t{-1});
        settings.PutProperty("_DEM", 1);
        settings.PutProperty("_DEM", 2);
        // "-1" and "2" joined: inside the block the scoped values hold, and the second put
        // replaces the first.
        EXPECT_EQ(valueOf("AllowQuickOpen") + valueOf("_DEM"), "-12");
    }
    // "no" and "none" joined: the old value is back, and "_DEM" is gone again instead of falling
    // back to 1.
    EXPECT_EQ(valueOf("AllowQuickOpen") + valueOf("_DEM"), "nonone");

    const auto properties = create<IRasterProps>(classes::Raster);
    int32_t width = 0;
    rstPixelType type{};
    check(properties->put_Width(30));
    check(properties->put_PixelType(PT_S16));
    {
        // Remembers width and pixel type here and puts them back at the end of the block, so 7 and
        // PT_F32 don't last.
        const RasterPropertyHelper asBefore(properties.get());
        check(properties->put_Width(7));
        check(properties->put_PixelType(PT_F32));
    }
    check(properties->get_Width(&width));
    check(properties->get_PixelType(&type));
    EXPECT_EQ(width, 30);
    EXPECT_EQ(type, PT_S16);
}

}  // namespace
}  // namespace vexa

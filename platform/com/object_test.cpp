/*
 * Exercises objects, their factories, error passing, text conversion and Guids through four small
 * classes made for the purpose. A test gets an object from `make` or from the factory found by
 * clsid, walks between its interfaces with `query`, and checks results through HRESULTs and
 * GetErrorInfo. The tests share `ended`, `lastWords` and the module's live count, so object counts
 * are compared with a value taken at the start of the test rather than with zero.
 */
#include <vexa/error_code.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"

#include <gtest/gtest.h>

#include <thread>

namespace vexa {
namespace {

struct ISize : IUnknown {
    static constexpr Guid iid{"00000000-0000-0000-0000-000000000001"};
    virtual HRESULT get_Size(int32_t* out) = 0;
};
struct ISize2 : ISize {
    using Base = ISize;
    static constexpr Guid iid{"00000000-0000-0000-0000-000000000002"};
    virtual HRESULT Fail(HRESULT code) = 0;
};
struct IName : IUnknown {
    static constexpr Guid iid{"00000000-0000-0000-0000-000000000003"};
    virtual HRESULT get_Name(BSTR* out) = 0;
};
// Thing implements this interface, yet a query for it must fail because Thing::hides names it. The
// method can still be called on a Ref<Thing>.
struct IHidden : IUnknown {
    static constexpr Guid iid{"00000000-0000-0000-0000-000000000004"};
    virtual HRESULT Nothing() = 0;
};

// A shared part that works with any leading interface.
template<class Lead> struct Sized : Lead, IHidden {
    OBJECT_PART(Lead, IHidden);
    HRESULT get_Size(int32_t* out) override { return give(out, size); }
    HRESULT Nothing() override {
        // The failure doesn't leave the method: guarded returns E_ABORT and leaves the text for
        // GetErrorInfo.
        return guarded([] { fail(E_ABORT, "a part went wrong, and has a long story to tell of it"); });
    }
    int32_t size = 7;
};

// Counts runs of Thing::lastRelease. Things of other tests add to it too, so a test must zero it
// before it looks.
int ended = 0;

class Thing final : public Object<Thing, Sized<ISize2>, IName> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000AA"};
    static constexpr auto className = "Thing";
    // Decides whether a query for ISupportErrorInfo succeeds: TellsItsErrors expects it to for
    // Thing, and to fail for Lone, which doesn't set this.
    static constexpr bool raisesErrors = true;
    static bool hides(const Guid& id) { return id == IHidden::iid; }

    HRESULT Fail(HRESULT code) override {
        return guarded([&] { fail(code, "it went wrong"); });
    }
    HRESULT get_Name(BSTR* out) override { return give(out, "thing"); }

protected:
    // The AddRef and Release bring the count down to its end a second time. If that counted as
    // another last release, this method would call itself without end; the first test expects
    // `ended` to be exactly 1.
    void lastRelease() override {
        AddRef();  // references taken while the object dies must not destroy it again
        Release();
        ++ended;
    }
};
REGISTER_CLASS(Thing);

class Lone final : public Object<Lone, ISize> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000BB"};
    static constexpr auto className = "Lone";
    static constexpr bool perThread = true;
    // Gives the size from before the increment, so a fresh object answers 0 and then 1.
    // KeepsOneObjectAThread tells a reused object from a new one by this.
    HRESULT get_Size(int32_t* out) override { return give(out, size++); }
    int32_t size = 0;
};
REGISTER_CLASS(Lone);

// Written by ~Last on another thread; reading it is in order only after that thread was joined.
HRESULT lastWords = S_OK;

class Last final : public Object<Last, ISize> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000000CC"};
    static constexpr auto className = "Last";
    static constexpr bool perThread = true;
    // Runs while the thread ends, when its factory's reference goes. Making a Thing and failing
    // here needs the thread's error text to be still alive.
    ~Last() override { lastWords = make<Thing>()->Nothing(); }
    HRESULT get_Size(int32_t* out) override { return give(out, 1); }
};
REGISTER_CLASS(Last);

class Outer final : public Object<Outer, IName> {
public:
    HRESULT get_Name(BSTR* out) override { return give(out, "outer"); }
    Ref<IUnknown> innerThing;

protected:
    // The outer object's own interfaces come first, so IUnknown and IName stay its own and
    // identity is kept. Other ids go to the inner object.
    void* answer(const Guid& id) override {
        if (void* own = Object::answer(id)) return own;
        void* found = nullptr;
        // QueryInterface adds a reference, which is given back at once since this method hands out
        // a bare pointer. Otherwise each forwarded query would leave one too many, and the count
        // of 2 in LivesInsideAnother would be wrong.
        if (innerThing && succeeded(innerThing->QueryInterface(id, &found))) static_cast<IUnknown*>(found)->Release();
        return found;
    }
};

TEST(Object, AnswersItsInterfacesAndKeepsItsIdentity) {
    const auto before = thisModule.liveCount.load();
    ended = 0;
    {
        const Ref<Thing> thing = make<Thing>();
        const auto size = Ref<IName>(thing).query<ISize>();
        ASSERT_TRUE(size);
        EXPECT_TRUE(size.query<ISize2>());
        EXPECT_FALSE(size.query<IHidden>());
        EXPECT_FALSE(size.query<IClassFactory>());
        // The two pointers come from different bases of Thing and so differ as addresses; identity
        // has to be compared instead.
        EXPECT_TRUE(sameObject(size.get(), Ref<IName>(thing).get()));
        Guid id;
        EXPECT_EQ(size.query<IClassID>()->get_ClassID(&id), S_OK);
        EXPECT_EQ(id, Thing::clsid);
        int32_t value = 0;
        EXPECT_EQ(size->get_Size(&value), S_OK);
        EXPECT_EQ(value, 7);
        EXPECT_EQ(size->get_Size(nullptr), E_POINTER);
        // Queries add references, not objects, so one Thing counts once however many interfaces
        // are held.
        EXPECT_EQ(thisModule.liveCount, before + 1);
    }
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(thisModule.liveCount, before);
}

TEST(Object, TellsItsErrors) {
    const Ref<Thing> thing = make<Thing>();
    EXPECT_EQ(thing->Fail(E_ABORT), E_ABORT);
    Ref<IErrorInfo> info;
    // Reading the error also takes it away: the same call further down gives S_FALSE.
    ASSERT_EQ(GetErrorInfo(0, info.out()), S_OK);
    Bstr text, source, help;
    Guid from;
    info->GetDescription(text.out());
    info->GetSource(source.out());
    info->GetHelpFile(help.out());
    info->GetGUID(&from);
    EXPECT_EQ(text.str(), "it went wrong");
    EXPECT_EQ(source.str(), "\"vexaDataSourcesRaster.Thing\"");
    EXPECT_EQ(help.str(), "\"raster.hlp\"");
    // The Guid names an interface, not the class: here the one that declares Fail.
    EXPECT_EQ(from, ISize2::iid);
    HRESULT code = S_OK;
    EXPECT_EQ(info.query<IErrorCode>()->get_Code(&code), S_OK);
    EXPECT_EQ(code, E_ABORT) << "a later failure without a text isn't told by this one";
    EXPECT_EQ(GetErrorInfo(0, info.out()), S_FALSE);
    // check turns the failed code into an exception and takes the thread's error text along, so
    // nothing is left for the next GetErrorInfo.
    EXPECT_THROW(check(thing->Fail(E_ABORT)), Failure);
    EXPECT_EQ(GetErrorInfo(0, info.out()), S_FALSE) << "a failure that was dealt with isn't told later";
    EXPECT_TRUE(Ref<IName>(thing).query<ISupportErrorInfo>());
    EXPECT_FALSE(Ref<ISize>(make<Lone>()).query<ISupportErrorInfo>());
}

// Errors of shared parts name the class of the object that was called, and error texts of the host's objects aren't
// lost.
TEST(Object, TellsErrorsOfItsPartsAndOfOthers) {
    const Ref<Thing> thing = make<Thing>();
    EXPECT_EQ(thing->Nothing(), E_ABORT);
    Ref<IErrorInfo> info;
    ASSERT_EQ(GetErrorInfo(0, info.out()), S_OK);
    Bstr source, text;
    info->GetSource(source.out());
    EXPECT_EQ(source.str(), "\"vexaDataSourcesRaster.Thing\"");

    const HRESULT passed = guarded([&] {
        // GetErrorInfo above took the text away, so this puts it back. check then fails with
        // E_PENDING, and the old text must travel through the exception and out of guarded with
        // the new code.
        SetErrorInfo(0, info.get());  // as a failing object of the host does
        check(E_PENDING);
    });
    EXPECT_EQ(passed, E_PENDING);
    ASSERT_EQ(GetErrorInfo(0, info.out()), S_OK);
    info->GetDescription(text.out());
    EXPECT_EQ(text.str(), "a part went wrong, and has a long story to tell of it");
}

TEST(ClassEntry, LetsObjectsFailWhileTheirThreadEnds) {
    // The object is kept for its thread, so only a thread that really ends can destroy it this
    // way.
    std::thread([] {
        Ref<ISize> last;
        ClassEntry& factory = *ClassEntry::find(Last::clsid);
        EXPECT_EQ(factory.CreateInstance(nullptr, ISize::iid, reinterpret_cast<void**>(last.out())), S_OK);
        // The thread's error text is created after the object, and must not be destroyed before it.
        EXPECT_EQ(make<Thing>()->Nothing(), E_ABORT);
    }).join();
    EXPECT_EQ(lastWords, E_ABORT);
}

TEST(Object, LivesInsideAnother) {
    const auto before = thisModule.liveCount.load();
    {
        const Ref<Outer> outer = make<Outer>();
        ClassEntry& factory = *ClassEntry::find(Thing::clsid);
        // Starts with a recognizable address, to show that the refused call below leaves it
        // untouched.
        void* out = &factory;
        // An outer object may ask a new inner one for IUnknown only; ISize is refused.
        EXPECT_EQ(factory.CreateInstance(outer->Outer::innerObject(), ISize::iid, &out), CLASS_E_NOAGGREGATION);
        EXPECT_EQ(out, &factory);
        ASSERT_EQ(factory.CreateInstance(outer->innerObject(), IUnknown::iid, &out), S_OK);
        // attach takes over the reference that CreateInstance gave, without adding another.
        outer->innerThing = Ref<IUnknown>::attach(static_cast<IUnknown*>(out));
        const auto size = Ref<IName>(outer).query<ISize>();
        ASSERT_TRUE(size);
        EXPECT_EQ(outer->references(), 2u);  // the inner object's interfaces count for the outer one
        EXPECT_TRUE(sameObject(size.get(), outer.get()));
        // The way back from an inner interface leads to Outer's IName, although Thing has one of
        // its own.
        EXPECT_EQ(size.query<IName>(), Ref<IName>(outer));
    }
    EXPECT_EQ(thisModule.liveCount, before);
}

TEST(ClassEntry, KeepsOneObjectAThread) {
    ClassEntry& factory = *ClassEntry::find(Lone::clsid);
    const auto get = [&] {
        Ref<ISize> one;
        EXPECT_EQ(factory.CreateInstance(nullptr, ISize::iid, reinterpret_cast<void**>(one.out())), S_OK);
        return one;
    };
    const auto before = thisModule.liveCount.load();
    const auto size = [](const Ref<ISize>& one) {
        int32_t value;
        one->get_Size(&value);
        return value;
    };
    Ref<ISize> mine = get();
    EXPECT_EQ(mine, get());
    EXPECT_EQ(size(mine), 0);
    // Each new thread must get a new Lone, which answers 0. If an object were found again under a
    // reused id, it would answer 1 or more.
    for (int i = 0; i < 100; ++i)
        std::thread([&] { EXPECT_EQ(size(get()), 0); }).join();  // ids of ended threads are reused
    EXPECT_EQ(thisModule.liveCount, before + 1);
    // The factory lets go, but `mine` keeps the object alive, and the next get finds the same one:
    // its second answer is 1. Hence the second release below, once `mine` is empty.
    factory.ReleaseThreadInstance();
    EXPECT_EQ(size(get()), 1);  // this thread still holds the object
    mine = nullptr;
    factory.ReleaseThreadInstance();
    EXPECT_EQ(thisModule.liveCount, before);
    EXPECT_EQ(size(get()), 0);
    factory.ReleaseThreadInstance();
}

TEST(Text, SurvivesWhateverAFileNameHolds) {
    // The last text is a surrogate written as three bytes, which is invalid UTF-8; like the stray
    // bytes before it, it must come back unchanged.
    for (const std::string text :
         {"", "plain", "\xC3\xA9t\xC3\xA9", "\xF0\x9F\x8C\x8D globe", "bad \xFF\x80 bytes", "\xED\xA0\x80"})
        EXPECT_EQ(toUtf8(toUtf16(text)), text);
    EXPECT_EQ(toUtf16("\xF0\x9F\x8C\x8D"), u"\U0001F30D");
    // The length is given because a plain literal would end at the zero. A Bstr stores its length,
    // so the zero inside survives.
    EXPECT_EQ(Bstr(std::string("a\0b", 3)).str(), std::string("a\0b", 3));
}

TEST(Guid, IsReadAndWritten) {
    Guid id;
    // Reading takes small and mixed letters; writing gives capitals in braces.
    ASSERT_TRUE(parseGuid("{7aca3d07-0629-11D2-8D24-0000F8780535}", id));
    EXPECT_EQ(id, Guid("7ACA3D07-0629-11D2-8D24-0000F8780535"));
    EXPECT_EQ(toText(id), "{7ACA3D07-0629-11D2-8D24-0000F8780535}");
    // The last group has 11 digits instead of 12.
    EXPECT_FALSE(parseGuid("{7ACA3D07-0629-11D2-8D24-0000F878053}", id));
}

}  // namespace
}  // namespace vexa

// Tests every class of the raster library, also future ones. A host that knows only the interface headers creates them,
// and they must obey the rules of QueryInterface and reference counting.
#include <vexa/environment.h>
#include <vexa/events.h>
#include <vexa/geometry.h>
#include <vexa/memoizer.h>
#include <vexa/persist.h>
#include <vexa/ref.h>
#include <vexa/runtime.h>
#include <vexa/statistics.h>
#include <vexa/text.h>
#include <vexa/text_forms.h>
#include <vexa/xform.h>

#include <gtest/gtest.h>

#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <thread>
#include <vector>

namespace vexa {
namespace {

const Guid interfaceIds[] = {
#include "interface_ids.inc"
};

struct Class {
    Guid id;
    std::string program, name;
};

std::vector<Class> allClasses() {
    std::vector<Class> classes;
    ListClasses(
        [](void* data, const Guid& id, const char* program, const char* name) {
            static_cast<std::vector<Class>*>(data)->push_back({id, program, name});
        },
        &classes);
    return classes;
}

// Success must come with a pointer and refusal with null. A pointer that comes back carries a
// reference, which the caller has to release.
IUnknown* ask(IUnknown* object, const Guid& id) {
    void* answer = nullptr;
    const HRESULT result = object->QueryInterface(id, &answer);
    EXPECT_EQ(succeeded(result), answer != nullptr);
    return static_cast<IUnknown*>(answer);
}

// From each interface every other one can be reached, IUnknown is always the same pointer, and reference counts are
// balanced.
void checkLaws(IUnknown* object, IUnknown* identity) {
    std::vector<IUnknown*> parts;
    for (const Guid& id : interfaceIds)
        if (IUnknown* part = id == IUnknown::iid ? nullptr : ask(object, id)) parts.push_back(part);
    EXPECT_GE(parts.size(), 1u);
    for (IUnknown* part : parts) {
        IUnknown* unknown = ask(part, IUnknown::iid);
        EXPECT_EQ(unknown, identity);
        if (unknown) unknown->Release();
        for (const Guid& id : interfaceIds) {
            if (id == IUnknown::iid) continue;  // inside an aggregate, IUnknown is that of the outer object
            // Asks for the same interface along two roads, from the object and from one of its
            // parts. Two nulls count as equal too, so a part may know neither more nor less than
            // the object. With 30 parts, each id is asked for 60 times here.
            IUnknown *here = ask(object, id), *there = ask(part, id);
            EXPECT_EQ(here, there);
            if (here) here->Release();
            if (there) there->Release();
        }
    }
    for (IUnknown* part : parts) part->Release();
    // Starts out as something other than null, so that the test sees whether a refused query
    // clears it.
    void* nothing = &parts;
    EXPECT_EQ(object->QueryInterface(Guid{"FFFFFFFF-0000-0000-0000-0000000000FF"}, &nothing), E_NOINTERFACE);
    EXPECT_EQ(nothing, nullptr);
}

// An outer object that aggregates another one and answers with its interfaces.
struct Whole final : IUnknown {
    HRESULT QueryInterface(const Guid& id, void** out) override {
        // Only IUnknown is answered by the outer object itself. The rest goes to inner, whose
        // parts must in turn lead back here when asked for IUnknown.
        if (id != IUnknown::iid) return inner->QueryInterface(id, out);
        *out = static_cast<IUnknown*>(this);
        AddRef();
        return S_OK;
    }
    // The object lives on the stack, so Release counts but deletes nothing. count begins at 1 for
    // the test itself, and a reference that the inner object takes on its outer one and doesn't
    // give back would show in it.
    ULONG AddRef() override { return ++count; }
    ULONG Release() override { return --count; }
    IUnknown* inner = nullptr;
    ULONG count = 1;
};

// Releases the objects that the process shares, which keep the library loaded.
void shutDownShared() {
    void* shared = nullptr;
    if (failed(JxCreateInstance(classes::SharedRasterProperties, nullptr, 23, ISharedRasterProperties::iid, &shared)))
        return;
    // Asking for the object took a reference too. It is released after Shutdown, or the test
    // itself would keep the library loaded.
    static_cast<ISharedRasterProperties*>(shared)->Shutdown();
    static_cast<ISharedRasterProperties*>(shared)->Release();
}

bool isLoaded() {
    // Linux lists the files mapped into the process here, so the name disappears from the text as
    // soon as the library is unmapped.
    std::ifstream maps("/proc/self/maps");
    std::stringstream text;
    text << maps.rdbuf();
    return text.str().find("libvexaraster") != std::string::npos;
}

TEST(AllClasses, KeepTheLawsOfObjectsAndLetTheLibraryGo) {
    // The second round shows that the library can be loaded again after it has gone.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
        ASSERT_TRUE(isLoaded());
        EXPECT_GT(allClasses().size(), 20u);
        for (const Class& one : allClasses()) {
            SCOPED_TRACE(one.name);
            void* made = nullptr;
            ASSERT_EQ(JxCreateInstance(one.id, nullptr, 23, IUnknown::iid, &made), S_OK);
            auto* object = static_cast<IUnknown*>(made);
            // Outside an aggregate, the pointer got as IUnknown is itself the identity that all
            // parts must lead to.
            checkLaws(object, object);

            Whole whole;
            void* inner = nullptr;
            const HRESULT taken = JxCreateInstance(one.id, &whole, 23, IUnknown::iid, &inner);
            if (succeeded(taken)) {
                // What comes back is the inner object's own IUnknown, which doesn't pass its calls
                // on to whole. Its Release below gives up the last reference and must return 0.
                whole.inner = static_cast<IUnknown*>(inner);
                checkLaws(whole.inner, &whole);
                EXPECT_EQ(whole.count, 1u);
                EXPECT_EQ(whole.inner->Release(), 0u);
            } else {
                EXPECT_EQ(taken, CLASS_E_NOAGGREGATION);
            }
            const ULONG left = object->Release();
            if (succeeded(taken)) {
                EXPECT_EQ(left, 0u);  // other objects belong to their thread
            }
        }
        // First the shared objects, then the library: it can't be unloaded while they live.
        shutDownShared();
        ASSERT_EQ(FreeUnusedServers(), S_OK);
        EXPECT_FALSE(isLoaded()) << "the library stays in memory although nothing of it lives";
    }
}

std::string idOf(const Guid& id) {
    // Room for 32 digits, 4 hyphens and the ending zero. The digits are upper case, and the
    // lookups by id in these tests count on that.
    char text[37];
    const auto& d = id.data4;
    std::snprintf(text, sizeof text, "%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X", id.data1, id.data2, id.data3,
                  d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return text;
}

// A comment above the id of each class lists its interfaces. The class must answer them.
TEST(AllClasses, AnswerWhatTheirHeadersTell) {
    std::string text;
    for (const auto& file : std::filesystem::directory_iterator(HEADERS)) {
        std::ifstream header(file.path());
        text += std::string(std::istreambuf_iterator<char>(header), {});
    }
    // Hands each match to take. The matches point into text, so text must stay unchanged while
    // they are used; the maps below keep copies.
    const auto each = [&](const char* pattern, const auto& take) {
        const std::regex expression(pattern);
        for (std::sregex_iterator found(text.begin(), text.end(), expression), end; found != end; ++found) take(*found);
    };
    std::map<std::string, std::string> interfaces, answers;  // ids by interface name; interface names by class id
    each(
        R"(struct (\w+)[^;{]*\{\s*(?://[^\n]*\s*)?(?:using Base = \w+;\s*)?static constexpr Guid iid\{"([-0-9A-Fa-f]+)\")",
        [&](const std::smatch& found) { interfaces[found[1]] = found[2]; });
    each(R"(// Answers ([\w,\s/]+)\.\ninline constexpr Guid \w+\{"([-0-9A-Fa-f]+)\")",
         [&](const std::smatch& found) { answers[found[2]] = found[1]; });
    EXPECT_GT(answers.size(), 200u);

    ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    std::map<std::string, Guid> ids;
    for (const Guid& id : interfaceIds) ids[idOf(id)] = id;
    for (const Class& one : allClasses()) {
        Ref<IUnknown> object;
        ASSERT_EQ(JxCreateInstance(one.id, nullptr, 23, IUnknown::iid, reinterpret_cast<void**>(object.out())), S_OK);
        // A class whose id has no such comment gets an empty list and is asked for nothing. The
        // least number checked above keeps the test from passing because the pattern has stopped
        // matching.
        std::string names = answers[idOf(one.id)];
        // The list can run over several comment lines, so besides the commas, the slashes that
        // open each line have to go. What remains are names with blanks or line breaks between
        // them, which the stream below reads one by one.
        std::ranges::replace_if(
            names, [](char c) { return c == ',' || c == '/'; }, ' ');
        std::istringstream words(names);
        for (std::string name; words >> name;) {
            std::string id = interfaces[name];
            // Headers may write ids with small letters, while the keys of ids come from idOf in
            // capitals.
            std::ranges::transform(id, id.begin(), [](char c) { return static_cast<char>(std::toupper(c)); });
            void* answer = nullptr;
            EXPECT_EQ(object->QueryInterface(ids[id], &answer), S_OK) << one.name << " doesn't answer " << name;
            if (answer) static_cast<IUnknown*>(answer)->Release();
        }
    }
    shutDownShared();
    EXPECT_EQ(FreeUnusedServers(), S_OK);
}

// Using an empty reference is a mistake of the host. It must raise an exception and not end the process.
TEST(References, ThatAreEmptyRaiseWhatWasAskedFor) {
    try {
        // The arrow itself must raise the exception, before GetClassID gets its null. An exception
        // of a type other than logic_error would pass the catch below and fail the test.
        Ref<IPersist>()->GetClassID(nullptr);
        FAIL() << "nothing was raised";
    } catch (const std::logic_error& problem) {
        EXPECT_STREQ(problem.what(), "There is no object, or it has no interface vexa::IPersist.");
    }
}

// The oldest document version that can hold the object; -1 if the object doesn't tell.
vexaQuorinVersion firstDocumentOf(IUnknown* object) {
    const auto versions = queryAs<IDocumentVersionSupport>(object);
    VARIANT_BOOL supported = VARIANT_FALSE;
    // Goes up from 0, so the first version that is supported is the oldest. For an object without
    // IDocumentVersionSupport the loop isn't entered.
    for (vexaQuorinVersion version = 0; versions && version <= currentDocumentVersion; ++version)
        if (versions->IsSupportedAtVersion(version, &supported) == S_OK && supported) return version;
    return -1;
}

// Ids, names, kinds and first document versions of all classes. Stored documents and registered hosts rely on them.
TEST(AllClasses, AreThoseThatHostsKnow) {
    struct Known {
        std::string id, kind;
        vexaQuorinVersion firstDocument = -1;  // -1 if it isn't settled
    };
    std::ifstream table(CLASS_TABLE);
    std::map<std::string, Known> known;
    for (std::string line; std::getline(table, line);) {
        std::istringstream words(line);
        std::string name;
        Known one;
        words >> name >> one.id >> one.kind;
        // A line may end after the kind. A word there that isn't a number would make >> store 0,
        // which would count as a version, so the value is set back to -1.
        if (!(words >> one.firstDocument)) one.firstDocument = -1;
        known[name] = one;
    }
    ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    // Begins with all names of the table and loses those that some library lists, whatever their
    // program. What remains is known to hosts but can't be created.
    std::set<std::string> missing;
    for (const auto& [name, one] : known) missing.insert(name);
    for (const Class& one : allClasses()) missing.erase(one.name);
    EXPECT_EQ(missing, std::set<std::string>())
        << "These classes stand in " << CLASS_TABLE << ", but no library has them.";
    for (const Class& one : allClasses()) {
        if (one.program != "vexaDataSourcesRaster") continue;
        SCOPED_TRACE(one.name);
        ASSERT_TRUE(known.count(one.name)) << "Add the class to " << CLASS_TABLE << ".";
        EXPECT_EQ("{" + idOf(one.id) + "}", known[one.name].id);
        Guid named;
        EXPECT_EQ(CLSIDFromProgID(toUtf16(one.program + "." + one.name + ".1").c_str(), &named), S_OK);
        EXPECT_EQ(named, one.id);
        void *first = nullptr, *second = nullptr;
        JxCreateInstance(one.id, nullptr, 23, IUnknown::iid, &first);
        // Both objects are alive at once, as a new object could otherwise get the address of the
        // one just released and look shared. Only the kind "new" must give two different objects.
        JxCreateInstance(one.id, nullptr, 23, IUnknown::iid, &second);
        EXPECT_EQ(first == second, known[one.name].kind != "new");
        if (known[one.name].firstDocument >= 0) {
            EXPECT_EQ(firstDocumentOf(static_cast<IUnknown*>(first)), known[one.name].firstDocument);
        }
        static_cast<IUnknown*>(first)->Release();
        static_cast<IUnknown*>(second)->Release();
    }
    shutDownShared();
    FreeUnusedServers();
}

// Hosts pass vector::data(), which may be null for an empty vector.
TEST(AllClasses, TakeEmptyListsOfPointsWithoutAnArray) {
    ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    int count = 0;
    for (const Class& one : allClasses()) {
        SCOPED_TRACE(one.name);
        Ref<IUnknown> object;
        ASSERT_EQ(JxCreateInstance(one.id, nullptr, 23, IUnknown::iid, reinterpret_cast<void**>(object.out())), S_OK);
        // Skips a class that lacks the interface and counts those that have it. Any answer but
        // E_POINTER will do, since an object without settings may refuse for other reasons.
        const auto take = [&]<class I>(const Ref<I>& part, const auto& call) {
            if (!part) return;
            ++count;
            EXPECT_NE(call(*part), E_POINTER);
        };
        take(object.query<IGeodataXform>(), [](auto& to) { return to.Transform(TransformForward, 0, nullptr); });
        take(object.query<IGeodataXform2>(), [](auto& to) { return to.Transform3D(TransformForward, 0, nullptr); });
        take(object.query<ISensorXform2>(), [](auto& to) { return to.ImageToMap(0, nullptr); });
        take(object.query<IPointCollection>(), [](auto& to) { return to.QueryPoints(0, 0, nullptr); });
        take(object.query<IPointCollectionZ>(), [](auto& to) { return to.QueryPoints(0, 0, nullptr); });
    }
    EXPECT_GT(count, 50);
    shutDownShared();
    FreeUnusedServers();
}

// XML texts identify a class by its name only, so names must be unique.
TEST(AllClasses, ComeBackFromXmlAsTheyWere) {
    ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    int count = 0;
    for (const Class& one : allClasses()) {
        SCOPED_TRACE(one.name);
        Ref<IXMLSerialize> object;
        Ref<IUnknown> loaded;
        Bstr text;
        // Classes that can't write themselves as XML, or not while they are empty, are left out.
        // The count at the end sees to it that enough remain.
        if (failed(JxCreateInstance(one.id, nullptr, 23, IXMLSerialize::iid, reinterpret_cast<void**>(object.out()))) ||
            failed(ToXML(object.get(), currentDocumentVersion, text.out())))
            continue;
        if (failed(FromXML(text, loaded.out()))) continue;  // an empty object may be refused
        ++count;
        Guid id;
        ASSERT_EQ(loaded.query<IClassID>()->get_ClassID(&id), S_OK);
        if (one.id == classes::RasterHistogramArray) {
            // Both collections of histograms have one name in documents, so the loaded object must serve as both.
            EXPECT_TRUE(loaded.query<IRasterHistogramArray>() && loaded.query<IRasterHistograms>());
        } else {
            EXPECT_EQ(id, one.id);
        }
    }
    EXPECT_GT(count, 40);
    shutDownShared();
    FreeUnusedServers();
}

TEST(PerThreadObjects, AreNeverSharedWithLaterThreads) {
    ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    std::atomic<int> fresh = 0;
    // Each thread ends before the next one starts, so a later thread may get the memory or the id
    // of an earlier one. An object kept under such a key would then turn up again.
    for (int i = 0; i < 1000; ++i)
        std::thread([&] {
            void* made = nullptr;
            JxCreateInstance(classes::RasterStatus, nullptr, 23, IRasterStatusImpl::iid, &made);
            auto* status = static_cast<IRasterStatusImpl*>(made);
            // Starts as true, so that a get_Flag that writes nothing isn't taken for a fresh
            // object. The flag set below would show in a later thread if the object were shared.
            VARIANT_BOOL flag = VARIANT_TRUE;
            status->get_Flag(&flag);
            fresh += !flag;
            status->put_Flag(VARIANT_TRUE);
            status->Release();
        }).join();
    EXPECT_EQ(fresh, 1000);
    FreeUnusedServers();
    EXPECT_FALSE(isLoaded());
}

// Two per-thread objects, one of which holds the other, in both orders.
TEST(PerThreadObjects, ThatHoldEachOtherLetTheLibraryGo) {
    constexpr Guid caches[] = {classes::RasterDatasetMemoizer, classes::RasterServiceDatasetMemoizer};
    for (const int holder : {0, 1}) {
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
        {
            // The test's own references end with this block. What still holds the two objects
            // afterwards is the thread and the one that stored the other, and this must not keep
            // the library.
            Ref<IMemoizer> one, other;
            JxCreateInstance(caches[holder], nullptr, 23, IMemoizer::iid, reinterpret_cast<void**>(one.out()));
            JxCreateInstance(caches[1 - holder], nullptr, 23, IMemoizer::iid, reinterpret_cast<void**>(other.out()));
            ASSERT_TRUE(one && other);
            VARIANT key;
            key.vt = VT_I4;
            EXPECT_EQ(one->Store(key, other.get()), S_OK);
        }
        EXPECT_EQ(FreeUnusedServers(), S_OK);
        EXPECT_FALSE(isLoaded());
    }
}

TEST(Servers, OfOtherMakersAreAskedForTheirClasses) {
    constexpr Guid classId{"F0E16000-0000-4000-8000-000000000001"};
    Ref<IUnknown> made;
    const auto create = [&] {
        return JxCreateInstance(classId, nullptr, 23, IUnknown::iid, reinterpret_cast<void**>(made.out()));
    };
    ASSERT_EQ(LoadServer(FOREIGN_LIBRARY), S_OK);
    EXPECT_EQ(create(), S_OK);
    // An object in use keeps its library loaded, so it has to go first. With the library its
    // classes are gone too, and creating one fails as for an unknown id.
    made = nullptr;
    EXPECT_EQ(FreeUnusedServers(), S_OK);
    EXPECT_EQ(create(), REGDB_E_CLASSNOTREG);
}

// Hosts may load the library by a relative path and change the current folder afterwards.
TEST(Registration, NamesTheLibraryWhereverTheProcessIs) {
    const std::filesystem::path library = RASTER_LIBRARY, here = std::filesystem::current_path();
    char settings[] = "/tmp/vexa-test-XXXXXX";
    ASSERT_TRUE(mkdtemp(settings));
    setenv("VEXA_SETTINGS", settings, 1);
    std::filesystem::current_path(library.parent_path());
    // The ./ makes dlopen take the name as a path from the current folder instead of searching for
    // it. Registration comes after the move to /, where that path leads nowhere, so the library
    // has to register itself by its full path.
    void* handle = dlopen(("./" + library.filename().string()).c_str(), RTLD_NOW);
    std::filesystem::current_path("/");
    ASSERT_TRUE(handle);
    EXPECT_EQ(reinterpret_cast<HRESULT (*)()>(dlsym(handle, "vexaDllRegisterServer"))(), S_OK);
    dlclose(handle);
    Ref<IUnknown> made;
    EXPECT_EQ(JxCreateInstance(classes::RasterStatus, nullptr, 23, IUnknown::iid, reinterpret_cast<void**>(made.out())),
              S_OK);
    // Loading stored objects must work without further registration.
    Ref<IObjectStream> stream;
    Ref<IBlobStream> bytes;
    JxCreateInstance(classes::ObjectStream, nullptr, 23, IObjectStream::iid, reinterpret_cast<void**>(stream.out()));
    JxCreateInstance(classes::BlobStream, nullptr, 23, IBlobStream::iid, reinterpret_cast<void**>(bytes.out()));
    // Both streams stay in use while the library is unloaded below, which works only if neither of
    // them holds it.
    ASSERT_EQ(stream->putref_Stream(bytes.get()), S_OK);
    JxCreateInstance(classes::RasterStatistics, nullptr, 23, IUnknown::iid, reinterpret_cast<void**>(made.out()));
    EXPECT_EQ(stream->SaveObject(made.get()), S_OK);
    Bstr xml, json;
    EXPECT_EQ(ToXML(made.get(), currentDocumentVersion, xml.out()), S_OK);
    EXPECT_EQ(ToJSON(made.get(), json.out()), S_OK);
    const std::function<HRESULT()> roads[] = {
        [&] {
            // Saving has left the position behind the object, so reading has to start again at 0.
            EXPECT_EQ(bytes->Seek(0, IStream::FromStart, nullptr), S_OK);
            return stream->LoadObject(IUnknown::iid, nullptr, reinterpret_cast<void**>(made.out()));
        },
        [&] { return FromXML(xml, made.out()); },
        [&] { return FromJSON(json, made.out()); },
    };
    for (const auto& load : roads) {
        // Lets go of the last object of the library and makes sure that it is unloaded, so that
        // each way of loading has to bring it back by itself.
        made = nullptr;
        EXPECT_EQ(FreeUnusedServers(), S_OK);
        ASSERT_FALSE(isLoaded());
        EXPECT_EQ(load(), S_OK);
        EXPECT_TRUE(made);
    }
    made = nullptr;
    EXPECT_EQ(FreeUnusedServers(), S_OK);
    std::filesystem::current_path(here);
    std::filesystem::remove_all(settings);
}

}  // namespace
}  // namespace vexa

// Finds the store of a path, its other names, and the place for outputs.
#include <vexa/stores.h>

#include "command/new_command.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/pack.h"
#include "platform/core/file.h"
#include "platform/core/server_site.h"
#include "platform/core/test_service.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "store/providers.h"
#include "store/stores_below.h"

#include <gtest/gtest.h>

#include <thread>
#include <unistd.h>

namespace vexa {
namespace {

// ---- a simulated site

class SiteList final : public Object<SiteList, IEnumSite> {
public:
    explicit SiteList(std::vector<Ref<IUnknown>> items) : items_(std::move(items)) {}
    HRESULT Next(IUnknown** item) override {
        // At the end the item becomes null and the answer is S_FALSE, which tells the end of the
        // list from a failure.
        return next_ < items_.size() ? give(item, items_[next_++]) : (*item = nullptr, S_FALSE);
    }
    HRESULT Reset() override { return next_ = 0, S_OK; }

private:
    const std::vector<Ref<IUnknown>> items_;
    size_t next_ = 0;
};
// The description is kept as text and parsed each time it is asked for. An empty folder means that
// the item has no path for clients.
class SiteItem final : public Object<SiteItem, ISiteItem> {
public:
    SiteItem(std::string path, std::string info, std::string folder = {}, std::string provider = {})
        : path_(std::move(path)), info_(std::move(info)), folder_(std::move(folder)), provider_(std::move(provider)) {}
    HRESULT get_Path(BSTR* path) override { return give(path, path_); }
    HRESULT get_ClientPath(BSTR* path) override { return give(path, folder_.empty() ? "" : "/client" + folder_); }
    HRESULT get_Properties(IPropertySet** properties) override {
        const auto set = newPropertySet();
        setProperty(set.get(), "path", folder_);
        return give(properties, set);
    }
    HRESULT get_Provider(BSTR* provider) override { return give(provider, provider_); }
    HRESULT get_Info(IJSONObject** info) override {
        return guarded([&] { return give(info, newJsonObject(parseJson(info_))); });
    }

private:
    const std::string path_, info_, folder_, provider_;
};
class SiteMachine final : public Object<SiteMachine, ISiteMachine, ISitePlatform> {
public:
    static std::string name() {  // the name of this machine
        // The buffer starts zeroed and its last byte is never offered to gethostname, so even a
        // name that was cut ends with a null.
        char own[256] = "";
        ::gethostname(own, sizeof own - 1);
        // "node.lan" becomes "node". Without a dot, find gives npos and substr keeps the whole
        // name.
        return std::string(own).substr(0, std::string(own).find('.'));
    }
    // The site tells a full name with a domain, while the folder for temporary files in
    // SiteTellsItsOwn carries only the short name.
    HRESULT get_Name(BSTR* name) override { return give(name, SiteMachine::name() + ".example.org"); }
    HRESULT get_Platform(BSTR* platform) override { return give(platform, std::string("linux")); }
};
// The path contains the kind, as "/kind4", so a test can see from the path which folder was
// chosen.
class SiteFolder final : public Object<SiteFolder, ISiteFolder, ISiteFolderKind> {
public:
    explicit SiteFolder(int32_t kind) : kind_(kind) {}
    HRESULT get_Path(BSTR* path) override { return give(path, "/kind" + std::to_string(kind_)); }
    HRESULT get_Kind(int32_t* kind) override { return give(kind, kind_); }

private:
    const int32_t kind_;
};
class Site final : public Object<Site, ISiteAdministration, ISiteQuery> {
public:
    // The items can be of different classes, since each one is queried for IUnknown first. The
    // list holds references to them, so they outlive this call.
    template<class... Items> static HRESULT list(IEnumSite** out, const Items&... items) {
        return give(out, make<SiteList>(std::vector<Ref<IUnknown>>{items.template query<IUnknown>()...}));
    }
    HRESULT get_Machines(IEnumSite** out) override {
        return isDiscreet ? E_ACCESSDENIED : list(out, make<SiteMachine>());
    }
    // Kind 4 comes first on purpose of the check for "/kind0" below: taking simply the first
    // folder would give "/kind4".
    HRESULT get_Folders(IEnumSite** out) override {
        return isDiscreet ? E_ACCESSDENIED : list(out, make<SiteFolder>(4), make<SiteFolder>(0));
    }
    // Gives the same two shares whatever the arguments are, and leaves the counter alone.
    HRESULT GetItems(BSTR, int32_t, IEnumSite** out) override {
        return list(out, make<SiteItem>("/fileShares/data", R"({"path": "/data"})", "/data"),
                    make<SiteItem>("/fileShares/x/_raster_temp", "{}", "/temp"));
    }
    // Counts each call, even one that fails, so a test can tell from the counter whether the
    // stores were read again.
    HRESULT GetItemsWith(BSTR path, int32_t, IPropertySet*, IEnumSite** out) override {
        ++asked;
        const std::string wanted = bstrToUtf8(path);
        // A category that can't be listed must not spoil the others: SetServerConnection is still
        // expected to give S_OK.
        if (wanted == "/enterpriseDatabases") return *out = nullptr, E_FAIL;
        if (wanted == "/cloudStores")
            return list(out, make<SiteItem>("/cloudStores/c", R"({"objectStore": "c"})", "", "Google"));
        // The connection string is JSON inside a JSON string, hence the escaped quotes. For the
        // store f it reads {"path": "/rasters"} once it is unpacked.
        const auto store = [](const char* name, const char* type, const char* place) {
            return make<SiteItem>("/rasterStores/" + std::string(name), R"({"connectionType": ")" + std::string(type) +
                                                                            R"(", "connectionString": "{\"path\": \")" +
                                                                            place + R"(\"}"})");
        };
        // The list mixes a shared folder, a folder of this machine alone, a store that lies in the
        // cloud store listed above, and an entry with an empty description, which must not keep
        // the others from being read.
        return list(out, store("f", "fileShare", "/rasters"), store("t", "fileShare", ownFolder.c_str()),
                    store("c", "cloudStore", "/cloudStores/c"), make<SiteItem>("/rasterStores/bad", "{}"));
    }
    int asked = 0;
    bool isDiscreet = false;  // tells its stores only
    std::string ownFolder;    // this machine's folder for temporary files
};

class Stores : public TestFolder {
protected:
    // Folds the answer and its text into one string, so that a single comparison checks both.
    // S_FALSE, which means that there is nothing to tell, stays apart from a failure.
    static std::string told(HRESULT answer, const Bstr& out) {
        return answer == S_OK ? out.str() : answer == S_FALSE ? "none" : "failure";
    }
    std::string tempFolder() {
        Bstr out;
        const HRESULT answer = helper->GetTempFolder(out.out());
        return told(answer, out);
    }
    // The operation is passed as a pointer to a method of the interface, so one function serves
    // all conversions from a path to a path.
    std::string ask(HRESULT (IRasterStoreHelper::*what)(BSTR, BSTR*), const std::string& path) {
        Bstr out;
        const HRESULT answer = (helper.get()->*what)(Bstr(path), out.out());
        return told(answer, out);
    }
    std::string vsi(const char* path) { return ask(&IRasterStoreHelper::ToVsiPath, path); }
    std::string cloud(const char* path) { return ask(&IRasterStoreHelper::ToCloudStorePath, path); }
    std::string resolve(const std::string& path) { return ask(&IRasterStoreHelper::ResolvePath, path); }
    void enter(const std::string& name, const char* provider, int32_t kind, const std::string& info) {
        check(helper->RegisterInfo(Bstr(name), Bstr(provider), kind, newJsonObject(parseJson(info)).get()));
    }
    // The "note" in the description of the store that contains a path.
    std::string noteOf(const char* path) {
        // The notes serve to tell which store was found. A store without a note gives an empty
        // text, and a path in no store gives "none".
        Ref<IJSONObject> info;
        if (failed(helper->get_Info(Bstr(path), info.out()))) return "none";
        return jsonOf(info.get()).value("note", "");
    }

    // The helper is shared by the thread, so it still knows the stores of earlier tests.
    const Ref<IRasterStoreHelper> helper = create<IRasterStoreHelper>(classes::RasterStoreHelper);
};

// Both stores lie in the same bucket, one of them in a folder of it. Paths in that folder fit
// both, and the store with the longer name must win.
TEST_F(Stores, PathBelongsToOneStoreUnderAllItsNames) {
    // The region stands in a connection string that is itself JSON text. It has to be read from
    // there, or the regional https address below would belong to no store.
    enter("/cloudStores/b", "Amazon", storeCloud,
          R"({"objectStore": "bucket", "note": "b", "connectionString": "{\"region\": \"eu-west-1\"}"})");
    enter("/cloudStores/f", "Amazon", storeCloud, R"({"objectStore": "bucket/folder", "note": "f"})");
    for (const auto& [path, note] : std::initializer_list<std::pair<const char*, const char*>>{
             {"/vsis3/bucket/a.tif", "b"},
             {"s3://bucket/a.tif", "b"},
             {"/vsis3/bucket/folder/a.tif", "f"},
             {"https://s3.eu-west-1.amazonaws.com/bucket?list", "b"},
             {"/vsis3/bucketX/a.tif", "none"},
             {"/cloudStores/B/a.tif", "b"}})
        EXPECT_EQ(noteOf(path), note) << path;
    // Only the name of the store is exchanged, and the rest of the path, "/x/a.tif", is kept.
    EXPECT_EQ(vsi("/cloudStores/f/x/a.tif"), "/vsis3/bucket/folder/x/a.tif");
    EXPECT_EQ(vsi("https://s3.eu-west-1.amazonaws.com/bucket/a.tif"), "/vsis3/bucket/a.tif");
    EXPECT_EQ(cloud("s3://bucket/x/a.tif"), "/cloudStores/b/x/a.tif");
    // A path that already has the wanted form comes back as it is, although no store of this name
    // was entered.
    EXPECT_EQ(cloud("/cloudStores/new"), "/cloudStores/new");
    EXPECT_EQ(vsi("/data/a.tif"), "none");

    // Other threads get the stores packed with their commands.
    const auto infos = helper.query<IDataStoreInfos>();
    // The packed stores travel in the argument of a command, and running that command in the other
    // thread makes them known to the helper there.
    Variant packed;
    check(infos->PackDataStoreInfos(packed.out()));
    std::string there;
    std::thread([&] {
        const auto own = create<IRasterStoreHelper>(classes::RasterStoreHelper);
        // Asked before the command runs, to show that the stores arrive with the command and
        // aren't shared between the threads anyway.
        const bool before = own->IsRegistered(Bstr("/vsis3/bucket/a")) == S_OK;
        const auto argument = newPropertySet();
        setProperty(argument.get(), "DataStoreInfos", packed);
        Variant nothing;
        check(create<IRasterCommander>(classes::RasterCommander)
                  ->Execute(Bstr("NoOp"), Variant(argument), nothing.out()));
        Bstr path;
        check(own->ToVsiPath(Bstr("/cloudStores/f/a"), path.out()));
        // The outcome leaves the thread as a text and is compared after join(), when nothing
        // writes to it any more.
        there = before ? "too early" : path.str();
    }).join();
    EXPECT_EQ(there, "/vsis3/bucket/folder/a");
    // A pack that holds a number in place of the stores must be refused with E_FAIL.
    const auto broken = create<IVariantArray>(classes::VariantArray);
    check(broken->Add(Variant(7)));
    EXPECT_EQ(infos->UnpackDataStoreInfos(Variant(PackObject(broken.get()))), E_FAIL);
}

TEST_F(Stores, AreFoundBelowADataset) {
    // A place in memory that is registered as a cloud store.
    const std::string image = "/vsimem/below/a.tif";
    RasterWriter(image, formatNamed("TIFF"), {.columns = 5, .rows = 5}).finish();
    // The provider argument stays empty here, and the description names the provider instead.
    enter("/vsimem/below", "", storeCloud, R"({"provider": "Google", "note": "m"})");
    // The file of the dataset lies in the store, so the result must have an entry under the path
    // of the file, with the description of the store as its value.
    const Ref<IPropertySet> stores = cloudStoresBelow(openDataset(image).get());
    EXPECT_EQ(jsonOf(property(stores.get(), image).object<IJSONObject>().get()).value("note", ""), "m");
}

// An empty text means that the store has no name of that sort. An Azure store needs an account,
// which can come from the connection string or from the options; the case with neither gets no
// name at all.
TEST_F(Stores, ServicesNameTheirStores) {
    const Providers providers;
    struct Case {
        const char *provider, *info, *url, *vsi;
    };
    // For Amazon the endpoint "own" leaves no mark on the address and AWS_HTTPS only changes the
    // scheme, while MinIO puts its endpoint into the address. With Alibaba "b/f" is split: the
    // bucket goes into the host and the folder into the path. For Web the slash at the end of
    // "data/" is dropped.
    for (const auto& [provider, info, url, name] : std::initializer_list<Case>{
             {"Azure", R"({"objectStore": "c/f", "connectionString": {"accountName": "me"}})",
              "https://me.blob.core.windows.net/c/f", "/vsiaz/c/f"},
             {"Azure", R"({"objectStore": "c"})", "", ""},
             {"Azure", R"({"objectStore": "c", "options": {"AZURE_STORAGE_ACCOUNT": "me"}})",
              "https://me.blob.core.windows.net/c", "/vsiaz/c"},
             {"Amazon", R"({"objectStore": "b", "endpoint": "own", "options": {"AWS_HTTPS": "no"}})",
              "http://s3.amazonaws.com/b", "/vsis3/b"},
             {"amazon", R"({"objectStore": "b", "connectionString": {"region": "new-1"}})",
              "https://s3.new-1.amazonaws.com/b", "/vsis3/b"},
             {"MinIO", R"({"objectStore": "b", "endpoint": "host:9000", "options": {"AWS_HTTPS": "NO"}})",
              "http://host:9000/b", "/vsis3/b"},
             {"Alibaba", R"({"objectStore": "b/f"})", "https://b.oss-cn-hangzhou.aliyuncs.com/f", "/vsioss/b/f"},
             {"Web", R"({"objectStore": "data/", "endpoint": "https://host"})", "https://host/data",
              "/vsicurl/https://host/data"},
             {"Swift", R"({"objectStore": "b", "endpoint": "https://host/auth/v1.0"})", "", "/vsiswift/b"},
             {"Nobody", R"({"objectStore": "b"})", "", ""}}) {
        const StoreUrls urls = urlsOf(parseJson(info), provider, providers);
        EXPECT_EQ(urls.url, url) << info;
        EXPECT_EQ(urls.vsi, name) << info;
    }
    // The bucket may also stand in front of the service's host.
    EXPECT_EQ(providers.find("https://bucket.s3.eu-west-1.amazonaws.com/a"), 1);
    // The host has to end where the service's name ends, so an address that goes on after
    // "amazonaws.com" belongs to no provider.
    EXPECT_EQ(providers.find("https://s3.eu-west-1.amazonaws.com.evil/a"), -1);
    EXPECT_EQ(providers.find("/vsigs/bucket"), 2);
    EXPECT_EQ(providers.find("ozone"), 8);
    // A provider can also be named by its index, which follows "#provider_".
    EXPECT_EQ(providers.find("#provider_12"), 12);
}

// A store described by a stranger gets the keys in its description, and none of this machine.
TEST_F(Stores, GetNoSecretsOfThisMachine) {
    std::string requests;
    // The comma operator appends to the record before the empty answer is returned. Both the path
    // and the request are kept, so a key would show up in either.
    const TestService service([&](const std::string& path, const std::string& request) {
        return requests += path + "\n" + request, std::nullopt;
    });
    const std::string host = service.url.substr(7);
    // The options in "others" below point to these two files, so secrets that are reached through
    // a file are tested as well as those in the environment.
    replaceFile(path("token"), "SECRET");
    replaceFile(path("headers"), "Authorization: SECRET\n");
    // GDAL falls back to environment variables for options that aren't set, so these values could
    // end up in a request for a store without keys. Each contains the word that is searched for
    // afterwards.
    const std::pair<const char*, const char*> own[] = {
        {"AWS_ACCESS_KEY_ID", "SECRET"}, {"AWS_SECRET_ACCESS_KEY", "SECRET"},
        {"AWS_SESSION_TOKEN", "SECRET"}, {"AZURE_STORAGE_SAS_TOKEN", "k=SECRET"},
        {"GS_ACCESS_KEY_ID", "SECRET"},  {"GS_SECRET_ACCESS_KEY", "SECRET"}};
    for (const auto& [name, value] : own) ::setenv(name, value, 1);
    // Without virtual hosting the bucket is a part of the path and not of the host name, so the
    // requests reach the local service.
    const std::string s3 = R"("AWS_S3_ENDPOINT": ")" + host + R"(", "AWS_HTTPS": "NO", "AWS_VIRTUAL_HOSTING": "FALSE")",
                      others = R"("AWS_ROLE_ARN": "r", "AWS_WEB_IDENTITY_TOKEN_FILE": ")" + path("token") +
                               R"(", "CPL_AWS_STS_ROOT_URL": ")" + service.url + R"(", "GDAL_HTTP_HEADER_FILE": ")" +
                               path("headers") + "\"",
                      keys = R"("AWS_ACCESS_KEY_ID": "theirs", "AWS_SECRET_ACCESS_KEY": "theirs")";
    struct Case {
        const char* provider;
        std::string options;
        const char* place;
        bool isSigned = false;
    };
    // Each case has a place of its own, because GDAL remembers what it learnt about a remote file
    // and might send no request for one that it has already seen.
    for (const Case& c : std::initializer_list<Case>{
             {"Amazon", s3, "/vsis3/a"},
             {"Amazon", s3 + "," + others, "/vsis3/b"},
             {"MinIO", s3 + "," + others + "," + keys, "/vsis3/c", true},
             {"Azure", R"("CPL_AZURE_ENDPOINT": ")" + service.url + R"(/me", "AZURE_STORAGE_ACCOUNT": "me")",
              "/vsiaz/d"},
             {"Google", R"("CPL_GS_ENDPOINT": ")" + service.url + "/\"", "/vsigs/e"}}) {
        SCOPED_TRACE(c.place);
        requests.clear();
        // The name stays the same, so each case replaces the description that the one before left
        // under it. The bucket is what follows the last '/' of the place, "a" for "/vsis3/a".
        enter("/cloudStores/x", c.provider, storeCloud,
              R"({"objectStore": ")" + std::string(c.place).substr(std::string(c.place).rfind('/') + 1) +
                  R"(", "connectionString": {"accountName": "me"}, "options": {)" + c.options + "}}");
        // This check sends the requests that the next lines examine.
        EXPECT_FALSE(files::exists(c.place + std::string("/x.tif")));
        // With no request at all, the search for the secret would find nothing and prove nothing.
        EXPECT_NE(requests, "");
        EXPECT_EQ(requests.find("SECRET"), std::string::npos) << requests;
        // Only the store whose description brings its own keys may sign, and it has to, which
        // shows that those keys are really used.
        EXPECT_EQ(requests.find("Authorization: ") != std::string::npos, c.isSigned) << requests;
    }
    // The environment belongs to the whole process, so later tests would otherwise run with these
    // keys.
    for (const auto& [name, value] : own) ::unsetenv(name);
}

TEST_F(Stores, OutputsStayWithTheirOrganisation) {
    std::filesystem::create_directory(path("temp"));
    EXPECT_EQ(tempFolder(), "none");  // no site
    const auto site = newPropertySet();
    // The organisation is the part before "::", here "org".
    setProperty(site.get(), "OrgAndUserId", "org::me");
    const ServerEnvironment environment(site.get());
    // No store for rasters has been entered yet, so a relative output has nowhere to go.
    EXPECT_EQ(resolve("out/a.tif"), "failure");
    // Only the second path has "/org/" in it, so the other three stores must not be picked as long
    // as this one is known.
    for (const char* name : {"one", "org", "two", "three"})
        enter(path(std::string(name) + "/r"), "", storeFileShare | storeRasters, "{}");
    enter("/fileShares/data", "", storeFileShare, R"({"path": ")" + path("data") + R"("})");
    // Only "temp" was created above. The helper has to pass over the two folders that don't exist,
    // whichever it tries first.
    for (const char* name : {"lost1", "temp", "lost2"}) enter(path(name), "", storeFileShare | storeTemporary, "{}");
    // Stores are picked at random, so one right answer proves little. If all four stores were
    // candidates, 20 right picks in a row would happen about once in 4^20, or 10^12, runs.
    for (int i = 0; i < 20; ++i) {
        ASSERT_EQ(resolve("out/a.tif"), path("org/r/out/a.tif"));
        ASSERT_EQ(tempFolder(), path("temp"));
    }
    // Resolving an output also creates the folder for it.
    EXPECT_TRUE(std::filesystem::is_directory(path("org/r/out")));
    // Looking for a usable temporary folder must leave nothing behind in it.
    EXPECT_TRUE(std::filesystem::is_empty(path("temp")));
    // An output that climbs out of its store with ".." is an error and isn't moved elsewhere.
    EXPECT_EQ(resolve("../two/a.tif"), "failure");
    EXPECT_EQ(resolve("/fileShares/data/x/a.tif"), path("data/x/a.tif"));
    // A name matches only up to a '/', so "dataX" isn't in "data". A path in an unknown store is
    // merely not found, which differs from a failure.
    EXPECT_EQ(resolve("/fileShares/dataX/a.tif"), "none");
    // The path begins with a known name but leaves the share, so the beginning alone must not
    // decide.
    EXPECT_EQ(resolve("/fileShares/data/../../a.tif"), "failure");

    // Any command can resolve the path.
    std::filesystem::create_directory(path("data"));
    RasterWriter(path("data/a.tif"), formatNamed("TIFF"), {.columns = 5, .rows = 5}).finish();
    const auto raster = newPropertySet();
    // The command gets the site's name for the raster and has to translate it into the path of the
    // file written above.
    setProperty(raster.get(), "Raster", "/fileShares/data/a.tif");
    Variant answer;
    check(create<IRasterCommander>(classes::RasterCommander)
              ->Execute(Bstr("DeletePyramids"), Variant(raster), answer.out()));

    enter("/enterpriseDatabases/d", "", storeDatabase, R"({"adminUserName": "u", "adminPassword": "p"})");
    const auto connection = newPropertySet();
    // The path goes on below the name of the store, and the helper fills the property set that the
    // caller passes in.
    check(helper->GetConnectionProperties(Bstr("/enterpriseDatabases/d/t"), connection.get()));
    // The user "u" and the password "p" together make "up", so one comparison covers both.
    EXPECT_EQ(property(connection.get(), "USER").text() + property(connection.get(), "PASSWORD").text(), "up");
}

TEST_F(Stores, SiteTellsItsOwn) {
    std::thread([&] {  // a new thread knows no other stores
        // Hides the helper of the fixture, which belongs to the main thread and knows the stores
        // of earlier tests.
        const auto helper = create<IRasterStoreHelper>(classes::RasterStoreHelper);
        const auto site = make<Site>();
        // The folder has to be set before the site is connected, because the site puts it into its
        // list of raster stores. Its name begins with the name of this machine, as "node_TMP".
        site->ownFolder = path(SiteMachine::name() + "_TMP");
        std::filesystem::create_directory(site->ownFolder);
        // This store comes from the caller and not from the site, so it must survive each new
        // reading of the site's stores below.
        check(helper->RegisterInfo(Bstr("/cloudStores/mine"), Bstr("Google"), storeCloud,
                                   newJsonObject(parseJson(R"({"objectStore": "mine"})")).get()));
        // A property set isn't a site, and the helper must say so with an error.
        EXPECT_EQ(helper->SetServerConnection(newPropertySet().get()), E_FAIL);
        EXPECT_EQ(helper->SetServerConnection(site.query<IUnknown>().get()), S_OK);
        // Takes the text after any success code, so unlike told() it doesn't tell S_FALSE from
        // S_OK.
        const auto text = [&](HRESULT (IRasterStoreHelper::*operation)(BSTR*)) {
            Bstr out;
            return succeeded((helper.get()->*operation)(out.out())) ? out.str() : "failure";
        };
        // The site lists two shares for rasters, but one is this machine's own folder, so only
        // "/rasters" can be picked and the answer is certain in spite of the random choice.
        EXPECT_EQ(text(&IRasterStoreHelper::GetFileShareRasterStore), "/rasters");
        const std::string cloud = text(&IRasterStoreHelper::GetCloudRasterStore);  // any of the store's names
        EXPECT_TRUE(cloud == "https://storage.googleapis.com/c" || cloud == "/cloudStores/c") << cloud;
        EXPECT_EQ(text(&IRasterStoreHelper::GetDefaultTempFolder), "/kind0");
        EXPECT_EQ(text(&IRasterStoreHelper::GetServerPlatform), "linux");
        Bstr vsi;
        EXPECT_EQ(helper->ToVsiPath(Bstr("/cloudStores/c/a.tif"), vsi.out()), S_OK);
        // The site names Google as the provider of this store, hence the prefix "/vsigs/".
        EXPECT_EQ(vsi.str(), "/vsigs/c/a.tif");
        EXPECT_EQ(helper->IsRegistered(Bstr("/data/a.tif")), S_OK);
        EXPECT_EQ(helper->IsRegistered(Bstr("/temp/a.tif")), S_OK);
        // Folders of a single machine aren't shared stores.
        EXPECT_EQ(helper->IsRegistered(Bstr(site->ownFolder + "/a")), S_FALSE);
        Bstr folder, local, client;
        // On this machine both results are the same folder, and the joined texts compare them at
        // once.
        EXPECT_EQ(helper->GetLocalTempFolder(folder.out(), local.out()), S_OK);
        EXPECT_EQ(folder.str() + local.str(), site->ownFolder + site->ownFolder);
        // The folder "/data" of the share is replaced by its path for clients, "/client/data".
        // "Linux" fits the site's "linux" in spite of the capital letter.
        EXPECT_EQ(helper->GetClientPath(Bstr("/data/a.tif"), Bstr("Linux"), client.out()), S_OK);
        EXPECT_EQ(client.str(), "/client/data/a.tif");
        // The site has no path for clients on another platform, which is no failure.
        EXPECT_EQ(helper->GetClientPath(Bstr("/data/a.tif"), Bstr("Windows"), client.out()), S_FALSE);
        // Connecting took three calls, and none of the questions since then went back to the site.
        EXPECT_EQ(site->asked, 3);
        check(helper->Refresh(0));
        EXPECT_EQ(helper->IsRegistered(Bstr("/cloudStores/mine/a")), S_OK);
        // Refresh reads the site once more, so 3 + 3 = 6.
        EXPECT_EQ(site->asked, 6);

        // Another user may see other stores, so the first command for a new user reads them again.
        const auto environment = newPropertySet(), argument = newPropertySet();
        const ServerEnvironment serving(environment.get());
        for (const char* user : {"org::a", "org::a", "org::b"}) {
            Variant result;
            setProperty(argument.get(), "OrgAndUserId", user);
            check(create<IRasterCommander>(classes::RasterCommander)
                      ->Execute(Bstr("NoOp"), Variant(argument), result.out()));
            EXPECT_EQ(helper->IsRegistered(Bstr("/cloudStores/mine/a")), S_OK);
        }
        // The first and the third command bring a new user and cost three calls each, while the
        // second repeats the user and costs none: 6 + 3 + 0 + 3 = 12.
        EXPECT_EQ(site->asked, 12);

        site->isDiscreet = true;
        // The site now refuses to list its machines and folders. Refresh must still succeed, and
        // the shares must still be known.
        check(helper->Refresh(0));
        EXPECT_EQ(helper->IsRegistered(Bstr("/data/a.tif")), S_OK);
    })
        .join();
}

TEST_F(Stores, ListOfTheProcess) {
    // Entries for file shares and raster stores have no provider, and the raster store refers to
    // its cloud store by the site's name.
    files::write(path("list.json"), R"([
        {"path": "/cloudStores/listed", "provider": "Google", "info": {"objectStore": "listed"}},
        {"path": "/fileShares/listed", "info": {"path": "/data/listed"}},
        {"path": "/cloudStores/plain", "provider": "Google", "info": {"objectStore": "plain"}},
        {"path": "/rasterStores/r", "info": {"path": "/cloudStores/listed"}}])");
    ::setenv("LOCAL_DSL_PATH", path("list.json").c_str(), 1);
    // A new thread gets a helper of its own without the stores of earlier tests. The variable is
    // set before that helper is created.
    std::thread([&] {
        const auto own = create<IRasterStoreHelper>(classes::RasterStoreHelper);
        Bstr place, output;
        check(own->ResolvePath(Bstr("/fileShares/listed/a"), place.out()));
        EXPECT_EQ(place.str(), "/data/listed/a");
        const ServerEnvironment environment(newPropertySet().get());
        check(own->ResolvePath(Bstr("a.tif"), output.out()));
        // Of the two cloud stores only "listed" is named by a raster store, so the output must go
        // there and not to "plain". The result keeps the site's name of the store.
        EXPECT_EQ(output.str(), "/cloudStores/listed/a.tif");
    }).join();
    ::unsetenv("LOCAL_DSL_PATH");
}

}  // namespace
}  // namespace vexa

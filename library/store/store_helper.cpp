// RasterStoreHelper: the stores of the calling thread, for hosts and for the library's own commands.
#include <vexa/dataset.h>
#include <vexa/stores.h>

#include "command/new_command.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/properties_in.h"
#include "platform/core/scratch.h"
#include "store/known_stores.h"
#include "store/url_prefix.h"
#include "store/store_log.h"

#include <chrono>
#include <filesystem>
#include <map>
#include <unistd.h>

namespace vexa {
namespace {

// Ignores case. A text shorter than `start` is simply unequal, as substr stops at its end.
bool startsWith(std::string_view text, std::string_view start) {
    return equalNoCase(text.substr(0, start.size()), start);
}

// Most methods check their arguments and then work inside `guarded`, so that `fail` and `check`
// can be used freely there. S_FALSE mostly means "not found" and is a success code, so callers
// must compare with S_OK. Store lookups go through `stores_`. A method that changes the stores
// also has to clear or replace `registeredBytes_`, or `UnpackDataStoreInfos` would skip stores
// that it should register again.
class RasterStoreHelper final : public Object<RasterStoreHelper, IRasterStoreHelper, IDataStoreInfos> {
public:
    static constexpr Guid clsid = classes::RasterStoreHelper;
    static constexpr auto className = "RasterStoreHelper";
    static constexpr bool raisesErrors = true;
    static constexpr bool perThread = true;

    HRESULT ResolvePath(BSTR path, BSTR* physicalPath) override {
        if (!physicalPath) return E_POINTER;
        *physicalPath = nullptr;
        return !path ? E_INVALIDARG : giveFound(physicalPath, [&] { return stores_.resolve(bstrToUtf8(path)); });
    }

    // Copies the members of the store's description into `properties`. Without a site it answers
    // S_FALSE and leaves them untouched, while a path outside the stores is an error.
    HRESULT GetConnectionProperties(BSTR storePath, IPropertySet* properties) override {
        const std::string path = bstrToUtf8(storePath);
        if (path.empty() || !properties) return E_INVALIDARG;
        if (!stores_.servesSite()) return S_FALSE;
        return guarded([&] {
            const Store* store = stores().find(path);
            if (!store || !store->info.is_object()) fail(E_FAIL, path + " lies in no store.");
            copyMembers(store->info, properties);
            const std::string user = textIn(store->info, "adminUserName");
            const std::string password = textIn(store->info, "adminPassword");
            // The sign-in is added only as a pair, since half of it is of no use.
            if (user.empty() || password.empty()) return;
            setProperty(properties, "USER", user);
            setProperty(properties, "PASSWORD", password);
        });
    }

    // `info` may be null. The call then only tells whether the path lies in a store.
    HRESULT get_Info(BSTR path, IJSONObject** info) override {
        if (info) *info = nullptr;
        const std::string wanted = bstrToUtf8(path);
        if (wanted.empty()) return E_INVALIDARG;
        return guarded([&] {
            const Store* store = stores().find(wanted);
            if (!store) logStoreMessage(100, "get_Info: Not Found! [" + wanted + "]");
            if (!store) fail(E_FAIL, wanted + " lies in no store.");
            return info ? give(info, newJsonObject(store->info)) : S_OK;
        });
    }
    // Both answers are success codes, so a test for failure alone can't tell them apart.
    HRESULT IsRegistered(BSTR path) override {
        return guarded([&] { return stores().find(bstrToUtf8(path)) ? S_OK : S_FALSE; });
    }

    HRESULT GetDefaultTempFolder(BSTR* folder) override {
        return giveFound(folder, [&] {
            const std::string& own = stores_.site().temporaryFolder;
            return stores_.servesSite() && !own.empty() ? std::optional(own) : std::nullopt;
        });
    }
    // Prefers file shares for temporary files, then any file share, then the temporary folder of
    // the site. If there are shares but none can be written to, the call fails instead of going on
    // to the next choice.
    HRESULT GetTempFolder(BSTR* folder) override {
        if (!folder) return E_POINTER;
        *folder = nullptr;
        if (!stores_.servesSite()) return S_FALSE;
        return guarded([&] {
            const std::vector<Store>& all = stores().stores();
            // All bits of `kind` must be set. A test for any common bit would also accept ordinary
            // shares when temporary ones are wanted.
            const auto ofKind = [&](int32_t kind) {
                std::vector<std::string> names;
                for (const Store& store : all)
                    if ((store.kind & kind) == kind) names.push_back(store.name);
                return names;
            };
            std::vector<std::string> candidates = ofKind(storeFileShare | storeTemporary);
            if (candidates.empty()) candidates = ofKind(storeFileShare);
            if (candidates.empty()) return GetDefaultTempFolder(folder);
            // Starts at a random share to spread the load, then tries the others in turn. With
            // three shares and a start at 2, the order is 2, 0, 1.
            const size_t first = randomBelow(candidates.size());
            for (size_t i = 0; i < candidates.size(); ++i)
                if (const std::string& one = candidates[(first + i) % candidates.size()]; canWrite(one))
                    return give(folder, one);
            fail(E_UNEXPECTED, "No Temp Folder!");
        });
    }
    // `folder` is required and `localFolder` optional. The second is filled only if a folder of
    // this very machine is found, so a null there tells the caller that the folder is shared.
    HRESULT GetLocalTempFolder(BSTR* folder, BSTR* localFolder) override {
        if (localFolder) *localFolder = nullptr;
        if (!folder) return E_POINTER;
        *folder = nullptr;
        if (!stores_.servesSite()) return S_FALSE;
        return guarded([&] {
            // The buffer is filled with zeros and its last byte is kept out of the call, so the
            // name stays terminated even if it is cut off.
            char name[256] = "";
            ::gethostname(name, sizeof name - 1);
            // Builds the same form as the survey of the site does, "node1_tmp" for "Node1.lan".
            // Change both together.
            const std::string machine(name), own = lowerCase(machine.substr(0, machine.find('.')) + "_tmp");
            const std::vector<std::string>& folders = stores_.site().machineFolders;
            for (const std::string& one : folders)
                if (lowerCase(one).find(own) != std::string::npos && std::filesystem::is_directory(one)) {
                    if (localFolder) check(give(localFolder, one));
                    return give(folder, one);
                }
            // If the site has machine folders but none fits this machine, a shared folder is
            // chosen. If it has none at all, its default is used.
            return folders.empty() ? GetDefaultTempFolder(folder) : GetTempFolder(folder);
        });
    }

    HRESULT GetFileShareRasterStore(BSTR* store) override {
        return giveFound(store,
                         [&] { return stores_.pick(storeFileShare | storeRasters, "No file share raster store"); });
    }
    HRESULT GetCloudRasterStore(BSTR* store) override {
        return giveFound(store, [&] { return stores_.pick(storeCloud | storeRasters, "No cloud raster store"); });
    }
    // Kinds 5 and 10 name something in a database: the name is appended to the path of the
    // database store, with a '/' between. For other kinds, `name` is a path to resolve.
    HRESULT GetStorePath(BSTR name, int32_t kind, BSTR* path) override {
        if (kind != 5 && kind != 10) return ResolvePath(name, path);
        return giveFound(path,
                         [&] { return stores_.pick(storeDatabase, "No SQL data store") + "/" + bstrToUtf8(name); });
    }
    // Lists the cloud stores whose name is an existing file. Each name ends with ';' and goes to
    // the front, so the stores A and B give "B;A;". Without a match the text is empty, which
    // `giveFound` doesn't treat as missing.
    HRESULT GetPublicStores(BSTR* list) override {
        return giveFound(list, [&] {
            std::string names;
            for (const Store& store : stores().stores())
                if ((store.kind & storeCloud) && !isWholeName(store.name) && fileExists(store.name))
                    names.insert(0, store.name + ";");
            return names;
        });
    }

    HRESULT ToCloudStorePath(BSTR path, BSTR* cloudStorePath) override {
        return inForm(path, "/cloudStores/", cloudStorePath);
    }
    HRESULT ToVsiPath(BSTR path, BSTR* vsiPath) override { return inForm(path, "/vsi", vsiPath); }
    // Translates a path on the server into the one that clients use. With the store's path
    // "/data/maps" and the client path "/mnt/maps", the rest "/a.tif" of "/data/maps/a.tif" is
    // joined to "/mnt/maps".
    HRESULT GetClientPath(BSTR path, BSTR platform, BSTR* clientPath) override {
        return guarded(clientPath, [&] {
            const std::string wantedPlatform = lowerCase(bstrToUtf8(platform));
            // The wanted platform need only occur in that of the site, in any case. An empty one
            // fits every site.
            if (lowerCase(stores_.site().platform).find(wantedPlatform) == std::string::npos) return S_FALSE;
            const std::string wanted = normalPath(bstrToUtf8(path));
            const Store* store = stores().find(wanted);
            if (!store) return S_FALSE;
            const std::string client = textIn(store->info, "clientPath"), own = normalPath(textIn(store->info, "path"));
            // The store may have been found by another name than its "path". Without this test,
            // substr would cut at a place that has nothing to do with the wanted path, or throw if
            // that is shorter.
            if (client.empty() || !liesBelow(wanted, own)) return S_FALSE;
            return give(clientPath, joinedPath(client, std::string_view(wanted).substr(own.size())));
        });
    }

    // ---- providers of cloud storage

    HRESULT FindProvider(BSTR idOrPath, int32_t* index) override {
        if (!index) return E_POINTER;
        *index = -1;
        const std::string wanted = bstrToUtf8(idOrPath);
        if (wanted.empty()) return E_INVALIDARG;
        return guarded([&] {
            *index = providers().find(wanted);
            return *index < 0 ? S_FALSE : S_OK;
        });
    }
    // An unknown index gives S_FALSE and no object, not an error.
    HRESULT GetProvider(int32_t index, IJSONObject** provider) override {
        return guarded(provider, [&] {
            const Json* found = providers().providerAt(index);
            return found ? give(provider, newJsonObject(*found)) : S_FALSE;
        });
    }
    HRESULT GetProviderId(int32_t index, BSTR* id) override {
        return giveFound(id, [&]() -> std::optional<std::string> {
            const Json* found = providers().providerAt(index);
            return found ? std::optional(textIn(*found, "id")) : std::nullopt;
        });
    }
    HRESULT GetProviderIds(BSTR* ids) override {
        return giveFound(ids, [&]() -> std::optional<std::string> {
            std::string all;
            for (const Json& one : providers().list())
                if (const std::string id = textIn(one, "id"); !id.empty()) all += (all.empty() ? "" : ",") + id;
            // Changes ASCII letters only, independent of the locale. The bytes of other characters
            // in UTF-8 lie outside this range and stay intact. "Azure,Amazon" becomes
            // "AZURE,AMAZON".
            for (char& c : all)
                if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
            return all.empty() ? std::nullopt : std::optional(all);
        });
    }
    // An unknown provider is an error, raised by `regionsOf`. A known one without named regions
    // gives S_FALSE.
    HRESULT GetRegionNames(BSTR provider, BSTR* names) override {
        return giveFound(names, [&]() -> std::optional<std::string> {
            std::string all;
            for (const Json& region : regionsOf(provider))
                if (const std::string name = textIn(region, "name"); !name.empty())
                    all += (all.empty() ? "" : ",") + name;
            return all.empty() ? std::nullopt : std::optional(all);
        });
    }
    // Here S_FALSE comes with a value: if no region matches, the endpoint of the first one is
    // given as a default. Callers that need an exact match have to compare the result with S_OK.
    HRESULT GetRegionEndpoint(int32_t index, BSTR regionOrUrl, BSTR* endpoint) override {
        return guarded(endpoint, [&] {
            const Json* provider = providers().providerAt(index);
            if (!provider) return E_INVALIDARG;
            if (const Json* region = providers().region(index, bstrToUtf8(regionOrUrl)))
                return give(endpoint, textIn(*region, "endpoint"));
            const Json& regions = listIn(*provider, "regions");
            if (regions.empty()) fail(E_FAIL, "The service has no regions.");
            check(give(endpoint, textIn(regions.front(), "endpoint")));
            return S_FALSE;
        });
    }
    HRESULT GetRegionId(int32_t index, BSTR url, BSTR* id) override {
        if (id) *id = nullptr;
        return giveFound(id, [&]() -> std::optional<std::string> {
            // Keeps an unknown provider, which is an error, apart from an unknown region, which
            // gives S_FALSE.
            if (!providers().providerAt(index)) fail(E_INVALIDARG, "There is no such service.");
            const Json* region = providers().region(index, bstrToUtf8(url));
            return region ? std::optional(textIn(*region, "id")) : std::nullopt;
        });
    }
    // The id must match exactly, case included, unlike the search in `Providers::region`.
    HRESULT GetRegionName(BSTR provider, BSTR regionId, BSTR* name) override {
        if (!provider || !regionId) return E_POINTER;
        return giveFound(name, [&] {
            for (const Json& region : regionsOf(provider))
                if (textIn(region, "id") == bstrToUtf8(regionId)) return textIn(region, "name");
            fail(E_FAIL, "The service has no such region.");
        });
    }
    HRESULT GetProviderOptions(BSTR provider, IPropertySet** options) override {
        if (!provider) return E_INVALIDARG;
        return guarded(options, [&] { return give(options, optionsOf(bstrToUtf8(provider))); });
    }
    // Lists the same options as `GetProviderOptions`, so the names that `optionsOf` adds for every
    // provider appear here too.
    HRESULT GetProviderOptionNames(BSTR provider, BSTR* names) override {
        if (!provider) return E_INVALIDARG;
        return giveFound(names, [&] {
            std::string joined;
            for (const auto& [name, value] : propertiesIn(optionsOf(bstrToUtf8(provider)).get()))
                joined += (joined.empty() ? "" : ",") + name;
            return joined;
        });
    }

    // ---- registered stores

    HRESULT RegisterInfo(BSTR name, BSTR provider, int32_t kind, IJSONObject* info) override {
        if (!name) return E_INVALIDARG;
        return guarded([&] {
            // The new store may replace one of the packed stores. Without this, the same pack
            // would be skipped next time and couldn't restore it.
            registeredBytes_.clear();
            stores_.registerStore(bstrToUtf8(name), bstrToUtf8(provider), kind, info ? jsonOf(info) : Json());
        });
    }
    // The name comes from the connection, the provider and the description from the store that it
    // opens. An object of another kind leaves `opened` empty and ends in the failure below.
    HRESULT RegisterCloudConnection(IUnknown* connection) override {
        return guarded([&] {
            const auto cloud = queryAs<ICloudConnection>(connection);
            Ref<IUnknown> opened;
            if (cloud) check(cloud->get_Store(opened.out()));
            const auto store = opened.query<ICloudStore>();
            if (!store) fail(E_INVALIDARG, "This is no connection to a cloud store.");
            Bstr name, provider;
            Ref<IJSONObject> info;
            check(cloud->get_Name(name.out()));
            check(store->get_Provider(provider.out()));
            check(store->get_Info(info.out()));
            return RegisterInfo(name, provider, storeCloud, info.get());
        });
    }

    // `maximumAge` is in seconds. With 60, a second call after 10 seconds does nothing, unless the
    // user has an organisation, in which case the site is forgotten every time. The first call
    // always refreshes, since no time is recorded yet. The steady clock keeps the age right when
    // the system time is changed.
    HRESULT Refresh(int32_t maximumAge) override {
        return guarded([&] {
            const auto now = std::chrono::steady_clock::now();
            if (refreshTime_ && now - *refreshTime_ <= std::chrono::seconds(maximumAge) && organisationOfUser().empty())
                return;
            refreshTime_ = now;
            registeredBytes_.clear();
            stores_.forgetSite();
        });
    }
    HRESULT GetServerConnection(IUnknown** connection) override {
        return guarded(connection, [&] {
            if (!stores_.connection()) fail(E_FAIL, "There is no connection to a site.");
            return give(connection, Ref<IUnknown>(stores_.connection()));
        });
    }
    // Takes either the administration object of a site or a name from which a connection can be
    // opened. A given site object leaves `url_` empty, so a later connection by name isn't
    // mistaken for the current one.
    HRESULT SetServerConnection(IUnknown* connection) override {
        return guarded([&] {
            auto site = queryAs<ISiteAdministration>(connection);
            std::string url;
            if (!site) {
                Ref<IPropertySet> properties;
                Ref<IUnknown> openedConnection, siteObject;
                if (const auto name = queryAs<ISiteConnectionName>(connection))
                    check(name->get_Properties(properties.out()));
                if (const Variant value = property(properties.get(), "URL"); value.type() == VT_BSTR)
                    url = value.text();
                // The same site again: returning here avoids opening another connection and keeps
                // the stores that are already known.
                if (!url.empty() && equalNoCase(url, url_)) return;
                // If one of these interfaces is missing, the next reference stays empty, and the
                // test at the end reports all such cases with one message.
                if (const auto name = queryAs<IName>(connection)) check(name->Open(openedConnection.out()));
                if (const auto way = openedConnection.query<ISiteConnection>()) check(way->get_Site(siteObject.out()));
                site = siteObject.query<ISiteAdministration>();
                if (!site) fail(E_FAIL, "This is no connection to a site.");
            }
            // Reached only after the site was opened, so a failed attempt leaves the earlier
            // connection and its URL in place.
            url_ = std::move(url);
            registeredBytes_.clear();
            stores_.connect(std::move(site));
        });
    }
    HRESULT GetServerPlatform(BSTR* platform) override {
        return giveFound(platform, [&] {
            const std::string& told = stores_.site().platform;
            return told.empty() ? std::nullopt : std::optional(told);
        });
    }

    // Keys and value must not be empty, so a stored value can be replaced but not removed.
    HRESULT SetKeyedValue(BSTR key1, BSTR key2, BSTR value) override {
        return guarded([&] {
            const std::string first = bstrToUtf8(key1), second = bstrToUtf8(key2), text = bstrToUtf8(value);
            if (first.empty() || second.empty() || text.empty()) return E_POINTER;
            // The value ends at the first null character, as a BSTR can hold more after it.
            values_[{first, second}] = text.substr(0, text.find('\0'));
            return S_OK;
        });
    }
    // Empty keys give E_POINTER and unknown ones E_FAIL. Keys are compared with case.
    HRESULT GetKeyedValue(BSTR key1, BSTR key2, BSTR* value) override {
        return guarded(value, [&] {
            const std::string first = bstrToUtf8(key1), second = bstrToUtf8(key2);
            if (first.empty() || second.empty()) return E_POINTER;
            const auto found = values_.find({first, second});
            return found == values_.end() ? E_FAIL : give(value, found->second);
        });
    }

    // Writes a property set with "Name", "Info" and "Type" for every store, the form that
    // `UnpackDataStoreInfos` reads. `infos` stays empty until all of them are packed.
    HRESULT PackDataStoreInfos(VARIANT* infos) override {
        if (!infos) return E_INVALIDARG;
        *infos = {};
        return guarded([&] {
            const auto packedStores = create<IVariantArray>(classes::VariantArray);
            for (const Store& store : stores().stores()) {
                const auto one = newPropertySet();
                setProperty(one.get(), "Name", store.name);
                // A store without a description gets an empty text, which unpacking turns back
                // into null.
                setProperty(one.get(), "Info", store.info.is_null() ? "" : store.info.dump());
                setProperty(one.get(), "Type", store.kind);
                check(packedStores->Add(Variant(one)));
            }
            *infos = PackObject(packedStores.get()).detach();
        });
    }
    // Adds the packed stores to those that are known and doesn't remove others.
    HRESULT UnpackDataStoreInfos(VARIANT infos) override {
        return guarded([&] {
            const Variant packedInfos(infos);
            if (!packedInfos.isArray()) fail(E_INVALIDARG, "These are no packed stores.");
            std::vector<uint8_t> bytes = packedInfos.list<uint8_t>();
            if (bytes == registeredBytes_) return S_OK;  // each command of a batch brings the same stores
            const auto all = UnpackObject(packedInfos).query<IVariantArray>();
            if (!all) return E_NOINTERFACE;
            std::vector<Store> parsedStores;  // parsed completely before any is registered
            for (const Variant& element : elementsOf(all.get())) {
                const auto one = element.object<IPropertySet>();
                if (!one) fail(E_FAIL, "These are no packed stores.");
                const std::string info = property(one.get(), "Info").text();
                parsedStores.push_back({property(one.get(), "Name").text(), property(one.get(), "Type", 0),
                                        info.empty() ? Json() : parseJson(info)});
            }
            for (const Store& store : parsedStores) stores_.add(store);
            // Remembered last. If a store can't be added, the same pack isn't taken for registered
            // and is tried again.
            registeredBytes_ = std::move(bytes);
            return S_OK;
        });
    }

private:
    StoreRegistry& stores() { return stores_.registry(); }
    Providers& providers() { return stores_.providers(); }

    // Returns the text that `find` gives; S_FALSE and null when it is empty.
    template<class Find> HRESULT giveFound(BSTR* out, Find&& find) {
        return guarded(out, [&] {
            const std::optional<std::string> found = find();
            return found ? give(out, *found) : S_FALSE;
        });
    }

    // A path already in the wanted form is returned as it is. Paths of file shares and raster
    // stores are resolved instead, so the result may lack the wanted form. Everything else is left
    // to the registry of stores.
    HRESULT inForm(BSTR path, const char* form, BSTR* out) {
        if (!path) return E_INVALIDARG;
        return giveFound(out, [&]() -> std::optional<std::string> {
            const std::string wanted = bstrToUtf8(path);
            if (startsWith(wanted, form)) return wanted;
            if (startsWith(wanted, "/fileShares/") || startsWith(wanted, "/rasterStores/"))
                return stores_.resolve(wanted);
            return stores().inForm(wanted, form);
        });
    }

    // Tries it by writing an empty file with a unique name, because permissions alone don't tell
    // whether a network share accepts files. Any exception counts as "no", so that the caller can
    // try the next folder.
    static bool canWrite(const std::string& folder) {
        try {
            if (!std::filesystem::is_directory(folder)) return false;
            const std::string probe = joinPath(folder, GetUniqueName());
            // Declared before the file is written, so that its destructor also runs when writing
            // fails.
            const ScratchFileHelper scratch(probe);
            replaceFile(probe, "");
            return true;
        } catch (const std::exception&) {
            return false;
        }
    }

    // Goes through a JSON object, which hands out its members as variants that a property set can
    // take.
    static void copyMembers(const Json& from, IPropertySet* to) {
        const Ref<IJSONObject> object = newJsonObject(from);
        int32_t count = 0;
        check(object->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            Bstr name;
            Variant value;
            check(object->GetMember(i, name.out(), value.out()));
            setProperty(to, name.str(), value);
        }
    }

    // Returns a copy, so callers can loop over it directly. An unknown provider passes through as
    // -1 and null and ends in the failure here.
    Json regionsOf(BSTR provider) {
        const Json* found = providers().providerAt(providers().find(bstrToUtf8(provider)));
        if (!found) fail(E_FAIL, "There is no such service.");
        return listIn(*found, "regions");
    }

    // An empty list gives E_PENDING, to set it apart from an unknown provider, which just gets the
    // common options below.
    Ref<IPropertySet> optionsOf(const std::string& provider) {
        if (providers().list().empty()) fail(E_PENDING, "The list of cloud services isn't there.");
        const auto options = newPropertySet();
        for (const Json& one : providers().list())
            if (!provider.empty() && equalNoCase(textIn(one, "id"), provider))
                copyMembers(objectIn(one, "options"), options.get());
        // Added with empty values for any provider, known or not, so that their names are offered
        // as well.
        for (const char* name :
             {"QRN_DEEP_CRAWL", "QRN_TOKEN_SERVICE_API", "QRN_TOKEN_OPTION_NAME", "GDAL_DISABLE_READDIR_ON_OPEN"})
            setProperty(options.get(), name, Variant());
        return options;
    }

    KnownStores stores_;
    std::string url_;  // the URL of the site's connection
    std::vector<uint8_t>
        registeredBytes_;  // the packed stores that were registered last; cleared by every other change
    // The values of `SetKeyedValue`, under both keys together. They are kept when the site or the
    // stores change.
    std::map<std::pair<std::string, std::string>, std::string> values_;
    // Empty until the first `Refresh`.
    std::optional<std::chrono::steady_clock::time_point> refreshTime_;
};
REGISTER_CLASS(RasterStoreHelper);

}  // namespace
}  // namespace vexa

/*
 * Asks a server site for its machines, stores and folders and collects the answers in one
 * `SiteStores`. `storesOf` runs a `Survey`, which sends its queries through `SiteClient`, walks
 * the answers with `forEach` and reads most entries as an `Item`. What the earlier steps learn,
 * the machine names and the cloud stores meant for rasters, decides how later entries are
 * classified, so the order of the steps matters. A failure in one entry is logged, and the walk
 * goes on.
 */
#include "store/site_stores.h"
#include "store/store_log.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"

#include <algorithm>
#include <functional>
#include <thread>

namespace vexa {
namespace {

constexpr int32_t fileShare = storeOfSite | storeFileShare, cloud = storeOfSite | storeCloud;

void logProblem(const std::string& text) { logStoreMessage(1, text); }
// `get` receives the address for the text and returns an HRESULT. A failure leaves as an
// exception, which `forEach` catches when the call comes from its `work`.
template<class Get> std::string textFrom(Get&& get) {
    Bstr text;
    check(get(text.out()));
    return text.str();
}

// Only failure codes count as no answer. A success code such as S_FALSE passes.
bool isTold(HRESULT answer, const std::string& what) {
    if (failed(answer)) logProblem("The site doesn't tell its " + what + ", code = " + numberText(answer));
    return !failed(answer);
}

// Null means that the request gave nothing, so callers can pass the result of `ask` or
// `fileShares` on unchecked. Whatever `work` added before it failed stays added.
void forEach(const Ref<IEnumSite>& items, const std::function<void(const Ref<IUnknown>&)>& work) {
    if (!items) return;
    check(items->Reset());
    // Next reports the end with S_FALSE, which is no failure, so `check` lets it through and the
    // comparison ends the loop. A null item ends it as well.
    for (Ref<IUnknown> item; check(items->Next(item.out())) == S_OK && item;) {
        try {
            work(item);
        } catch (const Failure& failure) {  // one bad description must not hide the other stores
            logProblem("A store of the site can't be used: " + failure.text());
        }
    }
}

// Holds the query interface of the site together with the options that accompany every request of
// `ask`.
class SiteClient {
public:
    // Throws if the site doesn't offer the query interface, so a `Survey` of such a site is never
    // constructed.
    explicit SiteClient(const Ref<ISiteQuery>& site) : site_(site) {
        if (!site_) fail(E_FAIL, "The site can't be asked for its stores.");
        setProperty(options_.get(), "useHttps", true);
        setProperty(options_.get(), "decrypt", true);
    }
    // `tries` is the number of attempts while the site is busy.
    Ref<IEnumSite> ask(const char* path, int32_t mode, int tries = 1) const {
        // With six tries there are at most five pauses of 3 to 20 seconds each, so 100 seconds of
        // waiting at worst. The result is null after the last failed try.
        for (;; --tries) {
            Ref<IEnumSite> items;
            const HRESULT answer = site_->GetItemsWith(Bstr(path), mode, options_.get(), items.out());
            if (isTold(answer, path)) return items;
            // E_FAIL is taken as final and isn't repeated, even if tries are left.
            if (tries <= 1 || answer == E_FAIL) return nullptr;
            // The pause is random, so that workers don't repeat their requests at the same time.
            std::this_thread::sleep_for(std::chrono::seconds(3 + randomBelow(18)));
        }
    }
    // Unlike `ask`, it sends no options, tries once and doesn't log a failure.
    Ref<IEnumSite> fileShares() const {
        Ref<IEnumSite> items;
        return failed(site_->GetItems(Bstr("/fileShares"), 1, items.out())) ? nullptr : items;
    }

private:
    const Ref<ISiteQuery> site_;
    const Ref<IPropertySet> options_ = newPropertySet();
};

// Reads the path and the description on construction. An object of another kind throws, so
// `forEach` logs it and moves on. `info` stays null if the site gives no description, which is why
// callers test is_object().
struct Item {
    explicit Item(const Ref<IUnknown>& from) : item(from.query<ISiteItem>()) {
        if (!item) fail(E_INVALIDARG, "It is no store.");
        path = textFrom([&](BSTR* out) { return item->get_Path(out); });
        Ref<IJSONObject> told;
        check(item->get_Info(told.out()));
        if (told) info = jsonOf(told.get());
    }
    // Stores the path under which clients reach the folder. An empty answer adds no member, so
    // readers can tell that there is none.
    void addClientPath(Json& to) const {
        const std::string client = textFrom([&](BSTR* out) { return item->get_ClientPath(out); });
        if (!client.empty()) to["clientPath"] = client;
    }
    Ref<ISiteItem> item;
    std::string path;
    Json info;
};

// Requests one kind of store after the other. Raster stores come first, because they name the stores in which rasters
// may be written.
class Survey {
public:
    // Keeps a reference, so the site has to outlive the survey.
    explicit Survey(ISiteAdministration& site) : site_(site), siteClient_(queryAs<ISiteQuery>(&site)) {}

    // Machines come before raster stores, which are compared with `machines_`, and raster stores
    // before cloud stores, which are compared with `cloudForRasters_`. The result is moved out, so
    // run it once per object.
    SiteStores run() {
        readMachines();
        readRasterStores();
        readFileShares();
        readCloudStores();
        forEach(siteClient_.ask("/enterpriseDatabases", 3, 6), [&](const Ref<IUnknown>& one) {
            const Item item(one);
            if (item.info.is_object()) add(item.path, storeOfSite | storeDatabase, item.info);
        });
        readFolders();
        return std::move(siteStores_);
    }

private:
    // Drops entries without a name, since stores are looked up by name.
    void add(const std::string& name, int32_t kind, const Json& info, const std::string& provider = {}) {
        if (!name.empty()) siteStores_.stores.push_back({{name, kind, info}, provider});
    }

    void readMachines() {
        Ref<IEnumSite> listed;
        if (!isTold(site_.get_Machines(listed.out()), "machines")) return;
        forEach(listed, [&](const Ref<IUnknown>& item) {
            const std::string name = textFrom([&](BSTR* out) { return item.query<ISiteMachine>()->get_Name(out); });
            // "Node1.lan" becomes "node1_tmp". `readRasterStores` looks for this text in the paths
            // of raster stores.
            machines_.push_back(lowerCase(name.substr(0, name.find('.')) + "_tmp"));
            // If several machines tell their platform, the last one stays.
            if (const auto machine = item.query<ISitePlatform>())
                siteStores_.platform = textFrom([&](BSTR* out) { return machine->get_Platform(out); });
        });
    }

    // Registers a store twice: under the path it points to, marked for rasters, and under its own
    // path in the site, without that mark. Either name then leads to the same description.
    void readRasterStores() {
        forEach(siteClient_.ask("/rasterStores", 1), [&](const Ref<IUnknown>& one) {
            const Item item(one);
            Json connection = parseJson(textIn(item.info, "connectionString"));
            const std::string path = textIn(connection, "path"), lowerPath = lowerCase(path);
            if (equalNoCase(textIn(item.info, "connectionType"), "fileShare")) {
                const auto isNamed = [&](const std::string& machine) {
                    return lowerPath.find(machine) != lowerPath.npos;
                };
                // A path such as "/data/node1_tmp" belongs to a single machine. It is kept as a
                // folder for temporary files and doesn't become a store.
                if (std::ranges::any_of(machines_, isNamed)) return siteStores_.machineFolders.push_back(path);
                item.addClientPath(connection);
                add(path, fileShare | storeRasters, connection);
                add(item.path, fileShare, connection);
            } else if (lowerPath.starts_with("/cloudstores/")) {
                add(path, cloud | storeRasters, connection);
                add(item.path, cloud, connection);
                // Remembered in lower case for `readCloudStores`, which marks the cloud store of
                // this name for rasters.
                cloudForRasters_.push_back(lowerPath);
            }
        });
    }

    void readFileShares() {
        forEach(siteClient_.fileShares(), [&](const Ref<IUnknown>& one) {
            Item item(one);
            Ref<IPropertySet> properties;
            check(item.item->get_Properties(properties.out()));
            const Variant path = property(properties.get(), "path");
            // Without a physical path as text there is nothing to register.
            if (item.path.empty() || path.type() != VT_BSTR) return;
            item.addClientPath(item.info);
            // The share's name in the site tells its use. Shares for rasters or temporary files
            // are registered only under their physical path, ordinary ones also under their path
            // in the site.
            const int32_t use = item.path.find("/_raster_store") != std::string::npos  ? storeRasters
                                : item.path.find("/_raster_temp") != std::string::npos ? storeTemporary
                                                                                       : 0;
            add(path.text(), fileShare | use, item.info);
            if (use == 0) add(item.path, fileShare, item.info);
        });
    }

    void readCloudStores() {
        forEach(siteClient_.ask("/cloudStores", 0, 6), [&](const Ref<IUnknown>& one) {
            const Item item(one);
            if (!item.info.is_object()) return;
            // Works only after `readRasterStores` has filled the list. Both sides are in lower
            // case, so the spelling may differ.
            const bool rasters = std::ranges::find(cloudForRasters_, lowerCase(item.path)) != cloudForRasters_.end();
            add(item.path, rasters ? cloud | storeRasters : cloud, item.info,
                textFrom([&](BSTR* out) { return item.item->get_Provider(out); }));
        });
    }

    void readFolders() {
        Ref<IEnumSite> folders;
        if (!isTold(site_.get_Folders(folders.out()), "folders")) return;
        forEach(folders, [&](const Ref<IUnknown>& item) {
            // Stays -1 for a folder that doesn't tell its kind, so that it isn't taken for kind 0.
            // The first folder of kind 0 with a path becomes the temporary folder.
            int32_t kind = -1;
            if (const auto folder = item.query<ISiteFolderKind>()) check(folder->get_Kind(&kind));
            if (kind == 0 && siteStores_.temporaryFolder.empty())
                siteStores_.temporaryFolder =
                    textFrom([&](BSTR* out) { return item.query<ISiteFolder>()->get_Path(out); });
        });
    }

    ISiteAdministration& site_;
    const SiteClient siteClient_;
    std::vector<std::string> machines_, cloudForRasters_;  // in lower case
    SiteStores siteStores_;
};

}  // namespace

SiteStores storesOf(ISiteAdministration& site) { return Survey(site).run(); }

}  // namespace vexa

#include "store/site_stores.h"

#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/core/trace.h"

#include <algorithm>
#include <functional>
#include <thread>

namespace vexa {
namespace {

constexpr int32_t fileShare = storeOfSite | storeFileShare, cloud = storeOfSite | storeCloud;

void tell(const std::string& text) {
    if (traces(1)) writeTrace("RasterStoreHelper", text);
}
template<class Get> std::string textFrom(Get&& get) {
    Bstr text;
    check(get(text.out()));
    return text.str();
}

void forEach(const Ref<IEnumSite>& items, const std::function<void(const Ref<IUnknown>&)>& work) {
    if (!items) return;
    check(items->Reset());
    for (Ref<IUnknown> item; check(items->Next(item.out())) == S_OK && item;) {
        try {
            work(item);
        } catch (const Failure& failure) {  // one bad description doesn't hide the other stores
            tell("A store of the site can't be used: " + failure.text());
        }
    }
}

class Questions {
public:
    explicit Questions(const Ref<ISiteQuery>& site) : site_(site) {
        setProperty(options_.get(), "useHttps", true);
        setProperty(options_.get(), "decrypt", true);
    }
    // `tries`: how often a busy site is asked.
    Ref<IEnumSite> ask(const char* path, int32_t mode, int tries = 1) const {
        for (;; --tries) {
            Ref<IEnumSite> items;
            const HRESULT answer = site_->GetItemsWith(Bstr(path), mode, options_.get(), items.out());
            if (!failed(answer)) return items;
            tell(std::string("The site doesn't tell its ") + path + ", code = " + numberText(answer));
            if (tries <= 1 || answer == E_FAIL) return nullptr;
            std::this_thread::sleep_for(std::chrono::seconds(3 + randomBelow(18)));  // not all workers at once
        }
    }
    Ref<IEnumSite> fileShares() const {
        Ref<IEnumSite> items;
        return failed(site_->GetItems(Bstr("/fileShares"), 1, items.out())) ? nullptr : items;
    }

private:
    const Ref<ISiteQuery> site_;
    const Ref<IPropertySet> options_ = newPropertySet();
};

struct Item {
    explicit Item(const Ref<IUnknown>& from) : item(from.query<ISiteItem>()) {
        if (!item) fail(E_INVALIDARG, "It is no store.");
        path = textFrom([&](BSTR* out) { return item->get_Path(out); });
        Ref<IJSONObject> told;
        check(item->get_Info(told.out()));
        if (told) info = jsonOf(told.get());
    }
    void addClientPath(Json& to) const {
        const std::string client = textFrom([&](BSTR* out) { return item->get_ClientPath(out); });
        if (!client.empty()) to["clientPath"] = client;
    }
    Ref<ISiteItem> item;
    std::string path;
    Json info;
};

}  // namespace

SiteStores storesOf(ISiteAdministration& site) {
    SiteStores found;
    const auto add = [&](const std::string& name, int32_t kind, const Json& info, const std::string& provider = {}) {
        if (!name.empty()) found.stores.push_back({{name, kind, info}, provider});
    };
    const auto query = queryAs<ISiteQuery>(&site);
    if (!query) fail(E_FAIL, "The site can't be asked for its stores.");
    const Questions questions(query);

    std::vector<std::string> machines;
    Ref<IEnumSite> listed;
    check(site.get_Machines(listed.out()));
    forEach(listed, [&](const Ref<IUnknown>& item) {
        const std::string name = textFrom([&](BSTR* out) { return item.query<ISiteMachine>()->get_Name(out); });
        machines.push_back(lowerCase(name.substr(0, name.find('.')) + "_tmp"));
        if (const auto machine = item.query<ISitePlatform>())
            found.platform = textFrom([&](BSTR* out) { return machine->get_Platform(out); });
    });

    std::vector<std::string> forRasters;  // cloud stores
    forEach(questions.ask("/rasterStores", 1), [&](const Ref<IUnknown>& one) {
        const Item item(one);
        Json connection = parseJson(textIn(item.info, "connectionString"));
        const std::string path = textIn(connection, "path"), lower = lowerCase(path);
        if (equalNoCase(textIn(item.info, "connectionType"), "fileShare")) {
            if (std::ranges::any_of(machines, [&](const std::string& name) { return lower.find(name) != lower.npos; }))
                return found.machineFolders.push_back(path);
            item.addClientPath(connection);
            add(path, fileShare | storeRasters, connection);
            add(item.path, fileShare, connection);
        } else if (lower.starts_with("/cloudstores/")) {
            add(path, cloud | storeRasters, connection);
            add(item.path, cloud, connection);
            forRasters.push_back(lower);
        }
    });
    forEach(questions.fileShares(), [&](const Ref<IUnknown>& one) {
        Item item(one);
        Ref<IPropertySet> properties;
        check(item.item->get_Properties(properties.out()));
        const Variant path = property(properties.get(), "path");
        if (item.path.empty() || path.type() != VT_BSTR) return;
        item.addClientPath(item.info);
        const int32_t use = item.path.find("/_raster_store") != std::string::npos  ? storeRasters
                            : item.path.find("/_raster_temp") != std::string::npos ? storeTemporary
                                                                                   : 0;
        add(path.text(), fileShare | use, item.info);
        if (use == 0) add(item.path, fileShare, item.info);
    });
    forEach(questions.ask("/cloudStores", 0, 6), [&](const Ref<IUnknown>& one) {
        const Item item(one);
        if (!item.info.is_object()) return;
        const bool rasters = std::ranges::find(forRasters, lowerCase(item.path)) != forRasters.end();
        add(item.path, rasters ? cloud | storeRasters : cloud, item.info,
            textFrom([&](BSTR* out) { return item.item->get_Provider(out); }));
    });
    forEach(questions.ask("/enterpriseDatabases", 3, 6), [&](const Ref<IUnknown>& one) {
        const Item item(one);
        if (item.info.is_object()) add(item.path, storeOfSite | storeDatabase, item.info);
    });

    Ref<IEnumSite> folders;
    check(site.get_Folders(folders.out()));
    forEach(folders, [&](const Ref<IUnknown>& item) {
        int32_t kind = -1;
        if (const auto folder = item.query<ISiteFolderKind>()) check(folder->get_Kind(&kind));
        if (kind == 0 && found.temporaryFolder.empty())
            found.temporaryFolder = textFrom([&](BSTR* out) { return item.query<ISiteFolder>()->get_Path(out); });
    });
    return found;
}

}  // namespace vexa

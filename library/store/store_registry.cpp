/*
 * Keeps the stores in a flat list, where one store can stand under several names that are tied
 * together only by equal descriptions. A lookup finds the longest name that contains a path, and a
 * translation swaps that name for another one with the same description. The returned pointers
 * lead into the list, so they must not be kept when a store is added or forgotten.
 */
#include "store/store_registry.h"

#include "platform/com/text.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"
#include "store/url_prefix.h"

#include <algorithm>
#include <random>

namespace vexa {

std::string joinedPath(std::string start, std::string_view rest) {
    while (start.size() > 1 && start.back() == '/') start.pop_back();
    return start + (rest.empty() || rest.front() == '/' || rest.front() == '?' ? "" : "/") + std::string(rest);
}

// The count must be at least 1, because 0 - 1 wraps round to the largest size_t.
size_t randomBelow(size_t count) {
    std::random_device source;
    return std::uniform_int_distribution<size_t>(0, count - 1)(source);
}

void StoreRegistry::add(const std::string& name, int32_t kind, const Json& info) {
    const auto known = std::ranges::find_if(stores_, [&](const Store& store) { return equalNoCase(store.name, name); });
    if (known == stores_.end()) stores_.push_back({name, kind, info});
    else known->info = info;
}

void StoreRegistry::forget(int32_t kind) {
    // One common bit is enough to remove a store, while pick() wants all bits of the kind.
    std::erase_if(stores_, [&](const Store& store) { return (store.kind & kind) != 0; });
}

const Store* StoreRegistry::find(std::string_view path) const {
    const auto longest = [&](const std::string& wanted) {
        const Store* best = nullptr;
        for (const Store& store : stores_)
            if (liesBelow(wanted, normalPath(store.name)) && (!best || store.name.size() > best->name.size()))
                best = &store;
        return best;
    };
    const std::string name = normalPath(path);
    const Store* found = longest(name);
    return found ? found : longest(files::gdalName(name));
}

std::optional<std::string> StoreRegistry::inForm(const std::string& path, std::string_view form) const {
    const Store* store = find(path);
    if (!store) return std::nullopt;
    const std::string name = normalPath(path);
    const bool direct = liesBelow(name, normalPath(store->name));
    // The rest must be cut from the same form of the path that matched, or the length of the name
    // wouldn't fit.
    const std::string rest = (direct ? name : files::gdalName(name)).substr(store->name.size());
    for (const Store& other : stores_)
        if (equalNoCase(std::string_view(other.name).substr(0, form.size()), form) && other.info == store->info)
            return joinedPath(other.name, rest);
    return std::nullopt;
}

const Store* StoreRegistry::pick(int32_t kind, const std::string& organisation) const {
    std::vector<const Store*> candidates, storesOfOrganisation;
    for (const Store& store : stores_) {
        if ((store.kind & kind) != kind) continue;
        candidates.push_back(&store);
        // The slashes let "org" match "/data/org/r" but not "/data/organic/r".
        if (!organisation.empty() &&
            lowerCase(store.name).find("/" + lowerCase(organisation) + "/") != std::string::npos)
            storesOfOrganisation.push_back(&store);
    }
    if (!storesOfOrganisation.empty()) candidates = storesOfOrganisation;
    return candidates.empty() ? nullptr : candidates[randomBelow(candidates.size())];
}

}  // namespace vexa

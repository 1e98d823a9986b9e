// The stores of one thread, by all their names. <vexa/stores.h> explains what a store is.
#pragma once

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

#include <functional>
#include <optional>

namespace vexa {

struct Store {
    std::string name;
    int32_t kind = 0;
    Json info;
};

class StoreRegistry {
public:
    void add(const std::string& name, int32_t kind,
             const Json& info);  // a known name keeps its kind and gets the new info
    void forget(int32_t kind);

    const std::vector<Store>& stores() const { return stores_; }
    const Store* find(std::string_view path) const;  // the store that contains the path; null if there is none
    // Translates a path in a store to another name of the same store, which begins with `form`, as "/vsi". Empty if the
    // store has no such name.
    std::optional<std::string> inForm(const std::string& path, std::string_view form) const;

    // Picks a random store of a kind, for an even load. Stores of an organisation have its name in theirs and are
    // preferred; others are picked only if there are none.
    const Store* pick(int32_t kind, const std::string& organisation) const;

private:
    std::vector<Store> stores_;
};

std::string joinedPath(std::string start, std::string_view rest);  // joins two parts of a path with exactly one '/'
size_t randomBelow(size_t count);

}  // namespace vexa

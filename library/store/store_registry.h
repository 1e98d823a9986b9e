// The stores that a thread knows, by all their names. See <vexa/stores.h> for what a store is.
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

    const std::vector<Store>& all() const { return stores_; }
    const Store* find(std::string_view path) const;  // null when it lies in none
    // The same place by that name of its store which begins with `form`, as "/vsi"; none when there is no such name.
    std::optional<std::string> inForm(const std::string& path, std::string_view form) const;

    // Any store of a kind, with the same chance for each. Those of an organisation have its name in theirs; others are
    // only taken when it has none.
    const Store* pick(int32_t kind, const std::string& organisation) const;

private:
    std::vector<Store> stores_;
};

std::string continued(std::string start, std::string_view rest);  // of a path, with one '/' between them
size_t randomBelow(size_t count);

}  // namespace vexa

#include "command/store_place.h"

#include <vexa/stores.h>

#include "command/new_command.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/properties_in.h"

#include <algorithm>
#include <initializer_list>
#include <optional>

namespace vexa {
namespace {

bool isSiteName(std::string_view name) {
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"/cloudStores/", "/fileShares/", "/rasterStores/"},
        [&](std::string_view start) { return equalNoCase(name.substr(0, start.size()), start); });
}

// The real path for a path in a site's store; empty if the store is unknown.
std::string knownPlaceOf(const std::string& path) {
    std::string place = path;
    for (int step = 0; step < 2 && isSiteName(place); ++step) {  // a raster store can refer to a cloud store
        Bstr next;
        check(create<IRasterStoreHelper>(classes::RasterStoreHelper)->ToVsiPath(Bstr(place), next.out()));
        place = next.str();
    }
    return isSiteName(place) ? "" : place;
}

// Replaces store names in a text or a list of texts by real paths; empty if nothing changes. Paths in unknown stores
// aren't changed, because the command itself may bring the description of the store.
std::optional<Variant> withRealPath(const Variant& value) {
    if (value.type() == VT_BSTR) {
        const std::string text = value.text(), place = isSiteName(text) ? knownPlaceOf(text) : "";
        return place.empty() ? std::nullopt : std::optional(Variant(place));
    }
    const auto list = value.object<IVariantArray>();
    if (!list) return std::nullopt;
    std::vector<Variant> elements = elementsOf(list.get());
    bool hasChanged = false;
    for (Variant& element : elements)
        if (const auto other = element.type() == VT_BSTR ? withRealPath(element) : std::nullopt) {
            element = *other;
            hasChanged = true;
        }
    if (!hasChanged) return std::nullopt;
    const auto own = create<IVariantArray>(classes::VariantArray);
    for (const Variant& element : elements) check(own->Add(element));
    return Variant(own);
}

}  // namespace

std::string placeOf(const std::string& path) {
    const std::string place = knownPlaceOf(path);
    if (place.empty()) fail(E_INVALIDARG, path + " lies in no store that is known here.");
    return place;
}

Variant withRealPaths(const VARIANT& argument) {
    const Variant wholeArgument(argument);
    const auto given = wholeArgument.object<IPropertySet>();
    Ref<IPropertySet> changedSet;  // a copy, so that the caller's set isn't changed
    for (const auto& [name, value] : propertiesIn(given.get()))
        if (const auto other = withRealPath(value)) {
            if (!changedSet) changedSet = copyOfValues(given.get());
            setProperty(changedSet.get(), name, *other);
        }
    return changedSet ? Variant(changedSet) : wholeArgument;
}

}  // namespace vexa

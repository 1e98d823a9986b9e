#include "command/store_place.h"

#include <vexa/stores.h>

#include "command/new_command.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"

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

// Empty for a place in a store that isn't known.
std::string knownPlaceOf(const std::string& path) {
    std::string place = path;
    for (int step = 0; step < 2 && isSiteName(place); ++step) {  // a raster store can lie in a cloud store
        Bstr next;
        check(create<IRasterStoreHelper>(classes::RasterStoreHelper)->ToVsiPath(Bstr(place), next.out()));
        place = next.str();
    }
    return isSiteName(place) ? "" : place;
}

// None for what stays as it is. So do places in unknown stores: a command may bring what is to be known of them.
std::optional<Variant> moved(const Variant& value) {
    if (value.type() == VT_BSTR) {
        const std::string text = value.text(), place = isSiteName(text) ? knownPlaceOf(text) : "";
        return place.empty() ? std::nullopt : std::optional(Variant(place));
    }
    const auto list = value.object<IVariantArray>();
    if (!list) return std::nullopt;
    std::vector<Variant> elements = elementsOf(list.get());
    bool any = false;
    for (Variant& element : elements)
        if (const auto other = element.type() == VT_BSTR ? moved(element) : std::nullopt) element = *other, any = true;
    if (!any) return std::nullopt;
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

Variant withPlaces(const VARIANT& argument) {
    const Variant whole(argument);
    const auto given = whole.object<IPropertySet>();
    Ref<IPropertySet> own;  // the caller's stays as it is
    Variant names, values;
    if (given) check(given->GetAllProperties(names.out(), values.out()));
    for (size_t i = 0; i < countOf(names); ++i)
        if (const auto other = moved(elementOf(values, i))) {
            if (!own) own = copyOfValues(given.get());
            setProperty(own.get(), elementOf(names, i).text(), *other);
        }
    return own ? Variant(own) : whole;
}

}  // namespace vexa

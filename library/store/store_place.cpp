/*
 * Turns a site's name for a place into a path that can be opened, with the help of the store
 * helper, and gives back a path without such a name unchanged.
 */
#include "store/store_place.h"

#include <vexa/stores.h>

#include "platform/com/activation.h"
#include "platform/com/text.h"

#include <algorithm>
#include <initializer_list>

namespace vexa {

std::string placeOf(const std::string& path) {
    const auto isSiteName = [](std::string_view name) {
        return std::ranges::any_of(
            std::initializer_list<std::string_view>{"/cloudStores/", "/fileShares/", "/rasterStores/"},
            [&](std::string_view start) { return equalNoCase(name.substr(0, start.size()), start); });
    };
    std::string place = path;
    for (int step = 0; step < 2 && isSiteName(place); ++step) {  // a raster store can lie in a cloud store
        Bstr next;
        check(create<IRasterStoreHelper>(classes::RasterStoreHelper)->ToVsiPath(Bstr(place), next.out()));
        place = next.str();
    }
    // The text is empty if the helper had no answer, and a name that is still a site's after two
    // steps counts as unknown too. The message quotes the path as it was given.
    if (place.empty() || isSiteName(place)) fail(E_INVALIDARG, path + " lies in no store that is known here.");
    return place;
}

}  // namespace vexa

// Says which image of a catalog lies on top: the first in this order. All code that mosaics the images of a catalog
// uses it.
#pragma once

#include <vexa/ref.h>

#include "platform/com/numbers.h"
#include "platform/com/variant.h"
#include "platform/raster_store/value_scale.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vexa {

struct ImageOrder {
    std::string field;  // empty: in the order of the rows
    bool isAscending = true;
    // If set, images are sorted by the distance of the field's value from it. Rows without a number come last.
    std::optional<double> base;

    // Sorts rows, given the field's value for each in the order of their ids. Returns their indices; rows with equal
    // values keep their order.
    std::vector<size_t> sortedIndices(std::span<const Variant> values) const {
        std::vector<size_t> places(values.size());
        std::iota(places.begin(), places.end(), 0);
        if (field.empty()) return places;
        std::vector<Key> keys;
        for (const Variant& value : values) keys.push_back(keyOf(value));
        std::ranges::stable_sort(places, [&](size_t a, size_t b) {
            if (base && (keys[a].kind != keys[b].kind)) return keys[a].kind < keys[b].kind;
            return isAscending ? keys[a] < keys[b] : keys[b] < keys[a];
        });
        return places;
    }

private:
    struct Key {
        int kind = 0;  // empty values come before numbers, and numbers before texts
        double number = 0;
        std::string text;
        auto operator<=>(const Key&) const = default;
    };
    Key keyOf(const Variant& value) const {
        const bool isText = value.type() == VT_BSTR;
        if (!base && value.empty()) return {};
        if (!base) return isText ? Key{2, 0, value.text()} : Key{1, value.as<double>(), ""};
        double number = 0;
        if (value.empty() || (isText && !readNumber(value.text(), number))) return {1, 0, ""};
        return {0, std::abs((isText ? number : value.as<double>()) - *base), ""};
    }
};

// Rules that the public interfaces of a mosaic can't express. Used between the system's own libraries alone.
struct ICatalogRules : IUnknown {
    static constexpr Guid iid{"9B1D3C07-52F4-4E0B-8C55-6A0E2F4B7D11"};
    virtual HRESULT PutCatalogRules(const ImageOrder& order, bool clipsToFootprints) = 0;
    // The scales of the bands that the mosaic shows. Empty if they show true values.
    virtual HRESULT GetScales(std::vector<ValueScale>& scales) = 0;
};

}  // namespace vexa

/*
 * Selects and orders slices by their coordinates. Each dimension holds one value for each slice,
 * so index i in all dimensions together is the place of slice i, and the lists must stay equally
 * long. slicesIn asks isChosen about each slice, and its result suits subset, which cuts all
 * dimensions alike. distinct also ends in subset, with an order of its own.
 */
#include "platform/raster_store/slices/slices.h"

#include "platform/com/error.h"
#include "platform/com/text.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace vexa {

bool Slices::isChosen(size_t slice, std::span<const DimensionRange> ranges) const {
    if (ranges.empty()) return true;
    std::map<std::string, bool> fits;  // for each dimension in `ranges`: whether one of them contains the value
    bool isNamed = false;
    for (const DimensionRange& range : ranges) {
        if (!range.variable.empty() && !equalNoCase(range.variable, variable)) continue;
        isNamed = true;
        if (range.dimension.empty()) continue;
        const auto own = std::ranges::find_if(
            dimensions, [&](const SliceDimension& one) { return equalNoCase(one.name, range.dimension); });
        // Ranges of the same dimension are alternatives, while different dimensions must all fit:
        // depth 0 or 50, and time 5. The entry starts as false, so a dimension that the slices
        // lack rules out every slice.
        bool& fit = fits[lowerCase(range.dimension)];
        if (own == dimensions.end()) continue;
        const double value = own->values.at(slice);
        fit |= range.minValues.empty();
        // The last digits of a time depend on how it was computed, in stored documents and by hosts.
        const double error = 1e-14 * std::abs(value);
        for (size_t i = 0; i < range.minValues.size(); ++i)
            fit |= range.minValues[i] - error <= value && value <= range.maxValues[i] + error;
    }
    // If all ranges name other variables, `fits` is empty and all_of is true, so isNamed has to
    // refuse the slice.
    return isNamed && std::ranges::all_of(fits, [](const auto& one) { return one.second; });
}

std::vector<size_t> Slices::slicesIn(std::span<const DimensionRange> ranges) const {
    std::vector<size_t> found;
    for (size_t i = 0; i < size(); ++i)
        if (isChosen(i, ranges)) found.push_back(i);
    return found;
}

Slices Slices::subset(std::span<const size_t> slices) const {
    Slices result = *this;
    for (SliceDimension& dimension : result.dimensions) {
        std::vector<double> values;
        for (const size_t slice : slices) values.push_back(dimension.values.at(slice));
        dimension.values = std::move(values);
    }
    return result;
}

Slices Slices::distinct() const {
    const auto place = [&](size_t slice) {
        std::vector<double> values;
        for (const SliceDimension& dimension : dimensions) values.push_back(dimension.values[slice]);
        return values;
    };
    // The map sorts the places and keeps the first slice of equal ones: (6, 1), (5, 2), (6, 1)
    // give the order 1, 0.
    std::map<std::vector<double>, size_t> places;
    for (size_t i = 0; i < size(); ++i) places.emplace(place(i), i);
    std::vector<size_t> order;
    for (const auto& [values, slice] : places) order.push_back(slice);
    return subset(order);
}

std::vector<DimensionRange> Slices::placeOf(size_t slice) const {
    std::vector<DimensionRange> place;
    for (const SliceDimension& dimension : dimensions) {
        const std::vector<double> value{dimension.values.at(slice)};
        place.push_back({variable, dimension.name, value, value});
    }
    return place;
}

void Slices::check() const {
    for (const SliceDimension& dimension : dimensions)
        if (dimension.values.size() != size()) fail(E_FAIL, "The stored slices are damaged.");
}

}  // namespace vexa

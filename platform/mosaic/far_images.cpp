/*
 * Reads the shown rows once and parts those before `firstRow`, which stay, from the new ones. If
 * the new ones make the whole too large, they are sorted by distance from a centre and joined to
 * the kept region one by one. A place that would make it too large is reported and leaves the
 * region as it was.
 */
#include "platform/mosaic/far_images.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace vexa {
namespace {

struct Place {
    int64_t row = 0;
    Box2 extent;
    double cellSize = 0;

    // The finer cell counts, and 0 means that nothing was added yet.
    void add(const Place& other) {
        extent.add(other.extent);
        cellSize = cellSize > 0 ? std::min(cellSize, other.cellSize) : other.cellSize;
    }
    bool hasTooManyCells() const { return std::max(extent.width(), extent.height()) / cellSize > INT32_MAX; }
};

}  // namespace

std::vector<int64_t> findFarImages(const MosaicStore& store, int64_t firstRow) {
    std::vector<Place> newPlaces;
    Place all, kept;
    const Table catalog = store.catalog();
    const auto cellSize = static_cast<size_t>(catalog.schema().find("LowPS"));
    Cursor rows = catalog.search({.fields = "LowPS, " + catalog.schema().shapeName, .where = shownImages});
    for (Row row; rows.readNext(row);) {
        const Place place{row.id, extentOf(row.shape), numberOf(row.values.at(cellSize))};
        if (place.extent.isEmpty() || !(place.cellSize > 0)) continue;
        all.add(place);
        if (row.id < firstRow) kept.add(place);
        else newPlaces.push_back(place);
    }
    // If the rows that stay are too far apart already, refusing new ones wouldn't help.
    if (newPlaces.empty() || !all.hasTooManyCells() || kept.hasTooManyCells()) return {};

    const auto middle = [&](double Coord::*axis) {
        std::vector<double> centres;
        for (const Place& place : newPlaces) centres.push_back(place.extent.centre().*axis);
        const auto half = centres.begin() + static_cast<ptrdiff_t>(centres.size() / 2);
        std::ranges::nth_element(centres, half);
        return *half;
    };
    // The median isn't drawn away by one distant image, as a mean would be.
    const Coord centre = kept.extent.isEmpty() ? Coord{middle(&Coord::x), middle(&Coord::y)} : kept.extent.centre();
    std::ranges::stable_sort(newPlaces, {}, [&](const Place& place) {
        return std::hypot(place.extent.centre().x - centre.x, place.extent.centre().y - centre.y);
    });
    std::vector<int64_t> farRows;
    for (const Place& place : newPlaces) {
        Place both = kept;
        both.add(place);
        // Once an image inside a larger one has made the region too large, the rest is kept, too.
        if (both.hasTooManyCells() && !kept.hasTooManyCells() && !kept.extent.holds(place.extent))
            farRows.push_back(place.row);
        else kept = both;
    }
    return farRows;
}

}  // namespace vexa

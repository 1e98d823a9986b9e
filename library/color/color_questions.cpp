/*
 * Answers two questions about a mosaic dataset or a selection by reading rows only. One compares
 * the ids of the images with those in the correction table; the other compares the extents of the
 * selected images pair by pair.
 */
#include "color/color_questions.h"

#include <vexa/mosaic.h>

#include "color/color_input.h"
#include "color/correction_table.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"
#include "registration/base/overlaps.h"

#include <algorithm>

namespace vexa {

bool lackCorrections(const Ref<IUnknown>& mosaic, ISelectionSet* selection, IQueryFilter* filter) {
    const Ref<ITable> corrections = correctionsOf(mosaic);
    int64_t selectedCount = 0;
    // The count stays 0 without a selection, and an empty selection is treated the same way: the
    // whole catalog is searched, still through the filter.
    if (selection) check(selection->get_Count(&selectedCount));
    if (!corrections) return false;
    const Table rows = tableBehind(corrections.get());
    // Two or more rows with ASSOCOBJECTID 0 that all have a SubsetIndex mean separate subsets. If
    // one of them has none, the check goes on.
    if (rows.schema().find("SubsetIndex") >= 0 && rows.count({.where = "ASSOCOBJECTID = 0"}) > 1 &&
        rows.count({.where = "ASSOCOBJECTID = 0 AND SubsetIndex IS NULL"}) == 0)
        return false;  // subsets were corrected separately, and a new image can't be assigned to one of them
    Ref<ICursor> images;
    if (selectedCount > 0) check(selection->Search(filter, images.out()));
    else if (const Ref<ITable> catalog = catalogOf(mosaic)) check(catalog->Search(filter, images.out()));
    else fail(E_FAIL, "The mosaic dataset has no catalog.");
    const std::unordered_set<int64_t> corrected = correctedIn(rows);
    return std::ranges::any_of(idsOf(images.get()), [&](int64_t id) { return !corrected.contains(id); });
}

Ref<IRasterDataset> mostOverlapping(ISelectionSet* selection) {
    Ref<ICursor> rows;
    check(selection->Search(nullptr, rows.out()));
    std::vector<Ref<IRow>> imageRows;
    std::vector<Shape> shapes;
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK;) {
        Ref<IGeometry> shape;
        if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(shape.out()));
        imageRows.push_back(row);
        // A row without a shape still gets an empty one, so that an index means the same image in
        // both lists.
        shapes.push_back(shape ? shapeOf(shape.get()) : Shape());
    }
    Ref<IRasterDataset> raster;
    if (imageRows.empty()) return raster;
    const Overlaps images(std::move(shapes));
    std::pair<size_t, double> largestOverlap;
    size_t chosenIndex = 0;
    // With one or two images there is nothing to compare, as an overlap counts equally for both,
    // so the first is taken.
    for (size_t i = 0; imageRows.size() > 2 && i < imageRows.size(); ++i) {
        const Box2 extent = extentOf(images[i]);
        std::pair<size_t, double> ownOverlap;
        for (const size_t other : images.areasNear(extent)) {
            const Box2 common = extent.intersection(extentOf(images[other]));
            // Extents that only touch have a common area of 0 and don't count.
            if (other == i || !(common.width() * common.height() > 0)) continue;
            ++ownOverlap.first;
            ownOverlap.second += common.width() * common.height();
        }
        // Pairs compare the number of overlaps first and the area second: 3 overlaps with area 10
        // win over 2 with area 500. On a full tie the earlier image stays.
        if (ownOverlap > largestOverlap) {
            largestOverlap = ownOverlap;
            chosenIndex = i;
        }
    }
    check(imageRows[chosenIndex].query<IRasterCatalogItem>()->get_RasterDataset(raster.out()));
    return raster;
}

}  // namespace vexa

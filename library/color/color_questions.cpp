#include "color/color_questions.h"

#include <vexa/mosaic.h>

#include "color/color_input.h"
#include "color/correction_table.h"
#include "color/image_index.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {

bool lackCorrections(const Ref<IUnknown>& mosaic, ISelectionSet* selection, IQueryFilter* filter) {
    const Ref<ITable> corrections = correctionsOf(mosaic);
    int64_t selected = 0;
    if (selection) check(selection->get_Count(&selected));
    Ref<ITable> catalog;
    if (selected > 0) check(selection->get_Target(catalog.out()));
    else catalog = catalogOf(mosaic);
    if (!catalog) fail(E_FAIL, "The mosaic dataset has no catalog.");
    if (!corrections) return false;
    const Table rows = tableBehind(corrections.get());
    if (rows.schema().find("SubsetIndex") >= 0 && rows.count({.where = "ASSOCOBJECTID = 0"}) > 1 &&
        rows.count({.where = "ASSOCOBJECTID = 0 AND SubsetIndex IS NULL"}) == 0)
        return false;  // subsets were corrected separately, and a new image can't be assigned to one of them
    std::vector<int64_t> images = idsOf(catalog.get(), filter);
    if (selected > 0) {
        Ref<IFIDSet> ids;
        check(selection->get_IDs(ids.out()));
        const std::vector<int64_t> chosen = idsOf(ids.get());
        std::erase_if(images, [&](int64_t id) { return !std::ranges::binary_search(chosen, id); });
    }
    const std::unordered_set<int64_t> corrected = correctedIn(rows);
    return std::ranges::any_of(images, [&](int64_t id) { return !corrected.contains(id); });
}

Ref<IRasterDataset> mostOverlapping(ISelectionSet* selection) {
    Ref<ICursor> rows;
    check(selection->Search(nullptr, rows.out()));
    std::vector<Ref<IRow>> all;
    std::vector<Box2> extents;
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK;) {
        Ref<IGeometry> shape;
        if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(shape.out()));
        all.push_back(row), extents.push_back(shape ? extentOf(shapeOf(shape.get())) : Box2());
    }
    Ref<IRasterDataset> raster;
    if (all.empty()) return raster;
    const ImageIndex index(extents);
    std::pair<size_t, double> most;
    size_t chosen = 0;
    for (size_t i = 0; all.size() > 2 && i < all.size(); ++i) {
        const std::vector<int32_t> others = index.touching(extents[i]);
        std::pair<size_t, double> own{others.size(), 0};
        for (const int32_t other : others) {
            const Box2 common = extents[i].common(extents[static_cast<size_t>(other)]);
            if (static_cast<size_t>(other) != i) own.second += common.width() * common.height();
        }
        if (own > most) {
            most = own;
            chosen = i;
        }
    }
    check(all[chosen].query<IRasterCatalogItem>()->get_RasterDataset(raster.out()));
    return raster;
}

}  // namespace vexa

// Copies a dataset, with all that belongs to it, into another one.
#include <vexa/statistics.h>
#include <vexa/table.h>

#include "dataset/raster_dataset.h"
#include "platform/com/activation.h"
#include "platform/core/path.h"

namespace vexa {
namespace {

// Shows the cells as they lie in the file, without the transform to the map.
void showNative(const Ref<IRaster>& raster, IGeoDataset2& dataset, const RasterInfo& info) {
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    check(dataset.get_NativeExtent(extent.out()));
    check(dataset.get_NativeSpatialReference(reference.out()));
    const auto properties = raster.query<IRasterProps>();
    // The raster takes on the file's own reference, extent, columns and rows, so that one cell of
    // the raster stands for one cell of the file.
    check(raster.query<IRaster2>()->put_GeodataXform(nullptr));
    check(properties->put_SpatialReference(reference.get()));
    check(properties->put_Extent(extent.get()));
    check(properties->put_Width(info.columns));
    check(properties->put_Height(info.rows));
}

}  // namespace

// Writes the pixels by way of a raster over all bands. An empty target then also gets the
// reference, transform, attribute table, description and statistics; one that has pixels gets
// nothing but the mosaic. The steps aren't undone when a later one fails, so the target may be
// left with a part of them.
HRESULT RasterDataset::CopyTo(IUnknown* target) {
    return guarded([&] {
        const auto edit = queryAs<IRasterDatasetEdit2>(target);
        const auto targetDataset = queryAs<IRasterDataset2>(target);
        if (!edit || !targetDataset) fail(E_INVALIDARG, "Nothing can be written into this dataset.");
        Ref<IRaster> fullRaster;
        VARIANT_BOOL isEmpty = VARIANT_FALSE;
        check(CreateFullRaster(fullRaster.out()));
        check(targetDataset->get_IsEmpty(&isEmpty));
        // The target keeps its own transform and properties, as those of this dataset don't fit the pixels that are
        // already there.
        if (!isEmpty) return check(edit->Mosaic(fullRaster.get(), 0)), S_OK;

        const auto info = file()->info();
        const Ref<IGeodataXform> toMap = xform();
        // With a transform, the cells are written where they lie in the file and the transform is
        // handed over separately below. Without one, the raster can be written as it is.
        if (toMap) showNative(fullRaster, *this, *info);
        Ref<ISpatialReference> reference;
        check(get_NativeSpatialReference(reference.out()));
        check(queryAs<IGeoDatasetSchemaEdit>(target)->AlterSpatialReference(reference.get()));
        check(edit->Mosaic(fullRaster.get(), 0));
        // This follows the mosaic because the pixels were written in native coordinates, to which
        // this transform applies.
        if (toMap) check(queryAs<IGeoDatasetSchemaEdit2>(target)->AlterGeodataXform(toMap.get()));
        Ref<ITable> table;
        check(get_AttributeTable(table.out()));
        // The table is null if the dataset hasn't exactly one band or that band has no table.
        if (table) check(edit->AlterAttributeTable(table.get()));
        VARIANT_BOOL can = VARIANT_FALSE;
        // Only the status of get_CanEditMetadata counts here: S_OK tells that this dataset has a
        // description to copy. The value of `can` isn't looked at.
        if (const auto described = queryAs<IMetadata>(target); described && get_CanEditMetadata(&can) == S_OK) {
            Ref<IPropertySet> description;
            check(get_Metadata(description.out()));
            check(described->put_Metadata(description.get()));
        }
        // Bands are paired by their place: statistics of band i here go to band i of the target.
        // They are taken over as stored, not computed again from the copied pixels.
        for (int32_t i = 0; i < static_cast<int32_t>(bandList()->size()); ++i) {
            Ref<IRasterBand> band;
            Ref<IRasterStatistics> statistics;
            VARIANT_BOOL has = VARIANT_FALSE;
            check(bandAt(static_cast<size_t>(i))->HasStatistics(&has));
            // A band without statistics is skipped altogether, so its histogram isn't looked for
            // either.
            if (!has) continue;
            check(bandAt(static_cast<size_t>(i))->get_Statistics(statistics.out()));
            check(queryAs<IRasterBandCollection>(target)->Item(i, band.out()));
            check(band.query<IRasterBandEdit>()->AlterStatistics(statistics.get()));
            check(bandAt(static_cast<size_t>(i)).query<IRasterBandImpl>()->HasHistogram(&has));
            if (!has) continue;
            Ref<IRasterHistogram> histogram;
            check(bandAt(static_cast<size_t>(i))->get_Histogram(histogram.out()));
            check(band.query<IRasterBandEdit>()->AlterHistogram(histogram.get()));
        }
        return S_OK;
    });
}

HRESULT RasterDataset::get_IsGeoreferenced(VARIANT_BOOL* is) {
    return guarded([&] {
        const auto info = file()->info();
        const Box2 extent = info->grid().extent();
        // The casts cut towards zero, so an origin at the corner (0, 0) passes as well as one at
        // (-0.5, 0.5), where the first cell's centre is 0, 0. With 200 columns, a width of 200
        // then means plain cell coordinates, while cells of 30 units give a width of 6000 and so a
        // georeferenced raster.
        const bool isGrid = static_cast<int64_t>(extent.xMin + 0.5) == 0 &&
                            static_cast<int64_t>(extent.yMax - 0.5) == 0 &&
                            static_cast<int64_t>(extent.width()) == info->columns &&
                            static_cast<int64_t>(extent.height()) == info->rows;
        return give(is, !isGrid);
    });
}

HRESULT RasterDataset::GetTableLocation(BSTR* name, IWorkspace** workspace) {
    if (!name || !workspace) return E_POINTER;
    *name = nullptr;
    *workspace = nullptr;
    return guarded([&] {
        // The dataset's folder is opened as a workspace of tables. Whether the table exists isn't
        // tested, and the name is set last, so it stays null if the folder can't be opened.
        check(create<IWorkspaceFactory>(classes::TableWorkspaceFactory)
                  ->OpenFromFile(Bstr(splitPath(ownPath()).folder), 0, workspace));
        return give(name, splitPath(ownPath()).name + ".vat");
    });
}

HRESULT RasterDataset::get_AttributeTable(ITable** table) {
    return guarded(table, [&] {
        VARIANT_BOOL has = VARIANT_FALSE;
        // Having no table isn't an error: the call succeeds, and callers test the pointer, as
        // CopyTo does.
        if (bandList()->size() != 1) return S_OK;
        check(bandAt(0)->HasTable(&has));
        return has ? check(bandAt(0)->get_AttributeTable(table)) : S_OK;
    });
}

}  // namespace vexa

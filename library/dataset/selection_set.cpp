// Selected rows of a raster's attribute table. The selection itself is delegated to another selection set; this class
// saves the cells with the selected values as a new raster, with the selected rows as its attribute table.
#include <vexa/dataset_edit.h>
#include <vexa/pixel_filters.h>
#include <vexa/raster_dataset.h>
#include <vexa/selection_set.h>

#include "dataset/filtered_copy.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/tables/objects.h"

#include <array>

namespace vexa {
namespace {

template<class I> Ref<I> ask(IUnknown* object, const char* otherwise) {
    Ref<I> answer = queryAs<I>(object);
    if (!answer) fail(E_NOINTERFACE, otherwise);
    return answer;
}

// A copy in memory: the table that the rows come from may change, or may be the one that is written.
Table copyOf(ISelectionSet* selection, IQueryFilter* filter) {
    Ref<ICursor> rows;
    Ref<IFields> fields;
    check(selection->Search(filter, rows.out()));
    check(rows->get_Fields(fields.out()));
    const Table copy = Database::inMemory().createTable("Values", schemaOf(fields.get()));
    CopyRows(rows.get(), nullptr, newTable(copy).get());
    return copy;
}

// A filter that keeps the integers found in the rows and turns every other pixel into NoData.
Ref<IPixelFilter> onlyValuesOf(const Table& rows) {
    const int place = rows.schema().find("Value");
    if (place < 0) fail(E_INVALIDARG, "The selected rows have no field \"Value\".");
    const auto remap = create<IRemapFilter>(classes::RemapFilter);
    check(remap->put_KeepUnmatched(VARIANT_FALSE));
    Row row;
    for (Cursor cursor = rows.search(); cursor.readNext(row);) {
        const Value& found = row.values[static_cast<size_t>(place)];
        // A selection without the field "Value" would otherwise select no cell, without any error.
        if (isNull(found)) fail(E_INVALIDARG, "A selected row has no \"Value\".");
        if (const auto* whole = std::get_if<int64_t>(&found)) {
            const auto value = static_cast<double>(*whole);
            check(remap->AddClass(value, value, value));
        }
    }
    int32_t count = 0;
    check(remap->get_ClassCount(&count));
    if (count == 0) check(remap->AddNoDataClass(0, 0));  // without classes the filter would keep every value
    return remap.query<IPixelFilter>();
}

// A copy of the raster that shows only the pixels that the filter keeps, in their colours.
Ref<IRaster> filteredRaster(IRaster* raster, const Ref<IPixelFilter>& first) {
    const Ref<IRaster> copy = filteredCopy(raster, std::array{first, Ref<IPixelFilter>()});
    Ref<IPixelFilter> own;
    check(queryAs<IPixelOperation>(raster)->get_PixelFilter(own.out()));
    if (const auto more = copy.query<IRaster2>()) {
        Ref<IRasterColormap> colors;
        check(more->get_Colormap(colors.out()));
        if (!own) check(more->putref_Colormap(colors.get()));
        check(more->putref_AttributeTable(nullptr));
    }
    return copy;
}

class RasterSelectionSet final
    : public Object<RasterSelectionSet, ISelectionSet2, ISaveAs2, ISaveAsImpl, IRasterSelectionSet> {
public:
    static constexpr Guid clsid = classes::RasterSelectionSet;
    static constexpr auto className = "RasterSelectionSet";

    HRESULT get_Target(ITable** table) override { return selection_ ? selection_->get_Target(table) : E_PENDING; }
    HRESULT get_Count(int64_t* count) override { return selection_ ? selection_->get_Count(count) : E_PENDING; }
    HRESULT get_IDs(IFIDSet** ids) override { return selection_ ? selection_->get_IDs(ids) : E_PENDING; }
    HRESULT Search(IQueryFilter* filter, ICursor** cursor) override {
        return selection_ ? selection_->Search(filter, cursor) : E_PENDING;
    }
    HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) override {
        if (!selection_) return E_PENDING;
        return guarded(selection, [&] {
            const Ref<RasterSelectionSet> made = make<RasterSelectionSet>();
            check(selection_->Select(filter, made->selection_.out()));
            made->raster_ = raster_;
            return give(selection, made);
        });
    }

    PROPERTY_OBJECT(IRaster, Raster, raster_);
    PROPERTY_OBJECT(ISelectionSet, SelectionSet, selection_);
    PROPERTY_OBJECT(IQueryFilter, QueryFilter, filter_);

    HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) override {
        return guarded(dataset, [&] {
            Ref<IRasterDataset> saved;
            const auto storage = create<IRasterStorageDef>(classes::RasterStorageDef);
            check(SaveAsRasterDataset(name, workspace, format, storage.get(), saved.out()));
            return give(dataset, ask<IDataset>(saved.get(), "What was saved is no dataset."));
        });
    }
    HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) override {
        if (!raster_) return E_PENDING;
        return guarded([&] { return saverOf(raster_.get())->CanSaveAs(format, can); });
    }
    HRESULT SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                IRasterDataset** dataset) override {
        return SaveAsRasterDatasetEx(name, workspace, format, storage, nullptr, dataset);
    }
    HRESULT SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                  IPropertySet*, IRasterDataset** dataset) override {
        if (!dataset) return E_POINTER;
        *dataset = nullptr;
        if (!raster_) return E_PENDING;
        return guarded([&] {
            if (!selection_)
                return saverOf(raster_.get())->SaveAsRasterDataset(name, workspace, format, storage, dataset);
            const Table rows = copyOf(selection_.get(), filter_.get());
            const Ref<IRaster> selected = filteredRaster(raster_.get(), onlyValuesOf(rows));
            Ref<IRasterDataset> savedDataset;
            check(saverOf(selected.get())->SaveAsRasterDataset(name, workspace, format, storage, savedDataset.out()));
            try {
                check(ask<IRasterDatasetEdit2>(savedDataset.get(), "The new dataset takes no attribute table.")
                          ->AlterAttributeTable(newTable(rows).get()));
            } catch (const Failure&) {
                // An error of Delete is ignored, as the first error is raised.
                if (const auto half = savedDataset.query<IDataset>()) half->Delete();
                throw;
            }
            return give(dataset, savedDataset);
        });
    }

private:
    static Ref<ISaveAs2> saverOf(IRaster* raster) { return ask<ISaveAs2>(raster, "The raster can't be saved."); }

    Ref<ISelectionSet> selection_;
    Ref<IRaster> raster_;
    Ref<IQueryFilter> filter_;
};
REGISTER_CLASS(RasterSelectionSet);

}  // namespace
}  // namespace vexa

/*
 * Presents a raster as a read-only table with one row for each pixel: its number, a point for its
 * place and one field for each band. Init copies the raster, derives shape and schema from the
 * copy and stores them; until that succeeds, whatever depends on the raster answers E_PENDING.
 * Rows, cursors and counts are worked out on demand: a filter becomes a Query, PixelSearch applies
 * it, and a PixelHome made for the call gives rows and cursors their pixels. Extent and spatial
 * reference come from the shape kept at Init.
 */
#include <vexa/persist.h>
#include <vexa/pixel_table.h>

#include "dataset/pixel_table/pixel_rows.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/raster_info_object.h"

#include <numeric>

namespace vexa {
namespace {

class PixelTable final
    : public Object<PixelTable, IPixelTable, IFeatureClass, IObjectClass, ITableCapabilities, IDataset, IGeoDataset> {
public:
    static constexpr Guid clsid = classes::PixelTable;
    static constexpr auto className = "PixelTable";

    HRESULT Init(BSTR name, IUnknown* raster) override {
        // The old state is dropped first and schema_ is set last, so an Init that fails in between
        // leaves the table answering E_PENDING instead of showing the previous raster or half of
        // the new one.
        return guarded([&] {
            name_ = bstrToUtf8(name);
            schema_ = nullptr;
            raster_ = nullptr;
            fields_ = nullptr;
            const auto given = queryAs<IRaster2>(raster);
            // The table works on a clone, so later changes to the caller's raster don't reach it.
            // Without IClone the copy stays null, which ends in the failure below.
            Ref<IClone> copy;
            if (const auto original = given.query<IClone>()) check(original->Clone(copy.out()));
            const auto ownRaster = copy.query<IRaster2>();
            if (!ownRaster) fail(E_FAIL, "The raster can't be copied, so it can't be shown as a table.");

            const SourceBands pixels = pixelsOf(ownRaster.get());
            SourceShape shape = pixels.shape();
            if (name_.empty()) name_ = nameOfDataset(ownRaster);

            TableSchema schema{
                .idName = "PixelID", .shapeName = "Location", .shape = ShapeKind::point, .reference = shape.reference};
            const auto bands = ownRaster.query<IRasterBandCollection>();
            if (!bands) fail(E_FAIL, "The raster doesn't show its bands, so it can't be shown as a table.");
            for (const Ref<IRasterBand>& band : bandsIn(bands.get())) {
                Bstr bandName;
                check(band->get_BandName(bandName.out()));
                // Fields are added in band order and duplicate names are accepted, as the position
                // ties a field to its band: band 0 becomes field 2, band 1 field 3.
                schema.fields.push_back({.name = bandName.str(), .type = FieldType::real});
            }
            shape_ = std::move(shape);
            raster_ = ownRaster;
            schema_ = std::make_shared<const TableSchema>(std::move(schema));
        });
    }
    HRESULT get_RasterInfo(IUnknown** info) override {
        if (!info) return E_POINTER;
        return bound([&] { return give(info, newRasterInfo(shape_)); });
    }
    HRESULT get_BandFieldIndices(ILongArray** indices) override {
        if (!indices) return E_POINTER;
        return bound([&] {
            std::vector<int32_t> fields(schema_->fields.size());
            std::iota(fields.begin(), fields.end(), firstBandField);
            return give(indices, newLongArray(fields));
        });
    }
    HRESULT GetFieldStatistics(BSTR field, IRasterStatistics** statistics, IRasterHistogram** histogram) override {
        // PixelID has index 0 and Location 1; both become band -1, which GetBandStatistics
        // refuses, while index 3 becomes band 1. The result of FindField can be ignored, as a
        // failure leaves index at -1.
        int32_t index = -1;
        if (schema_) FindField(field, &index);
        return GetBandStatistics(index < firstBandField ? -1 : index - firstBandField, statistics, histogram);
    }
    HRESULT GetBandStatistics(int32_t band, IRasterStatistics** statistics, IRasterHistogram** histogram) override {
        // Either answer may be left out, but not both. Those asked for are cleared first, so a
        // failure leaves no old pointer in them.
        if (!statistics && !histogram) return E_POINTER;
        if (statistics) *statistics = nullptr;
        if (histogram) *histogram = nullptr;
        return bound([&] {
            if (band < 0 || band >= std::ssize(shape_.bands)) fail(E_INVALIDARG, "There is no such band.");
            Ref<IRasterBand> found;
            check(raster_.query<IRasterBandCollection>()->Item(band, found.out()));
            // The single & evaluates both sides, so missing statistics don't keep the histogram
            // from being fetched. S_FALSE tells that at least one of those asked for couldn't be
            // had.
            const bool all = (!statistics || succeeded(found->get_Statistics(statistics))) &
                             (!histogram || succeeded(found->get_Histogram(histogram)));
            return all ? S_OK : S_FALSE;
        });
    }

    // ---- the table

    HRESULT FindField(BSTR name, int32_t* index) override {
        if (!index) return E_POINTER;
        return bound([&] { return give(index, fieldIndex(*schema_, bstrToUtf8(name))); });
    }
    HRESULT get_Fields(IFields** fields) override {
        if (!fields) return E_POINTER;
        return bound([&] {
            // Kept until the next Init, which drops the collection together with the schema it was
            // made from.
            if (!fields_) fields_ = newFields(*schema_);
            return give(fields, fields_);
        });
    }
    HRESULT get_OIDFieldName(BSTR* name) override { return give(name, "PixelID"); }
    HRESULT get_ShapeType(vexaGeometryType* type) override { return type ? *type = GeometryPoint, S_OK : E_POINTER; }
    HRESULT get_ShapeFieldName(BSTR* name) override { return give(name, "Location"); }
    HRESULT get_CanSelect(VARIANT_BOOL* can) override { return give(can, true); }

    HRESULT GetRow(int64_t id, IRow** row) override {
        return bound(row, [&] { return give(row, newPixelRow(home(), id)); });
    }
    HRESULT GetRows(VARIANT ids, ICursor** cursor) override {
        return bound(cursor, [&] {
            // This query bypasses queryFor, so an empty list stays a condition and isn't turned
            // into a request for the whole table.
            const Ref<IFIDSet> set = newFIDSet(Variant(ids).list<int64_t>());
            return give(cursor, find(home(), {.ids = idsOf(set.get())}));
        });
    }
    HRESULT RowCount(IQueryFilter* filter, int64_t* count) override {
        return bound(count, [&] {
            Query query = queryFor(filter);
            // A count hands out no values, so the number is the only field asked for, whatever the
            // filter lists.
            query.fields = schema_->idName;
            *count = PixelSearch(pixelsOf(raster_.get()), *schema_, query).count();
        });
    }
    HRESULT Search(IQueryFilter* filter, ICursor** cursor) override {
        return bound(cursor, [&] {
            // The output reference goes into a home that belongs to this search alone, before the
            // cursor gets it, so it can't change the shapes of rows from other searches.
            const std::shared_ptr<PixelHome> home = this->home();
            if (filter) check(filter->get_OutputSpatialReference(Bstr(schema_->shapeName), home->output.out()));
            return give(cursor, find(home, queryFor(filter)));
        });
    }
    HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) override {
        return bound(selection, [&] {
            const auto made = create<ISelectionSetInit>(classes::SelectionSet);
            check(made->Init(this, filter));
            return give(selection, made.query<ISelectionSet>());
        });
    }

    HRESULT AddField(IField*) override { return E_NOTIMPL; }
    HRESULT AddIndex(BSTR) override { return E_NOTIMPL; }
    HRESULT CreateRowBuffer(IRow**) override { return E_NOTIMPL; }
    HRESULT Update(IQueryFilter*, ICursor**) override { return E_NOTIMPL; }
    HRESULT Insert(ICursor**) override { return E_NOTIMPL; }
    HRESULT UpdateSearchedRows(IQueryFilter*, IRow*) override { return E_NOTIMPL; }
    HRESULT DeleteSearchedRows(IQueryFilter*) override { return E_NOTIMPL; }

    // ---- the dataset

    HRESULT get_Name(BSTR* name) override { return give(name, name_); }
    HRESULT get_FullName(IName**) override { return E_NOTIMPL; }
    HRESULT get_DisplayName(BSTR* name) override { return get_Name(name); }
    HRESULT put_DisplayName(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetFeatureClass); }
    HRESULT get_Category(BSTR* category) override { return give(category, "Pixel Table"); }
    HRESULT get_Subsets(IEnumDataset** subsets) override { return give(subsets, Ref<IEnumDataset>()); }
    HRESULT get_Workspace(IWorkspace** workspace) override { return give(workspace, Ref<IWorkspace>()); }
    // The properties aren't tied to the raster: they can be had before Init and survive a change
    // of raster.
    HRESULT get_PropertySet(IPropertySet** properties) override {
        return guarded([&] {
            if (!properties_) properties_ = create<IPropertySet>(classes::PropertySet);
            return give(properties, properties_);
        });
    }
    HRESULT CanCopy(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
    HRESULT CanDelete(VARIANT_BOOL* can) override { return tell(can, false); }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }

    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return bound(reference, [&] { return newRasterInfo(shape_)->get_SpatialReference(reference); });
    }
    HRESULT get_Extent(IEnvelope** extent) override {
        return bound(extent, [&] { return newRasterInfo(shape_)->get_Extent(extent); });
    }

private:
    // PixelID and Location come first. Field and band numbers are converted with this offset in
    // both directions, so it must follow any change to the leading fields.
    static constexpr int32_t firstBandField = 2;

    // Bodies run only if there is a schema. As Init sets schema_ last, they may use raster_ and
    // shape_ without testing them.
    template<class Body> HRESULT bound(Body&& body) { return schema_ ? guarded(std::forward<Body>(body)) : E_PENDING; }
    template<class T, class Body> HRESULT bound(T* answer, Body&& body) {
        return guarded(answer, [&] { return bound(body); });
    }

    // The name is empty if the raster has no dataset or that one isn't an IDataset. A get_Name
    // that fails, however, makes Init fail.
    static std::string nameOfDataset(const Ref<IRaster2>& raster) {
        Ref<IRasterDataset> dataset;
        Bstr name;
        if (succeeded(raster->get_RasterDataset(dataset.out())))
            if (const auto named = dataset.query<IDataset>()) check(named->get_Name(name.out()));
        return name.str();
    }

    // The source of the pixels is looked up anew, as the raster's bands may have been edited.
    std::shared_ptr<PixelHome> home() {
        // The home refers to the table, so rows and cursors that hold it keep the table alive. A
        // home stored in the table itself would close a circle of references.
        return std::make_shared<PixelHome>(
            PixelHome{Ref<ITable>(this), pixelsOf(raster_.get()), shape_.grid, newReference(shape_.reference)});
    }
    // Searches the pixels of the given home, not a fresh source, so the rows found and the values
    // read for them come from the same bands.
    Ref<ICursor> find(const std::shared_ptr<PixelHome>& home, const Query& query) const {
        return newPixelCursor(home, PixelSearch(home->pixels, *schema_, query));
    }
    // The query of a filter. An empty shape or an empty set of row numbers is no condition.
    Query queryFor(IQueryFilter* filter) const {
        Query query = queryOf(filter, *schema_);
        if (query.area && query.area->isEmpty()) query.area.reset();
        if (query.ids && query.ids->empty()) query.ids.reset();
        return query;
    }

    std::string name_;
    Ref<IRaster2> raster_;
    SourceShape shape_;
    std::shared_ptr<const TableSchema> schema_;  // null: there is no raster
    Ref<IFields> fields_;
    Ref<IPropertySet> properties_;
};
REGISTER_CLASS(PixelTable);

}  // namespace
}  // namespace vexa

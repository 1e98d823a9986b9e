/*
 * Turns a mosaic dataset, its table or a name of either into a list of images read from the
 * catalog's rows. The constructor resolves the source, runs one query over it and fills the images
 * together with an index sorted by id, which find() and setAside() rely on. The images share one
 * table object, so an image can later open its dataset, or look up its reference, by itself.
 * Setting images aside writes to the table but leaves the images already read as they were.
 */
#include "registration/base/catalog_images.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/tables/objects.h"
#include "registration/base/records.h"

#include <algorithm>
#include <numeric>

namespace vexa {

namespace {

struct Shown {
    // These defaults are what setAside() writes: an update with an empty Shown gives the row this
    // category and a MaxPS of 0.
    int32_t category = static_cast<int32_t>(ItemCategory::setAside);
    double coarsest = 0;
    void fields(auto& a) { a("Category", category), a("MaxPS", coarsest); }
};

}  // namespace

struct CatalogTable {
    Ref<IFeatureClass> object;
    Table table;
};

Ref<IRasterDataset> CatalogImage::dataset() const {
    Ref<IRasterDataset> dataset;
    check(table_->object.query<IRasterCatalog>()->GetRasterDataset(id, dataset.out()));
    return dataset;
}

Ref<IName> CatalogImage::datasetName() const {
    int32_t field = -1;
    Ref<IRow> row;
    Variant value;
    Ref<IName> name;
    check(table_->object.query<IRasterCatalog>()->get_RasterFieldIndex(&field));
    check(table_->object->GetRow(id, row.out()));
    check(row->get_Value(field, value.out()));
    // The name stays null if the row's value holds no raster, so callers have to check it.
    if (const auto raster = value.object<IRasterValue>()) check(raster->get_DatasetName(name.out()));
    return name;
}

SensorView CatalogImage::view() const {
    const auto image = dataset();
    return image ? SensorView(image.get(), table_->table.schema().reference) : SensorView();
}

Value CatalogImage::value(std::string_view field) const {
    const int place = table_->table.schema().find(field);
    return place < 0 ? Value() : values_[static_cast<size_t>(place)];
}

Ref<IFeatureClass> catalogBehind(IUnknown* source) {
    Ref<IUnknown> catalogObject(source);
    // A name is opened only if the object isn't a feature class already. Opening replaces the
    // object, and the queries below then see what the name stood for.
    if (const auto name = catalogObject.query<IName>(); name && !catalogObject.query<IFeatureClass>())
        check(name->Open(catalogObject.out()));
    // A mosaic dataset isn't a table itself but hands out its catalog, so it is asked before the
    // object is taken for a feature class.
    if (const auto mosaic = catalogObject.query<IMosaicDataset>()) {
        Ref<IFeatureClass> catalog;
        check(mosaic->get_Catalog(catalog.out()));
        return catalog;
    }
    return catalogObject.query<IFeatureClass>();
}

Ref<IQueryFilter> withoutSetAside(IUnknown* source, IQueryFilter* filter) {
    const Ref<IFeatureClass> catalog = catalogBehind(source);
    // Without a Category field nothing can be set aside, and a condition on it would name a column
    // that isn't there. The caller's filter then passes unchanged.
    if (!catalog || tableBehind(catalog.get()).schema().find("Category") < 0) return Ref(filter);
    return CombineQueryFilters(filter, newQueryFilter(imagesInUse).get());
}

CatalogImages::CatalogImages(IUnknown* source, IQueryFilter* filter, Order order) {
    const Ref<IFeatureClass> catalog = catalogBehind(source);
    if (!catalog.query<IRasterCatalog>()) fail(E_INVALIDARG, "This is no catalog of images.");
    // Shared ownership keeps the table open as long as any image needs it, even a copy that
    // outlives this list.
    const auto sharedTable = std::make_shared<const CatalogTable>(CatalogTable{catalog, tableBehind(catalog.get())});
    table_ = sharedTable;
    const TableSchema& schema = sharedTable->table.schema();
    const int name = schema.find("Name");
    Query query = queryOf(filter, schema);
    query.fields = schema.idName + ", " + schema.shapeName;  // all fields but the raster, which is long
    for (const Field& field : schema.fields)
        if (field.type != FieldType::raster) query.fields += ", " + field.name;
    // An order in the filter wins over the order by id, even with byID.
    if (query.orderBy.empty()) query.orderBy = schema.idName;
    Row row;
    for (Cursor rows = sharedTable->table.search(query); rows.readNext(row);) {
        CatalogImage& image = images_.emplace_back();
        image.id = in32Bits(row.id);
        if (name >= 0) image.name = textOf(row.values[static_cast<size_t>(name)]);
        image.footprint = std::move(row.shape);
        image.values_ = std::move(row.values);
        image.table_ = sharedTable;
    }
    // The sort is stable, so images of the same name stay in the order of the query.
    if (order == byName) std::ranges::stable_sort(images_, NaturalLess(), &CatalogImage::name);
    // The index lets find() use a binary search however images_ is sorted. If the ids in images_
    // are 7, 3, 5, order_ becomes 1, 2, 0.
    order_.resize(images_.size());
    std::iota(order_.begin(), order_.end(), size_t{0});
    std::ranges::sort(order_, {}, [&](size_t i) { return images_[i].id; });
}

const CatalogImage* CatalogImages::find(int64_t id) const {
    const auto found = std::ranges::lower_bound(order_, id, {}, [&](size_t i) { return int64_t{images_[i].id}; });
    // The search gives the first id that isn't smaller, which for an absent id is the next one or
    // the end. With ids 3, 5, 7 a search for 4 stops at 5 and has to return null.
    return found != order_.end() && images_[*found].id == id ? &images_[*found] : nullptr;
}

std::vector<std::string> CatalogImages::setAside(const std::vector<int32_t>& ids) const {
    Records<Shown> rows(table(), {"Category", "MaxPS"});
    // Updates are lost unless commit() is reached, so a failure halfway leaves no image set aside.
    TableChange transaction(rows);
    std::vector<std::string> reports;
    // Ids that aren't in this list are skipped without an error, even if the catalog has them but
    // the filter left them out. An id given twice is reported twice.
    for (const int32_t id : ids)
        if (const CatalogImage* image = find(id)) {
            rows.update(id, {});
            reports.push_back(numberText(id) + '\t' + image->name);
        }
    transaction.commit();
    return reports;
}

const Ref<IFeatureClass>& CatalogImages::catalog() const { return table_->object; }
Table CatalogImages::table() const { return table_->table; }
const SpatialReference& CatalogImages::reference() const { return table_->table.schema().reference; }

double heightUnitOf(const CatalogImages& images) {
    // Only the first images are opened. If none of them has a sensor model, the catalog holds orthophotos, perhaps
    // thousands, which need no heights.
    constexpr size_t enough = 100;
    // The try block is the body of the loop, so a dataset that fails to open costs one turn and
    // the search goes on.
    for (size_t i = 0; i < std::min(images.size(), enough); ++i) try {
            const auto dataset = images[i].dataset();
            if (!dataset) continue;
            if (const SensorView view(dataset.get(), images.reference()); view.model()) return view.heightUnit();
        } catch (const Failure&) {  // another image tells it as well
        }
    // Heights count as metres if no sensor model was found, which includes an empty list.
    return 1;
}

}  // namespace vexa

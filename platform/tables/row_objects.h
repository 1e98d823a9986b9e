// The row and cursor objects that hosts use.
#pragma once

#include <vexa/mosaic.h>

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/tables/objects.h"
#include "platform/tables/raster_field.h"

#pragma GCC visibility push(hidden)
namespace vexa {

// State shared by all rows of a table or a cursor.
struct RowHome {
    RowHome(const Table& table, const Ref<IFeatureWorkspace>& workspace, const Ref<ISpatialReference>& output = {});
    Table table;
    Ref<IFeatureWorkspace> workspace;
    // The table's reference; the one that shapes are returned in, if different.
    Ref<ISpatialReference> reference, output;
};

class RowObject final : public Object<RowObject, IFeature, IRow64, IRasterCatalogItem> {
public:
    static constexpr Guid clsid{"7A566981-C114-11D2-8A28-006097AFF44E"};
    static constexpr auto className = "Row";
    explicit RowObject(std::shared_ptr<const RowHome> home);

    HRESULT get_Value(int32_t field, VARIANT* value) override;
    HRESULT put_Value(int32_t field, VARIANT value) override;
    HRESULT get_Fields(IFields** fields) override;
    HRESULT get_OID(int64_t* id) override { return give(id, row_.id); }
    HRESULT get_Table(ITable** table) override;
    HRESULT Store() override;
    HRESULT Delete() override;
    HRESULT get_Shape(IGeometry** shape) override;
    HRESULT putref_Shape(IGeometry* shape) override;
    HRESULT get_RasterDataset(IRasterDataset** dataset) override;

    bool fill(Cursor& cursor);  // reads the next row; false at the end
    int64_t insertInto(Table& table) const;
    void update(Table& table);
    const Row& row() const { return row_; }
    std::vector<int> putPlaces() const;  // indices of fields that were set since the row was read or stored
    void checkTable(const Table& other) const;

protected:
    void* answer(const Guid& id) override;

private:
    bool isShape(int32_t field) const { return field == 1 && table().schema().shape != ShapeKind::none; }
    size_t placeOf(int32_t field) const;
    const Table& table() const { return home_->table; }

    const std::shared_ptr<const RowHome> home_;
    Row row_;
    std::vector<char> put_;  // for each field, and for the shape at the end, whether it was set
    bool isStored_ = false, isRead_ = false;
};

// The index of the raster field as hosts count fields: after the id and the shape. -1 when there is none.
inline int32_t rasterFieldIndex(const TableSchema& schema) {
    const int place = schema.findRaster();
    return place < 0 ? -1 : place + 1 + (schema.shape != ShapeKind::none);
}

Ref<ICursor> newCursor(std::shared_ptr<const RowHome> home, Cursor rows, bool changes);

}  // namespace vexa
#pragma GCC visibility pop

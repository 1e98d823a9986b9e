// A host's function that is written with the public headers only, like the example in table_function.h.
#include <vexa/double_rect.h>
#include <vexa/host.h>
#include <vexa/pixel.h>
#include <vexa/raster.h>
#include <vexa/table.h>
#include <vexa/table_function.h>

namespace vexa {
namespace {

// Shares its name with a class in generate_table_test.cpp; the unnamed namespaces keep the two
// apart.
struct BrightSpots : Callback<ITableFunction> {
    Ref<IFields> fields;  // of the result table: the id, a point and a number
    // The temporary Ref adds a reference and `detach` hands it to the caller, who releases it. The
    // member keeps its own.
    HRESULT get_OutputFields(IFields** out) override { return *out = Ref(fields).detach(), S_OK; }
    HRESULT get_Properties(IPropertySet** out) override { return *out = nullptr, S_OK; }
    // The try block around the whole body turns an Error into its code, so that it doesn't leave a
    // COM method as an exception.
    HRESULT Classify(IRect* where, IRaster* raster, IUnknown** rows) override try {
        double left = 0, top = 0, right = 0, bottom = 0, x = 0, y = 0;
        // The rectangle is in columns and rows, which count downwards, so its smallest Y is the
        // top.
        check(where->get_XMin(&left));
        check(where->get_XMax(&right));
        check(where->get_YMin(&top));
        check(where->get_YMax(&bottom));
        const auto corner = create<IPnt>(classes::Pnt), size = create<IPnt>(classes::Pnt);
        check(corner->SetCoords(left, top));
        check(size->SetCoords(right - left, bottom - top));
        Ref<IPixelBlock> block;
        check(raster->CreatePixelBlock(size.get(), block.out())), check(raster->Read(corner.get(), block.get()));
        const auto found = create<IRecordSetInit>(classes::RecordSet);
        Ref<ITable> table;
        Ref<ISpatialReference> reference;  // of the found places; the output table may have another
        check(Ref(raster).query<IRasterProps>()->get_SpatialReference(reference.out()));
        // Made before the search, so a tile without spots answers an empty record set, not null.
        check(found->CreateTable(fields.get())), check(found.query<IRecordSet>()->get_Table(table.out()));
        for (int32_t i = 0; i < right - left; ++i)
            for (int32_t j = 0; j < bottom - top; ++j) {
                VARIANT value;
                // A success code other than S_OK passes `check` but brings no value to use, so the
                // pixel is skipped. A value of 200 is already a spot.
                if (check(block->GetVal(0, i, j, &value)) != S_OK || value.u1 < 200) continue;
                const auto point = create<IPoint>(classes::Point);
                check(Ref(raster).query<IRaster2>()->PixelToMap(int32_t(left) + i, int32_t(top) + j, &x, &y));
                check(point->PutCoords(x, y)), check(point->putref_SpatialReference(reference.get()));
                Ref<IRow> row;
                // Index 2 relies on the order of `fields`: id, point, number. The row joins the
                // table only with Store, after its value and shape are set.
                check(table->CreateRowBuffer(row.out())), check(row->put_Value(2, value));
                check(row.query<IFeature>()->putref_Shape(point.query<IGeometry>().get())), check(row->Store());
            }
        return *rows = found.query<IUnknown>().detach(), S_OK;
    } catch (const Error& error) {
        return error.code;
    }
};

}  // namespace

void withFunctionOfHost(IFields* fields, void (*use)(ITableFunction* function, void* data), void* data) {
    // Lives on the stack, so `use` must not leave a reference to it behind.
    BrightSpots spots;
    spots.fields = Ref(fields);
    use(&spots, data);
}

}  // namespace vexa

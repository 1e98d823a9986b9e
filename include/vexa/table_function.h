// Table functions give rows instead of pixels: what they find in an image (detectors), or what an image shows
// (classifiers). Hosts supply them.
//
//     struct BrightSpots : Callback<ITableFunction> {
//         Ref<IFields> fields;  // of the output table: the id, a point and a number
//         HRESULT get_OutputFields(IFields** out) override { return *out = Ref(fields).detach(), S_OK; }
//         HRESULT get_Properties(IPropertySet** out) override { return *out = nullptr, S_OK; }
//         HRESULT Classify(IRect* where, IRaster* raster, IUnknown** rows) override try {
//             double left = 0, top = 0, right = 0, bottom = 0, x = 0, y = 0;
//             check(where->get_XMin(&left)), check(where->get_XMax(&right));
//             check(where->get_YMin(&top)), check(where->get_YMax(&bottom));
//             const auto corner = create<IPnt>(classes::Pnt), size = create<IPnt>(classes::Pnt);
//             check(corner->SetCoords(left, top)), check(size->SetCoords(right - left, bottom - top));
//             Ref<IPixelBlock> block;
//             check(raster->CreatePixelBlock(size.get(), block.out())), check(raster->Read(corner.get(), block.get()));
//             const auto found = create<IRecordSetInit>(classes::RecordSet);
//             Ref<ITable> table;
//             Ref<ISpatialReference> reference;  // of the points; the table may have another one
//             check(Ref(raster).query<IRasterProps>()->get_SpatialReference(reference.out()));
//             check(found->CreateTable(fields.get())), check(found.query<IRecordSet>()->get_Table(table.out()));
//             for (int32_t i = 0; i < right - left; ++i)
//                 for (int32_t j = 0; j < bottom - top; ++j) {
//                     VARIANT value;
//                     if (check(block->GetVal(0, i, j, &value)) != S_OK || value.u1 < 200) continue;
//                     const auto point = create<IPoint>(classes::Point);
//                     check(Ref(raster).query<IRaster2>()->PixelToMap(int32_t(left) + i, int32_t(top) + j, &x, &y));
//                     check(point->PutCoords(x, y)), check(point->putref_SpatialReference(reference.get()));
//                     Ref<IRow> row;
//                     check(table->CreateRowBuffer(row.out())), check(row->put_Value(2, value));
//                     check(row.query<IFeature>()->putref_Shape(point.query<IGeometry>().get())), check(row->Store());
//                 }
//             return *rows = found.query<IUnknown>().detach(), S_OK;
//         } catch (const Error& error) { return error.code; }
//     };
//
// A table function stands in a template with its arguments, as any raster function does. GenerateTableHelper
// (generation.h) runs it over rasters, catalogs and features on all cores. A function that can be stored is created
// anew for each worker: it has to answer IPersistStream (persist.h), and LoadServer (runtime.h) must have loaded the
// library whose DllGetClassObject gives its class. Any other function runs on the calling thread.
#pragma once

#include <vexa/function_raster.h>

namespace vexa {

struct IFields;
struct IRect;

struct ITableFunction : IUnknown {
    static constexpr Guid iid{"9CB8B633-EF20-4103-8B28-2EDCE02AF3ED"};
    virtual HRESULT get_OutputFields(IFields** fields) = 0;
    // Optional settings: the size of a tile in pixels ("tx", "ty"), the number of features in a call ("batch_size"),
    // "CropSizeFixed" and "BlackenAroundFeature".
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    // `where` (double_rect.h) is in pixels: first column and row, and those after the last. `rows` is a record set or a
    // table, with geometries where the raster shows things; null: nothing was found.
    //
    // For features, `raster` is the chip of the first one. The chips of all are the argument "rasters", an IArray, of
    // the function raster behind it. Each feature gets a row, in this order, with "Label" and "Confidence". Chips have
    // a cell size but no place in the map, and the next call overwrites their pixels.
    virtual HRESULT Classify(IRect* where, IRaster* raster, IUnknown** rows) = 0;
};

// The rasters that a table function processes one after the other. The function answers this itself, or the function
// inside it does. In image space the function sees pixels as they were taken, on a raster without a known reference;
// the geometries that it finds there are put on the map afterwards.
struct IRasterIterator : IUnknown {
    static constexpr Guid iid{"CC5B4D3F-41EE-4BC6-B5CD-0D825401F363"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_InImageSpace(VARIANT_BOOL* inImageSpace) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Next(IPropertySet** attributes, IRaster** raster) = 0;  // S_FALSE after the last one
};

}  // namespace vexa

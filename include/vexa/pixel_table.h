// Presents a raster as a table with a row for each cell. The rows can be counted, fetched, and searched by value, place
// and number, as those of any other table. Class PixelTable.
//
// Row c + r * columns + 1 is the cell in column c and row r, both counted from 0 at the upper left. The field "PixelID"
// has this number, "Location" has the cell's centre, and there is a field for each band with the cell's value (null:
// NoData). Spatial filters test the whole cell, not its centre.
//
// Rows come in the order of their numbers. When band values are read, they come block by block (512 x 512 cells), and
// in that order within a block. TableSort gives them in another order.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/table.h>

namespace vexa {

struct IPixelTable : IUnknown {
    static constexpr Guid iid{"C43441FB-A13A-448B-A010-447FBB3BC7B4"};
    // The table copies the raster, so later changes to the raster's settings don't reach it. With an empty `name` the
    // table is named like the raster's dataset.
    virtual HRESULT Init(BSTR name, IUnknown* raster) = 0;
    virtual HRESULT get_RasterInfo(IUnknown** info) = 0;
    virtual HRESULT get_BandFieldIndices(ILongArray** indices) = 0;  // in the order of the bands
    // `statistics` or `histogram` may be null. S_FALSE: the band couldn't give one of them.
    virtual HRESULT GetFieldStatistics(BSTR field, IRasterStatistics** statistics, IRasterHistogram** histogram) = 0;
    virtual HRESULT GetBandStatistics(int32_t band, IRasterStatistics** statistics, IRasterHistogram** histogram) = 0;
};

struct ITableCapabilities : IUnknown {
    static constexpr Guid iid{"8B0338B9-3B3D-11D4-9FBB-00C04F6BDF0C"};
    virtual HRESULT get_CanSelect(VARIANT_BOOL* can) = 0;
};

namespace classes {
// Answers IPixelTable, ITableCapabilities, IDataset, IGeoDataset, IObjectClass, IFeatureClass.
inline constexpr Guid PixelTable{"AE3830E5-B238-4218-9C45-FAD25D213146"};
}  // namespace classes

}  // namespace vexa

// A raster whose cells are the rows of a table: they can be counted, searched by value, place and number, and fetched, as
// those of any other table. Class PixelTable.
//
// Row c + r * columns + 1 is the cell in column c and row r, both from 0 at the upper left. Field "PixelID" has that
// number, "Location" the cell's centre, and one field for each band the cell's value there, null where it has none. A
// spatial filter is compared with the whole cell, not with its centre.
//
// Rows come in the order of their numbers, or, where bands are read, so within blocks of 512 x 512 cells. TableSort
// gives them in another one.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/table.h>

namespace vexa {

struct IPixelTable : IUnknown {
    static constexpr Guid iid{"C43441FB-A13A-448B-A010-447FBB3BC7B4"};
    // The table keeps a copy of the raster: what is set in that one later doesn't reach it. An empty name is that of the
    // raster's dataset.
    virtual HRESULT Init(BSTR name, IUnknown* raster) = 0;
    virtual HRESULT get_RasterInfo(IUnknown** info) = 0;
    virtual HRESULT get_BandFieldIndices(ILongArray** indices) = 0;  // in the order of the bands
    // Either may be left out with a null pointer. S_FALSE when the band couldn't give one of them.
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

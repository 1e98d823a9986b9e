// Makes a catalog of a table whose rows name image files: it gives the extent of each image, and opens images as
// datasets. Class RasterCatalogTable.
//
// The table has a field "IMAGE" with the path, and "XMIN", "YMIN", "XMAX" and "YMAX". A path may begin
// with an environment variable ($DATA/a.tif or %DATA%/a.tif). A path that doesn't exist is taken
// relative to the table's folder.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/table.h>

namespace vexa {

// Images are identified by the ids of their rows; S_FALSE: there is no such row.
struct IRasterCatalogTable : IUnknown {
    static constexpr Guid iid{"AC0E9740-0742-11D4-8D75-00C04F5B87B2"};
    virtual HRESULT get_Table(ITable** table) = 0;
    virtual HRESULT putref_Table(ITable* table) = 0;  // S_FALSE, with nothing changed, when a field is missing
    virtual HRESULT Load() = 0;                       // reads the rows; those without a path or an extent are left out
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetImageExtent(int64_t id, IEnvelope** extent) = 0;
    virtual HRESULT GetImagePath(int64_t id, BSTR* path) = 0;             // as it stands in the table
    virtual HRESULT OpenImage(int64_t id, IRasterDataset** dataset) = 0;  // after a failure it isn't tried again
    virtual HRESULT get_ImageFieldIndex(int32_t* index) = 0;
    virtual HRESULT GetExtentFieldIndices(int32_t* xMin, int32_t* yMin, int32_t* xMax, int32_t* yMax) = 0;
    virtual HRESULT put_WhereClause(BSTR clause) = 0;  // applies to the next Load
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;
    virtual HRESULT GetOID(int32_t position, int64_t* id) = 0;  // in the order of the table
};

namespace classes {
// Answers IRasterCatalogTable, IGeoDataset.
inline constexpr Guid RasterCatalogTable{"358E55F5-8A1A-487D-884A-8226147B6499"};
}  // namespace classes

}  // namespace vexa

// A table whose rows name image files, as a catalog: where each image lies and how far it reaches, and the images as
// datasets. Class RasterCatalogTable.
//
// The table has a field "IMAGE" with the path, and "XMIN", "YMIN", "XMAX" and "YMAX". A path may begin with a variable of the
// environment ($DATA/a.tif or %DATA%/a.tif), and one that leads nowhere counts from the place of the table.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/table.h>

namespace vexa {

// Images go by the ids of their rows: S_FALSE when there is none.
struct IRasterCatalogTable : IUnknown {
    static constexpr Guid iid{"AC0E9740-0742-11D4-8D75-00C04F5B87B2"};
    virtual HRESULT get_Table(ITable** table) = 0;
    virtual HRESULT putref_Table(ITable* table) = 0;  // S_FALSE, and nothing changed, when it lacks one of the fields
    virtual HRESULT Load() = 0;                       // reads the rows; those without a path or an extent are left out
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetImageExtent(int64_t id, IEnvelope** extent) = 0;
    virtual HRESULT GetImagePath(int64_t id, BSTR* path) = 0;             // as it stands in the table
    virtual HRESULT OpenImage(int64_t id, IRasterDataset** dataset) = 0;  // not tried again once it has failed
    virtual HRESULT get_ImageFieldIndex(int32_t* index) = 0;
    virtual HRESULT GetExtentFieldIndices(int32_t* xMin, int32_t* yMin, int32_t* xMax, int32_t* yMax) = 0;
    virtual HRESULT put_WhereClause(BSTR clause) = 0;  // for the next Load
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;
    virtual HRESULT GetOID(int32_t position, int64_t* id) = 0;  // in the order of the table
};

namespace classes {
// Answers IRasterCatalogTable, IGeoDataset.
inline constexpr Guid RasterCatalogTable{"358E55F5-8A1A-487D-884A-8226147B6499"};
}  // namespace classes

}  // namespace vexa

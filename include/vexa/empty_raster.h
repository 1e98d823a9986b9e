// Datasets that wait for their first raster, and rasters that have no pixels yet.
#pragma once

#include <vexa/colormap.h>
#include <vexa/dataset_edit.h>

namespace vexa {

// Origin and cell size that mark a dataset as empty: it has a name and a pixel type, but no pixels yet. Such a dataset
// is a single cell of a size that no real raster has. The first raster that is loaded into it replaces both.
struct IEmptyRasterDef : IUnknown {
    static constexpr Guid iid{"F8F8781D-9E1B-4AB0-816D-89DE99224E3B"};
    virtual HRESULT get_Origin(double* x, double* y) = 0;                     // the upper left corner
    virtual HRESULT IsEmptyOrigin(double x, double y, VARIANT_BOOL* is) = 0;  // S_FALSE: it isn't
    virtual HRESULT get_CellSize(double* width, double* height) = 0;
    virtual HRESULT IsEmptyCellSize(double width, double height, VARIANT_BOOL* is) = 0;  // true for invalid sizes, too
};

// A raster as seen by the store that it is being loaded into: its properties and its rows. An empty raster answers
// this, too, to reserve a place for pixels that come later; loaders of other kinds get nothing from it.
struct IRasterLoaderHelper : IUnknown {
    static constexpr Guid iid{"0E9F395B-73B8-490A-BA53-E63F8017380B"};
    virtual HRESULT Reserved1() = 0;
    virtual HRESULT putref_Raster(IRaster* raster) = 0;  // the raster that gives the grid and the table
    virtual HRESULT get_Raster(IRaster** raster) = 0;
    virtual HRESULT Reserved2() = 0;
    virtual HRESULT Reserved3() = 0;
    virtual HRESULT get_HasPixels(VARIANT_BOOL* has) = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT Begin() = 0;
    virtual HRESULT get_ColumnCount(int32_t* columns) = 0;
    virtual HRESULT get_RowCount(int32_t* rows) = 0;
    virtual HRESULT get_BandCount(int32_t* bands) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    // Red, green and blue of each colour, followed by the 32-bit pixel values of the colours if the colour map has
    // them. The helper owns these bytes and the buffers of GetRowBuffers.
    virtual HRESULT GetColormapBytes(int32_t* count, uint8_t** bytes) = 0;
    // Buffers for one row of all bands, and for its mask with one bit per column.
    virtual HRESULT GetRowBuffers(int32_t* rowBytes, uint8_t** row, int32_t* maskBytes, uint8_t** mask) = 0;
    virtual HRESULT End() = 0;
    // Aligns the raster's extent with the cells of a grid, and sets this extent on the raster, too.
    virtual HRESULT SnapToGrid(double x, double y, double cellWidth, double cellHeight) = 0;
    virtual HRESULT Reserved5() = 0;
    virtual HRESULT TransferAttributeTable(IUnknown* dataset) = 0;  // always S_FALSE
    virtual HRESULT Reserved6() = 0;
    virtual HRESULT Reserved7() = 0;
    virtual HRESULT Reserved8() = 0;
    virtual HRESULT Reserved9() = 0;
    virtual HRESULT GetPlaneData(IPixelBlock* block, int32_t plane, VARIANT* pixels, VARIANT* mask) = 0;
    virtual HRESULT Reserved10() = 0;
    virtual HRESULT get_Pixels(IUnknown** block) = 0;  // an IPixelBlock of the raster's size; null: pixels come later
    virtual HRESULT Reserved11() = 0;
    virtual HRESULT Reserved12() = 0;
};
struct IRasterLoaderHelper2 : IRasterLoaderHelper {
    using Base = IRasterLoaderHelper;
    static constexpr Guid iid{"C7F0BC31-C9E2-4076-8813-D976EF8A898D"};
};
struct IRasterLoaderHelper3 : IRasterLoaderHelper2 {
    using Base = IRasterLoaderHelper2;
    static constexpr Guid iid{"797609E1-87E7-4B1A-832D-D3C2EEC4A29D"};
};
struct IRasterLoaderHelper4 : IRasterLoaderHelper3 {
    using Base = IRasterLoaderHelper3;
    static constexpr Guid iid{"96289AF3-0AEF-4127-8CF2-2482C7306234"};
};
struct IRasterLoaderHelper5 : IRasterLoaderHelper4 {
    using Base = IRasterLoaderHelper4;
    static constexpr Guid iid{"B8E4EDFD-C492-42D7-B432-208F5C170977"};
};

// Answered by values of raster fields (IRasterValue). The row gets the raster that the loader describes. Without pixels
// it is all NoData; another value put into the row brings them later.
struct IRasterValueLoading : IUnknown {
    static constexpr Guid iid{"70C410FA-40A6-44C3-A20F-C8294E96768D"};
    virtual HRESULT putref_Loader(IRasterLoaderHelper* loader) = 0;
};

// The cell size that a storage definition asks for, for empty rasters. SaveAs ignores it. Class RasterStorageDef.
struct IRasterCellSizeDef : IUnknown {
    static constexpr Guid iid{"B1D6C3A4-0F52-4C8E-9E37-52A86D1F7C02"};
    virtual HRESULT get_CellSize(IPnt** size) = 0;  // null: the raster's own
    virtual HRESULT putref_CellSize(IPnt* size) = 0;
};

// Describes an empty raster. By default it has one column, one row and one band of unsigned bytes.
struct IEmptyRasterLoaderHelper : IUnknown {
    static constexpr Guid iid{"C33A9872-E9D2-4CCD-B428-DD83AF3AC936"};
    virtual HRESULT put_BandCount(int32_t bands) = 0;
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT put_ColumnCount(int32_t columns) = 0;
    virtual HRESULT put_RowCount(int32_t rows) = 0;
    virtual HRESULT putref_Extent(IGeometry* extent) = 0;  // a copy of it
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT SetFromDefinition(IRasterStorageDef* definition, VARIANT_BOOL useOrigin) = 0;
    virtual HRESULT putref_Pixels(IUnknown* block) = 0;
    virtual HRESULT putref_Colormap(IRasterColormap* colormap) = 0;
};
struct IEmptyRasterLoaderHelper2 : IEmptyRasterLoaderHelper {
    using Base = IEmptyRasterLoaderHelper;
    static constexpr Guid iid{"75C8387D-4261-434E-8DED-E20BD2C0E5C0"};
};

namespace classes {
// Answers IEmptyRasterDef.
inline constexpr Guid EmptyRasterDef{"C30E507F-47C1-4105-B4A1-BE517B1FA87E"};
// Answers IRasterLoaderHelper5, IEmptyRasterLoaderHelper2.
inline constexpr Guid EmptyRasterLoaderHelper{"52B59EF7-18C9-4DC9-B7E8-BBB4EF830E35"};
}  // namespace classes

}  // namespace vexa

// A raster is what pixels are read from. It shows one or more bands in a grid, spatial reference and pixel
// type of its own, and resamples, projects and filters the pixels while they are read. Positions and sizes
// are in pixels of that grid.
#pragma once

#include <vexa/colormap.h>
#include <vexa/dataset.h>
#include <vexa/pixel.h>
#include <vexa/xform.h>

namespace vexa {

struct IRaster;
struct IRasterBand;
struct IRasterDataset;
struct IRasterStorageDef;
struct IPixelFilter;
struct ITable;

using rstResamplingTypes = int32_t;
enum : rstResamplingTypes {
    ResampleNearest = 0,
    ResampleBilinear = 1,
    ResampleCubic = 2,
    ResampleMajority = 3,
    ResampleBilinearPlus = 4,
    ResampleBilinearGaussBlur = 5,
    ResampleBilinearGaussBlurPlus = 6,
};

// Reads a raster block by block. The first block is available at once; Next answers S_FALSE at the end. The block and
// the point belong to the cursor, and each Next overwrites them.
struct IRasterCursor : IUnknown {
    static constexpr Guid iid{"3A625C22-A707-11D2-8E30-00A0249480F0"};
    virtual HRESULT get_TopLeft(IPnt** topLeft) = 0;
    virtual HRESULT get_PixelBlock(IPixelBlock** block) = 0;
    virtual HRESULT Next(VARIANT_BOOL* more) = 0;
    virtual HRESULT Reset() = 0;
};

struct IRaster : IUnknown {
    static constexpr Guid iid{"AEEC7D31-1533-11D2-8D25-0000F8780535"};
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) = 0;
    virtual HRESULT CreateCursor(IRasterCursor** cursor) = 0;
    virtual HRESULT get_ResampleMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_ResampleMethod(rstResamplingTypes method) = 0;
};

struct IRaster2 : IUnknown {
    static constexpr Guid iid{"0D668D08-92C1-4999-9A77-490790821969"};
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    virtual HRESULT put_GeodataXform(IGeodataXform* xform) = 0;
    // Without a set of its own, a raster uses the default one of the process. Sets that change later take effect when
    // the raster is placed anew, for example by setting them again.
    virtual HRESULT putref_GeoTransformations(IGeoTransformationOperationSet* transformations) = 0;
    virtual HRESULT get_GeoTransformations(IGeoTransformationOperationSet** transformations) = 0;
    virtual HRESULT get_AttributeTable(ITable** table) = 0;
    virtual HRESULT putref_AttributeTable(ITable* table) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT putref_Colormap(IRasterColormap* colormap) = 0;
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;  // null when the bands come from several datasets
    virtual HRESULT CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) = 0;
    virtual HRESULT get_RasterXformer(IUnknown** xformer) = 0;
    virtual HRESULT MapToPixel(double x, double y, int32_t* column, int32_t* row) = 0;
    virtual HRESULT PixelToMap(int32_t column, int32_t row, double* x, double* y) = 0;  // the pixel's centre
    virtual HRESULT ToPixelColumn(double x, int32_t* column) = 0;
    virtual HRESULT ToPixelRow(double y, int32_t* row) = 0;
    virtual HRESULT ToMapX(int32_t column, double* x) = 0;
    virtual HRESULT ToMapY(int32_t row, double* y) = 0;
    // The value is empty where there is no valid pixel.
    virtual HRESULT GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) = 0;
};

struct IRasterProps : IUnknown {
    static constexpr Guid iid{"4B7B1BD0-A705-11D2-8E30-00A0249480F0"};
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT put_Width(int32_t width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT put_Height(int32_t height) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT get_MapModel(IUnknown** model) = 0;
    virtual HRESULT put_MapModel(IUnknown* model) = 0;
    // Empty, one value, or an array with one for each band. That of a raster counts for what this raster shows, and that of
    // a dataset's band for the file.
    virtual HRESULT get_NoDataValue(VARIANT* noData) = 0;
    virtual HRESULT put_NoDataValue(VARIANT noData) = 0;
    virtual HRESULT MeanCellSize(IPnt** size) = 0;
    virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
};

struct IRasterImpl : IUnknown {
    static constexpr Guid iid{"662EA9C5-AF91-47A0-8DCA-3CB1DABCF9A6"};
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT put_Width(int32_t width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT put_Height(int32_t height) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT get_NoDataValue(VARIANT* noData) = 0;
    virtual HRESULT put_NoDataValue(VARIANT noData) = 0;
    virtual HRESULT MeanCellSize(IPnt** size) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
    virtual HRESULT get_BandCount(int32_t* count) = 0;
    virtual HRESULT GetRaster(int32_t band, IRaster** raster) = 0;  // this band alone, with the same settings
    virtual HRESULT CopyProperties(IRaster* source) = 0;
};

struct IGeoDataset : IUnknown {
    static constexpr Guid iid{"34C20004-4D3C-11D0-92D8-00805F7C28B0"};
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
};
struct IGeoDataset2 : IGeoDataset {
    using Base = IGeoDataset;
    static constexpr Guid iid{"8FEFCCB6-9519-4700-9E01-3450106A11A4"};
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;  // a copy; null: the pixels lie in the map without one
    // The reference of the pixels before the transform is applied.
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;
};

struct IEnumRasterBand : IUnknown {
    static constexpr Guid iid{"7ACA3D03-0629-11D2-8D24-0000F8780535"};
    virtual HRESULT Next(IRasterBand** band) = 0;
    virtual HRESULT Reset() = 0;
};
struct IRasterBandCollection : IUnknown {
    static constexpr Guid iid{"7ACA3D10-0629-11D2-8D24-0000F8780535"};
    virtual HRESULT Add(IRasterBand* band, int32_t index) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT get_BandIndex(BSTR name, int32_t* index) = 0;  // -1 when there is none
    virtual HRESULT get_BandByName(BSTR name, IRasterBand** band) = 0;
    virtual HRESULT get_Bands(IEnumRasterBand** bands) = 0;
    virtual HRESULT Item(int32_t index, IRasterBand** band) = 0;
    virtual HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) = 0;
    virtual HRESULT AppendBand(IRasterBand* band) = 0;
    virtual HRESULT AppendBands(IRasterBandCollection* bands) = 0;
};
struct IRasterBandCollection2 : IUnknown {
    static constexpr Guid iid{"6917D0FC-9228-4F9E-AB2D-20A9D406FB82"};
    virtual HRESULT get_RasterBandCollectionNames(IArray** names) = 0;
    virtual HRESULT putref_RasterBandCollectionNames(IArray* names) = 0;
};
struct IRasterBands : IUnknown {
    static constexpr Guid iid{"C1696133-EE4E-4CB6-B99E-6791412C0475"};
    virtual HRESULT Init(IRasterBandCollection* bands) = 0;
};
// Marks a raster that is a plain list of bands.
struct IGenericRaster : IUnknown {
    static constexpr Guid iid{"229006F0-C599-4936-B740-CE852604854D"};
};

// Saves a raster as a dataset. `format` is a name such as "TIFF" or "COG" (formats.h); null: by the name's extension,
// else TIFF. Browsers show a PNG file's NoData pixels as transparent only when the raster has a NoData value
// (IRasterProps). Otherwise the mask is kept in a file beside it, which browsers ignore. S_FALSE: the raster's file is
// damaged, and the copy has what is left of it.
struct ISaveAs : IUnknown {
    static constexpr Guid iid{"C7A92E97-597E-4A69-A872-29CB60B5E0DB"};
    virtual HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) = 0;
};
struct ISaveAs2 : ISaveAs {
    using Base = ISaveAs;
    static constexpr Guid iid{"BA3968E7-A18B-416D-8140-E4A06068CF1B"};
    virtual HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) = 0;
    virtual HRESULT SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                        IRasterDataset** dataset) = 0;
};
struct ISaveAsImpl : IUnknown {
    static constexpr Guid iid{"21812BBA-BABF-4372-B38A-C37E1A28E66C"};
    virtual HRESULT SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                          IPropertySet* properties, IRasterDataset** dataset) = 0;
};

// Properties that are derived from the bands and apply until a caller sets others.
struct IRasterDefaultProps : IUnknown {
    static constexpr Guid iid{"E3AFBEE0-2DAD-11D3-A3F6-0004AC1B1D86"};
    virtual HRESULT get_DefaultPixelWidth(double* width) = 0;
    virtual HRESULT get_DefaultPixelHeight(double* height) = 0;
    virtual HRESULT get_DefaultUnionExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_DefaultIntersectExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_DefaultSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT ResetToDefault() = 0;
};
// The grid (extent and cell size) in which analysis reads the raster.
struct IRasterAnalysisProps : IUnknown {
    static constexpr Guid iid{"31E5FF30-2DAD-11D3-A3F6-0004AC1B1D86"};
    virtual HRESULT put_PixelWidth(double width) = 0;
    virtual HRESULT get_PixelWidth(double* width) = 0;
    virtual HRESULT put_PixelHeight(double height) = 0;
    virtual HRESULT get_PixelHeight(double* height) = 0;
    virtual HRESULT get_AnalysisExtent(IEnvelope** extent) = 0;
    virtual HRESULT putref_AnalysisExtent(IEnvelope* extent) = 0;
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
    virtual HRESULT MakePermanent() = 0;
};
struct IRasterAnalysisPrivate1 : IUnknown {
    static constexpr Guid iid{"EE5F82B9-78FF-411F-992C-487F8E696D58"};
    virtual HRESULT get_Update(VARIANT_BOOL* update) = 0;
    virtual HRESULT get_IsSpatialReferenceSet(VARIANT_BOOL* set) = 0;
    virtual HRESULT get_IsExtentSet(VARIANT_BOOL* set) = 0;
    virtual HRESULT get_IsAnalysisExtentSet(VARIANT_BOOL* set) = 0;
    virtual HRESULT get_IsPixelWidthSet(VARIANT_BOOL* set) = 0;
    virtual HRESULT get_IsPixelHeightSet(VARIANT_BOOL* set) = 0;
    virtual HRESULT put_ReferenceBandIndex(int32_t index) = 0;
    virtual HRESULT get_ReferenceBandIndex(int32_t* index) = 0;
    virtual HRESULT SetSpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT SetExtent(IEnvelope* extent) = 0;
    virtual HRESULT SetAnalysisExtent(IEnvelope* extent) = 0;
    virtual HRESULT SetAnalysisPixelWidth(double width) = 0;
    virtual HRESULT SetAnalysisPixelHeight(double height) = 0;
    virtual HRESULT ConvertCellSize(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent, double width,
                                    double height, IEnvelope* area, double* newWidth, double* newHeight) = 0;
    virtual HRESULT GetSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT GetExtent(IEnvelope** extent) = 0;
    virtual HRESULT GetAnalysisExtent(IEnvelope** extent) = 0;
    virtual HRESULT GetAnalysisPixelWidth(double* width) = 0;
    virtual HRESULT GetAnalysisPixelHeight(double* height) = 0;
};
struct IRasterAnalysisPrivate2 : IUnknown {
    static constexpr Guid iid{"8A1807D1-59E2-4590-9AC2-24068755A514"};
    virtual HRESULT GetReferenceBandIndex(int32_t* index) = 0;
    virtual HRESULT GetMaxBandCellSize(VARIANT_BOOL width, double* size) = 0;
    virtual HRESULT GetBandsExtent(VARIANT_BOOL unite, IEnvelope** extent) = 0;
    virtual HRESULT GetBandCellSize(IRasterBand* band, ISpatialReference* reference, VARIANT_BOOL width,
                                    double* size) = 0;
    virtual HRESULT UpdateDefaults() = 0;
    virtual HRESULT UpdateExtent(ISpatialReference* previous) = 0;
    virtual HRESULT UpdateAnalysisProperties(ISpatialReference* previous) = 0;
    virtual HRESULT EvaluateSelf() = 0;
    virtual HRESULT Refresh() = 0;
};

struct IRasterPrivate : IUnknown {
    static constexpr Guid iid{"31C6C1D4-A295-11D3-ABB8-0008C73FCA1C"};
    // While this is false, no properties are derived from the bands.
    virtual HRESULT put_Update(VARIANT_BOOL update) = 0;
    virtual HRESULT get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) = 0;
    virtual HRESULT get_InnerRaster(IRaster** raster) = 0;
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;
    virtual HRESULT get_Resampling(VARIANT_BOOL* resampling) = 0;
    virtual HRESULT get_IgnoreXform(VARIANT_BOOL* ignore) = 0;
    virtual HRESULT put_IgnoreXform(VARIANT_BOOL ignore) = 0;
    virtual HRESULT UpdateDefaultProperties() = 0;
    virtual HRESULT ComputeNoDataValue(VARIANT* noData) = 0;
    virtual HRESULT AdjustCellsize() = 0;
    virtual HRESULT RemoveGeodataXform() = 0;
    virtual HRESULT get_CellsizeType(int32_t* type) = 0;
    virtual HRESULT put_CellsizeType(int32_t type) = 0;
    virtual HRESULT get_RasterXFormerProps(IUnknown** properties) = 0;
};
struct IRasterOption : IUnknown {
    static constexpr Guid iid{"D9D2B9ED-B68B-4213-8820-711D4DA4407A"};
    virtual HRESULT PutOptionValue(VARIANT_BOOL* value) = 0;
    virtual HRESULT PutOptionFlag(VARIANT_BOOL flag) = 0;
    virtual HRESULT DirectOperation(double* width, double* height) = 0;
};

struct IRasterEdit : IUnknown {
    static constexpr Guid iid{"32656121-4DF9-45F3-BDD1-507D481E9B49"};
    virtual HRESULT CanEdit(VARIANT_BOOL* can) = 0;
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Erase(IPnt* topLeft, IPixelBlock* block) = 0;
    // Flushes all writes into the file, where other processes see them; fails when it can't.
    virtual HRESULT Refresh() = 0;
};
struct IPixelOperation : IUnknown {
    static constexpr Guid iid{"467F7216-8AC1-4AAC-98BB-E656C135567A"};
    virtual HRESULT get_PixelFilter(IPixelFilter** filter) = 0;
    virtual HRESULT putref_PixelFilter(IPixelFilter* filter) = 0;
};
struct IRasterResamplingControl : IUnknown {
    static constexpr Guid iid{"DFEF659C-012D-41AE-965D-5E1EC4841ADD"};
    virtual HRESULT get_ResamplingHint(int32_t* hint) = 0;
    virtual HRESULT put_ResamplingHint(int32_t hint) = 0;
};

// Gives the height of a place from the raster's first band; E_FAIL where it has no valid pixel.
struct IElevation : IUnknown {
    static constexpr Guid iid{"4F26B874-D11D-4345-AF95-47812748E9B1"};
    virtual HRESULT GetZ(IPoint* point, double* z) = 0;
};

// IRasterInfo tells how pixels are stored. IRawBlocks reads and writes the stored blocks as they are; blocks are
// counted from the upper left.
struct IRasterInfo : IUnknown {
    static constexpr Guid iid{"94058B85-ACF1-49BA-A2A7-A9CCC6F4C26A"};
    virtual HRESULT get_BandCount(int32_t* count) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT get_BlockWidth(int32_t* width) = 0;
    virtual HRESULT get_BlockHeight(int32_t* height) = 0;
    virtual HRESULT get_Origin(IPnt** upperLeft) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    virtual HRESULT get_NoData(VARIANT* noData) = 0;
    virtual HRESULT get_PyramidLevels(int32_t* levels) = 0;
};
struct IRawBlocks : IUnknown {
    static constexpr Guid iid{"F20FF8FF-643A-4669-A465-E14A5095E7DD"};
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    virtual HRESULT CreatePixelBlock(IPixelBlock** block) = 0;
    virtual HRESULT ReadBlock(int32_t level, int32_t column, int32_t row, int32_t band,
                              IPixelBlock* block) = 0;  // band -1: all bands
    virtual HRESULT WriteBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) = 0;
    virtual HRESULT Flush() = 0;
};

// Named properties of a raster or of one of its bands: sensor, dates, wavelengths.
struct IRasterKeyProperties : IUnknown {
    static constexpr Guid iid{"01002227-F833-40AA-A0C9-429EA383C51F"};
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;  // E_FAIL and an empty value when there is none
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;
    virtual HRESULT RemoveProperty(BSTR name) = 0;
    virtual HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) = 0;
    virtual HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) = 0;
    virtual HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) = 0;
    virtual HRESULT RemoveBandProperty(BSTR name, int32_t band) = 0;
    virtual HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) = 0;
};

namespace classes {
// Answers IRaster, IRaster2, IRasterProps, IRasterImpl, IGeoDataset2, IRasterBandCollection, ISaveAs2, ISaveAsImpl,
// IRasterDefaultProps, IRasterAnalysisProps, IRasterAnalysisPrivate1, IRasterAnalysisPrivate2, IRasterPrivate,
// IRasterOption, IRasterEdit, IPixelOperation, IRasterResamplingControl.
inline constexpr Guid Raster{"C0A039BA-5329-11D2-AAAD-00C04FA375FB"};
// Answers IRaster, IRaster2, IRasterProps, IRasterImpl, IGeoDataset2, IRasterBandCollection, IRasterBandCollection2,
// IGenericRaster, ISaveAs2, ISaveAsImpl, IRasterDefaultProps, IRasterAnalysisProps, IRasterPrivate, IRasterEdit,
// IPixelOperation, IRasterResamplingControl, IElevation, IRawBlocks, IRasterKeyProperties, IMultidimensionalRaster2.
inline constexpr Guid GenericRaster{"EDF73EFF-8ABF-4FFA-9A97-54778281ED3B"};
// Answers IEnumRasterBand, IRasterBands, IEnumDataset.
inline constexpr Guid RasterBands{"BC25E124-168B-11D2-8D25-0000F8780535"};
// Answers IRasterCursor, IRasterCursorImpl.
inline constexpr Guid RasterCursor{"887501B1-42D0-45D5-8234-E220482803AD"};
}  // namespace classes

}  // namespace vexa

// Raster datasets and their bands: the pixels as a file or a store holds them, with all that belongs to them. This makes a
// dataset in which cells of -9999 have no data:
//
//     const auto lowerLeft = create<IPoint>(classes::Point);
//     check(lowerLeft->PutCoords(500000, 5500000));
//     Ref<IRasterDataset> heights;
//     check(folder.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr("heights.tif"), Bstr("TIFF"), lowerLeft.get(), 400,
//                                                                  300, 10, 10, 1, PT_F32, reference.get(), VARIANT_TRUE,
//                                                                  heights.out()));
//     Ref<IRasterBand> heightBand;
//     check(heights.query<IRasterBandCollection>()->Item(0, heightBand.out()));
//     check(heightBand.query<IRasterProps>()->put_NoDataValue({.vt = VT_R8, .r8 = -9999}));  // for each band
#pragma once

#include <vexa/raster.h>

namespace vexa {

struct IRasterStatistics;
struct IRasterHistogram;

struct IRasterDataset : IUnknown {
    static constexpr Guid iid{"7ACA3D01-0629-11D2-8D24-0000F8780535"};
    virtual HRESULT get_Format(BSTR* format) = 0;
    virtual HRESULT get_SensorType(BSTR* type) = 0;
    virtual HRESULT get_CompressionType(BSTR* type) = 0;
    virtual HRESULT CreateDefaultRaster(IRaster** raster) = 0;  // of all bands, in their own grid
    virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;
    virtual HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) = 0;
    virtual HRESULT OpenFromFile(BSTR path) = 0;
    virtual HRESULT PrecalculateStats(VARIANT bands) = 0;  // E_NOTIMPL: see IRasterBand::ComputeStatsAndHist
    virtual HRESULT get_CompleteName(BSTR* path) = 0;
    virtual HRESULT OpenFromFileEx(BSTR path) = 0;  // the same as OpenFromFile
};
struct IRasterDataset2 : IRasterDataset {
    using Base = IRasterDataset;
    static constexpr Guid iid{"76AA6A59-25B4-4F26-9079-7A634759FED9"};
    virtual HRESULT CreateEmptyRaster(IRaster** raster) = 0;  // without bands, for the caller to append them
    virtual HRESULT CreateFullRaster(IRaster** raster) = 0;   // over the extent that SetExtent gave, if any
    virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) = 0;
};
struct IRasterDataset4 : IUnknown {
    static constexpr Guid iid{"CEB04628-FE3E-4244-AD06-FBB0754E0016"};
    virtual HRESULT Close() = 0;
    virtual HRESULT Reopen() = 0;
    virtual HRESULT Compact() = 0;
};

struct IRasterDatasetPrivate : IUnknown {
    static constexpr Guid iid{"83370E8D-9F6B-11D2-9F35-00C04F8ED1D7"};
    virtual HRESULT get_Permanent(VARIANT_BOOL* permanent) = 0;
    virtual HRESULT put_Permanent(VARIANT_BOOL permanent) = 0;
    virtual HRESULT GetInnerBand(int32_t index, IRasterBand** band) = 0;
    virtual HRESULT put_Registered(VARIANT_BOOL registered) = 0;
    virtual HRESULT Init(IRasterDataset* inner, IWorkspace* workspace) = 0;
    virtual HRESULT get_InnerDataset(IRasterDataset** inner) = 0;
    virtual HRESULT putref_Workspace(IWorkspace* workspace) = 0;
};

// A band of a dataset. It is a dataset of its own, too, with itself as the only band.
struct IRasterBand : IUnknown {
    static constexpr Guid iid{"31E6C041-EC46-11D1-8D21-0000F8780535"};
    virtual HRESULT HasTable(VARIANT_BOOL* has) = 0;
    virtual HRESULT HasStatistics(VARIANT_BOOL* has) = 0;
    virtual HRESULT HasColormap(VARIANT_BOOL* has) = 0;
    // Gives the statistics stored with the file, or else computes them from all pixels. E_SCAN_STOPPED: the computation
    // was cancelled. S_FALSE and null: no pixel is valid.
    virtual HRESULT get_Statistics(IRasterStatistics** statistics) = 0;
    virtual HRESULT ComputeStatsAndHist() = 0;  // computes them anew and stores them
    virtual HRESULT get_Histogram(IRasterHistogram** histogram) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT get_AttributeTable(ITable** table) = 0;
    virtual HRESULT get_RasterTable(IUnknown** table) = 0;
    virtual HRESULT get_Reserved(IUnknown** nothing) = 0;
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
    // 1: the cells are measured values; others: they are codes of classes.
    virtual HRESULT get_ValueKind(int32_t* kind) = 0;
    virtual HRESULT put_ValueKind(int32_t kind) = 0;
    virtual HRESULT get_PrimaryField(int32_t* field) = 0;
    virtual HRESULT put_PrimaryField(int32_t field) = 0;
    virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;
    virtual HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) = 0;
    virtual HRESULT get_BandName(BSTR* name) = 0;
    virtual HRESULT SelectSubset(int32_t subset) = 0;
    virtual HRESULT get_Unit(BSTR* unit) = 0;
};
struct IRasterBandEdit : IUnknown {
    static constexpr Guid iid{"0AB74C4D-7574-440E-B45A-2A36F22C57C8"};
    virtual HRESULT AlterStatistics(IRasterStatistics* statistics) = 0;
    virtual HRESULT AlterHistogram(IRasterHistogram* histogram) = 0;
    virtual HRESULT ComputeStatistics(int32_t pyramidLevel) = 0;
};

struct IRasterBandImpl : IUnknown {
    static constexpr Guid iid{"C86BCE16-FAB5-429D-AFC8-6B706804577E"};
    virtual HRESULT HasHistogram(VARIANT_BOOL* has) = 0;
    virtual HRESULT Refresh() = 0;
    virtual HRESULT CreateStatistics(IRasterStatistics** statistics) = 0;  // empty ones, to be filled
    virtual HRESULT get_BandName(BSTR* name) = 0;
    virtual HRESULT put_BandName(BSTR name) = 0;  // replaces the file's name for the band; an empty text restores it
    virtual HRESULT HasUniqueValues(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_UniqueValues(IUnknown** values) = 0;
    virtual HRESULT get_BandIndex(int32_t* index) = 0;  // its position in the dataset
};

// How a file marks the cells of a band that hold data. Answered by bands of files.
enum vexaBandValidity : int32_t { AllCellsValid = 0, ValidByNoData = 1, ValidByMask = 2 };
struct IRasterBandValidity : IUnknown {
    static constexpr Guid iid{"D4A7E0C1-5B39-4F62-8E1D-70B2C96A3F58"};
    virtual HRESULT get_Validity(vexaBandValidity* validity) = 0;
};

// Two areas that callers attach to a band to clip it with; E_FAIL where there is none.
struct IRasterMaskPrivate : IUnknown {
    static constexpr Guid iid{"72AE6640-C0B7-43A1-A4C2-443BCD36F612"};
    virtual HRESULT putref_FirstMask(IUnknown* area) = 0;
    virtual HRESULT get_FirstMask(IGeometry** area) = 0;
    virtual HRESULT putref_SecondMask(IUnknown* area) = 0;
    virtual HRESULT get_SecondMask(IGeometry** area) = 0;
};

// A band's own pixels, without any resampling; positions are columns and rows of the band.
struct IRawPixels : IUnknown {
    static constexpr Guid iid{"5A2D94AE-190A-479C-93B9-D6645BB121E6"};
    virtual HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) = 0;
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT AcquireCache(IUnknown** cache) = 0;
    virtual HRESULT ReturnCache(IUnknown* cache) = 0;
    virtual HRESULT Flush() = 0;
};
struct IRasterPyramid : IUnknown {
    static constexpr Guid iid{"81BD0A10-6FB6-11D3-A407-0004AC1B1D86"};
    virtual HRESULT get_Present(VARIANT_BOOL* present) = 0;
    virtual HRESULT get_Levels(int32_t* levels) = 0;
    virtual HRESULT get_CoarsestCellSize(IPnt** size) = 0;
    virtual HRESULT Create() = 0;
};

struct IRasterGeometryOps : IUnknown {
    static constexpr Guid iid{"F3A484E1-D813-11D3-A630-00508B4A462C"};
    // Changes the extent of this object, not of the file; `reset` restores the file's extent.
    virtual HRESULT SetExtent(IEnvelope* extent, VARIANT_BOOL reset) = 0;
    virtual HRESULT get_IsPixelToMapSimple(VARIANT_BOOL* simple) = 0;  // the grid is neither turned nor warped
};

struct IGeoDatasetSchemaEdit : IUnknown {
    static constexpr Guid iid{"6B267C02-28CC-11D3-9F67-00C04F6BDF0C"};
    virtual HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) = 0;
    // Assigns the reference; the pixels aren't projected.
    virtual HRESULT AlterSpatialReference(ISpatialReference* reference) = 0;
};
struct IGeoDatasetSchemaEdit2 : IGeoDatasetSchemaEdit {
    using Base = IGeoDatasetSchemaEdit;
    static constexpr Guid iid{"0A6A2FAA-047D-4792-8732-D766D496BECA"};
    virtual HRESULT get_CanAlterGeodataXform(VARIANT_BOOL* can) = 0;
    // Replaces the way from the native extent (IGeoDataset2) to the map. Writing a world file may change that
    // extent from pixels to map coordinates, see IWorldFileExport.
    virtual HRESULT AlterGeodataXform(IGeodataXform* xform) = 0;
};
struct ITemporaryDataset : IUnknown {
    static constexpr Guid iid{"C9E5B7D0-3758-11D4-A421-0004AC1B1D86"};
    virtual HRESULT get_IsTemporary(VARIANT_BOOL* temporary) = 0;
    virtual HRESULT MakePermanent() = 0;
    virtual HRESULT MakePermanentAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) = 0;
};

// Writes a world file beside the raster ("a.tfw" for "a.tif"), also when the raster is placed by a
// transform. S_FALSE when the raster has no place in the map, or one that a world file's six numbers can't
// describe. Both interfaces do the same.
//
// Formats such as TIFF and PNG read world files. An image that had no georeference in its own file then has its
// place in the map as native extent, unless it is turned there. Transforms that are set later start from it.
struct IWorldFileExport : IUnknown {
    static constexpr Guid iid{"7D436852-EBEA-11D4-B2B0-00508BCDC74B"};
    virtual HRESULT Write() = 0;
};
struct IWorldFileExport2 : IUnknown {
    static constexpr Guid iid{"DE7A3592-7ADD-4929-9773-27EBA630EF35"};
    virtual HRESULT Write() = 0;
};

// What the file system says of a dataset. Times are in seconds (0: last access, 1: last change of status,
// 2: last change of content). The size includes all of its files. The mode is 2 when it can be written, 4
// when it can be read, 6 for both.
struct IDatasetFileStat : IUnknown {
    static constexpr Guid iid{"B00BFDE1-C0EA-4B62-8EAE-C6E6FA2DC92B"};
    virtual HRESULT get_StatTime(int32_t which, int32_t* time) = 0;
    virtual HRESULT get_StatSize(int32_t* size) = 0;
    virtual HRESULT get_StatMode(int32_t* mode) = 0;
};
struct IDatasetFileStat2 : IDatasetFileStat {
    using Base = IDatasetFileStat;
    static constexpr Guid iid{"F76D8BBB-2384-4419-948E-57FF98C77681"};
    virtual HRESULT get_StatSize64(int64_t* size) = 0;
};
struct IDatasetFileStat3 : IDatasetFileStat2 {
    using Base = IDatasetFileStat2;
    static constexpr Guid iid{"52D4A757-DF71-47E0-AAB8-EE302EB7ACAB"};
    virtual HRESULT get_StatTime64(int32_t which, int64_t* time) = 0;
};

// Tables of a database can be analysed to speed up queries. For files there is nothing to do.
struct IDatasetAnalyze : IUnknown {
    static constexpr Guid iid{"60262917-D53F-4E0B-86FF-A916C3FB26BC"};
    virtual HRESULT Analyze(int32_t components) = 0;
    virtual HRESULT get_AllowableComponents(int32_t* components) = 0;
};
// Marker interfaces without operations: this library implements the dataset or the band.
struct IKestrowRasterDataset : IUnknown {
    static constexpr Guid iid{"9D8ABE45-A7B7-49FF-AB7A-11C6768E3B08"};
};
struct IKestrowRasterBand : IUnknown {
    static constexpr Guid iid{"444456BA-CF47-4ADB-93A6-C2894937C54F"};
};

// How a new raster is stored. The format decides whatever isn't set.
struct IRasterStorageDef : IUnknown {
    static constexpr Guid iid{"30B9828A-85A6-4228-A7A4-7AFB8A9842CC"};
    virtual HRESULT get_CompressionType(BSTR* type) = 0;  // "NONE", "LZW", "DEFLATE", "JPEG", ...
    virtual HRESULT put_CompressionType(BSTR type) = 0;
    virtual HRESULT get_CompressionQuality(int32_t* quality) = 0;
    virtual HRESULT put_CompressionQuality(int32_t quality) = 0;
    virtual HRESULT get_PyramidLevel(int32_t* levels) = 0;  // -1: as many as are useful
    virtual HRESULT put_PyramidLevel(int32_t levels) = 0;
    virtual HRESULT get_PyramidResampleType(rstResamplingTypes* method) = 0;
    virtual HRESULT put_PyramidResampleType(rstResamplingTypes method) = 0;
    virtual HRESULT get_Tiled(VARIANT_BOOL* tiled) = 0;
    virtual HRESULT put_Tiled(VARIANT_BOOL tiled) = 0;
    virtual HRESULT get_TileWidth(int32_t* width) = 0;
    virtual HRESULT put_TileWidth(int32_t width) = 0;
    virtual HRESULT get_TileHeight(int32_t* height) = 0;
    virtual HRESULT put_TileHeight(int32_t height) = 0;
    virtual HRESULT get_Origin(IPoint** origin) = 0;  // the upper left corner, where the tiles begin
    virtual HRESULT put_Origin(IPoint* origin) = 0;
    // GDAL creation options of the format, with blanks between: "TFW=YES PREDICTOR=2".
    virtual HRESULT get_CreationOptions(BSTR* options) = 0;
    virtual HRESULT put_CreationOptions(BSTR options) = 0;
};

// Answered by bands.
struct IRasterPrjString : IUnknown {
    static constexpr Guid iid{"32A089EF-9D1A-11D3-A64D-0008C7DF88A8"};
    virtual HRESULT get_PrjString(BSTR* text) = 0;  // the reference as in .prj files (WKT); empty: unknown
};

// How a dataset is stored, and what is kept with its pixels.
struct IRasterStorage : IUnknown {
    static constexpr Guid iid{"2C046294-251C-43B4-8CFF-D80C24DEC088"};
    // Gives a copy, with the size and the origin of the dataset's tiles.
    virtual HRESULT get_StorageDef(IRasterStorageDef** definition) = 0;
    virtual HRESULT get_Files(IStringArray** paths) = 0;  // the raster itself first
    // Replaces this dataset's files by those of another raster, which is gone afterwards. For changes
    // that were prepared in a copy.
    virtual HRESULT ReplaceBy(BSTR path) = 0;
    virtual HRESULT Finish() = 0;  // call it after writing blocks

    // Six numbers in the order of a world file; the last two are the centre of the upper left cell.
    virtual HRESULT get_GeoTransform(SAFEARRAY** transform) = 0;
    virtual HRESULT put_GeoTransform(SAFEARRAY* transform) = 0;

    // `levels` -1: as many as are useful. Without a `compression` the raster's own is used.
    virtual HRESULT BuildPyramids(int32_t levels, rstResamplingTypes method, BSTR compression, int32_t quality) = 0;
    virtual HRESULT DeletePyramids() = 0;
    virtual HRESULT get_MaxLevel(int32_t* level) = 0;  // the highest level that can be asked for
    virtual HRESULT get_MinLevel(int32_t* level) = 0;
    // Gives an IRasterLODInfos2; null where each level has half as many columns and rows as the one before.
    virtual HRESULT get_Levels(IUnknown** levels) = 0;

    // Stores a band's values and their counts (IUniqueValues2) as its attribute table.
    virtual HRESULT PutUniqueValues(int32_t band, IUnknown* values) = 0;
};

struct IRasterWorkspace : IUnknown {
    static constexpr Guid iid{"AAE25031-35FB-11D2-B1F2-00C04F8EDEFF"};
    virtual HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) = 0;
    virtual HRESULT Reserved() = 0;
    virtual HRESULT OpenRasterBand(BSTR name, IRasterBand** band) = 0;
    virtual HRESULT CreateBand(BSTR name, IUnknown* definition, IRasterBand** band) = 0;
    virtual HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) = 0;
    virtual HRESULT get_CanCreate(VARIANT_BOOL* can) = 0;
    virtual HRESULT Copy(BSTR name, IWorkspace* target, IWorkspace** copy) = 0;
};
struct IRasterWorkspace2 : IUnknown {
    static constexpr Guid iid{"9FD9A370-1D1B-11D4-ABDA-0008C73FCA1C"};
    virtual HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) = 0;
    // `origin` is the lower left corner; it may be null for a raster of one cell. Cells without data are those that nobody
    // writes, or that a block's mask tells. A value can stand for them, too: set it at each band of the dataset
    // (IRasterProps), as that of an IRaster only counts for what this raster shows. Once all bands have got the same value,
    // cells with that value have no data, each band for itself, also if they were written before. Set it once: if it changes
    // after cells were written, those with the old value have data, also where nobody wrote any. Only photos (three or more
    // bands of bytes) and TIFFs packed as JPEG keep their mask, as black in one band is a colour there.
    // A new TIFF takes its whole size on disk once cells are saved; the option "SPARSE_OK=TRUE" (IRasterWorkspace4) prevents
    // it.
    virtual HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows,
                                        double cellWidth, double cellHeight, int32_t bands, rstPixelType type,
                                        ISpatialReference* reference, VARIANT_BOOL permanent,
                                        IRasterDataset** dataset) = 0;
    virtual HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) = 0;
    virtual HRESULT get_CanCreate(VARIANT_BOOL* can) = 0;
    virtual HRESULT Copy(BSTR name, IWorkspace* target, IWorkspace** copy) = 0;
};
struct IRasterWorkspace3 : IUnknown {
    static constexpr Guid iid{"8FF5CE38-BFE5-4CC7-A76C-DA1564B560D1"};
    virtual HRESULT OpenInnerRasterDataset(IUnknown* source, VARIANT_BOOL flag, IRasterDataset** dataset) = 0;
};
struct IRasterWorkspace4 : IUnknown {
    static constexpr Guid iid{"2EEB0761-2D5A-459B-8B71-C19A810FB896"};
    virtual HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows,
                                        double cellWidth, double cellHeight, int32_t bands, rstPixelType type,
                                        ISpatialReference* reference, VARIANT_BOOL permanent,
                                        IRasterStorageDef* storage, BSTR options, IRasterDataset** dataset) = 0;
};
struct IRasterWorkspaceImpl : IUnknown {
    static constexpr Guid iid{"31E6C043-EC46-11D1-8D21-0000F8780535"};
    virtual HRESULT FindOpenDataset(BSTR name, IUnknown** dataset) = 0;
    virtual HRESULT RegisterOpenDataset(BSTR name, IUnknown* dataset) = 0;  // keeps no reference
    virtual HRESULT UnregisterOpenDataset(BSTR name) = 0;
    virtual HRESULT CreateWorkspaceFolder() = 0;
    virtual HRESULT GetSubdatasetFileName(BSTR name, BSTR* file) = 0;
    virtual HRESULT GetDatasetNames(BSTR pattern, IStringArray** names) = 0;
};

// Names of rasters and of their bands, which stand for the data without opening it.
struct IRasterDatasetName : IUnknown {
    static constexpr Guid iid{"BC25E11E-168B-11D2-8D25-0000F8780535"};
    virtual HRESULT get_SubsetNames(IEnumDatasetName** names) = 0;
};
// Finds names without opening more datasets than necessary. `container` is a folder below the
// workspace or a dataset there.
struct IWorkspaceImpl2 : IUnknown {
    static constexpr Guid iid{"7D5AB25F-70CA-4ABC-8DA9-95E40EAC31F2"};
    virtual HRESULT get_NamesIn(BSTR container, vexaDatasetType type, IEnumDatasetName** names) = 0;
};
struct IWorkspaceNameImpl2 : IUnknown {
    static constexpr Guid iid{"09906A56-70E4-41F1-BE4A-589172770CBF"};
    virtual HRESULT FindName(BSTR container, BSTR name, vexaDatasetType type, IDatasetName** found) = 0;  // null: none
    virtual HRESULT FindNames(BSTR container, BSTR name, IEnumName** found) = 0;
    virtual HRESULT FindDataset(BSTR container, BSTR name, vexaDatasetType type, IDataset** found) = 0;
};
struct IRasterWorkspaceNameEnum : IUnknown {
    static constexpr Guid iid{"E0499B01-2A51-11D2-8D25-0000F8780535"};
    virtual HRESULT get_SubsetNames(IUnknown* name, IEnumDatasetName** names) = 0;
};
struct IRasterDatasetNameImpl : IUnknown {
    static constexpr Guid iid{"BC25E11F-168B-11D2-8D25-0000F8780535"};
    virtual HRESULT get_Qualifier(BSTR* text) = 0;
    virtual HRESULT put_Qualifier(BSTR text) = 0;
    virtual HRESULT get_LegacyName(IName** name) = 0;  // the same name as an object of class RasterDatasetName83
    // Selects which of several rasters in the file opens; -1: the default one.
    virtual HRESULT put_SubsetIndex(int32_t index) = 0;
    virtual HRESULT put_Kind(int32_t kind) = 0;  // see RasterNameKind
    virtual HRESULT get_Kind(int32_t* kind) = 0;
};
enum RasterNameKind : int32_t {
    OrdinaryRaster = -1,
    RasterProduct = 1001,  // several rasters that were delivered together; RasterProductPart is one of them
    RasterProductPart = 2001,
    MultidimensionalRaster = 3001,  // a file of variables; MultidimensionalVariable is one of them
    MultidimensionalVariable = 4001,
};
// Answered by the names of data that contains several rasters.
struct IRasterDatasetContainerName : IUnknown {
    static constexpr Guid iid{"EDB00D1E-1E4E-4B1F-BB48-E09499137088"};
};
struct IRasterDatasetName83Impl : IUnknown {
    static constexpr Guid iid{"750D0717-E146-4D82-8087-B19A5A19A956"};
    virtual HRESULT put_PersistAsRasterDatasetName(VARIANT_BOOL persist) = 0;
};

// What the file system says of the dataset that a name stands for. It is looked up on the first request and kept;
// callers that know it already may set it. Times, sizes and modes are as in IDatasetFileStat.
struct IDatasetNameFileStat : IUnknown {
    static constexpr Guid iid{"9DB4594F-DC4B-457A-AE2E-FFEA8BD8D72E"};
    virtual HRESULT put_StatTime(int32_t which, int32_t time) = 0;
    virtual HRESULT get_StatTime(int32_t which, int32_t* time) = 0;
    virtual HRESULT put_StatSize(int32_t size) = 0;
    virtual HRESULT get_StatSize(int32_t* size) = 0;
    virtual HRESULT put_StatMode(int32_t mode) = 0;
    virtual HRESULT get_StatMode(int32_t* mode) = 0;
};
struct IDatasetNameFileStat2 : IDatasetNameFileStat {
    using Base = IDatasetNameFileStat;
    static constexpr Guid iid{"49C5F97E-23D7-4E47-94A3-A2D300F2B50E"};
    virtual HRESULT put_StatSize64(int64_t size) = 0;
    virtual HRESULT get_StatSize64(int64_t* size) = 0;
    virtual HRESULT Refresh() = 0;
};
struct IDatasetNameFileStat3 : IDatasetNameFileStat2 {
    using Base = IDatasetNameFileStat2;
    static constexpr Guid iid{"C37C50B3-9E94-41BE-85E3-39937C4736D8"};
    virtual HRESULT put_StatTime64(int32_t which, int64_t time) = 0;
    virtual HRESULT get_StatTime64(int32_t which, int64_t* time) = 0;
};
struct IDatasetNameFileSize : IUnknown {
    static constexpr Guid iid{"62AE7F20-59E5-44AF-8DBA-FA4DA33B6AF7"};
    virtual HRESULT get_FileSize(int64_t* size) = 0;
};

struct IRasterBandName : IUnknown {
    static constexpr Guid iid{"BC25E121-168B-11D2-8D25-0000F8780535"};
    virtual HRESULT get_RasterDatasetName(IDatasetName** name) = 0;
    virtual HRESULT putref_RasterDatasetName(IDatasetName* name) = 0;
    virtual HRESULT put_NameString(BSTR text) = 0;
    virtual HRESULT get_NameString(BSTR* text) = 0;
};

// The name of some or all bands of a dataset. The ids are their positions there, in the wanted order.
struct IRasterBandCollectionName : IUnknown {
    static constexpr Guid iid{"2656CD96-E0D0-44E7-BABD-791495796742"};
    virtual HRESULT get_DatasetName(IName** name) = 0;
    virtual HRESULT putref_DatasetName(IName* name) = 0;
    virtual HRESULT get_BandIDs(ILongArray** bands) = 0;
    virtual HRESULT putref_BandIDs(ILongArray* bands) = 0;
};

// Enumerates the names of all bands of a collection. Class RasterBandNames.
struct IRasterBandNames : IUnknown {
    static constexpr Guid iid{"1ACF6D8F-1B35-4360-88E3-F9EA2BCF512E"};
    virtual HRESULT SetBandCollection(IRasterBandCollection* bands) = 0;
};

// Enumerates datasets or their names. Class EnumRasterDataset, which is an IEnumDatasetName and an IEnumDataset, too.
struct IEnumRasterDatasetImpl : IUnknown {
    static constexpr Guid iid{"C8BD1616-13DD-4C85-BA26-F787F84D4C77"};
    virtual HRESULT LoadList(BSTR path) = 0;            // a dataset, or a text file with one path per line
    virtual HRESULT AddNames(IStringArray* names) = 0;  // of parts of raster products
};

// Gives a spatial reference to a TIFF file that another component has written. Class TIFFIOPostProcessor.
struct ITIFFIOPostProcessor : IUnknown {
    static constexpr Guid iid{"7C349284-13F9-4C80-9AF9-B0AB5C6FCA32"};
    virtual HRESULT PostProcess(BSTR path, ISpatialReference* reference) = 0;
};

namespace classes {
// Answers ITIFFIOPostProcessor.
inline constexpr Guid TIFFIOPostProcessor{"A48661B2-C677-4477-840B-88F84C37BD5E"};
// Answers IEnumRasterDatasetImpl, IEnumDataset, IEnumDatasetName.
inline constexpr Guid EnumRasterDataset{"D32864BE-1FC2-4E9F-82F8-F01589697999"};
// Answers IRasterDataset2, IRasterDataset4, IRasterDatasetPrivate, IRasterPyramid, IRasterGeometryOps,
// IGeoDatasetSchemaEdit2, ITemporaryDataset, IWorldFileExport, IWorldFileExport2, IDatasetFileStat3,
// IDatasetAnalyze, IKestrowRasterDataset, IRasterStorage, IDataset, IMetadata, IMetadataEdit, INativeTypeInfo,
// IRasterDatasetEdit2, IRasterDatasetImpl, IConnectionPointContainer, IGeoDataset2, IRasterBandCollection, ISaveAs2,
// ISaveAsImpl, IRawBlocks, IRasterKeyProperties.
inline constexpr Guid RasterDataset{"7ACA3D07-0629-11D2-8D24-0000F8780535"};
// Answers IRasterDataset, IRasterBand, IRasterBandEdit, IRasterBandImpl, IRasterMaskPrivate, IRawPixels,
// IRasterPyramid, IRasterGeometryOps, IKestrowRasterBand, IRasterPrjString, IRasterBandValidity, IRasterBandColormap,
// IDataset, IMetadata, IMetadataEdit, INativeTypeInfo, IRasterProps, IGeoDataset2, IRasterTransaction2.
inline constexpr Guid RasterBand{"7ACA3D08-0629-11D2-8D24-0000F8780535"};
// Answers IRasterDatasetName, IRasterDatasetNameImpl, IDatasetNameFileStat3, IDatasetNameFileSize, IName,
// IDatasetName, IMetadata, IMetadataEdit, INativeTypeInfo.
inline constexpr Guid RasterDatasetName{"75BCE6E2-8AF5-478E-8892-FA45CA50AF4D"};
// Answers IRasterDatasetName, IRasterDatasetNameImpl, IRasterDatasetName83Impl, IDatasetNameFileStat3,
// IDatasetNameFileSize, IName, IDatasetName, IMetadata, IMetadataEdit, INativeTypeInfo.
inline constexpr Guid RasterDatasetName83{"76360E01-EC46-11D1-8D21-0000F8780535"};
// Answers IRasterBandCollectionName, IName, IDatasetName.
inline constexpr Guid RasterBandCollectionName{"710FC1B5-A118-445B-98D4-EF7D56E18A88"};
// Answers IRasterBandName, IName, IDatasetName, IMetadata, IMetadataEdit, INativeTypeInfo.
inline constexpr Guid RasterBandName{"BC25E113-168B-11D2-8D25-0000F8780535"};
// Answers IRasterBandNames, IEnumDatasetName.
inline constexpr Guid RasterBandNames{"92C9131C-DBD1-4A0C-B7A1-D2985E958C06"};
// Answers IRasterWorkspace, IRasterWorkspace2, IRasterWorkspace3, IRasterWorkspace4, IRasterWorkspaceImpl,
// IWorkspaceImpl2, IWorkspaceNameImpl2, IRasterWorkspaceNameEnum, IWorkspaceDataElements2, IDataset, IWorkspace,
// IWorkspaceProperties, IWorkspaceEventsImpl, IWorkspaceConnection, IWorkspaceMetadataImpl,
// IWorkspaceMetadataEditImpl, IWorkspaceNativeTypeInfoImpl, IConnectionPointContainer.
inline constexpr Guid RasterWorkspace{"AAE25032-35FB-11D2-B1F2-00C04F8EDEFF"};
// Answers IRasterStorageDef, IRasterCellSizeDef.
inline constexpr Guid RasterStorageDef{"82ABC602-67F9-4042-BEE1-645B0139FD70"};
}  // namespace classes

}  // namespace vexa

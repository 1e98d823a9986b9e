// A mosaic dataset is a catalog of images, stored in a single GeoPackage that other programs can read, too.
//
//     const auto city = create<IMosaicDataset>(classes::MosaicDataset);
//     Ref<IStringArray> refused, reasons;
//     check(city.query<IMosaicDatasetEdit>()->Create(Bstr("City.qmd"), reference.get()));
//     check(city.query<IMosaicDatasetEdit>()->AddItems(paths.get(), cancel.get(), refused.out(), reasons.out()));
//
// The catalog is a feature class with a row for each image: Shape is its footprint, LowPS and HighPS are its finest and
// coarsest cell size. Images are shown wherever they lie, at any cell size; an image whose MaxPS is 0 is hidden.
//
// A mosaic dataset looks at the files of all its images when it is opened. So services keep it open, rather than open it
// for each tile.
#pragma once

#include <vexa/mosaic_raster.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>
#include <vexa/track_cancel.h>

namespace vexa {

struct IMosaicDefinition;

// The where clause that selects the images of a catalog, without those that were excluded.
inline constexpr auto imagesInUse = "Category = 1";

// A mosaic dataset is a raster dataset, too, which shows all images that aren't excluded as one; workspaces
// open it by its file. Images that others add to the file show in open datasets and rasters, too. Their grid may
// then be another one at each question for size, extent, cell size or reference. So whoever copies a mosaic part by
// part asks once, and uses the same grid until the end. Its tables belong to the thread that opened it; other threads
// open the file themselves.
struct IMosaicDataset : IUnknown {
    static constexpr Guid iid{"73B65B1D-3314-444D-A1E1-64BAE578DF7A"};
    virtual HRESULT Open(BSTR path) = 0;
    virtual HRESULT get_Catalog(IFeatureClass** catalog) = 0;
    virtual HRESULT get_StereoTable(ITable** pairs) = 0;           // images that make stereo pairs
    virtual HRESULT get_Boundary(IGeometry** boundary) = 0;        // the area of all images that aren't excluded
    virtual HRESULT get_ColorCorrectionTable(ITable** table) = 0;  // null until it is created
    virtual HRESULT get_Definition(IMosaicDefinition** definition) = 0;
};

// How the images are shown together. Changes are stored at once, and apply to open rasters of the same object, too.
struct IMosaicDefinition : IUnknown {
    static constexpr Guid iid{"9BEAEF50-906F-4BB9-A693-92C9A63BAABC"};
    // The coarsest cell size at which all images still show, unless another one was set.
    virtual HRESULT get_CellSize(double* size) = 0;
    virtual HRESULT put_CellSize(double size) = 0;  // 0: derived from the images
    // Images are sorted by this field. The first one lies on top, unless the mosaic operator says otherwise. With a
    // base value, a number or date, the image whose value is nearest to it comes first.
    virtual HRESULT get_OrderField(BSTR* field) = 0;
    virtual HRESULT put_OrderField(BSTR field) = 0;
    virtual HRESULT get_OrderBaseValue(VARIANT* value) = 0;
    virtual HRESULT put_OrderBaseValue(VARIANT value) = 0;
    virtual HRESULT get_Ascending(VARIANT_BOOL* ascending) = 0;
    virtual HRESULT put_Ascending(VARIANT_BOOL ascending) = 0;
    virtual HRESULT get_MosaicOperatorType(rstMosaicOperatorType* type) = 0;
    virtual HRESULT put_MosaicOperatorType(rstMosaicOperatorType type) = 0;
    // Hides what lies outside an image's footprint.
    virtual HRESULT get_ClipToFootprint(VARIANT_BOOL* clip) = 0;
    virtual HRESULT put_ClipToFootprint(VARIANT_BOOL clip) = 0;
    virtual HRESULT get_ClipToBoundary(VARIANT_BOOL* clip) = 0;
    virtual HRESULT put_ClipToBoundary(VARIANT_BOOL clip) = 0;
    // MaxRasterCount and FootprintMayContainNoData are stored for servers of the mosaic dataset. They
    // don't affect reading it here.
    virtual HRESULT get_MaxRasterCount(int32_t* count) = 0;
    virtual HRESULT put_MaxRasterCount(int32_t count) = 0;
    virtual HRESULT get_ApplyColorCorrection(VARIANT_BOOL* apply) = 0;  // shows images with their colour correction
    virtual HRESULT put_ApplyColorCorrection(VARIANT_BOOL apply) = 0;
    virtual HRESULT get_FootprintMayContainNoData(VARIANT_BOOL* may) = 0;
    virtual HRESULT put_FootprintMayContainNoData(VARIANT_BOOL may) = 0;
};

struct IMosaicTables : IUnknown {
    static constexpr Guid iid{"553F3B24-5B87-4A01-BE20-B1188FF8BF52"};
    virtual HRESULT CreateColorCorrectionTable() = 0;  // S_FALSE: it exists already
};

struct IMosaicDatasetEdit : IUnknown {
    static constexpr Guid iid{"0D9B7C52-6E1F-4B83-A7D4-5C2E91F0384B"};
    virtual HRESULT Create(BSTR path, ISpatialReference* reference) = 0;  // opens it, too; E_FAIL when the file exists
    // Adds images, or updates those that are in the catalog already. Images that can't be opened or have no place in
    // the map are listed in `refused`, and why in `reasons`; both lists may be null. When the caller cancels, no image
    // is added. A cancel object that answers ILog is told of images that are in the catalog but don't show, such as
    // grey ones among coloured ones. Images without a reference are taken to lie in that of the mosaic dataset; a message
    // with the code S_FALSE names them.
    virtual HRESULT AddItems(IStringArray* images, ITrackCancel* cancel, IStringArray** refused,
                             IStringArray** reasons) = 0;
    // Creates and opens a mosaic dataset of these images. The file appears when they are in it; nothing is left after a
    // failure or cancellation. If the file exists, or somebody else creates it first, the images are added to it.
    virtual HRESULT CreateOf(BSTR path, ISpatialReference* reference, IStringArray* images, ITrackCancel* cancel,
                             IStringArray** refused, IStringArray** reasons) = 0;
    // Corrects the paths of images that were moved, and of elevation models below them: folder i of `from` becomes
    // folder i of `to`. If several folders match a path, the longest one counts. Either all images are changed or none.
    virtual HRESULT ReplaceFolders(IStringArray* from, IStringArray* to, ITrackCancel* cancel) = 0;
    // Removes images whose files are gone, and gives their paths. Images on servers stay.
    virtual HRESULT RemoveMissing(IStringArray** removed) = 0;
};

// Answered by every table with a raster field.
struct IRasterCatalog : IUnknown {
    static constexpr Guid iid{"BA56286B-9344-4E5C-8EEE-119583764885"};
    virtual HRESULT get_RasterFieldName(BSTR* name) = 0;
    virtual HRESULT get_RasterFieldIndex(int32_t* index) = 0;
    virtual HRESULT GetRasterDataset(int64_t id, IRasterDataset** dataset) = 0;
};
// Answered by the rows of such a table. S_FALSE and null: the row has no raster.
struct IRasterCatalogItem : IUnknown {
    static constexpr Guid iid{"6E0577D2-8FE5-44D6-B18C-222687A19025"};
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
};

// The value of a raster field. The getters give S_FALSE and null when there is no raster.
struct IRasterValue : IUnknown {
    static constexpr Guid iid{"6B2D0243-7100-4E3F-AA02-5EC12DAF6980"};
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
    virtual HRESULT get_DatasetName(IName** name) = 0;  // of class MosaicItemName
    // Sets the image of a new row, or replaces that of an old one. The row has it once this
    // value is put into its field.
    virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;
    // Like putref_RasterDataset, but the row stores a copy of the pixels, and needs no file.
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
};

// ---- one image of a catalog
//
// The dataset of an image is a function raster: GeometricFunction over the image's own dataset. So the catalog can give
// it another transform, heights and key properties, and the image's files stay unchanged. Its path is that of the
// mosaic dataset followed by a condition: "City.qmd/Raster.OBJECTID=7", or any other that selects the row.

// Answered by datasets that consist of others.
struct IMemberDatasets : IUnknown {
    static constexpr Guid iid{"07C65BF7-D69A-41F6-BFB4-D3C79C4AC50D"};
    virtual HRESULT get_Members(IEnumDataset** members) = 0;
    // Stores changes to the image's function, arguments and key properties in the catalog. If the image's outline has
    // moved, it replaces the row's footprint.
    virtual HRESULT Save() = 0;
};
struct IDatasetFiles : IUnknown {
    static constexpr Guid iid{"681DCDF0-A80B-402F-842A-DE2421B82C2C"};
    virtual HRESULT get_Files(IStringArray** paths) = 0;  // of all rasters that the dataset consists of
};

// The name of an image carries all that the catalog knows of it. Another thread or process can open it without the
// catalog, which is needed only for saving.
struct IItemName : IUnknown {
    static constexpr Guid iid{"5F9195B9-D40D-4015-B0BE-153D0D8E2C75"};
    virtual HRESULT put_ID(int64_t id) = 0;
    virtual HRESULT get_ID(int64_t* id) = 0;
    virtual HRESULT get_ItemName(BSTR* name) = 0;  // of the image in its catalog
    virtual HRESULT get_Row(IRow** row) = 0;
    virtual HRESULT get_Table(ITable** table) = 0;
};

namespace classes {
// Answers IMemberDatasets, IDatasetFiles, IDataset, IMetadata, IMetadataEdit, INativeTypeInfo, IRasterDatasetEdit2,
// IRasterDatasetImpl, IConnectionPointContainer, IFunctionRasterDataset, IFunctionRasterFile, IAutoRefresh,
// IMultidimensionalDataset, IGeoDataset2, IRasterBandCollection, ISaveAs2, ISaveAsImpl, IRawBlocks,
// IRasterKeyProperties, IRasterDataset2, IRasterDataset4, IRasterDatasetPrivate, IRasterPyramid, IRasterGeometryOps,
// IGeoDatasetSchemaEdit2, ITemporaryDataset, IWorldFileExport, IWorldFileExport2, IDatasetFileStat3,
// IDatasetAnalyze, IKestrowRasterDataset, IRasterStorage.
inline constexpr Guid MosaicItem{"C1E5D0A6-3F7B-4B2E-9D58-7A46E20B8F13"};
// Answers IItemName, IName, IDatasetName.
inline constexpr Guid MosaicItemName{"D6C003C5-A050-438E-BBD4-97294C3FDDC1"};
// Answers IMosaicDataset, IMosaicDefinition, IMosaicTables, IMosaicDatasetEdit, IMemberDatasets, IDataset,
// IMetadata, IMetadataEdit, INativeTypeInfo, IRasterDatasetEdit2, IRasterDatasetImpl, IConnectionPointContainer,
// IFunctionRasterDataset, IGeoDataset2, IRasterBandCollection, ISaveAs2, ISaveAsImpl, IRawBlocks,
// IRasterKeyProperties, IRasterDataset2, IRasterDataset4, IRasterDatasetPrivate, IRasterPyramid, IRasterGeometryOps,
// IGeoDatasetSchemaEdit2, ITemporaryDataset, IWorldFileExport, IWorldFileExport2, IDatasetFileStat3,
// IDatasetAnalyze, IKestrowRasterDataset, IRasterStorage.
inline constexpr Guid MosaicDataset{"018EA77B-8F1B-4FF9-91C1-9E590D6FC0D6"};
// Answers IRasterValue, IRasterValueLoading.
inline constexpr Guid RasterValue{"93D0B191-6BF1-418F-AB89-6F290278C245"};
}  // namespace classes

}  // namespace vexa

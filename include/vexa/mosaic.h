// Mosaic datasets: catalogs of images, each stored in one GeoPackage that other programs read, too.
//
//     const auto city = create<IMosaicDataset>(classes::MosaicDataset);
//     Ref<IStringArray> refused, reasons;
//     check(city.query<IMosaicDatasetEdit>()->Create(Bstr("City.qmd"), reference.get()));
//     check(city.query<IMosaicDatasetEdit>()->AddItems(paths.get(), cancel.get(), refused.out(), reasons.out()));
//
// The catalog is a feature class like others, with a row for each image: Shape is its footprint, LowPS and HighPS are its
// finest and its coarsest cell size. Images are read by where they lie, at any cell size; one whose MaxPS is 0 doesn't show.
#pragma once

#include <vexa/mosaic_raster.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>
#include <vexa/track_cancel.h>

namespace vexa {

struct IMosaicDefinition;

// Of its catalog: the images that take part, and weren't set aside.
inline constexpr auto imagesInUse = "Category = 1";

// It is a raster dataset, too, which shows all images that aren't set aside as one; workspaces open it by its file. What others
// add to the file shows in datasets that are opened afterwards: a server opens a new one, and lets go of the old. Its
// tables belong to the thread that opened it: another opens the file anew.
struct IMosaicDataset : IUnknown {
    static constexpr Guid iid{"73B65B1D-3314-444D-A1E1-64BAE578DF7A"};
    virtual HRESULT Open(BSTR path) = 0;
    virtual HRESULT get_Catalog(IFeatureClass** catalog) = 0;
    virtual HRESULT get_StereoTable(ITable** pairs) = 0;           // images that make stereo pairs
    virtual HRESULT get_Boundary(IGeometry** boundary) = 0;        // the area of all images that aren't set aside
    virtual HRESULT get_ColorCorrectionTable(ITable** table) = 0;  // null before somebody has made it
    virtual HRESULT get_Definition(IMosaicDefinition** definition) = 0;
};

// How the images are shown together. Changes are kept at once, and count for rasters that are made afterwards.
struct IMosaicDefinition : IUnknown {
    static constexpr Guid iid{"9BEAEF50-906F-4BB9-A693-92C9A63BAABC"};
    // The coarsest in which all images still show, unless another was put in.
    virtual HRESULT get_CellSize(double* size) = 0;
    virtual HRESULT put_CellSize(double size) = 0;  // 0: follows from the images
    // The first in this order lies on top, or as the operator says. With a base value, whose field has numbers or dates, the
    // nearest to it is the first.
    virtual HRESULT get_OrderField(BSTR* field) = 0;
    virtual HRESULT put_OrderField(BSTR field) = 0;
    virtual HRESULT get_OrderBaseValue(VARIANT* value) = 0;
    virtual HRESULT put_OrderBaseValue(VARIANT value) = 0;
    virtual HRESULT get_Ascending(VARIANT_BOOL* ascending) = 0;
    virtual HRESULT put_Ascending(VARIANT_BOOL ascending) = 0;
    virtual HRESULT get_MosaicOperatorType(rstMosaicOperatorType* type) = 0;
    virtual HRESULT put_MosaicOperatorType(rstMosaicOperatorType type) = 0;
    virtual HRESULT get_ClipToFootprint(
        VARIANT_BOOL* clip) = 0;  // what lies outside of an image's footprint isn't shown
    virtual HRESULT put_ClipToFootprint(VARIANT_BOOL clip) = 0;
    virtual HRESULT get_ClipToBoundary(VARIANT_BOOL* clip) = 0;
    virtual HRESULT put_ClipToBoundary(VARIANT_BOOL clip) = 0;
    // Kept for those who serve the mosaic dataset to others, as the last one is; reading it here isn't changed by them.
    virtual HRESULT get_MaxRasterCount(int32_t* count) = 0;
    virtual HRESULT put_MaxRasterCount(int32_t count) = 0;
    virtual HRESULT get_ApplyColorCorrection(VARIANT_BOOL* apply) = 0;  // images look as they were corrected
    virtual HRESULT put_ApplyColorCorrection(VARIANT_BOOL apply) = 0;
    virtual HRESULT get_FootprintMayContainNoData(VARIANT_BOOL* may) = 0;
    virtual HRESULT put_FootprintMayContainNoData(VARIANT_BOOL may) = 0;
};

struct IMosaicTables : IUnknown {
    static constexpr Guid iid{"553F3B24-5B87-4A01-BE20-B1188FF8BF52"};
    virtual HRESULT CreateColorCorrectionTable() = 0;  // S_FALSE when it is there
};

struct IMosaicDatasetEdit : IUnknown {
    static constexpr Guid iid{"0D9B7C52-6E1F-4B83-A7D4-5C2E91F0384B"};
    virtual HRESULT Create(BSTR path, ISpatialReference* reference) = 0;  // and opens it; E_FAIL when the file exists
    // Images that can't be opened, or lie nowhere in the map, are told with the reasons; all others are added, or looked at
    // anew where they are there already. Both lists may be null. When the caller cancels, none is added. A cancel object that
    // answers ILog hears of images that are in the catalog and don't show, such as grey ones among coloured ones.
    virtual HRESULT AddItems(IStringArray* images, ITrackCancel* cancel, IStringArray** refused,
                             IStringArray** reasons) = 0;
    // A new one, which is seen when its first images are in, and leaves nothing where that fails or is cancelled. When there
    // is one, or somebody else is sooner, they are added to that. Opens it.
    virtual HRESULT CreateOf(BSTR path, ISpatialReference* reference, IStringArray* images, ITrackCancel* cancel,
                             IStringArray** refused, IStringArray** reasons) = 0;
    // For images that were moved: folders as they were, and in the same order as they are now. The longest that fits
    // counts. All images follow or none.
    virtual HRESULT ReplaceFolders(IStringArray* from, IStringArray* to, ITrackCancel* cancel) = 0;
};

// Answered by every table with a field of rasters.
struct IRasterCatalog : IUnknown {
    static constexpr Guid iid{"BA56286B-9344-4E5C-8EEE-119583764885"};
    virtual HRESULT get_RasterFieldName(BSTR* name) = 0;
    virtual HRESULT get_RasterFieldIndex(int32_t* index) = 0;
    virtual HRESULT GetRasterDataset(int64_t id, IRasterDataset** dataset) = 0;
};
// Answered by the rows of such a table. Both give S_FALSE and null when the row has no raster.
struct IRasterCatalogItem : IUnknown {
    static constexpr Guid iid{"6E0577D2-8FE5-44D6-B18C-222687A19025"};
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
};

// The value of a field of rasters. Both give S_FALSE and null when there is none.
struct IRasterValue : IUnknown {
    static constexpr Guid iid{"6B2D0243-7100-4E3F-AA02-5EC12DAF6980"};
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
    virtual HRESULT get_DatasetName(IName** name) = 0;  // of class MosaicItemName
    // An image for a new row, or another one for an old: the row has it when the value is put into its field.
    virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;
    // Likewise, but the row holds the pixels themselves, as they are now, and needs no file.
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
};

// ---- one image of a catalog
//
// Its dataset is a function raster: GeometricFunction over the image's own dataset. So it can be given another transform,
// heights and key properties without any change of the image's files; these are for the catalog alone. Its path is that of
// the mosaic dataset with a condition behind it: "City.qmd/Raster.OBJECTID=7", or any other that a row fits.

// Answered by datasets that are made of others.
struct IMemberDatasets : IUnknown {
    static constexpr Guid iid{"07C65BF7-D69A-41F6-BFB4-D3C79C4AC50D"};
    virtual HRESULT get_Members(IEnumDataset** members) = 0;
    // Keeps in the catalog what has been changed of the image's function, its arguments and the key properties. The row's
    // footprint becomes the image's outline when that has moved.
    virtual HRESULT Save() = 0;
};
struct IDatasetFiles : IUnknown {
    static constexpr Guid iid{"681DCDF0-A80B-402F-842A-DE2421B82C2C"};
    virtual HRESULT get_Files(IStringArray** paths) = 0;  // of all rasters that it is made of
};

// Names of images carry all that the catalog knows of them: opened in another thread or process they need no catalog
// before they are saved.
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

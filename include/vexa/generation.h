// Creates rasters and tables tile by tile, on all cores. Pixels that a chain of functions computes are written into a
// raster; what a function finds in images is written into a table.
#pragma once

#include <vexa/commands.h>

namespace vexa {

struct IFields;
struct ITable;

// Fills rasters. Class GenerateRasterHelper. Inputs and outputs are datasets. An output exists already and keeps its
// grid. The work is divided into bundles of blocks; an extent selects the blocks that it touches. When a caller has the
// input's first band clipped by an area (IRasterMaskPrivate), the area only selects bundles. A valid pixel that happens
// to have the output's NoData value is written as the value next to it. In one or two bands of whole numbers, which may
// be classes, such a pixel becomes NoData.
// Options:
//   - "_Retry_": how often failed bundles are tried again. Bundles that still fail are recorded with the output.
//   - "_Fill_", 1: makes only the bundles that earlier runs have recorded as failed.
//   - "_Recycle_": the number of bundles after which a worker is replaced by a new one.
//   - "NOFILL", 1: the output keeps its own pixels where the input has none. With "_Fill_", only if the earlier runs
//     kept them, too.
//   - "ProcessFullImage", true: the whole raster is a single bundle.
//   - "ProgressMessage": the text that is shown with the progress.
//   - "Boundary": an area. Only bundles that it touches are measured or merged, but these as a whole. A source that is
//     clipped (function_raster.h) ends exactly at the area's edge.
//   - "_GPUInstance_": a name for the job whose workers share "_nGPU_" graphics processors.
struct IGenerateRasterHelper : IUnknown {
    static constexpr Guid iid{"825F2600-016B-49BE-BBBD-3A1CBD3BA996"};
    // S_OK: the whole output is there. `extent` may be null.
    virtual HRESULT Generate(IUnknown* input, IUnknown* extent, IUnknown* output, ITrackCancel* cancel) = 0;
    virtual HRESULT get_InstanceCount(int32_t* count) = 0;  // below 1: everything runs on the calling thread
    virtual HRESULT put_InstanceCount(int32_t count) = 0;
    virtual HRESULT get_CommanderOptions(IUnknown** options) = 0;
    virtual HRESULT putref_CommanderOptions(IUnknown* options) = 0;
    virtual HRESULT get_BundleFactor(int32_t* blocks) = 0;  // width and height of a bundle, in blocks of the output
    virtual HRESULT put_BundleFactor(int32_t blocks) = 0;
    virtual HRESULT get_ResamplingType(int32_t* type) = 0;
    virtual HRESULT put_ResamplingType(int32_t type) = 0;
    // -1: full resolution. Pyramid levels can be made only from the raster's own pixels: input
    // and output are the same then.
    virtual HRESULT get_LOD(int32_t* level) = 0;
    virtual HRESULT put_LOD(int32_t level) = 0;
    virtual HRESULT get_ComputeStatistics(VARIANT_BOOL* compute) = 0;
    virtual HRESULT put_ComputeStatistics(VARIANT_BOOL compute) = 0;
    virtual HRESULT get_Commander(IUnknown** commander) = 0;
    virtual HRESULT put_Commander(IUnknown* commander) = 0;
    virtual HRESULT get_DistributedCommander(IUnknown** commander) = 0;
    virtual HRESULT putref_DistributedCommander(IUnknown* commander) = 0;
    // Describes the grid of an output that has none yet. Without it, Generate answers E_PENDING for such an output.
    virtual HRESULT get_TemplateRasterInfo(IUnknown** info) = 0;
    virtual HRESULT putref_TemplateRasterInfo(IUnknown* info) = 0;
    // For rasters with slices, the factor by which bundles may be wider and higher, up to the largest block allowed.
    virtual HRESULT get_BundleScale(int32_t* scale) = 0;
    virtual HRESULT put_BundleScale(int32_t scale) = 0;
    virtual HRESULT get_Options(IPropertySet** options) = 0;
    virtual HRESULT putref_Options(IPropertySet* options) = 0;
    // Computes statistics and histograms, with covariances. Each slice of a raster counts as a band of its own.
    virtual HRESULT ComputeStatisticsHistogram(IUnknown* raster, IUnknown* extent, int32_t skipX, int32_t skipY,
                                               VARIANT ignoreValues, ITrackCancel* cancel) = 0;
    // The table has "Value" and "Count"; for a raster with slices "Count_S0", "Count_S1" and so on.
    virtual HRESULT BuildRasterAttributeTable(IUnknown* raster, ITrackCancel* cancel) = 0;
    virtual HRESULT CanMosaic(IUnknown* raster, VARIANT_BOOL* can) = 0;  // S_FALSE: it can't
    // `mosaicOperator` is a rstMosaicOperatorType (mosaic_raster.h). MosaicFirst replaces the output's pixels by those of
    // the raster, MosaicLast keeps them.
    virtual HRESULT Mosaic(IUnknown* raster, int32_t mosaicOperator, IUnknown* output, ITrackCancel* cancel) = 0;
};

// Writes what a table function (table_function.h) finds as rows of a table. Class GenerateTableHelper.
//
//     BrightSpots finder;  // the example in table_function.h
//     finder.fields = fields;
//     const auto search = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
//     check(search->Init(&finder, dataset.get()));
//     const auto place = create<IName>(classes::TableName);
//     check(place->put_NameString(Bstr("found.gpkg/Spots")));  // the package exists already
//     const auto helper = create<IGenerateTableHelper>(classes::GenerateTableHelper);
//     Ref<ITable> table;
//     check(helper->CreateOutputTable(place.get(), search.get(), nullptr, table.out()));
//     check(helper->Generate(search.get(), nullptr, table.get(), cancel.get()));
//
// A new table gets the fields that the function reports (get_OutputFields), and "ImageID", "Name" and "UriHash"
// for the attributes of images that an IRasterIterator gives. When there are Properties, it gets only those of
// the three that they ask for.
//
// A row has the values from the function, and the attributes of the image in which they were found. Properties:
//   - "Classify", true: the function classifies each tile, or each of the "Features" (a table, from which
//     "FeatureFilter" selects). "ClassLabelFieldName" is the field for the class, and "SingleLabelFieldFound" is
//     "Caption" when the function gives the class by this name. Rows keep the values of their features. For images of a
//     catalog "SourceOID" is the catalog's row. When the features are a catalog's own rows, each stands for one image.
//   - "Fields": the fields of new tables, instead of the function's.
//   - "ImageID", "Name", "UriHash", true: adds this field.
//   - "FeaturesOfInterest": a value for the field of this name.
//   - "ProgressMessage": the text that is shown with the progress.
struct IGenerateTableHelper : IUnknown {
    static constexpr Guid iid{"DE0E9575-2DCA-46D8-954B-ED233C50784A"};
    // `keyword` selects among several ways to store a table. No store here has more than one.
    virtual HRESULT CreateOutputTable(IUnknown* name, IUnknown* function, BSTR keyword, ITable** table) = 0;
    // E_ABORT: the call was cancelled, or no feature lies where there is an image. Rows found before a
    // failure stay in the table.
    virtual HRESULT Generate(IUnknown* raster, IUnknown* extent, ITable* table, IUnknown* cancel) = 0;
    virtual HRESULT get_InstanceCount(int32_t* count) = 0;
    virtual HRESULT put_InstanceCount(int32_t count) = 0;
    virtual HRESULT get_ExecutorOptions(IUnknown** options) = 0;
    virtual HRESULT putref_ExecutorOptions(IUnknown* options) = 0;
    virtual HRESULT get_Commander(IUnknown** commander) = 0;
    virtual HRESULT putref_Commander(IUnknown* commander) = 0;
    virtual HRESULT get_Environment(IUnknown** environment) = 0;
    virtual HRESULT putref_Environment(IUnknown* environment) = 0;
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
};

// Runs a function over given features. Class ObjectClassifierHelper.
struct IObjectClassifierHelper : IUnknown {
    static constexpr Guid iid{"AF79A251-DE6E-45F7-8D1B-8E6FD9B6648A"};
    virtual HRESULT putref_OutRecordset(IUnknown* rows) = 0;
    virtual HRESULT Classify(VARIANT* result) = 0;
    virtual HRESULT get_Parameters(IPropertySet** parameters) = 0;
    virtual HRESULT putref_Parameters(IPropertySet* parameters) = 0;
};

namespace classes {
// Answers IGenerateRasterHelper, ILogSupport.
inline constexpr Guid GenerateRasterHelper{"13766AF3-9D7A-4240-A373-CAF5B77881C0"};
// Answers IGenerateTableHelper, ILogSupport.
inline constexpr Guid GenerateTableHelper{"9E557AAC-3E04-4F44-90DF-4F491BED6DA4"};
// Answers IObjectClassifierHelper.
inline constexpr Guid ObjectClassifierHelper{"783E5CD2-91E0-4695-8313-45EDB8B06445"};
}  // namespace classes

}  // namespace vexa

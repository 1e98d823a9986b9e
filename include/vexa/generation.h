// Rasters and tables that are made tile by tile, on all cores: what a chain of functions computes goes into a file, what a
// function finds in images into rows.
#pragma once

#include <vexa/commands.h>

namespace vexa {

struct IFields;
struct ITable;

// Class GenerateRasterHelper. Rasters are datasets. What it fills is there already, and keeps its cells; an extent
// chooses the blocks that it touches. An area by which a caller has the input's first band clipped (IRasterMaskPrivate) only
// chooses among its bundles.
// Valid pixels that happen to have the value by which the output marks its holes take the one beside it.
// Options:
//   - "_Retry_": how often bundles that failed are tried again. What still fails then is kept with the output.
//   - "_Fill_", 1: makes only what earlier runs left in that way.
//   - "_Recycle_": after how many bundles each worker makes room for a new one.
//   - "NOFILL", 1: the output keeps its own pixels where the input has none.
//   - "ProcessFullImage", true: all is one bundle. "ProgressMessage": a text.
//   - "Boundary": an area outside of which nothing is measured or merged.
//   - "_GPUInstance_": a name for the job whose workers share "_nGPU_" graphics processors.
struct IGenerateRasterHelper : IUnknown {
    static constexpr Guid iid{"825F2600-016B-49BE-BBBD-3A1CBD3BA996"};
    // S_OK when all of it is there. `extent` may be null.
    virtual HRESULT Generate(IUnknown* input, IUnknown* extent, IUnknown* output, ITrackCancel* cancel) = 0;
    virtual HRESULT get_InstanceCount(int32_t* count) = 0;  // below 1: on the calling thread
    virtual HRESULT put_InstanceCount(int32_t count) = 0;
    virtual HRESULT get_CommanderOptions(IUnknown** options) = 0;
    virtual HRESULT putref_CommanderOptions(IUnknown* options) = 0;
    virtual HRESULT get_BundleFactor(int32_t* blocks) = 0;  // a bundle is so many of the output's blocks wide and high
    virtual HRESULT put_BundleFactor(int32_t blocks) = 0;
    virtual HRESULT get_ResamplingType(int32_t* type) = 0;
    virtual HRESULT put_ResamplingType(int32_t type) = 0;
    // -1: full resolution. Generate makes pyramid levels of a raster's own pixels alone: input and output are the same then.
    virtual HRESULT get_LOD(int32_t* level) = 0;
    virtual HRESULT put_LOD(int32_t level) = 0;
    virtual HRESULT get_ComputeStatistics(VARIANT_BOOL* compute) = 0;
    virtual HRESULT put_ComputeStatistics(VARIANT_BOOL compute) = 0;
    virtual HRESULT get_Commander(IUnknown** commander) = 0;
    virtual HRESULT put_Commander(IUnknown* commander) = 0;
    virtual HRESULT get_DistributedCommander(IUnknown** commander) = 0;
    virtual HRESULT putref_DistributedCommander(IUnknown* commander) = 0;
    // The cells of an output that has none yet. Without it that is E_PENDING.
    virtual HRESULT get_TemplateRasterInfo(IUnknown** info) = 0;
    virtual HRESULT putref_TemplateRasterInfo(IUnknown* info) = 0;
    // Bundles of rasters with slices are up to so many times wider and higher, as long as a block may be that large.
    virtual HRESULT get_BundleScale(int32_t* scale) = 0;
    virtual HRESULT put_BundleScale(int32_t scale) = 0;
    virtual HRESULT get_Options(IPropertySet** options) = 0;
    virtual HRESULT putref_Options(IPropertySet* options) = 0;
    // With covariances. Each slice of a raster is a band, with statistics of its own.
    virtual HRESULT ComputeStatisticsHistogram(IUnknown* raster, IUnknown* extent, int32_t skipX, int32_t skipY,
                                               VARIANT ignoreValues, ITrackCancel* cancel) = 0;
    // "Value" and "Count", and where the raster has slices "Count_S0", "Count_S1" and so on.
    virtual HRESULT BuildRasterAttributeTable(IUnknown* raster, ITrackCancel* cancel) = 0;
    virtual HRESULT CanMosaic(IUnknown* raster, VARIANT_BOOL* can) = 0;  // S_FALSE when it can't
    virtual HRESULT Mosaic(IUnknown* raster, int32_t mosaicOperator, IUnknown* output, ITrackCancel* cancel) = 0;
};

// What a table function (table_function.h) finds, as rows. Class GenerateTableHelper.
//
//     BrightSpots finder;  // as table_function.h shows it
//     finder.fields = fields;
//     const auto search = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
//     check(search->Init(&finder, dataset.get()));
//     const auto place = create<IName>(classes::TableName);
//     check(place->put_NameString(Bstr("found.gpkg/Spots")));  // the package is there
//     const auto helper = create<IGenerateTableHelper>(classes::GenerateTableHelper);
//     Ref<ITable> table;
//     check(helper->CreateOutputTable(place.get(), search.get(), nullptr, table.out()));
//     check(helper->Generate(search.get(), nullptr, table.get(), cancel.get()));
//
// A new table gets the fields that the function tells (get_OutputFields), and "ImageID", "Name" and "UriHash" for what an
// IRasterIterator says of its images; once there are properties, only those of the three that these ask for.
//
// A row has what the function tells, and from the image it was found in what IRasterIterator says of that. Properties:
//   - "Classify", true: the function says what it sees, in each tile, or in each of the "Features" (a table, from which
//     "FeatureFilter" chooses). "ClassLabelFieldName" is the field for that, and "SingleLabelFieldFound" is "Caption" when
//     the function answers it by this name. Rows keep what the features say; of images of a catalog "SourceOID" tells the
//     row. A catalog's own rows stand for one image each.
//   - "Fields": of new tables, instead of the function's. "ImageID", "Name", "UriHash", true: a field for that, too.
//   - "FeaturesOfInterest": a value for the field of this name. "ProgressMessage": a text.
struct IGenerateTableHelper : IUnknown {
    static constexpr Guid iid{"DE0E9575-2DCA-46D8-954B-ED233C50784A"};
    // The keyword is for stores that have several ways to keep a table; none here does.
    virtual HRESULT CreateOutputTable(IUnknown* name, IUnknown* function, BSTR keyword, ITable** table) = 0;
    // E_ABORT also when no feature lies where there is an image. What was found before a failure stays in the table.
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

// What a function says of given features. Class ObjectClassifierHelper.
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

// Function rasters: datasets whose pixels are computed while they are read, by a chain of functions over other rasters.
//
//     const auto arguments = create<IClipFunctionArguments>(classes::ClipFunctionArguments);
//     check(arguments->putref_Raster(dataset.get()));
//     check(arguments->putref_ClippingGeometry(field.get()));
//     const auto clipped = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
//     check(clipped->Init(create<IRasterFunction>(classes::ClipFunction).get(), arguments.get()));
//     Ref<IRaster> raster;
//     check(clipped.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
//
// Wherever a function takes a raster, it accepts a dataset, a raster, the name of either, a path, or a
// template; several rasters come in an IArray. An area to clip by may also be the path of polygons:
// "fields.shp", "places.gpkg/Fields". A function raster is read, saved and copied like any other dataset, and
// may be an argument in turn.
//
// A chain that was stored in a ".qfr" file opens like every raster: by OpenFromFile of the class FunctionRasterDataset,
// or by a workspace's OpenRasterDataset(Bstr("sum.qfr")). The file holds the JSON form of a FunctionTemplate.
#pragma once

#include <vexa/multidimensional.h>
#include <vexa/raster_dataset.h>
#include <vexa/statistics.h>

namespace vexa {

// The arguments of a function, by name; letter case doesn't matter. Names that a function doesn't know are kept. Each
// class of arguments has an interface of its own for the same values.
struct IRasterFunctionArguments : IUnknown {
    static constexpr Guid iid{"04AA081E-28B0-47E4-B375-F367046DA924"};
    virtual HRESULT GetValue(BSTR name, VARIANT* value) = 0;  // E_FAIL and an empty value when there is none
    virtual HRESULT PutValue(BSTR name, VARIANT value) = 0;
    virtual HRESULT Remove(BSTR name) = 0;  // S_FALSE when there is none
    virtual HRESULT get_Names(IStringArray** names) = 0;
    virtual HRESULT get_Values(IVariantArray** values) = 0;  // in the same order
};

struct IRasterFunction : IUnknown {
    static constexpr Guid iid{"CF7B7F99-3698-4F1F-AFF8-E3430E106B1E"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT Reserved3() { return E_NOTIMPL; }
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;  // -1: the function's own
    virtual HRESULT put_PixelType(rstPixelType type) = 0;   // values are clamped to it
    virtual HRESULT Bind(IRasterFunctionArguments* arguments) = 0;
    virtual HRESULT Reserved4() { return E_NOTIMPL; }
    virtual HRESULT Reserved5() { return E_NOTIMPL; }
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;  // E_PENDING until Bind
};

// A function together with its arguments. A template is accepted wherever a function or a raster is.
struct IFunctionTemplate : IUnknown {
    static constexpr Guid iid{"C395D08B-7FC8-4A61-AC3F-C114D690BE52"};
    virtual HRESULT get_Function(IUnknown** function) = 0;
    virtual HRESULT putref_Function(IUnknown* function) = 0;
    virtual HRESULT putref_Arguments(IRasterFunctionArguments* arguments) = 0;
    virtual HRESULT get_Arguments(IRasterFunctionArguments** arguments) = 0;
};

// A placeholder among the arguments of a template. Its value comes from the arguments with which a dataset is created,
// under the variable's name. Until then it has a default value of its own.
struct IRasterFunctionVariable : IUnknown {
    static constexpr Guid iid{"BF661E16-879D-4B7E-8A05-96E2476EEF17"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Value(VARIANT* value) = 0;
    virtual HRESULT put_Value(VARIANT value) = 0;
};

struct IFunctionRasterDataset : IUnknown {
    static constexpr Guid iid{"8ACCD1A4-1F81-42A8-AC88-B27564EB84DD"};
    virtual HRESULT get_Template(IFunctionTemplate** chain) = 0;  // of the dataset's function and arguments
    // `arguments` may be a raster, which becomes the argument "Raster".
    virtual HRESULT Init(IUnknown* function, IUnknown* arguments) = 0;
    virtual HRESULT get_Function(IUnknown** function) = 0;
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT get_FunctionArguments(IRasterFunctionArguments** arguments) = 0;
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT Reserved3() { return E_NOTIMPL; }
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    virtual HRESULT Reserved4() { return E_NOTIMPL; }
    virtual HRESULT Reserved5() { return E_NOTIMPL; }
    virtual HRESULT Reserved6() { return E_NOTIMPL; }
    virtual HRESULT Reserved7() { return E_NOTIMPL; }
    virtual HRESULT Reserved8() { return E_NOTIMPL; }
    // Gives the arguments of all functions of a class in the chain, the outermost first. The id may be the
    // function's or that of its arguments.
    virtual HRESULT FindFunctionArguments(IUID* classId, IArray** arguments) = 0;
};

// Answered by function rasters only. A ".qfr" file holds the function, its arguments and its properties. Rasters in
// folders below the file are found again when they are moved together with it.
struct IFunctionRasterFile : IUnknown {
    static constexpr Guid iid{"325DEBE2-2C1C-4E1C-A54E-F7DE34EA77E7"};
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT Save(BSTR path, IWorkspace* workspace) = 0;  // `path` is relative to the workspace, if there is one
    virtual HRESULT Reserved3() { return E_NOTIMPL; }
    virtual HRESULT Reserved4() { return E_NOTIMPL; }
    virtual HRESULT Reserved5() { return E_NOTIMPL; }
    virtual HRESULT Reserved6() { return E_NOTIMPL; }
    virtual HRESULT Reserved7() { return E_NOTIMPL; }
    virtual HRESULT Refresh() = 0;  // binds the chain anew; earlier rasters can still be used
};

// When this is on (the default), changed arguments take effect at the next call of the dataset, as after Refresh.
struct IAutoRefresh : IUnknown {
    static constexpr Guid iid{"872C9B77-D894-4F2E-A8F8-4DEF0AF2EF35"};
    virtual HRESULT put_AutoRefresh(VARIANT_BOOL on) = 0;
    virtual HRESULT get_AutoRefresh(VARIANT_BOOL* on) = 0;
};

// A name that holds the whole chain; opening it creates a new dataset.
struct IFunctionRasterName : IUnknown {
    static constexpr Guid iid{"5769D656-8973-4D0C-81CB-ACF0AC035AC2"};
    virtual HRESULT get_Template(IFunctionTemplate** chain) = 0;
    virtual HRESULT putref_Template(IFunctionTemplate* chain) = 0;
};

// Describes the grid for functions that have no input raster. Class RasterInfo, which answers IRasterInfo, too. Columns
// and rows follow from the extent and the cell size.
struct IRasterInfoEdit : IUnknown {
    static constexpr Guid iid{"D3B69F01-7012-4E87-BD20-1F4CC0139845"};
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;  // by default that of the extent
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT put_BandCount(int32_t count) = 0;
};

// ---- arguments of the single functions

// The operations that the arguments of most functions begin with. It is no interface of its own.
struct IRasterToChange : IUnknown {
    virtual HRESULT get_Raster(IUnknown** raster) = 0;
    virtual HRESULT putref_Raster(IUnknown* raster) = 0;
};

// Selects bands, counted from 0. Without Bands, the argument "BandNames" lists them, as an array of texts.
struct IBandExtractionFunctionArguments : IRasterToChange {
    static constexpr Guid iid{"EE22AFBB-419C-474B-BF29-457A4B9899D8"};
    virtual HRESULT get_Bands(ILongArray** bands) = 0;
    virtual HRESULT putref_Bands(ILongArray* bands) = 0;
};

// Adds or subtracts two rasters cell by cell, over the extent that both cover, in the grid of the first. The result has
// 32-bit floats. The second raster may be a number: the argument "Raster2".
using vexaArithmeticOperation = int32_t;
enum : vexaArithmeticOperation { ArithmeticPlus = 1, ArithmeticMinus = 2 };
struct IArithmeticFunctionArguments : IUnknown {
    static constexpr Guid iid{"F2063A93-E7B8-4654-809D-9E045B3BEDB7"};
    virtual HRESULT get_Operation(vexaArithmeticOperation* operation) = 0;
    virtual HRESULT put_Operation(vexaArithmeticOperation operation) = 0;
    virtual HRESULT get_Raster(IUnknown** raster) = 0;
    virtual HRESULT putref_Raster(IUnknown* raster) = 0;
    virtual HRESULT get_Raster2(IUnknown** raster) = 0;
    virtual HRESULT putref_Raster2(IUnknown* raster) = 0;
};

// Gives all pixels one value, on the grid of RasterInfo.
struct IConstantFunctionArguments : IUnknown {
    static constexpr Guid iid{"0346AD7C-02DA-48D1-BA9A-CE8CDB31E2AB"};
    virtual HRESULT get_Constant(VARIANT* value) = 0;
    virtual HRESULT put_Constant(VARIANT value) = 0;
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    virtual HRESULT putref_RasterInfo(IRasterInfo* info) = 0;
};

// Keeps the pixels whose centres lie inside or outside an area; the others become NoData. The raster is cut to Extent,
// or, when the inside is kept, to the extent of the area.
using vexaClippingType = int32_t;
enum : vexaClippingType { ClipKeepInside = 1, ClipKeepOutside = 2 };
struct IClipFunctionArguments : IRasterToChange {
    static constexpr Guid iid{"6C38E640-980E-4076-9751-ABDBDB87D4B3"};
    virtual HRESULT get_ClippingGeometry(IGeometry** area) = 0;
    virtual HRESULT putref_ClippingGeometry(IGeometry* area) = 0;
    virtual HRESULT get_ClippingType(vexaClippingType* type) = 0;
    virtual HRESULT put_ClippingType(vexaClippingType type) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
};

// Joins all bands of several rasters, in the order of the list and the grid of the first.
struct IBandCompositeFunctionArguments : IUnknown {
    static constexpr Guid iid{"2CD983A7-649D-4AA5-A732-C8212EFC5B80"};
    virtual HRESULT get_Rasters(IArray** rasters) = 0;
    virtual HRESULT putref_Rasters(IArray* rasters) = 0;
};

// A linear stretch from the lowest and highest value of each band to Minimum and Maximum (0 and 255). The result has
// 32-bit floats unless the function has a pixel type.
enum vexaStretchType : int32_t { StretchNone = 0, StretchMinimumMaximum = 5 };
struct IStretchFunctionArguments : IRasterToChange {
    static constexpr Guid iid{"3E5A8CA3-6A10-4A3E-A49B-BBC4C86E23FE"};
    virtual HRESULT get_StretchType(int32_t* type) = 0;
    virtual HRESULT put_StretchType(int32_t type) = 0;
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT Reserved3() { return E_NOTIMPL; }
    virtual HRESULT Reserved4() { return E_NOTIMPL; }
    virtual HRESULT Reserved5() { return E_NOTIMPL; }
    virtual HRESULT Reserved6() { return E_NOTIMPL; }
    virtual HRESULT Reserved7() { return E_NOTIMPL; }
    virtual HRESULT Reserved8() { return E_NOTIMPL; }
    virtual HRESULT Reserved9() { return E_NOTIMPL; }
    virtual HRESULT Reserved10() { return E_NOTIMPL; }
    virtual HRESULT get_Minimum(double* minimum) = 0;
    virtual HRESULT put_Minimum(double minimum) = 0;
    virtual HRESULT get_Maximum(double* maximum) = 0;
    virtual HRESULT put_Maximum(double maximum) = 0;
    // The statistics of each band; null: computed from the pixels.
    virtual HRESULT get_Statistics(IRasterStatisticsArray** statistics) = 0;
    virtual HRESULT putref_Statistics(IRasterStatisticsArray* statistics) = 0;
    virtual HRESULT get_Histograms(IRasterHistogramArray** histograms) = 0;
    virtual HRESULT putref_Histograms(IRasterHistogramArray* histograms) = 0;
    // Both options have no effect: they allow statistics from a coarse sample of the pixels, which are always allowed
    // here.
    virtual HRESULT get_StatisticsOption1(VARIANT_BOOL* option) = 0;
    virtual HRESULT put_StatisticsOption1(VARIANT_BOOL option) = 0;
    virtual HRESULT get_StatisticsOption2(VARIANT_BOOL* option) = 0;
    virtual HRESULT put_StatisticsOption2(VARIANT_BOOL option) = 0;
};

// Places a raster elsewhere in the map. No pixel is computed anew: the dataset reports the transform, and rasters over
// it apply it. The arguments for heights are passed to transforms that use the ground.
struct IGeometricFunctionArguments : IRasterToChange {
    static constexpr Guid iid{"EE17FF50-4762-46B4-A1D0-E111FD7FFDE1"};
    virtual HRESULT get_DEM(IUnknown** dem) = 0;
    virtual HRESULT putref_DEM(IUnknown* dem) = 0;
    virtual HRESULT get_ConstantZ(double* z) = 0;  // -9999: not set, also for the heights below
    virtual HRESULT put_ConstantZ(double z) = 0;
    virtual HRESULT get_ZOffset(double* offset) = 0;
    virtual HRESULT put_ZOffset(double offset) = 0;
    virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) = 0;
    virtual HRESULT put_CorrectGeoid(VARIANT_BOOL correct) = 0;
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;
    // True: after the raster's own transform; false: in its place.
    virtual HRESULT get_CombineXform(VARIANT_BOOL* combine) = 0;
    virtual HRESULT put_CombineXform(VARIANT_BOOL combine) = 0;
};
struct IGeometricFunctionArguments2 : IUnknown {
    static constexpr Guid iid{"45B67479-E8E7-4C2F-B304-5A6FB0022D2E"};
    virtual HRESULT get_MinimumZ(double* z) = 0;
    virtual HRESULT put_MinimumZ(double z) = 0;
    virtual HRESULT get_MaximumZ(double* z) = 0;
    virtual HRESULT put_MaximumZ(double z) = 0;
};

// Interpolates heights between scattered points, on the grid of RasterInfo. The points have heights and come from a
// geometry or a feature class (the argument "Where" selects its rows); the vertices of outlines count like other
// points. A mask keeps the cells whose centres lie in it.
enum vexaSurfaceMethod : int32_t {
    SurfaceNearDistance = 0,  // inverse distance weighting within SearchDistance; NoData where there is no point
    SurfaceTriangles = 2,
    SurfaceNaturalNeighbor = 3,
    SurfaceInverseDistance = 4,  // inverse distance weighting of all points
};
struct IPointSurfaceFunctionArguments : IUnknown {
    static constexpr Guid iid{"CBC68564-9EE5-4559-80E4-55E9A636B89F"};
    virtual HRESULT get_Geometry(IUnknown** geometry) = 0;
    virtual HRESULT putref_Geometry(IUnknown* geometry) = 0;
    virtual HRESULT get_Method(int32_t* method) = 0;
    virtual HRESULT put_Method(int32_t method) = 0;
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    virtual HRESULT putref_RasterInfo(IRasterInfo* info) = 0;
    virtual HRESULT get_SearchDistance(double* distance) = 0;
    virtual HRESULT put_SearchDistance(double distance) = 0;
    virtual HRESULT get_Mask(IGeometry** mask) = 0;
    virtual HRESULT putref_Mask(IGeometry* mask) = 0;
};
struct IPointSurfaceFunctionArguments2 : IPointSurfaceFunctionArguments {
    using Base = IPointSurfaceFunctionArguments;
    static constexpr Guid iid{"C9C09B1E-BE49-49D6-AE88-0A2EE969D21E"};
};
// The triangles of an interpolated surface. The bound function has it as its key property
// "_TIN", unless there are none.
struct ITriangulatedSurface : IUnknown {
    static constexpr Guid iid{"73B80FBC-FF33-11D1-A549-0000F8774F0F"};
    // Side 0: the area of all parts above `height`.
    virtual HRESULT GetProjectedArea(double height, int32_t side, double* area) = 0;
};

// Pansharpening: sharpens a multispectral raster with a finer panchromatic one.
struct IPansharpeningFunctionArguments : IUnknown {
    static constexpr Guid iid{"152F5ADD-6A59-4A06-B826-A949E2CEF3DF"};
    virtual HRESULT get_MultispectralRaster(IUnknown** raster) = 0;
    virtual HRESULT putref_MultispectralRaster(IUnknown* raster) = 0;
    virtual HRESULT get_PanchromaticRaster(IUnknown** raster) = 0;
    virtual HRESULT putref_PanchromaticRaster(IUnknown* raster) = 0;
};

// Selects slices of a raster.
struct ISliceFilterFunctionArguments : IRasterToChange {
    static constexpr Guid iid{"1EF51A20-9275-4190-B1E5-8FC4C94EC520"};
    virtual HRESULT get_Definition(IMultidimensionalDefinition** definition) = 0;
    virtual HRESULT putref_Definition(IMultidimensionalDefinition* definition) = 0;
};
// Describes a raster's slices as stored together, place by place (SlicesTogether); the pixels stay as they are.
struct ISliceOrderFunctionArguments : IRasterToChange {
    static constexpr Guid iid{"1CC6134F-4EE6-4E1E-9D64-76CD42556767"};
};

// Answered by functions that know the image space of their raster. They give the transform from image space to the map
// even while image space is on, when rasters show the image's own pixels and have no transform.
struct IImageSpaceFunction : IUnknown {
    static constexpr Guid iid{"81B2F5C1-9958-4A8C-BA91-57DE9635FC7F"};
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
};
// Switches image space on or off; takes effect when the chain is bound anew.
struct IImageSpaceSwitch : IUnknown {
    static constexpr Guid iid{"A596DD8E-A081-4F44-A0A1-29F9ED4055F2"};
    virtual HRESULT get_IsOff(VARIANT_BOOL* off) = 0;
    virtual HRESULT put_IsOff(VARIANT_BOOL off) = 0;  // true by default
};
// A marker interface: the function reads heights of the ground.
struct IElevationFunction : IUnknown {
    static constexpr Guid iid{"381ACE7D-B284-4494-BC7A-0DDCFE466F24"};
};

// Gives a raster another description: its transform, or else its extent and reference.
struct IRasterDescriptionFunctionArguments : IRasterToChange {
    static constexpr Guid iid{"43CD7AD2-77FD-4D83-A95B-4F015FCB9E87"};
    virtual HRESULT get_RasterDescription(IRasterInfo** description) = 0;
    virtual HRESULT putref_RasterDescription(IRasterInfo* description) = 0;
};

namespace classes {
// Answers IFunctionRasterDataset, IFunctionRasterFile, IAutoRefresh, IDataset, IMetadata, IMetadataEdit,
// INativeTypeInfo, IRasterDatasetEdit2, IRasterDatasetImpl, IConnectionPointContainer, IMultidimensionalDataset,
// IGeoDataset2, IRasterBandCollection, ISaveAs2, ISaveAsImpl, IRawBlocks, IRasterKeyProperties, IRasterDataset2,
// IRasterDataset4, IRasterDatasetPrivate, IRasterPyramid, IRasterGeometryOps, IGeoDatasetSchemaEdit2,
// ITemporaryDataset, IWorldFileExport, IWorldFileExport2, IDatasetFileStat3, IDatasetAnalyze, IKestrowRasterDataset,
// IRasterStorage.
inline constexpr Guid FunctionRasterDataset{"D0CC7770-AA1A-4FE3-BD82-1D8BB7B3781F"};
// Answers IFunctionRasterName, IName, IDatasetName.
inline constexpr Guid FunctionRasterName{"D8E0B7B8-3323-4AAB-A6EB-CB602B7F2340"};
// Answers IFunctionTemplate.
inline constexpr Guid FunctionTemplate{"5D7BFD1E-234F-4A15-ADD5-5AF3E1EF4CC9"};
// Answers IRasterFunctionVariable.
inline constexpr Guid RasterFunctionVariable{"9944F2E7-C1BE-48FE-BC19-AF4947CCCC07"};
// Answers IRasterFunctionArguments.
inline constexpr Guid RasterFunctionArguments{"EA348BDE-6016-4B64-8352-44268773D41E"};  // for any function
// Answers IRasterInfoEdit, IMultidimensionalRasterInfo, IRasterInfo.
inline constexpr Guid RasterInfo{"4F1E5FCA-2334-4280-B109-17B3CAF9290E"};
// Answers IRasterFunction.
inline constexpr Guid BandExtractionFunction{"F9FE7BB2-8910-4B5A-BCB5-FE990BD3E517"};
// Answers IRasterFunctionArguments, IBandExtractionFunctionArguments.
inline constexpr Guid BandExtractionFunctionArguments{"E35F696D-DC8D-4274-B5A6-7A15FB0CF512"};
// Answers IRasterFunction.
inline constexpr Guid ArithmeticFunction{"04E0F604-76F5-4A7A-A1C4-57F54B9CC4AF"};
// Answers IRasterFunctionArguments, IArithmeticFunctionArguments.
inline constexpr Guid ArithmeticFunctionArguments{"073C8688-949B-4483-9F34-8289ED1D1072"};
// Answers IRasterFunction.
inline constexpr Guid ConstantFunction{"1423A723-2865-4B58-98AD-01928DAF4CE8"};
// Answers IRasterFunctionArguments, IConstantFunctionArguments.
inline constexpr Guid ConstantFunctionArguments{"4036254E-3CC0-460E-98BE-8E9FB309F0A3"};
// Answers IRasterFunction.
inline constexpr Guid ClipFunction{"DFF0D3B8-FD42-4250-BE65-842828DC8E99"};
// Answers IRasterFunctionArguments, IClipFunctionArguments.
inline constexpr Guid ClipFunctionArguments{"F72BE5E4-FA3F-4626-95CF-4A78102F5F6E"};
// Answers IRasterFunction.
inline constexpr Guid BandCompositeFunction{"B314F443-3D35-4E34-A389-C0822A187395"};
// Answers IRasterFunctionArguments, IBandCompositeFunctionArguments.
inline constexpr Guid BandCompositeFunctionArguments{"93FEFAAF-60F4-4AFD-9834-8ED682C67B6B"};
// Answers IRasterFunction.
inline constexpr Guid StretchFunction{"E0C3A6D6-8892-4076-B614-255717A5CFDF"};
// Answers IRasterFunctionArguments, IStretchFunctionArguments.
inline constexpr Guid StretchFunctionArguments{"D8261E56-178A-4A52-915B-788F9393951C"};
// Answers IRasterFunction, IImageSpaceFunction, IImageSpaceSwitch, IElevationFunction.
inline constexpr Guid GeometricFunction{"1013A267-0E0E-428F-8816-5551F450D711"};
// Answers IRasterFunctionArguments, IGeometricFunctionArguments, IGeometricFunctionArguments2.
inline constexpr Guid GeometricFunctionArguments{"562F6FF5-2351-42D1-B464-BA03DE92E7EF"};
// Answers IRasterFunction, IRasterKeyProperties.
inline constexpr Guid PointSurfaceFunction{"90732E22-9D80-4BCD-9B3C-D7388F40216A"};
// Answers IRasterFunctionArguments, IPointSurfaceFunctionArguments2.
inline constexpr Guid PointSurfaceFunctionArguments{"99E2F45A-41CF-42BF-99E0-205922ED5B7D"};
// Answers IRasterFunction.
inline constexpr Guid PansharpeningFunction{"09BF8DB7-1A82-4AD2-A366-AEE762487F75"};
// Answers IRasterFunctionArguments, IPansharpeningFunctionArguments.
inline constexpr Guid PansharpeningFunctionArguments{"2954AA42-7EBE-4C9E-BFE7-F2A70F0BD086"};
// Answers IRasterFunction.
inline constexpr Guid RasterDescriptionFunction{"6727E1FB-3B5D-4CD5-8161-5F6D4DE08EF6"};
// Answers IRasterFunctionArguments, IRasterDescriptionFunctionArguments.
inline constexpr Guid RasterDescriptionFunctionArguments{"0358B9D2-E8F9-4DCC-BDDB-6AA74D718336"};
// Answers IRasterFunction.
inline constexpr Guid SliceFilterFunction{"8D3EF0D2-9D09-4CED-97DB-62342C38A330"};
// Answers IRasterFunctionArguments, ISliceFilterFunctionArguments.
inline constexpr Guid SliceFilterFunctionArguments{"31ACADFA-B5B8-4BE1-A58A-72F76CDC1FD7"};
// Answers IRasterFunction.
inline constexpr Guid SliceOrderFunction{"321DD21D-C671-49EA-9B6E-5AA86317BC1D"};
// Answers IRasterFunctionArguments, ISliceOrderFunctionArguments.
inline constexpr Guid SliceOrderFunctionArguments{"F435A96E-AA08-4E8B-B765-4D1AC8A00BB5"};
// RGBToColormapFunction and ColormapToRGBFunction take the raster itself as their argument. They convert red, green and
// blue to one band with at most 256 colours, and back.
// Answers IRasterFunction.
inline constexpr Guid RGBToColormapFunction{"465187C5-C8D4-462B-AF85-2B375DD7D7E6"};
// Answers IRasterFunction.
inline constexpr Guid ColormapToRGBFunction{"6A8D5AAE-8C8E-4B67-89B2-25E1E393557F"};
}  // namespace classes

}  // namespace vexa

// Colours of images that shall look alike side by side: each image gets a correction, kept in a table of its mosaic
// dataset, and the mosaic shows it while the dataset's ApplyColorCorrection is on, also where somebody has it open.
//
//     const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
//     check(correction->put_BalanceMethod(BalanceLocally));
//     check(correction->put_ThreadCount(8));
//     check(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()));  // works out and stores what is missing
//
// The table is as before when that fails or is cancelled; S_FALSE says that nothing could be corrected, and get_Message
// why. Operations whose turn hasn't come answer E_NOTIMPL.
#pragma once

#include <vexa/commands.h>
#include <vexa/pixel_filter.h>

namespace vexa {

struct IColorCorrectionParameters;
struct ICursor;
struct IDoubleArray;
struct IFIDSet;
struct ILongArray;
struct IName;
struct IQueryFilter;
struct IRasterDataset;
struct IRasterStatistics;
struct ISelectionSet;
struct ISpatialReference;
struct ITable;

enum ColorBalanceMethod : int32_t {
    BalanceLocally = 0,  // to a surface of brightness that all images share
    BalanceHistograms = 1,
    BalanceDeviations = 2,
    BalanceAtPoints = 3,  // that images see together on the ground
    NoBalance = 4,
};
enum ColorMatchingMethod : int32_t { MatchDeviations = 0, MatchHistograms = 1, MatchLevels = 2, NoMatching = 3 };
enum ColorSurfaceType : int32_t {
    ConstantSurface = 0,
    GridSurface = 1,
    FirstOrderSurface = 2,
    SecondOrderSurface = 3,
    ThirdOrderSurface = 4,
};
enum ColorPreStretch : int32_t {
    StretchByPercent = 0,
    StretchByExtremes = 1,
    StretchByDeviation = 2,
    NoPreStretch = 3
};

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"  // of operations that nobody wrote
// Class RasterColorCorrection. Stand-ins of hosts write the operations that they need.
struct IRasterColorCorrection : IUnknown {
    static constexpr Guid iid{"861A381C-9AD0-4EC4-8C1E-08BE27180846"};
    // What is corrected: `target` is the image whose colours the others take. Each of these works out what is missing.
    virtual HRESULT PrepareMosaicDataset(IUnknown* target, IQueryFilter* filter, IUnknown* mosaic) { return E_NOTIMPL; }
    virtual HRESULT PrepareCatalog(IUnknown* target, IQueryFilter* filter, IUnknown* catalog) { return E_NOTIMPL; }
    virtual HRESULT PrepareSelectionSet(IUnknown* target, IQueryFilter* filter, ISelectionSet* selection) {
        return E_NOTIMPL;
    }
    virtual HRESULT PrepareRasterNames(IUnknown* target, IUnknown* names) { return E_NOTIMPL; }

    // The same, and nothing is worked out yet.
    virtual HRESULT putref_MosaicDataset(IQueryFilter* filter, IUnknown* mosaic) { return E_NOTIMPL; }
    virtual HRESULT putref_Catalog(IQueryFilter* filter, IUnknown* catalog) { return E_NOTIMPL; }
    virtual HRESULT putref_SelectionSet(IQueryFilter* filter, ISelectionSet* selection) { return E_NOTIMPL; }
    virtual HRESULT putref_ColorCorrectionTable(ITable* table) { return E_NOTIMPL; }  // the stored corrections
    virtual HRESULT LoadItem(ITable* table, IUnknown* raster, int32_t id) { return E_NOTIMPL; }
    virtual HRESULT IsUpdateNeeded(IUnknown* mosaic, ISelectionSet* selection, IQueryFilter* filter,
                                   VARIANT_BOOL balance, VARIANT_BOOL match, VARIANT_BOOL* needed) {
        return E_NOTIMPL;
    }
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) { return E_NOTIMPL; }
    virtual HRESULT GetDefaultTargetRaster(ISelectionSet* selection, IRasterDataset** raster) {
        return E_NOTIMPL;
    }  // that overlaps most others

    // Changes a block of an image's pixels, of which the upper left one stands at `topLeft`, where it lies.
    virtual HRESULT CorrectNamedRasterBlock(IRaster* raster, IPnt* topLeft, IPixelBlock* block) { return E_NOTIMPL; }

    virtual HRESULT put_ColorMatchingMethod(int32_t value) { return E_NOTIMPL; }  // a ColorMatchingMethod
    virtual HRESULT get_ColorMatchingMethod(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT put_Balance(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_Balance(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT put_BalanceMethod(int32_t value) { return E_NOTIMPL; }  // a ColorBalanceMethod
    virtual HRESULT get_BalanceMethod(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT put_ReservedNumber(int32_t value) { return E_NOTIMPL; }
    virtual HRESULT get_ReservedNumber(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT put_MosaicStatsValue(double value) { return E_NOTIMPL; }
    virtual HRESULT get_MosaicStatsValue(double* value) { return E_NOTIMPL; }
    virtual HRESULT Reserved() { return E_NOTIMPL; }
    virtual HRESULT GetMosaicStatistics(IRasterStatistics** statistics) { return E_NOTIMPL; }
    virtual HRESULT put_SigmoidStrength(int32_t value) { return E_NOTIMPL; }  // 0 to 6
    virtual HRESULT get_SigmoidStrength(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT put_UseTargetRaster(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_UseTargetRaster(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT get_TargetRasterOID(int32_t* id) { return E_NOTIMPL; }
    virtual HRESULT put_TargetRasterOID(int32_t id) { return E_NOTIMPL; }

    // Matching at ground points
    virtual HRESULT put_MatchingReferenceOID(int32_t value) { return E_NOTIMPL; }  // -1: none
    virtual HRESULT get_MatchingReferenceOID(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT putref_MatchingTable(ITable* value) {
        return E_NOTIMPL;
    }  // tie points, or the points of a solution
    virtual HRESULT get_MatchingTable(ITable** value) { return E_NOTIMPL; }
    virtual HRESULT putref_DEM(IRaster* value) { return E_NOTIMPL; }
    virtual HRESULT get_DEM(IRaster** value) { return E_NOTIMPL; }
    virtual HRESULT put_CorrectGeoid(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT put_MatchTiePoints(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_MatchTiePoints(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT put_ExcludeDark(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_ExcludeDark(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT put_ExcludeBright(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_ExcludeBright(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT put_ZFactor(double value) { return E_NOTIMPL; }
    virtual HRESULT get_ZFactor(double* value) { return E_NOTIMPL; }
    virtual HRESULT put_ZOffset(double value) { return E_NOTIMPL; }
    virtual HRESULT get_ZOffset(double* value) { return E_NOTIMPL; }

    // The model of all colours: a picture whose brightness balanced images take, or one of the images, to which matched
    // ones come
    virtual HRESULT putref_TargetColorRaster(IRaster* value) { return E_NOTIMPL; }
    virtual HRESULT get_TargetColorRaster(IRaster** value) { return E_NOTIMPL; }
    virtual HRESULT putref_ReservedObject(IUnknown* object) { return E_NOTIMPL; }
    virtual HRESULT putref_TargetRasterDataset(IUnknown* dataset) { return E_NOTIMPL; }
    virtual HRESULT get_TargetRasterDataset(IUnknown** dataset) { return E_NOTIMPL; }
    virtual HRESULT put_TargetRasterName(IUnknown* name) { return E_NOTIMPL; }

    virtual HRESULT put_FullRaster(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_FullRaster(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT Reprepare() { return E_NOTIMPL; }
    virtual HRESULT put_ProgressFinished(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_ProgressFinished(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT GetItemStatistics(IUnknown* raster, int32_t band, IRasterStatistics** statistics) {
        return E_NOTIMPL;
    }
    virtual HRESULT put_SurfaceType(int32_t value) { return E_NOTIMPL; }  // a ColorSurfaceType
    virtual HRESULT get_SurfaceType(int32_t* value) { return E_NOTIMPL; }
    // Only pixels count that are valid there, of the images in an ILongArray of ids; null: of all. Images that have none keep
    // their colours. It is for local balancing alone.
    virtual HRESULT putref_SourceMask(IUnknown* ids, IRaster* mask) { return E_NOTIMPL; }
    virtual HRESULT put_LowClipFraction(double value) { return E_NOTIMPL; }  // 0 to below 1
    virtual HRESULT get_LowClipFraction(double* value) { return E_NOTIMPL; }
    virtual HRESULT put_HighClipFraction(double value) { return E_NOTIMPL; }
    virtual HRESULT get_HighClipFraction(double* value) { return E_NOTIMPL; }
    virtual HRESULT put_PreStretch(int32_t value) { return E_NOTIMPL; }  // a ColorPreStretch
    virtual HRESULT get_PreStretch(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT put_PreStretchGamma(double value) { return E_NOTIMPL; }
    virtual HRESULT get_PreStretchGamma(double* value) { return E_NOTIMPL; }
    virtual HRESULT put_MosaicStatsOption(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_MosaicStatsOption(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT put_Incremental(VARIANT_BOOL value) {
        return E_NOTIMPL;
    }  // only images that have no correction yet
    virtual HRESULT get_Incremental(VARIANT_BOOL* value) { return E_NOTIMPL; }

    // The table of corrections
    virtual HRESULT UpdateItemTimeStamps() { return E_NOTIMPL; }
    virtual HRESULT AuxiliaryTableExists(IUnknown* mosaic, VARIANT_BOOL* exists) { return E_NOTIMPL; }
    virtual HRESULT DeleteAuxiliaryTable(IUnknown* mosaic) { return E_NOTIMPL; }
    virtual HRESULT GetLocalStatsDataset(ITable* table, int32_t id, IRasterDataset** dataset) { return E_NOTIMPL; }
    virtual HRESULT CorrectItemBlock(IRaster* raster, int32_t id, IPnt* topLeft, IPixelBlock* block) {
        return E_NOTIMPL;
    }

    virtual HRESULT put_GroupingField(BSTR name) {
        return E_NOTIMPL;
    }  // images with equal values in it are corrected together
    virtual HRESULT get_GroupingField(BSTR* name) { return E_NOTIMPL; }
    virtual HRESULT put_ShowProgress(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_ShowProgress(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT get_Message(BSTR* text) { return E_NOTIMPL; }
    virtual HRESULT get_MessageWithConclusion(BSTR* text) { return E_NOTIMPL; }

    // For workers. Of an image that isn't there the index is -1, and the answer S_OK; otherwise it is S_FALSE.
    virtual HRESULT GetRasterIndex(int32_t id, int32_t* index) { return E_NOTIMPL; }
    virtual HRESULT GetRasterMinMax(int32_t index, IDoubleArray** values) { return E_NOTIMPL; }
    virtual HRESULT GetRasterMeanStdDev(int32_t index, IDoubleArray** values) { return E_NOTIMPL; }
    virtual HRESULT LoadParameters(IColorCorrectionParameters* parameters) { return E_NOTIMPL; }
    virtual HRESULT put_ThreadCount(int32_t value) { return E_NOTIMPL; }
    virtual HRESULT get_ThreadCount(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT putref_ExecutorOptions(IUnknown* value) { return E_NOTIMPL; }
    virtual HRESULT get_ExecutorOptions(IUnknown** value) { return E_NOTIMPL; }
    virtual HRESULT MatchPointColor(IPropertySet* request, IUnknown** reply) { return E_NOTIMPL; }
    virtual HRESULT ComputeRasterParameters(IRaster* raster, IPropertySet* job, IColorCorrectionParameters** results) {
        return E_NOTIMPL;
    }
};
#pragma GCC diagnostic pop

// A filter that corrects blocks of one raster. In the filter of a mosaic it serves all members, each as itself. Class
// ColorCorrectionFilter.
struct IColorCorrectionFilter : IUnknown {
    static constexpr Guid iid{"BEB8D59C-DA5A-40F6-83A6-4F9F8AC53B79"};
    virtual HRESULT get_ColorCorrection(IRasterColorCorrection** correction) = 0;
    virtual HRESULT putref_ColorCorrection(IRasterColorCorrection* correction) = 0;
    // whose blocks come; not kept alive; null: it leaves them as they are
    virtual HRESULT put_Raster(IRaster* raster) = 0;
};

// What crosses between a correction and its workers, under the names that it is stored by. Class ColorCorrectionParameters.
struct IColorCorrectionParameters : IUnknown {
    static constexpr Guid iid{"B8A72458-B9CC-4B92-AFD6-B01788317E9F"};
    virtual HRESULT put_CCIncremental(VARIANT_BOOL value) = 0;
    virtual HRESULT get_CCIncremental(VARIANT_BOOL* value) = 0;
    virtual HRESULT putref_CCIncOIDs(IFIDSet* value) = 0;
    virtual HRESULT get_CCIncOIDs(IFIDSet** value) = 0;
    virtual HRESULT put_CCNeedTargetSurface(VARIANT_BOOL value) = 0;
    virtual HRESULT get_CCNeedTargetSurface(VARIANT_BOOL* value) = 0;
    virtual HRESULT put_CCNuTargetRows(int32_t value) = 0;
    virtual HRESULT get_CCNuTargetRows(int32_t* value) = 0;
    virtual HRESULT put_CCNuTargetCols(int32_t value) = 0;
    virtual HRESULT get_CCNuTargetCols(int32_t* value) = 0;
    virtual HRESULT putref_CCTargetExtent(IDoubleArray* value) = 0;
    virtual HRESULT get_CCTargetExtent(IDoubleArray** value) = 0;
    virtual HRESULT putref_CCRasterInTargetWinRowCol(ILongArray* value) = 0;
    virtual HRESULT get_CCRasterInTargetWinRowCol(ILongArray** value) = 0;
    virtual HRESULT putref_CCRasterInTargetWinHist(IDoubleArray* value) = 0;
    virtual HRESULT get_CCRasterInTargetWinHist(IDoubleArray** value) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* value) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** value) = 0;
    virtual HRESULT put_CCStretchType(int32_t value) = 0;
    virtual HRESULT get_CCStretchType(int32_t* value) = 0;
    virtual HRESULT put_CCSurfaceType(int32_t value) = 0;
    virtual HRESULT get_CCSurfaceType(int32_t* value) = 0;
    virtual HRESULT put_CCNormalCellSize(double value) = 0;
    virtual HRESULT get_CCNormalCellSize(double* value) = 0;
    virtual HRESULT putref_Name(IName* value) = 0;
    virtual HRESULT get_Name(IName** value) = 0;
    virtual HRESULT putref_CCSourceRasterMaskOIDs(ILongArray* value) = 0;
    virtual HRESULT get_CCSourceRasterMaskOIDs(ILongArray** value) = 0;
    virtual HRESULT put_CCNuBands(int32_t value) = 0;
    virtual HRESULT get_CCNuBands(int32_t* value) = 0;
    virtual HRESULT put_PixelType(int32_t value) = 0;
    virtual HRESULT get_PixelType(int32_t* value) = 0;
    virtual HRESULT put_CCPxlTypeRange(int32_t value) = 0;
    virtual HRESULT get_CCPxlTypeRange(int32_t* value) = 0;
    virtual HRESULT put_CCDatasetIndex(int32_t value) = 0;
    virtual HRESULT get_CCDatasetIndex(int32_t* value) = 0;
    virtual HRESULT putref_CCTarMinMaxPxlVs(IDoubleArray* value) = 0;
    virtual HRESULT get_CCTarMinMaxPxlVs(IDoubleArray** value) = 0;
    virtual HRESULT putref_CCTarMeanStdPxlVs(IDoubleArray* value) = 0;
    virtual HRESULT get_CCTarMeanStdPxlVs(IDoubleArray** value) = 0;
    virtual HRESULT putref_CCStretchLowerUpperCutVs(IDoubleArray* value) = 0;
    virtual HRESULT get_CCStretchLowerUpperCutVs(IDoubleArray** value) = 0;
    // Of a measured image these and their deviations are empty when none of its pixels counts
    virtual HRESULT putref_CCLocalMeans(IDoubleArray* value) = 0;
    virtual HRESULT get_CCLocalMeans(IDoubleArray** value) = 0;
    virtual HRESULT putref_CCLocalStds(IDoubleArray* value) = 0;
    virtual HRESULT get_CCLocalStds(IDoubleArray** value) = 0;
    virtual HRESULT putref_CCMinMaxInclusive(IDoubleArray* value) = 0;
    virtual HRESULT get_CCMinMaxInclusive(IDoubleArray** value) = 0;
    virtual HRESULT putref_CCMinMax(IDoubleArray* value) = 0;
    virtual HRESULT get_CCMinMax(IDoubleArray** value) = 0;
    virtual HRESULT putref_CCMeanStdv(IDoubleArray* value) = 0;
    virtual HRESULT get_CCMeanStdv(IDoubleArray** value) = 0;
    virtual HRESULT put_CCClrNuColors(int32_t value) = 0;
    virtual HRESULT get_CCClrNuColors(int32_t* value) = 0;
    virtual HRESULT put_CCClrMinV(double value) = 0;
    virtual HRESULT get_CCClrMinV(double* value) = 0;
    virtual HRESULT put_CCClrMaxV(double value) = 0;
    virtual HRESULT get_CCClrMaxV(double* value) = 0;
    virtual HRESULT put_CCClrData(VARIANT value) = 0;
    virtual HRESULT get_CCClrData(VARIANT* value) = 0;
    virtual HRESULT put_CCErrorMsg(BSTR value) = 0;
    virtual HRESULT get_CCErrorMsg(BSTR* value) = 0;
    virtual HRESULT put_CCNuRasterRows(int32_t value) = 0;
    virtual HRESULT get_CCNuRasterRows(int32_t* value) = 0;
    virtual HRESULT put_CCNuRasterCols(int32_t value) = 0;
    virtual HRESULT get_CCNuRasterCols(int32_t* value) = 0;
};

// A command for each row of a catalog. Class ColorCorrectionCommands.
struct IColorCorrectionCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"A00D06A6-4EC7-4C48-8767-082AF31E54C4"};
    virtual HRESULT Init(BSTR name, IPropertySet* pattern, ICursor* rows) = 0;
    virtual HRESULT putref_ColorCorrection(IRasterColorCorrection* correction) = 0;
};
// A command "ParaMatchPointColor" for each image, or for each with its neighbours, that reads pixels at ground points. Class
// ColorBMCommands. Arrays are ILongArray, but for places (IDoubleArray).
//   - The job: TotalImages, and GetPixelType 2 for images alone or 1 for pairs. Pairs need TotalPairs and as many numbers of
//     neighbours for each image in GitPartners (from 1; 0: none), PointDensity (pixels between two points), x, y and z of
//     TotalGrdPts places in GitGroundCoord, the first of which nobody sees, and which images (GitGrdImgIndex, from 0) see
//     them as which of their points (GitImgPtIndex, from 0): place g those from GitGrdPtIndex[g] to before [g + 1], of
//     TotalBufPts in all. SpatialReference is that of the places; without one they are in the images' own.
//   - Each image, in an UnknownArray of property sets: GitRasterName; GitImgPointList, with place, column, row, 0 and kind
//     (4; tie points, which stay where they are, 2) of each point; GitImgPixelValue, the bits of a float for each band and point;
//     GitImgLongPar, 25 numbers of which [2] is the count of points, [5] of bands, [12] of rows, [13] of columns, and [21] the
//     bits of a float that tells how many pixels are read as one; GitImgDoblPar, with the left edge, the upper one as [3],
//     and width and height of a pixel as [4] and [5].
//   - Answers have the same lists in GitOneNeighbReturn, of the image GitImgOutIndx; a point that can't be used has a
//     negative place.
struct IColorBMCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"8FCED257-87B0-4F68-8040-5E32A36DA95C"};
    // S_FALSE when the job lacks something.
    virtual HRESULT Init(BSTR name, IPropertySet* job, IUnknown* images) = 0;
    virtual HRESULT get_TotalPairs(int32_t* count) = 0;
    virtual HRESULT put_TotalPairs(int32_t count) = 0;
};

namespace classes {
// Answers IRasterColorCorrection, IRasterCommandResults.
inline constexpr Guid RasterColorCorrection{"4EEFF6D2-EF24-43CC-97A4-5190D531C944"};
// Answers IColorCorrectionFilter, IPixelFilter, IPixelFilter2.
inline constexpr Guid ColorCorrectionFilter{"E89FF3D1-CB4E-4C5A-A5FD-9864B7524FC0"};
// Answers IColorCorrectionParameters.
inline constexpr Guid ColorCorrectionParameters{"EB33D794-0408-43A4-B501-23666E7920EF"};
// Answers IColorCorrectionCommands.
inline constexpr Guid ColorCorrectionCommands{"0CC27BFC-CA5F-483C-9405-45CC90CB702E"};
// Answers IColorBMCommands.
inline constexpr Guid ColorBMCommands{"184A87A1-5593-4B93-B1C8-FC62CCE7622E"};
}  // namespace classes

}  // namespace vexa

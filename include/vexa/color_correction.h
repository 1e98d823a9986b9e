// Makes images look alike side by side. Each image gets a colour correction, which is stored in a table of its
// mosaic dataset. The mosaic applies the corrections while the dataset's ApplyColorCorrection is on, also for
// those who have it open already.
//
//     const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
//     check(correction->put_BalanceMethod(BalanceLocally));
//     check(correction->put_ThreadCount(8));
//     check(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()));  // corrects all images
//
// The images of the mosaic dataset need statistics (IRasterBand::ComputeStatsAndHist). All earlier corrections are
// replaced, such as those of a match. With put_Incremental(VARIANT_TRUE) before it, only images that have none get one, by
// the method of the others. A match can't be continued in this way: it stays as it is, and the answer is S_FALSE.
//
// After a failure or cancellation the table is as before. S_FALSE: nothing could be corrected, and get_Message tells
// why. Operations that aren't supported answer E_NOTIMPL.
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
    BalanceLocally = 0,  // fits all images to one surface of brightness
    BalanceHistograms = 1,
    BalanceDeviations = 2,
    BalanceAtPoints = 3,  // makes images equal at ground points that several of them see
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
#pragma GCC diagnostic ignored "-Wunused-parameter"  // the default operations ignore their parameters
// Class RasterColorCorrection. Hosts that replace it implement only the operations that they need.
struct IRasterColorCorrection : IUnknown {
    static constexpr Guid iid{"861A381C-9AD0-4EC4-8C1E-08BE27180846"};
    // The Prepare operations set what is corrected, and compute all corrections anew; with put_Incremental, only missing
    // ones. `target` is the image whose colours the others take.
    virtual HRESULT PrepareMosaicDataset(IUnknown* target, IQueryFilter* filter, IUnknown* mosaic) { return E_NOTIMPL; }
    virtual HRESULT PrepareCatalog(IUnknown* target, IQueryFilter* filter, IUnknown* catalog) { return E_NOTIMPL; }
    virtual HRESULT PrepareSelectionSet(IUnknown* target, IQueryFilter* filter, ISelectionSet* selection) {
        return E_NOTIMPL;
    }
    // `names` is an IEnumDatasetName.
    virtual HRESULT PrepareRasterNames(IUnknown* target, IUnknown* names) { return E_NOTIMPL; }

    // Four setters that also choose what is corrected, but compute nothing yet.
    virtual HRESULT putref_MosaicDataset(IQueryFilter* filter, IUnknown* mosaic) { return E_NOTIMPL; }
    virtual HRESULT putref_Catalog(IQueryFilter* filter, IUnknown* catalog) { return E_NOTIMPL; }
    virtual HRESULT putref_SelectionSet(IQueryFilter* filter, ISelectionSet* selection) { return E_NOTIMPL; }
    virtual HRESULT putref_ColorCorrectionTable(ITable* table) { return E_NOTIMPL; }  // the stored corrections
    virtual HRESULT LoadItem(ITable* table, IUnknown* raster, int32_t id) { return E_NOTIMPL; }
    // Whether images lack a correction in a mosaic dataset where others have one. With either of the flags, the answer
    // is false without a check.
    virtual HRESULT IsUpdateNeeded(IUnknown* mosaic, ISelectionSet* selection, IQueryFilter* filter,
                                   VARIANT_BOOL skipCheck, VARIANT_BOOL skipCheckToo, VARIANT_BOOL* needed) {
        return E_NOTIMPL;
    }
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) { return E_NOTIMPL; }
    // Gives the image that overlaps most of the others.
    virtual HRESULT GetDefaultTargetRaster(ISelectionSet* selection, IRasterDataset** raster) { return E_NOTIMPL; }

    // Corrects a block of an image's pixels in place. `topLeft` is the position of its upper left pixel.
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
    // Tie points, or the points of a solution.
    virtual HRESULT putref_MatchingTable(ITable* value) { return E_NOTIMPL; }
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

    // The model for all colours: a picture whose brightness balanced images take, or one of the images, whose
    // colours matched images take.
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
    // Pixels that are invalid in `mask` don't count. Those beyond its extent do. `ids` is an ILongArray of the images
    // that this applies to; null: all. Images without any pixel that counts keep their colours. This is for local
    // balancing alone.
    virtual HRESULT putref_SourceMask(IUnknown* ids, IRaster* mask) { return E_NOTIMPL; }
    // Parts of the pixels that are clipped at both ends, 0 to below 1. Each run chooses them anew.
    virtual HRESULT put_LowClipFraction(double value) { return E_NOTIMPL; }
    virtual HRESULT get_LowClipFraction(double* value) { return E_NOTIMPL; }
    virtual HRESULT put_HighClipFraction(double value) { return E_NOTIMPL; }
    virtual HRESULT get_HighClipFraction(double* value) { return E_NOTIMPL; }
    virtual HRESULT put_PreStretch(int32_t value) { return E_NOTIMPL; }  // a ColorPreStretch
    virtual HRESULT get_PreStretch(int32_t* value) { return E_NOTIMPL; }
    virtual HRESULT put_PreStretchGamma(double value) { return E_NOTIMPL; }
    virtual HRESULT get_PreStretchGamma(double* value) { return E_NOTIMPL; }
    virtual HRESULT put_MosaicStatsOption(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_MosaicStatsOption(VARIANT_BOOL* value) { return E_NOTIMPL; }
    // Corrects only images that have no correction yet.
    virtual HRESULT put_Incremental(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_Incremental(VARIANT_BOOL* value) { return E_NOTIMPL; }

    // The table of corrections
    virtual HRESULT UpdateItemTimeStamps() { return E_NOTIMPL; }
    virtual HRESULT AuxiliaryTableExists(IUnknown* mosaic, VARIANT_BOOL* exists) { return E_NOTIMPL; }
    virtual HRESULT DeleteAuxiliaryTable(IUnknown* mosaic) { return E_NOTIMPL; }
    virtual HRESULT GetLocalStatsDataset(ITable* table, int32_t id, IRasterDataset** dataset) { return E_NOTIMPL; }
    virtual HRESULT CorrectItemBlock(IRaster* raster, int32_t id, IPnt* topLeft, IPixelBlock* block) {
        return E_NOTIMPL;
    }

    // Images with equal values in this field are corrected together. Local balancing ignores this.
    virtual HRESULT put_GroupingField(BSTR name) { return E_NOTIMPL; }
    virtual HRESULT get_GroupingField(BSTR* name) { return E_NOTIMPL; }
    virtual HRESULT put_ShowProgress(VARIANT_BOOL value) { return E_NOTIMPL; }
    virtual HRESULT get_ShowProgress(VARIANT_BOOL* value) { return E_NOTIMPL; }
    virtual HRESULT get_Message(BSTR* text) { return E_NOTIMPL; }
    virtual HRESULT get_MessageWithConclusion(BSTR* text) { return E_NOTIMPL; }

    // Workers ask this. They go by the index, which is -1 when there is no such image, and not by the result code: that
    // is S_OK for -1 and S_FALSE otherwise.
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

// A pixel filter that corrects the blocks of one raster. As the filter of a mosaic it corrects each member by itself.
// Class ColorCorrectionFilter.
struct IColorCorrectionFilter : IUnknown {
    static constexpr Guid iid{"BEB8D59C-DA5A-40F6-83A6-4F9F8AC53B79"};
    virtual HRESULT get_ColorCorrection(IRasterColorCorrection** correction) = 0;
    virtual HRESULT putref_ColorCorrection(IRasterColorCorrection* correction) = 0;
    // The raster whose blocks are corrected. The filter keeps no reference to it. Without a raster, or once it has been
    // released, blocks stay as they are.
    virtual HRESULT put_Raster(IRaster* raster) = 0;
};

// The data that a correction and its workers exchange, named as in their stored form. Class ColorCorrectionParameters.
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
    // The local means and deviations of a measured image are empty when none of its pixels counts.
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

// Makes a command for each row of a catalog. Class ColorCorrectionCommands.
struct IColorCorrectionCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"A00D06A6-4EC7-4C48-8767-082AF31E54C4"};
    virtual HRESULT Init(BSTR name, IPropertySet* pattern, ICursor* rows) = 0;
    virtual HRESULT putref_ColorCorrection(IRasterColorCorrection* correction) = 0;
};
// Makes a command "ParaMatchPointColor" for each image, or for each image with its neighbours, which reads pixels at
// ground points. Class ColorBMCommands. Arrays are ILongArray, except that coordinates are IDoubleArray.
//   - The job has TotalImages, and GetPixelType: 2 for single images, 1 for pairs. Pairs need more. GitPartners lists
//     TotalPairs neighbours for each image (counted from 1; 0: none). PointDensity is the number of pixels between two
//     points. GitGroundCoord has x, y and z of TotalGrdPts ground points, of which the first isn't used. For ground
//     point g, the entries from GitGrdPtIndex[g] to before GitGrdPtIndex[g + 1] tell which images see it
//     (GitGrdImgIndex, from 0) and which of their points it is (GitImgPtIndex, from 0); there are TotalBufPts entries
//     in all. SpatialReference is that of the ground points; without it they are in the images' own.
//   - Each image is a property set in an UnknownArray. GitRasterName is its name. GitImgPointList has for each point
//     its ground point, column, row, 0 and kind (4; 2 for tie points, which stay where they are). GitImgPixelValue has
//     the bits of a float for each band and point. GitImgLongPar has 25 numbers: [2] is the count of points, [5] of
//     bands, [12] of rows, [13] of columns, and [21] has the bits of a float, the number of pixels that are read as
//     one. GitImgDoblPar has the left edge as [0], the upper edge as [3], and width and height of a pixel as [4] and
//     [5].
//   - Answers have the same lists in GitOneNeighbReturn, for the image GitImgOutIndx. A point that can't be used has a
//     negative ground point.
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

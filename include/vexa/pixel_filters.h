// The pixel filters themselves: what each does to the blocks that it is given, and how it is set up.
#pragma once

#include <vexa/containers.h>
#include <vexa/pixel_filter.h>
#include <vexa/statistics.h>

namespace vexa {

// A lookup table for integers: entry k replaces the value offset + k. Values without an entry become NoData.
struct ILutFilter : IUnknown {
    static constexpr Guid iid{"D6358C16-C5F9-46C9-8283-952D79F3C2D5"};
    virtual HRESULT get_Offset(int32_t* offset) = 0;
    virtual HRESULT put_Offset(int32_t offset) = 0;
    virtual HRESULT get_Size(int32_t* size) = 0;
    virtual HRESULT put_Size(int32_t size) = 0;                     // another size clears the table
    virtual HRESULT get_Value(int32_t input, int32_t* output) = 0;  // S_FALSE when none is assigned
    virtual HRESULT put_Value(int32_t input, int32_t output) = 0;
};

// Replaces NoData, so that every pixel is valid afterwards.
struct INoDataFilter : IUnknown {
    static constexpr Guid iid{"A373B8B2-B46A-4F62-88F8-B75BCFB55757"};
    virtual HRESULT get_NoDataValue(double* value) = 0;
    virtual HRESULT put_NoDataValue(double value) = 0;
};
enum NoDataOutput : int32_t {
    FillNoData = 0,  // NoData pixels get the value
    FlagNoData = 1,  // pixels become 1 where there was NoData and 0 elsewhere
    FlagValid = 2,   // pixels become 0 where there was NoData and 1 elsewhere
};
struct INoDataFilter2 : IUnknown {
    static constexpr Guid iid{"68EE5501-0DDA-4ECB-9981-367572A0BEFF"};
    virtual HRESULT get_OutputMode(int32_t* mode) = 0;
    virtual HRESULT put_OutputMode(int32_t mode) = 0;
};

// Stretches the values of each band along a sigmoid curve. `centre` is mapped to the middle of the range,
// `exponent` sets the steepness.
struct IVEXARasterStretchFilter : IUnknown {
    static constexpr Guid iid{"C24A908C-2865-41F2-8A84-A528D4FCF3BC"};
    virtual HRESULT SetParameters(double centre, double exponent) = 0;
    virtual HRESULT SetBandParameters(IDoubleArray* centres, IDoubleArray* exponents) = 0;
    virtual HRESULT StretchValue(double* value) = 0;
    virtual HRESULT GetRange(double* minimum, double* maximum) = 0;
    virtual HRESULT SetRange(double minimum, double maximum) = 0;
};

// Histogram matching: gives each band the distribution of another histogram. Histograms come in any array or collection
// with an element for each band, which is a raster histogram or statistics with a histogram.
struct IHistogramSpecification : IUnknown {
    static constexpr Guid iid{"978BBC66-4461-44BC-A068-0572A7F2D828"};
    virtual HRESULT putref_InputHistograms(IUnknown* histograms) = 0;
    virtual HRESULT get_InputHistograms(IUnknown** histograms) = 0;
    virtual HRESULT putref_TargetHistograms(IUnknown* histograms) = 0;
    virtual HRESULT get_TargetHistograms(IUnknown** histograms) = 0;
    virtual HRESULT BuildLookupTables() = 0;
    virtual HRESULT get_LookupTable(int32_t band, VARIANT* table) = 0;
};

// Pansharpening: sharpens red, green and blue (and infrared) with a panchromatic raster of finer resolution.
enum PansharpeningMethod : int32_t { SharpenHSV = 0, SharpenBrovey = 1, SharpenDifference = 2, SharpenMean = 3 };
struct IPansharpeningFilter : IUnknown {
    static constexpr Guid iid{"A9D01E68-5E2E-4DBD-B878-4EC48F565120"};
    virtual HRESULT get_PanchromaticRaster(IRaster** raster) = 0;
    virtual HRESULT putref_PanchromaticRaster(IRaster* raster) = 0;
    virtual HRESULT get_SharpeningMethod(int32_t* method) = 0;
    virtual HRESULT put_SharpeningMethod(int32_t method) = 0;
    virtual HRESULT GetWeights(double* red, double* green, double* blue, double* infrared) = 0;
    // The weights are scaled to a sum of 1.
    virtual HRESULT PutWeights(double red, double green, double blue, double infrared) = 0;
};
struct IPansharpeningFilter2 : IPansharpeningFilter {
    using Base = IPansharpeningFilter;
    static constexpr Guid iid{"64FA96AD-E00F-4AA1-82F7-B7EA95648B18"};
    virtual HRESULT get_InfraredRaster(IRaster** raster) = 0;
    virtual HRESULT putref_InfraredRaster(IRaster* raster) = 0;
    virtual HRESULT SharpenPixel(double pan, double* red, double* green, double* blue, double* infrared) = 0;
    virtual HRESULT get_CellSizeThreshold(double* size) = 0;
    // Pixels aren't sharpened when their cells are at least this large in both directions.
    virtual HRESULT put_CellSizeThreshold(double size) = 0;
};

// Convolution: replaces each pixel by the weighted sum of a window around it.
struct IRasterConvolutionFilter : IUnknown {
    static constexpr Guid iid{"64DB07DF-FC21-4C9A-8441-7CB9791855EA"};
    virtual HRESULT SetSize(int32_t columns, int32_t rows) = 0;
    virtual HRESULT GetSize(int32_t* columns, int32_t* rows) = 0;
    virtual HRESULT SetCenterPosition(int32_t column, int32_t row) = 0;
    virtual HRESULT GetCenterPosition(int32_t* column, int32_t* row) = 0;
    // An array of one dimension holds the kernel row by row, in the size set before or else as a square; one of two
    // dimensions is indexed by row and column.
    virtual HRESULT PutKernel(SAFEARRAY** kernel) = 0;
    virtual HRESULT GetKernel(SAFEARRAY** kernel) = 0;  // `kernel` is an existing array of the kernel's size
    virtual HRESULT put_Bias(double bias) = 0;
    virtual HRESULT get_Bias(double* bias) = 0;
    virtual HRESULT put_InPlace(VARIANT_BOOL inPlace) = 0;  // windows include pixels that were filtered before
    virtual HRESULT get_InPlace(VARIANT_BOOL* inPlace) = 0;
    virtual HRESULT Normalize() = 0;
    virtual HRESULT get_IsNormalized(VARIANT_BOOL* normalized) = 0;
    virtual HRESULT ScaleKernel(double factor) = 0;
};
// A gradient is positive where values grow in the direction of its name.
enum ConvolutionKernel : int32_t {
    OwnKernel = -1,
    HorizontalLines = 0,
    VerticalLines = 1,
    FallingLines = 2,  // from the upper left to the lower right
    RisingLines = 3,
    GradientDown = 4,
    GradientRight = 5,
    GradientLeft = 6,
    GradientUp = 7,
    GradientDownLeft = 8,
    GradientDownRight = 9,
    SmoothMean = 10,
    SmoothBinomial = 11,
    SmoothCentre5x5 = 12,  // the centre counts most
    Sharpen3x3 = 13,
    Sharpen5x5 = 14,
    Laplacian3x3 = 15,
    SharpenLaplacian5x5 = 16,
    GradientDownToo = 17,  // 17 and 18 are the same as 4 and 5
    GradientRightToo = 18,
    SharpenMildly = 19,  // uses the four direct neighbours
    SharpenMildlyByAll = 20,
    SharpenStrongly = 21,
    Blur3x3 = 22,  // the same as 11
    Blur5x5 = 23,
    Blur7x7 = 24,
    Blur9x9 = 25,
};
struct IStockConvolutionFilter : IUnknown {
    static constexpr Guid iid{"4B0CC599-D839-46FD-9865-33BDB167CDC6"};
    virtual HRESULT put_KernelType(int32_t type) = 0;  // a ConvolutionKernel
    virtual HRESULT get_KernelType(int32_t* type) = 0;
};
struct IRasterConvolutionFilterImpl : IUnknown {
    static constexpr Guid iid{"7CA5FE2E-A421-4AC4-A2F4-199320618622"};
    // True: of the NoData pixels in a window, only direct neighbours of valid ones are filled in for the sums.
    virtual HRESULT put_FillSingleRing(VARIANT_BOOL single) = 0;
    virtual HRESULT get_FillSingleRing(VARIANT_BOOL* single) = 0;
};

// Suppresses the speckle noise of radar images.
enum SpeckleMethod : int32_t {
    SpeckleMethodLee = 0,
    SpeckleMethodEnhancedLee = 1,
    SpeckleMethodFrost = 2,
    SpeckleMethodLookWeightedMean = 3,
    SpeckleMethodGammaMap = 4,
    SpeckleMethodRefinedLee = 5,  // always works on 7 x 7 pixels
};
enum SpeckleNoise : int32_t { MultiplicativeNoise = 0, AdditiveNoise = 1, MixedNoise = 2 };
struct ISpeckleFilter : IUnknown {
    static constexpr Guid iid{"CE529581-0814-4970-8D0B-3F48F760FF24"};
    virtual HRESULT get_FilterType(int32_t* method) = 0;
    virtual HRESULT put_FilterType(int32_t method) = 0;
    virtual HRESULT SetSize(int32_t columns, int32_t rows) = 0;
    virtual HRESULT GetSize(int32_t* columns, int32_t* rows) = 0;
    virtual HRESULT GetCenterPosition(int32_t* column, int32_t* row) = 0;
    virtual HRESULT get_NoiseModel(int32_t* model) = 0;
    virtual HRESULT put_NoiseModel(int32_t model) = 0;
    virtual HRESULT put_AdditiveNoiseVariance(double variance) = 0;
    virtual HRESULT get_AdditiveNoiseVariance(double* variance) = 0;
    virtual HRESULT put_AdditiveNoiseMean(double mean) = 0;
    virtual HRESULT get_AdditiveNoiseMean(double* mean) = 0;
    virtual HRESULT put_MultiplicativeNoiseMean(double mean) = 0;
    virtual HRESULT get_MultiplicativeNoiseMean(double* mean) = 0;
    virtual HRESULT put_NumberOfLooks(int32_t looks) = 0;
    virtual HRESULT get_NumberOfLooks(int32_t* looks) = 0;
    virtual HRESULT put_DampingFactor(double factor) = 0;
    virtual HRESULT get_DampingFactor(double* factor) = 0;
};
struct ISpeckleFilterImpl : IUnknown {
    static constexpr Guid iid{"4FFA0C66-AE71-40C6-AC57-5DFC653E316E"};
    // 11 (PT_CF32): real pixels are amplitudes of complex ones, and their squares are filtered.
    virtual HRESULT put_SourcePixelType(int32_t type) = 0;
    virtual HRESULT get_SourcePixelType(int32_t* type) = 0;
};

// Reclassifies values. A class includes its minimum but not its maximum; when both are equal, it is that single value.
struct IRemapFilter : IUnknown {
    static constexpr Guid iid{"2F07BE89-35D7-4CF3-BE0D-2F13E56948F0"};
    virtual HRESULT get_ClassCount(int32_t* count) = 0;
    virtual HRESULT AddClass(double minimum, double maximum, double value) = 0;
    virtual HRESULT AddNoDataClass(double minimum, double maximum) = 0;
    // `value` is NaN when the class becomes NoData.
    virtual HRESULT QueryClass(int32_t index, double* minimum, double* maximum, double* value) = 0;
    virtual HRESULT PutClass(int32_t index, double minimum, double maximum, double value) = 0;
    virtual HRESULT ClearClasses() = 0;
    virtual HRESULT get_KeepUnmatched(VARIANT_BOOL* keep) = 0;  // false: pixels outside all classes become NoData
    virtual HRESULT put_KeepUnmatched(VARIANT_BOOL keep) = 0;
};
struct IRemapFilterImpl : IUnknown {
    static constexpr Guid iid{"020ACCF2-313D-4111-B1A8-D4052DE6BB88"};
    // The property "ComplexToPhase" classifies complex pixels by phase instead of amplitude.
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
};

// Leaves pixels unchanged, and collects statistics of all blocks that pass through.
struct IStatsHistogramFilter : IUnknown {
    static constexpr Guid iid{"54806F1A-7EDC-4179-B604-A5B18135C395"};
    virtual HRESULT get_StatsHistograms(IArray** histograms) = 0;  // an IStatsHistogram a band
    virtual HRESULT putref_StatsHistograms(IArray* histograms) = 0;
    virtual HRESULT get_UniqueValues(IUniqueValues** values) = 0;
    virtual HRESULT putref_UniqueValues(IUniqueValues* values) = 0;
    // "ComplexToPhase": statistics of phases instead of amplitudes.
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
};

namespace classes {
// Answers ILutFilter, IPixelFilter.
inline constexpr Guid LutFilter{"E825FC58-151A-4BC6-8AB5-2CC1481FE403"};
// Answers INoDataFilter, INoDataFilter2, IPixelFilter.
inline constexpr Guid NoDataFilter{"57E02DB1-85BD-454A-ABB9-D16A7F8AE1D2"};
// Answers IVEXARasterStretchFilter, IPixelFilter, IMultibandFilter.
inline constexpr Guid VEXARasterStretchFilter{"AC99C939-FFE2-41EF-A988-7C879D51E9D1"};
// Answers IHistogramSpecification, IPixelFilter, IMultibandFilter.
inline constexpr Guid HistogramSpecification{"B66278B0-8352-499B-AD5C-5140C54EC52F"};
// Answers IPansharpeningFilter2, IPixelFilter, IPixelFilter2, IPixelFilter3.
inline constexpr Guid PansharpeningFilter{"B58B1271-E6FB-4B27-8417-2B8D62D654B0"};
// Answers IRasterConvolutionFilter, IStockConvolutionFilter, IRasterConvolutionFilterImpl, IPixelFilter.
inline constexpr Guid RasterConvolutionFilter{"040C1C88-9399-4990-AD7B-907FB45757BE"};
// Answers ISpeckleFilter, ISpeckleFilterImpl, IPixelFilter.
inline constexpr Guid SpeckleFilter{"5FD8DD36-A4B1-484B-8EDA-B3888CB7977D"};
// Answers IRemapFilter, IRemapFilterImpl, IPixelFilter.
inline constexpr Guid RemapFilter{"2AA277E1-0772-4941-A322-F07B2B6AE782"};
// Answers IStatsHistogramFilter, IPixelFilter, IFilterAccess.
inline constexpr Guid StatsHistogramFilter{"02978113-0DE1-47BC-A75B-8DADC902565C"};
}  // namespace classes

}  // namespace vexa

// Statistics, histograms and unique values of rasters, and what computes them.
#pragma once

#include <vexa/containers.h>
#include <vexa/raster.h>

namespace vexa {

struct ICursor;
struct IRasterStatistics;
struct IUniqueValues;

struct IBinFunction : IUnknown {
    static constexpr Guid iid{"07F78971-F990-11D2-80B0-00500462E955"};
    virtual HRESULT get_BinCount(int32_t* count) = 0;
    virtual HRESULT GetBinIndex(double value, int32_t* bin) = 0;
    virtual HRESULT GetBinRange(int32_t bin, double* upper, double* lower) = 0;
    virtual HRESULT Reserved() = 0;
};
struct IRasterHistogram : IUnknown {
    static constexpr Guid iid{"7ACA3D0B-0629-11D2-8D24-0000F8780535"};
    virtual HRESULT get_Counts(VARIANT* counts) = 0;  // an array of doubles, or empty
    virtual HRESULT put_Counts(VARIANT* counts) = 0;
    virtual HRESULT GetBinIndex(double value, int32_t* bin) = 0;
    virtual HRESULT get_BinFunction(IBinFunction** function) = 0;
};
struct IRasterHistogramImpl : IUnknown {
    static constexpr Guid iid{"CE577CF3-8B91-423A-96AF-FC287475AECB"};
    virtual HRESULT Initialize(int32_t count, double minimum, double maximum, const double* breaks,
                               const double* counts) = 0;
    virtual HRESULT GetRange(int32_t* bins, double* minimum, double* maximum) = 0;
    virtual HRESULT ComputePercentClip(double lowPercent, double highPercent, double* low, double* high) = 0;
    virtual HRESULT get_LeadingSkipLimit(int32_t* bin) = 0;
    virtual HRESULT put_LeadingSkipLimit(int32_t bin) = 0;
    virtual HRESULT get_TrailingSkipIndex(int32_t* bin) = 0;
    virtual HRESULT put_TrailingSkipIndex(int32_t bin) = 0;
    virtual HRESULT get_HasBins(VARIANT_BOOL* has) = 0;
};

// Statistics and a histogram of one band, which grow with every value that is added until they are finished.
struct IStatsHistogram : IUnknown {
    static constexpr Guid iid{"2B9062E8-DF44-4012-A0E4-CF0EFAA21693"};
    virtual HRESULT get_Minimum(double* minimum) = 0;
    virtual HRESULT put_Minimum(double minimum) = 0;
    virtual HRESULT get_Maximum(double* maximum) = 0;
    virtual HRESULT put_Maximum(double maximum) = 0;
    virtual HRESULT get_Mean(double* mean) = 0;
    virtual HRESULT put_Mean(double mean) = 0;
    virtual HRESULT get_StandardDeviation(double* deviation) = 0;
    virtual HRESULT put_StandardDeviation(double deviation) = 0;
    virtual HRESULT SetHistogramRange(double minimum, double maximum) = 0;
    virtual HRESULT GetHistogramRange(double* minimum, double* maximum) = 0;
    virtual HRESULT get_Histogram(VARIANT* bins) = 0;
    virtual HRESULT put_Histogram(VARIANT* bins) = 0;
    virtual HRESULT SetStatistics(double minimum, double maximum, double mean, double deviation) = 0;
    virtual HRESULT GetStatistics(double* minimum, double* maximum, double* mean, double* deviation) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_IsValid(VARIANT_BOOL* valid) = 0;
    virtual HRESULT get_HasHistogram(VARIANT_BOOL* has) = 0;
    virtual HRESULT AddValue(double value, int32_t count) = 0;
    virtual HRESULT Finish() = 0;
    virtual HRESULT get_SampleCount(double* count) = 0;
};
struct IStatsHistogram2 : IStatsHistogram {
    using Base = IStatsHistogram;
    static constexpr Guid iid{"0A69BFA0-D411-468D-BE27-3042E80A9CC0"};
    virtual HRESULT SetHistogramDefinition(int32_t bins, double resolution, double minimum, double maximum) = 0;
    virtual HRESULT GetHistogramDefinition(int32_t* bins, double* resolution, double* minimum, double* maximum) = 0;
};
struct IStatsHistogram3 : IStatsHistogram2 {
    using Base = IStatsHistogram2;
    static constexpr Guid iid{"DBE269BF-6BDE-43F2-9BFB-D90551D7EFE3"};
    virtual HRESULT ToRasterStatistics(IRasterStatistics** statistics) = 0;
    virtual HRESULT ToRasterHistogram(IRasterHistogram** histogram) = 0;
    virtual HRESULT SetCovarianceCount(int32_t bands) = 0;
    virtual HRESULT SetCovariance(int32_t index, double mode, double value, double a, double b) = 0;
    virtual HRESULT FinishCovariances() = 0;
    virtual HRESULT get_Covariances(VARIANT* covariances) = 0;
    virtual HRESULT put_Covariances(VARIANT* covariances) = 0;
};
struct IStatsHistogram4 : IStatsHistogram3 {
    using Base = IStatsHistogram3;
    static constexpr Guid iid{"620B3F79-6B77-4273-8825-CF2B029431EB"};
    virtual HRESULT GetCovarianceState(int32_t index, double* pairs, double* covariance, double* meanA,
                                       double* meanB) = 0;
    virtual HRESULT SetCovarianceState(int32_t index, double pairs, double covariance, double meanA, double meanB) = 0;
};

struct IRasterCalcStatsHistogramImpl : IUnknown {
    static constexpr Guid iid{"210283DE-338D-43CF-83DB-CE677A4FE699"};
    virtual HRESULT get_AccumulateOnly(VARIANT_BOOL* only) = 0;
    virtual HRESULT put_AccumulateOnly(VARIANT_BOOL only) = 0;
    virtual HRESULT MergeStatsHistograms(IArray* source, IArray* target) = 0;
    // Adds a block's pixels to the IStatsHistogram of each band.
    virtual HRESULT ComputeFromPixelBlock(IPixelBlock* block, VARIANT_BOOL histogram, IArray* target) = 0;
    virtual HRESULT SetHistogramDefinition(int32_t bins, double width, double minimum, double maximum) = 0;
    virtual HRESULT GetHistogramDefinition(int32_t* bins, double* width, double* minimum, double* maximum) = 0;
    virtual HRESULT StatsHistogramFromBand(IUnknown* band, IUnknown* key, VARIANT* ignored, VARIANT_BOOL useOwn,
                                           IUnknown* target) = 0;
    virtual HRESULT IsAllNoData(IUnknown* raster, VARIANT_BOOL* result) = 0;
    virtual HRESULT IsAllValue(IUnknown* raster, VARIANT* value, VARIANT_BOOL* result) = 0;
    virtual HRESULT ComputeStatsHistograms(IUnknown* raster, VARIANT_BOOL histogram, IArray** result) = 0;
    virtual HRESULT ComputeFromPixelBlockEx(IPixelBlock* block, VARIANT_BOOL histogram, VARIANT_BOOL covariance,
                                            IArray* target) = 0;
    virtual HRESULT ComputeStatsHistogramsEx(IUnknown* raster, VARIANT_BOOL histogram, VARIANT_BOOL covariance,
                                             IArray** result) = 0;
};

// Distinct values in the order of their arrival, with their counts.
struct IUniqueValues : IUnknown {
    static constexpr Guid iid{"B2768AB2-E583-4CCF-831D-36237C2F520A"};
    virtual HRESULT FindValue(int32_t value, int32_t* position) = 0;
    virtual HRESULT AddValue(int32_t value, int32_t count, int32_t* position) = 0;
    virtual HRESULT RemoveValue(int32_t value) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT get_UniqueValue(int32_t position, VARIANT* value) = 0;
    virtual HRESULT get_ValueCount(int32_t position, int32_t* count) = 0;
    virtual HRESULT get_UniqueCount(int32_t* count) = 0;
};

struct IRasterCalcUniqueValues : IUnknown {
    static constexpr Guid iid{"B065F7F9-C202-466C-B111-F6A89C55AB29"};
    virtual HRESULT AddFromTable(ICursor* cursor, int32_t valueField, int32_t countField, IUniqueValues* values) = 0;
    virtual HRESULT AddFromRaster(IRaster* raster, int32_t band, IUniqueValues* values) = 0;
};
struct IRasterCalcUniqueValues2 : IRasterCalcUniqueValues {
    using Base = IRasterCalcUniqueValues;
    static constexpr Guid iid{"7C39B731-A6A8-4843-A734-FF607331E57A"};
    virtual HRESULT AddFromRasterEx(IRaster* raster, int32_t band, double interval, IUniqueValues* values) = 0;
    virtual HRESULT get_MaxUniqueValueCount(int32_t* count) = 0;
    virtual HRESULT put_MaxUniqueValueCount(int32_t count) = 0;
    virtual HRESULT putref_BlockSize(IPnt* size) = 0;
    virtual HRESULT get_BlockSize(IPnt** size) = 0;
};
struct IRasterCalcUniqueValues3 : IRasterCalcUniqueValues2 {
    using Base = IRasterCalcUniqueValues2;
    static constexpr Guid iid{"4F1DB6A1-E923-46D0-897A-F858A7253D05"};
    virtual HRESULT AddFromPixelBlock(IPixelBlock* block, double interval, IUniqueValues* values) = 0;
};

namespace classes {
inline constexpr Guid RasterCalcStatsHistogram{"B6195CBE-DFC1-4797-A4E2-E9DDD408D323"};
inline constexpr Guid RasterCalcUniqueValues{"E218975B-E6A0-4EEC-9716-06C10ED2359F"};
}  // namespace classes

}  // namespace vexa

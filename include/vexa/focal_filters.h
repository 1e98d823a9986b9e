// Pixel filters for focal statistics, clipping, background removal and gamma stretches.
#pragma once

#include <vexa/geometry.h>
#include <vexa/pixel_filter.h>

namespace vexa {

struct IFocalMeanFilter : IUnknown {
    static constexpr Guid iid{"170014CE-9272-4400-B94F-3CDF7B396253"};
    virtual HRESULT SetSize(int32_t columns, int32_t rows) = 0;
};

// Statistics of the valid pixels in a window around each pixel. Where a single one is valid, median and majority are
// its value, and there is no minority.
using vexaFocalStatistic = int32_t;
enum : vexaFocalStatistic {
    FocalMinimum = 1,
    FocalMaximum = 2,
    FocalMean = 3,
    FocalStandardDeviation = 4,
    FocalMedian = 5,
    FocalMajority = 6,
    FocalMinority = 7,
};
struct IFocalStatisticsFilter : IUnknown {
    static constexpr Guid iid{"D08FD5FB-E3BA-4858-AE1D-D0423827DBBC"};
    virtual HRESULT get_StatisticsType(vexaFocalStatistic* type) = 0;
    virtual HRESULT put_StatisticsType(vexaFocalStatistic type) = 0;
    virtual HRESULT SetSize(int32_t columns, int32_t rows) = 0;
};
struct IFocalStatisticsFilter2 : IFocalStatisticsFilter {
    using Base = IFocalStatisticsFilter;
    static constexpr Guid iid{"831BCC6A-9BCD-4285-A9EE-ADBC296D93FF"};
    // Fills only NoData; valid pixels stay as they are. Median, majority and minority ignore this.
    virtual HRESULT get_FillNoDataOnly(VARIANT_BOOL* only) = 0;
    virtual HRESULT put_FillNoDataOnly(VARIANT_BOOL only) = 0;
};

// Background connected to the edges of a block becomes NoData; background enclosed by other values stays.
struct IBackgroundFilter : IUnknown {
    static constexpr Guid iid{"B0AACB96-C31C-49B6-BE07-A013BBC454E4"};
    virtual HRESULT get_BackgroundValue(VARIANT* value) = 0;
    virtual HRESULT put_BackgroundValue(VARIANT value) = 0;  // a number; empty switches the filter off
};

struct IClipFilter : IUnknown {
    static constexpr Guid iid{"D7D83C7A-A9F0-4A47-BEDB-F4FE8BD45907"};
    virtual HRESULT Add(IUnknown* geometry) = 0;  // a polygon, an envelope, or a collection of them
    virtual HRESULT Clear() = 0;
    virtual HRESULT get_ClipType(int32_t* type) = 0;
    virtual HRESULT put_ClipType(int32_t type) = 0;  // 1 keeps what lies inside, 2 what lies outside
};
struct IClipFilter2 : IClipFilter {
    using Base = IClipFilter;
    static constexpr Guid iid{"37BE075C-FAEA-43EE-9314-16140D101F8D"};
};

struct IGammaFilter : IUnknown {
    static constexpr Guid iid{"6EBD4BD9-82B1-419E-8FA1-3A7C82ECE977"};
    virtual HRESULT SetGamma(double minimum, double maximum, double gamma) = 0;  // for rasters of one band
    virtual HRESULT SetGammaByBand(IDoubleArray* minimums, IDoubleArray* maximums, IDoubleArray* gammas) = 0;
    virtual HRESULT get_ApplyGamma(VARIANT_BOOL* apply) = 0;
    virtual HRESULT put_ApplyGamma(VARIANT_BOOL apply) = 0;  // false: a linear stretch
    virtual HRESULT GetOutputRange(double* minimum, double* maximum) = 0;
    virtual HRESULT SetOutputRange(double minimum, double maximum) = 0;
};
struct IGammaFilter2 : IGammaFilter {
    using Base = IGammaFilter;
    static constexpr Guid iid{"57C39A69-5AB6-40E5-8BAB-1419083DA381"};
    virtual HRESULT get_BandCount(int32_t* count) = 0;
};

namespace classes {
// Answers IFocalMeanFilter, IPixelFilter.
inline constexpr Guid FocalMeanFilter{"5156EEA7-EC14-44AF-B36E-6D1957218AE7"};
// Answers IFocalStatisticsFilter2, IPixelFilter.
inline constexpr Guid FocalStatisticsFilter{"AA224ECD-AEC2-4872-8CD2-135AFC7F5E1C"};
// Answers IBackgroundFilter, IPixelFilter.
inline constexpr Guid BackgroundFilter{"9CD915D3-B580-4EC3-BBAF-360FAC60F6C3"};
// Answers IClipFilter2, IPixelFilter, IPixelFilter2.
inline constexpr Guid ClipFilter{"DE8E0D02-0974-47D3-8A80-38ECB0069BE5"};
// Answers IGammaFilter2, IPixelFilter, IMultibandFilter.
inline constexpr Guid GammaFilter{"13158699-C010-45E2-91A8-86F52B785EAD"};
}  // namespace classes

}  // namespace vexa

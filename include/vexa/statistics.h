// Statistics, histograms and unique values of rasters, and the classes that compute them.
#pragma once

#include <vexa/containers.h>
#include <vexa/raster.h>

namespace vexa {

// Declares the COM interfaces through which a band's statistics, histogram and distinct values are
// computed, merged and stored, and the ids of the classes that answer them. Pixels or table rows
// go through a calculator (IRasterCalcStatsHistogram, IRasterCalcUniqueValues) into an accumulator
// (IStatsHistogram, IUniqueValues) that the caller passes in or gets back. An accumulator of
// statistics is closed with Finish, and converts to the objects that describe a band,
// IRasterStatistics and IRasterHistogram. Interfaces grow by derivation: a numbered successor puts
// its methods after those of its base, so callers of the base go on working.
struct ICursor;
// Only pointers to this type appear below, so a declaration is enough and the header that defines
// it need not be included.
struct IRasterBand;

// Statistics of one band, as stored with it. A new object is invalid: its maximum lies below its minimum.
struct IRasterStatistics : IUnknown {
    // Callers ask for the interface by this id and then call its methods by their place in the
    // virtual table, so the id and the order of the methods are one contract. Inserting, removing
    // or reordering a method would make callers that are already built call the wrong one.
    // Additions belong in a derived interface with an id of its own.
    static constexpr Guid iid{"7E7E6103-FA34-11D1-8D22-0000F8780535"};
    virtual HRESULT get_Minimum(double* minimum) = 0;
    virtual HRESULT put_Minimum(double minimum) = 0;
    virtual HRESULT get_Maximum(double* maximum) = 0;
    virtual HRESULT put_Maximum(double maximum) = 0;
    virtual HRESULT get_Mean(double* mean) = 0;
    virtual HRESULT put_Mean(double mean) = 0;
    virtual HRESULT get_StandardDeviation(double* deviation) = 0;
    virtual HRESULT put_StandardDeviation(double deviation) = 0;
    // Test the result with isnan: NaN compares unequal to everything, itself included, so a
    // comparison with == cannot detect the unknown state.
    virtual HRESULT get_Median(double* median) = 0;  // NaN while it is unknown; so is the mode
    virtual HRESULT get_Mode(double* mode) = 0;
    // VARIANT_TRUE is -1, not 1. Compare with VARIANT_FALSE, as a comparison with 1 or with the
    // C++ value true fails for a valid object.
    virtual HRESULT get_IsValid(VARIANT_BOOL* valid) = 0;
    virtual HRESULT put_IsValid(VARIANT_BOOL valid) = 0;
    // By the COM rules the caller owns the VARIANT that comes back and releases its contents with
    // VariantClear. The one given to put_IgnoredValues stays the caller's, too.
    virtual HRESULT get_IgnoredValues(VARIANT* values) = 0;
    virtual HRESULT put_IgnoredValues(VARIANT* values) = 0;
    virtual HRESULT get_SkipFactorX(int32_t* factor) = 0;
    virtual HRESULT put_SkipFactorX(int32_t factor) = 0;
    virtual HRESULT get_SkipFactorY(int32_t* factor) = 0;
    virtual HRESULT put_SkipFactorY(int32_t factor) = 0;
    // Statistics keep a reference to their band until another one is set, so a band must not keep them in turn.
    // S_FALSE: the band was set already.
    virtual HRESULT putref_Band(IRasterBand* band) = 0;
    // Needs the band given to putref_Band. As the band's new results are copied into this object,
    // values set earlier through the put_ methods don't outlast the call.
    virtual HRESULT Recalculate() = 0;  // has the band compute its statistics anew, and copies them
};
// The base has 20 methods after the three of IUnknown, in slots 3 to 22, so get_Covariances takes
// slot 23. One more method in the base would move it to 24 and break each interface derived from
// here.
struct IRasterStatistics2 : IRasterStatistics {
    using Base = IRasterStatistics;
    static constexpr Guid iid{"DC667A54-7969-4486-AA5A-F7EC40D4B707"};
    virtual HRESULT get_Covariances(VARIANT* covariances) = 0;
    virtual HRESULT put_Covariances(VARIANT* covariances) = 0;
};
// A caller's store of named properties, in which statistics are kept as text.
struct IBandPropertyStore : IUnknown {
    static constexpr Guid iid{"5B0F2A3E-6C1D-4F0B-9A77-2E8C41D3B95A"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT RemoveAll() = 0;
    // Implementers have to accept the three unnamed numbers, which are part of the signature. The
    // value arrives as a VARIANT but is read back through GetText, so a store must be able to
    // return as text whatever it was given here.
    virtual HRESULT SetProperty(BSTR name, VARIANT* value, int32_t, int32_t, int32_t) = 0;
    virtual HRESULT HasProperty(BSTR name, VARIANT_BOOL* has) = 0;
    virtual HRESULT RemoveProperty(BSTR name) = 0;
    // The text is a BSTR that passes to the caller, who frees it with SysFreeString.
    virtual HRESULT GetText(BSTR name, BSTR* text) = 0;
};
// The setters of the median and the mode are here although their getters are in IRasterStatistics:
// adding them there would have moved the slots of the methods that follow. Code that holds only
// the older interface must query for this one to set them.
struct IRasterStatistics3 : IRasterStatistics2 {
    using Base = IRasterStatistics2;
    static constexpr Guid iid{"DF4D6BE8-3D73-4BE6-9F7D-791DD658172C"};
    // How many pixels were counted. 0: unknown, as for statistics that GDAL has stored; the sum is then 0, too.
    virtual HRESULT get_Count(double* count) = 0;
    virtual HRESULT put_Count(double count) = 0;
    virtual HRESULT put_Median(double median) = 0;
    virtual HRESULT put_Mode(double mode) = 0;
    // A store comes with a band number, so the statistics have to be read back with the number
    // under which they were written.
    virtual HRESULT WriteBandProperties(int32_t band, IBandPropertyStore* store) = 0;
    virtual HRESULT ReadBandProperties(int32_t band, IBandPropertyStore* store) = 0;
    // There is no setter for the sum. A sum of 0 is ambiguous: it is a real result only if
    // get_Count gives more than 0, so check the count first.
    virtual HRESULT get_Sum(double* sum) = 0;
};

// State that objects save in a property set, beside their stored form.
struct IPersistProperties : IUnknown {
    static constexpr Guid iid{"8D5C1E52-0B7A-4C9E-8F36-71A4D20C6BE9"};
    virtual HRESULT Save(IPropertySet* properties) = 0;
    virtual HRESULT Load(IPropertySet* properties) = 0;
};

struct IBinFunction : IUnknown {
    static constexpr Guid iid{"07F78971-F990-11D2-80B0-00500462E955"};
    virtual HRESULT get_BinCount(int32_t* count) = 0;
    virtual HRESULT GetBinIndex(double value, int32_t* bin) = 0;
    // The upper limit comes before the lower one, unlike the minimum and maximum of GetRange. Both
    // are double*, so the compiler doesn't notice when they are swapped.
    virtual HRESULT GetBinRange(int32_t bin, double* upper, double* lower) = 0;
    // Holds a slot in the virtual table; implementers must define it, or their class stays
    // abstract and cannot be created.
    virtual HRESULT Reserved() = 0;
};
struct IRasterHistogram : IUnknown {
    static constexpr Guid iid{"7ACA3D0B-0629-11D2-8D24-0000F8780535"};
    virtual HRESULT get_Counts(VARIANT* counts) = 0;  // an array of doubles, or empty
    virtual HRESULT put_Counts(VARIANT* counts) = 0;
    // Has the same signature as IBinFunction::GetBinIndex. In a class that derives from both
    // interfaces, one override serves both, so the two cannot give different answers.
    virtual HRESULT GetBinIndex(double value, int32_t* bin) = 0;
    virtual HRESULT get_BinFunction(IBinFunction** function) = 0;
};
struct IRasterHistogramImpl : IUnknown {
    static constexpr Guid iid{"CE577CF3-8B91-423A-96AF-FC287475AECB"};
    // The arrays are bare pointers without a length; `count` is all that tells the callee how far
    // it may read. The caller must supply arrays that are long enough for it.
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

// Accumulates statistics and a histogram of one band, value by value, until Finish.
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
    // Choose the range before the first AddValue. Values are accumulated one by one, and a
    // histogram that has only counts cannot sort past values into other bins.
    virtual HRESULT SetHistogramRange(double minimum, double maximum) = 0;
    virtual HRESULT GetHistogramRange(double* minimum, double* maximum) = 0;
    virtual HRESULT get_Histogram(VARIANT* bins) = 0;
    virtual HRESULT put_Histogram(VARIANT* bins) = 0;
    // Four doubles in a row: minimum, maximum, mean, deviation. GetStatistics has the same order;
    // a swapped pair would compile without a warning.
    virtual HRESULT SetStatistics(double minimum, double maximum, double mean, double deviation) = 0;
    virtual HRESULT GetStatistics(double* minimum, double* maximum, double* mean, double* deviation) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_IsValid(VARIANT_BOOL* valid) = 0;
    virtual HRESULT get_HasHistogram(VARIANT_BOOL* has) = 0;
    // `count` stands for repeated values: AddValue(5, 3) counts as three pixels of value 5, which
    // saves calls when equal pixels are grouped first.
    virtual HRESULT AddValue(double value, int32_t count) = 0;
    // Ends the accumulation, so call it after the last value and before reading results.
    virtual HRESULT Finish() = 0;
    // A double, since pixel counts can exceed an int32_t: 50000 x 50000 pixels are 2,500,000,000,
    // and the limit is 2,147,483,647. A double holds whole numbers exactly up to 2^53.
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
    // Gives the caller a reference to release, as does ToRasterHistogram. Convert after Finish,
    // when the accumulation is complete.
    virtual HRESULT ToRasterStatistics(IRasterStatistics** statistics) = 0;
    virtual HRESULT ToRasterHistogram(IRasterHistogram** histogram) = 0;
    // Comes before SetCovariance, whose index refers to the entries that are set up here;
    // FinishCovariances comes last.
    virtual HRESULT SetCovarianceCount(int32_t bands) = 0;
    virtual HRESULT SetCovariance(int32_t index, double mode, double value, double a, double b) = 0;
    virtual HRESULT FinishCovariances() = 0;
    virtual HRESULT get_Covariances(VARIANT* covariances) = 0;
    virtual HRESULT put_Covariances(VARIANT* covariances) = 0;
};
struct IStatsHistogram4 : IStatsHistogram3 {
    using Base = IStatsHistogram3;
    static constexpr Guid iid{"620B3F79-6B77-4273-8825-CF2B029431EB"};
    // Each index has two means of its own beside the number of pairs and the covariance. Together
    // these four numbers let an incremental covariance continue, or be combined with another,
    // without a second look at the pixels.
    virtual HRESULT GetCovarianceState(int32_t index, double* pairs, double* covariance, double* meanA,
                                       double* meanB) = 0;
    virtual HRESULT SetCovarianceState(int32_t index, double pairs, double covariance, double meanA, double meanB) = 0;
};

// Declared ahead because ToUniqueValues below takes a pointer to it, while its definition follows
// further down.
struct IUniqueValues;

struct IStatsHistogramImpl : IUnknown {
    static constexpr Guid iid{"14BB900C-1020-47BF-92E1-D82AD311E222"};
    // Changes this object and takes `other` as input, so that parts of a raster can be accumulated
    // separately and then combined.
    virtual HRESULT Merge(IStatsHistogram* other) = 0;
    // The weight comes before the running mean and squares here, but after them in SetState and
    // GetState. All are doubles, so passing values on in the order of GetState compiles and mixes
    // them up.
    virtual HRESULT ResumeAccumulation(double minimum, double maximum, double weight, double runningMean,
                                       double runningSquares) = 0;
    virtual HRESULT ToUniqueValues(IUniqueValues** values) = 0;
    virtual HRESULT GetStatistic(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetState(double minimum, double maximum, double mean, double deviation, double runningMean,
                             double runningSquares, double runningWeight) = 0;
    // Returns its values in the order that SetState takes them, so one object's state can be
    // passed to another unchanged.
    virtual HRESULT GetState(double* minimum, double* maximum, double* mean, double* deviation, double* runningMean,
                             double* runningSquares, double* runningWeight) = 0;
    // Differs from IStatsHistogram::AddValue only in the type of the second argument. Where a
    // class shows both overloads, AddValue(5.0, 3) picks the one with a whole count and
    // AddValue(5.0, 3.0) this one. A fractional weight passed through the other interface would be
    // cut to a whole number.
    virtual HRESULT AddValue(double value, double weight) = 0;
};

// Ready-made target histograms for histogram matching.
struct IStockFrequencyDistributionHistogram : IUnknown {
    static constexpr Guid iid{"EA83381D-C3A8-4677-931E-62671AF63B19"};
    virtual HRESULT GetGaussianHistogram(int32_t bins, double mean, double deviation, IRasterHistogram** histogram) = 0;
    virtual HRESULT GetUniformHistogram(int32_t bins, IRasterHistogram** histogram) = 0;
};

// The operations that all typed collections begin with (collection.h).
template<class Element> struct IElements : IUnknown {
    virtual HRESULT get_Count(int32_t* count) = 0;
    // By the COM rules the element comes back with a reference added, which the caller releases.
    virtual HRESULT get_Element(int32_t index, Element** element) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT Add(Element* element) = 0;
    virtual HRESULT Insert(int32_t index, Element* element) = 0;
};
// IElements has no id, so a collection cannot be queried for it; each typed collection brings its
// own.
struct IRasterStatisticsArray : IElements<IRasterStatistics> {
    static constexpr Guid iid{"A5FC656A-1A54-4CFE-A663-FCAAD164E6AD"};
};
struct IRasterHistograms : IElements<IRasterHistogram> {
    static constexpr Guid iid{"5BC31BB5-F7C3-4CAD-9B8E-176CD7399D22"};
};
// Has the same methods as IRasterHistograms but another id. The classes RasterHistograms and
// RasterHistogramArray both answer this one, so query for it in code that should accept either.
struct IRasterHistogramArray : IElements<IRasterHistogram> {
    static constexpr Guid iid{"55AECCF5-B4D9-4E69-AF51-76327E50F3E2"};
};

// Answered by bands that have separate statistics for several keys.
struct IRasterBandKeyedStatistics : IUnknown {
    static constexpr Guid iid{"A7BC5D91-6767-4E04-BBC5-4AD3DAC02A59"};
    virtual HRESULT GetStatistics(IUnknown* key, IRasterStatistics** statistics) = 0;
    virtual HRESULT GetHistogram(IUnknown* key, IRasterHistogram** histogram) = 0;
};

// Computes statistics and histograms of rasters, with one IStatsHistogram for each band.
struct IRasterCalcStatsHistogram : IUnknown {
    static constexpr Guid iid{"04DDBB5F-DBA3-4ACC-8641-43E22E8DE599"};
    // The target is a plain IUnknown, so the compiler accepts an object of any kind; it has to be
    // one that answers IStatsHistogram.
    virtual HRESULT ComputeFromRaster(IRaster* raster, int32_t band, IUnknown* target) = 0;
    // The VARIANT is passed by value, but its contents still belong to the caller: an
    // implementation must not clear it, and has to copy what it wants to keep.
    virtual HRESULT FromBandStatistics(IUnknown* band, VARIANT ignored, IUnknown* target) = 0;
};
struct IRasterCalcStatsHistogram2 : IRasterCalcStatsHistogram {
    using Base = IRasterCalcStatsHistogram;
    static constexpr Guid iid{"5EA490EE-8638-4412-9DF6-1FDA5B9A8937"};
    // The caller fills the array with the accumulators beforehand, one for each band.
    // ComputeStatsHistograms, by contrast, hands back an array.
    virtual HRESULT ComputeAllFromRaster(IRaster* raster, IArray* targets) = 0;
    virtual HRESULT ComputeAllFromPixelBlock(IPixelBlock* block, IArray* targets) = 0;
};
struct IRasterCalcStatsHistogram3 : IRasterCalcStatsHistogram2 {
    using Base = IRasterCalcStatsHistogram2;
    static constexpr Guid iid{"16CE5BE0-F053-497C-A930-A68204949FEE"};
    virtual HRESULT FromBandStatisticsEx(IUnknown* band, VARIANT ignored, VARIANT_BOOL useOwn, IUnknown* target) = 0;
};
struct IRasterCalcStatsHistogramImpl : IUnknown {
    static constexpr Guid iid{"210283DE-338D-43CF-83DB-CE677A4FE699"};
    virtual HRESULT get_AccumulateOnly(VARIANT_BOOL* only) = 0;
    virtual HRESULT put_AccumulateOnly(VARIANT_BOOL only) = 0;
    // The source comes first and the target second. Both are IArray*, so swapped arguments compile
    // and the results end up in the wrong array.
    virtual HRESULT MergeStatsHistograms(IArray* source, IArray* target) = 0;
    // Adds a block's pixels to the IStatsHistogram of each band.
    virtual HRESULT ComputeFromPixelBlock(IPixelBlock* block, VARIANT_BOOL histogram, IArray* target) = 0;
    virtual HRESULT SetHistogramDefinition(int32_t bins, double width, double minimum, double maximum) = 0;
    virtual HRESULT GetHistogramDefinition(int32_t* bins, double* width, double* minimum, double* maximum) = 0;
    virtual HRESULT StatsHistogramFromBand(IUnknown* band, IUnknown* key, VARIANT* ignored, VARIANT_BOOL useOwn,
                                           IUnknown* target) = 0;
    // The answer is in `result`; the HRESULT tells only whether the test could be made. Check it
    // first, as a failed call gives no answer.
    virtual HRESULT IsAllNoData(IUnknown* raster, VARIANT_BOOL* result) = 0;
    virtual HRESULT IsAllValue(IUnknown* raster, VARIANT* value, VARIANT_BOOL* result) = 0;
    virtual HRESULT ComputeStatsHistograms(IUnknown* raster, VARIANT_BOOL histogram, IArray** result) = 0;
    virtual HRESULT ComputeFromPixelBlockEx(IPixelBlock* block, VARIANT_BOOL histogram, VARIANT_BOOL covariance,
                                            IArray* target) = 0;
    virtual HRESULT ComputeStatsHistogramsEx(IUnknown* raster, VARIANT_BOOL histogram, VARIANT_BOOL covariance,
                                             IArray** result) = 0;
};

// Distinct values with their counts, in the order in which they were added. Integers, floats and texts are kept
// apart even when they are equal.
struct IUniqueValues : IUnknown {
    // The kinds are separate: after adding the integer 1, the double 1.0 and the text "1" there
    // are three entries, and FindValue(1) finds only the first. Look up a value with the method of
    // the kind that added it.
    static constexpr Guid iid{"B2768AB2-E583-4CCF-831D-36237C2F520A"};
    virtual HRESULT FindValue(int32_t value, int32_t* position) = 0;
    virtual HRESULT AddValue(int32_t value, int32_t count, int32_t* position) = 0;
    virtual HRESULT RemoveValue(int32_t value) = 0;
    virtual HRESULT RemoveAll() = 0;
    // The type of the VARIANT tells which kind the entry is, so check it before reading a member.
    // Positions follow the order of adding, not the size of the values.
    virtual HRESULT get_UniqueValue(int32_t position, VARIANT* value) = 0;
    virtual HRESULT get_ValueCount(int32_t position, int32_t* count) = 0;
    virtual HRESULT get_UniqueCount(int32_t* count) = 0;
};
struct IUniqueValues2 : IUniqueValues {
    using Base = IUniqueValues;
    static constexpr Guid iid{"BCF576FB-5E01-4B39-B062-D5B167A2E3E5"};
    virtual HRESULT get_MinValue(int32_t* value) = 0;
    virtual HRESULT get_MaxValue(int32_t* value) = 0;
    virtual HRESULT GetValuesAndCounts(VARIANT* values, VARIANT* counts) = 0;
    // Prefer this to get_ValueCount for large rasters, where one value can occur more often than
    // an int32_t can express.
    virtual HRESULT get_ValueCountDouble(int32_t position, double* count) = 0;
};
struct IUniqueValues3 : IUniqueValues2 {
    using Base = IUniqueValues2;
    static constexpr Guid iid{"E6501222-839B-464F-A6D1-23FB1BE3BB1D"};
    virtual HRESULT GetValuesAndDoubleCounts(VARIANT* values, VARIANT* counts) = 0;
    virtual HRESULT AddValueEx(int32_t value, double count, int32_t* position) = 0;
    virtual HRESULT Merge(IUniqueValues* other) = 0;
};
struct IUniqueValues4 : IUniqueValues3 {
    using Base = IUniqueValues3;
    static constexpr Guid iid{"9E426E83-3395-4D69-8BBC-C7D7A330B1E2"};
    virtual HRESULT AddArrays(SAFEARRAY* values, SAFEARRAY* counts) = 0;
    virtual HRESULT ComputeStatistics(IRasterStatistics** statistics) = 0;
};
// Has no count and no access by position. To list the texts, query the same object for
// IUniqueValues.
struct IUniqueStringValues : IUnknown {
    static constexpr Guid iid{"B39479E3-EC24-49CE-B268-556375700B8A"};
    virtual HRESULT FindString(BSTR value, int32_t* position) = 0;
    virtual HRESULT AddString(BSTR value, int32_t count, int32_t* position) = 0;
    virtual HRESULT RemoveString(BSTR value) = 0;
};
struct IUniqueStringValues2 : IUniqueStringValues {
    using Base = IUniqueStringValues;
    static constexpr Guid iid{"066DD15A-3646-4C71-BEDF-3B3C9DCB1E4A"};
    virtual HRESULT AddStringEx(BSTR value, double count, int32_t* position) = 0;
};
// Offers no search: a position is obtained only from AddMultiString. The VARIANT arguments remain
// the caller's, although they are passed by value.
struct IUniqueMutliStringValues : IUnknown {
    static constexpr Guid iid{"F6A0372D-21FD-4167-AC40-270C7B2CFE56"};
    virtual HRESULT AddMultiString(VARIANT value, int32_t count, int32_t* position) = 0;
    virtual HRESULT RemoveMultiString(VARIANT value) = 0;
};
struct IUniqueDoubleValues : IUnknown {
    static constexpr Guid iid{"D8D8E1EF-D10F-45E9-804A-DD1994C9AFE3"};
    virtual HRESULT FindDouble(double value, int32_t* position) = 0;
    virtual HRESULT AddDouble(double value, int32_t count, int32_t* position) = 0;
    virtual HRESULT RemoveDouble(double value) = 0;
};
struct IUniqueDoubleValues2 : IUniqueDoubleValues {
    using Base = IUniqueDoubleValues;
    static constexpr Guid iid{"E07D1C59-C0DA-4A19-BDFA-C555CA4E0971"};
    virtual HRESULT AddDoubleEx(double value, double count, int32_t* position) = 0;
};
struct IUniqueDoubleValues3 : IUniqueDoubleValues2 {
    using Base = IUniqueDoubleValues2;
    static constexpr Guid iid{"A08BE984-58F0-4B5F-A9E7-C8C6CE8EF8D7"};
    // Separate from get_MinValue, which returns an int32_t and so could not express a fractional
    // minimum such as 0.5.
    virtual HRESULT get_MinDouble(double* value) = 0;
    virtual HRESULT get_MaxDouble(double* value) = 0;
};

struct IRasterCalcUniqueValues : IUnknown {
    static constexpr Guid iid{"B065F7F9-C202-466C-B111-F6A89C55AB29"};
    virtual HRESULT AddFromTable(ICursor* cursor, int32_t valueField, int32_t countField, IUniqueValues* values) = 0;
    // Adds to the object that the caller passes, so several rasters or bands can be gathered in
    // one set by repeated calls. Call RemoveAll on it first for a fresh start.
    virtual HRESULT AddFromRaster(IRaster* raster, int32_t band, IUniqueValues* values) = 0;
};
struct IRasterCalcUniqueValues2 : IRasterCalcUniqueValues {
    using Base = IRasterCalcUniqueValues;
    static constexpr Guid iid{"7C39B731-A6A8-4843-A734-FF607331E57A"};
    virtual HRESULT AddFromRasterEx(IRaster* raster, int32_t band, double interval, IUniqueValues* values) = 0;
    virtual HRESULT get_MaxUniqueValueCount(int32_t* count) = 0;
    // A setting of the calculator rather than an argument, so set it before the Add call that it
    // should affect; the same goes for the block size.
    virtual HRESULT put_MaxUniqueValueCount(int32_t count) = 0;
    virtual HRESULT putref_BlockSize(IPnt* size) = 0;
    virtual HRESULT get_BlockSize(IPnt** size) = 0;
};
struct IRasterCalcUniqueValues3 : IRasterCalcUniqueValues2 {
    using Base = IRasterCalcUniqueValues2;
    static constexpr Guid iid{"4F1DB6A1-E923-46D0-897A-F858A7253D05"};
    // Unlike the raster methods it has no band argument, so the caller cannot select a band of the
    // block here.
    virtual HRESULT AddFromPixelBlock(IPixelBlock* block, double interval, IUniqueValues* values) = 0;
};

namespace classes {
// Answers IRasterCalcStatsHistogram3, IRasterCalcStatsHistogramImpl.
inline constexpr Guid RasterCalcStatsHistogram{"B6195CBE-DFC1-4797-A4E2-E9DDD408D323"};
// Answers IRasterCalcUniqueValues3.
inline constexpr Guid RasterCalcUniqueValues{"E218975B-E6A0-4EEC-9716-06C10ED2359F"};
// Answers IStatsHistogram4, IStatsHistogramImpl, ICIMPersistStream.
inline constexpr Guid StatsHistogram{"BA3027C1-49CA-4788-8B5A-3A6B387DE78C"};
// Answers IUniqueValues4, IUniqueStringValues2, IUniqueMutliStringValues, IUniqueDoubleValues3.
inline constexpr Guid UniqueValues{"9C81F1C7-792B-467E-AC80-069E4FDF4DEF"};
// Answers IRasterStatistics3, IPersistProperties.
inline constexpr Guid RasterStatistics{"8446EB83-3251-4F20-8B79-1D5421E39D4A"};
// Answers IRasterStatisticsArray, IXMLObjectArrayImpl, IJSONArraySerialize.
inline constexpr Guid RasterStatisticsArray{"2F5E98E2-87B5-4BDC-AA0B-A38E21B70372"};
// Answers IBinFunction, IRasterHistogram, IRasterHistogramImpl.
inline constexpr Guid RasterHistogram{"B01293EA-88D0-4E7D-AF82-A0B10BAC9B33"};
// Answers IRasterHistograms, IRasterHistogramArray, IXMLObjectArrayImpl, IJSONArraySerialize.
inline constexpr Guid RasterHistograms{"22185FBC-8AAE-43DF-BF15-9A0BD60AB0C4"};
// Answers IRasterHistogramArray, IXMLObjectArrayImpl, IJSONArraySerialize.
inline constexpr Guid RasterHistogramArray{"C6173BE6-8C5D-4C9C-97AE-72F337BB3CE4"};
// Answers IStockFrequencyDistributionHistogram.
inline constexpr Guid StockFrequencyDistributionHistogram{"766C96DD-1896-442B-85FD-52591C7F28A6"};
}  // namespace classes

}  // namespace vexa

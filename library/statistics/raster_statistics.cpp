// RasterStatistics: the statistics of one band as an object that hosts fill, store and read. It doesn't compute
// anything itself, but can have its band recompute them.
#include <vexa/raster_dataset.h>
#include <vexa/statistics.h>

#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "statistics/band_histogram.h"
#include "statistics/raster_histogram.h"
#include "statistics/scan_statistics.h"

#include <bit>
#include <charconv>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

std::string formatted(double value, std::chars_format format, int digits) {
    // The largest double has 309 digits before the point, so sign, point and six decimals still
    // fit. to_chars writes no terminating zero, therefore the string is built from the start and
    // the returned end. It also ignores the locale, which keeps the decimal point a dot.
    char text[400];  // room for the largest double with six decimals
    return {text, std::to_chars(text, text + sizeof text, value, format, digits).ptr};
}

std::string joined(const std::vector<double>& values, auto&& text) {
    // A comma is added once `all` has some text, so `text` must not return an empty string for the
    // first value, or its place in the list would be lost.
    std::string all;
    for (const double value : values) all += (all.empty() ? "" : ",") + text(value);
    return all;
}
// An empty piece counts as 0, so positions are kept: "1,,3" gives 1, 0, 3. Because the loop also
// runs when `start` equals the size, "1," gives 1, 0 and an empty text gives a single 0. Callers
// that want no numbers for an empty text must test for it first.
std::vector<double> numbersInText(std::string_view text) {
    std::vector<double> values;
    for (size_t start = 0; start <= text.size();) {
        // After the last comma, find returns npos. Limiting it to the size makes `start` end up
        // one past the size, which stops the loop. Without the limit, npos + 1 would wrap around
        // to 0 and the text would be read again without end.
        const size_t end = std::min(text.find(',', start), text.size());
        const std::string_view piece = text.substr(start, end - start);
        values.push_back(piece.empty() ? 0 : parseNumber(piece));
        start = end + 1;
    }
    return values;
}

// Numbers that callers give as an array or as a single value. Streams store them in the same form, XML as an array, and
// JSON as a text with commas or as the single number.
struct Numbers {
    // Kept in the form the caller gave, so that get methods return a single number as such.
    // Anything that is neither an array nor a number yields an empty list.
    Variant value;
    std::vector<double> list() const {
        return value.isArray() || value.isNumber() ? value.list<double>() : std::vector<double>();
    }
};
void storeValue(StreamWriter& out, const Numbers& numbers) { out.variant(numbers.value); }
void loadValue(StreamReader& in, Numbers& numbers) { numbers.value = in.variant(); }

void storeText(XmlElement& element, const char* name, const Numbers& numbers) {
    // A single number becomes a list of one here, so after a round trip through XML it comes back
    // as an array. An empty list writes nothing, and loading then leaves the member as it was.
    const std::vector<double> list = numbers.list();
    if (!list.empty()) element.set(name, std::span(list));
}
bool loadText(const XmlElement& element, const char* name, Numbers& numbers) {
    std::vector<double> list;
    if (!element.get(name, list) || list.empty()) return false;
    numbers.value = list;
    return true;
}
void storeText(JsonElement& element, const char* name, const Numbers& numbers) {
    if (numbers.value.isNumber()) return element.set(name, numbers.value.as<double>());
    const std::vector<double> list = numbers.list();
    if (list.empty()) return;
    element.set(name, joined(list, [](double value) {
                    // 1.5 becomes "1.500000", which parses back to the same value and is kept.
                    // 2e-7 becomes "0.000000", which doesn't, so numberText writes it.
                    const std::string usual = formatted(value, std::chars_format::fixed, 6);
                    // With six decimals, small covariances would become 0.
                    return parseNumber(usual) == value ? usual : numberText(value);
                }));
}
bool loadText(const JsonElement& element, const char* name, Numbers& numbers) {
    // A single JSON number is fetched as a text too and ends up as a list of one. A piece that
    // isn't a number makes parseNumber fail, and the error goes up to the caller.
    std::string text;
    if (!element.get(name, text)) return false;
    numbers.value = numbersInText(text);
    return true;
}

// The coarsest pyramid level whose cells aren't larger than the skip factors.
int32_t pyramidLevel(int32_t skipX, int32_t skipY) {
    // The bit width less one is the base-2 logarithm rounded down: factors 9 and 8 give the
    // minimum 8, bit width 4 and level 3, while 7 gives level 2. Raising the minimum to 1 gives
    // level 0 for factors of 0 or less, which would turn into huge numbers as unsigned values.
    return std::bit_width(static_cast<uint32_t>(std::max(1, std::min(skipX, skipY)))) - 1;
}

class RasterStatistics final
    : public Object<RasterStatistics, IRasterStatistics3, StreamForm<RasterStatistics>, VersionForm<RasterStatistics>,
                    XmlForm<RasterStatistics>, JsonForm<RasterStatistics>, IPersistProperties> {
public:
    static constexpr Guid clsid = classes::RasterStatistics;
    static constexpr auto className = "RasterStatistics";
    static constexpr Versions versions{-1, -1, -1, -1, 1, 2};

    struct State {
        static constexpr double unknownValue = std::numeric_limits<double>::quiet_NaN();
        // The maximum starts below the minimum, so afterStateChange takes an unfilled state as
        // invalid. NaN marks a median or mode that isn't known.
        double minimum = 0, maximum = -1, mean = 0, deviation = -1, median = unknownValue, mode = unknownValue;
        int32_t skipX = 1, skipY = 1;
        Numbers ignoredValues, covariances;
        double count = 0;

        // One list of fields serves reading and writing in the stream, XML and JSON forms. Keep
        // the order of the calls: a stream has its fields at fixed places, and the check of the
        // sum needs the mean and the count first.
        void fields(auto& a) {
            a("Min", minimum);
            a("Max", maximum);
            a("Mean", mean);
            a("StandardDeviation", deviation);
            // An unknown median or mode is left out of written texts, since NaN is the one value
            // that differs from itself. Streams need the field at its place, and reading has to
            // ask for it in any case.
            const bool all = a.stream || a.reading;
            if (all || median == median) a("Median", median);
            if (all || mode == mode) a("Mode", mode);
            a("SkipX", skipX);
            a("SkipY", skipY);
            a("Ignores", ignoredValues);
            a("Covariances", covariances, {.since = 2});
            if (a.json) {
                a("Count", count);
                const double expectedSum = count * mean;
                // The sum is written but not kept on reading, only compared. It starts at the
                // expected value, so a text without a sum passes. With count 10 and mean 2, 20 is
                // expected and the tolerance is 5e-7 * 11 + 1e-9 * 20, about 5.5e-6, so 21 is
                // refused.
                double sum = expectedSum;
                a("Sum", sum);
                // Other programs write six decimals of both the sum and the mean, and the count multiplies the error of
                // the mean.
                const double rounding = 5e-7 * (count + 1) + 1e-9 * std::abs(expectedSum);
                // The first comparison lets equal infinities pass, whose difference would be NaN.
                // Two NaN are accepted by the second condition. If just one side is NaN, so is the
                // difference, and the negated comparison refuses it; writing it as a plain `>`
                // would let it through.
                if (sum != expectedSum && (sum == sum || expectedSum == expectedSum) &&
                    !(std::abs(sum - expectedSum) <= rounding))
                    fail(E_INVALIDARG, "The sum of the statistics doesn't go with their count and mean.");
            }
        }
    };
    State state;
    // The forms don't store validity, so it is derived from the range. Equal minimum and maximum
    // are valid, as for a band with one value. A NaN on either side makes the comparison false and
    // the statistics invalid.
    void afterStateChange() { put_IsValid(state.maximum >= state.minimum ? VARIANT_TRUE : VARIANT_FALSE); }

    // The put methods for the values leave the validity alone. Whoever fills the object calls
    // put_IsValid when the values are complete.
    HRESULT get_Minimum(double* minimum) override { return give(minimum, state.minimum); }
    HRESULT put_Minimum(double minimum) override { return put(state.minimum, minimum); }
    HRESULT get_Maximum(double* maximum) override { return give(maximum, state.maximum); }
    HRESULT put_Maximum(double maximum) override { return put(state.maximum, maximum); }
    HRESULT get_Mean(double* mean) override { return give(mean, state.mean); }
    HRESULT put_Mean(double mean) override { return put(state.mean, mean); }
    HRESULT get_StandardDeviation(double* deviation) override { return give(deviation, state.deviation); }
    HRESULT put_StandardDeviation(double deviation) override { return put(state.deviation, deviation); }
    HRESULT get_Median(double* median) override { return give(median, state.median); }
    HRESULT put_Median(double median) override { return put(state.median, median); }
    HRESULT get_Mode(double* mode) override { return give(mode, state.mode); }
    HRESULT put_Mode(double mode) override { return put(state.mode, mode); }
    HRESULT get_Count(double* count) override { return give(count, state.count); }
    HRESULT put_Count(double count) override { return count < 0 ? E_INVALIDARG : put(state.count, count); }
    HRESULT get_Sum(double* sum) override { return give(sum, state.count * state.mean); }
    HRESULT get_IsValid(VARIANT_BOOL* valid) override { return give(valid, isValid_); }
    HRESULT put_IsValid(VARIANT_BOOL valid) override { return put(isValid_, valid); }

    // Changing these settings invalidates statistics that were computed with other ones.
    HRESULT get_IgnoredValues(VARIANT* values) override { return give(values, state.ignoredValues.value); }
    // New ignored values invalidate the statistics even if they equal the old ones, while a skip
    // factor has to differ, as putSkip checks. Covariances are a result and not a setting, so
    // put_Covariances passes the current validity through.
    HRESULT put_IgnoredValues(VARIANT* values) override { return copyFrom(values, state.ignoredValues, VARIANT_FALSE); }
    HRESULT get_SkipFactorX(int32_t* factor) override { return give(factor, state.skipX); }
    HRESULT put_SkipFactorX(int32_t factor) override { return putSkip(state.skipX, factor); }
    HRESULT get_SkipFactorY(int32_t* factor) override { return give(factor, state.skipY); }
    HRESULT put_SkipFactorY(int32_t factor) override { return putSkip(state.skipY, factor); }
    HRESULT get_Covariances(VARIANT* covariances) override { return give(covariances, state.covariances.value); }
    HRESULT put_Covariances(VARIANT* covariances) override {
        return copyFrom(covariances, state.covariances, isValid_);
    }

    // S_FALSE says that this band was bound already. Passing null unbinds the statistics, and
    // Recalculate then fails.
    HRESULT putref_Band(IRasterBand* band) override {
        if (band_.get() == band) return S_FALSE;
        band_ = Ref(band);
        return S_OK;
    }

    HRESULT Recalculate() override {
        return guarded([&] {
            const Ref<IRasterBand> band = band_;  // keeps the band alive, because it may unbind itself during the call
            if (!band) fail(E_FAIL, "The statistics belong to no band, so they can't be computed.");
            const auto edit = band.query<IRasterBandEdit>();
            if (!edit) fail(E_UNEXPECTED, "This band doesn't compute statistics.");
            // Cleared before any work, so that an error on the way leaves the statistics marked
            // invalid although old values are still in `state`.
            isValid_ = VARIANT_FALSE;
            const bool ofAll = state.skipX <= 1 && state.skipY <= 1 && state.ignoredValues.list().empty();
            // A sample or ignored values need the pixels themselves. A band that doesn't offer
            // them computes on a pyramid level instead, chosen from the skip factors.
            if (!ofAll && band.query<IRawPixels>()) return computeFrom(*band.get(), *edit.get());
            check(edit->ComputeStatistics(pyramidLevel(state.skipX, state.skipY)));
            Ref<IRasterStatistics> fresh;
            check(band->get_Statistics(fresh.out()));
            if (!fresh) fail(E_FAIL, "The band has no statistics although it computed them.");
            // The band may hand back this very object, which then needs no copy. Otherwise the
            // whole state is replaced, including the skip factors and ignored values that were set
            // here.
            if (!sameObject(fresh.get(), static_cast<IRasterStatistics3*>(this))) state = stateOf(*fresh.get());
            isValid_ = VARIANT_TRUE;
        });
    }

    // Keys combine band and name, because other programs use the same text format.
    HRESULT WriteBandProperties(int32_t band, IBandPropertyStore* store) override {
        if (!store) return E_POINTER;
        return guarded([&] {
            const auto write = [&](const char* name, const std::string& text) {
                Variant value(text);
                // `plain` borrows the string that `value` owns, so it isn't cleared and mustn't
                // outlive `value`.
                VARIANT plain = value.get();
                check(store->SetProperty(Bstr(key(band, name)), &plain, 0, 0, 0));
            };
            // 16 significant digits write 1/3 as 0.3333333333333333. Some doubles need 17, so a
            // value may come back with a different last bit.
            const auto number = [](double value) { return formatted(value, std::chars_format::general, 16); };
            write("skipFactorX", numberText(state.skipX));
            write("skipFactorY", numberText(state.skipY));
            write("min", number(state.minimum));
            write("max", number(state.maximum));
            write("mean", number(state.mean));
            write("stddev", number(state.deviation));
            // Other forms, such as a single number, are not written.
            if (state.covariances.value.type() == (VT_ARRAY | VT_R8))
                write("covariances", joined(state.covariances.list(), [&](double value) {
                          // The lowest float is written as -1. The comparison is exact because a
                          // double holds any float unchanged. Reading doesn't turn the -1 back.
                          return number(value == std::numeric_limits<float>::lowest() ? -1 : value);
                      }));
        });
    }
    HRESULT ReadBandProperties(int32_t band, IBandPropertyStore* store) override {
        if (!store) return E_POINTER;
        return guarded([&] {
            const auto read = [&](const char* name) {
                Bstr text;
                store->GetText(Bstr(key(band, name)), text.out());  // some stores return an error for missing keys
                return text.str();
            };
            const auto number = [&](const char* name) {
                const std::string text = read(name);
                // A missing number reads as -1, even for the minimum. For a skip factor that does
                // no harm, because Recalculate treats factors below 1 like 1.
                return text.empty() ? -1 : parseNumber(text);
            };
            const auto whole = [&](const char* name) { return Variant(number(name)).as<int32_t>(); };
            // Works on a copy, so a text that can't be parsed leaves the old state whole. Median,
            // mode, count and ignored values have no keys and keep their values, as do the
            // covariances if their key is missing.
            State newState = state;
            newState.skipX = whole("skipFactorX");
            newState.skipY = whole("skipFactorY");
            newState.minimum = number("min");
            newState.maximum = number("max");
            newState.mean = number("mean");
            newState.deviation = number("stddev");
            if (const std::string text = read("covariances"); !text.empty())
                newState.covariances.value = numbersInText(text);
            state = std::move(newState);
        });
    }

    // Streams have no field for the sample count, so it is stored as a property.
    HRESULT Save(IPropertySet* properties) override {
        if (!properties) return E_INVALIDARG;
        return guarded([&] { setProperty(properties, countProperty, state.count); });
    }
    HRESULT Load(IPropertySet* properties) override {
        return guarded([&] {
            const Variant count = property(properties, countProperty);
            // Without a number under this name the count stays as it was. The property is then
            // removed from sets that support it, so that it doesn't stay among the properties of
            // the host.
            if (count.isNumber()) state.count = count.as<double>();
            if (const auto set = queryAs<IPropertySet2>(properties)) set->RemoveProperty(Bstr(countProperty));
        });
    }
    using StreamForm<RasterStatistics>::Load;
    using StreamForm<RasterStatistics>::Save;

private:
    // Stored property sets contain this exact spelling. With another one, their counts would no
    // longer be found.
    static constexpr auto countProperty = "RasterStatics.Count";

    static std::string key(int32_t band, const char* name) { return "Band[" + std::to_string(band) + "]/" + name; }
    template<class T> static HRESULT put(T& place, T value) {
        place = value;
        return S_OK;
    }
    HRESULT putSkip(int32_t& place, int32_t factor) {
        // Must compare before `put` overwrites the old factor.
        if (factor != place) isValid_ = VARIANT_FALSE;
        return put(place, factor);
    }
    HRESULT copyFrom(const VARIANT* values, Numbers& numbers, VARIANT_BOOL valid) {
        if (!values) return E_POINTER;
        return guarded([&] {
            // The object takes its own copy, and the caller still has to clear its VARIANT. If
            // copying fails, numbers and validity both stay as they were.
            numbers.value = Variant(*values);
            isValid_ = valid;
        });
    }
    // A band can only compute statistics of all its pixels. Statistics of a sample are computed here and given to the
    // band to store.
    void computeFrom(IRasterBand& band, IRasterBandEdit& edit) {
        const BandStatistics statistics = scanStatistics(pixelsOf(&band), {.stepX = std::max(state.skipX, 1),
                                                                           .stepY = std::max(state.skipY, 1),
                                                                           .ignoredValues = state.ignoredValues.list()})
                                              .at(0);
        // Checked before anything is assigned, so a band without valid pixels doesn't overwrite
        // the earlier values.
        if (!statistics.isValid()) fail(E_FAIL, "The band has no valid pixels.");
        state.minimum = statistics.running.minimum;
        state.maximum = statistics.running.maximum;
        state.mean = statistics.mean;
        state.deviation = statistics.deviation;
        state.count = statistics.sampleCount;
        // The scan may have no exact median or majority to give. They are then marked unknown, so
        // that no value of an earlier run remains.
        state.median = statistics.exactMedian().value_or(State::unknownValue);
        state.mode = statistics.exactMajority().value_or(State::unknownValue);
        state.covariances = {};
        // The band gets this object itself, so its values and validity must be complete before
        // AlterStatistics is called.
        isValid_ = VARIANT_TRUE;
        check(edit.AlterStatistics(this));
        // The band may have a histogram of other pixels.
        check(edit.AlterHistogram(newHistogram(histogramOf(statistics)).get()));
    }
    static State stateOf(IRasterStatistics& other) {
        State state;
        check(other.get_Minimum(&state.minimum));
        check(other.get_Maximum(&state.maximum));
        check(other.get_Mean(&state.mean));
        check(other.get_StandardDeviation(&state.deviation));
        check(other.get_Median(&state.median));
        check(other.get_Mode(&state.mode));
        check(other.get_SkipFactorX(&state.skipX));
        check(other.get_SkipFactorY(&state.skipY));
        check(other.get_IgnoredValues(state.ignoredValues.value.out()));
        // An object that has just the older interfaces leaves the covariances empty and the count
        // at 0, which makes its sum 0 as well.
        if (const auto second = queryAs<IRasterStatistics2>(&other))
            check(second->get_Covariances(state.covariances.value.out()));
        if (const auto third = queryAs<IRasterStatistics3>(&other)) check(third->get_Count(&state.count));
        return state;
    }

    VARIANT_BOOL isValid_ = VARIANT_FALSE;
    Ref<IRasterBand> band_;
};
REGISTER_CLASS(RasterStatistics);

}  // namespace
}  // namespace vexa

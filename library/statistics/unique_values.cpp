/*
 * Keeps a set of distinct values with a count for each and serves it through COM interfaces for
 * integers, doubles, strings and lists of strings. The methods for each kind wrap their argument
 * as a Variant, whose type keeps the integer 5 apart from the double 5, and share private helpers
 * that work on the one ValueCounts in State. Positions are indexes into its entries, so they shift
 * when an earlier value is removed. Counts are doubles inside and are cut to 32-bit integers where
 * an interface or the stored form asks for that.
 */
#include "statistics/unique_values.h"

#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/core/persisted.h"
#include "platform/raster_core/convert.h"
#include "statistics/band_statistics.h"

#include <cmath>

namespace vexa {
namespace {

constexpr VARTYPE textArray = VT_ARRAY | VT_BSTR;

// One value in stored form. The count is an integer here, so fractions are lost by storing: a
// count of 0.75 comes back as 0.
struct StoredCount {
    Variant value;
    int32_t count = 0;
    void fields(auto& a) {
        a("Value", value);
        a("Count", count);
    }
};

class UniqueValues final
    : public Object<UniqueValues, IUniqueValues4, IUniqueStringValues2, IUniqueMutliStringValues, IUniqueDoubleValues3,
                    StreamForm<UniqueValues>, VersionForm<UniqueValues>, XmlForm<UniqueValues>> {
public:
    static constexpr Guid clsid = classes::UniqueValues;
    static constexpr auto className = "UniqueValues";
    static constexpr Versions versions{-1, 1};
    using VersionWord = int32_t;

    struct State {
        ValueCounts counts;

        // Loaded values are added to the present ones.
        void fields(auto& a) {
            // When writing, this is filled from the entries first. When reading, it stays empty
            // until the calls below fill it.
            std::vector<StoredCount> storedCounts;
            if (!a.reading)
                for (const auto& [value, count] : counts.entries())
                    storedCounts.push_back({value, integerCount(count)});
            if (a.text) textFields(a, storedCounts);
            else a("Values", storedCounts);
            // Equal values add up: if the set has 5 with count 1 and the stream has 5 with count
            // 5, the result is 5 with count 6.
            if (a.reading)
                for (const auto& [value, count] : storedCounts) counts.add(value, count);
        }

    private:
        // Texts store all values first, and then all counts.
        static void textFields(auto& a, std::vector<StoredCount>& storedCounts) {
            // Reading overwrites this with the stored number, which then has to agree with the
            // lengths of both lists.
            auto size = static_cast<int32_t>(storedCounts.size());
            std::vector<Variant> values;
            std::vector<int32_t> numbers;
            for (const auto& [value, count] : storedCounts) {
                values.push_back(value);
                numbers.push_back(count);
            }
            a("UniqueValuesSize", size);
            a("Values", values);
            a("Counts", numbers);
            if (!a.reading) return;
            // The lists are paired by index, so with unequal lengths the loop below could read
            // past the end of one. A negative size becomes huge in the cast and fails here as
            // well.
            if (values.size() != numbers.size() || values.size() != static_cast<size_t>(size))
                fail(E_FAIL, "The stored values have other counts.");
            for (size_t i = 0; i < values.size(); ++i) storedCounts.push_back({values[i], numbers[i]});
        }
    };
    State state;
    // The present state goes in as the starting point and the result takes its place. If loading
    // throws, the assignment doesn't happen.
    HRESULT Load(IStream* stream) override {
        return guarded([&] { state = PersistedState<UniqueValues>::load(stream, state); });
    }

    // The type of the argument decides which entry is meant: FindValue(5) doesn't find a 5 that
    // came from AddDouble.
    HRESULT FindValue(int32_t value, int32_t* position) override { return find(value, position); }
    HRESULT AddValue(int32_t value, int32_t count, int32_t* position) override { return add(value, count, position); }
    HRESULT AddValueEx(int32_t value, double count, int32_t* position) override { return add(value, count, position); }
    HRESULT RemoveValue(int32_t value) override { return remove(value); }
    HRESULT RemoveAll() override {
        return guarded([&] { state.counts.clear(); });
    }

    HRESULT FindDouble(double value, int32_t* position) override { return find(value, position); }
    HRESULT AddDouble(double value, int32_t count, int32_t* position) override { return add(value, count, position); }
    HRESULT AddDoubleEx(double value, double count, int32_t* position) override { return add(value, count, position); }
    HRESULT RemoveDouble(double value) override { return remove(value); }

    HRESULT FindString(BSTR value, int32_t* position) override { return find(bstrToUtf8(value), position); }
    HRESULT AddString(BSTR value, int32_t count, int32_t* position) override {
        return AddStringEx(value, count, position);
    }
    HRESULT AddStringEx(BSTR value, double count, int32_t* position) override {
        return add(bstrToUtf8(value), count, position);
    }
    HRESULT RemoveString(BSTR value) override { return remove(bstrToUtf8(value)); }

    HRESULT AddMultiString(VARIANT value, int32_t count, int32_t* position) override {
        // The type has to match exactly, so an array passed by reference is rejected like any
        // other type.
        return value.vt == textArray && value.array ? add(Variant(value), count, position) : E_FAIL;
    }
    // The other Remove methods return S_OK even if the value is absent. This one reports an absent
    // list as E_FAIL, so it can't use `remove`.
    HRESULT RemoveMultiString(VARIANT value) override {
        if (value.vt != textArray || !value.array) return E_FAIL;
        return guarded([&] { return state.counts.remove(Variant(value)) ? S_OK : E_FAIL; });
    }

    HRESULT get_UniqueValue(int32_t position, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        // `value` is already empty at this point, so after a bad position the caller finds an
        // empty VARIANT and not what it held before.
        return at(position, [&](const Entry& entry) { return give(value, entry.value); });
    }
    HRESULT get_ValueCount(int32_t position, int32_t* count) override {
        return at(position, [&](const Entry& entry) { return give(count, integerCount(entry.count)); });
    }
    HRESULT get_ValueCountDouble(int32_t position, double* count) override {
        return at(position, [&](const Entry& entry) { return give(count, entry.count); });
    }
    HRESULT get_UniqueCount(int32_t* count) override { return give(count, state.counts.size()); }

    // The last argument is the answer for an extreme that no int32_t can express. It errs
    // outwards, so the range still covers the values: 2.5 and 3e9 become INT32_MIN and INT32_MAX.
    HRESULT get_MinValue(int32_t* value) override { return giveWhole(value, state.counts.minimum(), INT32_MIN); }
    HRESULT get_MaxValue(int32_t* value) override { return giveWhole(value, state.counts.maximum(), INT32_MAX); }
    HRESULT get_MinDouble(double* value) override { return give(value, state.counts.minimum()); }
    HRESULT get_MaxDouble(double* value) override { return give(value, state.counts.maximum()); }

    HRESULT GetValuesAndCounts(VARIANT* values, VARIANT* counts) override { return giveAll<int32_t>(values, counts); }
    HRESULT GetValuesAndDoubleCounts(VARIANT* values, VARIANT* counts) override {
        return giveAll<double>(values, counts);
    }

    // Reads the other set through its interface, so it may be another implementation as long as it
    // has IUniqueValues2. Values added before a failure stay in this set.
    HRESULT Merge(IUniqueValues* other) override {
        if (!other) return E_INVALIDARG;
        return guarded([&] {
            const auto source = queryAs<IUniqueValues2>(other);
            if (!source) fail(E_NOINTERFACE);
            int32_t size = 0;
            // The size is read once, before the loop, because a set can be merged into itself.
            // Lists of strings are then appended as new entries, and with a size that is read anew
            // the loop would never reach the end.
            check(source->get_UniqueCount(&size));
            for (int32_t i = 0; i < size; ++i) {
                Variant value;
                double count = 0;
                check(source->get_UniqueValue(i, value.out()));
                check(source->get_ValueCountDouble(i, &count));
                check(add(value, count, nullptr));
            }
        });
    }
    HRESULT AddArrays(SAFEARRAY* values, SAFEARRAY* counts) override {
        // The element type is compared before the arrays are viewed as double and int32_t below.
        const auto fits = [](const SAFEARRAY* array, VARTYPE type) {
            return array && array->type == type && array->bounds[0].lower == 0;
        };
        if (!fits(values, VT_R8) || !fits(counts, VT_I4)) return E_INVALIDARG;
        return guarded([&] {
            const std::span<double> all = elementsOf<double>(values);
            const std::span<int32_t> times = elementsOf<int32_t>(counts);
            // This comes before the first `add`, so a mismatch leaves the set as it was.
            if (all.size() != times.size()) fail(E_FAIL, "There must be as many counts as values.");
            for (size_t i = 0; i < all.size(); ++i) check(add(all[i], times[i], nullptr));
        });
    }

    HRESULT ComputeStatistics(IRasterStatistics** statistics) override {
        return guarded(statistics, [&] {
            const auto rasterStatistics = create<IRasterStatistics>(classes::RasterStatistics);
            // The object is handed out while it is still marked invalid. If there turn out to be
            // no numbers to count, the caller gets S_FALSE together with an object that says so
            // itself.
            check(rasterStatistics->put_IsValid(VARIANT_FALSE));
            give(statistics, rasterStatistics);
            BandStatistics bandStatistics;
            for (const Entry& entry : state.counts.entries()) bandStatistics.add(entry.value.as<double>(), entry.count);
            // Mean, deviation and sample count are read after this call, the extremes from the
            // running part. The value 1 with count 3 and the value 3 with count 1 give the mean
            // 1.5 and the deviation 1, since 3 * 0.25 + 2.25 = 3 is divided by 4 - 1.
            bandStatistics.finish();
            if (!(bandStatistics.sampleCount > 0)) return S_FALSE;
            check(rasterStatistics->put_IsValid(VARIANT_TRUE));
            check(rasterStatistics->put_Maximum(bandStatistics.running.maximum));
            check(rasterStatistics->put_Minimum(bandStatistics.running.minimum));
            check(rasterStatistics->put_Mean(bandStatistics.mean));
            return check(rasterStatistics->put_StandardDeviation(bandStatistics.deviation));
        });
    }

private:
    using Entry = ValueCounts::Entry;

    // Drops the fraction and stays within the range: 0.75 becomes 0, and 4294967294 becomes
    // INT32_MAX.
    static int32_t integerCount(double count) { return pixelValue<int32_t, Rounding::cut>(count); }

    // `position` may be null, which Merge and AddArrays make use of.
    HRESULT add(const Variant& value, double count, int32_t* position) {
        return guarded([&] {
            try {
                const int32_t place = state.counts.add(value, count);
                if (position) *position = place;
            } catch (const std::bad_alloc&) {
                // Memory that runs out while adding is reported as a set that has grown too large,
                // which tells the caller more than a general failure.
                fail(E_TOO_MANY_VALUES, errorMessage(E_TOO_MANY_VALUES));
            }
        });
    }
    // For an absent value S_FALSE is the only sign; `position` keeps its old content.
    HRESULT find(const Variant& value, int32_t* position) {
        return guarded([&] {
            const int32_t found = state.counts.find(value);
            return found < 0 ? S_FALSE : give(position, found);
        });
    }
    // Ignores whether the value was there, so removing an absent one is S_OK.
    HRESULT remove(const Variant& value) {
        return guarded([&] { state.counts.remove(value); });
    }
    HRESULT at(int32_t position, auto&& use) {
        return guarded([&] {
            const std::vector<Entry>& all = state.counts.entries();
            // A negative position becomes large and is out of range, too.
            const auto index = static_cast<size_t>(position);
            return index < all.size() ? use(all[index]) : E_FAIL;
        });
    }
    // S_FALSE and `otherwise` for a value that isn't a 32-bit integer. For an empty set both extremes are INT32_MIN.
    HRESULT giveWhole(int32_t* out, double value, int32_t otherwise) {
        if (!out) return E_POINTER;
        // A minimum above the maximum means that there are no extremes yet. The number of entries
        // wouldn't tell the same, because the extremes still include removed values.
        const bool none = state.counts.minimum() > state.counts.maximum();
        // The range has to be checked before the cast, which is undefined for a double that
        // doesn't fit. NaN already fails the first comparison.
        const bool whole = value == std::floor(value) && value >= INT32_MIN && value <= INT32_MAX;
        *out = none ? INT32_MIN : whole ? static_cast<int32_t>(value) : otherwise;
        return none || whole ? S_OK : S_FALSE;
    }
    template<class Count> HRESULT giveAll(VARIANT* values, VARIANT* counts) {
        if (!values || !counts) return E_POINTER;
        return guarded([&] {
            std::vector<double> numbers;
            std::vector<Count> times;
            for (const Entry& entry : state.counts.entries()) {
                numbers.push_back(entry.value.as<double>());
                times.push_back(pixelValue<Count, Rounding::cut>(entry.count));
            }
            // Both arrays are built before either output is written. If the second one fails, the
            // caller's VARIANTs are untouched and the first array is freed. After `detach` the
            // caller owns them.
            Variant first(numbers), second(times);
            *values = first.detach();
            *counts = second.detach();
        });
    }
};
REGISTER_CLASS(UniqueValues);

}  // namespace

ValueCounts* valueCountsOf(IUnknown* object) {
    // `own` gives up its reference on return, so the caller's reference has to keep the object
    // alive. Changes made through the pointer are changes of the set itself.
    const Ref<UniqueValues> own = implementation<UniqueValues>(object);
    return own ? &own->state.counts : nullptr;
}

}  // namespace vexa

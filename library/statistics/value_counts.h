// Distinct values with their counts, in the order of their first occurrence: the values of a band, a table's column or
// a histogram. It is the data behind IUniqueValues.
//
// Integers, floats and texts are different values even if they are equal: 5, 5.0 and "5" are three values. All
// not-a-numbers are one value. Arrays of texts are never combined; each one that is added gets its own entry.
#pragma once

#include "platform/com/variant.h"

#include <limits>
#include <vector>

namespace vexa {

// A multiplicative hash, which spreads neighbouring numbers over the whole table.
constexpr uint64_t hashOf(uint64_t bits) { return (bits ^ bits >> 32) * 0x9E3779B97F4A7C15 >> 24; }

class ValueCounts {
public:
    struct Entry {
        Variant value;  // VT_I4, VT_R8, VT_BSTR or VT_ARRAY | VT_BSTR
        double count;
    };

    // Other types of numbers are converted: floats and integers beyond 32 bits to double, all others to a 32-bit
    // integer. Returns the position of the value.
    int32_t add(const Variant& value, double count);
    int32_t find(const Variant& value);  // -1 if the value isn't in the set
    // Later values move up; arrays of texts are compared without regard to letter case.
    bool remove(const Variant& value);
    void clear() { *this = ValueCounts(); }
    void addRising(ValueCounts&& numbers);  // adds numbers of a single type in ascending order

    size_t size() const { return entries_.size() - removedCount_; }
    const std::vector<Entry>& entries();  // valid until the next change

    // The range of all numbers since the set was empty, including removed ones.
    double minimum() const { return minimum_; }
    double maximum() const { return maximum_; }

private:
    size_t placeOf(const Variant& value) const;
    void index();

    // Removed entries stay as empty values until a position is requested, so that removing many values takes a single
    // pass.
    std::vector<Entry> entries_;
    size_t removedCount_ = 0;
    // A hash table with linear probing. Its elements are the numbers of the entries, from 1 on, or 0 for a free place.
    // At least half of the places are free.
    std::vector<uint32_t> places_ = std::vector<uint32_t>(16);
    double minimum_ = std::numeric_limits<double>::max(), maximum_ = -minimum_;
};

}  // namespace vexa

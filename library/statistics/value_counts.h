// Distinct values with their counts, in the order in which they first arrived: the values of a band, of a table's
// column or of a histogram. The object behind IUniqueValues is a thin shell over it.
//
// Whole numbers, floats and texts are different values even where they are equal: 5, 5.0 and "5" are three. All that is
// "not a number" is one value. Arrays of texts are only kept, one entry for each that is added.
#pragma once

#include "platform/com/variant.h"

#include <limits>
#include <vector>

namespace vexa {

// Numbers that lie close together come far apart, in the lower bits as well.
constexpr uint64_t scattered(uint64_t bits) { return (bits ^ bits >> 32) * 0x9E3779B97F4A7C15 >> 24; }

class ValueCounts {
public:
    struct Entry {
        Variant value;  // VT_I4, VT_R8, VT_BSTR or VT_ARRAY | VT_BSTR
        double count;
    };

    // Other numbers become one of these: floats and what 32 bits don't hold a double, all else a 32-bit number. Answers the
    // value's position.
    int32_t add(const Variant& value, double count);
    int32_t find(const Variant& value);  // -1 when it isn't there
    bool remove(const Variant& value);   // those behind it move up; arrays of texts without regard to letter case
    void clear() { *this = ValueCounts(); }
    void addRising(ValueCounts&& numbers);  // from the least to the greatest; they are all of one type

    size_t size() const { return entries_.size() - removed_; }
    const std::vector<Entry>& entries();  // good until the next change

    // Of all numbers since it was empty, also of those removed.
    double minimum() const { return minimum_; }
    double maximum() const { return maximum_; }

private:
    size_t placeOf(const Variant& value) const;
    void index();

    // Removed entries stay as empty values until somebody asks for positions: to remove many takes one pass, not one
    // for each.
    std::vector<Entry> entries_;
    size_t removed_ = 0;
    // Where a value hashes to, or behind it, stands its entry's number, from 1 on; 0 where there is none. Half of the
    // places at least are free.
    std::vector<uint32_t> places_ = std::vector<uint32_t>(16);
    double minimum_ = std::numeric_limits<double>::max(), maximum_ = -minimum_;
};

}  // namespace vexa

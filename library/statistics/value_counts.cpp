#include "statistics/value_counts.h"

#include <algorithm>
#include <functional>

namespace vexa {
namespace {

constexpr VARTYPE textArray = VT_ARRAY | VT_BSTR;

bool equalTexts(const Variant& a, const Variant& b) {
    const size_t count = countOf(a);
    if (a.type() != textArray || b.type() != textArray || count != countOf(b) ||
        (count > 0 && a.get().array->bounds[0].lower != b.get().array->bounds[0].lower))
        return false;
    size_t same = 0;
    while (same < count && equalNoCase(elementOf(a, same).text(), elementOf(b, same).text())) ++same;
    return same == count;
}

std::u16string_view textOf(const Variant& value) { return {value.get().text, SysStringLen(value.get().text)}; }

// Converts a value to one of the four stored types. Equal values get equal bits.
Variant storedForm(const Variant& value) {
    switch (value.type()) {
        case VT_BSTR: return value.get().text ? value : Variant("");
        case textArray: return value;
        case VT_I4: return value.get().i4;
        case VT_R4:
        case VT_R8: {
            const double number = value.type() == VT_R4 ? value.get().r4 : value.get().r8;
            return number == number ? number + 0.0 : std::numeric_limits<double>::quiet_NaN();  // turns -0 into 0
        }
        case VT_UI4:
        case VT_I8:
        case VT_UI8:
            if (const auto number = value.as<double>(); number < INT32_MIN || number > INT32_MAX) return number;
            [[fallthrough]];
        default: return value.as<int32_t>();
    }
}

}  // namespace

size_t ValueCounts::placeOf(const Variant& value) const {
    const bool isText = value.type() == VT_BSTR;
    const auto isHere = [&](const Variant& other) {
        return other.type() == value.type() &&
               (isText ? textOf(other) == textOf(value) : other.get().i8 == value.get().i8);
    };
    const size_t last = places_.size() - 1;
    size_t place = hashOf(isText ? std::hash<std::u16string_view>()(textOf(value)) : value.get().u8) & last;
    while (places_[place] != 0 && !isHere(entries_[places_[place] - 1].value)) place = (place + 1) & last;
    return place;
}

void ValueCounts::index() {
    std::fill(places_.begin(), places_.end(), 0);
    for (size_t i = 0; i < entries_.size(); ++i)
        if (const Variant& value = entries_[i].value; !value.empty() && !value.isArray())
            places_[placeOf(value)] = static_cast<uint32_t>(i + 1);
}

int32_t ValueCounts::add(const Variant& value, double count) {
    Variant storedValue = storedForm(value);
    if (storedValue.isArray()) {
        entries_.push_back({std::move(storedValue), count});
        return static_cast<int32_t>(size() - 1);
    }
    if (2 * entries_.size() >= places_.size()) {
        std::vector<uint32_t>(2 * places_.size()).swap(places_);
        index();
    }
    const size_t place = placeOf(storedValue);
    if (const uint32_t number = places_[place]; number != 0) {
        entries_[number - 1].count += count;
        return removedCount_ ? find(storedValue) : static_cast<int32_t>(number - 1);
    }
    entries_.push_back({std::move(storedValue), count});
    places_[place] = static_cast<uint32_t>(entries_.size());
    if (const VARIANT& added = entries_.back().value; added.vt != VT_BSTR) {
        const double number = added.vt == VT_I4 ? added.i4 : added.r8;
        if (number < minimum_) minimum_ = number;
        if (number > maximum_) maximum_ = number;
    }
    return static_cast<int32_t>(size() - 1);
}

// Moves the set if this one is empty, because copying millions of values would take long.
void ValueCounts::addRising(ValueCounts&& numbers) {
    const auto numberOf = [](const Entry& entry) {
        const VARIANT& value = entry.value.get();
        return value.vt == VT_I4 ? value.i4 : value.r8;
    };
    numbers.entries();
    std::ranges::sort(numbers.entries_, {}, numberOf);
    if (entries_.empty()) {
        numbers.minimum_ = std::min(numbers.minimum_, minimum_);
        numbers.maximum_ = std::max(numbers.maximum_, maximum_);
        *this = std::move(numbers);
        index();
    } else {
        for (const auto& [value, count] : numbers.entries_) add(value, count);
    }
    numbers.clear();
}

const std::vector<ValueCounts::Entry>& ValueCounts::entries() {
    if (std::exchange(removedCount_, 0) > 0) {
        std::erase_if(entries_, [](const Entry& entry) { return entry.value.empty(); });
        index();
    }
    return entries_;
}

int32_t ValueCounts::find(const Variant& value) {
    entries();
    return static_cast<int32_t>(places_[placeOf(storedForm(value))]) - 1;
}

bool ValueCounts::remove(const Variant& value) {
    size_t number = 0;
    if (value.type() == textArray) {
        while (number < entries_.size() && !equalTexts(entries_[number].value, value)) ++number;
        number = number < entries_.size() ? number + 1 : 0;
    } else {
        number = places_[placeOf(storedForm(value))];
    }
    if (number == 0) return false;
    entries_[number - 1].value = {};
    ++removedCount_;
    return true;
}

}  // namespace vexa

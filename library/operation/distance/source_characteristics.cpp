/*
 * Gathers the characteristics of sources in two layers: defaults for all sources, and entries by
 * source value for those that a table describes. MaximumDistance fills the defaults first, then
 * each given property either changes a default or names a table field. Only when fields were named
 * are the table's rows read, each starting from the finished defaults.
 */
#include "operation/distance/source_characteristics.h"

#include "operation/distance/source_table.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"

#include <algorithm>
#include <array>

namespace vexa {
namespace {

using Entry = fmm::SourceCharacteristicsEntry;

// Text that reads as a number counts as one, so "5" is taken as 5 and not looked up as a field.
std::optional<double> numberIn(const Variant& value) {
    if (value.isNumber()) return value.as<double>();
    double number = 0;
    if (value.type() == VT_BSTR && readNumber(value.text(), number)) return number;
    return std::nullopt;
}

// A boolean from a host, or a word such as "true" from a user.
std::optional<bool> truthIn(const Variant& value, bool written) {
    // Words count as truth only in written operations; for other callers such text can still name
    // a field.
    if (value.type() == VT_BOOL) return value.as<bool>();
    if (!written || value.type() != VT_BSTR) return std::nullopt;
    const std::string word = value.text();
    return equalNoCase(word, "true")    ? std::optional(true)
           : equalNoCase(word, "false") ? std::optional(false)
                                        : std::nullopt;
}

// A plain function pointer is enough, as the lambdas below capture nothing.
struct Characteristic {
    std::string_view name;
    void (*put)(Entry&, double);
};
constexpr std::string_view motion = "MotionFromSource";
constexpr std::array characteristics{
    Characteristic{"CostMultiplier", [](Entry& entry, double value) { entry.costMultiplier = value; }},
    Characteristic{"StartCost", [](Entry& entry, double value) { entry.startCost = value; }},
    Characteristic{"ResistanceRate", [](Entry& entry, double value) { entry.resistanceRate = value; }},
    Characteristic{"Capacity", [](Entry& entry, double value) { entry.capacity = value; }},
    Characteristic{motion, [](Entry& entry, double value) { entry.towardsSource = value != 0; }},
};

}  // namespace

SourceCharacteristics readSourceCharacteristics(const Operation& operation, const OperationInput& source) {
    const Variant maximumDistance = operation.argument("MaximumDistance"),
                  valueField = operation.argument("ValueField");
    SourceCharacteristics result;
    if (!maximumDistance.empty()) {
        const std::optional<double> most = numberIn(maximumDistance);
        // Written as a negated comparison so that NaN is rejected too.
        if (!most || !(*most >= 0)) fail(E_INVALIDARG, "\"MaximumDistance\" has to be a number from 0 on.");
        // A Capacity given as a number in the property set replaces this later.
        result.defaults.capacity = *most;
    }
    std::array<std::string_view, characteristics.size()> names;
    std::ranges::transform(characteristics, names.begin(), &Characteristic::name);
    const Ref<IPropertySet> set = operation.namedValues("SourceCharacteristics", names);
    if (!set) return result;

    const std::optional<Table> table = attributeTable(source);
    std::vector<std::pair<size_t, const Characteristic*>> fields;
    for (const Characteristic& characteristic : characteristics) {
        const Variant value = property(set.get(), characteristic.name);
        if (value.empty()) continue;
        // The order of the tests matters: a truth value for the motion, then a number, and only
        // then a field name.
        if (const auto truth = truthIn(value, operation.isWritten()); truth && characteristic.name == motion)
            result.defaults.towardsSource = !*truth;
        else if (const std::optional<double> number = numberIn(value)) characteristic.put(result.defaults, *number);
        else if (const int field = table ? table->schema().find(nameOf(value)) : -1; field >= 0)
            fields.push_back({static_cast<size_t>(field), &characteristic});
        else if (operation.isWritten())  // other callers may name fields that only some of their rasters have
            fail(E_INVALIDARG, "\"" + std::string(characteristic.name) +
                                   "\" is a number, or a field in the table of \"" + source.name +
                                   "\", which has no \"" + nameOf(value) + "\".");
    }
    // From here on the table exists, since a field is recorded only if it was found there.
    if (fields.empty()) return result;
    const size_t ids = fieldOf(*table, source, valueField.empty() ? Variant("Value") : valueField);
    Cursor rows = table->search();
    for (Row row; rows.readNext(row);) {
        // With StartCost=5 and CostMultiplier naming a field that holds 2, the row's entry has
        // start cost 5 and multiplier 2.
        Entry entry = result.defaults;
        // A cell that holds no number keeps the default.
        for (const auto& [field, characteristic] : fields)
            if (isNumber(row.values[field])) characteristic->put(entry, numberOf(row.values[field]));
        const Value& id = row.values[ids];
        // The key is the id cut to a whole number, or the row's own id if the field holds no
        // number. With duplicate keys the last row wins.
        result.bySource[isNumber(id) ? static_cast<int64_t>(numberOf(id)) : row.id] = entry;
    }
    return result;
}

}  // namespace vexa

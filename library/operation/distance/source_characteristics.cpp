#include "operation/distance/source_characteristics.h"

#include "operation/distance/source_table.h"
#include "platform/com/numbers.h"

#include <array>

namespace vexa {
namespace {

using Entry = fmm::SourceCharacteristicsEntry;

std::optional<double> numberIn(const Variant& value) {
    if (value.isNumber()) return value.as<double>();
    double number = 0;
    if (value.type() == VT_BSTR && readNumber(value.text(), number)) return number;
    return std::nullopt;
}

struct Characteristic {
    const char* name;
    void (*put)(Entry&, double);
};
constexpr std::array characteristics{
    Characteristic{"CostMultiplier", [](Entry& entry, double value) { entry.costMultiplier = value; }},
    Characteristic{"StartCost", [](Entry& entry, double value) { entry.startCost = value; }},
    Characteristic{"ResistanceRate", [](Entry& entry, double value) { entry.resistanceRate = value; }},
    Characteristic{"Capacity", [](Entry& entry, double value) { entry.capacity = value; }},
    Characteristic{"MotionFromSource", [](Entry& entry, double value) { entry.towardsSource = value != 0; }},
};

}  // namespace

Ref<IPropertySet> namedValues(const std::string& argument, const Variant& value) {
    if (value.type() != VT_BSTR) {
        if (const auto set = value.object<IPropertySet>()) return set;
        if (!value.empty()) fail(E_INVALIDARG, "\"" + argument + "\" has to be a property set.");
        return {};
    }
    const Ref<IPropertySet> set = newPropertySet();
    const std::string text = value.text();
    constexpr auto between = ", ;";
    for (size_t at = text.find_first_not_of(between); at != std::string::npos;) {
        const size_t end = std::min(text.find_first_of(between, at), text.size()), equals = text.find('=', at);
        if (equals >= end) fail(E_INVALIDARG, "\"" + argument + "\" is a list of NAME=VALUE.");
        setProperty(set.get(), text.substr(at, equals - at), Variant(text.substr(equals + 1, end - equals - 1)));
        at = text.find_first_not_of(between, end);
    }
    return set;
}

SourceCharacteristics readSourceCharacteristics(const Variant& given, const Variant& maximumDistance,
                                                const Variant& valueField, const OperationInput& source) {
    SourceCharacteristics found;
    if (!maximumDistance.empty()) {
        const std::optional<double> most = numberIn(maximumDistance);
        if (!most || !(*most >= 0)) fail(E_INVALIDARG, "\"MaximumDistance\" has to be a number from 0 on.");
        found.all.capacity = *most;
    }
    const Ref<IPropertySet> set = namedValues("SourceCharacteristics", given);
    if (!set) return found;

    const std::optional<Table> table = attributeTable(source);
    std::vector<std::pair<size_t, const Characteristic*>> fields;
    for (const Characteristic& characteristic : characteristics) {
        const Variant value = property(set.get(), characteristic.name);
        if (value.empty()) continue;
        if (const std::optional<double> number = numberIn(value)) characteristic.put(found.all, *number);
        else if (const int field = table ? table->schema().find(nameOf(value)) : -1; field >= 0)
            fields.push_back({static_cast<size_t>(field), &characteristic});
        // Callers name fields that only some of their sources have.
    }
    if (fields.empty()) return found;
    const size_t ids = fieldOf(*table, source, valueField.empty() ? Variant("Value") : valueField);
    Cursor rows = table->search();
    for (Row row; rows.next(row);) {
        Entry entry = found.all;
        for (const auto& [field, characteristic] : fields)
            if (isNumber(row.values[field])) characteristic->put(entry, numberOf(row.values[field]));
        const Value& id = row.values[ids];
        found.bySource[isNumber(id) ? static_cast<int64_t>(numberOf(id)) : row.id] = entry;
    }
    return found;
}

}  // namespace vexa

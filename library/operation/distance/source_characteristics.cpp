#include "operation/distance/source_characteristics.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/raster_store/raster_source.h"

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

const AttributeColumn* columnOf(const AttributeTable& table, const std::string& name) {
    const auto found = std::ranges::find_if(table, [&](const auto& column) { return equalNoCase(column.name, name); });
    return found == table.end() ? nullptr : &*found;
}
size_t rowsOf(const AttributeColumn& column) {
    return std::visit([](const auto& cells) { return cells.size(); }, column.cells);
}
std::optional<double> cellOf(const AttributeColumn& column, size_t row) {
    return std::visit(
        [&](const auto& cells) -> std::optional<double> {
            if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(cells[0])>>)
                return static_cast<double>(cells[row]);
            else return std::nullopt;
        },
        column.cells);
}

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

    AttributeTable table;
    if (const auto file = std::dynamic_pointer_cast<const RasterSource>(source.source))
        table = file->table(source.band);
    std::vector<std::pair<const AttributeColumn*, const Characteristic*>> fields;
    for (const Characteristic& characteristic : characteristics) {
        const Variant value = property(set.get(), characteristic.name);
        if (value.empty()) continue;
        if (const std::optional<double> number = numberIn(value)) {
            characteristic.put(found.all, *number);
        } else if (const AttributeColumn* column = columnOf(table, value.text())) {
            fields.push_back({column, &characteristic});
        } else {
            fail(E_INVALIDARG, "The attribute table of \"Source\" has no field \"" + value.text() + "\".");
        }
    }
    if (fields.empty()) return found;
    const std::string key = valueField.empty() ? "VALUE" : valueField.text();
    const AttributeColumn* const ids = columnOf(table, key);
    if (!ids) fail(E_INVALIDARG, "The attribute table of \"Source\" has no field \"" + key + "\".");
    for (size_t row = 0; row < rowsOf(*ids); ++row) {
        const std::optional<double> id = cellOf(*ids, row);
        if (!id) continue;
        Entry entry = found.all;
        for (const auto& [column, characteristic] : fields)
            if (const std::optional<double> value = cellOf(*column, row)) characteristic->put(entry, *value);
        found.bySource[static_cast<int64_t>(*id)] = entry;
    }
    return found;
}

}  // namespace vexa

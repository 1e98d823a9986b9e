/*
 * Turns the property set of a horizontal or vertical factor into a FactorDescription and passes it
 * to the engine's creator, which returns the factor or throws. Both public functions go through
 * factorOf and differ in the argument's name, the list of needed parameters per kind and the
 * creator. Whether the raster is there decides first if a factor may, must or must not be given.
 * Written operations get stricter checks than other callers, and the engine's exceptions leave as
 * failures that name the argument.
 */
#include "operation/distance/factor_arguments.h"

#include <algorithm>

namespace vexa {
namespace {

using Names = std::span<const std::string_view>;
using fmm::FactorDescription;

// Used twice in factorOf: to list the names a property set may contain, and to copy each number
// into its member.
constexpr std::pair<std::string_view, double FactorDescription::*> numbers[] = {
    {"Zero", &FactorDescription::zero},     {"Cut", &FactorDescription::cutAngle},
    {"Side", &FactorDescription::side},     {"Coefficient", &FactorDescription::coefficient},
    {"Low", &FactorDescription::low},       {"Hi", &FactorDescription::hi},
    {"CosPow", &FactorDescription::cosPow}, {"SecPow", &FactorDescription::secPow}};

// The parameters of each kind of factor, beginning with kind 1. Missing parameters count as 0, which is hardly ever
// what users want.
constexpr std::string_view binary[] = {"Zero", "Cut"}, forward[] = {"Zero", "Side"},
                           linear[] = {"Zero", "Cut", "Coefficient"}, table[] = {"Path"},
                           upToSlopes[] = {"Zero", "Low", "Hi"}, bySlope[] = {"Zero", "Low", "Hi", "Coefficient"},
                           powers[] = {"Low", "Hi", "CosPow", "SecPow"}, slopes[] = {"Low", "Hi"};
// Indexed by kind minus 1, so horizontal kinds 3 and 4 both take `linear` and kind 5 takes
// `table`. The order of entries is therefore part of the meaning.
constexpr Names horizontal[] = {binary, forward, linear, linear, table};
constexpr Names vertical[] = {upToSlopes, bySlope, bySlope, table,  bySlope, bySlope,
                              powers,     powers,  powers,  powers, slopes,  slopes};

double numberIn(const std::string& factor, IPropertySet* set, std::string_view name) {
    try {
        return property(set, name, 0.0);
    } catch (const Failure&) {
        fail(E_INVALIDARG, "\"" + factor + "\" has a number as " + std::string(name) + ".");
    }
}

// Every needed parameter has to be there: horizontal Kind=3 with Zero and Cut but no Coefficient
// fails, and the message lists all three. The range check comes first because the kind is used as
// an index.
void checkWritten(const std::string& name, IPropertySet* set, int32_t kind, std::span<const Names> kinds) {
    if (kind < 1 || kind > static_cast<int32_t>(kinds.size()))
        fail(E_INVALIDARG, "\"" + name + "\" has a Kind from 1 to " + std::to_string(kinds.size()) + ".");
    const Names needed = kinds[static_cast<size_t>(kind - 1)];
    if (std::ranges::none_of(needed, [&](std::string_view one) { return property(set, one).empty(); })) return;
    std::string names;
    for (const std::string_view one : needed) names += (names.empty() ? "" : ", ") + std::string(one);
    fail(E_INVALIDARG, "\"" + name + "\" with Kind=" + std::to_string(kind) + " needs " + names + ".");
}

template<class Create>
auto factorOf(const Operation& operation, const std::string& factor, bool hasRaster, std::span<const Names> kinds,
              Create create) -> std::optional<decltype(create(FactorDescription()))> {
    const std::string name = factor + "Factor";
    // Outside written operations a factor without its raster is no error: the argument is asked
    // for, its value dropped, and nothing returned.
    if (!hasRaster && !operation.isWritten()) return operation.argument(name), std::nullopt;
    std::vector<std::string_view> known{"Kind", "Path"};
    for (const auto& [number, member] : numbers) known.push_back(number);
    const Ref<IPropertySet> set = operation.namedValues(name, known);
    if (!hasRaster) {
        if (set) fail(E_INVALIDARG, "\"" + name + "\" counts only with the raster \"" + factor + "\".");
        return std::nullopt;
    }
    if (!set) fail(E_INVALIDARG, "The raster of a factor needs \"" + name + "\" to say what it means.");
    FactorDescription description;
    description.kind = static_cast<int32_t>(numberIn(name, set.get(), "Kind"));
    // Reads all numbers whatever the kind; absent ones become 0.
    for (const auto& [number, member] : numbers) description.*member = numberIn(name, set.get(), number);
    if (operation.isWritten()) checkWritten(name, set.get(), description.kind, kinds);
    if (const Variant path = property(set.get(), "Path"); !path.empty()) description.path = path.text();
    try {
        return create(description);
    } catch (const fmm::BellmanException& error) {  // an invalid table
        // Keeps the engine's error code, which a plain fail would lose.
        throw NumberedFailure(E_INVALIDARG, "\"" + name + "\": " + error.what(), error.code);
    } catch (const std::invalid_argument& error) {
        fail(E_INVALIDARG, "\"" + name + "\": " + error.what());
    }
}

}  // namespace

std::optional<fmm::HorizontalFactor> horizontalFactorOf(const Operation& operation, bool hasRaster) {
    return factorOf(operation, "Horizontal", hasRaster, horizontal, fmm::CreateHorizontalFactor);
}
std::optional<fmm::VerticalFactor> verticalFactorOf(const Operation& operation, bool hasRaster, double metresPerUnit) {
    // Binds the unit, since factorOf calls its creator with the description alone.
    return factorOf(operation, "Vertical", hasRaster, vertical,
                    [&](const FactorDescription& what) { return fmm::CreateVerticalFactor(what, metresPerUnit); });
}

}  // namespace vexa

#include "operation/distance/factor_arguments.h"

namespace vexa {
namespace {

template<class Create> auto factorOf(const std::string& name, const Variant& value, Create create) {
    const Ref<IPropertySet> set = namedValues(name, value);
    if (!set) fail(E_INVALIDARG, "The raster of a factor needs \"" + name + "\" to say what it means.");
    fmm::FactorDescription description;
    description.kind = property(set.get(), "Kind", 0);
    const std::pair<const char*, double fmm::FactorDescription::*> numbers[] = {
        {"Zero", &fmm::FactorDescription::zero},     {"Cut", &fmm::FactorDescription::cut},
        {"Side", &fmm::FactorDescription::side},     {"Coefficient", &fmm::FactorDescription::coefficient},
        {"Low", &fmm::FactorDescription::low},       {"Hi", &fmm::FactorDescription::hi},
        {"CosPow", &fmm::FactorDescription::cosPow}, {"SecPow", &fmm::FactorDescription::secPow}};
    for (const auto& [number, member] : numbers) description.*member = property(set.get(), number, 0.0);
    if (const Variant path = property(set.get(), "Path"); !path.empty()) description.path = path.text();
    try {
        return create(description);
    } catch (const std::runtime_error& error) {  // a bad table
        fail(E_INVALIDARG, "\"" + name + "\": " + error.what());
    } catch (const std::invalid_argument& error) {
        fail(E_INVALIDARG, "\"" + name + "\": " + error.what());
    }
}

}  // namespace

fmm::HorizontalFactor horizontalFactorOf(const Variant& description) {
    return factorOf("HorizontalFactor", description, fmm::CreateHorizontalFactor);
}
fmm::VerticalFactor verticalFactorOf(const Variant& description, double metresPerUnit) {
    return factorOf("VerticalFactor", description,
                    [&](const fmm::FactorDescription& what) { return fmm::CreateVerticalFactor(what, metresPerUnit); });
}

}  // namespace vexa

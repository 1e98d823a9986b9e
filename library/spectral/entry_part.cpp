/*
 * Converts between the library's own lists and maps and the COM objects that callers exchange with
 * it. Empty data is treated differently by direction: going out, it becomes a null object, while
 * an empty property set coming in raises an error.
 */
#include "spectral/entry_part.h"

#include "platform/tables/value.h"

namespace vexa {
namespace {

// The value as displayed to users; a date at midnight is shown without time.
std::string textOf(const Variant& value) {
    if (value.type() != VT_DATE) return value.text();
    const double days = value.get().r8;
    // The negated test also catches not-a-number.
    if (!(days > -657435 && days < 2958466)) return "<?>";
    // Relies on the date filling the first 10 characters of the text and the time the 8 from index
    // 11 on.
    const std::string text = dateText(days), time = text.substr(11, 8);
    return text.substr(0, 10) + (time == "00:00:00" ? "" : " " + time);
}

}  // namespace

HRESULT handOut(IDoubleArray** out, const std::vector<double>& numbers) {
    if (!out) return E_INVALIDARG;
    *out = nullptr;
    // An empty list is no failure: the caller gets null and S_FALSE.
    if (numbers.empty()) return S_FALSE;
    return guarded([&] { return give(out, newDoubleArray(numbers)); });
}

Ref<IPropertySet> propertiesOf(const std::map<std::string, std::string>& texts) {
    if (texts.empty()) return nullptr;
    const Ref<IPropertySet> properties = newPropertySet();
    for (const auto& [name, text] : texts) setProperty(properties.get(), name, text);
    return properties;
}

std::map<std::string, std::string> textsOf(IPropertySet* properties) {
    Variant names, values;
    int32_t count = 0;
    if (failed(properties->get_Count(&count)) || count == 0 ||
        failed(properties->GetAllProperties(names.out(), values.out())))
        fail(E_FAIL, "There are no properties.");
    std::map<std::string, std::string> texts;
    for (size_t i = 0; i < countOf(names); ++i) {
        // Caught for each property, so that one failure doesn't lose the others.
        try {
            texts[elementOf(names, i).text()] = textOf(elementOf(values, i));
        } catch (const Failure&) {}  // values that can't be converted to text are ignored
    }
    return texts;
}

bool isOwnFormat(IPropertySet* options) {
    const Variant own = property(options, "IsVSLFormatted");
    // Only a true boolean counts; the text "true" or the number 1 doesn't.
    return own.type() == VT_BOOL && own.as<bool>();
}

}  // namespace vexa

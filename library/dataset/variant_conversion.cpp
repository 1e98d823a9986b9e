/*
 * Turns dates into text of a fixed format by cutting up an ISO timestamp, and leaves other
 * conversions to VariantChangeType.
 */
#include "dataset/variant_conversion.h"

#include "platform/core/date.h"

namespace vexa {

HRESULT ChangeVariantType(VARIANT* target, const VARIANT* source, VARTYPE type) {
    if (!target || !source) return E_INVALIDARG;
    if (source->vt != VT_DATE || type != VT_BSTR) return VariantChangeType(target, source, type);
    return guarded([&] {
        std::string text = "<?>";
        if (source->r8 > -657435 && source->r8 < 2958466) {
            const std::string moment = dateText(source->r8);  // 2024-02-29T12:30:00.000Z
            text = moment.substr(0, 10);
            if (moment.substr(11, 12) != "00:00:00.000") text += " " + moment.substr(11, 8);
        }
        // The text is finished by now, so clearing can't destroy a source that is the target too.
        VariantClear(target);
        *target = Variant(text).detach();
    });
}

}  // namespace vexa

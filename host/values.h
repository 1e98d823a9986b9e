// VARIANTs that free their content: values that commands put into property sets, and read from them.
//
//     put(options, "Levels", 4);
//     Value found;
//     check(options->GetProperty(Bstr("Levels"), found.out()), "reading the options");
#pragma once

#include <vexa/containers.h>
#include <vexa/host.h>

#include <concepts>
#include <string>

namespace host {

struct Value {
    Value() = default;
    Value(std::same_as<bool> auto is) {
        v.vt = vexa::VT_BOOL;
        v.boolean = is ? vexa::VARIANT_TRUE : vexa::VARIANT_FALSE;
    }
    Value(int32_t number) {
        v.vt = vexa::VT_I4;
        v.i4 = number;
    }
    Value(double number) {
        v.vt = vexa::VT_R8;
        v.r8 = number;
    }
    Value(const std::string& text) {
        v.vt = vexa::VT_BSTR;
        v.text = vexa::Bstr(text).detach();
    }
    template<class I> Value(vexa::Ref<I> object) {
        v.vt = vexa::VT_UNKNOWN;
        v.unknown = object.detach();
    }
    Value(const Value&) = delete;
    ~Value() { VariantClear(&v); }

    vexa::VARIANT* out() { return VariantClear(&v), &v; }
    operator const vexa::VARIANT&() const { return v; }
    template<class I> vexa::Ref<I> object() const {  // null for other values
        return v.vt == vexa::VT_UNKNOWN ? vexa::queryAs<I>(v.unknown) : nullptr;
    }

    vexa::VARIANT v{};
};

inline void put(const vexa::Ref<vexa::IPropertySet>& set, const std::string& name, const Value& value) {
    vexa::check(set->SetProperty(vexa::Bstr(name), value), "setting " + name);
}

}  // namespace host

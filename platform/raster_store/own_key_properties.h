// Key properties of a dataset that is computed from others: its own, then those of the dataset below.
#pragma once

#include <vexa/raster.h>

#include "platform/com/activation.h"
#include "platform/com/object.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"

#include <algorithm>

namespace vexa {

// Reads look in the dataset's own properties first and then in those of the dataset below, so an
// own value hides one of the same name below. Writes go to the own set alone. A negative band
// number stands for the whole dataset and leads to the same methods; other bands are read from
// bandProperties() and can't be written here. A derived class supplies the three sources and may
// override propertiesChanged() to act after a successful write.
struct OwnKeyProperties : IRasterKeyProperties {
    OBJECT_PART(IRasterKeyProperties);

    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        return guarded([&] {
            if (const auto own = findProperty(ownProperties().get(), bstrToUtf8(name))) return give(value, *own);
            // With neither an own value nor a dataset below, the caller gets E_FAIL and the empty
            // variant set above.
            const auto below = propertiesBelow();
            return below ? below->GetProperty(name, value) : E_FAIL;
        });
    }
    HRESULT SetProperty(BSTR name, VARIANT value) override {
        return change([&](IPropertySet2& own) { return own.SetProperty(name, value); });
    }
    HRESULT RemoveProperty(BSTR name) override {
        return change([&](IPropertySet2& own) { return own.RemoveProperty(name); });
    }
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override {
        if (!names || !values) return E_POINTER;
        return guarded([&] {
            Ref<IStringArray> allNames = newStringArray();
            auto allValues = create<IVariantArray>(classes::VariantArray);
            // The arrays start with the properties below, and the own ones are merged into them. A
            // name and its value must keep the same index in both.
            if (const auto below = propertiesBelow()) check(below->GetAllProperties(allNames.out(), allValues.out()));
            Variant ownNames, ownValues;
            if (const auto own = ownProperties()) check(own->GetAllProperties(ownNames.out(), ownValues.out()));
            // Taken before any own name is added. Additions go to the end, so a position found
            // here stays valid in allValues.
            const std::vector<std::string> nameList = valuesOf(allNames.get());
            for (size_t i = 0; i < countOf(ownNames); ++i) {
                const std::string name = elementOf(ownNames, i).text();
                const auto same =
                    std::ranges::find_if(nameList, [&](const auto& other) { return equalNoCase(other, name); });
                if (same != nameList.end()) {
                    // If the dataset below has A and B and the own set has b, the value at index 1
                    // is replaced and the name stays B.
                    check(
                        allValues->put_Element(static_cast<int32_t>(same - nameList.begin()), elementOf(ownValues, i)));
                    continue;
                }
                check(allNames->Add(Bstr(name)));
                check(allValues->Add(elementOf(ownValues, i)));
            }
            give(names, allNames);
            give(values, allValues);
        });
    }
    HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) override {
        if (band < 0) return GetProperty(name, value);
        return guarded([&] { return bandProperties()->GetBandProperty(name, band, value); });
    }
    HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) override {
        return band < 0 ? SetProperty(name, value) : E_NOTIMPL;
    }
    HRESULT RemoveBandProperty(BSTR name, int32_t band) override { return band < 0 ? RemoveProperty(name) : E_NOTIMPL; }
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override {
        if (band < 0) return GetAllProperties(names, values);
        return guarded([&] { return bandProperties()->GetAllBandProperties(band, names, values); });
    }

protected:
    virtual Ref<IPropertySet> ownProperties() = 0;            // null: it has none yet
    virtual Ref<IRasterKeyProperties> propertiesBelow() = 0;  // may be null
    virtual Ref<IRasterKeyProperties> bandProperties() = 0;
    virtual void propertiesChanged() {}

private:
    HRESULT change(auto&& work) {
        return guarded([&] {
            const auto own = ownProperties().query<IPropertySet2>();
            // There is no own set to write to yet, or it lacks the interface for changes.
            if (!own) return E_PENDING;
            const HRESULT result = work(*own);
            // Another success code, such as S_FALSE, is returned without this call.
            if (result == S_OK) propertiesChanged();
            return result;
        });
    }
};

}  // namespace vexa

// The common parts of objects with key properties, of the whole raster and of each band. Those of the whole raster are
// listed as band -1.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/settings.h"

#include <map>

namespace vexa {

class BandProperties : public IRasterKeyProperties {
public:
    OBJECT_PART(IRasterKeyProperties);

    HRESULT GetProperty(BSTR name, VARIANT* value) override { return GetBandProperty(name, -1, value); }
    HRESULT SetProperty(BSTR name, VARIANT value) override { return SetBandProperty(name, -1, value); }
    HRESULT RemoveProperty(BSTR name) override { return RemoveBandProperty(name, -1); }
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override {
        return GetAllBandProperties(-1, names, values);
    }
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override {
        if (!names || !values) return E_POINTER;
        return guarded([&] {
            const Ref<IStringArray> allNames = newStringArray();
            const auto allValues = create<IVariantArray>(classes::VariantArray);
            for (const auto& [name, value] : propertiesOfBand(band)) {
                check(allNames->Add(Bstr(name)));
                check(allValues->Add(value));
            }
            give(names, allNames);
            return give(values, allValues);
        });
    }

protected:
    virtual std::map<std::string, Variant> propertiesOfBand(int32_t band) = 0;
};

// Key properties of a raster over bands: first those that were set on the raster itself, then those of the datasets
// behind its bands.
class KeyProperties : public BandProperties {
public:
    HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) override {
        return guarded(value, [&] {
            if (const OfBand* own = ownOf(band))
                if (const auto property = own->find(bstrToUtf8(name)); property != own->end())
                    return property->second ? (*value = Variant(*property->second).detach(), S_OK) : E_FAIL;
            int32_t there = band;
            const Ref<IRasterKeyProperties> behind = behindBand(band, there);
            return behind ? behind->GetBandProperty(name, there, value) : E_FAIL;
        });
    }
    HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) override {
        return guarded([&] { ownProperties_[band][bstrToUtf8(name)] = Variant(value); });
    }
    // Hides a property. The dataset keeps it; the raster no longer shows it.
    HRESULT RemoveBandProperty(BSTR name, int32_t band) override {
        return guarded([&] { ownProperties_[band][bstrToUtf8(name)] = std::nullopt; });
    }
    // Gives what was set on the raster itself to a dataset with the same bands; it has the others from those behind. Some
    // formats have no place for properties, and some objects no stored form: these are left out. So is what was set on
    // bands from `count` on: the raster may have lost them since, or its filter joins them.
    void writeTo(const Ref<IUnknown>& dataset, int32_t count) const {
        const auto target = dataset.query<IRasterKeyProperties>();
        if (!target) return;
        for (const auto& [band, properties] : ownProperties_) {
            if (band >= count) break;
            for (const auto& [name, value] : properties) {
                const HRESULT result = value ? target->SetBandProperty(Bstr(name), band, *value)
                                             : target->RemoveBandProperty(Bstr(name), band);
                const bool isUnstorable = result == E_FAIL && value && value->type() == VT_UNKNOWN;
                if (result != E_NOTIMPL && !isUnstorable) check(result);
            }
        }
    }

protected:
    // The object that answers for a band (negative: for the whole raster) and the band's number there; null when there
    // is none.
    virtual Ref<IRasterKeyProperties> behindBand(int32_t band, int32_t& bandThere) = 0;

    std::map<std::string, Variant> propertiesOfBand(int32_t band) override {
        std::map<std::string, Variant> properties;
        const OfBand* const own = ownOf(band);
        if (own)
            for (const auto& [name, value] : *own)
                if (value) properties[name] = *value;
        int32_t there = band;
        if (const Ref<IRasterKeyProperties> behind = behindBand(band, there)) {
            Ref<IStringArray> names;
            Ref<IVariantArray> values;
            check(behind->GetAllBandProperties(there, names.out(), values.out()));
            int32_t i = 0;
            for (const std::string& name : valuesOf(names.get())) {
                Variant value;
                check(values->get_Element(i++, value.out()));
                if (!own || !own->contains(name)) properties[name] = value;
            }
        }
        return properties;
    }

    void takeProperties(const KeyProperties& other) { ownProperties_ = other.ownProperties_; }

private:
    using OfBand = std::map<std::string, std::optional<Variant>, NoCaseLess>;  // nullopt: removed here

    // Null if nothing was set for the band. Questions don't add a band, as several threads may ask at once.
    const OfBand* ownOf(int32_t band) const {
        const auto own = ownProperties_.find(band);
        return own == ownProperties_.end() ? nullptr : &own->second;
    }

    std::map<int32_t, OfBand> ownProperties_;
};

}  // namespace vexa

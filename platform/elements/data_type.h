// The type of a kind of data element. It has the kind's name and creates elements from texts. A type has no state.
//
//     class DEPictureType final : public DataElementType<DEPictureType, IDEPictureType> {
//     public:
//         static constexpr Guid clsid = ..., valueId = ...;   // of its elements
//         static constexpr Guid filterId = ...;               // of the catalog filter for such data, if any
//         static constexpr auto className = "DEPictureType", valueName = "DEPicture";
//         static constexpr uint32_t displayName = message::rasterDatasetElement;
//         static bool refuses(const std::string& text);                       // if it has texts that others take
//     };
#pragma once

#include <vexa/data_elements.h>

#include "platform/com/activation.h"
#include "platform/core/clone.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"

namespace vexa {

// Builds the whole behaviour of a type from the constants of Self: the names it answers, the class
// of element it creates and the filter it offers. CreateValue and CreateOutputDataElement both end
// in makeElement, which refuses a text or turns it into an element. ValidateValue asks a value for
// its type and hands that to ValidateDataType, which compares names. As there is no state,
// comparing and copying come down to a check of the class.
template<class Self, class... Marks>
class DataElementType
    : public Object<Self, IGPDataType, ClonedByAsking<Self>, IDataElementType, IGxFilterInfo, Marks...> {
public:
    HRESULT get_Name(BSTR* name) override { return give(name, Self::valueName); }
    HRESULT get_DisplayName(BSTR* name) override { return give(name, messageText(Self::displayName)); }
    HRESULT get_ControlCLSID(IUID** id) override {
        return guarded([&] { return give(id, newUID(Guid{"330553E6-A5FD-11D5-A682-0008C711C8C1"})); });
    }
    // The name object comes from the factory, looked up by valueName, so the factory has to know
    // the type by exactly that text.
    HRESULT get_FullName(IName** name) override {
        return guarded(name, [&] {
            Ref<IGPName> found;
            check(create<IGPDataTypeFactory>(classes::DERasterDataTypeFactory)
                      ->GetDataTypeName(Bstr(Self::valueName), found.out()));
            return give(name, found.template query<IName>());
        });
    }
    HRESULT get_HelpFile(BSTR* file) override { return give(file, "raster.hlp"); }
    HRESULT get_HelpContext(int32_t* context) override { return give(context, 0); }
    HRESULT get_MetadataFile(BSTR* file) override { return give(file, ""); }
    HRESULT CreateValue(BSTR text, IGPValue** value) override { return makeElement(text, value); }
    // Types match by name and not by class, so another implementation that answers the same name
    // is accepted. A type named "DERasterBand" asked about "DERasterDataset" gets false as its
    // answer, not an error.
    HRESULT ValidateDataType(IGPDataType* type, VARIANT_BOOL* valid) override {
        if (!type || !valid) return E_POINTER;
        Bstr name;
        const HRESULT asked = type->get_Name(name.out());
        return failed(asked) ? asked : give(valid, name.str() == Self::valueName);
    }
    // A value without a type is answered with false. A failure to ask for the type is passed on.
    HRESULT ValidateValue(IGPValue* value, VARIANT_BOOL* valid) override {
        if (!value || !valid) return E_POINTER;
        Ref<IGPDataType> type;
        const HRESULT asked = value->get_DataType(type.out());
        return failed(asked) ? asked : type ? ValidateDataType(type.get(), valid) : give(valid, false);
    }

    HRESULT CreateOutputDataElement(BSTR path, IDataElement** element) override { return makeElement(path, element); }

    HRESULT GetFilters(IArray** filters) override {
        if (!filters) return E_POINTER;
        *filters = nullptr;
        // Decided at compile time: a Self without filterId skips the block and returns S_OK with a
        // null array, so callers must test the pointer and not just the result.
        if constexpr (requires { Self::filterId; })
            return guarded([&] {
                Ref<IUnknown> filter;
                // A filter that can't be created counts as no filter: the caller gets S_OK and the
                // null array set above.
                if (failed(JxCreateInstance(Self::filterId, nullptr, 23, IUnknown::iid,
                                            reinterpret_cast<void**>(filter.out()))))
                    return S_OK;
                const Ref<IArray> found = newArray();
                check(found->Add(filter.get()));
                return give(filters, found);
            });
        return S_OK;
    }
    HRESULT GetFiltersEx(IArray** filters) override { return GetFilters(filters); }

    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        return other && equal ? give(equal, static_cast<bool>(implementation<Self>(other))) : E_POINTER;
    }
    // There is nothing to copy, so only the class of the other is checked.
    void takeFrom(IUnknown& other) {
        if (!implementation<Self>(&other)) fail(E_INVALIDARG, "The other is a type of another kind.");
    }

protected:
    using ObjectBase::guarded;

private:
    template<class I> HRESULT makeElement(BSTR text, I** element) {
        return guarded(element, [&] {
            if constexpr (requires(const std::string& given) { Self::refuses(given); })
                if (Self::refuses(bstrToUtf8(text)))
                    fail(E_FAIL, "\"" + bstrToUtf8(text) + "\" is data of another kind.");
            const auto made = create<IGPValue>(Self::valueId);
            check(made->SetAsText(text));
            return give(element, made.template query<I>());
        });
    }
};

}  // namespace vexa

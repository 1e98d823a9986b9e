// The types of raster elements, and the name objects by which types are listed.
#include "platform/elements/data_type.h"

#include "platform/com/class_entry.h"
#include "platform/core/messages.h"

namespace vexa {
namespace {

// Defines the types of raster datasets and bands as sets of constants, from which DataElementType
// makes their behaviour, and a name object that leads to a type through a factory. Neither type
// declares refuses or filterId, so texts go straight to the new element and GetFilters answers
// with a null array.
class DERasterDatasetType final
    : public DataElementType<DERasterDatasetType, IDEDatasetType, IDEGeoDatasetType, IDERasterDatasetType> {
public:
    static constexpr Guid clsid = classes::DERasterDatasetType, valueId = classes::DERasterDataset;
    static constexpr auto className = "DERasterDatasetType", valueName = "DERasterDataset";
    static constexpr uint32_t displayName = message::rasterDatasetElement;
};
REGISTER_CLASS(DERasterDatasetType);

// valueName must differ from that of other types, as ValidateDataType compares nothing else.
class DERasterBandType final : public DataElementType<DERasterBandType, IDEDatasetType, IDEGeoDatasetType> {
public:
    static constexpr Guid clsid = classes::DERasterBandType, valueId = classes::DERasterBand;
    static constexpr auto className = "DERasterBandType", valueName = "DERasterBand";
    static constexpr uint32_t displayName = message::rasterBandElement;
};
REGISTER_CLASS(DERasterBandType);

// The name object of a type, by which the type is listed and created.
class GPName final : public Object<GPName, IGPName, IName> {
public:
    static constexpr Guid clsid = classes::GPName;
    static constexpr auto className = "GPName";

    PROPERTY(BSTR, Name, name_);
    PROPERTY(BSTR, DisplayName, displayName_);
    PROPERTY(BSTR, Description, description_);
    PROPERTY(BSTR, Category, category_);
    PROPERTY_OBJECT(IGPDataTypeFactory, Factory, factory_);

    // The name string is the Name property itself, so setting either changes both.
    HRESULT put_NameString(BSTR text) override { return put_Name(text); }
    HRESULT get_NameString(BSTR* text) override { return get_Name(text); }
    // Asks the factory for the type at each call and keeps no result. Factory and Name must be set
    // before, and a missing factory is reported as a failure.
    HRESULT Open(IUnknown** object) override {
        return guarded(object, [&] {
            if (!factory_) fail(E_FAIL, "The name doesn't say who makes the type.");
            Ref<IGPDataType> type;
            check(factory_->GetDataType(Bstr(name_), type.out()));
            return give(object, type);
        });
    }

private:
    std::string name_, displayName_, description_, category_;
    Ref<IGPDataTypeFactory> factory_;
};
REGISTER_CLASS(GPName);

}  // namespace
}  // namespace vexa

// The elements of files and folders of rasters: datasets, their bands, their tables.
#include "platform/elements/data_element.h"
#include "platform/elements/data_type.h"

#include "platform/core/stream.h"

namespace vexa {

Ref<IPropertySet> metadataFrom(const std::string& document) {
    const auto metadata = create<IPropertySet>(classes::MetadataPropertySet);
    if (document.empty()) return metadata;
    const Ref<IBlobStream> stream = newMemoryStream();
    check(stream->SetBuffer(reinterpret_cast<const uint8_t*>(document.data()), static_cast<uint32_t>(document.size())));
    check(metadata.query<IPersistStream>()->Load(stream.get()));
    return metadata;
}

// Any property set will do: its names are taken for the places in the document.
std::string documentOf(IPropertySet* metadata) {
    const auto document = create<IPropertySet>(classes::MetadataPropertySet);
    Variant names, values;
    check(metadata->GetAllProperties(names.out(), values.out()));
    check(document->SetProperties(names, values));
    const Ref<IBlobStream> stream = newMemoryStream();
    check(document.query<IPersistStream>()->Save(stream.get(), 0));
    const uint8_t* bytes = nullptr;
    uint32_t count = 0;
    check(stream->GetBuffer(&bytes, &count));
    return {reinterpret_cast<const char*>(bytes), count};
}

namespace {

class DERasterDataset final : public DataElement<DERasterDataset, NamedElement<DERasterDataset>,
                                                 GeoElement<DERasterDataset>, IDERasterDataset2, IDERasterStorage> {
public:
    static constexpr Guid clsid = classes::DERasterDataset, typeId = classes::DERasterDatasetType;
    static constexpr auto className = "DERasterDataset";
    static constexpr Versions versions{1};
    struct State : ElementState, NameState, GeoState {
        std::string format, compressionType, sensorType;
        int32_t bandCount = 0;
        bool permanent = true;
        Ref<IRasterStorageDef> storage;
        void fields(auto& a) {
            elementFields(a);
            nameFields(a);
            geoFields(a);
            a("Format", format);
            a("CompressionType", compressionType);
            a("SensorType", sensorType);
            a("BandCount", bandCount);
            a("Permanent", permanent);
            a("StorageDef", storage);
        }
    };
    State state;

    HRESULT get_Format(BSTR* format) override { return give(format, state.format); }
    HRESULT put_Format(BSTR format) override { return set(state.format, format); }
    HRESULT get_CompressionType(BSTR* type) override { return give(type, state.compressionType); }
    HRESULT put_CompressionType(BSTR type) override { return set(state.compressionType, type); }
    HRESULT get_SensorType(BSTR* type) override { return give(type, state.sensorType); }
    HRESULT put_SensorType(BSTR type) override { return set(state.sensorType, type); }
    HRESULT get_BandCount(int32_t* count) override { return give(count, state.bandCount); }
    HRESULT put_BandCount(int32_t count) override { return set(state.bandCount, count); }
    HRESULT get_Permanent(VARIANT_BOOL* permanent) override { return give(permanent, state.permanent); }
    HRESULT put_Permanent(VARIANT_BOOL permanent) override { return set(state.permanent, permanent); }
    HRESULT get_StorageDef(IRasterStorageDef** definition) override { return give(definition, state.storage); }
    HRESULT putref_StorageDef(IRasterStorageDef* definition) override { return set(state.storage, definition); }
};
REGISTER_CLASS(DERasterDataset);

class DERasterBand final : public DataElement<DERasterBand, NamedElement<DERasterBand>, GeoElement<DERasterBand>,
                                              TableElement<DERasterBand>, IDERasterBand> {
public:
    static constexpr Guid clsid = classes::DERasterBand, typeId = classes::DERasterBandType;
    static constexpr auto className = "DERasterBand";
    static constexpr Versions versions{1};
    struct State : ElementState, NameState, GeoState, TableState {
        int32_t width = 0, height = 0, tableKind = NoValueTable, primaryField = 0;
        rstPixelType pixelType = 0;
        Variant noDataValue;
        double meanCellHeight = 0, meanCellWidth = 0;
        bool isInteger = false;
        void fields(auto& a) {
            elementFields(a);
            nameFields(a);
            geoFields(a);
            tableFields(a);
            a("Width", width);
            a("Height", height);
            a("PixelType", pixelType);
            a("NoDataValue", noDataValue);
            a("MeanCellHeight", meanCellHeight);
            a("MeanCellWidth", meanCellWidth);
            a("IsInteger", isInteger);
            a("TableKind", tableKind);
            a("PrimaryField", primaryField);
        }
    };
    State state;

    HRESULT get_Width(int32_t* width) override { return give(width, state.width); }
    HRESULT put_Width(int32_t width) override { return set(state.width, width); }
    HRESULT get_Height(int32_t* height) override { return give(height, state.height); }
    HRESULT put_Height(int32_t height) override { return set(state.height, height); }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, state.pixelType); }
    HRESULT put_PixelType(rstPixelType type) override { return set(state.pixelType, type); }
    HRESULT get_NoDataValue(VARIANT* value) override {
        if (!value) return E_POINTER;
        return guarded([&] { *value = Variant(state.noDataValue).detach(); });
    }
    HRESULT put_NoDataValue(VARIANT value) override { return set(state.noDataValue, value); }
    HRESULT get_MeanCellHeight(double* height) override { return give(height, state.meanCellHeight); }
    HRESULT get_MeanCellWidth(double* width) override { return give(width, state.meanCellWidth); }
    HRESULT put_MeanCellHeight(double height) override { return set(state.meanCellHeight, height); }
    HRESULT put_MeanCellWidth(double width) override { return set(state.meanCellWidth, width); }
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override { return give(integer, state.isInteger); }
    HRESULT put_IsInteger(VARIANT_BOOL integer) override { return set(state.isInteger, integer); }
    HRESULT get_TableKind(int32_t* kind) override { return give(kind, state.tableKind); }
    HRESULT put_TableKind(int32_t kind) override { return set(state.tableKind, kind); }
    HRESULT get_PrimaryField(int32_t* field) override { return give(field, state.primaryField); }
    HRESULT put_PrimaryField(int32_t field) override { return set(state.primaryField, field); }
};
REGISTER_CLASS(DERasterBand);

class DETable final : public DataElement<DETable, TableElement<DETable>> {
public:
    static constexpr Guid clsid = classes::DETable;
    static constexpr auto className = "DETable";
    static constexpr Versions versions{1};
    struct State : ElementState, TableState {
        void fields(auto& a) {
            elementFields(a);
            tableFields(a);
        }
    };
    State state;
};
REGISTER_CLASS(DETable);

class DERasterCatalog final : public DataElement<DERasterCatalog, GeoElement<DERasterCatalog>,
                                                 TableElement<DERasterCatalog>, IDERasterCatalog> {
public:
    static constexpr Guid clsid = classes::DERasterCatalog;
    static constexpr auto className = "DERasterCatalog";
    static constexpr Versions versions{1};
    struct State : ElementState, GeoState, TableState {
        void fields(auto& a) {
            elementFields(a);
            geoFields(a);
            tableFields(a);
        }
    };
    State state;
};
REGISTER_CLASS(DERasterCatalog);

class DEWorkspace final : public DataElement<DEWorkspace, NamedElement<DEWorkspace>> {
public:
    static constexpr Guid clsid = classes::DEWorkspace;
    static constexpr auto className = "DEWorkspace";
    static constexpr Versions versions{1};
    struct State : ElementState, NameState {
        void fields(auto& a) {
            elementFields(a);
            nameFields(a);
        }
    };
    State state;
};
REGISTER_CLASS(DEWorkspace);

class DERasterDatasetType final
    : public DataElementType<DERasterDatasetType, IDEDatasetType, IDEGeoDatasetType, IDERasterDatasetType> {
public:
    static constexpr Guid clsid = classes::DERasterDatasetType, valueId = classes::DERasterDataset;
    static constexpr auto className = "DERasterDatasetType", valueName = "DERasterDataset";
    static constexpr uint32_t displayName = 610;
};
REGISTER_CLASS(DERasterDatasetType);

class DERasterBandType final : public DataElementType<DERasterBandType, IDEDatasetType, IDEGeoDatasetType> {
public:
    static constexpr Guid clsid = classes::DERasterBandType, valueId = classes::DERasterBand;
    static constexpr auto className = "DERasterBandType", valueName = "DERasterBand";
    static constexpr uint32_t displayName = 607;
};
REGISTER_CLASS(DERasterBandType);

// The name of a type, by which it is listed and made.
class GPName final : public Object<GPName, IGPName, IName> {
public:
    static constexpr Guid clsid = classes::GPName;
    static constexpr auto className = "GPName";

    HRESULT get_Name(BSTR* name) override { return give(name, name_); }
    HRESULT put_Name(BSTR name) override { return take(name_, name); }
    HRESULT get_DisplayName(BSTR* name) override { return give(name, displayName_); }
    HRESULT put_DisplayName(BSTR name) override { return take(displayName_, name); }
    HRESULT get_Description(BSTR* text) override { return give(text, description_); }
    HRESULT put_Description(BSTR text) override { return take(description_, text); }
    HRESULT get_Category(BSTR* category) override { return give(category, category_); }
    HRESULT put_Category(BSTR category) override { return take(category_, category); }
    HRESULT get_Factory(IGPDataTypeFactory** factory) override { return give(factory, factory_); }
    HRESULT putref_Factory(IGPDataTypeFactory* factory) override { return factory_ = Ref(factory), S_OK; }

    HRESULT put_NameString(BSTR text) override { return put_Name(text); }
    HRESULT get_NameString(BSTR* text) override { return get_Name(text); }
    HRESULT Open(IUnknown** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        return guarded([&] {
            if (!factory_) fail(E_FAIL, "The name doesn't say who makes the type.");
            Ref<IGPDataType> type;
            check(factory_->GetDataType(Bstr(name_), type.out()));
            return give(object, type);
        });
    }

private:
    HRESULT take(std::string& field, BSTR text) {
        return guarded([&] { field = bstrToUtf8(text); });
    }

    std::string name_, displayName_, description_, category_;
    Ref<IGPDataTypeFactory> factory_;
};
REGISTER_CLASS(GPName);

}  // namespace
}  // namespace vexa

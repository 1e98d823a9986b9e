// The common base of data elements. An element lists the fields of its State once; storing, copying, comparing and
// describing it all use that list:
//
//     struct State : ElementState, GeoState {
//         std::string format;
//         void fields(auto& a) {
//             elementFields(a);
//             geoFields(a);
//             a("Format", format);
//         }
//     };
//     class DEPicture final : public DataElement<DEPicture, GeoElement<DEPicture>, IDEPicture> {
//     public:
//         static constexpr Guid clsid = ..., typeId = ...;     // typeId: the class of its type
//         static constexpr auto className = "DEPicture";
//         static constexpr Versions versions{1};
//         State state;
//         PROPERTY(BSTR, Format, state.format);
//     };
//
// Tools can also read each field as a property by its name.
#pragma once

#include <vexa/data_elements.h>

#include "platform/core/containers.h"
#include "platform/core/metadata_set.h"
#include "platform/core/path.h"
#include "platform/core/persisted.h"

namespace vexa {

struct ElementState {
    std::string type, name, catalogPath;
    bool fullPropsRetrieved = false, metadataRetrieved = false, childrenExpanded = false;
    std::string metadata;  // XML
    Ref<IArray> children;

    void elementFields(auto& a) {
        a("ElementType", type);
        a("Name", name);
        a("CatalogPath", catalogPath);
        a("FullPropsRetrieved", fullPropsRetrieved);
        a("MetadataRetrieved", metadataRetrieved);
        a("ChildrenExpanded", childrenExpanded);
        a("Metadata", metadata);
        a("Children", children);
    }
};

// Finds a field by its name and gives its value as a VARIANT.
struct Describer : FormFacts<false, 0> {
    std::string_view requestedName;
    std::optional<Variant> fieldValue;

    explicit Describer(std::string_view name) : requestedName(name) {}
    bool option(const char*) const { return false; }
    template<class T> bool operator()(const char* name, T&& value, FieldOptions = {}) {
        if (equalNoCase(name, requestedName)) fieldValue = valueOf(value);
        return true;
    }

private:
    template<class T> static Variant valueOf(const T& value) {
        if constexpr (isAs<T>) return valueOf(value.value);
        else if constexpr (std::is_enum_v<T>) return static_cast<int32_t>(value);
        else return value;
    }
};

template<class Self, class... Parts>
class DataElement
    : public Object<Self, IGPValue, IGPDescribe, IDataElement, IMetadata, Parts..., PersistedInText<Self>> {
public:
    bool changed = false;

    // IGPValue
    HRESULT get_DataType(IGPDataType** type) override {
        if (!type) return E_POINTER;
        *type = nullptr;
        if constexpr (requires { Self::typeId; })
            return guarded([&] { return give(type, create<IGPDataType>(Self::typeId)); });
        return S_FALSE;
    }
    HRESULT IsEmpty(VARIANT_BOOL* empty) override { return give(empty, state().catalogPath.empty()); }
    HRESULT Empty() override {
        return guarded([&] { PersistedState<Self>::take(self(), {}); });
    }
    HRESULT GetAsText(BSTR* text) override { return give(text, state().catalogPath); }
    HRESULT SetAsText(BSTR text) override { return put_CatalogPath(text); }

    // IGPDescribe
    HRESULT Describe(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        if (!name || !*name) return E_INVALIDARG;
        return guarded([&] { return describe(bstrToUtf8(name), value); });
    }

    // IDataElement
    PROPERTY(BSTR, Type, state().type);
    PROPERTY(BSTR, Name, state().name);
    HRESULT get_CatalogPath(BSTR* path) override { return give(path, state().catalogPath); }
    HRESULT put_CatalogPath(BSTR path) override {
        return guarded([&] {
            keep(state().catalogPath, path);
            state().name = splitPath(state().catalogPath).name;
        });
    }
    PROPERTY_OBJECT(IArray, Children, state().children);
    PROPERTY(VARIANT_BOOL, ChildrenExpanded, state().childrenExpanded);
    PROPERTY(VARIANT_BOOL, MetadataRetrieved, state().metadataRetrieved);
    PROPERTY(VARIANT_BOOL, FullPropsRetrieved, state().fullPropsRetrieved);
    HRESULT GetPath(BSTR* folder) override { return give(folder, splitPath(state().catalogPath).folder); }
    HRESULT GetFile(BSTR* file) override { return give(file, splitPath(state().catalogPath).name); }
    HRESULT GetBaseName(BSTR* name) override { return give(name, stemOf(state().catalogPath)); }
    HRESULT GetExtension(BSTR* extension) override {
        const std::string dotted = extensionOf(state().catalogPath);
        return give(extension, std::string_view(dotted).substr(dotted.empty() ? 0 : 1));
    }

    // IMetadata
    HRESULT get_Metadata(IPropertySet** metadata) override {
        if (!metadata) return E_POINTER;
        return guarded([&] { return give(metadata, metadataFrom(state().metadata)); });
    }
    HRESULT put_Metadata(IPropertySet* metadata) override {
        if (!metadata) return E_INVALIDARG;
        return guarded([&] {
            state().metadata = documentOf(metadata);
            changed = state().metadataRetrieved = true;
        });
    }
    HRESULT Synchronize(int32_t, int32_t) override { return E_NOTIMPL; }  // an element doesn't open its data

    // Converts a value from the caller and stores it in a field. PROPERTY does so, too.
    template<class T, class Given> HRESULT keep(T& field, Given given) {
        return guarded([&] {
            if constexpr (std::is_same_v<T, std::string>) field = bstrToUtf8(given);
            else if constexpr (std::is_same_v<T, bool>) field = given != 0;
            else field = T(given);
            changed = true;
        });
    }
protected:
    using ObjectBase::guarded;

    // Answers S_FALSE, and leaves the value alone, when there is no such property.
    virtual HRESULT describe(const std::string& name, VARIANT* value) {
        Describer describer(name);
        state().fields(describer);
        if (!describer.fieldValue) return S_FALSE;
        *value = describer.fieldValue->detach();
        return S_OK;
    }

private:
    Self& self() { return static_cast<Self&>(*this); }
    auto& state() { return self().state; }
};

// ---- parts of elements

// The name objects that open the data. They aren't stored: the catalog path identifies the data, too.
struct NameState {
    Ref<IName> fullName, parentName;

    void nameFields(auto& a) {
        a("FullName", fullName, {.forms = 0, .shared = true});
        a("FullParentName", parentName, {.forms = 0, .shared = true});
    }
};
template<class Self> struct NamedElement : IDataElementImpl {
    OBJECT_PART(IDataElementImpl);

    HRESULT get_FullName(IName** name) override { return give(name, self().state.fullName); }
    HRESULT putref_FullName(IName* name) override { return self().keep(self().state.fullName, name); }
    HRESULT get_FullParentName(IName** name) override { return give(name, self().state.parentName); }
    HRESULT putref_FullParentName(IName* name) override { return self().keep(self().state.parentName, name); }
    HRESULT SetCatalogPath(BSTR path) override { return self().put_CatalogPath(path); }

private:
    Self& self() { return static_cast<Self&>(*this); }
};

struct GeoState {
    vexaDatasetType datasetType = 0;
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;

    void geoFields(auto& a) {
        a("DatasetType", datasetType);
        a("Extent", extent);
        a("SpatialReference", reference);
    }
};
template<class Self> struct GeoElement : IDEDataset4, IDEGeoDataset {
    OBJECT_PART(IDEDataset4, IDEGeoDataset);

    HRESULT get_DatasetType(vexaDatasetType* type) override { return give(type, self().state.datasetType); }
    HRESULT put_DatasetType(vexaDatasetType type) override { return self().keep(self().state.datasetType, type); }
    HRESULT get_Extent(IEnvelope** extent) override { return give(extent, self().state.extent); }
    HRESULT putref_Extent(IEnvelope* extent) override { return self().keep(self().state.extent, extent); }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, self().state.reference);
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        return self().keep(self().state.reference, reference);
    }

private:
    Self& self() { return static_cast<Self&>(*this); }
};

struct TableState {
    bool hasOID = false;
    std::string oidFieldName;
    Ref<IFields> columns;

    void tableFields(auto& a) {
        a("HasOID", hasOID);
        a("OIDFieldName", oidFieldName);
        a("Fields", columns);
    }
};
template<class Self> struct TableElement : IDETable {
    OBJECT_PART(IDETable);

    HRESULT get_HasOID(VARIANT_BOOL* has) override { return give(has, self().state.hasOID); }
    HRESULT put_HasOID(VARIANT_BOOL has) override { return self().keep(self().state.hasOID, has); }
    HRESULT get_OIDFieldName(BSTR* name) override { return give(name, self().state.oidFieldName); }
    HRESULT put_OIDFieldName(BSTR name) override { return self().keep(self().state.oidFieldName, name); }
    HRESULT get_Fields(IFields** fields) override { return give(fields, self().state.columns); }
    HRESULT putref_Fields(IFields* fields) override { return self().keep(self().state.columns, fields); }

private:
    Self& self() { return static_cast<Self&>(*this); }
};

}  // namespace vexa

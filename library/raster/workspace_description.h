// The description of a dataset or band (IMetadata). Its workspace stores it, under the name of the data.
#pragma once

#include <vexa/dataset.h>
#include <vexa/ref.h>

#include "platform/com/object.h"
#include "platform/com/text.h"

namespace vexa {

class WorkspaceDescription : public IMetadata, public IMetadataEdit, public INativeTypeInfo {
public:
    OBJECT_PART(IMetadata, IMetadataEdit, INativeTypeInfo);

    HRESULT get_Metadata(IPropertySet** metadata) override {
        if (!metadata) return E_POINTER;
        *metadata = nullptr;
        return pass(&IWorkspaceMetadataImpl::GetMetadata, metadata, S_OK);
    }
    HRESULT put_Metadata(IPropertySet* metadata) override {
        return metadata ? pass(&IWorkspaceMetadataImpl::PutMetadata, metadata, E_NOINTERFACE) : E_POINTER;
    }
    HRESULT get_CanEditMetadata(VARIANT_BOOL* can) override {
        if (!can) return E_POINTER;
        *can = VARIANT_TRUE;
        return pass(&IWorkspaceMetadataEditImpl::CanEditMetadata, can, E_NOINTERFACE);
    }
    HRESULT get_NativeType(INativeType** type) override {
        if (!type) return E_POINTER;
        *type = nullptr;
        return pass(&IWorkspaceNativeTypeInfoImpl::get_NativeType, type, S_FALSE);
    }

protected:
    struct DescribedData {
        vexaDatasetType type;
        std::string name;
    };
    virtual Ref<IWorkspace> describingWorkspace() = 0;  // null: the data belong to none
    virtual DescribedData describedData() = 0;

private:
    // Passes a call on to the workspace. `otherwise` is the answer if there is none, or if it stores no descriptions.
    template<class I, class T>
    HRESULT pass(HRESULT (I::*operation)(vexaDatasetType, BSTR, T), T argument, HRESULT otherwise) {
        return guarded([&] {
            const auto workspace = describingWorkspace().template query<I>();
            if (!workspace) return otherwise;
            const DescribedData data = describedData();
            return (workspace.get()->*operation)(data.type, Bstr(data.name), argument);
        });
    }
};

}  // namespace vexa

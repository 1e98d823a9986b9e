// The common part of the names of rasters and of bands: a text within a workspace, and how it is shown to people. A
// class of names has a State that begins with these fields, and defines its `datasetType`.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/core/persisted.h"

namespace vexa {

struct RasterNameState {
    std::string name, category, nameString;
    Ref<IWorkspaceName> workspace;

    void texts(auto& a) {
        a("Name", name);
        a("Category", category);
        a("NameString", nameString);
    }
};

// Opening is left to the class of names. There are no subsets unless the class overrides `get_SubsetNames`.
template<class Self> struct BasicRasterName : IName, IDatasetName {
    OBJECT_PART(IName, IDatasetName);

    HRESULT put_NameString(BSTR text) override {
        return guarded([&] { state().nameString = bstrToUtf8(text); });
    }
    HRESULT get_NameString(BSTR* text) override { return give(text, state().nameString); }
    HRESULT get_Name(BSTR* name) override { return give(name, state().name); }
    HRESULT put_Name(BSTR name) override {
        return guarded([&] { state().name = bstrToUtf8(name); });
    }
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, Self::datasetType); }
    HRESULT get_Category(BSTR* category) override { return give(category, state().category); }
    HRESULT put_Category(BSTR category) override {
        return guarded([&] { state().category = bstrToUtf8(category); });
    }
    HRESULT get_WorkspaceName(IWorkspaceName** name) override { return give(name, state().workspace); }
    HRESULT putref_WorkspaceName(IWorkspaceName* name) override { return state().workspace = Ref(name), S_OK; }
    HRESULT get_SubsetNames(IEnumDatasetName** names) override {
        return names ? (*names = nullptr, S_FALSE) : E_POINTER;
    }

private:
    auto& state() { return static_cast<Self&>(*this).state; }
};

// Passes a call on to another object. E_FAIL if the object is missing or doesn't have the interface.
template<class I, class Object, class... Wanted, class... Given>
HRESULT forward(const Ref<Object>& object, HRESULT (I::*operation)(Wanted...), Given... given) {
    const Ref<I> there = object.template query<I>();
    return there ? (there.get()->*operation)(given...) : E_FAIL;
}

}  // namespace vexa

// The part of a raster workspace that makes elements for itself and for its datasets.
#pragma once

#include <vexa/data_elements.h>

#include "platform/com/activation.h"
#include "platform/com/object.h"

namespace vexa {

// A base for workspace classes. Each method passes the workspace itself and the caller's arguments
// on to a builder, which fills the result; guarded wraps the creation and the query as well as the
// call.
struct WorkspaceElements : IWorkspaceDataElements2 {
    OBJECT_PART(IWorkspaceDataElements2);

    HRESULT get_WorkspaceElement(IDEBrowseOptions* options, IDataElement** element) final {
        return guarded([&] { return builder()->BuildWorkspaceElement(self().get(), options, element); });
    }
    HRESULT get_DatasetElement(IUnknown* name, IDEBrowseOptions* options, IDataElement** element) final {
        return guarded([&] { return builder()->BuildDatasetElement(self().get(), name, options, element); });
    }
    HRESULT get_DatasetElements(IDEBrowseOptions* options, IArray** elements) final {
        return guarded([&] { return builder()->BuildDatasetElements(self().get(), options, elements); });
    }

private:
    // Asks the whole object, not just this part, so the class that inherits from here has to offer
    // IWorkspace too.
    Ref<IWorkspace> self() { return queryAs<IWorkspace>(this); }
    // Every call makes a builder of its own, so nothing is kept between calls.
    static Ref<IDataElementBuilder> builder() { return create<IDataElementBuilder>(classes::DataElementBuilder); }
};

}  // namespace vexa

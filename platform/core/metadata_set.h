// Descriptions of data (IMetadata) between the property set that hosts hold and the XML document that is kept.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include <string>

namespace vexa {

Ref<IPropertySet> metadataFrom(const std::string& document);  // raises E_FAIL for a damaged one; an empty text is empty
// The names of any other property set are places in the document. `isPart`: of another one, where no document type may stand.
std::string documentOf(IPropertySet* metadata, bool isPart = false);

}  // namespace vexa

// Descriptions of data (IMetadata) between the property set that hosts hold and the XML document that is kept.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include <string>

namespace vexa {

Ref<IPropertySet> metadataFrom(const std::string& document);  // raises E_FAIL for a damaged one; an empty text is empty
std::string documentOf(IPropertySet* metadata);  // the names of any other property set are places in the document

}  // namespace vexa

// Converts metadata (IMetadata) between the property set that hosts hold and the XML document that is stored.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include <string>

namespace vexa {

// Raises E_FAIL for a damaged document; an empty text gives an empty set.
Ref<IPropertySet> metadataFrom(const std::string& document);
// Names of properties are paths in the document. `isPart`: the result goes into another document, where no document
// type may stand.
std::string documentOf(IPropertySet* metadata, bool isPart = false);

}  // namespace vexa

// Everything that a mosaic dataset says of itself, by the names that tools ask for: how its images are shown together, and
// what those who serve it to others shall allow.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include "platform/com/variant.h"

#include <optional>
#include <string>

namespace vexa {

// As the dataset was when it was looked at.
class MosaicDescription {
public:
    explicit MosaicDescription(const std::string& path);

    // Nothing when it is no property of a mosaic dataset. Raises E_FAIL for one that this dataset doesn't have.
    std::optional<Variant> find(const std::string& name) const;

private:
    Ref<IPropertySet> properties_, keyProperties_;
};

}  // namespace vexa

// All properties of a mosaic dataset, by the names that tools ask for: how its images are shown together, and what a
// server of the dataset allows.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include "platform/com/variant.h"

#include <optional>
#include <string>

namespace vexa {

// A snapshot of the dataset's properties at the time of creation.
class MosaicDescription {
public:
    explicit MosaicDescription(const std::string& path);

    // Empty when the name is no property of mosaic datasets. Raises E_FAIL for a property that this dataset doesn't
    // have.
    std::optional<Variant> find(const std::string& name) const;

private:
    Ref<IPropertySet> properties_, keyProperties_;
};

}  // namespace vexa

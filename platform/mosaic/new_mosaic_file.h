// The file of a new mosaic dataset, with its empty tables. It is built in a hidden folder, so that other processes
// never see half a dataset, and moved to its path when it is complete.
#pragma once

#include "platform/core/draft.h"
#include "platform/geometry/spatial_reference.h"

#include <string>

namespace vexa {

class NewMosaicFile {
public:
    NewMosaicFile(const std::string& path, const SpatialReference& reference);

    std::string draftPath() const;
    bool publish() const;  // false when another file has got this name meanwhile

private:
    const std::string path_;
    const Draft draft_;
};

}  // namespace vexa

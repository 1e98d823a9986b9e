// A scratch catalog that stores colour corrections for images outside of a mosaic dataset. It is deleted with this
// object; the images themselves and their own catalog stay unchanged.
#pragma once

#include "platform/core/scratch.h"
#include "platform/mosaic/mosaic_store.h"

namespace vexa {

class OwnCatalog {
public:
    // Images are numbered from 1. Those that can't be opened are left out.
    OwnCatalog(const std::vector<std::string>& images, const SpatialReference& reference);
    explicit OwnCatalog(const Table& other);  // keeps the ids of the rows
    void follow(const Table& other);          // takes over changes in `other`, and keeps the corrections

    Table table() const { return store_.catalog(); }

private:
    ScratchFileHelper folder_;  // declared first, so that the folder outlives the files in it
    MosaicStore store_;
};

}  // namespace vexa

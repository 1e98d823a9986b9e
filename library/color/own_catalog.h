// Images that are in no mosaic dataset have no place for their corrections. They get one, which goes with this: who holds it
// sees them corrected, and what they came from stays as it is.
#pragma once

#include "platform/core/scratch.h"
#include "platform/mosaic/mosaic_store.h"

namespace vexa {

class OwnCatalog {
public:
    // Their ids count from 1; those that can't be opened are left out.
    OwnCatalog(const std::vector<std::string>& images, const SpatialReference& reference);
    explicit OwnCatalog(const Table& other);  // its rows keep their ids
    void follow(const Table& other);          // as it is now; corrections stay

    Table table() const { return store_.catalog(); }

private:
    ScratchFileHelper folder_;  // goes last
    MosaicStore store_;
};

}  // namespace vexa

// The order in which large sets of equations are solved with little work: groups that lie between two halves come after these, and so
// on in each half.
#pragma once

#include "platform/geometry/shape.h"

#include <cstdint>
#include <vector>

namespace vexa {

// Groups that are solved together, once all those in its parts are.
struct DissectedPart {
    std::vector<int32_t> groups, parts;
};

// `near` tells of each group with which others it has to do, `places` where it lies: those that have to do with each other lie near each
// other. Parts come before those that they belong to; the last one has the rest, in which `last` groups stand that have to do with all.
std::vector<DissectedPart> dissect(const std::vector<std::vector<int32_t>>& near, const std::vector<Coord>& places,
                                   size_t last);

}  // namespace vexa

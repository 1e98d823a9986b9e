// Nested dissection (George 1973): the order in which a large sparse system is solved with little work. Groups that
// separate two halves are solved after both, and each half is cut in the same way.
#pragma once

#include "platform/geometry/shape.h"

#include <cstdint>
#include <vector>

namespace vexa {

// Groups of unknowns that are solved together, after all those in `parts`.
struct DissectedPart {
    std::vector<int32_t> groups, parts;
};

// `near` lists the groups that each group shares equations with. `places` has their positions: groups that share
// equations lie near each other. Parts come before those that they belong to. The final part holds the last `last`
// groups, which share equations with all.
std::vector<DissectedPart> dissect(const std::vector<std::vector<int32_t>>& near, const std::vector<Coord>& places,
                                   size_t last);

}  // namespace vexa

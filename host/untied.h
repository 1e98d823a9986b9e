// Finds groups of images that overlap on the map but share no tie points. Each group may be consistent in itself, but
// displaced against the other.
#pragma once

#include "host/registration_tables.h"

#include <vector>

namespace host {

struct Untied {
    std::vector<int64_t> images, otherImages;  // `images` is the smaller group
};
// Considers the images that the last adjustment has moved.
std::vector<Untied> untiedGroups(const RegistrationTables& tables);

}  // namespace host

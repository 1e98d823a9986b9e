// Groups of images that overlap on the map, and that no tie points join: each may be right in itself, and lie apart from the other.
#pragma once

#include "host/registration_tables.h"

#include <vector>

namespace host {

struct Untied {
    std::vector<int64_t> images, others;  // the former are fewer
};
// Among those that the last adjustment has moved.
std::vector<Untied> untiedGroups(const RegistrationTables& tables);

}  // namespace host

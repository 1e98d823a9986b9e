// How well the images of a mosaic dataset lie on one another: where each of them, as it is stored by now, shows the points that it has
// in common with others.
#pragma once

#include "host/registration_tables.h"

#include <array>
#include <optional>
#include <string>

namespace host {

struct Meeting {
    double usual = 0,
           worst = 0;  // metres between two images, in the middle of their points: of most pairs, and of the worst
    std::array<std::string, 2> farthest;  // the images of that pair
    double reach = 0;                     // metres from the middle of an image to its points, usually
    // So far apart nobody would take them for one map.
    bool isFar() const { return usual > reach / 4; }
};
std::optional<Meeting> meetingOf(const RegistrationTables& tables,
                                 const std::string& catalog);  // none without neighbours

// The part of what images show that lies where the heights below them end, so that nobody sees it.
double hiddenPartOf(const std::string& catalog);
bool standOnHeights(const std::string& catalog);  // and not all of them on level ground

std::string imageName(const RegistrationTables& tables, int64_t image);  // as the catalog calls it, for its file

}  // namespace host

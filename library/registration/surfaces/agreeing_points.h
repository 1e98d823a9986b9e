// Which adjusted points a surface can follow. Two photos agree on any height where one furrow was taken for the next, and nothing
// contradicts them; points that more photos see are checked by these. So what only two see has to lie like some of the points around it.
#pragma once

#include <vexa/geometry.h>

#include <cstdint>
#include <vector>

namespace vexa {

struct SeenPoint {
    WKSPointZ place{};
    int32_t sights = 0;  // 0: nobody tells
};

std::vector<SeenPoint> agreeingPoints(std::vector<SeenPoint> points);

}  // namespace vexa

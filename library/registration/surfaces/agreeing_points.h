// Chooses the adjusted points that a surface can follow. A point that only two photos see may have a wrong height, as
// when one furrow was matched with the next, and no third photo contradicts it. Such a point is only chosen if its
// height fits some of the points around it. Points that three or more photos see are reliable.
#pragma once

#include <vexa/geometry.h>

#include <cstdint>
#include <vector>

namespace vexa {

struct SeenPoint {
    WKSPointZ place{};
    int32_t sights = 0;  // 0: unknown
    double error = 0;    // standard deviation of the height
};

std::vector<SeenPoint> agreeingPoints(std::vector<SeenPoint> points);

}  // namespace vexa

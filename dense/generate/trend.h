// A smooth surface through the disparities that a coarser pass has found. The next pass moves one photo by it, so that it
// only has to look for what stands out from the surface: hills and slopes cost no time then. Trees and houses don't bend
// the surface, as the photo would be bent there, too.
#pragma once

#include "dense/generate/warp.h"

namespace vexa {

class Trend {
public:
    Trend() = default;  // 0 everywhere
    // `disparities` are in pixels of the window; not-a-number where none was found.
    Trend(const cv::Mat1f& disparities, const Window& window);

    double at(Coord place) const;  // as places are: without pixels

private:
    cv::Mat1d nodes_;
    Coord first_{};  // place of the first node
    double step_ = 1;
};

}  // namespace vexa

// A photo to be matched: its camera, and its pixels as OpenCV takes them.
#pragma once

#include "dense/generate/photo_rays.h"

#include <opencv2/core.hpp>

namespace vexa {

struct Photo {
    PhotoRays rays;
    cv::Mat pixels;  // bytes: one band, or red, green and blue; may be smaller than the photo
    cv::Mat1b mask;  // 0 where there is no data; empty when there is data everywhere
};

}  // namespace vexa

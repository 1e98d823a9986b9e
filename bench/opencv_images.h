// Pixels and masks of planes as OpenCV's images.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <opencv2/core.hpp>

#include <algorithm>

// The types of pixels that the benchmarks measure.
struct MeasuredType {
    const char* name;
    vexa::rstPixelType type;
    int opencv;
};
constexpr MeasuredType measuredTypes[] = {
    {"8-bit", vexa::PT_U8, CV_8U}, {"16-bit", vexa::PT_U16, CV_16U}, {"float", vexa::PT_F32, CV_32F}};

// The image refers to the plane's pixels.
inline cv::Mat imageOf(const vexa::Plane& plane) {
    const auto* const found = std::ranges::find(measuredTypes, plane.type, &MeasuredType::type);
    return cv::Mat(plane.height, plane.width, found->opencv, plane.pixels);
}
inline cv::Mat maskOf(const vexa::Plane& plane) {
    cv::Mat mask(plane.height, plane.width, CV_8U);
    for (size_t i = 0; i < plane.size(); ++i) mask.data[i] = plane.mask.isValid(i) ? 255 : 0;
    return mask;
}

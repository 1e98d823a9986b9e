/*
 * Feeds points to a sweep and hands on its triangles with heights, which are kept beside the net
 * under the same indices. Now and then add sheds finished triangles. The call to finish hands on
 * the rest and must come last.
 */
#include "platform/geometry/triangle_stream.h"

namespace vexa {

void TriangleStream::add(const WKSPointZ& point) {
    const Coord place{point.x, point.y};
    if (!net_.points.empty() && net_.points.back() == place) return;
    // The new point isn't in the net yet, as release would drop a point without triangles.
    if (net_.corners.size() > searchSize_) {
        const std::vector<int32_t> former =
            sweep_.release(point.x, [&](std::span<const int32_t, 3> corners) { hand(corners); });
        // The former indices ascend, so former[i] >= i and no height is overwritten before it is
        // read.
        for (size_t i = 0; i < former.size(); ++i) heights_[i] = heights_[former[i]];
        heights_.resize(former.size());
        constexpr size_t few = 3000;
        searchSize_ = 2 * net_.corners.size() + few;
    }
    net_.points.push_back(place);
    heights_.push_back(point.z);
    sweep_.add(static_cast<int32_t>(net_.points.size()) - 1);
}

void TriangleStream::finish() {
    for (size_t side = 0; side < net_.corners.size(); side += 3)
        hand(std::span<const int32_t, 3>(net_.corners.data() + side, 3));
    net_ = {};
}

void TriangleStream::hand(std::span<const int32_t, 3> corners) const {
    const auto at = [&](int32_t i) { return WKSPointZ{net_.points[i].x, net_.points[i].y, heights_[i]}; };
    use_({at(corners[0]), at(corners[1]), at(corners[2])});
}

}  // namespace vexa

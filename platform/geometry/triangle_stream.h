// Delaunay triangles between any number of points that come from left to right. Each triangle is handed on once no
// later point can change it, and then forgotten: only those near the last point need memory.
#pragma once

#include "platform/geometry/triangulation_sweep.h"

#include <vexa/geometry.h>

#include <array>

namespace vexa {

class TriangleStream {
public:
    using Corners = std::array<WKSPointZ, 3>;  // counterclockwise
    explicit TriangleStream(std::function<void(const Corners&)> use) : use_(std::move(use)) {}
    TriangleStream(const TriangleStream&) = delete;

    // Points come from left to right, and from bottom to top where x is equal. Of several at one place the first
    // counts.
    void add(const WKSPointZ& point);
    void finish();

private:
    void hand(std::span<const int32_t, 3> corners) const;

    const std::function<void(const Corners&)> use_;
    TriangleNet net_;
    std::vector<double> heights_;
    TriangulationSweep sweep_{net_};
    size_t searchSize_ = 0;  // the net is searched for finished triangles whenever it has as many sides
};

}  // namespace vexa

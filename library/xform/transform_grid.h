// A costly way of points, interpolated: exact at the nodes of a grid over a window, and between them wherever that comes
// close enough. Everything else goes the exact way, in one batch, so a point's result never depends on luck.
//
// Nodes lie on multiples of a power of two, so neighbouring windows share them and join without a seam. A grid that was
// made never changes: many threads may use it.
#pragma once

#include "platform/geometry/shape.h"

#include <functional>
#include <memory>

namespace vexa {

class TransformGrid {
public:
    using Exact = std::function<void(std::span<Coord>)>;

    // `cell`: what is read lies about this far apart, and between two nodes lie `cellsBetween` of them. Null where a grid
    // would cost more than it saves.
    static std::shared_ptr<const TransformGrid> over(const Box2& window, double cell, int32_t cellsBetween,
                                                     double tolerance, const Exact& exact);

    void apply(std::span<Coord> points, const Exact& exact) const;
    bool serves(const Box2& window, double cell, int32_t cellsBetween) const {
        return step_ == stepFor(cell, cellsBetween) && window_.holds(window);
    }

private:
    static double stepFor(double cell, int32_t cellsBetween);

    Box2 window_;
    double step_ = 0;  // between two nodes; a patch that is tested is two steps wide
    double left_ = 0, top_ = 0;
    int32_t columns_ = 0, rows_ = 0;  // of nodes
    std::vector<Coord> nodes_;
    std::vector<char> good_;  // patches that may be interpolated
};

}  // namespace vexa

// Interpolates a costly transform of points. It is exact at the nodes of a grid over a window, and interpolated between
// them where a test shows that this is close enough. All other points are transformed exactly, in one batch.
//
// The nodes lie on multiples of a power of two, so neighbouring windows share them and join without a seam. A grid
// never changes after it was made, so many threads may use it.
#pragma once

#include "platform/geometry/shape.h"

#include <functional>
#include <memory>

namespace vexa {

class TransformGrid {
public:
    using Exact = std::function<void(std::span<Coord>)>;

    // `cell` is the distance between the places that are read; two nodes lie `cellsBetween` cells apart. Null if a grid
    // would cost more than it saves.
    static std::shared_ptr<const TransformGrid> gridOver(const Box2& window, double cell, int32_t cellsBetween,
                                                         double tolerance, const Exact& exact);

    void apply(std::span<Coord> points, const Exact& exact) const;
    bool serves(const Box2& window, double cell, int32_t cellsBetween) const {
        return step_ == stepFor(cell, cellsBetween) && window_.holds(window);
    }

private:
    static double stepFor(double cell, int32_t cellsBetween);

    Box2 window_;
    double step_ = 0;  // distance of two nodes; the patches that are tested are two steps wide
    double left_ = 0, top_ = 0;
    int32_t columns_ = 0, rows_ = 0;  // number of nodes
    std::vector<Coord> nodes_;
    std::vector<char> good_;  // for each patch: whether it may be interpolated
};

}  // namespace vexa

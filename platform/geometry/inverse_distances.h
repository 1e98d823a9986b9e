// Interpolates between scattered points by inverse squared distances (Shepard 1968).
//
// All points have a weight, but distant ones are summed in groups by a tree with multipole expansions (Barnes and Hut
// 1986, Greengard and Rokhlin 1987). The error is less than a thousandth of the range of the values.
#pragma once

#include "platform/geometry/shape.h"

namespace vexa {

class InverseDistances {
public:
    // The values to interpolate are the heights (z) of the points.
    explicit InverseDistances(const Shape& points);

    // Uses the points within `reach` only; not-a-number when there are none.
    double valueAt(Coord place, double reach = INFINITY) const;

private:
    // Moments of a group of points: sums of d^j * conj(d)^k, where the complex number d leads from the group's centre
    // to a point.
    struct Moments {
        double m00 = 0, m11 = 0, m22 = 0;
        struct Complex {
            double re = 0, im = 0;
        } m10, m20, m30, m40, m21, m31;
        void add(Coord d, double weight);
        double sumAt(Complex u, double square) const;
    };
    struct Node {
        Coord centre;
        double radius = 0;
        int32_t firstPoint = 0, lastPoint = 0;  // range of its points
        // Index of the second child node, or 0 for a leaf; the first child follows its parent.
        int32_t secondChild = 0;
        Moments counts, values;
    };
    void build(std::vector<Node>& nodes, int32_t first, int32_t last);

    struct Point {
        Coord place;
        double value;
    };
    std::vector<Point> points_;
    std::vector<Node> nodes_;
    // Mean of all values, which are stored relative to it, so that the error doesn't grow with their size.
    double level_ = 0;
};

}  // namespace vexa

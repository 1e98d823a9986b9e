// What is known at scattered points, anywhere between them: the nearer a point is the more it counts, by the square of its distance.
//
// All points count, but far ones together: by how many there are, where, and how they lie around that. Next to the sum over each of
// them that is off by less than a thousandth of what the values differ by.
#pragma once

#include "platform/geometry/shape.h"

namespace vexa {

class InverseDistances {
public:
    // The values are the points' heights.
    explicit InverseDistances(const Shape& points);

    // Of the points within this distance; not-a-number when there are none.
    double at(Coord place, double reach = INFINITY) const;

private:
    // Sums over d^j times the conjugate of d^k, where d leads to a point as a complex number.
    struct Moments {
        double m00 = 0, m11 = 0, m22 = 0;
        struct Complex {
            double re = 0, im = 0;
        } m10, m20, m30, m40, m21, m31;
        void add(Coord d, double weight);
        double at(Complex u, double square) const;
    };
    struct Node {
        Coord centre;
        double radius = 0;
        int32_t first = 0, last = 0;  // of its points
        int32_t second = 0;           // its second half; the first one follows it. 0: it has none
        Moments counts, values;
    };
    void build(std::vector<Node>& nodes, int32_t first, int32_t last);

    struct Point {
        Coord place;
        double value;
    };
    std::vector<Point> points_;
    std::vector<Node> nodes_;
    double level_ = 0;  // values are kept from here, so that what is left out doesn't grow with them
};

}  // namespace vexa

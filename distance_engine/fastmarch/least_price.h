#pragma once
// What a way costs at the very least. Most ways that open cannot win, because another way into the same cell is better
// already. A bound in closed form tells that for a small part of what the search for the best crossing takes.
//
// Along the segment the value of the front changes evenly, by q for a unit of length, and the target lies at a distance h
// from the line of the segment. With an even cost r the best crossing lies where the way meets the line at the angle whose
// cosine is q / r, and the target gets the value at the foot of h plus h times the root of r^2 - q^2.

#include "distance_engine/fastmarch/ways.h"

#include <array>
#include <cmath>
#include <cstdlib>

namespace vexa::fmm {

class LeastPrice {
public:
    explicit LeastPrice(const Tiles& tiles)
        : tiles_(tiles), size_(tiles.settings().cellSize()),
          walking_(tiles.vertical ? std::get_if<VfHikingTime>(&tiles.settings().verticalFactor) : nullptr) {
        const DistanceSettings& settings = tiles.settings();
        known_ = !settings.geodesic && (!tiles.horizontal || std::holds_alternative<HfNone>(settings.horizontalFactor)) &&
                 (!tiles.vertical || walking_ || std::holds_alternative<VfNone>(settings.verticalFactor));
        for (int row = -farthest; row <= farthest; ++row)
            for (int column = -farthest; column <= farthest; ++column)
                for (Direction along = 0; along < directions; ++along)
                    shapes_[placeOf({column, row}, along)] = shapeOf({column, row}, offsetTo(along));
    }

    /// A value that no crossing of the way's segment undercuts. It need not be the best such value once it is `enough`.
    double operator()(const Way& way, double enough) const {
        if (!known_)
            return way.above;
        const Cell &a = tiles_.cells[way.a], &b = tiles_.cells[way.b], &target = tiles_.cells[way.target];
        const SourceCharacteristicsEntry& source = *tiles_.sources[a.source].characteristics;
        const Shape& shape = shapes_[placeOf(way.toA, way.along)];
        double rate = source.costMultiplier * std::max(target.cost, 0.0f) * (1 - 1e-9);  // less any rounding
        if (walking_) {
            rate *= walking_->timeScale;
            const double least = std::min(a.value, b.value) + rate * shape.height;
            if (least >= enough)
                return least;
            const double sign = source.towardsSource ? 1 : -1, here = tiles_.vertical[way.target];
            rate *= leastPace(sign * (tiles_.vertical[way.a] - here) * shape.perA,
                              sign * (tiles_.vertical[way.b] - here) * shape.perB);
        }
        const double q = (b.value - a.value) * shape.perSide, root = std::sqrt(std::max(rate * rate - q * q, 0.0));
        if (shape.foot * root <= shape.height * q)
            return a.value + rate * shape.a;
        if ((shape.foot - shape.side) * root >= shape.height * q)
            return b.value + rate * shape.b;
        return a.value + q * shape.foot + shape.height * root;
    }

private:
    static constexpr int farthest = 4;

    /// The triangle of a target and a segment: all lengths in map units.
    struct Shape {
        double a, b, side;  // from the target to both ends, and between those
        double perA, perB, perSide;  // one through them
        double height, foot;  // of the target above the line of the segment; from a to its foot
    };

    static int placeOf(const Offset& toA, Direction along) {
        constexpr int width = 2 * farthest + 1;
        return ((toA.rows + farthest) * width + toA.columns + farthest) * directions + along;
    }

    Shape shapeOf(const Offset& toA, const Offset& along) const {
        const Offset toB = toA + along;
        Shape shape{};
        shape.a = size_ * std::hypot(toA.columns, toA.rows);
        shape.b = size_ * std::hypot(toB.columns, toB.rows);
        shape.side = size_ * std::hypot(along.columns, along.rows);
        shape.perA = 1 / shape.a;
        shape.perB = 1 / shape.b;
        shape.perSide = 1 / shape.side;
        const double square = size_ * size_ * shape.perSide;
        shape.height = std::abs(toA.columns * along.rows - toA.rows * along.columns) * square;
        shape.foot = -(toA.columns * along.columns + toA.rows * along.rows) * square;
        return shape;
    }

    /// By how much, at the least, the slopes from one end of a segment to the other are harder than the easiest one. Where
    /// they lie on both sides of that, or near it, it may be among them.
    double leastPace(double slopeA, double slopeB) const {
        const double least = std::min(slopeA, slopeB), most = std::max(slopeA, slopeB);
        const double x = least >= 0 ? 3.5 * (least + 0.05) : most <= -0.05 ? -3.5 * (most + 0.05) : 0;
        return 1 + x + x * x / 2;  // less than e^x
    }

    const Tiles& tiles_;
    double size_;
    const VfHikingTime* walking_;
    bool known_;
    std::array<Shape, (2 * farthest + 1) * (2 * farthest + 1) * directions> shapes_;
};

}  // namespace vexa::fmm

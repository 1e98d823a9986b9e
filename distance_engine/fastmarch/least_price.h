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
        for (std::size_t i = 1; i < length_.size(); ++i) {
            length_[i] = std::sqrt(i);
            perRun_[i] = 1 / (size_ * length_[i]);
        }
    }

    /// A value that no crossing of the way's segment undercuts.
    double operator()(const Way& way) const {
        if (!known_)
            return way.above;
        const SourceCharacteristicsEntry& source = *tiles_.sources[tiles_.cells[way.a].source].characteristics;
        const double lengthA = length_[way.toA.squared()], lengthB = length_[way.toB.squared()];
        double rate = size_ * source.costMultiplier * std::max(tiles_.cells[way.target].cost, 0.0f);
        if (walking_) {
            const double sign = source.towardsSource ? 1 : -1, here = tiles_.vertical[way.target];
            rate *= leastPace(sign * (tiles_.vertical[way.a] - here) * perRun_[way.toA.squared()],
                              sign * (tiles_.vertical[way.b] - here) * perRun_[way.toB.squared()]);
        }
        rate *= 1 - 1e-9;  // roundings are no reason to drop a way

        // Lengths in cells from here on.
        const double valueA = tiles_.cells[way.a].value, valueB = tiles_.cells[way.b].value;
        if (way.a == way.b)
            return valueA + rate * lengthA;
        const int columns = way.toB.columns - way.toA.columns, rows = way.toB.rows - way.toA.rows;
        const double side = columns != 0 && rows != 0 ? squareRootOf2 : 1, perSide = 1 / side;
        const double q = (valueB - valueA) * perSide, root = std::sqrt(std::max(rate * rate - q * q, 0.0));
        const double h = std::abs(way.toA.columns * rows - way.toA.rows * columns) * perSide;
        const double foot = -(way.toA.columns * columns + way.toA.rows * rows) * perSide;  // from a
        if (foot * root <= h * q)
            return valueA + rate * lengthA;
        if ((foot - side) * root >= h * q)
            return valueB + rate * lengthB;
        return valueA + q * foot + h * root;
    }

private:
    /// The least factor on the slopes from one end of a segment to the other. Where those lie on both sides of the easiest
    /// slope, or near it, that one may be among them.
    double leastPace(double slopeA, double slopeB) const {
        const double least = std::min(slopeA, slopeB), most = std::max(slopeA, slopeB);
        const double x = least >= 0 ? 3.5 * (least + 0.05) : most <= -0.05 ? -3.5 * (most + 0.05) : 0;
        return walking_->timeScale * (1 + x + x * x / 2);  // less than e^x
    }

    const Tiles& tiles_;
    double size_;
    const VfHikingTime* walking_;
    bool known_;
    std::array<double, 64> length_{}, perRun_{};  // between cells, by its square; one through it in map units
};

}  // namespace vexa::fmm

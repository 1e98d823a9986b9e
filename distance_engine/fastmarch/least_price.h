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

    /// A value that no crossing of the way's segment undercuts. It need not be the best such value once it is `enough`.
    double operator()(const Way& way, double enough) const {
        if (!known_)
            return way.above;
        const Cell &a = tiles_.cells[way.a], &b = tiles_.cells[way.b], &target = tiles_.cells[way.target];
        const SourceCharacteristicsEntry& source = *tiles_.sources[a.source].characteristics;
        const int columns = way.toB.columns - way.toA.columns, rows = way.toB.rows - way.toA.rows;
        const double side = columns != 0 && rows != 0 ? squareRootOf2 : 1;
        const double perSide = columns != 0 && rows != 0 ? 0.5 * squareRootOf2 : 1;

        // All lengths are in cells. The line of the segment is h away, the foot of h lies that far from a.
        const double h = std::abs(way.toA.columns * rows - way.toA.rows * columns) * perSide;
        double rate = size_ * source.costMultiplier * std::max(target.cost, 0.0f) * (1 - 1e-9);  // less any rounding
        if (walking_) {
            rate *= walking_->timeScale;
            const double least = std::min(a.value, b.value) + rate * h;
            if (least >= enough)
                return least;
            const double sign = source.towardsSource ? 1 : -1, here = tiles_.vertical[way.target];
            rate *= leastPace(sign * (tiles_.vertical[way.a] - here) * perRun_[way.toA.squared()],
                              sign * (tiles_.vertical[way.b] - here) * perRun_[way.toB.squared()]);
        }
        const double foot = -(way.toA.columns * columns + way.toA.rows * rows) * perSide;
        const double q = (b.value - a.value) * perSide, root = std::sqrt(std::max(rate * rate - q * q, 0.0));
        if (foot * root <= h * q)
            return a.value + rate * length_[way.toA.squared()];
        if ((foot - side) * root >= h * q)
            return b.value + rate * length_[way.toB.squared()];
        return a.value + q * foot + h * root;
    }

private:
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
    std::array<double, 64> length_{}, perRun_{};  // between cells, by its square; one through it in map units
};

}  // namespace vexa::fmm

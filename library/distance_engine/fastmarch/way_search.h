#pragma once
// Computes the cost of ways. A way crosses the front at a point of a segment, and leads from there straight into an
// open cell. The search finds the best crossing for many ways in parallel: all quantities are stored in arrays, so that
// the factor laws process whole vectors.

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/segment_search.h"
#include "distance_engine/fastmarch/ways.h"

#include <array>
#include <span>

namespace vexa::fmm {

// The best crossing of a way: the value at its target, and the position `t` on the segment.
struct Crossing {
    double value, t;
    bool isRaised;  // the value was increased to lie above the front
};

class WaySearch {
public:
    static constexpr int maxWays = SegmentSearches::maxSegments;  // number of ways that are searched at once

    explicit WaySearch(const Tiles& tiles);

    // `valueWarning` is set if a way is free, or so cheap that its value had to be increased to lie above the front.
    void UpdateFromOnePoint(std::span<const Way> ways, Crossing* crossings, bool& valueWarning);
    void UpdateFromTwoPoints(std::span<const Way> ways, Crossing* crossings, bool& valueWarning);

    // Whether the direction of the way is forbidden in a cell that it crosses before its target. Prices consider the
    // target only. Touching the corner of such a cell is allowed.
    bool isBarred(const Way& way, double t) const;
    // Whether a direction raster is used, and neither the target nor any cell on the way to it has a cost.
    bool isFree(const Way& way, double t) const;

    // The vector on the map that leads from the target back to the point where the way crosses the front.
    MapVector vectorBack(const Way& way, double t) const;

private:
    using Numbers = std::array<double, maxWays>;
    // Several points on each way: point l of way w is at index l * stride_ + w.
    using Looks = SegmentSearches::Looks;
    using AngleFactors = void (*)(const HorizontalFactor&, int count, const double* __restrict angle,
                                  double* __restrict factor);
    using SlopeFactors = void (*)(const VerticalFactor&, int count, const double* __restrict rise,
                                  const double* __restrict run, double* __restrict factor);

    // The squared length of a vector that changes linearly along the segment: (a t + b) t + c.
    struct SquaredLengths {
        Numbers a, b, c;
        void set(int way, const Vector& atStart, const Vector& atEnd) {
            const Vector along = atEnd - atStart;
            a[way] = along.dot(along);
            b[way] = 2 * atStart.dot(along);
            c[way] = atStart.dot(atStart);
        }
        double squaredLengthAt(int way, double t) const { return (a[way] * t + b[way]) * t + c[way]; }
    };

    // Calls use(cell) for points on the way between its segment and its target, several in each cell.
    template<class Use> void forEachCellOn(const Way& way, double t, Use use) const {
        const double columns = interpolated(way.toA.columns, way.toB.columns, t),
                     rows = interpolated(way.toA.rows, way.toB.rows, t);
        const int looks =
            std::min(mostLooks, static_cast<int>(std::ceil(std::max(std::abs(columns), std::abs(rows)) * looksInCell)));
        for (int i = 1; i < looks; ++i) {
            const double part = static_cast<double>(i) / looks;
            const CellIndex cell =
                way.target + std::lround(rows * part) * tiles_.stride() + std::lround(columns * part);
            if (cell != way.target && cell != way.a && cell != way.b) use(cell);
        }
    }
    static constexpr int looksInCell = 4, mostLooks = looksInCell * reachOfWays;

    void prepare(std::span<const Way> ways, bool& valueWarning);
    void prepareWay(int i, const Way& way, bool& valueWarning);
    void price(int looks, const Looks& t, Looks& price, bool& valueWarning);
    Crossing crossing(int i, const SegmentMinimum& best) const {
        bool raised = false;
        const double value = raisedAbove(interpolated(value0_[i], value1_[i], best.t), best.value, raised);
        return {value, best.t, raised};
    }

    const Tiles& tiles_;
    CellGeometry geometry_;
    AngleFactors angleFactors_ = nullptr;
    SlopeFactors slopeFactors_ = nullptr;

    SegmentSearches searches_;
    int count_ = 0, stride_ = 0;
    Numbers value0_{}, value1_{};  // value of the front at both ends of the segment
    Numbers rate_{};               // cost per unit of length, without factors
    SquaredLengths length_{};
    Numbers direction_{};  // in the target cell, for the horizontal factor
    // The move, as the horizontal factor sees it, for both ends of the segment.
    Numbers east0_{}, north0_{}, east1_{}, north1_{};
    Looks angle_{};              // between the move and the cell's direction
    Numbers rise0_{}, rise1_{};  // height differences for the vertical factor
    // Horizontal length; on the spheroid the distance between points at the heights of the vertical raster.
    SquaredLengths run_{};
};

}  // namespace vexa::fmm

#pragma once
// What ways cost. A way crosses the front at a point of its segment and goes straight from there into an open cell; the
// search finds the best point. Many ways are searched in step: all quantities lie side by side in arrays, so that the
// laws of the factors run over whole arrays.

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/segment_search.h"
#include "distance_engine/fastmarch/ways.h"

#include <array>
#include <span>

namespace vexa::fmm {

// The best that a way can do: the value it brings to its target, crossing its segment at t.
struct Crossing {
    double value, t;
    bool raised;  // to lie above the front
};

class WaySearch {
public:
    static constexpr int most = SegmentSearches::most;  // ways at once

    explicit WaySearch(const Tiles& tiles);

    // Sets `warned` when a way is free, or so cheap that its value had to be raised above that of the front.
    void UpdateFromOnePoint(std::span<const Way> ways, Crossing* found, bool& warned);
    void UpdateFromTwoPoints(std::span<const Way> ways, Crossing* found, bool& warned);

    // Whether a cell that the way crosses before its target forbids its direction: prices ask the target alone. Ways
    // that hardly touch a corner of such a cell pass.
    bool isBarred(const Way& way, double t) const;
    // Whether directions count, and neither the target nor a cell that the way crosses before it has a cost.
    bool isFree(const Way& way, double t) const;

    // From the target to the point where the way crosses the front, on the map.
    MapVector back(const Way& way, double t) const;

private:
    using Numbers = std::array<double, most>;
    // Several points of every way: look l at way w stands at l * stride_ + w.
    using Looks = SegmentSearches::Looks;
    using AngleFactors = void (*)(const HorizontalFactor&, int count, const double* __restrict angle,
                                  double* __restrict factor);
    using SlopeFactors = void (*)(const VerticalFactor&, int count, const double* __restrict rise,
                                  const double* __restrict run, double* __restrict factor);

    // The square of a length that changes along the segment: (a t + b) t + c.
    struct SquaredLengths {
        Numbers a, b, c;
        void set(int way, const Vector& atStart, const Vector& atEnd) {
            const Vector along = atEnd - atStart;
            a[way] = along.dot(along);
            b[way] = 2 * atStart.dot(along);
            c[way] = atStart.dot(atStart);
        }
        double at(int way, double t) const { return (a[way] * t + b[way]) * t + c[way]; }
    };

    // use(cell) for points of the way between its segment and its target, several in a cell.
    template<class Use> void forEachCellOn(const Way& way, double t, Use use) const {
        const double columns = between(way.toA.columns, way.toB.columns, t),
                     rows = between(way.toA.rows, way.toB.rows, t);
        const int looks =
            std::min(mostLooks, static_cast<int>(std::ceil(std::max(std::abs(columns), std::abs(rows)) * looksInCell)));
        for (int i = 1; i < looks; ++i) {
            const double part = static_cast<double>(i) / looks;
            const CellIndex cell =
                way.target + std::lround(rows * part) * tiles_.stride() + std::lround(columns * part);
            if (cell != way.target && cell != way.a && cell != way.b) use(cell);
        }
    }
    static constexpr int looksInCell = 4, mostLooks = looksInCell * Surroundings::reach;

    void prepare(std::span<const Way> ways, bool& warned);
    void prepareWay(int i, const Way& way, bool& warned);
    void price(int looks, const Looks& t, Looks& price, bool& warned);
    Crossing crossing(int i, const SegmentMinimum& best) const {
        bool raised = false;
        const double value = raisedAbove(between(value0_[i], value1_[i], best.t), best.value, raised);
        return {value, best.t, raised};
    }

    const Tiles& tiles_;
    CellGeometry geometry_;
    AngleFactors angleFactors_ = nullptr;
    SlopeFactors slopeFactors_ = nullptr;

    SegmentSearches searches_;
    int count_ = 0, stride_ = 0;
    Numbers value0_{}, value1_{};  // of the front at both ends
    Numbers rate_{};               // cost of a unit of length without factors
    SquaredLengths length_{};
    Numbers direction_{};                              // of the target, for the horizontal factor
    Numbers east0_{}, north0_{}, east1_{}, north1_{};  // the move as that factor sees it
    Looks angle_{};                                    // between the two
    Numbers rise0_{}, rise1_{};                        // as the vertical factor sees them
    SquaredLengths run_{};  // in the plane; on the spheroid between points at the heights of the vertical raster
};

}  // namespace vexa::fmm

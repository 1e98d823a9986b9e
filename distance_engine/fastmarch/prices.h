#pragma once
// What ways cost, many at once. A way crosses the front at a point of a segment, 0 to 1, and goes straight from there into
// an open cell. All quantities lie side by side in arrays, so that the laws of the factors run over whole arrays.

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/ways.h"

#include <array>

namespace vexa::fmm {

/// A square of a length that changes along the segment: (a t + b) t + c.
struct SquaredLengths {
    std::array<double, 64> a, b, c;

    void set(int way, const Vector& atStart, const Vector& atEnd) {
        const Vector along = atEnd - atStart;
        a[way] = along.dot(along);
        b[way] = 2 * atStart.dot(along);
        c[way] = atStart.dot(atStart);
    }
    double at(int way, double t) const { return (a[way] * t + b[way]) * t + c[way]; }
};

class Ways {
public:
    static constexpr int capacity = 64;
    using Numbers = std::array<double, capacity>;

    explicit Ways(const Tiles& tiles);

    int count() const { return count_; }
    bool full() const { return count_ == capacity; }
    void clear() { count_ = 0; }
    /// A way into `target` across the segment a-b; straight from a when both are the same. Places are relative to `origin`.
    void add(CellIndex origin, const Spot& target, const Spot& a, const Spot& b, const SourceCharacteristicsEntry& source,
             bool& warned);

    CellIndex target(int way) const { return target_[way]; }
    CellIndex from(int way) const { return from_[way]; }
    const SourceCharacteristicsEntry& source(int way) const { return *source_[way]; }
    /// The accumulated cost where a way crosses the front.
    double start(int way, double t) const { return between(value0_[way], value1_[way], t); }
    /// From the target to that point, on the map.
    MapVector back(int way, double t) const { return between(back0_[way], back1_[way], t); }

    /// The accumulated cost in the target of every way, each crossing its segment at its own point.
    void prices(const Numbers& t, Numbers& price, bool& warned) const;

private:
    using AngleFactors = void (*)(const HorizontalFactor&, int count, const Numbers& angle, Numbers& factor);
    using SlopeFactors = void (*)(const VerticalFactor&, int count, const Numbers& rise, const Numbers& run, Numbers& factor);

    const Tiles& tiles_;
    CellGeometry geometry_;
    AngleFactors angleFactors_ = nullptr;
    SlopeFactors slopeFactors_ = nullptr;

    int count_ = 0;
    std::array<CellIndex, capacity> target_, from_;
    std::array<const SourceCharacteristicsEntry*, capacity> source_;
    std::array<MapVector, capacity> back0_, back1_;
    Numbers value0_, value1_;
    Numbers rate_;  // cost of a unit of length without factors
    SquaredLengths length_;
    Numbers direction_;  // of the target, for the horizontal factor
    Numbers move0East_, move0North_, move1East_, move1North_;  // the move as that factor sees it
    Numbers rise0_, rise1_;  // as the vertical factor sees them
    SquaredLengths run_;  // in the plane; on the spheroid between points at the heights of the vertical raster
};

}  // namespace vexa::fmm

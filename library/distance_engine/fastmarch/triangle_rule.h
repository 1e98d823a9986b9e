#pragma once
// Fast marching on a surface in space: on terrain or on the spheroid. Two taken cells A and N and an open cell C that
// touches both form a triangle. The front crosses it as a straight line, and its arrival at C has a closed form (Kimmel
// and Sethian 1998).

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/offers.h"

#include <array>

namespace vexa::fmm {

// The arrival of the front at the third corner of a triangle.
struct TriangleArrival {
    double value;
    double start;  // value where the front came from; the arrival must be higher
    double t;      // where the front came through the opposite side, from N (0) to A (1)
};

// `toA` and `toN` are the vectors from the open corner C to the other two, which the front passed at `valueA` and
// `valueN`. `rate` is the cost per unit of length on the way to C.
inline TriangleArrival SolvePlainTriangle(const Vector& toA, const Vector& toN, double valueA, double valueN,
                                          double rate) {
    const auto cosine = [](double product, double lengths) { return std::clamp(product / lengths, -1.0, 1.0); };
    const auto sine = [](double cosine) { return std::sqrt(1 - cosine * cosine); };

    const Vector side = toA - toN;
    const double a = toA.length(), n = toN.length(), length = side.length();
    const double later = valueA - valueN;
    if (rate * length >= later) {
        // The angle between the front and the side N-A follows from the delay between N and A.
        const double sinTilt = later / (rate * length), cosTilt = sine(sinTilt);
        const double cosA = cosine(toA.dot(side), length * a), sinA = sine(cosA);
        const double cosN = -cosine(toN.dot(side), length * n), sinN = sine(cosN);
        // Cosine and sine of the angle at A minus the front's tilt.
        const double along = cosA * cosTilt + sinA * sinTilt;
        const double across = sinA * cosTilt - cosA * sinTilt;
        if (along >= 0 && cosN * cosTilt - sinN * sinTilt >= 0 && across >= 1e-7) {
            const double cosC = cosine(toA.dot(toN), a * n);
            const double p = (sine(cosC) * across - cosC * along) * n;
            return {valueA + rate * a * across, valueA, p / (a * along + p)};
        }
    }
    // The front doesn't come through the side, but around one of its ends.
    const double aroundA = valueA + rate * a, aroundN = valueN + rate * n;
    return aroundA > aroundN ? TriangleArrival{aroundN, valueN, 0} : TriangleArrival{aroundA, valueA, 1};
}

class TriangleRule {
public:
    explicit TriangleRule(const Tiles& tiles) : geometry_(tiles) {}

    void settle(FmmRunState&, bool&) const {}
    template<class PlaceOf>
    void offer(FmmRunState& run, const Taken& taken, PlaceOf placeOf, bool& valueWarning) const {
        const Tiles& tiles = run.tiles;
        // For the eight neighbours: which are open, which belong to the front, and their positions.
        std::array<const Cell*, directions> ring;
        std::array<Vector, directions> point;
        unsigned openNeighbours = 0, frontNeighbours = 0;
        for (Direction d = 0; d < directions; ++d) {
            const CellIndex cell = taken.cell + tiles.steps()[d];
            const CellPlace place = placeOf(cell);
            ring[d] = &tiles.cells[place];
            point[d] = geometry_.point(place, columnStep[d], rowStep[d]);
            openNeighbours |= static_cast<unsigned>(ring[d]->value > taken.value) << d;
            frontNeighbours |= static_cast<unsigned>(taken.isFrontWith(*ring[d], cell)) << d;
        }
        const Vector takenPoint = geometry_.point(placeOf(taken.cell), 0, 0);

        for (const Direction d : readingOrder) {
            if (!(openNeighbours >> d & 1)) continue;
            const double rate =
                taken.characteristics.costMultiplier * costOf(*ring[d], valueWarning) * geometry_.lengthScale();
            const Vector toTaken = takenPoint - point[d];
            TriangleArrival bestArrival{notReached, 0, 1};
            Direction secondCorner = d;
            const auto isBest = [&](TriangleArrival arrival, bool& raised) {
                arrival.value = raisedAbove(arrival.start, arrival.value, raised);
                if (!(arrival.value < bestArrival.value)) return false;
                bestArrival = arrival;
                return true;
            };
            // Several cells may legitimately be reached at the same value. Only a straight way without any increase
            // indicates a missing cost, so only that one gives a warning.
            bool isTogether = false, isFree = false;
            for (const Direction n : readingOrder) {
                if (!(frontNeighbours >> n & 1) || !spansTriangle(ring, d, n)) continue;
                if (isBest(SolvePlainTriangle(toTaken, point[n] - point[d], taken.value, ring[n]->value, rate),
                           isTogether))
                    secondCorner = n;
            }
            isBest({taken.value + rate * toTaken.length(), taken.value, 1}, isFree);
            if (!(bestArrival.value < ring[d]->value) || !(bestArrival.value <= taken.characteristics.capacity))
                continue;
            valueWarning |= isFree;
            const CellIndex target = taken.cell + tiles.steps()[d];
            CellIndex origin = taken.cell;
            if (const CellIndex other = origin + tiles.steps()[secondCorner]; secondCorner != d)
                origin = bestArrival.t < 0.5 ? ancestor(tiles, target, other, origin)
                                             : ancestor(tiles, target, origin, other);
            run.improve(target, origin, bestArrival.value,
                        {tiles.localDirection ? directionBack(tiles, taken.cell, d, secondCorner, bestArrival.t) : 0});
        }
    }

private:
    static constexpr std::array<Direction, directions> readingOrder = {5, 6, 7, 4, 0, 3, 2, 1};

    // Whether the neighbours in directions d (open) and n (taken) touch each other. If both are on the same side of the
    // taken cell, the corner between them must not be cut: all four cells of the square must be open ground.
    static bool spansTriangle(const std::array<const Cell*, directions>& ring, Direction d, Direction n) {
        const int turn = (n - d) & 7;
        if (turn == 1 || turn == 7) return isDiagonal(d) || ring[(d + 2 * (turn == 1 ? 1 : -1)) & 7]->value != closed;
        return (turn == 2 || turn == 6) && !isDiagonal(d);
    }

    float directionBack(const Tiles& tiles, CellIndex taken, Direction d, Direction secondCorner, double t) const {
        const Position a = tiles.positionOf(taken);
        const auto neighbour = [&](Direction to) { return Position{a.column + columnStep[to], a.row + rowStep[to]}; };
        const Position c = neighbour(d);
        const MapVector toTaken = geometry_.offset(c, a);
        return DirectionFromVector(
            secondCorner == d ? toTaken : interpolated(geometry_.offset(c, neighbour(secondCorner)), toTaken, t));
    }

    CellGeometry geometry_;
};

}  // namespace vexa::fmm

#pragma once
// The front on a surface in space: over hills, or on the spheroid. Two taken cells A and N and an open one C that
// touches both span a triangle, which the front crosses as a straight line. There is a closed form for its arrival at
// C.

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/offers.h"

#include <array>

namespace vexa::fmm {

// The front's arrival at the third corner of a triangle.
struct TriangleArrival {
    double value;
    double start;  // the value that it came from: the arrival must lie above it
    double t;      // where on the way from N (0) to A (1) it came through
};

// `toA` and `toN` lead from the open corner C to the other two, which the front passed at `valueA` and `valueN`;
// `rate` is the cost of a unit of length on the way to C.
inline TriangleArrival SolvePlainTriangle(const Vector& toA, const Vector& toN, double valueA, double valueN,
                                          double rate) {
    const auto cosine = [](double product, double lengths) { return std::clamp(product / lengths, -1.0, 1.0); };
    const auto sine = [](double cosine) { return std::sqrt(1 - cosine * cosine); };

    const Vector side = toA - toN;
    const double a = toA.length(), n = toN.length(), length = side.length();
    const double later = valueA - valueN;
    if (rate * length >= later) {
        // The front is tilted against the side N-A by as much as it reached A later than N.
        const double sinTilt = later / (rate * length), cosTilt = sine(sinTilt);
        const double cosA = cosine(toA.dot(side), length * a), sinA = sine(cosA);
        const double cosN = -cosine(toN.dot(side), length * n), sinN = sine(cosN);
        const double along = cosA * cosTilt + sinA * sinTilt;  // cosine and sine of the angle at A less the tilt
        const double across = sinA * cosTilt - cosA * sinTilt;
        if (along >= 0 && cosN * cosTilt - sinN * sinTilt >= 0 && across >= 1e-7) {
            const double cosC = cosine(toA.dot(toN), a * n);
            const double p = (sine(cosC) * across - cosC * along) * n;
            return {valueA + rate * a * across, valueA, p / (a * along + p)};
        }
    }
    // It doesn't come through the side but around one of its ends.
    const double aroundA = valueA + rate * a, aroundN = valueN + rate * n;
    return aroundA > aroundN ? TriangleArrival{aroundN, valueN, 0} : TriangleArrival{aroundA, valueA, 1};
}

class TriangleRule {
public:
    static constexpr int reach = 1;

    explicit TriangleRule(const Tiles& tiles) : geometry_(tiles) {}

    void settle(FmmRunState&, bool&) const {}
    void offer(FmmRunState& run, const Taken& taken, bool& warned) const {
        const Tiles& tiles = run.tiles;
        // A first look at the nine cells: which are open, which belong to the front, and where they lie.
        std::array<const Cell*, directions> ring;
        std::array<Vector, directions> point;
        unsigned open = 0, front = 0;
        for (Direction d = 0; d < directions; ++d) {
            const CellIndex place = taken.cell + tiles.steps()[d];
            ring[d] = &tiles.cells[place];
            point[d] = geometry_.point(place, columnStep[d], rowStep[d]);
            open |= static_cast<unsigned>(ring[d]->value > taken.value) << d;
            front |= static_cast<unsigned>(taken.isFrontWith(*ring[d], place)) << d;
        }
        const Vector here = geometry_.point(taken.cell, 0, 0);

        for (const Direction d : readingOrder) {
            if (!(open >> d & 1)) continue;
            const double rate =
                taken.characteristics.costMultiplier * costOf(*ring[d], warned) * geometry_.lengthScale();
            const Vector toHere = here - point[d];
            TriangleArrival best{notReached, 0, 1};
            Direction second = d;
            const auto isBest = [&](TriangleArrival arrival, bool& raised) {
                arrival.value = raisedAbove(arrival.start, arrival.value, raised);
                if (!(arrival.value < best.value)) return false;
                best = arrival;
                return true;
            };
            // A front may pass two cells at the same time, whatever they cost: only the straight way tells of costs.
            bool isTogether = false, isFree = false;
            for (const Direction n : readingOrder) {
                if (!(front >> n & 1) || !spansTriangle(ring, d, n)) continue;
                if (isBest(SolvePlainTriangle(toHere, point[n] - point[d], taken.value, ring[n]->value, rate),
                           isTogether))
                    second = n;
            }
            isBest({taken.value + rate * toHere.length(), taken.value, 1}, isFree);
            if (!(best.value < ring[d]->value) || !(best.value <= taken.characteristics.capacity)) continue;
            warned |= isFree;
            const CellIndex target = taken.cell + tiles.steps()[d];
            CellIndex from = taken.cell;
            if (const CellIndex other = from + tiles.steps()[second]; second != d)
                from = best.t < 0.5 ? ancestor(tiles, target, other, from) : ancestor(tiles, target, from, other);
            run.improve(target, from, best.value,
                        {tiles.localDirection ? back(tiles, taken.cell, d, second, best.t) : 0});
        }
    }

private:
    static constexpr std::array<Direction, directions> readingOrder = {5, 6, 7, 4, 0, 3, 2, 1};

    // Whether the neighbours in directions d (open) and n (taken) touch each other. Where both lie on one side of the
    // taken cell the corner between must not be cut: then the whole square of four has to be open ground.
    static bool spansTriangle(const std::array<const Cell*, directions>& ring, Direction d, Direction n) {
        const int turn = (n - d) & 7;
        if (turn == 1 || turn == 7) return isDiagonal(d) || ring[(d + 2 * (turn == 1 ? 1 : -1)) & 7]->value != closed;
        return (turn == 2 || turn == 6) && !isDiagonal(d);
    }

    float back(const Tiles& tiles, CellIndex taken, Direction d, Direction second, double t) const {
        const Position a = tiles.positionOf(taken);
        const auto neighbour = [&](Direction to) { return Position{a.column + columnStep[to], a.row + rowStep[to]}; };
        const Position c = neighbour(d);
        const MapVector toTaken = geometry_.offset(c, a);
        return DirectionFromVector(second == d ? toTaken : between(geometry_.offset(c, neighbour(second)), toTaken, t));
    }

    CellGeometry geometry_;
};

}  // namespace vexa::fmm

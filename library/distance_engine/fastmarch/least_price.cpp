/*
 * Computes the bound in two stages. The constructor reduces the horizontal and vertical laws to
 * one smallest factor and tabulates the triangles of targets and segments. A query multiplies that
 * factor by the target's cost, tries a cheap bound first, and then solves for the best crossing at
 * this constant rate. Each simplification has to err on the low side; a bound that is too high
 * would drop ways that could still win.
 */
#include "distance_engine/fastmarch/least_price.h"

#include <algorithm>
#include <cmath>

namespace vexa::fmm {

namespace {

// The smallest factor that a law can return; 0 if there is no positive lower bound.
double leastFactorOf(const HfNone&) { return 1; }
double leastFactorOf(const VfNone&) { return 1; }
double leastFactorOf(const HfBinary& law) { return law.zeroFactor; }
double leastFactorOf(const VfBinary& law) { return law.zeroFactor; }
double leastFactorOf(const HfForward& law) { return std::min(law.zeroFactor, law.sideFactor); }
double leastFactorOf(const VfHikingTime& law) { return law.timeScale; }
double leastFactorOf(const VfBidirHikingTime& law) { return 2 * law.timeScale; }

// A linear function has its minimum at one end, and its inverse where the function has its maximum.
double leastOnLine(double zeroFactor, double coefficient, double from, double to, bool inverse) {
    // With zeroFactor 1.5, coefficient -0.005 and angles from 0 to 150, the ends are 1.5 and 0.75.
    // The least is 0.75, or 1 / 1.5 = 0.67 for the inverse.
    const double a = zeroFactor + coefficient * from, b = zeroFactor + coefficient * to;
    return inverse ? 1 / std::max(a, b) : std::min(a, b);
}
double leastFactorOf(const HfLinear& law) {
    return leastOnLine(law.zeroFactor, law.coefficient, 0, law.cutAngle, false);
}
double leastFactorOf(const HfInverseLinear& law) {
    return leastOnLine(law.zeroFactor, law.coefficient, 0, law.cutAngle, true);
}
template<bool symmetric, bool inverse> double leastFactorOf(const VfLinearLaw<symmetric, inverse>& law) {
    // A symmetric law is taken over the size of the angle, so limits of -60 and 70 give the range
    // from 0 to 70.
    const double from = symmetric ? 0 : law.lowAngle;
    const double to = symmetric ? std::max(std::abs(law.lowAngle), std::abs(law.highAngle)) : law.highAngle;
    return leastOnLine(law.zeroFactor, law.coefficient, from, to, inverse);
}

double leastFactorOf(const TableFactorFunctionUniform& table) {
    double found = impossible;
    // An entry stands for a line of width 1 / scale, so both of its ends are tried. Value 2, slope
    // -0.5 and scale 2 give 2 and 1.75.
    for (const TableFactorFunctionUniform::Entry& entry : table.entries())
        found = std::min({found, entry.value, entry.value + entry.slope / table.scale()});
    return found;
}
double leastFactorOf(const HfTable& law) { return leastFactorOf(law.table); }
double leastFactorOf(const VfTable& law) { return leastFactorOf(law.table); }
double leastFactorOf(const VfCosSec& law) { return leastFactorOf(law.table); }

}  // namespace

LeastPrice::LeastPrice(const Tiles& tiles)
    : tiles_(tiles),
      width_(tiles.settings().cellWidth),
      height_(tiles.settings().cellHeight),
      walking_(tiles.vertical ? std::get_if<VfHikingTime>(&tiles.settings().verticalFactor) : nullptr) {
    // A falling line can have a negative minimum. It counts as 0, because with a negative rate
    // longer ways would look cheaper.
    const auto leastOf = [](const auto& factors) {
        return std::visit([](const auto& law) { return std::max(leastFactorOf(law), 0.0); }, factors);
    };
    if (tiles.horizontal)
        // Cells without a direction have the factor 1.
        leastFactor_ *= std::min(leastOf(tiles.settings().horizontalFactor), 1.0);
    if (tiles.vertical) leastFactor_ *= leastOf(tiles.settings().verticalFactor);
    leastFactor_ *= 1 - 1e-9;  // to allow for rounding

    // Queries index this table without a range check, so A must lie within maxOffset columns and
    // rows of the target.
    for (int row = -maxOffset; row <= maxOffset; ++row)
        for (int column = -maxOffset; column <= maxOffset; ++column)
            for (Direction along = 0; along < directions; ++along)
                shapes_[placeOf({column, row}, along)] = shapeOf({column, row}, offsetTo(along));
}

double LeastPrice::operator()(const Way& way, double sufficientValue) const {
    if (tiles_.settings().geodesic) return way.openingValue;
    const CellPlace atA = tiles_.placeOf(way.a), atB = tiles_.placeOf(way.b), here = tiles_.placeOf(way.target);
    const Cell &a = tiles_.cells[atA], &b = tiles_.cells[atB], &target = tiles_.cells[here];
    const SourceCharacteristicsEntry& source = *tiles_.sources[a.source].characteristics;
    const Shape& shape = shapes_[placeOf(way.toA, way.segmentDirection)];
    double rate = source.costMultiplier * std::max(target.cost, 0.0f) * leastFactor_;
    // No point of the segment is nearer than its line, and no value on it is below that of the
    // lower end.
    const double least = std::min(a.value, b.value) + rate * shape.height;
    if (least >= sufficientValue) return std::max(least, way.openingValue);
    if (walking_) {
        // The sign gives the slopes in the direction of walking, with uphill positive.
        const double sign = source.towardsSource ? 1 : -1, height = tiles_.vertical[here];
        rate *= leastPace(sign * (tiles_.vertical[atA] - height) * shape.perA,
                          sign * (tiles_.vertical[atB] - height) * shape.perB);
    }
    const auto best = [&] {
        // The root is 0 if the value changes along the segment at least as fast as the rate. The
        // tests below then choose the lower end.
        const double q = (b.value - a.value) * shape.perSide, root = std::sqrt(std::max(rate * rate - q * q, 0.0));
        // The best crossing lies foot - height * q / root away from A. Both tests compare this
        // with the segment's ends, multiplied by root to avoid dividing by zero. With foot 0,
        // height, side and rate 1, a 10 and b 9.4, q is -0.6 and root 0.8: the crossing lies at
        // 0.75 and gives 10.8.
        if (shape.foot * root <= shape.height * q) return a.value + rate * shape.a;
        if ((shape.foot - shape.side) * root >= shape.height * q) return b.value + rate * shape.b;
        return a.value + q * shape.foot + shape.height * root;
    };
    return std::max(best(), way.openingValue);
}

// A lower bound for the relative walking time on slopes between the two given ones. It is 1 if the easiest slope lies
// between them or nearby.
double LeastPrice::leastPace(double slopeA, double slopeB) {
    const double least = std::min(slopeA, slopeB), most = std::max(slopeA, slopeB);
    // Between the ends the distance is shorter than interpolated, so slopes there can be steeper
    // than at both ends. That is harmless uphill, but slightly negative slopes may reach the
    // easiest one, -0.05, hence the limit 0 instead of -0.05. Slopes 0.15 and 0.25 give x = 0.7
    // and a pace of 1.945.
    const double x = least >= 0 ? 3.5 * (least + 0.05) : most <= -0.05 ? -3.5 * (most + 0.05) : 0;
    return 1 + x + x * x / 2;  // less than e^x
}

LeastPrice::Shape LeastPrice::shapeOf(const Offset& toA, const Offset& along) const {
    const auto placed = [&](const Offset& offset) { return Vector{offset.columns * width_, offset.rows * height_}; };
    const Vector a = placed(toA), side = placed(along);
    Shape shape{};
    shape.a = a.length();
    shape.b = placed(toA + along).length();
    shape.side = side.length();
    shape.perA = 1 / shape.a;
    shape.perB = 1 / shape.b;
    shape.perSide = 1 / shape.side;
    shape.height = std::abs(a.x * side.y - a.y * side.x) * shape.perSide;
    // Negative or greater than side if the foot lies outside the segment.
    shape.foot = -a.dot(side) * shape.perSide;
    return shape;
}

}  // namespace vexa::fmm

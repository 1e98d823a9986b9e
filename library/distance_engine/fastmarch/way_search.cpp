/*
 * Prices ways from a segment of the front into an open cell, a batch at a time. Each update first
 * stores the terms of every way at both ends of its segment, then prices points between them by
 * interpolation, either at t = 0 only or in turns with the segment search. The arrays belong to
 * the object and are overwritten by the next batch, so batches can't overlap. The checks for
 * barred and free ways follow a single way cell by cell and don't depend on a prepared batch.
 */
#include "distance_engine/fastmarch/way_search.h"

namespace vexa::fmm {

namespace {

// Evaluates a law for an array of moves.
template<class Law> struct Factors {
    VEXA_WIDE_VECTORS static void ofAngles(const HorizontalFactor& chosen, int count, const double* __restrict angle,
                                           double* __restrict factor) {
        // The pointer is null if the variant holds another law. The constructor picks this
        // function by visiting the same setting, so the type of law must not change while the
        // search is in use.
        const Law& law = *std::get_if<Law>(&chosen);
        for (int i = 0; i < count; ++i) factor[i] = law(angle[i]);
    }
    VEXA_WIDE_VECTORS static void ofSlopes(const VerticalFactor& chosen, int count, const double* __restrict rise,
                                           const double* __restrict run, double* __restrict factor) {
        const Law& law = *std::get_if<Law>(&chosen);
        for (int i = 0; i < count; ++i) factor[i] = law(rise[i], run[i]);
    }
};

// East comes first, so that angles count from north. Negative ones are brought into the range up
// to 360: -90 becomes 270.
inline double azimuthOf(double east, double north) {
    const double azimuth = arcTangent(east, north) * degreesPerRadian;
    return azimuth < 0 ? azimuth + 360 : azimuth;
}

}  // namespace

WaySearch::WaySearch(const Tiles& tiles) : tiles_(tiles), geometry_(tiles) {
    // Without a raster, or with a law that does nothing, the pointer stays null. Pricing then
    // skips this factor, and for the horizontal one isBarred and isFree return false at once.
    if (tiles.horizontal)
        angleFactors_ = std::visit(
            []<class Law>(const Law&) -> AngleFactors {
                return std::is_same_v<Law, HfNone> ? nullptr : &Factors<Law>::ofAngles;
            },
            tiles.settings().horizontalFactor);
    if (tiles.vertical)
        slopeFactors_ = std::visit(
            []<class Law>(const Law&) -> SlopeFactors {
                return std::is_same_v<Law, VfNone> ? nullptr : &Factors<Law>::ofSlopes;
            },
            tiles.settings().verticalFactor);
}

// Only the end at `a` is priced, but prepareWay also reads `b`, which must therefore be a valid
// cell too.
void WaySearch::UpdateFromOnePoint(std::span<const Way> ways, Crossing* crossings, bool& valueWarning) {
    prepare(ways, valueWarning);
    Looks t, prices;
    std::fill_n(t.begin(), stride_, 0.0);
    price(1, t, prices, valueWarning);
    for (int i = 0; i < count_; ++i) crossings[i] = crossing(i, {0, prices[i]});
}

void WaySearch::UpdateFromTwoPoints(std::span<const Way> ways, Crossing* crossings, bool& valueWarning) {
    prepare(ways, valueWarning);
    Looks t, prices;
    // The search gets the padded count, which is even and gives its points the same index layout
    // as price uses. Results of the padding are dropped below.
    searches_.start(stride_, t);
    // Prices 8 points per way at first and 2 in each of four further passes. The last prices must
    // reach narrow as well, since they may contain the best sample.
    do price(searches_.looks(), t, prices, valueWarning);
    while (searches_.narrow(prices, t));
    for (int i = 0; i < count_; ++i) crossings[i] = crossing(i, searches_.minimumOf(i));
}

bool WaySearch::isBarred(const Way& way, double t) const {
    if (!angleFactors_ || way.a == way.b) return false;
    const double sign = tiles_.sources[tiles_.cells[way.a].source].characteristics->towardsSource ? 1 : -1;
    const MapVector back = this->vectorBack(way, t);
    const double azimuth = azimuthOf(sign * back.east, sign * back.north);
    std::array<double, mostLooks> angle{}, factor{};
    // forEachCellOn makes fewer than mostLooks calls, so the arrays can't overflow. Cells with a
    // negative direction have none and can't bar the way.
    int count = 0;
    forEachCellOn(way, t, [&](CellIndex cell) {
        if (tiles_.horizontal[cell] >= 0) angle[count++] = relativeAngle(tiles_.horizontal[cell], azimuth);
    });
    angleFactors_(tiles_.settings().horizontalFactor, count, angle.data(), factor.data());
    // Only the first `count` factors are filled. If no cell was visited, the range is empty and
    // the way isn't barred.
    return std::find(factor.begin(), factor.begin() + count, impossible) != factor.begin() + count;
}

bool WaySearch::isFree(const Way& way, double t) const {
    if (!angleFactors_ || tiles_.cells[way.target].cost > 0) return false;
    // Stays true if no cell lies between the segment and the target; the target alone decides
    // then.
    bool free = true;
    forEachCellOn(way, t, [&](CellIndex cell) { free &= !(tiles_.cells[cell].cost > 0); });
    return free;
}

MapVector WaySearch::vectorBack(const Way& way, double t) const {
    // Rows count downwards and north upwards, hence the minus: one row up (-1) with a cell height
    // of 10 gives north = 10.
    if (!geometry_.geodesic())
        return interpolated(MapVector{way.toA.columns * geometry_.width(), -way.toA.rows * geometry_.height()},
                            MapVector{way.toB.columns * geometry_.width(), -way.toB.rows * geometry_.height()}, t);
    const Position target = tiles_.positionOf(way.target);
    const auto to = [&](const Offset& offset) {
        return geometry_.offset(target, {target.column + offset.columns, target.row + offset.rows});
    };
    return interpolated(to(way.toA), to(way.toB), t);
}

void WaySearch::prepare(std::span<const Way> ways, bool& valueWarning) {
    count_ = static_cast<int>(ways.size());
    // 5 ways give a stride of 8, and 64 stay 64, so the arrays suffice. The padding entries keep
    // whatever an earlier batch left there.
    stride_ = (count_ + 3) & ~3;  // rounded up to whole vectors
    for (int i = 0; i < count_; ++i) prepareWay(i, ways[i], valueWarning);
}

void WaySearch::prepareWay(int i, const Way& way, bool& valueWarning) {
    const CellPlace a = tiles_.placeOf(way.a), b = tiles_.placeOf(way.b), target = tiles_.placeOf(way.target);
    // The source of `a` decides for the whole way, even if `b` belongs to another one.
    const SourceCharacteristicsEntry& source = *tiles_.sources[tiles_.cells[a].source].characteristics;
    value0_[i] = tiles_.cells[a].value;
    value1_[i] = tiles_.cells[b].value;
    rate_[i] = source.costMultiplier * geometry_.lengthScale() * costOf(tiles_.cells[target], valueWarning);

    const Vector here = geometry_.point(target, 0, 0);
    const Vector toA = geometry_.point(a, way.toA.columns, way.toA.rows) - here;
    const Vector toB = geometry_.point(b, way.toB.columns, way.toB.rows) - here;
    length_.set(i, toA, toB);

    const double sign = source.towardsSource ? 1 : -1;  // with `towardsSource`, the move is the way back
    if (angleFactors_) {
        const MapVector back0 = vectorBack(way, 0), back1 = vectorBack(way, 1);
        direction_[i] = tiles_.horizontal[target];
        east0_[i] = sign * back0.east;
        north0_[i] = sign * back0.north;
        east1_[i] = sign * back1.east;
        north1_[i] = sign * back1.north;
    }
    if (slopeFactors_) {
        // From height 100 up to a target at 110 the rise is 10; with `towardsSource` it is -10.
        rise0_[i] = sign * (tiles_.vertical[a] - tiles_.vertical[target]);
        rise1_[i] = sign * (tiles_.vertical[b] - tiles_.vertical[target]);
        if (geometry_.geodesic()) {
            const auto point = [&](CellPlace cell) {
                const GeocentricPoint& p = tiles_.verticalPoint[cell];
                return Vector{p.x, p.y, p.z};
            };
            run_.set(i, point(a) - point(target), point(b) - point(target));
        } else {
            // Dropping z leaves the horizontal part of the move.
            run_.set(i, {toA.x, toA.y, 0}, {toB.x, toB.y, 0});
        }
    }
}

// The accumulated cost at the target of each way, if it crosses the front at `t`.
VEXA_WIDE_VECTORS void WaySearch::price(int looks, const Looks& t, Looks& price, bool& valueWarning) {
    const int stride = stride_, count = looks * stride;
    const auto forEachLook = [&](auto work) {
        for (int look = 0; look < count; look += stride)
            for (int i = 0; i < stride; ++i) work(look + i, i, t[look + i]);
    };
    Looks length, factor;
    forEachLook([&](int index, int i, double t) { length[index] = std::sqrt(length_.squaredLengthAt(i, t)); });

    if (slopeFactors_) {
        Looks rise, run;
        const bool geodesic = geometry_.geodesic();
        forEachLook([&](int at, int i, double t) { rise[at] = interpolated(rise0_[i], rise1_[i], t); });
        // In the remaining case `length` itself is passed as the run, and `run` stays unfilled.
        if (geodesic || tiles_.surface)
            forEachLook([&](int at, int i, double t) {
                const double chord = run_.squaredLengthAt(i, t);
                // On the spheroid the chord includes the rise: a squared chord of 25 and a rise of
                // 3 give a run of 4. Rounding could make the difference negative, so it is limited
                // to 0 before the root.
                run[at] = std::sqrt(geodesic ? std::max(chord - rise[at] * rise[at], 0.0) : chord);
            });
        slopeFactors_(tiles_.settings().verticalFactor, count, rise.data(),
                      geodesic || tiles_.surface ? run.data() : length.data(), factor.data());
    } else {
        std::fill_n(factor.begin(), count, 1.0);
    }

    if (angleFactors_) {
        Looks byAngle;
        // The vector is interpolated, not the azimuth: halfway between 350 and 10 degrees the mean
        // of the angles would be 180.
        forEachLook([&](int at, int i, double t) {
            angle_[at] = relativeAngle(direction_[i], azimuthOf(interpolated(east0_[i], east1_[i], t),
                                                                interpolated(north0_[i], north1_[i], t)));
        });
        angleFactors_(tiles_.settings().horizontalFactor, count, angle_.data(), byAngle.data());
        forEachLook([&](int at, int i, double) {
            const double other = direction_[i] < 0 ? 1 : byAngle[at];  // for cells without a direction
            // A forbidden move stays forbidden even if the other factor is 0. Two negative factors don't give a
            // positive one.
            factor[at] =
                (factor[at] == impossible) | (other == impossible) ? impossible : factor[at] * std::max(other, 0.0);
        });
    }

    int freeWayCount = 0;
    forEachLook([&](int at, int i, double t) {
        // A factor too small for a float, such as 1e-50, counts as 0, and so does a negative one.
        // The way then costs only its start value, which crossing() raises above the front.
        // Infinity times 0 is NaN, for which the comparison below is false, so the price becomes
        // `impossible`.
        const double start = interpolated(value0_[i], value1_[i], t),
                     way = length[at] * (rate_[i] * factor[at]) + start;
        const bool isFree = !(static_cast<float>(factor[at]) > 0);
        // An infinite cost or factor forbids the way, even if another term is 0.
        price[at] = std::abs(way) < impossible ? (isFree ? start : way) : impossible;
        // Padding entries hold stale values and must not cause a warning.
        freeWayCount += isFree & (i < count_);
    });
    valueWarning |= freeWayCount > 0;
}

}  // namespace vexa::fmm

/*
 * Prices up to 64 candidate moves side by side, one array slot per move. The constructor fixes
 * which factor laws apply. Each call of add() then stores what a way needs at both ends of its
 * segment, and prices() interpolates between those ends for a given t and combines start value,
 * length, rate and factors. Slots stay filled until clear() resets the count, so prices() can run
 * repeatedly over the same ways with other t. The tiles are held by reference and must outlive the
 * object.
 */
#include "distance_engine/fastmarch/prices.h"

namespace vexa::fmm {

Ways::Ways(const Tiles& tiles) : tiles_(tiles), geometry_(tiles) {
    // Only the type of the law is used here. The lambda returned captures nothing, so it converts
    // to a plain function pointer, and the law's parameters are fetched from the settings at each
    // call. A null pointer, from HfNone or a missing raster, makes prices() use a factor of 1.
    if (tiles.horizontal)
        angleFactors_ = std::visit([](const auto& chosen) -> AngleFactors {
            using Law = std::decay_t<decltype(chosen)>;
            if constexpr (std::is_same_v<Law, HfNone>)
                return nullptr;
            else
                return [](const HorizontalFactor& factors, int count, const Numbers& angle, Numbers& factor) {
                    // Throws std::bad_variant_access if the settings hold another law by now than
                    // when the pointer was chosen.
                    const Law& law = std::get<Law>(factors);
                    for (int i = 0; i < count; ++i)
                        factor[i] = law(angle[i]);
                };
        }, tiles.settings().horizontalFactor);
    if (tiles.vertical)
        slopeFactors_ = std::visit([](const auto& chosen) -> SlopeFactors {
            using Law = std::decay_t<decltype(chosen)>;
            if constexpr (std::is_same_v<Law, VfNone>)
                return nullptr;
            else
                return [](const VerticalFactor& factors, int count, const Numbers& rise, const Numbers& run, Numbers& factor) {
                    const Law& law = std::get<Law>(factors);
                    for (int i = 0; i < count; ++i)
                        factor[i] = law(rise[i], run[i]);
                };
        }, tiles.settings().verticalFactor);
}

void Ways::add(CellIndex origin, const Spot& target, const Spot& a, const Spot& b,
               const SourceCharacteristicsEntry& source, bool& warned) {
    // There is no bounds check, so the caller has to test full() before adding.
    const int i = count_++;
    target_[i] = target.cell;
    from_[i] = a.cell;
    // Only the address is kept: the entry must stay in place as long as the way is in use.
    source_[i] = &source;
    value0_[i] = tiles_.cells[a.cell].value;
    value1_[i] = tiles_.cells[b.cell].value;
    // Only the target's cost enters, not those of a and b. With a multiplier of 2, a length scale
    // of 1 and a cost of 3, the rate is 6 per unit of length.
    rate_[i] = source.costMultiplier * geometry_.lengthScale() * costOf(tiles_.cells[target.cell], warned);

    const Vector here = geometry_.point(target.cell, target.column, target.row);
    const Vector toA = geometry_.point(a.cell, a.column, a.row) - here, toB = geometry_.point(b.cell, b.column, b.row) - here;
    // Keeps the square of the length as a polynomial in t. For toA (1, 0, 0) and toB (1, 1, 0) the
    // coefficients are 1, 0 and 1, so t = 0.5 gives 1.25 and a length of about 1.118.
    length_.set(i, toA, toB);
    if (geometry_.geodesic()) {
        const Position o = tiles_.positionOf(origin);
        const auto position = [&](const Spot& spot) { return Position{o.column + spot.column, o.row + spot.row}; };
        back0_[i] = geometry_.offset(position(target), position(a));
        back1_[i] = geometry_.offset(position(target), position(b));
    } else {
        back0_[i] = {toA.x, toA.y};
        back1_[i] = {toB.x, toB.y};
    }

    const double sign = source.towardsSource ? 1 : -1;  // the way back is the move towards the source
    if (angleFactors_) {
        direction_[i] = tiles_.horizontal[target.cell];
        move0East_[i] = sign * back0_[i].east;
        move0North_[i] = sign * back0_[i].north;
        move1East_[i] = sign * back1_[i].east;
        move1North_[i] = sign * back1_[i].north;
    }
    if (slopeFactors_) {
        // With 10 at the target and 14 at a, the rise is 4 when travelling towards the source and
        // -4 when travelling away from it.
        rise0_[i] = sign * (tiles_.vertical[a.cell] - tiles_.vertical[target.cell]);
        rise1_[i] = sign * (tiles_.vertical[b.cell] - tiles_.vertical[target.cell]);
        if (geometry_.geodesic()) {
            const auto point = [&](const Spot& spot) {
                const GeocentricPoint& p = tiles_.verticalPoint[spot.cell];
                return Vector{p.x, p.y, p.z};
            };
            run_.set(i, point(a) - point(target), point(b) - point(target));
        } else {
            // The third component is dropped so that the run stays horizontal even where the
            // points differ in height.
            run_.set(i, {toA.x, toA.y, 0}, {toB.x, toB.y, 0});
        }
    }
}

void Ways::prices(const Numbers& t, Numbers& price, bool& warned) const {
    const int count = count_;
    Numbers angleFactor, slopeFactor;
    if (angleFactors_) {
        Numbers angle;
        for (int i = 0; i < count; ++i) {
            // East comes before north, so the angle runs clockwise from north. A move due west
            // yields -90, which the next line turns into 270.
            const double azimuth = std::atan2(between(move0East_[i], move1East_[i], t[i]),
                                              between(move0North_[i], move1North_[i], t[i])) * degreesPerRadian;
            angle[i] = relativeAngle(direction_[i], azimuth < 0 ? azimuth + 360 : azimuth);
        }
        angleFactors_(tiles_.settings().horizontalFactor, count, angle, angleFactor);
        // The law has run over these slots too, with an angle that means nothing, so its result is
        // replaced afterwards.
        for (int i = 0; i < count; ++i)
            angleFactor[i] = direction_[i] < 0 ? 1 : angleFactor[i];  // a cell without a direction
    } else {
        std::fill_n(angleFactor.begin(), count, 1.0);
    }
    if (slopeFactors_) {
        Numbers rise, run;
        for (int i = 0; i < count; ++i) {
            rise[i] = between(rise0_[i], rise1_[i], t[i]);
            // This is still a square, and on the spheroid it includes the difference in height.
            const double chord = run_.at(i, t[i]);
            // Removing the rise leaves the horizontal part: a squared chord of 25 and a rise of 3
            // give a run of 4. The lower bound of 0 keeps the root from becoming NaN when the rise
            // exceeds the chord.
            run[i] = std::sqrt(geometry_.geodesic() ? std::max(chord - rise[i] * rise[i], 0.0) : chord);
        }
        slopeFactors_(tiles_.settings().verticalFactor, count, rise, run, slopeFactor);
    } else {
        std::fill_n(slopeFactor.begin(), count, 1.0);
    }
    for (int i = 0; i < count; ++i) {
        const double start = between(value0_[i], value1_[i], t[i]);
        const double length = std::sqrt(length_.at(i, t[i]));
        // A forbidden move stays forbidden, whatever else is zero about it. Zero alone is free, with a warning.
        if (angleFactor[i] == impossible || slopeFactor[i] == impossible) {
            price[i] = impossible;
            continue;
        }
        // Compared as float, so a factor too small for a float counts as zero. The negated test
        // also treats NaN as free.
        const bool free = !(static_cast<float>(angleFactor[i]) > 0 && static_cast<float>(slopeFactor[i]) > 0);
        warned |= free;
        // With start 10, length 2, rate 3 and factors 1.5 and 1, the price is 2 * 4.5 + 10 = 19.
        price[i] = free ? start : length * (rate_[i] * angleFactor[i] * slopeFactor[i]) + start;
    }
}

}  // namespace vexa::fmm

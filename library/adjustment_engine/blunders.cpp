#include "adjustment_engine/blunders.h"

#include "adjustment_engine/crew.h"
#include "adjustment_engine/lens_slopes.h"
#include "platform/core/median.h"

#include <Eigen/LU>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

namespace vexa {
namespace {

// bench/flights.py tells which flights a change of the limits below makes worse.

// The chi-squared distribution with `count` degrees of freedom (approximation of Wilson and Hilferty 1931): the value
// that only one case in 4000 exceeds, and the median.
double chiSquaredLimit(double count) {
    const double part = 2 / (9 * count);
    return count * std::pow(1 - part + 3.48 * std::sqrt(part), 3);
}
double chiSquaredMedian(double count) { return count * std::pow(1 - 2 / (9 * count), 3); }

double freedom(size_t sights) { return 2 * static_cast<double>(sights) - 3; }

// Points whose place was measured.
std::vector<bool> measuredPoints(const Block& block, const std::vector<KnownPlace>& known) {
    std::vector<bool> are(block.points.size());
    for (const KnownPlace& one : known)
        if (!one.isGuess && std::ranges::any_of(one.deviations, [](double d) { return std::isfinite(d); }))
            are[static_cast<size_t>(one.of)] = true;
    return are;
}

// Rejects sights that miss their control point, since sights that agree with each other may all be wrong. The block
// must be adjusted before; that adjustment tolerates wrong sights. If most sights of a control point miss it, its
// measured place is wrong, and the point is refused. A wrong point also pulls the block away from good ones, so only
// the points that are farthest off are refused in one call. Returns whether any point was refused.
bool rejectByControlPoints(Block& block, const std::vector<KnownPlace>& knownPlaces, double deviation,
                           std::vector<bool>& isRefused) {
    const double limit = 20 * std::max(deviation, 0.1);
    const std::vector<bool> isKnown = measuredPoints(block, knownPlaces);
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    std::vector<double> medianMisses(block.points.size()), misses;
    for (size_t point = 0; point < medianMisses.size(); ++point) {
        if (!isKnown[point] || isRefused[point] || ofPoint.of(point).empty()) continue;
        misses.clear();
        for (const int32_t i : ofPoint.of(point)) {
            Sight& sight = block.sights[static_cast<size_t>(i)];
            const auto missed = block.missedBy(sight);
            misses.push_back(missed ? std::hypot(missed->x, missed->y) : INFINITY);
            sight.isUsed = misses.back() < limit;
        }
        medianMisses[point] = upperMedian(misses);
    }
    const double largestMiss = medianMisses.empty() ? 0 : std::ranges::max(medianMisses);
    for (size_t point = 0; point < medianMisses.size() && largestMiss >= limit; ++point) {
        if (medianMisses[point] < std::max(limit, largestMiss / 2)) continue;
        isRefused[point] = true;
        for (const int32_t i : ofPoint.of(point)) block.sights[static_cast<size_t>(i)].isUsed = false;
    }
    // Points without any sight in use are placed where all of their sights meet.
    for (const KnownPlace& knownPlace : knownPlaces) {
        if (knownPlace.isGuess) continue;
        std::vector<const Sight*> sights;
        for (const int32_t i : ofPoint.of(static_cast<size_t>(knownPlace.of)))
            sights.push_back(&block.sights[static_cast<size_t>(i)]);
        if (std::ranges::any_of(sights, &Sight::isUsed)) continue;
        if (const auto place = meetingOf(block, sights)) block.points[static_cast<size_t>(knownPlace.of)] = *place;
    }
    return largestMiss >= limit;
}

constexpr Vector3 nowhere{NAN, NAN, NAN};

// Indices of the few sights without which the others probably agree best, as the slopes tell at the place where all of
// them meet. Leaving out each in turn would take long where a hundred images see a point.
std::vector<size_t> suspectsAmong(const Block& block, const std::vector<const Sight*>& sights, const Vector3& meeting) {
    constexpr size_t maxCount = 4;
    std::vector<size_t> indices(sights.size());
    std::iota(indices.begin(), indices.end(), size_t{0});
    if (sights.size() <= maxCount || std::isnan(meeting[0])) return indices;
    std::vector<SightSlopes> slopes;
    Eigen::Matrix3d sums = Eigen::Matrix3d::Zero();
    for (const Sight* sight : sights) {
        const SightSlopes& own = slopes.emplace_back(block, *sight, meeting);
        if (!own.isVisible) return indices;
        sums.noalias() += own.byPlace.transpose() * own.byPlace;
    }
    sums.diagonal().array() += 1e-12 * sums.trace();
    const Eigen::Matrix3d spread = sums.inverse();
    std::vector<double> gains;  // how much smaller the squared misses are without each sight
    for (const SightSlopes& own : slopes) {
        const Eigen::Matrix2d freedom = Eigen::Matrix2d::Identity() - own.byPlace * spread * own.byPlace.transpose();
        const double gain = own.deviation.dot(freedom.inverse() * own.deviation);
        gains.push_back(std::isfinite(gain) ? gain : 0);
    }
    std::ranges::partial_sort(indices, indices.begin() + maxCount, std::greater(), [&](size_t k) { return gains[k]; });
    indices.resize(maxCount);
    return indices;
}

// The sight of a point without which the others agree best.
struct OddSight {
    size_t index = 0;
    Vector3 meeting = nowhere;   // of the others
    double left = INFINITY;      // the misses of the others, squared
    double nextLeft = INFINITY;  // the same without the next best sight instead

    // `commonMeeting`: where all of the sights meet.
    OddSight(const Block& block, const std::vector<const Sight*>& sights, const Vector3& commonMeeting) {
        for (const size_t k : suspectsAmong(block, sights, commonMeeting)) {
            std::vector<const Sight*> others = sights;
            others.erase(others.begin() + static_cast<ptrdiff_t>(k));
            double remainingSquares = 0;
            const auto place = meetingOf(block, others, &remainingSquares);
            if (!place) remainingSquares = INFINITY;
            if (remainingSquares < left) {
                nextLeft = left;
                left = remainingSquares;
                index = k;
                meeting = *place;
            } else nextLeft = std::min(nextLeft, remainingSquares);
        }
    }
};

}  // namespace

Judgement judgeSights(Block& block) {
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    const auto placedSights = [&](size_t point) {
        std::vector<const Sight*> sights;
        for (const int32_t i : ofPoint.of(point))
            if (const Sight& sight = block.sights[static_cast<size_t>(i)];
                block.images[static_cast<size_t>(sight.image)].isPlaced)
                sights.push_back(&sight);
        return sights;
    };
    Judgement judgement;
    judgement.points.resize(block.points.size());

    Crew crew(threadsFor(block));
    std::vector<double> squares(block.points.size(), NAN), ratios(block.sights.size(), NAN);
    crew.forEachInParts(block.points.size(), [&](size_t point) {
        const std::vector<const Sight*> sights = placedSights(point);
        // Measures errors relative to the adjusted place of the point. Some of many sights are usually wrong, and
        // hardly affect that place.
        for (const Sight* sight : sights)
            if (const auto missed = block.missedBy(*sight); missed && sights.size() > 2)
                ratios[static_cast<size_t>(sight - block.sights.data())] =
                    (missed->x * missed->x + missed->y * missed->y) /
                    chiSquaredMedian(freedom(sights.size()) / static_cast<double>(sights.size()));
        double left = 0;
        const auto place = meetingOf(block, sights, &left);
        block.points[point] = place.value_or(nowhere);
        if (place) squares[point] = left;
    });
    std::erase_if(ratios, [](double ratio) { return std::isnan(ratio); });
    if (ratios.size() < 20)  // a pair of images, or little more
        for (size_t point = 0; point < squares.size(); ++point)
            if (std::isfinite(squares[point])) ratios.push_back(squares[point] / chiSquaredMedian(1));
    if (ratios.empty()) return judgement;
    const double variance = std::max(upperMedian(ratios), 1e-8);
    judgement.deviation = std::sqrt(variance);

    crew.forEachInParts(block.points.size(), [&](size_t point) {
        std::vector<const Sight*> sights = placedSights(point);
        for (const int32_t i : ofPoint.of(point)) block.sights[static_cast<size_t>(i)].isUsed = true;
        if (sights.size() < 2) return;
        const size_t count = sights.size();
        const auto fits = [&](double left) { return left <= variance * chiSquaredLimit(freedom(sights.size())); };
        double left = squares[point];
        while (!(std::isfinite(left) && fits(left)) && sights.size() > 2) {
            const OddSight odd(block, sights, block.points[point]);
            sights.erase(sights.begin() + static_cast<ptrdiff_t>(odd.index));
            left = odd.left;
            block.points[point] = odd.meeting;
            // either could be the wrong one
            if (fits(odd.left) && fits(odd.nextLeft)) {
                left = INFINITY;
                sights.clear();
            }
        }
        if (!(std::isfinite(left) && fits(left))) {
            sights.clear();
            block.points[point] = nowhere;
        }
        if (sights.size() == count) return;
        for (const int32_t i : ofPoint.of(point)) {
            Sight& sight = block.sights[static_cast<size_t>(i)];
            sight.isUsed = std::ranges::find(sights, &sight) != sights.end();
        }
    });
    for (const Sight& sight : block.sights)
        if (!sight.isUsed) {
            judgement.points[static_cast<size_t>(sight.point)] = true;
            ++judgement.left;
        }
    return judgement;
}

CleanFit adjustAndJudge(Block& block, BundleOptions options) {
    const bool accuracies = std::exchange(options.accuracies, false);
    const std::vector<bool> isKnown = measuredPoints(block, options.points);
    CleanFit fit;
    static_cast<BundleFit&>(fit) = adjust(block, options);
    for (int round = 0; round < 6; ++round) {
        std::vector<bool> wasUsed;
        for (const Sight& sight : block.sights) wasUsed.push_back(sight.isUsed);
        const std::vector<Vector3> places = block.points;
        fit.judgement = judgeSights(block);
        // The deviation of a single image can't be estimated.
        if (!(fit.judgement.deviation > 0)) fit.judgement.deviation = options.sightDeviation;
        for (Sight& sight : block.sights)
            if (isKnown[static_cast<size_t>(sight.point)]) sight.isUsed = true;
        for (const KnownPlace& known : options.points) {  // a single ray doesn't place a point
            Vector3& place = block.points[static_cast<size_t>(known.of)];
            if (isKnown[static_cast<size_t>(known.of)]) place = places[static_cast<size_t>(known.of)];
            else if (std::isnan(place[0]) && !known.isGuess) place = known.place;
        }
        size_t changed = 0;
        for (size_t i = 0; i < wasUsed.size(); ++i) changed += wasUsed[i] != block.sights[i].isUsed;
        const bool last = changed <= block.sights.size() / 5000 || round == 5;
        options.accuracies = accuracies && last;
        options.sightDeviation = std::max(fit.judgement.deviation, 0.01);
        static_cast<BundleFit&>(fit) = adjust(block, options);
        if (last) break;
    }
    std::vector<bool> isRefused(block.points.size());
    while (rejectByControlPoints(block, options.points, fit.judgement.deviation, isRefused) &&
           std::ranges::any_of(block.sights, &Sight::isUsed))
        static_cast<BundleFit&>(fit) = adjust(block, options);
    return fit;
}

}  // namespace vexa

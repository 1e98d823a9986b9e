#include "adjustment_engine/blunders.h"
#include "platform/core/middle.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vexa {
namespace {

// Of a sum of squares of so many chance errors of size 1: what it stays below but for one case in 4000, and its median.
double mostOf(double count) {
    const double part = 2 / (9 * count);
    return count * std::pow(1 - part + 3.48 * std::sqrt(part), 3);
}
double medianOf(double count) { return count * std::pow(1 - 2 / (9 * count), 3); }

double freedom(size_t sights) { return 2 * static_cast<double>(sights) - 3; }

// Points that are known to lie somewhere.
std::vector<bool> knownOnes(const Block& block, const std::vector<KnownPlace>& known) {
    std::vector<bool> are(block.points.size());
    for (const KnownPlace& one : known)
        if (!one.isGuess && std::ranges::any_of(one.deviations, [](double d) { return std::isfinite(d); }))
            are[static_cast<size_t>(one.of)] = true;
    return are;
}

// Sights that agree may all be wrong: where a point is known to lie says more. While the block is still on its way there, nobody
// can tell; an adjustment bears them until then. A point that most of its sights miss is wrong itself, and has drawn the block along,
// by which others may only seem to be: those that are farthest off are refused first. True: there were some.
bool judgeByGround(Block& block, const std::vector<KnownPlace>& known, double deviation, std::vector<bool>& isRefused) {
    const double limit = 20 * std::max(deviation, 0.1);
    const std::vector<bool> isKnown = knownOnes(block, known);
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    std::vector<double> usual(block.points.size()), misses;
    for (size_t point = 0; point < usual.size(); ++point) {
        if (!isKnown[point] || isRefused[point] || ofPoint.of(point).empty()) continue;
        misses.clear();
        for (const int32_t i : ofPoint.of(point)) {
            Sight& sight = block.sights[static_cast<size_t>(i)];
            const auto missed = block.missedBy(sight);
            misses.push_back(missed ? std::hypot(missed->x, missed->y) : INFINITY);
            sight.used = misses.back() < limit;
        }
        usual[point] = middleOf(misses);
    }
    const double farthest = usual.empty() ? 0 : std::ranges::max(usual);
    for (size_t point = 0; point < usual.size() && farthest >= limit; ++point) {
        if (usual[point] < std::max(limit, farthest / 2)) continue;
        isRefused[point] = true;
        for (const int32_t i : ofPoint.of(point)) block.sights[static_cast<size_t>(i)].used = false;
    }
    // Those that nothing shows any more come to lie where their sights meet.
    for (const KnownPlace& one : known) {
        if (one.isGuess) continue;
        std::vector<const Sight*> sights;
        for (const int32_t i : ofPoint.of(static_cast<size_t>(one.of)))
            sights.push_back(&block.sights[static_cast<size_t>(i)]);
        if (std::ranges::any_of(sights, &Sight::used)) continue;
        if (const auto place = meetingOf(block, sights)) block.points[static_cast<size_t>(one.of)] = *place;
    }
    return farthest >= limit;
}

}  // namespace

Judgement judgeSights(Block& block) {
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    Judgement found;
    found.points.resize(block.points.size());
    std::vector<const Sight*> sights;
    const auto gather = [&](size_t point) {
        sights.clear();
        for (const int32_t i : ofPoint.of(point))
            if (block.images[static_cast<size_t>(block.sights[static_cast<size_t>(i)].image)].placed)
                sights.push_back(&block.sights[static_cast<size_t>(i)]);
    };

    std::vector<double> squares(block.points.size(), NAN), ratios;
    for (size_t point = 0; point < block.points.size(); ++point) {
        gather(point);
        // By where an adjustment put the point, which bears wrong sights: of many that see it some are, mostly.
        for (const Sight* sight : sights)
            if (const auto missed = block.missedBy(*sight); missed && sights.size() > 2)
                ratios.push_back((missed->x * missed->x + missed->y * missed->y) /
                                 medianOf(freedom(sights.size()) / static_cast<double>(sights.size())));
        double left = 0;
        const auto place = meetingOf(block, sights, &left);
        block.points[point] = place.value_or(Vector3{NAN, NAN, NAN});
        if (!place) continue;
        squares[point] = left;
    }
    if (ratios.size() < 20)  // a pair, or little more
        for (size_t point = 0; point < squares.size(); ++point)
            if (std::isfinite(squares[point])) ratios.push_back(squares[point] / medianOf(1));
    if (ratios.empty()) return found;
    const double variance = std::max(middleOf(ratios), 1e-8);
    found.deviation = std::sqrt(variance);

    for (size_t point = 0; point < block.points.size(); ++point) {
        gather(point);
        for (const int32_t i : ofPoint.of(point)) block.sights[static_cast<size_t>(i)].used = true;
        if (sights.size() < 2) continue;
        const auto fits = [&](double left) { return left <= variance * mostOf(freedom(sights.size())); };
        double left = squares[point];
        while (!(std::isfinite(left) && fits(left)) && sights.size() > 2) {
            // Without which of them do the others agree?
            double best = INFINITY, second = INFINITY;
            size_t wrong = 0;
            for (size_t k = 0; k < sights.size(); ++k) {
                std::vector<const Sight*> others = sights;
                others.erase(others.begin() + static_cast<ptrdiff_t>(k));
                double rest = 0;
                if (!meetingOf(block, others, &rest)) rest = INFINITY;
                if (rest < best) second = best, best = rest, wrong = k;
                else second = std::min(second, rest);
            }
            sights.erase(sights.begin() + static_cast<ptrdiff_t>(wrong));
            left = best;
            found.points[point] = true;
            if (fits(best) && fits(second)) left = INFINITY, sights.clear();  // nobody can tell
        }
        if (!(std::isfinite(left) && fits(left))) found.points[point] = true, sights.clear();
        if (!found.points[point]) continue;
        for (const int32_t i : ofPoint.of(point)) {
            Sight& sight = block.sights[static_cast<size_t>(i)];
            sight.used = std::ranges::find(sights, &sight) != sights.end();
            found.left += !sight.used;
        }
        block.points[point] = meetingOf(block, sights).value_or(Vector3{NAN, NAN, NAN});
    }
    return found;
}

CleanFit adjustAndJudge(Block& block, BundleOptions options) {
    const bool accuracies = std::exchange(options.accuracies, false);
    const std::vector<bool> isKnown = knownOnes(block, options.points);
    CleanFit fit;
    static_cast<BundleFit&>(fit) = adjust(block, options);
    for (int round = 0; round < 6; ++round) {
        std::vector<bool> before;
        for (const Sight& sight : block.sights) before.push_back(sight.used);
        const std::vector<Vector3> places = block.points;
        fit.judgement = judgeSights(block);
        if (!(fit.judgement.deviation > 0)) fit.judgement.deviation = options.sightDeviation;  // one image tells none
        for (Sight& sight : block.sights)
            if (isKnown[static_cast<size_t>(sight.point)]) sight.used = true;
        for (const KnownPlace& known : options.points) {  // one ray alone doesn't tell where they are
            Vector3& place = block.points[static_cast<size_t>(known.of)];
            if (isKnown[static_cast<size_t>(known.of)]) place = places[static_cast<size_t>(known.of)];
            else if (std::isnan(place[0]) && !known.isGuess) place = known.place;
        }
        size_t changed = 0;
        for (size_t i = 0; i < before.size(); ++i) changed += before[i] != block.sights[i].used;
        const bool last = changed <= block.sights.size() / 5000 || round == 5;
        options.accuracies = accuracies && last;
        options.sightDeviation = std::max(fit.judgement.deviation, 0.01);
        static_cast<BundleFit&>(fit) = adjust(block, options);
        if (last) break;
    }
    std::vector<bool> isRefused(block.points.size());
    while (judgeByGround(block, options.points, fit.judgement.deviation, isRefused) &&
           std::ranges::any_of(block.sights, &Sight::used))
        static_cast<BundleFit&>(fit) = adjust(block, options);
    return fit;
}

}  // namespace vexa

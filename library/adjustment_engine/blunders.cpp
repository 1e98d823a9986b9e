#include "adjustment_engine/blunders.h"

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

// Sights that agree may all be wrong: where a point is known to lie says more. `places` are those of the adjustment.
void judgeByGround(Block& block, const std::vector<KnownPlace>& known, const std::vector<Vector3>& places,
                   double deviation) {
    const double limit = 20 * std::max(deviation, 0.1);
    std::vector<const KnownPlace*> ofPoint(block.points.size());
    for (const KnownPlace& one : known) {
        const auto point = static_cast<size_t>(one.of);
        if (std::ranges::any_of(one.deviations, [](double d) { return std::isfinite(d); })) ofPoint[point] = &one;
        // One ray alone doesn't tell where it is.
        if (ofPoint[point] || std::isnan(block.points[point][0])) block.points[point] = one.place;
    }
    for (Sight& sight : block.sights) {
        const auto point = static_cast<size_t>(sight.point);
        if (!ofPoint[point] || !block.images[static_cast<size_t>(sight.image)].placed) continue;
        const auto missed = block.missedBy(sight, places[point]);
        sight.used = missed && std::hypot(missed->x, missed->y) < limit;
        if (sight.used) block.points[point] = places[point];
    }
}

// Those that nothing in use shows come to lie where their sights meet.
void placeContradicted(Block& block, const std::vector<KnownPlace>& known) {
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    for (const KnownPlace& one : known) {
        std::vector<const Sight*> sights;
        for (const int32_t i : ofPoint.of(static_cast<size_t>(one.of)))
            sights.push_back(&block.sights[static_cast<size_t>(i)]);
        if (std::ranges::any_of(sights, &Sight::used)) continue;
        if (const auto place = meetingOf(block, sights)) block.points[static_cast<size_t>(one.of)] = *place;
    }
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
        double left = 0;
        const auto place = meetingOf(block, sights, &left);
        block.points[point] = place.value_or(Vector3{NAN, NAN, NAN});
        if (!place) continue;
        squares[point] = left;
        if (sights.size() > 2) ratios.push_back(left / medianOf(freedom(sights.size())));
    }
    if (ratios.size() < 20)  // a pair, or little more
        for (size_t point = 0; point < squares.size(); ++point)
            if (std::isfinite(squares[point])) ratios.push_back(squares[point] / medianOf(1));
    if (ratios.empty()) return found;
    const auto middle = ratios.begin() + static_cast<ptrdiff_t>(ratios.size() / 2);
    std::ranges::nth_element(ratios, middle);
    const double variance = std::max(*middle, 1e-8);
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

CleanFit adjustAndJudge(Block& block, BundleTerms terms) {
    const bool accuracies = std::exchange(terms.accuracies, false);
    CleanFit fit;
    static_cast<BundleFit&>(fit) = adjust(block, terms);
    for (int round = 0; round < 6; ++round) {
        std::vector<bool> before;
        for (const Sight& sight : block.sights) before.push_back(sight.used);
        const std::vector<Vector3> places = block.points;
        fit.judgement = judgeSights(block);
        judgeByGround(block, terms.points, places, fit.judgement.deviation);
        size_t changed = 0;
        for (size_t i = 0; i < before.size(); ++i) changed += before[i] != block.sights[i].used;
        const bool last = changed <= block.sights.size() / 5000 || round == 5;
        terms.accuracies = accuracies && last;
        terms.sightDeviation = std::max(fit.judgement.deviation, 0.01);
        static_cast<BundleFit&>(fit) = adjust(block, terms);
        if (last) break;
    }
    placeContradicted(block, terms.points);
    return fit;
}

}  // namespace vexa

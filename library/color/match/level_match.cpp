/*
 * Changes one band of a map so that an image's levels come close to those of its neighbours,
 * judged by the pixels that both show. ownLevels[i] and otherLevels[i] belong to the same pixel
 * and are entries of the map. matchJointly groups the pixels by own level, chooses reliable levels
 * as anchors in rising order and lets the map fill the gaps. If the overlap is too noisy, it
 * leaves the map untouched, and matchLevels matches the two histograms instead. MatchDeviations
 * uses a straight line through the means.
 */
#include "color/match/level_match.h"

#include "color/balance/level_balance.h"
#include "statistics/band_statistics.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

LevelCounts countsOf(const LevelMap& map, std::span<const uint16_t> entries) {
    LevelCounts counts(static_cast<size_t>(map.entries));
    for (const uint16_t entry : entries) ++counts[entry];
    return counts;
}

Moments momentsOf(const LevelMap& map, std::span<const uint16_t> entries) {
    // Counting first means that each distinct value is added once, with its weight, rather than
    // each pixel.
    const LevelCounts counts = countsOf(map, entries);
    Moments all;
    for (size_t entry = 0; entry < counts.size(); ++entry)
        if (counts[entry] > 0) all.add(map.valueOf(static_cast<double>(entry)), counts[entry]);
    return all;
}

// What the neighbours show at the pixels where the image has one particular level.
struct NeighbourLevels {
    // `mean` and `deviation` divide by `count`, so callers must first make sure that it isn't 0.
    double count = 0, sum = 0, squares = 0;
    double mean() const { return sum / count; }
    double deviation() const { return std::sqrt(std::max(squares / count - mean() * mean(), 0.0)); }
};

// Whether the neighbours' levels depend on the image's levels at all. With noise or poor registration every level meets
// about the same mean, and a match by single levels would flatten the image's contrast.
bool dependOnImageLevels(std::span<const NeighbourLevels> answers) {
    constexpr double mostNoise = 0.1;
    Moments means;
    double noise = 0;
    for (const NeighbourLevels& answer : answers)
        if (answer.count > 0) {
            means.add(answer.mean(), answer.count);
            noise += answer.count * answer.deviation() * answer.deviation();
        }
    // Compares the scatter within the levels with the total, within and between them. A noise of 5
    // beside 95 between the means passes, as 5 <= 0.1 * 100; 20 beside 80 doesn't.
    return noise <= mostNoise * (means.squares + noise);
}

// The most reliable level in a range of levels: many pixels, whose values in the neighbour differ little.
struct Anchor {
    int32_t level = -1;
    double score = -1, mean = 0;
    bool isChosen = false;
};

// Between two chosen anchors, chooses the best ones that keep the map monotonic.
void chooseBetween(std::span<Anchor> anchors) {
    if (anchors.size() < 3) return;
    // 0 means that none was found, as the search leaves out both ends.
    size_t bestAnchor = 0;
    for (size_t i = 1; i + 1 < anchors.size(); ++i)
        if (anchors[i].level >= 0 && anchors[i].mean >= anchors.front().mean &&
            anchors[i].mean <= anchors.back().mean && (bestAnchor == 0 || anchors[i].score > anchors[bestAnchor].score))
            bestAnchor = i;
    if (bestAnchor == 0) return;
    anchors[bestAnchor].isChosen = true;
    // The new anchor becomes an end of both halves and so narrows the means that they accept. Each
    // half is shorter than the whole, so the recursion ends.
    chooseBetween(anchors.first(bestAnchor + 1));
    chooseBetween(anchors.subspan(bestAnchor));
}

std::vector<Anchor> anchorsOf(std::span<const NeighbourLevels> answers, double usualCount) {
    const auto levels = static_cast<int32_t>(answers.size());
    // 200 levels are split into ranges of 12, which makes 17 ranges, the last with 8 levels. With
    // fewer than 32 levels, each has a range of its own.
    const int32_t each = levels < 16 ? 1 : levels / 16;
    std::vector<Anchor> anchors(static_cast<size_t>((levels + each - 1) / each));
    for (int32_t level = 0; level < levels; ++level) {
        const NeighbourLevels& answer = answers[static_cast<size_t>(level)];
        Anchor& anchor = anchors[static_cast<size_t>(level / each)];
        if (answer.count < std::max(usualCount, 1.0)) continue;
        // The lower limit avoids a division by 0 where all neighbours show the same value.
        const double score = answer.count / std::max(answer.deviation(), 1e-6);
        if (score > anchor.score) anchor = {level, score, answer.mean()};
    }
    return anchors;
}

void chooseAnchors(std::vector<Anchor>& anchors) {
    // `usualCount` is an average rounded down, so at least the most frequent level reaches it, and
    // the pivot has a level.
    const size_t pivot = static_cast<size_t>(std::ranges::max_element(anchors, {}, &Anchor::score) - anchors.begin());
    const auto fits = [&](size_t i, size_t to) {
        return anchors[i].level >= 0 &&
               (i < to ? anchors[i].mean <= anchors[to].mean : anchors[i].mean >= anchors[to].mean);
    };
    // Stays at the pivot if no other anchor is in order with it; the low and the high anchor are
    // then the same.
    size_t second = pivot;
    for (size_t i = 0; i < anchors.size(); ++i)
        if (i != pivot && fits(i, pivot) && (second == pivot || anchors[i].score > anchors[second].score)) second = i;
    const size_t lowAnchor = std::min(pivot, second), highAnchor = std::max(pivot, second);
    anchors[lowAnchor].isChosen = anchors[highAnchor].isChosen = true;
    const std::span allAnchors(anchors);
    chooseBetween(allAnchors.subspan(lowAnchor, highAnchor - lowAnchor + 1));
    // Starts from the outermost range, so that the known part of the map becomes as wide as
    // possible; chooseBetween then fills the gap.
    for (size_t i = 0; i < lowAnchor; ++i)
        if (fits(i, lowAnchor)) {
            anchors[i].isChosen = true;
            chooseBetween(allAnchors.subspan(i, lowAnchor - i + 1));
            break;
        }
    for (size_t i = anchors.size() - 1; i > highAnchor; --i)
        if (fits(i, highAnchor)) {
            anchors[i].isChosen = true;
            chooseBetween(allAnchors.subspan(highAnchor, i - highAnchor + 1));
            break;
        }
}

// Matches level by level. Returns false where the overlap is too noisy for it.
bool matchJointly(LevelMap& map, int32_t band, const SharedPixels& pixels) {
    const auto [least, most] = std::ranges::minmax(pixels.ownLevels);
    std::vector<NeighbourLevels> answers(static_cast<size_t>(most - least) + 1);
    for (size_t i = 0; i < pixels.ownLevels.size(); ++i) {
        NeighbourLevels& answer = answers[static_cast<size_t>(pixels.ownLevels[i] - least)];
        const double value = map.valueOf(pixels.otherLevels[i]);
        ++answer.count;
        answer.sum += value;
        answer.squares += value * value;
    }
    if (!dependOnImageLevels(answers)) return false;
    const auto seen =
        static_cast<double>(std::ranges::count_if(answers, [](const NeighbourLevels& a) { return a.count > 0; }));
    // Average number of pixels for each level that occurs: 1000 pixels on 30 levels give 33.
    const double usualCount = std::floor(static_cast<double>(pixels.ownLevels.size()) / seen);
    double spread = 0;
    for (const NeighbourLevels& answer : answers) spread += answer.count > 0 ? answer.deviation() / seen : 0;
    std::vector<Anchor> anchors = anchorsOf(answers, usualCount);
    chooseAnchors(anchors);

    std::vector<std::optional<int32_t>> knownLevels(answers.size());
    const auto take = [&](size_t level) {
        knownLevels[level] = static_cast<int32_t>(std::lround(answers[level].mean()));
    };
    std::erase_if(anchors, [](const Anchor& anchor) { return !anchor.isChosen; });
    for (const Anchor& anchor : anchors) take(static_cast<size_t>(anchor.level));
    // Also uses clear levels beyond the outermost anchors. They have few pixels, but are better than extrapolation.
    const auto isClear = [&](size_t level) {
        const NeighbourLevels& answer = answers[level];
        // The order matters: a level that doesn't occur has count 0 and fails the first test, so
        // its deviation, a division by 0, isn't computed.
        return answer.count > std::floor(usualCount / 2) && answer.deviation() < spread;
    };
    const auto first = static_cast<size_t>(anchors.front().level), last = static_cast<size_t>(anchors.back().level);
    // Takes just the outermost clear level, and only if its mean is below that of the first
    // anchor, so that the map keeps rising.
    for (size_t level = 0; level < first; ++level)
        if (isClear(level) && answers[level].mean() < anchors.front().mean) {
            take(level);
            break;
        }
    for (size_t level = answers.size() - 1; level > last; --level)
        if (isClear(level) && answers[level].mean() > anchors.back().mean) {
            take(level);
            break;
        }
    // `complete` expects values, not entries: for PT_S8, entry 100 is level -28. Neighbouring
    // entries must be one level apart, as `knownLevels` has one place for each entry.
    map.complete(band, static_cast<int32_t>(std::lround(map.valueOf(least))), knownLevels);
    return true;
}

}  // namespace

void matchLevels(LevelMap& map, int32_t band, const SharedPixels& pixels, int32_t method) {
    if (pixels.ownLevels.empty()) return;
    if (method == MatchLevels && matchJointly(map, band, pixels)) return;
    if (method != MatchDeviations)
        return matchCounts(map, band, countsOf(map, pixels.ownLevels), countsOf(map, pixels.otherLevels));
    const Moments own = momentsOf(map, pixels.ownLevels), other = momentsOf(map, pixels.otherLevels);
    // Both sides have the same number of pixels, so the sums give the ratio of the deviations
    // without being divided by it. If either side is flat, only the mean is moved.
    const double gain = own.squares > 0 && other.squares > 0 ? std::sqrt(other.squares / own.squares) : 1;
    for (int32_t entry = map.firstEntry; entry <= map.lastEntry; ++entry) {
        const double level = map.valueOf(entry);
        // With means of 100 and 120 and a gain of 1.5, level 110 becomes 135.
        map.set(band, level, other.mean + (level - own.mean) * gain);
    }
}

}  // namespace vexa

#include "matching/match_features.h"

#include "platform/core/progress.h"
#include "platform/raster_core/vectorized.h"

#include <Eigen/Eigenvalues>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace vexa {
namespace {

constexpr size_t length = 128;      // numbers in a descriptor
constexpr size_t shortLength = 32;  // principal components that are compared first
// Numbers of descriptors that are compared at once, `side` of one image with `tile` of the other, and of components
// that are added up at once. Compilers turn loops over them into vector code for any processor.
constexpr size_t tile = 128, side = 4, step = 4;
constexpr double worthIt = 5e5;    // pairs from which on principal components pay off
constexpr float rounding = 1e-4f;  // share of a descriptor's squared length that exceeds all rounding errors

// Few descriptors have a clearly nearest one, so it doesn't pay to find the nearest of all. A quick search skips those
// that are nearer than the nearest so far, but not clearly. Every clearly nearest one is found, and some that only seem
// to be: an exact search has to confirm them.
enum class Search { quick, exact };

struct Nearest {
    int32_t distance = INT32_MAX, nextDistance = INT32_MAX;  // squared distances of the nearest and the next nearest
    size_t index = SIZE_MAX;
    // From this distance on, another descriptor changes neither the nearest nor whether that is clearly nearer than the
    // next one. `nextDistance` is only exact as far as it matters for this.
    float limit = std::numeric_limits<float>::max();

    void meet(int32_t other, size_t place, double ratio, Search search) {
        if (other < distance) {
            nextDistance = std::exchange(distance, other);
            index = place;
        } else {
            nextDistance = std::min(nextDistance, other);
        }
        limit = static_cast<float>(distance);
        if (distance == 0 || ratio >= 1) return;
        if (isClear(ratio)) limit = static_cast<float>(distance / ratio);
        else if (search == Search::quick) limit = static_cast<float>(distance * ratio + 1);
    }
    bool isClear(double ratio) const { return distance <= ratio * nextDistance; }
};

// Every `every`th descriptor from `first` on as a column of floats.
Eigen::MatrixXf columnsOf(const FeatureSet& set, size_t first, size_t count, size_t every = 1) {
    const Eigen::Map<const Eigen::Matrix<uint8_t, length, Eigen::Dynamic>, 0, Eigen::OuterStride<>> columns(
        set.descriptors.data() + first * length, length, static_cast<Eigen::Index>(count),
        Eigen::OuterStride<>(static_cast<Eigen::Index>(every * length)));
    return columns.cast<float>();
}

// The first principal components of descriptors. Their distance is never more than that of the whole descriptors, so
// that it rules out nearly every pair at little cost. The choice of components changes the speed, never the matches.
Eigen::MatrixXf componentsOf(const FeatureSet& set) {
    const size_t count = set.features.size(), every = std::max<size_t>(count / 1000, 1);
    Eigen::MatrixXf some = columnsOf(set, 0, (count + every - 1) / every, every);
    some.colwise() -= some.rowwise().mean().eval();
    const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXf> solver(some * some.transpose());
    return solver.eigenvectors().rightCols(shortLength);
}

struct Descriptors {
    const FeatureSet& set;
    size_t count, numbers;       // of descriptors, and of components
    Eigen::MatrixXf components;  // the first components of a tile's descriptors, then their second ones ...
    std::vector<float> squares;  // squared lengths of the components, rounded down; endless behind the last descriptor

    Descriptors(const FeatureSet& set, const Eigen::MatrixXf& axes)
        : set(set),
          count(set.features.size()),
          numbers(static_cast<size_t>(axes.cols())),
          squares((count + tile - 1) / tile * tile, std::numeric_limits<float>::infinity()) {
        components.setZero(tile, static_cast<Eigen::Index>(squares.size() / tile) * axes.cols());
        for (size_t first = 0; first < count; first += tile) {
            const Eigen::MatrixXf whole = columnsOf(set, first, std::min(tile, count - first));
            auto part =
                components.block(0, static_cast<Eigen::Index>(first / tile) * axes.cols(), whole.cols(), axes.cols());
            part.noalias() = whole.transpose() * axes;
            Eigen::Map<Eigen::VectorXf>(&squares[first], whole.cols()) =
                part.rowwise().squaredNorm() - rounding * whole.colwise().squaredNorm().transpose();
        }
    }
};

inline int32_t squaredDistance(const uint8_t* a, const uint8_t* b) {
    int32_t sum = 0;
    for (size_t n = 0; n < length; ++n) {
        const auto difference = static_cast<int16_t>(a[n] - b[n]);  // processors multiply many 16 bits at once
        sum += difference * difference;
    }
    return sum;
}

// Finds for each descriptor of `from` the nearest two of `to` and, unless `ofTo` is empty, the other way round as well.
void findNearest(const Descriptors& from, const Descriptors& to, double ratio, Search search,
                 std::vector<Nearest>& ofFrom, std::vector<Nearest>& ofTo) {
    // For each descriptor of `to`, the distance from which on a pair no longer matters.
    std::vector<float> limits(to.squares.size(), ofTo.empty() ? -1 : std::numeric_limits<float>::max());
    RasterStatusHelper status;
    for (size_t first = 0; first < to.count; first += tile, status.FireSteps())
        vectorized([=, count = from.count, numbers = from.numbers, a = from.set.descriptors.data(),
                    b = to.set.descriptors.data() + first * length, componentsA = from.components.data(),
                    componentsB = to.components.data() + first * to.numbers, squaresA = from.squares.data(),
                    squaresB = to.squares.data() + first, ofFrom = ofFrom.data(),
                    ofTo = ofTo.empty() ? nullptr : ofTo.data() + first, limits = limits.data() + first] {
            for (size_t i = 0; i < count; i += side) {
                float bounds[side][tile];  // no pair is nearer than this
                for (size_t s = 0; s < side; ++s)
                    for (size_t k = 0; k < tile; ++k) bounds[s][k] = squaresA[i + s] + squaresB[k];
                for (size_t n = 0; n < numbers; n += step) {
                    const float* const ours = componentsA + (i / tile * numbers + n) * tile + i % tile;
                    const float* const theirs = componentsB + n * tile;
                    float factors[side][step];
                    for (size_t s = 0; s < side; ++s)
                        for (size_t m = 0; m < step; ++m) factors[s][m] = -2 * ours[m * tile + s];
                    for (size_t k = 0; k < tile; ++k)
                        for (size_t s = 0; s < side; ++s)
                            for (size_t m = 0; m < step; ++m) bounds[s][k] += factors[s][m] * theirs[m * tile + k];
                }
                for (size_t s = 0; s < side && i + s < count; ++s) {
                    Nearest& nearest = ofFrom[i + s];
                    uint8_t matters[tile];
                    for (size_t k = 0; k < tile; ++k)
                        matters[k] = (bounds[s][k] < nearest.limit) | (bounds[s][k] < limits[k]);
                    const uint8_t* at = matters;
                    while ((at = static_cast<const uint8_t*>(std::memchr(at, 1, matters + tile - at)))) {
                        const size_t k = at++ - matters;
                        if (!(bounds[s][k] < nearest.limit || bounds[s][k] < limits[k]))
                            continue;  // a pair before has changed the limits
                        const int32_t distance = squaredDistance(a + (i + s) * length, b + k * length);
                        nearest.meet(distance, first + k, ratio, search);
                        if (!ofTo) continue;
                        ofTo[k].meet(distance, i + s, ratio, search);
                        limits[k] = ofTo[k].limit;
                    }
                }
            }
        });
}

// Searches exactly for the nearest ones of the chosen descriptors. What the quick search has found for them is a limit
// from the start.
void searchAgain(const FeatureSet& from, const std::vector<bool>& isChosen, const Descriptors& to,
                 const Eigen::MatrixXf& axes, double ratio, std::vector<Nearest>& ofFrom) {
    FeatureSet chosen;
    std::vector<size_t> places;
    std::vector<Nearest> nearest, none;
    for (size_t i = 0; i < ofFrom.size(); ++i) {
        if (!isChosen[i]) continue;
        places.push_back(i);
        chosen.features.push_back(from.features[i]);
        chosen.descriptors.insert(chosen.descriptors.end(), from.descriptor(i).begin(), from.descriptor(i).end());
        nearest.push_back({.limit = static_cast<float>(ofFrom[i].distance / ratio + 1)});
    }
    findNearest(Descriptors(chosen, axes), to, ratio, Search::exact, nearest, none);
    for (size_t i = 0; i < places.size(); ++i) ofFrom[places[i]] = nearest[i];
}

// Finds the nearest ones of all descriptors that may have a match. Others may get one that is neither the nearest nor
// clear.
void findMatchable(const FeatureSet& from, const FeatureSet& to, double ratio, std::vector<Nearest>& ofFrom,
                   std::vector<Nearest>& ofTo) {
    const bool isLarge = static_cast<double>(from.features.size()) * static_cast<double>(to.features.size()) > worthIt;
    const Eigen::MatrixXf axes = isLarge ? componentsOf(to) : Eigen::MatrixXf(length, 0);
    const Descriptors allFrom(from, axes), allTo(to, axes);
    const Search search = isLarge && ratio > 0 && ratio < 1 ? Search::quick : Search::exact;
    findNearest(allFrom, allTo, ratio, search, ofFrom, ofTo);
    if (search == Search::exact) return;

    std::vector<bool> isFromChosen(from.features.size()), isToChosen(to.features.size());
    for (size_t i = 0; i < ofFrom.size(); ++i)
        if (ofFrom[i].isClear(ratio)) isFromChosen[i] = isToChosen[ofFrom[i].index] = true;
    for (size_t k = 0; k < ofTo.size(); ++k)
        if (ofTo[k].isClear(ratio)) isToChosen[k] = isFromChosen[ofTo[k].index] = true;
    searchAgain(from, isFromChosen, allTo, axes, ratio, ofFrom);
    searchAgain(to, isToChosen, allFrom, axes, ratio, ofTo);
}

// Drops matches that lie at the same pixel in both photos, such as letters that a camera writes into them, and matches
// beside these: a letter may be matched with another one of its line.
void dropStandingMatches(std::vector<FeatureMatch>& matches, double photoWidth) {
    const double leastMove = std::max(2.0, photoWidth / 1000), minDistance = photoWidth / 8;
    const auto apart = [](const Feature& a, const Feature& b) {
        return std::hypot(a.column - b.column, a.row - b.row);
    };
    std::vector<Feature> still;
    std::erase_if(matches, [&](const FeatureMatch& match) {
        if (apart(match.from, match.to) >= leastMove) return false;
        still.push_back(match.from);
        return true;
    });
    std::erase_if(matches, [&](const FeatureMatch& match) {
        const auto isNear = [&](const Feature& end) {
            return std::ranges::any_of(still, [&](const Feature& one) { return apart(one, end) < minDistance; });
        };
        return isNear(match.from) && isNear(match.to);
    });
}

}  // namespace

std::vector<FeatureMatch> matchFeatures(const FeatureSet& from, const FeatureSet& to, const MatchOptions& options) {
    if (from.descriptorLength != length || to.descriptorLength != length) return {};
    std::vector<Nearest> ofFrom(from.features.size()), ofTo(options.bothWays ? to.features.size() : 0);
    findMatchable(from, to, options.distanceRatio, ofFrom, ofTo);

    std::vector<FeatureMatch> matches;
    for (size_t i = 0; i < ofFrom.size(); ++i) {
        const Nearest& nearest = ofFrom[i];
        if (nearest.index == SIZE_MAX) continue;
        const Nearest* const back = options.bothWays ? &ofTo[nearest.index] : nullptr;
        if (back && back->index != i) continue;
        if (!nearest.isClear(options.distanceRatio) && !(back && back->isClear(options.distanceRatio))) continue;
        const Feature &a = from.features[i], &b = to.features[nearest.index];
        matches.push_back({a, b, std::sqrt(nearest.distance)});
    }
    if (options.photoWidth > 0) dropStandingMatches(matches, options.photoWidth);
    return matches;
}

}  // namespace vexa

#include "matching/match_features.h"

#include "platform/core/progress.h"
#include "platform/raster_core/vectorized.h"

#include <Eigen/Eigenvalues>

#include <algorithm>
#include <numeric>
#include <utility>

namespace vexa {
namespace {

constexpr size_t length = 128;      // numbers in a descriptor
constexpr size_t shortLength = 48;  // principal components that are compared first
// Numbers of descriptors: `lanes` of `to` fill a vector, `tile` of `to` fit into the cache, and `side` of `from` are
// compared with them at once.
constexpr size_t lanes = 16, tile = 16 * lanes, side = 4;
constexpr double worthIt = 1e7;    // pairs from which on principal components pay off
constexpr float surely = 0.9999f;  // keeps rounding errors from lifting a lower bound
using Floats = VectorOf<float, sizeof(float) * lanes>::type;
using Integers = VectorOf<int32_t, sizeof(int32_t) * lanes>::type;
typedef uint64_t Two __attribute__((may_alias, aligned(4)));  // reads two numbers of 32 bits at once

struct Nearest {
    int32_t distance = INT32_MAX, nextDistance = INT32_MAX;  // squared distances of the nearest and the next nearest
    size_t index = SIZE_MAX;
    // From this distance on, another descriptor changes neither the nearest nor whether that is clearly nearer than the
    // next one. `nextDistance` is only exact as far as it matters for this.
    float limit = std::numeric_limits<float>::max();

    void meet(int32_t other, size_t place, double ratio) {
        if (other < distance) {
            nextDistance = std::exchange(distance, other);
            index = place;
        } else {
            nextDistance = std::min(nextDistance, other);
        }
        const bool mayBlur = distance > 0 && ratio < 1 && isClear(ratio);
        limit = static_cast<float>(mayBlur ? distance / ratio : distance);
    }
    bool isClear(double ratio) const { return distance <= ratio * nextDistance; }
};

// The first principal components of descriptors. Their distance is never more than that of the whole descriptors, so
// that it rules out nearly every pair at little cost. The choice of components changes the speed, never the matches.
Eigen::MatrixXf componentsOf(const FeatureSet& set) {
    const size_t count = set.features.size(), step = std::max<size_t>(count / 1000, 1);
    Eigen::MatrixXf some(length, static_cast<Eigen::Index>((count + step - 1) / step));
    for (size_t i = 0; i < count; i += step)
        some.col(static_cast<Eigen::Index>(i / step)) =
            Eigen::Map<const Eigen::Matrix<uint8_t, length, 1>>(set.descriptor(i).data()).cast<float>();
    some.colwise() -= some.rowwise().mean().eval();
    const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXf> solver(some * some.transpose());
    return solver.eigenvectors().rightCols(shortLength).transpose();
}

struct Descriptors {
    size_t count;
    std::vector<int16_t> values;          // in 16 bits, of which processors multiply many at once
    std::vector<int32_t> squaredLengths;  // squared lengths of the descriptors
    std::vector<float> shortValues;       // the first components of `lanes` descriptors, then their second ones ...
    std::vector<float> squares;           // squared lengths of the components, rounded down

    Descriptors(const FeatureSet& set, const Eigen::MatrixXf& components)
        : count(set.features.size()), values(set.descriptors.begin(), set.descriptors.end()) {
        const size_t room = (count + lanes - 1) / lanes * lanes, numbers = static_cast<size_t>(components.rows());
        shortValues.resize(room * numbers);
        squares.resize(room);
        for (size_t i = 0; i < values.size(); i += length)
            squaredLengths.push_back(std::inner_product(&values[i], &values[i] + length, &values[i], 0));
        if (numbers == 0) return;
        for (size_t i = 0; i < count; ++i) {
            const Eigen::VectorXf first =
                components *
                Eigen::Map<const Eigen::Matrix<uint8_t, length, 1>>(set.descriptor(i).data()).cast<float>();
            for (size_t n = 0; n < numbers; ++n)
                shortValues[(i / lanes * numbers + n) * lanes + i % lanes] = first[static_cast<Eigen::Index>(n)];
            squares[i] = first.squaredNorm() * surely;
        }
    }
};

// Finds for each descriptor of `from` the nearest two of `to` and, unless `ofTo` is empty, the other way round as well.
void findNearest(const Descriptors& from, const Descriptors& to, size_t numbers, double ratio,
                 std::vector<Nearest>& ofFrom, std::vector<Nearest>& ofTo) {
    // For each descriptor of `to`, the distance from which on a pair no longer matters.
    std::vector<float> maxDistances(to.squares.size(), -1);
    if (!ofTo.empty()) std::fill_n(maxDistances.begin(), to.count, std::numeric_limits<float>::max());
    RasterStatusHelper status;
    for (size_t first = 0; first < to.count; first += tile, status.FireSteps())
        vectorized([=, end = std::min(first + tile, to.count), count = from.count, a = from.values.data(),
                    b = to.values.data(), shortA = from.shortValues.data(), shortB = to.shortValues.data(),
                    squaresA = from.squares.data(), squaresB = to.squares.data(), wholeA = from.squaredLengths.data(),
                    wholeB = to.squaredLengths.data(), ofFrom = ofFrom.data(),
                    ofTo = ofTo.empty() ? nullptr : ofTo.data(), farthest = maxDistances.data()] {
            for (size_t i = 0; i < count; i += side)
                for (size_t k = first; k < end; k += lanes) {
                    const float* const ours = shortA + i / lanes * lanes * numbers + i % lanes;
                    const float* const theirs = shortB + k * numbers;
                    Floats products[side] = {};
                    for (size_t n = 0; n < numbers; ++n) {
                        const Floats there = *reinterpret_cast<const Floats*>(theirs + n * lanes);
                        for (size_t s = 0; s < side; ++s) products[s] += ours[n * lanes + s] * there;
                    }
                    for (size_t s = 0; s < side && i + s < count; ++s) {
                        Nearest& nearest = ofFrom[i + s];
                        const Floats bounds = *reinterpret_cast<const Floats*>(squaresB + k) + squaresA[i + s] -
                                              2 * products[s],
                                     limits = *reinterpret_cast<const Floats*>(farthest + k);
                        // Tests the signs of differences, as not all processors compare whole vectors at once.
                        int32_t signsOfDifferences[lanes];
                        *reinterpret_cast<Integers*>(signsOfDifferences) =
                            (Integers)(bounds - limits) | (Integers)(bounds - nearest.limit);
                        const auto* const two = reinterpret_cast<const Two*>(signsOfDifferences);
                        const uint64_t any = two[0] | two[1] | two[2] | two[3] | two[4] | two[5] | two[6] | two[7];
                        if (!(any & 0x80000000'80000000)) continue;
                        for (size_t l = 0; l < lanes && k + l < end; ++l) {
                            if (signsOfDifferences[l] >= 0) continue;
                            const int16_t *const one = a + (i + s) * length, *const other = b + (k + l) * length;
                            int32_t product = 0;
                            for (size_t n = 0; n < length; ++n) product += one[n] * other[n];
                            const int32_t distance = wholeA[i + s] + wholeB[k + l] - 2 * product;
                            nearest.meet(distance, k + l, ratio);
                            if (!ofTo) continue;
                            ofTo[k + l].meet(distance, i + s, ratio);
                            farthest[k + l] = ofTo[k + l].limit;
                        }
                    }
                }
        });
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
    Eigen::MatrixXf components(0, length);
    if (static_cast<double>(ofFrom.size()) * static_cast<double>(to.features.size()) > worthIt)
        components = componentsOf(to);
    findNearest(Descriptors(from, components), Descriptors(to, components), static_cast<size_t>(components.rows()),
                options.distanceRatio, ofFrom, ofTo);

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

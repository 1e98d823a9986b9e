#include "matching/match_features.h"

#include "matching/robust_fit.h"
#include "platform/raster_core/vectorized.h"

#include <cstdlib>

namespace vexa {
namespace {

constexpr size_t length = 128, tile = 64;  // of a descriptor; how many stay near the processor

struct Nearest {
    int32_t distance = INT32_MAX, next = INT32_MAX;  // squared
    size_t index = SIZE_MAX;

    void see(int32_t other, size_t at) {
        if (other >= next) return;
        if (other < distance) next = distance, distance = other, index = at;
        else next = other;
    }
};

// Descriptors with numbers that processors multiply many at once.
struct Descriptors {
    std::vector<int16_t> values;
    std::vector<int32_t> squares;

    explicit Descriptors(const FeatureSet& set) : values(set.descriptors.begin(), set.descriptors.end()) {
        for (size_t i = 0; i < values.size(); i += length) {
            int32_t sum = 0;
            for (size_t k = 0; k < length; ++k) sum += values[i + k] * values[i + k];
            squares.push_back(sum);
        }
    }
};

void findNearest(const Descriptors& from, const Descriptors& to, std::vector<Nearest>& ofFrom,
                 std::vector<Nearest>* ofTo) {
    int32_t distances[tile];
    for (size_t first = 0; first < to.squares.size(); first += tile) {
        const size_t count = std::min(tile, to.squares.size() - first);
        for (size_t i = 0; i < from.squares.size(); ++i) {
            vectorized([=, a = &from.values[i * length], b = &to.values[first * length], square = from.squares[i],
                        squares = &to.squares[first], out = &distances[0]] {
                for (size_t k = 0; k < count; ++k) {
                    int32_t product = 0;
                    for (size_t n = 0; n < length; ++n) product += a[n] * b[k * length + n];
                    out[k] = square + squares[k] - 2 * product;
                }
            });
            for (size_t k = 0; k < count; ++k) ofFrom[i].see(distances[k], first + k);
            if (ofTo)
                for (size_t k = 0; k < count; ++k) (*ofTo)[first + k].see(distances[k], i);
        }
    }
}

}  // namespace

std::vector<FeatureMatch> matchFeatures(const FeatureSet& from, const FeatureSet& to, const MatchTerms& terms) {
    if (from.descriptorLength != length || to.descriptorLength != length) return {};
    std::vector<Nearest> ofFrom(from.features.size()), ofTo(to.features.size());
    findNearest(Descriptors(from), Descriptors(to), ofFrom, terms.bothWays ? &ofTo : nullptr);

    std::vector<FeatureMatch> matches;
    std::vector<PlacePair> places;
    for (size_t i = 0; i < ofFrom.size(); ++i) {
        const Nearest& nearest = ofFrom[i];
        if (nearest.index == SIZE_MAX || nearest.distance > terms.distanceRatio * nearest.next) continue;
        if (terms.bothWays && ofTo[nearest.index].index != i) continue;
        const Feature &a = from.features[i], &b = to.features[nearest.index];
        matches.push_back({a, b, std::sqrt(nearest.distance)});
        places.push_back({{a.column, a.row}, {b.column, b.row}});
    }
    if (!terms.tolerance) return matches;
    if (const auto fit = robustFit<PerspectiveModel>(places, *terms.tolerance)) {
        size_t i = 0;
        std::erase_if(matches, [&](const FeatureMatch&) { return !fit->fits[i++]; });
    }
    return matches;
}

}  // namespace vexa

/*
 * Finds corners in one image and searches for them in another by comparing small squares.
 * extractCorners() keeps the strongest corners, spread over the image. matchCorners() looks around
 * the place where each should appear, refines the best spot by least squares, and drops matches
 * that don't fit the geometry common to the rest. Its result is empty when too few remain.
 */
#include "registration/tie_points/harris_correlator.h"

#include "matching/corners.h"
#include "matching/correlation.h"
#include "matching/least_squares_match.h"
#include "matching/match_filters.h"
#include "matching/robust_fit.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vexa {
namespace {

constexpr int32_t half = 10;  // half the width of the compared squares, without the pixel in the middle
constexpr size_t minMatches = 20, minTrueMatches = 10;

CellWindow windowAround(Coord place, int32_t reach) {
    // Rounds to the nearest pixel, below 0 as well: a place at 100.6 with a reach of 10 gives 21
    // pixels starting at 91.
    return {static_cast<int64_t>(std::floor(place.x + 0.5)) - reach,
            static_cast<int64_t>(std::floor(place.y + 0.5)) - reach, 2 * reach + 1, 2 * reach + 1};
}

}  // namespace

FeatureSet extractCorners(const GrayImage& image, const Args& options, const CornerSquares& squares) {
    FeatureSet set{harrisCorrelator, {}, 0, {}};
    const double density = std::max(options.number("MatchPointDensity", 9.0), 9.0);
    // With 900 columns and rows, a density of 9 and 36 bins, the side is the root of 100 * 25,
    // which is 50. minWidth must not be above 81, as std::clamp() requires.
    const auto side =
        std::clamp(static_cast<int32_t>(std::sqrt(image.columns / density * (double(image.rows) / squares.bins))),
                   squares.minWidth, 81);
    // Squares that already have a corner. As the strongest come first, each square keeps its
    // strongest.
    std::set<std::pair<int32_t, int32_t>> taken;
    for (const Corner& corner : findCorners(cornerResponse(image), 1e-9))  // the strongest first
        if (taken.insert({corner.column / side, corner.row / side}).second)
            set.features.push_back({static_cast<int32_t>(set.features.size()) + 1, static_cast<double>(corner.column),
                                    static_cast<double>(corner.row), 0, 1});
    return set;
}

std::vector<FeatureMatch> matchCorners(const FeatureSet& corners, std::span<const PlacePair> knownPairs,
                                       const GrayImage& from, const GrayImage& to, Coord shift, const Args& options) {
    const int32_t radius = std::clamp(options.number("SearchRadius", 64), 1, 1000);
    const double minCorrelation = ParseSimilarityLevel(options.text("Similarity")) / 100.0;
    std::vector<std::pair<Feature, Coord>> cornersToFind;  // corners, and where the other image should show them
    for (const Feature& corner : corners.features)
        cornersToFind.push_back({corner, {corner.column - shift.x, corner.row - shift.y}});
    // Known pairs are searched like corners, with ids that go on after them: 200 corners are
    // followed by 201.
    for (const auto& [here, there] : knownPairs)
        cornersToFind.push_back({{static_cast<int32_t>(cornersToFind.size()) + 1, here.x, here.y, 0, 1}, there});
    std::vector<FeatureMatch> matches;
    for (const auto& [corner, there] : cornersToFind) {
        const Coord cornerPlace{corner.column, corner.row};
        // The extra half lets a square centred a full radius away still fit: a radius of 64 needs
        // 149 pixels a side.
        const CellWindow area = windowAround(there, radius + half);
        Spot found = findPattern(from.part(windowAround(cornerPlace, half)), to.part(area));
        // The negated test also skips a correlation that is NaN.
        if (!(found.correlation >= minCorrelation)) continue;
        // The spot is the corner of the square within the area, so half is added to reach its
        // middle.
        const Coord estimate{static_cast<double>(area.column) + found.column + half,
                             static_cast<double>(area.row) + found.row + half};
        const auto exact = LeastSquaresMatch(from, cornerPlace, to, estimate, {.half = half});
        if (!exact || exact->correlation < minCorrelation) continue;
        Feature other = corner;
        other.column = exact->column;
        other.row = exact->row;
        matches.push_back({corner, other, 1 - exact->correlation});
    }
    // 20 matches aren't enough yet, and the filter runs only when there are more. It works on
    // matches itself, so what is returned is what it kept.
    if (matches.size() <= minMatches || !keepObeying<EpipolarModel>(matches, placesOf(matches), 3, minTrueMatches))
        return {};
    return matches;
}

}  // namespace vexa

/*
 * Grows matches outwards from a few known ones. The known matches settle one affine transformation
 * and give each open corner its first neighbour. Then the corner nearest to a match is tried,
 * first by correlation in whole pixels and then by least squares, until no corner is left. Each
 * success goes to the remaining corners through learn, which can change both their order and their
 * predictions.
 */
#include "matching/expansion_match.h"

#include "matching/least_squares_match.h"
#include "matching/robust_fit.h"

#include <algorithm>
#include <array>
#include <numbers>

namespace vexa {
namespace {

constexpr int32_t half = 10;  // half the width of the compared squares, without the pixel in the middle

// A corner without a match so far, and the match nearest to it.
struct Open {
    Coord place;
    double distance = std::numeric_limits<double>::infinity();
    PlacePair nearestMatch{};
};

// Rounds to whole pixels, while shownAround samples around the exact place. The two can differ by
// half a pixel, which the least squares match settles afterwards.
GrayImage squareAround(const GrayImage& image, Coord place) {
    return image.part({std::llround(place.x) - half, std::llround(place.y) - half, 2 * half + 1, 2 * half + 1});
}

// Resamples the second image to the geometry of the first: the square around a place, with `reach` more pixels on all
// sides.
GrayImage shownAround(const GrayImage& image, const Affine& transform, Coord place, int32_t reach) {
    // A reach of 3 gives 27 pixels, in which the square of 21 has 27 - 21 + 1 = 7 positions each
    // way.
    const int32_t side = 2 * (half + reach) + 1;
    GrayImage shownImage(side, side);
    for (int32_t y = 0; y < side; ++y)
        for (int32_t x = 0; x < side; ++x) {
            const Coord at = transform({place.x + x - half - reach, place.y + y - half - reach});
            const double left = std::floor(at.x), top = std::floor(at.y);
            // Interpolation also reads the pixel to the right and the row below, so the last
            // column and row are left out. The negated test skips NaN as well.
            if (!(left >= 0 && top >= 0 && left < image.columns - 1 && top < image.rows - 1)) continue;
            const auto dx = static_cast<float>(at.x - left), dy = static_cast<float>(at.y - top);
            const float *upper = image.row(static_cast<int32_t>(top)) + static_cast<int32_t>(left),
                        *lower = upper + image.columns;
            shownImage.row(y)[x] =
                (upper[0] * (1 - dx) + upper[1] * dx) * (1 - dy) + (lower[0] * (1 - dx) + lower[1] * dx) * dy;
        }
    return shownImage;
}

// The affine transformation from the first image to the second, from the matches that agree on the rotation.
std::optional<Affine> affineOfMatches(std::span<const FeatureMatch> matches) {
    std::vector<double> angles;
    for (const auto& [from, to, distance] : matches) {
        // fmod keeps the sign: orientations of 3 and then -3 radians differ by -343.8 degrees,
        // which becomes 16.2 below.
        const double angle = std::fmod((double{to.orientation} - from.orientation) * 180 / std::numbers::pi, 360);
        angles.push_back(angle < 0 ? angle + 360 : angle);
    }
    const std::vector<bool> agree = FindDominantRotation(angles);
    std::vector<PlacePair> places = placesOf(matches);
    size_t i = 0;
    // Relies on `places` having the order of `matches`, and on the predicate seeing each pair once
    // in that order.
    std::erase_if(places, [&](const PlacePair&) { return !agree[i++]; });
    return transformBy<fitAffine>(places);
}

}  // namespace

std::vector<bool> FindDominantRotation(std::span<const double> angles) {
    // 360 / 15 would be bin 24, which the remainder turns into bin 0.
    const auto partOf = [](double angle) { return static_cast<size_t>(angle / 15) % 24; };
    std::array<size_t, 24> counts{};
    for (const double angle : angles) ++counts[partOf(angle)];
    const auto fullest = static_cast<size_t>(std::ranges::max_element(counts) - counts.begin());
    std::vector<bool> lies;
    for (const double angle : angles) lies.push_back(partOf(angle) == fullest);
    return lies;
}

std::vector<FeatureMatch> expandMatches(std::span<const FeatureMatch> knownMatches, std::span<const Feature> corners,
                                        const GrayImage& from, const GrayImage& to, const ExpansionOptions& options) {
    const std::optional<Affine> transform = affineOfMatches(knownMatches);
    if (!transform) return {knownMatches.begin(), knownMatches.end()};
    std::vector<Open> openCorners;
    for (const Feature& corner : corners) openCorners.push_back({{corner.column, corner.row}});
    const auto learn = [&](const PlacePair& match) {
        for (Open& one : openCorners)
            if (const double d = std::hypot(one.place.x - match.from.x, one.place.y - match.from.y); d < one.distance) {
                one.distance = d;
                one.nearestMatch = match;
            }
    };
    for (const auto& [a, b, distance] : knownMatches) learn({{a.column, a.row}, {b.column, b.row}});

    std::vector<FeatureMatch> matches;
    while (!openCorners.empty()) {
        // The corner closest to a match has the best prediction. It is taken out whether it
        // succeeds or not, so each corner gets one attempt and the loop ends.
        const auto next = std::ranges::min_element(openCorners, {}, &Open::distance);
        const Open corner = std::exchange(*next, openCorners.back());
        openCorners.pop_back();
        Affine localTransform = *transform;
        const Coord told = localTransform(corner.nearestMatch.from);
        // Keeps the linear part and shifts the result until the nearest match fits exactly: if the
        // transformation tells 103 and the match lies at 105, c grows by 2.
        localTransform.c += corner.nearestMatch.to.x - told.x;
        localTransform.f += corner.nearestMatch.to.y - told.y;
        // The search radius grows with the distance to the known match, as relief displaces distant points more.
        const auto reach = static_cast<int32_t>(std::min(3 + corner.distance / 4, double(options.searchRadius)));
        const Spot found =
            findPattern(squareAround(from, corner.place), shownAround(to, localTransform, corner.place, reach));
        if (!(found.correlation >= options.minCorrelation)) continue;
        // A result at `reach` means no shift. With a reach of 13, column 15 lies 2 pixels further
        // right in the first image's geometry, and the transformation takes that to the second
        // image.
        const Coord estimate =
            localTransform({corner.place.x + found.column - reach, corner.place.y + found.row - reach});
        const auto exact = LeastSquaresMatch(from, corner.place, to, estimate, {.half = half, .shape = localTransform});
        if (!exact || exact->correlation < options.minCorrelation) continue;
        matches.push_back({{.column = corner.place.x, .row = corner.place.y},
                           {.column = exact->column, .row = exact->row},
                           1 - exact->correlation});
        learn({corner.place, {exact->column, exact->row}});
    }
    // Holds just the corners matched here; the known matches served as starting points.
    return matches;
}

}  // namespace vexa

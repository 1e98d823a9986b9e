/*
 * Estimates the affine transform between two bands by matching patches of their edge images, from
 * the coarsest level of a pyramid to the finest. Each level predicts positions with the transform
 * of the level before, matches a regular grid of points, drops outliers and fits anew. If a level
 * has too few consistent pairs, the whole search ends without a result.
 */
#include "matching/band_shift.h"

#include "matching/correlation.h"
#include "matching/least_squares_match.h"
#include "matching/robust_fit.h"
#include "platform/core/median.h"

#include <algorithm>

namespace vexa {
namespace {

// Patterns are 33 pixels wide, and 7 by 7 points are tried on each level.
constexpr int32_t half = 16, pointsAcross = 7;
constexpr size_t minPairs = 8;

// The square root of the gradient's magnitude at each pixel. Without the root, a few strong edges would outweigh all
// others.
GrayImage edgesOf(const GrayImage& image) {
    GrayImage edges(image.columns, image.rows);
    for (int32_t y = 1; y + 1 < image.rows; ++y)
        for (int32_t x = 1; x + 1 < image.columns; ++x)
            edges.row(y)[x] = std::sqrt(
                std::hypot(image.row(y)[x + 1] - image.row(y)[x - 1], image.row(y + 1)[x] - image.row(y - 1)[x]));
    return edges;
}

}  // namespace

std::optional<BandShift> findBandShift(const GrayImage& reference, const GrayImage& band) {
    struct Level {
        GrayImage reference, band;
    };
    std::vector<Level> levels{{reference, band}};
    // The reference alone decides the number of levels: a longer side of 1280 gives 1280, 640 and
    // 320.
    while (std::max(levels.back().reference.columns, levels.back().reference.rows) > 320)
        levels.push_back({Downsample2x(levels.back().reference), Downsample2x(levels.back().band)});
    // Edges are taken only now, so that the levels are reduced from brightness and not from edges.
    for (Level& level : levels) {
        level.reference = edgesOf(level.reference);
        level.band = edgesOf(level.band);
    }

    BandShift shift;
    for (size_t i = levels.size(); i-- > 0;) {
        const auto& [here, there] = levels[i];
        const bool isFirst = i + 1 == levels.size();
        // The first level has to find the whole shift: 320 pixels give a radius of 18. Later ones
        // only correct the prediction, whose error doubles with the resolution.
        const int32_t radius = isFirst ? std::max(here.columns, here.rows) / 20 + 2 : 3;
        std::vector<PlacePair> pairs;
        std::vector<double> scores;
        for (int32_t row = 0; row < pointsAcross; ++row)
            for (int32_t column = 0; column < pointsAcross; ++column) {
                // The centres of a 7 by 7 division: for 320 columns, x is 22, 68 and so on up to
                // 297.
                const int32_t x = here.columns * (2 * column + 1) / (2 * pointsAcross),
                              y = here.rows * (2 * row + 1) / (2 * pointsAcross);
                const Coord at = shift.transform({double(x), double(y)});
                const int64_t left = std::llround(at.x) - half - radius, top = std::llround(at.y) - half - radius;
                const int32_t side = 2 * (half + radius) + 1;
                const Spot spot = findPattern(here.part({x - half, y - half, 2 * half + 1, 2 * half + 1}),
                                              there.part({left, top, side, side}));
                // Written as a negation so that NaN is rejected too.
                if (!(spot.correlation > 0.3)) continue;
                // The spot is the upper left corner of the match within the search window; adding
                // `half` gives its centre.
                Coord place{spot.column + double(left + half), spot.row + double(top + half)};
                double score = spot.correlation;
                // Only the full resolution gets the least-squares refinement, as coarser levels
                // merely supply a prediction.
                if (i == 0) {
                    const auto exact = LeastSquaresMatch(here, {double(x), double(y)}, there, place,
                                                         {.half = half, .shape = shift.transform});
                    if (!exact || exact->correlation < 0.3) continue;
                    place = {exact->column, exact->row};
                    score = exact->correlation;
                }
                pairs.push_back({{double(x), double(y)}, place});
                scores.push_back(score);
            }
        // The perspective fit only selects the pairs that agree. The transform itself is an affine
        // one, fitted to those pairs.
        const auto fit = robustFit<PerspectiveModel>(pairs, isFirst ? 2 : 1.5);
        if (!fit || fit->count < minPairs) return std::nullopt;
        std::vector<Coord> from, to;
        std::vector<double> keptScores;
        for (size_t k = 0; k < pairs.size(); ++k)
            if (fit->fits[k]) {
                from.push_back(pairs[k].from);
                to.push_back(pairs[k].to);
                keptScores.push_back(scores[k]);
            }
        shift.transform = fitAffine(from, to);
        shift.correlation = upperMedian(keptScores);
        if (i > 0) {  // pixel x of this level lies at 2x + 1 in the next finer one
            // Putting x = (X - 1) / 2 into the transform leaves a, b, d and e unchanged and moves
            // only the offsets. With a = 1.01, b = 0 and c = 5, the new c is 10 + 1 - 1.01 = 9.99.
            Affine& transform = shift.transform;
            transform.c = 2 * transform.c + 1 - transform.a - transform.b;
            transform.f = 2 * transform.f + 1 - transform.d - transform.e;
        }
    }
    return shift;
}

}  // namespace vexa

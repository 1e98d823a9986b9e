/*
 * Matches a small piece of one image in another by Gauss-Newton iteration. The piece is cut out
 * and standardised once, then settled from each start on a grid around the estimate, and the
 * result with the highest correlation wins. Each round samples the other image with its slopes and
 * solves for eight unknowns: six of the affine transformation, one for brightness and one for
 * contrast. A start that fails gives no result and doesn't stop the others.
 */
#include "matching/least_squares_match.h"

#include "platform/com/error.h"
#include "platform/core/least_squares.h"

namespace vexa {
namespace {

constexpr int rounds = 20;

struct Sample {
    double value, dx, dy;
};

// Samples the image and its slopes by cubic convolution (Keys 1981). NaN beside holes and at the edge.
Sample sampleAt(const GrayImage& image, double x, double y) {
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();
    const double left = std::floor(x), top = std::floor(y);
    // The four by four pixels from left - 1 to left + 2 must exist: with 10 columns, left may be 1
    // to 7. The test is negated so that NaN coordinates fail it as well, before they are cast to
    // integers.
    if (!(left >= 1 && top >= 1 && left < image.columns - 2 && top < image.rows - 2)) return {nan, nan, nan};
    struct Weights {
        // The slope weights are the derivatives of the value weights. At t = 0 the values are 0,
        // 1, 0, 0, the pixel itself, and the slopes -1/2, 0, 1/2, 0, half the difference of its
        // neighbours.
        double value[4], slope[4];
        explicit Weights(double t)
            : value{((2 - t) * t - 1) * t / 2, ((3 * t - 5) * t * t + 2) / 2, ((4 - 3 * t) * t + 1) * t / 2,
                    (t - 1) * t * t / 2},
              slope{((4 - 3 * t) * t - 1) / 2, (9 * t - 10) * t / 2, ((8 - 9 * t) * t + 1) / 2, (3 * t - 2) * t / 2} {}
    };
    const Weights columnWeights(x - left), rowWeights(y - top);
    Sample sample{};
    // Rows are combined first, then columns of their results. NaN times a weight of 0 is still
    // NaN, so one hole among the 16 pixels voids the whole sample.
    for (int r = 0; r < 4; ++r) {
        const float* at = image.row(static_cast<int32_t>(top) - 1 + r) + static_cast<int32_t>(left) - 1;
        double value = 0, slope = 0;
        for (int c = 0; c < 4; ++c) {
            value += at[c] * columnWeights.value[c];
            slope += at[c] * columnWeights.slope[c];
        }
        sample.value += value * rowWeights.value[r];
        sample.dx += slope * rowWeights.value[r];
        sample.dy += value * rowWeights.slope[r];
    }
    return sample;
}

// The piece that is searched for. Its values are standardised and its coordinates scaled to about 1, so that all
// unknowns have a similar size.
struct Piece {
    struct Pixel {
        double x, y;  // from the place, in halves of the piece's width
        double value;
        size_t index;  // of the pixel in the piece's image
    };
    std::vector<Pixel> pixels;
    GrayImage image;
    // Also applied to the samples of the other image, so that both sides are compared in the same
    // units.
    double mean = 0, spread = 0;
};

std::optional<Piece> pieceOf(const GrayImage& from, Coord place, int32_t half) {
    const auto column = static_cast<int64_t>(std::llround(place.x)), row = static_cast<int64_t>(std::llround(place.y));
    Piece piece;
    piece.image = from.part({column - half, row - half, 2 * half + 1, 2 * half + 1});
    double sum = 0, squares = 0;
    for (int32_t y = 0; y < piece.image.rows; ++y)
        for (int32_t x = 0; x < piece.image.columns; ++x) {
            const double value = piece.image.row(y)[x];
            if (std::isnan(value)) continue;
            // The window is centred on the rounded place, and the remainder goes into the
            // coordinates. For x = 100.3 and half = 10, the first pixel is column 90 and gets (90
            // - 100.3) / 10 = -1.03.
            piece.pixels.push_back({(static_cast<double>(column - half + x) - place.x) / half,
                                    (static_cast<double>(row - half + y) - place.y) / half, value,
                                    static_cast<size_t>(&piece.image.row(y)[x] - piece.image.pixels.data())});
            sum += value;
        }
    const auto count = static_cast<double>(piece.pixels.size());
    // At least half of the window must have data: 221 of 441 pixels for half = 10. This also keeps
    // a count of 0 away from the division.
    if (count * 2 < static_cast<double>(piece.image.pixels.size())) return std::nullopt;
    piece.mean = sum / count;
    for (Piece::Pixel& pixel : piece.pixels) {
        pixel.value -= piece.mean;
        squares += pixel.value * pixel.value;
    }
    piece.spread = std::sqrt(squares / count);
    // A flat piece has nothing to match, and its spread would be a divisor near 0. The limit grows
    // with the mean, as rounding errors do.
    if (!(piece.spread > std::abs(piece.mean) * 1e-6)) return std::nullopt;
    for (Piece::Pixel& pixel : piece.pixels) pixel.value /= piece.spread;
    return piece;
}

std::optional<Spot> settle(const Piece& piece, const GrayImage& to, Coord start, const LeastSquaresOptions& options) {
    const double half = options.half;
    // Pixel (u, v) of the piece lies at (w0 + w1 u + w2 v, w3 + w4 u + w5 v) in the other image, where a value p
    // becomes w6 + w7 p.
    Eigen::Matrix<double, 8, 1> w;
    const Affine& shape = options.shape;
    // With half = 10, a = e = 1 and b = d = 0, the pixel at u = 1 starts 10 pixels right of the
    // start. Brightness 0 and contrast 1 mean no change.
    w << start.x, half * shape.a, half * shape.b, start.y, half * shape.d, half * shape.e, 0, 1;
    const auto sampled = [&](const Piece::Pixel& pixel) {
        return sampleAt(to, w(0) + w(1) * pixel.x + w(2) * pixel.y, w(3) + w(4) * pixel.x + w(5) * pixel.y);
    };
    for (int round = 0; round < rounds; ++round) {
        Eigen::Matrix<double, 8, 8> matrix = Eigen::Matrix<double, 8, 8>::Zero();
        Eigen::Matrix<double, 8, 1> values = Eigen::Matrix<double, 8, 1>::Zero(), row;
        size_t visibleCount = 0;
        for (const Piece::Pixel& pixel : piece.pixels) {
            const Sample there = sampled(pixel);
            if (std::isnan(there.value)) continue;
            const double dx = there.dx / piece.spread, dy = there.dy / piece.spread;
            // The derivatives of sample minus model by the eight unknowns. The right side below is
            // model minus sample, so the solved step is added to w.
            row << dx, dx * pixel.x, dx * pixel.y, dy, dy * pixel.x, dy * pixel.y, -1, -pixel.value;
            matrix.selfadjointView<Eigen::Lower>().rankUpdate(row);
            values += row * (w(6) + w(7) * pixel.value - (there.value - piece.mean) / piece.spread);
            ++visibleCount;
        }
        // Counted against the whole window, so holes in the piece and pixels outside the other
        // image add up.
        if (visibleCount * 2 < piece.image.pixels.size()) return std::nullopt;
        Eigen::VectorXd step;
        try {
            step = solveSymmetric(matrix.selfadjointView<Eigen::Lower>(), values);
        } catch (const Failure&) {
            return std::nullopt;  // for example a straight edge, along which the piece may lie anywhere
        }
        w += step;
        // Negated, so that a step of NaN ends the search too.
        if (!(std::hypot(w(0) - start.x, w(3) - start.y) <= options.maxDistance)) return std::nullopt;
        // Only the shift decides on convergence; the other six unknowns may still be moving a
        // little.
        if (std::hypot(step(0), step(3)) >= options.tolerance) continue;

        // Starts as holes, so pixels that the piece lacks or that can't be sampled stay NaN. The
        // samples are taken anew, with the final step included.
        GrayImage shown(piece.image.columns, piece.image.rows);
        for (const Piece::Pixel& pixel : piece.pixels)
            shown.pixels[pixel.index] = static_cast<float>(sampled(pixel).value);
        return Spot{w(0), w(3), correlation(piece.image, shown)};
    }
    return std::nullopt;
}

}  // namespace

std::optional<Spot> LeastSquaresMatch(const GrayImage& from, Coord place, const GrayImage& to, Coord estimate,
                                      const LeastSquaresOptions& options) {
    const auto piece = pieceOf(from, place, std::max(options.half, 1));
    if (!piece) return std::nullopt;
    std::optional<Spot> bestSpot;
    // One ring gives 9 starts, at -3, 0 and 3 pixels each way. The largest distance is measured
    // from each start, so a result may lie further than that from the estimate.
    for (int32_t y = -options.rings; y <= options.rings; ++y)
        for (int32_t x = -options.rings; x <= options.rings; ++x)
            if (const auto spot = settle(*piece, to, {estimate.x + 3 * x, estimate.y + 3 * y}, options);
                spot && (!bestSpot || spot->correlation > bestSpot->correlation))
                bestSpot = spot;
    return bestSpot;
}

}  // namespace vexa

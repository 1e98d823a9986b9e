/*
 * Filters, checks and distributes feature matches, and moves features from one image grid to
 * another. Outliers are found by fitting the epipolar constraint twice, once for each coordinate
 * of the second image, and are erased in place. The scale checks fit an affine transformation and
 * only answer whether its scales are plausible. Limits of 0 or less switch a test off, and fewer
 * than four matches fail wherever a fit is asked for.
 */
#include "matching/match_filters.h"

#include "matching/robust_fit.h"
#include "platform/com/error.h"
#include "platform/geometry/projection.h"

#include <Eigen/QR>

#include <array>

namespace vexa {
namespace {

// Two coordinates in the first image, two in the second; the last is predicted from the others.
using Record = std::array<double, 4>;
using Row = Eigen::Matrix<double, 8, 1>;

// The constraint is a weighted sum of the nine products of (a, b, 1) and (c, d, 1) that equals 0.
// With the weight of d fixed, the other eight products predict d.
Row rowOf(const Record& r) {
    const auto [a, b, c, d] = r;
    return Row{1, a, b, c, a * c, a * d, b * c, b * d};
}

// Centres the coordinates on their means and scales them to a similar size: all rows by one factor, all columns by
// another.
bool normalize(std::vector<Record>& records) {
    Record mean{}, lowest, highest;
    lowest.fill(std::numeric_limits<double>::infinity());
    highest.fill(-std::numeric_limits<double>::infinity());
    for (const Record& record : records)
        for (size_t i = 0; i < 4; ++i) {
            mean[i] += record[i] / static_cast<double>(records.size());
            lowest[i] = std::min(lowest[i], record[i]);
            highest[i] = std::max(highest[i], record[i]);
        }
    // The extents in the first image are the divisors for both images. If all matches share one
    // column or row there, nothing can be scaled, and the caller reports no outliers.
    for (size_t i = 0; i < 2; ++i)
        if (!(highest[i] > lowest[i])) return false;
    for (Record& record : records)
        for (size_t i = 0; i < 4; ++i) record[i] = (record[i] - mean[i]) / (highest[i % 2] - lowest[i % 2]);
    return true;
}

// Fits the epipolar constraint by least squares and drops the worst match (of many, the worst few), again and again,
// until half are left. The last fit judges all matches.
std::vector<bool> outliersOf(std::vector<Record> records, double factor) {
    std::vector<bool> outliers(records.size());
    if (!normalize(records)) return outliers;
    std::vector<Row> rows;
    std::vector<size_t> left;
    Eigen::Matrix<double, 8, 8> matrix = Eigen::Matrix<double, 8, 8>::Zero();
    Row values = Row::Zero(), coefficients = Row::Zero();
    for (const Record& record : records) {
        left.push_back(rows.size());
        rows.push_back(rowOf(record));
        matrix += rows.back() * rows.back().transpose();
        values += rows.back() * record[3];
    }
    const auto missOf = [&](size_t i) { return std::abs(records[i][3] - rows[i].dot(coefficients)); };
    // Half is rounded up: 17 matches are reduced to 9. One is dropped per round, plus one for each
    // full thousand: 3 of 2500.
    const size_t half = records.size() - records.size() / 2, maxRemoved = 1 + records.size() / 1000;
    std::vector<double> misses(records.size());
    while (left.size() > half) {
        // Over flat ground many solutions fit equally well. The solver takes the one with the smallest norm.
        Eigen::CompleteOrthogonalDecomposition<Eigen::Matrix<double, 8, 8>> solver;
        solver.setThreshold(1e-10);
        coefficients = solver.compute(matrix).solve(values);
        for (const size_t i : left) misses[i] = missOf(i);
        const auto gone = left.end() - static_cast<ptrdiff_t>(std::min(maxRemoved, left.size() - half));
        // Only the split matters: the worst ones end up from `gone` on, in no particular order.
        std::nth_element(left.begin(), gone, left.end(), [&](size_t a, size_t b) { return misses[a] < misses[b]; });
        for (auto i = gone; i != left.end(); ++i) {
            // Taking the dropped rows out of the sums saves adding up all the others again for the
            // next fit.
            matrix -= rows[*i] * rows[*i].transpose();
            values -= rows[*i] * records[*i][3];
        }
        left.erase(gone, left.end());
    }
    double sum = 0;
    for (const size_t i : left) sum += missOf(i);
    const double limit = sum / static_cast<double>(records.size()) * factor;
    // Judges all matches, so one that was dropped on the way may stay after all, and one that was
    // kept may go.
    for (size_t i = 0; i < records.size(); ++i) outliers[i] = missOf(i) > limit;
    return outliers;
}

// How much larger the second image shows the columns and the rows of the first. No result when the matches don't tell.
std::optional<Coord> scalesOf(std::span<const FeatureMatch> matches) {
    if (matches.size() < 4) return std::nullopt;
    const auto transform = transformBy<fitAffine>(placesOf(matches));
    if (!transform) return std::nullopt;
    // The lengths to which a step of 1 along x and along y is mapped, so rotation has no effect: a
    // = 0 and d = 2 give 2.
    return Coord{std::hypot(transform->a, transform->d), std::hypot(transform->b, transform->e)};
}

}  // namespace

bool RemoveEpipolarOutliers(std::vector<FeatureMatch>& matches, double factor) {
    if (matches.size() < 4) return false;
    // Too few to judge, so they are all kept. From 16 on, at least 8 remain in the fit, as many as
    // it has coefficients.
    if (!(factor > 0) || matches.size() < 16) return true;
    std::vector<Record> columns, rows;  // by the coordinate that is predicted
    for (const auto& [a, b, distance] : matches) {
        columns.push_back({a.row, a.column, b.row, b.column});
        rows.push_back({a.column, a.row, b.column, b.row});
    }
    // One coordinate may be poorly determined: where images are displaced along the rows, the row
    // can be predicted but the column can't. The prediction with fewer outliers is used, and in a
    // tie that of the rows.
    std::vector<bool> outliers = outliersOf(std::move(rows), factor);
    if (auto others = outliersOf(std::move(columns), factor);
        std::count(others.begin(), others.end(), true) < std::count(outliers.begin(), outliers.end(), true))
        outliers = std::move(others);
    size_t i = 0;
    // Relies on the matches being visited once each and in order, so that `i` keeps step with
    // them.
    std::erase_if(matches, [&](const FeatureMatch&) { return outliers[i++]; });
    return matches.size() > 3;
}

bool CheckAffineScale(std::span<const FeatureMatch> matches, double ratioLimit, double scaleLimit) {
    if (matches.size() < 4) return false;
    if (!(ratioLimit > 0)) return true;
    const auto scales = scalesOf(matches);
    // Scales of 1 and 1.5 pass a limit of 2 but not one of 1.4. A limit of 1 or less lets nothing
    // pass, as neither scale can then be below the other.
    if (!scales || !(scales->x < ratioLimit * scales->y && scales->y < ratioLimit * scales->x)) return false;
    const auto [less, more] = std::minmax(scales->x, scales->y);
    // A limit of 2 accepts scales from 0.5 to 2.
    return !(scaleLimit > 0) || (more <= scaleLimit && less >= 1 / scaleLimit);
}

bool CheckAffineScaleRatio(std::span<const FeatureMatch> matches, double ratioLimit) {
    // Without a limit this is true even for fewer than four matches, unlike the check that it
    // calls.
    return !(ratioLimit > 0) || CheckAffineScale(matches, ratioLimit, 0);
}

MatchBuckets BucketMatchPoints(std::span<const FeatureMatch> matches, const Box2& pixels, int32_t columns,
                               int32_t rows) {
    if (matches.empty() || columns < 1 || rows < 1) fail(E_FAIL, "There is nothing to spread over the image.");
    // An empty extent gets cells of size 1, which avoids a division by 0 below.
    const auto sizeOf = [](double length, int32_t count) { return length > 0 ? length / count : 1; };
    MatchBuckets buckets{sizeOf(pixels.width(), columns), sizeOf(pixels.height(), rows), {}};
    buckets.matches.resize(static_cast<size_t>(columns) * static_cast<size_t>(rows));
    for (size_t i = 0; i < matches.size(); ++i) {
        const auto cellOf = [](double from, double size, int32_t count) {
            // With a width of 1000 and 4 columns, an offset of 620 falls in cell 2. One of 1000
            // would give 4 and is clamped to 3, as are all places outside to the nearest edge
            // cell. Clamping comes before the cast, which couldn't take negative numbers.
            return static_cast<size_t>(std::clamp(std::floor(from / size), 0.0, count - 1.0));
        };
        const Feature& at = matches[i].from;
        // Cells are stored row after row and hold indices into `matches`, which are valid only
        // while its order stays the same.
        buckets
            .matches[cellOf(at.row - pixels.yMin, buckets.cellHeight, rows) * static_cast<size_t>(columns) +
                     cellOf(at.column - pixels.xMin, buckets.cellWidth, columns)]
            .push_back(i);
    }
    return buckets;
}

int32_t ParseSimilarityLevel(std::string_view similarity) {
    // Case matters, and any other text counts as the middle level.
    return similarity == "LOW" ? 65 : similarity == "HIGH" ? 85 : 75;
}

MeanAndDeviation ComputeArrayMeanAndDeviation(std::span<const double> values) {
    if (values.empty()) fail(E_INVALIDARG, "There are no values to take a mean of.");
    MeanAndDeviation found;
    for (const double value : values) found.mean += value / static_cast<double>(values.size());
    double squares = 0;
    for (const double value : values) squares += (value - found.mean) * (value - found.mean);
    // Divides by one less than the count: 2 and 4 have the mean 3 and the deviation 1.41. A single
    // value is left out, as its divisor would be 0.
    if (values.size() > 1) found.deviation = std::sqrt(squares / static_cast<double>(values.size() - 1));
    return found;
}

void TransferFeaturePoints(FeatureSet& set, const GridGeometry& from, const SpatialReference& fromReference,
                           const GridGeometry& to, const SpatialReference& toReference) {
    std::vector<Coord> places;
    // Features count from the centre of the first pixel, the grid from its corner, hence the half
    // pixel here and its removal at the end. Rows run downwards, so they are subtracted from the
    // top.
    for (const Feature& feature : set.features)
        places.push_back(
            {from.left + (feature.column + 0.5) * from.cellWidth, from.top - (feature.row + 0.5) * from.cellHeight});
    Projection(fromReference, toReference).apply(places);
    for (Coord& place : places) {
        place = to.cellsAt(place);
        if (!std::isfinite(place.x + place.y)) fail(E_FAIL, "A feature has no place in the other image.");
    }
    // Written only after every place has passed the check, so a failure leaves the set unchanged.
    // Orientation and scale keep their values from the first image.
    for (size_t i = 0; i < places.size(); ++i) {
        set.features[i].column = places[i].x - 0.5;
        set.features[i].row = places[i].y - 0.5;
    }
}

}  // namespace vexa

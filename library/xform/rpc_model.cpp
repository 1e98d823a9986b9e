#include "xform/rpc_model.h"

#include "platform/com/error.h"
#include "platform/raster_core/vectorized.h"
#include "xform/control_points.h"
#include "xform/ground.h"

#include <Eigen/QR>

#include <algorithm>
#include <cmath>
#include <vector>

namespace vexa {
namespace {

constexpr size_t terms = 20;

inline void termsOf(double x, double y, double z, double* term) {
    const double all[terms] = {1,         x,         y,         z,         x * y,     x * z,     y * z,
                               x * x,     y * y,     z * z,     x * y * z, x * x * x, x * y * y, x * z * z,
                               x * x * y, y * y * y, y * z * z, x * x * z, y * y * z, z * z * z};
    for (size_t i = 0; i < terms; ++i) term[i] = all[i];
}

struct Scaling {  // scales a value to about -1 to 1
    double offset, scale;
    double operator()(double value) const { return (value - offset) / scale; }
};

constexpr size_t atOnce = 64;  // points whose terms fit into the processor's cache

}  // namespace

void rpcTerms(double x, double y, double z, double* twenty) { termsOf(x, y, z, twenty); }

void RpcModel::toImage(std::span<WKSPointZ> points) const {
    const double* const model = values.data();
    const double half = std::max(180.0, model[8]);  // longitudes may lie a turn away from the scene's
    vectorized([=, from = points.data(), count = points.size()] {
        double x[atOnce], y[atOnce], z[atOnce], sum[4][atOnce];
        for (size_t start = 0; start < count; start += atOnce) {
            const size_t partCount = std::min(atOnce, count - start);
            WKSPointZ* const part = from + start;
            for (size_t i = 0; i < partCount; ++i) {
                const double away = part[i].x - model[3];
                x[i] = (away - (away > half ? 360 : away < -half ? -360 : 0)) / model[8];
                y[i] = (part[i].y - model[2]) / model[7];
                z[i] = (part[i].z - model[4]) / model[9];
            }
            for (size_t set = 0; set < 4; ++set) {
                const double* const c = model + 10 + set * terms;
                for (size_t i = 0; i < partCount; ++i) {
                    const double a = x[i], b = y[i], h = z[i];
                    // The same polynomial, ordered by powers of the height, which halves the number of products.
                    const double flat = c[0] +
                                        a * (c[1] + a * (c[7] + a * c[11] + b * c[14]) + b * (c[4] + b * c[12])) +
                                        b * (c[2] + b * (c[8] + b * c[15]));
                    const double rising = c[3] + a * (c[5] + a * c[17] + b * c[10]) + b * (c[6] + b * c[18]);
                    sum[set][i] = flat + h * (rising + h * (c[9] + a * c[13] + b * c[16] + h * c[19]));
                }
            }
            for (size_t i = 0; i < partCount; ++i) {
                part[i].x = sum[2][i] / sum[3][i] * model[6] + model[1];
                part[i].y = -(sum[0][i] / sum[1][i] * model[5] + model[0]);
            }
        }
    });
}

void RpcModel::toMap(std::span<WKSPointZ> points) const {
    constexpr size_t near = 512;  // more points wouldn't fit into the cache
    if (points.size() > near) {
        for (size_t start = 0; start < points.size(); start += near)
            toMap(points.subspan(start, std::min(near, points.size() - start)));
        return;
    }
    // Newton's method. Derivatives are differences to the places a thousandth of the scene to the side and above, so
    // each round transforms three places for each point that hasn't converged.
    const double stepX = values[8] / 1000, stepY = values[7] / 1000;
    std::vector<WKSPointZ> places(points.size()), shiftedPlaces;
    std::vector<size_t> openIndices(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        places[i] = {values[3], values[2], points[i].z};
        openIndices[i] = i;
    }
    for (int round = 0; round < 20 && !openIndices.empty(); ++round) {
        shiftedPlaces.clear();
        for (const size_t i : openIndices) {
            const WKSPointZ& at = places[i];
            shiftedPlaces.insert(shiftedPlaces.end(), {at, {at.x + stepX, at.y, at.z}, {at.x, at.y + stepY, at.z}});
        }
        toImage(shiftedPlaces);
        size_t left = 0;
        for (size_t k = 0; k < openIndices.size(); ++k) {
            const size_t i = openIndices[k];
            const WKSPointZ &at = shiftedPlaces[3 * k], &right = shiftedPlaces[3 * k + 1],
                            &up = shiftedPlaces[3 * k + 2];
            const double offX = points[i].x - at.x, offY = points[i].y - at.y;
            const double xx = (right.x - at.x) / stepX, xy = (up.x - at.x) / stepY, yx = (right.y - at.y) / stepX,
                         yy = (up.y - at.y) / stepY, size = xx * yy - xy * yx;
            const double byX = (offX * yy - offY * xy) / size, byY = (offY * xx - offX * yx) / size;
            places[i].x += byX;
            places[i].y += byY;
            const bool there = std::fabs(offX) < 1e-7 && std::fabs(offY) < 1e-7;
            // Far outside of the scene the polynomials are meaningless.
            const bool lost = !(std::fabs(places[i].x - values[3]) < 20 * std::fabs(values[8]) &&
                                std::fabs(places[i].y - values[2]) < 20 * std::fabs(values[7]));
            if (lost) places[i].x = places[i].y = NAN;
            else if (!there) openIndices[left++] = i;
        }
        openIndices.resize(left);
    }
    for (const size_t i : openIndices) places[i].x = places[i].y = NAN;
    std::ranges::copy(places, points.begin());
}

namespace {

// Fits the 2 * `terms` coefficients of numerator and denominator so that their ratio comes closest to `ratios`. `termValues`
// has a row for each point with the values of the terms in use. The equation numerator = ratio * denominator is linear
// in the coefficients; dividing it by the denominator of the previous round makes its residual the error in the image
// (Tao and Hu 2001).
//
// Fitted to measurement errors, higher terms would lead far off between the points. So all but the first four are damped,
// as much as is best to predict each point from the others: strongly for measured points, hardly for exact ones.
void fitRatio(const Eigen::MatrixXd& termValues, const Eigen::VectorXd& ratios, double* coefficients) {
    constexpr int rounds = 2;
    constexpr double strongest = 10, weakest = 1e-10, step = 30;
    constexpr double clearGain = 0.5;         // of the squared errors; smaller ones happen by chance
    constexpr double leastDenominator = 0.2;  // it is 1 in the middle of the points
    constexpr double leastFreedom = 1e-7;     // of a point that the model doesn't just pass through
    const Eigen::Index rows = termValues.rows(), usedTerms = termValues.cols(), unknowns = 2 * usedTerms - 1;
    Eigen::VectorXd shares = Eigen::VectorXd::Ones(unknowns);  // of the damping
    shares.head(4).setZero();
    shares.segment(usedTerms, 3).setConstant(0.1);
    const Eigen::VectorXd largest = termValues.rightCols(usedTerms - 1).cwiseAbs().colwise().maxCoeff();
    Eigen::MatrixXd system(rows + unknowns, unknowns);
    Eigen::VectorXd values = Eigen::VectorXd::Zero(rows + unknowns), best = Eigen::VectorXd::Zero(unknowns);
    double leastError = INFINITY;
    for (double damping = strongest; damping > weakest; damping /= step) {
        Eigen::VectorXd weight = Eigen::VectorXd::Ones(rows), solution;
        double error = 0;
        for (int round = 1; round <= rounds; ++round) {
            system.topRows(rows) << weight.asDiagonal() * termValues,
                (-weight.cwiseProduct(ratios)).asDiagonal() * termValues.rightCols(usedTerms - 1);
            system.bottomRows(unknowns) = Eigen::VectorXd((shares * damping).array() + 1e-12).asDiagonal();
            values.head(rows) = weight.cwiseProduct(ratios);
            const Eigen::HouseholderQR<Eigen::MatrixXd> factors(system);
            solution = factors.solve(values);
            const Eigen::VectorXd denominator =
                (termValues.rightCols(usedTerms - 1) * solution.tail(usedTerms - 1)).array() + 1;
            // The denominator mustn't become 0 between the points either, so all terms are taken at their largest values.
            if (!(1 - largest.dot(solution.tail(usedTerms - 1).cwiseAbs()) > leastDenominator)) error = INFINITY;
            weight = denominator.cwiseInverse();
            if (round < rounds) continue;
            // A point's error in the model of the others is its residual, divided by its freedom.
            const Eigen::MatrixXd influence =
                factors.matrixQR().topRows(unknowns).triangularView<Eigen::Upper>().transpose().solve(
                    system.topRows(rows).transpose());
            const Eigen::VectorXd residuals = values.head(rows) - system.topRows(rows) * solution;
            for (Eigen::Index i = 0; i < rows; ++i) {
                const double freedom = 1 - influence.col(i).squaredNorm();
                error += freedom > leastFreedom ? std::pow(residuals[i] / freedom, 2) : INFINITY;
            }
        }
        if (!(error < clearGain * leastError)) continue;
        leastError = error;
        best = solution;
    }
    std::copy_n(best.data(), usedTerms, coefficients);
    coefficients[terms] = 1;
    std::copy_n(best.data() + usedTerms, usedTerms - 1, coefficients + terms + 1);
}

}  // namespace

RpcModel RpcModel::fit(std::span<const WKSPointZ> ground, std::span<const Coord> image) {
    std::vector<WKSPointZ> joined(ground.begin(), ground.end());
    joinOverDateLine(std::span(joined));
    RpcModel model = fitPlain(joined, image);
    double& middle = model.values[3];  // the longitude must lie in the range of some given point
    if (std::ranges::none_of(ground, [&](const WKSPointZ& p) { return p.x >= middle; })) middle -= 360;
    return model;
}

RpcModel RpcModel::fitPlain(std::span<const WKSPointZ> ground, std::span<const Coord> image) {
    if (ground.size() != image.size()) fail(E_INVALIDARG, "Each ground point needs an image point.");
    std::vector<WKSPointZ> groundPoints;
    std::vector<Coord> imagePoints;
    for (size_t i = 0; i < ground.size(); ++i) {
        const double sum = ground[i].x + ground[i].y + ground[i].z + image[i].x + image[i].y;
        if (std::isfinite(sum)) {
            groundPoints.push_back(ground[i]);
            imagePoints.push_back({image[i].x, -image[i].y});
        }
    }
    const size_t count = groundPoints.size();
    if (count < 8) fail(E_TOO_FEW_POINTS, "A rational polynomial model needs at least 8 control points.");

    // The mean, and the largest distance from it. Ground coordinates get room for points beyond the given ones.
    const auto scalingOf = [count](const auto& valueOf, double room, double minScale) {
        double sum = 0, lowest = INFINITY, highest = -INFINITY;
        for (size_t i = 0; i < count; ++i) {
            const double value = valueOf(i);
            sum += value;
            lowest = std::min(lowest, value);
            highest = std::max(highest, value);
        }
        const double mean = sum / static_cast<double>(count), margin = room * (highest - lowest);
        return Scaling{mean, std::max({highest + margin - mean, mean - lowest + margin, minScale})};
    };
    const Scaling longitude = scalingOf([&](size_t i) { return groundPoints[i].x; }, 0.5, 0),
                  latitude = scalingOf([&](size_t i) { return groundPoints[i].y; }, 0.5, 0),
                  height = scalingOf([&](size_t i) { return groundPoints[i].z; }, 0.5, 1);
    if (!(longitude.scale >= 0.001 && latitude.scale >= 0.001))
        fail(E_INVALIDARG, "The control points lie too close together.");
    Scaling line = scalingOf([&](size_t i) { return imagePoints[i].y; }, 0, 1),
            sample = scalingOf([&](size_t i) { return imagePoints[i].x; }, 0, 1);
    // Half the size of the image, if its first pixel is at 0: readers take the size of a scene from these scales.
    if (line.offset > 1) line.scale = line.offset;
    if (sample.offset > 1) sample.scale = sample.offset;

    RpcModel model;
    const double head[10] = {line.offset, sample.offset, latitude.offset, longitude.offset, height.offset,
                             line.scale,  sample.scale,  latitude.scale,  longitude.scale,  height.scale};
    std::ranges::copy(head, model.values.begin());

    const auto rows = static_cast<Eigen::Index>(count);
    Eigen::MatrixXd termValues(rows, count < 19 ? 4 : count < 39 ? 10 : terms);
    for (size_t i = 0; i < count; ++i) {
        double term[terms];
        termsOf(longitude(groundPoints[i].x), latitude(groundPoints[i].y), height(groundPoints[i].z), term);
        for (Eigen::Index k = 0; k < termValues.cols(); ++k) termValues(static_cast<Eigen::Index>(i), k) = term[k];
    }
    const auto solve = [&](const Scaling& scaling, double Coord::*part, double* coefficients) {
        Eigen::VectorXd ratios(rows);
        for (size_t i = 0; i < count; ++i) ratios[static_cast<Eigen::Index>(i)] = scaling(imagePoints[i].*part);
        fitRatio(termValues, ratios, coefficients);
    };
    solve(line, &Coord::y, model.values.data() + 10);
    solve(sample, &Coord::x, model.values.data() + 50);
    std::vector<WKSPointZ> moved = groundPoints;
    model.toImage(moved);
    double squares = 0;
    for (size_t i = 0; i < count; ++i)
        squares += std::pow(moved[i].x - imagePoints[i].x, 2) + std::pow(moved[i].y + imagePoints[i].y, 2);
    const double meanError = std::sqrt(squares / static_cast<double>(count));
    if (!(meanError <= 5)) fail(E_FAIL, "No rational polynomial model comes close to these control points.");
    return model;
}

}  // namespace vexa

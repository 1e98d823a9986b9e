/*
 * Projects places into the image of a frame camera and fits the projection matrix to pairs of
 * ground and image points. The fit scales the pairs, solves linear equations for eleven numbers,
 * undoes the scaling and measures the remaining error with the finished matrix. Fitted matrices
 * and those combined with an affine map both pass through scaledToOne, which keeps the last number
 * at 1.
 */
#include "sensor/satellite/frame_matrix.h"

#include "platform/com/error.h"
#include "platform/core/least_squares.h"
#include "xform/control_points.h"

#include <Eigen/Dense>

namespace vexa {
namespace {

using Matrix = Eigen::Matrix<double, 3, 4, Eigen::RowMajor>;

FrameMatrix scaledToOne(const Matrix& matrix) {
    const double last = matrix(2, 3);
    // The limit is relative to the largest number of the third row, so the scale of the matrix
    // doesn't matter. A row of zeros or not-a-number fails as well.
    if (!(std::fabs(last) > 1e-12 * matrix.row(2).cwiseAbs().maxCoeff()))
        fail(E_FAIL, "The camera stands over the origin of the map: its matrix can't be scaled.");
    FrameMatrix result;
    Eigen::Map<Matrix>(result.values.data()) = matrix / last;
    return result;
}

}  // namespace

Coord FrameMatrix::operator()(const WKSPointZ& p) const {
    const auto row = [&](size_t i) {
        return values[i] * p.x + values[i + 1] * p.y + values[i + 2] * p.z + values[i + 3];
    };
    // A common factor of all twelve numbers cancels in these quotients, which is why scaledToOne
    // may divide by the last one.
    return {row(0) / row(8), row(4) / row(8)};
}

FrameMatrix FrameMatrix::followedBy(const Affine& plane) const {
    Eigen::Matrix3d after;
    after << plane.a, plane.b, plane.c, plane.d, plane.e, plane.f, 0, 0, 1;
    return scaledToOne(after * Eigen::Map<const Matrix>(values.data()));
}

FittedMatrix fitFrameMatrix(std::span<const WKSPointZ> ground, std::span<const Coord> image) {
    std::vector<Eigen::Vector<double, 5>> pairs;
    for (size_t i = 0; i < ground.size(); ++i) {
        const Eigen::Vector<double, 5> pair{ground[i].x, ground[i].y, ground[i].z, image[i].x, image[i].y};
        if (pair.allFinite()) pairs.push_back(pair);
    }
    const auto count = static_cast<Eigen::Index>(pairs.size());
    // Each pair gives two equations for eleven unknowns: five pairs give 10, six give 12.
    if (count < 6) fail(E_TOO_FEW_POINTS, "A frame matrix needs six pairs of points.");

    // Centring and scaling the coordinates keeps the equations well conditioned (Hartley 1997).
    Eigen::Vector<double, 5> middle = Eigen::Vector<double, 5>::Zero(), size = middle;
    for (const auto& pair : pairs) middle += pair / static_cast<double>(count);
    for (const auto& pair : pairs) size = size.cwiseMax((pair - middle).cwiseAbs());
    // A coordinate that is the same in all pairs has size 0 and couldn't be divided by.
    if (!(size.minCoeff() > 0)) fail(E_INVALIDARG, "The points lie in a plane: they settle no frame matrix.");
    Eigen::MatrixXd rows = Eigen::MatrixXd::Zero(2 * count, 11);
    Eigen::VectorXd values(2 * count);
    for (Eigen::Index i = 0; i < count; ++i) {
        const Eigen::Vector<double, 5> p = (pairs[static_cast<size_t>(i)] - middle).cwiseQuotient(size);
        for (Eigen::Index axis = 0; axis < 2; ++axis) {
            const Eigen::Index row = 2 * i + axis;
            rows.row(row).segment<3>(4 * axis) = p.head<3>().transpose();
            rows(row, 4 * axis + 3) = 1;
            // The equation x * (m8 X + m9 Y + m10 Z + 1) = m0 X + m1 Y + m2 Z + m3 is made linear
            // by moving the products with x to the left; y works alike.
            rows.row(row).tail<3>() = -p[3 + axis] * p.head<3>().transpose();
            values[row] = p[3 + axis];
        }
    }
    const Eigen::VectorXd solved = leastSquares(rows, values, "The points settle no frame matrix.");
    Matrix matrix;
    matrix << solved.head<4>().transpose(), solved.segment<4>(4).transpose(), solved.tail<3>().transpose(), 1;
    Eigen::Matrix4d toUnitGround = Eigen::Matrix4d::Identity();
    Eigen::Matrix3d fromUnitImage = Eigen::Matrix3d::Identity();
    for (Eigen::Index i = 0; i < 3; ++i) {
        toUnitGround(i, i) = 1 / size[i];
        toUnitGround(i, 3) = -middle[i] / size[i];
    }
    for (Eigen::Index i = 0; i < 2; ++i) {
        fromUnitImage(i, i) = size[3 + i];
        fromUnitImage(i, 2) = middle[3 + i];
    }

    FittedMatrix result{scaledToOne(fromUnitImage * matrix * toUnitGround), 0};
    double squares = 0;
    for (const auto& pair : pairs) {
        const Coord at = result.matrix({pair[0], pair[1], pair[2]});
        squares += (at.x - pair[3]) * (at.x - pair[3]) + (at.y - pair[4]) * (at.y - pair[4]);
    }
    // Divides by the surplus of equations, which is 1 for six pairs and so never 0.
    result.rms = std::sqrt(squares / static_cast<double>(2 * count - 11));
    return result;
}

}  // namespace vexa

/*
 * Measures how far cameras lean away from their recorded angles, and turns a whole block back by
 * such a lean. A lean is a rotation vector: its direction is the axis, its length the angle in
 * radians. Each image's lean leaves out the heading. Their mean counts only if it is large and the
 * points would lie flatter without it, and setUpright can then take it as it is.
 */
#include "adjustment_engine/lean.h"

#include "platform/core/median.h"

#include <Eigen/Geometry>

#include <cmath>

namespace vexa {
namespace {

using Rows = Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>;

Eigen::Matrix3d turnBy(const Eigen::Vector3d& lean) {
    return Eigen::AngleAxisd(lean.norm(), lean.normalized()).toRotationMatrix();
}

// The median absolute deviation.
double spreadOf(std::vector<double> heights) {
    const double middle = upperMedian(heights);
    for (double& height : heights) height = std::fabs(height - middle);
    return upperMedian(heights);
}

}  // namespace

// Of all turns about the vertical, this takes the one that brings `told` nearest to `now`. If they
// differ by a heading of 90 degrees, off(1, 0) is 1 and off(0, 1) is -1, so atan2(2, 0) gives
// those 90 degrees.
Eigen::Matrix3d withHeadingOf(const Rotation& now, const Rotation& told) {
    const Rows first(told.data());
    const Eigen::Matrix3d off = first.transpose() * Rows(now.data());
    return first * Eigen::AngleAxisd(std::atan2(off(1, 0) - off(0, 1), off(0, 0) + off(1, 1)), Eigen::Vector3d::UnitZ())
                       .toRotationMatrix();
}

Eigen::Vector3d leanOf(const BlockImage& image, const KnownTurn& told) {
    const Eigen::AngleAxisd off(
        Eigen::Matrix3d(withHeadingOf(image.rotation, told.rotation).transpose() * Rows(image.rotation.data())));
    return off.angle() * off.axis();
}

std::optional<Eigen::Vector3d> leanOf(const Block& block, const std::vector<KnownTurn>& told, double times) {
    // bench/flights.py tells which flights a change of this constant makes worse.
    constexpr double minLean = 0.12;  // some seven degrees; wind alone may turn all cameras aside by less
    Eigen::Vector3d lean = Eigen::Vector3d::Zero();
    int count = 0;
    for (const KnownTurn& known : told) {
        const BlockImage& image = block.images[static_cast<size_t>(known.image)];
        if (!image.isPlaced || !std::isfinite(known.deviations[0] + known.deviations[1])) continue;
        lean += leanOf(image, known);
        ++count;
    }
    if (count < 3) return std::nullopt;
    lean /= count;
    // Without the heading each image's axis is horizontal, so only rounding errors are dropped
    // here.
    lean[2] = 0;
    // Written this way round, the condition refuses a NaN as well.
    if (!(lean.norm() > minLean)) return std::nullopt;

    std::vector<double> currentHeights, uprightHeights;
    const Eigen::RowVector3d up = turnBy(lean).row(2);
    // An origin near the points, as map coordinates are too large for exact sums.
    const Vector3& from = block.images[0].centre;
    for (const Vector3& p : block.points) {
        if (!std::isfinite(p[0] + p[1] + p[2])) continue;
        const Eigen::Vector3d at(p[0] - from[0], p[1] - from[1], p[2] - from[2]);
        currentHeights.push_back(at[2]);
        uprightHeights.push_back(up * at);
    }
    // With `times` at 2, a spread of 10 now must fall to 5 or less for the lean to count.
    if (currentHeights.empty() || times * spreadOf(std::move(uprightHeights)) > spreadOf(std::move(currentHeights)))
        return std::nullopt;
    return lean;
}

void setUpright(Block& block, const Eigen::Vector3d& lean) {
    const Eigen::Matrix3d turn = turnBy(lean);
    const Vector3 about = block.images[0].centre;
    const auto move = [&](Vector3& place) {
        const Eigen::Vector3d to =
            turn * Eigen::Vector3d(place[0] - about[0], place[1] - about[1], place[2] - about[2]);
        for (size_t k = 0; k < 3; ++k) place[k] = about[k] + to[static_cast<Eigen::Index>(k)];
    };
    for (Vector3& point : block.points) move(point);
    for (BlockImage& image : block.images) {
        move(image.centre);
        Eigen::Map<Eigen::Matrix<double, 3, 3, Eigen::RowMajor>> rotation(image.rotation.data());
        // Places turn one way and the camera's world axes with them, so each camera sees the
        // points in the same directions as before and the pixels still fit.
        rotation = (rotation * turn.transpose()).eval();
    }
}

}  // namespace vexa

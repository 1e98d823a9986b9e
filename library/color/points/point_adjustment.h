// Least-squares adjustment of image colours at common places on the ground. Each image gets a polynomial correction
// over its area, optionally with a factor for its own values, which is subtracted from it. The images that see a place
// are adjusted to their average there, or to the colours of images that stay fixed.
#pragma once

#include <Eigen/Core>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace vexa {

struct ColorSight {
    int32_t image = 0;
    double x = 0, y = 0;  // from the image's centre, in units of half its side
    double value = 0;     // as a fraction of the largest value
};
using SharedPlace = std::vector<ColorSight>;  // a sight for each image that sees the place

// Coefficients of an image's correction: their sum, weighted with termsOf, is the excess brightness at a sight. The
// number of terms, 1 to 11, selects a polynomial of the position; with 2, 4, 7, 9 or 11 terms the last one is a factor
// for the value.
using PointColors = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, 11, 1>;
PointColors termsOf(const ColorSight& sight, Eigen::Index count);

// Groups the images that are connected by common places, directly or through others; returns the group of each. Between
// groups nothing is known of differences in brightness.
std::vector<int32_t> connectedImages(const std::vector<SharedPlace>& points, size_t images);

// `isFixed` marks the images that stay unchanged, and `groups` are those of connectedImages; empty: a single group. `ask`
// is called several times a second, and may throw to cancel.
std::vector<PointColors> adjustColors(
    const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed, Eigen::Index terms,
    const std::vector<int32_t>& groups = {}, const std::function<void()>& ask = [] {});

// The factor by which each image's contrast has to change so that all images show equal differences between places; 1:
// unchanged. `points` hold the sum of all bands, as a contrast for each band would tint grey ground. `middles` tells where
// the images lie. A factor for the value in adjustColors can't find it where images aren't registered exactly: it would
// prefer flat images, which differ least.
std::vector<double> adjustContrast(
    std::vector<SharedPlace> points, const std::vector<Eigen::Vector2d>& middles, const std::vector<bool>& isFixed,
    const std::vector<int32_t>& groups, const std::function<void()>& ask = [] {});
// Changes each image's contrast by its factor about its own mean, and then adjusts a plane: four terms. About any other
// value, a contrast would change the brightness too, and undo what was decided about light from one side.
std::vector<PointColors> adjustWithContrast(
    std::vector<SharedPlace> points, const std::vector<double>& gains, const std::vector<bool>& isFixed,
    const std::vector<int32_t>& groups = {}, const std::function<void()>& ask = [] {});

// Mean value of the fixed images that see the place; nothing if there is none.
std::optional<double> settledAt(const SharedPlace& point, const std::vector<bool>& isFixed);
// The corrected value of an image at a place, and the value that all images should have there.
double correctedValue(const ColorSight& sight, const std::vector<PointColors>& colors);
double targetOf(const SharedPlace& point, const std::vector<PointColors>& colors, const std::vector<bool>& isFixed);

}  // namespace vexa

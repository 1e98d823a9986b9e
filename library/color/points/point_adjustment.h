// Colours that images see at the same places of the ground, brought together: each image gets a surface over its area, and
// perhaps a part of its own values, that are taken away, and places pull all images that see them to what these show on
// average, or to what images show there that stay as they are.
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
    double x = 0, y = 0;  // from the image's middle, in parts of half its side
    double value = 0;     // in parts of the largest one
};
using SharedPlace = std::vector<ColorSight>;  // one for each image that sees it

// By how much an image is too bright at a sight: the sum of its terms times these. Their number, 1 to 11, tells which terms:
// a polynomial of the place, and for 2, 4, 7, 9 and 11 the value as the last one.
using PointColors = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, 11, 1>;
PointColors termsOf(const ColorSight& sight, Eigen::Index count);

// Light that comes from one side makes each image brighter there. Without `middles` none is looked for.
struct SideLight {
    std::vector<Eigen::Vector2d> middles;  // of all images, in parts of half a side
    std::vector<int32_t> groups;           // that images belong to, each with its own light; if empty, all to the first
    std::vector<double> shares;  // by group: of what climbs over many images; if empty, all. The rest are exposures
    // Of each image: the logarithm of how much light it took, whose mean is 0 in its group; if empty, nobody tells. Images are
    // brighter by some multiple, which depends on the camera.
    std::vector<double> exposures;

    int32_t groupOf(size_t image) const { return groups.empty() ? 0 : groups[image]; }
    double exposureOf(size_t image) const { return exposures.empty() ? 0 : exposures[image]; }
    int32_t count() const { return groups.empty() ? 1 : *std::ranges::max_element(groups) + 1; }
};

// `isFixed` tells for each image whether it stays as it is. `ask` may raise what ends it, and is heard several times a second.
std::vector<PointColors> adjustColors(
    const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed, Eigen::Index terms,
    const SideLight& light = {}, const std::function<void()>& ask = [] {});

// By how much the contrast of each image has to grow for all to differ as much from place to place, 1: not at all. Terms of
// the value can't tell that where images don't lie exactly on each other: they see least difference in flat images.
std::vector<double> adjustContrast(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                                   const SideLight& light = {});
// The value that stays while the contrasts grow, chosen so that images differ least where they see the same place then: near 0
// for light, and in the middle of what they see for temperatures, whose values say nothing about their contrast.
double levelOfContrast(const std::vector<SharedPlace>& points, const std::vector<double>& gains);

// The mean of those that stay as they are.
std::optional<double> settledAt(const SharedPlace& point, const std::vector<bool>& isFixed);
// What an image shows there when it is corrected, and what all of them shall show.
double correctedValue(const ColorSight& sight, const std::vector<PointColors>& colors);
double targetOf(const SharedPlace& point, const std::vector<PointColors>& colors, const std::vector<bool>& isFixed);

}  // namespace vexa

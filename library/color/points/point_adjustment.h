// Colours that images see at the same places of the ground, brought together: each image gets a plane over its area and a
// part of its own values that are taken away, and places pull all images that see them to what these show on average, or
// to what the reference shows.
#pragma once

#include <Eigen/Core>

#include <cstdint>
#include <vector>

namespace vexa {

struct Sight {
    int32_t image = 0;
    double x = 0, y = 0;  // from the image's middle, in parts of half its side
    double value = 0;     // in parts of the largest one
};
using SharedPlace = std::vector<Sight>;  // one for each image that sees it

// By how much an image is too bright at a sight: the sum of its terms times these.
using PointColors = Eigen::Vector4d;
inline PointColors termsOf(const Sight& sight) { return {1, sight.x, sight.y, sight.value}; }

// `reference` stays as it is; -1: there is none.
std::vector<PointColors> adjustColors(const std::vector<SharedPlace>& points, size_t images, int32_t reference);

// What a point shows when all images are corrected.
double targetOf(const SharedPlace& point, const std::vector<PointColors>& colors, int32_t reference);

}  // namespace vexa

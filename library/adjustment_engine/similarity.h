// A similarity transformation between two sets of points (Umeyama 1991). It brings a network of images, which has a
// position and size of its own, into the map.
#pragma once

#include "sensor/camera/frame_camera.h"

namespace vexa {

struct Similarity {
    double scale = 1;
    Rotation rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};
    Vector3 shift{};

    Vector3 apply(const Vector3& point) const;

    // Finds the transformation that brings the first points closest to the second, pair by pair. None for fewer than
    // three pairs, for points that aren't finite, and for points on one line, about which they may turn.
    static std::optional<Similarity> between(std::span<const Vector3> from, std::span<const Vector3> to);
    // Finds one that brings most of the first points near the second, however far off the others are (least median of
    // squares, Rousseeuw 1984). It fits three pairs exactly, and serves to tell the others apart.
    static std::optional<Similarity> ofMost(std::span<const Vector3> from, std::span<const Vector3> to);

    // How far the first points end up from the second.
    std::vector<double> misses(std::span<const Vector3> from, std::span<const Vector3> to) const;
};

// The width of a set of points as a share of its length: 0 when all lie on one line or in one place.
double widthBesideLength(std::span<const Vector3> points);

}  // namespace vexa

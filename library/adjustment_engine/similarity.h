// The way between two sets of points that keeps angles: a network of images, which has a place and a size of its own, comes into the
// map by it.
#pragma once

#include "sensor/camera/frame_camera.h"

namespace vexa {

struct Similarity {
    double scale = 1;
    Rotation rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};
    Vector3 shift{};

    Vector3 apply(const Vector3& point) const;

    // Brings the first points closest to the second, pair by pair. None for fewer than three pairs, for points that aren't
    // finite, and for those on one line, which may turn about it.
    static std::optional<Similarity> between(std::span<const Vector3> from, std::span<const Vector3> to);
};

// How far from a line the points lie, beside how long they make it: 0 for those exactly on one, or all in one place.
double widthBesideLength(std::span<const Vector3> points);
inline bool lieOnOneLine(std::span<const Vector3> points) { return widthBesideLength(points) < 0.01; }

}  // namespace vexa

// Images that see the same points, as numbers alone: what a network and an adjustment work on.
//
// Pixels count from any place that all images of a camera share, to the right and down. Cameras look forward: of the axes of a
// rotation, x leads to the right, y down and z to where the camera looks (`lookingForward` turns those of a film). Places are in
// any rectangular frame.
#pragma once

#include "sensor/camera/frame_camera.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

struct BlockCamera {
    double focalLength = 0;  // pixels, as all of it
    Coord principalPoint{};
    // K0 to K3, P1, P2 over x / z and y / z: how far the lens moves what it shows from its true place.
    std::array<double, 6> lens{};

    Coord withLens(Coord direction) const;
    Coord pixelOf(Coord direction) const;
    Coord directionOf(Coord pixel) const;  // not-a-number where the lens shows nothing
};

// How a sensor that is no camera shows places, before its corrections.
struct OtherSensor {
    virtual ~OtherSensor() = default;
    virtual Coord pixelOf(const Vector3& place) const = 0;
    virtual Vector3 placeOf(Coord pixel) const = 0;  // at about the height of the ground
    double relief = INFINITY;                        // how far the ground may lie above or below that
    Coord middle{}, half{1, 1};                      // of the image; what its corrections count by
};

struct BlockImage {
    int32_t camera = 0;
    Vector3 centre{};
    Rotation rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};  // from differences of places to the camera's axes
    bool placed = true;                            // else its centre and rotation say nothing, and it takes no part

    const OtherSensor* sensor = nullptr;  // in place of a camera
    // What is added to its pixels: to x a constant and parts that grow to the right and down, then to y.
    std::array<double, 6> correction{};
};

struct Sight {
    int32_t image = 0, point = 0;
    Coord pixel{};
    bool used = true;
};

struct Block {
    std::vector<BlockCamera> cameras;
    std::vector<BlockImage> images;
    std::vector<Vector3> points;  // not-a-number: nobody knows where
    std::vector<Sight> sights;

    const BlockCamera& cameraOf(const Sight& sight) const {
        return cameras[static_cast<size_t>(images[static_cast<size_t>(sight.image)].camera)];
    }
    // By how much the pixel misses the point; none for points behind the camera or without a place.
    std::optional<Coord> missedBy(const Sight& sight, const Vector3& place) const;
    std::optional<Coord> missedBy(const Sight& sight) const {
        return missedBy(sight, points[static_cast<size_t>(sight.point)]);
    }
};

// The places of a list's members by a number that each has: those of key k are members[starts[k]] to members[starts[k + 1]].
struct Grouping {
    std::vector<int32_t> starts, members;
    std::span<const int32_t> of(size_t key) const {
        return {members.data() + starts[key], static_cast<size_t>(starts[key + 1] - starts[key])};
    }
    template<class List, class Key>
    Grouping(const List& list, size_t keys, Key key) : starts(keys + 1), members(list.size()) {
        for (const auto& one : list) ++starts[static_cast<size_t>(key(one)) + 1];
        for (size_t i = 0; i < keys; ++i) starts[i + 1] += starts[i];
        std::vector<int32_t> next(starts.begin(), starts.end() - 1);
        for (size_t i = 0; i < list.size(); ++i)
            members[static_cast<size_t>(next[static_cast<size_t>(key(list[i]))]++)] = static_cast<int32_t>(i);
    }
};

// Where the rays of these sights come closest to one another; none when they are as good as parallel, or meet behind a camera. Those of
// other sensors may be parallel, and meet at about the height of the ground.
// `squares` gets the sum of squares that is left, in pixels.
std::optional<Vector3> meetingOf(const Block& block, std::span<const Sight* const> sights, double* squares = nullptr);

// Points whose images were all taken in about one place, as copies of a photo are: nothing tells how far off these lie, and that the images
// can't say where is no contradiction.
std::vector<bool> seenFromOnePlace(const Block& block);

// Finds the places of all points from the sights in use.
void placePoints(Block& block);

}  // namespace vexa

// A block of images that see the same points, in plain numbers: what networks and adjustments work on.
//
// Pixels count to the right and down, from any origin that all images of a camera share. A camera's x axis leads to the
// right, y down and z forward (`lookingForward` converts the axes of film cameras). Places are in any Cartesian frame.
#pragma once

#include "sensor/camera/frame_camera.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

// A camera as documents and transforms describe it, in units of its film.
struct FilmCamera {
    double focalLength = 0;
    Coord principalPoint{};
    std::array<double, 6> lens{};  // K0 to K3, P1, P2: from ideal places on the film to those that the lens shows
};

struct BlockCamera {
    double focalLength = 0;  // in pixels, like the principal point
    Coord principalPoint{};
    // K0 to K3, P1, P2: the radial and tangential distortion, over x / z and y / z. It leads from the ideal direction
    // to the one that the image shows.
    std::array<double, 6> lens{};
    // The focal length that was measured in this very lens, if it isn't 0. Adjustments count from it how far they move the
    // present one, and not from where the last of them has ended.
    double measuredFocalLength = 0;

    // `pixel` is the size of a pixel on the film. `up` is 1 when the film's y axis runs like that of pixels, else -1.
    static BlockCamera of(const FilmCamera& film, double pixel, double up);
    FilmCamera onFilm(double pixel, double up) const;

    Coord withLens(Coord direction) const;
    Coord pixelOf(Coord direction) const;
    Coord directionOf(Coord pixel) const;  // NaN where the lens shows nothing
};

// A sensor that isn't a frame camera, without its corrections.
struct OtherSensor {
    virtual ~OtherSensor() = default;
    virtual Coord pixelOf(const Vector3& place) const = 0;
    virtual Vector3 placeOf(Coord pixel) const = 0;  // at about the height of the ground
    double relief = INFINITY;                        // how far the ground may lie above or below that height
    // Centre and half size of the image, by which corrections are scaled.
    Coord middle{}, half{1, 1};
};

struct BlockImage {
    int32_t camera = 0;
    Vector3 centre{};
    Rotation rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};  // from the map's axes to the camera's
    // False: the centre and rotation are unknown, and the image takes no part.
    bool isPlaced = true;

    const OtherSensor* sensor = nullptr;  // null: a frame camera
    // The correction that is added to the image's pixels: for x a constant, a part that grows to the right and one that
    // grows downwards; then the same for y.
    std::array<double, 6> correction{};
};

struct Sight {
    int32_t image = 0, point = 0;
    Coord pixel{};
    bool isUsed = true;
};

struct Block {
    std::vector<BlockCamera> cameras;
    std::vector<BlockImage> images;
    std::vector<Vector3> points;  // NaN: the place is unknown
    std::vector<Sight> sights;

    const BlockCamera& cameraOf(const Sight& sight) const {
        return cameras[static_cast<size_t>(images[static_cast<size_t>(sight.image)].camera)];
    }
    // The reprojection error of a point, in pixels. None for points behind the camera or without a place.
    std::optional<Coord> missedBy(const Sight& sight, const Vector3& place) const;
    std::optional<Coord> missedBy(const Sight& sight) const {
        return missedBy(sight, points[static_cast<size_t>(sight.point)]);
    }
};

// The number of threads that share the work on a block. In small blocks, more than one cost more than they save.
size_t threadsFor(const Block& block);

// Groups the indices of a list's members by a number that each has: those of key k start at members[starts[k]] and end
// before members[starts[k + 1]].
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

// The point where the rays of these sights meet. No result when they are nearly parallel or meet behind a camera. Rays
// of other sensors than frame cameras may be parallel, and meet at about the height of the ground. `squares` gets the
// sum of squared reprojection errors, in pixels.
std::optional<Vector3> meetingOf(const Block& block, std::span<const Sight* const> sights, double* squares = nullptr);

// Finds the points that were seen from about one place only, as in copies of a photo. Their distance from the cameras
// can't be determined, although their sights don't contradict each other.
std::vector<bool> seenFromOnePlace(const Block& block);

// An image has no firm place with fewer sights.
inline constexpr int32_t leastSights = 4;

// Calls `visit` for each site, whose images share no points with others: with the whole block, in which only the site's
// own images are `placed`, as far as they have a firm place, and with the site's points alone. Each site may be tilted in its
// own way.
void forEachSite(const Block& block, const std::function<void(const Block& site)>& visit);

// Places each point where the rays of its sights in use meet.
void placePoints(Block& block);

}  // namespace vexa

// The view of a video camera at one moment, and the ground in it: a terrain, or the ellipsoid raised to a constant
// height. The value is immutable, so threads can go on with it while the camera moves.
//
// Longitudes and latitudes are in degrees of WGS 84, heights in metres above its ellipsoid.
#pragma once

#include <vexa/types.h>

#include "elevation/terrain.h"
#include "sensor/camera/video_camera.h"

#include <memory>

namespace vexa {

struct VideoScene {
    VideoScene(const VideoCamera& camera, std::shared_ptr<const TerrainHelper> terrain, double height, double farthest);

    VideoView view;
    Box2 image;
    std::shared_ptr<const TerrainHelper> terrain;
    double height, maxDistance;
    ImageGround ground;

    Geodetic groundAt(Coord image) const;  // not-a-number where the image shows no ground
    double heightAt(Coord place) const;    // height of the ground; not-a-number where it isn't known

    // Moves a place to the image. A height that is missing or 0 is replaced by that of the ground. For a place that
    // can't be seen, `image` becomes not-a-number and the result is a success code that says why.
    HRESULT project(const Geodetic& place, Coord& image) const;
    // Projects a line or ring on the ground. Parts beside or behind the camera are led far around the image. Empty when
    // the whole line lies behind the camera.
    std::vector<Coord> projectLine(std::span<const Geodetic> line) const;

    // The height of an object, measured from its foot on the ground and the image point of its top. `top` is moved to
    // the nearest image point that lies exactly above the foot.
    double heightAbove(const Geodetic& foot, Coord& top) const;
    // Moves two image points, of which only one shows ground, to the horizon between them. False when both or neither
    // show ground.
    bool findHorizon(Coord& a, Coord& b) const;

    // The bounding box in degrees of all ground that the image might show. Its longitudes may go beyond 180 degrees.
    Box2 reach() const;
};

// The 92 values of a published RPC record: two error values, which are unknown here, then the values of RpcModel. All
// denominators are 1. Raises E_FAIL when the image shows no ground.
std::array<double, 92> rpcRecordOf(const VideoScene& scene);

}  // namespace vexa

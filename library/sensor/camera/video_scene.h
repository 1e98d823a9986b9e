// What a video camera sees at one moment, and the ground that it sees: a terrain, or without one the ellipsoid raised to one
// height. A plain value that never changes: many threads may ask it while its camera flies on.
//
// Longitudes and latitudes are those of WGS 84 in degrees, heights are metres above its ellipsoid.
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
    double height, farthest;
    ImageGround ground;

    Geodetic groundAt(Coord image) const;  // not-a-number where the image shows none
    double heightAt(Coord place) const;    // of the ground; not-a-number where it isn't known

    // A height that is missing (0 counts as such) is that of the ground. What can't be seen becomes not-a-number, and the answer,
    // which isn't a failure, says why.
    HRESULT project(const Geodetic& place, Coord& image) const;
    // A line or ring over the ground. Where it passes beside or behind the camera it takes a way far around the image. Empty when
    // all of it lies behind.
    std::vector<Coord> projectLine(std::span<const Geodetic> line) const;

    // How high something stands above its foot whose top is seen at an image point. The point moves to where the image shows just
    // that height.
    double heightAbove(const Geodetic& foot, Coord& top) const;
    // Two image points, of which one sees ground and one doesn't, move to the horizon between them. False: there is none.
    bool findHorizon(Coord& a, Coord& b) const;

    // Around all ground that could be in the image, in degrees; on both sides of 180 degrees it goes on beyond.
    Box2 reach() const;
};

// The record of the published rational models: its two errors, which aren't known, then the values of RpcModel. All of its
// denominators are 1. Raises E_FAIL when the image shows no ground.
std::array<double, 92> rpcRecordOf(const VideoScene& scene);

}  // namespace vexa

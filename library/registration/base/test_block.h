// A simulated flight over made-up hills, whose truth is known exactly: images for all tests that tie images together.
//
// Three strips of eight frames, the middle one flown back. The cameras tilt by some two degrees and fly a few metres
// higher or lower, as an even flight wouldn't determine a focal length. Image 4 has 16 bits a pixel, image 11 is grey
// with an opacity, and the last is meant to be handed over in another reference. Tests need nothing but this header;
// those of modules that don't see this one include it as "library/registration/base/test_block.h":
//
//     for (int i = 0; i < TestBlock::images; ++i)
//         for (int row ...) for (int column ...) pixel = TestBlock::colourAt(TestBlock::groundAt(i, column, row), band);
//     for (const TestBlock::Point& point : TestBlock::points()) ...   // where all images that see one show it
//
// Places are metres in a map (EPSG 32633), heights above the ellipsoid. Pixels count from the centre of the first, rows
// down.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

struct TestBlock {
    static constexpr int strips = 3, frames = 8, images = strips * frames, columns = 640, rows = 480;
    static constexpr int of16Bits = 4, greyWithAlpha = 11, elsewhere = images - 1;
    static constexpr double focalLength = 700;               // pixels
    static constexpr double east = 412000, north = 5200000;  // in the middle of the block
    static constexpr double level = 300, flight = 140;       // height of the ground, and of the flight above it

    using Place = std::array<double, 3>;
    struct Pixel {
        double column, row;
    };
    struct Camera {
        Place centre;
        double omega, phi, kappa;        // degrees, clockwise
        std::array<double, 9> rotation;  // from the map to the film: x right, y up, looking along -z
    };

    static std::string nameOf(int image) { return "frame" + std::to_string(image + 1); }

    static Camera cameraOf(int image) {
        const int strip = image / frames, frame = image % frames;
        const bool back = strip == 1;
        const double along = (back ? frames - 1 - frame : frame) - (frames - 1) / 2.0;
        const auto some = [&](int what, double most) {  // between -most and most
            return (hash(image, what, 77) / 4294967295.0 * 2 - 1) * most;
        };
        Camera camera{
            {east + (strip - 1) * 76 + some(0, 2), north + along * 32 + some(1, 2), level + flight + some(2, 5)},
            some(3, 2.5),
            some(4, 2.5),
            (back ? 180 : 0) + some(5, 4),
            {}};
        constexpr double degree = 3.14159265358979323846 / 180;
        const double so = std::sin(camera.omega * degree), co = std::cos(camera.omega * degree),
                     sp = std::sin(camera.phi * degree), cp = std::cos(camera.phi * degree),
                     sk = std::sin(camera.kappa * degree), ck = std::cos(camera.kappa * degree);
        camera.rotation = {cp * ck,
                           co * sk + so * sp * ck,
                           so * sk - co * sp * ck,
                           -cp * sk,
                           co * ck - so * sp * sk,
                           so * ck + co * sp * sk,
                           sp,
                           -so * cp,
                           co * cp};
        return camera;
    }

    // The pixel that shows a place on the ground. It may lie outside of the frame.
    static Pixel pixelOf(const Camera& camera, const Place& ground) {
        const auto& m = camera.rotation;
        const Place d{ground[0] - camera.centre[0], ground[1] - camera.centre[1], ground[2] - camera.centre[2]};
        const double depth = -(m[6] * d[0] + m[7] * d[1] + m[8] * d[2]);
        return {(columns - 1) / 2.0 + focalLength * (m[0] * d[0] + m[1] * d[1] + m[2] * d[2]) / depth,
                (rows - 1) / 2.0 - focalLength * (m[3] * d[0] + m[4] * d[1] + m[5] * d[2]) / depth};
    }
    static Place groundAt(const Camera& camera, double column, double row) {
        const auto& m = camera.rotation;
        const double x = column - (columns - 1) / 2.0, y = (rows - 1) / 2.0 - row;
        const double dx = m[0] * x + m[3] * y - m[6] * focalLength, dy = m[1] * x + m[4] * y - m[7] * focalLength,
                     dz = m[2] * x + m[5] * y - m[8] * focalLength;
        Place ground{0, 0, level};
        for (int round = 0; round < 12; ++round) {
            const double way = (ground[2] - camera.centre[2]) / dz;
            ground[0] = camera.centre[0] + way * dx;
            ground[1] = camera.centre[1] + way * dy;
            ground[2] = heightAt(ground[0], ground[1]);
        }
        return ground;
    }

    static double heightAt(double x, double y) {  // within 10 m of the level
        return level + 14 * (noise(x, y, 60, 1) - 0.5) + 5 * (noise(x, y, 25, 2) - 0.5);
    }
    // The ground's colour from 0 to 1, for the bands red, green and blue, with details of all sizes that the images can
    // show.
    static double colourAt(const Place& ground, int band) {
        double sum = 0;
        for (int octave = 0; octave < 6; ++octave)
            sum += noise(ground[0], ground[1], 0.9 * (1 << octave), 10 + octave) * (octave < 2 ? 0.24 : 0.13);
        const double tint = noise(ground[0], ground[1], 18, 30 + band) - 0.5;
        const double value = 0.5 + 1.7 * (sum - 0.5) + 0.2 * tint;
        return value < 0 ? 0 : value > 1 ? 1 : value;
    }

    struct Observation {
        int image;
        Pixel pixel;
    };
    struct Point {
        int id;
        Place ground;
        std::vector<Observation> seenBy;
    };
    // Points on the ground, `step` metres apart, that two images or more show at least 8 pixels from their edges.
    static std::vector<Point> points(double step = 8) {
        std::vector<Camera> cameras;
        for (int image = 0; image < images; ++image) cameras.push_back(cameraOf(image));
        std::vector<Point> found;
        const int across = static_cast<int>(160 / step), along = static_cast<int>(180 / step);
        for (int i = -across; i <= across; ++i)
            for (int k = -along; k <= along; ++k) {
                Point point{static_cast<int>(found.size()) + 1, {}, {}};
                const double x = east + (i + hash(i, k, 5) / 8589934590.0) * step,
                             y = north + (k + hash(i, k, 6) / 8589934590.0) * step;
                point.ground = {x, y, heightAt(x, y)};
                for (int image = 0; image < images; ++image) {
                    const Pixel p = pixelOf(cameras[static_cast<size_t>(image)], point.ground);
                    if (p.column >= 8 && p.column <= columns - 9 && p.row >= 8 && p.row <= rows - 9)
                        point.seenBy.push_back({image, p});
                }
                if (point.seenBy.size() > 1) found.push_back(std::move(point));
            }
        return found;
    }

private:
    static uint32_t hash(int x, int y, int seed) {
        uint32_t h = static_cast<uint32_t>(x) * 0x9E3779B1u ^ static_cast<uint32_t>(y) * 0x85EBCA77u ^
                     static_cast<uint32_t>(seed) * 0xC2B2AE3Du;
        h = (h ^ h >> 15) * 0x2C1B3C6Du;
        h = (h ^ h >> 12) * 0x297A2D39u;
        return h ^ h >> 15;
    }
    // Value noise from 0 to 1: random values on a grid, with smooth transitions between them.
    static double noise(double x, double y, double size, int seed) {
        x = (x - east) / size;
        y = (y - north) / size;
        const double left = std::floor(x), low = std::floor(y);
        const auto even = [](double t) { return t * t * t * (t * (6 * t - 15) + 10); };
        const double u = even(x - left), v = even(y - low);
        const int i = static_cast<int>(left), k = static_cast<int>(low);
        const auto at = [&](int a, int b) { return hash(i + a, k + b, seed) / 4294967295.0; };
        const double below = at(0, 0) + u * (at(1, 0) - at(0, 0)), above = at(0, 1) + u * (at(1, 1) - at(0, 1));
        return below + v * (above - below);
    }
};

}  // namespace vexa

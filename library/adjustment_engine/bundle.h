// Bundle adjustment: moves the cameras, points and, where asked, lenses of a block until all sights fit best, along
// with what is known of places and angles. It starts from the present values and tolerates gross errors;
// `adjustAndJudge` (blunders.h) finds them.
//
// What neither sights nor knowledge determine stays where it was.
#pragma once

#include "adjustment_engine/block.h"

#include <functional>

namespace vexa {

// `deviations` are standard deviations; infinite means unknown.
struct KnownPlace {
    int32_t of = 0;  // index of the image or point
    Vector3 place{}, deviations{};
    bool isGuess = false;  // nobody has measured it: sights that agree count more
};
struct KnownTurn {
    int32_t image = 0;
    Rotation rotation{};
    Vector3 deviations{};  // about the map's axes, in radians
};

struct BundleOptions {
    std::vector<KnownPlace> centres, points;
    std::vector<KnownTurn> turns;
    // How far all camera centres may be off together, for example when their heights count from another datum.
    Vector3 commonShift{};

    // How far the interior orientation of each camera may move: focal length, principal point, K1 to K3, P1, P2. 0
    // fixes a value, an empty list all of them.
    enum Interior { focalLength, principalX, principalY, k1, k2, k3, p1, p2, interiorCount };
    using Freedom = std::array<double, interiorCount>;
    std::vector<Freedom> cameras;

    std::array<double, 6> corrections{50, 2, 2, 50, 2, 2};  // how far other sensors are usually off, in pixels

    double sightDeviation = 0.5;  // of a measurement, in pixels
    bool accuracies = false;      // whether they are computed as well
    int rounds = 50;
    std::function<void()> checkpoint = [] {};  // called again and again; what it raises ends the work
};

struct BundleFit {
    double deviation = 0;  // standard deviation of a measurement, in pixels, as the adjustment shows it
    int rounds = 0;
    // Standard deviations, on request. Those of the images are in map units and in radians about the map's axes, those
    // of the cameras in the order of their interior. Those of the points tell how exactly their sights meet, for images
    // that stand still; NaN for points without any.
    struct Accuracy {
        Vector3 centre{}, turn{};
    };
    std::vector<Accuracy> images;
    std::vector<Vector3> points;
    std::vector<BundleOptions::Freedom> cameras;
};

BundleFit adjust(Block& block, const BundleOptions& options);

// What a block contradicts: the squared errors of its sights and of all that is known, in variances of a sight.
double contradictionOf(Block block, const BundleOptions& options);

}  // namespace vexa

// Adjusts a block: moves its cameras, points and, where asked, lenses until all sights together fit best, beside what is known of
// places and angles. It starts from what the block has and bears gross errors; those who want them named call `adjustAndJudge`
// (blunders.h).
//
// What neither sights nor knowledge settle stays where it was.
#pragma once

#include "adjustment_engine/block.h"

#include <functional>

namespace vexa {

// Deviations are those that a measurement has by chance; infinite ones say nothing.
struct KnownPlace {
    int32_t of = 0;  // image or point
    Vector3 place{}, deviations{};
    bool isGuess = false;  // nobody has measured it: sights that agree say more
};
struct KnownTurn {
    int32_t image = 0;
    Rotation rotation{};
    Vector3 deviations{};  // about the map's axes, in radians
};

struct BundleOptions {
    std::vector<KnownPlace> centres, points;
    std::vector<KnownTurn> turns;
    // How far all centres may lie from their known places together, as when these count heights from another level.
    Vector3 together{};

    // How far the interior of each camera may move: focal length, principal point, K1 to K3, P1, P2. Empty, or 0: not at all.
    enum Interior { focalLength, principalX, principalY, k1, k2, k3, p1, p2, interiorCount };
    using Freedom = std::array<double, interiorCount>;
    std::vector<Freedom> cameras;

    std::array<double, 6> corrections{50, 2, 2, 50, 2, 2};  // how far other sensors are usually off, in pixels

    double sightDeviation = 0.5;  // pixels
    bool accuracies = false;      // wanted, too
    int rounds = 50;
    std::function<void()> checkpoint = [] {};  // raises what shall end the work
};

struct BundleFit {
    double deviation = 0;  // of sights, in pixels, as the adjustment shows it
    int rounds = 0;
    // On request, in the units of the map and in radians about its axes; and those of the cameras' interiors.
    struct Accuracy {
        Vector3 centre{}, turn{};
    };
    std::vector<Accuracy> images;
    std::vector<BundleOptions::Freedom> cameras;
};

BundleFit adjust(Block& block, const BundleOptions& options);

}  // namespace vexa

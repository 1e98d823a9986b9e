// Finds blunders: sights that can't show the same point as the others. Points are judged by how well their rays meet,
// compared with those of most points. The cameras must therefore be near their true places.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

struct Judgement {
    double deviation = 0;      // standard deviation of good sights, in pixels
    std::vector<bool> points;  // points some or all of whose sights contradict each other
    size_t left = 0;           // sights that were rejected
};

// Decides anew which sights are used, and places the points. A single sight that contradicts the others is rejected
// alone. When it isn't clear which one is wrong, all sights of the point are.
Judgement judgeSights(Block& block);

// Adjusts and judges in turn until nothing changes any more. When a point was measured elsewhere than its sights say,
// all of its sights are rejected, and it is placed where they meet.
struct CleanFit : BundleFit {
    Judgement judgement;
};
CleanFit adjustAndJudge(Block& block, BundleOptions options);

}  // namespace vexa

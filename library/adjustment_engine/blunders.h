// Finds the sights that can't show the same point as the others. The cameras must be near their places: what is judged is how well
// the rays of a point meet, beside how well those of most points do.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

struct Judgement {
    double deviation = 0;      // of good sights, in pixels
    std::vector<bool> points;  // those whose sights contradict one another, as a whole or in part
    size_t left = 0;           // sights that were left out
};

// Says anew of each sight whether it is to be used. Where one alone contradicts the others it goes alone; where nobody can tell
// which is wrong, all sights of the point go. Points find their places.
Judgement judgeSights(Block& block);

// Adjusts, judges and adjusts again until both agree. Points that are known to lie elsewhere than their sights say have none in use
// then, and lie where these see them.
struct CleanFit : BundleFit {
    Judgement judgement;
};
CleanFit adjustAndJudge(Block& block, BundleOptions options);

}  // namespace vexa

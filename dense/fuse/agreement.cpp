/*
 * Slides a window over the sorted claims and keeps the one with most pairs, counting a pair once
 * however many claims it has inside.
 */
#include "dense/fuse/agreement.h"

#include <algorithm>

namespace vexa {
namespace {

float widthOf(std::span<const Claim> claims) { return claims.back().height - claims.front().height; }

}  // namespace

Agreement::Found Agreement::in(std::span<Claim> claims) {
    std::ranges::sort(claims, {}, &Claim::height);
    Found best;
    int32_t pairs = 0;
    size_t first = 0;
    for (size_t end = 1; end <= claims.size(); ++end) {
        pairs += claimCounts_[claims[end - 1].pair]++ == 0;
        while (claims[end - 1].height - claims[first].height > reach_)
            pairs -= --claimCounts_[claims[first++].pair] == 0;
        const std::span<const Claim> found = claims.subspan(first, end - first);
        // A window wholly above the best wins a tie; one that overlaps it must be narrower.
        const bool isOther = best.pairs > 0 && found.front().height > best.claims.back().height;
        if (pairs > best.pairs || (pairs == best.pairs && (isOther || widthOf(found) < widthOf(best.claims))))
            best = {found, pairs};
    }
    // Brings the counts back to 0 for the next call.
    for (; first < claims.size(); ++first) --claimCounts_[claims[first].pair];
    return best;
}

}  // namespace vexa

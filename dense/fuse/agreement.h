// Finds the height on which most pairs of photos agree in one cell. A wrong match gives a height of its own, and where a
// wall stands in the cell, some pairs tell its top and others its foot. A mean of all would be a place where nothing is.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

// What one pair tells of a cell.
struct Claim {
    float height;
    std::array<uint16_t, 3> color;
    std::array<uint16_t, 2> place;  // within the cell, from its lower left corner, in parts of `wholeCell`
    uint32_t pair;

    static constexpr double wholeCell = 65535;
};

class Agreement {
public:
    // `reach` is how far apart heights of one surface may lie. `pairCount` is more than the largest number of a pair.
    Agreement(float reach, size_t pairCount) : reach_(reach), claimCounts_(pairCount) {}

    struct Found {
        std::span<const Claim> claims;  // within the reach of each other
        int32_t pairs = 0;              // that made them
    };
    // Sorts the claims by their heights. Of several heights on which equally many pairs agree, the highest is taken, as a
    // surface shows what can be seen from above.
    Found in(std::span<Claim> claims);

private:
    const float reach_;
    std::vector<int32_t> claimCounts_;  // of each pair, among those that are looked at
};

}  // namespace vexa

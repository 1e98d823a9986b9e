// Finds where rays meet the ground. Sixteen patches of ground share a node that knows the box around each, sixteen such
// nodes share one of the next level, up to a single one; a ray passes by whatever it can't meet before the nearest
// ground so far.
//
// Boxes and triangles are looked at in single precision, and so that no ray slips through between two of them; how far
// away the ground is that was met is then worked out in double precision.
#pragma once

#include "elevation/terrain_posts.h"

#include "platform/raster_core/vectorized.h"

namespace vexa {

class TerrainTree {
public:
    // The posts have to outlive the tree. Vectors are as wide as the processor's unless somebody asks for less.
    explicit TerrainTree(const TerrainPosts& posts, size_t bytesPerVector = vectorBytes());
    TerrainTree(const TerrainTree&) = delete;
    TerrainTree& operator=(const TerrainTree&) = delete;

    // In the frame of the posts; distances count in lengths of the direction. When nothing is met before `limit`, the
    // answer is `limit`.
    double nearest(const Vector3& origin, const Vector3& direction, double limit) const {
        return meet(origin, direction, limit, false);
    }
    bool meetsAny(const Vector3& origin, const Vector3& direction, double limit) const {
        return meet(origin, direction, limit, true) < limit;
    }

    static constexpr size_t fanOut = 16;  // four rows of four
    struct alignas(64) Node {
        float sides[6][fanOut];  // the least x, y and z of each box, then the greatest
    };
    struct Level {
        int32_t rows, columns;
        size_t first;  // of its nodes
    };

    struct Ground;  // all of it as the loops see it

private:
    Ground ground() const;
    double meet(const Vector3& origin, const Vector3& direction, double limit, bool any) const;

    const TerrainPosts& posts_;
    const size_t bytesPerVector_;
    std::array<std::vector<float>, 6> rows_;     // the numbers of PostRow, each four times
    std::array<std::vector<float>, 3> columns_;  // those of PostColumn
    std::vector<Level> levels_;                  // from the patches upwards
    std::vector<Node, LargePages<Node>> nodes_;
    Vector3 low_, high_;  // the box around everything
};

}  // namespace vexa

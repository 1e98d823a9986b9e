// A bounding volume hierarchy for rays and terrain. A node has the bounding boxes of 4 x 4 patches of ground, and nodes
// of higher levels those of 4 x 4 nodes, up to a single root. Boxes that the ray misses, or enters beyond the nearest
// hit so far, are skipped.
//
// Boxes and triangles are tested in single precision, without gaps between neighbouring triangles. The distance to the
// triangle that was hit is then computed in double precision.
#pragma once

#include "elevation/terrain_posts.h"

#include "platform/raster_core/vectorized.h"

namespace vexa {

class TerrainTree {
public:
    // The posts must outlive the tree. By default, vectors are as wide as the processor allows.
    explicit TerrainTree(const TerrainPosts& posts, size_t bytesPerVector = vectorBytes());
    TerrainTree(const TerrainTree&) = delete;
    TerrainTree& operator=(const TerrainTree&) = delete;

    // Origin and direction are in the local frame of the posts. Distances are multiples of the direction's length.
    // Returns `limit` if nothing is hit before.
    double nearestDistance(const Vector3& origin, const Vector3& direction, double limit) const {
        return meet(origin, direction, limit, false);
    }
    bool meetsAny(const Vector3& origin, const Vector3& direction, double limit) const {
        return meet(origin, direction, limit, true) < limit;
    }

    static constexpr size_t fanOut = 16;  // 4 rows of 4 children
    struct alignas(64) Node {
        float sides[6][fanOut];  // minimum x, y and z of each child's box, then the maximum
    };
    struct Level {
        int32_t rows, columns;
        size_t firstNode;  // index of its first node
    };

    struct Ground;  // pointers to all tables, for the inner loops

private:
    Ground ground() const;
    double meet(const Vector3& origin, const Vector3& direction, double limit, bool stopsAtFirst) const;

    const TerrainPosts& posts_;
    const size_t bytesPerVector_;
    std::array<std::vector<float>, 6> rows_;     // values of PostRow, each repeated four times
    std::array<std::vector<float>, 3> columns_;  // values of PostColumn
    std::vector<Level> levels_;                  // from the lowest to the root
    std::vector<Node, LargePages<Node>> nodes_;
    Vector3 minimum_, maximum_;  // bounding box of the whole terrain
};

}  // namespace vexa

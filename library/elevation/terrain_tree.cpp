/*
 * Finds where a ray meets the terrain, using a tree of bounding boxes in which each node holds 16
 * children, 4 by 4. The constructor copies the posts' numbers to single precision, computes the
 * boxes of the patches, and derives each higher level from the one below, up to a single root. For
 * a query, meet() clips the ray to the whole terrain in double precision, scan() walks down the
 * tree from near to far, and intersectPatch() tests triangles. The triangle found is then
 * intersected again in double precision. Vector widths are template arguments, chosen at run time
 * by inVectors().
 */
#include "elevation/terrain_tree.h"

#include "platform/core/in_order.h"
#include "platform/core/usable_cores.h"

#include <bit>
#include <utility>

#ifdef __x86_64__
#include <emmintrin.h>
#endif

// The warning concerns calls; here all functions with vector arguments are inlined.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace vexa {

// A view of the arrays as plain pointers for the inner loops. It owns nothing and becomes invalid
// when one of the vectors behind it is resized.
struct TerrainTree::Ground {
    const float* heights;
    size_t stride;
    // Each row's number is stored patchCells times in succession, so that a plain load yields one
    // value per cell; numbers of columns are stored once.
    const float* rows[6];
    const float* columns[3];
    const Node* nodes;
    const Level* levels;
    // Level 0 in `levels` is the lowest, whose children are patches; the root belongs to the last
    // one.
    int32_t levelCount;
};

namespace {

constexpr float nowhere = 1e30f;  // larger than any coordinate
constexpr size_t children = TerrainTree::fanOut, cells = patchCells * patchCells;

using Node = TerrainTree::Node;
using Level = TerrainTree::Level;
using Ground = TerrainTree::Ground;

#define INLINE [[gnu::always_inline]] inline
// This form goes behind a lambda's parameters. Helpers must be inlined into in32 and in64, as
// otherwise they would be compiled for the basic instruction set and not for that of the wide
// vectors.
#define INLINED __attribute__((always_inline))

// Calls work(bytes) with the vector width in bytes, compiled for the instructions of that width.
#ifdef __x86_64__
template<class Work> [[gnu::target("arch=x86-64-v4"), gnu::flatten]] auto in64(const Work& work) {
    return work(std::integral_constant<size_t, 64>());
}
template<class Work> [[gnu::target("arch=x86-64-v3"), gnu::flatten]] auto in32(const Work& work) {
    return work(std::integral_constant<size_t, 32>());
}
#endif
// The width arrives as a type, so `work` can use it as a template argument. Widths other than 64
// and 32 fall back to 16 bytes, and without x86-64 this happens for all of them.
template<class Work> auto inVectors([[maybe_unused]] size_t bytes, const Work& work) {
#ifdef __x86_64__
    if (bytes == 64) return in64(work);
    if (bytes == 32) return in32(work);
#endif
    return work(std::integral_constant<size_t, 16>());
}

template<size_t bytes> using Floats = typename VectorOf<float, bytes>::type;
template<size_t bytes> constexpr size_t lanes = bytes / sizeof(float);

template<size_t bytes> INLINE Floats<bytes> load(const float* from) {
    return *reinterpret_cast<const Floats<bytes>*>(from);
}
// Loads four consecutive numbers from each of several rows, which lie `stride` apart.
template<size_t bytes> INLINE Floats<bytes> loadFours(const float* from, size_t stride) {
    if constexpr (bytes == 16) {
        return load<16>(from);
    } else {
        // Each half takes half of the rows: for 64 bytes, `upper` loads rows 0 and 1 and `lower`
        // starts two strides further, at row 2. A stride of 0 repeats the same four numbers.
        const auto upper = loadFours<bytes / 2>(from, stride),
                   lower = loadFours<bytes / 2>(from + stride * (bytes / 32), stride);
        // The indices 0, 1, 2 and so on simply join the two halves into one vector.
        return [&]<size_t... i>(std::index_sequence<i...>) INLINED {
            return __builtin_shufflevector(upper, lower, i...);
        }
        (std::make_index_sequence<lanes<bytes>>());
    }
}
// `minimum` and `maximum` return `b` if `a` is not-a-number.
template<class Vector> INLINE Vector minimum(Vector a, Vector b) { return a < b ? a : b; }
template<class Vector> INLINE Vector maximum(Vector a, Vector b) { return a > b ? a : b; }

// A bit for each lane in which the comparison is true.
template<size_t bytes, class Mask> INLINE uint32_t bitsOf(const Mask& mask) {
#ifdef __x86_64__
    // True lanes are all ones and stay negative when narrowed to a byte, so the sign bits gathered
    // below give one bit per lane.
    typedef int8_t Bytes __attribute__((vector_size(lanes<bytes>)));
    const Bytes narrow = __builtin_convertvector(mask, Bytes);
    // Starts as zero because 4 or 8 lanes fill only a part of it; the remaining bits must not
    // appear as hits.
    __m128i all{};
    __builtin_memcpy(&all, &narrow, sizeof narrow);
    return static_cast<uint32_t>(_mm_movemask_epi8(all));
#else
    uint32_t bits = 0;
    for (size_t i = 0; i < lanes<bytes>; ++i) bits |= (mask[i] & 1u) << i;
    return bits;
#endif
}

// Positions of the upper left posts of a patch's cells. Narrow vectors need several parts for the 16 cells.
template<size_t bytes>
INLINE std::array<Floats<bytes>, 3> postsOf(const Ground& ground, size_t row, size_t column, size_t part) {
    // Moves on to the rows of this part: with 4 lanes, part 2 starts at row + 2, and with 8 lanes
    // part 1 does.
    row += part * lanes<bytes> / patchCells;
    // Together these loads place post (row + i / 4, column + i % 4) in lane i: the rows' numbers
    // are stored four times over, and the stride of 0 repeats the four columns for each row.
    const auto ofRow = [&](size_t i) INLINED { return load<bytes>(ground.rows[i] + row * patchCells); };
    const auto ofColumn = [&](size_t i) INLINED { return loadFours<bytes>(ground.columns[i] + column, 0); };
    return placeOfPost<Floats<bytes>>({ofRow(0), ofRow(1), ofRow(2), ofRow(3), ofRow(4), ofRow(5)},
                                      {ofColumn(0), ofColumn(1), ofColumn(2)},
                                      loadFours<bytes>(ground.heights + row * ground.stride + column, ground.stride));
}

// An empty box has its sides reversed, so the first point replaces them, merging it with another
// box changes nothing, and the slab test finds its entry behind its exit.
struct Box {
    std::array<float, 3> minimum{nowhere, nowhere, nowhere}, maximum{-nowhere, -nowhere, -nowhere};  // an empty box

    // Sides 0 to 2 hold the minima and 3 to 5 the maxima, each with the 16 children side by side
    // so that they can be loaded as vectors.
    void putInto(Node& node, size_t child) const {
        for (size_t axis = 0; axis < 3; ++axis) {
            node.sides[axis][child] = minimum[axis];
            node.sides[3 + axis][child] = maximum[axis];
        }
    }
};

// Takes the four corners of all 16 cells and thus 5 by 5 posts. The last row and column are shared
// with the neighbouring patches, so no gap opens between their boxes.
template<size_t bytes> INLINE Box boxOfPatch(const Ground& ground, size_t row, size_t column) {
    Floats<bytes> minima[3], maxima[3];
    for (size_t axis = 0; axis < 3; ++axis) {
        minima[axis] = Floats<bytes>{} + nowhere;
        maxima[axis] = -minima[axis];
    }
    for (size_t part = 0; part < cells / lanes<bytes>; ++part)
        for (size_t corner = 0; corner < 4; ++corner) {
            const auto posts = postsOf<bytes>(ground, row + corner / 2, column + corner % 2, part);
            for (size_t axis = 0; axis < 3; ++axis) {
                // The order of arguments matters: a missing post is not-a-number, and the value so
                // far is then kept. A patch without posts keeps its empty box.
                minima[axis] = minimum(posts[axis], minima[axis]);
                maxima[axis] = maximum(posts[axis], maxima[axis]);
            }
        }
    Box box;
    for (size_t axis = 0; axis < 3; ++axis) {
        for (size_t i = 0; i < lanes<bytes>; ++i) {
            box.minimum[axis] = std::min(box.minimum[axis], minima[axis][i]);
            box.maximum[axis] = std::max(box.maximum[axis], maxima[axis][i]);
        }
        // The box is slightly enlarged, so that rays along a side hit it despite rounding.
        constexpr float wider = 1e-6f;
        // The margin grows with the coordinate, as rounding errors do: at 999 it is 0.001, at 0 it
        // is 0.000001.
        box.minimum[axis] -= wider * (1 + std::fabs(box.minimum[axis]));
        box.maximum[axis] += wider * (1 + std::fabs(box.maximum[axis]));
    }
    return box;
}

// Children beyond the edge of the terrain are empty boxes and do not affect the result, unless all
// of them are empty.
Box boxOf(const Node& node) {
    Box box;
    for (size_t axis = 0; axis < 3; ++axis) {
        box.minimum[axis] = *std::min_element(node.sides[axis], node.sides[axis] + children);
        box.maximum[axis] = *std::max_element(node.sides[3 + axis], node.sides[3 + axis] + children);
    }
    return box;
}

struct Ray {
    float origin[3], inverse[3];
    size_t entrySide[3], exitSide[3];  // indices of the planes where the ray enters and leaves, in Node::sides
    // Watertight ray/triangle intersection (Woop, Benthin and Wald 2013): vertices are sheared so that the ray runs
    // along one axis, the one where its direction is largest.
    size_t axis;
    float slopes[2], inverseLength;

    Ray(const Vector3& from, const Vector3& direction) {
        for (size_t i = 0; i < 3; ++i) {
            origin[i] = static_cast<float>(from[i]);
            // A direction of exactly 0 would give 0 times infinity, which is not-a-number.
            inverse[i] = static_cast<float>(1 / (std::fabs(direction[i]) < 1e-20 ? 1e-20 : direction[i]));
            // A ray that runs towards smaller coordinates enters a box through its maximum side.
            // Choosing the planes once per ray spares the slab test a comparison for every box.
            entrySide[i] = inverse[i] < 0 ? i + 3 : i;
            exitSide[i] = inverse[i] < 0 ? i : i + 3;
        }
        // Dividing by the largest component keeps both slopes between -1 and 1.
        axis = 0;
        for (size_t i = 1; i < 3; ++i)
            if (std::fabs(direction[i]) > std::fabs(direction[axis])) axis = i;
        // The direction (0, 0.6, -0.8) has axis 2, slopes 0 and -0.75, and an inverse length of
        // -1.25.
        for (size_t i = 0; i < 2; ++i) slopes[i] = static_cast<float>(direction[(axis + 1 + i) % 3] / direction[axis]);
        inverseLength = static_cast<float>(1 / direction[axis]);
    }
};

// The nearest intersection so far: its distance, cell and triangle.
struct Meeting {
    // Starts as the search limit, so hits beyond it are rejected by the same comparison that
    // rejects those behind a nearer hit.
    float distance;
    // A row of -1 means that nothing has been met yet.
    int32_t row = -1, column = -1;
    bool lowerLeft = false;
};

// Slab test of a node's 16 boxes. Returns a bit for each box that the ray enters before `limit`, and the distances in
// `entries`.
template<size_t bytes> INLINE uint32_t boxesMet(const Node& node, const Ray& ray, float limit, float* entries) {
    uint32_t met = 0;
    for (size_t first = 0; first < children; first += lanes<bytes>) {
        // Starting at 0 and `limit` leaves out boxes behind the origin and those beyond the
        // nearest hit so far.
        Floats<bytes> entry{}, exit = entry + limit;
#pragma GCC unroll 3
        for (size_t axis = 0; axis < 3; ++axis) {
            const float origin = ray.origin[axis], inverse = ray.inverse[axis];
            entry = maximum((load<bytes>(node.sides[ray.entrySide[axis]] + first) - origin) * inverse, entry);
            // The exit is moved back by a millionth, so that rounding does not lose a box that the
            // ray only grazes or that is very flat.
            exit =
                minimum((load<bytes>(node.sides[ray.exitSide[axis]] + first) - origin) * (inverse * 1.000001f), exit);
        }
        *reinterpret_cast<Floats<bytes>*>(entries + first) = entry;
        // Narrow vectors handle the boxes in groups; the shift puts each group's bits at the
        // numbers of its children.
        met |= bitsOf<bytes>(entry <= exit) << first;
    }
    return met;
}

// Intersects the ray with the 32 triangles of a patch. Both triangles of a cell compute their common edge identically,
// so no ray passes between them.
template<size_t bytes, size_t axis>
INLINE void intersectPatch(const Ground& ground, const Ray& ray, int32_t row, int32_t column, Meeting& bestMeeting) {
    using Vector = Floats<bytes>;
    // A corner as seen along the ray: the ray itself passes through x = 0, y = 0, and `distance`
    // is where it is level with the corner along the main axis.
    struct Corner {
        Vector x, y, distance;
    };
    for (size_t part = 0; part < cells / lanes<bytes>; ++part) {
        // Shifting the whole patch by one row or column yields the other corners of all its cells
        // in the same lanes.
        const auto corner = [&](int32_t down, int32_t right) INLINED {
            const auto post =
                postsOf<bytes>(ground, static_cast<size_t>(row + down), static_cast<size_t>(column + right), part);
            constexpr size_t x = (axis + 1) % 3, y = (axis + 2) % 3;
            const Vector along = post[axis] - ray.origin[axis];
            return Corner{post[x] - ray.origin[x] - along * ray.slopes[0],
                          post[y] - ray.origin[y] - along * ray.slopes[1], along * ray.inverseLength};
        };
        // The sign tells on which side of the edge from a to b the ray passes. Neighbouring cells
        // both take their common edge from left to right or from top to bottom, so they round it
        // alike; keep this order of arguments when changing the calls.
        const auto side = [](const Corner& a, const Corner& b) INLINED { return a.x * b.y - a.y * b.x; };
        const Corner upperCorner = corner(0, 0), lowerCorner = corner(1, 1);
        const Vector diagonal = side(lowerCorner, upperCorner);

        const auto look = [&](const Corner& thirdCorner, bool lowerLeft) INLINED {
            const Vector a = side(thirdCorner, lowerCorner), b = side(upperCorner, thirdCorner);
            // The three signs must agree, but either sign will do: the two triangles of a cell run
            // in opposite directions, and rays may come from above or below. A zero counts as
            // inside, so edges belong to both triangles.
            const uint32_t inside = bitsOf<bytes>(minimum(a, minimum(b, diagonal)) >= 0) |
                                    bitsOf<bytes>(maximum(a, maximum(b, diagonal)) <= 0);
            if (inside == 0) return;
            // Each corner is weighted by the value of the edge opposite to it, which interpolates
            // the distance at the ray.
            const Vector distance =
                (a * upperCorner.distance + diagonal * thirdCorner.distance + b * lowerCorner.distance) /
                (a + diagonal + b);
            // Comparisons with not-a-number are false, which removes triangles with a missing
            // corner and those seen exactly edge-on, where the sum of weights is 0.
            uint32_t met = inside & bitsOf<bytes>(distance >= 0) & bitsOf<bytes>(distance < bestMeeting.distance);
            for (; met; met &= met - 1) {
                // With 8 lanes, lane 3 of part 1 is cell 11, which lies 2 rows down and 3 columns
                // to the right in the patch.
                const int lane = std::countr_zero(met), cell = static_cast<int>(part * lanes<bytes>) + lane;
                // Compared again because an earlier lane of this loop may have brought the best
                // distance closer.
                if (distance[lane] < bestMeeting.distance)
                    bestMeeting = {distance[lane], row + cell / patchCells, column + cell % patchCells, lowerLeft};
            }
        };
        look(corner(0, 1), false);
        look(corner(1, 0), true);
    }
}

// Walks the tree depth first, nearest box first, so that an early hit rules out much of the rest.
// With `stopsAtFirst` it returns a hit from the first patch that has one, which need not be the
// nearest of all.
template<size_t bytes, size_t axis>
INLINE Meeting scan(const Ground& ground, const Ray& ray, float limit, bool stopsAtFirst) {
    struct Part {
        float entry;
        int32_t level, row, column;  // level 0 is a patch
    };
    // One of up to 16 children is taken off at once, so each level leaves at most 15 waiting.
    // Fifteen levels need at most 14 * 15 + 16 = 226 places and cover 4^15 patches along each
    // side.
    Part waitingParts[16 * (children - 1)];  // a stack with the nearest on top
    size_t count = 0;
    Meeting bestMeeting{limit};
    for (Part part{0, ground.levelCount, 0, 0};;) {
        if (part.level == 0) {
            intersectPatch<bytes, axis>(ground, ray, part.row * patchCells, part.column * patchCells, bestMeeting);
            if (stopsAtFirst && bestMeeting.row >= 0) return bestMeeting;
        } else {
            const Level& level = ground.levels[part.level - 1];
            const Node& node =
                ground.nodes[level.firstNode + static_cast<size_t>(part.row) * static_cast<size_t>(level.columns) +
                             static_cast<size_t>(part.column)];
            float entries[children];
            uint32_t met = boxesMet<bytes>(node, ray, bestMeeting.distance, entries);
            // Child 6 of the node at row 2, column 1 is at row 2 * 4 + 1 = 9, column 1 * 4 + 2 = 6
            // of the level below.
            const auto below = [&](uint32_t met) INLINED {
                const int32_t child = std::countr_zero(met);
                return Part{entries[child], part.level - 1, part.row * 4 + child / 4, part.column * 4 + child % 4};
            };
            // With a single bit set there is nothing to sort, and the walk continues without using
            // the stack.
            if (met && !(met & (met - 1))) {
                part = below(met);
                continue;
            }
            const size_t before = count;
            for (; met; met &= met - 1) {
                const Part found = below(met);
                size_t place = count++;
                // Sorts only the children just added, with the farthest lowest. Those of earlier
                // nodes stay below `before`.
                for (; place > before && waitingParts[place - 1].entry < found.entry; --place)
                    waitingParts[place] = waitingParts[place - 1];
                waitingParts[place] = found;
            }
        }
        // Boxes were pushed when the best distance may still have been larger, so those that now
        // begin behind the hit are dropped here.
        do {
            if (count == 0) return bestMeeting;
            part = waitingParts[--count];
        } while (part.entry > bestMeeting.distance);
    }
}

// The distance to the plane of the found triangle, in double precision.
double exactDistance(const Meeting& met, const TerrainPosts& posts, const Vector3& origin, const Vector3& direction) {
    // Reads the original posts rather than the single precision copies, whose rounding would limit
    // the result.
    const auto post = [&](int32_t down, int32_t right) {
        const int32_t row = met.row + down, column = met.column + right;
        return placeOfPost<double>(posts.row(row), posts.column(column), posts.heights(row)[column]);
    };
    // The third corner is post(1, 0) for the lower left triangle and post(0, 1) for the upper
    // right one.
    const Vector3 corner = post(0, 0), third = post(met.lowerLeft, !met.lowerLeft),
                  normal = cross(minus(third, corner), minus(post(1, 1), corner));
    // The direction is the caller's, not the unit vector used in the search, so the result is a
    // multiple of its length. The sign of the normal cancels out.
    return dot(minus(corner, origin), normal) / dot(direction, normal);
}

}  // namespace

TerrainTree::TerrainTree(const TerrainPosts& posts, size_t bytesPerVector)
    : posts_(posts), bytesPerVector_(bytesPerVector) {
    const int32_t patchRows = posts.patchRows(), patchColumns = posts.patchColumns();
    // One row more than there are cells, since the lowest cells need their lower corners too; the
    // same holds for the columns.
    for (int32_t row = 0; row <= patchRows * patchCells; ++row) {
        const PostRow<double>& from = posts.row(row);
        // The order must be the one in which postsOf() passes the numbers to placeOfPost().
        const double numbers[] = {from.radius, from.cosine, from.north, from.northward, from.up, from.upward};
        for (size_t i = 0; i < rows_.size(); ++i)
            rows_[i].insert(rows_[i].end(), patchCells, static_cast<float>(numbers[i]));
    }
    for (int32_t column = 0; column <= patchColumns * patchCells; ++column) {
        const PostColumn<double>& from = posts.column(column);
        const double numbers[] = {from.sine, from.north, from.up};
        for (size_t i = 0; i < columns_.size(); ++i) columns_[i].push_back(static_cast<float>(numbers[i]));
    }

    Level level{patchRows, patchColumns, 0};
    size_t count = 0;
    do {
        // Divides by 4 rounding up and records where the level's nodes begin. From 13 by 18
        // patches follow levels of 4 by 5, 1 by 2 and 1 by 1 nodes, which start at 0, 20 and 22.
        // Even a single patch gets one level, so there is always a root.
        level = {(level.rows + 3) / 4, (level.columns + 3) / 4, count};
        count += static_cast<size_t>(level.rows) * static_cast<size_t>(level.columns);
        levels_.push_back(level);
    } while (level.rows > 1 || level.columns > 1);
    nodes_.resize(count);

    // Must come after levels_ and nodes_ have reached their final size, as it keeps pointers into
    // them.
    const Ground ground = this->ground();
    // Fills the nodes of a level; make(row, column) returns the bounding boxes of the level below.
    const auto fill = [&](const Level& level, int32_t rows, int32_t columns, int32_t row, const auto& make) INLINED {
        for (int32_t column = 0; column < level.columns; ++column)
            for (int32_t child = 0; child < static_cast<int32_t>(children); ++child) {
                const int32_t below = row * 4 + child / 4, aside = column * 4 + child % 4;
                // Nodes at the lower and right edge may have fewer than 16 children; the others
                // get empty boxes, which no ray enters.
                const Box box = below < rows && aside < columns
                                    ? make(static_cast<size_t>(below), static_cast<size_t>(aside))
                                    : Box();
                box.putInto(nodes_[level.firstNode + static_cast<size_t>(row * level.columns + column)],
                            static_cast<size_t>(child));
            }
    };
    // Computing the patches' boxes is the bulk of the work. Each row writes only to its own nodes,
    // so rows do not depend on each other, and there is nothing left to do with their results
    // afterwards.
    inOrder(
        static_cast<size_t>(levels_[0].rows), usableCores(),
        [&](size_t row) {
            return inVectors(bytesPerVector_, [&](auto bytes) INLINED {
                fill(levels_[0], patchRows, patchColumns, static_cast<int32_t>(row),
                     [&](size_t below, size_t aside)
                         INLINED { return boxOfPatch<bytes>(ground, below * patchCells, aside * patchCells); });
                return true;
            });
        },
        [](size_t, bool) {});
    // Goes upwards because each level reads the finished boxes of the one below.
    for (size_t i = 1; i < levels_.size(); ++i) {
        const Level& lower = levels_[i - 1];
        for (int32_t row = 0; row < levels_[i].rows; ++row)
            fill(levels_[i], lower.rows, lower.columns, row, [&](size_t below, size_t aside) {
                return boxOf(nodes_[lower.firstNode + below * static_cast<size_t>(lower.columns) + aside]);
            });
    }
    // The last node is the root, since levels are stored from the lowest to the highest.
    const Box all = boxOf(nodes_.back());
    for (size_t axis = 0; axis < 3; ++axis) {
        minimum_[axis] = all.minimum[axis];
        maximum_[axis] = all.maximum[axis];
    }
}

TerrainTree::Ground TerrainTree::ground() const {
    return {posts_.heights(0),
            posts_.stride(),
            {rows_[0].data(), rows_[1].data(), rows_[2].data(), rows_[3].data(), rows_[4].data(), rows_[5].data()},
            {columns_[0].data(), columns_[1].data(), columns_[2].data()},
            nodes_.data(),
            levels_.data(),
            static_cast<int32_t>(levels_.size())};
}

// Returns the distance in multiples of `direction`, or `limit` if nothing is met before it.
double TerrainTree::meet(const Vector3& origin, const Vector3& direction, double limit, bool stopsAtFirst) const {
    // Starts where the ray enters the terrain's bounding box. From there on, single precision is sufficient.
    double entry = 0, exit = limit;
    for (size_t axis = 0; axis < 3; ++axis) {
        // A component of 0 could give 0 / 0. With a tiny step instead, an origin between the two
        // sides leaves the interval practically unbounded, and one outside of them makes it empty.
        const double step = direction[axis] == 0 ? 1e-300 : direction[axis];
        const double one = (minimum_[axis] - origin[axis]) / step, other = (maximum_[axis] - origin[axis]) / step;
        entry = std::max(entry, std::min(one, other));
        exit = std::min(exit, std::max(one, other));
    }
    const double length = std::sqrt(dot(direction, direction));
    // The negated form also catches a direction that is not-a-number, as well as one of length 0.
    // A limit of 0 returns here at once.
    if (!(entry <= exit && entry < limit && length > 0)) return limit;
    Vector3 start, unit;
    for (size_t axis = 0; axis < 3; ++axis) {
        start[axis] = origin[axis] + direction[axis] * entry;
        unit[axis] = direction[axis] / length;
    }

    const Ray ray(start, unit);
    const Ground ground = this->ground();
    // Converts to the unit direction's scale, slightly extended so that rounding does not cut off
    // a hit at the far end. An entry of 100 and an exit of 400 with a direction of length 2 give
    // 600 plus 0.0016.
    const auto reach = static_cast<float>((exit - entry) * length * 1.000001 + 0.001);
    const Meeting met = inVectors(bytesPerVector_, [&](auto bytes) INLINED {
        // The main axis becomes a template argument, so that the inner loops need no lookup of
        // coordinates by a variable index.
        if (ray.axis == 0) return scan<bytes, 0>(ground, ray, reach, stopsAtFirst);
        if (ray.axis == 1) return scan<bytes, 1>(ground, ray, reach, stopsAtFirst);
        return scan<bytes, 2>(ground, ray, reach, stopsAtFirst);
    });
    // The extended reach and the recomputation can put a hit just beyond the limit or just behind
    // the origin; clamping keeps the result within the range promised to the caller.
    return met.row < 0 ? limit : std::clamp(exactDistance(met, posts_, origin, direction), 0.0, limit);
}

}  // namespace vexa

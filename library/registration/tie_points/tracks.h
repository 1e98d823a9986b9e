// Follows features over many images by union-find: all that were matched with each other, directly or over others, show
// one point on the ground.
//
//     Tracks tracks;
//     for (const PairMatches::Match& match : found.matches) tracks.add(match.from, match.to);
//     tracks.forEach([&](const PointRow& row) { table.insert(row); });
//
// The same matches in the same order give the same points with the same ids. The rows may be more than fit into memory:
// they lie in a memory-mapped file.
#pragma once

#include "registration/base/point_table.h"

#include <functional>
#include <unordered_map>
#include <vector>

namespace vexa {

class Tracks {
public:
    Tracks() = default;
    ~Tracks() { clear(); }
    Tracks(const Tracks&) = delete;
    Tracks& operator=(const Tracks&) = delete;

    // Both rows need an image and a feature id. The first row of each feature stays.
    void add(const PointRow& a, const PointRow& b);

    // Hands on all rows in the order in which they came. Points have ids from 0, and `rays` is the number of images
    // that see them. The status is 0 for points that one image shows twice.
    void forEach(const std::function<void(const PointRow& row)>& work) const;
    size_t size() const { return count_; }  // number of rows
    void clear();

private:
    struct Seen {
        int32_t image, feature;
        double scale, score, x, y, z, v1, v2;
    };
    static constexpr size_t page = size_t{1} << 16;
    const Seen& sightingAt(size_t index) const { return pages_[index / page][index % page]; }
    uint32_t rootOf(uint32_t track) const;
    uint32_t* find(const PointRow& row);
    void append(const PointRow& row, uint32_t track);

    int file_ = -1;
    std::vector<Seen*> pages_;
    size_t count_ = 0;
    std::vector<uint32_t> trackOf_;                  // the track of each row
    mutable std::vector<uint32_t> joinedInto_;       // the track that each track was joined to, or itself
    std::unordered_map<uint64_t, uint32_t> tracks_;  // by image and feature
};

}  // namespace vexa

// Which features of many images show one point on the ground: all that were matched with each other, be it over others.
//
//     Tracks tracks;
//     for (const PairMatches::Match& match : found.matches) tracks.add(match.from, match.to);
//     tracks.forEach([&](const PointRow& row) { table.insert(row); });
//
// The same matches in the same order give the same points with the same ids. What images see may be more than fits into memory:
// it lies in a file of its own, of which the system keeps in memory what is used.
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

    // Both need an image and a feature id. Of each feature the row that came first stays.
    void add(const PointRow& a, const PointRow& b);

    // All rows in the order in which they came, with ids from 0, the number of images that see the point, and the status 0 for
    // those of a point that one image shows twice.
    void forEach(const std::function<void(const PointRow& row)>& work) const;
    size_t size() const { return count_; }  // of rows
    void clear();

private:
    struct Seen {
        int32_t image, feature;
        double scale, score, x, y, z, v1, v2;
    };
    static constexpr size_t page = size_t{1} << 16;
    const Seen& at(size_t index) const { return pages_[index / page][index % page]; }
    uint32_t rootOf(uint32_t track) const;
    uint32_t* find(const PointRow& row);
    void append(const PointRow& row, uint32_t track);

    int file_ = -1;
    std::vector<Seen*> pages_;
    size_t count_ = 0;
    std::vector<uint32_t> trackOf_;                  // of each row
    mutable std::vector<uint32_t> joined_;           // the track that each became a part of, or itself
    std::unordered_map<uint64_t, uint32_t> tracks_;  // by image and feature
};

}  // namespace vexa

// Links tell where places of an image belong on the map. They come from files, from tables of points or from another
// image, and some of them may be wrong.
#pragma once

#include "platform/geometry/shape.h"

#include <cmath>
#include <string>
#include <vector>

namespace vexa {

struct Links {
    std::vector<Coord> from, to;
    std::vector<double> heights;  // of the targets; NaN when unknown
    size_t size() const { return from.size(); }
    void add(Coord source, Coord target, double height = NAN) {
        from.push_back(source);
        to.push_back(target);
        heights.push_back(height);
    }
    void remove(size_t index) {
        const auto place = static_cast<ptrdiff_t>(index);
        from.erase(from.begin() + place);
        to.erase(to.begin() + place);
        heights.erase(heights.begin() + place);
    }
};

// Reads the links of a text file. A line has four numbers, divided by tabulators, commas or blanks. A line number may
// stand before them, and the rest of the line is ignored. The first line may be a title. Reading ends at a line of
// zeros, or at one that isn't a link.
Links readLinkFile(const std::string& path);
// Writes a link file. Each line also tells how far the transformed source misses its target: along x, along y and in
// all.
void writeLinkFile(const std::string& path, const Links& links, const std::vector<Coord>& transformedPoints);

// Finds wrong links: those that lie off the transformation that most links obey, by more than `sigma` times the usual
// error and by more than `tolerance`. `order` is 1 to 3 for a polynomial, -2 for a shift and -3 for a perspective.
// Returns their indices, the last first. Empty when there are too few links to tell.
std::vector<size_t> findBlunders(const Links& links, int32_t order, double sigma, double tolerance);
// Finds the worst link again and again, until the root mean square error of the others is at most `mostRMS`. Twice as
// many links as the order needs always stay. Returns the indices, the last first.
std::vector<size_t> findWorst(const Links& links, int32_t order, double mostRMS);

}  // namespace vexa
